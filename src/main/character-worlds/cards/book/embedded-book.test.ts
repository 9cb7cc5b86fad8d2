/*
 * Runs cards with an embedded lorebook through `parseJsonCharacterCard` and checks the resulting
 * world book together with the report section its members land in. `importBook` wraps a book in a
 * card and shortens the report's pointers, and `importEntry` narrows this to a book with one
 * entry, so the tables can name paths relative to the object under test. The last test goes on
 * from the import to activation, using the imported scan policy, to show that the mapped settings
 * have their effect there.
 */
import { describe, expect, test } from "vitest";
import { buildScanCorpus, resolveWorldBookActivation } from "../../activation/index.ts";
import { cardJson, communityEntry } from "../../testing/cards.ts";
import { refusalOf } from "../../testing/refusal.ts";
import { normalizeWorldBookCanonical } from "../../world-books/index.ts";
import { parseJsonCharacterCard } from "../index.ts";

const BOOK = "/data/character_book";

/** The imported book, and the report's pointers below `prefix`, without it. */
function importBook(book: unknown, prefix = BOOK) {
  const { characterBook, compatibility } = parseJsonCharacterCard(cardJson({ book }));
  // The pointer of the book itself equals the prefix, so it is cut down to an empty string. That
  // is the `[""]` expected for a book that is no object.
  const below = (paths: readonly string[]) =>
    paths.filter((path) => path.startsWith(prefix)).map((path) => path.slice(prefix.length));
  return {
    ...characterBook,
    supported: below(compatibility.supported),
    inert: below(compatibility.preservedInert),
    invalid: below(compatibility.ignoredInvalid),
    executable: below(compatibility.rejectedExecutable),
  };
}

function importEntry(entry: unknown) {
  // The trailing slash makes the paths read `keys` rather than `/keys`, and drops what is reported
  // on the book or on the entry as a whole.
  const { canonical, ...report } = importBook({ entries: [entry] }, `${BOOK}/entries/0/`);
  return { entry: canonical?.entries[0], ...report };
}

describe("the book of a card", () => {
  test("is plain data in a V1 card, and costs no card when it is no object", () => {
    // An empty list counts as a leaf, so the unmapped book yields exactly one inert path.
    const v1 = parseJsonCharacterCard(cardJson({ version: 1, book: { entries: [] } }));
    expect(v1).toMatchObject({
      characterBook: null,
      compatibility: { preservedInert: ["/character_book/entries"] },
    });
    // The member is consumed before its type is judged, so the item `"lore"` is not reported as
    // inert on top. Spreading the null book adds no `canonical` or `summary`.
    expect(importBook(["lore"])).toEqual({ supported: [], inert: [], invalid: [""], executable: [] });
  });

  test.each([
    [{}, "Ann embedded book", []],
    [{ name: "", displayName: "Coast" }, "Coast", ["/name"]],
    [{ name: "  ", entries: null }, "Ann embedded book", ["/name"]],
  ])("%j is named %j", (book, name, invalid) => {
    // A blank `name` is reported and then falls through to `displayName`, and from there to the
    // name made from the card's. A missing one falls through unreported. `entries: null` counts as
    // a setting not made, so it gives an empty list and no invalid path.
    expect(importBook(book)).toMatchObject({ summary: { name, entryCount: 0 }, invalid });
  });

  test("maps its scan settings and keeps its other keys, but none that is executable or forges ours", () => {
    const book = {
      name: "Coast",
      scan_depth: 3,
      token_budget: 0.5,
      recursive_scanning: true,
      scanPolicy: { minActivations: 9 },
      extensions: { note: "n", plugins: ["p"] },
      scripts: "s",
    };
    const { canonical, ...report } = importBook(book);
    // `minActivations` stays 0 because `scanPolicy` is a reserved key. Unmapped members are spread
    // last in `mapBook`, so an unreserved one would replace the whole mapped policy.
    expect(canonical).toMatchObject({
      scanPolicy: { scanDepthMessages: 3, recursive: true, minActivations: 0 },
    });
    expect(canonical).toHaveProperty("extensions", { note: "n" });
    expect(canonical).not.toHaveProperty("scripts");
    // The summary counts only supported and inert members: three mapped settings, and two leaves
    // that were kept or reserved. The invalid and the executable ones show up in the report alone.
    expect(report).toEqual({
      summary: { name: "Coast", entryCount: 0, supportedFields: 3, inertFields: 2 },
      supported: ["/name", "/recursive_scanning", "/scan_depth"],
      inert: ["/extensions/note", "/scanPolicy/minActivations"],
      invalid: ["/token_budget"],
      executable: ["/extensions/plugins", "/scripts"],
    });
  });

  test.each([
    [{ entries: "lore" }, { code: "WORLD_BOOK_DATA_INVALID" }],
    [{ entries: [7] }, { code: "WORLD_BOOK_DATA_INVALID" }],
    [{ entries: [{ id: "entry-1" }, {}] }, { code: "WORLD_BOOK_DATA_INVALID", entryId: "entry-1" }],
    [{ name: "n".repeat(1025) }, { code: "WORLD_BOOK_LIMIT_EXCEEDED" }],
    // Refused at the entry that passes the limit, not after all lines were compiled.
    [{ entries: Array(9000).fill({ content: "@@a\n".repeat(50) }) }, { limit: 100_000, actual: 100_050 }],
    [
      { entries: Array.from({ length: 600 }, (_, id) => communityEntry(id, ["key"], "Lore")) },
      { code: "CARD_LIMIT_EXCEEDED", limit: "maxNumberLexemePathBytes" },
    ],
  ])("fails the whole card when it is broken or too large (%#)", (book, refusal) => {
    // Each of the 9,000 entries has 50 decorator lines. Entry 2,000 brings the sum to 100,000,
    // which still passes, and entry 2,001 makes it 100,050, the `actual` of the refusal.
    expect(refusalOf(() => importBook(book))).toMatchObject(refusal);
  });
});

