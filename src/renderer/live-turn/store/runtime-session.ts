import type { ConversationMessage, QueuedMessage } from "../../../shared/records/index.ts";
import type { CharacterApplicationPayload } from "../../../shared/runtime-events/index.ts";
import type { LiveTurn, SessionPhase } from "../model/index.ts";

/** A change of the character that speaks, shown between the messages. */
export interface SwitchNotice {
  bindingVersion: number;
  mode: "character" | "native";
  characterName: string;
  ts: number;
}

export type Attention = "done" | "failed";

/** What the page knows of one conversation. The runtime store changes it in place; everybody else only reads. */
export interface RuntimeSession {
  readonly sessionId: string;
  phase: SessionPhase;
  /** The turn that runs; null when none does. */
  turnId: string | null;
  /** The latest turn. It stays on screen after its end, until the next one starts. */
  liveTurn: LiveTurn | null;
  /** Messages that wait for the running turn to end. */
  queue: readonly QueuedMessage[];
  promptSuggestions: readonly unknown[];
  /** The loaded pages, and what was said since. */
  committedMessages: ConversationMessage[];
  /** Written by the character area alone, with its cursor. */
  switchNotices: SwitchNotice[];
  switchNoticeCursor: number;
  /** A turn ended while another conversation was on screen. */
  attention: Attention | null;
  /** How the chosen character took part in the current turn. */
  characterApplication: (CharacterApplicationPayload & { turnId: string | null }) | null;
  /** When the running turn was first seen by this page; 0 when none runs. */
  _turnStartedAt: number;
}

export function emptySession(sessionId: string): RuntimeSession {
  return {
    sessionId,
    phase: "idle",
    turnId: null,
    liveTurn: null,
    queue: [],
    promptSuggestions: [],
    committedMessages: [],
    switchNotices: [],
    switchNoticeCursor: 0,
    attention: null,
    characterApplication: null,
    _turnStartedAt: 0,
  };
}

/** No turn runs any more, and the conversation takes the next message. */
export function settleSession(session: RuntimeSession): void {
  session.phase = "idle";
  session.turnId = null;
  session._turnStartedAt = 0;
}
