import type { LooseRecord } from "../values/index.ts";
import type { PermissionRequest, QuestionRequest } from "./user-requests.ts";

/** One tool call as far as it is known. Input, metadata and result are the model's and the tool's own. */
export type ToolRecord = {
  id: string;
  name?: string;
  input?: LooseRecord;
  /** Input as it streamed in, when it came in pieces. */
  partialJson?: string;
  metadata?: LooseRecord;
  title?: string;
  /** "running" until the engine reports the end: "done", "failed" or a word of the engine. */
  status?: string;
  result?: unknown;
  isError?: boolean;
  parentToolUseId?: string | null;
  startedAt?: number | null;
  endedAt?: number | null;
  durationMs?: number | null;
};

/** What one sub-agent is at. It is known by the engine session that it runs in. */
export type SubagentRecord = {
  sessionId: string;
  /** The tool call that started it. */
  parentToolId?: string;
  label?: string;
  description?: string;
  status?: string;
  metadata?: LooseRecord;
  currentToolId?: string;
  /** Its latest calls. */
  tools?: ToolRecord[];
  textPreview?: string;
  textFull?: string;
  thinkingPreview?: string;
  phase?: string;
  phaseDetail?: string;
  stats?: Partial<
    Record<
      "totalTools" | "runningTools" | "doneTools" | "failedTools" | "nestedTasks" | "pendingPrompts",
      number
    >
  >;
  /** The last error of its engine session. */
  lastError?: { message: string; ts: number };
  pendingPermissions?: Partial<PermissionRequest>[];
  pendingQuestions?: Partial<QuestionRequest>[];
  startedAt?: number;
  updatedAt?: number;
};

export type TokenUsage = {
  input_tokens: number;
  output_tokens: number;
  cache_read_input_tokens: number;
  cache_creation_input_tokens: number;
};

/** What a sub-agent did, in short: one entry of a "subagent.event" draft. */
export type SubagentEventItem = { readonly ts: number } & (
  | ({
      readonly kind: "tool";
      readonly id: string;
      readonly metadata: LooseRecord;
      readonly title: string;
    } & (
      | { readonly status: "running"; readonly name: string; readonly input: LooseRecord }
      | { readonly status: "done" | "failed"; readonly result: unknown }
    ))
  | { readonly kind: "text" | "thinking"; readonly text: string }
  | { readonly kind: "usage"; readonly usage: TokenUsage }
  | {
      readonly kind: "permission";
      readonly status: "auto_allowed" | "auto_denied" | "requested";
      readonly requestId: string;
      readonly rawRequestId: string;
      readonly toolName: string;
    }
  | {
      readonly kind: "question";
      readonly status: "requested";
      readonly requestId: string;
      readonly rawRequestId: string;
    }
  | {
      readonly kind: "permission" | "question";
      readonly status: "resolved";
      readonly requestId: string;
      readonly rawRequestId: string;
    }
  | { readonly kind: "error"; readonly message: string }
);

/** A background job that still worked when its turn ended. */
export type ProcessJob = {
  readonly jobId: string;
  readonly status: string;
  readonly phase: string;
  readonly progress: Readonly<Record<string, unknown>> | null;
  readonly outputFiles: readonly string[];
};
