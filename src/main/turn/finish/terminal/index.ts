export { FINALIZE_RECOVERY_ASSISTANT } from "./finalize-fallback.ts";
export { createTurnTerminalFinalizer } from "./turn-terminal-finalizer.ts";
