/*
 * Drives the runtime store through a bench that stands in for the main process, and reads the
 * result from the session, its live turn and its committed messages. Events are numbered when they
 * are created and batches when they are pushed, so the order of these calls decides what the store
 * takes for new, repeated or missed. Unless a test says otherwise, events belong to turn "t1" of
 * conversation "s", which is on screen. Listeners hear nothing until the test lets a frame come,
 * whereas the session can be read right after a push.
 */
import { expect, test, vi } from "vitest";
import { aTurnSoFar } from "../../../shared/records/records-fixture.ts";
import { createStoreBench, START } from "./runtime-fixture.ts";

const answers = (bench: ReturnType<typeof createStoreBench>) =>
  bench.store.getRuntimeSession("s").committedMessages.map(({ role, content }) => `${role}: ${content}`);

test("a turn grows from its events and leaves its answer in the conversation", () => {
  const { store, push, event } = createStoreBench();
  // Taken once and read to the end of the test, which works because the store changes this object
  // in place.
  const session = store.getRuntimeSession("s");
  push(event("user.committed", { text: "Hi" }), event("turn.started"));
  expect([session.phase, store.canSend("s")]).toEqual(["starting", false]);
  push(event("assistant.thinking.delta", { text: "hm" }), event("assistant.delta", { text: "Let me " }));
  // Continues the text step of the batch before. The tool that starts next closes that step, so
  // "Done." later opens a new one.
  push(event("assistant.delta", { text: "look." }));
  push(event("tool.started", { id: "a", name: "task", input: { description: "Look" } }));
  expect(session.liveTurn).toMatchObject({ phase: "tool_running", activityLabel: "Look" });
  push(event("tool.done", { id: "a", status: "done", result: {}, metadata: { sessionId: "child" } }));
  push(event("assistant.delta", { text: "Done." }));
  expect(session.liveTurn?.timeline).toMatchObject([
    { kind: "thinking", status: "done" },
    { text: "Let me look.", status: "done" },
    { kind: "tool", status: "done", metadata: { sessionId: "child" } },
    { text: "Done.", status: "streaming" },
  ]);
  // The end brings no text of its own, so the answer is put together from the deltas: "Let me " +
  // "look." + "Done.". Its empty timeline must not wipe out the steps already on the page.
  push(event("turn.completed", { messageId: "m", durationMs: 5, record: { timeline: [], usage: { a: 1 } } }));
  expect(session).toMatchObject({ phase: "idle", turnId: null, _turnStartedAt: 0 });
  expect(session.liveTurn).toMatchObject({ phase: "done", durationMs: 5, usage: { a: 1 } });
  expect(session.liveTurn?.timeline.at(-1)).toMatchObject({ status: "done" });
  expect(session.committedMessages).toMatchObject([
    { role: "user", content: "Hi", turnId: "t1" },
    { role: "assistant", id: "m", content: "Let me look.Done.", failed: false },
  ]);
  // The delta comes after the end of its turn and is dropped, while the queue in the same batch
  // still counts.
  push(event("assistant.delta", { text: "late" }), event("queue.updated", { items: [{ id: "q" }] }));
  expect([session.liveTurn?.assistantText, session.queue.length]).toEqual(["Let me look.Done.", 1]);
});

test("the steps of a long turn stay on the page though its record holds only the last of them", () => {
  const { store, push, event } = createStoreBench();
  const session = store.getRuntimeSession("s");
  push(event("turn.started"));
  for (const id of ["a", "b", "c"]) push(event("tool.started", { id, name: "bash" }));
  // Just step "c", as in a record that was cut to its last steps. Both the live turn and the
  // committed record must still hold "a", "b" and "c".
  const timeline = session.liveTurn?.timeline.slice(-1);
  push(event("turn.completed", { assistant: "Done.", record: { timeline } }));
  const steps = [{ id: "a" }, { id: "b" }, { id: "c" }];
  expect(session.liveTurn?.timeline).toMatchObject(steps);
  expect(session.committedMessages).toMatchObject([{ record: { timeline: steps } }]);
});

