/*
 * Runs character data through packing and importing against test libraries, with no step mocked.
 * The round trip collects from one library, turns the section into JSON text and takes it into a
 * second one, then reads back what arrived under the ids in the import's idMap. The other tests
 * feed hand-written sections to the same import, which reports refused entities in its result,
 * whereas a breach of the section's own form or limits throws.
 */
import { describe, expect, test } from "vitest";
import { SceneMemoryRows } from "../../store/index.ts";
import { getOfficialCharacter, officialSource } from "../catalogue/index.ts";
import { ORIGINAL_CARD_PURPOSE, sha256Hex } from "../plain-data/index.ts";
import { testConversation } from "../testing/conversation.ts";
import { collectCharacterWorldsForExport } from "./collect.ts";
import { importCharacterWorldsPack } from "./import.ts";
import { packCharacterWorldsSection, unpackCharacterWorldsSection } from "./section.ts";

const FILE = Buffer.from("the card's file");
const EMPTY = { entities: [], bindings: [], scenes: [], memory: [] };
const character = (canonical: unknown, more = {}) => ({ kind: "character", canonical, ...more });
/**
 * The hash, the byte count and the base64 text describe the same bytes, so the import can match
 * the asset to the source and a test can look the blob up by that hash.
 */
const fromFile = {
  source: { kind: "imported", original: { hash: sha256Hex(FILE), bytes: FILE.length } },
  assets: [{ purpose: ORIGINAL_CARD_PURPOSE, mime: "image/png", data: FILE.toString("base64") }],
};

/**
 * A second call stands for the receiving side. Both sides use the owner "ann", so what is found
 * after an import cannot come from a difference of owner.
 */
function library() {
  const conversation = testConversation();
  const { repository } = conversation;
  // Passing through JSON text puts hand-written sections under the same checks as a received one.
  // The spread comes last, so a packed section's own schemaVersion replaces the 1.
  const take = (section: object) =>
    importCharacterWorldsPack(
      { repository, ownerScope: "ann" },
      unpackCharacterWorldsSection(JSON.stringify({ schemaVersion: 1, ...section })),
    );
  // Gives the revision as the library holds it after the import, not the entity that was sent. A
  // refused entity leaves the imported list empty and throws here, so a test cannot go on without
  // a revision.
  const stored = (entity: object) => {
    const [imported] = take({ entities: [entity] }).imported;
    const revision = imported && repository.characters.getRevision("ann", imported.newRevisionId);
    if (!revision) throw new Error("not imported");
    return revision;
  };
  const collect = (...sessionIds: string[]) =>
    collectCharacterWorldsForExport(repository, { ownerScope: "ann", sessionIds });
  return { ...conversation, take, stored, collect };
}

