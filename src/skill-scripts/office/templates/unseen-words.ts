/* What somebody who opens the file with all its means still finds of the words that were taken out. */
import path from "node:path";
import type { Attr, Element } from "@xmldom/xmldom";
import { distinct, forSearch, type Stretch, withUsualLetters } from "../../../shared/values/index.ts";
import { OfficePackage } from "../office-package.ts";
import { movePart } from "../package-links.ts";
import { asKey, type KindOfText, NewNames, type Wording } from "../sheets/new-names.ts";
import { followHeaders } from "../sheets/table-headers.ts";
import { amountsIn, amountsTakenOut, isInLongerNumber, isWholeFigure, meaningsOf } from "./amounts.ts";
import { amountsInWordsTakenOut, finderOfPricesInWords, wordsBesideNewFigures } from "./amounts-in-words.ts";
import { placeOf } from "./changed-places.ts";
import { partsOfNames, placesOfParts, placesOfPhrases } from "./chinese-names.ts";
import { finderOfOldDates } from "./dates.ts";
import { differences } from "./differences.ts";
import { patternsOfNumbers } from "./grouped-numbers.ts";
import { textOfParagraph } from "./paragraphs.ts";
import { isInNewWording } from "./phrases.ts";
import {
  allParts,
  asWritten,
  isCommand,
  type Looking,
  partsWithWords,
  setPiece,
  textOfPiece,
  type Unseen,
  visitUnseen,
  wordsOfKind,
} from "./unseen-texts.ts";
import {
  type Finder,
  type Found,
  finderOf,
  type Hiding,
  initialsOf,
  LEAST_LETTERS_OF_PART,
  longerWords,
  spelled,
  wordsOf,
} from "./word-finder.ts";

const MAX_LISTED_OF_WORD = 5;
const MAX_LISTED = 20;
const MOST_WORDS_OF_NAME = 6;

/** Also with macros, and a single slide. */
const EMBEDDED = /\/embeddings\/.+\.(?:doc|xls|ppt|sld)[xm]$/i;
const WITH_MARKUP = /\.(?:xml|rels|vml)$/i;

/** A name without blanks may be another's with the same letters in it: that is told, and stays. */
function hidingIn(kind: KindOfText, text: string, isTold: boolean): Hiding {
  if (kind === "address" || /\p{L}:[\\/]/u.test(text)) return "anywhere";
  if (kind === "key" || kind === "fixed") return isTold ? "anywhere" : "joined";
  return ["name", "sheet", "formula"].includes(kind) ? "joined" : "words";
}

const PARTS_OF_NAMES = "perhaps part of a name";

/** Whether these say the old figure, only a reader can tell. */
const BESIDE_NEW_FIGURES = "perhaps in words, beside a new figure";

/** The figures of a chart are no text, and stand in its own workbook too. */
const OF_CHARTS = /^(?:word|ppt)\/charts\//;
const PERHAPS_CHARTED = "perhaps the old figure, in a chart";

const PERHAPS_PRICE = "perhaps the old price";

const PERHAPS_DATE = "perhaps the old date";

/** In these, programs have written more than people. */
const OF_FILE: readonly KindOfText[] = ["number", "fixed", "formula"];

const HAN = /^\p{sc=Han}/u;
const SENTENCE_MARK = /[，。；]/;

/**
 * With each word of a name, since "Kessler" alone tells who "Ms Ulrike Kessler" is. Only a reader knows which are names. Chinese
 * ones have no capital letter, but what is longer and goes with commas or stops is a piece of a sentence. Who takes out "Section 5"
 * leaves the other sections.
 */
