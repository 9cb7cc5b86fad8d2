export { isTodoTool } from "./built-in-tools.ts";
export { formatBytes } from "./byte-sizes.ts";
export * from "./learned-executor.ts";
export * from "./learned-tools.ts";
export { MAIL_TOOL_FORMS } from "./mail-tools.ts";
export * from "./own-servers.ts";
export * from "./reading-programs.ts";
export * from "./shell-command.ts";
export {
  isReplaySafeTool,
  isSideEffectFreeToolRun,
  mayWriteFiles,
  registerToolDefinitions,
  resolveToolSemantics,
} from "./tool-semantics.ts";
export type * from "./types.ts";
export {
  formatWorkProgressDetail,
  latestWorkProgress,
} from "./work-progress.ts";
export { inferWorkProgressFromCommand } from "./work-progress-command.ts";
