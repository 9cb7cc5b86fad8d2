import { afterAll, beforeAll, expect, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { storeTurns } from "../bench/history.ts";

const TURNS = 60;
const WHEEL = 800;

let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url });
});
afterAll(() => endRun(app, gateway));

test("sixty turns are all there after a restart, once and in order, and nothing jumps on the way up to them", async () => {
  const { folders } = app;
  const sessionId = await app.activeSessionId();
  // The first turn is a real one, so that the engine knows the conversation.
  gateway.reply("Say 1.");
  await app.say("Ask 1.");
  await app.see("Say 1.");
  await app.untilTurnEnds();
  await app.stop();
  const numbers = Array.from({ length: TURNS }, (_, index) => index + 1);
  const later = numbers.slice(1).map((number) => ({
    ask: `Ask ${number}.`,
    answer: `Say ${number}. ${"Some more words. ".repeat((number * 7) % 20)}`,
  }));
  storeTurns(folders, sessionId, later, Date.now());
  app = await startApplication({ gatewayUrl: gateway.url, folders });
  const { page } = app;
  await page.getByText(`Say ${TURNS}.`).waitFor();

  const panel = page.locator(".session-messages.is-active");
  await panel.evaluate(followMessageInSight);
  await panel.hover();
  const first = panel.getByText("Ask 1.", { exact: true });
  const nextFrame = () => page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  while ((await first.count()) === 0) {
    await page.mouse.wheel(0, -WHEEL);
    await nextFrame();
    await nextFrame();
  }
  const said = (await panel.textContent())?.match(/(?:Ask|Say) \d+\./g);
  expect(said).toEqual(numbers.flatMap((number) => [`Ask ${number}.`, `Say ${number}.`]));
  const { up, down } = await page.evaluate(() => globalThis.farthestMoves);
  expect(up).toBeLessThan(3);
  // Two turns of the wheel may come in one frame; a page of messages is much higher.
  expect(down).toBeLessThanOrEqual(2 * WHEEL);
  const newest = await app.client("getSessionConversation", sessionId, { limit: 1, preferLocal: true });
  // An engine that runs for this conversation would have been asked.
  expect(newest).toMatchObject({ ok: true, source: "tovix-local-first" });
});

declare global {
  /** How far a message in sight moved from one frame to the next, in pixels. */
  var farthestMoves: { up: number; down: number };
}

/** Runs in the page. */
function followMessageInSight(panel: Element): void {
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const moves = { up: 0, down: 0 };
  globalThis.farthestMoves = moves;
  let followed: { message: Element; top: number } | null = null;
  const look = () => {
    const moved = followed?.message.isConnected ? topOf(followed.message) - followed.top : 0;
    moves.up = Math.max(moves.up, -moved);
    moves.down = Math.max(moves.down, moved);
    const messages = [...panel.querySelectorAll("[data-message-key]")];
    const message = messages.find((one) => topOf(one) > topOf(panel));
    followed = message ? { message, top: topOf(message) } : null;
    requestAnimationFrame(look);
  };
  look();
}
