/* Feeds the readers of strangers' text with damaged cards and macros: no crash, no hang, no error without a code. */

import { createContext, Script } from "node:vm";
import { expect, test } from "vitest";
import { jsonCardCandidate, type ParsedCharacterCard } from "../../src/main/character-worlds/cards/index.ts";
import { buildCanonicalV3 } from "../../src/main/character-worlds/export/index.ts";
import { DEFAULT_MACRO_LIMITS, isCodedError } from "../../src/main/character-worlds/limits/index.ts";
import { expandSafeMacros } from "../../src/main/character-worlds/macros/index.ts";
import { serializePreservedJson, stableJson } from "../../src/main/character-worlds/plain-data/index.ts";
import { parseCharacterCard } from "../../src/main/character-worlds/png/index.ts";
import {
  cardJson,
  cardPngChunks,
  communityEntry,
  pngOf,
  type TestChunk,
  textChunk,
} from "../../src/main/character-worlds/testing/cards.ts";
import { normalizeWorldBookCanonical } from "../../src/main/character-worlds/world-books/index.ts";
import { seededRandom } from "../../src/shared/testing/seeded-random.ts";

/**
 * Each round is 500 inputs, so the default of 2 gives every test 1000.
 */
const ROUNDS = Number(process.env.TOVIX_SOAK_ROUNDS ?? 2);
const INPUTS = ROUNDS * 500;
/**
 * Without the variable the seed changes from run to run. Setting it to a printed seed brings back
 * the same inputs, and more rounds only add further ones after them.
 */
const SEED = Number(process.env.TOVIX_SOAK_SEED ?? Date.now() % 100_000);
/** Only ends a loop that would never end; an input takes about a millisecond. */
const HANG_MS = 60_000;

/**
 * The two entries are written in different styles, one with decorators in its content and one with
 * key and title, so that damage meets both ways of reading.
 */
const book = {
  name: "Coast",
  scan_depth: 4,
  entries: [
    communityEntry(1, ["lamp"], "@@depth 2\n@@@role user\n@@foo\nIt burns \u200b😀."),
    { key: ["灯"], title: "Oil", content: "By boat.", probability: 12.5, extensions: { scripts: [] } },
  ],
};
const data = { tags: ["sea"], alternate_greetings: ["Hi"], extensions: { "a/b~": [1.5, null] } };
const CARDS = ([1, 2, 3] as const).map((version) => cardJson({ version, data, book }));

/**
 * Spreading the string gives single characters; the longer pieces are tokens that edits of one
 * character would seldom form, such as half a surrogate pair or a number too large for a double.
 */
const JSON_PIECES = [
  ...'{}[]",:\\\0\n-.e0',
  "\\u",
  "\\ud83d",
  "1e999",
  "null",
  '"name"',
  '"__proto__"',
  "\ufeff",
  "@@",
];
/**
 * Valid JSON of an unexpected kind or size: the largest safe integer, a very long string, and an
 * object that looks like an array by its length.
 */
const ODD_VALUES = [
  null,
  true,
  0,
  -1,
  0.5,
  2 ** 53 - 1,
  "",
  " ",
  "@@",
  "@@@depth x",
  "k".repeat(1025),
  [],
  {},
  [[]],
  [null],
  { length: 1 },
];
/**
 * Besides names that cards use, there are toString and length, which objects or arrays have
 * anyway. Code that looks up a member without asking whether it is the card's own would trip over
 * them.
 */
const ODD_KEYS = [
  "name",
  "displayName",
  "data",
  "id",
  "title",
  "entries",
  "decorators",
  "activation",
  "toString",
  "length",
  "",
  "script",
];
const MACRO_TEXT =
  "{{char}} sees {{uppercase::{{user}}}}, \\{{x}} {{random::a::{{roll::2d6+1}}}} {{pick::😀::b}} {{date}} {{idle_duration}}";
const MACRO_PIECES = [
  "{{",
  "}}",
  "::",
  "\\",
  "{",
  "}",
  "{{roll::",
  "{{trim::",
  "d",
  "99999999999",
  "-",
  "\ud83d",
  "constructor",
];

/**
 * Makes damaged inputs out of sound ones. All its choices come from one seeded generator, so an
 * input depends on every draw before it: adding, removing or reordering a draw changes all later
 * inputs, and a seed noted earlier no longer leads to the same failure.
 */
class Mutator {
  readonly #random = seededRandom(SEED);

