export type { CheckpointWrite } from "./checkpoint-store.ts";
export { namesakesOf, ownCharacters } from "./own-characters.ts";
export { summarizePersonaDetail, summarizePersonaEntity } from "./persona-summaries.ts";
export { readAsset } from "./read-asset.ts";
export type * from "./records.ts";
export { CharacterWorldsRepository } from "./repository.ts";
export type { RevisionStore } from "./revision-store.ts";
