import { isOver } from "../../../shared/calendar/index.ts";
import type { ListedTask } from "../../../shared/channels/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { client, t } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { loadNewestPage } from "../chrome/conversation-pages.ts";
import { whileShown } from "../chrome/switches.ts";
import { messageListOf, renderConversation } from "../view/index.ts";
import { arrangeScheduledDrafts } from "./draft-groups.ts";

/** What the card of a made task says while that stands. */
type DrawTask = (task: ListedTask) => { readonly heading: string; readonly rows: HTMLElement };

const drawings = new WeakMap<HTMLElement, DrawTask>();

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

/** From now on, the card shows how its task stands. */
export function followTask(card: HTMLElement, taskId: string, draw: DrawTask): void {
  card.dataset.taskId = taskId;
  drawings.set(card, draw);
  refreshTaskCards();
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
  const isDone = task !== undefined && isOver(task);
  const rests = !task || isDone || !task.enabled;
  if (task) card.toggleAttribute("data-reminds", task.reminds === true);
  const states = "reminds" in card.dataset ? REMINDER_STATES : TASK_STATES;
  // One that failed has reminded nobody.
  const over = task?.lastRun?.status === "succeeded" ? states.over : states.missed;
  const state = !task ? states.gone : isDone ? over : states.paused;
  const present = task && drawings.get(card)?.(task);
  const rows = card.querySelector<HTMLElement>(".scheduled-draft-rows");
  const presentRows = present?.rows ?? rows;
  const next = presentRows?.querySelector("[data-next-run]")?.parentElement;
  if (next) next.hidden = rests;
  // Text that the user has marked there stays marked.
  if (presentRows && !rows?.isEqualNode(presentRows)) rows?.replaceWith(presentRows);
  const title = card.querySelector("h3");
  if (title) title.textContent = rests ? t(state) : (present?.heading ?? title.textContent);
  const pill = card.querySelector<HTMLElement>(".scheduled-draft-pill");
  if (pill) pill.hidden = rests;
  const note = card.querySelector<HTMLElement>(".scheduled-draft-note");
  if (note) note.hidden = rests;
}
