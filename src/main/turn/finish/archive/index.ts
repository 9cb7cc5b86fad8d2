export { createTranscriptStore } from "./transcript-store.ts";
export { createTurnArchive } from "./turn-archive.ts";
export { addEvidenceViews } from "./turn-assessments.ts";
export { MAX_TIMELINE } from "./turn-record.ts";
export { workspaceFolderOf } from "./workspace-folder.ts";
