/*
 * Answers the page's calls to the main process from characters kept in memory, so that the library
 * can be run in tests. A call goes first to an answer that the test has put into `main.answers`,
 * then to the usual one, and else gets a plain success. The usual answers read and change the same
 * map of revisions, so an edit, a copy or an archiving shows in the next list. Loading the module
 * fills the map with two characters.
 */
import type { AssistantClient, CharacterCard } from "../../../../shared/channels/index.ts";

type Member = keyof AssistantClient["characterWorlds"];
/**
 * With `never[]` as parameters, functions of any parameter types fit, so each answer can declare
 * its own.
 */
type Answers = Partial<Record<Member, (...values: never[]) => unknown>>;
type Revision = {
  id: string;
  revisionNumber: number;
  source: { kind: string };
  canonical: Partial<CharacterCard>;
};

/** The revisions of each character, oldest first. */
const characters = new Map<string, Revision[]>();
const refused = (error: string) => ({ ok: false, error });
const currentOf = (id: string) => characters.get(id)?.at(-1);
const revisionOf = (id: string) => [...characters.values()].flat().find((revision) => revision.id === id);

/** Gives a character its next revision, or its first. */
function store(characterId: string, card: Partial<CharacterCard>, kind = "edited"): Revision {
  // Revisions count from 1 and their ids are built from both parts: the second of "ada" is "ada2".
  // Tests and the binding below rely on such ids.
  const earlier = characters.get(characterId) ?? [];
  const revisionNumber = earlier.length + 1;
  // The card comes last, so its own fields win over the empty texts.
  const canonical = {
    ...{ description: "", personality: "", scenario: "", tags: [] },
    ...{ exampleDialogue: "", creatorNotes: "", systemPrompt: "", postHistoryInstructions: "" },
    ...card,
  };
  const revision = { id: `${characterId}${revisionNumber}`, revisionNumber, source: { kind }, canonical };
  characters.set(characterId, [...earlier, revision]);
  return revision;
}

const entityOf = (id: string) => ({
  id,
  displayName: currentOf(id)?.canonical.name,
  currentRevisionId: currentOf(id)?.id,
  updatedAt: "2020-05-01T10:00:00Z",
  archivedAt: null,
});

/**
 * It counts as installed once the map has a character under the same id, which is what
 * `installOfficialCharacter` brings about.
 */
const official = (id: string, title: string, editorialOrder: number, categoryId: string) => ({
  ...{ id, editorialOrder, categoryId, displayName: `Tovix · ${title}`, tagline: `Does the ${id} work` },
  ...{ featured: editorialOrder === 1, tags: [id], updateAvailable: false },
  installedCharacterId: characters.has(id) ? id : null,
  currentRevisionId: currentOf(id)?.id ?? null,
});

type Change = { characterId: string; expectedBaseRevisionId: string };
/**
 * An edit must name the current revision as its base. With "ada2" current, the base "ada2" gives
 * "ada3", while "ada1" is refused as a conflict.
 */
const revise = ({ characterId, expectedBaseRevisionId }: Change, card: Partial<CharacterCard> = {}) =>
  currentOf(characterId)?.id === expectedBaseRevisionId
    ? { ok: true, revision: store(characterId, card) }
    : refused("CHARACTER_REVISION_CONFLICT");

const usual: Answers = {
  listCharacters: () => ({ ok: true, characters: [...characters.keys()].map(entityOf) }),
  listOfficialCharacters: () => ({
    ok: true,
    characters: [
      official("plan", "Planner", 1, "work-delivery"),
      official("tax", "Accountant", 2, "legal-finance"),
    ],
  }),
  getOfficialCharacter: () => ({
    ok: true,
    character: { summary: "Sums.", workflow: ["Count"], boundaries: [""] },
  }),
  installOfficialCharacter: (id: string) => ({
    ...{ ok: true, characterId: id, displayName: id },
    revisionId: store(id, { name: id }, "official").id,
  }),
  getCharacter: (id: string) => ({ ok: true, character: entityOf(id) }),
  getCharacterRevision: (id: string) => ({ ok: true, revision: revisionOf(id) }),
  // Stored oldest first but answered newest first; `toReversed` copies, so the stored order stays.
  getCharacterHistory: (id: string) => ({
    ok: true,
    revisions: characters
      .get(id)
      ?.toReversed()
      .map(({ id: revisionId, revisionNumber, source }) => ({
        ...{ revisionId, revisionNumber, sourceKind: source.kind, createdAt: "2020-05-01T10:00:00Z" },
      })),
  }),
  updateCharacterRevision: (edit: Change & { canonical: CharacterCard }) => revise(edit, edit.canonical),
  restoreCharacterRevision: (change: Change & { revisionId: string }) =>
    revise(change, revisionOf(change.revisionId)?.canonical),
  listConversationsBehind: () => ({ ok: true, sessionIds: [] }),
  findOutdatedTasks: () => ({ ok: true, tasks: [] }),
  duplicateCharacter: (id: string) => ({
    ok: true,
    revision: store(`${id}-copy`, currentOf(id)?.canonical ?? {}),
  }),
  unarchiveCharacter: () => ({ ok: true, entity: { displayName: "Ada" } }),
  // Archiving simply removes the character with all its revisions; for an unknown id `delete`
  // gives false, and so the answer is not ok.
  archiveCharacter: (id: string) => ({ ok: characters.delete(id) }),
  getSessionCharacterBinding: () => ({
    ok: true,
    binding: { bindingVersion: 7, characterRevisionId: "bo1" },
  }),
  activateLibraryItem: () => ({ ok: true }),
};

/**
 * Filled when a held member is called, not when `hold` is, so a `release` before the call does
 * nothing.
 */
const held = new Map<Member, () => void>();

export const main = {
  store,
  /** In place of the usual answers. */
  answers: {} as Answers,
  /** Keeps back the next answer of a member until `release` is called. */
  hold(member: Member): void {
    // Holds one call only: the entry is deleted as the call comes in, and later calls get the
    // usual answer. The kept answer is worked out on release, so it shows the characters as they
    // are then.
    const answer = main.answers[member] ?? usual[member];
    main.answers[member] = (...values) => {
      delete main.answers[member];
      return new Promise((resolve) => held.set(member, () => resolve(answer?.(...values))));
    };
  },
  release: (member: Member): void => held.get(member)?.(),
};

store("ada", { name: "Ada", description: "An engineer." }, "agent_draft");
// The second revision gives "ada" a history. Its Windows line end and the comma inside a tag are
// what a form's controls cannot give back unchanged, and `firstMessage` has no field in the form.
store("ada", {
  name: "Ada",
  description: "One\r\nTwo",
  tags: ["maths, pure", "Engines"],
  firstMessage: "Hi",
});
// A name written as markup, which has to appear on the page as plain text.
store("bo", { name: "<img src=x>", description: "A sailor." }, "imported");

globalThis.fakeMain.answer = (name, values) => {
  // Looked up at each call, so a test can change `main.answers` while the page runs.
  const answer = main.answers[name as Member] ?? usual[name as Member];
  return answer ? answer(...(values as never[])) : { ok: true, locale: "en" };
};
