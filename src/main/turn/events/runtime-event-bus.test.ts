/*
 * Checks how the event bus numbers, stores, announces and sends events, and which events it
 * refuses once a turn has ended. Most tests build a bus with a window that is always there and
 * gather the batches it pushes; fake timers and awaited microtasks decide when a batch may leave.
 * The last two tests call `createRuntimeEvent` directly and check what an event must carry.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { EventDraft, RuntimeEvent, RuntimeEventBatch } from "../../../shared/runtime-events/index.ts";
import { createRuntimeEvent, RuntimeEventBus, type RuntimeEventBusOptions } from "./index.ts";

const delta = (text: string, turnId = "t"): EventDraft<"assistant.delta"> => ({
  type: "assistant.delta",
  turnId,
  payload: { text },
});
/** The bus reads no payload. */
const of = (type: EventDraft["type"], turnId: string | null = "t") =>
  ({ type, turnId, payload: {} }) as EventDraft;
const types = (events: readonly RuntimeEvent[]) => events.map(({ type }) => type);

/**
 * The given options come last and win. A test that passes its own `push` therefore leaves
 * `batches` empty.
 */
function newBus(options: Partial<RuntimeEventBusOptions> = {}) {
  const batches: RuntimeEventBatch[] = [];
  const bus = new RuntimeEventBus({
    hasWindow: () => true,
    push: (batch) => batches.push(batch),
    ...options,
  });
  return { bus, batches };
}

// Fake time makes the waits exact to the millisecond, and the mocked stderr keeps what is written
// there out of the test output.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it("sends the first text at once, holds what follows closely, and sends that with anything else", async () => {
  const { bus, batches } = newBus();
  bus.emit("s", delta("a"));
  // Sending waits for a microtask; awaiting a resolved promise lets it run without moving the
  // clock.
  await Promise.resolve();
  expect(batches.splice(0)).toHaveLength(1);
  bus.emit("s", delta("a"));
  await vi.advanceTimersByTimeAsync(20);
  // Thinking that arrives after 20 ms doesn't restart the wait: the held batch leaves 40 ms after
  // the first held piece, at 20 + 19 + 1.
  bus.emit("s", { ...delta("a"), type: "assistant.thinking.delta" });
  await vi.advanceTimersByTimeAsync(19);
  expect(batches).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(1);
  expect(batches).toHaveLength(1);

  bus.emit("s", delta("b"));
  bus.emit("s", of("process.event"));
  for (let count = 0; count < 20; count += 1) bus.emit("other", of("tool.started"));
  await Promise.resolve();
  // The first batch was removed by `splice` and the second is skipped here, so "s" is at number 3,
  // with the text and the process event together. "other" counts its own batches from 1.
  expect(
    batches.slice(1).map(({ sessionId, batchSeq, events }) => [sessionId, batchSeq, events.length]),
  ).toEqual([
    ["s", 3, 2],
    ["other", 1, 20],
  ]);
  // The text went out early with the process event, so no later timer may send it again.
  await vi.advanceTimersByTimeAsync(100);
  expect(batches).toHaveLength(3);
});

/** A bus that notes what it does, in order; the store refuses the conversation "broken". */
function tracedBus() {
  const steps: string[] = [];
  const { bus } = newBus({
    persistEvents(sessionId, events) {
      // Throws before it notes a step, so a refused conversation leaves no "store" in the trace.
      if (sessionId === "broken") throw new Error("no");
      steps.push(`store ${sessionId} ${events.map(({ seq }) => seq)}`);
    },
    inOneTransaction(write) {
      steps.push("begin");
      write();
      steps.push("commit");
    },
    push: ({ sessionId }) => steps.push(`send ${sessionId}`),
  });
  bus.addObserver((sessionId) => steps.push(`tell ${sessionId}`));
  return { bus, steps };
}

