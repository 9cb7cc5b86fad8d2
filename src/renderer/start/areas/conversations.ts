import {
  initConversation,
  refreshWorkbenchEmptyForActiveSession,
  updateTopbarTitles,
  wireMessageIpc,
} from "../../conversation/index.ts";
import { patchLiveToolClocks, runtimeStore, turnArticles } from "../../live-turn/index.ts";
import { askBeforeClosing } from "../closing.ts";
import type { Page } from "../page.ts";

export function wireConversations(page: Page): void {
  initConversation({ ...turnArticles, patchLiveToolClocks });
  wireMessageIpc();
  askBeforeClosing(runtimeStore.anySessionRunning);
  page.afterLanguageChange.push(
    { name: "title", run: updateTopbarTitles },
    { name: "empty conversation", run: refreshWorkbenchEmptyForActiveSession },
  );
}
