import type { ImportedPackEntity } from "../../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, recordOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import type { RevisionReference } from "../../store/index.ts";
import { normalizeCharacterCanonical } from "../authoring/index.ts";
import { getOfficialCharacter, installedOfficialRevisions, officialSource } from "../catalogue/index.ts";
import type { CharacterWorldsRepository, RevisionInput, RevisionStore } from "../library/index.ts";
import { normalizeSource, stableJson } from "../plain-data/index.ts";

type Stored = Pick<ImportedPackEntity, "newEntityId" | "newRevisionId" | "deduped">;

/** The library that a pack is imported into. */
export interface Destination {
  readonly repository: CharacterWorldsRepository;
  readonly ownerScope: string;
}

/** Throws what the card import would throw for the same card. */
export function importCharacter({ repository, ownerScope }: Destination, entity: LooseRecord) {
  const { characters, worldBooks } = repository;
  const official = officialContentOf(entity);
  // In another language it would become a second official card, which the library cannot remove.
  const installed =
    official &&
    installedOfficialRevisions({ repository, ownerScope }).get(textOf(official.source.officialId));
  if (installed) {
    const found = storedAs({ entityId: installed.characterId, revisionId: installed.id }, { deduped: true });
    return { ...found, characterBookNewRevisionId: null };
  }
  const content = official ?? { ...contentOf(entity), canonical: checkedCard(entity.canonical) };
  const book = official ? null : recordOf(entity.characterBook);
  const stored = storeOnce(characters, { ownerScope, ...content }, () =>
    book ? storeOnce(worldBooks, { ownerScope, ...contentOf(book) }).newRevisionId : null,
  );
  const pinned = characters.rows.head(ownerScope, stored.newRevisionId)?.character_book_revision_id;
  return { ...stored, characterBookNewRevisionId: pinned ?? null };
}

export function importPersona({ repository, ownerScope }: Destination, entity: LooseRecord): Stored {
  return storeOnce(repository.personas, { ownerScope, ...contentOf(entity) });
}

/** What the library has with the same content, or from the same file, is used again. */
function storeOnce(
  shelf: RevisionStore<unknown>,
  input: RevisionInput,
  storeBook: () => string | null = () => null,
): Stored {
  const draft = shelf.draft(input, "created");
  const { ownerScope, canonicalHash, originalHash } = draft;
  const match =
    shelf.rows.findByHash(ownerScope, "canonical_hash", canonicalHash) ??
    (originalHash ? shelf.rows.findByHash(ownerScope, "original_hash", originalHash) : null);
  if (match) {
    // Else the import would succeed with something that no list shows.
    if (match.isArchived) shelf.rows.unarchive(ownerScope, match.entityId);
    return storedAs(match, { deduped: true });
  }
  const bookRevisionId = storeBook();
  const added = shelf.writeWithAssets(draft, () => shelf.insertFirst(draft, bookRevisionId));
  return storedAs(added, { deduped: false });
}

function storedAs({ entityId, revisionId }: RevisionReference, { deduped }: Pick<Stored, "deduped">): Stored {
  return { newEntityId: entityId, newRevisionId: revisionId, deduped };
}

/** Other areas trust an official source, so only a card that equals the catalogue's keeps one: the catalogue's own. */
function officialContentOf({ canonical, source }: LooseRecord) {
  const { kind, officialId, officialLocale } = fieldsOf(source);
  const entry = kind === "official" ? getOfficialCharacter(officialId, textOf(officialLocale)) : null;
  if (!entry || stableJson(entry.canonical) !== stableJson(canonical ?? null)) return null;
  return { canonical: entry.canonical, source: officialSource(entry) };
}

function contentOf({ canonical, source, assets }: LooseRecord): Omit<RevisionInput, "ownerScope"> {
  const { officialId, officialVersion, officialLocale, ...packed } = normalizeSource(source, "imported");
  return {
    canonical,
    source: packed.kind === "official" ? { ...packed, kind: "imported" } : packed,
    assets: recordsOf(assets).map(({ data, mime, purpose }) => ({
      data: Buffer.from(textOf(data), "base64"),
      mime: textOf(mime),
      purpose: textOf(purpose),
    })),
  };
}

/**
 * The card as packed when the check finds nothing to change in it. The check also fills in missing fields, which
 * would change the hash that duplicates and the export of the original file go by.
 */
function checkedCard(packed: unknown): unknown {
  const cleaned = normalizeCharacterCanonical(packed);
  const { schemaVersion, ...fields } = fieldsOf(packed);
  return stableJson({ ...cleaned, ...fields }) === stableJson(cleaned) ? packed : cleaned;
}
