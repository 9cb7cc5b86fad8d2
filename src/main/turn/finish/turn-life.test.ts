/*
 * Plays whole turns through the dispatch, recovery and finishing code and checks how they end.
 * Each test builds its own conversation, sends messages, and then acts as the engine by reporting,
 * stalling or staying silent, or as the user by stopping or quitting. Ends mostly come in a later
 * round of the event loop, so the tests poll for the outcome; where one reads the result directly,
 * the end must already be there. The checks compare the ledger's status, the stored messages, the
 * events and what was sent to the runner.
 */
import { setImmediate as nextRound } from "node:timers/promises";
import { expect, it } from "vitest";
import { RAN_OFFLINE } from "../../../shared/engine-plugins/index.ts";
import { LoopRounds } from "../../base/index.ts";
import { evaluateContextOsScorecard } from "../../context/index.ts";
import { asWritten, EvidenceLedger } from "../../evidence/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { createParentClosureRecoveryRuntime } from "../../tasks/closure/index.ts";
import { stopTurnsForQuit } from "../dispatch/index.ts";
import { createTurnRecoveryMethods, parentClosureHost } from "../recovery/index.ts";
import { tellCutOffCalls } from "../start/cut-off-calls.ts";
import { type StartFixture, startFixture } from "../start/start-fixture.ts";
import { NO_SKILLS_CALLED_FOR } from "../turn-core-fixture.ts";
import { createTranscriptStore, createTurnArchive, createTurnFinishMethods } from "./index.ts";

const fixture = new SessionsFixture();

/** A conversation whose turns are started, run, ended and followed by the real thing; only the engine is played. */
function conversation(): StartFixture & { report(text: string): void } {
  const none = () => null;
  const nothing = () => undefined;
  // Real rounds, so that ends are spread over the event loop here too and the tests meet the same
  // gaps between a report and its end.
  const rounds = new LoopRounds();
  const bench = startFixture(fixture.start(), {
    loopRounds: { run: (work) => rounds.run(work), isFull: false, giveWay: () => nextRound() },
    tasks: {
      persistTerminalTaskResult: () => false,
      markTerminalTaskResultDelivered: nothing,
    },
    evidence: {
      createEvidenceLedger: () => new EvidenceLedger(),
      // Takes each answer as written, so the texts in the tests are not changed by a judge.
      evaluateAnswerEvidenceWithJudge: async (_, request) => asWritten(request),
      buildEvidenceGraph: none,
      buildEvidenceReplayBundle: none,
    },
    context: {
      collectLearnedSkillDrafts: () => [],
      evaluateContextOsScorecard,
      summarizeMemoryUsage: none,
      updateSessionSummaryFromRecord: none,
      promoteMemoryProposalsFromRecord: async () => null,
    },
    skills: { buildSkillUsageAudit: () => NO_SKILLS_CALLED_FOR },
    workspace: { getDiffsForTurn: () => [], noteUncompared: nothing },
    characterDrafts: { attachDraftReceipts: ({ record }) => record },
    support: { reportRuntimeDiagnostic: async () => undefined },
    models: { attemptModelSelfHeal: async () => ({ attempted: false }) },
    mail: { hasBegun: ({ to }) => to === "sent@a.test", endOf: async () => "stopped" },
  });
  const { core, session, runner } = bench;
  // The methods are put on the core that the bench already uses, so its calls reach them. The
  // closure runtime is given a host made from that same core.
  Object.assign(core, createTurnRecoveryMethods(core), createTurnFinishMethods(core), {
    transcriptStore: createTranscriptStore(core.services),
    turnArchive: createTurnArchive(core.services),
    parentClosures: createParentClosureRecoveryRuntime(core.services.sessionManager, parentClosureHost(core)),
    contextCompactionRuntime: {
      maybeCompactBeforeTurn: async () => null,
      scheduleBackgroundCompaction: nothing,
    },
  });
  return {
    ...bench,
    report(text) {
      // Takes the attempt that was sent last, so a report called before the next message has
      // reached the runner is about the earlier one.
      const attemptId = runner.sent.at(-1)?.attemptId;
      // Freed before the report, as the message that waits can go out only to a runner that is not
      // busy.
      runner.busy = false;
      core.notifyRunnerDone(session.id, { code: 0, output: text, attemptId });
    },
  };
}

