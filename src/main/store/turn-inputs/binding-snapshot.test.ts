/*
 * Runs `normalizeSnapshot` over two tables: stored values with the binding expected from each, and
 * values that must give null. Rows are mostly made by spreading a valid binding and changing a
 * field or two, which ties the outcome to that change.
 */
import { describe, expect, it } from "vitest";
import { fallbackSnapshot, normalizeSnapshot } from "./index.ts";

const character = {
  schemaVersion: 1,
  mode: "character",
  bindingVersion: 2,
  characterRevisionId: "rev",
  personaRevisionId: null,
  compatibilityProfile: "profile",
  snapshotStatus: "ready",
};

const composition = {
  ...character,
  schemaVersion: 2,
  previewVersion: 0,
  worldBookBindings: [{ scope: "chat", worldBookRevisionId: "book", mergeStrategy: "keyed" }],
  greetingIndex: 1,
  sceneId: "scene",
  groupId: null,
};

/**
 * Inherits the greeting, scene and book of `composition`; reading it has to drop the first two and
 * keep the book.
 */
const personaOnly = {
  ...composition,
  mode: "native",
  characterRevisionId: null,
  personaRevisionId: "persona",
  compatibilityProfile: null,
};

const book = (worldBookRevisionId: string) => ({ scope: "chat", worldBookRevisionId });

describe("the stored character binding of a turn", () => {
  it.each([
    ["a character", character, character],
    ["a binding from before personas", { ...character, personaRevisionId: undefined }, character],
    ["none that applies", { ...fallbackSnapshot() }, fallbackSnapshot()],
    ["a composition", composition, composition],
    [
      "a persona alone, without what needs a character",
      personaOnly,
      { ...personaOnly, greetingIndex: null, sceneId: null },
    ],
    [
      "one book named twice",
      { ...composition, worldBookBindings: [book("a"), book("a")] },
      { ...composition, worldBookBindings: [{ ...book("a"), mergeStrategy: "constant" }] },
    ],
  ])("is read: %s", (_, stored, read) => {
    // The round trip drops `personaRevisionId: undefined`, as storing would. Left in, the
    // undefined would override the default of null and the binding would be refused.
    expect(normalizeSnapshot(JSON.parse(JSON.stringify(stored)))).toEqual(read);
  });

  // The long profile has 400 characters but 1,200 bytes in UTF-8, over the limit of 1,024.
  it.each([
    ["a list", [character]],
    ["another field", { ...character, extra: 1 }],
    ["a computed field", Object.defineProperty({ ...character }, "mode", { get: () => "character" })],
    ["a version of zero", { ...character, bindingVersion: 0 }],
    ["too long a profile", { ...character, compatibilityProfile: "写".repeat(400) }],
    ["a changed fallback", { ...fallbackSnapshot(), bindingVersion: 1 }],
    ["a composition of nothing", { ...personaOnly, personaRevisionId: null, worldBookBindings: [] }],
    ["a character without a profile", { ...composition, compatibilityProfile: null }],
    ["an id with a control character", { ...composition, sceneId: "a\u0000" }],
    ["two books for one place", { ...composition, worldBookBindings: [book("a"), book("b")] }],
  ])("is refused whole: %s", (_, stored) => {
    // Passed without a round trip, which would call the getter and leave a plain, valid `mode`.
    expect(normalizeSnapshot(stored)).toBeNull();
  });
});
