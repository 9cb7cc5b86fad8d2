/*
 * Draws the card with the select of the active model and, where a default exists, the button that
 * restores it. The select reads the overview and the pending switch from the shared changes, and
 * choosing an option activates it there. Restoring goes through the same gate, but keeps its own
 * running flag and status line in the closure, so both outlast a redraw. The texts of the status
 * are functions, evaluated when they are needed, not when the answer comes.
 */
import { html, nothing } from "lit-html";
import wrench from "lucide-static/icons/wrench.svg?raw";
import type { ModelOverview, RestoredDefaultModel } from "../../../../shared/channels/index.ts";
import { client, drawIcon, sentenceFor, showToast, t, tModel, tModelDesc } from "../../../base/index.ts";
import { note, row, type SelectOption, type Status, select, statusLine } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";
import type { ModelChanges } from "./changes.ts";
import { apiErrorMessage } from "./faults.ts";

const SELECT_ID = "modelPresetSelect";

/**
 * The first match wins: with one repaired preset and `wasCustomPreset` true, the repair is what
 * gets told.
 */
function diagnoseRestoreSuccessKey({ diagnostics }: RestoredDefaultModel): string {
  if (diagnostics.repairedCustomPresetCount > 0) return "settings.modelDiagnoseRestoreFixedPollution";
  if (diagnostics.wasCustomPreset) return "settings.modelDiagnoseRestoreFixedCustom";
  if (diagnostics.hadCustomApiGateway) return "settings.modelDiagnoseRestoreFixedGateway";
  return "settings.modelDiagnoseRestoreReady";
}

/**
 * An active id that no preset has still needs an option, or the select would have nothing to show
 * for its value. With an empty id and "m-1" in the settings file, a disabled "m-1" comes first.
 */
function optionsOf({ presets, activePresetId, settingsFile }: ModelOverview): SelectOption[] {
  // The set drops a repeated name: "South" and "s-2" give "South · s-2", while "s-2" twice gives
  // "s-2".
  const options = presets.map((preset) => ({
    value: preset.id,
    label: [...new Set([tModel(preset), preset.model])].filter(Boolean).join(" · "),
    title: tModelDesc(preset),
  }));
  if (presets.some(({ id }) => id === activePresetId)) return options;
  const label = settingsFile.model || t("settings.modelNoneChosen");
  return [{ value: activePresetId, label, disabled: true }, ...options];
}

/** Which model new turns use, and the way back to the service's default. */
export function createCurrentModel(
  { redraw, policy }: PageContext,
  changes: ModelChanges,
): { draw(models: ModelOverview): unknown } {
  let diagnoseRestoreRunning = false;
  let status: Status | null = null;

  async function diagnoseAndRestore(): Promise<void> {
    // The button is only marked `aria-disabled`, which does not stop clicks, so the second one has
    // to be turned away here.
    if (diagnoseRestoreRunning) return;
    // The flag and the running status are set inside the callback because `send` skips it when
    // busy; set earlier, they would announce a request that was not sent.
    const answer = await changes.send(() => {
      diagnoseRestoreRunning = true;
      status = { kind: "info", text: () => t("settings.modelDiagnoseRestoreRunning") };
      redraw();
      return client.diagnoseAndRestoreDefaultModel();
    });
    // Cleared before the answer is looked at, so that each of the branches below draws an idle
    // button.
    diagnoseRestoreRunning = false;
    if (!answer) return;
    if (!answer.ok) {
      status = { kind: "error", text: () => t("settings.modelDiagnoseRestoreFailed") };
      showToast(apiErrorMessage(answer));
    } else if (answer.modelConfigReady) {
      status = { kind: "success", text: () => t(diagnoseRestoreSuccessKey(answer)) };
      showToast(t("toast.modelDiagnoseRestoreDone"), "success");
    } else {
      const code = answer.modelConfigError;
      // A code without a sentence is shown as it is, so "ODD" stays "ODD"; a missing code gives
      // the generic text.
      const error = () => sentenceFor({ code }) ?? (code || t("modelConfig.error.GENERIC"));
      status = { kind: "warning", text: () => t("settings.modelDiagnoseRestorePending", { error: error() }) };
      showToast(status.text(), "warning");
    }
    redraw();
  }

  function drawRestoreButton(): unknown {
    const name = t(`settings.modelDiagnoseRestore${diagnoseRestoreRunning ? "Running" : ""}`);
    return html`<button id="modelDiagnoseRestoreBtn" type="button" class="icon-btn" title=${name} aria-label=${name}
      aria-disabled=${diagnoseRestoreRunning} data-busy=${diagnoseRestoreRunning ? "1" : nothing}
      @click=${diagnoseAndRestore}>${diagnoseRestoreRunning ? nothing : drawIcon(wrench)}</button>`;
  }

  function draw(models: ModelOverview): unknown {
    const { presets, activePresetId, settingsFile, managedByService } = models;
    // Without a service there is no default to go back to.
    const canRestore = managedByService || policy.accountFeatureEnabled();
    // No preset is active, yet the settings file names a model: the description changes and the
    // file's path is shown.
    const fromFile = !activePresetId && settingsFile.model !== "";
    if (presets.length === 0 && !canRestore && !fromFile) return nothing;
    // During a switch the chosen preset is shown instead of the active one, until `activate`
    // clears it.
    const control = select({
      id: SELECT_ID,
      options: optionsOf(models),
      value: changes.switchingTo ?? activePresetId,
      onChange: changes.activate,
    });
    const description = t(fromFile ? "settings.modelFromFile" : "settings.modelCurrentDesc");
    const controls = html`${control}${canRestore ? drawRestoreButton() : nothing}`;
    // The two invisible characters isolate the path as left-to-right text, so that its slashes
    // keep their places within a right-to-left language.
    const file = html`<div class="settings-row">${note(`\u2066${settingsFile.path}\u2069`)}</div>`;
    return html`<div class="settings-card model-current">
        ${row(SELECT_ID, t("settings.modelCurrent"), description, controls)}${fromFile ? file : nothing}
      </div>
      ${statusLine("modelDiagnoseRestoreStatus", status)}`;
  }
  return { draw };
}
