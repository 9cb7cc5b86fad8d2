/*
 * Serves world books and personas through one generic pair of `list` and `get`, built by
 * `summariesOf` from a shelf and two summarizing functions. Each call reads the entity first, then
 * its current revision through `currentOf`, and hands both to the summarizer. What leaves here is
 * what the summarizer returns, not the stored revision.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import {
  type CharacterWorldsRepository,
  type LibraryEntity,
  summarizePersonaDetail,
  summarizePersonaEntity,
} from "../library/index.ts";
import {
  summarizeWorldBookDetail,
  summarizeWorldBookEntity,
  summarizeWorldBookRevision,
} from "../world-books/index.ts";

interface Shelf<Stored> {
  list(ownerScope: string): LibraryEntity[];
  get(ownerScope: string, entityId: string): LibraryEntity | null;
  getRevision(ownerScope: string, revisionId: string): Stored | null;
}

/**
 * `current` is null both when the shelf has no such revision and when reading it threw, so a
 * summary has to be possible from the entity alone.
 */
type Summarize<Stored, Summary> = (entity: LibraryEntity, current: Stored | null) => Summary;

/** World books and personas as the page may see them: summaries, never their texts. Null for what the owner lacks. */
export function inspectionOf({ worldBooks, personas }: CharacterWorldsRepository) {
  return {
    worldBooks: {
      ...summariesOf(worldBooks, summarizeWorldBookEntity, summarizeWorldBookDetail),
      getRevision(ownerScope: string, revisionId: string) {
        // This read does not go through `currentOf`: an error reaches the caller, because there
        // are no other results to save.
        const revision = worldBooks.getRevision(ownerScope, revisionId);
        return revision && summarizeWorldBookRevision(revision);
      },
    },
    personas: summariesOf(personas, summarizePersonaEntity, summarizePersonaDetail),
  };
}

function summariesOf<Stored, Summary, Detail>(
  shelf: Shelf<Stored>,
  summarize: Summarize<Stored, Summary>,
  detail: Summarize<Stored, Detail>,
) {
  return {
    list: (ownerScope: string) =>
      shelf.list(ownerScope).map((entity) => summarize(entity, currentOf(shelf, entity))),
    get(ownerScope: string, entityId: string) {
      const entity = shelf.get(ownerScope, entityId);
      return entity && detail(entity, currentOf(shelf, entity));
    },
  };
}

/** One revision that cannot be read must not hide the others. */
function currentOf<Stored>(
  shelf: Shelf<Stored>,
  { ownerScope, currentRevisionId }: LibraryEntity,
): Stored | null {
  try {
    // The scope comes from the entity itself, so both reads concern the same owner.
    return shelf.getRevision(ownerScope, currentRevisionId);
  } catch (error) {
    getLogger("character-worlds").warn(
      "revision %s cannot be read: %s",
      currentRevisionId,
      errorMessage(error),
    );
    return null;
  }
}
