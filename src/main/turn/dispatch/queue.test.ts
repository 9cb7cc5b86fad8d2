import { uptime } from "node:os";
import path from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import { lostTurnNote, type RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import { realPathOf } from "../../base/index.ts";
import { copyForConversation, findPrivatePlaces, lookForPrivatePlaces } from "../../files/index.ts";
import { getLocale } from "../../preferences/index.ts";
import { OWNER } from "../../sessions/sessions-fixture.ts";
import { NOTHING_LEFT_IN_GIT } from "../turn-core-fixture.ts";
import { type DispatchBench, DispatchFixture } from "./dispatch-fixture.ts";
import { takeChangesLeftOver } from "./lost-turns.ts";

const fixture = new DispatchFixture();

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
});

const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

async function running(texts: readonly string[], services = {}) {
  const bench = fixture.launch(services);
  const items = texts.map((text) => bench.queue(text));
  void bench.core._dispatchNext(bench.sessionId);
  await settle();
  return { ...bench, bench, items };
}

const statuses = (bench: DispatchBench, items: readonly Parameters<DispatchBench["row"]>[0][]) =>
  items.map((item) => bench.row(item)?.status);

it("runs what waits once each, in order, however often it is asked to", async () => {
  const { bench, core, sessionId, sent, items } = await running(["a", "b", "c"]);
  expect([sent, statuses(bench, items)]).toEqual([["a"], ["promoted", "admitted", "admitted"]]);
  for (let time = 0; time < 3; time += 1) void core._dispatchNext(sessionId);
  await bench.finish();
  await bench.finish();
  await bench.finish();
  await settle(60_000);
  expect([sent, statuses(bench, items)]).toEqual([["a", "b", "c"], Array(3).fill("completed")]);
});

it("puts a message that was set aside back in its old place", async () => {
  const { bench, core, sessionId, sent } = await running(["a", "b", "c"]);
  core._state(sessionId).queue.shift();
  expect(core.restorePendingTurns(sessionId)).toBe(1);
  await bench.finish();
  await bench.finish();
  expect(sent).toEqual(["a", "b", "c"]);
});

it("after a hard kill runs what waited, and reports what ran without sending it again", async () => {
  const killed = await running(["a", "b", "c"]);
  const bench = fixture.launch();
  const { core, sessionId, sent } = bench;
  const { sessionManager } = core.services;
  sessionManager.create("p");
  expect(sessionManager.turns.sessionsWithOpenTurns()).toEqual([sessionId]);
  core.restorePendingTurns(sessionId);
  expect(sent).toEqual([]);
  await core.startRecoveredTurns();
  await bench.finish();
  await bench.finish();
  expect(sent).toEqual(["b", "c"]);
  const [lost] = killed.items;
  expect(core._state(sessionId).outcomeUnknownTurns).toMatchObject([
    { turnId: lost?.admittedTurnInput?.turnId, userText: "a", reason: "restart", automaticReplay: false },
  ]);
  expect(bench.types().filter((type) => type === "turn.dispatch_outcome_unknown")).toHaveLength(1);
  expect(core.restorePendingTurns(sessionId)).toBe(0);
});

it("after a hard kill an answer that was being checked is complete, and nothing is in doubt", async () => {
  const { items, core: killed, sessionId } = await running(["a"]);
  const turnId = items[0]?.admittedTurnInput?.turnId ?? "";
  const events = [
    { type: "turn.started", payload: { speaker: "Eve" } },
    { type: "assistant.delta", payload: { text: "Let me see." } },
    { type: "tool.started", payload: { id: "t", name: "read", input: {} } },
    { type: "assistant.delta", payload: { text: "It is 4." } },
    { type: "assistant.unchecked", payload: { text: "" } },
  ] as const;
  const seen = events.map((event, seq) => ({ ...event, id: `${seq}`, turnId, seq: seq + 1, ts: seq }));
  killed.services.sessionManager.appendRuntimeEvents(sessionId, seen);
  const { core, events: told } = fixture.launch();
  core.restorePendingTurns(sessionId);
  const assistant = "Let me see.\n\nIt is 4.";
  expect(core.services.sessionManager.getLastMessage(sessionId)).toMatchObject({
    ...{ content: assistant, meta: { speaker: "Eve" } },
  });
  expect(told).toMatchObject([{ type: "turn.completed", turnId, payload: { assistant } }]);
});

