import "./texts/index.ts";

export { turnArticles } from "./articles.ts";
export { hidePrivateFiles, setCharacterCardRenderer } from "./blocks/index.ts";
export {
  addDiffEntry,
  changedLines,
  clearDiffEntries,
  documentChangeElements,
  getSessionDiffEntries,
  initDiffPanel,
  isUpForReview,
  onDiffEntriesChange,
  resolveTurnDiffEntries,
} from "./changes/index.ts";
export * from "./model/index.ts";
export { patchLiveToolClocks, renderTodoItems } from "./process/index.ts";
export { answerQuestionInWords, onUnsentAnswer } from "./prompts/index.ts";
export { runtimeStore } from "./runtime.ts";
export { formatTokenCount } from "./status/index.ts";
export * from "./store/index.ts";
export { endingAsText } from "./view/index.ts";
