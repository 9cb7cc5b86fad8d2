/*
 * Builds a conversation whose turns can be admitted, queued, started, dispatched and ended in a
 * test, without an engine process. The default answers of the surrounding services are merged with
 * the test's overrides and given to a core, and the turn methods are then attached to that same
 * core, through which they reach one another. The runner keeps the payloads it is sent and stays
 * busy until it is interrupted or the test calls finish. That call ends the turn and then sets off
 * the next dispatch, so the runner, the state and the ledger move on together.
 */
import type { Attachment, TaskCore } from "../../../shared/records/index.ts";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { EvidenceLedger } from "../../evidence/index.ts";
import type { SessionManager, SessionRecord } from "../../sessions/index.ts";
import { PLAIN_TALK } from "../../tasks/index.ts";
import {
  createRunCoordinator,
  createTurnDispatchMethods,
  createTurnQueueDispatchMethods,
  createTurnQueueLifecycleMethods,
  createTurnQueueRecoveryMethods,
} from "../dispatch/index.ts";
import {
  createLocalTurnMethods,
  createTurnAdmissionMethods,
  createTurnSteerMethods,
} from "../intake/index.ts";
import {
  clearTurnState,
  type EnginePayload,
  type TurnCore,
  type TurnRunner,
  type TurnServices,
} from "../model/index.ts";
import { NOTHING_LEFT_IN_GIT, turnCoreFixture } from "../turn-core-fixture.ts";
import { createTurnStartMethods } from "./turn-start.ts";

/**
 * An area can be given in part: members that a test leaves out keep their default answer.
 */
type Overrides = { readonly [Area in keyof TurnServices]?: Partial<TurnServices[Area]> };

/**
 * What a test holds on to: the core to act on, and the events, payloads and statuses to check
 * afterwards.
 */
export interface StartFixture {
  readonly core: TurnCore;
  readonly session: SessionRecord;
  readonly events: RuntimeEvent[];
  /**
   * The payloads stand in the order of sending. The busy flag can be written, so a test can also
   * occupy or free the engine by itself.
   */
  readonly runner: TurnRunner & { readonly sent: EnginePayload[]; busy: boolean };
  /** Types of the events so far, without the notices. */
  eventTypes(): string[];
  /**
   * Undefined if the ledger has no input for that turn.
   */
  statusOf(turnId: string): string | undefined;
  /** The engine is done with the running turn. */
  finish(): Promise<void>;
}

/**
 * A conversation with its real ledger, transcript, queue, admission, start and dispatch. The engine takes every turn
 * and the other areas agree to everything; a test changes the one answer that it is about.
 */
