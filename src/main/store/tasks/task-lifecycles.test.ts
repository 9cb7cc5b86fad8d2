/*
 * Drives the lifecycle store with an in-memory database, made anew for each test, and one shared
 * task identity. Most tests create a lifecycle, move it and then look at both the answer and the
 * stored row, so that a refusal is also shown to leave the row alone. The statuses and the allowed
 * moves come from the transition table, of which the cases here are a sample.
 */
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { type TaskLifecycleStatus, TaskLifecycleStore } from "./index.ts";

let db: Db;
let store: TaskLifecycleStore;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  store = new TaskLifecycleStore(db);
});
afterEach(() => db.close());

const task = { sessionId: "s", ownerScope: "me", taskId: "task", turnId: "turn" };
/**
 * Reads the row afresh, for comparison with what a call answered.
 */
const stored = () => store.getTaskLifecycle("s", "me", "turn");

it("follows a task to its delivery, one version a step", () => {
  const created = store.ensureTaskLifecycle({ ...task, graphId: " graph ", metadata: { a: 1 }, now: 1 });
  expect(created.lifecycle).toMatchObject({ status: "admitted", version: 0, graphId: "graph", createdAt: 1 });
  // The other status and the later time do not matter for a lifecycle that exists: the first one
  // comes back whole. The graph id matches because the spaces around it were trimmed on creation.
  expect(store.ensureTaskLifecycle({ ...task, graphId: "graph", status: "failed", now: 2 })).toEqual({
    ...created,
    idempotent: true,
  });
  // Unlike the status, a different graph id is a conflict and is refused with the stored
  // lifecycle.
  expect(store.ensureTaskLifecycle({ ...task, graphId: "other" })).toMatchObject({
    reason: "TASK_LIFECYCLE_IMMUTABLE",
    lifecycle: created.lifecycle,
  });

  store.transitionTaskLifecycle({ ...task, status: "running", taskCoreFingerprint: "core" });
  // Staying in the same status is a step too and raises the version to 2. The fingerprint from the
  // step before must survive, although it is not given again.
  store.transitionTaskLifecycle({ ...task, status: "running", checkpointId: "checkpoint" });
  store.transitionTaskLifecycle({ ...task, status: "verifying" });
  store.transitionTaskLifecycle({ ...task, status: "observed", verification: { status: "observed" } });
  // Marks the delivery beside the status: the row stays "observed" at version 4, the count of the
  // four transitions above.
  store.markTaskLifecycleDelivered({ ...task, delivery: { emitted: true }, now: 5 });
  expect(stored()).toMatchObject({
    status: "observed",
    version: 4,
    deliveryStatus: "delivered",
    updatedAt: 5,
    taskCoreFingerprint: "core",
    checkpointId: "checkpoint",
    metadata: { a: 1 },
  });
  expect(store.markTaskLifecycleDelivered({ ...task, delivery: {}, now: 6 })).toEqual({
    ok: true,
    idempotent: true,
    reason: null,
    lifecycle: stored(),
  });
  // The move to the delivered status is a transition and makes version 5. The delivery is still
  // the first one, not the empty one of the repeated call.
  expect(store.transitionTaskLifecycle({ ...task, status: "delivered" }).lifecycle).toMatchObject({
    version: 5,
    delivery: { emitted: true },
  });
});