describe("an entry", () => {
  // Several rows give one setting twice. A usable first spelling wins and the other stays inert,
  // as with `keys` over `key`; an unusable one is reported and the next is tried. Likewise a
  // top-level field beats its twin in `extensions`, which is read when the field is absent. Items
  // of the wrong type are dropped singly, so `[1, "a", null]` leaves `["a"]`.
  test.each<[object, object]>([
    [{ id: 7, title: "Lamp" }, { entry: { id: "7", title: "Lamp", enabled: true } }],
    [{ enabled: false, disable: false }, { entry: { enabled: false } }],
    [
      { enabled: "yes", disable: true },
      { entry: { enabled: false }, invalid: ["enabled"] },
    ],
    [
      { keys: [1, "a", null], key: ["b"] },
      { entry: { activation: { primaryKeys: ["a"] }, key: ["b"] }, inert: ["key/0"] },
    ],
    [
      { keys: "a", key: ["b"] },
      { entry: { activation: { primaryKeys: ["b"] } }, invalid: ["keys"] },
    ],
    [
      { constant: true, extensions: { constant: false } },
      {
        entry: { activation: { constant: true }, preservedExtensions: { constant: false } },
        inert: ["extensions/constant"],
      },
    ],
    [
      { selectiveLogic: 1, group: "a,b" },
      { entry: { activation: { selectiveLogic: "not_all", inclusionGroups: ["a,b"] } } },
    ],
    [
      { position: -1, role: 1, probability: 12.5, extensions: [] },
      { invalid: ["extensions", "position", "probability", "role"] },
    ],
    [
      { probability: 30, extensions: { useProbability: false } },
      { entry: { activation: { probability: 100 } } },
    ],
    [{ probability: 30, useProbability: true }, { entry: { activation: { probability: 30 } } }],
    [
      { position: "after_char", extensions: { position: "x" } },
      { entry: { insertion: { position: "after_character" } } },
    ],
    [
      { delay_until_recursion: 2 },
      { entry: { recursion: { delayUntilRecursion: true, recursionLevel: 2 } } },
    ],
    [
      { delay_until_recursion: 0 },
      { entry: { recursion: { delayUntilRecursion: false, recursionLevel: 0 } } },
    ],
    [
      { extensions: { group_override: true, group_weight: 5, use_group_scoring: true, outlet_name: "side" } },
      {
        entry: {
          activation: { prioritizeInclusion: true, groupWeight: 5, useGroupScoring: true },
          insertion: { outletName: "side" },
        },
        inert: [],
      },
    ],
    [
      { activation: { constant: true } },
      { entry: { activation: { constant: false } }, inert: ["activation/constant"] },
    ],
  ])("%j", (entry, expected) => {
    // Members not named in a row go unchecked, but a named list must match in full. `inert: []`
    // therefore proves that no setting in `extensions` was left over.
    expect(importEntry(entry)).toMatchObject(expected);
  });

  test.each([
    [["St. Mary", "and/or"], [], false],
    [["/lamp/i"], [], true],
    [["lamp"], ["oil|gas"], true],
  ])("with `use_regex` over the keys %j and %j holds patterns: %s", (keys, secondary_keys, useRegex) => {
    // The flag alone does not make an entry a pattern: a dot or an inner slash also occurs in
    // plain names. One key that looks like a pattern is enough, even among the secondary keys.
    expect(importEntry({ use_regex: true, keys, secondary_keys }).entry?.activation.useRegex).toBe(useRegex);
  });

  test("takes its decorators over its fields, reports each line, and is not changed by being stored", () => {
    const source = {
      content: "@@depth 2\n@@foo\n@@depth 5\nLore",
      depth: 9,
      extensions: { scripts: ["s"], a: 1 },
    };
    const { entry, ...report } = importEntry(source);
    expect(entry).toMatchObject({
      content: "@@foo\nLore",
      insertion: { position: "at_depth", depth: 2 },
      preservedDecorators: ["@@foo"],
    });
    // Compared on its own with `toEqual`, since `toMatchObject` would let a surviving `scripts`
    // key pass.
    expect(entry?.preservedExtensions).toEqual({ a: 1 });
    expect(report).toMatchObject({
      supported: ["content", "content/0", "depth"],
      inert: ["content/1", "extensions/a"],
      invalid: ["content/2"],
      executable: ["extensions/scripts"],
    });
    const { canonical } = importBook({ entries: [source] });
    // Normalizing a second time must change nothing, even with a decorator line still in the
    // content.
    expect(normalizeWorldBookCanonical(canonical)).toEqual(canonical);
  });
});

