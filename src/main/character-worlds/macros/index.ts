/** @awaited characters */
export type { MacroContext } from "./context.ts";
/** @awaited characters */
export { expandSafeMacros, type MacroExpansionResult } from "./expand.ts";
/** @awaited characters */
export { lexMacros } from "./lexer.ts";
/** @awaited characters */
export { parseMacros } from "./parser.ts";
