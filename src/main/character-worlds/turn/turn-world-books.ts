/*
 * Gathers the world books and the persona for one turn, compiles the character context with them
 * and prepares the checkpoint that moves the book's timers. Book ids come from the card or from
 * the snapshot's bindings, and both ways meet in `inputOfBooks`, which adds the text to scan and
 * the stored checkpoint. Helpers throw when a pinned item is missing, and `failOpen` turns that
 * into a logged null. Compiling writes no checkpoint: the caller hands the pending one to
 * `persistTurnWorldBookCheckpoint` later.
 */
import { textOf } from "../../../shared/values/index.ts";
import { readRecentMessages, type TurnBinding, type WorldBookBinding } from "../../store/index.ts";
import { buildScanCorpus, MATCHING_SOURCE_NAMES, resolveScanWindowMessages } from "../activation/index.ts";
import {
  type CompiledCharacterContext,
  type CompilerInput,
  compileCharacterContext,
  profileOf,
  type WorldBookInput,
} from "../compile/index.ts";
import type { CharacterWorldsRepository, CheckpointWrite, WorldBookRevision } from "../library/index.ts";
import type { TurnCard } from "./cards.ts";
import { failOpen } from "./fail-open.ts";
import type { TurnIdentity } from "./runtime-snapshot.ts";

type TurnInput = CompilerInput & { readonly snapshot: TurnBinding; readonly revision: TurnCard | null };

/** The book, with the version of the checkpoint that it starts from. Null when the turn has no book. */
type PreparedBook = { readonly worldBook: WorldBookInput; readonly baseVersion: number } | null;

/** Compiles with the books and the persona that the snapshot pins. What of them cannot be read is left out. */
export function compileTurnWorldCharacterContext(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  input: TurnInput,
): { compiled: CompiledCharacterContext | null; pendingCheckpoint: CheckpointWrite | null } {
  // The book and the persona fail apart from each other, so a persona that cannot be read does not
  // cost the turn its book.
  const prepared = failOpen("world book input", () => prepareBooks(repository, turn, input));
  const persona = failOpen("persona input", () => readPersona(repository, turn, input.snapshot));
  const compiled = compileCharacterContext({ ...input, worldBook: prepared?.worldBook ?? null, persona });
  if (compiled.status !== "compiled") return { compiled: null, pendingCheckpoint: null };
  // Null when the compiler reports no book. `expectedVersion` is the version read before
  // compiling, or 0 if nothing was stored, so the write can tell whether another turn got there
  // first.
  const pendingCheckpoint = compiled.worldBook && {
    ...turn,
    worldBookRevisionId: compiled.worldBook.revisionId,
    checkpoint: compiled.worldBook.nextCheckpoint,
    activationFingerprint: compiled.worldBook.activationFingerprint,
    expectedVersion: prepared?.baseVersion ?? 0,
  };
  return { compiled, pendingCheckpoint };
}

/** After a completed turn only, so that a retry activates the same entries. */
export function persistTurnWorldBookCheckpoint(
  repository: CharacterWorldsRepository,
  pending: CheckpointWrite,
): void {
  // An error here ends as a warning, and the caller gets no sign of it.
  failOpen("world book checkpoint persist", () => repository.worldBookCheckpoints.write(pending));
}

/** A snapshot of the first form uses the book inside the card; a later one only the books that it names. */
function prepareBooks(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  { snapshot, revision }: TurnInput,
): PreparedBook {
  if (snapshot.schemaVersion === 1) return prepareTurnWorldBook(repository, turn, revision);
  if (snapshot.worldBookBindings.length === 0) return null;
  const prepared = prepareTurnWorldBooks(repository, turn, revision, snapshot.worldBookBindings);
  // Only this path passes on the greeting that the snapshot names; the first form leaves
  // `greetingIndex` unset.
  return { ...prepared, worldBook: { ...prepared.worldBook, greetingIndex: snapshot.greetingIndex } };
}

function prepareTurnWorldBook(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  card: TurnCard | null,
): PreparedBook {
  // A card without a book is a normal case and gives null quietly. A book id that cannot be read
  // gives an empty list instead, on which `inputOfBooks` throws, so that the loss is logged.
  if (!card?.characterBookRevisionId) return null;
  const book = readBook(repository, turn, card.characterBookRevisionId);
  return inputOfBooks(repository, turn, card, book ? [book] : []);
}

function prepareTurnWorldBooks(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  card: TurnCard | null,
  bindings: readonly WorldBookBinding[],
) {
  // Drops unreadable books one at a time and keeps the order of the bindings, so the first
  // readable book leads. If none is left, `inputOfBooks` throws.
  const books = bindings.flatMap(({ scope, mergeStrategy, worldBookRevisionId }) => {
    const revision = readBook(repository, turn, worldBookRevisionId);
    return revision ? [{ scope, mergeStrategy, revision }] : [];
  });
  const revisions = books.map(({ revision }) => revision);
  const { worldBook, baseVersion } = inputOfBooks(repository, turn, card, revisions);
  return {
    worldBook: { ...worldBook, books, mergeStrategy: books[0]?.mergeStrategy ?? "constant" },
    baseVersion,
  };
}

/** The first book sets the scan policy. Timed effects are kept for a single book only. */
function inputOfBooks(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  card: TurnCard | null,
  books: readonly WorldBookRevision[],
) {
  const [revision] = books;
  // Must stand before `Math.max`, which gives -Infinity for an empty list.
  if (!revision) throw new Error("world_book_revision_missing");
  // The widest window of all the books counts: with windows of 2 and 10 messages, 10 are read.
  const window = Math.max(...books.map(({ canonical }) => resolveScanWindowMessages(canonical.scanPolicy)));
  const profile = card ? profileOf(card) : {};
  // If the messages cannot be read, the scan goes on with the card's own fields. Without a card
  // those are empty strings.
  const corpus = buildScanCorpus({
    messages:
      failOpen("world book scan", () => readRecentMessages(repository.db, turn.sessionId, window)) ?? [],
    matchingSources: Object.fromEntries(
      MATCHING_SOURCE_NAMES.map((name) => [name, textOf(profile[name]).trim()]),
    ),
    scanPolicy: revision.canonical.scanPolicy,
  });
  const key = { ...turn, worldBookRevisionId: revision.id };
  // With several books there is no checkpoint to start from, so `checkpoint` is null and the base
  // version 0.
  const stored = books.length === 1 ? repository.worldBookCheckpoints.read(key) : null;
  return {
    worldBook: { revision, corpus, checkpoint: stored?.checkpoint ?? null, seedIdentity: turn },
    baseVersion: stored?.version ?? 0,
  };
}

function readBook(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  id: string,
): WorldBookRevision | null {
  // Looked up under the turn's owner. A book whose `entries` is not a list counts as missing, so
  // later code can rely on a list.
  const book = repository.worldBooks.getRevision(turn.ownerScope, id);
  return Array.isArray(book?.canonical.entries) ? book : null;
}

function readPersona(
  repository: CharacterWorldsRepository,
  turn: TurnIdentity,
  { personaRevisionId }: TurnBinding,
) {
  // No pinned persona is a normal null. One that is pinned but gone throws, so that `failOpen`
  // logs it.
  if (!personaRevisionId) return null;
  const revision = repository.personas.getRevision(turn.ownerScope, personaRevisionId);
  if (!revision) throw new Error("persona_revision_missing");
  return { revision };
}
