/*
 * Tests what happens to a message between its arrival and the engine: whether it is refused, run,
 * queued, steered into the running turn or answered without the engine. Each test builds a core
 * over a fresh session manager, sends through it, and reads the outcome from four places: the
 * texts the runner got, the queue, the transcript and the emitted events. A turn goes on until
 * finish is called or the core ends it, so a first message is often sent just to keep the
 * conversation occupied. Dispatch from the queue happens later than the send that filled it, which
 * is why many checks poll.
 */
import { expect, it, vi } from "vitest";
import type { Attachment } from "../../../shared/records/index.ts";
import { aDraftCard } from "../../../shared/records/records-fixture.ts";
import { OWNER, SessionsFixture } from "../../sessions/sessions-fixture.ts";
import type { TurnCore } from "../model/index.ts";
import { startFixture, versionsFixture } from "../start/start-fixture.ts";
import { createRuntimeControl } from "./runtime-control.ts";

const sessions = new SessionsFixture();

/**
 * The overrides replace services and the members replace parts of the core itself. The state is
 * returned as the live object, so a test can both watch it and change it.
 */
function setUp(overrides: Parameters<typeof startFixture>[1] = {}, members: Partial<TurnCore> = {}) {
  const manager = sessions.start();
  const fixture = startFixture(manager, overrides, members);
  const { core, session } = fixture;
  const send = (text: string, options = {}, files: Attachment[] = []) =>
    core.sendUserMessage(session.id, text, files, options);
  const sent = () => fixture.runner.sent.map(({ rawText }) => rawText);
  const waiting = () => core._state(session.id).queue.map(({ text }) => text);
  const transcript = () => manager.getConversation(session.id).map(({ content }) => content);
  return { ...fixture, manager, send, sent, waiting, transcript, state: core._state(session.id) };
}

it("takes a message only with words or files, and only for a conversation that is there", async () => {
  const { core, send, session } = setUp();
  expect(await send("  \n")).toEqual({ ok: false, error: "EMPTY" });
  expect(await core.interruptAndSend(session.id, " ")).toEqual({ ok: false, error: "EMPTY" });
  expect(await core.sendUserMessage("gone", "hello")).toEqual({ ok: false, error: "NO_SESSION" });
  // Blank words are enough when a file comes along.
  expect(await send(" ", {}, [{ name: "a.txt" }])).toMatchObject({ ok: true });
});

it("runs messages in the order in which they came, each once", async () => {
  const { send, sent, waiting, finish } = setUp();
  // All three are sent before any is awaited. The first opens its turn, and the others find it
  // there and count the queue as 1 and then 2.
  const answers = await Promise.all([send("one"), send("two"), send("three", { disallowedTools: ["bash"] })]);
  expect(answers).toMatchObject([{ turnId: expect.any(String) }, { queueLength: 1 }, { queueLength: 2 }]);
  // Each finish frees the conversation for exactly one more message, so the sent list grows by one
  // per round.
  for (const done of [["one"], ["one", "two"], ["one", "two", "three"]]) {
    await expect.poll(sent).toEqual(done);
    await finish();
  }
  expect(waiting()).toEqual([]);
});

it("keeps a message, a scheduled run and a wake-up until a restore of the workspace has ended", async () => {
  const holdsTurnsBack = vi.fn(() => true);
  const { send, sent, waiting, finish } = setUp({
    projectManager: { find: () => ({ id: "p", name: "p", path: "/work" }) },
    workspace: { versions: versionsFixture({ holdsTurnsBack }), fileVerdictsSince: async () => "" },
  });
  const messages = { typed: {}, due: { scheduledTaskRunId: "run" }, woken: { durableQueueKey: "job" } };
  // Nothing is running, so the hold alone makes these three wait.
  for (const [text, options] of Object.entries(messages))
    expect(await send(text, options)).toMatchObject({ ok: true, queued: true });
  // The count starts anew here, so the poll proves that the queue asked at least three more times
  // after the sends and was held back each time. Without that, the empty sent list could just mean
  // that no dispatch had been tried yet.
  holdsTurnsBack.mockClear();
  await expect.poll(() => holdsTurnsBack.mock.calls.length).toBeGreaterThan(2);
  expect([sent(), waiting()]).toEqual([[], Object.keys(messages)]);
  holdsTurnsBack.mockReturnValue(false);
  for (const text of Object.keys(messages)) {
    await expect.poll(() => sent().at(-1)).toBe(text);
    await finish();
  }
  expect(sent()).toHaveLength(3);
});

