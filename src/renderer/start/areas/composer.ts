/*
 * Starts the composer and gives it callbacks into the other areas of the page. Most of them read
 * page.tree, page.settings or page.characters only when they are called, so those areas may be
 * added later or be absent.
 */
import { store } from "../../base/index.ts";
import { characterAuthoring } from "../../characters/index.ts";
import { initComposer } from "../../composer/index.ts";
import {
  hasPendingUserQuestion,
  refreshStateLight,
  renderConversation,
  respondPendingUserQuestionFromComposer,
  syncComposerForActiveSession,
} from "../../conversation/index.ts";
import type { Page } from "../page.ts";

/** People can write and send even when the tree could not be built. */
export function wireComposer(page: Page): void {
  page.composer = initComposer({
    hasPendingUserQuestion,
    respondPendingUserQuestionFromComposer,
    syncComposerForActiveSession,
    renderConversation(options) {
      const sessionId = store.get("activeSessionId");
      if (sessionId) renderConversation(sessionId, options);
    },
    refreshStateLight,
    characters: characterAuthoring,
    untilStateIsShown: () => page.firstState.isShown,
    untilRoleHolds: () => page.characters?.untilRoleHolds(),
    // Answers undefined while there are no settings, and otherwise a function that opens the model
    // page.
    modelSetup: () => (page.settings ? () => page.settings?.openSettingsPage("model") : undefined),
    touchSessionUsage: (sessionId) => page.tree?.touchSessionUsage(sessionId),
    // Without a tree, or when its answer is null or undefined, the files are attached directly.
    routeDrop: (files, attach) => page.tree?.routeDrop(files, attach) ?? attach(files),
    createSession: async (projectId) => page.tree?.createSession(projectId),
    untilSessionIsShown: () => page.tree?.untilSessionIsShown(),
  });
  page.afterLanguageChange.push({ name: "composer", run: syncComposerForActiveSession });
}
