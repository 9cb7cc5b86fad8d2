export { isPngSignature } from "./chunks.ts";
export { parseCharacterCard } from "./png-card.ts";
export { replaceCardInPng } from "./write-card.ts";
