/*
 * A foreign word or a title in italics is still one when its sentence is written anew, and the words beside it are none. The
 * text that the agent reads shows no italics, so it can't say so itself.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { isNumberAlone, stretchesInBoth, wholeWords } from "../templates/differences.ts";
import { isHandedOn, ORDER } from "../templates/looks.ts";
import {
  childOf,
  childrenOf,
  isOn,
  piecesAndBreaksOf,
  textOfParagraph,
  textOfPiece,
} from "../templates/paragraphs.ts";
import { isOwn, markLike, runsAt, runWith, type Tracking, takeOut } from "../templates/tracked-changes.ts";
import { lookOfTag } from "../text/colours.ts";
import { withEmphasis } from "../text/emphasis.ts";
import { hasWords } from "./marks-in-text.ts";

type Look = Element | undefined;

interface Stretch {
  readonly start: number;
  readonly words: string;
  readonly look: Look;
}

interface Looks {
  readonly text: string;
  /** Of most of the words. */
  readonly usual: Look;
  readonly all: readonly Stretch[];
  readonly others: readonly Stretch[];
}

const OF_SPELLING = ["lang", "noProof"];
/** What lies in a link or a field looks like that. */
const PLACES = ["p", "ins"];

const lookOf = (piece: Element): Look => childOf(piece.parentNode as Element, "rPr");
const nameOf = (look: Look) =>
  look
    ? childrenOf(look)
        .filter(({ localName }) => !OF_SPELLING.includes(localName ?? ""))
        .join("")
    : "";
const textOf = (pieces: readonly Element[]) => pieces.map(textOfPiece).join("");
const isFree = (piece: Element) => {
  const look = lookOf(piece);
  return PLACES.includes(piece.parentNode?.parentNode?.localName ?? "") && !(look && childOf(look, "vanish"));
};

function looksIn(paragraph: Element): Looks {
  const all: { readonly start: number; words: string; readonly look: Look }[] = [];
  const letters = new Map<string, number>();
  let text = "";
  for (const piece of piecesAndBreaksOf(paragraph)) {
    const [start, words, look, last] = [text.length, textOfPiece(piece), lookOf(piece), all.at(-1)];
    text += words;
    if (!words || !isFree(piece)) continue;
    letters.set(nameOf(look), (letters.get(nameOf(look)) ?? 0) + words.length);
    const isNext = last && last.start + last.words.length === start && nameOf(last.look) === nameOf(look);
    if (isNext) last.words += words;
    else all.push({ start, words, look });
  }
  const most = Math.max(...letters.values());
  const isUsual = ({ look }: Stretch) => letters.get(nameOf(look)) === most;
  const others = all.filter((one) => !isUsual(one) && hasWords(one.words));
  return { text, usual: all.find(isUsual)?.look, all, others };
}

const isSlanted = ({ look }: Stretch) => Boolean(look && childOf(look, "i"));

const withName = ({ look, words }: Stretch) => ({ name: nameOf(look), words });
const namesIn = ({ all }: Looks) => all.map(withName);

const lettersIn = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

const placesOf = ({ words }: Stretch, text: string) =>
  isNumberAlone(words)
    ? []
    : Array.from(text.matchAll(wholeWords(words.trim())), ({ index }) => ({
        start: index,
        end: index + words.trim().length,
      }));

