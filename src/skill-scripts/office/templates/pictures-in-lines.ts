/*
 * For whoever reads the extracted text, a picture within a line, such as a signature before its date or a formula of an older program,
 * is a part of that line. So it is a letter of its text while the wording changes, and goes, stays and moves as that does.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { withoutSmallSigns } from "../../../shared/small-signs/index.ts";
import { escapeRegExp, usualLettersOf, withUsualLetters } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { remove } from "../office-package.ts";
import { OLD_PICTURE } from "../word/captions.ts";
import { GONE } from "../word/clause-numbers.ts";
import { answerWith } from "../word/named-formulas.ts";
import { runsWith } from "../word/new-formulas.ts";
import { bare, linesInBoxes, MARKS, picturesIn } from "../word/pictures.ts";
import { giveOwnNumbers } from "./moved-blocks.ts";
import { type InQuestion, namesIn, ownRun, picturesToAsk } from "./named-pictures.ts";
import { linesWithTabs, nearest, paragraphsIn, piecesOf, textBehind } from "./paragraphs.ts";
import { markRemoved, type Tracking } from "./tracked-changes.ts";

/** No text has these, nor a font of icons. Those without a picture only tell a line from others with the same words. */
const [FIRST_WITHOUT, FIRST_LETTER] = [0xf_4000, 0xf_8000];
const WITHOUT_PICTURE = /[\u{F4000}-\u{F7FFF}]/gu;
const LETTER = /[\u{F8000}-\u{FEFFF}]/gu;
const ANY_LETTER = /[\u{F4000}-\u{FEFFF}]/u;

const NUMBERED = /\[Picture \d+\]/g;
const ANY_MARK = new RegExp(`(${NUMBERED.source}|${MARKS.source})`, "g");
const MARKS_BESIDE_WORDS = new RegExp(`(?<=\\S.*)${MARKS.source}|${MARKS.source}(?=.*\\S)`, "g");

const markedAlike = (text: string) => bare(text.replace(MARKS, OLD_PICTURE));
const lettersIn = (text: string): readonly string[] => text.match(LETTER) ?? [];
const hasMark = (text: string) => text.search(ANY_MARK) >= 0;
const hasMarkBesideWords = (line: string) => hasMark(line) && bare(line.replace(ANY_MARK, "")) !== "";

/** Such a phrase means no other line with the same words. */
export const hasPictureInLine = (phrase: string): boolean => ANY_LETTER.test(phrase);

/** Those that a new wording keeps, whatever becomes of the words beside them. */
export const keptPictures = new WeakSet<Element>();

const pictureNotCertain = (phrase: string, inQuestion: readonly InQuestion[]) =>
  refusal(
    "PICTURE_NOT_CERTAIN",
    'Nothing was written. More than one picture may be meant. "inQuestion" has each with its number, its size and the words above and below it. Take one out by its number, { "[Picture 3]": "" }, or write that beside its words, where other pictures have the same: { "D. [Picture 3]": "D. None" }. In a new wording too, the numbers tell which ones stay, and where: { "A. [Picture 1] B. [Picture 2]": "A. [Picture 2] B. None" }.',
    { phrase, inQuestion },
  );

const noSuchPicture = (wording: string) =>
  refusal(
    "FIGURE_NOT_FOUND",
    "Nothing was written. A number in this new wording is that of no picture in the text.",
    { wording },
  );

/** With the marks of pictures, as whoever gave the phrases knows them. */
export const withMarksInAnswer = (work: () => Promise<object>): Promise<object> =>
  answerWith(work, (answer) => answer.replace(LETTER, OLD_PICTURE).replace(WITHOUT_PICTURE, ""));

interface Line {
  readonly paragraph: Element;
  /** What a phrase names of it, with the letters of its pictures. */
  readonly text: string;
}
type Place = readonly Line[];

/** A template may have these words where a picture is to come. */
const isTextOf = (lines: readonly Line[], phrase: string) =>
  lines.some(({ text }) => markedAlike(text).includes(markedAlike(phrase)));

const linesOf = (text: string) => text.split("\n").filter((line) => line.trim());
const textOf = (place: Place) => place.map(({ text }) => text).join("\n");

/** A text in which lines come in that go out elsewhere, with the letters that they have there. */
function withLines(text: string, phrase: string, place: Place): string {
  const named = linesOf(phrase);
  const lines = text.split("\n");
  const start = lines.findIndex((_, at) =>
    named.every((line, index) => markedAlike(lines[at + index] ?? "") === markedAlike(line)),
  );
  return start < 0 ? text : lines.toSpliced(start, named.length, textOf(place)).join("\n");
}

const sameLetters = (one: string, other: string): number => {
  const end = [...one].findIndex((letter, index) => letter !== other[index]);
  return end < 0 ? one.length : end;
};
const backwards = (text: string) => [...text].reverse().join("");

