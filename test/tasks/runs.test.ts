/*
 * Checks what the user sees of a turn's life: the plan, the sub-agent, the task centre, and how a
 * broken-off turn is continued. The gateway plays its replies in order, with gates to hold a turn
 * at a chosen moment and status 400 to break one off. The page is read through small helpers,
 * while stored messages and snapshots confirm what the application recorded. Except in the first
 * test, each one begins its own conversation, but the task dock is shared, so unseen results must
 * be opened before the next test.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import {
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../bench/application.ts";
import { type ScriptedGateway, type Step, startGateway } from "../bench/gateway.ts";
import { channelMessages, createGate, untilQuiet } from "../bench/story.ts";
import { beginConversation, reload } from "../page/desk.ts";

/**
 * Made once for the whole run, so that `start` can launch the application again on the same data
 * after a kill.
 */
const folders = makeFolders();
const notes = path.join(folders.home, "Tovix Workbench", "notes.txt");
let gateway: ScriptedGateway;
let app: RunningApplication;

const start = async () => {
  app = await startApplication({ gatewayUrl: gateway.url, folders, env: { HOME: folders.home } });
};

beforeAll(async () => {
  gateway = await startGateway();
  await start();
  writeFileSync(notes, "Figures of the year");
});
beforeEach(({ onTestFailed }) => onTestFailed(() => console.error(app.output().slice(-4000))));
afterAll(async () => {
  await app?.stop();
  await gateway?.stop();
  removeFolders(folders);
});

const at = (selector: string) => app.page.locator(selector);
const shows = (selector: string, text: string) => at(selector).getByText(text).first().waitFor();
const read = (filePath: string): Step => ({ tool: "read", input: { filePath } });
/**
 * A phrase from the message by which the application continues a turn itself. It should reach the
 * model but never the page.
 */
const CONTINUATION = "parent-task closure recovery";

test("the plan and a sub-agent's work show while the turn runs, and the task centre leads back to it", async () => {
  const sessionId = await app.activeSessionId();
  const todos = [
    { content: "Collect the figures", status: "in_progress", priority: "high" },
    { content: "Sum them up", status: "pending", priority: "high" },
  ];
  const gate = createGate();
  // The replies are taken in order by both agents: the plan and the task go to the main agent, the
  // next two to the sub-agent, and the last two to the main agent again. The gate holds the
  // sub-agent after its text, so the turn is still running while the page is examined.
  gateway.reply(
    [{ tool: "todowrite", input: { todos } }],
    [{ tool: "task", input: { description: "Find the figures", prompt: "Look.", subagent_type: "general" } }],
    [read(`${notes}.missing`), read(notes)],
    [{ text: "They stand in the notes.", pieces: 5 }, gate],
    [{ tool: "todowrite", input: { todos: todos.map((todo) => ({ ...todo, status: "completed" })) } }],
    "Here they are.",
  );
  await app.say("Hello, go ahead.");
  const isWatched = async () => {
    await shows("#liveTaskStrip", "Plan: 0 of 2 done · Now: Collect the figures");
    await shows(".assistant-subagent-preview", "They stand in the notes.");
    // One read that failed doesn't make a failed sub-agent.
    expect(await at(".assistant-subagent-row").innerText()).not.toMatch(/failed/i);
  };
  await isWatched();
  // After a reload the page has to rebuild the same view from what the application holds, in the
  // middle of the turn.
  await reload(app.page);
  await isWatched();

  // The turn must end out of sight, because the task centre is there to lead back to results not
  // yet seen.
  await beginConversation(app.page, "Elsewhere");
  expect(await at("#liveTaskStrip").isVisible()).toBe(false);
  await shows("#taskCenterDock", "1 running");
  gate.open();
  await shows("#taskCenterDock", "1 finished");
  await at("#taskCenterToggle").click();
  await at(".task-center-item").getByText("Here they are.").click();
  await shows(".session-messages.is-active", "Plan: 2 of 2 done");
  // Once the result was opened, nothing is left to announce.
  await at("#taskCenterDock").waitFor({ state: "hidden" });

  const meta = (await channelMessages(app, sessionId)).at(-1)?.record?.meta;
  expect(meta).toMatchObject({ taskRun: { status: "completed" }, subagentTelemetry: { count: 1 } });
  const snapshot = await app.client("getRuntimeSnapshot", sessionId);
  expect(snapshot).toMatchObject({
    taskRun: null,
    taskLifecycles: [{ status: "observed", deliveryStatus: "delivered" }],
  });
});

