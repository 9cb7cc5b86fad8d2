/*
 * Draws the decision on a card that is about to be imported: its name and format, a list of facts,
 * its warnings and the buttons. It keeps no state; the summary goes in, and clicks go out through
 * the `commit` and `cancel` that the caller hands over. The kind of duplicate counts twice, as it
 * adds a line to the facts and also decides which buttons are offered.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import shield from "lucide-static/icons/shield-alert.svg?raw";
import { drawIcon, hasText, t } from "../../../base/index.ts";
import { characterAvatar } from "../../avatar.ts";
import type { ImportPreviewSummary } from "../state.ts";
import { shownName } from "../words.ts";
import type { DuplicateChoice } from "./card-import.ts";

/**
 * A code that is missing here is still shown, as the bare code.
 */
const WARNING_KEYS: ReadonlyMap<string, string> = new Map([
  ["EXECUTABLE_REJECTED", "character.import.warningExecutable"],
  ["COMPATIBILITY_REPORT_TRUNCATED", "character.import.warningTruncated"],
]);

/**
 * Each fact that does not apply comes out as `false` and is filtered away at the end, so the order
 * of the array is the order on screen.
 */
function factsOf({
  level,
  supportedCount,
  inertCount,
  bookEntryCount,
  isLong,
  duplicateKind,
  warnings,
}: ImportPreviewSummary) {
  // The level counts a setting that could not be read like a script that was taken out.
  const isUnread = level === "safe_behavior" && !warnings.includes("EXECUTABLE_REJECTED");
  // With `safe_behavior` and no `EXECUTABLE_REJECTED` among the warnings, the key ends in
  // `unread`; with that warning it ends in `safe_behavior`.
  const levelKey = `character.import.level.${isUnread ? "unread" : level}`;
  // A level that has no text is shown as it came. Only `null` leaves the book out, so a count of 0
  // still gets its line.
  return [
    hasText(levelKey) ? t(levelKey) : level,
    t("character.import.supportedFields", { count: supportedCount }),
    t("character.import.inertFields", { count: inertCount }),
    bookEntryCount !== null && t("character.import.book", { count: bookEntryCount }),
    isLong && t("character.longCard"),
    duplicateKind === "exact" && t("character.import.duplicateExact"),
    duplicateKind === "namesake" && t("character.import.namesake"),
    duplicateKind === "canonical" && t("character.import.duplicateCanonical"),
  ].filter(Boolean);
}

function drawWarning(code: string): TemplateResult {
  const key = WARNING_KEYS.get(code);
  return html`<p class="character-import-warning" role="note">${drawIcon(shield)}${key ? t(key) : code}</p>`;
}

interface PaneOptions {
  readonly notice: TemplateResult;
  readonly committing: boolean;
  /**
   * The choice is given only for a namesake: `create_copy` from one button, `update_existing` from
   * the other.
   */
  commit(choice?: DuplicateChoice): void;
  cancel(): void;
}

/** What importing a card would do. Nothing is stored before `commit`. */
export function renderCharacterImportPreview(
  preview: ImportPreviewSummary,
  { notice, committing, commit, cancel }: PaneOptions,
): TemplateResult {
  const name = shownName(preview.name);
  // For example, format `abc_json` in container `png` would read `ABC · PNG`.
  const format = `${preview.format.replace("_json", "")} · ${preview.container}`.toUpperCase();
  // While committing, the button is marked with `aria-disabled` and not `disabled`, so it can keep
  // the keyboard focus. `nothing` removes the attribute again. Both layouts of the foot use this
  // one helper, so the id by which the popover finds and focuses the button exists in either case.
  const commitButton = (key: string, choice?: DuplicateChoice) =>
    html`<button id="characterImportCommitBtn" type="button" class="btn btn-main" aria-disabled=${committing || nothing}
      @click=${() => commit(choice)}>${t(committing ? "character.import.committing" : key)}</button>`;
  return html`<div id="characterImportPreview">
      <div class="character-import-head">
        ${characterAvatar(preview.name)}
        <div class="character-copy">
          <bdi class="character-name" title=${name}>${name}</bdi>
          <span class="character-note">${t("character.import.format", { format })}</span>
        </div>
      </div>
      <ul class="character-import-facts">${factsOf(preview).map((fact) => html`<li>${fact}</li>`)}</ul>
      ${preview.warnings.map(drawWarning)}
    </div>
    ${notice}
    <div class="character-popover-foot is-decision">
      <button id="characterImportCancelBtn" type="button" class="btn" ?disabled=${committing} @click=${cancel}>${t("character.import.cancel")}</button>
      ${
        preview.duplicateKind === "namesake"
          ? html`<button id="characterImportCopyBtn" type="button" class="btn btn-edged" ?disabled=${committing}
              @click=${() => commit("create_copy")}>${t("character.import.keepBoth")}</button>
            ${commitButton("character.import.update", "update_existing")}`
          : commitButton("character.import.commit")
      }
    </div>`;
}
