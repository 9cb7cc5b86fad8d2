export { ProjectManager } from "./project-manager.ts";
export { isUsableFolder, type ProjectRecord } from "./project-record.ts";