/** To be called before the wording of some paragraphs changes, and its answer after that. */
export function watchLooks(parts: readonly Document[], willChange: (text: string) => boolean) {
  const paragraphsOf = () => parts.flatMap((part) => elementsIn(part, "p"));
  const all = new Set(paragraphsOf());
  const before = new Map(
    [...all].filter((one) => willChange(textOfParagraph(one))).map((one) => [one, looksIn(one)]),
  );
  return (tracking: Tracking | null, wordings: readonly string[]) => {
    const now = new Map(
      paragraphsOf()
        .filter((one) => before.has(one) || !all.has(one))
        .map((one) => [one, textOf(piecesAndBreaksOf(one))]),
    );
    const changed = [...now].filter(([paragraph, text]) => before.get(paragraph)?.text !== text);
    // With their sentence they may stand in another paragraph.
    const left = [...before]
      .filter(([paragraph, { text }]) => now.get(paragraph) !== text)
      .flatMap(([paragraph, { others }]) =>
        others.filter((one) => isSlanted(one) && !placesOf(one, now.get(paragraph) ?? "").length),
      );
    for (const [paragraph, text] of changed) {
      const own = before.get(paragraph);
      const kept = own?.others.length ? keptLooks(own, text) : [];
      const now = own?.others.length ? namesIn(looksIn(paragraph)) : [];
      // A term that is bold where it is defined is not so in a new sentence, nor last quarter's figure behind this one's.
      const isAlways = (one: Stretch) => {
        const known = placesOf(one, own?.text ?? "").length;
        const isSame = known === own?.others.filter(({ words }) => words.trim() === one.words.trim()).length;
        const isLeft = () => own && isHandedOn(withName(one), namesIn(own), now);
        return isSame && (isSlanted(one) || (placesOf(one, text).length <= known && !isLeft()));
      };
      const isNew = (one: Stretch) => !own || !placesOf(one, own.text).length;
      const isKept = (place: { start: number; end: number }) =>
        kept.some(({ start, end }) => start <= place.start && place.end <= end);
      const named = [...(own?.others.filter(isAlways) ?? []), ...left.filter(isNew)].flatMap((one) =>
        placesOf(one, text)
          .filter((place) => !isKept(place))
          .map((place) => ({ ...place, look: one.look, of: one })),
      );
      const placed = [...kept, ...named];
      for (const { start, end, look } of placed) dress(paragraph, { start, end, look, tracking });
      if (!own) continue;
      // Of a price that was "€ 500" the "€" may stay.
      const isFound = (one: Stretch) =>
        named.some(({ of }) => of === one) ||
        lettersIn(one.words) ===
          lettersIn(kept.map(({ start, end, of }) => (of === one ? text.slice(start, end) : "")).join(""));
      const lost = new Set(own.others.filter((one) => !isFound(one)).map(({ look }) => nameOf(look)));
      const known = new Set(own.others.map(({ look }) => nameOf(look)).filter((name) => !lost.has(name)));
      let last = 0;
      for (const { start, end } of [...placed, { start: text.length, end: text.length }].sort(byStart)) {
        dress(paragraph, { start: last, end: start, look: own.usual, tracking, only: known });
        last = Math.max(last, end);
      }
    }
    const marked = wordings.filter((text) => text.includes(END));
    for (const [paragraph, text] of changed)
      if (text.includes(END)) {
        for (const wording of marked) leaveOthersPlain(paragraph, wording, tracking);
        setTitles(paragraph, tracking);
      }
  };
}

/** Of the words that stay. */
function keptLooks({ text: before, all }: Looks, after: string) {
  return stretchesInBoth(before, after).flatMap(({ from, to, length }) =>
    all.flatMap((of) => {
      const start = Math.max(from, of.start);
      const end = Math.min(from + length, of.start + of.words.length);
      if (start >= end) return [];
      return [{ start: start + to - from, end: end + to - from, look: of.look, of }];
    }),
  );
}

