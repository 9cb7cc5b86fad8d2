/* The documents of a learned skill, as pure functions of what was learned. */

export { actionName, intentsOf, isHighRisk } from "./action-texts.ts";
export { buildApiMap } from "./api-map.ts";
export { buildCapabilityMap, EXECUTOR_SCRIPT } from "./capability-map.ts";
export { buildDomainModel } from "./domain-model.ts";
export type { Evidence, Sparse } from "./evidence.ts";
export { buildHealth } from "./health.ts";
export { type DerivedAction, deriveOperations, type Operations } from "./operations.ts";
export { buildPageMap } from "./page-map.ts";
export { buildPlaybook, GENERATED_BY } from "./playbook.ts";
export { buildRiskPolicy } from "./risk-policy.ts";
export { buildSystemProfile } from "./system-profile.ts";