function takenOut(
  changes: Readonly<Record<string, string>>,
  isThorough: boolean,
  numbersTakenOut: readonly string[],
): string[] {
  const written = Object.values(changes);
  const added = new Set(written.flatMap(wordsOf));
  const numbering = new Set(numbersTakenOut.flatMap(wordsOf));
  const isWritten = (word: string) =>
    HAN.test(word) ? written.some((text) => text.includes(word)) : added.has(word.toLowerCase());
  const isPart = (word: string) =>
    /^(?!\p{Ll})\p{L}{3}|^\p{sc=Han}{2}/u.test(word) || (isThorough && /^\p{Lu}\p{L}$/u.test(word));
  return Object.entries(changes).flatMap(([old, fresh]) => {
    if (` ${spelled(fresh)} `.includes(` ${spelled(old)} `)) return [];
    const names = differences(old, fresh)
      .map(({ removed }) => {
        const words = removed.match(/\p{sc=Han}+|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu) ?? [];
        return SENTENCE_MARK.test(removed) ? words.filter((word) => !/^\p{sc=Han}{5}/u.test(word)) : words;
      })
      // "Ann Lee keeps it safe" is a sentence, unless its words are to be gone everywhere, as of "witness Ann Lee".
      .filter(
        (words) =>
          words.length <= MOST_WORDS_OF_NAME &&
          (isThorough || !words.some((word) => /^\p{Ll}{4}/u.test(word))),
      )
      .flat()
      .filter((word) => isPart(word) && !isWritten(word) && !numbering.has(word.toLowerCase()));
    return [old, ...names];
  });
}

/** A chart may have "18 %" as 0.18. */
function figuresTakenOut([old, fresh]: readonly [string, string]): number[] {
  const written = new Set(amountsIn(fresh).map(({ value }) => value));
  return amountsIn(old).flatMap(({ value, end }) => {
    if (written.has(value)) return [];
    return /^\s?%/.test(old.slice(end)) ? [value, value / 100] : value;
  });
}

/** Of Chinese names. */
const partsTakenOut = (changes: Readonly<Record<string, string>>): string[] =>
  Object.entries(changes).flatMap(([old, fresh]) =>
    differences(old, fresh)
      .flatMap(({ removed }) => partsOfNames(removed))
      .filter((part) => !fresh.includes(part)),
  );

/** Finds the telephone and other long numbers that no new text has, in each grouping. */
function finderOfNumbers(
  changes: Readonly<Record<string, string>>,
  isThorough: boolean,
): (text: string) => Stretch[] {
  const written = forSearch(Object.values(changes).join("\n"));
  const patterns = Object.keys(changes)
    .flatMap(patternsOfNumbers)
    .filter((pattern) => !new RegExp(pattern, "u").test(written));
  if (!patterns.length) return () => [];
  const pattern = new RegExp(patterns.join("|"), "gu");
  const find = (text: string) =>
    Array.from(forSearch(text).matchAll(pattern), ({ 0: found, index }) => ({
      ...{ start: index, end: index + found.length },
    }));
  // An address may join a telephone number to its country's code, while "1.100.000" has no "100.000" in it.
  return (text) => find(text).filter(({ start, end }) => isThorough || !isInLongerNumber(text, start, end));
}

type TextLeft = Pick<Unseen, "place" | "kind" | "cell"> & { readonly text: string };

async function visitTexts(file: OfficePackage, how: Looking, visit: (text: TextLeft) => void): Promise<void> {
  await visitUnseen(file, how.isThorough ? allParts(file) : partsWithWords(file), how, (unseen) =>
    visit({ ...unseen, text: unseen.pieces.map(textOfPiece).join("") }),
  );
  for (const name of file.names(EMBEDDED)) {
    const inside = await OfficePackage.open(await file.bytes(name), name);
    await visitTexts(inside, { ...how, seen: new Set() }, (one) => visit({ ...one, place: name }));
  }
  if (how.isThorough)
    for (const name of file.names(/./)) visit({ place: "names of parts", kind: "name", text: name });
}

interface Searching extends Omit<Looking, "seen"> {
  /** The whole texts that changed: a phrase may change a date of which it has a part. */
  readonly reworded?: readonly (readonly [old: string, fresh: string])[];
  /** Such as "Section 5", for a clause that went. */
  readonly numbersTakenOut?: readonly string[];
}

/**
 * Where words that were taken out still stand, in brackets: in the text that is `seen`, and where no page shows them.
 * `isThorough` looks at everything that the file holds.
 */