it("stores an engine's batch in one commit, before anyone sees it", async () => {
  const { bus, steps } = tracedBus();
  bus.emit("s", delta("a"));
  bus.emit("other", delta("a"));
  bus.emit("s", of("tool.started"));
  // Nothing is stored, told or sent while the engine's code is still running.
  expect(steps).toEqual([]);
  await Promise.resolve();
  expect(steps.splice(0).join("; ")).toBe(
    "begin; store s 1,2; store other 1; commit; tell s; tell other; send s; send other",
  );

  // A snapshot stores and tells what is waiting at once, and so does the end of a turn. That gives
  // number 3 alone, then 4 and 5 together, without a surrounding transaction and with nothing sent
  // yet.
  bus.emit("s", delta("b"));
  bus.snapshot("s");
  bus.emit("s", delta("c"));
  bus.emit("s", of("turn.completed"));
  expect(steps).toEqual(["store s 3", "tell s", "store s 4,5", "tell s"]);
});

it("stores the other conversations of a batch when one is refused", async () => {
  const { bus, steps } = tracedBus();
  bus.emit("broken", delta("a"));
  bus.emit("s", delta("a"));
  await Promise.resolve();
  // The refused conversation is still told and sent; it is missing from the store alone, and the
  // commit goes through.
  expect(steps.join("; ")).toBe("begin; store s 1; tell broken; tell s; send broken; send s");
});

it("continues the stored numbers, also when they can't be read at first", () => {
  let readable = false;
  const { bus } = newBus({
    loadLastSeq: () => {
      if (!readable) throw new Error("locked");
      return 41;
    },
  });
  // While the stored number can't be read, counting starts from 0. Once it can, the next event
  // gets 41 + 1 = 42, and the one after it 43.
  expect(bus.snapshot("s").seq).toBe(0);
  expect(bus.emit("s", delta("a"))[0]?.seq).toBe(1);
  readable = true;
  expect(bus.emit("s", delta("b"))[0]?.seq).toBe(42);
  expect(bus.emit("s", delta("c"))[0]?.seq).toBe(43);
});

it("lets nothing of a turn out after its end, except what belongs there", () => {
  const stored: string[] = [];
  const { bus } = newBus({ persistEvents: (_, events) => stored.push(...types(events)) });
  bus.emit("s", of("turn.completed"));
  for (const late of ["tool.done", "turn.failed", "checkpoint.committed"] as const)
    expect(bus.emit("s", of(late))).toEqual([]);
  for (const allowed of ["queue.updated", "memory.proposal", "assistant.supersedes"] as const)
    expect(bus.emit("s", of(allowed))).toHaveLength(1);
  expect(stored).toEqual(["turn.completed", "queue.updated", "memory.proposal", "assistant.supersedes"]);
  // The end took number 1 and the three allowed events 2 to 4, so 5 shows that refused events use
  // up no number. A new turn in the same conversation is open again.
  expect(bus.emit("s", of("tool.done", "next"))[0]?.seq).toBe(5);
  // The end of turn "t" in "s" does not close a turn of the same name in another conversation.
  expect(bus.emit("other", of("tool.done"))).toHaveLength(1);
});

it("closes a turn whose dispatch ended in doubt, but for its explanation and its end", () => {
  const { bus } = newBus();
  bus.emit("s", of("turn.dispatch_blocked"));
  expect(bus.emit("s", delta("late"))).toEqual([]);
  expect(bus.emit("s", of("assistant.final"))).toHaveLength(1);
  bus.flush();
  // The explanation gets through once; a second one is refused.
  expect(bus.emit("s", of("assistant.final"))).toEqual([]);
  // The answer of a repetition takes its place.
  expect(bus.emit("s", of("assistant.supersedes"))).toHaveLength(1);
  // A blocked dispatch is not yet the end, so one end is still let in, and the next one is
  // refused.
  expect(bus.emit("s", of("turn.failed"))).toHaveLength(1);
  expect(bus.emit("s", of("turn.completed"))).toEqual([]);
  // The doubt and its explanation may also come in a single batch.
  const together = [of("turn.dispatch_outcome_unknown", "u"), of("assistant.final", "u")];
  expect(bus.emitBatch("s", together)).toHaveLength(2);
});

