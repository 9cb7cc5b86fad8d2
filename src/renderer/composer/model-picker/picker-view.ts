/*
 * Turns the state of one conversation's models into the template of the picker. Nothing here
 * changes that state: each choice goes through saveSelection, which ignores it during another save
 * and has the picker drawn again either way. The same list serves both modes, with radios for one
 * manual model and checkboxes for the automatic pool. The checked state is compared with the live
 * input, because the browser has already switched it before a choice is accepted.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { live } from "lit-html/directives/live.js";
import { repeat } from "lit-html/directives/repeat.js";
import cross from "lucide-static/icons/x.svg?raw";
import type { ModelOption, ModelSelection } from "../../../shared/channels/index.ts";
import { icon, showToast, t } from "../../base/index.ts";
import type { ConversationModels } from "./selection.ts";

/**
 * Without setUp the button that leads to managing models is not drawn.
 */
interface PickerActions {
  close(): void;
  /** Leads to where models are added. */
  setUp: (() => void) | undefined;
}

/** While a save is on its way the controls say that they rest, and keep the focus that disabled ones would lose. */
export function drawPicker(bound: ConversationModels, { close, setUp }: PickerActions): TemplateResult {
  const { models, selection, isSaving } = bound;
  const listId = selection.mode === "manual" ? "modelSelectionManualList" : "modelSelectionAutoList";
  const autoModelIds = models.map(({ id }) => id);
  // A manual choice can be reset even when there are no models, as that is the way out of a choice
  // that is gone.
  const hasNothingToReset = models.length === 0 && selection.mode === "auto";
  // The manual model is not named here, so saveSelection keeps the stored one.
  const reset = () => bound.saveSelection({ mode: "auto", autoPoolMode: "recommended", autoModelIds });
  const manage = () => {
    close();
    setUp?.();
  };
  const emptyKey = emptyKeyOf(bound);
  // Row keys carry the mode: auto/quick and manual/quick are different rows, so a switch makes new
  // inputs instead of turning checkboxes into radios. The guard with an empty list makes the close
  // icon only once.
  return html`
    <div class="model-selection-head">
      <h2 id="modelSelectionTitle">${t("composer.modelSelectTitle")}</h2>
      <button id="modelSelectionClose" type="button" class="icon-btn" title=${t("common.close")}
        aria-label=${t("common.close")} @click=${close}>${guard([], () => icon(cross))}</button>
    </div>
    <p class="model-selection-note">${t("composer.modelSelectHint")}</p>
    <div class="model-selection-modes" role="radiogroup" aria-labelledby="modelSelectionTitle">
      ${drawMode(bound, "auto", "Auto")}${drawMode(bound, "manual", "Manual")}
    </div>
    ${emptyKey ? html`<p id="modelSelectionEmpty" class="model-selection-note">${t(emptyKey)}</p>` : nothing}
    <div id=${listId} class="model-selection-list">
      ${repeat(
        models,
        ({ id }) => `${selection.mode}/${id}`,
        (model) => drawModel(bound, model),
      )}
    </div>
    <div class="model-selection-foot">
      <button id="modelSelectionReset" type="button" class="btn" ?disabled=${hasNothingToReset}
        aria-disabled=${isSaving || hasNothingToReset} @click=${reset}>${t("composer.modelReset")}</button>
      ${setUp ? html`<button type="button" class="btn" @click=${manage}>${t("composer.modelManage")}</button>` : nothing}
    </div>
    <p id="modelSelectionStatus" class="model-selection-note ${bound.lastSave === "failed" ? "is-failed" : ""}"
      role="status">${statusOf(bound)}</p>
  `;
}

function emptyKeyOf({ models, selection, isLoaded }: ConversationModels): string | null {
  // An empty list means that none were added only after a successful read; before that, or after a
  // failed one, the models are just not available.
  if (models.length === 0) return isLoaded ? "composer.modelNoneAdded" : "composer.modelNoModels";
  return selection.mode === "auto" && selection.autoModelIds.length === 0 ? "composer.modelPoolEmpty" : null;
}

function statusOf({ isSaving, lastSave }: ConversationModels): string {
  if (isSaving) return t("composer.modelSaving");
  if (lastSave === "failed") return t("composer.modelSaveFailed");
  return lastSave === "done" ? t("composer.modelSelectionSaved") : "";
}

function drawMode(bound: ConversationModels, mode: ModelSelection["mode"], name: string): TemplateResult {
  const { models, selection, isSaving } = bound;
  // Falls back to the first model when the stored one is gone: with quick and deep listed and
  // "gone" stored, manual starts with quick. With no models the radios are disabled.
  const manual = models.find(({ id }) => id === selection.manualModelId) ?? models[0];
  // A click during a save changes the radio but not the selection; the redraw that follows sets it
  // back through live.
  return html`<label>
    <input id="modelSelectionMode${name}" type="radio" name="model-selection-modes"
      .checked=${live(selection.mode === mode)} ?disabled=${models.length === 0}
      aria-disabled=${isSaving || models.length === 0}
      @change=${() => bound.saveSelection({ mode, manualModelId: manual?.id ?? "" })} />
    ${t(`composer.model${name}`)}
  </label>`;
}

function drawModel(bound: ConversationModels, { id, label, modelID }: ModelOption): TemplateResult {
  const { mode, manualModelId, autoModelIds: pool } = bound.selection;
  const isChosen = mode === "manual" ? id === manualModelId : pool.includes(id);
  const choose = (event: Event) => {
    if (mode === "manual") return bound.saveSelection({ manualModelId: id });
    // With quick and deep in the pool, unticking quick leaves deep alone, and unticking deep after
    // that gives an empty list, which is not saved. Each accepted tick makes the pool custom, even
    // one that completes it again.
    const autoModelIds = isChosen ? pool.filter((each) => each !== id) : [...pool, id];
    if (autoModelIds.length > 0) return bound.saveSelection({ autoPoolMode: "custom", autoModelIds });
    // Nothing is saved on this path, so no redraw follows and the tick has to be put back by hand.
    (event.currentTarget as HTMLInputElement).checked = true;
    showToast(t("composer.modelKeepOne"), "warning");
  };
  return html`<label class="model-selection-row" title="${label} (${modelID})">
    <input type=${mode === "manual" ? "radio" : "checkbox"} name="model-selection-${mode}" value=${id}
      .checked=${live(isChosen)} aria-disabled=${bound.isSaving} @change=${choose} />
    <b><bdi>${label}</bdi></b><span><bdi>${modelID}</bdi></span>
  </label>`;
}