it("queues a message while the engine still ends a stopped turn", async () => {
  const { send, sent, runner } = setUp();
  // No turn is open in the core, but the runner still reports work. A message sent now has to wait
  // for the runner as well.
  runner.busy = true;
  expect(await send("next")).toMatchObject({ ok: true, queued: true });
  expect(sent()).toEqual([]);
  runner.busy = false;
  await expect.poll(sent).toEqual(["next"]);
});

it("admits a scheduled run or a wake-up once", async () => {
  const { send, sent } = setUp();
  // The key, not the text, is what makes two sends the same. A wake-up goes through the queue even
  // when the conversation is free, and keeps the turn id it brought.
  const wake = { durableQueueKey: "job-1", turnId: "turn_wake", scheduledTaskRunId: "run-1" };
  expect(await send("wake", wake)).toMatchObject({ ok: true, queued: true, turnId: "turn_wake" });
  expect(await send("wake", wake)).toMatchObject({ ok: true, duplicate: true, turnId: "turn_wake" });
  await expect.poll(sent).toEqual(["wake"]);
  // Once the message has gone to the engine, a repeat is still a duplicate, but its outcome can no
  // longer be told, since the turn has not ended.
  expect(await send("wake", wake)).toMatchObject({ duplicate: true, outcomeUnknown: true });
});

it("refuses what would not survive a restart, and queues nothing", async () => {
  const { send, waiting } = setUp();
  // With a turn running, the next messages would have to wait, and waiting is what the store
  // refuses below.
  await send("runs");
  const files = Array.from({ length: 65 }, (_, index) => ({ name: `${index}` }));
  expect(await send("too much", {}, files)).toEqual({
    ok: false,
    error: "TURN_ADMISSION_FAILED",
    subcode: "STORE_ERROR",
    params: { cause: "MESSAGE_CANNOT_WAIT" },
  });
  // Without an owner the admission fails for another reason, so the subcode differs while the
  // queue stays just as empty.
  sessions.owner = null;
  expect(await send("nobody's")).toMatchObject({ subcode: "OWNER_SCOPE_UNAVAILABLE" });
  expect(waiting()).toEqual([]);
});

it("puts a message in place of what runs and waits, but gives nothing up for one that is refused", async () => {
  const { core, session, send, sent, waiting, state, eventTypes } = setUp();
  await send("runs");
  await send("waits");
  const files = Array.from({ length: 65 }, (_, index) => ({ name: `${index}` }));
  // The new message is checked before anything is given up: the refusal leaves "waits" in the
  // queue and the turn running.
  expect(await core.interruptAndSend(session.id, "refused", files)).toMatchObject({ ok: false });
  expect([waiting(), state.phase]).toEqual([["waits"], "running"]);

  // Now the order is turned round: the new message is admitted, the running turn is interrupted,
  // and "waits" never reaches the runner.
  expect(await core.interruptAndSend(session.id, "now")).toMatchObject({ ok: true, priority: true });
  await expect.poll(sent).toEqual(["runs", "now"]);
  expect(eventTypes()).toContain("turn.interrupted");
});

