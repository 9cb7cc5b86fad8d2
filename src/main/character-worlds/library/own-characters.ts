import type { CharacterRevision, LibraryEntity } from "./records.ts";
import type { RevisionStore } from "./revision-store.ts";

type Characters = RevisionStore<CharacterRevision>;

/** Those that the user has made or imported, by default without what they have put away; the last changed first. */
export const ownCharacters = (
  characters: Characters,
  ownerScope: string,
  options: { readonly includeArchived?: boolean } = {},
): LibraryEntity[] =>
  characters
    .list(ownerScope, options)
    .filter(({ currentRevisionId: id }) => characters.rows.head(ownerScope, id)?.source_kind !== "official");

/** Those of them that people would call by the same name. */
export function namesakesOf(characters: Characters, ownerScope: string, name: string): LibraryEntity[] {
  const wanted = asRead(name);
  return wanted
    ? ownCharacters(characters, ownerScope).filter(({ displayName }) => asRead(displayName) === wanted)
    : [];
}

const asRead = (name: string) => name.normalize("NFKC").trim().toLowerCase();
