import type { LooseRecord } from "../runtime-events/index.ts";
import type { ShownMessage } from "./conversations.ts";
import { call, plainOrEmpty } from "./member.ts";
import type { IpcResult } from "./result.ts";
import type { SendAnswer } from "./turns.ts";

/** The conversation and workspace for which a request acts. */
export interface TaskScope {
  sessionId?: string | null;
  projectId?: string | null;
}

export interface ScheduledTaskDraft {
  title: string;
  prompt: string;
  schedule: LooseRecord;
  scheduleText: string;
  /** ISO 8601, or null while nothing is due. */
  nextRunAt: string | null;
  permissionMode: string;
  sessionId: string;
  projectId: string;
}

export interface ScheduledTask {
  id: string;
  title: string;
  prompt: string;
  schedule: LooseRecord;
  scheduleText: string;
  enabled: boolean;
  status: string;
  nextRunAt: string | null;
  lastRun?: LooseRecord | null;
  [field: string]: unknown;
}

/** What a created task left in the card that offered it. */
export type CreatedTask = Pick<ScheduledTask, "id"> &
  Partial<Pick<ScheduledTask, "title" | "scheduleText" | "nextRunAt">>;

/** Offers a task in a conversation. It stands as `scheduledDraft` in the `meta` of the message that shows it. */
export interface ScheduledDraftCard {
  /** "rejecting" while the text is on its way to the agent as an ordinary message. */
  status: "pending" | "rejecting" | "rejected" | "created";
  source: string;
  originalText: string;
  draft: ScheduledTaskDraft;
  createdAt: string;
  updatedAt?: string;
  taskId?: string;
  task?: CreatedTask;
  rejectedAt?: string;
}

type ScopeError = "SESSION_ID_REQUIRED" | "NO_SESSION" | "SCOPE_MISMATCH";
type CardChoice = { sessionId: string; projectId?: string; messageId: string };

export const scheduledTaskMembers = {
  /** Null in a field lists all; a field left out means the active conversation's. */
  listScheduledTasks: call<[filter?: TaskScope], IpcResult<{ tasks: ScheduledTask[] }, ScopeError>>(
    "scheduled-tasks:list",
    plainOrEmpty,
  ),
  parseScheduledTaskDraft: call<
    [request?: TaskScope & { text: string }],
    IpcResult<{ draft: ScheduledTaskDraft; source: "model" | "local_fallback" }>
  >("scheduled-tasks:parse-draft", plainOrEmpty),
  createScheduledTask: call<
    [task?: Partial<Omit<ScheduledTaskDraft, keyof TaskScope>> & TaskScope & { enabled?: boolean }],
    IpcResult<{ task: ScheduledTask }>
  >("scheduled-tasks:create", plainOrEmpty),
  createScheduledTaskFromDraftMessage: call<
    [choice?: CardChoice],
    IpcResult<{ task: CreatedTask; conversation: ShownMessage[]; alreadyCreated?: true }>
  >("scheduled-tasks:create-from-draft-message", plainOrEmpty),
  /** Sends the text that the draft was made from as an ordinary message. */
  rejectScheduledTaskDraftMessage: call<
    [choice?: CardChoice],
    SendAnswer & { conversation?: ShownMessage[] }
  >("scheduled-tasks:reject-draft-message", plainOrEmpty),
  setScheduledTaskEnabled: call<
    [taskId: string, enabled: boolean, scope?: TaskScope],
    IpcResult<{ task: ScheduledTask }, ScopeError | "NOT_FOUND">
  >("scheduled-tasks:set-enabled", (taskId, enabled, scope) => [
    { taskId, enabled, sessionId: scope?.sessionId, projectId: scope?.projectId },
  ]),
  removeScheduledTask: call<
    [taskId: string, scope?: TaskScope],
    IpcResult<object, ScopeError | "NOT_FOUND" | "TASK_ACTIVE">
  >("scheduled-tasks:remove", (taskId, scope) => [
    { taskId, sessionId: scope?.sessionId, projectId: scope?.projectId },
  ]),
  runScheduledTaskNow: call<
    [taskId: string, scope?: TaskScope],
    IpcResult<{ queued: true; run: LooseRecord }>
  >("scheduled-tasks:run-now", (taskId, scope) => [
    { taskId, sessionId: scope?.sessionId, projectId: scope?.projectId },
  ]),
};
