/*
 * Draws the library's list: items are filtered, sorted, cut to a limit and drawn as cards, with a
 * waiting line before they have loaded and an empty note when nothing matches. It holds no state
 * of its own; it reads scene.state and hands clicks to scene.intents. The grid is a single stop of
 * the Tab key, so one drawn card has tabindex 0 and walkGrid finds the others by
 * data-library-select.
 */
import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";
import search from "lucide-static/icons/search.svg?raw";
import type { TextOrder } from "../../../../shared/values/index.ts";
import { drawIcon, getLocale, t } from "../../../base/index.ts";
import { shortName } from "../../avatar.ts";
import { filterLibraryItems, sortLibraryItems } from "../model/groups.ts";
import type { LibraryItem } from "../model/items.ts";
import { walkGrid } from "./arrow-keys.ts";
import type { Scene } from "./intents.ts";
import { drawBadges, drawMarker, drawTags, shownName } from "./parts.ts";

const SHOWN_TAGS = 3;
/** More than a card's two lines hold. The browser lays out the hidden lines too. */
const SHOWN_CHARS = 160;

export function renderList(scene: Scene, compareNames: TextOrder) {
  const { items, selectedItemId, cardLimit } = scene.state;
  if (!items) return html`<p class="library-waiting">${t("character.library.loading")}</p>`;
  const shown = sortLibraryItems(filterLibraryItems(items, scene.state), { now: Date.now(), compareNames });
  if (shown.length === 0) return drawEmpty(scene, items);
  // Gives -1 when the selected item is filtered out or nothing is selected; shown[-1] is then
  // undefined and the first card becomes the Tab stop.
  const selectedAt = shown.findIndex((item) => item.id === selectedItemId);
  const tabStop = shown[selectedAt] ?? shown[0];
  // The selected card is drawn even beyond the limit, or the grid would have no Tab stop. With a
  // limit of 60 and the selection at index 74, 75 cards are drawn; at -1 the second term is 0 and
  // the limit decides.
  const drawn = shown.slice(0, Math.max(cardLimit, selectedAt + 1));
  // guard redraws a card when one of these values changes, comparing the item by identity. An item
  // changed in place would keep its old card, and anything more that drawCard reads from the state
  // has to join this list.
  const card = (item: LibraryItem) =>
    guard([item, item === tabStop, item.id === selectedItemId, getLocale()], () =>
      drawCard(scene, item, item === tabStop),
    );
  return html`<div id="characterLibraryGrid" class="library-grid" role="list"
    @keydown=${(event: KeyboardEvent) => walkGrid(event, "[data-library-select]")}>
    ${repeat(drawn, ({ id }) => id, card)}
  </div>
  ${scene.state.query ? html`<div class="library-more">${drawShowAll(scene, items, shown.length)}</div>` : nothing}`;
}

function drawEmpty(scene: Scene, items: readonly LibraryItem[]) {
  return html`<div class="library-empty">
    ${drawIcon(search)}
    <p>${t("character.library.emptyList")}</p>
    ${drawShowAll(scene, items, 0)}
  </div>`;
}

/** A search runs within the chosen group, so the way to what it finds elsewhere is offered. */
function drawShowAll({ state, intents }: Scene, items: readonly LibraryItem[], shownCount: number) {
  // The rest of the state goes to the filter unchanged; the group alone is widened. With 2 cards
  // shown and 5 found in all, the button offers 5; with equal counts it would reveal nothing and
  // is left out.
  const count = filterLibraryItems(items, { ...state, groupId: "all" }).length;
  if (count <= shownCount) return nothing;
  return html`<button type="button" class="btn btn-edged"
    @click=${() => intents.dispatch({ type: "group.changed", groupId: "all" })}>
    ${t("character.library.showAll", { count })}
  </button>`;
}

/** Every official name begins with the maker's, which the line below it says already. */
const titleOf = ({ name, source }: LibraryItem): string =>
  shownName(source === "official" ? shortName(name) : name);

function drawCard(scene: Scene, item: LibraryItem, isTabStop: boolean) {
  const text = item.tagline || item.summary;
  // Five tags leave 2, drawn as "+2"; three or fewer leave no counter. The title still lists them
  // all.
  const moreTags = item.tags.length - SHOWN_TAGS;
  return html`<div class="library-card" role="listitem" data-entity-id=${item.id}>
    <button type="button" class="library-card-face" data-library-select tabindex=${isTabStop ? 0 : -1}
      aria-pressed=${item.id === scene.state.selectedItemId} @click=${() => scene.intents.openDetail(item)}>
      <span class="library-card-head">
        ${drawMarker(item)}
        <span class="library-card-heading">
          <bdi class="library-card-name" title=${item.name}>${titleOf(item)}</bdi>
          ${drawBadges(item)}
        </span>
      </span>
      <span class="library-card-text" dir="auto" title=${text}>${text.slice(0, SHOWN_CHARS)}</span>
      <span class="library-card-tags" title=${item.tags.join(" · ")}>
        ${drawTags(item.tags.slice(0, SHOWN_TAGS))}
        ${moreTags > 0 ? html`<bdi class="library-count">+${moreTags}</bdi>` : nothing}
      </span>
    </button>
  </div>`;
}