it("after a hard kill a retry that waited still knows its first attempt, and whose place it takes", async () => {
  const { sessionId, queue } = fixture.launch();
  const retry = { repeatedTurnId: "t1", replacedMessageIds: ["answer"] };
  queue("again", { recordUser: false, ...retry });
  const { core } = fixture.launch();
  core.restorePendingTurns(sessionId);
  expect(core._state(sessionId).queue).toMatchObject([{ text: "again", options: retry }]);
});

it.each([
  [{}, "DISPATCH_OUTCOME_UNKNOWN"],
  [{ recordUser: false, queueOrigin: "long_task" }, "UNASKED_OUTCOME_UNKNOWN"],
  [{ scheduledTaskId: "task", scheduledTaskRunId: "run" }, "UNASKED_OUTCOME_UNKNOWN"],
] as const)("after a hard kill a turn with %j is told as %s", async (options, code) => {
  const { core: killed, sessionId, queue } = fixture.launch();
  queue("a", options);
  void killed._dispatchNext(sessionId);
  await settle();
  const { core } = fixture.launch();
  core.restorePendingTurns(sessionId);
  const told = core.services.sessionManager.getLastMessage(sessionId)?.content;
  expect(told).toBe(lostTurnNote(code, getLocale()).text);
});

type Reported = readonly [type: RuntimeEventType, payload: object];

/** The conversation's last answer, when the application died after these events of its turn. */
async function answerAfterKill(...events: readonly Reported[]) {
  await killAfter(events);
  const { core, sessionId } = fixture.launch();
  core.restorePendingTurns(sessionId);
  return core.services.sessionManager.getLastMessage(sessionId);
}

async function killAfter(events: readonly Reported[]) {
  const killed = await running(["a"]);
  const turnId = killed.items[0]?.admittedTurnInput?.turnId ?? "";
  killed.core.services.sessionManager.appendRuntimeEvents(
    killed.sessionId,
    events.map(([type, payload], index) => ({
      id: `${index}`,
      type,
      turnId,
      seq: index + 1,
      ts: index,
      payload,
    })),
  );
}

const [KILL, CLOSE] = ["a hard kill", "an orderly end"];

it.each([KILL, CLOSE])("after %s says what the turn has left open in git", async (end) => {
  await killAfter([["tool.started", { id: "1", name: "bash", input: { command: "git stash; make" } }]]);
  const uncompared: object[] = [];
  if (end === CLOSE) {
    const closed = fixture.launch();
    closed.core.restorePendingTurns(closed.sessionId);
    const { turnId } = closed.core.services.sessionManager.getLastMessage(closed.sessionId) ?? {};
    uncompared.push({ sessionId: closed.sessionId, turnId });
  }
  const { core, events, sessionId } = fixture.launch({
    projectManager: { find: () => ({ path: "/shop" }) } as never,
    workspace: {
      uncomparedTurns: () => uncompared,
      getDiffsForTurn: () => [],
      tellCutShort: async () => [],
      tellLeftInGit: async () => ({
        ...NOTHING_LEFT_IN_GIT,
        stashed: ["fees.py"],
        bringBack: "git stash pop --index",
      }),
    } as never,
  });
  const recordLateCheck = vi.fn(() => true);
  Object.assign(core.transcriptStore, { recordLateCheck });
  takeChangesLeftOver(core);
  core.restorePendingTurns(sessionId);
  await settle();
  const told = lostTurnNote("WORK_BROKEN_OFF", getLocale()).text;
  const assistant = expect.stringMatching(new RegExp(`^${told}\n\n.+fees\\.py.+git stash pop`));
  expect(recordLateCheck).toHaveBeenCalledWith(
    sessionId,
    expect.objectContaining({ assistantText: assistant }),
  );
  expect(events.at(-1)).toMatchObject({ type: "assistant.checked", payload: { assistant } });
});

