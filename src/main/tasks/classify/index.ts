export { classifyTask, PLAIN_TALK, type TaskClassification } from "./classify-task.ts";
export { localIdentityAssistantResponse } from "./identity-reply.ts";
export { extractNegativeConstraints, hasScheduledTaskNegation } from "./negations.ts";
export {
  createRegistryLoader,
  SOFTWARE_CATEGORIES,
  type TaskIntelligenceRegistry,
  uniqueStrings,
} from "./registry.ts";
export type { TaskRequest } from "./request.ts";
export { TASK_TYPE_SCHEMA_VERSION, taskTypeDefinition } from "./task-types.ts";
export { extractExplicitUserTerms } from "./user-terms.ts";
export { REQUEST_WORDS } from "./words/index.ts";
