/*
 * Drives the recovery methods on a bench where the fixture's session manager keeps the
 * conversation, while sending, the runner and the model services are stubs. A test plays turns
 * from admission to end, triggers a retry or rescue, and then compares the recorded sends, the
 * emitted events and the messages still on show. The stubbed send leaves its turn running, so a
 * test has to end it with `endRetry` or `clearTurnState` before it plays on. Delays pass on a fake
 * clock that the tests move by hand.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { MessageMeta, StoredTurnRecord, ToolRecord } from "../../../shared/records/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import {
  beginTurnState,
  clearTurnState,
  queueDispatchOptions,
  type SendOptions,
  type SendResult,
  type TurnCore,
} from "../model/index.ts";
import { turnCoreFixture } from "../turn-core-fixture.ts";
import { createTurnRecoveryMethods } from "./index.ts";
import { requestOfTurn } from "./repeated-request.ts";

const fixture = new SessionsFixture();

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
});
afterEach(() => vi.unstubAllEnvs());

/**
 * What `play` needs to run one turn. Leaving out `answer` gives a turn that ends without any
 * assistant message, and `steers` are user messages that joined the turn while it ran.
 */
interface Turn {
  readonly turnId: string;
  readonly text: string;
  readonly options?: SendOptions;
  readonly steers?: readonly string[];
  readonly answer?: string;
  readonly tools?: readonly ToolRecord[];
  readonly meta?: MessageMeta;
}

/**
 * Builds a fresh conversation and core for one test, so that attempts, events and sends start from
 * nothing. The returned functions close over the same session and change it in place.
 */
function createBench() {
  const manager = fixture.start();
  const { id: sessionId } = manager.create("p");
  // While this is null, a send starts a turn. Once set, it is handed back as the result of every
  // later send on this bench, and no turn begins.
  let answerNext: SendResult | null = null;
  const sends: { text: string; options: SendOptions }[] = [];
  const runner = { busy: false, isBusy: () => runner.busy, recycleIdleEngine: vi.fn() };
  const { core, events } = turnCoreFixture({
    services: {
      sessionManager: manager as never,
      runnerPool: { get: () => runner as never },
      models: {
        // `_modelRecipes` parses this JSON. With "zh" set here, the first test expects its
        // guidance in Chinese.
        resolveTovixEnv: () => ({ TOVIX_MODEL_RECIPES: '{"instructionLanguage":"zh"}' }),
        // Reports a heal by default, so a self-heal goes on to its checks of the turn and, if they
        // pass, to the retry.
        attemptModelSelfHeal: async () => ({ attempted: true, healed: true }),
      },
      engine: {
        buildLiveEngineEnvPatch: () => ({}),
        applyLiveEnvToPool: () => undefined,
        terminateIdleRunners: () => undefined,
      },
      evidence: {
        buildEvidenceRecoveryHint: ({ reason }) => `look again: ${reason}`,
        prepareDocumentDeliveryRecovery: () => ({ paths: ["/r.docx"], content: "check /r.docx" }),
      },
    },
    core: {
      _selfHealProbeText: () => "",
      // Stands in for the real send. The call is noted before anything else, so `sends` also holds
      // those that are refused or queued. Otherwise it admits and begins a turn, named "retry 1"
      // for the first send, and reports its start with `isAnswered` false, as `announceTurn` does.
      async sendUserMessage(id, text, _files, options = {}) {
        sends.push({ text, options });
        const result = answerNext;
        if (result) return result;
        const turnId = `retry ${sends.length}`;
        const { repeatedTurnId = null } = options;
        manager.turns.admitTurnInput(id, { turnId, delivery: "direct", userText: text, repeatedTurnId });
        beginTurnState(core._state(id), { turnId, options, modelRoute: null });
        core._replaceRetriedAnswers(id, turnId, options, false);
        return { ok: true, turnId, userCommitted: null };
      },
    },
  });
  // The created methods bring their own `_selfHealProbeText`, which would call `readProbeText`,
  // and the engine stub has none. The stub is therefore put back last, after the methods have been
  // assigned.
  Object.assign(core, createTurnRecoveryMethods(core), { _selfHealProbeText: () => "" });

  /** A turn from its admission to its end. */
  const play = ({ turnId, text, options = {}, steers = [], answer, tools = [], meta }: Turn) => {
    const { repeatedTurnId = null } = options;
    manager.turns.admitTurnInput(sessionId, { turnId, delivery: "direct", userText: text, repeatedTurnId });
    const state = core._state(sessionId);
    beginTurnState(state, { turnId, options, modelRoute: null });
    // A turn with `recordUser` false leaves no user message, just as a repeated request must not
    // show the same words twice.
    if (options.recordUser !== false) manager.pushMessageTo(sessionId, "user", text, null, { turnId });
    for (const steer of steers)
      manager.pushMessageTo(sessionId, "user", steer, null, { turnId, meta: { steer: true } });
    // Tools go on the live turn state and not into a message, so they have to be set between the
    // begin and the clear.
    for (const tool of tools) state.tools.set(tool.id, tool);
    if (answer)
      manager.pushMessageTo(sessionId, "assistant", answer, null, { turnId, ...(meta && { meta }) });
    state.terminalEmitted = true;
    clearTurnState(state);
  };
  /** Of the turn that a retry has begun. "" for one that is stopped before its first word. */
  const endRetry = (answer: string) => {
    const state = core._state(sessionId);
    // Both are read before the state is cleared, because the last call still needs the turn's id
    // and the options it started with.
    const { lastStartOptions, turnId } = state;
    if (!turnId || !lastStartOptions) throw new Error("No retry runs");
    const meta: MessageMeta = { terminal: answer ? "turn.completed" : "turn.interrupted" };
    manager.pushMessageTo(sessionId, "assistant", answer, null, { turnId, meta });
    clearTurnState(state);
    core._replaceRetriedAnswers(sessionId, turnId, lastStartOptions, answer !== "");
  };
  // Replaced messages stay in the conversation and carry a `superseded` mark, so what the user
  // sees is what remains without them.
  const shown = () => manager.getConversation(sessionId).filter(({ meta }) => !meta?.superseded);
  const answerSends = (result: SendResult) => {
    answerNext = result;
  };
  const refuseSends = (error: string) => answerSends({ ok: false, error });
  return {
    core,
    sessionId,
    events,
    sends,
    runner,
    play,
    endRetry,
    refuseSends,
    answerSends,
    shown: () => shown().map((m) => m.content),
  };
}