test("a fix that broke off is continued once, and its failing tests leave it unverified", async () => {
  await beginConversation(app.page, "Fixing");
  const sessionId = await app.activeSessionId();
  await app.client("setSessionPermission", sessionId, "full");
  const fix: Step = {
    tool: "write",
    input: { filePath: path.join(path.dirname(notes), "app.js"), content: "1" },
  };
  const failingTests: Step = { tool: "bash", input: { command: "node -e 'process.exit(1)' test" } };
  const before = gateway.turns().length;
  // The read succeeds and the next request is refused, which breaks the turn off. The remaining
  // three replies belong to the continuation.
  gateway.reply(
    [read(notes)],
    [{ status: 400, message: "Refused" }],
    [fix],
    [failingTests],
    "The tests still fail.",
  );
  await app.say("Fix this code in app.js");
  await shows(".session-messages.is-active", "The tests still fail.");
  await untilQuiet(app, sessionId);
  // Counting from `before`, the read is request 0, the refused one is 1, and the continuation is
  // 2.
  expect(gateway.turns()[before + 2]?.userText).toContain(CONTINUATION);
  const messages = await channelMessages(app, sessionId);
  // The continuation isn't stored as a message of the user, who wrote only once.
  expect(messages.filter(({ role }) => role === "user")).toHaveLength(1);
  expect(messages.at(-1)?.record?.meta?.taskRun?.completionStatus).toBe("delivered_unverified");
  expect(await at(".session-messages.is-active").innerText()).not.toContain(CONTINUATION);
});

test("a turn that broke off and is continued by itself is never told as a failure", async () => {
  await beginConversation(app.page, "Broken off");
  // The observer notes each text that the dock takes on, because a failure shown for a moment
  // would slip past a check at the end. The list lives in the page, so a reload before it is read
  // would lose it.
  const told = await app.page.evaluateHandle(() => {
    const texts: string[] = [];
    const dock = document.querySelector("#taskCenterDock");
    if (dock)
      new MutationObserver(() => texts.push(dock.textContent)).observe(dock, {
        childList: true,
        characterData: true,
        subtree: true,
      });
    return texts;
  });
  // Holds back the refusal until another conversation is open, so that the dock has to report on
  // this turn.
  const gate = createGate();
  gateway.reply([read(notes)], [gate, { status: 400, message: "Refused" }], "They are about June.");
  await app.say("What are my notes about?");
  await beginConversation(app.page, "Meanwhile");
  gate.open();
  await shows("#taskCenterDock", "1 finished");
  expect(gateway.turns().at(-1)?.userText).toContain(CONTINUATION);
  expect((await told.jsonValue()).join("\n")).not.toMatch(/failed/i);
  // Unseen, it would be told again after a restart.
  await at("#taskCenterToggle").click();
  await at(".task-center-item").getByText("They are about June.").click();
  await at("#taskCenterDock").waitFor({ state: "hidden" });
});

test("a continuation that the application died over is not sent again", async () => {
  await beginConversation(app.page, "Killed");
  const sessionId = await app.activeSessionId();
  const before = gateway.turns().length;
  // This gate is never opened, so the continuation is still under way when the application is
  // killed.
  gateway.reply([read(notes)], [{ status: 400, message: "Refused" }], [{ text: "Going on." }, createGate()]);
  await app.say("Fix this code in app.js");
  await shows(".session-messages.is-active", "Going on.");
  await app.kill();
  await start();
  const lifecycles = async () => {
    const snapshot = await app.client("getRuntimeSnapshot", sessionId);
    // A snapshot that isn't ok gives false, which matches nothing, so the poll tries again.
    return snapshot.ok && snapshot.taskLifecycles.map(({ status }) => status);
  };
  await expect.poll(lifecycles).toEqual(["outcome_unknown", "failed"]);
  await shows("#taskCenterDock", "1 did not finish");
  gateway.reply("Hello again.");
  await app.say("Hello");
  await shows(".session-messages.is-active", "Hello again.");
  // The read, the refused request, the continuation and the new greeting make four. A continuation
  // sent again after the restart would be a fifth.
  expect(gateway.turns()).toHaveLength(before + 4);
  await at("#taskCenterDock").waitFor({ state: "hidden" });
});
