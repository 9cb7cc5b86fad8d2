import { t } from "../../base/index.ts";
import type { CharacterControlState, Notice } from "./state.ts";

const NOTICE_KEYS: Readonly<Record<Notice, string>> = {
  unavailable: "character.status.unavailable",
  disk_full: "code.DISK_FULL",
  ordinary_attachment: "character.status.ordinaryAttachment",
  binding_fallback: "character.status.bindingFallback",
  conflict: "character.status.conflict",
  other_owner: "character.status.otherOwner",
  import_failed: "character.import.failed",
  import_too_large: "character.import.tooLarge",
  import_damaged: "character.import.damaged",
  import_changed: "character.import.changed",
  import_expired: "character.import.expired",
  not_stored: "code.STORAGE_UNAVAILABLE",
};

export const noticeText = (notice: Notice): string => t(NOTICE_KEYS[notice]);

/** Only for a full disk is there something that the user can do before trying again. */
export const failureText = (error: string, otherwiseKey: string): string =>
  t(error === "DISK_FULL" ? "code.DISK_FULL" : otherwiseKey);

export const shownName = (name: string): string => name || t("character.unnamed");

/** The reasons that lie with the model, which the user can change. */
const REASONS_OF_MODEL = ["prompt_budget_exhausted", "provider_unsupported"];

/** Why the latest message was answered without its character. */
export const bypassedText = ({ application }: CharacterControlState): string =>
  t(
    REASONS_OF_MODEL.includes(application?.reason ?? "")
      ? "character.application.bypassedByModel"
      : "character.application.bypassedNote",
  );
