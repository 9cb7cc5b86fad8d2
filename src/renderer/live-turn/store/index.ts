export type { TurnEndListener, TurnOutcome } from "./apply-event.ts";
export type { BatchOptions } from "./batch-intake.ts";
export {
  committedMessageKey,
  conversationMessageKey,
  isSteering,
  mergeLatestConversationPage,
  mergeOlderConversationPage,
  messageText,
  shouldContinueLoadingOlder,
} from "./messages/index.ts";
export { atNextFrame } from "./notifier.ts";
export type { Attention, RuntimeSession, SwitchNotice } from "./runtime-session.ts";
export { createRuntimeStore, type RuntimeStore, type RuntimeStoreOptions } from "./runtime-store.ts";
export { SESSION_RUNTIME_CACHE_LIMIT } from "./session-cache.ts";
export type { SeededSnapshot } from "./snapshot.ts";
