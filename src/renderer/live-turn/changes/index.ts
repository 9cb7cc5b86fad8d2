import "./styles/changes.css";
import "./texts/index.ts";

export {
  type ChangedFile,
  getActiveTurnDiffEntries,
  getSessionDiffEntries,
  onDiffEntriesChange,
  resolveTurnDiffEntries,
} from "./changes.ts";
export { initDiffPanel } from "./diff-panel.ts";
export { reapplySessionInlineDiffs } from "./inline-diffs.ts";
export { addDiffEntry, clearDiffEntries, endTurnReview, perhapsYours } from "./review.ts";
