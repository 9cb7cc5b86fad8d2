/*
 * Words that look different from those around them, or are a link. A text that the agent reads shows none of it, and no
 * program knows which words of a translation they have become. So each look has a number: `Call <1>the ambulance</1>`.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { placeOf } from "./changed-places.ts";
import { differences, isNumberAlone, SIGNS, unitsOf, wholeWords } from "./differences.ts";
import {
  formatOf,
  isHandedOn,
  isLink,
  isOffLine,
  isSlanted,
  type Look,
  looksOf,
  putIntoRuns,
  renewLinks,
} from "./looks.ts";
import {
  childOf,
  formulaAround,
  hasOtherThanText,
  linkAround,
  paragraphsIn,
  piecesAndBreaksOf,
  textOfPiece,
} from "./paragraphs.ts";
import { watchRaisedMarks } from "./raised-marks.ts";
import { runsAt, type Tracking, takeOut } from "./tracked-changes.ts";

const hasWords = (text: string) => /[\p{L}\p{N}]/u.test(text);

interface Stretch {
  readonly start: number;
  readonly words: string;
  /** The rest of the word that it is only a part of, as the raised 2 of "m2" is. */
  readonly beside: readonly [before: string, behind: string];
  readonly name: string;
  readonly look: Look;
}

interface Looks {
  readonly text: string;
  readonly stretches: readonly Stretch[];
  /** How many letters have each look. A link stands out however long it is, unless there is nothing else. */
  readonly letters: ReadonlyMap<string, number>;
}

interface LooksBefore extends Looks {
  /** The name of that look which most of the file's letters have: a title may be longer than the name behind it. */
  readonly usual: string;
}

const MARKED = /<(\d+)>(.*?)<\/\1>/gs;
/** These stand around the words until they are in the file (`SIGNS`). */
const [FIRST, LAST, END] = [0x10e100, 0x10effe, "\u{10E002}"];
/** New words that don't stand out, and old ones that no longer do. */
const [NEW_USUAL, NOW_USUAL] = ["\u{10E100}", "\u{10EFFF}"];
const PLACED = /([\u{10E100}-\u{10EFFF}])([^\u{10E002}]*)\u{10E002}/gu;
const PLACED_OR_LINE = new RegExp(`${PLACED.source}|[^\\n\u{10E100}-\u{10EFFF}]+`, "gu");

/** Those words that have no look yet are to look like most of their paragraph. */
const inUsualLook = (text: string, sign: string) =>
  text.replace(PLACED_OR_LINE, (words, look?: string) =>
    look || !words.trim() ? words : sign + words + END,
  );

const HINT =
  "These words stood out or were links, and no new ones do. Where some should, mark them in the same way, such as <1>now</1>, and run it again from the old file.";

const HINT_OF_MORE =
  "These new words stand out or are a link, as the fewer ones did that they replaced. Where some shouldn't, write the same words again with marks around those that should.";

const countWords = ({ words }: Stretch) => unitsOf(words).filter(hasWords).length;
/** A longer name or figure is no news, nor one of another language. */
const MANY_MORE = 3;

