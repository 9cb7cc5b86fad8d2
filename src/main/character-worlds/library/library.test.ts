/*
 * Exercises the character library through its repository, on stores made anew by each setup. The
 * groups follow the data: revisions of two kinds, imports that tie card, book and file together,
 * the asset files themselves, the sweep over the blob tree, and the world-book checkpoints. Many
 * tests look past the answers at table rows and at the files on disk, since a refused or failed
 * write must leave both as they were.
 */
import { existsSync, mkdirSync, readdirSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { describe, expect, it } from "vitest";
import { BlobStore, WorldBookCheckpointRows } from "../../store/index.ts";
import { ORIGINAL_CARD_PURPOSE, prepareRevision } from "../plain-data/index.ts";
import { testStores } from "../testing/library.ts";
import { prepareWorldBookRevision } from "../world-books/index.ts";
import { MAX_CHECKPOINT_JSON_BYTES } from "./checkpoint-store.ts";
import { CharacterWorldsRepository } from "./repository.ts";

const ownerScope = "ann";
/**
 * Matches on the error's code and the given details; the message and other fields may differ.
 */
const coded = (code: string, more = {}) => expect.objectContaining({ code, ...more });
const asset = (text: string, purpose = "avatar") => ({ data: Buffer.from(text), purpose });
const hashOf = (text: string) => BlobStore.hash(Buffer.from(text));

function setUp() {
  const { db, blobs } = testStores();
  const count = (table: string) => db.get<{ rows: number }>(`SELECT COUNT(*) AS rows FROM ${table}`)?.rows;
  return { db, blobs, count, repository: new CharacterWorldsRepository({ db, blobs }) };
}

// Both stores must keep the same rules; the prefix is what tells their error codes apart.
describe.each([
  ["characters", "CHARACTER"],
  ["worldBooks", "WORLD_BOOK"],
] as const)("the revisions of %s", (kind, prefix) => {
  function setUpEntity() {
    const all = setUp();
    const store = all.repository[kind];
    const { entity, revision } = store.create({
      ownerScope,
      canonical: { name: "One" },
      assets: [asset("a")],
    });
    // The extra fields come last so that a test can replace the owner as well as add assets.
    const edit = (baseRevisionId: string, name: string, more = {}) =>
      store.createRevision({ ownerScope, entityId: entity.id, baseRevisionId, canonical: { name }, ...more });
    return { ...all, store, entity, first: revision, edit };
  }

  it("are added on the current one only, and an equal one is made current again", () => {
    const { store, blobs, entity, first, edit } = setUpEntity();
    const second = edit(first.id, "Two");
    const stale = coded(`${prefix}_REVISION_CONFLICT`, { currentRevisionId: second.id });
    // The edit builds on the first revision though the second is current. Its asset must leave no
    // file behind either.
    expect(() => edit(first.id, "Rival", { assets: [asset("b")] })).toThrow(stale);
    expect(blobs.exists(hashOf("b"))).toBe(false);

    // Going from Two to Three and back to Two yields the second revision itself, with its old
    // number and parent, and the entity takes its name again.
    expect(edit(edit(second.id, "Three").id, "Two")).toEqual(second);
    expect(store.get(ownerScope, entity.id)).toMatchObject({
      displayName: "Two",
      currentRevisionId: second.id,
    });
    // Numbers go on from the highest, not from the current one: the second revision is current,
    // but three exist, so this is the fourth, with the second as its parent.
    expect(edit(second.id, "Four")).toMatchObject({ revisionNumber: 4, parentRevisionId: second.id });
  });

  it("keep their source and assets when they are saved without a change", () => {
    const { store, entity, first, edit } = setUpEntity();
    expect(edit(first.id, "One")).toEqual(first);
    expect(store.get(ownerScope, entity.id)).toEqual(entity);
    // The same content with another asset does count as a change.
    expect(edit(first.id, "One", { assets: [asset("b")] }).revisionNumber).toBe(2);
  });

  it("do not exist for another owner, and leave the list when archived", () => {
    const { store, entity, first, edit } = setUpEntity();
    const seenByBob = [
      store.get("bob", entity.id),
      store.getRevision("bob", first.id),
      store.archive("bob", entity.id),
    ];
    // The list is spread into the array, so exactly three nulls also prove that it was empty.
    expect([...seenByBob, ...store.list("bob")]).toEqual([null, null, null]);
    expect(() => edit(first.id, "Two", { ownerScope: "bob" })).toThrow(coded(`${prefix}_NOT_FOUND`));
    expect(store.list(ownerScope)).toEqual([entity]);
    const archived = store.archive(ownerScope, entity.id);
    expect([store.list(ownerScope), store.list(ownerScope, { includeArchived: true })]).toEqual([
      [],
      [archived],
    ]);
  });
});

describe("an import", () => {
  // The content stands for the bytes of the file, while the character depends on the name alone.
  // Two cards with different content and one name are therefore equal in content but come from
  // different files. The texts must be ASCII, since their length serves as the byte count.
  const card = (content: string, name = "Ann") => {
    const original = {
      hash: hashOf(content),
      bytes: content.length,
      purpose: ORIGINAL_CARD_PURPOSE,
      mime: null,
    };
    return {
      ownerScope,
      character: prepareRevision({ name }, { kind: "imported", original }, "created", [original]),
      book: prepareWorldBookRevision({ name: "Lore" }, null, "created", []),
      file: { ...original, data: Buffer.from(content) },
    };
  };

  it("of the same file answers the character as it is now, and brings it back from the archive", () => {
    const { db, repository } = setUp();
    const { entity, revision } = repository.importCharacter(card("file"));
    const edit = {
      ownerScope,
      entityId: entity.id,
      baseRevisionId: revision.id,
      canonical: { name: "Anna" },
    };
    const edited = repository.characters.createRevision(edit);
    // The edit names no book, and still the new revision keeps the one that came with the card.
    expect(edited.characterBookRevisionId).toBe(repository.worldBooks.list(ownerScope)[0]?.currentRevisionId);
    repository.characters.archive(ownerScope, entity.id);
    // The file made the first revision, but the answer shows the edited one, because that is
    // current. The matched source still points to the first.
    expect(repository.importCharacter(card("file"))).toMatchObject({
      revision: { id: edited.id, displayName: "Anna" },
      matchedSourceRevisionId: revision.id,
      duplicate: { kind: "exact" },
    });
    expect(repository.characters.list(ownerScope)).toHaveLength(1);
    expect(repository.importCharacter({ ...card("file"), ownerScope: "bob" }).duplicate.kind).toBe("none");
    // Both owners' imports share one blob row. Ann's second import of the file has not raised its
    // count, and Bob's has.
    expect(db.all("SELECT refcount FROM blobs")).toEqual([{ refcount: 2 }]);
  });

  it("of the same content needs a word, and shares the book unless that is archived", () => {
    const { repository } = setUp();
    const first = repository.importCharacter(card("file"));
    const required = coded("IMPORT_DUPLICATE_RESOLUTION_REQUIRED", { existingEntityId: first.entity.id });
    // Other bytes with the same character: the exact match fails, the match by content is found,
    // and the import stops until the caller decides.
    expect(() => repository.importCharacter(card("saved again"))).toThrow(required);
    const copy = repository.importCharacter({ ...card("saved again"), duplicateResolution: "create_copy" });
    expect(copy).toMatchObject({ duplicate: { kind: "canonical" }, characterBook: { reused: true } });
    for (const { id } of repository.worldBooks.list(ownerScope))
      repository.worldBooks.archive(ownerScope, id);
    // A new name avoids the duplicate check, so the import reaches the book. The equal book is
    // archived by now, hence a fresh one is stored.
    expect(repository.importCharacter(card("other", "Bea"))).toMatchObject({
      characterBook: { reused: false },
    });
  });

  it("under a name that is there becomes that character's next version, also from a file that another one came in", () => {
    const { repository } = setUp();
    const { characters } = repository;
    // The description makes this content differ from the card's; otherwise the next import would
    // be refused as an equivalent character.
    const lena = characters.create({ ownerScope, canonical: { name: "Lena", description: "70 €" } }).entity;
    const second = repository.importCharacter(card("file", "Lena"));
    // The lookup ignores the leading space and the case, and of the two namesakes it answers the
    // imported one.
    expect(repository.findImportDuplicates(ownerScope, { name: " lena" }).namesake?.entityId).toBe(
      second.entity.id,
    );
    // With the imported namesake archived, the updates below must land on the one that is left.
    characters.archive(ownerScope, second.entity.id);
    // The first file already stands for the archived character's revision, so Lena's revision 2 is
    // stored without its original hash. The second file makes revision 3. The first file again
    // equals revision 2, which becomes current once more, so the numbers run 2, 3, 2.
    for (const file of ["file", "another", "file"]) {
      const updated = repository.importCharacter({
        ...card(file, "Lena"),
        duplicateResolution: "update_existing",
      });
      expect(updated).toMatchObject({
        entity: { id: lena.id },
        revision: { revisionNumber: file === "file" ? 2 : 3 },
        duplicate: { kind: "namesake" },
      });
    }
    expect(characters.list(ownerScope)).toHaveLength(1);
  });

  it("that fails at its last row leaves no book, no character and no file", () => {
    const { db, blobs, count, repository } = setUp();
    // In SQLite this ABORT undoes just the failing statement. The rows inserted before it vanish
    // only if the whole transaction is rolled back, which the counts below check.
    db.exec(
      "CREATE TRIGGER refuse BEFORE INSERT ON character_entities BEGIN SELECT RAISE(ABORT, 'full'); END",
    );
    expect(() => repository.importCharacter(card("file"))).toThrow("full");
    expect(["world_book_revisions", "character_revisions", "blobs"].map(count)).toEqual([0, 0, 0]);
    expect(blobs.exists(hashOf("file"))).toBe(false);
    // Here the source names one file and the import brings another, which is refused before
    // anything is written.
    expect(() => repository.importCharacter({ ...card("file"), file: card("other").file })).toThrow(
      coded("IMPORT_SOURCE_INVALID"),
    );
  });
});

describe("assets", () => {
  it("are checked, merged, and ordered whatever the input's order", () => {
    const { assetLifecycle } = setUp().repository;
    // The two equal avatars merge into one, while the banner stays apart although its bytes are
    // the same, so four inputs give three assets.
    const given = [asset("a"), asset("bb"), asset("a"), asset("a", "banner")];
    expect(assetLifecycle.prepare(given)).toHaveLength(3);
    expect(assetLifecycle.prepare(given)).toEqual(assetLifecycle.prepare([...given].reverse()));
    // The purpose is measured in bytes: 86 characters of three bytes make 258. In the last case
    // hash and purpose agree but the second asset adds a type, so the conflict is reported at
    // index 1.
    for (const [assets, details] of [
      [Array(1001).fill(null), { limitKind: "count" }],
      [[asset("a", "字".repeat(86))], { limitKind: "purposeBytes", actual: 258 }],
      [[{ data: "text", purpose: "avatar" }], { field: "data" }],
      [[asset("a"), { ...asset("a"), mime: "image/png" }], { field: "mime", index: 1 }],
    ] as const)
      expect(() => assetLifecycle.prepare(assets)).toThrow(expect.objectContaining(details));
  });

  it("mend a damaged file only together with the change of the database", () => {
    const { blobs, repository } = setUp();
    const { assetLifecycle } = repository;
    const assets = assetLifecycle.prepare([asset("sound")]);
    // Both texts are five bytes long, so the size looks right and only the hash shows the damage.
    blobs.write(Buffer.from("wrong"), hashOf("sound"));
    const shard = () => readdirSync(path.dirname(blobs.pathFor(hashOf("sound"))));
    // The count of files in the shard shows whether a backup or a temp was left beside the blob.
    const state = () => [String(blobs.read(hashOf("sound"))), shard().length];
    // The mutation fails after the file was replaced, so even the damaged content has to come
    // back.
    expect(() => assetLifecycle.writeForMutation(assets, () => JSON.parse("{"))).toThrow(SyntaxError);
    expect(state()).toEqual(["wrong", 1]);
    assetLifecycle.writeForMutation(assets, () => null);
    expect(state()).toEqual(["sound", 1]);
  });
});

describe("the sweep", () => {
  // Truncating to a larger size fills the file with zeros, which gives a big file without building
  // its content. The time is set to one second after the epoch, far older than the grace period.
  function leave(file: string, content: string, size = content.length): string {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
    truncateSync(file, size);
    utimesSync(file, 1, 1);
    return file;
  }

  it("removes only old files that are ours and that nobody holds, and finishes an interrupted write", () => {
    const { db, blobs, repository } = setUp();
    repository.characters.create({
      ownerScope,
      canonical: { name: "A" },
      assets: [asset("held"), asset("cut")],
    });
    const at = (text: string, suffix = "") => blobs.pathFor(hashOf(text)) + suffix;
    // The catalogue row stays while the file goes, as if a write had been cut off before its
    // rename.
    blobs.remove(hashOf("cut"));
    blobs.write(Buffer.from("young"));
    // The path for the cut text has no file yet: it is listed here because the sweep must create
    // it from the temp below.
    const staying = [at("young"), at("cut"), leave(at("held"), "held"), leave(at("foreign"), "other")];
    // The number that ends a temp's name is its size. The cut temp has 3 bytes and a row, so it is
    // renamed; the lost one has no row and is deleted. The backup goes because the held file is
    // sound.
    const going = [
      leave(at("orphan"), "orphan"),
      leave(at("cut", ".tmp-7-3"), "cut"),
      leave(at("lost", ".tmp-7-4"), "lost"),
      leave(at("held", `.backup-7-${"0".repeat(24)}`), "old"),
    ];
    // Opening a repository is all that happens here, so the sweep has to run as part of it.
    new CharacterWorldsRepository({ db, blobs });
    expect([...staying, ...going].filter(existsSync)).toEqual(staying);
  });

  it("ends a batch at its count or after 64 MiB hashed, and goes on from there", () => {
    const { blobs, repository } = setUp();
    // The contents do not match the names, so the files stay in place and each batch meets the
    // same tree.
    for (const digit of "123")
      leave(blobs.pathFor(digit.repeat(64)), "", digit === "2" ? 64 * 1024 * 1024 : 1);
    // The first batch stops at its count of one. The second hashes the 64 MiB file and stops
    // before the third. The last reaches the end of the tree, where the cursor is null and the
    // slice gives undefined.
    const batches = [{ maxFiles: 1 }, {}, {}].map((options) => repository.assetLifecycle.reconcile(options));
    expect(batches.map(({ scanned, cursor }) => [scanned, cursor?.slice(0, 2)])).toEqual([
      [1, "11"],
      [1, "22"],
      [1, undefined],
    ]);
  });
});

describe("a world-book checkpoint", () => {
  const key = { ownerScope, sessionId: "s", worldBookRevisionId: "r" };
  const turn = { ...key, turnId: "t", checkpoint: { sticky: [] } };

  it("advances only from the version that the turn read, and a refusal keeps the old row", () => {
    const checkpoints = setUp().repository.worldBookCheckpoints;
    expect(checkpoints.write({ ...turn, expectedVersion: 0 })).toEqual({ version: 1 });
    // Each case breaks one rule. The long string is one byte under the bound, but its two quotes
    // take the JSON one byte over it. The turn id has 171 characters of three bytes, 513 in all,
    // against a bound of 512.
    for (const [change, code] of [
      [{ expectedVersion: 0 }, "CONFLICT"],
      [{ checkpoint: "x".repeat(MAX_CHECKPOINT_JSON_BYTES - 1) }, "TOO_LARGE"],
      [{ checkpoint: { at: Number.NaN } }, "INPUT"],
      [{ turnId: "字".repeat(171) }, "INPUT"],
    ] as const)
      expect(() => checkpoints.write({ ...turn, ...change })).toThrow(coded(`WORLD_BOOK_CHECKPOINT_${code}`));
    expect(checkpoints.read(key)).toEqual({
      checkpoint: { sticky: [] },
      turnId: "t",
      activationFingerprint: "",
      version: 1,
    });
    // No expected version is given, so the write goes through and still counts on from 1.
    expect(checkpoints.write(turn)).toEqual({ version: 2 });
  });

  it("goes when it is corrupt, and with its conversation's history", () => {
    const { db, count, repository } = setUp();
    const checkpoints = repository.worldBookCheckpoints;
    checkpoints.write(turn);
    db.run("UPDATE world_book_checkpoints SET checkpoint_json = '{'");
    expect(checkpoints.read(key)).toBeNull();
    // The first of these has the key of the corrupt row, and expecting version 0 works only
    // because the read deleted that row.
    for (const other of [{}, { worldBookRevisionId: "q" }, { ownerScope: "bob" }, { sessionId: "z" }])
      checkpoints.write({ ...turn, ...other, expectedVersion: 0 });
    // Two of the four rows belong to this owner and session, one for each book revision. Those of
    // the other owner and the other session stay.
    expect(new WorldBookCheckpointRows(db).deleteForSession(ownerScope, "s")).toBe(2);
    expect(count("world_book_checkpoints")).toBe(2);
  });
});
