/*
 * Checks how the start of a turn is guarded: a start that throws, a second one at the same time, a
 * cancelled one, and turns that hang while starting or finalizing. setUp builds a core whose
 * start, end and queue members are mocks, so a test decides how each behaves and sees which were
 * called. Time is faked, so the tests of hanging turns move the clock by minutes and then look at
 * the phase. Each of them clears the interval that it started.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { beginTurnState, clearTurnState, type TurnCore } from "../model/index.ts";
import { turnCoreFixture } from "../turn-core-fixture.ts";
import { cancelTurnStart, guardTurnStart, isCurrentTurnStart } from "./start-guard.ts";
import { startStuckPhaseGuard } from "./stuck-phase-sweeper.ts";
import { friendlyStartFailureDetail } from "./stuck-turn.ts";

const MINUTE = 60_000;

beforeEach(() => {
  dataFolderForTest();
  // A fixed starting time makes the minutes below exact. The clock moves only when a test moves
  // it.
  vi.useFakeTimers({ now: 1_000_000_000 });
  // Keeps log lines out of the test report. Node's write returns a boolean, so the mock does too.
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * By default the start never settles, which keeps it in flight for the tests of a second start and
 * of cancelling.
 */
function setUp(startTurn: () => Promise<never> = () => new Promise(() => undefined)) {
  const dispatchNext = vi.fn(async () => undefined);
  const afterTurnFinalized = vi.fn();
  // The mock uses the core that is declared further down. That works because it first runs after
  // setUp has assigned it. The event goes out before the state is cleared, while the state still
  // names the turn.
  const finalize = vi.fn<TurnCore["_finalize"]>(async (sessionId, type, payload = {}) => {
    core._emit(sessionId, type, payload);
    core._state(sessionId).terminalEmitted = true;
    clearTurnState(core._state(sessionId));
  });
  const { core, events } = turnCoreFixture({
    core: {
      _startTurn: startTurn,
      _finalize: finalize,
      _dispatchNext: dispatchNext,
      _afterTurnFinalized: afterTurnFinalized,
    },
  });
  const state = core._state("s");
  // Returns the generation of the new turn, which isCurrentTurnStart needs besides the id.
  const begin = (turnId = "t") => beginTurnState(state, { turnId, options: {}, modelRoute: null });
  const start = () => guardTurnStart(core, { id: "s" } as SessionRecord, "hello", [], {});
  return { core, events, state, begin, start, finalize, dispatchNext, afterTurnFinalized };
}

it("ends a start that threw once, and starts what waited behind it", async () => {
  const { start, state, begin, events, dispatchNext } = setUp(async () => {
    // The turn exists before the error is thrown, so the failure has a turn to be shown in. The
    // next test leaves this out.
    begin();
    state.queue.push({ id: "waits" } as never);
    throw new Error("SQLITE_BUSY: database is locked");
  });
  // Made from the message without its SQLITE_BUSY prefix: the wording must be the same, while the
  // prefix comes back as the cause.
  const detail = friendlyStartFailureDetail(new Error("database is locked"));
  expect(await start()).toEqual({
    ok: false,
    error: "TURN_START_FAILED",
    params: { cause: "SQLITE_BUSY" },
    detail,
  });
  // An array has to match in length as well, so a second failure event would fail the test.
  expect(events).toMatchObject([
    { type: "turn.failed", turnId: "t", payload: { assistant: detail, retryable: true } },
  ]);
  expect([state.phase, state.startInFlight]).toEqual(["idle", null]);
  expect(dispatchNext).toHaveBeenCalledTimes(1);
});

it("shows nothing of a start that threw before it had a turn, and nothing tidies up after a crash", async () => {
  const refused = setUp(async () => {
    throw Object.assign(new Error("no owner"), { code: "OWNER_SCOPE_UNAVAILABLE" });
  });
  // An error that brings its own code keeps it, instead of becoming TURN_START_FAILED.
  expect(await refused.start()).toMatchObject({ ok: false, error: "OWNER_SCOPE_UNAVAILABLE" });
  expect([refused.events, refused.afterTurnFinalized.mock.calls]).toEqual([[], []]);

  const crashed = setUp(async () => {
    crashed.begin();
    throw Object.assign(new Error("crash"), { code: "TURN_DISPATCH_CRASH_INJECTION" });
  });
  await expect(crashed.start()).rejects.toThrow("crash");
  // The phase stays as a process that died would leave it, with no event sent.
  expect([crashed.events, crashed.state.phase]).toEqual([[], "starting"]);
});

