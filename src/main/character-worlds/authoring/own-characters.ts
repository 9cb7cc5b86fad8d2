import { firstUnits } from "../../../shared/values/index.ts";
import { type CharacterWorldsRepository, ownCharacters } from "../library/index.ts";
import { codedError } from "../limits/index.ts";

const ABOUT_LENGTH = 120;

/** The whole card of one, or all with the beginning of each. Both name what a revision is based on. */
export function readOwnCharacters(
  { repository }: { readonly repository: CharacterWorldsRepository },
  ownerScope: string,
  entityId?: string,
) {
  const { characters } = repository;
  if (!entityId)
    return ownCharacters(characters, ownerScope).map(({ id, displayName, currentRevisionId }) => {
      const card = characters.getRevision(ownerScope, currentRevisionId)?.canonical;
      const about = firstUnits(card?.description || card?.personality || "", ABOUT_LENGTH);
      return { entityId: id, revisionId: currentRevisionId, name: displayName, about };
    });
  const current = characters.getCurrent(ownerScope, entityId);
  if (!current) throw codedError("CHARACTER_NOT_FOUND", "character not found");
  const { id: revisionId, canonical } = current.revision;
  const filled = Object.entries(canonical).filter(([, value]) => String(value) !== "");
  return [{ entityId, revisionId, canonical: Object.fromEntries(filled) }];
}
