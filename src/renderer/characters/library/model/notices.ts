/*
 * Ties each notice code to the message key of its sentence and to a tone, and gives the shape in
 * which the library's state holds a notice. The tone is "failed" for what went wrong, "asked" for
 * what needs the user's attention or decision, and "done" for what succeeded. Because the table is
 * `as const`, its keys are the only codes that a notice can carry, so a new notice starts with an
 * entry here.
 */
import type { MessageParams } from "../../../../shared/values/index.ts";

/** What the dialog can tell: the key of each sentence, and whether it is good news. */
export const NOTICES = {
  load_failed: { key: "character.library.loadFailed", tone: "failed" },
  action_failed: { key: "character.library.actionFailed", tone: "failed" },
  unavailable: { key: "character.status.unavailable", tone: "failed" },
  import_failed: { key: "character.import.failed", tone: "failed" },
  import_too_large: { key: "character.import.tooLarge", tone: "failed" },
  import_damaged: { key: "character.import.damaged", tone: "failed" },
  import_changed: { key: "character.import.changed", tone: "failed" },
  import_expired: { key: "character.import.expired", tone: "failed" },
  edit_too_large: { key: "character.library.editTooLarge", tone: "failed" },
  disk_full: { key: "code.DISK_FULL", tone: "failed" },
  name_taken: { key: "code.EXPORT_DESTINATION_EXISTS", tone: "failed" },
  name_unusable: { key: "character.library.exportNameUnusable", tone: "failed" },
  folder_unusable: { key: "character.library.exportFolderUnusable", tone: "failed" },
  export_uncertain: { key: "character.library.exportUncertain", tone: "failed" },
  other_owner: { key: "character.status.otherOwner", tone: "failed" },
  not_stored: { key: "code.STORAGE_UNAVAILABLE", tone: "failed" },
  file_missing: { key: "code.CHARACTER_ASSET_UNAVAILABLE", tone: "failed" },
  ordinary_attachment: { key: "character.status.ordinaryAttachment", tone: "asked" },
  name_required: { key: "character.library.nameRequired", tone: "asked" },
  conflict: { key: "character.library.conflict", tone: "asked" },
  edit_conflict: { key: "character.library.editConflict", tone: "asked" },
  unsaved_changes: { key: "character.library.unsavedChanges", tone: "asked" },
  saved_revision: { key: "character.library.savedRevision", tone: "done" },
  restored: { key: "character.library.restored", tone: "done" },
  duplicated: { key: "character.library.duplicated", tone: "done" },
  archived: { key: "character.library.archived", tone: "done" },
  exported: { key: "character.library.exported", tone: "done" },
  exported_without_picture: { key: "character.library.exportedWithoutPicture", tone: "done" },
  exported_in_part: { key: "character.library.exportedInPart", tone: "done" },
  exported_bare: { key: "character.library.exportedBare", tone: "done" },
  unarchived: { key: "character.library.unarchived", tone: "done" },
  was_archived: { key: "character.library.wasArchived", tone: "asked" },
  import_report_with_book: { key: "character.library.importReportWithBook", tone: "done" },
  import_known: { key: "character.library.importKnown", tone: "done" },
  import_report: { key: "character.library.importReport", tone: "done" },
  activated: { key: "character.library.activated", tone: "done" },
} as const;

/**
 * It holds no sentence itself: the code leads to key and tone through `NOTICES`. With the code
 * "conflict", for example, it stands for the key "character.library.conflict" and the tone
 * "asked". The state has room for one notice, so a later one replaces it, and a change of view
 * clears it.
 */
export interface LibraryNotice {
  /**
   * Renaming an entry of the table breaks each place that uses its code at compile time, such as
   * "load_failed" and "action_failed" in the reducer.
   */
  readonly code: keyof typeof NOTICES;
  /**
   * The type does not tie these to the code, so whoever sets the notice has to bring the values
   * that its sentence needs.
   */
  readonly params?: MessageParams;
  /** Conversations in which the character answers as before. */
  readonly behind?: readonly string[];
  /** The character that the notice offers to bring back. */
  readonly archivedId?: string;
}
