/*
 * Tests the task graph store against a real message database in memory, from handing out tasks to
 * failures, restored snapshots and mail. Every test starts with the same empty graph `g` in
 * session `s`, which runs at most two tasks at once. The helpers add and claim tasks with short
 * defaults, and `graph` reads the stored state anew. Many refusals are therefore checked twice: by
 * the error or result, and by a graph that is the same as before.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { saveGraph } from "./agent-task-graph-rows.ts";
import { AgentTaskGraphStore, createAgentTaskGraph, type NewAgentTask } from "./index.ts";

let db: Db;
let store: AgentTaskGraphStore;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  // The clock stands still at 1000 and serves calls that give no `now`, which makes times such as
  // `acknowledgedAt` predictable.
  store = new AgentTaskGraphStore(db, { now: () => 1000 });
  store.create(
    createAgentTaskGraph({
      id: "g",
      taskRunId: "run",
      sessionId: "s",
      principalId: "me",
      maxConcurrency: 2,
      now: 0,
    }),
  );
});
afterEach(() => db.close());

const scope = { graphId: "g", sessionId: "s" };
const graph = () => store.get("g", "s");
/**
 * An error takes the place of the status where there is one, so a single comparison shows both how
 * a task stands and why.
 */
const statuses = () =>
  Object.fromEntries(Object.values(graph().tasks).map(({ id, status, error }) => [id, error || status]));

/**
 * `task` is spread last and may replace even the id: `add("new", { id: "there" })` tries to add a
 * second "there".
 */
function add(id: string, task: Partial<NewAgentTask> = {}): void {
  store.addTask({ ...scope, id, objective: `Do ${id}`, ...task });
}

/**
 * With the defaults the lease runs from 0 to 100. The result holds what `complete`, `fail` and
 * `renew` need to name the attempt, and a claim that yields nothing ends the test here.
 */
function claim(taskId: string, now = 0, leaseMs = 100) {
  const claimed = store.claimTask({ ...scope, taskId, workerId: "worker", now, leaseMs });
  if (!claimed) throw new Error(`${taskId} is not to be had.`);
  return { ...scope, taskId, workerId: "worker", attemptId: claimed.attemptId };
}

it("hands out tasks in their order, as many as may run at once, and ends with the last", () => {
  // All three have the same time and are not in alphabetical order, so getting "b" before "a"
  // shows that the order of adding counts.
  for (const id of ["b", "a", "c"]) add(id, { now: 5 });
  add("last", { dependsOn: ["a", "b", "c"], now: 5 });
  const next = () => store.claimReady({ ...scope, workerId: "worker", now: 10 });
  const running = [next(), next()];
  expect(running.map((claimed) => claimed?.taskId)).toEqual(["b", "a"]);

  // Two running tasks fill the graph, so "c" has to wait although nothing blocks it. The refused
  // claims return null and leave the graph as it was, revision included.
  const before = graph();
  expect(next()).toBeNull();
  expect(store.claimTask({ ...scope, taskId: "last", workerId: "worker" })).toBeNull();
  expect(graph()).toEqual(before);

  const finished: string[] = [];
  // The loop also visits what is pushed while it runs. Completing "b" brings "c", completing "a"
  // brings null because "last" still waits for "c", and completing "c" brings "last". The nulls
  // are skipped, and the loop ends when nothing new is added.
  for (const claimed of running) {
    if (!claimed) continue;
    finished.push(store.complete({ ...claimed, handoff: ` ${claimed.taskId} is done ` }).handoff);
    running.push(next());
  }
  expect(finished).toEqual(["b is done", "a is done", "c is done", "last is done"]);
  expect(graph()).toMatchObject({ status: "completed", tasks: { b: { handoff: "b is done" } } });
  expect(() => add("late")).toThrow("AGENT_GRAPH_NOT_RUNNING");
});

