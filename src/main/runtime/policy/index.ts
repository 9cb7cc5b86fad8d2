export { onlyAddsLines } from "./added-lines.ts";
export * from "./attachment-fallback.ts";
export * from "./capabilities.ts";
export {
  callBesidePublishing,
  changesWorkspace,
  countRemovedOutside,
  deletedOnServers,
  filesEndangeredBy,
  filesMovedBy,
  filesNamedIn,
  filesReadBy,
  filesToProtect,
  foldersOf,
  lossesOnServers,
  onlyMovesWithin,
  placesAskedAbout,
  placesAtRiskOutside,
  placesNamedIn,
  placesTakenAway,
  processesEndedBy,
  pushesOf,
  readsGitServers,
  risksIn,
  textsOfScripts,
} from "./command-places.ts";
export * from "./confirmed-actions.ts";
export * from "./error-classification.ts";
export { answersByExitCode } from "./exit-answer.ts";
export * from "./failure-policy.ts";
export * from "./failure-text.ts";
export * from "./foreign-engine-files.ts";
export * from "./grant-scope.ts";
export * from "./learned-write.ts";
export { keysForCommand, mayRunOwnProgram, onlyReads, printsOnlyWeb } from "./own-programs.ts";
export * from "./permission-diagnosis.ts";
export * from "./permission-policy.ts";
export { privatePlacesOpened } from "./private-list.ts";
export { globMatch } from "./shell/risks.ts";
export { describeSkill } from "./skill-drafts.ts";
export type * from "./types.ts";
export * from "./workspace-agreements.ts";
export { leavesWorkspace } from "./workspace-bounds.ts";
