/*
 * Drives runs from the outside: the tests send tool calls, notices and turn ends through the
 * bench, then read back the run, its lifecycle, the agent graph and the emitted events. Date is
 * faked and stands still until a test sets it, so limits that depend on time are exact. Reading
 * the events with taken() also empties their list, which makes the place of each such read part of
 * what a test asserts.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { workFixture } from "../work-fixture.ts";
import { compactTaskRun } from "./task-run.ts";

const fixture = new SessionsFixture();
let sessions: SessionManager;
let bench: ReturnType<typeof workFixture>;
let id: string;

beforeEach(() => {
  sessions = fixture.start();
  // Only Date is replaced; real timers keep running, so code that waits on them isn't held up.
  vi.useFakeTimers({ toFake: ["Date"] });
  bench = workFixture(sessions);
  id = bench.sessionId;
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/** What was emitted since the last look; of a lifecycle, its status. */
const taken = () =>
  bench.events
    .splice(0)
    .map(({ type, payload }) =>
      type === "task.lifecycle.updated" ? Reflect.get(payload ?? {}, "status") : type,
    );
const graph = () => bench.graphs.get(bench.run()?.agentGraphId ?? "", id);
/**
 * The task at depth 0 appears as "lead", the others under their ids. An error shows only where
 * there is no handoff.
 */
const agents = () =>
  Object.fromEntries(
    Object.values(graph().tasks).map(({ id, depth, status, handoff, error }) => [
      depth ? id : "lead",
      `${status} ${handoff || error}`.trim(),
    ]),
  );

it("makes a run at the first tool, follows it to its stored result, and forgets it with the turn", () => {
  const { runs, work, turn, call } = bench;
  // A notice looks a run up without making one, so there is neither a run nor an event yet.
  runs.updateLivenessFromNotice(id, { code: "longWait" }, "engine.notice");
  expect([bench.run(), taken()]).toEqual([null, []]);
  call("a", { name: "read" });
  expect(taken()).toEqual(["agent.graph.created", "task.created", "task.plan.updated", "task.step.progress"]);
  // The turn has its run by now, so a second begin returns that one and announces nothing.
  runs.begin(id, "again");
  expect(taken()).toEqual([]);
  expect(bench.run()?.resumeState).toMatchObject({ createdBy: "tool_or_progress", recoveryLevel: "safe" });
  call("b", { name: "write" });
  // The read after the write must not lower the level, because a replay of the turn would still
  // repeat the write.
  call("c", { name: "read" });
  expect(bench.run()?.resumeState).toMatchObject({ recoveryLevel: "dangerous", replaySafe: false });
  call("a", { status: "done" });
  taken();

  // The order matters: the run completes, then its result is stored, and only then is it marked as
  // delivered, with the outcome of the storing passed along.
  runs.complete(id, "turn.completed", {});
  const persisted = work.persistTerminalTaskResult(turn, "turn.completed");
  work.markTerminalTaskResultDelivered(turn, "turn.completed", { messageId: "m1", persisted });
  expect(taken()).toEqual(["verifying", "observed", "task.completed", "observed"]);
  expect(agents()).toEqual({ lead: "completed completed_observed" });
  const delivered = {
    deliveryStatus: "delivered",
    delivery: { messageId: "m1" },
    verification: { status: "observed" },
  };
  expect([bench.lifecycle(), sessions.tasks.getTaskResult(id, "turn_1")]).toMatchObject([
    delivered,
    delivered,
  ]);

  // Without a turn id no run can be made, so a late tool call leaves nothing behind.
  turn.turnId = null;
  call("d", { name: "read" });
  expect([bench.run(), taken()]).toEqual([null, []]);
});

