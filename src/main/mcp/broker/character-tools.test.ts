/*
 * Drives the two character tools through a connected broker server, with the real authoring
 * functions working on a test library. Each call of setUp makes its own library and server, so the
 * tests share no state but an environment variable, which one of them sets and puts back. The
 * helpers draft and read send what a model would send, while characters, draftInTurn and the
 * library's repository change or inspect the store directly, as an edit by the user would. Within
 * a test the steps build on one another: ids from one answer are the input of the next call.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createCapabilities } from "../../capabilities/index.ts";
import { readOwnCharacters, saveDraft } from "../../character-worlds/authoring/index.ts";
import { officialSource } from "../../character-worlds/catalogue/index.ts";
import { draftLibrary, OWNER } from "../../character-worlds/testing/drafts.ts";
import { ownerScopeFromPrincipal } from "../../identity/index.ts";
import { loadBundledRegistry } from "../../skills/index.ts";
import { BindingRows } from "../../store/index.ts";
import { connectTo } from "../client-fixture.ts";
import { createToolBrokerMcpServer } from "./server.ts";

/**
 * Written out, not imported from the shared constants, so that a changed tool name fails here.
 */
const TOOL = "tovix_character_draft";
const ON = { enabled: true, ownerScope: OWNER };

/**
 * What the two price tasks below have in common. The prompt also serves as a marker: an answer
 * that contained it would have leaked a task's own words.
 */
const PRICES = {
  ...{ id: "prices", title: "Prices", prompt: "Post our prices: soup 5" },
  schedule: { type: "weekly", weekday: 1, hour: 8, minute: 0 },
};

/**
 * The parameter is the host's word on the feature, so a test can leave out or misspell a part of
 * it.
 */
async function setUp(characterWorlds: Record<string, unknown> = ON) {
  const drafts = draftLibrary();
  // The calling conversation is "office", which an answer must therefore call "this one". The
  // principal comes from "device:mine", the owner of one of the price tasks below.
  const { tools, call } = await connectTo(
    createToolBrokerMcpServer({
      context: {
        ...{ platformOnly: true, sessionId: "office", characterWorlds },
        principalId: ownerScopeFromPrincipal("device:mine") ?? "",
      },
      registryDeps: {
        capabilities: createCapabilities({ loadBundledRegistry }),
        characters: {
          save: async (...asked) => saveDraft(drafts.library, ...asked),
          read: async (...asked) => readOwnCharacters(drafts.library, ...asked),
          // No conversation is closed here: each one bound to an earlier version is returned,
          // under a title made from its id, such as "About guests".
          conversationsBehind: async (owner, { entityId, revisionId }) =>
            new BindingRows(drafts.stores.db)
              .conversationsBehind(owner, entityId, revisionId)
              .map((sessionId) => ({ sessionId, title: `About ${sessionId}` })),
          // The session ids stand in the place of titles, so answersIn can be compared with the
          // ids that a test has bound.
          conversationsWith: async (owner, entityId) =>
            new BindingRows(drafts.stores.db).conversationsBehind(owner, entityId, ""),
        },
        // Blackboard runs in "guests", a conversation that a test binds to a character. The two
        // price tasks run in "x", which no test binds, and differ only in their owner, so they can
        // matter for the general note on tasks but not for the list of conversations.
        readTasks: async () => [
          { title: "Blackboard", sessionId: "guests", hasConversation: true },
          { ...PRICES, ownerPrincipal: "device:mine", sessionId: "x", hasConversation: true },
          { ...PRICES, ownerPrincipal: "user:other", sessionId: "x", hasConversation: true },
        ],
      },
      runtimeIdentity: { secret: "s".repeat(32), isRevoked: () => false },
    }),
  );
  // A valid creation unless told otherwise. The spread replaces whole top-level fields: with
  // canonical { scenario } the default name is gone too, so a revision sends nothing that its test
  // does not name.
  const draft = (args: object) =>
    call(TOOL, { action: "create", kind: "character", canonical: { name: "Eve" }, ...args });
  const read = (args: Record<string, unknown> = {}) => call("tovix_character_read", args);
  // Goes by the server's list of tools, not by a refused call.
  const isOffered = async () => (await tools()).some(({ name }) => name === TOOL);
  return { ...drafts, characters: drafts.library.repository.characters, draft, read, isOffered };
}

