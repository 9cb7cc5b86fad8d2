export { isToolOfOwnServer, SHORT_SERVER_KEYS } from "./own-servers.ts";
export { commandExternalEvidenceKind, DANGEROUS_SHELL_RE } from "./research-scripts.ts";
export * from "./shell-command.ts";
export {
  isReplaySafeTool,
  isSideEffectFreeToolRun,
  registerToolDefinitions,
  registerToolSemantics,
  resolveToolSemantics,
} from "./tool-semantics.ts";
export type * from "./types.ts";
export {
  compactPathLike,
  formatWorkProgressDetail,
  latestWorkProgress,
  PROGRESS_MARKER,
  parseWorkProgressLine,
} from "./work-progress.ts";
export { inferWorkProgressFromCommand } from "./work-progress-command.ts";
export { inferWorkProgressLine } from "./work-progress-lines.ts";