it("answers messages in order, and one that was sent right after Stop", async () => {
  const { core, session, runner, report } = conversation();
  const { id } = session;
  const texts = () => core.transcriptStore.getCommittedMessages(id).map(({ content }) => content);
  await core.sendUserMessage(id, "A");
  // A is still being answered, so B waits in the queue until the report on A.
  await core.sendUserMessage(id, "B");
  report("To A.");
  await expect.poll(() => runner.sent).toHaveLength(2);
  // Kept now, because the report on the stopped turn must name B's attempt and not that of
  // whatever runs later.
  const stoppedAttempt = runner.sent[1]?.attemptId;
  core.interrupt(id);
  // Not awaited yet: the stopped turn's report is to arrive while C is still being taken.
  const sent = core.sendUserMessage(id, "C");
  core.notifyRunnerDone(id, { interruptedByUser: true, output: "Half", attemptId: stoppedAttempt });
  await sent;
  await expect.poll(() => runner.sent).toHaveLength(3);
  report("To C.");
  // B has no answer between it and C: the "Half" of the stopped turn is not among the committed
  // messages.
  await expect.poll(texts).toEqual(["A", "To A.", "B", "C", "To C."]);
  expect(core._state(id)).toMatchObject({ phase: "idle", queue: [] });
});

// The columns are whether a tool has already run, which messages wait, and the raw texts that must
// reach the runner after the first one. In the first row nothing waits, so the turn goes on with
// the request and its correction joined.
it.each([
  ["by itself, as the user has corrected it since", true, [], ["Mail the blue one\n\nNo, the green one"]],
  ["with the message that waits, and never behind it", true, ["Print it too"], ["Print it too"]],
  ["with the message that waits, if nothing was done yet", false, ["Print it too"], ["Print it too"]],
])("goes on after a long silence of the model %s", async (_, hasBegun, waiting, requests) => {
  const { core, session, runner, report } = conversation();
  const { id } = session;
  await core.sendUserMessage(id, "Mail the blue one");
  // Read before the correction is sent. `tools` is the live map, so what is set on it below
  // belongs to the running turn.
  const { dispatchAttemptId, tools } = core._state(id);
  if (hasBegun)
    tools.set("look", { id: "look", name: "bash", status: "done", input: { command: "rm old.txt" } });
  await core.sendUserMessage(id, "No, the green one", [], { mode: "steer" });
  for (const text of waiting) await core.sendUserMessage(id, text);
  // The runner stays busy after this report, which holds back the next send until the test frees
  // it.
  core.notifyRunnerDone(id, { code: 0, stalled: true, attemptId: dispatchAttemptId ?? "" });
  const last = () => core.services.sessionManager.getLastMessage(id);
  await expect.poll(() => last()?.content).toContain("The work goes on from here by itself.");
  expect(last()?.record?.meta?.notes).toMatchObject([{ code: "TURN_GOES_ON" }]);
  // The engine is still being stopped.
  await expect.poll(() => core._state(id).queue).toHaveLength(1);
  // One entry is queued in each case, but a continuation that the program made itself must not
  // show up in the composer.
  const shown = core.snapshot(id).queue.filter(({ composerVisible }) => composerVisible);
  expect(shown.map(({ text }) => text)).toEqual(waiting);

  runner.busy = false;
  await expect.poll(() => runner.sent.slice(1).map(({ rawText }) => rawText)).toEqual(requests);
  // Whichever way it goes on, the model is told that the turn before broke off.
  expect(runner.sent[1]?.text).toContain("without a final answer");
  report("Done.");
  await expect.poll(() => core._state(id)).toMatchObject({ phase: "idle", queue: [] });
  // A third send would mean that the work was continued twice.
  expect(runner.sent).toHaveLength(2);
});