/**
 * The rescue is started, the clock is moved, and its result is awaited last. Awaiting it first
 * would hang on any delay, since no fake timer fires until the clock moves.
 */
const rescue = async (core: TurnCore, sessionId: string, code: string, waitMs = 0) => {
  const rescued = core._maybeToolCallRescueRetry(sessionId, { code });
  await vi.advanceTimersByTimeAsync(waitMs);
  return rescued;
};

// The steer is joined to both forms of the request by a blank line, so "report" becomes
// "report\n\nadd a table" and "expanded" becomes "expanded\n\nadd a table". The permission mode
// and the denied tool must come along, or the repetition could do more than the user allowed. Turn
// t1 shows that an earlier answer is left alone.
it("repeats the failed request itself: its words, what joined it, and its limits", async () => {
  const { core, sessionId, sends, play, endRetry, shown, events } = createBench();
  const options = {
    engineText: "expanded",
    permissionMode: "plan",
    disallowedTools: ["bash"],
    nonInteractive: true,
  };
  play({ turnId: "t1", text: "earlier", answer: "fine" });
  play({ turnId: "t2", text: "report", steers: ["add a table"], answer: "broken", options });
  expect(await rescue(core, sessionId, "MALFORMED_TOOL_CALL_TEXT")).toBe(true);
  expect(sends).toMatchObject([
    {
      text: "report\n\nadd a table",
      options: {
        ...options,
        engineText: "expanded\n\nadd a table",
        recordUser: false,
        rescueAttempt: true,
        skipPreflight: true,
        sourceTurnId: "t2",
        recovery: { kind: "tool_call_rescue", guidance: expect.stringContaining("系统纠正") },
      },
    },
  ]);
  endRetry("whole");
  expect(shown()).toEqual(["earlier", "fine", "report", "add a table", "whole"]);
  expect(events.map(({ type, turnId }) => [type, turnId])).toEqual([
    ["turn.self_heal_retry", null],
    ["assistant.supersedes", "t2"],
  ]);
});

// The turn is admitted but never begun here, so there are no start options in memory and the
// limits can come from nowhere but the stored metadata.
it("keeps the limits of a turn from before a restart", () => {
  const { core, sessionId } = createBench();
  const limits = { permissionMode: "plan", disallowedTools: ["bash"] };
  core.services.sessionManager.turns.admitTurnInput(sessionId, {
    turnId: "t1",
    delivery: "direct",
    userText: "report",
    metadata: limits,
  });
  expect(requestOfTurn(core, sessionId, "t1")).toMatchObject({ text: "report", options: limits });
});

