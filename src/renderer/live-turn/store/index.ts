export type { TurnOutcome } from "./apply-event.ts";
export {
  mergeLatestConversationPage,
  mergeOlderConversationPage,
} from "./messages/index.ts";
export { atNextFrame } from "./notifier.ts";
export type { RuntimeSession, SwitchNotice } from "./runtime-session.ts";
export { createRuntimeStore, type RuntimeStore } from "./runtime-store.ts";
