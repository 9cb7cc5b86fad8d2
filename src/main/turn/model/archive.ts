import type { LooseRecord, TerminalEventType } from "../../../shared/runtime-events/index.ts";
import type { TimelineEntry } from "../../../shared/turn/index.ts";
import type { MessageEnvelope } from "../../store/messages/index.ts";
import type { FileRecord, FinalizePayload } from "./records.ts";
import type { TurnState } from "./turn-state.ts";

/** All that a turn leaves behind: stored with the answer, and sent to the page with the turn's end. */
export type TurnArchiveRecord = {
  turnId: string;
  sessionId: string;
  startedAt: number;
  endedAt: number;
  terminal: TerminalEventType;
  user: { text: string; files: readonly FileRecord[] | null } | null;
  assistantText: string;
  thinkingText: string;
  contentBlocks: LooseRecord[];
  protocolUnknown: LooseRecord[];
  tools: LooseRecord[];
  fileChanges: LooseRecord[];
  artifacts: LooseRecord[];
  artifactSchemaVersion: number;
  resultBlocks: LooseRecord[];
  resultBlockSchemaVersion: number;
  timeline: TimelineEntry[];
  activityLabel: string | null;
  durationMs: number | null;
  totalCostUsd: number | null;
  /** The engine's message of this turn: where a rewind of the engine can go back to. */
  engineMessageId: string | null;
  processEvents: LooseRecord[];
  notices: LooseRecord[];
  usage: LooseRecord | null;
  meta: LooseRecord;
};

export type CommittedMessage = {
  readonly id: string;
  readonly turnId: string;
  readonly record?: LooseRecord;
  readonly failed?: boolean;
  readonly meta?: LooseRecord;
};

/** Stores a finished turn as the answer in the transcript. */
export interface TurnArchiving {
  buildRecord(state: TurnState, type: TerminalEventType, payload: FinalizePayload): TurnArchiveRecord;
  commit(sessionId: string, record: TurnArchiveRecord | null): CommittedMessage | null;
}

/** Writes the user's side of the transcript. */
export interface Transcript {
  /** Throws when the store does. */
  commitUserMessage(
    sessionId: string,
    message: {
      readonly text: string;
      readonly files?: readonly FileRecord[] | null;
      readonly turnId: string;
      readonly steer?: boolean;
      readonly steerSeq?: number | null;
    },
  ): CommittedMessage;
  removeLastAssistantMessage(sessionId: string): boolean;
  supersedeAssistantTurn(
    sessionId: string,
    turnId: string,
    supersedingTurnId?: string,
  ): MessageEnvelope | null;
  getCommittedMessages(sessionId: string): MessageEnvelope[];
}
