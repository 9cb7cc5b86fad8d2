/*
 * Checks that the page, the message store, the client channel and the model agree on a
 * conversation's history after rewinds, retries, queued messages, crashes and quits. A test
 * scripts the gateway's replies, acts through the page or the client, waits until the conversation
 * is quiet, and compares the history as short lines such as "ask-1" and "completed answer-1". The
 * variables app and sessionId are shared: each test gets a new conversation, while a restart puts
 * another application on the same folders into app.
 */
import { renameSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openMessageDatabase } from "../../src/main/store/schema/index.ts";
import { TurnInputStore } from "../../src/main/store/turn-inputs/index.ts";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import {
  channelLines,
  channelMessages,
  createGate,
  modelWords,
  pageWords,
  storedLines,
  untilQuiet,
} from "../bench/story.ts";
import { beginConversation } from "../page/desk.ts";

/**
 * Long enough for a test to act before the silent retry comes. The application gets it through
 * env, so each start has to pass env again.
 */
const RETRY_PAUSE_MS = 4000;
const env = { TOVIX_RESCUE_DELAY_MS: String(RETRY_PAUSE_MS) };
const REFUSED: Step[] = [{ status: 400, message: "Refused by the script" }];
/** A tool call that is written as text is asked for again, silently, after the pause. */
const GARBLED = "<tool_call><function=read></function></tool_call>";

let gateway: ScriptedGateway;
let app: RunningApplication;
/**
 * Read after the new conversation has opened, since it is the id of whichever conversation is
 * active. A test that begins another one has to set it again.
 */
let sessionId: string;

beforeAll(async () => {
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url, env });
});
/** Each test has a conversation of its own, and sees only what the model is asked from then on. */
beforeEach(async () => {
  await beginConversation(app.page, "Next");
  sessionId = await app.activeSessionId();
  gateway.forget();
});
afterAll(() => endRun(app, gateway));

/**
 * A function rather than a stored locator, because app is replaced at a restart and a locator made
 * earlier would belong to the closed page.
 */
const open = () => app.page.locator(".session-messages.is-active");
/**
 * Takes the last match, since the same words may also stand further up in the conversation.
 */
const see = (text: string) => open().getByText(text).last().waitFor();
const tryAgain = () => open().getByRole("button", { name: "Try again" }).last().click();
const startAgain = async () => {
  app = await startApplication({ gatewayUrl: gateway.url, folders: app.folders, env });
};
/** Gives what the model was told. */
async function exchange(number: number): Promise<string[]> {
  // The reply has to be queued before the message is said. The wait for quiet comes before the
  // reading, so that the turn is finished when its latest request is examined.
  gateway.reply(`answer-${number}`);
  await app.say(`ask-${number}`);
  await see(`answer-${number}`);
  await untilQuiet(app, sessionId);
  return modelWords(gateway.turns().at(-1));
}
async function expectHistory(...lines: string[]): Promise<void> {
  // The store is polled because it may be written after the page shows the answer. Once it agrees,
  // the channel must give the same lines at the first reading.
  await expect.poll(() => storedLines(app, sessionId)).toEqual(lines);
  expect(await channelLines(app, sessionId)).toEqual(lines);
}
const lastTurnId = async () => (await channelMessages(app, sessionId)).at(-1)?.turnId ?? "";

