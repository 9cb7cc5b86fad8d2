/* "图2-1" and the "(2-1)" beside a formula hold the number of their chapter. Where they are typed, they follow it here. */
import type { Document, Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import {
  formulaAround,
  linesOfParagraph,
  nearest,
  piecesAndBreaksOf,
  textOfPiece,
} from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import {
  asClause,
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
import { arabicOf, typedClausesIn } from "./typed-clauses.ts";

/** "Figure 2-1" is also written "Figure 2.1" and "Figure 2–1". An annex has "图A-1". */
const JOINT = String.raw`\s*[.．\p{Pd}]\s*`;
const NUMBER = String.raw`(\p{N}+|(?<!\p{sc=Latin})\p{Lu})(${JOINT})(\p{N}+)`;
const NO_MORE = String.raw`(?!\p{N}|${JOINT}\p{N})`;
const OF_CAPTION = new RegExp(String.raw`^\s*\p{L}[\p{L}\p{M}]*\.?\s*${NUMBER}${NO_MORE}`, "u");
const OF_FORMULA = new RegExp(String.raw`[（(]\s*(?:${NUMBER}|(\p{N}+))\s*[)）]\s*$`, "u");
interface Numbered {
  readonly kind: string;
  /** Nothing where it is counted through the whole text. */
  readonly chapter: string;
  readonly joint: string;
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
  const typed = typedClausesIn(text, counted);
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
  return starts.flatMap((start, index): [RegExpExecArray, number, string][] => {
    const caption = first.slice(start, starts[index + 1]);
    const found = OF_CAPTION.exec(line.slice(start));
    const words = caption.slice(found?.[0].length).trim();
    return found ? [[found, line.slice(0, start).replaceAll("\t", "").length, words]] : [];
  });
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
      const [whole, chapter = "", joint = "", last, alone] = found;
      const digits = last ?? alone ?? "";
      const [own = ""] = /\d+$/.exec((isCaption && !index && numberOf(paragraph)) || "") ?? [];
      const count = own && digits.startsWith(own) ? own : digits;
      const start = from + found.index + whole.lastIndexOf(`${chapter}${joint}${count}`);
      const kind = formula ? "" : whole.slice(0, start - from - found.index).trim();
      numbered.set(markOf(paragraph, index, words), {
        ...{ kind, joint, within, heading, paragraph, start, chapter, count: Number(count) },
        isTyped: [isTyped(start, chapter), isTyped(start + chapter.length + joint.length, count)],
        label: asClause(formula ? `(${chapter}${joint}${count})` : `${kind} ${chapter}${joint}${count}`),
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
const isOfItsChapter = ({ chapter, within }: Numbered) => within > 0 && Number(chapter) === within;

/** Those of one kind in one chapter, in their order. Two with one number, as a table that goes on behind a page, are one. */
interface Row {
  readonly kind: string;
  readonly chapter: Element | string | null;
  /** What was there `before`, as "2.1", and what is new. */
  readonly members: (Element | string)[];
}

function rowsIn(all: ReadonlyMap<Element, Numbered>, before = all) {
  const rows: Row[] = [];
  const places = Array.from(all, ([mark, one]) => {
    const was = before.get(mark);
    const around = isOfItsChapter(was ?? one) ? one.heading : one.chapter;
    const known = rows.find(({ kind, chapter }) => kind === one.kind && chapter === around);
    const row = known ?? { kind: one.kind, chapter: around, members: [] };
    if (!known) rows.push(row);
    const member = was ? `${was.chapter}.${was.count}` : mark;
    if (!row.members.includes(member)) row.members.push(member);
    return { mark, one, was, row, member };
  });
  return { rows, places };
}

const countOf = (member: Element | string) => Number(`${member}`.replace(/^.*\./, ""));

/**
 * What each is called by how many came or went before it. So gaps stay, and a part of a chapter may begin with "图2-6". Null
 * for a row that was in no order.
 */
function countOn({ members }: Row, old: readonly (Element | string)[]): Map<Element | string, number> | null {
  if (old.some((one, index) => index > 0 && countOf(one) <= countOf(old[index - 1] ?? ""))) return null;
  let [gone, added, last] = [0, 0, old[0] ? countOf(old[0]) - 1 : 0];
  const free = old.flatMap((one) => {
    if (members.includes(one)) return countOf(one) - gone;
    gone += 1;
    return [];
  });
  return new Map(
    members.map((one) => {
      const count = old.includes(one) ? free.shift() : undefined;
      if (count === undefined) added += 1;
      last = count === undefined ? last + 1 : count + added;
      return [one, last];
    }),
  );
}

const isFormula = ({ kind }: Numbered) => !kind;

/** To be called before a change of the `file`, and its answer after that. */
export async function watchChapterNumbers(
  file: OfficePackage,
): Promise<(tracking: Tracking | null) => Promise<Followed>> {
  const text = await file.part(MAIN);
  const chaptersBefore = await chaptersIn(file);
  const before = numberedIn(text, chaptersBefore);
  const { rows: old } = rowsIn(before);
  // A "(5)" beside a formula may also be what its solution is worth.
  const alone = old.find(({ kind, chapter }) => !kind && !chapter)?.members ?? [];
  const areCounted = alone.length > 1 && alone.every((one, place) => countOf(one) === place + 1);
  return async (tracking) => {
    const chapters = await chaptersIn(file);
    const known = new Set(before.keys());
    const { rows, places } = rowsIn(numberedIn(text, chapters, known), before);
    const counts = new Map(
      rows.map((row) => {
        const same = old.find(({ kind, chapter }) => kind === row.kind && chapter === row.chapter);
        return [row, countOn(row, same?.members ?? [])] as const;
      }),
    );
    const changes: Parameters<typeof writeAt>[] = [];
    for (const { one, was, row, member } of places) {
      const { paragraph, start } = one;
      const other = otherLanguageOf(paragraph);
      // The second line follows the first.
      if (was?.label.label !== one.label.label || (other && secondLineOf(other) === paragraph)) continue;
      const [isChapterTyped, isCountTyped] = one.isTyped;
      const chapter = isChapterTyped && isOfItsChapter(was) && one.within ? `${one.within}` : was.chapter;
      const next = isCountTyped && (was.chapter || areCounted) ? counts.get(row)?.get(member) : undefined;
      const place = start + `${was.chapter}${was.joint}`.length;
      if (next !== undefined && next !== was.count)
        changes.push([paragraph, place, `${was.count}`.length, `${next}`, tracking]);
      if (chapter !== was.chapter) changes.push([paragraph, start, was.chapter.length, chapter, tracking]);
    }
    for (const change of changes.sort((one, other) => other[1] - one[1])) writeAt(...change);
    const labelsOf = (all: ReadonlyMap<Element, Numbered>) =>
      new Map(
        [...all]
          .filter(([, one]) => isFormula(one) || one.isTyped.every(Boolean))
          .map(([paragraph, { label }]) => [paragraph, label] as const),
      );
    return { was: labelsOf(before), now: () => labelsOf(numberedIn(text, chapters, known)) };
  };
}
