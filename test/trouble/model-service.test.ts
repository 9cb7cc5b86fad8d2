/*
 * Checks what the user reads and what the model is given when requests fail, break off, are too
 * large or find no server. Replies are queued at the scripted gateway before a message is said,
 * and each request takes the next one. The tests then count the gateway's turns, which shows how
 * often the engine asked, and search the latest request for the earlier conversation.
 */
import { rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { freePort } from "../bench/ports.ts";
import { dropFiles } from "../page/desk.ts";
import { failing, Scene } from "./scene.ts";

const scene = new Scene();
const RESUME_NOTICE = "[Session Resume Notice]";
const CONTEXT_LOST = "does not know the earlier messages";

test("each failure is told by its status, asked no more often than the engine asks, and costs no context", async () => {
  const { gateway } = scene;
  await scene.ask("My name is Ada", "Done.");
  await scene.restart();
  const report = path.join(scene.app.folders.documents, "report.pdf");
  writeFileSync(report, "%PDF-1.4\n%%EOF\n");
  await dropFiles(scene.app.page, report);
  await scene.app.page.getByText("report.pdf").first().waitFor();

  // Each case lists as many failures as requests are expected: six for 502, 429 and 529, one for
  // 401 and 404, and one for the wait of 3600 seconds, which the page gives as 60 minutes.
  for (const [answers, shown] of [
    [failing(502, "session not found"), "could not be reached"],
    [failing(429, "Request too large: reduce the prompt length"), "too many requests. Try again"],
    [failing(529, "Busy"), "overloaded. Try again"],
    [failing(401, "invalid x-api-key: test-key").slice(0, 1), "did not accept the API key"],
    [failing(404, "model does not exist").slice(0, 1), "model is not available"],
    [[[{ status: 429, message: "Slow down", headers: { "retry-after": "3600" } }]], "for about 60 min"],
  ] as const) {
    const before = gateway.turns().length;
    // The number makes the closing reply different in each case, so an earlier one cannot be
    // mistaken for it. If a case begins at 1 turn, its six failures and one success make the next
    // begin at 8.
    gateway.reply(...answers.map((steps) => [...steps]), `Still here (${before}).`);
    await scene.ask("Go on", shown);
    await scene.ask("Who am I?", `Still here (${before}).`);
    expect(gateway.turns().length - before, shown).toBe(answers.length + 1);
    expect(gateway.turns().at(-1)?.userText, shown).toContain("Who am I?");
    expect(scene.known(), shown).toContain("My name is Ada");
  }
  expect(await scene.text(/restored|does not know|trying again/i).count()).toBe(0);
  // The error's text must be found in the engine's database, but the key that stood beside it in
  // the same message must not.
  expect(scene.keptByEngine("invalid x-api-key", "test-key")).toEqual(["invalid x-api-key"]);
});

test("an answer that ends without a reason is not asked for without end", async () => {
  const { gateway } = scene;
  gateway.reply([{ text: "All that there is." }, { cutShort: true }]);
  await scene.ask("Hello", "All that there is.");
  expect(gateway.turns()).toHaveLength(1);
  // Like a web page in place of an answer.
  gateway.reply(...Array.from({ length: 50 }, () => [{ cutShort: true } as const]));
  // Fifty broken answers are in stock, so the asking cannot end for lack of them. The count
  // includes the turn for "Hello", which leaves at most five for this message.
  await scene.ask("And now?", "sent an empty answer");
  expect(gateway.turns().length).toBeLessThan(7);
});

test("a new engine session is given the earlier messages, once", async () => {
  const { gateway } = scene;
  const expectTold = () => {
    expect(gateway.turns().at(-1)?.userText).toContain("- User: My name is Ada\n- Assistant: Done.");
    // Splitting at a notice that occurs once gives two parts; three would mean that it was told
    // twice.
    expect(scene.known().split(RESUME_NOTICE)).toHaveLength(2);
  };
  await scene.ask("My name is Ada", "Done.");
  await scene.ask("Hello", "Done.");
  expect(scene.known()).not.toContain(RESUME_NOTICE);

  // An update of the application.
  await scene.restart(() =>
    writeFileSync(path.join(scene.app.folders.userData, "engine-identity.json"), "{}"),
  );
  await scene.ask("Who am I?", "Done.");
  expectTold();
  await scene.ask("I am Ada", "Done.");
  expect(scene.known().split(RESUME_NOTICE)).toHaveLength(2);

  // The engine has lost its database.
  await scene.restart(() => rmSync(scene.engineFolder, { recursive: true }));
  await scene.ask("And now?", "Done.");
  expectTold();

  // The engine shortens a context that is too large. Only when that doesn't help is it given up.
  const tooLarge = [{ status: 413, message: "No" }];
  gateway.reply(tooLarge, "Shortened.");
  await scene.ask("Ada asks for much", "Shortened.");
  let isTooLarge = true;
  // These replies are functions that read isTooLarge when they are called, so the ones still
  // queued turn into "Small enough." once the flag is cleared.
  gateway.reply(...Array.from({ length: 50 }, () => () => (isTooLarge ? tooLarge : "Small enough.")));
  const before = gateway.turns().length;
  await scene.ask("Ada asks for more", "too large for the model");
  expect(gateway.turns().length - before).toBeLessThan(10);
  isTooLarge = false;
  await scene.ask("Something small", "Small enough.");
  // The oversized context was given up, so the session that follows has to be told the history
  // again, and again just once.
  expectTold();
  expect(await scene.text(CONTEXT_LOST).count()).toBe(0);
});

test("the reason for waiting shows at the engine's first retry, and goes with the answer", async () => {
  scene.gateway.reply(
    [{ status: 429, message: "Rate limit reached", headers: { "retry-after": "3" } }],
    "Through.",
  );
  await scene.app.say("Hello");
  await scene.text(/too many requests, trying again in [123] s/).waitFor();
  await scene.text("Through.").waitFor();
  expect(await scene.text("trying again").count()).toBe(0);

  // Nothing listens on this port. The options are spread last in Scene.start, so this address
  // replaces the gateway's. The application stays cut off afterwards, so a test that needs the
  // model cannot follow in this file.
  await scene.restart(undefined, { gatewayUrl: `http://127.0.0.1:${await freePort()}/v1` });
  await scene.app.say("Anybody there?");
  await scene.text(/Is the internet working\? Trying again in \d+ s/).waitFor();
});