test("the tool is offered only when the host says so in exact words, and never past the kill switch", async () => {
  expect(await (await setUp()).isOffered()).toBe(true);
  // In turn: nothing set, no owner scope, and the word "true" in place of the boolean. Each must
  // hide the tool.
  for (const block of [{}, { enabled: true }, { ...ON, enabled: "true" }])
    expect(await (await setUp(block)).isOffered()).toBe(false);
  vi.stubEnv("TOVIX_CHARACTER_WORLDS", "0");
  // Registered before the expectation, so that the variable is put back even when that fails.
  // Otherwise the later tests would find the feature switched off.
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await (await setUp()).isOffered()).toBe(false);
});

test("a draft is stored without its scripts, marked as the agent's, and answered with ids only", async () => {
  const { draft, characters } = await setUp();
  // The loose input schema lets the unknown key through. It is the library that drops it and names
  // it in the answer.
  const answer = await draft({ canonical: { name: "Eve", scripts: ["run"] } });
  const stored = characters.getRevision(OWNER, answer.revisionId);
  // Compared as a whole, so any further field would fail: a new character has no conversation on
  // an earlier version, and a creation gets no note on scheduled tasks.
  expect(answer).toEqual({
    ok: true,
    entityId: stored?.characterId,
    revisionId: stored?.id,
    revisionNumber: 1,
    droppedExecutableKeys: ["scripts"],
  });
  expect(stored?.source.kind).toBe("agent_draft");
  expect(stored?.canonical).not.toHaveProperty("scripts");
});

test("a revision keeps what it does not name, also the user's edits since the receipt", async () => {
  const { draft, characters, draftInTurn } = await setUp();
  const { entityId, revisionId, receiptId } = draftInTurn("s", { name: "Eve", scenario: "At sea" });
  // This is version 2, made by the user after the receipt of version 1 was given out.
  const edited = characters.createRevision({
    ...{ ownerScope: OWNER, entityId, baseRevisionId: revisionId },
    canonical: { name: "Evelyn", scenario: "At sea" },
  });
  const revise = { action: "revise", targetReceiptId: receiptId, canonical: { personality: "Warm" } };
  // The receipt finds the character but does not replace the check of the base. The refusal
  // carries the current id, with which the next call succeeds, and it uses up no number: that call
  // makes version 3.
  expect(await draft({ ...revise, expectedBaseRevisionId: "made up" })).toMatchObject({
    error: "CHARACTER_REVISION_CONFLICT",
    currentRevisionId: edited.id,
  });
  expect(await draft({ ...revise, expectedBaseRevisionId: edited.id })).toMatchObject({
    entityId,
    revisionNumber: 3,
  });
  // Merged onto the version of the receipt, the name would be Eve again. Evelyn shows that the
  // user's version was the base.
  expect(characters.getCurrent(OWNER, entityId)?.revision.canonical).toMatchObject({
    name: "Evelyn",
    scenario: "At sea",
    personality: "Warm",
  });

  // Names neither an entity nor a receipt: the base revision alone must lead to the character.
  const played = { action: "revise", canonical: { personality: "Stern" } };
  const base = characters.getCurrent(OWNER, entityId)?.revision.id;
  expect(await draft({ ...played, expectedBaseRevisionId: base })).toMatchObject({
    entityId,
    revisionNumber: 4,
  });
});