describe("a transition", () => {
  // Each row gives a start, a target and whether the move is allowed. "failed" to "failed" passes
  // although the status is final, because staying put is always allowed.
  it.each<[from: TaskLifecycleStatus, to: TaskLifecycleStatus, allowed: boolean]>([
    ["admitted", "verifying", false],
    ["waiting_user", "verifying", false],
    ["waiting_user", "running", true],
    ["outcome_unknown", "running", true],
    ["outcome_unknown", "verified", false],
    ["verified", "failed", false],
    ["delivered", "running", false],
    ["failed", "running", false],
    ["failed", "failed", true],
    ["cancelled", "delivered", false],
  ])("from %s to %s: %s", (from, to, allowed) => {
    // A lifecycle can be created in any of these statuses, which saves walking there and leaves
    // the version at 0.
    store.ensureTaskLifecycle({ ...task, status: from });
    const { reason, lifecycle } = store.transitionTaskLifecycle({ ...task, status: to });
    expect(reason).toBe(allowed ? null : "TASK_LIFECYCLE_TRANSITION_INVALID");
    expect(lifecycle).toMatchObject(allowed ? { status: to, version: 1 } : { status: from, version: 0 });
  });

  it("is refused, and writes nothing, when the row is not what the caller takes it for", () => {
    // Nothing is stored yet, so this reason also shows that the verification is compared with the
    // status before the row is looked for.
    const verified = { ...task, status: "verified" as const, verification: { status: "observed" } };
    expect(store.transitionTaskLifecycle(verified).reason).toBe("TASK_LIFECYCLE_VERIFICATION_MISMATCH");
    const run = { ...task, status: "running" as const };
    expect(store.transitionTaskLifecycle(run).reason).toBe("TASK_LIFECYCLE_NOT_FOUND");

    const { lifecycle } = store.ensureTaskLifecycle({ ...task, status: "waiting_user" });
    // The row is at version 0 and waiting for the user. The calls differ from it in task, in
    // version and in expected status, in that order. The last move is not in the transition table
    // either, so its reason shows that the expected status is tested first.
    const refusals = [
      store.transitionTaskLifecycle({ ...run, taskId: "other" }),
      store.transitionTaskLifecycle({ ...run, expectedVersion: 3 }),
      store.transitionTaskLifecycle({ ...run, status: "verifying", fromStatuses: ["running"] }),
    ];
    expect(refusals.map(({ reason }) => reason)).toEqual([
      "TASK_LIFECYCLE_IDENTITY_CONFLICT",
      "TASK_LIFECYCLE_VERSION_CONFLICT",
      "TASK_LIFECYCLE_STATUS_CONFLICT",
    ]);
    expect(refusals.map((refusal) => refusal.lifecycle)).toEqual([lifecycle, lifecycle, lifecycle]);
    // After three refusals the row is still the one that was created.
    expect(stored()).toEqual(lifecycle);
  });
});

it("bounds its texts: identities are refused, links are cut", () => {
  // One character over the limit of 240.
  const long = "x".repeat(241);
  expect(store.ensureTaskLifecycle({ ...task, turnId: long }).reason).toBe("INVALID_TASK_LIFECYCLE");
  expect(store.ensureTaskLifecycle({ ...task, turnId: " " }).reason).toBe("INVALID_TASK_LIFECYCLE");
  expect(store.ensureTaskLifecycle({ ...task, graphId: long }).lifecycle?.graphId).toHaveLength(240);
  // The same long graph id is accepted again, so it must be cut before it is compared with the
  // stored one.
  expect(store.ensureTaskLifecycle({ ...task, graphId: long }).ok).toBe(true);
});

it("lists the latest first, for the owner only", () => {
  const statuses: TaskLifecycleStatus[] = ["running", "failed", "verified", "cancelled", "delivered"];
  // The position serves as the time, so "running" is the oldest at 0 and "delivered" the latest at
  // 4.
  for (const [index, status] of statuses.entries())
    store.ensureTaskLifecycle({ ...task, turnId: `turn ${index}`, status, now: index });
  const listed = (options?: { limit?: number; activeOnly?: boolean }, owner = "me") =>
    store.listTaskLifecycles("s", owner, options).map(({ status }) => status);
  expect(listed()).toEqual(statuses.toReversed());
  // "verified" still counts as active, since it can move on to delivered; the three final statuses
  // drop out.
  expect(listed({ activeOnly: true })).toEqual(["verified", "running"]);
  // A limit of 0 does not mean an empty list: all five come back, whereas -1 gives a single row.
  expect(listed({ limit: 0 })).toHaveLength(5);
  expect(listed({ limit: -1 })).toEqual(["delivered"]);
  expect(listed({}, "other")).toEqual([]);
});
