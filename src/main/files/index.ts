export { detectArchiveFormat, isArchiveFilePath } from "./archive-format.ts";
export { lookBesideJobs } from "./arrivals.ts";
export { findClosedByTovix } from "./closed-by-tovix.ts";
export {
  askForWork,
  beforeMove,
  type ConversationsWork,
  copyForConversation,
  copyIfKnown,
  isKnownTo,
  isWrittenByOthers,
  knowsPrivate,
} from "./conversations-work.ts";
export { emptyStagingFolder } from "./empty-staging.ts";
export { extensionOf, getFileFilters } from "./file-kinds.ts";
export { readFirstBytes } from "./first-bytes.ts";
export { sourcesOfTold, wasGivenPrivate, writtenAtWork } from "./given-work.ts";
export { isWatched } from "./held-files.ts";
export { dataUrl, getDimensions, getThumbnail, MOST_PICTURE_BYTES, pictureForModel } from "./images.ts";
export { forgetSentCopies, keepDraftCopies, keepSentCopies } from "./kept-copies.ts";
export { findKeptFromView, isKeptFromView } from "./kept-from-view.ts";
export { findUnwilling } from "./listed-recipients.ts";
export {
  findOpenFiles,
  resolveLiveFilePath,
  withLiveFilePath,
  withOpenCopies,
} from "./live-path.ts";
export { findBlackened, findSources, isOfOfficeProgram, isOthersWork, statesOfFile } from "./made-copies.ts";
export {
  findAttachedPrivate,
  findMailedPrivate,
  findMisplaced,
  ownNameOf,
  uncheckedMail,
  whichTellPrivate,
} from "./mailed-contents.ts";
export { readPagesWith } from "./page-texts.ts";
export { type PassedOver, readPassedOver } from "./passed-over.ts";
export { PlaceWatch } from "./place-watch.ts";
export { findPrivateAmong } from "./private-among.ts";
export {
  askForEarlierWork,
  closeAgain,
  closeCopiesElsewhere,
  type EndedWork,
  findReadOf,
  findToldOf,
  findToldOfListed,
  followCommand,
  followPrivatePlaces,
  guardPrivatePlaces,
  holdNewWork,
  lookForPrivateCopies,
  lookForPrivatePlaces,
  lookOnceFound,
  movePrivateBack,
  noticePrivatePlaces,
  openWritten,
  settleUnjudged,
  untilJudged,
} from "./private-looks.ts";
export {
  type AlikeFile,
  newlyListed,
  type PrivateNews,
  takeListedPlaces,
  tellWritersWith,
  type WrittenFile,
} from "./private-news.ts";
export { findPrivatePlaces, readTextIfAny, usersAmong } from "./private-places.ts";
export { whetherPutBy } from "./put-by-turns.ts";
export { findCalledPrivate, isCalledPrivate } from "./read-before.ts";
export { SKIPPED_NAMES } from "./renamed-private-places.ts";
export { FileStagingManager } from "./staging-manager.ts";
export { isClosing } from "./suspicion.ts";
export type { ToldFile } from "./told-elsewhere.ts";
export { keepsPrivate, tellsPrivate } from "./told-in-words.ts";
export { unseenSince } from "./working-commands.ts";
export { askForJobs, leaveToApplication } from "./written-by-jobs.ts";
