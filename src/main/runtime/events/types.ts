import type {
  ConversationMessage,
  StoredTurnRecord,
  SubagentEventItem,
  TokenUsage,
  TurnRecord,
  UserQuestion,
} from "../../../shared/records/index.ts";
import type { RuntimeEventPayload, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";

/** Payloads of drafts that the event router completes, or reads in another form than it emits. */
interface DraftPayloads {
  "turn.accepted": { status: string; source?: string };
  "tool.started": {
    id: string;
    name: string;
    input: LooseRecord;
    metadata: LooseRecord;
    title: string;
    parentToolUseId: null;
  };
  /** `content` is the whole output; the runner puts a short `result` for display in its place. */
  "tool.done": {
    id: string;
    name?: string;
    isError: boolean;
    content?: string;
    result?: unknown;
    metadata: LooseRecord;
    title: string;
  };
  "subagent.event": { sessionId: string; events: SubagentEventItem[] };
  /** Asks the orchestrator to act; no runtime event comes of it. */
  "runtime.control": {
    action: "steer";
    reason: "platformCapabilitySkillFallback";
    skillId: string;
    text: string;
  };
}

export type RuntimeDraftType = RuntimeEventType | "runtime.control";

type AllDraftPayloads = DraftPayloads & {
  [Type in Exclude<RuntimeEventType, keyof DraftPayloads>]: RuntimeEventPayload<Type>;
};

export type RuntimeDraftOf<Type extends RuntimeDraftType> = {
  readonly type: Type;
  /** Who made it; "opencode" for what the engine reported. */
  readonly source: string;
  readonly payload: AllDraftPayloads[Type];
};

/** What a turn reports to the orchestrator; comparing `type` narrows the payload. */
export type RuntimeDraft = { [Type in RuntimeDraftType]: RuntimeDraftOf<Type> }[RuntimeDraftType];

/** What an engine event asks of the runner, beside the drafts. */
export type HostEffect =
  | { readonly kind: "status"; readonly text: string }
  | { readonly kind: "assistant_text"; readonly text: string }
  | { readonly kind: "assistant_thinking"; readonly text: string }
  | {
      readonly kind: "usage";
      readonly usage: TokenUsage;
      readonly stopReason: string;
      readonly cost: number;
    }
  | {
      readonly kind: "error";
      readonly message: string;
      readonly cause: unknown;
      readonly sessionID?: string;
      readonly messageID?: string;
    }
  | { readonly kind: "complete"; readonly code: 0 }
  /** A request to the model failed, and the engine makes it again at the time `at`. */
  | { readonly kind: "retry"; readonly message: string; readonly at: number }
  | {
      readonly kind: "context_compacted";
      readonly reason: string;
      readonly sessionID: string;
      readonly messageID: string;
    }
  | {
      readonly kind: "question";
      readonly requestId: string;
      readonly questions: UserQuestion[];
      readonly callId: string;
    }
  | {
      readonly kind: "permission";
      readonly requestId: string;
      readonly toolName: string;
      readonly input: LooseRecord;
      readonly title: string;
      readonly description: string;
      readonly decisionReason: "";
      readonly suggestions: unknown[];
      /** What the request covers: commands or paths, where `input` doesn't tell. */
      readonly patterns: string[];
      /** Leads to the tool call and its arguments. */
      readonly callId: string;
    }
  | { readonly kind: "unknown"; readonly type: string };

export type HostEffectOf<Kind extends HostEffect["kind"]> = Extract<HostEffect, { kind: Kind }>;

export interface ReducedEngineEvent {
  /** In the order made; both lists are the caller's to keep. */
  readonly drafts: RuntimeDraft[];
  readonly effects: HostEffect[];
  /** The engine moved forward. Being busy is no progress. */
  readonly progress: boolean;
  /** An effect of this event ends the turn. */
  readonly terminal: boolean;
  /** The raw event for the turn's process timeline; goes out after all other drafts. */
  /** Null for a piece of text, and for news of the folder that says nothing about a turn. */
  readonly processEvent: RuntimeDraftOf<"process.event"> | null;
}

/** What the reducer remembers of one engine session within one turn. */
export interface OpencodeRuntimeState {
  /** Tool call id → how far the call was reported. */
  readonly tools: Map<string, "started" | "done">;
  /** Part id → part type. */
  readonly parts: Map<string, string>;
  /** Part id → message id. */
  readonly partMessages: Map<string, string>;
  /** Message id → role. */
  readonly roles: Map<string, string>;
  /** Messages in which the engine summarizes the conversation for itself; never shown. */
  readonly summaryMessages: Set<string>;
  /** The message whose words are the newest thing that was shown; empty when that is a thought or a tool. */
  readonly speaking: Set<string>;
  /** Part id → its text as far as it was shown or taken in silently. */
  readonly textParts: Map<string, string>;
  /** Part id → text deltas held back until the part's type is known. */
  readonly pendingDeltas: Map<string, string>;
  /** Part id → text held back until the message's role is known. */
  readonly pendingTextSnapshots: Map<string, { readonly messageID: string; readonly text: string }>;
  /** Tool call id → output last seen. */
  readonly toolOutputs: Map<string, string>;
  /** Progress key → detail last sent. */
  readonly toolProgressNotices: Map<string, string>;
}

export interface EventRoutingIds {
  readonly sid: string | null;
  readonly mid: string | null;
}

export interface OwnershipQuestion {
  /** The folder that the event stream names; may be empty. */
  readonly directory: string;
  /** The view's conversation folder. */
  readonly cwd: string;
  readonly event: unknown;
  /** The view's engine session; empty before there is one. */
  readonly sessionID: string;
  /** Messages known to belong to the view's session. */
  readonly ownedMessages?: ReadonlySet<string>;
}

export interface OwnershipVerdict extends EventRoutingIds {
  readonly action: "deliver" | "drop";
  readonly scope: "directory" | "session" | "message" | "directory_diagnostic" | "unknown";
  readonly reason:
    | "different_directory"
    | "different_session"
    | "owned_session"
    | "owned_message"
    | "unowned_message"
    | "missing_session_id"
    | "unowned_error_diagnostic"
    | "directory_event"
    | "missing_event_type";
  /** With "owned_session" only: the message that the view should know as its own from now on. */
  readonly rememberMessage?: string | null;
}

/** What a turn left behind, as far as the engine's history tells. */
export type HistoryTurnRecord = StoredTurnRecord &
  Pick<
    TurnRecord,
    | "thinkingText"
    | "tools"
    | "contentBlocks"
    | "protocolUnknown"
    | "timeline"
    | "processEvents"
    | "notices"
    | "totalCostUsd"
    | "meta"
  >;

/** A stored message in the form in which a conversation lists it. */
export interface HistoryConversationItem extends Readonly<ConversationMessage> {
  readonly id: string;
  readonly role: "user" | "assistant";
  readonly content: string;
  /** ISO 8601. */
  readonly timestamp: string;
  readonly engineMessageId: string;
  readonly source: "opencode";
  readonly turnId?: string;
  /** On assistant items only. */
  readonly record?: HistoryTurnRecord;
}

export interface HistoryPageInput {
  /** The engine's messages in its order; `data` is read where there are no `items`. */
  readonly items?: unknown;
  readonly data?: unknown;
  readonly sessionId?: string | null;
  readonly projectId?: string | null;
  /** The engine's cursor to the page before this one. */
  readonly cursor?: string | null;
  readonly nextBefore?: string | null;
  readonly complete?: boolean;
  readonly before?: string | null;
  readonly total?: number;
}

export interface HistoryConversationPage {
  readonly ok: true;
  readonly source: "opencode";
  readonly sessionId: string | null;
  readonly projectId: string | null;
  readonly conversation: readonly HistoryConversationItem[];
  /** Counted before the assistant's messages of one turn are joined. */
  readonly total: number;
  readonly hasMore: boolean;
  readonly before: string | null;
  readonly nextBefore: string | null;
}