  /**
   * Gives a whole number from 0 to bound - 1. A bound of 0 gives 0, which text needs once its
   * edits have left nothing.
   */
  below(bound: number): number {
    return Math.floor(this.#random() * bound);
  }

  /**
   * The list must not be empty: the cast would pass undefined off as an item.
   */
  pick<Item>(items: readonly Item[]): Item {
    return items[this.below(items.length)] as Item;
  }

  /** Cuts, repeats or replaces a few stretches. */
  text(original: string, pieces: readonly string[]): string {
    let text = original;
    for (let edits = 1 + this.below(3); edits > 0; edits--) {
      const start = this.below(text.length);
      // One edit in 20 reaches to the end of the text. Otherwise a stretch is 0 to 1 or 0 to 11
      // characters long: start 10 and a draw of 5 give end 15. An end beyond the text is harmless,
      // since slice stops there.
      const end = this.below(20) === 0 ? text.length : start + this.below(this.pick([2, 12]));
      const repeats = this.pick([2, 3, 70]);
      // All five replacements are built before one is picked. The empty one cuts the stretch out;
      // with "ab" and 3 repeats the third gives "ababab".
      const replacement = this.pick([
        "",
        String.fromCharCode(this.below(256)),
        text.slice(start, end).repeat(repeats),
        this.pick(pieces),
        this.pick(pieces).repeat(repeats),
      ]);
      text = text.slice(0, start) + replacement + text.slice(end);
    }
    return text;
  }

  bytes(original: Buffer): Buffer {
    // In latin1 each byte is one character, so editing the string edits bytes and the way back
    // loses nothing. The pieces are first turned into UTF-8 bytes, or characters above 255 would
    // be cut down to one byte.
    const pieces = JSON_PIECES.map((piece) => Buffer.from(piece).toString("latin1"));
    return Buffer.from(this.text(original.toString("latin1"), pieces), "latin1");
  }

  /** Damaged bytes seldom get past the grammar, so half of the cards stay JSON and get odd members instead. */
  card(): Buffer {
    const card = this.pick(CARDS);
    if (this.below(2) === 0) return this.bytes(card);
    const odd = () => structuredClone(this.pick(ODD_VALUES));
    // The reviver sees inner values before outer ones and does not visit what it returns. One
    // value in 40 is replaced, even the whole card at times; of the remaining plain objects, one
    // in 4 gets an odd member, which may overwrite a real one.
    const changed = JSON.parse(card.toString(), (_key, value) => {
      if (this.below(40) === 0) return odd();
      const isRecord = value?.constructor === Object;
      return isRecord && this.below(4) === 0 ? { ...value, [this.pick(ODD_KEYS)]: odd() } : value;
    });
    return Buffer.from(JSON.stringify(changed));
  }

  /** Mostly damages chunks and then gives them a true CRC, since a wrong one ends the reading at once. */
  png(): Buffer {
    const form = () => this.pick(["tEXt", "zTXt", "iTXt", "compressed iTXt"] as const);
    // Only the ccv3 text is damaged beforehand; the chara text beside it starts out sound.
    const texts = [textChunk("ccv3", this.card(), form()), textChunk("chara", this.pick(CARDS), form())];
    const sound = cardPngChunks({ texts, animated: this.below(2) === 0 });
    // One picture in 5 is damaged as plain bytes, checksums included. The rest go on to the
    // chunk-wise damage.
    if (this.below(5) === 0) return this.bytes(pngOf(sound));
    // Five chunks in 6 stay as they are. The sixth is dropped, followed by a copy of some chunk,
    // given another type, or damaged in its content, throughout or in the first 16 bytes only.
    const changed = sound.flatMap((chunk): TestChunk[] => {
      if (this.below(6) > 0) return [chunk];
      const [type, content] = chunk;
      const head = content.subarray(0, 16);
      return this.pick<TestChunk[]>([
        [],
        [chunk, this.pick(sound)],
        [[this.pick([...sound.map(([other]) => other), "PLTE"]), content]],
        [[type, this.bytes(content)]],
        [[type, Buffer.concat([this.bytes(head), content.subarray(head.length)])]],
      ]);
    });
    return pngOf(changed);
  }
}

/** Answers how often each outcome was met. A failure names the seed and the input. */
function fuzz<Input extends Buffer | string>(
  make: (mutator: Mutator) => Input,
  check: (input: Input) => string,
) {
  // Printed before the first input, so the seed is known even if the process dies.
  console.log(`TOVIX_SOAK_SEED=${SEED}`);
  // Each call begins again from the seed, so a test makes the same inputs whether it runs alone or
  // after others.
  const mutator = new Mutator();
  const outcomes = new Map<string, number>();
  // A test's own time-out cannot end a synchronous loop; that of a script can.
  const script = new Script("run()");
  const context = createContext({});
  for (let index = 0; index < INPUTS; index++) {
    const input = make(mutator);
    // The script is compiled once and calls whatever run is at the moment. The time limit covers
    // the check too, since it runs synchronously inside the script.
    context.run = () => check(input);
    try {
      const outcome = script.runInContext(context, { timeout: HANG_MS });
      outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
    } catch (cause) {
      // JSON escapes keep control characters and lone surrogates readable in the message, and
      // base64 keeps every byte, so the input can be rebuilt from either.
      const shown = typeof input === "string" ? JSON.stringify(input) : input.toString("base64");
      throw new Error(`TOVIX_SOAK_SEED=${SEED}, input ${index}: ${shown}`, { cause });
    }
  }
  return outcomes;
}

/**
 * Gives the code of a refusal, or "accepted" once the card has passed every check. Anything else
 * is thrown and ends the fuzzing with the input in the message.
 */
function readCard(bytes: Buffer): string {
  // Its answer is not used. It stands outside the try because it may not throw at all, not even an
  // error with a known code.
  jsonCardCandidate(bytes);
  let card: ParsedCharacterCard;
  try {
    card = parseCharacterCard(bytes);
  } catch (error) {
    // The errors of Node.js have a code too.
    if (isCodedError(error) && /^(CARD_|PNG_|WORLD_BOOK_|NOT_A_CHARACTER_CARD$)/.test(error.code))
      return error.code;
    throw error;
  }
  // A card without a container was plain JSON, so what was preserved must equal the input.
  // TextDecoder drops a leading byte order mark, which JSON.parse would refuse.
  if (!card.container)
    expect(JSON.parse(serializePreservedJson(card.preserved))).toEqual(
      JSON.parse(new TextDecoder().decode(bytes)),
    );
  expectStorableAndExportable(card);
  return "accepted";
}

function expectStorableAndExportable({
  canonical,
  characterBook,
  format,
  preserved,
}: ParsedCharacterCard): void {
  // Normalizing a book that is already canonical must change nothing. Comparing stable JSON leaves
  // the order of members out of it.
  if (characterBook)
    expect(stableJson(normalizeWorldBookCanonical(characterBook.canonical))).toBe(
      stableJson(characterBook.canonical),
    );
  // Goes through JSON text and back, so the export works from what survives being written down and
  // not from the live objects.
  const source = JSON.parse(stableJson({ kind: "imported", format, container: "json", preserved }));
  const { bytes } = buildCanonicalV3({ contentHash: "", canonical, cardAssets: [], source });
  // The book of a V1 card was never read, so a V3 card that carries it may be refused.
  if (format !== "v1_json") expect(parseCharacterCard(bytes).canonical).toEqual(canonical);
}

test(`${INPUTS} damaged JSON cards are refused with a code, or kept whole`, () => {
  const outcomes = fuzz((mutator) => mutator.card(), readCard);
  // Both outcomes must occur. If every card were refused, or none, the checks above would prove
  // little.
  expect([...outcomes.keys()]).toEqual(expect.arrayContaining(["accepted", "CARD_JSON_INVALID"]));
});

test(`${INPUTS} damaged PNG cards are refused with a code, or kept whole`, () => {
  const outcomes = fuzz((mutator) => mutator.png(), readCard);
  expect([...outcomes.keys()]).toEqual(expect.arrayContaining(["accepted", "PNG_APNG_INVALID"]));
});

test(`${INPUTS} damaged macro texts expand within their bounds, and the same way twice`, () => {
  // The user's name is itself a macro, so expansion meets one in a value as well as in the text.
  // Seed, time, zone and locale are fixed, because the two runs below must agree.
  const context = {
    char: "Ann",
    user: "{{char}}",
    seed: "seed",
    now: 0,
    timeZone: "UTC",
    locale: "en",
    idleDuration: 90_000,
  };
  const outcomes = fuzz(
    (mutator) => mutator.text(MACRO_TEXT, MACRO_PIECES),
    (input) => {
      const { text, warnings } = expandSafeMacros(input, context);
      const codes = warnings.map(({ code }) => code);
      // These codes stand for errors inside the expander that were turned into warnings; damaged
      // text must not cause any.
      expect(codes.filter((code) => /INTERNAL_ERROR|HANDLER_ERROR|PRNG_ERROR/.test(code))).toEqual([]);
      // The limit counts bytes, not characters: an emoji such as 😀 takes 4 of them.
      expect(Buffer.byteLength(text)).toBeLessThanOrEqual(DEFAULT_MACRO_LIMITS.maxOutputBytes);
      const again = expandSafeMacros(input, context);
      // On a busy machine either run may have met its time limit.
      if (![...warnings, ...again.warnings].some(({ code }) => code === "MACRO_LIMIT_ELAPSED"))
        expect(again.text).toBe(text);
      // Only the first warning names the outcome; a text without warnings counts as clean.
      return codes[0] ?? "clean";
    },
  );
  expect([...outcomes.keys()]).toEqual(expect.arrayContaining(["clean", "MACRO_MALFORMED"]));
});
