export { answerLanguage } from "./answer-language.ts";
export * from "./budget/context-budget.ts";
export * from "./budget/token-estimate.ts";
export * from "./intent-relevance.ts";
export {
  CONTINUATION_STARTS,
  isInternalRecoveryPromptText,
  isSystemsOwn,
  SECOND_PASS,
} from "./internal-turn.ts";
export {
  addLayersToEngineText,
  addTaskContractToEngineText,
  appendExtractedContext,
  buildLayeredEngineText,
  defuseLayerTags,
  extractLayerText,
  extractUserOriginalRequest,
  hasLayeredEngineText,
  type LayerAdditions,
  type LayeredEngineText,
  type LayerTitle,
  layerBlock,
  layerBlockOf,
  userRequestBlock,
} from "./layers.ts";
export * from "./leaked-tool-call.ts";
export * from "./local-text.ts";
export * from "./prompt-envelope.ts";
export * from "./role-activation.ts";
export * from "./status-scaffold.ts";
export { looksLikeSubstantiveDelivery } from "./substantive-delivery.ts";
export { truncateSystemGuidance } from "./system-guide.ts";
export { withoutCode } from "./without-code.ts";
