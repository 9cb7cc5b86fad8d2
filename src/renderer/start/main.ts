import "./styles/frame.css";
import "./styles/notices.css";
import {
  $,
  applyDomI18n,
  client,
  createLatest,
  initAppearance,
  initCustomSelects,
  initI18n,
  onLocaleChange,
  syncCustomSelects,
} from "../base/index.ts";
import {
  refreshWorkbenchEmptyForActiveSession,
  syncComposerForActiveSession,
  updateTopbarTitles,
} from "../conversation/index.ts";
import { initDiffPanel } from "../live-turn/index.ts";
import type { ProjectTree } from "../workspaces/index.ts";
import { initFindBar } from "./find-bar.ts";
import { drawFrameIcons } from "./frame-icons.ts";
import { initGlobalSearch } from "./global-search.ts";
import { initRendererHeartbeat } from "./heartbeat.ts";
import { bindAppIcons, updateAboutVersion } from "./identity.ts";
import { initPanelToggles, initResizeHandles } from "./left-panel.ts";
import { initMigrationProgress } from "./migration-progress.ts";
import { showFirstState, startComposer, startConversations, startProjectTree } from "./page.ts";
import { initStartupHealth } from "./startup-health.ts";
import { runSteps, type Step } from "./steps.ts";
import "./texts/index.ts";

const languageChanges = createLatest();
let tree: ProjectTree | null = null;

/** What holds texts that no marked element shows is drawn again, in this order. */
const afterLanguageChange: Step[] = [
  { name: "page texts", run: applyDomI18n },
  { name: "version", run: updateAboutVersion },
  { name: "title", run: updateTopbarTitles },
  { name: "workspaces", run: () => tree?.renderProjectTree() },
  { name: "composer", run: syncComposerForActiveSession },
  { name: "empty conversation", run: refreshWorkbenchEmptyForActiveSession },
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
  { name: "conversations", run: startConversations },
  { name: "migration progress", run: initMigrationProgress },
  { name: "start-up health", run: () => initStartupHealth() },
  { name: "select lists", run: initCustomSelects },
  { name: "left panel", run: initPanelToggles },
  { name: "panel width", run: initResizeHandles },
  {
    name: "workspaces",
    run() {
      tree = startProjectTree(initGlobalSearch());
    },
  },
  { name: "composer", run: () => startComposer(tree) },
  { name: "file changes", run: initDiffPanel },
  { name: "find bar", run: initFindBar },
  { name: "first state", run: showFirstState },
  { name: "workspaces on screen", run: () => tree?.renderProjectTree() },
  { name: "focus", run: () => $("promptInput")?.focus() },
];

await runSteps(start);
performance.mark("ready");
document.documentElement.dataset.ready = "true";