/** To be called before the wording changes. */
export async function numberLooks(file: OfficePackage, parts: readonly Document[]) {
  await renewLinks(file, parts);
  const ofFile = await looksOf(file, parts);
  const { nameOf, wear } = ofFile;
  const paragraphsOf = () => parts.flatMap(paragraphsIn);
  const raiseMarks = watchRaisedMarks(paragraphsOf(), ofFile);
  const looksNow = () => withUsual(new Map(paragraphsOf().map((one) => [one, looksIn(one, nameOf)])));
  let before = looksNow();
  const numbers = new Map<string, number>();
  const known = new Map<string, Look[]>();
  for (const { usual, stretches } of before.values())
    for (const { name, look } of stretches) {
      if (name !== usual && !numbers.has(name)) numbers.set(name, numbers.size + 1);
      const looks = known.get(name) ?? [];
      looks.push(look);
      known.set(name, looks);
    }
  const names = ["", ...numbers.keys()];
  const show = ({ text }: Looks, { name, start, words }: Stretch) => {
    const number = numbers.get(name);
    return placeOf(text, start, start + words.length, [`<${number}>`, `</${number}>`]);
  };
  const othersIn = ({ stretches, usual }: LooksBefore) => stretches.filter(({ name }) => name !== usual);
  const all = () => [
    ...new Set([...before.values()].flatMap((one) => othersIn(one).map((each) => show(one, each)))),
  ];
  const hasMarks = (phrase: string) =>
    phrase.search(MARKED) >= 0 && [...before.values()].some(({ text }) => text.includes(phrase));

  async function mark(
    paragraph: Element,
    [start, length]: readonly [number, number],
    name: string,
    tracking: Tracking | null,
    only?: ReadonlySet<string>,
  ) {
    const looks = known.get(name) ?? [];
    const look =
      looks.find((one) => one.paragraph === paragraph) ??
      looks.find((one) => one.paragraph.ownerDocument === paragraph.ownerDocument) ??
      looks[0];
    const isOther = (run: Element) =>
      elementsIn(run, "t")
        .map(nameOf)
        .some((own) => own !== name && (!only || only.has(own)));
    for (const run of look ? runsAt(paragraph, start, length).filter(isOther) : [])
      if (look && run.localName === "r") await wear(run, look, tracking);
  }

  /** Takes the signs out too. */
  async function dress(
    paragraph: Element,
    placed: readonly RegExpExecArray[],
    wearAt: (place: readonly [start: number, length: number], sign: string) => Promise<void>,
  ) {
    const takeOutAt = (start: number, length: number) => runsAt(paragraph, start, length).forEach(takeOut);
    if (placed.length) putIntoRuns(paragraph);
    for (const { index, 0: all, 1: sign = "" } of placed.toReversed()) {
      takeOutAt(index + all.length - END.length, END.length);
      await wearAt([index + sign.length, all.length - sign.length - END.length], sign);
      takeOutAt(index, sign.length);
    }
  }

  /** By phrases that get no other words: the looks that they are to have where the wording marks them, and nowhere else. */
  const dressed = new Map<string, readonly number[]>();

  return {
    all,
    /** To be called once tracked changes are decided: words that come back by that have the look that they had. */
    lookAgain() {
      before = looksNow();
    },
    /** For new words of a paragraph, of which nothing tells that they are to stand out. */
    inUsualLook: (paragraph: Element, words: string) =>
      before.has(paragraph) ? inUsualLook(words, NEW_USUAL) : words,
    /** To be called before words that stay get their looks back. */
    async dressNew(tracking: Tracking | null) {
      for (const [paragraph, { usual }] of before) {
        const placed = [...textOf(paragraph).matchAll(PLACED)].filter(([, sign]) => sign === NEW_USUAL);
        await dress(paragraph, placed, (place) => mark(paragraph, place, usual, tracking));
      }
    },
    /** The wordings as they go into the file, by their phrases without marks. */
    prepare(changes: Readonly<Record<string, string>>): Record<string, string> {
      return Object.fromEntries(
        Object.entries(changes).map(([phrase, text]) => {
          if (hasMarks(phrase)) return [phrase, text];
          const placed = text.replace(MARKED, (mark, number: string, words: string) => {
            const sign = FIRST + Number(number);
            return names[Number(number)] && sign <= LAST ? String.fromCodePoint(sign) + words + END : mark;
          });
          if (/<\/\d+>/.test(placed))
            throw refusal("NO_SUCH_LOOK", `Nothing was written. This file has other marks than "${text}".`, {
              marked: all(),
            });
          const words = phrase.replace(MARKED, "$2");
          const isSame = placed.replace(SIGNS, "") === words && (phrase !== words || placed !== words);
          // A table's row is read by its lines.
          if (!isSame || words.includes("|")) return [words, placed];
          const marks = [...`${phrase}\n${text}`.matchAll(MARKED)];
          dressed.set(
            words,
            marks.map(([, number]) => Number(number)),
          );
          return [words, inUsualLook(placed, NOW_USUAL)];
        }),
      );
    },
    /** To be called after the change. The answer shows what has lost its look. */
    async settle(changes: Readonly<Record<string, string>>, tracking: Tracking | null) {
      const paragraphs = paragraphsOf();
      const markAll = async (paragraph: Element, places: readonly number[], { name, words }: Stretch) => {
        const now = places.length
          ? looksIn(paragraph, nameOf).stretches.filter((one) => one.name === name)
          : [];
        for (const place of places)
          if (!now.some(({ start, words: { length } }) => start <= place && place < start + length))
            await mark(paragraph, [place, words.length], name, tracking);
      };
      const wordings = Object.values(changes)
        .filter((text) => text.search(PLACED) >= 0)
        .map((text) => text.replace(SIGNS, ""));
      const marked = new Set<Element>();
      for (const paragraph of paragraphs) {
        const old = before.get(paragraph);
        const own = new Set(old && othersIn(old).map(({ name }) => name));
        const [only] = own.size === 1 ? own : [];
        const placed = [...textOf(paragraph).matchAll(PLACED)];
        // Whoever has not asked for the numbers calls the only one 1.
        const nameFor = (number: number) => {
          const name = names[number] ?? "";
          return number === 1 && name !== old?.usual ? (only ?? name) : name;
        };
        const taken = [...dressed].flatMap(([words, numbers]) =>
          old?.text.includes(words) ? numbers.map(nameFor) : [],
        );
        if (placed.length) marked.add(paragraph);
        await dress(paragraph, placed, (place, sign) =>
          sign === NOW_USUAL
            ? mark(paragraph, place, old?.usual ?? "", tracking, new Set(taken))
            : mark(paragraph, place, nameFor((sign.codePointAt(0) ?? 0) - FIRST), tracking),
        );
        // Words that their author brings back come without their signs.
        for (const { index, 0: sign } of tracking ? [...textOf(paragraph).matchAll(SIGNS)].toReversed() : [])
          runsAt(paragraph, index, sign.length).forEach(takeOut);
        const others = old && placed.length ? newWordsIn(textOf(paragraph), old.text, placed, wordings) : [];
        for (const place of others) await mark(paragraph, place, old?.usual ?? "", tracking);
      }
      const signs = signsOfWords([...before.values()]);
      for (const paragraph of paragraphs) {
        const [text, old] = [textOf(paragraph), before.get(paragraph)];
        if (text === old?.text) continue;
        for (const one of signs)
          if (!old || placesOf(one, old.text).length === timesIn(old, one))
            await markAll(paragraph, placesOf(one, text), one);
      }
      const raisedLikeOthers = await raiseMarks(
        paragraphs.filter((one) => textOf(one) !== before.get(one)?.text),
        tracking,
      );
      const [lost, spread]: [string[], string[]] = [[], []];
      const added = paragraphs.filter((one) => !before.has(one));
      for (const [paragraph, old] of before) {
        const [text, others] = [textOf(paragraph), othersIn(old)];
        if (text === old.text || !text || !others.length) continue;
        const emptied = paragraph.localName === "p" ? "hyperlink" : "r";
        if (!tracking) remove(...elementsIn(paragraph, emptied).filter(isEmpty));
        for (const one of others) {
          const places = placesOf(one, text);
          const same = timesIn(old, one);
          const isAlways = placesOf(one, old.text).length === same && places.length <= same;
          const isOwn = isLink(one.look) || isOffLine(one.name) || isSlanted(one.name);
          const isElsewhere = () => isHandedOn(one, old.stretches, looksIn(paragraph, nameOf).stretches);
          if (isAlways && (isOwn || !isElsewhere())) await markAll(paragraph, places, one);
        }
        // Of a long link only the year may be left, since the new text has it too. A short title is no such rest.
        const isRest = (rest: Stretch) =>
          (isLink(rest.look) || isNumberAlone(rest.words)) &&
          !timesIn(old, rest) &&
          others.some(
            ({ name, words }) =>
              name === rest.name && words.includes(rest.words) && 2 * rest.words.length < words.length,
          );
        const now = [paragraph, ...added]
          .flatMap((one) => looksIn(one, nameOf).stretches)
          .filter((one) => !isRest(one));
        const isTakenOut = ({ words }: Stretch) =>
          Object.entries(changes).some(([phrase, wording]) => !wording && phrase.includes(words));
        const kept = old.stretches.filter((one) => !isTakenOut(one));
        const isLost = (one: Stretch) => {
          const [was, is] = [kept, now].map((some) => {
            const like = some.filter(({ name }) => name === one.name);
            return { letters: countIn(like, one), stretches: like.length };
          });
          return (
            was &&
            is &&
            is.letters < was.letters &&
            is.stretches < was.stretches &&
            !isInRaisedLetters(one, text) &&
            Object.entries(changes).some(([phrase, wording]) => wording && phrase.includes(one.words))
          );
        };
        for (const one of others.filter(isLost)) lost.push(show(old, one));
        const own = looksIn(paragraph, nameOf);
        for (const one of marked.has(paragraph) ? [] : own.stretches) {
          const like = others.filter(({ name }) => name === one.name).map(countWords);
          if (like.length && countWords(one) > MANY_MORE * Math.max(...like)) spread.push(show(own, one));
        }
      }
      return {
        ...(lost.length > 0 && { looksLost: { hint: HINT, words: [...new Set(lost)] } }),
        ...(spread.length > 0 && { looksOfMoreWords: { hint: HINT_OF_MORE, words: [...new Set(spread)] } }),
        ...(raisedLikeOthers.length > 0 && { raisedLikeOthers }),
      };
    },
  };
}

