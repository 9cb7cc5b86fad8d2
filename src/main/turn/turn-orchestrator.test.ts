/*
 * Checks the state and event side of the turn core, then how the orchestrator is put together and
 * closed. Most cases take a core from the fixture, open a turn in conversation "s" through
 * `begin`, change the state by hand and compare snapshots or collected events. The last case calls
 * `createTurnOrchestrator` with stub parts instead. Time is faked throughout, so timestamps and
 * timers can be checked exactly.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { TurnInput } from "../store/index.ts";
import { emitLegalKnowledgeProgress, emitRuntimePackProgress } from "./events/index.ts";
import {
  beginTurnState,
  clearTurnState,
  queueDispatchOptions,
  type TurnCore,
  type TurnServices,
} from "./model/index.ts";
import { turnCoreFixture } from "./turn-core-fixture.ts";
import { createTurnOrchestrator, type TurnParts } from "./turn-orchestrator.ts";

beforeEach(() => {
  // A fixed start makes `updatedAt` predictable: after 5000 ms it can be compared with 1_005_000.
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * The fixture throws on services that a test didn't give, so the task list is supplied here, as an
 * empty one. `members` replaces parts of the core itself.
 */
function newCore(members: Partial<TurnCore> = {}) {
  return turnCoreFixture({
    services: {
      sessionManager: { tasks: { listTaskLifecycles: () => [] } } as never,
    },
    core: members,
  });
}

/**
 * Opens a turn directly on the state, without request, runner or engine. It returns the live
 * state, so a test can change it and see the effect through `core`.
 */
const begin = (core: TurnCore, turnId = "t") => {
  const state = core._state("s");
  beginTurnState(state, { turnId, options: {}, modelRoute: null });
  return state;
};

it("shows an idle, empty conversation for one that was never used", () => {
  const { core } = newCore();
  expect(core.snapshot("new")).toMatchObject({
    phase: "idle",
    turnId: null,
    canSend: true,
    canInterrupt: false,
    queue: [],
    runtime: { seq: 0 },
  });
  const state = begin(core);
  expect(core.snapshot("s")).toMatchObject({ canSend: false, canInterrupt: true });
  // A turn that is finalizing can no longer be interrupted, but it still blocks sending. The
  // conversation "new" is not affected by it.
  state.phase = "finalizing";
  expect(core.snapshot("s")).toMatchObject({ canSend: false, canInterrupt: false });
  expect(core.snapshot("new")).toMatchObject({ canSend: true });
});

it("lists no message as waiting whose turn has begun", () => {
  const { core } = newCore();
  const waits = { text: "", files: [], displayFiles: [], options: queueDispatchOptions({}) };
  // The first entry was admitted under "t", the id of the turn that `begin` opened, so it counts
  // as begun. Two entries are in the queue, yet the snapshot reports a length of 1.
  begin(core).queue.push(
    { ...waits, id: "begun", admittedTurnInput: { turnId: "t" } as TurnInput },
    { ...waits, id: "next" },
  );
  expect(core.snapshot("s")).toMatchObject({ queueLength: 1, queue: [{ id: "next" }] });
});

it("puts waiting messages back into the very state that it hands out", () => {
  const { core } = newCore({
    _restorePendingTurnsIntoState: (sessionId, state) => {
      // Asks for the state while it is still being restored. It must be registered before this
      // callback runs, or the nested call would make another state and restore again.
      expect(core._state(sessionId)).toBe(state);
      return 0;
    },
  });
  expect(core._state("s")).toBe(core._state("s"));
  // One check inside the callback and one outside: the total of two proves that the restore ran
  // once, although `_state` is called several times.
  expect.assertions(2);
});

it("lets out no stray event, and after a turn's end only the end itself", () => {
  const { core, events } = newCore();
  // No turn is open, so a tool event has nothing to belong to and is dropped, with undefined as
  // the result. The user's message passes without a turn and carries a null `turnId`.
  expect(core._emit("s", "tool.started", { id: "c", name: "bash" })).toBeUndefined();
  core._emit("s", "user.committed", { text: "hi" });
  const state = begin(core);
  // From here the turn counts as ended. The late delta is dropped, while `turn.completed` still
  // goes out under "t".
  state.terminalEmitted = true;
  core._emit("s", "assistant.delta", { text: "late" });
  core._emit("s", "turn.completed", {});
  expect(events.map(({ type, turnId, source }) => [type, turnId, source])).toEqual([
    ["user.committed", null, "orchestrator"],
    ["turn.completed", "t", "orchestrator"],
  ]);
});

