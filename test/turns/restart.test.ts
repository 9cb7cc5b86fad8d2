/*
 * Prepares conversations, restarts the application once, and checks that the page, the store, the
 * engine and the model go on from where they were. The tests depend on each other and must run in
 * this order: "Garden" has turns taken back, "Sum" gets a contract, and "Letters" is left with an
 * open turn when the sixty-turn test stops the application. The tests after it open these
 * conversations again by name. Replies are scripted at the gateway, which forgets its earlier
 * turns before each test.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { endRun, makeFolders, type RunningApplication, startApplication } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { storeTurns } from "../bench/history.ts";
import { channelMessages, createGate, untilQuiet } from "../bench/story.ts";
import { beginConversation, reload, rowOf } from "../page/desk.ts";

/*
 * What an orderly restart must leave as it was. The first tests prepare three conversations, then the application
 * starts again, once for all of them.
 */

const TURNS = 60;
/**
 * Pixels for one turn of the wheel. The movement allowed at the end of the scrolling test is
 * reckoned from it.
 */
const WHEEL = 800;
const OBJECTIVE = "Make sum() add";

const folders = makeFolders();
const workspace = path.join(folders.home, "Tovix Workbench");
let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  // Only in a repository can the engine keep old contents of files.
  mkdirSync(workspace);
  writeFileSync(path.join(workspace, "plan.txt"), "roses\n");
  // The author is given with the command, so the commit also works on a machine where git knows no
  // user.
  const author = ["-c", "user.name=A", "-c", "user.email=a@example.org"];
  for (const command of [
    ["init", "-q"],
    ["add", "."],
    [...author, "commit", "-qm", "Begin"],
  ])
    execFileSync("git", command, { cwd: workspace });
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url, folders });
});
beforeEach(({ onTestFailed }) => {
  gateway.forget();
  // The end of the application's output is printed when a test fails, as the cause may lie outside
  // the page.
  onTestFailed(() => console.error(app.output().slice(-4000)));
});
afterAll(() => endRun(app, gateway));

/**
 * Reads what the user said in the open conversation, without the answers.
 */
const words = () => app.page.locator(".session-messages.is-active .runtime-user-body").allInnerTexts();
async function say(text: string, answer: string): Promise<void> {
  await app.say(text);
  await app.page.getByText(answer).last().waitFor();
  await app.untilTurnEnds();
}

test("going back takes turns from the page and the store, and leaves files as the user has them", async () => {
  await beginConversation(app.page, "Garden");
  const edit = { filePath: path.join(workspace, "plan.txt"), oldString: "roses", newString: "tulips" };
  // Five replies for three messages: the first two take one each, and the third takes the reading,
  // the edit and the closing text.
  gateway.reply(
    "Hello.",
    "I will.",
    [{ tool: "read", input: { filePath: edit.filePath } }],
    [{ tool: "edit", input: edit }],
    "Tulips it is.",
  );
  await say("Good morning", "Hello.");
  await say("Remember the roses", "I will.");
  await say("Make it tulips", "Tulips it is.");
  // The file now holds neither roses nor tulips, so putting back either the old or the edited
  // content would be noticed.
  writeFileSync(path.join(workspace, "plan.txt"), "what I wrote myself");

  // Counting starts at 0, so this is the second answer. Going back there takes "Remember the
  // roses" and "Make it tulips" and leaves "Good morning".
  await app.page.locator(".assistant-rewind-btn").nth(1).click();
  await app.page.locator(".confirm-dialog-confirm").click();
  await expect.poll(words).toEqual(["Good morning"]);
  expect(readFileSync(path.join(workspace, "plan.txt"), "utf8")).toBe("what I wrote myself");

  // After the reload the page has to build the conversation from what is stored, so turns that
  // were merely hidden would return.
  await app.page.reload();
  await app.page.getByText("Hello.").waitFor();
  expect(await words()).toEqual(["Good morning"]);
});