/** Which ones the fewer marks of a new wording mean, by the words between them. Null where other pictures have these too. */
function stayingOf(text: string, letters: readonly string[], between: readonly string[]): string[] | null {
  const old = text.split(new RegExp(letters.join("|"), "u")).map(bare);
  const fresh = between.map(bare);
  // Nothing parts two pictures that stand side by side.
  const wordsBefore = (parts: readonly string[], at: number) =>
    backwards(parts.slice(0, at + 1).findLast(Boolean) ?? "");
  const wordsBehind = (parts: readonly string[], at: number) => parts.slice(at + 1).find(Boolean) ?? "";
  const found = fresh.slice(1).map((_, mark) => {
    const alike = letters.map((_letter, at) =>
      [wordsBefore, wordsBehind].map((words) => sameLetters(words(old, at), words(fresh, mark))),
    );
    return alike.findIndex(([before = 0, behind = 0], at) =>
      alike.every(
        ([otherBefore = 0, otherBehind = 0], other) =>
          other === at ||
          (before >= otherBefore && behind >= otherBehind && before + behind > otherBefore + otherBehind),
      ),
    );
  });
  const isClear = found.every((at, mark) => at > (found[mark - 1] ?? -1));
  return isClear ? found.flatMap((at) => letters[at] ?? []) : null;
}

/** Forms leave room by several blanks, of which a phrase may have one. */
function withBlanksOf(text: string, phrase: string, wording: string): string {
  const [stored, old, fresh] = [text, phrase, wording].map((one) => one.split(/(\s+)/)) as [
    string[],
    string[],
    string[],
  ];
  if (stored.length !== old.length) return wording;
  let [start, end] = [0, 0];
  while (start < old.length && old[start] === fresh[start]) start += 1;
  while (end < Math.min(old.length, fresh.length) - start && old.at(-1 - end) === fresh.at(-1 - end))
    end += 1;
  return [
    ...stored.slice(0, start),
    ...fresh.slice(start, fresh.length - end),
    ...stored.slice(stored.length - end),
  ].join("");
}

export class PicturesInLines {
  readonly #bodies: readonly Element[];
  readonly #paragraphs: readonly Element[];
  readonly #letters: ReadonlyMap<Element, string>;
  readonly #pictures: ReadonlyMap<string, Element>;
  /** Those of the text itself have a number. */
  readonly #names: ReadonlyMap<string, string>;
  readonly #byName: ReadonlyMap<string, string>;
  /** Of those whose letters stand in the text. */
  readonly #runs = new Map<string, Element>();
  readonly #kept = new Set<string>();
  #withoutPicture = 0;

