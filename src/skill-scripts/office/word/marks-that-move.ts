/*
 * Where two sentences change places, each phrase seems to be a new wording of the other, and a footnote would vouch for the
 * wrong claim. So all phrases of a call are looked at together, and the marks of a sentence go where its words come in, as
 * do references that Word counts, such as "see note 4".
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, remove } from "../office-package.ts";
import { LEAST_KEPT_LETTERS, unitsOf, wholeWords } from "../templates/differences.ts";
import { childrenOf, linesOfParagraph, nearest } from "../templates/paragraphs.ts";
import { type Sentence, sentencesOf } from "../templates/same-sentences.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import { withCode } from "./changed-fields.ts";
import { GONE } from "./clause-numbers.ts";
import {
  elementsOfField,
  type Field,
  heldIn,
  isControl,
  isFormula,
  leftBehind,
  startOf,
  textOfField,
} from "./fields.ts";
import { putBack, takeAway, type Waiting, withBookmarks } from "./marks-apart.ts";
import { hasWords, isNote, MARKS, type Mark, marksIn, Places, withNotes } from "./marks-in-text.ts";

/** A phrase in its place, with its new wording. */
export interface Edit {
  readonly at: number;
  readonly old: string;
  readonly fresh: string;
}

interface Placed extends Edit {
  readonly paragraph: Element;
  /** Where the new wording begins and ends in the new text of the paragraph. */
  readonly start: number;
  readonly end: number;
}

interface Part {
  readonly paragraph: Element;
  readonly sentence: Sentence;
  readonly words: ReadonlySet<string>;
}

interface Reference {
  readonly field: Field;
  readonly at: number;
}

interface Old extends Part {
  readonly marks: readonly Mark[];
  readonly references: readonly Reference[];
  /** The new sentences in its place. */
  readonly home: readonly Part[];
  /** In the same paragraph, with all sentences that it was parted into. */
  readonly wording: Sentence | null;
  /** Whether a reader has to see its notes, when it stays. */
  readonly isTurned: boolean;
}

interface Move {
  readonly old: Old;
  readonly to: Part;
}

const FIELDS = ["fldChar", "fldSimple"];

/** A letter that no text has, nor a font of icons, holds the place of each mark until the words stand there. */
const FIRST_PLACE = 0x10_0000;
const PLACE = /[\u{100000}-\u{10BFFF}]/u;

const wordsOf = (text: string) =>
  new Set(unitsOf(text.toLowerCase()).filter((unit) => /[\p{L}\p{N}]/u.test(unit)));
const lettersOf = (words: Iterable<string>) => [...words].join("").length;
const lettersShared = (one: Part, other: Part) =>
  lettersOf([...one.words].filter((word) => other.words.has(word)));
/** 1 for the same words. */
const likeness = (one: Part, other: Part) =>
  lettersShared(one, other) / Math.max(1, lettersOf(one.words), lettersOf(other.words));
const NEARLY_THE_SAME = 0.5;

const partsOf = (paragraph: Element, text: string, texts: readonly string[]): Part[] =>
  sentencesOf(text, texts).map((sentence) => ({ paragraph, sentence, words: wordsOf(sentence.text) }));

function sentencesAround(paragraph: Element, edits: readonly Edit[]) {
  if (!edits.length) return { placed: [], fresh: [], old: [] };
  const before = linesOfParagraph(paragraph);
  let [after, last] = ["", 0];
  const placed = edits.map((edit): Placed => {
    after += before.slice(last, edit.at);
    last = edit.at + edit.old.length;
    const start = after.length;
    after += edit.fresh;
    return { ...edit, paragraph, start, end: after.length };
  });
  after += before.slice(last);
  const marks = marksIn(paragraph);
  const texts = [withNotes(before, marks), after];
  const fresh = partsOf(paragraph, after, texts).filter(({ sentence }) =>
    placed.some(({ start, end }) => sentence.start < end && sentence.end > start),
  );
  const all = partsOf(paragraph, before, texts);
  const ownerOf = ({ element, at }: Mark) =>
    element.localName === "commentRangeStart"
      ? all.find(({ sentence }) => sentence.end > at)
      : all.findLast(({ sentence }) => sentence.start < at);
  const places = new Places(before, after, marks);
  const references = heldIn(paragraph)
    .filter((field) => textOfField(field) && !nearest(field.mark, GONE))
    .map((field) => ({ field, at: startOf(field)[1] }));
  const old = all.flatMap((part): Old[] => {
    const { start, end } = part.sentence;
    const edits = placed.filter((edit) => edit.at < end && edit.at + edit.old.length > start);
    const [head, tail] = [edits[0], edits.at(-1)];
    if (!head || !tail) return [];
    const from = head.start - Math.max(0, head.at - start);
    const to = tail.end + Math.max(0, end - tail.at - tail.old.length);
    const home = fresh.filter(({ sentence }) => sentence.start < to && sentence.end > from);
    const own = marks.filter((mark) => ownerOf(mark) === part);
    return [
      {
        ...{ ...part, home },
        marks: own,
        wording: places.wordingOf(start),
        isTurned: !areInOrder(own, places),
        references: references.filter(({ at }) => at >= start && at < end),
      },
    ];
  });
  return { placed, fresh, old };
}

