/*
 * Runs the turn ledger through a real session manager, from admission over the claim of a dispatch
 * to the end of a turn or a second start. The owner set on the fixture plays whoever is signed in,
 * and tests change it between calls because it is asked for again each time. Steps inside a test
 * build on rows that earlier steps admitted, so their order matters.
 */
import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import { createQueueRecoveryEnvelope } from "../store/turn-inputs/index.ts";
import { OWNER, SessionsFixture } from "./sessions-fixture.ts";

const fixture = new SessionsFixture();

it("keeps admitted messages with whoever admitted them", () => {
  const { turns, create } = started();
  const { id } = create();
  expect(turns.admitTurnInput(id, { turnId: "t1", delivery: "direct", userText: "hello" })?.ownerScope).toBe(
    OWNER,
  );
  const claim = { attemptId: "dispatch_1", ownerScope: OWNER };

  // Row t1 still belongs to OWNER. The read finds nothing for the new owner, and the claim is
  // refused before it reaches the ledger because its ownerScope differs from the current one.
  fixture.owner = "profile:account:other";
  expect(turns.getTurnInputByTurnId(id, "t1")).toBeNull();
  expect(turns.claimTurnInputDispatch(id, "t1", claim)).toMatchObject({
    ok: false,
    reason: "OWNER_SCOPE_MISMATCH",
  });

  fixture.owner = null;
  expect(turns.resolveTurnOwnerScope(id)).toEqual({
    ok: false,
    error: "OWNER_SCOPE_UNAVAILABLE",
    ownerScope: null,
  });
  // With no owner, direct admission throws while queued admission returns its refusal. The two
  // lists below turn the same condition into empty arrays.
  expect(() => turns.admitTurnInput(id, { turnId: "t2" })).toThrow("OWNER_SCOPE_UNAVAILABLE");
  expect(turns.admitQueuedTurnInput(id, { turnId: "t2" })).toMatchObject({
    ok: false,
    error: "OWNER_SCOPE_UNAVAILABLE",
    inserted: false,
  });
  expect([turns.pendingTurnInputs(id), turns.outcomeUnknownTurnInputs(id)]).toEqual([[], []]);

  fixture.owner = OWNER;
  // The owner matches again here, so it is the check of the row's sessionId that hides t1 from a
  // second conversation.
  expect(turns.getTurnInputByTurnId(create().id, "t1")).toBeNull();
  expect(turns.claimTurnInputDispatch(id, "t1", claim)).toMatchObject({ ok: true });
  // The turn gets its end although somebody has signed in meanwhile.
  fixture.owner = "profile:account:other";
  const end = { ownerScope: OWNER, sessionId: id, turnId: "t1", dispatchAttemptId: "dispatch_1" };
  const answer = turns.markTurnInputTerminal({ ...end, fromStatuses: ["dispatching"] }, "turn.completed");
  expect(answer).toMatchObject({ ok: true, turn: { status: "completed" } });
});

it("answers for unknown conversations", () => {
  const { turns } = started();
  const claim = { attemptId: "a", ownerScope: OWNER };
  expect(turns.resolveTurnOwnerScope("x")).toEqual({ ok: false, error: "NO_SESSION", ownerScope: null });
  expect(turns.admitTurnInput("x", { turnId: "t" })).toBeNull();
  expect(turns.claimTurnInputDispatch("x", "t", claim)).toBeNull();
  expect(turns.persistTurnTaskCore("x", "t", {})).toEqual({ ok: false, reason: "NO_SESSION", turn: null });
});

it("knows whose words a turn goes on with that the end of a job has begun", () => {
  const { turns, create } = started();
  const { id } = create();
  turns.admitTurnInput(id, { turnId: "asked", delivery: "direct", userText: "rank our customers" });
  // Builds the chain "woken again" to "woken" to "asked". Entries keep insertion order, so each
  // source is admitted before the turn that names it. The lookup follows sourceTurnId until it
  // meets a turn without a long_task origin.
  for (const [turnId, sourceTurnId] of Object.entries({ woken: "asked", "woken again": "woken" })) {
    const options = { queueOrigin: "long_task", sourceTurnId };
    const envelope = createQueueRecoveryEnvelope({ item: { id: turnId }, options });
    expect(turns.admitQueuedTurnInput(id, { turnId }, envelope)?.ok).toBe(true);
  }
  expect(["asked", "woken again"].map((turnId) => turns.requestBehind(id, turnId))).toEqual([
    "asked",
    "asked",
  ]);
});

it("brings waiting messages back after a crash, doubts the one under way, and forgets deleted ones", () => {
  const first = started();
  const { id } = first.create();
  for (const turnId of ["under way", "waiting"]) {
    const envelope = createQueueRecoveryEnvelope({ item: { id: turnId } });
    expect(first.turns.admitQueuedTurnInput(id, { turnId, userText: turnId }, envelope)?.ok).toBe(true);
  }
  const claim = { attemptId: randomUUID(), ownerScope: OWNER };
  expect(first.turns.claimTurnInputDispatch(id, "under way", claim)?.ok).toBe(true);

  // The first manager is still open, as after a crash. Opening the stores again marks the claimed
  // dispatch as interrupted, while the unclaimed message stays pending.
  const { manager, turns } = started();
  expect(turns.pendingTurnInputs(id).map(({ turnId }) => turnId)).toEqual(["waiting"]);
  expect(turns.outcomeUnknownTurnInputs(id)).toMatchObject([
    { turnId: "under way", status: "outcome_unknown" },
  ]);
  expect(turns.claimTurnInputDispatch(id, "under way", claim)).toMatchObject({ ok: false, reason: "STATUS" });

  manager.deleteById(id);
  // Reads the table directly, because the conversation can no longer be found by id. Both rows
  // remain, but without their text.
  const texts = manager.stores().db.all("SELECT user_text AS text, status FROM turn_inputs");
  expect(texts).toEqual(Array(2).fill({ text: "", status: "interrupted" }));
});

function started() {
  const manager = fixture.start();
  return { manager, turns: manager.turns, create: () => manager.create("p") };
}