test("nothing is applied twice, and replays bring only what is new", () => {
  const { store, event } = createStoreBench();
  const batch = (batchSeq: number, ...events: ReturnType<typeof event>[]) => ({
    sessionId: "s",
    batchSeq,
    events,
  });
  // Numbered 1 to 4 in this order, which is how the store can tell the new ones from the known
  // ones when a batch repeats them.
  const [started, a, b, c] = [
    event("turn.started"),
    event("assistant.delta", { text: "a" }),
    event("assistant.delta", { text: "b" }),
    event("assistant.delta", { text: "c" }),
  ];
  const text = () => store.getRuntimeSession("s").liveTurn?.assistantText;
  store.applyRuntimeBatch(batch(1, started, a));
  store.applyRuntimeBatch(batch(2, b));
  // "c" is new, but its batch number is behind the last one applied, so the whole batch is
  // refused.
  store.applyRuntimeBatch(batch(1, c));
  expect(text()).toBe("ab");
  // With replay allowed the old batch number is let through and the events are judged one by one:
  // the first three are known, and "c" alone is added.
  store.applyRuntimeBatch(batch(1, started, a, b, c), { allowReplay: true });
  store.applyRuntimeBatch(batch(0, started, a, b, c));
  expect(text()).toBe("abc");
});

test("what a conversation out of sight says waits for others to be told, its end does not", async () => {
  // The delayed notice runs on a real timer, not on the schedule of the bench, so the clock has to
  // be in the hands of the test.
  vi.useFakeTimers();
  const { store, push, event, frames } = createStoreBench("other");
  const told = vi.fn();
  store.subscribeRuntime(told);
  push(event("turn.started"));
  frames();
  push(event("assistant.delta", { text: "a" }));
  push(event("assistant.delta", { text: "b" }));
  frames();
  // The one call is for the start. Both deltas wait behind a single timer, and a frame alone does
  // not bring them out.
  expect(told).toHaveBeenCalledTimes(1);
  // When the 500 ms are over the store merely asks for a frame; the listener is called in the one
  // that follows.
  await vi.advanceTimersByTimeAsync(500);
  frames();
  expect(told).toHaveBeenCalledTimes(2);
  push(event("turn.completed"));
  frames();
  expect(told).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});

test("a page that missed events asks for them before it goes on", async () => {
  const { store, push, event, lose, snapshot, answer } = createStoreBench();
  // Events 1 to 300 and one batch never arrive, so the first batch this page sees has number 2.
  lose(300);
  const request = { requestId: "p", toolName: "bash", input: { command: "ls" } };
  const running = { turnId: "t1", phase: "awaiting_user" as const };
  answer.snapshot = snapshot(
    {
      ...running,
      liveTurn: aTurnSoFar({
        ...running,
        assistantText: "All so far",
        permissions: [request],
        startedAt: START,
      }),
    },
    [event("assistant.delta", { text: "far" })],
  );
  // The delta in the recent list is event 301, and its text is already the end of "All so far". A
  // snapshot that stands at 301 keeps it from being added twice; the two pushes below are 302 and
  // 303.
  answer.snapshot.runtime = { ...answer.snapshot.runtime, seq: 301 };
  push(event("permission.resolved", { requestId: "p", allow: true }));
  push(event("assistant.delta", { text: ", and more" }));
  const session = store.getRuntimeSession("s");
  // Both batches are held back until the snapshot has come, or their text would start a turn
  // without its beginning.
  expect(session.liveTurn).toBeNull();
  await expect.poll(() => session.liveTurn?.assistantText).toBe("All so far, and more");
  // The snapshot brought the request back as open, and the held event 302 then resolved it.
  expect([session.phase, session.liveTurn?.permissions.size]).toEqual(["streaming", 0]);
});

test("without an answer to that it goes on with what there is", async () => {
  const errors = vi.spyOn(console, "error").mockReturnValue();
  // No snapshot is set, so the bench rejects the request for one. The held delta must then be
  // applied by itself, even though the start of its turn was never seen.
  const { store, push, event, lose } = createStoreBench();
  lose(7);
  push(event("assistant.delta", { text: "rest" }));
  await expect.poll(() => store.getRuntimeSession("s").liveTurn?.assistantText).toBe("rest");
  errors.mockRestore();
});

test("a reloaded page gets the running turn back with its open question", () => {
  const { store, lose, event, snapshot } = createStoreBench();
  lose(500);
  const running = { turnId: "t1", phase: "awaiting_user" as const };
  const liveTurn = aTurnSoFar({
    ...running,
    assistantText: "Which?",
    questions: [{ requestId: "q", questions: [] }],
  });
  // Has to be created before the snapshot, which takes over the event number reached at the moment
  // of its call.
  const recent = [event("engine.notice", { notice: { code: "x" } })];
  const state = snapshot({ ...running, liveTurn }, recent);
  store.hydrateRuntimeFromState({ runtime: { sessions: { s: state } } });
  const session = store.getRuntimeSession("s");
  expect(session).toMatchObject({
    phase: "awaiting_user",
    liveTurn: { assistantText: "Which?", final: null },
  });
  // The snapshot lists questions in an array; the live turn keeps them under their request ids.
  expect([...(session.liveTurn?.questions.keys() ?? [])]).toEqual(["q"]);
});

