export type { ParentClosureSource } from "./decision.ts";
export {
  createParentClosureRecoveryRuntime,
  type ParentClosureHost,
  type ParentClosureRecovery,
} from "./recovery-runtime.ts";
