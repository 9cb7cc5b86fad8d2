export { summarizePersonaDetail, summarizePersonaEntity } from "./persona-summaries.ts";
export type * from "./records.ts";
export { CharacterWorldsRepository } from "./repository.ts";
