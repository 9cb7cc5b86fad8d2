export { buildIntentContract } from "./baseline.ts";
export { modelVerificationPlanFromToolResult, resolveModelIntentContractUpdate } from "./model-candidate.ts";
export {
  findEarlierSourceContent,
  findLatestTaskContractSnapshot,
  type TaskContractSnapshot,
} from "./previous-task.ts";
export { isInheritedRelation, relationForText } from "./relation.ts";