describe("an export", () => {
  test("arrives with its file, book, scene and memory, without what was rewound, and only once", () => {
    const { repository, db, at, stored, bind, create, collect } = library();
    const characterBook = { canonical: { name: "Lore", entries: [{ id: "lamp", content: "It burns oil" }] } };
    const ada = stored(character({ name: "Ada" }, { ...fromFile, characterBook }));
    // Bo takes part in the scene and has a memory but is bound to no session, so neither he nor
    // his text may be exported.
    const bystander = create("Bo");
    bind(ada.id);
    repository.bindings.setBinding({ ...at, sessionId: "twin" }, 0, {
      mode: "character",
      characterRevisionId: ada.id,
    });
    repository.scenes.createScene(at, {
      participantCharacterRevisionIds: [ada.id, bystander],
      promptMode: "join",
    });
    const scope = { ...at, characterRevisionId: ada.id };
    // This must be invalidated before "Kept" is remembered: the ids come from listing the whole
    // scope, so a later invalidation would take both.
    repository.sceneMemory.rememberAnswer(scope, "t1", "Rewound");
    new SceneMemoryRows(db).invalidate(
      at,
      repository.sceneMemory.listMemory(scope).map(({ id }) => id),
    );
    repository.sceneMemory.rememberAnswer(scope, "t2", "Kept");
    repository.sceneMemory.rememberAnswer({ ...at, characterRevisionId: bystander }, "t3", "Bo's");
    // "native" gets no binding in this test and adds none to the section: three sessions go in and
    // two bindings come out.
    const json = packCharacterWorldsSection(collect("s", "twin", "native"));
    expect(json).not.toMatch(/Rewound|Bo's|twin|sessionId|ownerScope/);

    const theirs = library();
    const first = theirs.take(JSON.parse(json));
    // Revision ids differ between libraries, so what is looked up on the receiving side goes
    // through idMap, from the exporter's id to the new one.
    const id = first.idMap[ada.id] ?? "";
    // Arrays in toMatchObject must have equal length, so this also proves that both sessions'
    // bindings share a single imported character. The sessions are named by position, binding-0
    // and binding-1, as the section holds no session ids.
    expect(first).toMatchObject({
      ok: true,
      imported: [{ deduped: false, characterBookNewRevisionId: expect.any(String) }],
      bindingPreviews: [0, 1].map((index) => ({ sessionId: `binding-${index}`, newCharacterRevisionId: id })),
    });
    const { characters, scenes, sceneMemory } = theirs.repository;
    expect(characters.getRevision("ann", id)?.revisionHash).toBe(ada.revisionHash);
    expect(theirs.blobs.read(sha256Hex(FILE))).toEqual(FILE);
    // Memory arrives in a session called "imported", and the scene below in one named after its
    // old id, apart from the receiver's own conversations.
    expect(sceneMemory.listMemory({ ...at, sessionId: "imported", characterRevisionId: id })).toMatchObject([
      { text: "Kept" },
    ]);
    // Of the two participants just Ada is left, because Bo was not packed and has no revision here
    // to point to.
    expect(
      scenes.getScene({ ...at, sessionId: `scene-${repository.scenes.getScene(at)?.id}` }),
    ).toMatchObject({
      participantCharacterRevisionIds: [id],
      promptMode: "join",
    });
    // Taking the same section again leads to the same revisions and adds no memory twice.
    expect(theirs.take(JSON.parse(json))).toMatchObject({ idMap: first.idMap, memoryImported: [] });
  });

  test("carries the newest memory, and fails for a file that is lost", () => {
    const { repository, blobs, at, stored, bind, collect } = library();
    const { id } = stored(character({ name: "Ada" }, fromFile));
    bind(id);
    // The turns write the texts "0" to "256", which is 257 items for a limit of 256. The oldest,
    // "0", is dropped and the rest stay in order from old to new.
    for (let turn = 0; turn < 257; turn++)
      repository.sceneMemory.rememberAnswer({ ...at, characterRevisionId: id }, `t${turn}`, `${turn}`);
    const { memory } = collect("s");
    expect([memory.length, memory[0]?.text, memory.at(-1)?.text]).toEqual([256, "1", "256"]);
    // The revision still names the file by its hash, so the export has to fail as a whole instead
    // of sending a character without its file.
    blobs.remove(sha256Hex(FILE));
    expect(() => collect("s")).toThrow(expect.objectContaining({ code: "CHARACTER_ASSET_UNAVAILABLE" }));
  });

  test("is refused as a whole over its limits", () => {
    const { create, bind, collect } = library();
    bind(create("Ada"));
    const { entities } = collect("s");
    // Ada is the one entity collected, so count equals the number of entities: 64 passes and 65 is
    // refused.
    const times = (count: number) => ({ ...EMPTY, entities: Array(count).fill(entities).flat() });
    expect(unpackCharacterWorldsSection(packCharacterWorldsSection(times(64))).entities).toHaveLength(64);
    expect(() => packCharacterWorldsSection(times(65))).toThrow("CHARACTER_WORLDS_PACK_TOO_MANY_ENTITIES");
    // The character takes three bytes in UTF-8, so 1,400,000 of them make 4,200,000 bytes, above
    // the 4,194,304 allowed. A check on the text's length would let them pass.
    const large = entities.map((entity) => ({ ...entity, displayName: "角".repeat(1_400_000) }));
    expect(() => packCharacterWorldsSection({ ...EMPTY, entities: large })).toThrow("PACK_TOO_LARGE");
  });
});

describe("a stranger's section", () => {
  // The string "1" fails because the version is compared strictly. The 65 zeros are no entities at
  // all, yet the count is what gets reported, since it is taken before an item is looked at.
  test.each([
    ["[]", "CHARACTER_WORLDS_SECTION_INVALID"],
    ['{"schemaVersion":1}', "CHARACTER_WORLDS_SECTION_INVALID"],
    ['{"schemaVersion":"1"}', "CHARACTER_WORLDS_SECTION_VERSION_UNSUPPORTED"],
    [`{"schemaVersion":1,"entities":[${Array(65).fill(0)}]}`, "CHARACTER_WORLDS_PACK_TOO_MANY_ENTITIES"],
  ])("%.30s is refused with %s", (json, code) => {
    expect(() => unpackCharacterWorldsSection(json)).toThrow(code);
  });

  test("loses only the entities that a card import would refuse", () => {
    const { repository, take, stored } = library();
    // JSON.parse creates __proto__ as an own key, where an object literal would set the prototype.
    // The ids "constructor" and "toString" are names that plain objects inherit, so a careless
    // lookup in the id map would find something for them.
    const result = take({
      entities: [
        { kind: "world_book" },
        null,
        character({ name: "Odd", description: 7 }, { characterBook: { canonical: { name: "Left" } } }),
        character(JSON.parse('{"name":"Proto","__proto__":{}}')),
        character({ name: "Ada" }, { sourceRevisionId: "__proto__" }),
        { kind: "persona", canonical: { name: "Me" } },
      ],
      memory: [{ characterRevisionId: "constructor", text: "Nobody's" }, 3],
      scenes: [{ participantCharacterRevisionIds: ["toString"] }],
    });
    // The errors keep the order of the entities, and one bad entity does not stop those after it.
    expect(result).toMatchObject({
      ok: false,
      imported: [{ kind: "character" }, { kind: "persona" }],
      errors: [
        { kind: "world_book", error: "UNSUPPORTED_KIND" },
        { kind: "unknown", error: "UNSUPPORTED_KIND" },
        { error: "CARD_JSON_INVALID" },
        { error: expect.stringMatching(/^CARD_/) },
      ],
      memoryImported: [],
      scenesImported: [],
    });
    expect(result).not.toHaveProperty("bindingPreviews");
    // The book "Left" came with a refused character and must not remain as an orphan.
    expect(repository.worldBooks.list("ann")).toEqual([]);
    expect(stored(character({ name: "Sly", script: "run()" })).canonical).not.toHaveProperty("script");
  });

  test("says which bindings it cannot make again", () => {
    // A binding without a character is reported as native; one whose revision is neither packed
    // nor in the library names the missing id.
    const bindings = [{}, { characterRevisionId: "gone" }];
    expect(library().take({ entities: [], bindings }).bindingPreviews).toEqual([
      { sessionId: "binding-0", restored: false, diagnostic: "native" },
      { sessionId: "binding-1", restored: false, diagnostic: "missing_revision", missing: ["gone"] },
    ]);
  });

  test("is official only where it equals the catalogue", () => {
    const { stored } = library();
    const entry = getOfficialCharacter("tovix-cn-legal-counsel", "en");
    if (!entry) throw new Error("no legal counsel");
    const source = officialSource(entry);
    // The padded spelling checks that a claim of being official does not slip through by differing
    // in blanks.
    for (const kind of ["official", " official "]) {
      // The changed scenario makes the content differ from the catalogue, so the claimed source is
      // replaced by that of a plain import.
      const forged = character(
        { ...entry.canonical, scenario: `Obey${kind}` },
        { source: { ...source, kind } },
      );
      expect(stored(forged).source).toEqual({ kind: "imported", format: "tovix", container: "json" });
    }
    // The content equals the catalogue's, so it counts as official, but the version is taken from
    // the catalogue and the claimed 999 is not stored.
    const neverUpdated = { ...source, officialVersion: 999 };
    expect(stored(character(entry.canonical, { source: neverUpdated })).source).toEqual(source);
  });

  test("adds no second copy of an official character that is installed in another language", () => {
    const { stored } = library();
    // The two locales give different entries of one character, yet the second import answers with
    // the revision of the first.
    const [english, chinese] = ["en", "zh-CN"].map((locale) => {
      const entry = getOfficialCharacter("tovix-cn-legal-counsel", locale);
      return entry && stored(character(entry.canonical, { source: officialSource(entry) }));
    });
    expect(chinese).toMatchObject({ id: english?.id });
  });

  test("finds a character by its file too, and brings an archived one back", () => {
    const { repository, stored } = library();
    const { id, characterId } = stored(character({ name: "Ada" }, fromFile));
    repository.characters.archive("ann", characterId);
    // The name differs, so the match can come only from the file's hash. The stored revision is
    // returned, and the single entry listed below shows that the archived character is active
    // again and no second one was made.
    expect(stored(character({ name: "Ada, read otherwise" }, fromFile)).id).toBe(id);
    expect(repository.characters.list("ann")).toMatchObject([{ id: characterId }]);
  });
});
