import type { MessageParams } from "../../../../shared/values/index.ts";

/** What the dialog can tell: the key of each sentence, and whether it is good news. */
export const NOTICES = {
  load_failed: { key: "character.library.loadFailed", tone: "failed" },
  action_failed: { key: "character.library.actionFailed", tone: "failed" },
  unavailable: { key: "character.status.unavailable", tone: "failed" },
  import_failed: { key: "character.import.failed", tone: "failed" },
  too_large: { key: "character.import.tooLarge", tone: "failed" },
  edit_too_large: { key: "character.library.editTooLarge", tone: "failed" },
  disk_full: { key: "code.DISK_FULL", tone: "failed" },
  ordinary_attachment: { key: "character.status.ordinaryAttachment", tone: "asked" },
  name_required: { key: "character.library.nameRequired", tone: "asked" },
  conflict: { key: "character.library.conflict", tone: "asked" },
  unsaved_changes: { key: "character.library.unsavedChanges", tone: "asked" },
  saved_revision: { key: "character.library.savedRevision", tone: "done" },
  restored: { key: "character.library.restored", tone: "done" },
  duplicated: { key: "character.library.duplicated", tone: "done" },
  archived: { key: "character.library.archived", tone: "done" },
  exported: { key: "character.library.exported", tone: "done" },
  import_report: { key: "character.library.importReport", tone: "done" },
  activated: { key: "character.library.activated", tone: "done" },
} as const;

export interface LibraryNotice {
  readonly code: keyof typeof NOTICES;
  readonly params?: MessageParams;
}
