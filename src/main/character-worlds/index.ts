export type { NextBinding } from "./binding/index.ts";
export type { CompiledCharacterContext } from "./compile/index.ts";
export { type CharacterWorlds, openCharacterWorlds } from "./service/index.ts";
export type { CharacterTurn, CharacterTurnRequest } from "./turn/index.ts";