export function startFixture(
  sessionManager: SessionManager,
  overrides: Overrides = {},
  members: Partial<TurnCore> = {},
): StartFixture {
  // An existing conversation is taken up again, so a second fixture over the same manager goes on
  // with the first one's ledger and transcript.
  const session = sessionManager.iterateSessions()[0] ?? sessionManager.create("p");
  const runner = fakeRunner(session.id);
  const defaults = neighbours(runner);
  // The merge goes one level deep. With an override of mail.sentFrom, only that member of mail
  // changes, and the other areas stay whole. An area that only the overrides name gets in as well,
  // since spreading undefined adds nothing.
  const services = Object.fromEntries(
    [...new Set([...Object.keys(defaults), ...Object.keys(overrides)])].map((area) => [
      area,
      { ...Reflect.get(defaults, area), ...Reflect.get(overrides, area) },
    ]),
  );
  // The session manager is set after the spread, so an override of that area would have no effect.
  // Pass the wanted manager as the argument instead.
  const { core, events } = turnCoreFixture({
    services: { ...services, sessionManager, turnDispatchFaultInjector: () => undefined },
    core: members,
  });
  // The methods are written onto the core that their factories received. Where names clash, the
  // later source wins, so the test's members come last: given to turnCoreFixture alone, they could
  // be overwritten by the methods attached here.
  Object.assign(
    core,
    createTurnStartMethods(core),
    createTurnAdmissionMethods(core),
    createLocalTurnMethods(core),
    createTurnSteerMethods(core),
    createTurnDispatchMethods(core),
    createTurnQueueDispatchMethods(core),
    createTurnQueueLifecycleMethods(core),
    createTurnQueueRecoveryMethods(core),
    {
      runCoordinator: createRunCoordinator(),
      transcriptStore: {
        // Writes straight to the session's messages under the turn's id, so the transcript can be
        // matched with the ledger.
        commitUserMessage: (id: string, message: { text: string; turnId: string }) =>
          sessionManager.pushMessageTo(id, "user", message.text, null, { turnId: message.turnId }),
      },
      contextCompactionRuntime: {
        isCompacting: () => false,
        // A start goes on at once with its history as it is.
        maybeCompactBeforeTurn: async () => ({ action: "skip", reason: "below_token_pressure" }),
      },
      // Keeps the queue moving after a turn. The promise is not awaited, so the next turn may
      // still be on its way when finish resolves.
      _afterTurnFinalized: (id: string) => void core._dispatchNext(id),
      _completeQueuedScheduledRun: () => undefined,
      // A failed start stays failed, so a test sees its outcome without a second try.
      _maybeSelfHealAndRetry: async () => undefined,
      _replaceRetriedAnswers: () => undefined,
      _finalize: finalizer(core),
    },
    members,
  );
  return {
    core,
    session,
    events,
    runner,
    // Notices are left out so that a test of the order of events doesn't depend on messages shown
    // along the way.
    eventTypes: () => events.map(({ type }) => type).filter((type) => type !== "engine.notice"),
    // The order counts: the runner is freed and the old turn's state cleared before the next
    // dispatch looks at either. Both calls go through the core, so members replaced by a test are
    // used here too.
    finish: async () => {
      runner.busy = false;
      await core._finalize(session.id, "turn.completed");
      core._afterTurnFinalized(session.id);
    },
    statusOf: (turnId) => sessionManager.turns.getTurnInputByTurnId(session.id, turnId)?.status,
  };
}

/** Ends turns as the real one does towards the ledger, the state and the page. */
function finalizer(core: TurnCore): TurnCore["_finalize"] {
  // The ledger is marked first, then the event goes out, and the state is cleared last, because
  // the steps before need its turn.
  return async (sessionId, type, payload = {}) => {
    const state = core._state(sessionId);
    const { turnId, terminalEmitted, admittedTurnInput, dispatchAttemptId } = state;
    // Makes a second call harmless: a turn gets one end, and a conversation without a turn gets
    // none.
    if (!turnId || terminalEmitted) return;
    const claim = { ownerScope: admittedTurnInput?.ownerScope ?? "", sessionId, turnId, dispatchAttemptId };
    // An attempt id shows that dispatch had begun, so the input is expected in one of the two
    // later statuses. Without one the turn ended during its start, when it was only admitted.
    const fromStatuses = dispatchAttemptId ? ["dispatching", "promoted"] : ["admitted"];
    core.services.sessionManager.turns.markTurnInputTerminal({ ...claim, fromStatuses } as never, type);
    // Set before the event goes out, so a call that the event sets off returns early.
    state.terminalEmitted = true;
    core._emit(sessionId, type, payload);
    clearTurnState(state);
  };
}

function fakeRunner(sessionId: string): StartFixture["runner"] {
  const runner = {
    sessionId,
    sent: [] as EnginePayload[],
    busy: false,
    // Reads the flag at the time of the call, so a change made through the fixture's runner shows
    // at once.
    isBusy: () => runner.busy,
    hasClockGoneBack: () => false,
    isAlive: () => true,
    finishWithoutDelay: () => false,
    interrupt: () => {
      runner.busy = false;
    },
    steer: async () => true,
    respondPermission: () => true,
    sendUserMessage: (payload: EnginePayload) => {
      runner.busy = true;
      // The new length of the list is at least 1, so sending succeeds each time.
      return runner.sent.push(payload) > 0;
    },
  };
  // The cast hides that only the members above exist. Code that calls another method of a runner
  // fails in the test until it is added here.
  return runner as unknown as StartFixture["runner"];
}

/**
 * Answers that let a plain turn through: nothing blocks it, nothing is installed or missing, and
 * nothing is added to its text.
 */
