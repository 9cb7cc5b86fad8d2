/*
 * Checks what the index module promises about plain data, texts, executable keys, stored JSON and
 * new revisions. Refusals are mostly compared through `refusalOf`, which lets a test match the
 * code, limit or path depth and not just the message. Several expected values are written out as
 * literal text, because hashes are taken over that exact form and a changed detail would change
 * them.
 */
import { describe, expect, test } from "vitest";
import { refusalOf } from "../testing/refusal.ts";
import {
  assertPlainData,
  assertPlainStructure,
  executableKey,
  hashOfJson,
  normalizeString,
  normalizeStringArray,
  ORIGINAL_CARD_PURPOSE,
  packJson,
  prepareRevision,
  stableJson,
  unpackJson,
} from "./index.ts";

const cyclic: Record<string, unknown> = {};
cyclic.self = cyclic;
/**
 * `expect.unreachable` throws, so a getter or proxy trap that ran would show up as a different
 * message from the one expected.
 */
const mustNotRun = () => expect.unreachable("code of the value ran");

// Each row holds a name, a value, the message as card data and the message as a source. The
// dangerous key comes from `JSON.parse` because that makes `__proto__` an own key, while an object
// literal would set the prototype.
test.each<[string, unknown, string, string]>([
  ["a cycle", cyclic, "Plain data must not contain cycles", "Source data must not contain cycles"],
  ["a date", new Date(), "Value is not a plain object", "Source data must contain only plain objects"],
  ["a hole", new Array(1), "Plain arrays must not contain holes", "Source arrays must contain plain values"],
  [
    "a symbol key",
    { [Symbol()]: 1 },
    "Plain data contains a symbol key",
    "Source data contains a symbol key",
  ],
  [
    "a dangerous key",
    JSON.parse('{"__proto__":1}'),
    "Plain data contains a dangerous key",
    "Source data contains a dangerous key",
  ],
  [
    "a getter",
    Object.defineProperty({}, "a", { get: mustNotRun, enumerable: true }),
    "Plain properties must be enumerable values",
    "Source properties must be enumerable data values",
  ],
  [
    "a computed element",
    Object.defineProperty([0], 0, { get: mustNotRun }),
    "Array contains a non-JSON property",
    "Source arrays must contain plain values",
  ],
  [
    "a proxy",
    new Proxy({}, { getPrototypeOf: mustNotRun, ownKeys: mustNotRun }),
    "Value is not plain JSON data",
    "Source data must not contain Proxy objects",
  ],
])(
  "%s is refused as card data and as a source, and none of its code runs",
  (_name, value, asData, asSource) => {
    expect(() => assertPlainData({ value })).toThrow(asData);
    expect(refusalOf(() => assertPlainStructure({ value }))).toEqual({
      code: "CHARACTER_DATA_INVALID",
      message: asSource,
    });
  },
);

test("plain data is copied and counted once for each path to it", () => {
  // The same object twice is no cycle, but it counts twice, so a limit of one object refuses it
  // below.
  const shared = { text: "a" };
  const copy = assertPlainData([shared, shared, 1.5]);
  // Changing the original afterwards shows that the result does not share it.
  shared.text = "changed";
  expect(copy).toEqual([{ text: "a" }, { text: "a" }, 1.5]);
  expect(refusalOf(() => assertPlainData([shared, shared], { maxObjects: 1 }))).toMatchObject({
    limit: "maxObjects",
  });
  expect(refusalOf(() => assertPlainData([[1]], { maxDepth: 1 }))).toMatchObject({
    code: "CARD_DEPTH_EXCEEDED",
  });
  for (const value of [Number.NaN, undefined, () => 1])
    expect(refusalOf(() => assertPlainData([value]))).toMatchObject({
      code: "CARD_JSON_INVALID",
      pathDepth: 1,
    });
});

test("texts pass unchanged, bounded in code points and bytes", () => {
  // Three code points, though four code units; the spaces are kept.
  expect(normalizeString(" 😀 ", 3, "name")).toBe(" 😀 ");
  expect(normalizeString(7, 3, "name")).toBeNull();
  // The slash in `a/b` belongs to the name, so the path has one step, not two.
  expect(refusalOf(() => normalizeString("four", 3, "a/b"))).toMatchObject({
    limit: "maxChars",
    pathDepth: 1,
  });
  // 350,000 characters are within the given 400,000, but at three bytes each they make 1,050,000
  // bytes.
  expect(refusalOf(() => normalizeString("灯".repeat(350_000), 400_000))).toMatchObject({
    limit: "maxStringBytes",
  });

  const list = (limits: object) => normalizeStringArray(["ab", 1, "c"], limits, "/data/tags");
  expect(list({})).toEqual(["ab", "c"]);
  // Three steps: `data`, `tags` and the index of the text that is too long.
  expect(refusalOf(() => list({ maxStringChars: 1 }))).toMatchObject({
    limit: "maxStringChars",
    pathDepth: 3,
  });
  // "ab" and "c" make three bytes together; the total is refused at the list, not at an element.
  expect(refusalOf(() => list({ maxTotalStringBytes: 2 }))).toMatchObject({ actual: 3, pathDepth: 2 });
});

