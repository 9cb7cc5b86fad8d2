/*
 * Reads and updates the user messages kept in a turn's payload. Stored entries are read as unknown
 * values, so each read normalizes them and drops those with blank text. A write begins from that
 * same read, finds the entry the new message repeats, and returns a new payload instead of
 * changing the one it was given.
 */
import type { Attachment, RecoveryMeta, ScheduledDraftCard } from "../../../shared/records/index.ts";
import type { RuntimeEventType, UserCommittedPayload } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, listOf, recordsOf, type Stored } from "../../../shared/values/index.ts";
import { asText } from "./compaction/values.ts";

/** What the user said in a turn. A message with `steer` joined the turn while it ran. */
export type ProjectedUserMessage = {
  text: string;
  files: Attachment[] | null;
  ts: number | null;
  steer?: true;
  steerSeq?: string | number | null;
};

/** What a projection keeps beside its columns. */
export type ProjectionFacts = Stored<
  RecoveryMeta & {
    userMessages: ProjectedUserMessage[];
    lastEventType: RuntimeEventType;
    lastEventId: string;
    scheduledDraft: ScheduledDraftCard;
    assistant: string;
    awaitsCheck: true;
  }
>;

type Messages = { userText: string; startedAt: number | null; payload: ProjectionFacts };

export function ownMessage(text: string, files: unknown, ts: number | null): ProjectedUserMessage {
  return { text, files: Array.isArray(files) ? recordsOf(files) : null, ts };
}

export function steeredMessage(payload: Stored<UserCommittedPayload>, ts: number): ProjectedUserMessage {
  return {
    ...ownMessage(asText(payload.text), payload.files, ts),
    steer: true,
    steerSeq: steerSeqOf(payload.steerSeq),
  };
}

/** A turn's user messages in order. The turn's own one is made up from its text when no event brought it. */
export function userMessagesOf(turn: Messages): ProjectedUserMessage[] {
  const stored = listOf(turn.payload.userMessages)
    .map(normalizeUserMessage)
    .filter((message) => message.text.trim());
  // Two stored steered messages and the text "hi" give three messages, "hi" first with the turn's
  // start time. Blank turn text adds nothing.
  if (stored.some((message) => !message.steer) || !turn.userText.trim()) return stored;
  return [ownMessage(turn.userText, null, turn.startedAt), ...stored];
}

/** Puts a message in the place of the one it repeats, else at the end. */
export function writeUserMessage(
  turn: Messages,
  message: ProjectedUserMessage,
): { payload: ProjectionFacts } {
  if (!message.text.trim()) return { payload: turn.payload };
  // This is a fresh array, so it can be changed in place. It may begin with the made-up own
  // message, which is then stored as well or replaced by the real one.
  const messages = userMessagesOf(turn);
  const place = messages.findIndex((stored) => repeats(stored, message));
  // Without a match the place is -1, which reads as undefined and leads to the push.
  const old = messages[place];
  // A repeat that brings no files must not erase those already stored.
  if (old) messages[place] = { ...old, ...message, files: message.files?.length ? message.files : old.files };
  else messages.push(message);
  return { payload: { ...turn.payload, userMessages: messages } };
}

/**
 * Own messages all count as one, so a turn keeps a single place for them. Steered ones compare by
 * number when both have one, and 7 equals "7"; otherwise equal text makes them the same.
 */
function repeats(stored: ProjectedUserMessage, message: ProjectedUserMessage): boolean {
  if (Boolean(stored.steer) !== Boolean(message.steer)) return false;
  if (!message.steer) return true;
  const bothNumbered = (stored.steerSeq ?? null) !== null && (message.steerSeq ?? null) !== null;
  return bothNumbered ? String(stored.steerSeq) === String(message.steerSeq) : stored.text === message.text;
}

function normalizeUserMessage(value: unknown): ProjectedUserMessage {
  const entry = fieldsOf(value);
  const meta = fieldsOf(entry.meta);
  const message = ownMessage(
    asText(entry.text || entry.content),
    entry.files,
    typeof entry.ts === "number" ? entry.ts : null,
  );
  if (!entry.steer && !meta.steer) return message;
  // The number is taken from the entry first, then from its meta, just as either may carry the
  // steer mark.
  return { ...message, steer: true, steerSeq: steerSeqOf(entry.steerSeq ?? meta.steerSeq) };
}

function steerSeqOf(value: unknown): string | number | null {
  return typeof value === "number" || typeof value === "string" ? value : null;
}