test("a change names the conversations and scheduled tasks that go on without it", async () => {
  const { draft, read, draftInTurn, library } = await setUp();
  const { entityId, revisionId } = draftInTurn("s", { name: "Hut" });
  // The version is that of the binding, not of the character: 0 for a conversation not bound yet,
  // 1 when it is bound again at the end of the test.
  const bind = (sessionId: string, characterRevisionId: string, version = 0) =>
    library.repository.bindings.setBinding({ sessionId, ownerScope: OWNER }, version, {
      mode: "character",
      characterRevisionId,
    });
  bind("guests", revisionId);
  bind("office", revisionId);
  // Bound to another character, so it must stay out of the answer about Hut.
  bind("other", draftInTurn("s", { name: "Eve" }).revisionId);
  const revise = (expectedBaseRevisionId: string, scenario: string) =>
    draft({ action: "revise", entityId, expectedBaseRevisionId, canonical: { scenario } });

  const closed = await revise(revisionId, "Closed in February");
  expect(closed).toMatchObject({ ok: true, note: expect.stringContaining("go on with the earlier version") });
  // The length and arrayContaining together demand exactly these two entries, in whichever order
  // they come.
  expect(closed.onEarlierVersion).toHaveLength(2);
  expect(closed.onEarlierVersion).toEqual(
    expect.arrayContaining([
      { conversation: "About guests", scheduledTasks: ["Blackboard"] },
      { conversation: "this one", scheduledTasks: [] },
    ]),
  );
  // The user's own weekly price task brings this note, although its conversation "x" does not use
  // the character.
  expect(closed.scheduledTasksNote).toContain("tovix_schedule_list");
  expect(JSON.stringify(closed)).not.toContain(PRICES.prompt);
  const { characters } = await read();
  // Sorted, since the order of binding is not what is checked here.
  const answersIn = Object.fromEntries(
    characters.map((each: { name: string; answersIn: string[] }) => [each.name, each.answersIn.sort()]),
  );
  expect(answersIn).toEqual({ Hut: ["guests", "office"], Eve: ["other"] });
  // The same text again makes no new version.
  for (const sessionId of ["guests", "office"]) bind(sessionId, closed.revisionId, 1);
  // Both conversations now use the saved version, so none is behind. Had the repeated text made a
  // further version, both would be listed again.
  expect(await revise(closed.revisionId, "Closed in February")).not.toHaveProperty("onEarlierVersion");
});

test("a character of another conversation is found, read and revised, and gets no namesake unasked", async () => {
  const { draft, read, characters } = await setUp();
  // The description has 20 times 13, so 260 characters, and the list must cut it to its first 120.
  const card = { name: "Lu", description: "A cold host. ".repeat(20), exampleDialogue: "Lu: Sit." };
  characters.create({ ownerScope: OWNER, canonical: card });
  // An official character lies in the same owner's library, yet the list below must hold Lu alone.
  const official = { id: "o", version: 1, locale: "en" } as const;
  characters.create({
    ownerScope: OWNER,
    canonical: { name: "Clerk" },
    source: officialSource(official as never),
  });

  const { characters: listed } = await read();
  expect(listed).toEqual([expect.objectContaining({ name: "Lu", about: card.description.slice(0, 120) })]);
  const [{ entityId, revisionId }] = listed;
  // Spaces around the name and its case do not make it a different one. The answer gives the ids
  // that a revision of the existing character needs.
  expect(await draft({ canonical: { name: " lu " } })).toMatchObject({
    error: "CHARACTER_NAME_TAKEN",
    namesakes: [{ entityId, revisionId }],
    repairHint: expect.stringContaining("revise"),
  });
  const revise = { action: "revise", entityId, expectedBaseRevisionId: revisionId };
  expect(await draft({ ...revise, canonical: { personality: "Colder" } })).toMatchObject({
    ok: true,
    entityId,
  });
  const { characters: whole } = await read({ entityId });
  // Reading by id gives the description uncut, unlike the list.
  expect(whole[0]?.canonical).toEqual({ schemaVersion: 1, ...card, personality: "Colder" });

  expect(await draft({ canonical: { name: "Lu" }, allowSameName: true })).toMatchObject({ ok: true });
  expect((await read()).characters).toHaveLength(2);
  expect(await read({ entityId: "unknown" })).toMatchObject({ error: "CHARACTER_NOT_FOUND" });
});

