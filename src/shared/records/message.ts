import type { Attachment, BlobRef } from "./attachment.ts";
import type { StoredTurnRecord, TurnMeta } from "./turn-record.ts";

/** Of an answer, how its turn ended; of any message, how it stands in its conversation. */
export type MessageMeta = TurnMeta & {
  /** The message joined a turn that was under way, as the `steerSeq`-th to do so. */
  steer?: boolean;
  steerSeq?: string | number | null;
  /** A later answer has taken this one's place. */
  superseded?: boolean;
  supersededByTurnId?: string;
  /** The user has asked for another answer in its place. */
  askedAgain?: boolean;
  /** Whether a character that has spoken in a scheduled task waits for a reply, as the model says. */
  wantsReply?: boolean;
  /** Where the words come from when they are not the engine's. */
  displaySource?: string;
  opencodeEnginePromptHidden?: boolean;
  /** Of the line that says who speaks from here on. */
  characterSwitch?: { mode: "character" | "native"; characterName: string };
};

/** A message of a conversation, whichever history it comes from. */
export type ConversationMessage = {
  id?: string;
  /** "user" or "assistant"; the page adds lines of the role "notice". */
  role?: string;
  /** A reference where the whole text was one large data address. */
  content?: string | BlobRef;
  text?: string;
  files?: readonly Attachment[];
  turnId?: string | null;
  /** ISO 8601. */
  timestamp?: string;
  failed?: boolean;
  engineMessageId?: string | null;
  /** "opencode" for a message of the engine's history. */
  source?: string;
  steer?: boolean;
  steerSeq?: string | number | null;
  speakerName?: string;
  meta?: MessageMeta | null;
  /** What an assistant's turn left behind. */
  record?: StoredTurnRecord | null;
};
