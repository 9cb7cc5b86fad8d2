export { characterApplicationOf, characterBuildFailureApplication } from "./character-context.ts";
export { characterApplicationForTrace } from "./character-receipt.ts";
export { runDocumentPreflight } from "./document-preflight.ts";
export { buildDocumentFailureContext, buildVisionFailureContext } from "./preflight-texts.ts";
export type * from "./preflight-types.ts";
export { buildOpencodePromptBody } from "./prompt-body.ts";
export type * from "./types.ts";
export { runVisionPreflight } from "./vision-preflight.ts";
