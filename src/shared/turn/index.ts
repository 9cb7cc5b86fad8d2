export * from "./character-draft-tool.ts";
export { isUnsurelyClosed, mayBeOpened } from "./closed-files.ts";
export { tellOfMail, timeOfMail } from "./earlier-mail.ts";
export { hasFailedExitCode } from "./exit-code.ts";
export { tellUnseen, UNSEEN_KINDS, wordsOfMail } from "./file-contents.ts";
export { showHiddenSigns } from "./hidden-signs.ts";
export { isLearnedSystemTool, LEARNED_TOOL_PREFIX } from "./learned-tool.ts";
export * from "./notice-policy.ts";
export {
  isOwnReadingTool,
  OWN_TOOL_PREFIXES,
  OWN_TOOL_SERVERS,
  type OwnServerKey,
  ownToolOf,
  wantsPrivateWords,
} from "./own-tool-servers.ts";
export { REMEMBER_TOOL } from "./remember-tool.ts";
export {
  isCardLate,
  isCardOpen,
  isScheduleCardTool,
  offersReminder,
  SCHEDULE_CARD_TOOL,
  SCHEDULE_LIST_TOOL,
  type ScheduleProposal,
  taskIdOfCard,
  tellUnanswered,
} from "./schedule-card-tool.ts";
export { isMailInDoubt, mailEndsIn, withStepEnd } from "./step-end.ts";
export { isSubagentTool } from "./subagent-tool.ts";
export * from "./timeline.ts";
export * from "./timeline-activity.ts";
export {
  buildToolPreviewLabel,
  jobName,
  MEDIA_PREVIEW_LABELS,
  type MediaPreviewLabels,
  runsSkillScript,
  toolPreview,
  webLookUpIn,
} from "./timeline-tool-preview.ts";
export * from "./todo-status.ts";
export * from "./token-usage.ts";
export * from "./tool-input.ts";
export * from "./tool-result-display.ts";
export type * from "./turn-facts.ts";
export {
  isFileWritingTool,
  withoutWrittenTexts,
  writtenFiles,
  writtenPaths,
} from "./written-files.ts";
