export { type NamePromptOptions, promptName, promptProjectName, promptSessionName } from "./name-prompt.ts";
export { initProjectTree, type ProjectTree } from "./project-tree.ts";
export type {
  SessionStatus,
  SwitchAnswer,
  TreePage,
} from "./surroundings.ts";