test("late words of an earlier turn leave the running one alone", () => {
  const bench = createStoreBench();
  const { store, push, event } = bench;
  push(event("turn.started", {}, "t2"), event("assistant.delta", { text: "new" }, "t2"));
  push(event("engine.notice", { notice: { code: "x", panel: true } }, "t1"));
  // The end of "t1" may leave its answer in the conversation, but neither it nor the repeated
  // start may touch the phase or the turn that runs.
  push(event("turn.failed", { assistant: "old" }, "t1"), event("turn.started", {}, "t1"));
  expect(store.getRuntimeSession("s")).toMatchObject({
    phase: "streaming",
    turnId: "t2",
    liveTurn: { turnId: "t2", assistantText: "new" },
  });
  expect(answers(bench)).toEqual(["assistant: old"]);
});

test("a state that was read before the turn's end does not bring it back", () => {
  const { store, push, event, snapshot } = createStoreBench();
  push(event("turn.started"));
  const running = { phase: "streaming", turnId: "t1" } as const;
  // Read at event 1, before the end, which is event 2. When it is applied the store already knows
  // more than it says.
  const earlier = snapshot(running);
  push(event("turn.completed"));
  store.hydrateRuntimeFromState({ runtime: { sessions: { s: earlier } } });
  expect(store.isSessionRunning("s")).toBe(false);
  // This one is as recent as the end itself, so its number does not rule it out. It still names a
  // turn that has ended, and that must be enough.
  const finalizing = snapshot({ ...running, phase: "finalizing" });
  store.hydrateRuntimeFromState({ runtime: { sessions: { s: finalizing } } });
  expect(store.isSessionRunning("s")).toBe(false);
});

test("a turn whose dispatch ended in doubt is closed, until its real end is told", () => {
  const bench = createStoreBench();
  const { store, push, event } = bench;
  const session = store.getRuntimeSession("s");
  // The event claims to be retryable, but a message that may have been carried out is not offered
  // again, so the meta must say false.
  push(event("turn.started"), event("turn.dispatch_outcome_unknown", { retryable: true }));
  expect(session).toMatchObject({ phase: "idle", turnId: null, liveTurn: { phase: "done" } });
  expect(session.committedMessages).toMatchObject([
    { failed: true, meta: { outcomeUnknown: true, retryable: false, errorCode: "DISPATCH_OUTCOME_UNKNOWN" } },
  ]);
  push(event("assistant.delta", { text: "late" }));
  expect(session.phase).toBe("idle");
  // The real end takes the place of the message that stood in for it: there is still one answer,
  // no longer marked as failed.
  push(event("turn.completed", { assistant: "It worked." }));
  expect(session.committedMessages).toMatchObject([{ content: "It worked.", failed: false }]);
  expect(session.committedMessages[0]?.meta).toMatchObject({ outcomeUnknown: false });

  push(event("turn.dispatch_blocked", {}, "t2"), event("turn.failed", { assistant: "No." }, "t2"));
  expect(answers(bench)).toEqual(["assistant: It worked.", "assistant: No."]);
});

test("a turn that a crash cut off marks its conversation, until somebody has looked at it", () => {
  const { store, event, snapshot } = createStoreBench("other");
  const lost = snapshot({}, [event("turn.dispatch_outcome_unknown", { assistant: "It broke off." })]);
  const refresh = () => store.hydrateRuntimeFromState({ runtime: { sessions: { s: lost } } });
  refresh();
  expect(store.getSessionAttention("s")).toBe("failed");
  store.clearSessionAttention("s");
  // The same event is read again from the same snapshot. Having been looked at, the turn must not
  // set the mark a second time.
  refresh();
  expect(store.getSessionAttention("s")).toBeNull();
});

