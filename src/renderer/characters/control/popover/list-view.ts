/*
 * Draws the menu in which the user picks who answers: the assistant first, then the user's own
 * characters, then the official ones by category. The groups, the note under each name and the
 * checked row are worked out anew from the state on each draw, so nothing is remembered here. A
 * click only calls `select`; the check mark moves when the state has changed and the list is drawn
 * again.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import check from "lucide-static/icons/check.svg?raw";
import person from "lucide-static/icons/user-round.svg?raw";
import { drawIcon, hasText, t } from "../../../base/index.ts";
import { characterAvatar, shortName } from "../../avatar.ts";
import {
  type CharacterControlState,
  type ControlCharacter,
  effectiveCharacterMode,
  pinnedCharacter,
} from "../state.ts";
import { shownName } from "../words.ts";
import { type CardLook, MAX_LISTED_CHARACTERS } from "./character-list.ts";

interface Group {
  /**
   * Tells `repeat` which group is which between two draws, so it has to be unique in the list.
   */
  readonly key: string;
  readonly heading: string;
  readonly characters: readonly ControlCharacter[];
}

function groupsOf(characters: readonly ControlCharacter[], triedId: string): Group[] {
  const official = characters.filter(({ officialId }) => officialId);
  // The place is counted among the own characters alone. Places 0 to 7 stay; the tenth character,
  // at place 9, is added as a ninth row only while it is the one being tried, so that the checked
  // row is there to see.
  const own = characters
    .filter(({ officialId }) => !officialId)
    .filter(({ id }, place) => place < MAX_LISTED_CHARACTERS || id === triedId);
  // A `Set` keeps the order of first appearance, so the categories follow the list. An empty id
  // becomes `uncategorized`. Categories without a text share one heading but keep separate keys.
  const categories = [...new Set(official.map(({ categoryId }) => categoryId))].map((id) => {
    const key = `character.library.category.${id || "uncategorized"}`;
    const heading = t(hasText(key) ? key : "character.officialHeading");
    return { key, heading, characters: official.filter(({ categoryId }) => categoryId === id) };
  });
  // Without own characters their heading is left out too.
  if (own.length === 0) return categories;
  return [{ key: "own", heading: t("character.recentHeading"), characters: own }, ...categories];
}

/**
 * The name may be shortened on screen, so the title carries it in full.
 */
function drawCopy(name: string, tagline: string): TemplateResult {
  return html`<span class="character-copy">
    <bdi class="character-name" title=${name}>${shortName(name)}</bdi>
    ${tagline ? html`<bdi class="character-note" title=${tagline}>${tagline}</bdi>` : nothing}
  </span>`;
}

/** The card's first words, unless there is another version of it: then the time tells which is which. */
function noteOf(
  { displayName, currentRevisionId, tagline, unavailable }: ControlCharacter,
  { characters }: CharacterControlState,
  looks: ListOptions["looks"],
): string {
  if (unavailable) return t("character.needsLegalTexts");
  const about = looks.get(currentRevisionId)?.about;
  // The character finds itself here too, so a length of 1 means that no other looks the same. Two
  // cards of one name with equal first words give 2, and both fall back to the tagline. The same
  // happens before the looks are loaded, when `about` is undefined.
  const alike = characters.filter(
    (other) => other.displayName === displayName && looks.get(other.currentRevisionId)?.about === about,
  );
  return about && alike.length === 1 ? about : tagline;
}

interface ListOptions {
  readonly isLoaded: boolean;
  /** By revision. */
  readonly looks: ReadonlyMap<string, CardLook>;
  select(character: ControlCharacter | null): void;
}

/** The choice of who answers. `select` gets null for the assistant itself. */
export function renderList(
  state: CharacterControlState,
  { isLoaded, looks, select }: ListOptions,
): TemplateResult {
  const { characterId: triedId } = state.preview;
  const pinned = pinnedCharacter(state);
  // During a trial the ids are compared. Otherwise it is object identity, so a copy of the pinned
  // entry would not be checked.
  const speaks = (character: ControlCharacter) =>
    state.preview.character ? character.id === triedId : character === pinned;
  const optionRow = (character: ControlCharacter) =>
    html`<button type="button" class="character-option" role="menuitemradio" aria-checked=${speaks(character)}
      ?disabled=${character.unavailable !== ""}
      data-character-official-id=${character.officialId || nothing} @click=${() => select(character)}>
      ${characterAvatar(character.displayName, looks.get(character.currentRevisionId)?.portrait)}
      ${drawCopy(shownName(character.displayName), noteOf(character, state, looks))}
      ${character.officialId ? html`<span class="character-option-badge">${t("character.officialBadge")}</span>` : nothing}
      ${drawIcon(check)}
    </button>`;
  // `officialId` goes first as the row's key because it outlasts an installation, which changes
  // `id` from `official:x` to the local one.
  const drawGroup = ({ heading, characters }: Group) =>
    html`<div role="group" aria-label=${heading}>
      <div class="character-list-heading" aria-hidden="true">${heading}</div>
      ${repeat(characters, ({ officialId, id }) => officialId || id, optionRow)}
    </div>`;

  // This row is checked only when no character is being tried and the mode is native. The text for
  // an empty library waits for `isLoaded`, since before that an empty list may just be unanswered.
  return html`<div id="characterList" role="menu" aria-labelledby="characterPopoverTitle">
    <button type="button" class="character-option" role="menuitemradio" data-character-mode="native"
      aria-checked=${!state.preview.character && effectiveCharacterMode(state) === "native"} @click=${() => select(null)}>
      <span class="character-avatar">${drawIcon(person)}</span>
      ${drawCopy(t("character.nativeOption"), t("character.nativeTagline"))}
      ${drawIcon(check)}
    </button>
    ${repeat(groupsOf(state.characters, triedId), ({ key }) => key, drawGroup)}
    ${isLoaded && state.characters.length === 0 ? html`<p class="character-list-empty">${t("character.emptyLibrary")}</p>` : nothing}
  </div>`;
}
