/*
 * Starts the conversation region against a scripted main process and hands on what a test needs to
 * drive it. The script is imported first, so its answers are in place before the modules below are
 * evaluated. A test awaits `startPage` and only then pushes.
 */
import { main, push, pushEvents, turns } from "./scripted-main.ts";

export * from "../../../base/index.ts";
export * from "../../../live-turn/changes/index.ts";
export { runtimeStore } from "../../../live-turn/index.ts";
export * from "../../index.ts";
export { appendScheduledDraftArticle } from "../draft-card.ts";
export { main, push, pushEvents, turns };

import { initI18n } from "../../../base/index.ts";
import { createTurnArticles } from "../../../live-turn/article/index.ts";
import { initDiffPanel } from "../../../live-turn/changes/index.ts";
import { renderGeneratedMedia } from "../../../live-turn/payload/index.ts";
import { patchLiveToolClocks, renderProcess } from "../../../live-turn/process/index.ts";
import { renderTurnPromptsSlot } from "../../../live-turn/prompts/index.ts";
import * as status from "../../../live-turn/status/index.ts";
import { initConversation, wireMessageIpc } from "../../index.ts";

const articles = createTurnArticles({
  ...status,
  renderGeneratedMedia,
  renderProcess,
  renderTurnPromptsSlot,
  renderResultBlocks: () => undefined,
});

/** The conversation's region, connected as the start of the page does it. */
export async function startPage(): Promise<void> {
  await initI18n();
  // The listeners for pushed events are added here, after the texts have loaded; a batch pushed
  // earlier finds none and is lost.
  initConversation({ ...articles, patchLiveToolClocks });
  wireMessageIpc();
  initDiffPanel({
    show: () => document.body.setAttribute("data-versions", ""),
    // The body keeps the arguments as a JSON array, even for one file.
    undoReject: async (...files) => document.body.setAttribute("data-undone", JSON.stringify(files)),
  });
}