it("lists what waits, in order, and marks what the composer doesn't show", () => {
  const { core, events } = newCore();
  for (const queueVisibility of ["composer", "background"]) {
    const options = queueDispatchOptions({ queueVisibility });
    core._state("s").queue.push({ id: queueVisibility, text: "x", files: [], displayFiles: [], options });
  }
  // One event carries the whole queue. Its `turnId` is null because no turn was begun, and the
  // background entry is marked rather than left out.
  core._emitQueue("s");
  expect(events).toMatchObject([
    {
      turnId: null,
      payload: {
        items: [
          { id: "composer", composerVisible: true },
          { id: "background", composerVisible: false },
        ],
      },
    },
  ]);
});

it("takes progress notices as a sign of life while a turn starts", () => {
  const { core, events } = newCore();
  const state = begin(core);
  vi.advanceTimersByTime(5000);
  emitRuntimePackProgress(core, "s", { phase: "downloading", id: "python", writtenBytes: 7 });
  // Without progress data the notice falls back to the phase "preparing" with 0 total bytes.
  emitRuntimePackProgress(core, "s");
  emitLegalKnowledgeProgress(core, "s", { phase: "verifying" });
  expect(state.updatedAt).toBe(1_005_000);
  // One line that keeps changing for each download.
  expect(state.timeline).toMatchObject([
    { code: "workProgress", detail: "Preparing task capability" },
    { code: "legalKnowledgePackProgress" },
  ]);
  // All three notices are kept, although the two for the runtime pack share one timeline line.
  expect(state.notices.map(({ payload }) => payload.notice)).toMatchObject([
    {
      panel: true,
      detail: "downloading",
      progress: { domain: "runtime-pack", id: "python", writtenBytes: 7 },
    },
    { panel: true, progress: { phase: "preparing", totalBytes: 0 } },
    { panel: true, detail: "正在校验法律知识库", progress: { id: "legal-cn-enterprise" } },
  ]);
  expect(events).toHaveLength(3);
  // Once the turn runs, an engine notice is no sign of life: the clock stands at 1_010_000, but
  // `updatedAt` stays at 1_005_000. The level "warning" decides the event type.
  state.phase = "running";
  vi.advanceTimersByTime(5000);
  core._emitEngineNotice("s", { code: "x", level: "warning" });
  expect([state.updatedAt, events.at(-1)?.type]).toEqual([1_005_000, "engine.warning"]);
});

it("keeps what the steps after an end still read, until the next turn starts", () => {
  const { core } = newCore();
  const state = begin(core);
  state.tools.set("a", { id: "a" });
  state.assistantText = "answer";
  state.terminalEmitted = true;
  // Clearing resets phase, turn id and answer text, but leaves the tools and `terminalEmitted`.
  // Only the next start empties those.
  clearTurnState(state);
  expect(state).toMatchObject({ phase: "idle", turnId: null, assistantText: "", terminalEmitted: true });
  expect(state.tools.size).toBe(1);
  begin(core, "next");
  // `keepWorkspaceAsItIs` compares this generation to ignore a baseline that arrives after its
  // turn was replaced.
  expect(state).toMatchObject({ turnId: "next", turnGeneration: 2, terminalEmitted: false });
  expect(state.tools.size).toBe(0);
});

it("puts the parts together, restores the conversations with open turns and starts nothing", async () => {
  const restored: string[] = [];
  const { core: stub } = turnCoreFixture();
  const services = {
    eventBus: stub.services.eventBus,
    sessionManager: {
      turns: { sessionsWithOpenTurns: () => ["b"] },
    },
    tasks: {
      createTaskRunRuntime: () => ({}),
      createSubagentRuntimeProjection: () => ({}),
      createParentClosureRecoveryRuntime: () => ({ close: () => undefined }),
    },
    context: { createContextCompactionRuntime: () => ({}) },
    externalCommands: { createExternalCommandRuntime: () => ({}) },
    runnerPool: { get: () => null },
    workspace: { uncomparedTurns: () => [] },
  } as unknown as TurnServices;
  const sweep = vi.fn();
  // Answers for each factory by name. Apart from the two handled here they return an empty object,
  // which is enough because making the core calls none of their methods.
  const parts = new Proxy({} as TurnParts, {
    get: (_, name) => () => {
      if (name === "startStuckPhaseGuard") return setInterval(sweep, 1000);
      if (name === "createTurnQueueRecoveryMethods")
        return {
          restorePendingTurns: (id: string) => restored.push(id),
          _restorePendingTurnsIntoState: () => 0,
        };
      return {};
    },
  });
  const orchestrator = createTurnOrchestrator(services, parts);
  // Already filled when the constructor function returns: restoring happens synchronously.
  expect(restored).toEqual(["b"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(orchestrator._emit("a", "queue.updated", { items: [] })?.seq).toBe(1);
  await orchestrator.close();
  // Five more sweeps would fall into this time. The count stays at 1 only because `close` cleared
  // the interval.
  await vi.advanceTimersByTimeAsync(5000);
  expect(sweep).toHaveBeenCalledTimes(1);
});