test("a rewind takes the whole request: after a retry, a silent repair, and words that were added", async () => {
  await exchange(1);
  // Expects the given lines after the first exchange, rewinds the last answer, and then requires
  // the page, the store and the channel to be back at that first exchange. Each of the three cases
  // below therefore begins from the same history.
  const rewindLast = async (...lines: string[]) => {
    await untilQuiet(app, sessionId);
    await expectHistory("ask-1", "completed answer-1", ...lines);
    await open().locator(".assistant-rewind-btn").last().click();
    await app.page.locator(".confirm-dialog-confirm").click();
    await expect.poll(() => pageWords(app)).toEqual(["ask-1", "answer-1"]);
    await expectHistory("ask-1", "completed answer-1");
  };

  // The refusal is answered by a click on "Try again". The request then stands once in the
  // history, with the refused attempt gone from it.
  gateway.reply(REFUSED, "answer-2");
  await app.say("ask-2");
  await tryAgain();
  await see("answer-2");
  await rewindLast("ask-2", "completed answer-2");

  gateway.reply(GARBLED, "answer-3");
  await app.say("ask-3");
  await see("answer-3");
  // The repeated request holds neither the garbled answer nor a second "ask-3".
  expect(modelWords(gateway.turns().at(-1))).toEqual(["ask-1", "answer-1", "ask-3"]);
  await rewindLast("ask-3", "completed answer-3");

  const gate = createGate();
  // The gate keeps the first answer open after its text has been shown, so the added words reach a
  // turn that is still running. Opening it ends that answer, and the next reply serves "add-4".
  gateway.reply([{ text: "answer-4" }, gate], "answer-5");
  await app.say("ask-4");
  await see("answer-4");
  expect(await app.client("steerMessage", "add-4", undefined, sessionId)).toMatchObject({ steered: true });
  gate.open();
  await see("answer-5");
  expect(modelWords(gateway.turns().at(-1))).toEqual(["ask-1", "answer-1", "ask-4", "answer-4", "add-4"]);
  // The two user lines belong to one request. A rewind that went back just to the words added last
  // would leave "ask-4" behind.
  await rewindLast("ask-4", "add-4", "completed answer-5");

  expect(await exchange(6)).toEqual(["ask-1", "answer-1", "ask-6"]);
  expect(JSON.stringify(gateway.turns().at(-1)?.body)).not.toContain("tovixTurnId");
});

test("after a rewind the model learns that the files keep what was done, unless the user rejects that too", async () => {
  const filePath = path.join(app.folders.home, "Tovix Workbench", "note.txt");
  const write = async (number: number, tool: string, input: object) => {
    // One message takes two replies: the tool call, and the text that follows the tool's result.
    gateway.reply([{ tool, input: { filePath, ...input } }], `answer-${number}`);
    await app.say(`ask-${number}`);
    await see(`answer-${number}`);
    await untilQuiet(app, sessionId);
  };
  // Gives two findings: whether the question before the rewind mentions file changes, and what the
  // next request tells the model. It rewinds the latest turn and puts a new one in its place, so
  // consecutive calls always start from "ask-1", "answer-1" and one more turn.
  const toldAfterRewind = async (number: number) => {
    await open().locator(".assistant-rewind-btn").last().click();
    const question = await app.page.getByRole("alertdialog").innerText();
    await app.page.locator(".confirm-dialog-confirm").click();
    await expect.poll(() => pageWords(app)).toEqual(["ask-1", "answer-1"]);
    await exchange(number);
    return [question.includes("“File changes”"), gateway.turns().at(-1)?.userText];
  };
  await write(1, "write", { content: "Monday" });
  await write(2, "edit", { oldString: "Monday", newString: "Tuesday" });
  const left = expect.stringContaining('not what was done for them in "note.txt"');
  // Turn 2 changed Monday to Tuesday, so its rewind mentions the file changes, and the model is
  // told that the file still has them. Turn 3 changed no file, so the next rewind does not mention
  // any.
  expect(await toldAfterRewind(3)).toEqual([true, left]);
  expect(JSON.stringify(gateway.turns().at(-1)?.body)).toContain("since you last looked");
  // Also when the message that was told so is taken back.
  expect(await toldAfterRewind(4)).toEqual([false, left]);
  // With the change itself rejected, the earlier note would be false. The next request must drop
  // it and say instead that the user took the change back.
  expect(await app.client("rejectChange", sessionId, filePath)).toMatchObject({ ok: true });
  expect(await toldAfterRewind(5)).toEqual([false, expect.not.stringContaining("what was done for them")]);
  expect(gateway.turns().at(-1)?.userText).toContain('took back your latest changes to "note.txt"');
});

