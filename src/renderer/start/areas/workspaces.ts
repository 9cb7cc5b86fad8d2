/*
 * Builds the project tree and hands it what it needs from the conversation, the live turn, the
 * composer and the global search. The tree is stored on `page` and is drawn again after a change
 * of language. `page.findBar` and `page.characters` are read only when a callback runs, so they
 * may be set after this wiring.
 */
import { forFinding, holds } from "../../../shared/values/index.ts";
import { readKeptDraft } from "../../composer/index.ts";
import {
  applySessionSwitch,
  hideAllSessionMessages,
  refreshState,
  removeSessionMessages,
  showTurn,
  updateTopbarTitles,
} from "../../conversation/index.ts";
import { clearDiffEntries, runtimeStore } from "../../live-turn/index.ts";
import { initProjectTree } from "../../workspaces/index.ts";
import { initGlobalSearch } from "../global-search.ts";
import type { Page } from "../page.ts";

export function wireWorkspaces(page: Page): void {
  const tree = initProjectTree({
    refreshState,
    applySessionSwitch,
    updateTopbarTitles,
    removeSessionMessages(sessionId) {
      // This calls the imported function, not the method around it: a shorthand method puts no
      // name of its own into scope.
      removeSessionMessages(sessionId);
      clearDiffEntries(sessionId);
    },
    hideAllSessionMessages,
    peekSessionRuntimeStatus: runtimeStore.peekSessionRuntimeStatus,
    draftOf(sessionId) {
      const draft = readKeptDraft(sessionId);
      // Trimmed text comes first; a draft with files alone gives their names, such as "a.pdf,
      // b.png".
      return draft && (draft.text.trim() || draft.files.map(({ name }) => name).join(", "));
    },
    subscribeRuntime: runtimeStore.subscribeRuntime,
    searchAgain: initGlobalSearch(),
    showSaid: async ({ sessionId, turnId, line }, words) => {
      // The turn has to be on the page before the bar opens, because the bar looks through the
      // drawn messages first.
      await showTurn(sessionId, turnId);
      // If the line does not hold the words as given, only the first word is looked for: "heat
      // pumps" becomes "heat".
      const isPhrase = holds(forFinding(line), forFinding(words));
      page.findBar?.open({ words: isPhrase ? words : (words.split(/\s+/)[0] ?? ""), turnId });
    },
    previewCharacterSource: async (path) => page.characters?.openCharacterImportPreview(path) ?? false,
  });
  page.tree = tree;
  page.afterLanguageChange.push({ name: "workspaces", run: () => tree.renderProjectTree() });
}
