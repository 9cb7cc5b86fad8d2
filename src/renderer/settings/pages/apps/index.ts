import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import appsIcon from "lucide-static/icons/layout-grid.svg?raw";
import type { IpcResult, WorkspaceAppCatalog, WorkspaceAppEntry } from "../../../../shared/channels/index.ts";
import { client, createLatest, getDateLocale, showToast, t } from "../../../base/index.ts";
import { button, lead, note } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { type AppAction, drawCard, joined } from "./card.ts";
import { FLOWS } from "./flows.ts";
import "./apps.css";
import "./texts/index.ts";

export const appsPage: SettingsPage = { id: "apps", group: "assistant", icon: appsIcon, create };

function create(context: PageContext): PageView {
  const answers = createLatest();
  /** By app id, so that a card that is drawn anew stays busy. */
  const running = new Map<string, AppAction>();
  let catalog: IpcResult<WorkspaceAppCatalog> | null = null;
  let isRefreshing = false;

  async function refresh(): Promise<void> {
    const isCurrent = answers.begin();
    const answer = await client.listWorkspaceApps();
    if (isCurrent()) catalog = answer;
    context.redraw();
  }

  async function refreshByHand(): Promise<void> {
    isRefreshing = true;
    context.redraw();
    await refresh();
    isRefreshing = false;
    context.redraw();
    if (catalog?.ok && !catalog.cached) showToast(t("toast.appsRefreshed"), "success");
    else showToast(t("toast.appsRefreshFailed"));
  }

  async function run(app: WorkspaceAppEntry, action: AppAction): Promise<void> {
    const flow = FLOWS[action];
    if (flow.confirm && !(await flow.confirm(app))) return;
    running.set(app.id, action);
    context.redraw();
    try {
      await flow.run(app, context);
    } finally {
      running.delete(app.id);
      context.redraw();
    }
  }

  function drawList() {
    if (!catalog) return note(t("settings.loading"));
    if (!catalog.ok) return note(t("apps.catalogUnavailable"));
    if (catalog.json.apps.length === 0) return note(t("apps.empty"));
    return repeat(
      catalog.json.apps,
      ({ id }) => id,
      (app) => drawCard(app, running.get(app.id), (action) => run(app, action)),
    );
  }

  return {
    refresh,
    draw: () => html`${lead(t("settings.appsDesc"))}
      <div class="settings-actions">
        <p id="workspaceAppsHint" class="settings-note">${catalog?.ok ? hintOf(catalog) : ""}</p>
        ${button({ id: "workspaceAppsRefreshBtn", label: t("settings.appsRefresh"), look: "plain", busy: isRefreshing, onClick: refreshByHand })}
      </div>
      <div id="workspaceAppsList" class="settings-card">${drawList()}</div>`,
  };
}

function hintOf({ json: { publisher, updatedAt = "", apps } }: WorkspaceAppCatalog): string {
  const checked = new Date(updatedAt);
  return joined([
    publisher,
    !Number.isNaN(checked.getTime()) &&
      t("apps.catalogChecked", { time: checked.toLocaleString(getDateLocale()) }),
    t("apps.catalogCount", { count: apps.length }),
  ]);
}
