export { lastTimelineText } from "../model/index.ts";
export {
  artifactBlocksFromArtifacts,
  inferArtifactType,
  isImageResultBlock,
  mergeTurnResultBlocks,
  shouldHideImageResultBlock,
  turnResultBlockKey,
} from "./artifact-blocks.ts";
export {
  artifactDisplayName,
  artifactSourceUrl,
  bytesText,
  dataUrl,
  fileUrlFromPath,
} from "./block-display.ts";
export {
  collectHoistableMedia,
  escapeGeneratedMediaMarkers,
  groupHoistableMediaBlocks,
  stripGeneratedMediaMarkers,
} from "./generated-media.ts";
export { inlineImageKeyForContentBlocks, inlineImagesForNarrative } from "./inline-images.ts";
export {
  collectFileToolBodies,
  hasCliResult,
  normalizeForDedup,
  resolveAssistantStreamText,
  resolveFinalText,
  shouldShowFinal,
  shouldShowNarrative,
  textMatchesFileToolBody,
} from "./narrative-policy.ts";
export { buildPromptViewModel } from "./prompt-model.ts";
export { buildTurnViewModel } from "./turn-view-model.ts";
export * from "./types.ts";