it("after a hard kill closes what the turn had written of private files before anybody else begins, and says which mail went out", async () => {
  const { folder } = fixture;
  const [pupils, letter] = ["pupils.csv", "letter.md"].map((name) => path.join(folder, name)) as [
    string,
    string,
  ];
  fixture.write("pupils.csv", "Joe Bell,epilepsy\n");
  fixture.write(".ignore", "# private\npupils.csv\n");
  fixture.write("letter.md", "Joe has epilepsy.");
  const started = (id: string, name: string, input: object): Reported => [
    "tool.started",
    { id, name, input },
  ];
  const mails = ["li", "wu", "xi"].map((to) => started(to, "mail_send_mail", { to }));
  await killAfter([started("1", "bash", { command: "python letters.py" }), ...mails]);
  vi.useRealTimers();
  const ends: Readonly<Record<string, string | null>> = { li: "done", wu: "stopped", xi: null };
  const changes: unknown[] = [];
  let find: () => void = () => undefined;
  const found = new Promise<void>((resolve) => {
    find = resolve;
  });
  const recordStepEnd = vi.fn(() => true);
  const { core, sessionId } = fixture.launch({
    projectManager: { find: () => ({ path: folder }) } as never,
    evidence: { askYesOrNo: async () => null } as never,
    mail: { endOf: async ({ to }: { to: string }) => ends[to] } as never,
    workspace: {
      ...{ noteUncompared: () => undefined, takeJobChanges: () => undefined },
      ...{ versions: { baselineAt: async () => null }, hasCommandWritten: () => true },
      tellCutShort: async () => [],
      tellLeftInGit: async () => NOTHING_LEFT_IN_GIT,
      takeFolderChanges: () => found,
      getDiffsForTurn: () => changes,
    } as never,
  });
  Object.assign(core.transcriptStore, { recordStepEnd });
  await copyForConversation(folder, pupils, sessionId);
  core.restorePendingTurns(sessionId);
  const begun = lookForPrivatePlaces(folder, "another").then(
    () => findPrivatePlaces(folder, "another").places,
  );
  changes.push({ filePath: letter, status: "added" });
  find();
  expect(await begun).toContain(realPathOf(letter));
  expect(recordStepEnd.mock.calls.map((call: unknown[]) => call[2])).toEqual([
    { id: "li", status: "done", result: '{"ok":true}' },
    { id: "wu", status: "stopped", result: null },
  ]);
});

const report = (partType: string): Reported => ["process.event", { event: { partType } }];
const WAITING = [
  ["turn.accepted", {}],
  ["process.event", { rawType: "message.updated" }],
  ...["text", "step-start"].map(report),
] satisfies Reported[];

it.each([
  ["waited for the model's first word", true, WAITING, 0],
  ["was about to call a tool", false, [...WAITING, report("tool")], 0],
  ["waited, as far as the disk tells after a power cut", false, WAITING, uptime() * 1000 + 60_000],
] as const)(
  "after a hard kill a turn that %s may be repeated: %s",
  async (_when, isOffered, events, later) => {
    await killAfter(events);
    vi.setSystemTime(Date.now() + later);
    const { core, sessionId } = fixture.launch();
    core.restorePendingTurns(sessionId);
    const { sessionManager } = core.services;
    const { content, meta, turnId = "" } = sessionManager.getLastMessage(sessionId) ?? {};
    const code = isOffered ? "DISPATCH_BLOCKED" : "DISPATCH_OUTCOME_UNKNOWN";
    expect(content).toBe(lostTurnNote(code, getLocale()).text);
    expect(meta?.retryable).toBe(isOffered);
    const row = sessionManager.turns.getTurnInputByTurnId(sessionId, turnId);
    expect(row?.status).toBe(isOffered ? "interrupted" : "promoted");
  },
);

