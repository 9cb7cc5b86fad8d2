/*
 * Gathers the characters, personas, bindings, scenes and memory of a workspace's conversations
 * into one pack section, or previews them by name and number. Both paths start from the bindings,
 * because these decide which revisions are referenced and so which entities go along.
 * Per-conversation reads are generators run by untilFailure, so a failure there costs only the
 * rest of that conversation's items. Entity reads have no such cover, and their errors reach the
 * caller.
 */
import type { PackCharactersPreview, PackEntityKind } from "../../../shared/channels/index.ts";
import { SceneRows, type SessionAuthority } from "../../store/index.ts";
import { type CharacterWorldsRepository, type Revision, readAsset } from "../library/index.ts";
import type { AssetDescriptor } from "../plain-data/index.ts";
import { untilFailure } from "./fail-open.ts";
import {
  assertFitsPack,
  type CharacterWorldsPackSection,
  MAX_PACK_MEMORY_ITEMS,
  type PackBinding,
  type PackContent,
  type PackEntity,
  type PackMemoryItem,
  type PackScene,
} from "./section.ts";

type Repository = CharacterWorldsRepository;

/** The conversations of one workspace. */
export interface ExportScope {
  readonly ownerScope: string;
  readonly sessionIds: readonly string[];
}

/**
 * A revision mentioned by a binding. The kind tells which store holds it, as the id alone does
 * not.
 */
interface Reference {
  readonly kind: PackEntityKind;
  readonly revisionId: string;
}

/** Reads no card and no asset: the export dialog asks for it before the user has chosen to include any. */
export function previewCharacterWorlds(repository: Repository, scope: ExportScope): PackCharactersPreview {
  const bindings = bindingsOf(repository, scope);
  // A reference whose head is not found is dropped, so entityCount can be lower than the number of
  // revisions the bindings mention.
  const entities = referencesOf(bindings).flatMap(({ kind, revisionId }) => {
    const { rows } = kind === "character" ? repository.characters : repository.personas;
    const head = rows.head(scope.ownerScope, revisionId);
    return head ? [{ kind, displayName: head.display_name }] : [];
  });
  return { enabled: true, entityCount: entities.length, bindingCount: bindings.length, entities };
}

/** Throws when a revision or an asset cannot be read. Bindings, scenes and memory that cannot are left out. */
export function collectCharacterWorldsForExport(
  repository: Repository,
  scope: ExportScope,
): CharacterWorldsPackSection {
  const bindings = bindingsOf(repository, scope);
  // A reader answers null for a revision that is not found, and the empty list in its place
  // removes it from the result.
  const entities = referencesOf(bindings).flatMap(
    ({ kind, revisionId }) => ENTITY_READERS[kind](repository, scope.ownerScope, revisionId) ?? [],
  );
  // Built from the entities that were really packed, not from the references, so no memory goes
  // along for a character that is absent.
  const revisionIds = new Set(entities.map(({ sourceRevisionId }) => sourceRevisionId));
  // Sorted oldest first and then cut from the end, so the newest items survive. The cap is needed
  // again here because memoryOf applies it to each conversation: two full conversations would
  // bring twice the maximum.
  const memory = ofEachConversation(scope, "memory", (at) => memoryOf(repository, at))
    .filter(({ characterRevisionId }) => revisionIds.has(characterRevisionId))
    .sort((left, right) => left.createdAt - right.createdAt)
    .slice(-MAX_PACK_MEMORY_ITEMS);
  // Scenes are not filtered by the packed revisions. The import drops the participants it cannot
  // map.
  const scenes = ofEachConversation(scope, "scene", (at) => sceneOf(repository, at));
  return { entities, bindings, scenes, memory };
}

function ofEachConversation<Item>(
  { ownerScope, sessionIds }: ExportScope,
  what: string,
  read: (at: SessionAuthority) => Generator<Item>,
): Item[] {
  // Calling a generator function runs none of its body. The reads happen while untilFailure
  // iterates, inside its try, so an ordinary function that reads at once would let its error
  // escape.
  return sessionIds.flatMap((sessionId) => untilFailure(what, read({ ownerScope, sessionId })));
}

function bindingsOf({ bindings }: Repository, scope: ExportScope): PackBinding[] {
  return ofEachConversation(scope, "binding", function* (at) {
    const { mode, characterRevisionId, personaRevisionId } = bindings.getBinding(at);
    // Other modes yield nothing. The conversation's id is not packed, so the import has to name
    // such a binding by its position.
    if (mode === "character") yield { mode, characterRevisionId, personaRevisionId };
  });
}

