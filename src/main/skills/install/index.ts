export { ensureBundledPresent, installSkillsFromSource } from "./built-in.ts";
export { installFromRegistryEntry } from "./registry-installer.ts";
export { discardFolder, recoverInterruptedInstalls } from "./skill-folder.ts";
export { type UnpackPackSkills, WorkspaceSkills } from "./workspace-skills.ts";
