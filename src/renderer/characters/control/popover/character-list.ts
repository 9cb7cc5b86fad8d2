/*
 * Fills the control's list of characters and gathers the details shown beside each name. Both
 * sources are asked in parallel, brought to the one `ControlCharacter` shape, merged and
 * dispatched as `characters.loaded`. The looks come in a second pass, which takes the merged list
 * as input and so runs after the first. They go into a map that the caller owns, keyed by revision
 * id.
 */
import type { CharacterEntity, OfficialCharacter } from "../../../../shared/channels/index.ts";
import { firstUnits } from "../../../../shared/values/index.ts";
import { client, getDateLocale, t } from "../../../base/index.ts";
import { withNames } from "../../card-text.ts";
import type { ControlStore } from "../control-store.ts";
import type { ControlCharacter } from "../state.ts";

/** Of the user's own; the library has the rest. */
export const MAX_LISTED_CHARACTERS = 8;
const ABOUT_CHARS = 120;

/**
 * An empty `officialId` is the mark of the user's own characters: the merge, the looks and the
 * list view all filter by it.
 */
const NOTHING_OFFICIAL = {
  officialId: "",
  categoryId: "",
  updateAvailable: false,
  unavailable: "",
};

export function ownEntry(character: CharacterEntity): ControlCharacter {
  const { id, displayName, currentRevisionId, updatedAt } = character;
  const time = new Date(updatedAt).toLocaleString(getDateLocale(), {
    dateStyle: "medium",
    timeStyle: "short",
  });
  return {
    ...{ id, displayName, currentRevisionId, ...NOTHING_OFFICIAL },
    tagline: t("character.changedAt", { time }),
  };
}

function officialEntry(character: OfficialCharacter): ControlCharacter {
  const { id, installedCharacterId, displayName, currentRevisionId, tagline, categoryId, updateAvailable } =
    character;
  // Without an installed copy there is no local id, so a prefixed one stands in: official id `x`
  // gives `official:x`.
  return {
    id: installedCharacterId ?? `official:${id}`,
    displayName,
    currentRevisionId: currentRevisionId ?? "",
    officialId: id,
    tagline,
    categoryId,
    updateAvailable,
    unavailable: character.unavailable ?? "",
  };
}

/** The official characters, then the user's own. Without the former, the feature may just be switched off. */
export async function loadCharacters(control: ControlStore): Promise<void> {
  const { listCharacters, listOfficialCharacters } = client.characterWorlds;
  const [local, catalogue] = await Promise.all([listCharacters(), listOfficialCharacters()]);
  // When both requests fail, the list in the state stays as it was.
  if (!local.ok && !catalogue.ok) return;
  const official = catalogue.ok ? catalogue.characters.map(officialEntry) : [];
  // If just this request failed, the own characters already in the state are carried over. A
  // failed catalogue leaves no official entries.
  const own = local.ok
    ? local.characters.map(ownEntry)
    : control.state.characters.filter(({ officialId }) => !officialId);
  // An installed official character carries its local id, so the same id in the own list is
  // dropped and the character appears once.
  const installed = new Set(official.map(({ id }) => id));
  const characters = [...official, ...own.filter(({ id }) => !installed.has(id))];
  control.dispatch({ type: "characters.loaded", characters });
}

/** What tells the user's own characters apart. */
export interface CardLook {
  /** The address of its picture, or empty. */
  readonly portrait: string;
  /** Its first words. */
  readonly about: string;
}

/** One after the other, since a card may hold megabytes. */
export async function loadLooks(
  characters: readonly ControlCharacter[],
  looks: Map<string, CardLook>,
): Promise<void> {
  const listed = characters.filter(({ officialId }) => !officialId).slice(0, MAX_LISTED_CHARACTERS);
  for (const { currentRevisionId: id } of listed) {
    // A failed read sets nothing, so the next call tries that revision again.
    if (looks.has(id)) continue;
    const answer = await client.characterWorlds.getCharacterRevision(id);
    if (!answer.ok) continue;
    const { name, description, personality } = answer.revision.canonical;
    // The cut comes first, so that `withNames` gets the short piece and not a text of any length.
    const about = withNames(firstUnits(description || personality, ABOUT_CHARS), name);
    looks.set(id, { portrait: answer.portrait ?? "", about });
  }
}
