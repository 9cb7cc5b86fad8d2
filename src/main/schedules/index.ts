export { createReplyObserver } from "./awaited-replies.ts";
export { type DraftRequest, type DraftResult, draftByModel, parseDraftSmart } from "./drafts/drafts.ts";
export {
  cardOfProposal,
  createProposalObserver,
  fieldsOfCard,
  overtakenChange,
  taskOfWithdrawal,
} from "./drafts/proposed-cards.ts";
export { looksLikeScheduledTaskIntent } from "./grammar/index.ts";
export { findOutdatedTasks, type ReplacedText } from "./outdated-tasks.ts";
export { ScheduledTaskManager } from "./scheduled-task-manager.ts";
export * from "./templates.ts";
