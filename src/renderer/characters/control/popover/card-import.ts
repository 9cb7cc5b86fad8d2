/*
 * Condenses a card's preview into the summary that the control keeps, and commits the card on
 * show. The preview token links the two: the commit sends it, and its outcome is dispatched with
 * it, so that it is not taken for that of a card shown later.
 */
import type { CharacterImportPreview } from "../../../../shared/channels/index.ts";
import { fieldsOf, numberOf, recordsOf, textOf } from "../../../../shared/values/index.ts";
import { client, showToast } from "../../../base/index.ts";
import { importFailureOf } from "../../import-failure.ts";
import { fieldCountsOf, makesNamesake } from "../../import-report.ts";
import type { ControlStore } from "../control-store.ts";
import type { ControlCharacter, ImportPreviewSummary } from "../state.ts";
import { noticeText } from "../words.ts";
import { ownEntry } from "./character-list.ts";

/** What becomes of a card whose character the library has under that name. */
export type DuplicateChoice = "create_copy" | "update_existing";

export function normalizePreview(answer: CharacterImportPreview): ImportPreviewSummary {
  const { previewToken, format, container, canonical, compatibility, characterBook, duplicates, isLong } =
    answer;
  const { supported, inert } = fieldCountsOf(answer);
  const rejected = numberOf(fieldsOf(compatibility.counts).rejectedExecutable) ?? 0;
  const warnings = recordsOf(compatibility.warnings).map(({ code }) => textOf(code));
  // Rejected scripts are told even if the warnings omit them, and come first: a count of 2 with
  // `["ODD"]` gives `["EXECUTABLE_REJECTED", "ODD"]`.
  if (rejected > 0 && !warnings.includes("EXECUTABLE_REJECTED")) warnings.unshift("EXECUTABLE_REJECTED");
  return {
    previewToken,
    format,
    container,
    name: textOf(canonical.name),
    level: textOf(compatibility.level),
    supportedCount: supported,
    inertCount: inert,
    bookEntryCount: characterBook?.entryCount ?? null,
    isLong,
    duplicateKind:
      (makesNamesake(answer) && "namesake") ||
      (duplicates.exact && "exact") ||
      (duplicates.canonical && "canonical"),
    warnings,
  };
}

/** Stores the card that is shown. Answers the character to bind; null when it failed, or was left meanwhile. */
export async function commitImport(
  control: ControlStore,
  choice?: DuplicateChoice,
): Promise<ControlCharacter | null> {
  const { importPreview, importCommitting } = control.state;
  if (!importPreview || importCommitting) return null;
  const { previewToken, duplicateKind } = importPreview;
  control.dispatch({ type: "import.commitStarted" });
  const answer = await client.characterWorlds.commitCharacterImport({
    previewToken,
    duplicateResolution: choice ?? (duplicateKind === "canonical" ? "create_copy" : undefined),
  });
  // Looked up only after the wait, in which the preview may have been closed or replaced. A
  // failure then needs a toast, as its notice would have no place.
  const isShown = control.state.importPreview?.previewToken === previewToken;
  if (!answer.ok) {
    if (!isShown) showToast(noticeText(importFailureOf(answer.error)));
    control.dispatch({ type: "import.commitFailed", previewToken, error: answer.error });
    return null;
  }
  const character = ownEntry(answer.entity);
  // Dispatched even if the preview was left, since the character is stored by now. The null below
  // merely keeps the caller from binding it.
  control.dispatch({ type: "import.committed", previewToken, character });
  return isShown ? character : null;
}
