export { jsonCardCandidate } from "./card-candidate.ts";
export { type CardParseOptions, parseJsonCharacterCard } from "./card-parser.ts";
export { FIELD_DEFINITIONS } from "./character-fields.ts";
export type * from "./types.ts";
