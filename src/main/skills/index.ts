export type { LearnedContext } from "./guide/index.ts";
export type { InstalledSkill } from "./installed/index.ts";
export {
  BUNDLED_SKILL_IDS,
  installedSkillsDir,
  MANDATORY_PLATFORM_SKILL_IDS,
  type SkillManifest,
} from "./manifest/index.ts";
export * from "./personas/index.ts";
export {
  loadBundledRegistry,
  type SkillCapabilityContract,
  type SkillRegistry,
  type SkillRegistryEntry,
} from "./registry/index.ts";
export { SkillManager, type SkillServices } from "./skill-manager.ts";
