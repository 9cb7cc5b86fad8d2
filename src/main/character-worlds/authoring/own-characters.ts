import { localTimeOf } from "../../../shared/calendar/index.ts";
import { firstUnits, forFinding } from "../../../shared/values/index.ts";
import { passagesOf } from "../compile/index.ts";
import { type CharacterRevision, type CharacterWorldsRepository, ownCharacters } from "../library/index.ts";
import { codedError } from "../limits/index.ts";

const ABOUT_LENGTH = 120;
/** Of the earlier versions. The very first are asked for more than those in the middle. */
const MOST_NEWEST = 30;
const MOST_OLDEST = 10;
const MOST_VERSIONS = 1000;
/** A world book may hold megabytes. */
const MAX_BOOK_CHARS = 40_000;
const MAX_FOUND_CHARS = 10_000;

export interface WantedCard {
  readonly entityId?: string | undefined;
  /** Of an earlier version, or alone: the character that the agent plays is known to it by its version only. */
  readonly revisionId?: string | undefined;
  /** Words of the passages that are wanted in place of the whole card. */
  readonly find?: readonly string[] | undefined;
}

/**
 * The whole card of one, with all that the library keeps of it, or all with the beginning of each. Both name what a revision is
 * based on.
 */
export function readOwnCharacters(
  { repository }: { readonly repository: CharacterWorldsRepository },
  ownerScope: string,
  { entityId: givenId, revisionId, find }: WantedCard = {},
) {
  const { characters } = repository;
  if (!givenId && !revisionId)
    return ownCharacters(characters, ownerScope, { includeArchived: true }).map((entity) => {
      const card = characters.getRevision(ownerScope, entity.currentRevisionId)?.canonical;
      const about = firstUnits(card?.description || card?.personality || "", ABOUT_LENGTH);
      return {
        ...{ entityId: entity.id, revisionId: entity.currentRevisionId, name: entity.displayName, about },
        ...(entity.archivedAt && { isArchived: true }),
      };
    });
  const entityId = givenId ?? characters.getRevision(ownerScope, revisionId ?? "")?.characterId ?? "";
  const entity = characters.get(ownerScope, entityId);
  if (!entity) throw codedError("CHARACTER_NOT_FOUND", "character not found");
  const revision = characters.getRevision(ownerScope, revisionId ?? entity.currentRevisionId);
  if (revision?.characterId !== entityId)
    throw codedError("CHARACTER_REVISION_NOT_FOUND", "the character has no such version");
  if (find?.length)
    return [{ entityId, revisionId: revision.id, ...findPassages(repository, revision, find) }];
  const filled = Object.entries(revision.canonical).filter(([, value]) => String(value) !== "");
  const earlierVersions = revisionId ? [] : earlierVersionsOf(repository, revision);
  const worldBook = worldBookOf(repository, revision);
  return [
    {
      ...{ entityId, revisionId: revision.id, canonical: Object.fromEntries(filled) },
      ...(entity.archivedAt && { isArchived: true }),
      ...(worldBook && { worldBook }),
      ...(earlierVersions.length > 0 && { earlierVersions }),
    },
  ];
}

/** Those with a word that few others have come first: the character's own name may stand in all. */
function findPassages(
  repository: CharacterWorldsRepository,
  revision: CharacterRevision,
  find: readonly string[],
) {
  const { id, canonical } = revision;
  const ofCard = passagesOf({ id, canonical: { ...canonical } }).map((text) => {
    return { text, entry: null, searched: forFinding(text) };
  });
  const ofBook = bookEntriesOf(repository, revision).flatMap(({ content, ...entry }) =>
    passagesOf({ id, canonical: { name: canonical.name, description: content } }).map((text) => {
      const searched = forFinding([entry.title, ...entry.keys, text].join("\n"));
      return { text, entry, searched };
    }),
  );
  const all = [...ofCard, ...ofBook];
  const words = find.map((word) => forFinding(word.trim())).filter(Boolean);
  const worth = words.map((word) => {
    return { word, points: 1 / all.filter(({ searched }) => searched.includes(word)).length };
  });
  const found = all
    .map(({ text, entry, searched }) => {
      const held = worth.filter(({ word }) => searched.includes(word));
      return { text, entry, points: held.reduce((sum, { points }) => sum + points, 0) };
    })
    .filter(({ points }) => points > 0)
    .sort((left, right) => right.points - left.points);
  let room = MAX_FOUND_CHARS;
  const read = found.filter(({ text }) => {
    if (text.length > room) return false;
    room -= text.length;
    return true;
  });
  const entries = read.flatMap(({ text, entry }) => (entry ? { ...entry, content: text } : []));
  return {
    passages: read.flatMap(({ text, entry }) => (entry ? [] : text)),
    ...(entries.length > 0 && { worldBook: { entries } }),
    ...(read.length < found.length && { leftOut: found.length - read.length }),
  };
}

/** The newest first. */
function earlierVersionsOf(
  { characters }: CharacterWorldsRepository,
  { ownerScope, characterId, id }: CharacterRevision,
) {
  const earlier = characters.rows
    .history(ownerScope, characterId, MOST_VERSIONS)
    .filter(({ revisionId }) => revisionId !== id)
    .map(({ revisionId, displayName, createdAt }) => ({
      ...{ revisionId, name: displayName, savedAt: localTimeOf(createdAt) },
    }));
  return [...earlier.slice(0, MOST_NEWEST), ...earlier.slice(MOST_NEWEST).slice(-MOST_OLDEST)];
}

/** None where the card has brought no world book. */
function bookEntriesOf(
  { worldBooks }: CharacterWorldsRepository,
  { ownerScope, characterBookRevisionId: id }: CharacterRevision,
) {
  const entries = (id && worldBooks.getRevision(ownerScope, id)?.canonical.entries) || [];
  return entries.map(({ title, content, activation }) => {
    return { ...(title && { title }), keys: activation.primaryKeys, content };
  });
}

function worldBookOf(repository: CharacterWorldsRepository, revision: CharacterRevision) {
  const all = bookEntriesOf(repository, revision);
  if (all.length === 0) return null;
  let room = MAX_BOOK_CHARS;
  const entries = all.filter(({ content }) => {
    if (content.length > room) return false;
    room -= content.length;
    return true;
  });
  return { entries, ...(entries.length < all.length && { leftOut: all.length - entries.length }) };
}
