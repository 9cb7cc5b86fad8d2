import { type Composer, syncWorkbenchEmptyState } from "../composer/index.ts";
import { connectPageParts } from "../conversation/index.ts";
import type { ProjectTree } from "../workspaces/index.ts";
import { pendingPageParts } from "./pending.ts";
import type { Step } from "./steps.ts";

/** What the wiring files in `areas/` share. An area whose start failed stays null, and the others go on. */
export interface Page {
  tree: ProjectTree | null;
  composer: Composer | null;
  /** Set by the area in which a model is set up. An empty conversation without a model offers it. */
  openModelSettings?: () => void;
  /** What holds texts that no marked element shows is drawn again, in this order. */
  readonly afterLanguageChange: Step[];
}

/** What conversations ask of the areas above them. */
export function joinPageParts(page: Page): void {
  connectPageParts({
    ...pendingPageParts,
    updateSessionRunningIndicators: () => page.tree?.updateSessionRunningIndicators(),
    touchSessionUsage: (...usage) => page.tree?.touchSessionUsage(...usage),
    updateProjectTreeChrome: () => page.tree?.updateProjectTreeChrome(),
    refreshSendEnabled: () => page.composer?.refreshSendEnabled(),
    renderMessageQueue: (...queue) => page.composer?.renderMessageQueue(...queue),
    refreshSessionPermissionSelect: () => page.composer?.refreshSessionPermissionSelect(),
    syncWorkbenchEmptyState,
  });
}
