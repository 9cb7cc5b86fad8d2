/*
 * Parses small cards with the real importer, wraps each result as a stored revision, and checks
 * the two ways out: the untouched file and the rebuilt V3 card with its loss report. `imported`
 * makes the revision and `rebuilt` feeds it to the builder and then to the report, so most
 * expectations cover the whole path from import to export. Only the blob store is a stub, a `read`
 * that hands back whatever the case gives it. The cases build on each other's rules but share no
 * changing state.
 */
import { describe, expect, test } from "vitest";
import { hashOfJson, ORIGINAL_CARD_PURPOSE, sha256Hex, stableJson } from "../plain-data/index.ts";
import { parseCharacterCard } from "../png/index.ts";
import { cardJson, cardPng, communityEntry } from "../testing/cards.ts";
import {
  buildCanonicalV3,
  buildExportLossReport,
  type ExportedRevision,
  readExactOriginal,
} from "./index.ts";

/** The revision that an import of the file stores, as it is read back. */
function imported(file: Buffer): ExportedRevision {
  // A parse result without a container counts as plain JSON here, so the container conversion is
  // reported only for cards that came in another one.
  const { canonical, format, container = "json", preserved, compatibility } = parseCharacterCard(file);
  // The same hash goes into `contentHash` and `originalCanonicalHash`, which marks the character
  // as unchanged since its import. A case that overrides only `contentHash` therefore plays an
  // edited character.
  const contentHash = hashOfJson(stableJson(canonical));
  const original = { hash: sha256Hex(file), bytes: file.length, mime: null, purpose: ORIGINAL_CARD_PURPOSE };
  const source = {
    kind: "imported",
    format,
    container,
    original,
    originalCanonicalHash: contentHash,
    preserved,
    compatibility,
  };
  // The trip through text leaves only plain JSON values, as in a stored source. `JSON.parse`
  // returns `any`, which also lets the loosely typed `source` pass as a revision.
  return JSON.parse(stableJson({ contentHash, canonical, cardAssets: [original], source }));
}

/**
 * The builder has to run first, because the report takes over the executable pointers it found.
 */
function rebuilt(revision: ExportedRevision, pinsWorldBook = false) {
  const { bytes, omittedExecutable } = buildCanonicalV3(revision);
  const report = buildExportLossReport(revision, { mode: "canonical_v3", omittedExecutable, pinsWorldBook });
  return { bytes, text: bytes.toString(), report };
}

describe("the original file", () => {
  const file = cardPng({
    card: cardJson({ version: 2, data: { description: "a\u200bb", mood: "calm", script: "x" } }),
  });
  const revision = imported(file);

  test("is handed out byte for byte, and nothing is reported lost", () => {
    // `toBe` asks for the very Buffer that `read` returned, so a copy with equal bytes would fail.
    expect(readExactOriginal({ read: () => file }, revision)).toBe(file);
    expect(buildExportLossReport(revision, { mode: "original" })).toMatchObject({
      lossy: false,
      preservedOriginal: true,
      outputFormat: "v2_json",
      preservedInert: ["/data/mood"],
      entries: [],
    });
  });

  // Each row breaks one condition. `fill(7, 20, 21)` overwrites the single byte at index 20, so
  // the length still matches and only the hash gives the change away. In the third row the stored
  // bytes are intact, but the content hash no longer equals the imported one.
  test.each<[string, Buffer | null, Partial<ExportedRevision>]>([
    ["it is missing", null, {}],
    ["it was altered", Buffer.from(file).fill(7, 20, 21), {}],
    ["the character has changed", file, { contentHash: "sha256:other" }],
    ["it is not linked to the revision", file, { cardAssets: [] }],
  ])("is not handed out when %s", (_case, blob, change) => {
    expect(readExactOriginal({ read: () => blob }, { ...revision, ...change })).toBeNull();
  });
});

