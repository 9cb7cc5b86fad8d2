/*
 * Pins down which queue recovery envelopes survive normalization and which are refused. Nearly all
 * cases start from one sound envelope and change a single part, so a refusal can be put down to
 * that part. Reading is tested through normalizeQueueRecoveryEnvelope, which answers null, and
 * making through createQueueRecoveryEnvelope, which throws.
 */
import { describe, expect, it } from "vitest";
import { createQueueRecoveryEnvelope, normalizeQueueRecoveryEnvelope } from "./index.ts";

const sound = {
  schemaVersion: 2,
  kind: "durable_queue",
  queueItemId: "item",
  fileRefs: [{ name: "a.txt", path: "/a.txt" }],
  options: { engineText: "text", permissionMode: null },
};

/** Options whose innermost value lies at this depth of the envelope. */
function optionsOfDepth(depth: number): object {
  // Depth 3 is the bare value in envelope, options, recovery; each further level adds one array.
  // Depth 12 therefore wraps it in nine arrays and depth 13 in ten.
  let value: unknown = 1;
  for (let level = depth; level > 3; level -= 1) value = [value];
  return { options: { recovery: value } };
}

describe("a queue recovery envelope", () => {
  it("is read back as it was made, of either schema", () => {
    expect(normalizeQueueRecoveryEnvelope(sound)).toEqual(sound);
    const { fileRefs, ...rest } = sound;
    // The first schema differs in its number and in the name displayFiles; reading it must give
    // the second schema's shape.
    const first = { ...rest, schemaVersion: 1, displayFiles: fileRefs };
    expect(normalizeQueueRecoveryEnvelope(first)).toEqual(sound);
    // The member names must fit the schema number, so displayFiles under schema 2 is refused.
    expect(normalizeQueueRecoveryEnvelope({ ...first, schemaVersion: 2 })).toBeNull();
    // As an earlier version has left it waiting, with the limits of its turn.
    const options = { reloadSkillsBeforeStart: false, permissionMode: "plan" };
    expect(normalizeQueueRecoveryEnvelope({ ...sound, options })).toMatchObject({ options });
  });

  it.each([
    ["a sixth member", { extra: 1 }],
    ["another kind", { kind: "other" }],
    ["no item", { queueItemId: "" }],
    ["too long an item id", { queueItemId: "a".repeat(513) }],
    ["an unknown option", { options: { shell: "rm" } }],
    ["an owner, however deep", { options: { recovery: { list: [{ ownerScope: "me" }] } } }],
    ["a prototype", { options: { recovery: JSON.parse('{"__proto__": {"admin": true}}') } }],
    ["a number without end", { options: { recovery: Number.POSITIVE_INFINITY } }],
    ["an instance", { options: { recovery: new Date() } }],
    ["a list with holes", { options: { expectedArtifactPaths: new Array(3) } }],
    ["too deep an option", optionsOfDepth(13)],
    ["too many values", { options: { expectedArtifactPaths: new Array(2_048).fill(1) } }],
    ["too much text", { options: { engineText: "写".repeat(30_000) } }],
    ["too many files", { fileRefs: new Array(65).fill({}) }],
    ["too long a path", { fileRefs: [{ path: "a".repeat(8_193) }] }],
  ])("is refused whole for %s", (_, change) => {
    // The spread replaces whole members, so a changed options drops the sound ones instead of
    // merging with them.
    expect(normalizeQueueRecoveryEnvelope({ ...sound, ...change })).toBeNull();
  });

  it("accepts what just fits", () => {
    expect(normalizeQueueRecoveryEnvelope({ ...sound, ...optionsOfDepth(12) })).not.toBeNull();
  });

  it("keeps references to files and leaves their contents behind", () => {
    // The thumbnail is dropped before sizes are checked, so its 200,000 characters do not make the
    // file unsound.
    const file = { id: "f", name: "a.png", size: undefined, thumbnail: "x".repeat(200_000) };
    const made = createQueueRecoveryEnvelope({ item: { id: "item", displayFiles: [file] } });
    expect(made.fileRefs).toEqual([{ id: "f", name: "a.png" }]);
    expect(() => createQueueRecoveryEnvelope({ item: { id: "item", displayFiles: ["a.png"] } })).toThrow(
      "queue recovery file references are invalid",
    );
    // Without displayFiles the file check passes on an empty list, so the empty id fails later,
    // with the other message.
    expect(() => createQueueRecoveryEnvelope({ item: { id: "" } })).toThrow(
      "failed to create a bounded queue recovery envelope",
    );
  });
});
