import { type ClientOf, call, type IpcResult, push } from "./member.ts";

export * from "./member.ts";

export interface RuntimeEventRecord {
  id: string;
  type: string;
  sessionId: string;
  turnId: string | null;
  seq: number;
  ts: number;
  payload: Record<string, unknown>;
}

export interface RuntimeEventBatch {
  sessionId: string;
  batchSeq: number;
  events: RuntimeEventRecord[];
}

export interface FullState {
  activeSessionId: string | null;
  agent: { ok: boolean; ready: boolean; error?: string };
  /** What to do before a message can be answered; null when all is there. */
  setupHint: string | null;
  /** Whether the active conversation is being answered. */
  busy: boolean;
}

/** A stored message as far as the page shows it. */
export interface ShownMessage {
  id?: string;
  role?: string;
  content?: unknown;
  failed?: boolean;
}

export interface StartupHealth {
  issues: { id: string; message: string }[];
}

export type ConversationAnswer = IpcResult<{ conversation: ShownMessage[]; hasMore: boolean }>;

export type SendAnswer = IpcResult<{ turnId: string; sessionId: string }>;

export const assistantMembers = {
  getFullState: call<[], FullState>("state:full"),
  sendMessage: call<[text: string, files: unknown[] | undefined, sessionId: string], SendAnswer>(
    "assistant:input",
    (text, files, sessionId) => [{ text, files, sessionId }],
  ),
  getSessionConversation: call<
    [sessionId: string, options?: { limit?: number; before?: number; preferLocal?: boolean }],
    ConversationAnswer
  >("session:get-conversation", (sessionId, options) => [{ sessionId, ...options }]),
  interrupt: call<[sessionId: string], IpcResult>("assistant:interrupt", (sessionId) => [{ sessionId }]),
  onRuntimeEvents: push<RuntimeEventBatch>("assistant:runtime-events"),
  onStartupHealth: push<StartupHealth>("app:startup-health"),
};

/** All that the page can reach of the main process. */
export type AssistantClient = ClientOf<typeof assistantMembers>;