// Turn t2 is admitted with its words, yet no user message is pushed. The repetition must therefore
// record them itself and go through the preflight, unlike the first test, where both are skipped.
it("records words that a start lost before they reached the conversation", async () => {
  const { core, sessionId, sends, play } = createBench();
  play({ turnId: "t1", text: "earlier", answer: "fine" });
  const state = core._state(sessionId);
  core.services.sessionManager.turns.admitTurnInput(sessionId, {
    turnId: "t2",
    delivery: "direct",
    userText: "new",
  });
  beginTurnState(state, { turnId: "t2", options: {}, modelRoute: null });
  clearTurnState(state);
  await rescue(core, sessionId, "RUNNER_ERROR", 2000);
  expect(sends).toMatchObject([{ text: "new", options: { recordUser: true, skipPreflight: false } }]);
});

// Each case changes the session one second into the delay of a rescue that was allowed when it
// began. The conditions have to be checked again after the wait, or the rescue would run into
// newer work.
it.each<[string, (bench: ReturnType<typeof createBench>) => void]>([
  ["has finished a newer turn", ({ play }) => play({ turnId: "t2", text: "newer", answer: "new answer" })],
  [
    "is starting one",
    ({ core, sessionId }) => {
      core._state(sessionId).startInFlight = { cancelled: false };
    },
  ],
  [
    "still has a busy runner",
    ({ runner }) => {
      runner.busy = true;
    },
  ],
])("drops a delayed rescue when the conversation meanwhile %s", async (_, meanwhile) => {
  const bench = createBench();
  const { core, sessionId, sends, play, shown } = bench;
  play({ turnId: "t1", text: "a", answer: "failed" });
  const rescued = core._maybeToolCallRescueRetry(sessionId, { code: "MODEL_CONNECTION_FAILED" });
  await vi.advanceTimersByTimeAsync(1000);
  meanwhile(bench);
  // Taken after the change, so the messages of a newer turn belong to the expected state and just
  // the effect of the rescue is measured.
  const before = shown();
  await vi.advanceTimersByTimeAsync(5000);
  expect([await rescued, sends, shown()]).toEqual([false, [], before]);
});

// A shell command may have had effects that a second run would repeat. Both ways to a silent
// repetition are tried, and the stub reports a heal for the second, so the empty list is not owed
// to a failed heal.
it("never repeats a turn that may have changed something", async () => {
  const { core, sessionId, sends, play } = createBench();
  const tools = [{ id: "1", name: "bash", input: { command: "rm -r ." } }];
  play({ turnId: "t1", text: "a", answer: "failed", tools });
  expect(await rescue(core, sessionId, "TRUNCATED_TURN_END")).toBe(false);
  await core._maybeSelfHealAndRetry(sessionId, { code: "RESPONSE_ERROR" });
  expect(sends).toEqual([]);
});

it("calls the model's settings fine only after the model has answered a check", async () => {
  const { core, sessionId, events } = createBench();
  const heal = vi.spyOn(core.services.models, "attemptModelSelfHeal");
  // The events add up over both rounds: none after the unchecked one, and one after the round in
  // which the model did answer and nothing had changed.
  for (const unchecked of [true, undefined]) {
    heal.mockResolvedValueOnce({ attempted: true, healed: false, ...(unchecked && { unchecked }) });
    await core._maybeSelfHealAndRetry(sessionId, { code: "RESPONSE_ERROR" });
    expect(events.filter(({ type }) => type === "turn.self_heal_notice")).toHaveLength(unchecked ? 0 : 1);
  }
});

// Goes through the refusals in the order in which the method meets them: no session, no request,
// then a send that is turned down. The last comes back unchanged, and since no turn started,
// "good" stays on show.
it("says why it does not ask again, and keeps the answer", async () => {
  const { core, sessionId, play, refuseSends, shown } = createBench();
  expect(await core.retryLastMessage("unknown")).toMatchObject({ error: "NO_SESSION" });
  expect(await core.retryLastMessage(sessionId)).toMatchObject({ error: "NO_USER_MESSAGE" });
  play({ turnId: "t1", text: "a", answer: "good" });
  refuseSends("WORKSPACE_VERSION_BUSY");
  expect(await core.retryLastMessage(sessionId)).toMatchObject({ error: "WORKSPACE_VERSION_BUSY" });
  expect(shown()).toEqual(["a", "good"]);
});

