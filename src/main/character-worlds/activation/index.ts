/** @awaited characters */
export { buildScanCorpus, resolveScanWindowMessages, type ScanCorpus } from "./corpus.ts";
/** @awaited characters */
export type { InsertionPlanEntry, WorldBookActivationInput, WorldBookActivationResult } from "./records.ts";
/** @awaited characters */
export { resolveWorldBookActivation } from "./resolver.ts";
