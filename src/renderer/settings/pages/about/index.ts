import "./about.css";
import { html, nothing } from "lit-html";
import help from "lucide-static/icons/circle-help.svg?raw";
import { client, namedShortcuts, t } from "../../../base/index.ts";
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
    draw: () => html`${drawHelp()}<div class="settings-about">
      ${logo ? html`<img class="settings-about-logo" src=${logo} alt="" />` : nothing}
      <h4>${t("app.brand")}</h4>
      <p id="settingsAboutVersion" class="settings-lead">${version && t("settings.aboutVersion", { version })}</p>
      ${drawUpdateSection()}
    </div>`,
  };
}

const FIRST_STEPS = ["ask", "files", "results", "workspaces", "versions", "commands"];

/** What the message field does with a key, beside the shortcuts of the page. */
const KEYS = [
  { name: "help.key.send", keys: "Enter" },
  { name: "help.key.newLine", keys: "Shift+Enter" },
  { name: "help.key.stop", keys: "Esc" },
];

/** It takes the focus, since the page may hold no control by which the keyboard could scroll it. */
const drawHelp =
  () => html`<section class="settings-card settings-help" tabindex="0" aria-labelledby="helpTitle">
    <h4 id="helpTitle">${t("help.firstSteps")}</h4>
    <ul>${FIRST_STEPS.map((step) => html`<li>${t(`help.step.${step}`)}</li>`)}</ul>
  </section>
  <section class="settings-card settings-help">
    <h4>${t("help.keys")}</h4>
    <dl>${[...KEYS, ...namedShortcuts()].map(({ name, keys }) => html`<div><dt>${t(name)}</dt><dd><kbd dir="ltr">${keys}</kbd></dd></div>`)}</dl>
  </section>`;