it("ends a stopped turn with what its runner says of it", async () => {
  const { core, session, runner } = conversation();
  await core.sendUserMessage(session.id, "A");
  const attemptId = runner.sent[0]?.attemptId;
  // Reports from within the call to interrupt, which is the earliest a runner can answer a stop.
  runner.interrupt = () =>
    core.notifyRunnerDone(session.id, { interruptedByUser: true, output: "Half", attemptId, durationMs: 7 });
  core.interrupt(session.id);
  // Read without polling: a report marked as stopped by the user skips the rounds, so the message
  // must be stored when `interrupt` returns.
  expect(core.services.sessionManager.getLastMessage(session.id)).toMatchObject({
    content: "Half",
    record: { terminal: "turn.interrupted", durationMs: 7 },
  });
});

it("gives every turn one end, the same everywhere, whenever it is stopped", async () => {
  const { core, session, events, runner, statusOf, report } = conversation();
  const { id } = session;
  // The rounds vary three things: who comes first, how many ticks lie between, and of what kind
  // they are. Round 27 stops first and then lets 2 turns of the event loop pass; round 12 reports
  // first and waits for 2 promise ticks.
  for (let round = 0; round < 40; round += 1) {
    const before = runner.sent.length;
    const result = await core.sendUserMessage(id, `message ${round}`);
    const turnId = (result.ok && result.turnId) || "";
    // The message must have reached the runner, or the report would name the attempt of the round
    // before.
    await expect.poll(() => runner.sent.length).toBe(before + 1);
    const tick = round < 20 ? () => Promise.resolve() : () => nextRound();
    const steps = [() => report("Done."), () => void core.interrupt(id)];
    if (round % 2) steps.reverse();
    for (const step of steps) {
      step();
      for (let ticks = 0; ticks < round % 5; ticks += 1) await tick();
    }
    await expect.poll(() => core._state(id).phase).toBe("idle");
    const ends = events.filter(
      (event) => event.turnId === turnId && ["turn.completed", "turn.interrupted"].includes(event.type),
    );
    // Comparing the whole list catches a second end as well as one that differs from the ledger.
    expect(ends.map(({ type }) => type)).toEqual([`turn.${statusOf(turnId)}`]);
    const answer = core.services.sessionManager.getLastMessage(id);
    // Either end may win the race, but the last message is an answer just when the ledger says
    // completed.
    expect(answer?.role === "assistant").toBe(statusOf(turnId) === "completed");
  }
});

it.each([
  ["done with", true, "completed", "All of it."],
  ["still working on", false, "interrupted", "Stopped when Tovix closed"],
])("a quit ends a turn that the engine is %s as it is", async (_, isDone, status, answer) => {
  const { core, session, runner, statusOf, report } = conversation();
  await core.sendUserMessage(session.id, "A");
  const { turnId } = core._state(session.id);
  // True announces that the report is about to come, and it then does so on a later round. False
  // means that nothing more is to be expected from the engine.
  runner.finishWithoutDelay = () => {
    if (isDone) setImmediate(report, "All of it.");
    return isDone;
  };
  await stopTurnsForQuit(core);
  expect(statusOf(turnId ?? "")).toBe(status);
  expect(core.transcriptStore.getCommittedMessages(session.id).at(-1)?.content).toBe(answer);
});

it.each([
  [false, ["APPLICATION_CLOSED", "STEP_CUT_OFF"]],
  [true, ["APPLICATION_CLOSED"]],
])(
  "a quit says that a step was cut off which may have been paid for: without network %s",
  async (isOffline, codes) => {
    const { core, session } = conversation();
    await core.sendUserMessage(session.id, "A");
    const { tools, offlineCalls } = core._state(session.id);
    // Marked by the id of the call, which is the same "order" that the tool gets below.
    if (isOffline) offlineCalls.add("order");
    const command = { command: "node generate-image.cjs < rose.json" };
    tools.set("order", { id: "order", name: "bash", input: command, status: "running" });
    await stopTurnsForQuit(core);
    const answer = core.transcriptStore.getCommittedMessages(session.id).at(-1);
    // The anchor at the end proves that the offline case adds nothing to the first sentence.
    expect(answer?.content).toMatch(
      isOffline
        ? /^Stopped when Tovix closed$/
        : /^Stopped when Tovix closed\n\nSomething was still running.*paid for/,
    );
    expect(answer?.record?.meta?.notes?.map(({ code }) => code)).toEqual(codes);
    expect(Boolean(answer?.record?.tools?.[0]?.metadata?.[RAN_OFFLINE])).toBe(isOffline);
  },
);

