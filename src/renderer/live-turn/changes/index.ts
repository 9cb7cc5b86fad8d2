import "./styles/changes.css";
import "./texts/index.ts";

export {
  type ChangedFile,
  getActiveTurnDiffEntries,
  getSessionDiffEntries,
  isUpForReview,
  leftByOtherAttempts,
  onDiffEntriesChange,
  resolveTurnDiffEntries,
  staysOutside,
} from "./changes.ts";
export { changedLines, documentChangeElements } from "./diff-lines.ts";
export { initDiffPanel } from "./diff-panel.ts";
export { reapplySessionInlineDiffs } from "./inline-diffs.ts";
export { drawStaying, foretell, listFiles, outcomesOf, tellLeftInGit, tellOf } from "./outcomes.ts";
export { addDiffEntry, clearDiffEntries, endTurnReview } from "./review.ts";
