export type { LosingFile } from "./at-stake.ts";
export { VersionFailure } from "./failure.ts";
export type { ChangedOutside } from "./held-files.ts";
export { isCopyOfIgnored } from "./ignored-files.ts";
export { lettersOf, linesOfAll, MAYBE_OTHERS } from "./lost-files.ts";
export { placeIn, readPlace } from "./moved-folders.ts";
export type { TurnsWork } from "./open-work.ts";
export { CLOCK_STEP_MS, MAX_FILE_BYTES, MOMENT_MS } from "./policy.ts";
export { closeAsThen } from "./private-then.ts";
export type { LastLook, Standing } from "./repository.ts";
export { findWithSecrets } from "./secret-files.ts";
export {
  describePushCard,
  type FindAtWork,
  NOTHING_UNSENT,
  type PlannedPush,
  type UnsentWork,
} from "./sent-work.ts";
export type { StagedInTrial } from "./staged-files.ts";
export { findFolders, findMovedFolders, type MovedFolder } from "./standing-folders.ts";
export type { TouchedFile } from "./store.ts";
export type { SavedBeside, WhoseIs } from "./taken-in.ts";
export type { UnfinishedWork } from "./unfinished.ts";
export {
  type EndOfCommand,
  type FileSinceTurn,
  type KeptBeforeReject,
  type OthersFile,
  type SavedFile,
  type TurnOfCommand,
  WorkspaceVersionService,
} from "./version-service.ts";
export { dateBack } from "./written-time.ts";
