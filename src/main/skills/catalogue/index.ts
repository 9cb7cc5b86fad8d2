export { Registries, type RegistryService } from "./registries.ts";
export {
  isInstallable,
  listAvailableSkills,
  listSkillsForSessionPublic,
  listSkillsPublic,
  nameOf,
} from "./views.ts";
