import { firstUnits } from "../../../shared/values/index.ts";
import type { CharacterWorldsRepository } from "../library/index.ts";
import { codedError } from "../limits/index.ts";

const ABOUT_LENGTH = 120;

/** Those that the user has made or imported and not put away, the last changed first. */
export const ownEntities = ({ characters }: CharacterWorldsRepository, ownerScope: string) =>
  characters
    .list(ownerScope)
    .filter(({ currentRevisionId: id }) => characters.rows.head(ownerScope, id)?.source_kind !== "official");

/** The whole card of one, or all with the beginning of each. Both name what a revision is based on. */
export function readOwnCharacters(
  { repository }: { readonly repository: CharacterWorldsRepository },
  ownerScope: string,
  entityId?: string,
) {
  const { characters } = repository;
  if (!entityId)
    return ownEntities(repository, ownerScope).map(({ id, displayName, currentRevisionId }) => {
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
