/*
 * Small drawing helpers shared by the list, the detail, the form, the history and the rail: names,
 * labels, markers, badges, tags and the confirm bar. Asking before an action runs through three of
 * them: asking opens the question, confirmBar draws it, and areaOf tells both which part of the
 * page the click came from. That last step works only inside an element with data-confirm-area.
 */
import { html, nothing } from "lit-html";
import { drawIcon, hasText, t } from "../../../base/index.ts";
import { characterAvatar } from "../../avatar.ts";
import { AGENT_DRAFT_SOURCE_KIND, type LibraryItem } from "../model/items.ts";
import type { LibraryConfirm } from "../model/state.ts";
import { groupIcon } from "./group-icons.ts";
import type { LibraryIntents } from "./intents.ts";
import { ROLE_ICONS } from "./role-icons.ts";

export const shownName = (name: string): string => name || t("character.unnamed");

const SENTENCE_NAME_CHARS = 60;

/** A stranger's name neither pushes the rest of a sentence out of sight nor turns it around. */
export function nameInSentence(name: string): string {
  const plain = shownName(name).replace(/\p{Bidi_Control}/gu, "");
  // Cuts by code points, so no emoji is split into halves. A code point takes at most two units,
  // so 120 units are enough for 60 of them, and a huge name is never spread whole. A name of 70
  // letters gives 60 and an ellipsis; 40 emoji fill 80 units and stay whole.
  const start = [...plain.slice(0, 2 * SENTENCE_NAME_CHARS)].slice(0, SENTENCE_NAME_CHARS).join("");
  return start === plain ? plain : `${start}…`;
}

/** What has no text of ours keeps its id. */
export const labelOf = (keyStart: string, id: string): string =>
  hasText(keyStart + id) ? t(keyStart + id) : id;

export const categoryLabel = (id: string): string => labelOf("character.library.category.", id);

/**
 * A local character shows its portrait or what characterAvatar makes of its name. An official one
 * takes the icon of its role, then of its category, then the general one.
 */
export const drawMarker = ({ name, source, officialId, categoryId, portrait }: LibraryItem) =>
  source === "local"
    ? characterAvatar(name, portrait)
    : html`<span class="library-marker">${drawIcon(ROLE_ICONS.get(officialId) ?? groupIcon(categoryId))}</span>`;

export const drawBadge = (key: string, tone: "plain" | "active" | "asks" = "plain") =>
  html`<span class="library-badge is-${tone}">${t(key)}</span>`;

/**
 * A draft's badge stands out only until the character is active; then the active badge has the
 * stress.
 */
export const drawBadges = (item: LibraryItem) => html`<span class="library-badges">
  <span class="library-source">
    ${t(item.source === "official" ? "character.library.sourceOfficial" : "character.library.sourceLocal")}
  </span>
  ${item.active ? drawBadge("character.library.statusActive", "active") : nothing}
  ${item.updateAvailable ? drawBadge("character.library.statusUpdate") : nothing}
  ${item.sourceKind === AGENT_DRAFT_SOURCE_KIND ? drawBadge("character.library.agentDraftBadge", item.active ? "plain" : "asks") : nothing}
</span>`;

export const drawTags = (tags: readonly string[]) =>
  html`<span class="library-tags">${tags.map((tag) => html`<bdi class="library-tag">${tag}</bdi>`)}</span>`;

/**
 * Tests for Element, not HTMLElement, because a click on a button's icon has an SVG element as its
 * target.
 */
const areaOf = ({ target }: Event): Element | null =>
  target instanceof Element ? target.closest("[data-confirm-area]") : null;

export const confirmBar = (question: string, intents: LibraryIntents) => html`<div
  class="library-confirm" role="group" aria-label=${question}>
  <p>${question}</p>
  <button type="button" class="btn btn-edged" data-library-confirm="no"
    @click=${(event: Event) => intents.dismiss(areaOf(event))}>${t("character.library.cancel")}</button>
  <button type="button" class="btn btn-main" data-library-confirm="yes" @click=${intents.confirmAction}>
    ${t("character.library.confirm")}
  </button>
</div>`;

/**
 * Returns the click handler. The area is found before ask runs, while the clicked button is still
 * in the page; a redraw may put the confirm bar in its place.
 */
export const asking = (intents: LibraryIntents, confirm: LibraryConfirm) => (event: Event) =>
  intents.ask(confirm, areaOf(event));
