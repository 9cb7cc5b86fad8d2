export { type CoreSources, trustedSourceTaskCore } from "./sources.ts";
export { type CoreOfTurn, type TaskCorePersistResult, TaskCores } from "./task-cores.ts";
