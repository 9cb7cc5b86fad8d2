export { ensureBundledPresent, installSkillsFromSource } from "./built-in.ts";
export { downloadGithubPath, type Fetch } from "./download.ts";
export { openPackage, validateManifest } from "./package-checks.ts";
export { COMMIT_ID, installFromRegistryEntry } from "./registry-installer.ts";
export { discardFolder, recoverInterruptedInstalls } from "./skill-folder.ts";
export { type UnpackPackSkills, WorkspaceSkills } from "./workspace-skills.ts";
