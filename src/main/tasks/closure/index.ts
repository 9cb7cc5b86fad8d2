export type { ParentClosureSource } from "./decision.ts";
export {
  createParentClosureRecoveryRuntime,
  type ParentClosureHost,
  type ParentClosureRecovery,
  type ParentClosureResult,
} from "./recovery-runtime.ts";