test("whoever answers a request again, or a corrected one after all was taken back, learns what a command has changed for it", async () => {
  // The file is changed by a shell command, not by a tool that names the file it writes, so the
  // name has to be learnt in another way.
  const command = "echo 105 > prices.txt";
  gateway.reply([{ tool: "bash", input: { command, description: "Raises the price" } }], "answer-1");
  await app.say("ask-1");
  await see("answer-1");
  // The second of these replaces an answer that has changed nothing.
  for (const answer of ["answer-2", "answer-3"]) {
    await untilQuiet(app, sessionId);
    gateway.reply(answer);
    await open().getByRole("button", { name: "Answer again" }).last().click();
    await see(answer);
    expect(gateway.turns().at(-1)?.userText).toContain('have changed these files: "prices.txt"');
  }
  await untilQuiet(app, sessionId);
  await open().locator(".assistant-rewind-btn").last().click();
  await app.page.locator(".confirm-dialog-confirm").click();
  await expect.poll(() => pageWords(app)).toEqual([]);
  // The conversation is empty by now, so no earlier message can carry the note; it has to come
  // with the next request.
  await exchange(4);
  expect(gateway.turns().at(-1)?.userText).toContain('not what was done for them in "prices.txt"');
});

// Each row has a name, the action that withdraws the request, and the lines that must remain. The
// actions are functions because app and sessionId have no value yet when the table is built. A
// rewind removes the request, while archiving keeps it with its failed answer.
test.each([
  ["a rewind", async () => app.client("rewindSession", sessionId, await lastTurnId()), []],
  ["archiving", () => app.client("archiveSession", sessionId), ["ask-1", "failed"]],
])("%s in the pause before a silent retry cancels it", async (_case, withdraw, lines) => {
  gateway.reply(GARBLED);
  await app.say("ask-1");
  // The failed answer in the store marks the start of the pause. Acting sooner would meet the
  // first attempt and not the waiting retry.
  await expect.poll(() => storedLines(app, sessionId)).toEqual(["ask-1", "failed"]);
  expect(await withdraw()).toMatchObject({ ok: true });
  // Nothing tells that a retry does not come.
  await pause(1.5 * RETRY_PAUSE_MS);
  // The wait was 6000 ms against a pause of 4000 ms, so a retry that was still planned would have
  // shown up as a second turn.
  expect(gateway.turns()).toHaveLength(1);
  await expectHistory(...lines);
});

test("a message that is sent while a rewind waits for the engine comes after the rewind", async () => {
  await exchange(1);
  await exchange(2);
  // After a new start the engine is not ready at once, which gives the rewind something to wait
  // for.
  await app.stop();
  await startAgain();
  gateway.reply("answer-3");
  await open().locator(".assistant-rewind-btn").last().click();
  // The click and the sending run in one script inside the page, so no round trip to the test
  // gives the rewind time to finish. The empty timeout lets the click's handlers run before the
  // message is sent.
  const sent = await app.page.locator(".confirm-dialog-confirm").evaluate(async (button: HTMLElement, id) => {
    button.click();
    await new Promise((resolve) => setTimeout(resolve));
    return globalThis.assistantClient.sendMessage("ask-3", undefined, id);
  }, sessionId);
  // Proves that the message met a rewind in progress. Without this the test could pass with the
  // two simply following each other.
  expect(sent).toMatchObject({ queued: true });

  await expect.poll(() => pageWords(app)).toEqual(["ask-1", "answer-1", "ask-3", "answer-3"]);
  await expectHistory("ask-1", "completed answer-1", "ask-3", "completed answer-3");
  expect(modelWords(gateway.turns().at(-1))).toEqual(["ask-1", "answer-1", "ask-3"]);
});

test("a new message stays behind one that rests in the queue", async () => {
  const workspace = path.join(app.folders.home, "Tovix Workbench");
  const gate = createGate();
  gateway.reply([{ text: "answer-1" }, gate], "answer-2", "answer-3");
  await app.say("ask-1");
  await see("answer-1");
  await app.client("sendMessage", "ask-2", undefined, sessionId);
  // With the folder gone, "ask-2" cannot begin when the gate opens, and it stays at the head of
  // the queue.
  renameSync(workspace, `${workspace} away`);
  gate.open();
  // Told at the second refusal, which two seconds of rest follow.
  const events = async () => JSON.stringify(await app.client("getRuntimeSnapshot", sessionId));
  await expect.poll(events).toContain("queuedMessageWaiting");
  renameSync(`${workspace} away`, workspace);
  // The folder is back, so nothing but the order of the queue keeps "ask-3" from starting ahead of
  // "ask-2".
  await app.client("sendMessage", "ask-3", undefined, sessionId);

  const words = ["ask-1", "answer-1", "ask-2", "answer-2", "ask-3"];
  await expect.poll(() => pageWords(app)).toEqual([...words, "answer-3"]);
  expect(modelWords(gateway.turns().at(-1))).toEqual(words);
});

