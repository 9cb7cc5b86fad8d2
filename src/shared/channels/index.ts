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
  activeSessionId: string;
  agent: { ok: boolean; ready: boolean; error?: string };
  /** What to do before a message can be answered; null when all is there. */
  setupHint: string | null;
}

export type SendAnswer = IpcResult<{ turnId: string; sessionId: string }>;

export const assistantMembers = {
  getFullState: call<[], FullState>("state:full"),
  sendMessage: call<[text: string, files: unknown[] | undefined, sessionId: string], SendAnswer>(
    "assistant:input",
    (text, files, sessionId) => [{ text, files, sessionId }],
  ),
  interrupt: call<[sessionId: string], IpcResult>("assistant:interrupt", (sessionId) => [{ sessionId }]),
  onRuntimeEvents: push<RuntimeEventBatch>("assistant:runtime-events"),
};

/** All that the page can reach of the main process. */
export type AssistantClient = ClientOf<typeof assistantMembers>;
