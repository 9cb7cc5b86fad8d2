import type { ContextCompaction } from "../../context/index.ts";
import type { RuntimeDraft } from "../../runtime/index.ts";
import type { ParentClosureRecovery, SubagentProjection, TaskRunRuntime } from "../../tasks/index.ts";
import type { Transcript, TurnArchiving } from "./archive.ts";
import type {
  LocalTurnMethods,
  TurnAdmissionMethods,
  TurnDispatchMethods,
  TurnFinishMethods,
  TurnQueueDispatchMethods,
  TurnQueueLifecycleMethods,
  TurnQueueRecoveryMethods,
  TurnRecoveryMethods,
  TurnStartMethods,
  TurnStateMethods,
  TurnSteerMethods,
} from "./methods.ts";
import type { ExternalCommandRuntime, TurnServices } from "./services/index.ts";
import type { TurnState } from "./turn-state.ts";

/** Lets one drain a key run at a time; `interrupt` refuses wakes up to a boundary. */
export interface RunCoordinator {
  wake(
    key: string,
    admittedSeq: number,
    drain: (wake: { key: string; admittedSeq: number }) => unknown,
  ): Promise<{ readonly ok: boolean; readonly [field: string]: unknown }>;
  interrupt(key: string, boundarySeq?: number): { readonly ok: boolean; readonly [field: string]: unknown };
  isActive(key: string): boolean;
}

/** Turns what a runner reports into turn state, timeline and runtime events. */
export interface RuntimeEventRouter {
  /** Never throws: what goes wrong with one draft does not stop the next. */
  applyDraft(sessionId: string, draft: RuntimeDraft): void;
}

/** What all conversations share. Made once, when the orchestrator is built. */
export interface TurnCoreFields {
  readonly services: TurnServices;
  readonly transcriptStore: Transcript;
  readonly turnArchive: TurnArchiving;
  readonly states: Map<string, TurnState>;
  readonly runCoordinator: RunCoordinator;
  readonly runtimeEventRouter: RuntimeEventRouter;
  /** At most one timer a conversation. */
  readonly dispatchRetryTimers: Map<string, NodeJS.Timeout>;
  /** The running dispatch pass of a conversation. */
  readonly dispatchInFlight: Map<string, Promise<void>>;
  /** Rises whenever someone else is signed in. */
  principalEpoch: number;
  /** The application ends: what waits stays in the ledger for its next start. */
  isClosed: boolean;
  readonly dispatchLinearizationGate: { active: boolean; readonly pending: (() => void)[] };
  /** Conversations into whose queue a restart put messages back. */
  readonly recoveredQueueSessions: Set<string>;
  readonly subagentRuntime: SubagentProjection;
  readonly taskRunRuntime: TaskRunRuntime;
  readonly parentClosures: ParentClosureRecovery;
  readonly externalCommandRuntime: ExternalCommandRuntime;
  readonly contextCompactionRuntime: ContextCompaction;
}

export interface TurnMethods
  extends TurnStateMethods,
    TurnStartMethods,
    TurnAdmissionMethods,
    LocalTurnMethods,
    TurnSteerMethods,
    TurnDispatchMethods,
    TurnQueueDispatchMethods,
    TurnQueueRecoveryMethods,
    TurnQueueLifecycleMethods,
    TurnRecoveryMethods,
    TurnFinishMethods {}

/**
 * The turns of all conversations, as the folders of this area see them. Everything runs on one event loop
 * without locks: check a state and change it without a wait between, and after a wait compare turn id and
 * generation before changing anything.
 *
 * The object is complete only once the orchestrator is built: factories keep it and read it when called.
 */
export interface TurnCore extends TurnCoreFields, TurnMethods {}
