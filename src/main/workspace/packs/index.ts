export { exportWorkspacePack, previewExport } from "./export.ts";
export { unpackPackSkills } from "./extraction.ts";
export { PACK_SUFFIX } from "./format.ts";
export { importWorkspacePackagePath } from "./import.ts";
export { inspectWorkspacePackage } from "./inspection.ts";
export type { CharacterSection } from "./neighbours.ts";
export { safeFolderName } from "./new-workspace.ts";
