import { refusalSentence, showToast } from "../base/index.ts";
import { appendSwitchNoticeArticle, type CharacterControl } from "../characters/index.ts";
import { type Composer, syncWorkbenchEmptyState } from "../composer/index.ts";
import { connectPageParts, type PageParts, refreshState } from "../conversation/index.ts";
import type { Settings } from "../settings/index.ts";
import type { CompletionAlerts } from "../tasks/index.ts";
import type { ProjectTree } from "../workspaces/index.ts";
import type { FindBar } from "./find-bar.ts";
import type { Step } from "./steps.ts";

/** What the wiring files in `areas/` share. An area whose start failed stays null, and the others go on. */
export interface Page {
  tree: ProjectTree | null;
  composer: Composer | null;
  characters: CharacterControl | null;
  settings: Settings | null;
  findBar: FindBar | null;
  /** Ends once it is known which conversation is on screen. Whoever sends a message before that has to wait. */
  readonly firstState: { readonly isShown: Promise<void>; end(): void };
  tasks: { readonly alerts: CompletionAlerts; renderLiveTaskStrip: PageParts["renderLiveTaskStrip"] } | null;
  /** What holds texts that no marked element shows is drawn again, in this order. */
  readonly afterLanguageChange: Step[];
}

/** What conversations ask of the areas above them. */
export function joinPageParts(page: Page): void {
  connectPageParts({
    appendSwitchNoticeArticle,
    updateSessionRunningIndicators: () => page.tree?.updateSessionRunningIndicators(),
    touchSessionUsage: (...usage) => page.tree?.touchSessionUsage(...usage),
    renderProjectTree: () => page.tree?.renderProjectTree(),
    updateProjectTreeChrome: () => page.tree?.updateProjectTreeChrome(),
    refreshSendEnabled: () => page.composer?.refreshSendEnabled(),
    writeAgain: (...message) => page.composer?.writeAgain(...message),
    renderMessageQueue: (...queue) => page.composer?.renderMessageQueue(...queue),
    refreshSessionPermissionSelect: () => page.composer?.refreshSessionPermissionSelect(),
    renderLiveTaskStrip: (turn) => page.tasks?.renderLiveTaskStrip(turn),
    openDiagnostics: () => page.settings?.openDiagnostics(),
    syncWorkbenchEmptyState,
  });
}

/** Reads everything and shows the active conversation. An empty one says itself what keeps messages from an answer. */
export async function showFirstState({ firstState }: Page): Promise<void> {
  const hint = (await refreshState().finally(firstState.end))?.setupHint;
  if (!hint || hint.code === "NO_MODEL" || document.querySelector(".is-active .setup-notice")) return;
  showToast(refusalSentence({ error: hint.code, params: hint.params }), "error", 0);
}
