import { ownText } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { el } from "../../base/index.ts";
import { disposeRendererTree } from "../../content/index.ts";
import { liveTurnFromMessage } from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { viewHooks } from "./hooks.ts";
import { hasScheduledDraft } from "./live-model.ts";
import type { SessionView } from "./session-panels.ts";
import { drawUserMessage } from "./user-message.ts";

/**
 * The article of a committed message, not yet in its place; null for a message that is nothing to see. `current`
 * is the article that shows it now, or that of its turn while it ran: an answer is drawn into it, so that a reader
 * keeps the place, the selection and what is unfolded.
 */
export function drawMessage(
  view: SessionView,
  message: ConversationMessage,
  key: string,
  current: HTMLElement | null,
): HTMLElement | null {
  try {
    return drawByRole(view, message, key, current);
  } catch (error) {
    // One broken record must not take the rest of the conversation with it.
    console.error("[conversation] a message is shown as plain text:", error);
    return el("article", "assistant-turn-article is-plain", { dir: "auto", textContent: ownText(message) });
  }
}

function drawByRole(
  view: SessionView,
  message: ConversationMessage,
  key: string,
  current: HTMLElement | null,
): HTMLElement | null {
  const { sessionId, list } = view;
  if (message.role === "user") return drawUserMessage(sessionId, message);
  if (message.role === "notice")
    return taken(list, () => pageParts.appendSwitchNoticeArticle(list, message, null, key));
  if (message.role !== "assistant") return null;
  if (hasScheduledDraft(message)) {
    const card = taken(list, () => viewHooks().appendScheduledDraftArticle(sessionId, message, null, key));
    card?.setAttribute("data-below-answer", "");
    return card;
  }
  return drawAnswer(sessionId, message, current);
}

/** The element that a function has added to the list. */
function taken(list: HTMLElement, add: () => void): HTMLElement | null {
  const before = list.lastElementChild;
  add();
  const added = list.lastElementChild;
  if (added === before || !(added instanceof HTMLElement)) return null;
  added.remove();
  return added;
}

/** A card in place of an answer has none of the parts that a turn is drawn into. */
const TURN_ARTICLE = ".assistant-turn-article:not(.scheduled-draft-article, .is-plain)";

function drawAnswer(
  sessionId: string,
  message: ConversationMessage,
  current: HTMLElement | null,
): HTMLElement {
  const { articles, appendArticleActions } = viewHooks();
  const turn = liveTurnFromMessage(message);
  const failed = Boolean(message.failed);
  let article = current?.matches(TURN_ARTICLE) ? current : null;
  if (article) {
    articles.renderLiveTurnArticle(article, turn, { sessionId, failed, sealed: true });
    for (const actions of article.querySelectorAll<HTMLElement>(":scope > .assistant-article-actions"))
      removeArticle(actions);
  } else {
    article = articles.renderSealedTurnArticle(turn, failed, sessionId);
  }
  appendArticleActions(article, sessionId, message);
  return article;
}

export function removeArticle(article: HTMLElement): void {
  disposeRendererTree(article);
  article.remove();
}