it("knows of a failing test from the turn before", () => {
  const { runs, turn, call } = bench;
  const failureOf = (turnId: string, summary: string) => {
    // A new turn id gives the next calls a run of their own, while the conversation stays the
    // same. The failures remembered by conversation therefore carry over from one turn to the
    // next.
    turn.turnId = turnId;
    call("edit", { name: "edit", input: { filePath: "fees.py" }, status: "done" });
    const tests = { name: "bash", input: { command: "pytest" }, metadata: { exit: 1 }, result: summary };
    call("test", { ...tests, status: "done" });
    runs.complete(id, "turn.completed", { fileChangeCount: 1 });
    return bench.run()?.verification.failure;
  };
  expect(failureOf("turn_1", "1 failed, 10 passed")).toEqual({ tests: 1, isOld: false });
  // One failure again after one failure is old, although more tests passed this time; two after
  // one, in the next turn, is new.
  expect(failureOf("turn_2", "1 failed, 16 passed")).toEqual({ tests: 1, isOld: true });
  expect(failureOf("turn_3", "2 failed, 15 passed")).toEqual({ tests: 2, isOld: false });
});

it.each([
  ["turn.completed", false, "not_required", "task.completed"],
  ["turn.failed", false, "failed", "task.failed"],
  ["turn.failed", true, "outcome_unknown", "task.failed"],
  ["turn.stalled", false, "outcome_unknown", "task.stalled"],
  ["turn.interrupted", false, "cancelled", "task.interrupted"],
] as const)(
  "ends the lifecycle at %s, with or without a run, also when it still waits",
  (type, outcomeUnknown, status, event) => {
    // No run exists yet, so this request makes one and leaves it waiting when the turn ends.
    bench.runs.markAwaitingUser(id, "permission_requested", "Waiting for permission");
    expect(bench.lifecycle()?.status).toBe("waiting_user");
    bench.runs.complete(id, type, { outcomeUnknown });
    expect([bench.lifecycle()?.status, taken().at(-1)]).toEqual([status, event]);

    // Nothing has made a run on this second bench. Completion must then end the lifecycle
    // directly, with the same status, and there is no result to store.
    const plain = workFixture(sessions, "turn_2");
    plain.runs.complete(plain.sessionId, type, { outcomeUnknown });
    expect(plain.lifecycle()?.status).toBe(status);
    expect(plain.work.persistTerminalTaskResult(plain.turn, type)).toBe(false);
  },
);

it("takes the agent's plan, and leaves earlier copies of the run as they were", () => {
  const { runs } = bench;
  const todos = [
    { content: "Read", status: "completed" },
    { content: " " },
    { activeForm: "Writing", status: "cancelled" },
  ];
  runs.updatePlanFromTodos(id, todos);
  const run = bench.run();
  if (!run) throw new Error("No run.");
  const copy = compactTaskRun(run);
  const asTaken = structuredClone(copy);
  expect(copy).toMatchObject({
    activeStep: "todo_3",
    plan: [{ id: "todo_1" }, { title: "Writing", status: "cancelled" }],
  });
  taken();
  // The same plan again, an empty list and a list without text all leave the plan alone and emit
  // nothing.
  for (const same of [todos, [], [null]]) runs.updatePlanFromTodos(id, same);
  expect(taken()).toEqual([]);
  // A run keeps 50 pieces of evidence, so the 51st pushes out t1 and t2 comes first. The compact
  // copy keeps the newest 20, t32 to t51.
  for (let count = 1; count <= 51; count += 1) bench.call(`t${count}`, { name: "read", status: "done" });
  runs.complete(id, "turn.completed", {});
  expect([run.evidence[0]?.refId, compactTaskRun(run).evidence[0]?.refId]).toEqual(["t2", "t32"]);
  // The copy taken before all these calls must not have changed, since the run replaces its lists
  // rather than editing them.
  expect(copy).toEqual(asTaken);
});

it("applies a repeated notice now and then, and resolves the wait when the turn completes", () => {
  const { runs } = bench;
  runs.begin(id, "Work");
  // The notice comes at 0, 500 and 1000 ms after the start, yet the risks at the end of the test
  // hold two entries for it: one repeat was passed over.
  for (const later of [0, 500, 500]) {
    vi.setSystemTime(Date.now() + later);
    runs.updateLivenessFromNotice(id, { code: "longWait", detail: "Still waiting" }, "engine.notice");
  }
  // With an empty code, the risk falls back to ENGINE_WARNING. Completion doesn't resolve it, as
  // it does the waits.
  runs.updateLivenessFromNotice(id, { code: "" }, "engine.warning");
  const values = [{ current: 5, total: 20 }, { percent: 150 }, { value: "40" }, { total: 0 }].map(
    (progress, index) => {
      runs.updateLivenessFromNotice(
        id,
        { code: "workProgress", detail: `Step ${index}`, progress },
        "engine.notice",
      );
      return bench.run()?.progress.value;
    },
  );
  // 5 of 20 is 25, 150 is clamped to 100, the text "40" is read as a number, and a total of 0 says
  // nothing, which clears the earlier 40.
  expect(values).toEqual([25, 100, 40, null]);
  runs.complete(id, "turn.completed", {});
  expect(bench.run()?.risks.map(({ code, status }) => `${code} ${status}`)).toEqual([
    "NO_VISIBLE_PROGRESS resolved",
    "NO_VISIBLE_PROGRESS resolved",
    "ENGINE_WARNING active",
  ]);
});

