/*
 * Exercises the authoring service against a repository on test stores, and the card normalizer by
 * itself. Each test that needs a library builds its own with `setUp`, so no write leaks into
 * another test. Edits and restores name the revision they build on, which is why the tests pass
 * revision ids from one step to the next. Refusals are compared by their code, and for deletes
 * also by the kinds of reference that stand in the way.
 */
import { writeFileSync } from "node:fs";
import { expect, it } from "vitest";
import { CharacterWorldsRepository } from "../library/index.ts";
import { testStores } from "../testing/library.ts";
import { refusalOf } from "../testing/refusal.ts";
import { CharacterAuthoringService } from "./authoring-service.ts";
import { normalizeCharacterCanonical } from "./normalize-character.ts";

const ownerScope = "ann";

/** A card with a picture and a book, as an import leaves it. */
function setUp() {
  const repository = new CharacterWorldsRepository(testStores());
  // An object and not a plain value, because the service asks for the owner at each operation: a
  // test can change `world.owner` after the service is built.
  const world = { owner: ownerScope as string | null };
  const options = { repository, resolveOwnerScope: () => world.owner };
  const service = new CharacterAuthoringService(options);
  // The book has to exist before the character, which pins its revision id. It is written through
  // the repository, since this service refuses to write world books.
  const book = repository.worldBooks.create({ ownerScope, canonical: { name: "Lore", entries: [] } });
  const { entity, revision } = repository.characters.create({
    ownerScope,
    canonical: normalizeCharacterCanonical({ name: "Eve" }),
    source: { kind: "imported" },
    assets: [{ purpose: "avatar", mime: "image/png", data: Buffer.from("face") }],
    characterBookRevisionId: book.revision.id,
  });
  const eve = { ownerScope, entityId: entity.id };
  const edit = (expectedBaseRevisionId: string, canonical: object) =>
    service.character.edit({ ...eve, expectedBaseRevisionId, canonical }).revision;
  return { repository, world, options, service, book, eve, first: revision, edit };
}

it("cleans a card, and reports the executable keys that it left out", () => {
  const dropped: string[] = [];
  const given = {
    schemaVersion: 7,
    name: " Eve ",
    tags: ["a", 1, "b"],
    "Quick-Reply": 1,
    more: { scripts: 2 },
  };
  const card = normalizeCharacterCanonical(given, dropped);
  // The version is set to 1 whatever was given, a missing text becomes empty, and a tag that is
  // not text is left out. The nested `scripts` key stays, as the removal of executable keys shows
  // here at the top level.
  expect(card).toMatchObject({
    schemaVersion: 1,
    name: "Eve",
    scenario: "",
    tags: ["a", "b"],
    more: { scripts: 2 },
  });
  expect([dropped, "Quick-Reply" in card]).toEqual([["Quick-Reply"], false]);
});

// A blank name counts as a bad root, a field of the wrong type as bad JSON. `JSON.parse` is needed
// for the dangerous key: in an object literal, `__proto__` would set the prototype and leave no
// key to find. The long text has 400,000 characters but 1,200,000 bytes in UTF-8.
it.each([
  [["Eve"], "CARD_ROOT_INVALID"],
  [{ name: "  " }, "CARD_ROOT_INVALID"],
  [{ name: "Eve", tags: "a" }, "CARD_JSON_INVALID"],
  [{ name: "Eve", scenario: 1 }, "CARD_JSON_INVALID"],
  [JSON.parse('{"name":"Eve","__proto__":{}}'), "CARD_DANGEROUS_KEY"],
  [{ name: "Eve", scenario: "界".repeat(400_000) }, "CARD_LIMIT_EXCEEDED"],
])("refuses a card (%#)", (card, code) => {
  expect(refusalOf(() => normalizeCharacterCanonical(card))).toMatchObject({ code });
});

it("writes nothing for a save without a change, so that the picture and the origin stay", () => {
  const { first, edit } = setUp();
  // Equality covers the id and the number, so a new revision with the same content would fail
  // here.
  expect(edit(first.id, first.canonical)).toEqual(first);
});

