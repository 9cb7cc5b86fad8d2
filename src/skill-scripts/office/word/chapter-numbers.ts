/*
 * "图2-1" and the "(2-1)" beside a formula hold the number of their chapter. Where they are typed, they follow it here, and
 * so do the references to them.
 */
import type { Document, Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { placeOf } from "../templates/changed-places.ts";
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
  numberAlone,
  numberOf,
  styleOf,
} from "./captions.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { fieldsIn, writeAt } from "./fields.ts";
import { type NamedList, TAKEN_OUT } from "./named-numbers.ts";
import { arabicOf, typedClausesIn } from "./typed-clauses.ts";
import type { TypedReference } from "./typed-references.ts";

/** "Figure 2-1" is also written "Figure 2.1" and "Figure 2–1". An annex has "图A-1". */
const JOINT = String.raw`\s*[.．\p{Pd}]\s*`;
const NUMBER = String.raw`(\p{N}+|(?<!\p{sc=Latin})\p{Lu})(${JOINT})(\p{N}+)`;
const NO_MORE = String.raw`(?!\p{N}|${JOINT}\p{N})`;
const OF_CAPTION = new RegExp(String.raw`^\s*\p{L}[\p{L}\p{M}]*\.?\s*${NUMBER}${NO_MORE}`, "u");
const OF_FORMULA = new RegExp(String.raw`[（(]\s*(?:${NUMBER}|(\p{N}+))\s*[)）]\s*$`, "u");
/** "式" of "按式（2-1）", and "Eq." */
const WORD_BEFORE = /(?:\p{sc=Han}|[^\P{L}\p{sc=Han}]+)(?=\.?\s*[（(]?\s*$)/u;

/** A sentence with another work in it may mean that one's figure. */
const OTHER_WORK = /[[［【〔《“"]|[（(][^（）()]*(?<!\p{N})(?:1[89]|20)\p{N}{2}\p{L}?[)）]/u;
const SENTENCE_END = /[。！？!?;；\n]|\.\s+(?=\p{Lu})/u;
/** So many paragraphs away. */
const BESIDE = 2;

interface Numbered {
  readonly kind: string;
  /** Nothing where it is counted through the whole text. */
  readonly chapter: string;
  readonly joint: string;
  readonly count: number;
  /** The number of the chapter that it stands in. */
  readonly within: number;
  /** How many of its kind stand before it there, and itself. */
  readonly place: number;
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

function numberedIn(
  text: Document,
  chapters: ReadonlyMap<Element, Chapter>,
  known: ReadonlySet<Element> = new Set(),
): Map<Element, Numbered> {
  const fields = fieldsIn(text);
  const ofFields = new Set(fields.flatMap(({ pieces }) => pieces));
  const captions = new Set(fields.filter(isSequence).map(({ mark }) => nearest(mark, ["p"])));
  const numbered = new Map<Element, Numbered>();
  const counts = new Map<string, Map<Element | string | null, number>>();
  for (const [paragraph, { heading, number: within }] of chapters) {
    const line = linesOfParagraph(paragraph);
    const formula = numberOfFormula(paragraph);
    const isCaption = !formula && (captions.has(paragraph) || isStillCaption(paragraph, known));
    const found = formula ?? (isCaption ? OF_CAPTION.exec(line) : null);
    if (!found) continue;
    const [whole, chapter = "", joint = "", last, alone] = found;
    const digits = last ?? alone ?? "";
    const [own = ""] = /\d+$/.exec((isCaption && numberOf(paragraph)) || "") ?? [];
    const count = own && digits.startsWith(own) ? own : digits;
    const start = found.index + whole.lastIndexOf(`${chapter}${joint}${count}`);
    const kind = formula ? "" : whole.slice(0, start - found.index).trim();
    const ofKind = counts.get(kind) ?? new Map<Element | string | null, number>();
    const around = chapter && (tellsChapter({ chapter, within }) ? chapter : heading);
    const place = (ofKind.get(around) ?? 0) + 1;
    counts.set(kind, ofKind.set(around, place));
    const shown = piecesAndBreaksOf(paragraph)
      .map((piece) => (ofFields.has(piece) ? " ".repeat(textOfPiece(piece).length) : textOfPiece(piece)))
      .join("");
    const isTyped = (from: number, part: string) => shown.slice(from, from + part.length) === part;
    numbered.set(paragraph, {
      ...{ kind, joint, within, place, start, chapter, count: Number(count) },
      isTyped: [isTyped(start, chapter), isTyped(start + chapter.length + joint.length, count)],
      label: asClause(formula ? `(${chapter}${joint}${count})` : `${kind} ${chapter}${joint}${count}`),
    });
  }
  return numbered;
}

interface Followed {
  /** Those that Word does not count, for the references to them. */
  readonly was: ClauseNumbers;
  /** Once Word's own are renewed. */
  readonly now: () => ClauseNumbers;
  readonly chapterOf: (paragraph: Element) => Element | null;
  /** What was struck out already, by its paragraphs. */
  readonly struck: ReadonlyMap<Element, string>;
}

/** As "图A-1" does in an annex, and "图2-1" where the headings have no numbers. */
const tellsChapter = ({ chapter, within }: Pick<Numbered, "chapter" | "within">) =>
  !within || /\p{L}/u.test(chapter);
const isFormula = ({ kind }: Numbered) => !kind;

/** To be called before a change of the `file`, and its answer after that. */
export async function watchChapterNumbers(
  file: OfficePackage,
): Promise<(tracking: Tracking | null) => Promise<Followed>> {
  const text = await file.part(MAIN);
  const chaptersBefore = await chaptersIn(file);
  const before = numberedIn(text, chaptersBefore);
  const struck = new Map<Element, string>();
  for (const one of elementsIn(text, "delText")) {
    const paragraph = nearest(one, ["p"]);
    if (paragraph) struck.set(paragraph, (struck.get(paragraph) ?? "") + one.textContent);
  }
  // A "(5)" beside a formula may also be what its solution is worth.
  const alone = [...before.values()].filter((one) => isFormula(one) && !one.chapter);
  const areCounted = alone.length > 1 && alone.every(({ count, place }) => count === place);
  return async (tracking) => {
    const chapters = await chaptersIn(file);
    const known = new Set(before.keys());
    for (const [paragraph, now] of numberedIn(text, chapters, known)) {
      const was = before.get(paragraph);
      if (was?.label.label !== now.label.label) continue;
      const [isChapterTyped, isCountTyped] = now.isTyped;
      const isOfItsChapter = was.within > 0 && Number(was.chapter) === was.within;
      const chapter = isChapterTyped && isOfItsChapter && now.within ? `${now.within}` : was.chapter;
      const isInPlace =
        was.count === was.place && (was.chapter ? isOfItsChapter || tellsChapter(was) : areCounted);
      const count = isInPlace && isCountTyped ? now.place : was.count;
      if (count !== was.count)
        writeAt(
          paragraph,
          now.start + (was.chapter ? `${was.chapter}${was.joint}`.length : 0),
          `${was.count}`.length,
          `${count}`,
          tracking,
        );
      if (chapter !== was.chapter) writeAt(paragraph, now.start, was.chapter.length, chapter, tracking);
    }
    const labelsOf = (all: ReadonlyMap<Element, Numbered>) =>
      new Map(
        [...all]
          .filter(([, one]) => isFormula(one) || one.isTyped.every(Boolean))
          .map(([paragraph, { label }]) => [paragraph, label] as const),
      );
    // What is gone had its place in one, too.
    const chapterOf = (paragraph: Element) =>
      (chapters.get(paragraph) ?? chaptersBefore.get(paragraph))?.heading ?? null;
    return {
      was: labelsOf(before),
      now: () => labelsOf(numberedIn(text, chapters, known)),
      chapterOf,
      struck,
    };
  };
}

/**
 * Writes the new numbers where it is certain what is meant, and tells what stood there. The other references a reader has to
 * check, such as those to captions of which it is `unsure` what the text calls them.
 */
export function renewNamed(
  lists: readonly NamedList[],
  {
    unsure,
    struck,
    paragraphs,
  }: { unsure: ReadonlySet<Element>; paragraphs: readonly Element[] } & Pick<Followed, "struck">,
  tracking: Tracking | null,
): {
  toCheck: (readonly [place: string, now: string])[];
  renewed: [place: string, was: string][];
  /** The words around a reference, as they are now. */
  placeNow: (one: Pick<TypedReference, "paragraph" | "start" | "end">) => string;
} {
  const places = new Map(paragraphs.map((paragraph, index) => [paragraph, index]));
  const found = lists.map((list) => {
    const { paragraph, start, end, numbers, isSame } = list;
    const line = linesOfParagraph(paragraph);
    const lead = line.slice(0, start);
    const sentence = `${lead.split(SENTENCE_END).at(-1)}${line.slice(start).split(SENTENCE_END)[0]}`;
    const named = numbers.flatMap(({ things }) => things);
    const isBeside = named.some(
      ({ meant }) =>
        Math.abs((places.get(paragraph) ?? Number.NaN) - (places.get(meant) ?? Number.NaN)) <= BESIDE,
    );
    const toRenew = numbers.filter(
      (one) =>
        one.isTyped &&
        (one.text
          ? one.text !== line.slice(one.start, one.end)
          : one.things.some(({ was, now }) => was !== now)),
    );
    // A number that no caption has, any more or yet: whoever wrote the list counted otherwise.
    const left = numbers.reduceRight(
      (text, one) => text.slice(0, one.start) + text.slice(one.end),
      line.slice(0, numbers.at(-1)?.end),
    );
    const hasUnknown = /\p{N}/u.test(left.slice(start));
    const mayBeOther =
      hasUnknown ||
      OTHER_WORK.test(sentence) ||
      toRenew.some(({ things }) => things.length > 1 || things.some(({ meant }) => unsure.has(meant)));
    return {
      ...{ list, toRenew, isBeside, hasUnknown },
      // Who names a formula right beside it shows which word does that.
      sign: /^[（(]/.test(line.slice(start, end)) ? (WORD_BEFORE.exec(lead)?.[0] ?? "") : null,
      isCertain: isSame && !mayBeOther && toRenew.every(({ text }) => text),
    };
  });
  const signs = new Set(found.flatMap(({ sign, isBeside }) => (sign && isBeside ? sign : [])));
  const isKnown = ({ sign, isCertain }: (typeof found)[number]) =>
    isCertain && (sign === null || signs.has(sign));
  const certain = found
    .filter(isKnown)
    .flatMap(({ list: { paragraph }, toRenew }) =>
      toRenew.map(({ start, end, text }) => ({
        ...{ paragraph, start, text, length: end - start },
        old: linesOfParagraph(paragraph).slice(start, end),
      })),
    )
    .sort((one, other) => other.start - one.start);
  for (const { paragraph, start, length, text } of certain) writeAt(paragraph, start, length, text, tracking);
  const placeNow = ({ paragraph, start, end }: Pick<TypedReference, "paragraph" | "start" | "end">) => {
    const moved = certain
      .filter((one) => one.paragraph === paragraph && one.start < start)
      .reduce((sum, { text, length }) => sum + text.length - length, 0);
    return placeOf(linesOfParagraph(paragraph), start + moved, end + moved);
  };
  return {
    toCheck: found
      .filter((one) => !isKnown(one) && (one.toRenew.length || !one.list.isSame))
      .map(({ list, hasUnknown }) => [
        placeNow(list),
        hasUnknown || list.numbers.some(({ things }) => things.length > 1) ? eachOf(list, struck) : list.now,
      ]),
    renewed: certain.map(({ text, old, ...one }) => [
      placeNow({ ...one, end: one.start + text.length }),
      `was ${old}`,
    ]),
    placeNow,
  };
}

/** Where a struck figure and another have had the same number, their words tell which is meant. */
function eachOf({ numbers }: NamedList, struck: Followed["struck"]): string {
  const wordsOf = (caption: Element) =>
    (linesOfParagraph(caption) || struck.get(caption) || "").replace(/^\P{N}*[\p{N}.–-]+\s*/u, "");
  return [...new Set(numbers.flatMap(({ things }) => things))]
    .map(({ was, now, meant }) => `${was} "${wordsOf(meant)}" is ${now || TAKEN_OUT} now`)
    .join(", ");
}