/** What the model was last told in the turn, and what is stored with the answer. */
async function exchange(text: string, ...replies: Parameters<ScriptedGateway["reply"]>) {
  const sessionId = await app.activeSessionId();
  // Counted before the message is said. A turn adds two entries, the question and its answer, so
  // with 4 before it the poll waits for 6.
  const before = (await channelMessages(app, sessionId)).length;
  gateway.reply(...replies);
  await app.say(text);
  await expect
    .poll(async () => (await channelMessages(app, sessionId)).length, { timeout: 60_000 })
    .toBe(before + 2);
  await untilQuiet(app, sessionId);
  const answer = (await channelMessages(app, sessionId)).at(-1);
  return { told: gateway.turns().at(-1)?.userText, content: answer?.content, meta: answer?.record?.meta };
}

test("a task's contract reaches the model, and takes its commit", async () => {
  await beginConversation(app.page, "Sum");
  const plain = await exchange("What is the capital of France?", "Paris.");
  expect(plain).toMatchObject({
    content: "Paris.",
    meta: { taskContract: null, taskCore: { schemaVersion: 1 } },
  });
  expect(plain.told).not.toContain("<tovix_task_contract>");

  expect((await exchange("你是谁")).content).toContain("青岚助手");
  // The count is still that of the question about France: this answer came without a request to
  // the model.
  expect(gateway.turns()).toHaveLength(1);

  const offered = gateway.turns()[0]?.body.tools?.map((tool) => tool.function.name);
  // The tool is found by the end of its name in the list that the model was offered, so a prefix
  // does not matter.
  const commit = offered?.find((name) => name.endsWith("intent_contract_commit")) ?? "";
  const task = await exchange(
    "Fix this code. Do not rename it",
    [{ tool: commit, input: { objective: OBJECTIVE } }],
    "Which file?",
  );
  expect(task.told).toContain("expected_output: a file or an answer, as the request says");
  expect(task.meta?.taskContract?.intentContract).toMatchObject({ objective: OBJECTIVE, revision: 1 });
});

test("sixty turns are all there after a restart, once and in order, and nothing jumps on the way up to them", async () => {
  // The application ends while the assistant still works in another conversation.
  await beginConversation(app.page, "Letters");
  // The gate is not kept, so this turn is still open when the application stops. The next test
  // looks for the mark that this leaves.
  gateway.reply([{ text: "I write." }, createGate()]);
  await app.say("Write to Li");
  await app.see("I write.");
  await beginConversation(app.page, "Sixty");
  const sessionId = await app.activeSessionId();
  // The first turn is a real one, so that the engine knows the conversation.
  gateway.reply("Say 1.");
  await app.say("Ask 1.");
  await app.see("Say 1.");
  await app.untilTurnEnds();
  await app.stop();
  const numbers = Array.from({ length: TURNS }, (_, index) => index + 1);
  // Turns 2 to 60, with answers of unequal length so that the messages differ in height. Turn 2
  // repeats the filler 14 times, turn 3 once (21 % 20) and turn 20 not at all.
  const later = numbers.slice(1).map((number) => ({
    ask: `Ask ${number}.`,
    answer: `Say ${number}. ${"Some more words. ".repeat((number * 7) % 20)}`,
  }));
  // Written while the application is stopped, so that it first meets these turns when it starts.
  storeTurns(folders, sessionId, later, Date.now());
  app = await startApplication({ gatewayUrl: gateway.url, folders });
  const { page } = app;
  await page.getByText(`Say ${TURNS}.`).waitFor();

  const panel = page.locator(".session-messages.is-active");
  // The watching has to begin before the first turn of the wheel, or an early jump would be
  // missed.
  await panel.evaluate(followMessageInSight);
  // The wheel acts on whatever lies under the mouse, so the pointer must be over the messages
  // first.
  await panel.hover();
  const first = panel.getByText("Ask 1.", { exact: true });
  const nextFrame = () => page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  // Until the way up has reached it, the first message is not in the page at all. Two frames after
  // each turn of the wheel give the page time to add older messages and lay them out.
  while ((await first.count()) === 0) {
    await page.mouse.wheel(0, -WHEEL);
    await nextFrame();
    await nextFrame();
  }
  // The labels are taken in the order of the page, so one comparison finds turns that are missing,
  // doubled or out of place.
  const said = (await panel.textContent())?.match(/(?:Ask|Say) \d+\./g);
  expect(said).toEqual(numbers.flatMap((number) => [`Ask ${number}.`, `Say ${number}.`]));
  const { up, down } = await page.evaluate(() => globalThis.farthestMoves);
  // Scrolling up moves the messages down the screen. A move upwards is therefore a jump, and less
  // than 3 pixels of it is tolerated.
  expect(up).toBeLessThan(3);
  // Two turns of the wheel may come in one frame; a page of messages is much higher.
  expect(down).toBeLessThanOrEqual(2 * WHEEL);
  const newest = await app.client("getSessionConversation", sessionId, { limit: 1, preferLocal: true });
  // An engine that runs for this conversation would have been asked.
  expect(newest).toMatchObject({ ok: true, source: "tovix-local-first" });
});