it("keeps an answer until one of several retries has another, and of the others the latest end", async () => {
  const { core, sessionId, play, endRetry, shown, sends } = createBench();
  play({ turnId: "t0", text: "earlier", answer: "fine" });
  play({ turnId: "t1", text: "a", answer: "good" });
  // Each row is the end of one retry and what then stands for the request. Two stopped retries
  // leave "good" and one empty end, not two; "better" replaces both; a stopped retry after it
  // leaves "better" in place.
  for (const [answer, standing] of [
    ["", ["good", ""]],
    ["", ["good", ""]],
    ["better", ["better"]],
    ["", ["better", ""]],
  ] as const) {
    expect(await core.retryLastMessage(sessionId, { engineText: "A" })).toMatchObject({ ok: true });
    // While a retry runs, the previous answer is still shown and the previous empty end is gone.
    // In the third row the answer to come is "better", so "good" is what must stand until then.
    expect(shown()).toEqual(["earlier", "fine", "a", standing[0] === answer ? "good" : standing[0]]);
    endRetry(answer);
    expect(shown()).toEqual(["earlier", "fine", "a", ...standing]);
  }
  expect(sends.map(({ text, options }) => [text, options.engineText])).toEqual(Array(4).fill(["a", "A"]));
});

// A follow-up with `sourceTurnId` t1 blocks the retry first as a queued item and then as the
// running turn. After it is cleared the retry goes through, and the single send proves that the
// two refusals stopped before sending.
it("does not repeat a request that a running or waiting turn goes on with", async () => {
  const { core, sessionId, play, sends } = createBench();
  play({ turnId: "t1", text: "mail all tenants", answer: "failed" });
  const options = { recordUser: false, sourceTurnId: "t1", recovery: { kind: "parent_task_closure" } };
  const state = core._state(sessionId);
  const item = { id: "i", text: "", files: [], displayFiles: [], options: queueDispatchOptions(options) };
  state.queue.push(item);
  expect(await core.retryLastMessage(sessionId)).toEqual({ ok: false, error: "BUSY" });
  state.queue.pop();
  beginTurnState(state, { turnId: "t2", options, modelRoute: null });
  expect(await core.retryLastMessage(sessionId)).toEqual({ ok: false, error: "BUSY" });
  clearTurnState(state);
  expect(await core.retryLastMessage(sessionId)).toMatchObject({ ok: true });
  expect(sends).toHaveLength(1);
});

it("replaces the end of a turn that was stopped before its first word", async () => {
  const { core, sessionId, events, play, sends } = createBench();
  const { turns } = core.services.sessionManager;
  play({ turnId: "t1", text: "a" });
  // The claim must name the scope and status that the stored input has now, so both are read back
  // from it.
  const { ownerScope, status } = turns.getTurnInputByTurnId(sessionId, "t1") ?? {};
  const claim = { ownerScope, sessionId, turnId: "t1", fromStatuses: [status] } as never;
  expect(turns.markTurnInputTerminal(claim, "turn.interrupted")).toMatchObject({ ok: true });
  expect(await core.retryLastMessage(sessionId)).toMatchObject({ ok: true });
  expect(sends).toMatchObject([{ text: "a" }]);
  // The turn had no assistant message to replace. The event shows that an end was stored for it
  // first and then superseded.
  expect(events).toContainEqual(expect.objectContaining({ type: "assistant.supersedes", turnId: "t1" }));
});

// The boolean tells whether the failed message is still shown while the retry runs, before it has
// any answer. Text the user could read and a written file stay; a step that only read and a
// garbled tool call go at once.
it.each<[string, boolean, StoredTurnRecord]>([
  ["what it said", true, { timeline: [{ kind: "text", text: "First," }] as never }],
  ["what it has changed", true, { tools: [{ id: "1", name: "write", input: { filePath: "a.md" } }] }],
  ["a step that only read", false, { tools: [{ id: "1", name: "read" }] }],
  [
    "garbled text",
    false,
    {
      timeline: [{ kind: "text", text: "<tool_call>" }] as never,
      meta: { failure: { errorCode: "MALFORMED_TOOL_CALL_TEXT" } } as never,
    },
  ],
])("while a failed try is repeated, %s stays on show: %s", async (_, isShown, record) => {
  const { core, sessionId, play, shown } = createBench();
  play({ turnId: "t1", text: "a" });
  const failed = { turnId: "t1", record: { terminal: "turn.failed", ...record } } as const;
  core.services.sessionManager.pushMessageTo(sessionId, "assistant", "failed", null, failed);
  expect(await core.retryLastMessage(sessionId)).toMatchObject({ ok: true });
  expect(shown()).toEqual(isShown ? ["a", "failed"] : ["a"]);
});

