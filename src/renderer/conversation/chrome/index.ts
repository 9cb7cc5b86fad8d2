import "./styles/chrome.css";
import "./texts/index.ts";

export { activeProject, activeSession } from "./active.ts";
export { loadOlderConversationForSession, replaceConversation } from "./conversation-pages.ts";
export { keepNewestInSight } from "./follow-size.ts";
export { applySessionSwitch, projectIdOf, type SwitchAnswer } from "./session-switch.ts";
export { type RefreshOptions, refreshState, refreshStateLight } from "./state-refresh.ts";
export { type SessionStatus, sessionStatus, updateTopbarTitles } from "./top-bar.ts";
