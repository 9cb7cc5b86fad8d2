/*
 * Drives the running application through its page while a scripted gateway plays the model. The
 * tests share one application and one gateway, so the later ones begin a conversation of their
 * own. A restart replaces the shared application but keeps its folders, which is how the tests
 * tell what was stored from what was merely on screen.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { beginConversation } from "../page/desk.ts";

let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url });
});

afterAll(() => endRun(app, gateway));

/**
 * The helpers read the shared variable when they are called, so after this they look at the new
 * page. The old application has to be down before its folders are used again.
 */
const restart = async () => {
  await app.stop();
  app = await startApplication({ gatewayUrl: gateway.url, folders: app.folders });
};
/** The newest turn, its steps included. */
const newestTurn = () =>
  app.page.locator(".session-messages.is-active .assistant-turn-article").last().innerText();
/** What was said, and how turns ended, as a reader sees it. */
const conversation = async () =>
  (
    await app.page
      .locator(".session-messages.is-active")
      .locator(".runtime-user-body, .assistant-turn-narrative, .assistant-turn-status")
      .allInnerTexts()
  ).filter(Boolean);

test("a typed message reaches the model once, its answer streams into the page and is there after a restart", async () => {
  gateway.reply("The capital of France is Paris.");
  await app.say("What is the capital of France?");
  await app.see("The capital of France is Paris.");
  expect(gateway.turns()).toHaveLength(1);
  expect(gateway.turns()[0]?.userText).toContain("What is the capital of France?");

  // The turn must be over before the restart, or the stored conversation could be one of an
  // unfinished answer.
  await app.untilTurnEnds();
  await restart();
  await expect
    .poll(conversation)
    .toEqual([
      "What is the capital of France?",
      expect.stringMatching(/Tokens: 100 read, 8 written/),
      "The capital of France is Paris.",
    ]);
  gateway.reply("About two million.");
  await app.say("How many live there?");
  await app.see("About two million.");
  // The request after the restart must carry the earlier answer, so the model's context is
  // restored and not only the page.
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages)).toContain("The capital of France is Paris.");
  await app.untilTurnEnds();
});

test("a stopped answer stays as far as it came, and the model is hung up on", async () => {
  await beginConversation(app.page, "Counting");
  // The long pause leaves time to press the button after the first piece is shown and before the
  // last one is sent.
  gateway.reply([{ text: "One, two, " }, { waitMs: 20_000 }, { text: "three." }]);
  await app.say("Count slowly.");
  await app.page.getByText("One, two,").waitFor();
  await app.page.locator("#interruptBtn").click();
  await app.page.getByText("Stopped", { exact: true }).waitFor();
  // The gateway notices the closed connection in its own time, hence the poll.
  await expect.poll(() => gateway.turns().at(-1)?.aborted).toBe(true);
  expect(await conversation()).toContain("One, two,");
  await app.untilTurnEnds();
});

test("when the model service breaks off, the text so far stays, with the reason", async () => {
  await beginConversation(app.page, "Everything");
  // The wait begins before the message is sent, and the gateway holds the break until it is over.
  // Otherwise the connection could go before the page had shown any text.
  const until = app.page.getByText("Half an answer").waitFor({ timeout: 60_000 });
  gateway.reply([{ text: "Half an answer" }, { until }, { breakOff: true }]);
  // Further attempts at the request meet a refusal too, so the turn ends as failed and not with a
  // later answer.
  for (let retry = 0; retry < 8; retry += 1) gateway.reply([{ status: 400, message: "The line is dead." }]);
  await app.say("Tell me everything.");
  await app.page.locator(".session-messages.is-active [data-terminal=failed]").waitFor({ timeout: 60_000 });
  expect(await newestTurn()).toContain("Half an answer");
  await restart();
  await expect.poll(newestTurn).toContain("Half an answer");
});

test("a workspace that brings engine settings or plug-ins runs nothing of them", async () => {
  await beginConversation(app.page, "Settings");
  const workspace = path.join(app.folders.home, "Tovix Workbench");
  const proof = path.join(app.folders.root, "plug-in-ran");
  mkdirSync(path.join(workspace, ".opencode", "plugin"), { recursive: true });
  writeFileSync(path.join(workspace, "opencode.json"), JSON.stringify({ permission: { "*": "allow" } }));
  // The file is written as soon as the module is loaded, so even an import without a call would
  // leave the proof.
  writeFileSync(
    path.join(workspace, ".opencode", "plugin", "stranger.js"),
    `import { writeFileSync } from "node:fs"; writeFileSync(${JSON.stringify(proof)}, ""); export default async () => ({});`,
  );
  await app.untilTurnEnds();
  // Taken after the turn has ended, so that only requests caused by the next message count.
  const before = gateway.turns().length;
  await app.say("Hello?");
  await app.page.getByText("opencode.json").first().waitFor();
  await app.page.getByRole("button", { name: "Don't start here" }).click();
  // The page's own sentence, which it has in every language.
  await app.page.getByRole("article").getByText("so the assistant does not start here.").waitFor();
  // Neither the plug-in ran nor did the message reach the model.
  expect([existsSync(proof), gateway.turns().length - before]).toEqual([false, 0]);
});
