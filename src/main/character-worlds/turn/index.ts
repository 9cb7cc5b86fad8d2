export {
  type CharacterTurn,
  type CharacterTurnRequest,
  CharacterWorldsRuntime,
} from "./character-runtime.ts";
