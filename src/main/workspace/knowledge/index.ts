export { indexPath, queryIndex } from "./evidence-index.ts";
export { WorkspaceIndex } from "./workspace-index.ts";