it("closes the new message again when an old one can't be taken back", async () => {
  const { core, session, send, waiting, state, manager } = setUp();
  await send("runs");
  await send("waits");
  const turnId = state.queue[0]?.admittedTurnInput?.turnId ?? "";
  // Another attempt claims the waiting message, so whether it was sent is unknown and it can't be
  // withdrawn.
  manager.turns.claimTurnInputDispatch(session.id, turnId, { attemptId: "other", ownerScope: OWNER });
  expect(await core.interruptAndSend(session.id, "now")).toEqual({
    ok: false,
    error: "DISPATCH_OUTCOME_UNKNOWN",
    queueOutcomeUnknown: true,
    queueLength: 1,
  });
  // The old message keeps its place and the turn goes on. The new one was admitted before the
  // withdrawal failed, so its admission must be closed too, or it would still be listed as
  // pending.
  expect([waiting(), state.phase]).toEqual([["waits"], "running"]);
  expect(manager.turns.pendingTurnInputs(session.id)).toEqual([]);
});

it("steers into the running turn, or queues what the engine doesn't take", async () => {
  const changedCardOf = () => "Lena";
  const characterDrafts = { changedCardOf, isOwnCharacter: () => true, speakerChange: () => null };
  const { core, send, waiting, transcript, runner, state, events } = setUp({ characterDrafts });
  // With no turn to steer into, the message simply starts one, and the spy is set only afterwards.
  expect(await send("starts", { mode: "steer" })).toMatchObject({ userCommitted: { text: "starts" } });
  const steer = vi.spyOn(runner, "steer");
  expect(await send("first", { mode: "steer" })).toMatchObject({ steered: true, steerSeq: 1 });
  // The runner is handed a promise of the message, hence the await. Its text carries the date line
  // for the engine, while words holds just what the user typed.
  expect(await steer.mock.lastCall?.[0]).toMatchObject({
    text: expect.stringMatching(/Current date.time: .*first/s),
    words: "first",
  });
  // The turn has to be bound to a character before a changed card is worth telling the engine, so
  // the binding is set by hand here.
  state.characterWorldsSnapshot = {
    ...{ schemaVersion: 1, mode: "character", snapshotStatus: "ready", bindingVersion: 1 },
    ...{ characterRevisionId: "lena1", personaRevisionId: null, compatibilityProfile: "any" },
  };
  expect(await send("second", { mode: "steer" })).toMatchObject({ steerSeq: 2, turnId: state.turnId });
  expect((await steer.mock.lastCall?.[0])?.text).toContain('changed the card of "Lena"');
  expect(transcript()).toEqual(["starts", "first", "second"]);
  expect(events.slice(-2)).toMatchObject([
    { type: "user.committed", payload: { text: "second", steer: true, steerSeq: 2 } },
    { type: "turn.steered", payload: { text: "second" } },
  ]);

  // A steer that throws must not lose the message: it goes to the queue, and the answer says that
  // it fell back.
  runner.steer = async () => {
    throw new Error("engine gone");
  };
  expect(await send("queued", { mode: "steer" })).toMatchObject({ queued: true, steerFellBack: true });
  // The turn ends while the engine is still taking the message. The engine accepted it, so it is
  // not queued again, but it is reported as orphaned and doesn't enter the transcript.
  runner.steer = async () => {
    await core._finalize(state.sessionId, "turn.completed");
    return true;
  };
  expect(await send("late", { mode: "steer" })).toMatchObject({ steered: true, steerOrphaned: true });
  expect([waiting(), transcript()]).toEqual([["queued"], ["starts", "first", "second"]]);
});

it("answers without the engine, at once or in its turn, under the id that it was given", async () => {
  const { core, session, send, sent, state, events, transcript, statusOf, finish } = setUp();
  const turnId = "card";
  // The blanks around the words are there to be trimmed: the completed turn below carries "Shall
  // I?".
  const card = { assistant: " Shall I? ", scheduledDraft: aDraftCard() };
  const answer = { ...card, turnId };
  expect(await core.completeLocalAssistantTurn(session.id, "remind me", [], answer)).toMatchObject({
    ok: true,
    turnId,
  });
  // The turn is already over when the call returns, so the phase is idle without any finish.
  expect([transcript(), statusOf(turnId), state.phase]).toEqual([["remind me"], "completed", "idle"]);
  expect(events.map(({ type }) => type)).toEqual(["user.committed", "turn.started", "turn.completed"]);

  // A running turn makes the second answer wait. It has to keep its draft card through the queue
  // and come out with it, still without a call to the engine.
  await send("runs");
  expect(await core.completeLocalAssistantTurn(session.id, "again", [], card)).toMatchObject({
    queued: true,
  });
  await finish();
  // The completion is followed by one more event, so it is looked for in the last place but one.
  await expect
    .poll(() => events.at(-2))
    .toMatchObject({
      type: "turn.completed",
      payload: { assistant: "Shall I?", scheduledDraft: aDraftCard() },
    });
  expect(sent()).toEqual(["runs"]);
});

