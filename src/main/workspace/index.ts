export * from "./apps/index.ts";
export { changingCalls, filesOfCommand, filesOfJob, printsAnything } from "./changing-call.ts";
export {
  extractPath,
  inspectPath,
  listArchive,
  readArchiveEntry,
  samplePath,
} from "./file-intelligence/index.ts";
export { FileVerdicts, nameFiles } from "./file-verdicts.ts";
export { indexPath, queryIndex, WorkspaceIndex } from "./knowledge/index.ts";
export { OwnFiles } from "./own-files.ts";
export * from "./packs/index.ts";
export { TurnFileChanges } from "./turn-file-changes.ts";
export {
  CLOCK_STEP_MS,
  describePushCard,
  findWithSecrets,
  type KeptBeforeReject,
  NOTHING_UNSENT,
  type PlannedPush,
  type UnfinishedWork,
  type UnsentWork,
  VersionFailure,
  WorkspaceVersionService,
} from "./versions/index.ts";
export { isNoWork } from "./work-places.ts";
