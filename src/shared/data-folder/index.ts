/** Ends the name of the folder in which the browser that shows files keeps what is too long for an answer. */
export const OFFLINE_FOLDER = "-offline";

/**
 * The folders that the assistant's commands and tools open in the application's data folder. As soon as the user keeps anything private, all
 * else there is closed to them: it tells of conversations, and these may have been about that. So a new store needs no word here,
 * and only what they work with gets its name from here.
 */
export const OPEN_DATA = {
  programs: "runtime-bin",
  engineProgram: "tovix-bin",
  runtimePacks: "runtime-packs",
  skills: "tovix-config/skills",
  /** Skills that are being made. */
  skillInbox: "learned-skills-inbox",
  attachments: "file-staging",
  phoneAttachments: "mobile-command-attachments",
  documents: "document-query-index",
  browserOutput: "browser-output",
  offlineBrowserOutput: `browser-output${OFFLINE_FOLDER}`,
  engineOutput: "opencode-shared/data/opencode/tool-output",
  /** Of learned web systems. */
  webSessions: "web-sessions",
  webProfiles: "web-profiles",
  clinicalKeys: "clinical-keys",
} as const;