describe("a worker that fails or vanishes", () => {
  it("costs a task that can run again one attempt", () => {
    add("safe", { replaySafe: true, maxAttempts: 2 });
    const first = claim("safe");
    expect(store.fail({ ...first, error: "no network" })).toMatchObject({
      status: "ready",
      error: "no network",
    });
    // This is the second of two attempts, with a lease until 100. From now on the first attempt's
    // id is outdated and can no longer complete the task.
    const second = claim("safe", 0, 100);
    const before = graph();
    expect(() => store.complete(first)).toThrow("AGENT_TASK_ATTEMPT_MISMATCH");
    // A lease is over at the very moment it expires: at 100 it cannot be renewed, while at 99,
    // below, it is not yet collected.
    expect(() => store.renew({ ...second, now: 100 })).toThrow("AGENT_TASK_LEASE_EXPIRED");
    expect(graph()).toEqual(before);

    // 50 + 10 would be 60, but a renewal does not shorten a lease, so 100 stays.
    expect(store.renew({ ...second, now: 50, leaseMs: 10 }).leaseExpiresAt).toBe(100);
    expect(store.expireLeases({ now: 99 })).toBe(0);
    expect(store.expireLeases({ now: 100 })).toBe(1);
    const { status, tasks } = graph();
    // Both attempts are used up, so the task fails for good, and the graph with it, as it has no
    // other task.
    expect(status).toBe("failed");
    expect(tasks.safe).toMatchObject({ status: "failed", error: "lease_expired", leaseExpiresAt: null });
    // Both claims were made at time 0, so the order of the attempts says nothing here; sorting
    // makes the check independent of it.
    expect(tasks.safe?.attempts.map((attempt) => attempt.status).sort()).toEqual(["failed", "orphaned"]);
  });

  it("takes along everything that waits for the task", () => {
    add("other");
    add("risky");
    add("next", { dependsOn: ["risky"] });
    add("after", { dependsOn: ["next"] });
    const { revision } = graph();
    // No error is given, so the store supplies "worker failed".
    store.fail(claim("risky"));
    expect(statuses()).toEqual({
      other: "ready",
      risky: "worker failed",
      next: "dependency_failed",
      after: "dependency_failed",
    });
    // The claim and the failure count one revision each; the two dependants fall in the same
    // change as the failure. The graph keeps running because "other" can still be done.
    expect(graph()).toMatchObject({ status: "running", revision: revision + 2 });
    expect(store.cancel({ ...scope, taskId: "other" })).toBe(true);
    expect(store.cancel({ ...scope, taskId: "other" })).toBe(false);
    // Only the first cancellation counts as a change. With no task left open, the earlier failure
    // decides the status of the graph.
    expect(graph()).toMatchObject({ status: "failed", revision: revision + 3 });
  });
});

it("puts an earlier state back without reviving its leases", () => {
  add("running");
  add("waiting", { dependsOn: ["running"] });
  add("free");
  const attempt = claim("running");
  // The copy through JSON is plain data that shares no objects with the graph, like a snapshot
  // that was stored as text.
  const snapshot = JSON.parse(JSON.stringify(graph()));
  store.complete(attempt);
  add("later");
  const { revision } = graph();

  // The snapshot predates the completion and the task "later", so both are undone. The revision
  // still goes on from the current one, so a writer who holds an older graph cannot match it.
  const restored = store.restoreSnapshot("g", "s", snapshot, { now: 77 });
  expect(restored).toEqual(graph());
  expect(restored).toMatchObject({ revision: revision + 1, updatedAt: 77, status: "running" });
  // The attempt that was running in the snapshot is cancelled, along with the task that depends on
  // it; "free" had no lease and stays ready.
  expect(statuses()).toEqual({
    running: "checkpoint_restore_cancelled_lease",
    waiting: "dependency_cancelled",
    free: "ready",
  });
  expect(() => store.restoreSnapshot("g", "s", { ...snapshot, id: "other" })).toThrow(
    "AGENT_GRAPH_SCOPE_MISMATCH",
  );
});

it("refuses a change that rests on an outdated graph", () => {
  const outdated = graph();
  add("a");
  const current = graph();
  // Adding "a" has moved the stored revision on, so the expected one no longer matches. The
  // comparison below proves that the stored tasks were not deleted before the refusal.
  expect(() => saveGraph(db, { ...outdated, revision: 1 }, outdated.revision)).toThrow(
    "AGENT_GRAPH_REVISION_CONFLICT",
  );
  expect(graph()).toEqual(current);
});

