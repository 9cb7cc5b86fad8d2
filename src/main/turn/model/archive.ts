import type {
  Attachment,
  MessageMeta,
  StepEnd,
  TerminalEventType,
  TurnRecord,
} from "../../../shared/records/index.ts";
import type { TurnNote } from "../../../shared/values/index.ts";
import type { MessageEnvelope } from "../../store/index.ts";
import type { FinalizePayload } from "./records.ts";
import type { TurnState } from "./turn-state.ts";

export type CommittedMessage = {
  readonly id: string;
  readonly turnId: string;
  readonly record?: TurnRecord;
  readonly failed?: boolean;
  readonly meta?: MessageMeta;
};

export interface TurnKind {
  readonly isScene?: boolean;
  /** It was to replace an answer and has none itself, so the conversation stands as it did. */
  readonly isInVain?: boolean;
}

/** Stores a finished turn as the answer in the transcript. */
export interface TurnArchiving {
  buildRecord(state: TurnState, type: TerminalEventType, payload: FinalizePayload): TurnRecord;
  commit(sessionId: string, record: TurnRecord | null, kind?: TurnKind): CommittedMessage | null;
}

/** Writes the user's side of the transcript. */
export interface Transcript {
  /** Throws when the store does. */
  commitUserMessage(
    sessionId: string,
    message: {
      readonly text: string;
      readonly files?: readonly Attachment[] | null;
      readonly turnId: string;
      readonly steer?: boolean;
      readonly steerSeq?: number | null;
    },
  ): CommittedMessage;
  supersedeAssistantTurn(
    sessionId: string,
    turnId: string,
    supersedingTurnId?: string,
  ): MessageEnvelope | null;
  /** Puts the record's text and verdict where the turn's answer stands. False when there is none any more. */
  recordLateCheck(sessionId: string, record: Pick<TurnRecord, "turnId" | "assistantText" | "meta">): boolean;
  /** Puts the end of a step where the turn's answer stands. False when there is none any more. */
  recordStepEnd(sessionId: string, turnId: string, step: StepEnd): boolean;
  /** Changes the notes below the answer of a turn. Answers all that stand there now. */
  changeNotes(
    sessionId: string,
    turnId: string,
    change: (notes: readonly TurnNote[]) => readonly TurnNote[],
  ): readonly TurnNote[];
  getCommittedMessages(sessionId: string): MessageEnvelope[];
}
