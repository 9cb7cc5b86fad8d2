import { html, nothing, type TemplateResult } from "lit-html";
import type { WorkspaceAppEntry } from "../../../../shared/channels/index.ts";
import { fieldsOf, firstText, numberOf, textOf, uniqueStrings } from "../../../../shared/values/index.ts";
import { formatFileSize, getLocale, hasText, isolated, t } from "../../../base/index.ts";
import { button } from "../../sheet/controls.ts";

export type AppAction =
  "install" | "upgrade" | "createAnother" | "openInstalled" | "showInFolder" | "uninstall";

const KIB = 1024;

/** The entry with the words that its publisher gives for the language of the page. */
const localized = (app: WorkspaceAppEntry): WorkspaceAppEntry => ({
  ...app,
  ...fieldsOf(fieldsOf(app.i18n)[getLocale()]),
});

export const nameOf = (app: WorkspaceAppEntry) => firstText(localized(app).name, app.id).trim();
export const riskOf = (app: WorkspaceAppEntry) => textOf(app.riskLevel) || "low";
export const riskLabel = (app: WorkspaceAppEntry) => labelOf("skills.risk", riskOf(app));

const labelOf = (prefix: string, value: string) =>
  hasText(`${prefix}.${value}`) ? t(`${prefix}.${value}`) : value;

export const joined = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(" · ");

/** Empty for no ids. */
export const itemsText = (key: string, ids: readonly string[] = [], separator = ", ") =>
  ids.length > 0 ? t(key, { items: ids.join(separator) }) : "";

function sizeText(bytes: number): string {
  if (bytes <= 0) return "";
  return bytes >= KIB && bytes < KIB * KIB ? `${Math.round(bytes / KIB)} KB` : formatFileSize(bytes);
}

function actionsOf(app: WorkspaceAppEntry): AppAction[] {
  if (!app.installed) return ["install"];
  if (app.updateAvailable) return ["createAnother", "upgrade"];
  return [
    "openInstalled",
    "createAnother",
    ...(app.installedPath ? (["showInFolder"] as const) : []),
    "uninstall",
  ];
}

/** While one action of an app runs, its others wait. */
export function drawCard(
  app: WorkspaceAppEntry,
  running: AppAction | undefined,
  run: (action: AppAction) => unknown,
): TemplateResult {
  const { category, summary, description, tags } = localized(app);
  const name = nameOf(app);
  const meta = [
    `v${app.latestVersion || "-"}`,
    textOf(category),
    labelOf("apps.type", textOf(app.appType) || "workspace"),
    riskLabel(app),
    sizeText(numberOf(app.sizeBytes) ?? 0),
  ];
  const dependencies = joined([
    app.installedPath && t("apps.installedPath", { path: `\u2066${app.installedPath}\u2069` }),
    (app.installedCount ?? 0) > 1 && t("apps.installedCount", { count: app.installedCount }),
    itemsText("apps.runtimeDeps", app.requiredRuntimePacks),
    itemsText("apps.skillDeps", app.requiredSkillPackages),
  ]);
  const drawAction = (action: AppAction) => {
    const isMain = action === "install" || action === "upgrade";
    const isImpossible = isMain
      ? !app.downloadUrl
      : ["openInstalled", "showInFolder"].includes(action) && !app.installedAvailable;
    const busy = running === action;
    return button({
      label: t(busy && (isMain || action === "createAnother") ? "apps.installing" : `apps.${action}`),
      look: isMain
        ? "main"
        : action === "openInstalled"
          ? "edged"
          : action === "uninstall"
            ? "danger"
            : "plain",
      disabled: isImpossible || running !== undefined,
      busy,
      onClick: () => run(action),
    });
  };
  const pill = (text: string, look = "") => html`<span class="settings-pill ${look}">${text}</span>`;
  return html`<article class="app-card" data-app-id=${app.id}>
    <span class="app-monogram" aria-hidden="true">${[...name][0] ?? "·"}</span>
    <div class="app-card-texts">
      <h4><bdi>${name}</bdi></h4>
      <p class="settings-note">${joined(meta.map((part) => part && isolated(part)))}</p>
      <div class="app-chips">
        ${app.featured === true ? pill(t("apps.featured"), "is-on") : nothing}
        ${app.installed ? pill(t(app.updateAvailable ? "apps.updateAvailable" : "apps.installed"), "is-on") : nothing}
        ${uniqueStrings(tags).map((tag) => pill(tag))}
      </div>
      <p><bdi>${firstText(summary, description)}</bdi></p>
      ${dependencies ? html`<p class="settings-note">${dependencies}</p>` : nothing}
      <div class="settings-actions">${actionsOf(app).map(drawAction)}</div>
    </div>
  </article>`;
}
