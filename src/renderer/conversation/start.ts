import { initCopying } from "../content/index.ts";
import { keepNewestInSight, loadOlderConversationForSession, updateTopbarTitles } from "./chrome/index.ts";
import { connectView, initMessageUi, type TurnArticleFunctions } from "./view/index.ts";
import {
  appendArticleActions,
  appendScheduledDraftArticle,
  arrangeScheduledDrafts,
  connectClocks,
  type LiveClocks,
  syncComposerForActiveSession,
} from "./wiring/index.ts";

/** What draws turns, and keeps their clocks going. */
export type ConversationArticles = TurnArticleFunctions & LiveClocks;

/** The first step, before any conversation is drawn. `wireMessageIpc` follows, and `refreshState` once all is there. */
export function initConversation(articles: ConversationArticles): void {
  connectClocks(articles);
  connectView({
    articles,
    loadOlderConversationForSession,
    syncComposerForActiveSession,
    updateTopbarTitles,
    appendArticleActions,
    appendScheduledDraftArticle,
    arrangeScheduledDrafts,
  });
  initMessageUi();
  initCopying();
  keepNewestInSight();
}