it("leaves no agent open at the end, also one that found no place", () => {
  const { call } = bench;
  for (const name of ["1/1", "2", "3", "4", "5"])
    call(name, { name: "Task", input: { description: `Part\n${name}` } });
  // This call ends while its agent is still waiting for a place, so the task stays ready for now.
  // Its result isn't lost: at the end the task is completed with the text from inside the
  // task_result tags, whose case doesn't matter.
  call("4", { status: "done", result: "Before <TASK_RESULT> found 3 files </task_result> after" });
  expect(agents()).toMatchObject({ worker_3: "running", worker_4: "ready" });
  // A result of blanks alone counts as a failed handoff, even though the call itself is done.
  call("1/1", { status: "done", result: " ", metadata: { sessionId: "known only now" } });
  call("2", { status: "failed", result: "boom" });
  bench.runs.complete(id, "turn.interrupted", {});
  expect(agents()).toEqual({
    lead: "failed turn.interrupted",
    worker_1_1: "failed SUBAGENT_HANDOFF_EMPTY",
    worker_2: "failed boom",
    worker_3: "cancelled turn.interrupted",
    worker_4: "completed found 3 files",
    worker_5: "cancelled turn.interrupted",
  });
  expect(graph().status).toBe("failed");
  // Three events for five agents, as many as there were calls that ended; the other two agents
  // were cancelled with the turn.
  expect(taken().filter((type) => type === "agent.completed")).toHaveLength(3);
});

it("renews the lead's lease with the run's events, but not with each", () => {
  bench.runs.begin(id, "Work");
  const { revision } = graph();
  vi.setSystemTime(Date.now() + 3_600_000);
  for (const name of ["a", "b", "c"]) bench.call(name, { name: "read" });
  // Three calls at the same moment add a single revision, so one renewal serves them all. The
  // lease then runs for 24 hours from that moment, not from the start of the run.
  expect(graph().revision).toBe(revision + 1);
  expect(Object.values(graph().tasks)).toMatchObject([{ leaseExpiresAt: Date.now() + 24 * 3_600_000 }]);
});

it("tells of a task's end when its graph is switched off or fails", () => {
  bench.runs.begin(id, "Work");
  // From here on each look at the graph throws, and the end of the task must still be told.
  vi.spyOn(bench.graphs, "get").mockImplementation(() => {
    throw new Error("disk gone");
  });
  bench.runs.complete(id, "turn.completed", {});
  expect(taken().at(-1)).toBe("task.completed");

  vi.stubEnv("TOVIX_AGENT_TASK_GRAPH", "0");
  // The raised generation lets the next call start a new run. With the graph switched off, its
  // events lack agent.graph.created.
  bench.turn.generation += 1;
  bench.call("a", { name: "task" });
  expect(taken()).toEqual(["task.created", "task.plan.updated", "task.step.progress"]);
});

it("closes the task of a turn that the application died over while it waited for the user", () => {
  bench.runs.markAwaitingUser(id, "permission_requested", "Waiting for permission");
  // The stored lifecycle has to name the graph, so that closing the lost turn can also end the
  // graph as failed.
  bench.work.lifecycles.transitionTaskLifecycle(bench.turn, "waiting_user", { graphId: graph().id });
  const lost = { type: "turn.dispatch_outcome_unknown", sessionId: id, turnId: "turn_1" } as RuntimeEvent;
  bench.work.closeTasksOfLostTurns(id, [lost]);
  expect([bench.lifecycle()?.status, graph().status]).toEqual(["outcome_unknown", "failed"]);
});