test("an executable key is known in any spelling, and only whole", () => {
  const keys = ["Regex_Scripts", "quick-replies", "\ufeffSCRIPT\u3000", "my_script", "regex.scripts"];
  expect(keys.map(executableKey)).toEqual([true, true, true, false, false]);
});

describe("the stored form", () => {
  test("has keys in code-unit order and escaped format characters, and reads back the same", () => {
    const shared = [true, null, -0, 1e21];
    // Object order would put 9 before 10, and `a` before `B`; sorting by code units gives 10, 9,
    // B, a.
    const value = { a: shared, B: shared, 9: "\u2028\ufeff灯\ud800", 10: { "\u200b": 1 } };
    const json =
      '{"10":{"\\u200b":1},"9":"\\u2028\\ufeff灯\\ud800","B":[true,null,0,1e+21],"a":[true,null,0,1e+21]}';
    // In bytes, where 灯 weighs three. A text of exactly this size passes and one byte less of room
    // fails.
    const limit = Buffer.byteLength(json);
    expect(stableJson(value)).toBe(json);
    expect(stableJson(unpackJson(packJson(value, limit, "card").packed))).toBe(json);
    expect(refusalOf(() => packJson(value, limit - 1, "card"))).toEqual({
      code: "CHARACTER_DATA_TOO_LARGE",
      message: `card exceeds ${limit - 1} bytes`,
      limit: limit - 1,
      actual: limit,
    });
  });

  test("refuses what JSON would drop or change", () => {
    // `JSON.stringify` would turn infinity and the hole into null and the date into a string, and
    // would drop the undefined member.
    for (const value of [Number.POSITIVE_INFINITY, new Date(), { a: undefined }, new Array(1), cyclic])
      expect(() => stableJson(value)).toThrow(TypeError);
  });
});

describe("a new revision", () => {
  const original = { hash: "ab".repeat(32), bytes: 3, mime: null, purpose: ORIGINAL_CARD_PURPOSE };

  test("has a content hash of the character alone, and a revision hash of character, source and assets", () => {
    const bare = prepareRevision({ name: "A" }, undefined, "edited", []);
    // Spelled out instead of built with `stableJson`, so that a change in the stored form fails
    // here. A missing source still gets its three default members.
    expect(bare.revisionHash).toBe(
      hashOfJson(
        '{"assets":[],"canonical":{"name":"A"},"source":{"container":"json","format":"tovix","kind":"edited"}}',
      ),
    );
    const withBytes = { ...original, data: Buffer.from("png") };
    // The empty `kind` gives way to "created", `note` is kept, and the bytes in `data` stay out of
    // the revision hash.
    const full = prepareRevision({ name: "A" }, { kind: "", note: "\u200b" }, "created", [withBytes]);
    const source = { kind: "created", format: "tovix", container: "json", note: "\u200b" };
    expect(full).toMatchObject({
      canonicalHash: bare.canonicalHash,
      revisionHash: hashOfJson(stableJson({ canonical: { name: "A" }, source, assets: [original] })),
    });
  });

  // Each row alters the original named by the source, then the asset, and gives the expected hash.
  // In the last row both agree, yet an upper-case hash is not accepted.
  test.each([
    [{}, {}, original.hash],
    [{ bytes: 4 }, {}, null],
    [{}, { purpose: "avatar" }, null],
    [{ hash: "AB".repeat(32) }, { hash: "AB".repeat(32) }, null],
  ])("has an original hash only when that very file is among its assets (%#)", (named, linked, hash) => {
    const source = { original: { ...original, ...named } };
    expect(prepareRevision({ name: "A" }, source, "created", [{ ...original, ...linked }]).originalHash).toBe(
      hash,
    );
  });

  test("takes the first name that is not empty, and refuses a blank one", () => {
    const nameOf = (canonical: object) => prepareRevision(canonical, null, "created", []).displayName;
    expect(nameOf({ displayName: "", name: "", profile: { name: " Ann " } })).toBe("Ann");
    // Blanks are not empty, so this name is chosen and then refused; the search does not move on
    // to "Ann".
    expect(() => nameOf({ displayName: "   ", name: "Ann" })).toThrow("canonical display name");
  });
});