it.each([
  ["waits for its card", true],
  ["was allowed, and is still looked at", false],
])("a quit says to user and model that a mail was not sent which %s", async (_when, hasCard) => {
  const { core, session } = conversation();
  await core.sendUserMessage(session.id, "A");
  const { tools, pendingPermissions } = core._state(session.id);
  const input = { to: "ann@a.test", subject: "Bill" };
  tools.set("mail", { id: "mail", name: "mail_send_mail", input, status: "running" });
  // The request is tied to the mail by `callId`. Without a card the same call is merely running,
  // and the outcome must be the same.
  if (hasCard) pendingPermissions.set("r", { requestId: "r", toolName: "mail_send_mail", callId: "mail" });
  await stopTurnsForQuit(core);
  const answer = core.transcriptStore.getCommittedMessages(session.id).at(-1);
  expect(answer?.content).toBe("Stopped when Tovix closed\n\nWhat was still waiting was not done or sent.");
  // The user's text names no recipient, but the model is told which mail it was. The `s` flag lets
  // the match run across lines.
  expect(tellCutOffCalls(answer)).toMatch(/never ran, so nothing of them has been sent.*ann@a\.test/s);
});

it("a quit says of a mail on its way that it is not confirmed", async () => {
  const { core, session } = conversation();
  await core.sendUserMessage(session.id, "A");
  // The played mail service answers that it has begun for this address alone, which is what sets
  // this case apart from the unsent ones.
  const input = { to: "sent@a.test", subject: "Bill" };
  core._state(session.id).tools.set("mail", { id: "mail", name: "mail_send_mail", input, status: "running" });
  await stopTurnsForQuit(core);
  const answer = core.transcriptStore.getCommittedMessages(session.id).at(-1);
  expect(answer?.record?.meta?.notes?.map(({ code }) => code)).toEqual([
    "APPLICATION_CLOSED",
    "MAIL_CUT_OFF",
  ]);
});

// The failed row is a 503, which must not be tried again once the user has stopped: it ends as
// interrupted and leaves no answer.
it.each([
  ["is complete", { code: 0, output: "All of it." }, "completed", "All of it."],
  ["has failed", { code: 1, error: "Error: 503 Service Unavailable" }, "interrupted", undefined],
])("a Stop in the last moment of a turn that %s starts nothing more", async (_, done, status, answer) => {
  const { core, session, runner, statusOf } = conversation();
  const { id } = session;
  await core.sendUserMessage(id, "A");
  const { turnId, dispatchAttemptId } = core._state(id);
  runner.finishWithoutDelay = () => {
    runner.busy = false;
    // Put off to a later round, so that the stop is already in effect when the report comes in.
    setImmediate(() => core.notifyRunnerDone(id, { ...done, attemptId: dispatchAttemptId ?? "" }));
    return true;
  };
  core.interrupt(id);
  await expect.poll(() => core._state(id).phase).toBe("idle");
  expect(statusOf(turnId ?? "")).toBe(status);
  const last = core.services.sessionManager.getLastMessage(id);
  expect(last?.role === "assistant" ? last.content : undefined).toBe(answer);
  // Still the first send only, so neither a retry nor a continuation followed.
  expect(runner.sent).toHaveLength(1);
});

it.each([0, 1])(
  "a quit does not take the place of an end that is under way for %i rounds",
  async (rounds) => {
    const { core, session, statusOf, report } = conversation();
    await core.sendUserMessage(session.id, "A");
    const { turnId } = core._state(session.id);
    // Gives the rounds other work first, so that the end reported next does not have them to
    // itself.
    void core.services.loopRounds.run(async () => undefined);
    report("All of it.");
    // With 0 the quit comes right after the report; with 1 the event loop has gone round once in
    // between.
    for (let round = 0; round < rounds; round += 1) await nextRound();
    await stopTurnsForQuit(core);
    expect(statusOf(turnId ?? "")).toBe("completed");
  },
);
