/*
 * Draws the page on which a character is edited, one control for each key in FORM_VALUE_KEYS.
 * Controls are filled from form.initialValues, and what is typed goes out as form.typed actions,
 * so text flows from the page to the state and not back. Saving reads no control here: the submit
 * handler just calls saveForm. The decisions about layout also rest on the initial values, which
 * keeps the page steady while someone types.
 */
import { html, nothing } from "lit-html";
import { t } from "../../../base/index.ts";
import { BROUGHT_FIELDS, FORM_VALUE_KEYS, type FormField, type LibraryForm } from "../model/form.ts";
import type { Scene } from "./intents.ts";
import { nameInSentence } from "./parts.ts";

/**
 * Holds text keys, not texts, so that t runs at each draw and follows the current language. The
 * detail view uses the same table for its headings.
 */
export const FORM_FIELD_LABELS: Record<FormField, string> = {
  name: "character.library.fieldName",
  description: "character.library.fieldDescription",
  personality: "character.library.fieldPersonality",
  scenario: "character.library.fieldScenario",
  exampleDialogue: "character.library.fieldExampleDialogue",
  creatorNotes: "character.library.fieldCreatorNotes",
  systemPrompt: "character.library.fieldSystemPrompt",
  postHistoryInstructions: "character.library.fieldPostHistoryInstructions",
  tags: "character.library.fieldTags",
};

/** The layout of a megabyte of text holds the page for seconds, so a longer one waits until it is asked for. */
const UNFOLDED_CHARS = 50_000;

export function renderForm(scene: Scene, form: LibraryForm) {
  const { state, intents } = scene;
  const save = (event: Event) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    void intents.saveForm();
  };
  return html`<form class="library-page" @submit=${save}>
    <div class="library-page-body">
      <header class="library-page-head">
        <h3>${t("character.library.editTitle", { name: nameInSentence(form.initialValues.name) })}</h3>
        <span class="library-badge" data-library-revision>
          ${t("character.library.revisionLabel", { number: form.revisionNumber })}
        </span>
      </header>
      ${FORM_VALUE_KEYS.map((field) => drawField(scene, form, field))}
    </div>
    <footer class="library-page-foot">
      <p class="library-note">${t("character.library.editHint")}</p>
      <button type="button" class="btn btn-edged" data-library-back
        @click=${() => intents.dispatch({ type: "view.closed" })}>${t("character.library.cancel")}</button>
      <button type="submit" class="btn btn-main" data-library-save aria-disabled=${state.busy}>
        ${t("character.library.save")}
      </button>
    </footer>
  </form>`;
}

function drawField(scene: Scene, form: LibraryForm, field: FormField) {
  // A brought field appears only if the character came with text in it. The test is on the initial
  // value, so clearing the field while editing does not make it vanish.
  if (BROUGHT_FIELDS.some((brought) => brought === field) && !form.initialValues[field]) return nothing;
  const label = t(FORM_FIELD_LABELS[field]);
  const drawn = html`<label class="library-field"><span>${label}</span>${drawControl(scene, form, field)}</label>`;
  // Measured on the initial text: 50,000 characters stay open, 50,001 are folded. Measuring the
  // typed text would move the control into another template at the threshold, and a new control
  // would replace the one in use.
  if (form.initialValues[field].length <= UNFOLDED_CHARS) return drawn;
  return html`<details class="library-long-field">
    <summary>${t("character.library.showLongText", { field: label })}</summary>
    ${drawn}
  </details>`;
}

/** A control gets its text once. No redraw writes to it again, so the caret and a running composition stay. */
function drawControl({ intents }: Scene, form: LibraryForm, field: FormField) {
  const typed = ({ target }: Event) => {
    // The check narrows the event's target to an element that has a value.
    if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)
      intents.dispatch({ type: "form.typed", field, value: target.value });
  };
  // lit-html compares a bound value with the one it bound last, not with what the control holds.
  // As long as this string stays the same, nothing is written over the typed text.
  const text = form.initialValues[field];
  // Name and tags are single lines. While saving, the controls are readonly rather than disabled,
  // so they keep the focus and their text can still be selected.
  return field === "name" || field === "tags"
    ? html`<input class="field" data-field=${field} autocomplete="off" .value=${text}
        ?readonly=${form.isSaving} @input=${typed} />`
    : html`<textarea class="field" data-field=${field} rows="3" .value=${text}
        ?readonly=${form.isSaving} @input=${typed}></textarea>`;
}
