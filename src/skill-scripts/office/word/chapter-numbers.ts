/*
 * Captions and the "(2-1)" beside a formula count on here where their numbers are typed, and follow that of their chapter where
 * they hold it.
 */
import type { Document, Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { openField } from "../templates/moved-blocks.ts";
import {
  formulaAround,
  linesOfParagraph,
  nearest,
  piecesAndBreaksOf,
  textOfPiece,
} from "../templates/paragraphs.ts";
import { runWith, type Tracking } from "../templates/tracked-changes.ts";
import {
  asClause,
  captionLineOf,
  headingsOf,
  isSequence,
  isStillCaption,
  isTab,
  NEXT_CAPTION,
  numberAlone,
  numberOf,
  otherLanguageOf,
  secondLineOf,
  styleOf,
} from "./captions.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { fieldsIn, writeAt } from "./fields.ts";
import { typedClausesIn } from "./typed-clauses.ts";
import { arabicOf, countOn, HAN_NUMBER, JOINT_SIGN, plainNumber, writtenLike } from "./typed-numbers.ts";

const JOINT = String.raw`\s*${JOINT_SIGN}\s*`;
const COUNT = String.raw`(?:\p{N}+|${HAN_NUMBER}(?!\p{L}))`;
/** An annex has "图A-1". */
const NUMBER = String.raw`(?:(${COUNT}|(?<!\p{sc=Latin})\p{Lu})(${JOINT}))?(${COUNT})`;
const NO_MORE = String.raw`(?!\p{N}|${JOINT}\p{N})`;
const OF_CAPTION = new RegExp(String.raw`^\s*\p{L}[\p{L}\p{M}]*?\.?\s*[(（]?${NUMBER}${NO_MORE}`, "u");
const FIRST_NUMBER = new RegExp(String.raw`^\P{N}{0,10}?${NUMBER}${NO_MORE}`, "u");
const OF_FORMULA = new RegExp(String.raw`[（(]\s*${NUMBER}\s*[)）]\s*$`, "u");

interface Numbered {
  readonly kind: string;
  /** Nothing where it is counted through the whole text. */
  readonly chapter: string;
  readonly joint: string;
  /** As it is typed. */
  readonly digits: string;
  readonly count: number;
  /** The number of the chapter that it stands in. */
  readonly within: number;
  readonly paragraph: Element;
  readonly heading: Element | null;
  readonly start: number;
  /** Else Word counts that part. */
  readonly isTyped: readonly [chapter: boolean, count: boolean];
  readonly label: ClauseNumber;
}

/** What stands alone beside a formula. In a table without lines that is the next cell. */
function numberOfFormula(paragraph: Element): RegExpExecArray | null {
  const pieces = piecesAndBreaksOf(paragraph);
  const words = pieces.filter((piece) => !formulaAround(piece)).map(textOfPiece);
  const [alone = "", inChapter] = OF_FORMULA.exec(words.join("")) ?? [];
  if (!alone || alone.trim() !== words.join("").trim()) return null;
  const around = (inChapter && nearest(paragraph, ["tr"])) || paragraph;
  return elementsIn(around, "oMath").length ? OF_FORMULA.exec(linesOfParagraph(paragraph)) : null;
}

interface Chapter {
  readonly heading: Element | null;
  readonly number: number;
}

const NO_CHAPTER: Chapter = { heading: null, number: 0 };

async function chaptersIn(file: OfficePackage): Promise<Map<Element, Chapter>> {
  const text = await file.part(MAIN);
  const [counted, levels] = [await clauseNumbersIn(file), await headingsOf(file)];
  const typed = await typedClausesIn(file, counted);
  const chapters = new Map<Element, Chapter>();
  let chapter = NO_CHAPTER;
  for (const paragraph of elementsIn(text, "p")) {
    if (levels.get(styleOf(paragraph)) === 1 && linesOfParagraph(paragraph).trim()) {
      const { label = "" } = counted.get(paragraph) ?? typed.get(paragraph) ?? {};
      chapter = { heading: paragraph, number: arabicOf(numberAlone(label)) };
    }
    chapters.set(paragraph, chapter);
  }
  return chapters;
}

/** "图2-2 Wet    图2-3 Dry" below a pair are two, parted by blanks or a tab. */
function captionsOn(paragraph: Element): [found: RegExpExecArray, start: number, words: string][] {
  const pieces = new Set(piecesAndBreaksOf(paragraph));
  const line = elementsIn(paragraph, "*")
    .map((one) => (pieces.has(one) ? textOfPiece(one) : isTab(one) ? "\t" : ""))
    .join("");
  const [first = ""] = line.split("\n");
  const starts = [
    0,
    ...Array.from(first.matchAll(new RegExp(NEXT_CAPTION, "gu")), ({ 0: gap, index }) => index + gap.length),
  ];
  const all = starts.flatMap((start, index): [RegExpExecArray, number, string][] => {
    const caption = first.slice(start, starts[index + 1]);
    const found = OF_CAPTION.exec(line.slice(start));
    const words = caption.slice(found?.[0].length).trim();
    return found ? [[found, line.slice(0, start).replaceAll("\t", "").length, words]] : [];
  });
  // Of "图2-2  BC700 at 5 kV" that is the title.
  const isTitle = ([found]: (typeof all)[0], index: number) => {
    const [before, , words] = all[index - 1] ?? [];
    return before && !words && before[0].trim().charAt(0) !== found[0].trim().charAt(0);
  };
  return all.filter((one, index) => !isTitle(one, index));
}

/** The paragraph stands for its first caption, and something in it for each more, whichever goes. */
const marks = new WeakMap<Element, { readonly all: readonly Element[]; readonly words: string[] }>();
function markOf(paragraph: Element, index: number, words: string): Element {
  const known = marks.get(paragraph) ?? { all: [paragraph, ...elementsIn(paragraph, "*")], words: [] };
  marks.set(paragraph, known);
  const place = known.words.indexOf(words);
  const own = place >= 0 && place === known.words.lastIndexOf(words) ? place : index;
  known.words[own] ??= words;
  return known.all[own] ?? paragraph;
}

function numberedIn(
  text: Document,
  chapters: ReadonlyMap<Element, Chapter>,
  known: ReadonlySet<Element> = new Set(),
): Map<Element, Numbered> {
  const fields = fieldsIn(text);
  const ofFields = new Set(fields.flatMap(({ pieces }) => pieces));
  const captions = new Set(fields.filter(isSequence).map(({ mark }) => nearest(mark, ["p"])));
  const numbered = new Map<Element, Numbered>();
  for (const [paragraph, { heading, number: within }] of chapters) {
    const formula = numberOfFormula(paragraph);
    const isCaption = !formula && (captions.has(paragraph) || isStillCaption(paragraph, known));
    const all: [RegExpExecArray, number, string][] = formula
      ? [[formula, 0, ""]]
      : isCaption
        ? captionsOn(paragraph)
        : [];
    const shown = all.length
      ? piecesAndBreaksOf(paragraph)
          .map((piece) => (ofFields.has(piece) ? " ".repeat(textOfPiece(piece).length) : textOfPiece(piece)))
          .join("")
      : "";
    const isTyped = (from: number, part: string) => shown.slice(from, from + part.length) === part;
    for (const [index, [found, from, words]] of all.entries()) {
      const [whole, chapter = "", joint = "", last = ""] = found;
      const [own = ""] = /\d+$/.exec((isCaption && !index && numberOf(paragraph)) || "") ?? [];
      const digits = own && last.startsWith(own) ? own : last;
      const start = from + found.index + whole.lastIndexOf(`${chapter}${joint}${digits}`);
      const kind = formula
        ? ""
        : whole
            .slice(0, start - from - found.index)
            .replace(/[\s(（]+$/, "")
            .trim();
      numbered.set(markOf(paragraph, index, words), {
        ...{ kind, joint, within, heading, paragraph, start, chapter, digits, count: arabicOf(digits) },
        isTyped: [isTyped(start, chapter), isTyped(start + chapter.length + joint.length, digits)],
        label: asClause(formula ? `(${chapter}${joint}${digits})` : `${kind} ${chapter}${joint}${digits}`),
      });
    }
  }
  return numbered;
}

interface Followed {
  /** Those that Word does not count, for the references to them. */
  readonly was: ClauseNumbers;
  /** Once Word's own are renewed. */
  readonly now: () => ClauseNumbers;
}

/** Not so in an annex, which has "图A-1", and where the headings have other numbers or none. */
const isOfItsChapter = ({ chapter, within }: Numbered) => within > 0 && arabicOf(chapter) === within;

/** Those of one kind in one chapter, in their order, each with the number that it has been given. */
interface Row {
  readonly kind: string;
  readonly chapter: Element | string | null;
  readonly members: Map<Element, number | null>;
}

/** "续表3-2" is 表3-2, which goes on behind a page. */
const lettersOf = (kind: string) => kind.replace(/[^\p{L}\p{M}]/gu, "").replace(/^[续續](?=\p{L})/u, "");

/** Two in a row with one number are one, as a table that goes on behind a page. `firstOf` has the first of those `before`. */
function rowsIn(all: ReadonlyMap<Element, Numbered>, before = all, firstOf = new Map<Element, Element>()) {
  const rows: Row[] = [];
  const places = Array.from(all, ([mark, one]) => {
    const was = before.get(mark);
    const around = isOfItsChapter(was ?? one) ? one.heading : plainNumber(one.chapter);
    const known = rows.find(({ kind, chapter }) => kind === lettersOf(one.kind) && chapter === around);
    const row: Row = known ?? { kind: lettersOf(one.kind), chapter: around, members: new Map() };
    if (!known) rows.push(row);
    const [last, count] = [...row.members].at(-1) ?? [];
    const isSame = last && count === one.count && (all === before || !firstOf.has(last));
    const member = firstOf.get(mark) ?? (isSame ? last : mark);
    if (all === before) firstOf.set(mark, member);
    const isAsBefore = all !== before && was?.label.label === one.label.label;
    if (!row.members.has(member)) row.members.set(member, isAsBefore ? null : one.count);
    return { mark, one, was, row, member };
  });
  return { rows, places, firstOf };
}

const isFormula = ({ kind }: Numbered) => !kind;

/** With those that had their number `before`, and now have their word, as where "3-2 湖" or "表3-2 湖" was a mistyped "图3-2 湖". */
function withMistyped(
  before: ReadonlyMap<Element, Numbered>,
  now: ReadonlyMap<Element, Numbered>,
  lines: ReadonlyMap<Element, string>,
): Map<Element, Numbered> {
  const all = new Map(before);
  for (const [mark, one] of now) {
    const line = mark === one.paragraph ? lines.get(mark) : undefined;
    if (line === undefined || lettersOf(before.get(mark)?.kind ?? "") === lettersOf(one.kind)) continue;
    const [, chapter = "", , digits = ""] = FIRST_NUMBER.exec(line) ?? [];
    if (plainNumber(chapter) === plainNumber(one.chapter) && arabicOf(digits) === one.count)
      all.set(mark, one);
  }
  const places = new Map([...lines.keys()].map((paragraph, place) => [paragraph, place]));
  const placeOf = ({ paragraph }: Numbered) => places.get(paragraph) ?? 0;
  return new Map([...all].sort(([, one], [, other]) => placeOf(one) - placeOf(other)));
}

const instructionOf = (row: readonly { readonly one: Numbered }[]): string =>
  row
    .flatMap(({ one }) => fieldsIn(one.paragraph).filter(isSequence))[0]
    // The first may begin anew there.
    ?.instruction.replace(/\\r\s*\d+/i, "") ?? "";

/** Its number stays as it is until all of its kind are renewed, so that a tracked change shows what was there. */
function letWordCount({ paragraph, start, chapter, joint, digits }: Numbered, instruction: string): void {
  const from = start + `${chapter}${joint}`.length;
  let end = 0;
  const runs = piecesAndBreaksOf(paragraph).flatMap((piece) => {
    const { length } = textOfPiece(piece);
    const place = from - end;
    end += length;
    const isWithin = place < length && place + digits.length > 0;
    return isWithin ? runWith(piece, Math.max(0, place), Math.min(length, place + digits.length)) : [];
  });
  const [first] = runs;
  if (!first) return;
  const field = elementLike(first, "fldSimple");
  field.setAttribute("w:instr", instruction);
  first.parentNode?.insertBefore(field, first);
  for (const run of runs) field.appendChild(run);
  openField(field);
}

/** To be called before a change of the `file`, and its answer after that. */
export async function watchChapterNumbers(
  file: OfficePackage,
): Promise<(tracking: Tracking | null) => Promise<Followed>> {
  const text = await file.part(MAIN);
  const chaptersBefore = await chaptersIn(file);
  const before = numberedIn(text, chaptersBefore);
  const lines = new Map([...chaptersBefore.keys()].map((one) => [one, linesOfParagraph(one)]));
  // A "(5)" beside a formula may also be what its solution is worth.
  const alone = [
    ...(rowsIn(before)
      .rows.find(({ kind, chapter }) => !kind && !chapter)
      ?.members.values() ?? []),
  ];
  const areCounted = alone.length > 1 && alone.every((count, place) => count === place + 1);
  return async (tracking) => {
    const chapters = await chaptersIn(file);
    const known = new Set(before.keys());
    const numbered = numberedIn(text, chapters, known);
    const former = withMistyped(before, numbered, lines);
    const { rows: old, firstOf } = rowsIn(former);
    const { rows, places } = rowsIn(numbered, former, firstOf);
    const counts = new Map(
      rows.map((row) => {
        const same = old.find(({ kind, chapter }) => kind === row.kind && chapter === row.chapter);
        return [
          row,
          countOn(
            Array.from(same?.members ?? [], ([mark, count]) => ({ mark, count: count ?? 0 })),
            Array.from(row.members, ([mark, written]) => ({ mark, written })),
          ),
        ] as const;
      }),
    );
    const changes: Parameters<typeof writeAt>[] = [];
    // "Room 3" above a table may be one, too, so whoever changes the text decides on those without a chapter.
    const due = new Map<Element, ClauseNumber>();
    const membersIn = (some: readonly Row[], kind: string) =>
      some.flatMap((row) => (row.kind === kind ? [...row.members.keys()] : []));
    // Word then writes all numbers of that kind anew, and passes by a typed one: the next caption would get the same.
    const isRenewed = (kind: string) => {
      const [was, now] = [old, rows].map((some) => membersIn(some, kind)) as [Element[], Element[]];
      return was.length !== now.length || was.some((mark, index) => mark !== now[index]);
    };
    const renewed = new Set([...new Set(rows.map(({ kind }) => kind))].filter(isRenewed));
    const isCountedByWord = (row: Row) =>
      renewed.has(row.kind) && places.some((each) => each.row === row && !each.one.isTyped[1]);
    const isAlone = (paragraph: Element) =>
      captionLineOf(paragraph).length > 0 &&
      places.filter(({ one }) => one.paragraph === paragraph).length === 1;
    /** With their labels as they stand there, as those that Word counts are known. */
    const toCount = new Map<Element, ClauseNumber>();
    for (const { mark, one, was, row, member } of places) {
      const { paragraph, start } = one;
      const other = otherLanguageOf(paragraph);
      // The second line follows the first.
      if (was?.label.label !== one.label.label || (other && secondLineOf(other) === paragraph)) continue;
      const [isChapterTyped, isCountTyped] = one.isTyped;
      const isFollowing = isChapterTyped && isOfItsChapter(was) && one.within;
      const chapter = isFollowing ? writtenLike(was.chapter, one.within) : was.chapter;
      const isCounted = isCountTyped && (was.chapter || areCounted || !isFormula(one));
      const next = isCounted ? counts.get(row)?.get(member) : undefined;
      const isToCount = isCountTyped && !isFormula(one) && isCountedByWord(row) && isAlone(paragraph);
      const end = start + `${was.chapter}${was.joint}${was.digits}`.length;
      if (isToCount) toCount.set(mark, asClause(linesOfParagraph(paragraph).slice(0, end).trim()));
      else if (next !== undefined && !was.chapter && !isFormula(one)) {
        due.set(mark, asClause(`${one.kind} ${writtenLike(was.digits, next)}`));
        continue;
      }
      const place = start + `${was.chapter}${was.joint}`.length;
      if (next !== undefined && next !== was.count && !isToCount)
        changes.push([paragraph, place, was.digits.length, writtenLike(was.digits, next), tracking]);
      if (chapter !== was.chapter) changes.push([paragraph, start, was.chapter.length, chapter, tracking]);
    }
    for (const change of changes.sort((one, other) => other[1] - one[1])) writeAt(...change);
    for (const { mark, one, row } of places)
      if (toCount.has(mark)) letWordCount(one, instructionOf(places.filter((each) => each.row === row)));
    const labelsOf = (all: ReadonlyMap<Element, Numbered>) =>
      new Map(
        [...all]
          .filter(([, one]) => isFormula(one) || one.isTyped.every(Boolean))
          .map(([mark, { label }]) => [mark, label] as const),
      );
    return {
      was: new Map([...labelsOf(new Map([...former, ...before])), ...toCount]),
      now: () => new Map([...labelsOf(numberedIn(text, chapters, known)), ...due]),
    };
  };
}
