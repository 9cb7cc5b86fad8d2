export { createTranscriptStore, createTurnArchive } from "./archive/index.ts";
export {
  buildTurnResultBlocks,
  createTurnResultBuilder,
  RESULT_BLOCK_SCHEMA_VERSION,
  type ResultBlock,
  type TurnArtifact,
} from "./artifacts/index.ts";
export { looksLikeLeakedToolCallText } from "./failure/leaked-tool-call.ts";
export { createTurnFinishMethods } from "./turn-finish.ts";