/** Letters that no text has, nor a font of icons, stand around words with a look of their own until these are in the file. */
const [START, END] = ["\u{10E000}", "\u{10E001}"];
const RAISED = "\u{10E002}";
const LOWERED = "\u{10E003}";
const BOLD = "\u{10E004}";
/** A colour is named by six of these in a row, one for each hexadecimal digit. */
const DIGITS = Array.from({ length: 16 }, (_, digit) => String.fromCodePoint(0x10e0f0 + digit));
const ANY_DIGIT = `[${DIGITS[0]}-${DIGITS[15]}]`;
const ANY_START = `(?:[${START}${RAISED}${LOWERED}${BOLD}]|${ANY_DIGIT}{6})`;
/** As in a new text. */
const TAGS = new Map([
  ["sup", RAISED],
  ["sub", LOWERED],
  ["b", BOLD],
  ["strong", BOLD],
  ["i", START],
  ["em", START],
]);
const TAGGED = /(<(sup|sub|b|strong|i|em|span|font)(?:\s[^<>]*)?>)([^<>]+)<\/\2>/gi;
/** Words may be both bold and in italics: the inner look comes first. */
const MARKED = new RegExp(`(${ANY_START})([^${START}-${BOLD}${DIGITS[0]}-${DIGITS[15]}]*)${END}`, "gu");

function startsOfTag(tag: string, name: string): string[] {
  const start = tag.length === name.length + 2 && TAGS.get(name.toLowerCase());
  if (start) return [start];
  const { colour = "", bold } = lookOfTag(tag) ?? {};
  const digits = colour.replace(/./g, (digit) => DIGITS[Number.parseInt(digit, 16)] ?? "");
  return [digits, bold ? BOLD : ""].filter(Boolean);
}

/** Where the file itself has such a tag, it stays. One may stand within another. */
function withoutTags(phrase: string, text: string): string {
  if (phrase.search(TAGGED) >= 0) return text;
  const rest = text.replace(TAGGED, (all, tag, name, words) => {
    const starts = startsOfTag(tag, name);
    // A line end parts paragraphs.
    return starts.length
      ? words.replace(/.+/g, (line: string) => `${starts.join("")}${line}${END.repeat(starts.length)}`)
      : all;
  });
  return rest === text ? text : withoutTags(phrase, rest);
}

/** As in a new text, `*22*` is in italics. Where the file itself has asterisks, they stay. */
export const partTitles = (changes: Readonly<Record<string, string>>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(changes).map(([phrase, wording]) => {
      const text = withoutTags(phrase, wording);
      const set = (words: string, look: "em" | "strong") => `${TAGS.get(look)}${words}${END}`;
      const lines = () => text.split("\n").map((line) => withEmphasis(line, set));
      return [phrase, phrase.includes("*") ? text : lines().join("\n")];
    }),
  );

/** A chart knows no looks for some of its words. */
export function leaveAsterisks(parts: readonly Document[]): void {
  for (const piece of parts.flatMap((part) => elementsIn(part, "t")))
    while (piece.textContent && piece.textContent.search(MARKED) >= 0)
      piece.textContent = piece.textContent.replace(MARKED, (_, start, words) =>
        start === START ? `*${words}*` : words,
      );
}

/** Whoever marks a part of some words in italics wants the others plain, such as the page behind a title. */
function leaveOthersPlain(paragraph: Element, wording: string, tracking: Tracking | null): void {
  const at = textOf(piecesAndBreaksOf(paragraph)).indexOf(wording);
  if (at < 0) return;
  for (const { index, 0: all, 1: start = "" } of [...wording.matchAll(MARKED)].reverse()) {
    const names = SETTINGS[start];
    const hasLook = (run: Element) => isOn(childOf(childOf(run, "rPr") ?? run, names?.[0] ?? ""));
    // A motto may be in italics as a whole. Each marked word cuts the runs anew.
    const isMotto = piecesAndBreaksOf(paragraph).every(
      (one) => !hasWords(textOfPiece(one)) || hasLook(one.parentNode as Element),
    );
    if (!names || isMotto) continue;
    const end = index + all.length;
    const behind = runsAt(paragraph, at + end, wording.length - end);
    const before = runsAt(paragraph, at, index);
    for (const runs of [behind, before.reverse()]) {
      const next = runs.findIndex((run) => !hasLook(run));
      for (const run of next < 0 ? runs : runs.slice(0, next))
        changeLook(run, tracking, (look) => remove(...names.flatMap((name) => childOf(look, name) ?? [])));
    }
  }
}

