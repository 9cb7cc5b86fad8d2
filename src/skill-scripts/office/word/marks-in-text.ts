/*
 * A footnote vouches for its sentence, and a comment speaks of its words. Where several sentences are written anew as one
 * phrase, these marks would stand by chance behind another one.
 */
import type { Element, Node } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import {
  type ChangesOf,
  type Difference,
  differences,
  unitsAt,
  wholeWords,
} from "../templates/differences.ts";
import {
  childrenOf,
  linesOfParagraph,
  nearest,
  paragraphsIn,
  piecesAndBreaksOf,
  textOfParagraph,
  textOfPiece,
} from "../templates/paragraphs.ts";
import { type Sentence, sentencesOf, type Twin, twinsOf } from "../templates/same-sentences.ts";
import { markRemoved, type Tracking } from "../templates/tracked-changes.ts";
import { GONE, MAIN } from "./clause-numbers.ts";
import { watchNamedNotes } from "./named-notes.ts";
import { dropComments } from "./notes.ts";

const NOTES = ["footnoteReference", "endnoteReference"];
const COMMENTS = ["commentRangeStart", "commentRangeEnd"];
export const MARKS = [...NOTES, ...COMMENTS];

export interface Mark {
  readonly element: Element;
  readonly at: number;
}

export const hasWords = (text: string) => /[\p{L}\p{N}]/u.test(text);
export const isNote = ({ localName }: Element) => NOTES.includes(localName ?? "");
const MAX_WORDS = 60;

/** With a letter that no text has in the place of each note. */
export const withNotes = (text: string, marks: readonly Mark[]): string =>
  marks
    .filter(({ element }) => isNote(element))
    .reduceRight((whole, { at }) => `${whole.slice(0, at)}\u{10FFFD}${whole.slice(at)}`, text);

/** With their places in the paragraph's text. */
export function marksIn(paragraph: Element): Mark[] {
  if (!MARKS.some((name) => elementsIn(paragraph, name).length)) return [];
  const pieces = new Set(piecesAndBreaksOf(paragraph));
  const marks: Mark[] = [];
  let at = 0;
  for (const element of elementsIn(paragraph, "*"))
    if (pieces.has(element)) at += textOfPiece(element).length;
    else if (MARKS.includes(element.localName ?? "") && !nearest(element, GONE)) marks.push({ element, at });
  return marks;
}

interface Watched {
  readonly changesOf: ChangesOf;
  /** To be called after the change. */
  release(tracking: Tracking | null): void;
}

/** To be called before the wording of a Word paragraph changes. Marks that may miss their place are added to `unsure`. */
export function watchMarks(paragraph: Element, kept: readonly string[], unsure: Set<Element>): Watched {
  const gone: Element[] = [];
  return {
    changesOf(match, replacement) {
      const plain = differences(match[0], replacement, kept);
      const { 0: phrase, index = 0, input = "" } = match;
      const after = input.slice(0, index) + replacement + input.slice(index + phrase.length);
      const [all, phraseEnd] = [marksIn(paragraph), index + phrase.length];
      const marks = all.filter(({ at }) => at > index && at <= phraseEnd);
      // They have only a full stop between them and the phrase, which may end with another sentence now.
      const next = all.filter(
        ({ element, at }) => isNote(element) && at > phraseEnd && !hasWords(input.slice(phraseEnd, at)),
      );
      if (!plain.length || !(marks.length || next.length) || !after.trim()) return plain;
      const byItself = (at: number) => placeAfter(plain, at - index, index);
      const places = new Places(input, after, all, byItself);
      for (const mark of next) {
        const { place, isGuess } = places.of(mark, all);
        if (isGuess || place !== byItself(mark.at)) unsure.add(mark.element);
      }
      const found = marks.map((mark) => ({ mark, ...places.of(mark, all) }));
      let last = 0;
      const cuts = found.flatMap(({ mark, place, isGuess }, count) => {
        if (place === null) {
          gone.push(mark.element);
          return [];
        }
        // One whose place is a guess pushes no other away from its own.
        const later = isGuess
          ? found.slice(count + 1).flatMap((one) => (one.isGuess ? [] : (one.place ?? [])))
          : [];
        const within = Math.max(
          last,
          Math.min(place - index, replacement.length, ...later.map((one) => one - index)),
        );
        if (isGuess || within !== place - index) unsure.add(mark.element);
        last = within;
        return { behind: mark.element, at: mark.at - index, place: within };
      });
      if (cuts.every(({ at, place }) => placeAfter(plain, at, index) === place + index)) return plain;
      return [...cuts, { behind: undefined, at: phrase.length, place: replacement.length }].flatMap(
        ({ at, place }, count) => {
          const { behind, ...from } = cuts[count - 1] ?? { behind: undefined, at: 0, place: 0 };
          return differences(phrase.slice(from.at, at), replacement.slice(from.place, place), kept).map(
            (one) => ({
              ...one,
              at: one.at + from.at,
              ...(behind && !one.at && !one.removed && { behind }),
            }),
          );
        },
      );
    },
    release(tracking) {
      for (const mark of gone) takeOutNote(mark, tracking);
    },
  };
}