export async function findLeft(
  file: OfficePackage,
  given: Readonly<Record<string, string>>,
  seen: readonly Element[],
  { reworded = [], numbersTakenOut = [], ...how }: Searching = {},
): Promise<Record<string, string[]>> {
  const { isThorough = false } = how;
  // They may have the letters of one place in the file.
  const changes = Object.fromEntries(
    Object.entries(given).map((change) => change.map(withUsualLetters) as [string, string]),
  );
  const words = takenOut(changes, isThorough, numbersTakenOut);
  const gone = new Set([...words.map(spelled).filter(Boolean), ...amountsInWordsTakenOut(reworded)]);
  if (!gone.size) return {};
  const goneAmounts = amountsTakenOut(changes);
  const findOldDates = finderOfOldDates([...Object.entries(changes), ...reworded]);
  const findPrices = finderOfPricesInWords(reworded);
  const findNumbers = finderOfNumbers(changes, isThorough);
  const findGone = finderOf(gone);
  // "2026" stands rightly in a new text that has it.
  const kept = new Set(
    Object.values(changes)
      .flatMap((text) => text.split("\n"))
      .filter((line) => findGone(line).length)
      .map(spelled),
  );
  const find = finderOf([...kept, ...gone]);
  const found = new Map<string, Map<string, string[]>>();
  const add = (place: string, phrase: string, context: string) => {
    const byPhrase = found.get(place) ?? new Map<string, string[]>();
    const contexts = byPhrase.get(phrase) ?? [];
    // A workbook may have it in each of its rows.
    contexts.push(context);
    found.set(place, byPhrase.set(phrase, contexts));
  };
  const others = new Set<string>();
  const charted = new Set([...Object.entries(changes), ...reworded].flatMap(figuresTakenOut));
  const look = ({ place, kind, cell, text }: TextLeft) => {
    if (OF_CHARTS.test(place) && charted.has(Number(text))) add(PERHAPS_CHARTED, text, `${place}: [${text}]`);
    const numbers = findNumbers(text);
    // What a cell shows as part of a longer number is no trace of it.
    const isWhole = gone.has(text) || numbers.some(({ start, end }) => end - start === text.length);
    if (kind === "number" && !isWhole) return;
    const here: Found[] = [];
    const words = wordsOfKind(kind, text);
    const all = find(words, hidingIn(kind, text, true));
    if (kind === "text" || (isThorough && !OF_FILE.includes(kind))) others.add(without(words, all));
    for (const one of all) {
      if (kept.has(one.phrase) || isCommand({ place }, text, one.start)) continue;
      const last = here.at(-1);
      // A name is told as one.
      if (last && !wordsOf(text.slice(last.end, one.start)).length)
        here[here.length - 1] = { ...last, phrase: `${last.phrase} ${one.phrase}`, end: one.end };
      else here.push(one);
    }
    const left: Stretch[] = here.filter(
      ({ phrase, start, end }) =>
        (isThorough && place !== "text") || /\p{L}/u.test(phrase) || isWholeFigure(text, start, end),
    );
    const isTold = (one: Stretch) => left.some(({ start, end }) => start < one.end && one.start < end);
    const addOther = (one: Stretch) => {
      if (!isTold(one)) left.push(one);
    };
    for (const { isInWords, ...one } of kind === "text" ? findOldDates(text) : [])
      if (isInWords) add(PERHAPS_DATE, text.slice(one.start, one.end), placeOf(text, one.start, one.end));
      else addOther(one);
    if (kind === "text" && goneAmounts.size)
      for (const amount of amountsIn(text))
        if (meaningsOf(text, amount).some((one) => goneAmounts.has(one))) addOther(amount);
    for (const one of numbers) addOther(one);
    for (const one of kind === "text" ? findPrices(text) : [])
      if (!isTold(one)) add(PERHAPS_PRICE, text.slice(one.start, one.end), placeOf(text, one.start, one.end));
    for (const { start, end } of left)
      add(place, text.slice(start, end), `${cell ? `${cell}: ` : ""}${placeOf(text, start, end)}`);
  };
  for (const paragraph of seen) look({ place: "text", kind: "text", text: textOfParagraph(paragraph) });
  for (const line of wordsBesideNewFigures(reworded, () => seen.map(textOfParagraph)))
    add(BESIDE_NEW_FIGURES, line, line);
  await visitTexts(file, { ...how, seen: new Set(seen) }, look);
  if (isThorough)
    for (const name of file.names(/./).filter((one) => !WITH_MARKUP.test(one) && !EMBEDDED.test(one)))
      for (const phrase of phrasesInBytes(await file.bytes(name), gone)) add(name, phrase, `[${phrase}]`);
  // In a new text, it is meant to stand there.
  const written = new Set(Object.values(changes).flatMap(wordsOf));
  const names = words.filter(isName);
  const isNew = (one: string) => Object.values(changes).some((text) => text.includes(one));
  const ofNames = [
    ...(isThorough ? placesOfParts(partsTakenOut(changes), others) : placesOfPhrases(changes, others)),
    ...longerWords(names, others, written),
    ...(isThorough ? initialsOf(names, others).filter((one) => !isNew(one)) : []),
  ];
  return Object.fromEntries([
    ...Array.from(found, ([place, byWord]) => [place, rarestFirst([...byWord.values()])]),
    ...(ofNames.length ? [[PARTS_OF_NAMES, ofNames]] : []),
  ]);
}

