import { describeSchedule, withoutCondition } from "../../../shared/calendar/index.ts";
import { assistantMembers } from "../../../shared/channels/index.ts";
import { readTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ScheduledDraftCard, TaskHome } from "../../../shared/records/index.ts";
import { offersReminder, taskIdOfCard } from "../../../shared/turn/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import {
  type ChannelContext,
  confirmReminders,
  publish,
  registerScheduledTaskHandlers,
  type ScheduleDrafts,
} from "../../channels/index.ts";
import { scheduledTasksDbPath, scheduledTasksPath } from "../../config/index.ts";
import { resolveCurrentPrincipal } from "../../identity/index.ts";
import { askModel } from "../../models/index.ts";
import {
  cardOfProposal,
  createProposalObserver,
  createReplyObserver,
  draftByModel,
  looksLikeScheduledTaskIntent,
  parseDraftSmart,
  ScheduledTaskManager,
  taskOfWithdrawal,
} from "../../schedules/index.ts";
import { ScheduledTaskStore } from "../../store/index.ts";
import type { ScheduleServices, Turns } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { EvidenceArea } from "./evidence.ts";
import type { ModelsArea } from "./models.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";
import type { TurnsArea } from "./turns.ts";

export interface SchedulesArea {
  /** Null when its database could not be opened: the application then runs without it. */
  readonly scheduler: ScheduledTaskManager | null;
  readonly schedules: ScheduleServices;
  readonly scheduleDrafts: ScheduleDrafts;
  connectSchedules(turns: Turns): void;
}

/** An open card that stands further up is forgotten. */
const CARDS_LOOKED_AT = 60;

const nothing = () => undefined;
const NO_SCHEDULER: ScheduledTaskManager["forTurns"] = {
  canStartRun: () => "unknown",
  markRunStarted: nothing,
  completeRunById: nothing,
  completeQueuedRun: nothing,
  tasksChangedFor: () => [],
  describeComing: () => "",
};

/** Comes before the turns, and so stops after them: their last ends are still recorded. */
export function wireSchedules(
  app: Application & ProjectsArea & SessionsArea & ServiceArea & ModelsArea & EvidenceArea,
): SchedulesArea {
  const { lifeCycle, sessions, projects, models, evidence } = app;
  let standing: Turns | undefined;
  const turns = () => {
    if (!standing) throw new Error("The scheduler asked for the turns before they were wired.");
    return standing;
  };
  const store = openStore();
  const resolvePrincipal = () => resolveCurrentPrincipal(app.identity);
  const services = { sessions, projects, evidence, turns, resolvePrincipal, now: Date.now };
  const scheduler: ScheduledTaskManager | null =
    store &&
    new ScheduledTaskManager(store, {
      ...services,
      confirmReminders: (card) => scheduler && confirmReminders(sessions, scheduler, card),
    });
  lifeCycle.onStop("scheduled tasks", () => store?.close());

  const draftServices: Parameters<typeof parseDraftSmart>[0] = {
    now: Date.now,
    async askModel(sessionId, question) {
      await models.openKeys();
      return askModel(models.environmentOf(sessionId), question);
    },
  };
  return {
    scheduler,
    schedules: {
      ...(scheduler?.forTurns ?? NO_SCHEDULER),
      async cardFor(message) {
        const drafted = await draftByModel(draftServices, message);
        if (!drafted.ok) return null;
        const { source, draft } = drafted;
        // The engine names conversations, and never sees this message.
        sessions.nameUnnamed(message.sessionId, draft.title);
        const createdAt = new Date().toISOString();
        return { status: "pending", source, originalText: message.text, draft, createdAt };
      },
    },
    scheduleDrafts: {
      looksLikeScheduledTaskIntent: (...message) =>
        scheduler !== null && looksLikeScheduledTaskIntent(...message),
      parseDraftSmart: (request) => parseDraftSmart(draftServices, request),
    },
    connectSchedules(built) {
      standing = built;
    },
  };
}

