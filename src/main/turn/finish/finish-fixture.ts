/*
 * Sets up a bench on which tests run turns to their end. The session manager, transcript store and
 * turn archive do their real work, while the neighbouring services are stubs that a test can
 * override method by method. The steps that would follow an end are replaced by recorders, so a
 * test can read what was called and in which order. `run` goes before `done`, because the runner's
 * report is applied to the turn that the state holds. Core, state and both recording arrays are
 * shared by whatever one bench returns.
 */
import { evaluateContextOsScorecard } from "../../context/index.ts";
import { asWritten, EvidenceLedger } from "../../evidence/index.ts";
import { OWNER, SessionsFixture } from "../../sessions/sessions-fixture.ts";
import type { TurnInput } from "../../store/turn-inputs/index.ts";
import {
  beginTurnState,
  type EnginePayload,
  type RunnerDone,
  type TurnCore,
  type TurnServices,
  type TurnState,
} from "../model/index.ts";
import { NO_SKILLS_CALLED_FOR, NOTHING_LEFT_IN_GIT, turnCoreFixture } from "../turn-core-fixture.ts";
import { createTranscriptStore, createTurnArchive, createTurnFinishMethods } from "./index.ts";

type Overrides = { readonly [Area in keyof TurnServices]?: Partial<TurnServices[Area]> };

export interface FinishBench {
  readonly core: TurnCore;
  readonly sessionId: string;
  readonly state: TurnState;
  /** What was called of the steps that follow an end, in order. */
  readonly followed: string[];
  /** What asked for another attempt. */
  readonly rescues: unknown[];
  /** Takes a turn as far as a running engine. */
  run(text: string): string;
  done(payload?: RunnerDone): Promise<void>;
  row(turnId: string): TurnInput | null;
  /** The transcript's answers. */
  answers(): string[];
  types(): string[];
  last(): Record<string, unknown>;
}

/** The end of turns over a real ledger and transcript; the other areas have nothing to add. */
export class FinishFixture extends SessionsFixture {
  bench(overrides: Overrides = {}): FinishBench {
    const sessionManager = super.start();
    const sessionId = sessionManager.create("p").id;
    const followed: string[] = [];
    const rescues: unknown[] = [];
    const defaults = neighbours(this.folder);
    // The merge goes one level deep: overriding `workspace.getDiffsForTurn` leaves the other stubs
    // of `workspace` in place. It walks the areas of the defaults, so an override for an area that
    // `neighbours` doesn't list has no effect.
    const services = Object.fromEntries(
      Object.entries(defaults).map(([area, own]) => [area, { ...own, ...Reflect.get(overrides, area) }]),
    );
    const { core, events } = turnCoreFixture({ services: { ...services, sessionManager } });
    // The literal comes last, so its recorders win over finish methods of the same name.
    Object.assign(core, createTurnFinishMethods(core), {
      transcriptStore: createTranscriptStore(core.services),
      turnArchive: createTurnArchive(core.services),
      contextCompactionRuntime: {
        scheduleBackgroundCompaction: () => undefined,
        isFreshlyCompacted: () => false,
      },
      restorePendingTurns: () => 0,
      _dispatchNext: async () => void followed.push("next"),
      _rescueRetryNotice: () => "",
      // `push` returns the new length, so this resolves to true: the caller hears that another
      // attempt was made.
      _maybeToolCallRescueRetry: async (_: string, failure: unknown) => rescues.push(failure) > 0,
      // Notes itself before it calls on, so what `_afterTurnFinalized` leads to is recorded after
      // `closure`.
      _afterParentClosureTerminal: async () => {
        followed.push("closure");
        core._afterTurnFinalized(sessionId);
        return { attempted: false };
      },
    });
    const state = core._state(sessionId);
    return {
      core,
      sessionId,
      state,
      followed,
      rescues,
      run: (text) => runTurn(core, state, text),
      done: (payload = { code: 0, output: "Done." }) => core._handleDone(sessionId, payload),
      row: (turnId) => sessionManager.turns.getTurnInputByTurnId(sessionId, turnId),
      answers: () =>
        sessionManager
          .getConversation(sessionId)
          .flatMap(({ role, content }) => (role === "assistant" ? [String(content)] : [])),
      types: () => events.map(({ type }) => type),
      // Undefined before the first event, whatever the cast says.
      last: () => events.at(-1)?.payload as Record<string, unknown>,
    };
  }
}

