import "./styles/chrome.css";
import "./texts/index.ts";

export { activeProject, activeSession } from "./active.ts";
export { loadOlderConversationForSession } from "./conversation-pages.ts";
export { keepNewestInSight } from "./follow-size.ts";
export { applySessionSwitch, projectIdOf, type SwitchAnswer } from "./session-switch.ts";
export { refreshState, refreshStateLight } from "./state-refresh.ts";
export { updateTopbarTitles } from "./top-bar.ts";
