import type { LooseRecord, TerminalEventType } from "../../../../shared/runtime-events/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";
import type { AdmissionResult, ExternalIdentity, TurnInput } from "../../../store/turn-inputs/index.ts";
import type { QueueDispatchOptions, QueueItem } from "../queue-item.ts";
import type { FileRecord, ToolRecord } from "../records.ts";
import type { TurnRunner } from "../runner.ts";
import type { TurnCore } from "../turn-core.ts";
import type { SendOptions } from "../turn-options.ts";
import type { TurnState } from "../turn-state.ts";

export type HookOutcome = {
  readonly allow: boolean;
  readonly reason?: string;
  readonly contextAppend?: string;
  readonly [field: string]: unknown;
};

/** Programs of the user that may watch, extend or refuse. */
export interface HookServices {
  run(event: string, payload: LooseRecord): Promise<HookOutcome>;
  /** Does not wait. */
  observePublicTerminalHook(
    terminalType: TerminalEventType,
    sessionId: string,
    turnId: string,
    state: TurnState,
    assistant: string,
  ): void;
}

export interface ScheduleServices {
  canStartRun(runId: string): boolean;
  /** False when no queued run has that id. */
  markRunStarted(
    runId: string,
    turnId: string,
    dispatchAttemptId: string | null,
    dispatchStartedAt: number | null,
  ): boolean;
  completeRunById(runId: string, terminalType: TerminalEventType, payload: LooseRecord): boolean;
  completeQueuedRun(runId: string, terminalType: TerminalEventType, payload: LooseRecord): boolean;
}

export interface LongTaskServices {
  appendProcessJobProtocolGuidance(guide: string): string;
  findBlockingRunningProcessJobs(tools: readonly ToolRecord[]): readonly LooseRecord[];
  runningProcessJobNotice(jobs: readonly LooseRecord[]): string;
}

export type CharacterWorldsPolicy =
  | { readonly enabled: false; readonly reason: string }
  | { readonly enabled: true; readonly compatibilityProfile: string };

export interface CharacterWorldsServices {
  policy(): CharacterWorldsPolicy;
  /** Null lets the turn run without a character. */
  compileTurnContext(input: {
    readonly core: TurnCore;
    readonly session: SessionRecord;
    readonly state: TurnState;
    readonly runner: TurnRunner;
  }): Promise<LooseRecord | null>;
  persistTurnWorldBookCheckpoint(pending: LooseRecord | null): boolean;
  advanceMemoryOnCompleted(sessionId: string, state: TurnState, completedTurnId: string): void;
  attachDraftReceipts<Archived extends object>(input: {
    readonly record: Archived;
    readonly sessionId: string;
    readonly turnId: string;
    readonly evidence: readonly unknown[];
  }): Archived;
}

export interface ExternalCommandRuntime {
  admit(envelope: LooseRecord, checks: LooseRecord): Promise<LooseRecord> | LooseRecord;
  restoreRecovered(sessionId: string, item: Pick<QueueItem, "id" | "options" | "admittedTurnInput">): boolean;
  reconcileTurnInput(turn: TurnInput): boolean;
}

/** Commands of a paired phone, each admitted once. */
export interface ExternalCommandServices {
  createExternalCommandRuntime(options: {
    findSession(sessionId: string): SessionRecord | null;
    getState(sessionId: string): TurnState;
    createQueueId(): string;
    buildQueueOptions(options: SendOptions): QueueDispatchOptions;
    lookupDurableExternalIdentity(sessionId: string, identity: ExternalIdentity): TurnInput | null;
    admitQueueItem(
      session: SessionRecord,
      item: QueueItem,
    ): AdmissionResult | { readonly ok: false; readonly error: string; readonly subcode?: string };
    emitQueue(sessionId: string): void;
    dispatchNext(sessionId: string): void;
  }): ExternalCommandRuntime;
}

export interface UsageServices {
  recordUserSend(sessionId: string, files: readonly FileRecord[], model: unknown): void;
  recordToolCall(
    sessionId: string,
    call: { readonly id: string; readonly name: string; readonly input: LooseRecord },
  ): void;
  flush(sessionId: string): Promise<unknown>;
}

export interface SupportServices {
  reportRuntimeDiagnostic(record: LooseRecord): Promise<unknown>;
}
