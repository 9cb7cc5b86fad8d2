/*
 * Puts the language and appearance rows into one card and the completion alerts into a second. The
 * language setting is created once with the page because it keeps state between draws; the other
 * parts are plain functions that read their values afresh each time.
 */
import { html, nothing } from "lit-html";
import sliders from "lucide-static/icons/sliders-horizontal.svg?raw";
import { t } from "../../../base/index.ts";
import { inputOf, row } from "../../sheet/controls.ts";
import type { PageContext, SettingsPage } from "../../sheet/page.ts";
import { drawAppearance } from "./appearance.ts";
import { createLanguageSetting } from "./language.ts";
import "./texts/index.ts";

export const generalPage: SettingsPage = {
  id: "general",
  icon: sliders,
  create(context) {
    const language = createLanguageSetting(context);
    return {
      refresh: language.refresh,
      draw: () => html`
        <div class="settings-card">${language.draw()}${drawAppearance(context)}</div>
        ${drawAlerts(context)}
      `,
    };
  },
};

function drawAlerts({ alerts }: PageContext): unknown {
  if (!alerts) return nothing;
  // `key` picks both the text and the preference, and a change sends that one preference alone.
  // `.checked` sets the property, so a redraw also corrects a box that the user has already
  // clicked.
  const toggle = (id: string, key: "sound" | "notify") =>
    row(
      id,
      t(`settings.completion.${key}`),
      "",
      html`<input id=${id} type="checkbox" .checked=${alerts.getNotificationPrefs()[key]}
        @change=${(event: Event) => alerts.setNotificationPrefs({ [key]: inputOf(event).checked })} />`,
    );
  return html`<div class="settings-card">
    ${toggle("completionSoundToggle", "sound")}${toggle("completionNotifyToggle", "notify")}
  </div>`;
}
