import type { ConversationMessage } from "../../../shared/records/index.ts";
import { el, t } from "../../base/index.ts";
import {
  messageListOf,
  type ScheduledDraftPreview,
  scheduledDraftPreviewModel,
  timeInWords,
} from "../view/index.ts";
import { createScheduledDraftFromMessage, rejectScheduledDraftFromMessage } from "./draft-actions.ts";
import { followTaskCards, refreshTaskCards } from "./task-cards.ts";

/** Puts the card of a proposed schedule into its conversation, at the end or before an element. */
export function appendScheduledDraftArticle(
  sessionId: string,
  message: ConversationMessage,
  before: Element | null,
  key: string,
): void {
  const list = messageListOf(sessionId);
  if (!list) return;
  const preview = scheduledDraftPreviewModel(message);
  const article = el("article", "assistant-turn-article scheduled-draft-article", {
    "data-message-id": preview.messageId,
    "data-message-key": key,
  });
  const card = el("div", "scheduled-draft-chat-card");
  const { action, created, taskId } = preview;
  if (created && action !== "remove") {
    card.dataset.taskId = taskId;
    refreshTaskCards();
  }
  followTaskCards();
  card.append(
    labelled("h3", "scheduled-draft-title", titleOf(preview)),
    buildRows(preview),
    ...(action === "remove" || preview.rejected || preview.replaced
      ? []
      : [labelled("p", "scheduled-draft-note", "scheduled.whileOpen")]),
    buildActions(sessionId, preview),
  );
  article.append(card);
  list.insertBefore(article, before?.parentElement === list ? before : null);
}

const labelled = <Tag extends "h3" | "p" | "span" | "strong" | "button">(
  tag: Tag,
  className: string,
  key: string,
) => el(tag, className, { textContent: t(key) });

const TITLES = {
  create: { open: "scheduled.cardTitle", done: "scheduled.cardCreatedTitle", act: "scheduled.cardCreate" },
  change: {
    open: "scheduled.cardChangeTitle",
    done: "scheduled.cardChangedTitle",
    act: "scheduled.cardChange",
  },
  remove: {
    open: "scheduled.cardRemoveTitle",
    done: "scheduled.cardRemovedTitle",
    act: "scheduled.cardRemove",
  },
};

function titleOf({ action, created, rejected, isAgents }: ScheduledDraftPreview): string {
  if (created) return TITLES[action].done;
  if (rejected) return isAgents ? "scheduled.cardDismissedTitle" : "scheduled.cardRejectedTitle";
  return TITLES[action].open;
}

function buildRows({ action, title, prompt, scheduleText, nextRunAt }: ScheduledDraftPreview): HTMLElement {
  const rows = el("div", "scheduled-draft-rows");
  const add = (label: string, value: HTMLElement) => {
    const row = el("div", "scheduled-draft-row");
    row.append(labelled("span", "scheduled-draft-label", label), value);
    if (value.textContent) rows.append(row);
  };
  const own = (textContent: string) => el("strong", "", { dir: "auto", textContent });
  add("scheduled.previewTitle", title ? own(title) : labelled("strong", "", "scheduled.untitled"));
  if (prompt !== title) add("scheduled.previewPrompt", own(prompt));
  const when = own(scheduleText);
  when.dataset.when = "";
  add("scheduled.previewSchedule", when);
  const next = own(timeInWords(nextRunAt));
  next.dataset.nextRun = "";
  if (action !== "remove") add("scheduled.previewNextRun", next);
  // A task stays in its own conversation, wherever it is changed.
  if (action === "create")
    add("scheduled.previewScope", labelled("strong", "", "scheduled.previewScopeValue"));
  return rows;
}

function buildActions(sessionId: string, preview: ScheduledDraftPreview): HTMLElement {
  const actions = el("div", "scheduled-draft-actions");
  const { action, created, rejected, replaced, isAgents, messageId } = preview;
  const done = action === "create" ? "scheduled.created" : TITLES[action].done;
  if (replaced) {
    actions.append(labelled("span", "scheduled-draft-pill", "scheduled.cardReplaced"));
    return actions;
  }
  if (created || rejected) {
    const undone = action === "create" ? "scheduled.cardRejected" : "scheduled.cardDismissedTitle";
    actions.append(labelled("span", "scheduled-draft-pill", created ? done : undone));
    return actions;
  }
  const add = (className: string, key: string, act: typeof createScheduledDraftFromMessage) => {
    const button = labelled("button", className, key);
    button.type = "button";
    button.addEventListener("click", () => void act({ sessionId, messageId, button, done }));
    actions.append(button);
  };
  add("btn btn-main button-primary", TITLES[action].act, createScheduledDraftFromMessage);
  const decline = isAgents ? "scheduled.cardDismiss" : "scheduled.cardReject";
  add("btn button-secondary", decline, rejectScheduledDraftFromMessage);
  return actions;
}
