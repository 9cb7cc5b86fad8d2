export { getOfficialCharacter, getOfficialCharacterDetail } from "./characters/catalogue.ts";
export {
  installedOfficialRevisions,
  installOfficialCharacter,
  listWithInstallations,
  officialSource,
} from "./installations.ts";
