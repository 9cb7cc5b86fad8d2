import type { ConversationMessage } from "../../../shared/records/index.ts";
import { el, t } from "../../base/index.ts";
import { pageParts, type ScheduledDraftAction } from "../page-parts.ts";
import {
  formatScheduledDraftDateTime,
  messageListOf,
  type ScheduledDraftPreview,
  scheduledDraftPreviewModel,
} from "../view/index.ts";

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

function buildRows({ title, scheduleText, nextRunAt }: ScheduledDraftPreview): HTMLElement {
  const rows = el("div", "scheduled-draft-rows");
  const add = (label: string, value: HTMLElement) => {
    const row = el("div", "scheduled-draft-row");
    row.append(labelled("span", "scheduled-draft-label", label), value);
    if (value.textContent) rows.append(row);
  };
  const own = (textContent: string) => el("strong", "", { dir: "auto", textContent });
  add("scheduled.previewTitle", title ? own(title) : labelled("strong", "", "scheduled.untitled"));
  add("scheduled.previewSchedule", own(scheduleText));
  add("scheduled.previewNextRun", own(formatScheduledDraftDateTime(nextRunAt)));
  add("scheduled.previewScope", labelled("strong", "", "scheduled.previewScopeValue"));
  return rows;
}

function buildActions(sessionId: string, preview: ScheduledDraftPreview): HTMLElement {
  const actions = el("div", "scheduled-draft-actions");
  const { created, rejected, rejecting, messageId } = preview;
  if (created || rejected) {
    actions.append(
      labelled("span", "scheduled-draft-pill", created ? "scheduled.created" : "scheduled.cardRejected"),
    );
    return actions;
  }
  const add = (className: string, key: string, act: ScheduledDraftAction | null) => {
    if (!act) return;
    const button = labelled("button", className, key);
    button.type = "button";
    // While the request runs as a normal message, neither can be chosen.
    button.disabled = Boolean(rejecting);
    button.addEventListener("click", () => void act(sessionId, messageId, button));
    actions.append(button);
  };
  add("btn btn-main button-primary", "scheduled.cardCreate", pageParts.createScheduledDraftFromMessage);
  const reject = rejecting ? "scheduled.cardRejecting" : "scheduled.cardReject";
  add("btn button-secondary", reject, pageParts.rejectScheduledDraftFromMessage);
  return actions;
}
