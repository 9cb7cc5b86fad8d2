export { type AppProjectState, ProjectManager, type ProjectSummary } from "./project-manager.ts";
export { isUsableFolder, type ProjectRecord } from "./project-record.ts";