/** For texts in which no word can look different. */
export const withoutMarks = (parts: readonly Document[]) => {
  for (const piece of parts.flatMap((part) => elementsIn(part, "t")))
    if ((piece.textContent ?? "").search(SIGNS) >= 0)
      piece.textContent = piece.textContent?.replace(SIGNS, "") ?? "";
};

const isEmpty = (link: Element) => !hasOtherThanText(link) && !link.textContent;
const textOf = (paragraph: Element) => piecesAndBreaksOf(paragraph).map(textOfPiece).join("");

/** Where a wording marks some words, its other new ones look as usual, and not like those that they take the place of. */
function newWordsIn(
  text: string,
  before: string,
  placed: readonly RegExpExecArray[],
  wordings: readonly string[],
): [start: number, length: number][] {
  // The signs are gone.
  const marked = placed.map(({ index, 1: sign = "", 2: words = "" }, count) => {
    const start = index - count * (sign.length + END.length);
    return { start, end: start + words.length };
  });
  const scopes = wordings.flatMap((words) => {
    const start = text.indexOf(words);
    return start < 0 ? [] : { start, end: start + words.length };
  });
  const isIn = (all: readonly { start: number; end: number }[], place: number) =>
    all.some(({ start, end }) => start <= place && place < end);
  const found: [start: number, length: number][] = [];
  let moved = 0;
  for (const { at, removed, added } of differences(before, text)) {
    const start = at + moved;
    moved += added.length - removed.length;
    for (let place = start; place < start + added.length; place += 1) {
      if (isIn(marked, place) || !isIn(scopes, place)) continue;
      const last = found.at(-1);
      if (last && last[0] + last[1] === place) last[1] += 1;
      else found.push([place, 1]);
    }
  }
  return found;
}

