import { html, nothing } from "lit-html";
import type { ModelOverview } from "../../../../shared/channels/index.ts";
import { client, t } from "../../../base/index.ts";
import { button, form, labelled, note, select, textField } from "../../sheet/controls.ts";
import type { PageContext } from "../../sheet/page.ts";
import { createAttempt, finishSave } from "./attempt.ts";
import type { ModelChanges } from "./changes.ts";

type Provider = ModelOverview["catalog"][number];

const linkTo = (keysUrl: string) =>
  html`<p class="settings-note">
    <a href=${keysUrl} target="_blank" rel="noopener noreferrer"
      >${t("settings.modelGetKey", { site: new URL(keysUrl).host })}</a
    >
  </p>`;

/** Adds a model of a known provider: the user brings only the key. */
export function createCatalogForm(
  context: PageContext,
  changes: ModelChanges,
): { draw(models: ModelOverview, look: "main" | "edged"): unknown } {
  const attempt = createAttempt(context, "modelCatalogStatus");
  const draft = { providerId: "", model: "", apiKey: "" };

  async function add(provider: Provider, model: string, withoutEncryption?: true): Promise<void> {
    const { label, baseUrl, protocol } = provider;
    const apiKey = draft.apiKey.trim();
    if (!model) return attempt.refuse({ ok: false, error: "INVALID_MODEL" });
    if (!apiKey) return attempt.refuse({ ok: false, error: "INVALID_API_KEY" });
    const values = {
      label,
      model,
      baseUrl,
      apiKey,
      protocol,
      ...(withoutEncryption && { withoutEncryption }),
    };
    const saved = await attempt.run(
      () => changes.send(() => client.saveCustomModel(values)),
      () => void add(provider, model, true),
    );
    if (!saved) return;
    draft.apiKey = "";
    await finishSave(saved, "added", { attempt, changes });
  }

  function draw({ catalog }: ModelOverview, look: "main" | "edged"): unknown {
    const provider = catalog.find(({ id }) => id === draft.providerId) ?? catalog[0];
    if (!provider) return nothing;
    // A list that is renewed in another order must not change whom the typed key goes to.
    draft.providerId = provider.id;
    const model = provider.models.find((each) => each === draft.model) ?? provider.models[0] ?? "";
    const providers = select({
      id: "modelCatalogProvider",
      options: catalog.map(({ id, label }) => ({ value: id, label: label || id })),
      value: provider.id,
      onChange(providerId) {
        draft.providerId = providerId;
        attempt.tell(null);
      },
    });
    const models = select({
      id: "modelCatalogModel",
      options: provider.models.map((value) => ({ value, label: value })),
      value: model,
      onChange(chosen) {
        draft.model = chosen;
        context.redraw();
      },
    });
    return html`<div id="modelCatalogBlock" class="settings-card">
      ${form(
        () => add(provider, model),
        html`<div><h4>${t("settings.modelAddTitle")}</h4>${note(t("settings.modelAddDesc"))}</div>
          <div class="settings-pair">
            ${labelled("modelCatalogProvider", t("settings.modelProvider"), providers)}
            ${labelled("modelCatalogModel", t("settings.modelPickModel"), models)}
          </div>
          ${provider.keysUrl ? linkTo(provider.keysUrl) : nothing}
          <div class="settings-pair is-inline">
            ${textField({
              id: "modelCatalogKey",
              kind: "password",
              label: t("settings.modelCustomApiKey"),
              placeholder: t("settings.modelCatalogKeyPlaceholder"),
              value: draft.apiKey,
              faultToldBy: attempt.faultToldBy("apiKey"),
              onInput(value) {
                draft.apiKey = value;
              },
            })}
            ${button({
              id: "modelCatalogAddBtn",
              look,
              label: t(attempt.isRunning ? "settings.modelVerifying" : "settings.modelCustomAdd"),
              busy: attempt.isRunning,
            })}
          </div>
          ${attempt.draw()}`,
      )}
    </div>`;
  }
  return { draw };
}
