import { createTurnArticles, type TurnArticles } from "./article/index.ts";
import { renderResultBlocks } from "./blocks/index.ts";
import { renderGeneratedMedia } from "./payload/index.ts";
import { renderProcess } from "./process/index.ts";
import { renderTurnPromptsSlot } from "./prompts/index.ts";
import {
  applyStatusDisplay,
  buildLiveStatusText,
  buildStatusText,
  renderTaskRunSummary,
  renderTurnMemoryChip,
} from "./status/index.ts";

/** Every turn of every conversation is drawn by these. */
export const turnArticles: TurnArticles = createTurnArticles({
  renderProcess,
  renderTaskRunSummary,
  renderTurnPromptsSlot,
  renderResultBlocks,
  renderGeneratedMedia,
  buildLiveStatusText,
  buildStatusText,
  applyStatusDisplay,
  renderTurnMemoryChip,
});