/** Each once, in the order of their first mention. */
function referencesOf(bindings: readonly PackBinding[]): Reference[] {
  // Setting a key again keeps its first place in a Map, so a character bound in two conversations
  // is packed once, where it first appeared.
  const kinds = new Map<string, PackEntityKind>();
  for (const { characterRevisionId, personaRevisionId } of bindings) {
    if (characterRevisionId) kinds.set(characterRevisionId, "character");
    if (personaRevisionId) kinds.set(personaRevisionId, "persona");
  }
  return [...kinds].map(([revisionId, kind]) => ({ kind, revisionId }));
}

/**
 * The keys are the values of PackEntityKind, which lets the collection pick a reader by the kind
 * of a reference.
 */
const ENTITY_READERS = {
  character(repository: Repository, ownerScope: string, revisionId: string): PackEntity | null {
    const revision = repository.characters.getRevision(ownerScope, revisionId);
    if (!revision) return null;
    const bookId = revision.characterBookRevisionId;
    // A book that is not found does not stop the export: the card is packed without characterBook,
    // because spreading null adds no field.
    const book = bookId ? repository.worldBooks.getRevision(ownerScope, bookId) : null;
    return {
      kind: "character",
      sourceEntityId: revision.characterId,
      sourceRevisionId: revisionId,
      ...contentOf(repository, revision.displayName, revision, revision.cardAssets),
      ...(book && { characterBook: contentOf(repository, book.name, book, book.bookAssets) }),
    };
  },
  persona(repository: Repository, ownerScope: string, revisionId: string): PackEntity | null {
    const revision = repository.personas.getRevision(ownerScope, revisionId);
    if (!revision) return null;
    const content = contentOf(repository, revision.name, revision, revision.personaAssets);
    return { kind: "persona", sourceEntityId: revision.personaId, sourceRevisionId: revisionId, ...content };
  },
};

/**
 * Shared by cards, their books and personas. Each call adds up the declared sizes of its own
 * assets only, so the check before the read does not see the section as a whole.
 */
function contentOf(
  { blobs }: Repository,
  displayName: string,
  { canonical, source }: Revision<unknown>,
  descriptors: readonly AssetDescriptor[],
): PackContent {
  // Before the read: a card's picture may be many times what a section holds.
  assertFitsPack(descriptors.reduce((sum, { bytes }) => sum + bytes, 0));
  // The bytes travel inside the section as base64, which turns 3000 bytes into 4000 characters.
  const assets = descriptors.map((asset) => {
    const { hash, mime, purpose } = asset;
    return { hash, mime: mime ?? "", purpose, data: readAsset(blobs, asset).toString("base64") };
  });
  return { displayName, canonical, source, assets };
}

/**
 * Yields one scene or none. Being a generator, it fits ofEachConversation like the other reads.
 */
function* sceneOf({ db }: Repository, at: SessionAuthority): Generator<PackScene> {
  const rows = new SceneRows(db);
  const scene = rows.scene(at);
  if (!scene) return;
  // Fields are picked by name, so a new field of a scene stays out of the pack until it is added
  // here. The state goes in as JSON text.
  yield {
    id: scene.id,
    participantCharacterRevisionIds: scene.participantCharacterRevisionIds,
    activeSpeakerRevisionId: scene.activeSpeakerRevisionId,
    replyStrategy: scene.replyStrategy,
    promptMode: scene.promptMode,
    allowMultipleSpeakers: scene.allowMultipleSpeakers,
    allowSelfResponses: scene.allowSelfResponses,
    mutedCharacterRevisionIds: scene.mutedCharacterRevisionIds,
    sceneState: JSON.stringify(scene.sceneState),
    updatedAt: rows.sceneUpdatedAt(at),
  };
}

/** Without what the user has rewound. */
function* memoryOf({ sceneMemory }: Repository, at: SessionAuthority): Generator<PackMemoryItem> {
  // The cap limits what one conversation can load before the items of all of them are merged.
  for (const item of sceneMemory.listValid(at, MAX_PACK_MEMORY_ITEMS)) {
    const { id, characterRevisionId, kind, text, sourceTurnIds, confidence, supersedesId, createdAt } = item;
    yield { id, characterRevisionId, kind, text, sourceTurnIds, confidence, supersedesId, createdAt };
  }
}