it("lets one start of a conversation run at a time, which can be cancelled", async () => {
  const { core, start, state, begin } = setUp();
  expect(cancelTurnStart(core, "s")).toBe(false);
  // Not awaited, since it never settles. The next call follows at once, so the guard has to take
  // the place before its first wait, or both starts would run.
  void start();
  expect(await start()).toEqual({ ok: false, error: "TURN_START_BUSY", retry: true });
  const generation = begin();
  expect(isCurrentTurnStart(state, "t", generation)).toBe(true);
  // The same id and generation are asked about before and after, so the cancel alone makes the
  // difference.
  expect(cancelTurnStart(core, "s")).toBe(true);
  expect(isCurrentTurnStart(state, "t", generation)).toBe(false);
});

// The first row holds two codes and shows that a full disk wins over denied access. The lower-case
// code shows that case doesn't matter.
it.each([
  ["ENOSPC: EPERM", "disk is full"],
  ["database or disk is full", "disk is full"],
  ["database disk image is malformed", "are damaged"],
  ["eacces", "denied access"],
  ["database is locked", "Another program"],
  ["anything", "internal error"],
])("tells the user in their words: %s", (message, text) => {
  expect(friendlyStartFailureDetail(new Error(message))).toContain(text);
});

it("frees a turn that hangs at its start, counted from its last sign of life", async () => {
  const { core, state, begin, events, afterTurnFinalized } = setUp();
  const timer = startStuckPhaseGuard(core);
  // This minute passes before the turn begins and must not count towards its limit.
  await vi.advanceTimersByTimeAsync(MINUTE);
  begin();
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  core._emitEngineNotice("s", { code: "workProgress" });
  // Now six minutes after the beginning but four after the notice, and the turn still runs. Half a
  // minute later it is ended, so the count starts at the notice.
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(state.phase).toBe("starting");
  await vi.advanceTimersByTimeAsync(MINUTE / 2);
  expect([state.phase, events.at(-1)]).toMatchObject([
    "idle",
    { type: "turn.failed", payload: { errorCode: "TURN_STUCK_RESET" } },
  ]);
  expect(afterTurnFinalized).toHaveBeenCalledTimes(1);
  clearInterval(timer);
});

it("doesn't count the time in which the computer slept", async () => {
  const { core, state, begin } = setUp();
  const timer = startStuckPhaseGuard(core);
  begin();
  // Moves the clock by an hour without running any timer, as sleep does. Counted by the clock
  // alone, the turn would be over its limit at the next check, yet it is freed only between four
  // and five minutes of running time.
  vi.setSystemTime(Date.now() + 60 * MINUTE);
  await vi.advanceTimersByTimeAsync(4 * MINUTE);
  expect(state.phase).toBe("starting");
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(state.phase).toBe("idle");
  clearInterval(timer);
});

it("frees a conversation whose end hangs, but never the turn that came after it", async () => {
  const { core, state, begin, events, finalize } = setUp();
  const timer = startStuckPhaseGuard(core);
  // The end resolves but leaves the state as it was, so the guard itself has to send the event and
  // free the conversation.
  finalize.mockResolvedValue(undefined);
  begin();
  state.phase = "finalizing";
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  expect([state.phase, events.map(({ type, turnId }) => [type, turnId])]).toEqual([
    "idle",
    [["turn.failed", "t"]],
  ]);

  begin("stuck");
  state.phase = "finalizing";
  // While the stuck turn is being ended, a newer one begins. The guard must look at the turn again
  // after this wait, or it would reset the wrong one.
  finalize.mockImplementation(async () => {
    begin("newer");
  });
  await vi.advanceTimersByTimeAsync(3 * MINUTE);
  // The one event is still that of the first part, so the newer turn got no failure.
  expect([state.turnId, state.phase, events.length]).toEqual(["newer", "starting", 1]);
  clearInterval(timer);
});
