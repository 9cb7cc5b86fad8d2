/*
 * Interrupts turns at varying moments, waits for the conversation to rest each time, and then
 * reads from the database how every turn ended. The rounds share one application and one
 * conversation, so a turn that does not come to rest fails the poll before another message is
 * sent. The application is stopped before the file is opened, so the rows are final.
 */
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { removeFolders, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";

const ROUNDS = Number(process.env.TOVIX_SOAK_ROUNDS ?? 5);
const TERMINAL = "('turn.completed', 'turn.interrupted', 'turn.failed', 'turn.stalled')";

test(`a turn that is stopped around its end has one end, and the next one runs, ${ROUNDS} times`, async () => {
  const seed = Number(process.env.TOVIX_SOAK_SEED ?? Date.now() % 100_000);
  console.log(`TOVIX_SOAK_SEED=${seed}`);
  const gateway = await startGateway();
  const app = await startApplication({ gatewayUrl: gateway.url });
  const { activeSessionId } = await app.client("getFullState");
  const sessionId = activeSessionId ?? "";
  const idle = () =>
    expect
      .poll(
        async () => {
          const snapshot = await app.client("getRuntimeSnapshot", sessionId);
          return snapshot.ok && snapshot.phase;
        },
        { timeout: 30_000 },
      )
      .toBe("idle");

  for (let round = 0; round < ROUNDS; round += 1) {
    gateway.reply([{ text: `Answer ${round}`, pieces: 4, everyMs: 20 }]);
    // Asked for before the message is sent, so that its request is not missed.
    const request = gateway.nextTurn();
    expect(await app.client("sendMessage", `Message ${round}`, undefined, sessionId)).toMatchObject({
      ok: true,
    });
    await request;
    // Four pieces at 20 ms take some 80 ms, so a pause of up to 1200 ms lets the interrupt fall
    // within the answer or after it.
    await pause(Math.abs(Math.sin(seed + round * 7919)) * 1200);
    await app.client("interrupt", sessionId);
    await idle();
  }
  await app.client("sendMessage", "The last one", undefined, sessionId);
  await idle();
  await app.stop();
  await gateway.stop();

  const db = new Database(path.join(app.folders.userData, "messages.db"), { readonly: true });
  // The left join keeps a turn without a terminal event, which then shows 0 events. `same` is 1
  // only if each event found names the stored status, as `turn.completed` does for `completed`.
  const ends = db
    .prepare(
      `SELECT input.status, count(event.id) AS events, min('turn.' || input.status = event.type) AS same,
         (SELECT count(*) FROM messages WHERE turn_id = input.turn_id AND role = 'user') AS asked
       FROM turn_inputs AS input LEFT JOIN runtime_events AS event
         ON event.turn_id = input.turn_id AND event.type IN ${TERMINAL}
       GROUP BY input.turn_id ORDER BY input.admitted_seq`,
    )
    .all() as { status: string; events: number; same: number; asked: number }[];
  db.close();
  expect(ends).toHaveLength(ROUNDS + 1);
  for (const end of ends) expect(end).toMatchObject({ events: 1, same: 1, asked: 1 });
  expect(ends.at(-1)?.status).toBe("completed");
  removeFolders(app.folders);
});
