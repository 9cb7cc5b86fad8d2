/*
 * Turns the state of the settings sheet into one lit-html template: a column of items at the side,
 * a head with the title and the tabs of a shared item, and a body around the content of the page.
 * Nothing is kept here between two drawings, so what is seen follows from the state that is handed
 * in. Clicks go back through the callbacks of that state: an item hands over the id of the page it
 * opens, a tab its own.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { repeat } from "lit-html/directives/repeat.js";
import cross from "lucide-static/icons/x.svg?raw";
import { drawIcon, t } from "../../base/index.ts";
import type { NavigationItem } from "./navigation.ts";
import type { SettingsPage } from "./page.ts";

interface SheetState {
  items: readonly NavigationItem<SettingsPage>[];
  page: SettingsPage;
  content: TemplateResult;
  switchSettingsPage(pageId: string): void;
  close(): void;
}

const nameOf = (id: string) => t(`settings.nav.${id}`);

export function drawSheet(state: SheetState): TemplateResult {
  const { items, page, content, close } = state;
  // Compared by identity, so the page must be one of the objects the items were built from. If no
  // item holds it, there are no tabs and the title is the page's own name.
  const item = items.find(({ tabs }) => tabs.includes(page));
  const tabs = item?.tabs ?? [];
  // The key on the page's id makes lit-html build a new section when the page changes, so no
  // element of the former page is reused with its scroll position or focus. Drawing the same page
  // again updates it in place.
  return html`
    <div class="settings-side">
      <h2 id="settingsTitle">${t("settings.title")}</h2>
      <nav aria-label=${t("settings.navLabel")}>
        ${repeat(
          items,
          ({ id }) => id,
          (each, index) => drawItem(state, each, items[index - 1]),
        )}
      </nav>
    </div>
    <div class="settings-head">
      <h3 id="settingsPageTitle">${nameOf(item && tabs.length > 1 ? item.nameId : page.id)}</h3>
      ${tabs.length > 1 ? tabs.map((tab) => drawTab(state, tab)) : nothing}
      <button id="settingsCloseBtn" type="button" class="icon-btn" title="${t("settings.close")} (Esc)"
        aria-label=${t("settings.close")} @click=${close}>${drawIcon(cross)}</button>
    </div>
    ${keyed(
      page.id,
      html`<section class="settings-body" data-settings-page=${page.id} tabindex="-1"
        aria-labelledby="settingsPageTitle">${content}</section>`,
    )}
  `;
}

function drawItem(
  { page, switchSettingsPage }: SheetState,
  { id, opens, nameId, tabs }: NavigationItem<SettingsPage>,
  above?: NavigationItem<SettingsPage>,
): TemplateResult {
  // Compares with the neighbour above only, so items of one group must follow each other or the
  // heading is drawn twice. The first item has no neighbour and begins its group if it has one.
  const beginsGroup = opens.group && opens.group !== above?.opens.group;
  return html`
    ${beginsGroup ? html`<p class="settings-nav-group">${t(`settings.navGroup.${opens.group}`)}</p>` : nothing}
    <button type="button" class="settings-nav-item" data-settings-page=${id} title=${nameOf(nameId)}
      aria-current=${tabs.includes(page) ? "page" : "false"} @click=${() => switchSettingsPage(opens.id)}>
      ${drawIcon(opens.icon)}<span>${nameOf(nameId)}</span>
    </button>
  `;
}

const drawTab = ({ page, switchSettingsPage }: SheetState, tab: SettingsPage) => html`
  <button type="button" class="btn settings-tab" data-settings-link=${tab.id}
    aria-current=${tab === page ? "page" : "false"} @click=${() => switchSettingsPage(tab.id)}>${nameOf(tab.id)}</button>
`;
