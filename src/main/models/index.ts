export { askModel, type ModelAnswer, type ModelQuestion } from "./ask-model.ts";
export { directConnectionOf } from "./direct-connection.ts";
export { legacyAliases } from "./identity.ts";
export { createModels, type Models } from "./models.ts";
export * from "./protocols.ts";
export { resolveOpencodeModelConfig } from "./provider-config.ts";
export { classifyModelRoute } from "./route-audit.ts";
export { isHealableFailureCode, REPAIR_TIMEOUT_MS } from "./self-heal.ts";
export type * from "./types.ts";
