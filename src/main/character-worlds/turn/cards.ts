import type { GroupScene } from "../../../shared/channels/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import type { SessionAuthority } from "../../store/index.ts";
import type { CardRevision } from "../compile/index.ts";
import type { CharacterWorldsRepository } from "../library/index.ts";
import { unpackJson } from "../plain-data/index.ts";
import { failOpen } from "./fail-open.ts";

export interface TurnCard extends CardRevision {
  readonly characterId: string;
  readonly displayName: string;
  readonly characterBookRevisionId: string | null;
  readonly sourceKind: string;
}

export type LoadedScene = GroupScene & { readonly participants: readonly TurnCard[] };

/** Null for a revision that the owner does not have. */
export type ReadCard = (revisionId: string) => TurnCard | null;

/**
 * Answers the reader for one turn. Revisions never change and a large one takes long to unpack, so the cards of a
 * turn are kept for the next one.
 */
export function createCardReaders(repository: CharacterWorldsRepository): (ownerScope: string) => ReadCard {
  let latest = { ownerScope: "", cards: new Map<string, TurnCard | null>() };
  return (ownerScope) => {
    const kept = latest.ownerScope === ownerScope ? latest.cards : undefined;
    const cards = new Map<string, TurnCard | null>();
    latest = { ownerScope, cards };
    return (id) => {
      const card = kept?.get(id) ?? unpackCard(repository, ownerScope, id);
      cards.set(id, card);
      return card;
    };
  };
}

/** Leaves the revision's source packed: it can be many times the card's size, and no turn reads it. */
function unpackCard(repository: CharacterWorldsRepository, ownerScope: string, id: string): TurnCard | null {
  const row = repository.characters.rows.revision(ownerScope, id);
  if (!row) return null;
  const book = row.character_book_revision_id ?? null;
  return {
    id,
    characterId: row.entity_id,
    displayName: row.display_name,
    characterBookRevisionId: book,
    hasWorldBook: book !== null && hasEntries(repository, ownerScope, book),
    sourceKind: row.source_kind,
    canonical: fieldsOf(unpackJson(row.canonical_json)),
  };
}

/** Many cards come with an empty book. */
const hasEntries = ({ worldBooks }: CharacterWorldsRepository, ownerScope: string, id: string): boolean =>
  failOpen("world book", () => (worldBooks.getRevision(ownerScope, id)?.canonical.entries.length ?? 0) > 0) ??
  false;

/**
 * The conversation's scene, if the bound character takes part in it. Participants never change, so the bound revision
 * takes the place of another revision of its character.
 */
export function loadScene(
  repository: CharacterWorldsRepository,
  at: SessionAuthority,
  bound: TurnCard,
  readCard: ReadCard,
): LoadedScene | null {
  const scene = repository.scenes.getScene(at);
  if (!scene) return null;
  const stored = scene.participantCharacterRevisionIds;
  const place = stored.includes(bound.id)
    ? bound.id
    : stored.find(
        (id) => repository.characters.rows.head(at.ownerScope, id)?.entity_id === bound.characterId,
      );
  if (!place) return null;

  const current = (id: string) => (id === place ? bound.id : id);
  return {
    ...scene,
    participantCharacterRevisionIds: stored.map(current),
    mutedCharacterRevisionIds: scene.mutedCharacterRevisionIds.map(current),
    lastSpeakerRevisionIds: scene.lastSpeakerRevisionIds.map(current),
    activeSpeakerRevisionId: scene.activeSpeakerRevisionId && current(scene.activeSpeakerRevisionId),
    participants: stored.flatMap((id) => (id === place ? bound : (readCard(id) ?? []))),
  };
}
