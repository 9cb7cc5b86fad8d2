/*
 * Puts the whole library dialog together: the head with its notice, the rail of groups, the
 * toolbar, the list, and a pane that holds the form, the history or the detail. Everything is
 * drawn from one Scene: controls call its intents, these change the state, and a new draw shows
 * the result. The directives guard, keyed and live decide what survives such a draw, so scroll
 * positions, typed text and the caret depend on their keys. libraryNoticeText is exported so that
 * a notice can be put into words outside the dialog too.
 */
import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { keyed } from "lit-html/directives/keyed.js";
import { live } from "lit-html/directives/live.js";
import search from "lucide-static/icons/search.svg?raw";
import sparkles from "lucide-static/icons/sparkles.svg?raw";
import tag from "lucide-static/icons/tag.svg?raw";
import upload from "lucide-static/icons/upload.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import { textOrder } from "../../../../shared/values/index.ts";
import { drawIcon, getLocale, t, tellNames } from "../../../base/index.ts";
import { type LibraryNotice, NOTICES } from "../model/notices.ts";
import { viewOf } from "../model/state.ts";
import { renderList } from "./cards.ts";
import { renderLibraryDetail } from "./detail.ts";
import { renderForm } from "./form.ts";
import { renderHistory } from "./history.ts";
import type { Scene } from "./intents.ts";
import { nameInSentence } from "./parts.ts";
import { renderGroups } from "./rail.ts";

export type { LibraryIntents } from "./intents.ts";

/**
 * The text is one sentence, or two when conversations stay behind. For two names in behind, the
 * second sentence follows after a space and lists both through tellNames.
 */
export function libraryNoticeText({ code, params, behind = [] }: LibraryNotice): string {
  // The name is set after the spread, so the shortened form replaces the raw one in params. A
  // notice without a name passes the text for unnamed characters, which does no harm where the
  // sentence has no place for it.
  const told = t(NOTICES[code].key, { ...params, name: nameInSentence(String(params?.name ?? "")) });
  if (behind.length === 0) return told;
  return `${told} ${t("character.library.staysBehind", { conversations: tellNames(behind.map(nameInSentence)) })}`;
}

/** The list is hidden behind the form and the history, not removed: the reader comes back to the same place. */
export function renderCharacterLibrary(scene: Scene) {
  const { form, history, viewSerial, groupId, items } = scene.state;
  const view = viewOf(scene.state);
  // Made once for each draw and shared by the rail and the list, so both sort names by the rules
  // of the same language.
  const compareNames = textOrder(getLocale());
  // The rail is redrawn only when the items, the group or the language change, so typing a search
  // leaves it alone; whatever else it comes to read has to join those keys. Keying the list by
  // groupId builds it anew for another group, which starts it at the top. Keying the form by
  // viewSerial gives a newly opened form fresh controls, which are needed because a control takes
  // its text only once.
  return html`${renderHead(scene)}
    <div class="library-body" data-library-view=${view}>
      ${guard([items, groupId, getLocale()], () => renderGroups(scene, compareNames))}
      <div class="library-browser">
        ${renderToolbar(scene)}
        ${keyed(groupId, html`<div id="characterLibraryList" class="library-list" tabindex="-1">${renderList(scene, compareNames)}</div>`)}
      </div>
      <div id="characterLibraryDetail" class="library-pane">
        ${form ? keyed(viewSerial, renderForm(scene, form)) : nothing}
        ${history ? renderHistory(scene, history) : nothing}
        ${view === "list" ? renderLibraryDetail(scene) : nothing}
      </div>
    </div>`;
}

/**
 * Offered only for a notice that carries the id of an archived character. The space at the start
 * of the template keeps the button apart from the sentence before it.
 */
const drawWayBack = ({ archivedId }: LibraryNotice, intents: Scene["intents"]) =>
  archivedId
    ? html` <button type="button" class="btn" data-library-unarchive @click=${() => intents.unarchive(archivedId)}>
        ${t("character.library.unarchive")}
      </button>`
    : nothing;

/** The notice takes the place of the hint, so that nothing moves when it comes. */
function renderHead({ state: { notice, busy }, intents }: Scene) {
  // NOTICES supplies both the wording and the tone, and the tone becomes part of the class name.
  // The title repeats the sentence without the button.
  const line = notice
    ? html`<p id="characterLibraryNotice" class="library-notice is-${NOTICES[notice.code].tone}"
        title=${libraryNoticeText(notice)}>${libraryNoticeText(notice)}${drawWayBack(notice, intents)}</p>`
    : html`<p id="characterLibraryFacetHint" class="library-note">${t("character.library.facetHintCharacter")}</p>`;
  // The intents are passed as bare functions, so they receive the click event and cannot count on
  // this being the intents object. The dispatch taken out of the intents in renderToolbar is under
  // the same condition.
  return html`<header class="library-head">
    <div class="library-head-texts">
      <h2 id="characterLibraryTitle">${t("character.library.title")}</h2>
      ${line}
    </div>
    <button id="characterLibraryImportBtn" type="button" class="btn" aria-disabled=${busy} @click=${intents.startImport}>
      ${drawIcon(upload)}${t("character.importCard")}
    </button>
    <button id="characterLibraryCreateBtn" type="button" class="btn btn-edged" @click=${intents.startAiAuthoring}>
      ${drawIcon(sparkles)}${t("character.library.aiCreate")}
    </button>
    <button id="characterLibraryCloseBtn" type="button" class="icon-btn" title="${t("common.close")} (Esc)"
      aria-label=${t("common.close")} @click=${intents.close}>${drawIcon(cross)}</button>
  </header>`;
}

const enteredText = ({ target }: Event): string =>
  target instanceof HTMLInputElement || target instanceof HTMLSelectElement ? target.value : "";

function renderToolbar({ state, intents: { dispatch } }: Scene) {
  // live compares the text with what the input holds now, not with what was bound last. Right
  // after a key press the two are equal, nothing is written and the caret stays; when the state
  // differs, the input is brought back to it.
  const filter = (id: string, drawing: string, key: string, text: string, changed: (text: string) => void) =>
    html`<label class="library-filter">
      ${drawIcon(drawing)}
      <input id=${id} class="field" autocomplete="off" maxlength="256" placeholder=${t(key)} aria-label=${t(key)}
        .value=${live(text)} @input=${(event: Event) => changed(enteredText(event))} />
    </label>`;
  // The choice is set on the options rather than on the select, whose value cannot name an option
  // that does not exist yet on the first draw.
  const option = (value: string, key: string) =>
    html`<option value=${value} .selected=${value === state.source}>${t(key)}</option>`;
  const sourceChanged = (event: Event) => {
    const source = enteredText(event);
    // Narrows a free string to the three values the action allows; whatever is not official or
    // local becomes the empty value of the "all sources" option.
    dispatch({ type: "source.changed", source: source === "official" || source === "local" ? source : "" });
  };
  return html`<div class="library-toolbar" role="search">
    ${filter("characterLibrarySearch", search, "character.library.searchPlaceholder", state.query, (query) =>
      dispatch({ type: "query.changed", query }),
    )}
    ${filter("characterLibraryTagFilter", tag, "character.library.tagPlaceholder", state.tag, (text) =>
      dispatch({ type: "tag.changed", tag: text }),
    )}
    <span class="library-source-filter">
      <select id="characterLibrarySourceFilter" class="settings-select" aria-label=${t("character.library.source")}
        @change=${sourceChanged}>
        ${option("", "character.library.sourceAll")} ${option("official", "character.library.sourceOfficial")}
        ${option("local", "character.library.sourceLocal")}
      </select>
    </span>
  </div>`;
}
