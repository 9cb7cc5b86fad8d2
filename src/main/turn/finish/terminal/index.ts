export { createTurnTerminalFinalizer } from "./turn-terminal-finalizer.ts";
