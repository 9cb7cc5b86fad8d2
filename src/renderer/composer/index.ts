export { type Composer, initComposer } from "./composer.ts";
export type {
  CharacterAuthoring,
  CharacterAuthoringMarker,
  ComposerPage,
  QuestionReply,
} from "./surroundings.ts";
export { buildWorkbenchEmpty, listHasWorkbenchContent, syncWorkbenchEmptyState } from "./workbench-empty.ts";
