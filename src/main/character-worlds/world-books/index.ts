export {
  compileWorldBookDecorators,
  type DecoratorReportItem,
} from "./decorators.ts";
export { assertAtMost } from "./errors.ts";
export { mergeWorldBooks } from "./merge.ts";
export { DEFAULT_SCAN_DEPTH_MESSAGES, normalizeWorldBookCanonical } from "./model.ts";
export { POSITION_STRINGS } from "./positions.ts";
export * from "./records.ts";
export { prepareWorldBookRevision } from "./revision.ts";
export * from "./summaries.ts";
