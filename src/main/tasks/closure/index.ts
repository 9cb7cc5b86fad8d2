export { type ParentClosureSource, refuseParentClosure } from "./decision.ts";
export {
  createParentClosureRecoveryRuntime,
  LEFT_TO_MESSAGE,
  type ParentClosureHost,
  type ParentClosureRecovery,
} from "./recovery-runtime.ts";