test("a conversation whose turn ended with the application is marked until it is opened", async () => {
  const mark = rowOf(app.page, "Letters").getByLabel("Did not finish, not yet viewed");
  await mark.waitFor();
  await rowOf(app.page, "Letters").click();
  await app.see("Stopped when Tovix closed");
  // Another conversation is opened before the reload, so the mark is not absent merely because
  // "Letters" is the one on show.
  await rowOf(app.page, "Sum").click();
  await expect.poll(words).toContain("What is the capital of France?");
  await reload(app.page);
  // count does not wait, so the row must be there first; on a page still loading it would be 0 in
  // any case.
  await rowOf(app.page, "Letters").waitFor();
  expect(await mark.count()).toBe(0);
});

test("after the restart the model knows nothing of what was taken back", async () => {
  await rowOf(app.page, "Garden").click();
  await expect.poll(words).toEqual(["Good morning"]);
  gateway.reply("Good evening.");
  await say("And now?", "Good evening.");
  expect(await words()).toEqual(["Good morning", "And now?"]);
  const known = JSON.stringify(gateway.turns().at(-1)?.body.messages);
  // "Good morning" shows that the history was passed on. The other two words occurred in the turns
  // taken back, so either of them would mean that the engine still had those turns.
  expect(["Good morning", "roses", "tulips"].map((word) => known.includes(word))).toEqual([
    true,
    false,
    false,
  ]);
});

test("after the restart a task goes on under its contract", async () => {
  await rowOf(app.page, "Sum").click();
  await expect.poll(words).toContain("What is the capital of France?");
  const { told } = await exchange("continue", "Which file, please?");
  // The message "continue" names neither. The objective comes from the tool call before the
  // restart, and the ban on renaming from the user's own words then.
  expect(told).toContain(`- Wanted: ${OBJECTIVE}\n- The user said: Do not rename it\n`);
});

declare global {
  /** How far a message in sight moved from one frame to the next, in pixels. */
  var farthestMoves: { up: number; down: number };
}

/** Runs in the page. */
function followMessageInSight(panel: Element): void {
  // The function is sent to the page as source text, so it can use its argument and the page's
  // globals but no variable of this module.
  const topOf = (element: Element) => element.getBoundingClientRect().top;
  const moves = { up: 0, down: 0 };
  globalThis.farthestMoves = moves;
  let followed: { message: Element; top: number } | null = null;
  const look = () => {
    // A message that has left the page has no position to compare, so it counts as not moved. One
    // that went from 100 to 900 gives 800, which raises down and leaves up as it was.
    const moved = followed?.message.isConnected ? topOf(followed.message) - followed.top : 0;
    moves.up = Math.max(moves.up, -moved);
    moves.down = Math.max(moves.down, moved);
    const messages = [...panel.querySelectorAll("[data-message-key]")];
    // Follows the first message whose top is below the panel's upper edge. Older messages added
    // above it would push it down if the scroll position were not adjusted.
    const message = messages.find((one) => topOf(one) > topOf(panel));
    // Chosen anew in each frame, so a difference covers one frame and not the whole way scrolled.
    followed = message ? { message, top: topOf(message) } : null;
    requestAnimationFrame(look);
  };
  // The first call has nothing to compare with; it records a starting position and sets the loop
  // going.
  look();
}
