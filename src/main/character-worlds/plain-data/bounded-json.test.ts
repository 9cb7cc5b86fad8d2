/*
 * Pins down the JSON decoder and its counterpart that writes a document back. Tables cover what is
 * accepted, which code a refusal carries and the exact count at which a limit takes effect.
 * Numbers get tests of their own, because the tree may hold null for one while its original
 * spelling is kept beside it and used for writing.
 */
import { expect, test } from "vitest";
import type { ImportLimitOverrides } from "../limits/index.ts";
import { refusalOf } from "../testing/refusal.ts";
import { decodeJsonDocument, JsonPointerStack, serializePreservedJson } from "./index.ts";

const read = (text: string | Buffer, limits?: ImportLimitOverrides) =>
  decodeJsonDocument(typeof text === "string" ? Buffer.from(text) : text, limits);
/**
 * Here nested(2) gives [[1]], so the depth equals the number of brackets.
 */
const nested = (depth: number) => `${"[".repeat(depth)}1${"]".repeat(depth)}`;

test("reads what any JSON reader reads, after one byte order mark, and freezes it", () => {
  // The record, the record under toString and 62 lists make depth 64, the deepest admitted by
  // default. Constructor and toString are ordinary keys and must be read as such.
  const text = ` {"a":\t[true, false, null, {}], "Constructor": "\\u0000\\t\\/\\uD83D\\ude00 灯😀", "toString": {"a": ${nested(62)}}}\r\n`;
  const { data } = read(`\ufeff${text}`);
  expect(JSON.stringify(data)).toBe(JSON.stringify(JSON.parse(text)));
  expect(Object.values(data ?? {}).every(Object.isFrozen)).toBe(true);
});

// Whole numbers within the safe integer range become numbers however they are spelt: 1.50E+1 is
// 15. Fractions and larger or extreme values stand as null, so a reader of the tree gets no
// rounded value.
test.each([
  ["1.0", 1],
  ["100e-2", 1],
  ["1.50E+1", 15],
  ["-0.0", 0],
  ["0e99999999999999999999", 0],
  ["-9007199254740991", -9007199254740991],
  ["9007199254740992", null],
  ["1.50", null],
  ["1.0000000000000000001", null],
  ["1e-400", null],
  ["1e400", null],
])("the number %s stands in the tree as %j and is written again as it came", (lexeme, value) => {
  const document = read(`{"a/b~":[${lexeme}]}`);
  expect(document.data).toEqual({ "a/b~": [value] });
  // In a pointer "~" is written ~0 and "/" is written ~1, so the key a/b~ becomes a~1b~0.
  expect(document.numberLexemes).toEqual([{ pointer: "/a~1b~0/0", lexeme }]);
  expect(serializePreservedJson(document)).toBe(`{"a/b~":[${lexeme}]}`);
});

// The later cases concern text: raw control characters, unknown escapes, halves of surrogate
// pairs, a no-break space used as a blank, and a second byte order mark.
test.each([
  ...[
    "",
    " ",
    "-",
    "01",
    "+1",
    ".5",
    "1.",
    "1e",
    "tru",
    "[1,]",
    "[1 2]",
    '{"a":1,}',
    "{a:1}",
    '{"a" 1}',
    "{} {}",
  ],
  ...[
    '"open',
    '"\t"',
    '"\\x"',
    '"\\u12g4"',
    '"\\uDE00"',
    '"\\uD83Dx"',
    '"\\uD83D\\u0041"',
    "[\u00a0]",
    "\ufeff\ufeff1",
  ],
])("%j is not JSON", (text) => {
  expect(refusalOf(() => read(text))?.code).toBe("CARD_JSON_INVALID");
});

test.each<[string | Buffer, ImportLimitOverrides, object]>([
  [Buffer.of(0x22, 0xed, 0xa0, 0x80, 0x22), {}, { code: "CARD_UTF8_INVALID" }],
  ['{"a":1,"\\u0061":2}', {}, { code: "CARD_DUPLICATE_KEY", pathDepth: 1 }],
  ['[{"__pr\\u006fto__":{}}]', {}, { code: "CARD_DANGEROUS_KEY", pathDepth: 2 }],
  [nested(65), {}, { code: "CARD_DEPTH_EXCEEDED", actual: 65, pathDepth: 64 }],
  ["\ufeff[1]", { maxContainerBytes: 5 }, { code: "CARD_TOO_LARGE", limit: "maxContainerBytes", actual: 6 }],
  ["\ufeff[1]", { maxJsonBytes: 2 }, { code: "CARD_TOO_LARGE", limit: "maxJsonBytes", actual: 3 }],
  ["[1]", { maxParseElapsedMs: 0 }, { code: "CARD_PARSE_TIMEOUT", reason: "elapsed_budget" }],
])("refusal %# has its code", (text, limits, refusal) => {
  expect(refusalOf(() => read(text, limits))).toMatchObject(refusal);
});