function neighbours(runner: TurnRunner): Overrides {
  // Hands back text and files unchanged and without evidence, so the attachment steps leave the
  // ledger as it is.
  const pass = async (text: string, files: readonly Attachment[]) => ({ ok: true, text, files });
  return {
    projectManager: { find: () => null },
    runnerPool: { get: () => runner, terminateSession: () => undefined },
    engine: {
      diagnoseSendBlocker: () => null,
      // Without usedResume, prepareRunner takes this runner directly and asks nothing about an
      // earlier engine session.
      ensureSessionRunner: async () => ({ runner }),
      refreshRemoteConfigForSend: async () => ({ ok: true }),
      runVisionPreflight: pass,
      runDocumentPreflight: pass,
    },
    models: { resolveTurnModel: () => ({ ok: true, model: null }), activePresetSupportsVision: () => false },
    tasks: {
      buildTaskContract: () => PLAIN_TALK,
      bindTurnAdmission: () => undefined,
      captureAndPersistTaskCore: () => ({ ok: true, taskCore: {} as TaskCore, recoveryContext: null }),
    },
    evidence: {
      createEvidenceLedger: () => new EvidenceLedger(),
      documentDeliveryTurnIntelligence: (intelligence) => intelligence,
    },
    context: {
      estimateTokensForText: () => ({ tokens: 1, source: "estimated_provider_fallback" }),
      readSessionSummary: () => null,
      readMemoryPreferences: () => ({ schemaVersion: 1, disabledKinds: [] }),
      buildContextMemoryAsync: async () => ({
        items: [],
        skipped: [],
        diagnostics: null,
        text: "",
        fingerprint: "",
        totalChars: 0,
      }),
      buildProcedureCardContext: () => "",
      // Reports that no history was added. A test about restored history has to override this, or
      // a prompt for an empty engine session with earlier messages gets the notice that they are
      // missing.
      withSessionRehydratePrefix: ({ userText }) => ({
        text: userText,
        rehydrated: false,
        legacyContextHydrated: false,
      }),
      withShortFollowupContext: ({ engineText }) => ({ text: engineText, applied: false }),
    },
    workspace: {
      versions: versionsFixture(),
      takeJobChanges: () => undefined,
      fileVerdictsSince: async () => "",
      hasUserRemoved: () => false,
      nameFilesLeftBy: () => "",
      tellCutShort: async () => [],
      tellLeftInGit: async () => NOTHING_LEFT_IN_GIT,
    },
    workspaceIndex: { retrieveWorkspaceContext: async () => "", searchWorkspaceIndex: async () => [] },
    capabilities: {
      planCapabilityReadiness: () => ({}),
      // A new object for each call, so a test that changes one answer doesn't affect the next.
      resolveCapabilityReadiness: () => ({
        status: "ready",
        readyPackIds: [],
        missingRequiredPackIds: [],
        missingEnhancementPackIds: [],
        installingPackIds: [],
        unavailablePackIds: [],
        refreshRequired: false,
      }),
      shouldInjectCapabilityContext: () => false,
    },
    runtimePacks: {
      installedRuntimePackIds: () => new Set(),
      installingRuntimePackIds: () => new Set(),
      preflightRuntimePacks: () => ({ requiredPackIds: [], missingPackIds: [], installingPackIds: [] }),
    },
    documents: { prepareLegalKnowledgeForTurn: async () => ({ required: false, ready: true }) },
    attachments: { mergeDisplayFileMetadata: (files, shown) => [...(shown ?? files)] },
    hooks: { run: async () => ({ allow: true }) },
    characterWorlds: { compileTurnContext: async () => ({ context: null }) },
    characterDrafts: {
      changedCardOf: () => undefined,
      isOwnCharacter: () => false,
      speakerChange: () => null,
    },
    schedules: { canStartRun: () => true, markRunStarted: () => true, tasksChangedFor: () => [] },
    mail: { sentFrom: () => [] },
    usage: { recordUserSend: () => undefined },
  };
}

type Versions = TurnCore["services"]["workspace"]["versions"];

/** The versions of a workspace in which nothing is being saved or restored. */
export const versionsFixture = (given: Partial<Versions> = {}): Versions => ({
  holdsTurnsBack: () => false,
  captureBaseline: async () => ({ mode: "git", clean: true, paths: [], revisionId: null, capturedAt: 0 }),
  baselineAt: async () => null,
  // Nothing to save is a success here, not a failure.
  autoSaveTurn: async () => ({ ok: true, saved: false, skipped: "no_safe_changes" }),
  ...given,
});
