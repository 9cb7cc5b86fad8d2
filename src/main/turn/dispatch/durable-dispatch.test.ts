/*
 * Checks the passage of one admitted message into the mocked engine: a single claim for a row, the
 * row's end after a failed send, the owner and queue checks, and the gate against re-entry. The
 * tests skip `_startTurn` and drive `_invokePreparedEngineDispatch` through a helper, so that a
 * refusal can be read as it is returned. They share one fixture but launch a bench each; within a
 * test, later steps build on the row and state that earlier ones left.
 */
import { expect, it } from "vitest";
import { beginTurnState, type EnginePayload, type TurnRunner } from "../model/index.ts";
import { type DispatchBench, DispatchFixture } from "./dispatch-fixture.ts";

const fixture = new DispatchFixture();

/** Begins the message's turn, up to the moment in which the engine gets it. */
function dispatch(
  { core, sessionId, row }: DispatchBench,
  item: Parameters<DispatchBench["row"]>[0],
  options = {},
) {
  const session = core.services.sessionManager.findById(sessionId);
  const runner = core.services.runnerPool.get(sessionId) as TurnRunner;
  // Read from the ledger, not from the item, so a second call for the same message carries the
  // status that the first one left.
  const admitted = row(item);
  if (!session || !admitted) throw new Error("missing");
  const state = core._state(sessionId);
  beginTurnState(state, { turnId: admitted.turnId, options: {}, modelRoute: null });
  state.admittedTurnInput = admitted;
  state.enginePayload = { text: item.text } as EnginePayload;
  return core._invokePreparedEngineDispatch(session, state, runner, options);
}

it("hands a message over once, whoever starts it again", () => {
  const bench = fixture.launch();
  const item = bench.queue("a");
  expect(dispatch(bench, item)).toMatchObject({ ok: true, startedAt: expect.any(Number) });
  const [payload] = bench.runner.send.mock.calls[0] ?? [];
  expect(payload?.attemptId).toBe(bench.row(item)?.dispatchAttemptId);
  // The row is claimed by now, so a second claim is refused, and its status puts the outcome in
  // doubt.
  expect(dispatch(bench, item)).toMatchObject({
    ok: false,
    error: "DISPATCH_OUTCOME_UNKNOWN",
    outcomeUnknown: true,
  });
  expect([bench.sent, bench.core._state(bench.sessionId).phase]).toEqual([["a"], "idle"]);

  const ended = bench.queue("b");
  bench.core._terminalizeQueuedItem(bench.sessionId, { ...ended }, "QUEUE_CANCELLED");
  // A row that has ended can't be claimed either, but what became of it is known, so the page gets
  // a blocked event.
  expect(dispatch(bench, ended)).toMatchObject({ error: "DISPATCH_CAS_FAILED", outcomeUnknown: false });
  expect(bench.events.at(-1)).toMatchObject({
    type: "turn.dispatch_blocked",
    turnId: ended.admittedTurnInput?.turnId,
    payload: { status: "interrupted", reason: "STATUS", retryable: true },
  });
  expect(bench.sent).toEqual(["a"]);
});

it("closes the row at once when the runner does not take the message", () => {
  const bench = fixture.launch();
  const refused = bench.queue("a");
  bench.runner.send.mockReturnValueOnce(false);
  expect(dispatch(bench, refused)).toMatchObject({
    error: "RUNNER_REJECTED",
    preSendFailure: true,
    terminal: { ok: true },
  });
  expect(bench.row(refused)).toMatchObject({
    status: "failed",
    errorCode: "PRE_SEND_REJECTED",
    metadata: { dispatchFailureReason: "pre_send_rejected" },
  });
  const broken = bench.queue("b");
  bench.runner.send.mockImplementationOnce(() => {
    throw new Error("x".repeat(2000));
  });
  expect(dispatch(bench, broken)).toMatchObject({ error: "PRE_SEND_THROW", terminal: { ok: true } });
  // Of the 2000 characters thrown, the first 500 are kept.
  expect(bench.row(broken)?.metadata.dispatchFailureDetail).toBe("x".repeat(500));
});

it("sends nothing under an owner or a place in the queue that is no longer true", () => {
  const bench = fixture.launch();
  const { core, sessionId } = bench;
  const item = bench.queue("a");
  const queueSelection = core._captureQueueDispatchSelection(sessionId, item);
  const errorOf = () => dispatch(bench, item, { queueSelection });
  core._state(sessionId).queue = [];
  expect(errorOf()).toMatchObject({ ownerPause: true, error: "QUEUE_ITEM_STALE" });
  // The queue is still empty, yet the error changes, because the epoch is compared before the
  // queue is searched.
  core.principalEpoch += 1;
  expect(errorOf()).toMatchObject({ ownerPause: true, error: "PRINCIPAL_EPOCH_CHANGED" });
  const row = bench.row(item);
  fixture.owner = "profile:account:other";
  // Without a selection, the row's own scope is compared with the present owner. The row read
  // before the switch is passed in, so the lookup doesn't depend on the new owner.
  expect(dispatch({ ...bench, row: () => row }, item)).toMatchObject({ error: "OWNER_SCOPE_MISMATCH" });
  expect([row?.status, bench.sent]).toEqual(["admitted", []]);
});

it("defers what comes from inside the gate, but never a message that its sender has given up", () => {
  const bench = fixture.launch();
  const order: string[] = [];
  const item = bench.queue("a");
  const { core } = bench;
  core._withDispatchLinearization(() => {
    expect(core._withDispatchLinearization(() => order.push("deferred"))).toMatchObject({
      ok: false,
      retry: true,
      error: "DISPATCH_LINEARIZATION_BUSY",
    });
    // The gate queues this section too, but `dispatchInGate` withdraws it on return. Drained
    // later, it answers without sending, hence the empty `sent`.
    expect(dispatch(bench, item)).toMatchObject({ retry: true });
    order.push("first");
  });
  expect([order, bench.sent, core.dispatchLinearizationGate.active]).toEqual([
    ["first", "deferred"],
    [],
    false,
  ]);
});
