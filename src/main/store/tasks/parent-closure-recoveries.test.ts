/*
 * Runs the recovery store against a real database file and walks each recovery through preparing,
 * claiming and finishing. Time is passed in as plain numbers wherever a lease matters, so the
 * edges of a lease can be hit exactly without waiting. The tests share one folder, one connection
 * and one store, which are set up anew for each test. One test closes and reopens the same file to
 * show that the lease lives in the database and not in the store object.
 */
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import { CLAIM_LEASE_MS, ParentClosureRecoveryStore, recoveryTurnIdFor } from "./index.ts";

let folder: string;
let db: Db;
let store: ParentClosureRecoveryStore;

/**
 * Kept apart from the setup hook so that a test can open the same file a second time, as a
 * restarted process would.
 */
function open(): void {
  db = openMessageDatabase(path.join(folder, "messages.db"));
  store = new ParentClosureRecoveryStore(db);
}

beforeEach(() => {
  folder = folderForTest();
  open();
});
afterEach(() => {
  db.close();
});

const closure = { sessionId: "s", ownerScope: "o", sourceTurnId: "turn", recoveryKey: "k" };
const source = { objective: "Finish the report" };
/**
 * Written out rather than computed with recoveryTurnIdFor, so a change to the hashed text or to
 * the cut of the digest fails here.
 */
const recoveryTurnId = "turn_parent_closure_e1f1dbcb5749fe3ac77fb891893fd79c";
const pending = (now: number) =>
  store.listPendingParentClosureRecoveries("s", "o", now).map(({ sourceTurnId }) => sourceTurnId);

/**
 * Throws on a refusal, which also narrows the answer to the variant that carries a token.
 */
function claim(now: number): string {
  const answer = store.claimParentClosureRecovery({ ...closure, now });
  if (!answer.ok) throw new Error(answer.reason);
  return answer.claimToken;
}

it("sends one continuation, although the first claimer died", () => {
  const prepared = store.prepareParentClosureRecovery({ ...closure, source, now: 0 });
  expect(prepared).toMatchObject({ created: true, recovery: { status: "prepared", recoveryTurnId, source } });
  const lostToken = claim(10);
  expect(store.claimParentClosureRecovery({ ...closure, now: 10 }).reason).toBe("ALREADY_CLAIMED");

  // The first token is still known to the test, but the row now belongs to a claimer that is gone.
  db.close();
  open();
  const leaseEnd = 10 + CLAIM_LEASE_MS;
  // The claim at 10 runs until 120010: at 120009 the recovery is neither listed nor claimable, at
  // 120010 it is both.
  expect(pending(leaseEnd - 1)).toEqual([]);
  expect(store.claimParentClosureRecovery({ ...closure, now: leaseEnd - 1 }).reason).toBe("ALREADY_CLAIMED");
  expect(pending(leaseEnd)).toEqual(["turn"]);
  const claimToken = claim(leaseEnd);

  const dispatch = { ...closure, recoveryTurnId, claimToken, now: leaseEnd + 5 };
  // Each case spoils one field of an otherwise valid finish. They have to run before the real one,
  // because a recovery already dispatched answers a repeated dispatch with success.
  for (const wrong of [
    { claimToken: lostToken },
    { recoveryTurnId: "another turn" },
    { recoveryKey: "other" },
  ])
    expect(store.markParentClosureRecoveryDispatched({ ...dispatch, ...wrong }).reason).toBe(
      "CLAIM_TOKEN_MISMATCH",
    );
  expect(store.markParentClosureRecoveryDispatched(dispatch)).toMatchObject({
    ok: true,
    idempotent: false,
    recovery: { status: "dispatched", attemptCount: 2, dispatchedAt: leaseEnd + 5, claimExpiresAt: null },
  });
  expect(store.markParentClosureRecoveryDispatched(dispatch)).toMatchObject({ ok: true, idempotent: true });
  // The token is still the right one, but the row is no longer claimed, so the opposite outcome
  // cannot replace the first.
  expect(store.markParentClosureRecoveryUnavailable(dispatch).reason).toBe("CLAIM_TOKEN_MISMATCH");

  expect(store.prepareParentClosureRecovery({ ...closure, source })).toMatchObject({
    ok: true,
    created: false,
  });
  expect(store.claimParentClosureRecovery(closure).reason).toBe("ALREADY_DISPATCHED");
  // No lease can outlast this time, so it is the final status alone that keeps the recovery off
  // the list.
  expect(pending(Number.MAX_SAFE_INTEGER)).toEqual([]);
});

it("gives up for good when no continuation can be sent", () => {
  expect(store.claimParentClosureRecovery(closure).reason).toBe("NOT_FOUND");
  store.prepareParentClosureRecovery({ ...closure, source, now: 0 });
  expect(pending(0)).toEqual(["turn"]);
  const claimToken = claim(0);
  // The lease has run out, but nobody has claimed since.
  const now = CLAIM_LEASE_MS * 2;
  expect(store.markParentClosureRecoveryUnavailable({ ...closure, claimToken, now }).recovery).toMatchObject({
    status: "unavailable",
    reason: "DISPATCH_FAILED",
    dispatchedAt: now,
  });
  expect(store.claimParentClosureRecovery(closure).reason).toBe("ALREADY_UNAVAILABLE");
  expect(pending(Number.MAX_SAFE_INTEGER)).toEqual([]);
});

it("keeps the first decision about a turn", () => {
  const { recovery } = store.prepareParentClosureRecovery({ ...closure, source });
  // A second source under the same key is ignored: the answer carries the objective stored first.
  expect(
    store.prepareParentClosureRecovery({ ...closure, source: { objective: "Another" } }).recovery,
  ).toEqual(recovery);
  expect(store.prepareParentClosureRecovery({ ...closure, recoveryKey: "other", source })).toMatchObject({
    ok: false,
    reason: "PARENT_CLOSURE_IMMUTABLE",
    recovery,
  });
  expect(store.claimParentClosureRecovery({ ...closure, recoveryKey: "other" }).reason).toBe("KEY_MISMATCH");
  // The turn id is derived from owner and key alone, so a second source turn with the same key
  // meets the table's UNIQUE constraint. The store lets that error through instead of turning it
  // into a refusal.
  expect(() => store.prepareParentClosureRecovery({ ...closure, sourceTurnId: "next", source })).toThrow(
    /UNIQUE/,
  );
  expect(store.getParentClosureRecovery("s", "turn", "someone else")).toBeNull();
  expect(store.getParentClosureRecovery("s", "turn")).toEqual(recovery);
  expect(recoveryTurnIdFor("someone else", "k")).not.toBe(recoveryTurnId);
});

it("refuses what it could not give back whole", () => {
  const reasonFor = (change: object) =>
    store.prepareParentClosureRecovery({ ...closure, source, ...change }).reason;
  expect(reasonFor({ source: {} })).toBe("SOURCE_TOO_LARGE");
  // The letter takes two bytes in UTF-8, so the text alone fills the 96 KiB and the JSON around it
  // goes over.
  expect(reasonFor({ source: { text: "é".repeat(48 * 1024) } })).toBe("SOURCE_TOO_LARGE");
  expect(reasonFor({ source: "text" })).toBe("INVALID_PARENT_CLOSURE");
  expect(reasonFor({ recoveryKey: "é".repeat(257) })).toBe("INVALID_PARENT_CLOSURE");
  // 256 two-byte letters make exactly 512 bytes, the largest key accepted; 257 make 514.
  expect(reasonFor({ recoveryKey: "é".repeat(256) })).toBeNull();
});
