/*
 * Answers the page's requests about scheduled tasks and the draft cards that offer them. Most
 * handlers are wrapped in `inScope` or `forTask`, which settle the conversation and its workspace
 * before the task manager is called. `inScope` insists on a conversation that exists; `forTask`
 * lets a request through when its conversation is gone. Without a scheduler the wrapped handlers
 * answer SCHEDULER_UNAVAILABLE instead of throwing.
 */
import { z } from "zod";
import { assistantMembers, type Refusal } from "../../shared/channels/index.ts";
import type { ScheduledTaskManager } from "../schedules/index.ts";
import type { ChannelContext } from "./context.ts";
import { countOpenCards, createFromCard, rejectCard } from "./scheduled-draft-cards.ts";
import { fields, flag, record, serve, text, unread } from "./serve.ts";
import type { ScheduleDrafts } from "./turns.ts";

export interface ScheduleChannelContext extends ChannelContext {
  /** Null when its database could not be opened. */
  readonly scheduler: ScheduledTaskManager | null;
  readonly scheduleDrafts: ScheduleDrafts;
}

type Scope = { readonly sessionId: string; readonly projectId: string };

const UNAVAILABLE: Refusal<"SCHEDULER_UNAVAILABLE"> = { ok: false, error: "SCHEDULER_UNAVAILABLE" };

const scope = { sessionId: text, projectId: text };
/**
 * Three cases, told apart in `listScheduledTasks`: null asks for all, a missing value for the
 * current one, and a text for the one it names.
 */
const anyOrOne = z.string().nullish();
/**
 * The `unread` fields are declared because `serve` compares names when it is compiled: a field
 * that the page sends and the schema lacks would not pass the type check.
 */
const newTask = fields({
  ...scope,
  ...{ title: text, prompt: text, schedule: z.unknown().optional(), scheduleText: text },
  ...{
    reminds: z.boolean().optional(),
    enabled: z.boolean().optional(),
    nextRunAt: unread,
    permissionMode: unread,
  },
});

export function registerScheduledTaskHandlers(context: ScheduleChannelContext): void {
  const {
    shell: { channels },
    sessions,
    scheduler,
  } = context;

  /** Runs `act` for the conversation that the request names, and the workspace that this lies in. */
  const inScope =
    <Request extends Scope, Answer>(act: (request: Request, manager: ScheduledTaskManager) => Answer) =>
    (request: Request) => {
      if (!scheduler) return UNAVAILABLE;
      if (!request.sessionId.trim()) return { ok: false, error: "SESSION_ID_REQUIRED" } as const;
      const session = sessions.findById(request.sessionId.trim());
      if (!session) return { ok: false, error: "NO_SESSION" } as const;
      // An empty workspace means the conversation's own. For a conversation in "p", both "" and
      // "p" pass, and "q" is a mismatch.
      if ((request.projectId.trim() || session.projectId) !== session.projectId)
        return { ok: false, error: "SCOPE_MISMATCH" } as const;
      // The ids of the conversation found replace those sent, so `act` gets neither padded nor
      // empty ones from the page.
      return act({ ...request, sessionId: session.id, projectId: session.projectId }, scheduler);
    };

  /** The conversation need not be there any more: its tasks can still be paused and removed. */
  const forTask =
    <Request extends Scope, Answer>(act: (request: Request, manager: ScheduledTaskManager) => Answer) =>
    (request: Request) =>
      scheduler && request.sessionId && !sessions.findById(request.sessionId)
        ? act(request, scheduler)
        : inScope(act)(request);

  // The tasks follow the whole filter, but waiting cards are counted by workspace alone, also when
  // the list is narrowed to one conversation.
  const listed = (manager: ScheduledTaskManager, filter: Partial<Scope>) => ({
    ok: true as const,
    tasks: manager.list(filter),
    resting: manager.countResting(filter),
    waiting: countOpenCards(sessions, manager, filter.projectId),
  });
  serve(channels, assistantMembers.listScheduledTasks, [
    fields({ sessionId: anyOrOne, projectId: anyOrOne }),
  ]).with(({ sessionId, projectId }) => {
    // Null falls back to the open conversation as well, since `inScope` needs one to check. That
    // null was sent is read again from `sessionId` further down.
    const named = { sessionId: sessionId || sessions.activeSessionId || "", projectId: projectId ?? "" };
    // With no conversation open there are still tasks to pause and to remove.
    if (scheduler && sessionId === null && !named.sessionId)
      return listed(scheduler, { projectId: named.projectId });
    return inScope((own, manager) => {
      // An empty text leaves that side unfiltered. With "s" open in workspace "p", a null
      // `sessionId` and no `projectId` give `{ sessionId: "", projectId: "p" }`: all tasks of that
      // workspace.
      const filter = {
        sessionId: sessionId === null ? "" : own.sessionId,
        projectId: projectId === null ? "" : own.projectId,
      };
      return listed(manager, filter);
    })(named);
  });
  serve(channels, assistantMembers.parseScheduledTaskDraft, [
    fields({ ...scope, text, taskId: z.string().optional() }),
  ]).with(
    inScope(({ taskId, ...request }, manager) => {
      // Searched without a filter, so a task of another conversation is found too. Without a
      // `taskId`, or with an unknown one, `task` is undefined.
      const task = manager.list({}).find(({ id }) => id === taskId);
      return context.scheduleDrafts.parseDraftSmart({ ...request, task });
    }),
  );
  serve(channels, assistantMembers.createScheduledTask, [newTask]).with(
    inScope((request, manager) => manager.create(request)),
  );

  const card = fields({ ...scope, messageId: text });
  serve(channels, assistantMembers.createScheduledTaskFromDraftMessage, [card]).with(
    inScope((request, manager) => createFromCard(sessions, manager, request)),
  );
  // Takes the whole context, because declining a card may send its text as a message and needs
  // `turns` for that.
  serve(channels, assistantMembers.rejectScheduledTaskDraftMessage, [card]).with(
    inScope((request) => rejectCard(context, request)),
  );

  const task = { ...scope, taskId: text };
  // The request itself goes along as the third argument and names the scope. A confirmed card
  // passes `{}` there instead, as its task may belong to another conversation.
  serve(channels, assistantMembers.changeScheduledTask, [fields({ ...task, draft: record })]).with(
    forTask((request, manager) => manager.change(request.taskId, request.draft, request)),
  );
  serve(channels, assistantMembers.setScheduledTaskEnabled, [fields({ ...task, enabled: flag })]).with(
    forTask((request, manager) => manager.setEnabled(request.taskId, request.enabled, request)),
  );
  serve(channels, assistantMembers.removeScheduledTask, [fields(task)]).with(
    forTask((request, manager) => manager.remove(request.taskId, request)),
  );
  // Takes two plain texts instead of a record and looks up no conversation, so it checks for the
  // scheduler itself.
  serve(channels, assistantMembers.noteReminderShown, [text, text]).with((sessionId, turnId) => {
    if (!scheduler) return UNAVAILABLE;
    scheduler.noteShown(sessionId, turnId);
    return { ok: true };
  });
  serve(channels, assistantMembers.runScheduledTaskNow, [fields(task)]).with(
    forTask((request, manager) => manager.runNow(request.taskId, request)),
  );
}
