export { getOfficialCharacter, getOfficialCharacterDetail } from "./characters/catalogue.ts";
export { installOfficialCharacter, listWithInstallations, officialSource } from "./installations.ts";
