export { createTranscriptStore, createTurnArchive, earlierWorkOn, workAtHand } from "./archive/index.ts";
export { createTurnResultBuilder } from "./artifacts/index.ts";

export { openClosedFiles, tellOfClosedFiles } from "./terminal/late-private.ts";
export { createTurnFinishMethods } from "./turn-finish.ts";