test("a turn that a crash cut off is marked in the conversation on screen too, until the user goes on there", () => {
  const { store, push, event, snapshot } = createStoreBench("s");
  const lost = snapshot({}, [event("turn.started"), event("turn.dispatch_outcome_unknown")]);
  store.hydrateRuntimeFromState({ runtime: { sessions: { s: lost } } });
  // News about the queue is no sign that the user went on, so the mark stays until the next turn.
  push(event("queue.updated", { items: [] }));
  expect(store.getSessionAttention("s")).toBe("failed");
  push(event("turn.started", {}, "t2"), event("turn.completed", { assistant: "Hello" }, "t2"));
  expect(store.getSessionAttention("s")).toBeNull();
});

test("a paused turn goes on in its own record", () => {
  const { store, push, event } = createStoreBench();
  push(event("turn.started"), event("assistant.delta", { text: "a" }), event("turn.paused"));
  expect([store.canSend("s"), store.getRuntimeSession("s").liveTurn?.phase]).toEqual([true, "paused"]);
  // The same turn id as before the pause, so the text "a" is kept instead of a new turn being
  // opened.
  push(event("turn.started"));
  expect(store.getRuntimeSession("s").liveTurn).toMatchObject({ phase: "starting", assistantText: "a" });
});

test("a turn that ended waits for no answer", () => {
  const { store, push, event } = createStoreBench();
  push(event("turn.started"), event("user_question.requested", { requestId: "q", questions: [] }));
  // The permission is asked for and settled at once; the phase must stay with the question that is
  // still open.
  push(event("permission.requested", { requestId: "p" }), event("permission.resolved", { requestId: "p" }));
  expect(store.getTurnPhase("s")).toBe("awaiting_user");
  push(event("turn.interrupted"));
  expect(store.getRuntimeSession("s").liveTurn?.questions.size).toBe(0);
});

test("a call whose card went away with the engine counts as not run", () => {
  const { store, push, event } = createStoreBench();
  push(event("turn.started"), event("tool.started", { id: "c", name: "bash" }));
  // The call id ties the card to tool "c". Without it the cancelled request could not be written
  // down at that tool.
  push(event("permission.requested", { requestId: "p", callId: "c" }));
  push(event("permission.resolved", { requestId: "p", cancelled: true }), event("turn.failed"));
  expect(store.getRuntimeSession("s").liveTurn?.tools.get("c")?.metadata).toEqual({
    refused: true,
    userAnswer: "none",
  });
});

test("a broken event or listener stops nobody else", () => {
  const errors = vi.spyOn(console, "error").mockReturnValue();
  const { store, push, event, frames } = createStoreBench();
  const heard = vi.fn();
  store.subscribeRuntime(() => {
    throw new Error("broken");
  });
  // Subscribed after the one that throws, so it would hear nothing if the first error ended the
  // round.
  store.subscribeRuntime(heard);
  push(event("turn.started"));
  const broken = { ...event("tool.started"), payload: null } as unknown as ReturnType<typeof event>;
  // The broken event goes first in its batch, which shows that the rest of the batch is still
  // applied.
  push(broken, event("assistant.delta", { text: "a" }));
  push(event("assistant.delta", { text: "b" }));
  frames();
  expect([store.getRuntimeSession("s").liveTurn?.assistantText, heard.mock.calls.length]).toEqual(["ab", 1]);
  // One error for the event and one for the listener. The three pushes share a frame, so the
  // listener fails just once.
  expect(errors).toHaveBeenCalledTimes(2);
  errors.mockRestore();
});

test("an end is told once and never for a replay, and marks a conversation out of sight whatever runs in it next", () => {
  const { store, push, event, snapshot } = createStoreBench("other");
  const ended = vi.fn();
  store.onTurnEnd(ended);
  // A stalled turn is told as an end that did not go well, with its text as the snippet.
  const events = [event("turn.started"), event("turn.stalled", { assistant: "Ok" })];
  push(...events);
  expect(ended).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ sessionId: "s", ok: false, snippet: "Ok" }),
  );
  // Whether a failure is one is decided later.
  expect(store.getSessionAttention("s")).toBeNull();
  store.markTaskEnd("s", false);
  store.markTaskEnd("other", false);
  // An earlier end, recalled after a start.
  store.markTaskEnd("s", true);
  // A failure stays marked although a success was reported after it, and the conversation on
  // screen gets no mark.
  expect([store.getSessionAttention("s"), store.getSessionAttention("other")]).toEqual(["failed", null]);
  // A scheduled run that has nothing to tell.
  push(event("turn.started", {}, "t2"), event("turn.completed", { assistant: "–" }, "t2"));
  // An answer of a mere dash neither sets a mark nor takes away the one that stands.
  expect(store.getSessionAttention("s")).toBe("failed");
  // The next one may begin before it is decided that the last one's news is the end of its task.
  store.clearSessionAttention("s");
  push(event("turn.started", {}, "t3"));
  store.markTaskEnd("s", true);
  push(event("turn.completed", { assistant: "–" }, "t3"));
  // The mark was set while "t3" was running and must outlast the end of that turn, which had
  // nothing to tell.
  expect(store.getSessionAttention("s")).toBe("done");
  const reloaded = createStoreBench("other").store;
  const heard = vi.fn();
  reloaded.onTurnEnd(heard);
  // A new store learns of the same two events from a snapshot. They are history there, so its
  // listener stays silent.
  reloaded.hydrateRuntimeFromState({ runtime: { sessions: { s: snapshot({}, events) } } });
  expect(heard).not.toHaveBeenCalled();
});