/** Where a mark at this place of the phrase comes to stand by itself. Null within what is written anew. */
function placeAfter(changes: readonly Difference[], at: number, start: number): number | null {
  let place = start + at;
  for (const { at: from, removed, added } of changes) {
    const to = from + removed.length;
    if (from < at && at < to) return null;
    if (from < at || (from === at && !removed && at > 0)) place += added.length - removed.length;
  }
  return place;
}

interface Found {
  /** Null when its sentence is gone. */
  readonly place: number | null;
  readonly isGuess: boolean;
}

/** Where marks come to stand in a new wording. That a note still vouches for what stands before it, only a reader can tell. */
export class Places {
  readonly #before: string;
  readonly #after: string;
  readonly #old: readonly Sentence[];
  readonly #twins: readonly (Twin | null)[];
  readonly #byItself: (at: number) => number | null;

  constructor(
    before: string,
    after: string,
    marks: readonly Mark[],
    byItself: (at: number) => number | null = () => null,
  ) {
    [this.#before, this.#after, this.#byItself] = [before, after, byItself];
    const texts = [withNotes(before, marks), after];
    this.#old = sentencesOf(before, texts);
    this.#twins = twinsOf(this.#old, sentencesOf(after, texts));
  }

  of(mark: Mark, all: readonly Mark[]): Found {
    if (isNote(mark.element)) return this.#ofNote(mark.at, all);
    const id = mark.element.getAttribute("w:id");
    const [start, end] = COMMENTS.map((name) =>
      all.find(({ element }) => element.localName === name && element.getAttribute("w:id") === id),
    );
    const { isGuess, ...range } = this.#rangeOf(start?.at ?? 0, end?.at ?? this.#before.length);
    return { place: mark === start ? range.start : range.end, isGuess };
  }

  /** Whether the words that are left of the note's sentence stand in their old order, and have neither left nor joined others. */
  isInOrder(at: number): boolean {
    const own = this.#twins[this.#indexOf(at)];
    if (!own) return true;
    // Several may have become one.
    const together = this.#old.flatMap((old, index) => {
      const fresh = this.#twins[index]?.sentence;
      return fresh && fresh.start < own.sentence.end && fresh.end > own.sentence.start ? { old, fresh } : [];
    });
    const start = Math.min(...together.map(({ fresh }) => fresh.start));
    const end = Math.max(...together.map(({ fresh }) => fresh.end));
    const after = wordsOnce(this.#after);
    const isExchanged = ([word, from]: [string, number]) => {
      const to = after.get(word);
      const wasThere = together.some(({ old }) => old.start <= from && from < old.end);
      return to !== undefined && wasThere !== (start <= to && to < end);
    };
    const words = wordsOnce(this.#after.slice(start, end));
    const places = [...wordsOnce(together.map(({ old }) => old.text).join("\n")).keys()].flatMap(
      (word) => words.get(word) ?? [],
    );
    return (
      own.isCertain &&
      places.every((place, index) => place > (places[index - 1] ?? -1)) &&
      ![...wordsOnce(this.#before)].some(isExchanged)
    );
  }

  /** The new wording of the sentence that begins there, which may have been parted. */
  wordingOf(start: number): Sentence | null {
    const fresh = this.#twins[this.#old.findIndex((one) => one.start === start)]?.sentence;
    return fresh ? { ...fresh, text: this.#after.slice(fresh.start, fresh.end) } : null;
  }

  /** Of the sentence that a note there belongs to. */
  #indexOf(at: number): number {
    return this.#old.findLastIndex(({ start }) => start < at);
  }

  #ofNote(at: number, all: readonly Mark[]): Found {
    const index = this.#indexOf(at);
    const [old, twin] = [this.#old[index], this.#twins[index]];
    if (!old || !twin) return { place: null, isGuess: false };
    const { sentence, isCertain, isAlone } = twin;
    const isAtEnd = !hasWords(this.#before.slice(at, old.end));
    const isOfWhole = isAtEnd && isAlone;
    const beside = this.#behindSameWords(old, at, sentence);
    const others = all.flatMap((one) =>
      isNote(one.element) && one.at > old.start && one.at < at
        ? (this.#behindSameWords(old, one.at, sentence) ?? [])
        : [],
    );
    // Its words stand before those of another note now.
    const isOvertaken = others.some((one) => !hasWords(this.#after.slice(one, beside ?? sentence.end)));
    if (beside !== null && (!isOfWhole || isOvertaken)) return { place: beside, isGuess: !isCertain };
    const place = this.#byItself(at);
    const isIn = place !== null && sentence.start < place && place <= sentence.end;
    const isClear = isCertain && !isOvertaken;
    if (isIn && !(isOfWhole && hasWords(this.#after.slice(place, sentence.end))))
      return { place, isGuess: !isClear };
    const mark = this.#before.slice(at, old.end);
    const text = this.#after.slice(sentence.start, sentence.end);
    const closing = !isAtEnd || text.endsWith(mark) ? mark : (/\p{P}$/u.exec(text)?.[0] ?? "");
    return { place: sentence.end - (isAtEnd ? closing.length : 0), isGuess: !(isClear && isOfWhole) };
  }

  /** Behind the last words before a place, as many as it takes to stand once in either sentence. */
  #behindSameWords(old: Sentence, at: number, { start, end }: Twin["sentence"]): number | null {
    const lead = this.#before.slice(old.start, at);
    const [marks = ""] = /[^\p{L}\p{M}\p{N}]*$/u.exec(lead) ?? [];
    const text = lead.slice(0, lead.length - marks.length);
    for (const { index } of [...text.matchAll(/(?<![\p{L}\p{M}\p{N}])[\p{L}\p{N}]/gu)].reverse()) {
      const words = wholeWords(text.slice(index));
      const [first, second] = this.#after.slice(start, end).matchAll(words);
      if (!first) return null;
      if (second || [...old.text.matchAll(words)].length > 1) continue;
      const place = start + first.index + first[0].length;
      const isOther = [...marks].findIndex((mark, index) => this.#after[place + index] !== mark);
      return place + (isOther < 0 ? marks.length : isOther);
    }
    return null;
  }

  #rangeOf(from: number, to: number): { start: number; end: number; isGuess: boolean } {
    const first = this.#twins[this.#old.findIndex(({ end }) => end > from)];
    const last = this.#twins[this.#old.findLastIndex(({ start }) => start < to)];
    const isGuess = !(first?.isCertain && last?.isCertain);
    const [low, high] = [first?.sentence.start ?? 0, last?.sentence.end ?? this.#after.length];
    const words = this.#before.slice(from, to);
    const places = hasWords(words) ? [...this.#after.matchAll(wholeWords(words))] : [];
    const [same, other] = places.filter(({ index }) => isGuess || (index >= low && index < high));
    if (same && !other) return { start: same.index, end: same.index + words.length, isGuess: false };
    const [start, end] = [this.#byItself(from), this.#byItself(to)];
    const isIn = start !== null && end !== null && start >= low && end <= high;
    if (isIn && hasWords(this.#after.slice(start, end))) return { start, end, isGuess };
    // Without its sentence it has no words any more.
    return first && last
      ? { start: low, end: high, isGuess }
      : { start: start ?? 0, end: start ?? 0, isGuess };
  }
}

/** The words that stand there once, with their places. Which of several is which, nothing tells. */
function wordsOnce(text: string): Map<string, number> {
  const [places, several] = [new Map<string, number>(), new Set<string>()];
  for (const { text: word, start } of unitsAt(0, text.toLowerCase()))
    if (places.has(word)) several.add(word);
    else if (hasWords(word)) places.set(word, start);
  for (const word of several) places.delete(word);
  return places;
}

/** As a clause's notes go with it. */
function takeOutNote(mark: Element, tracking: Tracking | null): void {
  const run = mark.parentNode as Element;
  const isApart = childrenOf(run).every((one) => one === mark || one.localName === "rPr");
  if (tracking && isApart) markRemoved(run, tracking);
  else if (!tracking) remove(isApart ? run : mark);
}

/** A footnote goes with its clause. */
export function isInFile(element: Element): boolean {
  let top: Node = element;
  while (top.parentNode) top = top.parentNode;
  return top === element.ownerDocument;
}

const HINT =
  'Words of these sentences have changed places or are gone. See whether each note still stands behind what it vouches for. Where one does not, write its mark, as the extracted text of the old file shows it, behind its words in the new wording, such as "3 in June[^2]", and run it again from the old file.';

const KINDS = { footnotes: "footnoteReference", endnotes: "endnoteReference", comments: "commentRangeStart" };

async function marksOf(file: OfficePackage) {
  const marks: { readonly mark: Element; readonly text: string; readonly note: Element | undefined }[] = [];
  for (const [kind, name] of file.has(MAIN) ? Object.entries(KINDS) : []) {
    const part = `word/${kind}.xml`;
    const all = file.has(part) ? elementsIn(await file.part(part), kind.slice(0, -1)) : [];
    const notes = new Map(all.map((one) => [one.getAttribute("w:id"), one]));
    for (const mark of elementsIn(await file.part(MAIN), name)) {
      const note = notes.get(mark.getAttribute("w:id"));
      if (!nearest(mark, GONE)) marks.push({ mark, text: note ? textWithin(note) : "", note });
    }
  }
  return marks;
}

/** To be called before a change, and its answer after that, for the agent to see what became of the marks. */
export async function nameMarksAfter(file: OfficePackage) {
  const marks = await marksOf(file);
  const putNamed = await watchNamedNotes(file);
  return async (unsure: ReadonlySet<Element>, tracking: Tracking | null) => {
    const named = await putNamed(tracking);
    // An empty one at the foot of the page would still have its number.
    for (const { mark, text, note } of marks)
      if (isNote(mark) && text && note && !textWithin(note)) takeOutNote(mark, tracking);
    const isGone = (mark: Element) => !isInFile(mark) || nearest(mark, GONE) !== null;
    const notes = marks.filter(({ mark }) => isNote(mark));
    const known = new Set(marks.map(({ mark }) => mark));
    const writtenAgain = (await marksOf(file)).flatMap(({ mark, text }) =>
      isNote(mark) && !known.has(mark) ? text : [],
    );
    const notesTakenOut = notes
      .filter(({ mark }) => isGone(mark))
      .map(({ text }) => text)
      .filter((text) => {
        const index = writtenAgain.indexOf(text);
        if (index >= 0) writtenAgain.splice(index, 1);
        return index < 0;
      });
    // A final text has none on purpose.
    const comments = marks.filter(
      ({ mark, note }) => !isNote(mark) && isGone(mark) && note && isInFile(note),
    );
    const commentsTakenOut = comments.map(({ text }) => text);
    await dropComments(
      file,
      comments.flatMap(({ note }) => note ?? []),
    );
    // As they follow each other now, so that they read as the text does.
    const toCheck = (await marksOf(file)).flatMap(({ mark, text }) =>
      isNote(mark) && unsure.has(mark) && !named.has(mark) ? { note: text, behind: wordsBefore(mark) } : [],
    );
    const ids = new Set([...unsure].filter((one) => !isNote(one)).map((one) => one.getAttribute("w:id")));
    const commentsToCheck = marks
      .filter(({ mark }) => !isNote(mark) && ids.has(mark.getAttribute("w:id")) && isInFile(mark))
      .map(({ mark, text }) => ({ comment: text, on: wordsOfComment(mark) }));
    return {
      ...(notesTakenOut.length > 0 && { notesTakenOut }),
      ...(commentsTakenOut.length > 0 && { commentsTakenOut }),
      ...(toCheck.length > 0 && { notesToCheck: { hint: HINT, notes: toCheck } }),
      ...(commentsToCheck.length > 0 && { commentsToCheck }),
    };
  };
}

const textWithin = (note: Element) => paragraphsIn(note).map(textOfParagraph).join("\n").trim();

/** Those of its sentence behind the note before, which alone it may vouch for. */
function wordsBefore(mark: Element): string {
  const paragraph = nearest(mark, ["p"]);
  if (!paragraph) return "";
  const [text, marks] = [linesOfParagraph(paragraph), marksIn(paragraph)];
  const at = marks.find(({ element }) => element === mark)?.at ?? 0;
  const starts = [
    ...sentencesOf(text, [withNotes(text, marks)]).map(({ start }) => start),
    ...marks.flatMap((one) => (isNote(one.element) ? one.at : [])),
  ];
  const start = Math.max(0, ...starts.filter((one) => one < at && hasWords(text.slice(one, at))));
  return text.slice(start, at).trim();
}

function wordsOfComment(start: Element): string {
  const paragraph = nearest(start, ["p"]);
  if (!paragraph) return "";
  const marks = marksIn(paragraph);
  const [from, to] = COMMENTS.map((name) =>
    marks.find(
      ({ element }) =>
        element.localName === name && element.getAttribute("w:id") === start.getAttribute("w:id"),
    ),
  );
  const text = linesOfParagraph(paragraph);
  return text.slice(from?.at ?? 0, to?.at).slice(0, MAX_WORDS);
}
