import type {
  CharacterEntity,
  OfficialCharacter,
  StoredCharacterRevision,
} from "../../../../shared/channels/index.ts";
import { textOf } from "../../../../shared/values/index.ts";
import { client, createLatest, store } from "../../../base/index.ts";
import { withNames } from "../../card-text.ts";
import { boundedTexts, type LibraryRow } from "../model/items.ts";
import { CARDS_PER_FRAME } from "../model/state.ts";
import { answerOf, type LibraryActionsContext } from "./context.ts";

/** A card may hold 8 MiB. */
const READS_AT_ONCE = 6;

type RevisionFacts = Pick<LibraryRow, "summary" | "tags" | "sourceKind" | "officialId" | "portrait">;

/** Answers the function that loads the list. Only the latest load of an open dialog counts. */
export function createListLoader({ getState, dispatch }: LibraryActionsContext): () => Promise<void> {
  const loads = createLatest();
  /** By revision id: a revision never changes. */
  const known = new Map<string, RevisionFacts>();

  async function readRevisions(unread: string[], isWanted: () => boolean): Promise<void> {
    for (let id = unread.shift(); id && isWanted(); id = unread.shift()) {
      const answer = await answerOf(client.characterWorlds.getCharacterRevision(id));
      if (answer.ok) known.set(id, { ...factsOf(answer.revision), portrait: answer.portrait ?? "" });
    }
  }

  return async function loadCurrentTab() {
    if (!getState().open) return;
    const isLatest = loads.begin();
    const isWanted = () => isLatest() && getState().open;
    const [own, official, activeRevisionId] = await Promise.all([
      answerOf(client.characterWorlds.listCharacters()),
      answerOf(client.characterWorlds.listOfficialCharacters()),
      readActiveRevisionId(),
    ]);
    if (!isWanted()) return;

    const catalogue = official.ok ? official.characters : [];
    const installed = new Set(catalogue.map((entry) => entry.installedCharacterId));
    const locals = own.ok ? own.characters.filter(({ id }) => !installed.has(id)) : [];
    const show = () => {
      const rows = [
        ...catalogue.map(officialRow),
        ...locals.map((character) => localRow(character, known.get(character.currentRevisionId))),
      ].map((row) => ({ ...row, active: row.currentRevisionId === activeRevisionId }));
      dispatch({ type: "items.loaded", rows });
    };
    if (own.ok || official.ok) show();
    // The catalogue may be switched off, which is no failure.
    if (!own.ok) dispatch({ type: "items.failed" });

    // The names are on screen already; descriptions and tags follow.
    const unread = locals.map((character) => character.currentRevisionId).filter((id) => !known.has(id));
    while (unread.length > 0 && isWanted()) {
      const batch = unread.splice(0, CARDS_PER_FRAME);
      await Promise.all(Array.from({ length: READS_AT_ONCE }, () => readRevisions(batch, isWanted)));
      if (isWanted()) show();
    }
  };
}

/** The current revision of the character that speaks, also when the conversation keeps an older one. */
async function readActiveRevisionId(): Promise<string | null> {
  const sessionId = store.get("activeSessionId");
  if (!sessionId) return null;
  const answer = await answerOf(client.characterWorlds.getSessionCharacterBinding(sessionId));
  if (!answer.ok) return null;
  return answer.updates?.character?.currentRevisionId ?? answer.binding.characterRevisionId;
}

const factsOf = ({ canonical, source }: StoredCharacterRevision): RevisionFacts =>
  // A part of a text keeps the whole text in memory; a copy does not.
  structuredClone({
    ...boundedTexts({ summary: withNames(canonical.description, canonical.name), tags: canonical.tags }),
    sourceKind: source.kind,
    officialId: source.kind === "official" ? textOf(source.officialId) : "",
  });

const officialRow = (entry: OfficialCharacter): LibraryRow => ({
  ...entry,
  id: `official:${entry.id}`,
  officialId: entry.id,
  name: entry.displayName,
  installedCharacterId: entry.installedCharacterId ?? "",
  currentRevisionId: entry.currentRevisionId ?? "",
});

const localRow = (character: CharacterEntity, facts: RevisionFacts | undefined): LibraryRow => ({
  ...facts,
  id: character.id,
  name: character.displayName,
  currentRevisionId: character.currentRevisionId,
  recentlyUsedAt: character.updatedAt,
  archived: character.archivedAt !== null,
});