function setTitles(paragraph: Element, tracking: Tracking | null): void {
  const text = textOf(piecesAndBreaksOf(paragraph));
  for (const { index, 1: start = "", 2: words = "" } of [...text.matchAll(MARKED)].reverse()) {
    const first = index + start.length;
    for (const run of runsAt(paragraph, first + words.length, END.length)) takeOut(run);
    for (const run of runsAt(paragraph, first, words.length)) setLook(run, start, tracking);
    for (const run of runsAt(paragraph, index, start.length)) takeOut(run);
  }
  // The outer look of words with two.
  if (textOf(piecesAndBreaksOf(paragraph)).length < text.length) setTitles(paragraph, tracking);
}

const SETTINGS: Readonly<Record<string, readonly string[]>> = { [START]: ["i", "iCs"], [BOLD]: ["b", "bCs"] };
const SMALL: Readonly<Record<string, string>> = { [RAISED]: "superscript", [LOWERED]: "subscript" };

function setLook(run: Element, start: string, tracking: Tracking | null): void {
  const small = SMALL[start];
  const names = SETTINGS[start] ?? [small ? "vertAlign" : "color"];
  const own = childOf(run, "rPr");
  if (SETTINGS[start] && own && isOn(childOf(own, names[0] ?? ""))) return;
  const colour = start.replace(/./gu, (sign) => DIGITS.indexOf(sign).toString(16).toUpperCase());
  changeLook(run, tracking, (look) => {
    remove(...childrenOf(look).filter(({ localName }) => names.includes(localName ?? "")));
    const last = ORDER.w?.indexOf(names.at(-1) ?? "") ?? 0;
    const isBefore = ({ localName }: Element) => ORDER.w?.slice(0, last).includes(localName ?? "");
    const next = childrenOf(look).find((one) => !isBefore(one)) ?? null;
    for (const name of names) {
      const one = look.insertBefore(elementLike(run, name), next) as Element;
      if (!SETTINGS[start]) one.setAttribute("w:val", small ?? colour);
    }
  });
}

function changeLook(run: Element, tracking: Tracking | null, change: (look: Element) => void): void {
  const look = childOf(run, "rPr") ?? (run.insertBefore(elementLike(run, "rPr"), run.firstChild) as Element);
  const former = look.cloneNode(true);
  change(look);
  // Word calls a file damaged that has two of these in one place.
  if (tracking && !isOwn(run, "ins", tracking) && !childOf(look, "rPrChange"))
    look.appendChild(markLike(run, "rPrChange", tracking)).appendChild(former);
}

const byStart = (one: { start: number }, other: { start: number }) => one.start - other.start;

interface Dress {
  readonly start: number;
  readonly end: number;
  readonly look: Look;
  readonly tracking: Tracking | null;
  /** Those that have one of these looks now. */
  readonly only?: ReadonlySet<string>;
}

/** What stood there before keeps its look: a tracked change would have to tell of another one. */
function dress(paragraph: Element, { start, end, look, tracking, only }: Dress): void {
  const isOther = (piece: Element) => {
    const name = nameOf(lookOf(piece));
    return isFree(piece) && name !== nameOf(look) && (!only || only.has(name));
  };
  let last = 0;
  for (const piece of piecesAndBreaksOf(paragraph)) {
    const length = textOfPiece(piece).length;
    const [from, to] = [Math.max(0, start - last), Math.min(length, end - last)];
    last += length;
    if (from >= to || !isOther(piece)) continue;
    if (tracking && !isOwn(piece.parentNode as Element, "ins", tracking)) continue;
    const run = runWith(piece, from, to);
    remove(...childrenOf(run).filter(({ localName }) => localName === "rPr"));
    if (look) run.insertBefore(look.cloneNode(true), run.firstChild);
  }
}
