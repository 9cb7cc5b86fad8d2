/*
 * Runs the character channels against a real area with real files and a real database; only the
 * shell, the sessions and the owner are stood in for. Each test calls setUp for its own folders
 * and stores, then talks to the handlers through ask, as the page would, or through preview,
 * commit and importCard, which build on it. Tests change the owner, the feature switch, the
 * dialogs' answers and the dropped paths midway, and compare whole answers, so that a leaked text
 * or an extra field shows up.
 */
import { hash } from "node:crypto";
import { readdirSync, readFileSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { gzipSync } from "node:zlib";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { fieldsOf } from "../../shared/values/index.ts";
import type { ShellDialogs } from "../../shell/index.ts";
import { openCharacterWorlds } from "../character-worlds/index.ts";
import { cardJson, cardPng, communityEntry } from "../character-worlds/testing/cards.ts";
import { builtScripts, testFolder, testStores } from "../character-worlds/testing/library.ts";
import { registerCharacterAuthoringChannels } from "./character-authoring.ts";
import { registerCharacterConversationChannels } from "./character-conversations.ts";
import { registerCharacterLibraryChannels } from "./character-library.ts";

/**
 * Shared by all tests in the file, while folders and stores are made anew in each setUp.
 */
const scriptsDir = builtScripts();
const refusal = (error: string, more = {}) => ({ ok: false, error, ...more });
const UNAVAILABLE = refusal("CHARACTER_WORLDS_UNAVAILABLE");
/**
 * The name holds a path step and a colon on purpose, neither of which may reach a file name: the
 * export below proposes "Ann B.png". The text of the lore entry must not show up in summaries.
 */
const LORE_CARD = cardJson({
  name: "../Ann: B",
  book: { entries: [communityEntry(1, ["lamp"], "Secret lore")] },
});

/** The channels over the real area, with its threads and processes. */
function setUp() {
  const at = testFolder("home", "stick", "out");
  // The dialogs' titles are in the language that is stored there.
  vi.stubEnv("TOVIX_USER_DATA_DIR", at("home"));
  const stores = testStores();
  // The area reads both fields through functions, so a test switches the owner or the feature
  // midway by assigning to them.
  const world = { owner: "ann" as string | null, enabled: true };
  const area = openCharacterWorlds({
    stores,
    scriptsDir,
    homeFolder: at("home"),
    resolveOwnerScope: () => world.owner,
    readRollout: () => ({ enabled: world.enabled }),
    getLocale: () => "en",
  });
  // The close test has closed the service already when this runs, so close must bear a second
  // call.
  onTestFinished(() => area.service.close());
  // Takes the place of the shell's channel registry: its bound set method is handed out as handle,
  // and ask looks the handlers up by channel name.
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Unless a test says otherwise, the open dialog is canceled and the save dialog accepts the
  // proposed name in the "out" folder.
  const dialogs = {
    open: vi.fn<ShellDialogs["open"]>(async () => null),
    save: vi.fn<ShellDialogs["save"]>(async ({ defaultPath = "" }) => at("out", defaultPath)),
  };
  // The paths that count as dropped on the page. It starts empty, so a path named in a payload has
  // no backing until a test adds it.
  const dropped = new Set<string>();
  const context = {
    shell: {
      dialogs,
      pageFiles: { hasPath: (path: string) => dropped.has(path) },
      channels: { handle: handlers.set.bind(handlers) },
    },
    characterWorlds: async () => area,
    findOutdatedTasks: async () => [],
  };
  // Only the session "s" exists, and it belongs to "ann" whatever world.owner says.
  const resolveTurnOwnerScope = (id: string) =>
    id === "s"
      ? ({ ok: true, error: null, ownerScope: "ann" } as const)
      : ({ ok: false, error: "NO_SESSION", ownerScope: null } as const);
  registerCharacterLibraryChannels(context);
  registerCharacterAuthoringChannels(context);
  registerCharacterConversationChannels({
    ...context,
    sessions: { turns: { resolveTurnOwnerScope, hasNeverHadCharacter: () => false } },
  });

  const ask = async (channel: string, payload?: unknown) => fieldsOf(await handlers.get(channel)?.(payload));
  // Writes the card into the home folder, where a path named by the page is accepted without a
  // dialog or a drop. Previews that must live side by side need different names, or they share one
  // file.
  const preview = (bytes: Buffer, name = "card") => {
    writeFileSync(at("home", name), bytes);
    return ask("character:import-preview", { sourcePath: at("home", name) });
  };
  // Only the token is taken from the preview's answer; a choice about duplicates has to be added
  // by the test.
  const commit = ({ previewToken }: Record<string, unknown>, more = {}) =>
    ask("character:import-commit", { previewToken, ...more });
  // Goes through both import steps and keeps the two ids that later requests need. A refused
  // import is not reported here: its ids come out as text made from missing values and fail later.
  const importCard = async (bytes: Buffer) => {
    const { entity, revision } = await commit(await preview(bytes));
    return { entityId: String(fieldsOf(entity).id), revisionId: String(fieldsOf(revision).id) };
  };
  return { ...stores, at, world, area, dialogs, dropped, ask, preview, commit, importCard };
}

describe("importing", () => {
  it("takes a file outside the home folder from the dialog or a drop, and not by the page's word", async () => {
    const { at, dialogs, dropped, ask, commit } = setUp();
    const sourcePath = at("stick", "ann.png");
    writeFileSync(sourcePath, cardPng());
    // The file lies in "stick", outside the home folder, and no drop is recorded yet, so the
    // wasPicked in the payload must change nothing.
    const named = await ask("character:import-preview", { sourcePath, wasPicked: true });
    expect(named).toEqual(refusal("IMPORT_SOURCE_UNAUTHORIZED"));
    dropped.add(sourcePath);
    expect(await ask("character:import-preview", { sourcePath })).toMatchObject({ ok: true });
    // Without a path the handler opens the dialog, whose default answer of null means canceled.
    expect(await ask("character:import-preview")).toEqual({ ok: false, canceled: true });
    // The link lies inside the home folder and its target outside. Picked in the dialog, it can be
    // both previewed and committed.
    symlinkSync(sourcePath, at("home", "link.png"));
    dialogs.open.mockResolvedValue([at("home", "link.png")]);
    const picked = await ask("character:import-preview");
    expect(await commit(picked)).toMatchObject({ ok: true, entity: { displayName: "Ann" } });
    // The first commit has used up the token.
    expect(await commit(picked)).toEqual(refusal("IMPORT_PREVIEW_EXPIRED"));
  });

  it("keeps the texts of a huge card from the page, and stores them", async () => {
    const { area, preview, commit } = setUp();
    // Nine characters 100,000 times, less the trimmed last space, make 899,999. Both answers
    // together must stay below 20,000, so the text cannot be in either of them.
    const description = "A storm. ".repeat(100_000).trim();
    const shown = await preview(cardJson({ data: { description } }));
    const stored = await commit(shown);
    expect(shown).toMatchObject({ canonical: { name: "Ann" } });
    expect(JSON.stringify([shown, stored]).length).toBeLessThan(20_000);
    // Read straight from the repository, since the answers to the page leave the description out.
    const revision = area.repository.characters.getRevision("ann", String(fieldsOf(stored.revision).id));
    expect(revision?.canonical.description).toHaveLength(description.length);
  });

  it("says what a refused file is, by a code and the name of a limit alone", async () => {
    const { preview } = setUp();
    // One example for each shape of answer: no card at all, which may still become an attachment;
    // a limit passed, given by its name; and a file one byte above 32 MiB.
    for (const [bytes, answer] of [
      [Buffer.from("notes"), refusal("NOT_A_CHARACTER_CARD", { fallback: "ordinary_attachment" })],
      [cardJson({ damage: "tooDeep" }), refusal("CARD_DEPTH_EXCEEDED", { params: { limit: "maxDepth" } })],
      [Buffer.alloc(32 * 1024 * 1024 + 1), refusal("CARD_TOO_LARGE")],
    ] as const)
      expect(await preview(bytes)).toEqual(answer);
  });

  it("keeps the preview of a duplicate for a second try, and drops it when file or owner changed", async () => {
    const { at, world, preview, commit, importCard } = setUp();
    const first = await importCard(cardPng());
    // Three files with the same card give three separate tokens, so each way a preview can end is
    // tried on its own.
    const [copy, touched, foreign] = await Promise.all(
      ["a", "b", "c"].map((name) => preview(cardJson(), name)),
    );
    if (!copy || !touched || !foreign) throw new Error("no previews");
    // The first import was a PNG and these are JSON, so no file matches byte for byte, yet the
    // content and the name both do.
    expect(copy.duplicates).toEqual({ exact: null, canonical: first, namesake: first });
    // This refusal must leave the token usable, as the next line commits the same preview with a
    // choice.
    expect(await commit(copy)).toEqual(refusal("IMPORT_DUPLICATE_RESOLUTION_REQUIRED"));
    expect(await commit(copy, { duplicateResolution: "create_copy" })).toMatchObject({ ok: true });

    // Only the file's times change, not its content, and that is enough for the preview to be
    // refused.
    utimesSync(at("home", "b"), 1, 1);
    expect(await commit(touched)).toEqual(refusal("IMPORT_SOURCE_CHANGED"));
    world.owner = "bob";
    expect(await commit(foreign)).toEqual(refusal("IMPORT_OWNER_MISMATCH"));
    world.owner = "ann";
    // Back under the right owner, both tokens are still dead: the refusals above removed the
    // previews rather than just blocking them.
    for (const dropped of [touched, foreign])
      expect(await commit(dropped)).toEqual(refusal("IMPORT_PREVIEW_EXPIRED"));
  });

  it("is cut off by the close of the service", async () => {
    const { at, area } = setUp();
    writeFileSync(at("home", "card"), cardJson());
    // Not awaited, so that the close below meets a preview that is still running.
    const running = area.service.previewImport({ ownerScope: "ann", sourcePath: at("home", "card") });
    // The expectation comes first, so that the rejection already has a handler when close sets it
    // off.
    await Promise.all([
      expect(running).rejects.toMatchObject({ code: "IMPORT_SERVICE_CLOSED" }),
      area.service.close(),
    ]);
  });
});

describe("exporting", () => {
  it("gives an edited character in its picture, with all else that came in with the card", async () => {
    const { at, area, ask, preview, importCard } = setUp();
    const { entityId, revisionId: baseRevisionId } = await importCard(cardPng({ card: LORE_CARD }));
    const { characters } = area.repository;
    const canonical = { ...characters.getRevision("ann", baseRevisionId)?.canonical, scenario: "Calm sea." };
    // Written through the repository and based on the imported revision; only the scenario
    // differs.
    const edited = characters.createRevision({ ownerScope: "ann", entityId, baseRevisionId, canonical });
    expect(await ask("character:export", { revisionId: edited.id })).toMatchObject({
      mode: "canonical_v3",
      fileName: "Ann B.png",
      lossReport: { unpreserved: [] },
    });
    // The exported file is read in again as a new card. The lore entry is still there although the
    // edit never mentioned it.
    expect(await preview(readFileSync(at("out", "Ann B.png")))).toMatchObject({
      container: "png",
      canonical,
      characterBook: { entryCount: 1 },
    });
    // The dialog stub proposes the same path again, and a file that exists is not overwritten.
    expect(await ask("character:export", { revisionId: edited.id })).toEqual(
      refusal("EXPORT_DESTINATION_EXISTS"),
    );
  });

  it("gives a restored revision as the very file that came in, and a copy by its new name, whose picture every version shows", async () => {
    const { at, area, ask, importCard } = setUp();
    const file = cardPng({ card: LORE_CARD });
    const { entityId, revisionId } = await importCard(file);
    const { character } = area.authoring;
    const entry = { ownerScope: "ann", entityId };
    const edited = character.edit({
      ...entry,
      expectedBaseRevisionId: revisionId,
      canonical: { name: "Bo" },
    });
    // The restore makes the old content current again on top of the edit, hence the edited
    // revision as the expected base.
    const restored = character.restore({
      ...entry,
      revisionId,
      expectedBaseRevisionId: edited.revision.id,
    }).revision;
    const copy = character.duplicate(entry).revision;
    const exported = await ask("character:export", { revisionId: restored.id });
    expect(exported).toMatchObject({ mode: "original", lossReport: { lossy: false } });
    const written = at("out", String(exported.fileName));
    // Compared byte for byte: mode "original" means the stored file itself and not a card written
    // anew.
    expect(readFileSync(written)).toEqual(file);
    expect(await ask("character:export", { revisionId: copy.id })).toMatchObject({
      ...{ mode: "canonical_v3", lossReport: { lossy: false } },
    });
    const drawn = await importCard(cardJson({ name: "Cy" }));
    // Four revisions that stem from the PNG, then one from a JSON card, which has no picture and
    // must answer null.
    const portraits = [revisionId, edited.revision.id, restored.id, copy.id, drawn.revisionId].map(
      async (id) => (await ask("character:get-revision", { revisionId: id })).portrait,
    );
    // The address is built from the SHA-256 of the whole imported file, so edits, restores and
    // copies all point at the same stored picture.
    const picture = `app-blob://${hash("sha256", file)}?t=image/png`;
    expect(await Promise.all(portraits)).toEqual([picture, picture, picture, picture, null]);
  });

  it("proposes JSON for a picture whose stored file is gone", async () => {
    const { blobs, ask, importCard } = setUp();
    const { revisionId } = await importCard(cardPng({ animated: true }));
    expect(await ask("character:export", { revisionId })).toMatchObject({
      mode: "original",
      fileName: "Ann.apng",
    });
    // With the blob folder gone the original can no longer be given back, so the same revision
    // falls back from "original" to a JSON card.
    rmSync(blobs.baseDir, { recursive: true });
    expect(await ask("character:export", { revisionId })).toMatchObject({
      mode: "canonical_v3",
      fileName: "Ann.json",
    });
  });

  it("proposes a name that a file can have on every system", async () => {
    const { ask, importCard } = setUp();
    // "Con" is a reserved device name on Windows, with or without an extension, so a neutral name
    // takes its place.
    const { revisionId } = await importCard(cardJson({ name: "Con" }));
    expect(await ask("character:export", { revisionId })).toMatchObject({ fileName: "character-card.json" });
  });

  it("leaves no file when the owner changed while the dialog stood open", async () => {
    const { at, world, dialogs, ask, importCard } = setUp();
    const { revisionId } = await importCard(cardJson());
    // The owner changes after the handler has fixed the scope to "ann" and before anything is
    // written, which is the gap this test is about.
    dialogs.save.mockImplementation(async () => {
      world.owner = "bob";
      return at("out", "ann.json");
    });
    expect(await ask("character:export", { revisionId })).toEqual(refusal("IMPORT_OWNER_MISMATCH"));
    expect(readdirSync(at("out"))).toEqual([]);
    // This request starts out as "bob", for whom the revision does not exist, so the code differs
    // from the one above.
    expect(await ask("character:export", { revisionId })).toEqual(refusal("CHARACTER_REVISION_NOT_FOUND"));
  });
});

it("shows books and personas as summaries, also beside a revision that cannot be read", async () => {
  const { db, ask, importCard } = setUp();
  await importCard(LORE_CARD);
  const packed = (value: object) => gzipSync(JSON.stringify(value));
  // Adds one entity and one revision under the same id directly to the tables, past the
  // repository, to get rows that an import would not make.
  const add = db.transaction((kind: string, id: string, source: Buffer | string) => {
    db.run(`INSERT INTO ${kind}_entities VALUES (?, 'ann', 'Old', ?, NULL, 1, 1)`, id, id);
    db.run(
      `INSERT INTO ${kind}_revisions (id, entity_id, owner_scope, revision_number, canonical_json, source_json,
       canonical_hash, created_at) VALUES (?, ?, 'ann', 1, ?, ?, '', 1)`,
      ...[id, id, packed({ description: "Secret life" }), source],
    );
  });
  // This book cannot be read. It must stay in the list with null as its entry count, and not take
  // the readable book down with it.
  add("world_book", "unreadable", "");
  add("persona", "me", packed({ kind: "created", format: "tovix", container: "json" }));
  const answers = [await ask("world-book:list"), await ask("persona:get", { personaId: "me" })];
  // "Secret life" has 11 characters; the page learns the length and not the text.
  expect(answers).toMatchObject([
    { worldBooks: [{ entryCount: 1 }, { id: "unreadable", entryCount: null }] },
    { persona: { descriptionChars: 11, completion: "ready" } },
  ]);
  expect(JSON.stringify(answers)).not.toContain("Secret");
});

describe("the guards", () => {
  // A valid request to bind a character, from which the cases below differ in one or two fields.
  const bind = { sessionId: "s", expectedBindingVersion: 0, mode: "character", characterRevisionId: "r" };

  it("refuse what is malformed before it reaches the library", async () => {
    const { ask } = setUp();
    // Each payload breaks one rule, such as an id with a slash or a tab, 129 characters, uppercase
    // hex, a fractional index or a limit of 0. The filler is only 6000 characters long but takes
    // 18,000 bytes in UTF-8.
    for (const [channel, payload] of [
      ["character:list", []],
      ["character:list", { filler: "字".repeat(6000) }],
      ["character:get", { characterId: "a/b" }],
      ["character:export", { revisionId: "x".repeat(129) }],
      ["character:import-commit", { previewToken: "A".repeat(64) }],
      ["character:import-commit", { previewToken: "a".repeat(64), duplicateResolution: "replace" }],
      ["session-character:set-binding", { ...bind, greetingIndex: 1.5 }],
      ["session-character:set-binding", { ...bind, mode: "native", personaRevisionId: "p" }],
      ["session-character:get-events", { sessionId: "s", limit: 0 }],
      ["scene:update", { sessionId: "s", participantCharacterRevisionIds: ["a\tb"] }],
    ] as const)
      expect(await ask(channel, payload), channel).toEqual(refusal("INVALID_INPUT"));
    // Well formed, so it passes the input checks, and the code of the session lookup reaches the
    // page unchanged.
    expect(await ask("scene:get", { sessionId: "gone" })).toEqual(refusal("NO_SESSION"));
  });

  it("keep reads and the way back open while the feature is off, and nothing without an owner", async () => {
    const { world, area, ask, preview } = setUp();
    world.enabled = false;
    // Importing and choosing a character are both closed while the feature is off.
    expect([await preview(cardJson()), await ask("session-character:set-binding", bind)]).toEqual([
      UNAVAILABLE,
      UNAVAILABLE,
    ]);
    expect(await ask("character:list")).toEqual({ ok: true, characters: [] });
    // The way back to "native" stays open. It keeps sending version 0, so the first call raises
    // the binding to version 1 and the second one conflicts, answering the binding that holds now.
    const back = () => ask("session-character:set-binding", { ...bind, mode: "native" });
    const { binding } = await back();
    expect(binding).toMatchObject({ mode: "native", bindingVersion: 1 });
    expect(await back()).toEqual(refusal("CHARACTER_BINDING_CONFLICT", { currentBinding: binding }));
    // The message holds a path. The exact comparison below proves that neither it nor the SQLite
    // code gets to the page.
    vi.spyOn(area.repository.bindings, "setBinding").mockImplementation(() => {
      throw Object.assign(new Error("/home/ann"), { code: "SQLITE_BUSY" });
    });
    expect(await back()).toEqual({ ok: false, error: "STORAGE_UNAVAILABLE" });
    // Without an owner even the list is refused, which the switched-off feature alone did not
    // cause.
    world.owner = null;
    expect(await ask("character:list")).toEqual(UNAVAILABLE);
  });
});
