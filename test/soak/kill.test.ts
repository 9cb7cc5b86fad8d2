/*
 * Kills the application at varying moments around a sent message, starts it again on the same
 * folders and checks that no taken message is missing or doubled. `taken` carries the expected
 * texts from round to round: each round compares it with the shown conversation after the start
 * and with the database file after the kill. The file is read before the next start, while no
 * application is changing it.
 */
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import Database from "better-sqlite3";
import { expect, test } from "vitest";
import { makeFolders, removeFolders, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";

const ROUNDS = Number(process.env.TOVIX_SOAK_ROUNDS ?? 3);

test(`every message that was taken is there once after a hard end, ${ROUNDS} times`, async () => {
  const seed = Number(process.env.TOVIX_SOAK_SEED ?? Date.now() % 100_000);
  console.log(`TOVIX_SOAK_SEED=${seed}`);
  // The same seed and round give the same value, between 0 and 1; half rounds give a second,
  // separate choice.
  const random = (round: number) => Math.abs(Math.sin(seed + round * 7919));
  const gateway = await startGateway();
  const folders = makeFolders();
  const taken: string[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const app = await startApplication({ gatewayUrl: gateway.url, folders });
    const { activeSessionId } = await app.client("getFullState");
    const shown = await app.client("getSessionConversation", activeSessionId ?? "", { limit: 200 });
    const words = shown.ok ? shown.conversation.filter(({ role }) => role === "user") : [];
    expect(words.map(({ content }) => content)).toEqual(taken);

    gateway.reply([{ text: "word ".repeat(400), pieces: 400, everyMs: 5 }]);
    const text = `Message ${round}`;
    // The kill can break this call, so a rejection becomes null, caught here because an early
    // round does not wait for the answer.
    const sent = app.client("sendMessage", text, undefined, activeSessionId ?? "").catch(() => null);
    await Promise.race([sent, pause(random(round) * 60)]);
    // The value is the size of a sine, which is below 0.3 for about a fifth of evenly spread
    // angles, not for three tenths.
    const early = random(round + 0.5) < 0.3;
    const answer = early ? null : await sent;
    await pause(early ? 0 : random(round) * 2500);
    await app.kill();

    // A message whose answer was lost in the crash may have been taken or not, but never twice.
    const file = path.join(folders.userData, "messages.db");
    const stored = storedUserTexts(file);
    // An accepted text that is missing from the file is added too, so that the comparison below
    // fails on the loss.
    if (answer?.ok || stored.includes(text)) taken.push(text);
    expect(stored).toEqual(taken);
    // One that was only admitted joins the transcript at the next start.
    if (!taken.includes(text) && admittedTexts(file).includes(text)) taken.push(text);
  }
  // Ends what the last hard end has left, so that nothing writes into the folders any more.
  await (await startApplication({ gatewayUrl: gateway.url, folders })).stop();
  await gateway.stop();
  removeFolders(folders);
});

const storedUserTexts = (file: string) =>
  readTexts(file, "SELECT preview FROM messages WHERE role = 'user' ORDER BY seq");
const admittedTexts = (file: string) => readTexts(file, "SELECT user_text FROM turn_inputs");

function readTexts(file: string, query: string): string[] {
  const db = new Database(file, { readonly: true });
  try {
    expect(db.pragma("integrity_check", { simple: true })).toBe("ok");
    return db.prepare(query).pluck().all().map(String);
  } finally {
    db.close();
  }
}
