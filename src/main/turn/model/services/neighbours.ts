import type {
  Attachment,
  ExternalCommandAnswer,
  ExternalCommandChecks,
  ExternalCommandEnvelope,
  ScheduledDraftCard,
  ScheduledTask,
  TaskField,
  TerminalEventType,
} from "../../../../shared/records/index.ts";
import type { TurnEndFacts } from "../../../../shared/runtime-events/index.ts";
import type { CharacterTurn, CharacterTurnRequest } from "../../../character-worlds/index.ts";
import type { MailEnd, OwnMail } from "../../../mail/index.ts";
import type { RuntimeDiagnostic } from "../../../service/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";
import type { AdmissionResult, ExternalIdentity, TurnInput } from "../../../store/index.ts";
import type { QueueDispatchOptions, QueueItem } from "../queue-item.ts";
import type { SendOptions } from "../turn-options.ts";

/** A task that does not say any more what the agent of a conversation knows of it. */
export interface ChangedTask {
  readonly taskId: string;
  readonly title: string;
  /** The fields that were changed, as they are now. */
  readonly now: Partial<Pick<ScheduledTask, TaskField>>;
}

export interface ScheduleServices {
  /** Asks a model, which takes seconds. Null for a message that wants no schedule, and when no model can say. */
  cardFor(message: {
    readonly text: string;
    readonly sessionId: string;
    readonly projectId: string;
    readonly signal: AbortSignal;
  }): Promise<ScheduledDraftCard | null>;
  /** False while too many others run. "unknown" for a run that has ended or never was: waiting would not help. */
  canStartRun(runId: string): boolean | "unknown";
  markRunStarted(
    runId: string,
    turnId: string,
    dispatchAttemptId: string | null,
    dispatchStartedAt: number | null,
  ): void;
  completeRunById(runId: string, terminalType: TerminalEventType, payload: TurnEndFacts): void;
  completeQueuedRun(runId: string, terminalType: TerminalEventType, payload: TurnEndFacts): void;
  /** The tasks of this conversation that others than its agent have changed since: the user by hand, or another agent. */
  tasksChangedFor(sessionId: string, since: number): readonly ChangedTask[];
  /** All that will run, whichever conversation has them, the next one first: a line each, as far as this one may know them. */
  describeComing(sessionId: string): string;
}

export interface CharacterWorldsServices {
  /** Never rejects. */
  compileTurnContext(request: CharacterTurnRequest): Promise<CharacterTurn>;
}

export interface ExternalCommandRuntime {
  admit(envelope: ExternalCommandEnvelope, checks: ExternalCommandChecks): ExternalCommandAnswer;
  restoreRecovered(sessionId: string, item: Pick<QueueItem, "id" | "options" | "admittedTurnInput">): boolean;
  reconcileTurnInput(turn: TurnInput): boolean;
}

/** What the admission of a phone's command needs of the turns. */
export interface ExternalCommandHost {
  findSession(sessionId: string): SessionRecord | null;
  /** Puts an admitted command at the end of the queue. */
  enqueue(sessionId: string, item: QueueItem): void;
  createQueueId(): string;
  buildQueueOptions(options: SendOptions): QueueDispatchOptions;
  lookupDurableExternalIdentity(identity: ExternalIdentity): TurnInput | null;
  admitQueueItem(
    session: SessionRecord,
    item: QueueItem,
  ): AdmissionResult | { readonly ok: false; readonly error: string; readonly subcode?: string };
  emitQueue(sessionId: string): void;
  dispatchNext(sessionId: string): void;
  /** Whether the turn runs or waits in this run of the application. */
  isOpenTurn(sessionId: string, turnId: string): boolean;
}

/** Commands of a paired phone, each admitted once. */
export interface ExternalCommandServices {
  createExternalCommandRuntime(host: ExternalCommandHost): ExternalCommandRuntime;
}

export interface MailServices {
  /** What the conversation, or the one that it is a copy of, has sent in the last days, or may have. */
  sentFrom(sessionId: string): readonly OwnMail[];
  /** For a turn that has ended. Settles once it is known what became of this message of it. */
  endOf(message: unknown, turnId: string): Promise<MailEnd | null>;
  /** Whether this message of a turn is, or was, on its way since the start. */
  hasBegun(message: unknown, turnId: string): boolean;
  /** For one that has made something private: closes to others those of its mails that tell of it, by what `whichTell` says. */
  closeTelling(
    sessionId: string,
    whichTell: (mails: readonly string[]) => Promise<readonly boolean[]>,
  ): Promise<void>;
}

export interface UsageServices {
  /** Tool calls and ends of turns are counted by an observer of the event bus; no event names the model of a send. */
  recordUserSend(sessionId: string, files: readonly Attachment[], model: unknown): void;
}

export interface SupportServices {
  reportRuntimeDiagnostic(record: RuntimeDiagnostic): Promise<unknown>;
}
