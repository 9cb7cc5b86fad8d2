/*
 * Draws the rail of groups in three blocks: the groups before the categories, the categories in a
 * block of their own, and the groups after them. The groups and their counts are derived from the
 * items, and a click dispatches group.changed. The whole rail is one stop of the Tab key, held by
 * the chosen group, and walkGrid moves the focus across all three blocks because it searches from
 * the nav.
 */
import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import type { TextOrder } from "../../../../shared/values/index.ts";
import { drawIcon, t } from "../../../base/index.ts";
import { deriveLibraryGroups, type LibraryGroup } from "../model/groups.ts";
import { walkGrid } from "./arrow-keys.ts";
import { groupIcon } from "./group-icons.ts";
import type { Scene } from "./intents.ts";
import { categoryLabel } from "./parts.ts";

/**
 * Lists the fixed groups only. An id that is missing here is taken for a category and labelled as
 * one.
 */
const GROUP_LABEL_KEYS = new Map([
  ["featured", "character.library.groupFeatured"],
  ["all", "character.library.groupAll"],
  ["industry", "character.library.groupIndustry"],
  ["official", "character.library.groupOfficial"],
  ["my", "character.library.groupMy"],
  ["recent", "character.library.groupRecent"],
  ["archived", "character.library.groupArchived"],
]);

/** The categories scroll between the groups above and below them, which stay in sight. */
export function renderGroups(scene: Scene, compareNames: TextOrder) {
  // The main process lists no archived character, and "Archived 0" after an archive would not be true.
  const groups = deriveLibraryGroups(scene.state.items ?? [], compareNames).filter(
    ({ id, count }) => id !== "archived" || count > 0,
  );
  // The categories have to stand together in the list, since everything from the first to the last
  // goes into the middle block. With categories at 5 to 9, from is 5 and until is 10, so the
  // blocks are 0 to 4, 5 to 9, and 10 onwards.
  const from = groups.findIndex((group) => group.isCategory);
  const until = groups.findLastIndex((group) => group.isCategory) + 1;
  // Keyed by id, so a button keeps its element, and with it the focus, when groups around it in
  // the same block come or go.
  const part = (start: number, end?: number) =>
    repeat(
      groups.slice(start, end),
      ({ id }) => id,
      (group) => drawGroup(scene, group),
    );
  return html`<nav id="characterLibraryGroups" class="library-rail" aria-label=${t("character.library.groups")}
    @keydown=${(event: KeyboardEvent) => walkGrid(event, "[data-library-group]")}>
    <div>${part(0, from)}</div>
    <div class="library-categories" tabindex="-1">${part(from, until)}</div>
    <div>${part(until)}</div>
  </nav>`;
}

function drawGroup({ state, intents }: Scene, { id, count }: LibraryGroup) {
  const key = GROUP_LABEL_KEYS.get(id);
  const label = key ? t(key) : categoryLabel(id);
  const isChosen = id === state.groupId;
  // Arrow keys move the focus without choosing; the tabindex follows the chosen group after a
  // click. The count is hidden until the items have loaded, because until then it is taken from an
  // empty list.
  return html`<button type="button" class="library-group" data-library-group=${id} aria-pressed=${isChosen}
    tabindex=${isChosen ? 0 : -1} title=${label}
    @click=${() => intents.dispatch({ type: "group.changed", groupId: id })}>
    ${drawIcon(groupIcon(id))}
    <span class="library-group-label">${label}</span>
    <span class="library-count" ?hidden=${!state.items}>${count}</span>
  </button>`;
}