it("after a hard kill tells of no doubt where each call had ended, or still waited for its card", async () => {
  const answer = await answerAfterKill(
    ["tool.started", { id: "1", name: "write", input: { filePath: "table.csv" } }],
    ["tool.done", { id: "1", status: "done", result: "Wrote it." }],
    ["tool.started", { id: "2", name: "mail_send_mail", input: {} }],
    ["permission.requested", { requestId: "p2", callId: "2" }],
  );
  expect(answer?.content).toBe(lostTurnNote("ANSWER_BROKEN_OFF", getLocale()).text);
});

it("after a hard kill hands over the text that the turn had made, and none of the project's that it had changed", async () => {
  const { folder } = fixture;
  fixture.write(".git/HEAD", "");
  const files = { "notes.md": "added", "CHANGELOG.md": "modified" };
  const changes = Object.entries(files).map(([name, status]) => {
    fixture.write(name, "text");
    return { filePath: path.join(folder, name), status };
  });
  await killAfter(
    changes.map(({ filePath }, index) => [
      "tool.started",
      { id: `${index}`, name: "write", input: { filePath } },
    ]),
  );
  const { core, sessionId } = fixture.launch({
    projectManager: { find: () => ({ path: folder }) } as never,
    workspace: {
      getDiffsForTurn: () => changes,
      registerArtifactPath: () => ({ ok: false }),
    } as never,
  });
  core.restorePendingTurns(sessionId);
  const { record } = core.services.sessionManager.getLastMessage(sessionId) ?? {};
  expect(record?.artifacts?.map(({ fileName }) => fileName)).toEqual(["notes.md"]);
});

it("after a hard kill shows what the turn had done and said, with the step that was cut short", async () => {
  const answer = await answerAfterKill(
    ["assistant.delta", { text: "First the " }],
    ["assistant.delta", { text: "table." }],
    ["tool.started", { id: "1", name: "write", input: { filePath: "table.csv" } }],
    ["tool.done", { id: "1", status: "done", result: { content: 'Wrote "it".', truncated: false } }],
    ["assistant.delta", { text: "Now it is sent." }],
    ["tool.started", { id: "2", name: "bash", input: { command: "send table.csv" } }],
    ["permission.requested", { requestId: "p2", callId: "2" }],
    ["permission.resolved", { requestId: "p2", allow: true, offlineCall: "2" }],
    ["tool.started", { id: "3", name: "mail_send_mail", input: {} }],
    ["permission.requested", { requestId: "p3", callId: "3" }],
  );
  const { content, record } = answer ?? {};
  expect(content).toContain(lostTurnNote("WORK_BROKEN_OFF", getLocale()).text);
  expect(record?.timeline).toMatchObject([
    { kind: "text", text: "First the table.", status: "done" },
    { kind: "tool", name: "write", status: "done", result: { content: 'Wrote "it".' } },
    { kind: "text", text: "Now it is sent.", status: "done" },
    { kind: "tool", name: "bash", status: "failed", result: null },
    { kind: "tool", name: "mail_send_mail", status: "failed" },
  ]);
  expect(record?.tools).toMatchObject([
    { name: "write", input: { filePath: "table.csv" }, durationMs: 1 },
    // What others have saved while its card was open is not its work.
    { name: "bash", status: "failed", startedAt: 7, metadata: { [RAN_OFFLINE]: true } },
    // Its card was never answered, so it did not run.
    { name: "mail_send_mail", status: "failed", metadata: { refused: true, userAnswer: "none" } },
  ]);
  expect(record?.tools?.[1]?.metadata).not.toHaveProperty("refused");
});

it("after a hard kill between a turn's end and its answer, the answer has that end everywhere", async () => {
  const { items, core: killed, sessionId } = await running(["a"]);
  const turnId = items[0]?.admittedTurnInput?.turnId ?? "";
  const payload = { text: "All of it." };
  const said = { id: "1", type: "assistant.delta" as const, turnId, seq: 1, ts: 1, payload };
  killed.services.sessionManager.appendRuntimeEvents(sessionId, [said]);
  killed._emit = () => undefined;
  await killed._finalize(sessionId, "turn.completed");

  const { core, events } = fixture.launch();
  const { sessionManager } = core.services;
  const shown = sessionManager.getProjectedConversation(sessionId).at(-1);
  expect(shown?.record?.terminal).toBe("turn.completed");
  core.restorePendingTurns(sessionId);
  expect(sessionManager.getConversation(sessionId).at(-1)).toMatchObject({
    content: "All of it.",
    record: { terminal: "turn.completed" },
  });
  expect(events).toMatchObject([{ type: "turn.completed", turnId, payload: { assistant: "All of it." } }]);
});

