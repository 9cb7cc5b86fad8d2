import "./styles/actions.css";
import "./texts/index.ts";

export { appendArticleActions } from "./article-actions.ts";
export { syncComposerForActiveSession } from "./composer-sync.ts";
export { appendScheduledDraftArticle } from "./draft-card.ts";
export { arrangeScheduledDrafts } from "./draft-groups.ts";
export { connectClocks, type LiveClocks } from "./heartbeat.ts";
export { focusSession, wireMessageIpc } from "./message-ipc.ts";
export { refreshTaskCards } from "./task-cards.ts";
export { hasPendingUserQuestion, respondPendingUserQuestionFromComposer } from "./user-question.ts";
