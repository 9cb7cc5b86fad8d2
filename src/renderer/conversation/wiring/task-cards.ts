import type { ListedTask } from "../../../shared/channels/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { client, t } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { loadNewestPage } from "../chrome/conversation-pages.ts";
import { whileShown } from "../chrome/switches.ts";
import { messageListOf, renderConversation, scheduleInWords, timeInWords } from "../view/index.ts";
import { arrangeScheduledDrafts } from "./draft-groups.ts";

let isAsked = false;
let isFollowing = false;

/** The end of a run may be the end of its task, and in a turn the agent may have taken an open card back. */
export function followTaskCards(): void {
  if (isFollowing) return;
  isFollowing = true;
  runtimeStore.onTurnEnd(async ({ sessionId }) => {
    refreshTaskCards();
    if (!messageListOf(sessionId)?.querySelector(".scheduled-draft-actions button")) return;
    await loadNewestPage(sessionId, whileShown(sessionId));
    renderConversation(sessionId);
  });
}

/** Brings the cards of made tasks in line with how these stand: one may have been paused, changed or removed since. */
export function refreshTaskCards(): void {
  if (isAsked) return;
  isAsked = true;
  // After the messages that are drawn together, which need one answer.
  setTimeout(async () => {
    isAsked = false;
    const cards = document.querySelectorAll<HTMLElement>(".scheduled-draft-chat-card[data-task-id]");
    if (cards.length === 0) return;
    const answer = await client.listScheduledTasks({ sessionId: null, projectId: null }).catch(() => null);
    if (!answer?.ok) return;
    const tasks = new Map(answer.tasks.map((task) => [task.id, task]));
    for (const card of cards) showStanding(card, tasks.get(card.dataset.taskId ?? ""));
    for (const list of distinct([...cards].map((card) => card.closest<HTMLElement>(".messages"))))
      if (list) arrangeScheduledDrafts(list);
  });
}

const TASK_STATES = {
  gone: "scheduled.cardGone",
  over: "scheduled.cardOver",
  missed: "scheduled.cardOver",
  paused: "scheduled.cardPaused",
};
const REMINDER_STATES: typeof TASK_STATES = {
  gone: "reminder.gone",
  over: "reminder.over",
  missed: "reminder.missed",
  paused: "reminder.paused",
};

function showStanding(card: HTMLElement, task: ListedTask | undefined): void {
  const isOver = task?.schedule.type === "once" && (task.lastRunAt ?? "") >= task.schedule.at;
  const rests = !task || isOver || !task.enabled;
  const states = "reminds" in card.dataset ? REMINDER_STATES : TASK_STATES;
  // One that failed has reminded nobody.
  const over = task?.lastRun?.status === "succeeded" ? states.over : states.missed;
  const state = !task ? states.gone : isOver ? over : states.paused;
  const title = card.querySelector("h3");
  const pill = card.querySelector(".scheduled-draft-pill");
  const next = card.querySelector<HTMLElement>("[data-next-run]");
  if (title) {
    title.dataset.done ??= title.textContent;
    title.textContent = rests ? t(state) : title.dataset.done;
  }
  if (pill instanceof HTMLElement) pill.hidden = rests;
  const note = card.querySelector<HTMLElement>(".scheduled-draft-note");
  if (note) note.hidden = rests;
  const when = card.querySelector<HTMLElement>("[data-when]");
  if (when && task) when.textContent = scheduleInWords(task);
  if (next) next.textContent = timeInWords(task?.nextRunAt);
  if (next?.parentElement) next.parentElement.hidden = rests;
}
