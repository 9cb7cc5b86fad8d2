export { type CharacterWorlds, openCharacterWorlds } from "./service/index.ts";