  /** Nothing is looked for where no phrase or wording has a mark. */
  constructor(
    parts: readonly Document[],
    bodies: readonly Element[],
    phrases: Readonly<Record<string, string>>,
  ) {
    const isNamed = Object.entries(phrases).some((one) => one.some(hasMark));
    const all = isNamed ? parts : [];
    this.#bodies = isNamed ? bodies : [];
    this.#paragraphs = all.flatMap(paragraphsIn);
    const pictures = all
      .flatMap((part) => (part.documentElement ? picturesIn(part.documentElement) : []))
      .filter((one) => nearest(one, ["r"]) && !nearest(one, GONE));
    this.#pictures = new Map(
      pictures.map((one, index) => [String.fromCodePoint(FIRST_LETTER + index), one] as const),
    );
    this.#letters = new Map(Array.from(this.#pictures, ([letter, one]) => [one, letter]));
    this.#byName = new Map(
      [...namesIn(this.#bodies)].flatMap(([name, one]) => {
        const letter = this.#letters.get(one);
        return letter ? [[name, letter] as const] : [];
      }),
    );
    this.#names = new Map(Array.from(this.#byName, ([name, letter]) => [letter, name]));
  }

  /** The phrases with letters for the pictures that they name beside words, and with the numbers of those that go. */
  name(phrases: Readonly<Record<string, string>>): Record<string, string> {
    const entries = Object.entries(phrases);
    if (!entries.some((one) => one.some(hasMark))) return { ...phrases };
    const lines = this.#paragraphs.map((paragraph) => ({ paragraph, text: this.#textOf(paragraph) }));
    const found = entries.map(([phrase, wording]) => {
      const places = this.#placesOf(phrase, wording, lines);
      for (const letter of places.flat().flatMap(({ text }) => lettersIn(text))) this.#put(letter);
      const isLineByLine = (place: Place) => !wording || linesOf(wording).length === place.length;
      return {
        phrase,
        wording,
        places: places.map((one) => (isLineByLine(one) ? this.#toldApart(one) : one)),
      };
    });
    const going = found.flatMap(({ phrase, wording, places: [own, another] }) =>
      !wording && own && !another && !own.some(({ paragraph }) => linesInBoxes(paragraph).length)
        ? [{ phrase, own }]
        : [],
    );
    const named = found.flatMap(({ phrase, wording, places }): [string, string][] => {
      const coming = going.reduce((text, one) => withLines(text, one.phrase, one.own), wording);
      if (!places.length) return [[wording ? phrase : this.#numbered(phrase, lines), coming]];
      return places.flatMap((place): [string, string][] => {
        const fresh = this.#wordingAt(place, phrase, coming);
        const isLeaving = (letter: string) => this.#names.has(letter) && !fresh.includes(letter);
        if (places.length > 1 && lettersIn(textOf(place)).some(isLeaving))
          throw this.#notCertain(phrase, lettersIn(places.map(textOf).join()));
        const each = linesOf(fresh);
        return !wording || each.length === place.length
          ? place.map(({ text }, index) => [text, each[index] ?? ""])
          : [[textOf(place), fresh]];
      });
    });
    return this.#withNumbers(named);
  }

  /** To be called when those that go have been taken out by their numbers. The others are letters alone until `close`. */
  open(tracking: Tracking | null): void {
    for (const [letter, run] of this.#runs) {
      const isKept = this.#kept.has(letter);
      if (!isKept && this.#names.has(letter)) continue;
      if (tracking && !isKept) markRemoved(run, tracking);
      else remove(run);
    }
  }

  /** To be called when the wordings stand in the file. */
  close(parts: readonly Document[]): void {
    if (!this.#runs.size) return;
    const put = new Set<string>();
    for (const [place, letter] of runsWith(ANY_LETTER, parts)) {
      const run = this.#kept.has(letter) && this.#runs.get(letter);
      // Where it moves in tracked changes, the old place has one too.
      const own = run && put.has(letter) ? (run.cloneNode(true) as Element) : run;
      if (own) place.parentNode?.insertBefore(own, place);
      if (own && own !== run) giveOwnNumbers(own);
      put.add(letter);
      const mark = place.parentNode as Element;
      remove(place);
      if (!mark.firstChild && ["ins", "del"].includes(mark.localName ?? "")) remove(mark);
    }
  }

  /** The letters of those that a mark alone means. */
  #meantBy(mark: string): string[] {
    const own = this.#byName.get(mark);
    return markedAlike(mark) === OLD_PICTURE ? [...this.#names.keys()] : own ? [own] : [];
  }

  /** One that goes has a mark alone, and gets its number. */
  #numbered(phrase: string, lines: readonly Line[]): string {
    const [own = "", another] = isTextOf(lines, phrase) ? [] : this.#meantBy(phrase);
    if (another) throw this.#notCertain(phrase, this.#meantBy(phrase));
    return this.#names.get(own) ?? phrase;
  }

  #textOf(paragraph: Element): string {
    const isHere = (one: Element) => nearest(one, ["p"]) === paragraph;
    return linesWithTabs(paragraph, (one) => {
      const letter = this.#letters.get(one);
      return letter && !this.#runs.has(letter) && isHere(one) ? letter : "";
    });
  }

  #placesOf(phrase: string, wording: string, lines: readonly Line[]): Place[] {
    if (!hasMark(phrase) || phrase.trim().startsWith("|") || isTextOf(lines, phrase)) return [];
    const named = linesOf(phrase);
    const isBesideWords = named.some(hasMarkBesideWords);
    // Else one that stands alone is a figure, with its caption.
    const isForWords = !wording.includes("\n") && bare(wording.replace(ANY_MARK, "")) !== "";
    const within = lines.flatMap(({ paragraph, text }) =>
      isBesideWords || (named.length === 1 && isForWords)
        ? this.#find(phrase, text).map((found): Place => [{ paragraph, text: found }])
        : [],
    );
    if (within.length || named.length === 1) return within;
    const isLine = (line: Line | undefined, index: number) =>
      line !== undefined && this.#find(named[index] ?? "", line.text)[0]?.trim() === line.text.trim();
    return lines.flatMap((first, start) => {
      const isOfFigure = !isBesideWords && (wording || !nearest(first.paragraph, ["tc"]));
      if (isOfFigure || !isLine(first, 0)) return [];
      const place = lines
        .slice(start)
        .filter(({ paragraph, text }) => paragraph.parentNode === first.paragraph.parentNode && text.trim())
        .slice(0, named.length);
      return named.every((_, index) => isLine(place[index], index)) ? [place] : [];
    });
  }

  /** Whatever blanks and small signs stand there. */
  #find(phrase: string, text: string): string[] {
    if (hasMark(phrase) && text.search(LETTER) < 0) return [];
    const { letters, placeOf } = usualLettersOf(text);
    const parts = phrase.split(ANY_MARK).map((part, index) => {
      if (index % 2) return this.#byName.get(part) ?? LETTER.source;
      const signs = [...withoutSmallSigns(withUsualLetters(part)).replace(/\s/g, "")];
      return signs.map(escapeRegExp).join("\\s*");
    });
    const [before, behind] = [/^\s/, /\s$/].map((blank) => (blank.test(phrase) ? "\\s*" : ""));
    const pattern = new RegExp(`${before}${parts.filter(Boolean).join("\\s*")}${behind}`, "gu");
    return Array.from(withoutSmallSigns(letters).matchAll(pattern), ({ 0: found, index }) => {
      const { start, end } = placeOf({ start: index, end: index + found.length });
      return text.slice(start, end);
    });
  }

  #put(letter: string): void {
    const picture = this.#pictures.get(letter);
    const [run, paragraph] = picture ? [nearest(picture, ["r"]), nearest(picture, ["p"])] : [];
    if (!picture || !run || !paragraph || this.#runs.has(letter)) return;
    this.#runs.set(letter, ownRun(run, picture));
    textBehind(picture, paragraph).textContent = letter;
  }

  /** Others may say the same as one of these lines. */
  #toldApart(place: Place): Place {
    return place.map((line) => {
      const last = piecesOf(line.paragraph).at(-1);
      if (place.length === 1 || !last || lettersIn(line.text).length) return line;
      const letter = String.fromCodePoint(FIRST_WITHOUT + this.#withoutPicture);
      this.#withoutPicture += 1;
      textBehind(last, line.paragraph).textContent = letter;
      return { ...line, text: line.text + letter };
    });
  }

  /** The new wording with the letters of those that stay. */
  #wordingAt(place: Place, phrase: string, wording: string): string {
    const text = textOf(place);
    const letters = lettersIn(text);
    const own = wording.replace(NUMBERED, (name) => {
      const letter = this.#byName.get(name);
      return letter && letters.includes(letter) ? letter : name;
    });
    const left = letters.filter((letter) => !own.includes(letter));
    const marks = (own.match(MARKS)?.length ?? 0) > left.length ? MARKS_BESIDE_WORDS : MARKS;
    const count = own.match(marks)?.length ?? 0;
    if (count > left.length) return own;
    const staying = count === left.length ? left : stayingOf(text, left, own.split(marks));
    if (!staying) throw this.#notCertain(phrase, letters);
    const [each, all] = [staying.values(), letters.values()];
    const fresh = own.replace(marks, () => each.next().value ?? "");
    const rest = text.replace(LETTER, (letter) => (fresh.includes(letter) ? letter : ""));
    // The blank before a signature is none of the new words.
    if (bare(rest) === bare(fresh)) return rest;
    return withBlanksOf(
      text,
      phrase.replace(ANY_MARK, () => all.next().value ?? ""),
      fresh,
    );
  }

  /** A number in a new wording brings its picture there. */
  #withNumbers(named: readonly (readonly [phrase: string, wording: string])[]): Record<string, string> {
    const changes = new Map<string, string>();
    for (const [phrase, wording] of named) {
      const staying = phrase === wording ? this.#meantBy(phrase) : [];
      for (const letter of staying) keptPictures.add(this.#pictures.get(letter) as Element);
      if (staying.length) continue;
      const lines = wording.split("\n").map((line) =>
        line.replace(NUMBERED, (name) => {
          const letter = this.#byName.get(name);
          if (!letter && hasMarkBesideWords(line) && !phrase.includes(name)) throw noSuchPicture(wording);
          if (!letter || !(this.#runs.has(letter) || hasMarkBesideWords(line))) return name;
          if (!this.#runs.has(letter)) changes.set(letter, "");
          this.#put(letter);
          return letter;
        }),
      );
      changes.set(phrase, lines.join("\n"));
    }
    for (const letter of lettersIn([...changes.values()].join("\n"))) this.#kept.add(letter);
    for (const letter of this.#runs.keys()) {
      const [name, picture] = [this.#names.get(letter), this.#pictures.get(letter)];
      if (this.#kept.has(letter)) {
        if (picture) keptPictures.add(picture);
        if (name) changes.delete(name);
      } else if (name) changes.set(name, "");
    }
    return Object.fromEntries(changes);
  }

  /** Each is shown in its line by its number. */
  #notCertain(phrase: string, letters: readonly string[]) {
    for (const letter of this.#pictures.keys()) this.#put(letter);
    const pictures = letters.flatMap((letter) => this.#pictures.get(letter) ?? []);
    const numbered = (text: string) => text.replace(LETTER, (letter) => this.#names.get(letter) ?? letter);
    const inQuestion = picturesToAsk(this.#bodies, pictures).map((one) => ({
      ...one,
      ...{ after: numbered(one.after), before: numbered(one.before) },
    }));
    return pictureNotCertain(phrase, inQuestion);
  }
}
