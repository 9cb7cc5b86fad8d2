export {
  buildScanCorpus,
  MATCHING_SOURCE_NAMES,
  resolveScanWindowMessages,
  type ScanCorpus,
} from "./corpus.ts";
export type { InsertionPlanEntry, WorldBookActivationInput, WorldBookActivationResult } from "./records.ts";
export { resolveWorldBookActivation } from "./resolver.ts";
