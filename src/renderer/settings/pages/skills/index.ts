/*
 * Draws the skills page: a search field, the actions, the trees of installed and available skills,
 * and links to remote indexes. The state and the requests belong to one SkillShelf per view; the
 * drawing functions read it afresh each time, and the controls call back into it. Installed skills
 * arrive with refresh, the catalogue separately when the page is shown.
 */
import "./skills.css";
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import wand from "lucide-static/icons/wand-sparkles.svg?raw";
import type { SkillCatalog } from "../../../../shared/channels/index.ts";
import { textOf } from "../../../../shared/values/index.ts";
import { getDateLocale, onLocaleChange, renderSkillTree, t } from "../../../base/index.ts";
import { button, inputOf, lead, note } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { availableRow, installedRow } from "./rows.ts";
import { SkillShelf } from "./skill-shelf.ts";
import "./texts/index.ts";
import { parseUrl } from "../../../../shared/addresses/index.ts";

export const skillsPage: SettingsPage = { id: "skills", group: "assistant", icon: wand, create };

function create(context: PageContext): PageView {
  const { redraw } = context;
  const shelf = new SkillShelf(context);
  // The main process names skills in the language of the moment.
  onLocaleChange(() => {
    // Without a catalogue nothing is offered, and the next onShown loads it again in the new
    // language. The user's own skills are read again at once.
    shelf.catalog = null;
    void shelf.refreshSkillsList();
  });

  // The name must be the one under which the shelf's method records its request, such as "check"
  // for checkForUpdates; with another name the button would not show as busy.
  const action = (id: string, name: string, key: string, onClick: () => unknown) =>
    button({ id, label: t(key), busy: shelf.working.has(name), onClick });
  // Tells a search that hides everything from a list that has nothing in it.
  const emptyNote = (hasAny: boolean) => note(t(hasAny ? "skills.searchNoResults" : "skills.noneInstalled"));
  // setEnabled is an ordinary method that uses private members, so it must be bound before it is
  // passed on. isEnabled is an arrow function and keeps its own this.
  const groupSelect = { isEnabled: shelf.isEnabled, onToggle: shelf.setEnabled.bind(shelf) };

  // The tree reflects the search, while shelf.own ignores it. With three own skills and no match,
  // the note therefore speaks of no results.
  const drawInstalled = () =>
    html`<h4>${t("settings.skillsInstalled")}</h4>
      <div id="skillsList" class="skills-list">
        ${renderSkillTree(shelf.installed, { renderRow: (skill) => installedRow(shelf, skill), redraw, groupSelect })}
        ${shelf.installed.length ? nothing : emptyNote(shelf.own.length > 0)}
      </div>`;
  // Drawn only while skills are on offer, so an empty tree is put down to the search.
  const drawAvailable = () =>
    html`<h4 id="skillsAvailableTitle">${t("settings.skillsAvailable")}</h4>
      <div id="skillsAvailableList" class="skills-list">
        ${renderSkillTree(shelf.available, { renderRow: (skill) => availableRow(shelf, skill), redraw })}
        ${shelf.available.length ? nothing : emptyNote(true)}
      </div>`;

  return {
    refresh: () => shelf.refreshSkillsList(),
    // A failed load leaves the catalogue null, so the next showing tries again; once loaded,
    // showing the page does not fetch it anew.
    onShown() {
      if (!shelf.catalog) void shelf.loadCatalog();
    },
    // Typing changes the field without lit knowing, so live compares the query with what the field
    // holds now instead of with the last rendered value.
    draw: () => html`${lead(t("settings.skillsDesc"))}
      <div class="settings-actions">
        <input id="skillsSearchInput" class="field" type="search" dir="auto" .value=${live(shelf.query)}
          aria-label=${t("settings.skillsSearchPlaceholder")} placeholder=${t("settings.skillsSearchPlaceholder")}
          @input=${(event: Event) => shelf.search(inputOf(event).value)} />
        ${action("skillsCheckUpdatesBtn", "check", "settings.skillsCheckUpdates", () => shelf.checkForUpdates())}
        ${action("skillsRefreshBtn", "refresh", "settings.skillsRefresh", () => shelf.refreshConfiguration())}
        ${action("skillsImportWorkspaceBtn", "import", "settings.skillsImportWorkspace", () => shelf.importWorkspaceSkill())}
      </div>
      <p id="skillsRegistryHint" class="settings-note">${catalogueLine(shelf)}</p>
      ${shelf.stored.draw(drawInstalled)}
      ${shelf.offered.length ? drawAvailable() : nothing}
      ${drawRemoteIndexes(shelf.catalog)}`,
  };
}

/**
 * Joins whichever facts the catalogue has. With a publisher, two updates and nothing else, the
 * line has two parts; with no facts at all it falls back to the "configured" text.
 */
function catalogueLine({ catalog, offered }: SkillShelf): string {
  if (!catalog) return t("skills.registryHintBundled");
  const { bundledCatalog, publisher, fetchedAt, updatesCount } = catalog;
  const time =
    fetchedAt &&
    new Date(fetchedAt).toLocaleString(getDateLocale(), { dateStyle: "medium", timeStyle: "short" });
  const parts = [
    bundledCatalog && t("skills.registryHintBundled"),
    publisher,
    time && t("skills.registryChecked", { time }),
    updatesCount > 0 && t("skills.registryUpdates", { count: updatesCount }),
    offered.length > 0 && t("skills.registryAvailable", { count: offered.length }),
  ];
  return parts.filter(Boolean).join(" · ") || t("skills.registryConfigured");
}

/** Web addresses only: the system would open a file address, which a stranger's catalogue must not bring about. */
function drawRemoteIndexes(catalog: SkillCatalog | null): unknown {
  // An address that cannot be parsed, or has another scheme such as ftp, yields an empty list,
  // which flatMap drops. A link without a name shows its host.
  const links = (catalog?.remoteIndexes ?? []).flatMap(({ name, description, url }) => {
    const address = parseUrl(textOf(url));
    if (address?.protocol !== "https:" && address?.protocol !== "http:") return [];
    const text = [textOf(name) || address.host, textOf(description)].filter(Boolean).join(" — ");
    return [html`<a href=${address.href} target="_blank" rel="noopener noreferrer">${text}</a>`];
  });
  if (links.length === 0) return nothing;
  return html`<div id="skillsRemoteIndexes"><h4>${t("skills.remoteIndexes")}</h4>${links}</div>`;
}
