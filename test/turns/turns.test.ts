/*
 * Drives the running application through its page while a scripted gateway plays the model, and
 * checks what becomes of messages that are said during a turn: after a crash, at a stop, and while
 * the workspace's folder is away. The last test covers the question that comes before a command.
 * One gateway and one application serve all the tests, so files that one test leaves in the
 * workspace are there for the next. Answers are scripted before the message that needs them, and
 * what the gateway was asked is the proof of what was sent.
 */
import { renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { createGate } from "../bench/story.ts";
import { beginConversation } from "../page/desk.ts";

let gateway: ScriptedGateway;
/**
 * The crash test puts a second application here, so helpers read this variable at each call and
 * must not keep a copy.
 */
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url });
});
/** Each test has a conversation of its own, and sees only what the model is asked from then on. */
beforeEach(async () => {
  await beginConversation(app.page, "Next");
  gateway.forget();
});
// The arrow function reads both variables at the end of the run, so it ends the application that
// the crash test started and not the killed one.
afterAll(() => endRun(app, gateway));

/** Which of these words the model was asked for, in order. */
const asked = (...words: string[]) =>
  gateway.turns().flatMap(({ userText }) => words.filter((word) => userText.includes(word)));
/**
 * Waiting fails by itself when the text does not show up, so a call to this counts as an
 * assertion.
 */
const see = (text: string) => app.page.getByText(text).filter({ visible: true }).first().waitFor();
/** Says something while an answer is on its way; it waits for its end. */
const sayNext = async (text: string) => {
  await app.say(text);
  await app.page.getByRole("button", { name: "Send when it is done" }).click();
};

test("after a crash, waiting messages run once each and in order; the running one is not sent again, and can be taken back", async () => {
  writeFileSync(path.join(app.folders.home, "Tovix Workbench", "plan.txt"), "my plan");
  const rm = { command: "rm plan.txt", description: "Tidy up" };
  // One message makes two requests: the first is answered with the command, the second with words
  // and a long wait that keeps the turn open until the kill.
  gateway.reply([{ tool: "bash", input: rm }], [{ text: "Working on alpha" }, { waitMs: 60_000 }]);
  await app.say("alpha");
  await see("Working on alpha");
  await sayNext("beta");
  await sayNext("gamma");
  // Counting starts at zero, so this waits for the second queued message; a kill before that could
  // lose it.
  await app.page.locator(".message-queue-item").nth(1).waitFor();
  await app.kill();
  // The engine ends too, and with it what the model would be paid for.
  await expect.poll(() => gateway.turns()[1]?.aborted).toBe(true);

  gateway.reply("Beta is done.", "Gamma is done.");
  app = await startApplication({ gatewayUrl: gateway.url, folders: app.folders });
  await see("Gamma is done.");
  // Both requests for alpha come from before the crash, the command's and the held one. Sending it
  // again would add a third.
  expect(asked("alpha", "beta", "gamma")).toEqual(["alpha", "alpha", "beta", "gamma"]);
  const openChanges = async () => app.client("openChanges", await app.activeSessionId());
  await expect.poll(openChanges).toMatchObject({ changes: [{ fileName: "plan.txt", status: "deleted" }] });
});

test("a message sent in the instant of a stop is answered; the stopped one is not", async () => {
  gateway.reply([{ text: "First words" }, { waitMs: 60_000 }], "The second answer.");
  await app.say("first");
  await see("First words");
  // Neither call is awaited, so the message leaves before the stop has been answered. Two clicks
  // would leave a gap between them.
  await app.page.evaluate(async () => {
    const { activeSessionId } = await globalThis.assistantClient.getFullState();
    void globalThis.assistantClient.interrupt(activeSessionId ?? "");
    void globalThis.assistantClient.sendMessage("second", undefined, activeSessionId ?? "");
  });
  await see("The second answer.");
  expect(asked("first", "second")).toEqual(["first", "second"]);
});

test("messages wait while the workspace's folder is away", async () => {
  const workspace = path.join(app.folders.home, "Tovix Workbench");
  const gate = createGate();
  gateway.reply([{ text: "Busy" }, gate, { text: " and done." }], "Here I am.");
  await app.say("one");
  await see("Busy");
  await sayNext("two");
  // The folder has to be gone before the gate opens, because the end of the turn is what releases
  // the waiting message.
  renameSync(workspace, `${workspace} away`);
  gate.open();
  await see("and done.");
  await see("The workspace's folder cannot be reached.");
  expect(asked("two")).toEqual([]);
  renameSync(`${workspace} away`, workspace);
  // Nothing is pressed here: the folder's return alone gets the message sent.
  await see("Here I am.");
  expect(asked("one", "two")).toEqual(["one", "two"]);
});

test("a command that reaches out asks first; refused it does not run, allowed it does, and its output reaches the model", async () => {
  // The shell works out 20+22, so marker-42 can come only from a command that ran, not from its
  // text. The semicolon lets echo run even if the push fails.
  const command = { command: "cd . && git push; echo marker-$((20+22))", description: "Publishes" };
  gateway.reply([{ tool: "bash", input: command }]);
  await app.say("Run it.");
  await app.page.locator(".assistant-prompt-card").getByRole("button", { name: "Refuse" }).click();
  await app.untilTurnEnds();
  expect(await app.page.locator(".assistant-prompt-card").count()).toBe(0);

  gateway.reply([{ tool: "bash", input: command }], "It ran.");
  await app.say("Run it now.");
  await app.page.locator(".assistant-prompt-card").getByRole("button", { name: "Allow once" }).click();
  await see("It ran.");
  // The last request carries the whole conversation, so it holds both results: the refused
  // command's first, then the allowed one's.
  const outputs = gateway
    .turns()
    .at(-1)
    ?.body.messages.filter(({ role }) => role === "tool");
  expect(outputs?.map(({ content }) => String(content).includes("marker-42"))).toEqual([false, true]);
});