test("a message that a crash kept from the engine is reported as not delivered, and can be sent again", async () => {
  await exchange(1);
  const turnId = await lastTurnId();
  await app.stop();
  // What a crash right after the admission leaves.
  const db = openMessageDatabase(path.join(app.folders.userData, "messages.db"));
  const ledger = new TurnInputStore(db, { currentSnapshot: () => null });
  // Copied from a turn that the application admitted itself, so the entry made by hand carries the
  // same scope as a real one.
  const ownerScope = ledger.getTurnInputByTurnId(turnId)?.ownerScope ?? "";
  // Admits the request and does nothing more: no engine hears of it and no answer is stored. The
  // database is closed before the application opens it again.
  ledger.admitTurnInput(sessionId, { turnId: "lost", delivery: "direct", userText: "ask-2" }, { ownerScope });
  db.close();

  await startAgain();
  await see("It is safe to send it again.");
  await expectHistory("ask-1", "completed answer-1", "ask-2", "blocked");
  gateway.reply("answer-2");
  await tryAgain();
  await see("answer-2");
  await expectHistory("ask-1", "completed answer-1", "ask-2", "completed answer-2");
  // Two requests in the whole test: the lost message never reached the model, and the second
  // attempt holds "ask-2" once.
  expect(gateway.turns().map(modelWords)).toEqual([["ask-1"], ["ask-1", "answer-1", "ask-2"]]);
  // The notice that the answer replaced is not counted.
  await expect.poll(() => app.page.locator(".session-item.active .session-meta").innerText()).toBe("4");
});

test("after a crash the streamed text stands above the notice, and both keep their place", async () => {
  // As one that nobody has named.
  await beginConversation(app.page, "New conversation");
  sessionId = await app.activeSessionId();
  // Nobody keeps this gate, so it cannot be opened and the turn stays unfinished until the kill.
  gateway.reply([{ text: "answer-1" }, createGate()]);
  await app.say("ask-1");
  await see("answer-1");
  await app.kill();
  await startAgain();
  const shown = () => open().innerText();
  // The s flag lets the dot match line breaks, so the pattern checks the order of the parts across
  // the whole conversation.
  await expect.poll(shown).toMatch(/ask-1.*answer-1\s+Tovix closed unexpectedly before/s);
  await expect.poll(() => app.page.locator(".session-item.active").innerText()).toContain("ask-1");
  // After a crash no retry is offered, unlike after the orderly quit in the next test.
  expect(await open().getByRole("button", { name: "Try again" }).count()).toBe(0);

  expect(await exchange(2)).toContain("ask-1");
  await app.stop();
  await startAgain();
  await expect.poll(shown).toMatch(/ask-1.*answer-1\s+Tovix closed unexpectedly before.*ask-2.*answer-2/s);
  // The second start must find the notice in its place and not add another.
  expect((await shown()).match(/closed unexpectedly/g)).toHaveLength(1);
  await expectHistory("ask-1", "outcome_unknown answer-1", "ask-2", "completed answer-2");
});

test("a quit stops the open turn, keeps its text and offers to try again", async () => {
  gateway.reply([{ text: "answer-1" }, createGate()], "answer-2");
  await app.say("ask-1");
  await see("answer-1");
  await app.stop();
  await startAgain();
  const shown = () => open().innerText();
  await expect.poll(shown).toMatch(/ask-1.*answer-1\s+Stopped when Tovix closed/s);
  await expectHistory("ask-1", "interrupted answer-1");

  await tryAgain();
  await expect.poll(() => pageWords(app)).toEqual(["ask-1", "answer-2"]);
  await expectHistory("ask-1", "completed answer-2");
  // The model is given the text that was cut off, although the page and the store have replaced it
  // with "answer-2".
  expect(modelWords(gateway.turns().at(-1))).toEqual(["ask-1", "answer-1"]);
});
