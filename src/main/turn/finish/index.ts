export { createTranscriptStore, createTurnArchive, workAtHand } from "./archive/index.ts";
export { createTurnResultBuilder } from "./artifacts/index.ts";

export { createTurnFinishMethods } from "./turn-finish.ts";
