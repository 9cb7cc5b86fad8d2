/*
 * Puts the model page together from its parts and connects them to one shared set of changes.
 * Answers and pushed overviews both end in the same store, and its `draw` passes the overview on
 * to the parts. The parts are created once per page context, so their drafts and folds outlast
 * single drawings.
 */
import "./model.css";
import { html } from "lit-html";
import chip from "lucide-static/icons/cpu.svg?raw";
import type { ModelOverview } from "../../../../shared/channels/index.ts";
import { client, t } from "../../../base/index.ts";
import { lead } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createCatalogForm } from "./catalog-form.ts";
import { createModelChanges } from "./changes.ts";
import { createCurrentModel } from "./current-model.ts";
import { createCustomForm } from "./custom-form.ts";
import { drawCustomList } from "./custom-list.ts";
import { createGatewayForm } from "./gateway-form.ts";
import "./texts/index.ts";

export const modelPage: SettingsPage = { id: "model", group: "assistant", icon: chip, create };

function create(context: PageContext): PageView {
  const changes = createModelChanges(context);
  const current = createCurrentModel(context, changes);
  const catalog = createCatalogForm(context, changes);
  const custom = createCustomForm(context, changes);
  const gateway = createGatewayForm(context, changes);
  const { stored } = changes;
  // `ok` is added so that a pushed overview has the shape of a successful answer and takes the
  // same way into the store.
  client.onModelsChanged((overview) => stored.take({ ok: true, ...overview }));

  // The connection form is drawn into the fold of the custom form, and the catalogue form changes
  // its look while that fold is open.
  const draw = (models: ModelOverview) => html`
    ${current.draw(models)} ${drawCustomList(models, changes, custom)}
    ${catalog.draw(models, custom.isOpen ? "edged" : "main")}
    ${custom.draw(models, gateway.draw(models))}
  `;
  return {
    refresh: stored.refresh,
    draw: () => html`${lead(t("settings.modelDesc"))}${stored.draw(draw)}`,
  };
}