test("of a card the model finds the world book and each earlier version, and brings one back word for word", async () => {
  const { draft, read, characters, library } = await setUp();
  const lore = (keys: string[], content: string) => ({
    enabled: true,
    content,
    activation: { primaryKeys: keys },
  });
  // The entry of 50,000 characters is too long to be read along with the card and is only counted
  // as left out. The short one comes whole.
  const book = library.repository.worldBooks.create({
    ownerScope: OWNER,
    canonical: {
      name: "Lore",
      entries: [lore(["sea"], "x".repeat(50_000)), lore(["lighthouse"], "Kept by Ida.")],
    },
  });
  const mo = { name: "Old Mo", description: "An editor.", personality: "Bites." };
  // The picture is there for the restoration below, which must bring it back with the text.
  const { entity, revision } = characters.create({
    ...{ ownerScope: OWNER, canonical: mo, characterBookRevisionId: book.revision.id },
    assets: [{ purpose: "avatar", mime: "image/png", data: Buffer.from("face") }],
  });
  const entityId = entity.id;
  const revise = { action: "revise", entityId };
  // Has no description, so that of the first version stays, and the search for "editor" below
  // relies on it.
  const changed = { name: "Sister Mo", personality: "Kind.", scenario: "At tea" };
  const kind = await draft({ ...revise, expectedBaseRevisionId: revision.id, canonical: changed });

  const present = await read({ entityId });
  expect(present).toMatchObject({ note: expect.stringContaining("description") });
  const [{ worldBook, earlierVersions }] = present.characters;
  expect(worldBook).toEqual({ entries: [{ keys: ["lighthouse"], content: "Kept by Ida." }], leftOut: 1 });
  expect(earlierVersions).toEqual([{ revisionId: revision.id, name: "Old Mo", savedAt: expect.any(String) }]);
  const find = async (word: string) => (await read({ entityId, find: [word] })).characters[0];
  const found = { passages: [], worldBook: { entries: [{ keys: ["lighthouse"], content: "Kept by Ida." }] } };
  // One word is found in an entry's key, the other in its content, both in another case. No
  // passage of the card itself has either.
  for (const word of ["Lighthouse", "ida"]) expect(await find(word)).toMatchObject(found);
  // The word stands in the description only. The world book is then missing altogether, not
  // present with an empty list.
  expect(await find("editor")).not.toHaveProperty("worldBook");
  const earlier = await read({ entityId, revisionId: revision.id });
  expect(earlier.characters).toMatchObject([{ canonical: mo }]);
  // An existing revision of another character must be refused under this entity id, not read in
  // its place.
  const other = characters.create({ ownerScope: OWNER, canonical: { name: "Eve" } }).revision.id;
  expect(await read({ entityId, revisionId: other })).toMatchObject({
    error: "CHARACTER_REVISION_NOT_FOUND",
  });

  // The user had put it away meanwhile.
  characters.archive(OWNER, entityId);
  expect((await read()).characters).toContainEqual(expect.objectContaining({ entityId, isArchived: true }));
  const restoredRevisionId = revision.id;
  // The two ids differ in role: the base is the version current now, the restored one is the
  // version whose content comes back.
  const back = { ...revise, expectedBaseRevisionId: kind.revisionId, restoredRevisionId };
  const restored = await draft({ ...back, canonical: {} });
  // Bringing back version 1 adds a version 3. The history is not wound back.
  expect(restored).toMatchObject({ ok: true, revisionNumber: 3 });
  const current = characters.getCurrent(OWNER, entityId);
  expect(current).toMatchObject({
    entity: { archivedAt: null, displayName: "Old Mo" },
    revision: { source: { kind: "agent_draft" }, cardAssets: revision.cardAssets },
  });
  // An exact match: the scenario "At tea" of the version between must be gone, not merged in.
  expect(current?.revision.canonical).toEqual(mo);
  // What canonical holds is laid over the restored version, so only the name differs from the old
  // card.
  const renamed = { ...back, expectedBaseRevisionId: restored.revisionId, canonical: { name: "Mo" } };
  expect(await draft(renamed)).toMatchObject({ ok: true });
  expect(characters.getCurrent(OWNER, entityId)?.revision.canonical).toMatchObject({ ...mo, name: "Mo" });
});

