/*
 * Checks how cards are told from other JSON, which code each kind of damage is refused with, and
 * how the report accounts for a card's members. The strict parser and the tolerant
 * `jsonCardCandidate` are first tested apart, then together on damaged cards. The remaining tests
 * follow the report through its sections, caps and levels, and end with the size limit on the
 * stored character.
 */
import { describe, expect, test } from "vitest";
import { DEFAULT_IMPORT_LIMITS } from "../limits/index.ts";
import { JsonPointerStack } from "../plain-data/index.ts";
import { cardJson, type JsonDamage } from "../testing/cards.ts";
import { refusalOf } from "../testing/refusal.ts";
import { CompatibilityReport } from "./compatibility-report.ts";
import { jsonCardCandidate, parseJsonCharacterCard } from "./index.ts";

const parse = (json: string) => parseJsonCharacterCard(Buffer.from(json));

describe("telling a card from other JSON", () => {
  test.each([
    ['{"name":"A","personality":"x","scenario":"y"}', "v1_json"],
    ['{"char_name":"A","char_greeting":"hi"}', "v1_json"],
    ['{"spec":"chara_card_v2","data":{"name":"A"}}', "v2_json"],
    ['{"spec":"chara_card_v3","spec_version":3.0,"data":{"name":"A"}}', "v3_json"],
    ['{"spec_version":3.10,"data":{"char_name":"A"}}', "v3_json"],
    ['{"name":"A","personality":"x","scenario":" "}', "NOT_A_CHARACTER_CARD"],
    ['{"spec":"CHARA_CARD_V2","data":{"name":"A"}}', "NOT_A_CHARACTER_CARD"],
    ['{"spec_version":"3.01","data":{"name":"A"}}', "NOT_A_CHARACTER_CARD"],
    ['{"spec_version":null,"data":{"name":"A"}}', "NOT_A_CHARACTER_CARD"],
    ['{"spec":"chara_card_v2","name":"A","data":{}}', "NOT_A_CHARACTER_CARD"],
    ['{"spec":"chara_card_v2","data":{"name":7,"char_name":"A"}}', "CARD_ROOT_INVALID"],
    ["[]", "CARD_ROOT_INVALID"],
  ])("%s is %s", (json, outcome) => {
    // A refusal gives its code. Only when there is none is the text parsed again for its format,
    // so one column can hold both outcomes.
    expect(refusalOf(() => parse(json))?.code ?? parse(json).format).toBe(outcome);
  });

  test.each([
    ['[{"name":"A"}]', false, false],
    ["\ufeff \n{}", true, false],
    ['{"n\\u0061me" : ', true, true],
    ['{"data":{"char_name":', true, true],
    ['{"spec":"CHARA_CARD_V2"', true, true],
    ['{"spec_version":1,"data":[', true, true],
    ['{"broken":"line\n,"name":1}', true, true],
    ['{"author":{"name":"A"},"data":{"deep":{"name":"A"},"spec":"chara_card_v2"}}', true, false],
    ['{"spec":1,"chara_card_v2","text":"\\"name\\":","data":["name"],"\\x":1}', true, false],
  ])("the sniffing of %j says container %s, marked %s", (text, container, marked) => {
    // In the `broken` row the line feed ends the unclosed string, so the `name` key behind it is
    // still found. The last two rows hold card words only where they prove nothing: below another
    // key, too deep, as list items, or as text.
    expect(jsonCardCandidate(Buffer.from(text))).toEqual({ container, marked });
  });

  test.each<[JsonDamage, string]>([
    ["truncated", "CARD_JSON_INVALID"],
    ["trailingText", "CARD_JSON_INVALID"],
    ["loneSurrogate", "CARD_JSON_INVALID"],
    ["duplicateKey", "CARD_DUPLICATE_KEY"],
    ["dangerousKey", "CARD_DANGEROUS_KEY"],
    ["invalidUtf8", "CARD_UTF8_INVALID"],
    ["tooDeep", "CARD_DEPTH_EXCEEDED"],
    ["longString", "CARD_LIMIT_EXCEEDED"],
    ["tooLarge", "CARD_TOO_LARGE"],
    ["conflictingMarkers", "CARD_FORMAT_CONFLICT"],
    ["blankName", "CARD_ROOT_INVALID"],
  ])("a card with the damage %s is still known as a card, and refused with %s", (damage, code) => {
    const bytes = cardJson({ damage });
    // The sniffer has to recognize what the parser refuses, or a damaged card would pass for an
    // unrelated file.
    expect(jsonCardCandidate(bytes).marked).toBe(true);
    expect(refusalOf(() => parseJsonCharacterCard(bytes))?.code).toBe(code);
  });
});

