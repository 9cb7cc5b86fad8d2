export {
  inferArtifactType,
  mergeTurnResultBlocks,
  turnResultBlockKey,
} from "./artifact-blocks.ts";
export {
  artifactDisplayName,
  artifactSourceUrl,
  bytesText,
  dataUrl,
} from "./block-display.ts";
export { endingAsText } from "./ending.ts";

export { shouldShowFinal } from "./narrative-policy.ts";
export { buildPromptViewModel } from "./prompt-model.ts";
export { buildTurnViewModel } from "./turn-view-model.ts";
export * from "./types.ts";
