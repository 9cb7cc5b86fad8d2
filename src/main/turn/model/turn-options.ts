import type {
  Attachment,
  EngineLimits,
  ExternalCommandRecord,
  ScheduledDraftCard,
  TaskCore,
} from "../../../shared/records/index.ts";
import type { LooseRecord, MessageParams, Stored } from "../../../shared/values/index.ts";
import type { TurnInput } from "../../store/index.ts";
import type { TurnRecovery } from "./records.ts";

/** A turn that is answered with a fixed text, without the engine. */
export type LocalAssistantAnswer = {
  readonly assistant: string;
  readonly scheduledDraft?: ScheduledDraftCard | null;
  readonly turnId?: string | null;
};

/** Pins a queued item to the owner under whom its dispatch began. */
export type QueueDispatchSelection = {
  readonly sessionId: string;
  readonly turnId: string | null;
  readonly itemId: string | null;
  readonly ownerScope: string | null;
  readonly epoch: number;
};

/** What a turn may be told at its start. Every field is optional. */
export interface TurnStartOptions {
  /** Row of the ledger that the turn already has. */
  readonly admittedTurnInput?: TurnInput | null;
  readonly turnId?: string | null;
  readonly fromQueue?: boolean;
  /** False keeps the message out of the transcript: retries and internal continuations. */
  readonly recordUser?: boolean;
  readonly spawnEngine?: boolean;
  readonly skipPreflight?: boolean;
  readonly skipVision?: boolean;
  readonly skipDocument?: boolean;
  /** The message may ask for a schedule: a model says so before the engine gets it. */
  readonly mayAskForSchedule?: boolean;
  /** Stands in for the user's text towards the engine. */
  readonly engineText?: string | null;
  readonly recovery?: TurnRecovery | null;
  readonly rescueAttempt?: boolean;
  /** The turn that this one repeats or continues. The key alone has a meaning at admission. */
  readonly sourceTurnId?: string | null;
  /** For a user who repeats a turn and may have chosen another character since. Else the source turn's answers again. */
  readonly takesPresentCharacter?: boolean;
  /** The turn whose request this one makes again. All attempts at one request are rewound together. */
  readonly repeatedTurnId?: string | null;
  /** The messages whose place this turn takes. Answers among them stand until it has one itself. */
  readonly replacedMessageIds?: readonly string[];
  readonly sourceTaskCore?: Stored<TaskCore> | null;
  readonly modelSelection?: LooseRecord | null;
  readonly displayFiles?: readonly Attachment[] | null;
  readonly dispatchAttemptId?: string | null;
  readonly queueSelection?: QueueDispatchSelection | null;
  readonly queueOrigin?: string;
  readonly durableQueueKey?: string | null;
  readonly scheduledTaskId?: string | null;
  readonly scheduledTaskRunId?: string | null;
  readonly scheduledTaskTitle?: string | null;
  /** Who answers in place of the conversation's own character, which "" means. Has a meaning at admission alone. */
  readonly characterId?: string;
  readonly nonInteractive?: boolean;
  readonly permissionMode?: string;
  readonly disallowedTools?: readonly string[];
  readonly engineLimits?: EngineLimits | undefined;
  readonly requiredSuccessfulTools?: readonly string[];
  readonly expectedArtifactPaths?: readonly string[];
  readonly documentDeliveryRecovery?: boolean;
}

/** What a send may carry: the options of the turn, and those that only a waiting message has. */
export interface SendOptions extends TurnStartOptions {
  /** "steer" puts the message into the running turn when that is possible. */
  readonly mode?: string;
  readonly localAssistant?: LocalAssistantAnswer | null;
  readonly queueVisibility?: string;
  readonly externalCommand?: ExternalCommandRecord | null;
}

/** A turn answered without the engine. */
export interface LocalTurnOptions extends TurnStartOptions {
  readonly assistant?: string;
  readonly scheduledDraft?: ScheduledDraftCard | null;
}

export type UserCommitted = { readonly text: string; readonly files: readonly Attachment[] | null };

export type TurnStarted = {
  readonly ok: true;
  readonly turnId: string;
  readonly userCommitted: UserCommitted | null;
  readonly localAssistant?: true;
  /** The answer is a card that offers a scheduled task. */
  readonly scheduledDraft?: true;
};

/** Why nothing runs. `retry` asks the queue to try again, `ownerPause` to wait for the message's owner. */
export type TurnStartRefusal = {
  readonly ok: false;
  readonly error: string;
  readonly params?: MessageParams;
  readonly detail?: string;
  readonly turnId?: string | null;
  readonly retry?: boolean;
  readonly cancelled?: boolean;
  readonly staleStart?: boolean;
  readonly ownerPause?: boolean;
  readonly outcomeUnknown?: boolean;
  readonly subcode?: string;
  readonly [field: string]: unknown;
};

export type TurnStartResult = TurnStarted | TurnStartRefusal;

/** The message waits in the queue. */
export type TurnQueued = {
  readonly ok: true;
  readonly queued: true;
  readonly queueLength: number;
  readonly itemId: string;
  readonly turnId?: string;
  /** It took the place of everything that waited. */
  readonly priority?: true;
  readonly steerFellBack?: true;
};

/** The running turn took the message; `steerOrphaned` when it ended meanwhile. */
export type TurnSteered = {
  readonly ok: true;
  readonly steered: true;
  readonly turnId: string;
  readonly steerSeq?: number;
  readonly steerOrphaned?: true;
};

/** The ledger had the message already; this is what became of it. */
export type TurnDuplicate = {
  readonly ok: true;
  readonly duplicate: true;
  readonly queued: false;
  readonly outcomeUnknown: boolean;
  readonly queueLength: number;
  readonly itemId: string | null;
  readonly turnId: string | null;
  readonly durableStatus: string;
  readonly dispatchAttemptId: string | null;
  readonly dispatchStartedAt: number | null;
  readonly acceptedAt: number | null;
  readonly terminalAt: number | null;
  readonly terminalType: string | null;
  readonly errorCode: string | null;
};

export type SendResult = TurnStartResult | TurnQueued | TurnSteered | TurnDuplicate;