const isName = (text: string) => !/^\P{L}*\p{Ll}/u.test(text);

const without = (text: string, places: readonly Found[]) =>
  places.reduceRight((left, { start, end }) => `${left.slice(0, start)} ${left.slice(end)}`, text);

/** A picture may name its author, and the settings of a printer its owner. */
function phrasesInBytes(bytes: Uint8Array, phrases: ReadonlySet<string>): string[] {
  const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  return [...phrases].filter((phrase) => {
    if (phrase.length < LEAST_LETTERS_OF_PART) return false;
    const asName = phrase.replace(/(?<!\p{L})\p{L}/gu, (letter) => letter.toUpperCase());
    return [phrase, asName, phrase.toUpperCase()].some((one) =>
      (["utf8", "latin1", "utf16le"] as const).some((encoding) => content.includes(one, 0, encoding)),
    );
  });
}

/** The rarest first: what stands everywhere is seldom a name, and one place tells which word it is. */
function rarestFirst(byWord: readonly string[][]): string[] {
  const all = byWord.map(distinct).sort((one, other) => one.length - other.length);
  const lines = all.flatMap((places) =>
    places.length > MAX_LISTED_OF_WORD ? `${places[0]} (in ${places.length} places)` : places,
  );
  const more = lines.length - MAX_LISTED;
  return more > 0 ? [...lines.slice(0, MAX_LISTED), `and ${more} more`] : lines;
}

/** Pictures and objects of other programs, which may hold any words. */
export const partsWithoutText = (file: OfficePackage) =>
  file.names(/\/(?:media|embeddings)\/[^/]+$/).filter((name) => !EMBEDDED.test(name));

/**
 * Puts the new words in place of the old also where no page shows them. Answers the phrases that stood there, and the new
 * names of sheets by their old ones. Places that had the new wording before come to `there`, by the phrases in it.
 */
export async function replaceUnseen(
  file: OfficePackage,
  changes: Readonly<Record<string, string>>,
  seen: readonly Element[],
  there: Map<string, string[]>,
): Promise<{ readonly phrases: Set<string>; readonly sheets: Record<string, string> }> {
  const words = new NewWords(changes, there);
  const { sheets } = await replaceIn(file, words, new Set(seen));
  const phrases = new Set(Object.keys(changes).filter((phrase) => words.found.has(spelled(phrase))));
  return { phrases, sheets: Object.fromEntries(sheets) };
}

