import type { RuntimeDraft } from "../events/index.ts";
import type { EngineSessionView, SessionStatus, ViewPrompt } from "../view/index.ts";
import type { RunnerCollaborators } from "./collaborators.ts";
import type { PermissionGrants } from "./permission-grants.ts";
import type { RequiredToolCompletionState } from "./required-tool-state.ts";
import type { EngineBinding } from "./start.ts";
import type { RunnerTiming } from "./timing.ts";
import type { Turn } from "./turn.ts";
import type {
  HistoryRecovery,
  RunnerDonePayload,
  RunnerFailureFacts,
  SubagentRuntime,
  TurnLiveness,
} from "./types.ts";

export interface FailOptions {
  /** Reports the failure now instead of trying to recover from it. */
  readonly force?: boolean;
  /** There is no engine left that could still work for the turn. */
  readonly engineGone?: boolean;
  /** For failures that the host finds itself; those of the engine are classified by their cause. */
  readonly facts?: RunnerFailureFacts;
}

/**
 * A turn and what its steps ask of each other. The steps are functions in files of their own; `turn-steps.ts`
 * joins them, so that none has to import the next.
 */
export interface RunningTurn {
  readonly sessionId: string;
  readonly turn: Turn;
  readonly timing: RunnerTiming;
  readonly engine: EngineBinding;
  readonly collaborators: RunnerCollaborators;
  readonly grants: PermissionGrants;
  readonly liveness: TurnLiveness;
  readonly history: HistoryRecovery;
  readonly subagents: SubagentRuntime;
  readonly requiredTools: RequiredToolCompletionState;

  ingest(drafts: readonly RuntimeDraft[]): void;
  notifyDone(payload: RunnerDonePayload): void;
  notifyError(message: string, facts?: RunnerFailureFacts): void;
  textForEmptyEngineSession(text: string): string;
  isTurnKept(turnId: string): boolean;

  getSessionStatus(): Promise<SessionStatus>;
  /** Sends "turn.accepted" once in a turn. */
  markAccepted(source: string): boolean;
  /** Sends a prompt as part of the turn. It is withheld when the turn ends before it has left. */
  sendPrompt(view: EngineSessionView, prompt: ViewPrompt): Promise<void>;
  /** The engine or the user has moved the turn forward. */
  noteProgress(): void;
  expectAcceptance(): void;
  /** Stops what the engine still does for the turn; the runner is busy until then. */
  endEngineWork(): Promise<void>;

  /** Completes the turn once the engine has been quiet for a moment and confirms that it is idle. */
  scheduleComplete(payload: RunnerDonePayload): void;
  /** Completes the turn unless a completion gate keeps it open. */
  complete(payload: RunnerDonePayload): void;
  /** Ends the turn now. */
  settle(payload: RunnerDonePayload): void;
  /** True when recovery took the failure over; the turn is then still open. */
  fail(message: string, cause?: unknown, options?: FailOptions): boolean;
  /** Waits whether the failure passes, instead of reporting it. */
  recoverLater(message: string, cause: unknown): void;
}
