export { type Composer, initComposer } from "./composer.ts";
export { readKeptDraft } from "./kept-drafts.ts";
export { confirmBypassPermission } from "./permission/change-mode.ts";
export type {
  CharacterAuthoring,
  CharacterAuthoringMarker,
  ComposerPage,
  QuestionReply,
} from "./surroundings.ts";
export { buildWorkbenchEmpty, listHasWorkbenchContent, syncWorkbenchEmptyState } from "./workbench-empty.ts";