// The send is answered as queued, so no turn starts and nothing is replaced yet. The options are
// then passed through `queueDispatchOptions`, as for a waiting item, and must still name the same
// answers. An unrelated turn without such options changes nothing.
it("replaces the same answers after a wait in the queue, also over a restart", async () => {
  const { core, sessionId, play, answerSends, shown, sends } = createBench();
  play({ turnId: "t1", text: "a", answer: "good" });
  answerSends({ ok: true, queued: true, queueLength: 1, itemId: "i", turnId: "t2" });
  await core.retryLastMessage(sessionId);
  core._replaceRetriedAnswers(sessionId, "another", {}, true);
  expect(shown()).toEqual(["a", "good"]);
  core._replaceRetriedAnswers(sessionId, "t2", queueDispatchOptions(sends[0]?.options), true);
  expect(shown()).toEqual(["a"]);
});

// The second turn adds to the first through `addsTo`, and its own request is never recorded. A
// retry of "write it" thus has two answers to replace, "written" and "mended", and leaving either
// would show parts of two attempts.
it("replaces an answer together with what a further look at it has added", async () => {
  const { core, sessionId, play, endRetry, shown } = createBench();
  play({ turnId: "t1", text: "write it", answer: "written" });
  const options = { recordUser: false, repeatedTurnId: "t1", recovery: { kind: "document_verify_retry" } };
  play({ turnId: "t2", text: "check it", answer: "mended", options, meta: { addsTo: "t1" } });
  expect(shown()).toEqual(["write it", "written", "mended"]);
  await core.retryLastMessage(sessionId);
  endRetry("new");
  expect(shown()).toEqual(["write it", "new"]);
});

it("repeats what the user asked for, not what the system asked itself", async () => {
  const { core, sessionId, sends, play } = createBench();
  play({ turnId: "t1", text: "write it", answer: "written" });
  const failure = { code: "DOCUMENT_DELIVERY_UNVERIFIED", supersedesTurnId: "t1" };
  await core._maybeToolCallRescueRetry(sessionId, failure);
  expect(sends[0]).toMatchObject({
    text: "check /r.docx",
    options: { expectedArtifactPaths: ["/r.docx"], documentDeliveryRecovery: true, skipPreflight: false },
  });
  // The stubbed send has begun a turn for the document check. It is cleared so that the same
  // request can be played to its end as t2.
  clearTurnState(core._state(sessionId));
  play({ turnId: "t2", text: "check /r.docx", answer: "checked", options: sends[0]?.options });
  await core.retryLastMessage(sessionId);
  // The last turn's text is "check /r.docx", but its options lead back to the request of the user.
  expect(sends[1]?.text).toBe("write it");
});

it("gives up after the attempts of one episode, and says so", async () => {
  const { core, sessionId, play } = createBench();
  const results: boolean[] = [];
  // The first turn is an ordinary one and the next three count as rescues. Three rescues are sent
  // and the fourth is refused, which gives the count of 3 in the notice.
  for (let turn = 0; turn < 4; turn += 1) {
    play({ turnId: `t${turn}`, text: "a", options: { rescueAttempt: turn > 0 } });
    results.push(await rescue(core, sessionId, "MODEL_CONNECTION_FAILED", 3000));
    clearTurnState(core._state(sessionId));
    await vi.advanceTimersByTimeAsync(2000);
  }
  expect(results).toEqual([true, true, true, false]);
  expect(core._rescueRetryNotice(sessionId, true)).toContain("(tried: 3)");
  expect(core._rescueRetryNotice(sessionId, false)).toBe("");
  // A rescue that has one attempt is not tried on a rescue.
  expect(await rescue(core, sessionId, "TRUNCATED_TURN_END")).toBe(false);
  // After ten quiet minutes the attempts no longer count, so the code that was just refused is
  // rescued again.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(await rescue(core, sessionId, "MODEL_CONNECTION_FAILED", 3000)).toBe(true);
});

// The self-heal throws, and the queue step must still run after it while the error reaches the
// caller. A turn that did not fail skips the self-heal and goes straight to the queue, hence the
// second "queue".
it("lets the queue move on only after the decision, and whatever happens", async () => {
  const { core, sessionId, play } = createBench();
  const steps: string[] = [];
  const afterFinalize = () => void steps.push("queue");
  play({ turnId: "t1", text: "a" });
  const selfHeal = async () => {
    steps.push("self-heal");
    await Promise.reject(new Error("broken"));
  };
  const end = { failed: true, failure: { code: "X" }, selfHeal, afterFinalize };
  await expect(core._afterParentClosureTerminal(sessionId, null, end)).rejects.toThrow();
  await core._afterParentClosureTerminal(sessionId, null, { ...end, failed: false });
  expect(steps).toEqual(["self-heal", "queue", "queue"]);
});