it("keeps and stores events without a window, and counts no batch", () => {
  let open = false;
  const { bus, batches } = newBus({ hasWindow: () => open });
  for (let count = 0; count < 230; count += 1) bus.emit("s", delta(String(count)));
  bus.flush();
  const { seq, batchSeq, recent } = bus.snapshot("s");
  // Of 230 events the last 200 are kept for the snapshot, so the oldest has number 230 - 200 + 1 =
  // 31. No batch was counted, as there was no window.
  expect([seq, batchSeq, recent.length, recent[0]?.seq]).toEqual([230, 0, 200, 31]);
  open = true;
  bus.emit("s", delta("x"));
  bus.flush();
  // Events from the time without a window are not sent afterwards: the first batch holds number
  // 231 alone.
  expect(batches).toMatchObject([{ batchSeq: 1, events: [{ seq: 231 }] }]);
});

it("goes on when a store, an observer or the context fails", () => {
  const fail = () => {
    throw new Error("no");
  };
  const { bus, batches } = newBus({ persistEvents: fail, getEventContext: fail });
  const seen = vi.fn();
  bus.addObserver(fail);
  const stop = bus.addObserver(seen);
  bus.emit("s", of("engine.notice"));
  // After this the observer hears nothing more, hence one call for two events. Both events still
  // reach the batch despite the failing store, context and first observer.
  stop();
  bus.emit("s", delta("b"));
  bus.flush();
  expect(seen).toHaveBeenCalledTimes(1);
  expect(batches[0]?.events).toHaveLength(2);
});

it("takes owner and task from the context, before what the emitter says", () => {
  const { bus } = newBus({ getEventContext: () => ({ ownerScope: "user:1" }) });
  // The owner is given on both sides and the context wins; the task is given here alone and is
  // kept.
  const [event] = bus.emit("s", { ...delta("a"), ownerScope: "user:2", taskId: "task", projectId: "" });
  expect(event).toMatchObject({ ownerScope: "user:1", taskId: "task", source: "runtime", schemaVersion: 1 });
  expect(event).not.toHaveProperty("projectId");
});

const character = (payload: object) => ({
  type: "character.application",
  sessionId: "s",
  turnId: "t",
  payload,
});

// The cases follow the needs of an event: a type, a known one, a session, a turn, then a valid
// payload. A missing status is called invalid, while a status of 1 is there but not a string and
// gets the other message. An unknown field has no path of its own and is reported as metadata. The
// last case fails because the fingerprint allows lowercase hex digits only.
it.each([
  [{ sessionId: "s" }, "RuntimeEvent type is required"],
  [{ type: "turn.dreamt", sessionId: "s" }, "Unknown RuntimeEvent type: turn.dreamt"],
  [{ type: "tool.done" }, "RuntimeEvent tool.done requires sessionId"],
  [{ type: "tool.done", sessionId: "s" }, "RuntimeEvent tool.done requires turnId"],
  [character({}), "Invalid character application status"],
  [character({ status: 1 }), "RuntimeEvent character.application payload.status must be string"],
  [character({ status: "native", text: "x" }), "Invalid character application metadata"],
  [character({ status: "native", reason: "x" }), "Invalid character application reason"],
  [
    character({ status: "native", narrativeFingerprint: `sha256:${"A".repeat(64)}` }),
    "Invalid character application fingerprint",
  ],
])("refuses %o", (input, message) => {
  expect(() => createRuntimeEvent(input)).toThrow(message);
});

it("takes an event without a turn where the contract allows it", () => {
  // Without a turn or a payload the event gets null and an empty object. Its number stays 0,
  // because counting is the work of the bus.
  expect(createRuntimeEvent({ type: "public_hook.audit", sessionId: "s" })).toMatchObject({
    turnId: null,
    seq: 0,
    payload: {},
  });
});