test("every position of a card ends in one section of the report", () => {
  const data = {
    name: " Ann ",
    description: 7,
    char_persona: " dry ",
    firstMessage: "new",
    first_mes: "old",
    alternate_greetings: ["hi", { script: "run()" }, "yo"],
    tags: "one",
    extensions: { depth_prompt: { depth: 4 }, empty: [], Regex_Scripts: [{ find: "a" }] },
  };
  const document = { spec: "chara_card_v2", spec_version: "2.0", data, avatar: "none" };
  const card = parse(JSON.stringify(document));

  // The name is trimmed, but other text such as `" dry "` keeps its spaces. `firstMessage` wins
  // over `first_mes`, and the greeting that is an object is dropped without losing its neighbours.
  expect(card.canonical).toEqual({
    schemaVersion: 1,
    name: "Ann",
    description: "",
    personality: " dry ",
    scenario: "",
    firstMessage: "new",
    alternateGreetings: ["hi", "yo"],
    exampleDialogue: "",
    creatorNotes: "",
    systemPrompt: "",
    postHistoryInstructions: "",
    tags: [],
    creator: "",
    characterVersion: "",
  });
  // Only leaves are listed, so `depth_prompt` appears through its `depth`, while the empty list
  // stands for itself. An executable key is matched whatever its case and reported without its
  // contents. It is found even inside the greeting that was already ignored as invalid.
  expect(card.compatibility).toEqual({
    supported: ["/data/alternate_greetings", "/data/firstMessage", "/data/name", "/spec", "/spec_version"],
    migrated: ["/data/char_persona"],
    preservedInert: [
      "/avatar",
      "/data/extensions/depth_prompt/depth",
      "/data/extensions/empty",
      "/data/first_mes",
    ],
    ignoredInvalid: ["/data/alternate_greetings/1", "/data/description", "/data/tags"],
    rejectedExecutable: ["/data/alternate_greetings/1/script", "/data/extensions/Regex_Scripts"],
    counts: { supported: 5, migrated: 1, preservedInert: 4, ignoredInvalid: 3, rejectedExecutable: 2 },
    level: "safe_behavior",
    truncation: null,
    warnings: [],
  });
  // The preserved source keeps the rejected keys too; it is the canonical character that leaves
  // them out.
  expect(card.preserved.data).toEqual(document);
});

test("the report lists up to its caps and counts the rest", () => {
  const data = { ["k".repeat(1000)]: Array(40).fill(""), tags: Array(49).fill(null) };
  const { compatibility } = parseJsonCharacterCard(cardJson({ data }));
  // 48 entries, and 32 paths of about 1,009 bytes.
  expect([compatibility.ignoredInvalid.length, compatibility.preservedInert.length]).toEqual([48, 32]);
  // The counts go on past the caps. One of the 49 tags and 8 of the 40 long paths are not listed,
  // which makes the 9 omitted entries below.
  expect(compatibility.counts).toMatchObject({ ignoredInvalid: 49, preservedInert: 40 });
  expect(compatibility.truncation).toMatchObject({
    omittedEntries: 9,
    omittedByBucket: { preservedInert: 8 },
  });
  expect(compatibility.warnings).toEqual([
    { code: "COMPATIBILITY_REPORT_TRUNCATED", ...compatibility.truncation },
  ]);

  // With no room for a single entry, the level cannot depend on the listed paths.
  const levelOf = (bytes: Buffer) =>
    parseJsonCharacterCard(bytes, { limits: { maxReportEntries: 0 } }).compatibility.level;
  const cards = [cardJson(), cardJson({ data: { mood: 1 } }), cardJson({ data: { tags: 1 } })];
  expect(cards.map(levelOf)).toEqual(["lossless_data", "preserved_inert", "safe_behavior"]);
});

test("a position is counted once, and cannot stand in two sections", () => {
  const report = new CompatibilityReport(DEFAULT_IMPORT_LIMITS);
  const root = new JsonPointerStack();
  report.add("supported", root);
  report.add("supported", root);
  expect(report.observed.supported).toBe(1);
  // A second section for the same position is an error rather than a move, so the sections never
  // overlap.
  expect(refusalOf(() => report.add("migrated", root))?.code).toBe("CARD_JSON_INVALID");
});

test("the size of the character is measured as it is stored, with format characters escaped", () => {
  const withText = (text: string) => () =>
    parseJsonCharacterCard(cardJson({ data: { description: text.repeat(100) } }), {
      limits: { maxCanonicalBytes: 700 },
    });
  // Both characters take three bytes in UTF-8, so unescaped texts would be equally long. A hundred
  // `灯` need 300 of the 700 bytes. The zero-width space is stored as a six-byte escape, and its
  // 600 bytes leave too little for the other fields.
  expect(refusalOf(withText("灯"))).toBeNull();
  expect(refusalOf(withText("\u200b"))).toMatchObject({
    code: "CARD_LIMIT_EXCEEDED",
    limit: "maxCanonicalBytes",
  });
});
