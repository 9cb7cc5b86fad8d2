export { ensureBundledPresent, installSkillsFromSource } from "./built-in.ts";
export { installFromRegistryEntry } from "./registry-installer.ts";
export { discardFolder, recoverInterruptedInstalls } from "./skill-folder.ts";
export { WorkspaceSkills } from "./workspace-skills.ts";
