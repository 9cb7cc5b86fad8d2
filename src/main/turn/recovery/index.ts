export { buildEvidenceRecoveryContext, initializeTurnEvidenceState } from "./evidence-context.ts";
export { applyInternalRecoveryLayer } from "./internal-layer.ts";
export { captureParentClosureSource, parentClosureHost } from "./parent-closure.ts";
export { lastRequest } from "./repeated-request.ts";
export { successorOf } from "./successor.ts";
export { createTurnRecoveryMethods } from "./turn-recovery.ts";