it("keeps every message while nothing can start, says why once, and goes on when it can", async () => {
  const bench = fixture.launch();
  const { core, sessionId, sent, refusals } = bench;
  for (const error of ["MODEL_CATALOG_STALE", "LOW_DISK_SPACE", "INVALID_WORKDIR"])
    refusals.push({ ok: false, error, detail: `why: ${error}` });
  const items = ["a", "b"].map((text) => bench.queue(text));
  void core._dispatchNext(sessionId);
  await settle();
  // Nobody's question brings a refused message back earlier.
  void core._dispatchNext(sessionId);
  await settle(900);
  expect([refusals.length, statuses(bench, items)]).toEqual([2, ["admitted", "admitted"]]);
  await settle(1000 + 2000);
  expect([refusals.length, sent]).toEqual([0, []]);
  const told = bench.events.flatMap((event) => (event.type === "queue.updated" ? event.payload.items : []));
  const causes = told.flatMap(({ obstacle }) => obstacle?.params?.cause ?? []);
  expect(causes).toEqual(["LOW_DISK_SPACE", "INVALID_WORKDIR"]);
  await settle(4000);
  await bench.finish();
  expect(sent).toEqual(["a", "b"]);
});

it("ends a message that can never start with its words on show, and runs the next", async () => {
  const bench = fixture.launch();
  const { core, sessionId, sent, refusals } = bench;
  refusals.push({ ok: false, error: "NO_PROJECT", detail: "The workspace is gone." });
  const items = ["a", "b"].map((text) => bench.queue(text));
  void core._dispatchNext(sessionId);
  await settle();
  expect([sent, statuses(bench, items)]).toEqual([["b"], ["failed", "promoted"]]);
  expect(core.services.sessionManager.getConversation(sessionId)).toMatchObject([
    { role: "user", content: "a" },
  ]);
  expect(bench.events.find(({ type }) => type === "turn.failed")).toMatchObject({
    turnId: items[0]?.admittedTurnInput?.turnId,
    payload: { assistant: "The workspace is gone.", errorCode: "NO_PROJECT" },
  });
});

it("stops the running turn and what waits, or the running turn alone", async () => {
  const all = await running(["a", "b", "c"]);
  expect(all.core.interrupt(all.sessionId)).toEqual({ ok: true });
  await settle(1000);
  expect([all.sent, statuses(all.bench, all.items)]).toEqual([["a"], Array(3).fill("interrupted")]);
  expect(all.items.map((item) => all.bench.row(item)?.errorCode)).toEqual([
    null,
    "USER_STOPPED",
    "USER_STOPPED",
  ]);

  const items = ["d", "e"].map((text) => all.bench.queue(text));
  void all.core._dispatchNext(all.sessionId);
  await settle();
  all.core.interrupt(all.sessionId, { clearQueue: false });
  await settle();
  expect([all.sent, statuses(all.bench, items)]).toEqual([
    ["a", "d", "e"],
    ["interrupted", "promoted"],
  ]);
  expect(all.core.interrupt(all.sessionId, { expectedTurnId: "another" })).toMatchObject({
    error: "TURN_CLAIM_MISMATCH",
  });
});

it.each(["long_task", "scheduled_task"])(
  "a %s runs also when the work before it was stopped",
  async (origin) => {
    const { bench, core, sessionId, sent } = await running(["a"]);
    bench.queue("later", { queueOrigin: origin, queueVisibility: "background" });
    bench.queue("b");
    expect(core.interrupt(sessionId)).toEqual({ ok: true });
    await settle(1000);
    expect(sent).toEqual(["a", "later"]);
  },
);

