/*
 * Draws a folded form for the address, protocol and key that the current model's requests use, and
 * saves or resets them. What the user types is laid over the stored values, so a new overview can
 * arrive without wiping an edit. Saving and resetting share one function, which differs by mode
 * and goes through the attempt and the shared gate. Only a success drops the typed values, after
 * which the fields show the stored ones again.
 */
import { html, nothing } from "lit-html";
import type { ModelOverview } from "../../../../shared/channels/index.ts";
import { client, showToast, t } from "../../../base/index.ts";
import { button, form, note, textField } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";
import { createAttempt } from "./attempt.ts";
import type { ModelChanges } from "./changes.ts";
import { createFold, normalizeProtocolValue, protocolSelect } from "./form-parts.ts";

type Gateway = ModelOverview["apiGateway"];
type Connection = { baseUrl: string; protocol: string; apiKey: string };

/** Sends the current model's requests to another address, or with another key. */
export function createGatewayForm(
  context: PageContext,
  changes: ModelChanges,
): { draw(models: ModelOverview): unknown } {
  const attempt = createAttempt(context, "modelApiStatus");
  const block = createFold("modelApiOverrideBlock", context.redraw);
  /** The fields that were changed; the others show what is stored. */
  let typed: Partial<Connection> = {};

  // The typed values come last and win by being present, not by being filled: an address that was
  // emptied stays empty instead of springing back to the stored one.
  const shown = ({ baseUrl, protocol }: Gateway): Connection => ({
    baseUrl,
    protocol: normalizeProtocolValue(protocol),
    apiKey: "",
    ...typed,
  });
  const keep = (name: keyof Connection) => (value: string) => {
    typed[name] = value;
  };

  async function saveApiGateway(mode: Gateway["mode"], gateway: Gateway): Promise<void> {
    // The reset button is not drawn as busy, so it can be clicked during a save; this keeps the
    // two from overlapping.
    if (attempt.isRunning) return;
    const { baseUrl, protocol, apiKey } = shown(gateway);
    // The stored key is not in the form, so an empty `apiKey` means that none was typed. A reset
    // sends the shown values along too, with "builtin" as the mode.
    const values = { mode, baseUrl: baseUrl.trim(), protocol, apiKey: apiKey.trim() };
    if (!(await attempt.run(() => changes.send(() => client.setModelApiGateway(values))))) return;
    // Dropped only now, so that a refused save can be mended and sent again. This also takes the
    // typed key off the page.
    typed = {};
    context.redraw();
    showToast(t(mode === "custom" ? "toast.modelApiSaved" : "toast.modelApiReset"), "success");
  }

  function draw({ apiGateway: gateway, activePresetId, settingsFile }: ModelOverview): unknown {
    const hasModel = activePresetId !== "" || settingsFile.model !== "";
    // Without a model there are no requests to redirect. A custom connection is drawn even then,
    // since it could not be reset otherwise.
    if (!hasModel && gateway.mode !== "custom") return nothing;
    const { baseUrl, protocol, apiKey } = shown(gateway);
    // An empty hint does two things below: it leaves out the note and gives the key field an empty
    // placeholder.
    const hint = gateway.apiKeySet ? gateway.apiKeyHint : "";
    const reset = { id: "modelApiResetBtn", onClick: () => saveApiGateway("builtin", gateway) };
    const content = html`${note(t("settings.modelApiDesc"))}
      <div class="settings-pair">
        ${textField({
          id: "modelApiBaseUrl",
          kind: "url",
          label: t("settings.modelCustomBaseUrl"),
          placeholder: gateway.defaultBaseUrl || t("settings.modelCustomBaseUrlPlaceholder"),
          value: baseUrl,
          faultToldBy: attempt.faultToldBy("baseUrl"),
          onInput: keep("baseUrl"),
        })}
        ${protocolSelect("modelApiProtocol", protocol, keep("protocol"))}
      </div>
      ${textField({
        id: "modelApiKey",
        kind: "password",
        label: t("settings.modelCustomApiKey"),
        placeholder: hint && t("settings.modelCustomApiKeyKeepPlaceholder"),
        value: apiKey,
        faultToldBy: attempt.faultToldBy("apiKey"),
        onInput: keep("apiKey"),
      })}
      ${hint ? note(t("settings.modelApiKeyHint", { hint })) : nothing}
      ${gateway.apiKeyLocked ? html`<p class="model-locked">${t("settings.modelKeyLocked")}</p>` : nothing}
      <div class="settings-actions">
        ${button({ id: "modelApiSaveBtn", label: t("settings.modelCustomSave"), busy: attempt.isRunning })}
        ${button({ ...reset, look: "plain", label: t("settings.modelApiReset") })}
      </div>
      ${attempt.draw()}`;
    const fields = form(() => saveApiGateway("custom", gateway), content);
    return block.draw(t("settings.modelApiOverrideAdvanced"), fields);
  }
  return { draw };
}
