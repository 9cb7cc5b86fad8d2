import type { CharacterEntity, OfficialCharacter } from "../../../../shared/channels/index.ts";
import { client, getDateLocale, t } from "../../../base/index.ts";
import type { ControlStore } from "../control-store.ts";
import type { ControlCharacter } from "../state.ts";
import { MAX_LISTED_CHARACTERS } from "./list-view.ts";

const NOTHING_OFFICIAL = {
  officialId: "",
  categoryId: "",
  updateAvailable: false,
  unavailable: "",
};

/** Copies have the same name and the same first words, so the time tells which is which. */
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
  if (!local.ok && !catalogue.ok) return;
  const official = catalogue.ok ? catalogue.characters.map(officialEntry) : [];
  const own = local.ok
    ? local.characters.map(ownEntry)
    : control.state.characters.filter(({ officialId }) => !officialId);
  const installed = new Set(official.map(({ id }) => id));
  const characters = [...official, ...own.filter(({ id }) => !installed.has(id))];
  control.dispatch({ type: "characters.loaded", characters });
}

/** One after the other, since a card may hold megabytes. */
export async function loadPortraits(
  characters: readonly ControlCharacter[],
  portraits: Map<string, string>,
): Promise<void> {
  const listed = characters.filter(({ officialId }) => !officialId).slice(0, MAX_LISTED_CHARACTERS);
  for (const { currentRevisionId: id } of listed) {
    if (portraits.has(id)) continue;
    const answer = await client.characterWorlds.getCharacterRevision(id);
    if (answer.ok) portraits.set(id, answer.portrait ?? "");
  }
}
