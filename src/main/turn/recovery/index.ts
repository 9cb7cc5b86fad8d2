export { buildEvidenceRecoveryContext, initializeTurnEvidenceState } from "./evidence-context.ts";
export { applyInternalRecoveryLayer } from "./internal-layer.ts";
export { createTurnRecoveryMethods } from "./turn-recovery.ts";