describe("a rebuilt V3 card", () => {
  test("is one line with sorted keys and all that the format requires", () => {
    // The card leaves out `spec_version` and nearly all fields, so the expected text shows the
    // defaults: an empty text or an empty list by the kind of field. V3 JSON in and V3 JSON out
    // means no conversion, hence no loss.
    const { text, report } = rebuilt(
      imported(Buffer.from('{"spec":"chara_card_v3","data":{"name":"A\u200b"}}')),
    );
    expect(text).toBe(
      '{"data":{"alternate_greetings":[],"character_version":"","creator":"","creator_notes":"","description":"",' +
        '"extensions":{},"first_mes":"","group_only_greetings":[],"mes_example":"","name":"A\u200b","personality":"",' +
        '"post_history_instructions":"","scenario":"","system_prompt":"","tags":[]},' +
        '"spec":"chara_card_v3","spec_version":"3.0"}\n',
    );
    expect(report).toMatchObject({
      lossy: false,
      preservedOriginal: false,
      executableFields: "none_omitted",
    });
  });

  test("imports as the same character with the same book", () => {
    const data = {
      tags: ["sea"],
      mes_example: "m",
      creator_notes: "c",
      system_prompt: "s",
      character_version: "2",
    };
    const file = cardJson({
      version: 2,
      data,
      book: { entries: [communityEntry(1, ["lamp"], "It turns.")] },
    });
    // The book is no canonical field. It reaches the output among the other members of the card,
    // so it is compared separately from `canonical`.
    const { canonical, characterBook } = parseCharacterCard(file);
    expect(parseCharacterCard(rebuilt(imported(file)).bytes)).toMatchObject({ canonical, characterBook });
  });

  // The first card is V1, so its root moves under `data`: the spelling `1.50` at `/mood/0` has to
  // be found again at `/data/mood/0`, and the member `data` at `/data/data`. In the second, `2.0`
  // and `3.0` must vanish, since a text replaced the version and `tags` became a list, whose
  // `length` is not a member.
  test.each([
    [
      '{"char_name":"A","first_mes":"hi","mood":[1.50,null,-0],"data":1e3}',
      ['"mood":[1.50,null,-0]', '"data":1e3'],
    ],
    [
      '{"spec_version":2.0,"top":0.10,"data":{"name":"A","tags":{"length":3.0}}}',
      ['"3.0","top":0.10}', '"tags":[]'],
    ],
  ])("keeps the numbers of %s as they were spelled", (json, parts) => {
    const { text } = rebuilt(imported(Buffer.from(json)));
    for (const part of parts) expect(text).toContain(part);
  });

  test("comes with a report of each loss, and holds no executable key", () => {
    const data = {
      creator: 7,
      char_greeting: "Another greeting",
      char_persona: "Dry and patient.",
      alternateGreetings: [],
      alternate_greetings: ["Lost"],
      extensions: { keep: true, list: [{ regex_scripts: [{ depth: 1 }] }] },
    };
    const { text, report } = rebuilt(imported(cardPng({ card: cardJson({ version: 2, data }) })));
    expect(JSON.parse(text).data.extensions).toEqual({ keep: true, list: [{}] });
    // The array must match in length too, so these seven are all the entries. They come grouped by
    // kind, and sorted by path within the alias conflicts. `alternateGreetings` wins over
    // `alternate_greetings` although it is empty.
    expect(report.entries).toMatchObject([
      { kind: "ignored_invalid", path: "/data/creator", lossy: true },
      { kind: "alias_conflict", path: "/data/alternate_greetings", canonicalField: "alternateGreetings" },
      { kind: "alias_conflict", path: "/data/char_greeting", selectedPath: "/data/first_mes" },
      { kind: "omitted_executable", path: "/data/extensions/list/0/regex_scripts", lossy: true },
      { kind: "field_migration", path: "/data/first_mes", lossy: false },
      { kind: "format_conversion", from: "v2_json", to: "v3_json" },
      { kind: "container_conversion", from: "png", to: "json" },
    ]);
    // The invalid creator, two aliases and the executable key; a migration or a conversion loses
    // no path.
    expect(report.unpreserved).toHaveLength(4);
    expect(report.preservedInert).toEqual(["/data/char_persona", "/data/extensions/keep"]);
  });

  // In the second case nothing that was lost went unlisted, so its 6 can only come from the
  // import's own truncation count.
  test.each([
    [{ tags: Array(50).fill(0) }, { omittedEntries: 2, lossy: true }],
    [{ list: Array(230).fill("") }, { omittedEntries: 6, lossy: false }],
  ])("says when the import's report was cut short, as a loss only if losses were cut (%#)", (data, entry) => {
    const { entries } = rebuilt(imported(cardJson({ data }))).report;
    expect(entries.at(-1)).toEqual({ kind: "compatibility_report_truncated", ...entry });
  });
});

test("a world book is reported as left behind only when the file lacks it", () => {
  const first = imported(cardJson({ book: { entries: [] } }));
  // A created source has no preserved document, so the report finds no book in it, whereas even a
  // book without entries counts as present in `first`.
  const own = { ...first, source: { kind: "created", format: "tovix", container: "json" } };
  expect(rebuilt(own, true).report.entries).toContainEqual({
    kind: "left_behind",
    path: "/data/character_book",
    lossy: true,
  });
  expect([rebuilt(own), rebuilt(first, true)].map(({ report }) => report.unpreserved)).toEqual([[], []]);
});