function most<T>(all: readonly T[], worthOf: (one: T) => number): T | null {
  const worths = all.map(worthOf);
  const highest = Math.max(0, ...worths);
  const place = worths.indexOf(highest);
  return highest > 0 && worths.lastIndexOf(highest) === place ? (all[place] ?? null) : null;
}

/** Of sentences with marks. Where few words hint at another place, the marks stay, and are `unsure`. */
function movesAmong(all: readonly Old[], fresh: readonly Part[], unsure: Set<Element>): Move[] {
  const pairs = all.flatMap((old): Move[] => {
    const to = old.marks.length || old.references.length ? most(fresh, (one) => likeness(old, one)) : null;
    if (!to || most(all, (one) => likeness(one, to)) !== old) return [];
    // One that is written anew in its place is the same, in whatever words.
    const isInPlace =
      old.home.length === 1 && all.every(({ home }) => home.includes(to) === (home === old.home));
    if (likeness(old, to) >= NEARLY_THE_SAME || (isInPlace && haveNotesCrossed({ old, to })))
      return [{ old, to }];
    const atHome = Math.max(0, ...old.home.map((one) => lettersShared(old, one)));
    if (!old.home.includes(to) && lettersShared(old, to) >= LEAST_KEPT_LETTERS + atHome)
      for (const { element } of old.marks) unsure.add(element);
    return [];
  });
  // Those of one phrase that keep their order find their places by themselves.
  const isOvertaking = ({ old, to }: Move) =>
    pairs.some(
      (one) =>
        one.old.paragraph === old.paragraph &&
        one.old.home.includes(one.to) &&
        one.old.sentence.start < old.sentence.start &&
        one.to.sentence.start > to.sentence.start,
    );
  return pairs.filter(
    (pair) => !pair.old.home.includes(pair.to) || isOvertaking(pair) || haveNotesCrossed(pair),
  );
}

const areInOrder = (marks: readonly Mark[], places: Places) =>
  marks.every(({ element, at }) => !isNote(element) || places.isInOrder(at));

const marksOf = ({ marks, sentence }: Old): Mark[] =>
  marks.map(({ element, at }) => ({ element, at: at - sentence.start }));

/** As in "Jos¹ and Kaduna²", which becomes "Kaduna² and Jos¹". */
function haveNotesCrossed({ old, to }: Move): boolean {
  const notes = marksOf(old).filter(({ element }) => isNote(element));
  if (notes.length < 2) return false;
  const places = new Places(old.sentence.text, to.sentence.text, notes);
  const certain = notes.map((mark) => places.of(mark, notes)).filter(({ isGuess }) => !isGuess);
  return certain.some(({ place }, index) => (place ?? 0) < (certain[index - 1]?.place ?? 0));
}

/** Holds a place in a new wording. */
interface Letter {
  readonly at: number;
  readonly letter: string;
  /** Of the words in whose place it stands. */
  readonly length?: number;
}

interface Options {
  /** They take their marks along themselves. */
  readonly moving: ReadonlyMap<Element, unknown>;
  readonly unsure: Set<Element>;
  readonly tracking: Tracking | null;
}