/** Of the whole word that a stretch belongs to. */
const placesOf = ({ words, beside: [before, behind] }: Stretch, text: string) =>
  isNumberAlone(before + words + behind) || !text.includes(before + words + behind)
    ? []
    : Array.from(text.matchAll(wholeWords(before + words + behind)), ({ index }) => index + before.length);

/** The raised 2 of "m2" and the like, as most such words of the file have it. A list of figures may show them plain. */
function signsOfWords(all: readonly Looks[]): Stretch[] {
  const signs = new Map<string, Stretch[]>();
  for (const one of all.flatMap(({ stretches }) => stretches)) {
    if (!one.beside.join("") || !isOffLine(one.name)) continue;
    const key = JSON.stringify([one.beside, one.words, one.name]);
    signs.set(key, [...(signs.get(key) ?? []), one]);
  }
  const text = signs.size ? all.map((one) => one.text).join("\n") : "";
  return [...signs.values()].flatMap(([one, ...others]) =>
    one && placesOf(one, text).length < 2 * (others.length + 1) ? one : [],
  );
}

const isSame = (one: Stretch, other: Stretch) =>
  one.name === other.name && one.words === other.words && String(one.beside) === String(other.beside);

const timesIn = ({ stretches }: Looks, one: Stretch) =>
  stretches.filter((other) => isSame(one, other)).length;

