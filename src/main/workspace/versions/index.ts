export { VersionFailure } from "./failure.ts";
export { isCopyOfIgnored } from "./ignored-files.ts";
export { placeIn } from "./moved-folders.ts";
export { CLOCK_STEP_MS, MAX_FILE_BYTES } from "./policy.ts";
export type { LastLook, Standing } from "./repository.ts";
export type { StagedInTrial } from "./staged-files.ts";
export type { TouchedFile } from "./store.ts";
export { type FileSinceTurn, type TurnOfCommand, WorkspaceVersionService } from "./version-service.ts";
export { dateBack } from "./written-time.ts";
