export { compareSemver, findInstalledGuide, installedSkillsDir } from "./manifest/index.ts";
export * from "./personas/index.ts";
export { loadBundledRegistry } from "./registry/index.ts";
export { SkillManager, type SkillServices } from "./skill-manager.ts";
