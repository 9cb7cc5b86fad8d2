import "./about.css";
import { html, nothing } from "lit-html";
import help from "lucide-static/icons/circle-help.svg?raw";
import { client, t } from "../../../base/index.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { drawUpdateSection, onUpdateChange, refreshUpdateSettings } from "../../updates/index.ts";
import "./texts/index.ts";

export const aboutPage: SettingsPage = {
  id: "about",
  item: "help",
  opensItem: true,
  group: "support",
  icon: help,
  create,
};

function create({ redraw }: PageContext): PageView {
  let version = "";
  let logo: string | null = null;
  onUpdateChange(redraw);
  return {
    async refresh() {
      const [answer, url] = await Promise.all([
        client.getAppVersion(),
        client.getAppIconUrl(),
        refreshUpdateSettings(),
      ]);
      if (answer.ok) version = answer.version;
      if (typeof url === "string") logo = url;
      redraw();
    },
    draw: () => html`<div class="settings-about">
      ${logo ? html`<img class="settings-about-logo" src=${logo} alt="" />` : nothing}
      <h4>${t("app.brand")}</h4>
      <p id="settingsAboutVersion" class="settings-lead">${version && t("settings.aboutVersion", { version })}</p>
      ${drawUpdateSection()}
    </div>`,
  };
}