it("restores and copies a revision with its picture and its book, and refuses when the picture is damaged", () => {
  const { repository, service, eve, first, edit } = setUp();
  const second = edit(first.id, { name: "Evelyn" });
  const restore = (expectedBaseRevisionId: string, revisionId = first.id) =>
    service.character.restore({ ...eve, revisionId, expectedBaseRevisionId }).revision;
  const { canonical, cardAssets, characterBookRevisionId } = first;
  // A restore adds a revision on top and does not rewind: "Eve" is 1, "Evelyn" is 2, and the
  // restored "Eve" is 3.
  const restored = restore(second.id);
  expect(restored).toMatchObject({
    revisionNumber: 3,
    canonical,
    cardAssets,
    source: { restoredFromRevisionId: first.id },
  });
  // The newest revision already has the content of the first, so restoring it again gives back the
  // same revision.
  expect(restore(restored.id).id).toBe(restored.id);

  const copy = service.character.duplicate(eve).revision;
  const named = (name: string) => ({ canonical: { ...canonical, name } });
  // A copy is an entity of its own and starts again at number 1. "Eve" and then "Eve (2)" are
  // taken, so the next copy is "Eve (3)".
  expect(copy).toMatchObject({ revisionNumber: 1, ...named("Eve (2)"), cardAssets, characterBookRevisionId });
  expect(service.character.duplicate(eve).revision).toMatchObject(named("Eve (3)"));
  // The revision exists but belongs to the copy, so it is not found under Eve.
  expect(refusalOf(() => restore(restored.id, copy.id))).toMatchObject({
    code: "CHARACTER_REVISION_NOT_FOUND",
  });

  // Changes the stored bytes so that they no longer fit their hash. This comes last, because the
  // steps above need the picture intact.
  writeFileSync(repository.blobs.pathFor(cardAssets[0]?.hash ?? ""), "fake");
  expect(refusalOf(() => service.character.duplicate(eve))).toMatchObject({
    code: "CHARACTER_ASSET_UNAVAILABLE",
  });
});

it("deletes by archiving, and only what nothing refers to", () => {
  const { repository, options, service, book, eve, first } = setUp();
  const copy = service.character.duplicate(eve).entity;
  // The binding names a revision, yet it blocks the deletion of the whole character. The copy has
  // no binding and can go.
  repository.bindings.setBinding({ ownerScope, sessionId: "s" }, 0, {
    mode: "character",
    characterRevisionId: first.id,
  });
  expect(refusalOf(() => service.character.delete(eve))).toMatchObject({
    code: "CHARACTER_ENTITY_IN_USE",
    references: ["session_binding"],
  });
  expect(service.character.delete({ ownerScope, entityId: copy.id }).entity.archivedAt).not.toBeNull();

  // A second service on the same repository, because the first would refuse the book for its kind
  // before the pin could matter.
  const { worldBook } = new CharacterAuthoringService({ ...options, allowLegacyKinds: true });
  expect(refusalOf(() => worldBook.delete({ ownerScope, entityId: book.entity.id }))).toMatchObject({
    references: ["character_pin"],
  });
});

it("writes only characters, and only for the owner of the moment", () => {
  const { world, service, book, eve } = setUp();
  const lore = { ownerScope, entityId: book.entity.id };
  expect(refusalOf(() => service.worldBook.archive(lore))).toMatchObject({ code: "FEATURE_DISABLED" });
  // The switch stops writes; reading the history of a book still works.
  expect(service.worldBook.history(lore).revisions).toHaveLength(1);
  world.owner = "bob";
  expect(refusalOf(() => service.character.archive(eve))).toMatchObject({ code: "IMPORT_OWNER_MISMATCH" });
  world.owner = null;
  // Without a current owner even reading is refused.
  expect(refusalOf(() => service.character.history(eve))).toMatchObject({ code: "IMPORT_OWNER_UNAVAILABLE" });
});
