/* Writing the library. The tool broker comes in here, so that it need not load the rest of the area. */

export { CharacterAuthoringService } from "./authoring-service.ts";
export { normalizeCharacterCanonical } from "./normalize-character.ts";
export { readOwnCharacters, type WantedCard } from "./own-characters.ts";
export {
  type DraftLibrary,
  type DraftRequest,
  openDraftLibrary,
  type SavedDraft,
  saveDraft,
} from "./save-draft.ts";