test("a book as community editors write it activates as its author meant", () => {
  const entries = [
    { ...communityEntry(0, [], "The coast is cold."), constant: true },
    communityEntry(1, ["lamp"], "The lamp burns whale oil.", { position: 4, depth: 2 }),
    communityEntry(2, ["oil"], "Oil comes by boat.", {
      delay_until_recursion: true,
      prevent_recursion: true,
    }),
    communityEntry(3, ["boat"], "Only named by an entry that ends the recursion."),
    communityEntry(4, ["amp"], "Only part of a word.", { match_whole_words: true }),
    communityEntry(5, ["stairs"], "Waits for a recursion that never names it.", {
      delay_until_recursion: true,
    }),
    communityEntry(6, ["/la+mp/"], "A pattern."),
  ];
  // `recursive_scanning` must reach the scan policy, as entry 2 finds its key only in text that
  // entry 1 brings in.
  const { canonical } = importBook({ recursive_scanning: true, entries });
  if (!canonical) throw new Error("The card has no book.");
  const messages = [{ seq: 1, role: "user", text: "I climb the stairs to the Lamp." }];
  const { activated, omitted } = resolveWorldBookActivation({
    bookRevision: canonical,
    corpus: buildScanCorpus({ messages, scanPolicy: canonical.scanPolicy }),
    seedIdentity: { ownerScope: "owner", sessionId: "session", turnId: "turn" },
  });
  // The message names the lamp, which activates entry 1; its "whale oil" then activates entry 2 at
  // level 1. Entry 2 prevents recursion, so its "boat" never wakes entry 3. Entry 4 matches only
  // inside "Lamp", and entry 5 has its key in the message but not in the recursion. The result is
  // grouped by position, so entry 2 comes before entry 1.
  expect(activated).toMatchObject([
    { entryId: "0", reason: "constant", position: "after_character" },
    { entryId: "2", recursionLevel: 1, position: "after_character" },
    { entryId: "1", recursionLevel: 0, position: "at_depth", depth: 2 },
  ]);
  // Entries that merely found no match are not listed as omitted; the pattern is, because it was
  // not run.
  expect(omitted).toEqual([{ entryId: "6", reason: "regex_inert" }]);
});
