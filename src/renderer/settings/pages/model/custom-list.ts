/*
 * Draws a row for each custom preset of the overview, with its connection and the buttons to use,
 * edit and delete it. Use and delete go through the shared changes, edit hands the preset to the
 * form. The list holds no state: which row is active or pending is read afresh at each drawing.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { ModelOverview, ModelPreset } from "../../../../shared/channels/index.ts";
import { t, tModel } from "../../../base/index.ts";
import { button } from "../../sheet/controls.ts";
import type { ModelChanges } from "./changes.ts";
import type { CustomForm } from "./custom-form.ts";

function connectionOf({ baseUrl, protocol, apiKeySet }: ModelPreset): string {
  if (baseUrl) return [baseUrl, protocol].filter(Boolean).join(" · ");
  return apiKeySet ? t("settings.modelCustomOwnKey") : "";
}

/** The user's own models. While there are none, the form that adds one says what belongs here. */
export function drawCustomList(models: ModelOverview, changes: ModelChanges, form: CustomForm): unknown {
  const own = models.presets.filter((preset) => preset.custom);
  if (own.length === 0) return nothing;

  // The form is asked after the wait, since the user may have opened another model meanwhile. It
  // is emptied only if the deletion succeeded and it still holds the deleted model, which could no
  // longer be updated.
  const remove = async ({ id }: ModelPreset) => {
    if ((await changes.remove(id)) && form.editingCustomPresetId === id) form.setCustomEditMode(null);
  };
  const drawRow = (preset: ModelPreset): TemplateResult => {
    const isActive = preset.id === models.activePresetId;
    const connection = connectionOf(preset);
    return html`<li class="settings-row model-row" data-preset-id=${preset.id}>
      <div>
        <p><bdi class="settings-row-name">${tModel(preset)}</bdi> <bdi class="model-id">${preset.model}</bdi></p>
        <p class="settings-note" title=${connection}><bdi>${connection}</bdi></p>
        ${preset.apiKeyLocked ? html`<p class="model-locked">${t("settings.modelKeyLocked")}</p>` : nothing}
      </div>
      ${
        isActive
          ? html`<span class="settings-pill is-on">${t("settings.modelInUse")}</span>`
          : button({
              label: t("settings.modelCustomUse"),
              look: "plain",
              busy: changes.switchingTo === preset.id,
              onClick: () => changes.activate(preset.id),
            })
      }
      ${button({ label: t("settings.modelCustomEdit"), look: "plain", onClick: () => form.setCustomEditMode(preset) })}
      ${button({ label: t("settings.modelCustomDelete"), look: "danger", onClick: () => remove(preset) })}
    </li>`;
  };
  // Keyed by id, so that a row's elements stay with their model when the list changes, and the
  // focus does not pass to the button of another one.
  return html`<ul id="modelCustomList" class="settings-card" aria-label=${t("settings.modelCustomTitle")}>
    ${repeat(own, ({ id }) => id, drawRow)}
  </ul>`;
}
