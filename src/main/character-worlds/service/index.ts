export { type CharacterWorlds, openCharacterWorlds } from "./open.ts";
