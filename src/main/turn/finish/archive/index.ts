export { takeFolderChanges } from "./folder-changes.ts";
export { createTranscriptStore } from "./transcript-store.ts";
export { createTurnArchive, earlierWorkOn, endingWorkOf, NEWLY_PRIVATE, workAtHand } from "./turn-archive.ts";
export { addEvidenceViews } from "./turn-assessments.ts";
export { workspaceFolderOf } from "./workspace-folder.ts";
