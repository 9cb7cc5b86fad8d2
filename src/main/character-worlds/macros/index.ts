export type { MacroContext } from "./context.ts";
export { expandSafeMacros } from "./expand.ts";
