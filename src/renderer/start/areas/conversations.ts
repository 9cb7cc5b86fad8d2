/*
 * Starts the conversation area and its messages, and passes notices about private files on to the
 * live turn. It also registers what has to be drawn again in a new language.
 */
import { client } from "../../base/index.ts";
import {
  initConversation,
  refreshStateLight,
  refreshWorkbenchEmptyForActiveSession,
  updateTopbarTitles,
  wireMessageIpc,
} from "../../conversation/index.ts";
import { hidePrivateFiles, patchLiveToolClocks, runtimeStore, turnArticles } from "../../live-turn/index.ts";
import { askBeforeClosing } from "../closing.ts";
import type { Page } from "../page.ts";

export function wireConversations(page: Page): void {
  initConversation({ ...turnArticles, patchLiveToolClocks });
  wireMessageIpc();
  client.onKeptPrivate(hidePrivateFiles);
  // The function itself is handed over, so it can be asked at the time of closing.
  askBeforeClosing(runtimeStore.anySessionRunning);
  /** A conversation that nobody has named is called in the language of the page. */
  const callUnnamedAnew = async () => {
    await refreshStateLight();
    // Drawn only after the refresh has ended, and left out if there is no tree.
    page.tree?.renderProjectTree();
  };
  page.afterLanguageChange.push(
    { name: "title", run: updateTopbarTitles },
    { name: "unnamed conversations", run: callUnnamedAnew, background: true },
    { name: "empty conversation", run: refreshWorkbenchEmptyForActiveSession },
  );
}