async function replaceIn(file: OfficePackage, words: NewWords, seen: ReadonlySet<Element>) {
  let hasChanged = false;
  const names = await NewNames.of(file, words);
  await visitUnseen(file, partsWithWords(file), { seen, isThorough: true }, ({ place, kind, pieces }) => {
    // Only a reader can tell what else depends on it.
    if (kind === "fixed" || kind === "number") return;
    const texts = pieces.map(textOfPiece);
    const whole = texts.join("");
    const renamed = names.fresh(kind, whole);
    if (renamed === whole) words.putInto(texts, { place, kind });
    else texts.splice(0, texts.length, renamed);
    for (const [index, piece] of pieces.entries()) {
      // A name must not be empty.
      const text = texts[index] || (kind === "name" ? "x" : "");
      if (text === textOfPiece(piece)) continue;
      hasChanged = true;
      setPiece(piece, text);
      // "AL" still tells of Ann Lee.
      for (const one of (piece as Attr).ownerElement?.attributes ?? [])
        if (one.localName === "initials") one.value = "";
    }
  });
  for (const name of file.names(/./).filter((one) => !WITH_MARKUP.test(one))) {
    const { dir, name: base, ext } = path.posix.parse(name);
    const fresh = path.posix.join(dir, words.fresh("key", base) + ext);
    if (fresh === name || file.has(fresh)) continue;
    hasChanged = true;
    await movePart(file, name, fresh);
  }
  for (const name of file.names(EMBEDDED)) {
    const inside = await OfficePackage.open(await file.bytes(name), name);
    if (!(await replaceIn(inside, words, new Set())).hasChanged) continue;
    hasChanged = true;
    await followHeaders(inside);
    file.write(name, await inside.save());
  }
  return { hasChanged, sheets: names.sheetsRenamed };
}

class NewWords implements Wording {
  /** As they are spelled. */
  readonly found = new Set<string>();
  readonly #changes: Readonly<Record<string, string>>;
  readonly #bySpelling: ReadonlyMap<string, string>;
  readonly #find: Finder;
  readonly #there: Map<string, string[]>;

  constructor(changes: Readonly<Record<string, string>>, there: Map<string, string[]>) {
    this.#changes = changes;
    this.#there = there;
    this.#bySpelling = new Map(Object.keys(changes).map((phrase) => [spelled(phrase), phrase]));
    this.#find = finderOf(this.#bySpelling.keys());
  }

  fresh(kind: KindOfText, text: string): string {
    const texts = [text];
    this.putInto(texts, { place: "", kind });
    return texts.join("");
  }

  putInto(texts: string[], unseen: Pick<Unseen, "place" | "kind">): void {
    const whole = texts.join("");
    const hiding = hidingIn(unseen.kind, whole, false);
    const text = wordsOfKind(unseen.kind, whole);
    for (const one of this.#find(text, hiding).reverse()) {
      // Another spelling may be another word, as "على" is beside "علي": that is told, and stays.
      const isAsNamed = wordsOf(text.slice(one.start, one.end)).join("") === one.phrase.replaceAll(" ", "");
      if (!isAsNamed || isCommand(unseen, whole, one.start)) continue;
      const phrase = this.#bySpelling.get(one.phrase) ?? "";
      // With the brackets around a note.
      const start = one.start - phrase.search(/[\p{L}\p{N}]/u);
      const exact = whole.startsWith(phrase, start) ? { ...one, start, end: start + phrase.length } : one;
      const fresh = this.#changes[phrase] ?? "";
      const before = whole.slice(0, exact.start);
      const written = unseen.kind === "key" ? asKey(fresh) : asWritten(unseen.kind, fresh, before);
      if (isInNewWording(whole, exact, written, "giu")) {
        const place = placeOf(whole, exact.start, exact.end);
        this.#there.set(phrase, [...(this.#there.get(phrase) ?? []), place]);
        continue;
      }
      this.found.add(one.phrase);
      putInto(texts, exact, written);
    }
  }
}

/** The new text goes into the piece in which the old one began. */
function putInto(texts: string[], { start, end }: Found, fresh: string): void {
  let offset = 0;
  for (const [place, text] of texts.entries()) {
    const [from, to] = [Math.max(0, start - offset), Math.min(text.length, end - offset)];
    offset += text.length;
    if (from >= to) continue;
    const isFirst = offset - text.length <= start;
    texts[place] = text.slice(0, from) + (isFirst ? fresh : "") + text.slice(to);
  }
}