// Text is measured after decoding: an escaped line feed and an escaped emoji make 1 + 4 = 5 bytes
// and 2 characters. The outer list counts too, hence 3 arrays. The pointer /a~1b~0c weighs 8 bytes
// with its escapes.
test.each<[keyof ImportLimitOverrides, string, number, number]>([
  ["maxObjects", "[{},{}]", 2, 1],
  ["maxArrays", "[[],[]]", 3, 1],
  ["maxArrayLength", '{"a":[1,2]}', 2, 1],
  ["maxMembers", '{"a":{"b":1}}', 2, 2],
  ["maxKeys", '{"a":{"b":1}}', 2, 1],
  ["maxKeyBytes", '{"灯灯":1}', 6, 0],
  ["maxKeyChars", '{"😀😀":1}', 2, 0],
  ["maxTotalKeyBytes", '{"é":1,"b":1}', 3, 0],
  ["maxTotalKeyChars", '{"é":1,"b":1}', 2, 0],
  ["maxStrings", '["",""]', 2, 1],
  ["maxStringBytes", '["\\n\\uD83D\\uDE00"]', 5, 1],
  ["maxStringChars", '["\\n\\uD83D\\uDE00"]', 2, 1],
  ["maxTotalStringBytes", '["é","\\u00e9"]', 4, 1],
  ["maxTotalStringChars", '["é","\\u00e9"]', 2, 1],
  ["maxNumberLexemes", "[1,2]", 2, 1],
  ["maxNumberLexemePathBytes", '{"a/b~c":1}', 8, 1],
  // 1 to begin, 18 bytes, 1 to parse, 1 blank, 4 values, 5 + 3 + 4 characters, 4 nodes frozen.
  ["maxParseOperations", '["a\\n", 1.5,true]\n', 42, 0],
])("%s admits %s at %i and names itself one below", (limit, text, actual, pathDepth) => {
  // Both sides of the boundary are tried: the exact count passes, and one less is refused with
  // that same count as the actual value.
  expect(refusalOf(() => read(text, { [limit]: actual }))).toBeNull();
  const refusal = refusalOf(() => read(text, { [limit]: actual - 1 }));
  expect(refusal).toMatchObject({ limit, maximum: actual - 1, actual, pathDepth });
});

test("an error carries no text of the card", () => {
  // The repeated key makes this fail deep inside the card, at a point where the key's name would
  // be tempting to report.
  const refusal = refusalOf(() => read('{"secret":{"secret":"secret","secret":1}}'));
  expect(JSON.stringify(refusal)).not.toContain("secret");
});

test("a pointer weighs what it takes inside a JSON text", () => {
  const pointer = new JsonPointerStack();
  for (const token of ['"\n\x01', "\ud800灯", 12]) pointer.push(token);
  // A token begins with a slash. The first has 1 + 2 + 2 + 6 = 11, as the control character needs
  // a six-character escape; the second 1 + 6 + 3 = 10 with its lone surrogate escaped; the number
  // 12 makes 3.
  expect(pointer.pathBytes).toBe(11 + 10 + 3);
});

const lexemes = (...pointers: string[]) => pointers.map((pointer) => ({ pointer, lexeme: "1.50" }));

// Lexemes go into the text as they are, so a stored document is checked again on writing. The
// forged one would otherwise add a member of its own, and the list with length 2 has a hole in
// place of its second entry.
test.each([
  [lexemes("/a"), "Numeric lexeme metadata path is not numeric"],
  [lexemes("/c"), "Numeric lexeme metadata contains an unknown path"],
  [lexemes("/b/1", "/b/0"), "Preserved numeric lexeme entry is invalid"],
  [[{ pointer: "/b/0", lexeme: '1,"forged":1' }], "Preserved numeric lexeme entry is invalid"],
  [Object.assign(lexemes("/b/0"), { length: 2 }), "Preserved numeric lexeme array is invalid"],
  [{}, "Preserved numeric lexemes must be an array"],
])("stored lexemes %j are not written", (numberLexemes, message) => {
  const document = { schemaVersion: 1, data: { b: [null, 2], a: "x" }, numberLexemes };
  expect(refusalOf(() => serializePreservedJson(document))).toMatchObject({
    code: "CARD_JSON_INVALID",
    message,
  });
});

test("a document is written with sorted keys and only the escapes that JSON needs", () => {
  // Eleven items make index 10 appear, which as text would sort before 2; lists must keep their
  // numeric order.
  const items = Array.from({ length: 11 }, (_, index) => `${index}.0`).join(",");
  const document = read(`{"b": [${items}], "9": null, "10": "\\u2028\\/\\n"}`);
  // Keys are sorted as text, so "10" precedes "9", although JavaScript itself would list such keys
  // by number. The line separator and the slash lose their escapes, while the line feed needs its
  // own.
  expect(serializePreservedJson(document)).toBe(`{"10":"\u2028/\\n","9":null,"b":[${items}]}`);
});
