import { afterEach, beforeEach, expect, it } from "vitest";
import type { Db } from "../../store/db/index.ts";
import { openMessageDatabase } from "../../store/schema/index.ts";
import { createTaskStores } from "../../store/tasks/index.ts";
import type { SessionRecord } from "../session-record.ts";
import { SessionTaskStores } from "./index.ts";

let db: Db;
/**
 * `ownerScopeOf` reads this on each call, so a test changes who is signed in by assigning it
 * between two calls.
 */
let owner: string | null;
let imports: number;
let tasks: SessionTaskStores;

beforeEach(() => {
  db = openMessageDatabase(":memory:");
  owner = "me";
  imports = 0;
  const session = { id: "s" } as SessionRecord;
  const stores = createTaskStores(db);
  tasks = new SessionTaskStores(
    {
      catalogue: { find: (id) => (id === "s" ? session : null) },
      ensureImported: () => {
        imports += 1;
      },
      ownerScopeOf: () => owner,
    },
    () => stores,
  );
});
afterEach(() => db.close());

/**
 * Spread into the inputs, where the compiler does not check for excess fields, so these reach the
 * stores' spreads at run time.
 */
const forged = { sessionId: "forged", ownerScope: "forged" };
const closure = { sourceTurnId: "t", recoveryKey: "k" };
const snapshot = { sourceFingerprint: "f" };

/**
 * The answers come in the order result, lifecycle, context, recovery; `refusals` below relies on
 * it.
 */
function writeAll(sessionId: string) {
  return [
    tasks.persistTaskResult(sessionId, {
      turnId: "t",
      taskId: "task",
      terminalType: "turn.completed",
      ...forged,
    }),
    tasks.ensureTaskLifecycle(sessionId, { turnId: "t", ...forged }),
    tasks.persistTaskContextSnapshot(sessionId, { turnId: "t", taskId: "task", snapshot, ...forged }),
    tasks.prepareParentClosureRecovery(sessionId, { ...closure, source: snapshot, ...forged }),
  ];
}

/**
 * The lists are spread, so an empty one adds nothing: six entries when all is found, four nulls
 * when nothing is.
 */
const readAll = () => [
  tasks.getTaskResult("s", "t"),
  tasks.getTaskLifecycle("s", "t"),
  tasks.getTaskContextSnapshot("s", "t"),
  tasks.getParentClosureRecovery("s", "t"),
  ...tasks.listTaskLifecycles("s"),
  ...tasks.listPendingParentClosureRecoveries("s"),
];

it("writes under the conversation and its owner, whatever the input says", () => {
  expect(writeAll("s").map(({ ok }) => ok)).toEqual([true, true, true, true]);
  const mine = { sessionId: "s", ownerScope: "me" };
  // The lifecycle was written without a task id, so it carries the turn's id "t".
  expect(readAll()).toMatchObject([mine, { ...mine, taskId: "t" }, mine, mine, mine, mine]);
});

it("hides the rows of another principal", () => {
  writeAll("s");
  owner = "someone else";
  expect(readAll()).toEqual([null, null, null, null]);
});

it("answers alike without a conversation, an owner or a turn, and touches nothing", () => {
  const reason = "OWNER_SCOPE_UNAVAILABLE";
  const refusals = [
    { ok: false, reason, result: null },
    { ok: false, reason, lifecycle: null },
    { ok: false, reason, context: null },
    { ok: false, reason, recovery: null },
  ];
  expect(writeAll("missing")).toEqual(refusals);
  owner = null;
  expect(writeAll("s")).toEqual(refusals);
  expect(readAll()).toEqual([null, null, null, null]);
  owner = "me";
  // The owner is back here, so the empty turn id alone causes the refusal.
  expect(tasks.transitionTaskLifecycle("s", { turnId: "", status: "running" })).toEqual(refusals[1]);
  expect(tasks.claimParentClosureRecovery("s", { ...closure, recoveryKey: "" })).toEqual(refusals[3]);
  // Refusals come before the import, for reads as well as writes.
  expect(imports).toBe(0);
});

it("brings old history in first, except for results", () => {
  tasks.markTaskResultDelivered("s", "t");
  tasks.getTaskResult("s", "t");
  expect(imports).toBe(0);
  tasks.markTaskLifecycleDelivered("s", { turnId: "t" });
  tasks.listPendingParentClosureRecoveries("s");
  // One import for the lifecycle call and one for the list; the two result calls added none.
  expect(imports).toBe(2);
});

it("carries a continuation from its claim to its end", () => {
  writeAll("s");
  const claim = tasks.claimParentClosureRecovery("s", closure);
  if (!claim.ok) throw new Error(claim.reason);
  const { claimToken, recovery } = claim;
  // Holds the fields of both endings, so the second call fails for its state and not for a missing
  // token.
  const end = { ...closure, claimToken, recoveryTurnId: recovery.recoveryTurnId };
  expect(tasks.markParentClosureRecoveryDispatched("s", end).ok).toBe(true);
  expect(tasks.markParentClosureRecoveryUnavailable("s", end).ok).toBe(false);
});