it.each<[code: string, task: Partial<NewAgentTask>]>([
  ["AGENT_TASK_DUPLICATE", { id: "there" }],
  ["AGENT_TASK_DEPTH_EXCEEDED", { depth: 2 }],
  ["AGENT_TASK_SELF_DEPENDENCY", { dependsOn: ["new"] }],
  ["AGENT_TASK_DEPENDENCY_NOT_FOUND", { dependsOn: ["missing"] }],
  ["AGENT_TASK_ATTEMPT_LIMIT_INVALID", { maxAttempts: 11 }],
  ["AGENT_TASK_FIELD_INVALID", { objective: "two\nlines" }],
  ["AGENT_TASK_TIME_INVALID", { now: -1 }],
])("refuses a new task with %s", (code, task) => {
  // Only the duplicate needs this task; the other cases run beside it unharmed.
  add("there");
  const before = graph();
  expect(() => add("new", task)).toThrow(expect.objectContaining({ code }));
  expect(graph()).toEqual(before);
});

it("holds 256 tasks, each a part of the graph whatever its name", () => {
  // Read before any task exists. It must still be empty later, which it would not be if the name
  // `__proto__` had reached the prototype that all objects share.
  const big = graph();
  add("__proto__");
  add("child", { dependsOn: ["__proto__"] });
  expect(Object.keys(graph().tasks)).toEqual(["__proto__", "child"]);
  expect(graph().tasks.child?.dependsOn).toEqual(["__proto__"]);
  expect(big.tasks).toEqual({});
  // Two tasks exist already, and the count from 2 to 255 adds 254 more, which makes 256. One
  // transaction spares a commit for each.
  db.transaction(() => {
    for (let count = 2; count < 256; count += 1) add(`task ${count}`);
  })();
  expect(() => add("one more")).toThrow("AGENT_GRAPH_TASK_LIMIT");
});

it("shows a graph and its mail to its own conversation only", () => {
  // The spaces at the ends do not count: 16,000 characters remain and are accepted. The longer
  // body below keeps its inner space and has 16,002.
  const letter = { ...scope, fromAgentId: "lead", toAgentId: "helper", body: ` ${"x".repeat(16_000)} ` };
  const { id: messageId } = store.sendMessage(letter);
  store.sendMessage({ ...letter, toAgentId: "lead", body: "Thanks" });
  for (const body of [" ", `${letter.body}x`.trim()])
    expect(() => store.sendMessage({ ...letter, body })).toThrow("AGENT_MAILBOX_BODY_INVALID");
  expect(() => store.sendMessage({ ...letter, toAgentId: " " })).toThrow("AGENT_MAILBOX_AGENT_INVALID");

  // Only the agent the letter is addressed to can acknowledge it, and only once; other tries
  // return false instead of throwing.
  expect(store.acknowledgeMessage({ ...scope, messageId, agentId: "lead" })).toBe(false);
  expect(store.acknowledgeMessage({ ...scope, messageId, agentId: "helper" })).toBe(true);
  expect(store.acknowledgeMessage({ ...scope, messageId, agentId: "helper" })).toBe(false);
  expect(store.listMessages(scope)).toHaveLength(2);
  expect(store.listMessages({ ...scope, agentId: "helper" })).toMatchObject([
    { id: messageId, acknowledgedAt: 1000 },
  ]);

  // Spread after the letter, this replaces its session while the graph stays the same, so the
  // refusal can only come from the conversation.
  const foreign = { ...scope, sessionId: "other" };
  expect(() => store.get("g", "other")).toThrow("AGENT_GRAPH_SCOPE_MISMATCH");
  expect(() => store.listMessages(foreign)).toThrow("AGENT_GRAPH_SCOPE_MISMATCH");
  expect(() => store.sendMessage({ ...letter, ...foreign })).toThrow("AGENT_GRAPH_SCOPE_MISMATCH");
  expect(() => store.get("missing", "s")).toThrow("AGENT_GRAPH_NOT_FOUND");
});

it("starts a task that is added late by what became of its dependencies", () => {
  for (const id of ["good", "bad", "open"]) add(id);
  store.complete(claim("good"));
  store.fail(claim("bad"));
  add("free", { dependsOn: ["good"] });
  add("waiting", { dependsOn: ["good", "open"] });
  // One failed dependency settles the matter at once, although "open" is unfinished and would
  // otherwise leave the task blocked.
  add("lost", { dependsOn: ["open", "bad"] });
  expect(statuses()).toMatchObject({ free: "ready", waiting: "blocked", lost: "dependency_failed" });
});