test("only conversations with nothing to show are forgotten", () => {
  const { store, push, event } = createStoreBench("on screen");
  store.getRuntimeSession("on screen");
  push(event("turn.started"), event("turn.completed"));
  // With "on screen" and "s" this makes 42 conversations, two more than are kept. The oldest idle
  // ones go, "idle 0" and "idle 1", although the other two are older still.
  for (let index = 0; index < 40; index += 1) store.getRuntimeSession(`idle ${index}`);
  const ids = store.getCachedRuntimeSessionIds();
  expect(ids).toHaveLength(40);
  expect(ids.slice(0, 3)).toEqual(["on screen", "s", "idle 2"]);
  // Peeking creates nothing; getting the session would bring a forgotten one back as empty.
  expect(store.peekRuntimeSession("idle 0")).toBeNull();
});

test("a conversation whose turn is gone without an end can be used again", () => {
  const { store, push, event } = createStoreBench();
  // No turn runs yet, so there is nothing to stop and the phase must not change.
  store.markSessionStopping("s");
  expect(store.getTurnPhase("s")).toBe("idle");
  push(event("turn.started"));
  store.markSessionStopping("s");
  expect([store.getTurnPhase("s"), store.canSend("s")]).toEqual(["stopping", false]);
  // Set by hand to imitate a turn that vanished without an end event. The phase was left at
  // stopping, and without a turn it must not block sending.
  store.getRuntimeSession("s").turnId = null;
  expect(store.canSend("s")).toBe(true);
});

test("a loaded page keeps what the running turn said, and nothing of others", () => {
  const bench = createStoreBench();
  const { store, push, event } = bench;
  push(event("user.committed", { text: "old" }, "t0"), event("user.committed", { text: "new" }));
  push(event("user.committed", { text: "and this", steer: true, steerSeq: 1 }), event("turn.started"));
  // The page takes the place of the list, but what belongs to the running "t1" is not stored yet
  // and is put behind it. "old" is of turn "t0" and goes.
  store.syncCommittedMessages("s", [{ id: "1", role: "user", content: "stored" }]);
  expect(answers(bench)).toEqual(["user: stored", "user: new", "user: and this"]);
  push(event("turn.completed", { assistant: "Ok" }));
  // Nothing runs any more, so the page is the whole truth and even the answer "Ok" is dropped
  // until a page contains it.
  store.syncCommittedMessages("s", [{ id: "1", role: "user", content: "stored" }]);
  expect(answers(bench)).toEqual(["user: stored"]);
});

test("notices take each other's place, and task runs follow their events", () => {
  const { store, push, event } = createStoreBench();
  const notice = (detail: string) => ({
    notice: { code: "longWait", level: "progress", panel: true, replace: true, detail },
  });
  push(event("turn.started"), event("engine.notice", notice("1")), event("engine.notice", notice("2")));
  // Changes the label alone: the lists below are compared with their lengths, so this notice may
  // appear neither in the panel nor in the timeline.
  push(event("engine.notice", { notice: { code: "apiRetry", detail: "Trying again" } }));
  push(
    event("task.created", { taskRun: { id: "r", plan: [1] } }),
    event("task.risk.detected", { risk: "x" }),
  );
  // Carries no data, so the id, the plan and the collected risk must survive while both status
  // fields become failed.
  push(event("task.failed"));
  const turn = store.getRuntimeSession("s").liveTurn;
  expect(turn).toMatchObject({
    activityLabel: "Trying again",
    notices: [{ payload: { notice: { detail: "2" } } }],
    timeline: [{ detail: "2" }],
    taskRun: { id: "r", plan: [1], risks: ["x"], status: "failed", completionStatus: "failed" },
  });
});