it.each([
  ["succeeded", "turn.completed", []],
  ["running", "turn.completed", ["later"]],
  ["succeeded", "turn.interrupted", ["later"]],
])("wakes for a job that an answer has seen %s (%s): %j", async (status, terminal, expected) => {
  const { core, sessionId, sent, queue, row } = fixture.launch();
  const result = { content: JSON.stringify({ ok: true, jobId: "film", status }) };
  const record = { terminal, tools: [{ id: "1", name: "tovix_process_jobs_job_status", result }] } as never;
  core.services.sessionManager.pushMessageTo(sessionId, "assistant", "Done.", null, { turnId: "t", record });
  const wake = queue("later", { queueOrigin: "long_task", durableQueueKey: "wake:film" });
  await core._dispatchNext(sessionId);
  expect(sent).toEqual(expected);
  expect(row(wake)?.status).toBe(expected.length ? "promoted" : "interrupted");
  expect(core._state(sessionId).queue).toEqual([]);
});

it("stops a start that has not shown its turn yet", async () => {
  const bench = fixture.launch();
  const item = bench.queue("a");
  void bench.core._dispatchNext(bench.sessionId);
  expect(bench.core._state(bench.sessionId).phase).toBe("idle");
  bench.core.interrupt(bench.sessionId, { clearQueue: false });
  await settle(5000);
  expect([bench.sent, bench.row(item)?.status]).toEqual([[], "interrupted"]);
  expect(bench.types()).toContain("turn.interrupted");
});

it("cancels one waiting message, also one that has ended already", async () => {
  const { bench, core, sessionId, items } = await running(["a", "b", "c"]);
  expect(core.cancelQueuedMessage(sessionId, "unknown")).toEqual({ ok: false, error: "NOT_FOUND" });
  const [, second, third] = items;
  for (const item of [second, third]) {
    if (!item) throw new Error("missing");
    // The second time around it is closed behind the queue's back.
    if (item === third) core._terminalizeQueuedItem(sessionId, { ...item }, "QUEUE_REPLACED");
    expect(core.cancelQueuedMessage(sessionId, item.id)).toMatchObject({ ok: true });
  }
  expect(core._state(sessionId).queue).toEqual([]);
  expect(items.map((item) => bench.row(item)?.errorCode)).toEqual([
    null,
    "QUEUE_CANCELLED",
    "QUEUE_REPLACED",
  ]);
});

it("replaces a runner that stays busy without a turn, after thirty tries", async () => {
  const bench = fixture.launch();
  bench.runner.busy = true;
  bench.queue("a");
  void bench.core._dispatchNext(bench.sessionId);
  await settle(28 * 80);
  expect(bench.terminateSession).not.toHaveBeenCalled();
  await settle(80);
  expect([bench.terminateSession.mock.calls.length, bench.sent]).toEqual([1, ["a"]]);
});

it("waits for a compaction, however long it takes, and says so", async () => {
  const bench = fixture.launch();
  Object.assign(bench.core, { contextCompactionRuntime: { isCompacting: () => bench.runner.busy } });
  bench.runner.busy = true;
  bench.queue("a");
  void bench.core._dispatchNext(bench.sessionId);
  await settle(60_000);
  const told = bench.events.flatMap((event) => (event.type === "queue.updated" ? event.payload.items : []));
  expect(told.flatMap(({ obstacle }) => obstacle?.code ?? [])).toEqual(["compactRunning"]);
  bench.runner.busy = false;
  await settle(80);
  expect([bench.terminateSession.mock.calls.length, bench.sent]).toEqual([0, ["a"]]);
});

it("tries a scheduled run without a free place again when a turn ends elsewhere", async () => {
  const bench = fixture.launch();
  const { core, sessionId, sent } = bench;
  bench.canStartRun = false;
  bench.queue("a", { scheduledTaskRunId: "run" });
  void core._dispatchNext(sessionId);
  await settle(5000);
  bench.canStartRun = true;
  await settle(5000);
  expect(sent).toEqual([]);
  const other = core.services.sessionManager.create("p");
  core._afterTurnFinalized(other.id);
  await settle();
  expect(sent).toEqual(["a"]);
});

