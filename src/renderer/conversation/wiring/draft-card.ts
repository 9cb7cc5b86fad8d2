import type { ConversationMessage } from "../../../shared/records/index.ts";
import { el, t } from "../../base/index.ts";
import {
  formatScheduledTime,
  messageListOf,
  type ScheduledDraftPreview,
  scheduledDraftPreviewModel,
} from "../view/index.ts";
import { createScheduledDraftFromMessage, rejectScheduledDraftFromMessage } from "./draft-actions.ts";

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
  card.append(
    labelled("h3", "scheduled-draft-title", titleOf(preview)),
    buildRows(preview),
    buildActions(sessionId, preview),
  );
  article.append(card);
  list.insertBefore(article, before?.parentElement === list ? before : null);
}

const labelled = <Tag extends "h3" | "span" | "strong" | "button">(
  tag: Tag,
  className: string,
  key: string,
) => el(tag, className, { textContent: t(key) });

function titleOf({ created, rejected }: ScheduledDraftPreview): string {
  if (created) return "scheduled.cardCreatedTitle";
  return rejected ? "scheduled.cardRejectedTitle" : "scheduled.cardTitle";
}

function buildRows({ title, prompt, scheduleText, nextRunAt }: ScheduledDraftPreview): HTMLElement {
  const rows = el("div", "scheduled-draft-rows");
  const add = (label: string, value: HTMLElement) => {
    const row = el("div", "scheduled-draft-row");
    row.append(labelled("span", "scheduled-draft-label", label), value);
    if (value.textContent) rows.append(row);
  };
  const own = (textContent: string) => el("strong", "", { dir: "auto", textContent });
  add("scheduled.previewTitle", title ? own(title) : labelled("strong", "", "scheduled.untitled"));
  if (prompt !== title) add("scheduled.previewPrompt", own(prompt));
  add("scheduled.previewSchedule", own(scheduleText));
  add("scheduled.previewNextRun", own(formatScheduledTime(nextRunAt)));
  add("scheduled.previewScope", labelled("strong", "", "scheduled.previewScopeValue"));
  return rows;
}

function buildActions(sessionId: string, preview: ScheduledDraftPreview): HTMLElement {
  const actions = el("div", "scheduled-draft-actions");
  const { created, rejected, messageId } = preview;
  if (created || rejected) {
    actions.append(
      labelled("span", "scheduled-draft-pill", created ? "scheduled.created" : "scheduled.cardRejected"),
    );
    return actions;
  }
  const add = (className: string, key: string, act: typeof createScheduledDraftFromMessage) => {
    const button = labelled("button", className, key);
    button.type = "button";
    button.addEventListener("click", () => void act({ sessionId, messageId, button }));
    actions.append(button);
  };
  add("btn btn-main button-primary", "scheduled.cardCreate", createScheduledDraftFromMessage);
  add("btn button-secondary", "scheduled.cardReject", rejectScheduledDraftFromMessage);
  return actions;
}