/** Comes after the turns, which it sends its runs to. */
export function wireScheduledRuns(
  app: Application & ChannelContext & EvidenceArea & ServiceArea & SchedulesArea & TurnsArea,
): void {
  const { shell, lifeCycle, scheduler, sessions, turns } = app;
  app.connectSchedules(app.turns);
  registerScheduledTaskHandlers(app);
  if (!scheduler) return;
  const tellSpeaker = (sessionId: string) =>
    publish(shell.channels, assistantMembers.onSpeakerSettled, { sessionId });
  app.eventBus.addObserver(createReplyObserver({ ...app, tellSpeaker }));
  const openCards = (sessionId: string, taskId: string) =>
    sessions
      .getConversationPage(sessionId, { limit: CARDS_LOOKED_AT, isReadOnly: true })
      .conversation.flatMap(({ id = "", meta }) => {
        const card = meta?.scheduledDraft;
        return card?.status === "pending" && taskIdOfCard(id, card) === taskId ? [{ id, card }] : [];
      });
  const close = (sessionId: string, taskId: string, status: "withdrawn" | "replaced") => {
    for (const { id, card } of openCards(sessionId, taskId))
      sessions.updateMessageMeta(sessionId, id, (meta) => ({
        ...meta,
        scheduledDraft: { ...card, status, updatedAt: new Date().toISOString() },
      }));
  };
  /** Of each conversation and task, the card that is on its way. It waits for the end of the turn that has put it up. */
  const waiting = new Map<string, { readonly card: ScheduledDraftCard; itemId?: string }>();
  const keyOf = (sessionId: string, taskId: string) => `${sessionId} ${taskId}`;
  /** Nobody has seen such a card yet, so it just does not come. */
  const takeBack = (sessionId: string, taskId: string) => {
    const key = keyOf(sessionId, taskId);
    const { card, itemId } = waiting.get(key) ?? {};
    waiting.delete(key);
    // One that is not in the queue yet comes, and is closed by the next.
    return itemId === undefined || turns.cancelQueuedMessage(sessionId, itemId).ok ? card : undefined;
  };
  const putUp = createProposalObserver((sessionId, proposal) => {
    const withdrawn = taskOfWithdrawal(proposal);
    if (withdrawn) {
      if (!takeBack(sessionId, withdrawn)) close(sessionId, withdrawn, "withdrawn");
      return;
    }
    const { projectId = "" } = sessions.findById(sessionId) ?? {};
    const scope = {
      ...{ sessionId, projectId },
      findTask: (taskId: string) => scheduler.list({}).find(({ id }) => id === taskId),
      doerOf: (home: TaskHome) => scheduler.doerOf(home),
      otherDoerOf: (home: TaskHome) => scheduler.otherDoerOf(home, sessionId),
      formerWords: (taskId: string) => scheduler.formerWords(taskId, sessionId),
      takeOpenCard: (taskId: string) =>
        takeBack(sessionId, taskId) ?? openCards(sessionId, taskId).at(-1)?.card,
    };
    const scheduledDraft = cardOfProposal(proposal, scope, Date.now());
    if (!scheduledDraft) return;
    const { change, draft } = scheduledDraft;
    const title = change?.isPrivate ? describeSchedule(withoutCondition(draft.schedule)) : draft.title;
    const onItsWay: { card: ScheduledDraftCard; itemId?: string } = { card: scheduledDraft };
    const taskId = change?.taskId ?? scheduledDraft.taskId;
    if (taskId) waiting.set(keyOf(sessionId, taskId), onItsWay);
    // It waits for the end of the turn in which the agent put it up, and so stands below the answer.
    turns
      .completeLocalAssistantTurn(sessionId, title, [], {
        ...{ recordUser: false, assistant: `Please confirm: ${title}`, scheduledDraft },
      })
      .then((sent) => {
        if ("itemId" in sent && typeof sent.itemId === "string") onItsWay.itemId = sent.itemId;
      })
      .catch((error) => getLogger("scheduled-tasks").warn("card not put up: %s", errorMessage(error)));
  });
  app.eventBus.addObserver(putUp);
  // The user has changed their mind about what an older card of the task offers. The new one is not stored yet.
  app.eventBus.addObserver((sessionId, events) => {
    for (const { type, payload } of events) {
      const card = type === "assistant.final" && payload.scheduledDraft;
      const taskId = card && (card.change?.taskId ?? card.taskId);
      if (!taskId) continue;
      waiting.delete(keyOf(sessionId, taskId));
      close(sessionId, taskId, "replaced");
    }
  });
  // By then the card is stored.
  app.eventBus.addObserver((sessionId, events) => {
    for (const { type, payload } of events) {
      const card = type === "turn.completed" && payload.scheduledDraft;
      if (card && payload.messageId) scheduler.followCard({ sessionId, messageId: payload.messageId });
      const dueAt = card && offersReminder(card) && card.draft.nextRunAt;
      if (dueAt) scheduler.followReminderCard({ sessionId, dueAt });
    }
  });
  app.eventBus.addObserver((sessionId, events) => {
    for (const { type, payload } of events)
      if (type === "user.committed" && !readTaskPrompt(payload.text)) scheduler.userWrote(sessionId);
  });
  app.service.onPrincipalChange(() => scheduler.handlePrincipalChange());
  lifeCycle.when("wired", "earlier scheduled tasks", () => scheduler.importLegacy(scheduledTasksPath()));
  lifeCycle.when("windowOpen", "schedules", () => scheduler.start());
  lifeCycle.onStop("schedules", () => scheduler.stop());
  lifeCycle.onStop(
    "schedules after sleep",
    shell.power.onResume(() => scheduler.tick()),
  );
}

function openStore(): ScheduledTaskStore | null {
  try {
    return new ScheduledTaskStore(scheduledTasksDbPath());
  } catch (error) {
    getLogger("scheduled-tasks").error("no schedule runs until the next start: %s", errorMessage(error));
    return null;
  }
}
