export {
  compareSemver,
  findInstalledGuide,
  installedSkillsDir,
  WEB_SYSTEM_LEARNING_SKILL_ID,
} from "./manifest/index.ts";
export * from "./personas/index.ts";
export { loadBundledRegistry } from "./registry/index.ts";
export { SkillManager, type SkillServices } from "./skill-manager.ts";