/**
 * Takes the steps of an admitted message in their order: the ledger must know the turn before a
 * dispatch of it can be claimed. The ids come from the text, so `run("a")` is `turn_a` with
 * `attempt_a`, and a second run in the same bench needs another text.
 */
function runTurn(core: TurnCore, state: TurnState, text: string): string {
  const { sessionId } = state;
  const { turns } = core.services.sessionManager;
  const turnId = `turn_${text}`;
  const attemptId = `attempt_${text}`;
  beginTurnState(state, { turnId, options: {}, modelRoute: null });
  turns.admitTurnInput(sessionId, { turnId, delivery: "direct", userText: text });
  core.transcriptStore.commitUserMessage(sessionId, { text, turnId });
  const claim = turns.claimTurnInputDispatch(sessionId, turnId, { attemptId, ownerScope: OWNER });
  if (!claim?.ok) throw new Error(claim?.reason);
  // Turn and attempt tie the state to its ledger row. A test that sets both to null plays a
  // message that never got into the ledger.
  state.admittedTurnInput = claim.turn;
  state.dispatchAttemptId = attemptId;
  state.currentPayload = { rawText: text, text, files: [], displayFiles: [] };
  state.enginePayload = {
    rawText: text,
    text,
    files: [],
    model: null,
    trace: {},
  } as unknown as EnginePayload;
  state.phase = "running";
  return turnId;
}

/**
 * The quietest answers possible: no runner, no changed files, no unfinished work, and a judge that
 * leaves the answer as it was written. A turn over these ends plainly, so a test overrides just
 * what it is about.
 */
function neighbours(workspacePath: string): Overrides {
  const none = () => null;
  const nothing = () => undefined;
  return {
    projectManager: { find: () => ({ id: "p", name: "p", path: workspacePath }) },
    runnerPool: { get: none, terminateSession: nothing },
    mail: { endOf: async () => "stopped", closeTelling: async () => undefined },
    tasks: {
      persistTerminalTaskResult: () => false,
      markTerminalTaskResultDelivered: nothing,
    },
    evidence: {
      createEvidenceLedger: () => new EvidenceLedger(),
      evaluateAnswerEvidenceWithJudge: async (_, request) => asWritten(request),
      buildEvidenceGraph: none,
      buildEvidenceReplayBundle: none,
      isAnswering: async () => true,
    },
    context: {
      collectLearnedSkillDrafts: () => [],
      estimateTokensForText: () => ({ tokens: 1, source: "estimated_provider_fallback" }),
      evaluateContextOsScorecard,
      summarizeMemoryUsage: none,
      updateSessionSummaryFromRecord: none,
      noteEvidenceGap: nothing,
      promoteMemoryProposalsFromRecord: async () => null,
      recordProcedureCardFromTurn: none,
    },
    skills: { buildSkillUsageAudit: () => NO_SKILLS_CALLED_FOR, resolveSessionSkillIds: () => [] },
    workspaceIndex: {},
    models: { resolveTovixEnv: () => ({}) },
    workspace: {
      takeJobChanges: nothing,
      takeFolderChanges: async () => undefined,
      noteUncompared: nothing,
      tellCutShort: async () => [],
      tellLeftInGit: async () => NOTHING_LEFT_IN_GIT,
      getDiffsForTurn: () => [],
      registerArtifactPath: () => ({ ok: false, error: "NOT_FOUND" }),
    },
    schedules: { completeRunById: () => true },
    characterDrafts: { attachDraftReceipts: ({ record }) => record },
    support: { reportRuntimeDiagnostic: async () => undefined },
    processJobs: { findUnreportedWork: () => [], findUnfinishedFiles: () => [] },
  };
}