test("what a long card tells beyond its beginning is found by the words of the talk", async () => {
  const { draft, read } = await setUp();
  // About 89,000 characters in all, which stays below the schema's limit of 100,000 for one field.
  const entries = Array.from(
    { length: 1500 },
    (_, day) => `Day ${day + 1}: {{char}} sold soup at the harbour, and it rained.`,
  );
  // Takes the place of day 1401, far behind the beginning of the card.
  entries[1400] = "The Rainy Season: {{char}} met Ida in the post office.";
  const saved = await draft({
    canonical: { name: "Lu", description: entries.join("\n"), scenario: "In Ghazāl" },
  });
  expect(saved).toMatchObject({
    ok: true,
    isLong: true,
    lengthNote: expect.stringContaining("looks up the rest"),
  });

  const find = async (...words: string[]) => {
    const { characters, note } = await read({ revisionId: saved.revisionId, find: words });
    return { ...characters[0], note };
  };
  // With {{char}} read as Lu, the name occurs in every line. The rarer words must still bring
  // their line to the top, and the rest is cut to a limited length and counted.
  const { passages, leftOut } = await find("Lu", "rainy season");
  expect(passages[0]).toContain("The Rainy Season: Lu met Ida");
  expect([passages.join("").length < 11_000, leftOut > 10]).toEqual([true, true]);
  // Found without the macron, but given back in the card's own spelling.
  expect((await find("ghazal")).passages).toEqual(["In Ghazāl"]);
  expect(await find("Vienna")).toMatchObject({ passages: [], note: expect.stringContaining("Try others") });
});

test("a card that is one list without a sentence is found in too", async () => {
  const { draft, read } = await setUp();
  // 600 times 22 characters with no full stop to cut at. The search must still return the one
  // piece at the end that has the name.
  const description = `[${'Likes("tea" + "rain") '.repeat(600)}Sister("Ida")]`;
  const { revisionId } = await draft({ canonical: { name: "Mo", description } });
  const { characters } = await read({ revisionId, find: ["Ida"] });
  expect(characters[0].passages).toEqual([expect.stringContaining('Sister("Ida")')]);
});

// Each row is laid over the valid default of draft. The last one passes the loose schema and is
// stopped by the limit on the whole request, as its one field alone fills 1 MiB.
test.each([
  [
    { canonical: { profile: { name: "Eve" } } },
    { error: "CARD_ROOT_INVALID", repairHint: expect.stringContaining("flat") },
  ],
  [
    { kind: "worldBook" },
    { error: "FEATURE_DISABLED", repairHint: expect.stringMatching(/not retry.*description/) },
  ],
  [
    { action: "revise", entityId: "e" },
    { error: "INVALID_INPUT", repairHint: expect.stringContaining("tovix_character_read") },
  ],
  [{ action: "revise", targetReceiptId: "unknown" }, { error: "INVALID_INPUT" }],
  [{ action: "revise", entityId: "e", expectedBaseRevisionId: "r" }, { error: "CHARACTER_NOT_FOUND" }],
  [{ canonical: { name: "Eve", more: "x".repeat(1024 * 1024) } }, { error: "INVALID_INPUT" }],
])("the model is told why its call was refused (%#)", async (args, answer) => {
  const { draft, characters } = await setUp();
  expect(await draft(args)).toMatchObject({ ok: false, ...answer });
  // A refused call must leave nothing half saved.
  expect(characters.list(OWNER)).toEqual([]);
});

test("the model is told nothing of a fault of the database", async () => {
  const { draft, stores } = await setUp();
  // SQLite now refuses every write on this connection, so the save fails with an error of the
  // database, not one of the library.
  stores.db.exec("PRAGMA query_only = ON");
  // Compared as a whole: neither a message nor a repair hint may come along.
  expect(await draft({})).toEqual({ ok: false, error: "CHARACTER_WORLDS_UNAVAILABLE" });
});
