/*
 * Adds user messages to a conversation and amends answers that are already stored. No message is
 * kept here: each change to an answer reads the conversation afresh, takes the last assistant
 * message of the turn and hands the session manager a function that derives the new message from
 * the old one. An answer may also carry the turn's record, so texts, notes and gate results that
 * stand in both are changed in both. A turn without an answer is no error, and the callers learn
 * of it from null, false or unsaved notes.
 */
import { randomUUID } from "node:crypto";
import type { StepEnd, TurnRecord } from "../../../../shared/records/index.ts";
import { withStepEnd } from "../../../../shared/turn/index.ts";
import type { TurnNote } from "../../../../shared/values/index.ts";
import type { SessionManager } from "../../../sessions/index.ts";
import type { MessageEnvelope } from "../../../store/index.ts";
import type { CommittedMessage, Transcript, TurnServices } from "../../model/index.ts";

type Messages = Pick<
  SessionManager,
  "pushMessageTo" | "getConversation" | "updateMessageMeta" | "rewriteMessage"
>;

export const createTranscriptStore = ({ sessionManager }: TurnServices): Transcript =>
  new TranscriptStore(sessionManager);

export class TranscriptStore implements Transcript {
  readonly #messages: Messages;

  constructor(messages: Messages) {
    this.#messages = messages;
  }

  commitUserMessage(
    sessionId: string,
    { text, files, turnId, steer, steerSeq }: Parameters<Transcript["commitUserMessage"]>[1],
  ): CommittedMessage {
    // The same object goes to the session manager and back to the caller, who thus learns the new
    // id without reading the conversation again.
    const extra = {
      id: `msg_${randomUUID()}`,
      turnId,
      // Keeps the message apart from the one that began its turn.
      ...(steer && { meta: { steer: true, steerSeq: steerSeq ?? null } }),
    };
    this.#messages.pushMessageTo(sessionId, "user", text, files, extra);
    return extra;
  }

  supersedeAssistantTurn(sessionId: string, turnId: string, supersedingTurnId = ""): MessageEnvelope | null {
    // Answers already marked are passed over. If a turn has two answers and the later one is
    // superseded, a second call marks the earlier one, and a third returns null.
    const answer = this.getCommittedMessages(sessionId).findLast(
      (message) =>
        message.role === "assistant" && message.turnId === turnId && message.meta?.superseded !== true,
    );
    if (!answer) return null;
    return this.#messages.updateMessageMeta(sessionId, answer.id, (meta) => ({
      ...meta,
      superseded: true,
      supersededByTurnId: supersedingTurnId,
    }));
  }

  recordLateCheck(
    sessionId: string,
    { turnId, assistantText, meta }: Pick<TurnRecord, "turnId" | "assistantText" | "meta">,
  ): boolean {
    const answer = this.getCommittedMessages(sessionId).findLast(
      (message) => message.role === "assistant" && message.turnId === turnId,
    );
    if (!answer) return false;
    // If the given meta doesn't mention awaitsCheck, false is written over an earlier true, so the
    // stored answer no longer counts as waiting.
    const { evidenceGate, awaitsCheck = false } = meta;
    const rewritten = this.#messages.rewriteMessage(sessionId, answer.id, ({ record, ...message }) => ({
      ...message,
      content: assistantText,
      meta: { ...message.meta, evidenceGate, awaitsCheck },
      ...(record && { record: { ...record, assistantText, meta: { ...record.meta, evidenceGate } } }),
    }));
    return rewritten !== null;
  }

  recordStepEnd(sessionId: string, turnId: string, step: StepEnd): boolean {
    const answer = this.getCommittedMessages(sessionId).findLast(
      (message) => message.role === "assistant" && message.turnId === turnId,
    );
    // Without an answer this stays undefined, and a rewrite that finds no message gives null. Both
    // become false below. The timeline stands in the record alone, so the message's own meta isn't
    // touched.
    const rewritten =
      answer &&
      this.#messages.rewriteMessage(sessionId, answer.id, ({ record, ...message }) => ({
        ...message,
        ...(record && { record: { ...record, timeline: withStepEnd(record.timeline ?? [], step) } }),
      }));
    return Boolean(rewritten);
  }

  changeNotes(
    sessionId: string,
    turnId: string,
    change: (notes: readonly TurnNote[]) => readonly TurnNote[],
  ): readonly TurnNote[] {
    const answer = this.getCommittedMessages(sessionId).findLast(
      (message) => message.role === "assistant" && message.turnId === turnId,
    );
    // The record's notes come before those of the message, and an empty list stands in for both.
    // The change is applied even without an answer: the caller then gets its result, but nothing
    // is stored.
    const notes = [...change(answer?.record?.meta?.notes ?? answer?.meta?.notes ?? [])];
    if (answer)
      this.#messages.rewriteMessage(sessionId, answer.id, ({ record, ...message }) => ({
        ...message,
        meta: { ...message.meta, notes },
        ...(record && { record: { ...record, meta: { ...record.meta, notes } } }),
      }));
    return notes;
  }

  getCommittedMessages(sessionId: string): MessageEnvelope[] {
    return this.#messages.getConversation(sessionId);
  }
}
