import type {
  ConversationMessage,
  CreatedTask,
  ScheduledTask,
  ScheduledTaskDraft,
  ScheduledTaskRun,
} from "../records/index.ts";
import { call, callPacked, inOrder, plainOrEmpty } from "./member.ts";
import type { IpcResult } from "./result.ts";
import type { SendAnswer } from "./turns.ts";

/** The conversation and workspace for which a request acts. */
export interface TaskScope {
  sessionId?: string | null;
  projectId?: string | null;
}

export type ListedTask = ScheduledTask & {
  lastRun: ScheduledTaskRun | null;
  /** False once it was deleted: the task then never runs again. */
  hasConversation: boolean;
  /** Who does it. Empty for the assistant as itself. */
  characterName: string;
};

/** Tasks that wait until their owner is back. */
export type RestingTasks = {
  /** Made while nobody was signed in. */
  ofDevice: number;
  ofAccounts: number;
};

/** Cards of a conversation that offer tasks or changes, and that nobody has answered. */
export type WaitingCards = { sessionId: string; projectId: string; count: number };

type ScopeError = "SCHEDULER_UNAVAILABLE" | "SESSION_ID_REQUIRED" | "NO_SESSION" | "SCOPE_MISMATCH";
type CardChoice = { sessionId: string; projectId?: string; messageId: string };

export const scheduledTaskMembers = {
  /** Null in a field lists all; a field left out means the active conversation's. */
  listScheduledTasks: call<
    [filter?: TaskScope],
    IpcResult<{ tasks: ListedTask[]; resting: RestingTasks; waiting: WaitingCards[] }, ScopeError>
  >("scheduled-tasks:list", plainOrEmpty),
  /** With a `taskId`, the text changes that task. */
  parseScheduledTaskDraft: call<
    [request?: TaskScope & { text: string; taskId?: string | undefined }],
    IpcResult<{ draft: ScheduledTaskDraft; source: "model" | "local_fallback" }>
  >("scheduled-tasks:parse-draft", plainOrEmpty),
  createScheduledTask: call<
    [task?: Partial<Omit<ScheduledTaskDraft, keyof TaskScope>> & TaskScope & { enabled?: boolean }],
    IpcResult<{ task: ScheduledTask }>
  >("scheduled-tasks:create", plainOrEmpty),
  changeScheduledTask: call<
    [change?: TaskScope & { taskId: string; draft: ScheduledTaskDraft }],
    IpcResult<{ task: ScheduledTask }>
  >("scheduled-tasks:change", plainOrEmpty),
  createScheduledTaskFromDraftMessage: call<
    [choice?: CardChoice],
    IpcResult<{ task: CreatedTask; conversation: ConversationMessage[]; alreadyCreated?: true }>
  >("scheduled-tasks:create-from-draft-message", plainOrEmpty),
  /** Sends the text that the draft was made from as an ordinary message; a card of the agent's is only put aside. */
  rejectScheduledTaskDraftMessage: call<
    [choice?: CardChoice],
    (SendAnswer | { ok: true }) & { conversation?: ConversationMessage[] }
  >("scheduled-tasks:reject-draft-message", plainOrEmpty),
  setScheduledTaskEnabled: callPacked<
    [taskId: string, enabled: boolean, scope?: TaskScope],
    IpcResult<{ task: ScheduledTask }, ScopeError | "NOT_FOUND">
  >("scheduled-tasks:set-enabled").as((taskId, enabled, scope) => [
    { taskId, enabled, sessionId: scope?.sessionId, projectId: scope?.projectId },
  ]),
  removeScheduledTask: callPacked<
    [taskId: string, scope?: TaskScope],
    IpcResult<object, ScopeError | "NOT_FOUND" | "TASK_ACTIVE">
  >("scheduled-tasks:remove").as((taskId, scope) => [
    { taskId, sessionId: scope?.sessionId, projectId: scope?.projectId },
  ]),
  /** The window has shown a reminder, whose run has this turn. */
  noteReminderShown: call<[sessionId: string, turnId: string], IpcResult<object, "SCHEDULER_UNAVAILABLE">>(
    "scheduled-tasks:reminder-shown",
    inOrder,
  ),
  runScheduledTaskNow: callPacked<
    [taskId: string, scope?: TaskScope],
    IpcResult<{ queued: true; run: ScheduledTaskRun }>
  >("scheduled-tasks:run-now").as((taskId, scope) => [
    { taskId, sessionId: scope?.sessionId, projectId: scope?.projectId },
  ]),
};
