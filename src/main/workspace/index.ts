export {
  type FileDiffEntry,
  type RevertOptions,
  TurnFileChanges,
  type TurnFileChangesOptions,
  type UndoAnswer,
} from "./turn-file-changes.ts";
export { extractFilePath, isFileWriteTool } from "./write-tools.ts";