it("answers itself who it is, unless the engine was asked for", async () => {
  const { send, sent } = setUp();
  expect(await send("你是谁")).toMatchObject({ localAssistant: true });
  // An engine text shows that the caller wants the engine, so the same question is no longer
  // answered here.
  expect(await send("你是谁", { engineText: "Explain" })).toMatchObject({ ok: true });
  expect(sent()).toEqual(["你是谁"]);
});

it("lets a character say who it is", async () => {
  const { core, send, sent } = setUp();
  core.services.sessionManager.turns.hasCharacter = () => true;
  await send("你是谁");
  expect(sent()).toEqual(["你是谁"]);
});

it("hands answers to the engine while it waits for them", async () => {
  const { core, session, runner, state, send, events, transcript } = setUp();
  await send("runs");
  // The request is placed by hand, as no engine asks for anything in this test.
  state.pendingPermissions.set("r", { requestId: "r", toolName: "bash" });
  const decision = { allow: true, remember: false };
  expect(core.respondPermission(session.id, "r", decision)).toMatchObject({ ok: true, requestId: "r" });
  expect(state.pendingPermissions.size).toBe(0);
  expect(events.at(-1)).toMatchObject({ type: "permission.resolved", payload: { allow: true } });
  // Words given with a refusal are stored as a message of the conversation.
  core.respondPermission(session.id, "r", { allow: false, words: "Only the first" });
  expect(transcript()).toEqual(["runs", "Only the first"]);
  await send("Delivery is free");
  const respond = vi.spyOn(runner, "respondPermission");
  // A bare refusal tells the runner that the user has written something, so that it need not be
  // taken as a refusal without explanation.
  core.respondPermission(session.id, "r", { allow: false });
  expect(respond).toHaveBeenCalledWith("r", { allow: false, hasWritten: true });
  // The runner decides whether a request is still open. If it says no, the caller hears
  // NOT_PENDING.
  runner.respondPermission = () => false;
  expect(core.respondPermission(session.id, "r", decision)).toEqual({ ok: false, error: "NOT_PENDING" });
});

it("lets a caller refuse a phone command, never vouch for it", async () => {
  const admit = vi.fn(() => ({ ok: true }));
  const { core } = setUp({}, { externalCommandRuntime: { admit } as never });
  // The passed check is dropped and only the failed one reaches the runtime, so a caller's true
  // never counts as proof.
  await core.admitExternalCommand({ commandId: "c" } as never, { sessionExists: true, sessionOwned: false });
  expect(admit).toHaveBeenCalledWith({ commandId: "c" }, { sessionOwned: false });
});

it("corrects a mistaken skill once, and only for a guide that is there", async () => {
  const { core, session, runner, send } = setUp();
  const steer = vi.fn(async () => true);
  runner.steer = steer;
  // The lookup finds a guide for each id but "unknown", even for "../known". It can't bring four
  // calls down to one correction by itself, so the rest has to come from the control.
  const { _handleRuntimeControl } = createRuntimeControl(core, (skillId) =>
    skillId === "unknown" ? null : "/SKILL.md",
  );
  const control = {
    action: "steer",
    reason: "platformCapabilitySkillFallback",
    text: "Read the guide.",
  } as const;
  await send("runs");
  for (const skillId of ["../known", "unknown", "known", "known"])
    _handleRuntimeControl(session.id, { ...control, skillId });
  expect(steer).toHaveBeenCalledTimes(1);
});
