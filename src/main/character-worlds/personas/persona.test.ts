/*
 * Tests what persona normalization keeps, mends and refuses, and then how the library stores the
 * result as revisions. The fragments of the refusal table are laid over a valid persona named Sam,
 * so each case has a single fault.
 */
import { expect, it } from "vitest";
import { CharacterWorldsRepository } from "../library/index.ts";
import { testStores } from "../testing/library.ts";
import { refusalOf } from "../testing/refusal.ts";
import { normalizePersonaCanonical } from "./persona.ts";

/**
 * Counts the records themselves: nested(1) is an empty record. Under the persona's own record,
 * nested(31) reaches depth 32, the deepest allowed, and nested(32) reaches 33.
 */
const nested = (levels: number): object => (levels > 1 ? { inner: nested(levels - 1) } : {});
const invalid = (details: object) => ({ code: "PERSONA_DATA_INVALID", ...details });
const beyond = (limitKind: string) => ({ code: "PERSONA_LIMIT_EXCEEDED", limitKind });

it("keeps unknown fields as data, and mends only the version and the description", () => {
  // The name has 2048 UTF-16 units but 1024 code points, which is exactly the limit. The key
  // api_key differs from the refused apikey, and token is refused at the top level only.
  const kept = {
    name: "😀".repeat(1024),
    goals: ["Sail"],
    api_key: 1,
    more: { token: "t" },
    deep: nested(31),
  };
  // A null identity counts as not given and disappears.
  expect(normalizePersonaCanonical({ ...kept, schemaVersion: 9, description: 42, identity: null })).toEqual({
    ...kept,
    schemaVersion: 1,
    description: "",
  });
});

it.each([
  [{ ApiKey: "k" }, invalid({ key: "ApiKey" })],
  [{ more: JSON.parse('{"__proto__":1}') }, invalid({ path: "/more/__proto__" })],
  [{ identity: 1 }, invalid({ message: "Persona identity must be a string" })],
  [{ goals: ["a", 2] }, invalid({ key: "goals", index: 1 })],
  [{ name: "n".repeat(1025) }, { ...beyond("nameChars"), limit: 1024, actual: 1025 }],
  [{ expertise: Array(33).fill("e") }, beyond("expertiseItems")],
  [{ deep: nested(32) }, beyond("dataDepth")],
])("refuses a persona (%#)", (fields, refusal) => {
  expect(refusalOf(() => normalizePersonaCanonical({ name: "Sam", ...fields }))).toMatchObject(refusal);
});

it("stores personas as revisions with their avatar, and refuses a stale edit", () => {
  const { personas } = new CharacterWorldsRepository(testStores());
  const avatar = { purpose: "avatar", mime: "image/png", data: Buffer.from("face") };
  const { entity, revision } = personas.create({
    ownerScope: "ann",
    canonical: { name: " Sam " },
    assets: [avatar],
  });
  expect(revision).toMatchObject({ name: "Sam", avatarAssetId: revision.personaAssets[0]?.hash });
  // Each edit names the first revision as its base, so the second call is stale once the first has
  // succeeded.
  const edit = (name: string) =>
    personas.createRevision({
      ownerScope: "ann",
      entityId: entity.id,
      baseRevisionId: revision.id,
      canonical: { name },
    });
  const second = edit("Samantha");
  expect(second.revisionNumber).toBe(2);
  // The error carries the id of the revision that won, from which a caller can start again.
  expect(refusalOf(() => edit("Late"))).toMatchObject({
    code: "PERSONA_REVISION_CONFLICT",
    currentRevisionId: second.id,
  });
});