it("lets a message pass a scheduled run that has no place", async () => {
  const bench = fixture.launch();
  bench.canStartRun = false;
  bench.queue("run", { scheduledTaskRunId: "run" });
  bench.queue("message");
  void bench.core._dispatchNext(bench.sessionId);
  await settle(100);
  expect(bench.sent).toEqual(["message"]);
});

it("shows what belongs to an answer before the message that the user has written meanwhile", async () => {
  const { bench, core, sent } = await running(["a", "b"]);
  core._startLocalAssistantTurn = async () => {
    sent.push("card");
    return { ok: true, turnId: "t", userCommitted: null, localAssistant: true };
  };
  bench.queue("card", { recordUser: false, localAssistant: { assistant: "Please confirm" } });
  await bench.finish();
  await settle(1000);
  expect(sent).toEqual(["a", "card", "b"]);
});

it("hides what waits from another account, and goes on when its owner is back", async () => {
  const { bench, core, sessionId, sent, items } = await running(["a", "b", "c"]);
  fixture.owner = "profile:account:other";
  core.handlePrincipalChange();
  await bench.finish();
  expect([sent, core._state(sessionId).queue.length]).toEqual([["a"], 0]);
  fixture.owner = OWNER;
  core.handlePrincipalChange();
  // Away and back once more while the next message is on its way to the engine.
  core.handlePrincipalChange();
  await settle(1000);
  await bench.finish();
  await bench.finish();
  expect([sent, statuses(bench, items)]).toEqual([["a", "b", "c"], Array(3).fill("completed")]);
});

it("claims a message that is answered without the engine, and leaves one that has ended alone", async () => {
  const bench = fixture.launch();
  const { core, sessionId } = bench;
  const starts: unknown[] = [];
  core._startLocalAssistantTurn = async (_session, _text, _files, options) => {
    starts.push([options.assistant, options.dispatchAttemptId]);
    return { ok: true, turnId: "t", userCommitted: null, localAssistant: true };
  };
  const localAssistant = { assistant: "hello" };
  const items = ["a", "b"].map((text) => bench.queue(text, { localAssistant }));
  core._terminalizeQueuedItem(sessionId, { ...items[1] } as (typeof items)[number], "QUEUE_CANCELLED");
  void core._dispatchNext(sessionId);
  await settle(1000);
  expect(starts).toEqual([["hello", items[0]?.dispatchAttemptId]]);
  expect([statuses(bench, items), core._state(sessionId).queue]).toEqual([
    ["dispatching", "interrupted"],
    [],
  ]);
});

it("never declares the running turn lost", async () => {
  const { core, sessionId, types } = await running(["a"]);
  core.handlePrincipalChange();
  await core.startRecoveredTurns(sessionId);
  expect(types()).not.toContain("turn.dispatch_outcome_unknown");
});

it.each([
  ["after_dispatch_claim", []],
  ["after_engine_accept", ["a"]],
])("never repeats a message after a crash at %s", async (crashAt, engineGot) => {
  const turnDispatchFaultInjector = (phase: string) => {
    if (phase === crashAt) throw new Error("crash");
  };
  const { bench, core, sessionId, sent, items } = await running(["a"], { turnDispatchFaultInjector });
  await settle(60_000);
  expect([sent, statuses(bench, items)]).toEqual([engineGot, ["dispatching"]]);
  expect(core._state(sessionId)).toMatchObject({ phase: "idle", queue: [] });
  expect(core._state(sessionId).outcomeUnknownTurns).toMatchObject([{ reason: "fault_injection" }]);
});

it("forgets the queue of a deleted conversation", async () => {
  const bench = fixture.launch();
  const { core, sessionId } = bench;
  bench.runner.busy = true;
  bench.queue("a");
  void core._dispatchNext(sessionId);
  await settle();
  core.services.sessionManager.create("p");
  expect(core.services.sessionManager.deleteById(sessionId)).toBe("OK");
  await settle(80);
  expect([core._state(sessionId).queue, core.dispatchRetryTimers.size]).toEqual([[], 0]);
});