/** To be called before any wording changes. */
export function moveMarks(
  paragraphs: readonly Element[],
  editsIn: (paragraph: Element) => readonly Edit[],
  { moving, unsure, tracking }: Options,
) {
  const ofWord = paragraphs.filter(({ nodeName }) => nodeName === "w:p");
  const texts = [...new Set(ofWord.map((one) => one.ownerDocument))].filter(
    (text) => text && [...MARKS, ...FIELDS].some((name) => elementsIn(text, name).length),
  );
  const all = ofWord
    .filter((one) => texts.includes(one.ownerDocument))
    .map((one) => sentencesAround(one, editsIn(one)));
  const [old, fresh] = [all.flatMap((one) => one.old), all.flatMap((one) => one.fresh)];
  const placed = all.flatMap((one) => one.placed);
  const letters = new Map<Placed, Letter[]>();
  const waiting: Waiting[] = [];
  const referencesThatMove: { readonly field: Field; readonly edit: Placed; readonly at: number }[] = [];
  const moves = movesAmong(old, fresh, unsure).filter((one) => !moving.has(one.old.paragraph));
  const nameNotes = ({ marks }: Old) => {
    for (const { element } of marks) if (isNote(element)) unsure.add(element);
  };
  for (const one of old)
    if (one.isTurned && !moving.has(one.paragraph) && moves.every((move) => move.old !== one)) nameNotes(one);
  for (const { old: from, to: place } of moves) {
    const { wording } = from;
    const isWithin = wording && wording.start <= place.sentence.start && place.sentence.end <= wording.end;
    const isParted = place.paragraph === from.paragraph && isWithin;
    const to = isParted ? { ...place, sentence: wording } : place;
    for (const { field, at: before } of from.references) {
      if (isFormula(field) || (tracking && isControl(field))) continue;
      const words = textOfField(field);
      const at = to.sentence.start + placeOfWords(words, before - from.sentence.start, from, to);
      const edit = placed.find(
        (one) => one.paragraph === to.paragraph && one.start <= at && at + words.length <= one.end,
      );
      if (edit && at >= to.sentence.start) referencesThatMove.push({ field, edit, at });
    }
    const marks = marksOf(from);
    const places = new Places(from.sentence.text, to.sentence.text, marks);
    if (!areInOrder(marks, places)) nameNotes(from);
    for (const mark of marks) {
      const elements = elementsOf(mark, marks);
      const { place, isGuess } = places.of(mark, marks);
      const at = to.sentence.start + (place ?? 0);
      const edit = placed.find((one) => one.paragraph === to.paragraph && isIn(one, at, to.sentence));
      if (!elements || !edit || isGuess) unsure.add(mark.element);
      if (!elements || !edit) continue;
      const letter = String.fromCodePoint(FIRST_PLACE + waiting.length);
      waiting.push({ elements, skipped: Math.max(0, at - edit.end) });
      const there = { at: Math.min(at, edit.end) - edit.start, letter };
      letters.set(edit, [...(letters.get(edit) ?? []), there]);
    }
  }
  for (const { elements } of waiting) for (const one of elements) takeAway(one, tracking);
  for (const { field, edit, at } of referencesThatMove) {
    const letter = String.fromCodePoint(FIRST_PLACE + waiting.length);
    const there = { at: at - edit.start, letter, length: textOfField(field).length };
    waiting.push({ elements: takeField(field, tracking), skipped: 0 });
    letters.set(edit, [...(letters.get(edit) ?? []), there]);
  }
  return {
    /** With the places of marks. */
    wordingAt(paragraph: Element, at: number): string | undefined {
      const edit = [...letters.keys()].find((one) => one.paragraph === paragraph && one.at === at);
      return (edit && letters.get(edit))
        ?.toSorted((one, other) => one.at - other.at)
        .reduceRight(
          (text, one) => text.slice(0, one.at) + one.letter + text.slice(one.at + (one.length ?? 0)),
          edit?.fresh ?? "",
        );
    },
    /** To be called after the change. */
    release() {
      for (const text of new Set([...letters.keys()].map(({ paragraph }) => paragraph.ownerDocument)))
        for (let piece = text && placeIn(text); piece; piece = text && placeIn(text)) {
          const [letter = ""] = PLACE.exec(piece.textContent ?? "") ?? [];
          const mark = waiting[(letter.codePointAt(0) ?? 0) - FIRST_PLACE];
          putBack(piece, letter, mark, tracking);
        }
    },
  };
}

const placeIn = (text: Document) =>
  elementsIn(text, "t").find(({ textContent }) => PLACE.test(textContent ?? ""));

const isIn = ({ start, end }: Placed, at: number, { start: from, text }: Sentence) =>
  start <= at && (at <= end || (end > from && !hasWords(text.slice(end - from, at - from))));

/** Those that go with the mark. Null for a comment on several sentences, and for a note that shares its run with words. */
function elementsOf({ element }: Mark, marks: readonly Mark[]): Element[] | null {
  const run = element.parentNode as Element;
  if (isNote(element))
    return childrenOf(run).every((one) => one === element || one.localName === "rPr")
      ? withBookmarks(run)
      : null;
  const isSame = (other: Element) => other.getAttribute("w:id") === element.getAttribute("w:id");
  if (marks.filter((one) => !isNote(one.element) && isSame(one.element)).length < 2) return null;
  const text = element.ownerDocument as Document;
  const references =
    element.localName === "commentRangeEnd" ? elementsIn(text, "commentReference").filter(isSame) : [];
  return [element, ...references.map((one) => one.parentNode as Element)];
}

/** Where the words of a reference stand in the new sentence, or -1 if nobody can tell. */
function placeOfWords(words: string, at: number, from: Part, to: Part): number {
  const [before, after] = [from.sentence.text, to.sentence.text];
  if (before === after) return at;
  const places = [...after.matchAll(wholeWords(words))].map(({ index }) => index);
  const [, lead = ""] = /(\S+\s*)$/.exec(before.slice(0, at)) ?? [];
  const likely = places.length > 1 ? places.filter((one) => after.slice(0, one).endsWith(lead)) : places;
  return likely.length === 1 ? (likely[0] ?? -1) : -1;
}

/** Its words stay for now, since a phrase names them. */
function takeField(field: Field, tracking: Tracking | null): Element[] {
  const all = elementsOfField(tracking ? withCode(field) : field);
  const [first] = all;
  const runs = all.flatMap((one) =>
    one.localName === "r" || !field.code.length ? one : elementsIn(one, "r"),
  );
  const left = tracking ? all : field.pieces.map((piece) => piece.parentNode as Element);
  for (const one of left) {
    const copy = one.cloneNode(true) as Element;
    first?.parentNode?.insertBefore(copy, first);
    for (const mark of elementsIn(copy, "fldChar")) leftBehind.add(mark);
  }
  remove(...all);
  return runs.filter((run) => !nearest(run, GONE));
}
