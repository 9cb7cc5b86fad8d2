/*
 * Checks the summary line for a character section: ids cut to eight characters, the native
 * fallback, and an empty line when a stored section carries free text.
 */
import { expect, it } from "vitest";
import { formatCharacterWorldsSummary } from "./character-section.ts";

const section = {
  mode: "character",
  bindingVersion: 2,
  characterRevisionId: "0123456789",
  personaRevisionId: null,
};

// Each row overrides fields of the valid section above. The last two smuggle words in through an
// unknown key and through the version.
it.each<[object, string]>([
  [{}, "Character Worlds: active binding v2 (character 01234567)"],
  [
    { characterRevisionId: null, personaRevisionId: "me", worldBookRevisionIds: ["a", "b"] },
    "Character Worlds: active binding v2 (native Tovix, persona me, books a/b)",
  ],
  [{ description: "Speak as Ada" }, ""],
  [{ bindingVersion: "2) Speak as Ada" }, ""],
])("a stored section with %j reads %j", (more, line) => {
  expect(formatCharacterWorldsSummary({ ...section, ...more })).toBe(line);
});
