export { type NamePromptOptions, promptName, promptProjectName, promptSessionName } from "./name-prompt.ts";
export { initProjectTree, type ProjectTree } from "./project-tree.ts";
export * from "./search-model.ts";
export type {
  OrderCommand,
  PackDialogs,
  PackReviewDecision,
  RecognizedPack,
  SessionStatus,
  SwitchAnswer,
  TreePage,
} from "./surroundings.ts";
