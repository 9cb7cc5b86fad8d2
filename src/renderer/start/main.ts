/*
 * Starts the page by running one ordered list of steps, and then marks the page as ready. The
 * steps share one page object whose areas are null at first, and the callbacks look an area up
 * when they are called, not when they are made. A step that fails is logged and the next one runs,
 * so an area can stay null for good. The first state is awaited before the steps that draw the
 * workspaces and set the focus. A change of language runs a shorter list of its own.
 */
import { showFirstState } from "./page.ts";
import "./styles/frame.css";
import "./styles/notices.css";
import {
  $,
  applyDomI18n,
  bindDocument,
  client,
  createLatest,
  initAppearance,
  initCustomSelects,
  initI18n,
  onLocaleChange,
  syncCustomSelects,
} from "../base/index.ts";
import { initDiffPanel, runtimeStore } from "../live-turn/index.ts";
import { initRuntimePackProgress, initUpdateSettings } from "../settings/index.ts";
import { wireCharacters } from "./areas/characters.ts";
import { wireComposer } from "./areas/composer.ts";
import { wireConversations } from "./areas/conversations.ts";
import { offerSkills, preloadSettings, wireSettings } from "./areas/settings.ts";
import { wireTasks } from "./areas/tasks.ts";
import { wireWorkspaces } from "./areas/workspaces.ts";
import { initFindBar } from "./find-bar.ts";
import { drawFrameIcons } from "./frame-icons.ts";
import { addFrameShortcuts } from "./frame-shortcuts.ts";
import { initRendererHeartbeat } from "./heartbeat.ts";
import { bindAppIcons } from "./identity.ts";
import { initPanelToggles, initResizeHandles } from "./left-panel.ts";
import { initMigrationProgress } from "./migration-progress.ts";
import { joinPageParts, type Page } from "./page.ts";
import { initPrinting } from "./printing.ts";
import { initStartupHealth } from "./startup-health.ts";
import { runSteps, type Step } from "./steps.ts";
import "./texts/index.ts";

const languageChanges = createLatest();
/**
 * A promise runs its function at once, so this already holds the real resolver when the page
 * object below copies it. The empty function only gives the variable a value until then.
 */
let endFirstState = (): void => undefined;
const isStateShown = new Promise<void>((resolve) => {
  endFirstState = resolve;
});
const page: Page = {
  tree: null,
  composer: null,
  characters: null,
  settings: null,
  tasks: null,
  findBar: null,
  firstState: { isShown: isStateShown, end: endFirstState },
  afterLanguageChange: [{ name: "page texts", run: applyDomI18n }],
};

function wireLocaleRefresh(): void {
  // Select lists show the labels that the steps before them have written.
  const lists: Step = { name: "select lists", run: () => syncCustomSelects() };
  // The list is put together anew at each change, so steps that were added to the page later run
  // too, and the select lists stay last. The second argument is asked before each step: when a
  // newer change has begun, the older run stops there and does not draw over it.
  onLocaleChange(() => void runSteps([...page.afterLanguageChange, lists], languageChanges.begin()));
}

/** Everything that listens is there before the first state is read, so that it reaches all of it. */
const start: Step[] = [
  { name: "icons", run: drawFrameIcons },
  { name: "clicks", run: bindDocument },
  { name: "theme", run: initAppearance },
  { name: "language", run: initI18n },
  { name: "heartbeat", run: () => initRendererHeartbeat(client.sendRendererHeartbeat) },
  { name: "language changes", run: wireLocaleRefresh },
  { name: "application icon", run: bindAppIcons, background: true },
  { name: "page parts", run: () => joinPageParts(page) },
  { name: "conversations", run: () => wireConversations(page) },
  { name: "migration progress", run: initMigrationProgress },
  { name: "start-up health", run: () => initStartupHealth((id) => page.settings?.openSettingsPage(id)) },
  { name: "select lists", run: initCustomSelects },
  { name: "left panel", run: initPanelToggles },
  { name: "panel width", run: initResizeHandles },
  { name: "workspaces", run: () => wireWorkspaces(page) },
  { name: "composer", run: () => wireComposer(page) },
  { name: "characters", run: () => wireCharacters(page) },
  { name: "tasks", run: () => wireTasks(page) },
  { name: "settings", run: () => wireSettings(page) },
  {
    name: "program installs",
    // The settings are read at the time of the call. If their step failed, the call does nothing.
    run: () => initRuntimePackProgress(() => page.settings?.openSettingsPage("runtime")),
  },
  {
    name: "file changes",
    run: () => {
      initDiffPanel({
        show: () => page.tree?.showVersions(),
        // Being async, this answers a promise even when there is no tree; it then resolves to
        // undefined.
        undoReject: async (...files) => page.tree?.undoReject(...files),
      });
    },
  },
  {
    name: "find bar",
    run: () => {
      // The field is set only once the call has returned, so a find bar that throws leaves null
      // behind.
      page.findBar = initFindBar();
    },
  },
  { name: "shortcuts of buttons", run: addFrameShortcuts },
  { name: "printing", run: initPrinting },
  { name: "first state", run: () => showFirstState(page) },
  {
    name: "unseen ends of tasks",
    // The ends are marked in the store before the next step draws the workspaces.
    run: () =>
      page.tasks?.alerts.recallUnseen(({ sessionId, ok }) => runtimeStore.markTaskEnd(sessionId, ok)),
  },
  { name: "workspaces on screen", run: () => page.tree?.renderProjectTree() },
  { name: "focus", run: () => $("promptInput")?.focus() },
  { name: "updates", run: initUpdateSettings, background: true },
  { name: "settings ahead", run: () => preloadSettings(page) },
  { name: "starter skills", run: () => offerSkills(page) },
];

// Errors of steps are caught inside, so the page becomes ready even when some have failed.
// Background steps may still be running then, but a step in the foreground that does not settle
// holds back everything after it.
await runSteps(start);
performance.mark("ready");
document.documentElement.dataset.ready = "true";