const countIn = (all: readonly Stretch[], { words }: Stretch) =>
  all.reduce((sum, one) => sum + one.words.split(words).length - 1, 0);

/** As in "m²". */
const isInRaisedLetters = (one: Stretch, text: string) =>
  placesOf(one, text.normalize("NFKC")).length > placesOf(one, text).length;

function looksIn(paragraph: Element, nameOf: (piece: Element) => string): Looks {
  const letters = new Map<string, number>();
  const found: { start: number; words: string; name: string; look: Look }[] = [];
  let text = "";
  let last: (typeof found)[number] | undefined;
  for (const piece of piecesAndBreaksOf(paragraph)) {
    const [start, words] = [text.length, textOfPiece(piece)];
    text += words;
    const format = formatOf(piece);
    if (formulaAround(piece) || (format && childOf(format, "vanish"))) last = undefined;
    else if (last && !words.trim()) last.words += words;
    else if (words.trim()) {
      const name = nameOf(piece);
      letters.set(name, (letters.get(name) ?? 0) + words.length);
      if (last?.name === name) last.words += words;
      else {
        const copy = (one: Element | null | undefined, isDeep: boolean) =>
          one ? (one.cloneNode(isDeep) as Element) : null;
        last = {
          ...{ start, words, name },
          look: { paragraph, format: copy(format, true), link: copy(linkAround(piece), false) },
        };
        found.push(last);
      }
    }
  }
  const links = new Set(found.filter(({ look }) => isLink(look)).map(({ name }) => name));
  const plain = [...letters].filter(([name]) => !links.has(name));
  const stretches = found.map((one): Stretch => {
    const words = one.words.trim();
    const start = one.start + one.words.indexOf(words);
    const [before = ""] = /[\p{L}\p{N}]*$/u.exec(text.slice(0, start)) ?? [];
    const [behind = ""] = /^[\p{L}\p{N}]*/u.exec(text.slice(start + words.length)) ?? [];
    return { ...one, start, words, beside: [before, behind] };
  });
  return {
    text,
    letters: plain.length > 0 ? new Map(plain) : letters,
    stretches: stretches.filter(({ words }) => hasWords(words)),
  };
}

function withUsual(paragraphs: ReadonlyMap<Element, Looks>): Map<Element, LooksBefore> {
  const ofFile = new Map<string, number>();
  for (const { letters } of paragraphs.values())
    for (const [name, count] of letters) ofFile.set(name, (ofFile.get(name) ?? 0) + count);
  return new Map(
    Array.from(paragraphs, ([paragraph, looks]) => {
      // A cell has a look of its own.
      const counts = paragraph.localName === "p" ? ofFile : looks.letters;
      const names = [...looks.letters.keys()];
      const most = Math.max(...names.map((name) => counts.get(name) ?? 0));
      return [paragraph, { ...looks, usual: names.find((name) => counts.get(name) === most) ?? "" }];
    }),
  );
}
