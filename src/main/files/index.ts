export { detectArchiveFormat, isArchiveFilePath, isSemanticZipContainerPath } from "./archive-format.ts";
export { emptyStagingFolder, type UnfinishedTurns } from "./empty-staging.ts";
export { extensionOf, getFileFilters, isTextFile } from "./file-kinds.ts";
export { getDimensions, getThumbnail } from "./images.ts";
export {
  type FileLocation,
  readableFilePath,
  resolveLiveFilePath,
  withLiveFilePath,
} from "./live-path.ts";
export { FileStagingManager, StagingError, type StagingFailure } from "./staging-manager.ts";
