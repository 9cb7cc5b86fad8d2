import "./styles/frame.css";
import "./styles/notices.css";
import "./styles/first-conversation.css";
import {
  $,
  applyDomI18n,
  client,
  createLatest,
  initAppearance,
  initCustomSelects,
  initI18n,
  initScrollToBottom,
  onLocaleChange,
  syncCustomSelects,
} from "../base/index.ts";
import { initFindBar } from "./find-bar.ts";
import { initFirstConversation, loadFirstConversation } from "./first-composer.ts";
import { drawFrameIcons } from "./frame-icons.ts";
import { initGlobalSearch } from "./global-search.ts";
import { initRendererHeartbeat } from "./heartbeat.ts";
import { bindAppIcons, updateAboutVersion } from "./identity.ts";
import { initPanelToggles, initResizeHandles } from "./left-panel.ts";
import { initMigrationProgress } from "./migration-progress.ts";
import { initStartupHealth } from "./startup-health.ts";
import { runSteps, type Step } from "./steps.ts";
import "./texts/index.ts";

const languageChanges = createLatest();

/** What holds texts that no marked element shows is drawn again, in this order. */
const afterLanguageChange: Step[] = [
  { name: "page texts", run: applyDomI18n },
  { name: "version", run: updateAboutVersion },
  { name: "select lists", run: () => syncCustomSelects() },
];

function wireLocaleRefresh(): void {
  onLocaleChange(() => void runSteps(afterLanguageChange, languageChanges.begin()));
}

/** Everything that listens is there before the first state is read, so that it reaches all of it. */
const start: Step[] = [
  { name: "icons", run: drawFrameIcons },
  { name: "theme", run: initAppearance },
  { name: "language", run: initI18n },
  { name: "heartbeat", run: () => initRendererHeartbeat(client.sendRendererHeartbeat) },
  { name: "version", run: updateAboutVersion, background: true },
  { name: "language changes", run: wireLocaleRefresh },
  { name: "application icon", run: bindAppIcons, background: true },
  { name: "scrolling", run: initScrollToBottom },
  { name: "migration progress", run: initMigrationProgress },
  { name: "start-up health", run: () => initStartupHealth() },
  { name: "select lists", run: initCustomSelects },
  { name: "left panel", run: initPanelToggles },
  { name: "panel width", run: initResizeHandles },
  { name: "search", run: initGlobalSearch },
  { name: "find bar", run: initFindBar },
  { name: "conversation", run: () => loadFirstConversation(initFirstConversation()) },
  { name: "focus", run: () => $("promptInput")?.focus() },
];

await runSteps(start);
document.documentElement.dataset.ready = "true";
