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
import { asClause, captionLineOf, headingsOf, isSequence, numberAlone, styleOf } from "./captions.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { fieldsIn, writeAt } from "./fields.ts";
import { arabicOf, typedClausesIn } from "./typed-clauses.ts";
import { DASH, inAnyCase, type TypedReference } from "./typed-references.ts";

/** "Figure 2-1" is also written "Figure 2.1" and "Figure 2–1". An annex has "图A-1". */
const JOINT = String.raw`\s*[.．\p{Pd}]\s*`;
const NUMBER = String.raw`(\p{N}+|(?<!\p{sc=Latin})\p{Lu})(${JOINT})(\p{N}+)`;
/** "4.3-4.5" and "4.3a–图4.5b" name two, and "4.3-5" a longer one. */
const TO_NEXT = String.raw`\s*[(（]?\p{Ll}?[)）]?\s*[${DASH}]\s*`;
const NO_MORE = String.raw`(?!\p{N}|(?!${TO_NEXT}${NUMBER})${JOINT}\p{N})`;
const OF_CAPTION = new RegExp(String.raw`^\s*\p{L}[\p{L}\p{M}]*\.?\s*${NUMBER}${NO_MORE}`, "u");
const OF_FORMULA = new RegExp(String.raw`[（(]\s*(?:${NUMBER}|(\p{N}+))\s*[)）]\s*$`, "u");
const LABEL = new RegExp(`^(.*?)${NUMBER}[)）]?$`, "su");
/** "图2-1和2-2" names 2-2 as well. */
const OTHERS = String.raw`\p{L}{0,2}\p{P}?\s*(?:${NUMBER}(?:${TO_NEXT}|\s*(?:\p{P}|[\p{Ll}\p{Lo}]{1,4})\s*)){0,4}`;

const BETWEEN_ENDS = new RegExp(String.raw`^(?:${TO_NEXT}|\s*[至到]\s*)(?:\p{L}+\.?\s*)?$`, "u");

const WRITTEN = new RegExp(String.raw`${NUMBER}(\s*[)）]?)$`, "u");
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

function numberedIn(text: Document, chapters: ReadonlyMap<Element, Chapter>): Map<Element, Numbered> {
  const fields = fieldsIn(text);
  const ofFields = new Set(fields.flatMap(({ pieces }) => pieces));
  const captions = new Set(fields.filter(isSequence).map(({ mark }) => nearest(mark, ["p"])));
  const numbered = new Map<Element, Numbered>();
  const counts = new Map<string, Map<Element | string | null, number>>();
  for (const [paragraph, { heading, number: within }] of chapters) {
    const line = linesOfParagraph(paragraph);
    const formula = numberOfFormula(paragraph);
    const isCaption = !formula && (captions.has(paragraph) || captionLineOf(paragraph).length > 0);
    const found = formula ?? (isCaption ? OF_CAPTION.exec(line) : null);
    if (!found) continue;
    const [whole, chapter = "", joint = "", last, alone] = found;
    const count = last ?? alone ?? "";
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
  const before = numberedIn(text, await chaptersIn(file));
  // A "(5)" beside a formula may also be what its solution is worth.
  const alone = [...before.values()].filter((one) => isFormula(one) && !one.chapter);
  const areCounted = alone.length > 1 && alone.every(({ count, place }) => count === place);
  return async (tracking) => {
    const chapters = await chaptersIn(file);
    for (const [paragraph, now] of numberedIn(text, chapters)) {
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
    const chapterOf = (paragraph: Element) => chapters.get(paragraph)?.heading ?? null;
    return { was: labelsOf(before), now: () => labelsOf(numberedIn(text, chapters)), chapterOf };
  };
}

/** How a text names "图 2-1", the formula "(2-1)", or "(5)" behind a word. Null for other labels. */
export function patternOfChapterNumber(label: string): RegExp | null {
  const [, before = "", chapter, , count] = LABEL.exec(label) ?? [];
  const [, alone] = /^\((\p{N}+)\)$/u.exec(label) ?? [];
  if (alone) return new RegExp(String.raw`(?<=\p{L}\.?\s?)[（(]\s*${alone}\s*[)）]`, "gu");
  if (!count) return null;
  const [sign, number] = [before.replace(/[\s.]+$/, ""), `${chapter}${JOINT}${count}`];
  if (sign === "(") return new RegExp(String.raw`[（(]\s*${number}\s*[)）]`, "gu");
  // Chinese has no blanks around it.
  const isWord = /^\p{sc=Han}/u.test(sign) ? "" : String.raw`(?<![^\P{L}\p{sc=Han}])`;
  return new RegExp(`${isWord}${inAnyCase(sign)}${OTHERS}${number}${NO_MORE}`, "gu");
}

const kindOf = (label: string) => (LABEL.exec(label)?.[1] ?? label).replace(/[\s\p{N}\p{P}]+$/u, "");

type Place = Pick<TypedReference, "paragraph" | "start" | "end" | "meant">;

/**
 * Writes the new numbers where it is certain what is meant, and tells what stood there. The other references a reader has to
 * check, such as those to captions of which it is `unsure` what the text calls them.
 */
export function followReferences(
  references: readonly TypedReference[],
  {
    was,
    unsure,
    chapterOf,
    paragraphs,
  }: Pick<Followed, "was" | "chapterOf"> & {
    unsure: ReadonlySet<Element>;
    paragraphs: readonly Element[];
  },
  tracking: Tracking | null,
): {
  toCheck: (readonly [place: string, now: string])[];
  renewed: [place: string, was: string][];
  /** The words around a reference, as they are now. */
  placeNow: (one: Place) => string;
} {
  const places = new Map(paragraphs.map((paragraph, index) => [paragraph, index]));
  /** Which of those that had the same number: the one in its own chapter. */
  const candidatesFor = ({ paragraph, meant }: TypedReference) => {
    const all = [...was].filter(([, { label }]) => label === was.get(meant)?.label).map(([one]) => one);
    const near = all.filter((one) => chapterOf(one) === chapterOf(paragraph));
    return near.length ? near : all;
  };
  const kinds = new Set([...was.values()].map(({ label }) => kindOf(label)));
  /** "附图2-1" is no "图2-1" where there are both. */
  const isOfLongerKind = ({ paragraph, start, meant }: TypedReference) => {
    const kind = kindOf(was.get(meant)?.label ?? "");
    const lead = linesOfParagraph(paragraph).slice(0, start) + kind;
    return [...kinds].some((one) => one.length > kind.length && one.endsWith(kind) && lead.endsWith(one));
  };
  const open = references.filter((one) => {
    const candidates = candidatesFor(one);
    return (!candidates.length || candidates.includes(one.meant)) && !isOfLongerKind(one);
  });
  const found = open.map((reference) => {
    const { paragraph, start, end, now, meant } = reference;
    const line = linesOfParagraph(paragraph);
    const [whole = "", ...old] = WRITTEN.exec(line.slice(start, end)) ?? [];
    const lead = line.slice(0, end - whole.length);
    const sentence = `${lead.split(SENTENCE_END).at(-1)}${line.slice(end).split(SENTENCE_END)[0]}`;
    const [, before = "", chapter, , count] = LABEL.exec(now) ?? [];
    const distance = (places.get(paragraph) ?? Number.NaN) - (places.get(meant) ?? Number.NaN);
    return {
      ...{ reference, paragraph, start: lead.length, length: old.slice(0, 3).join("").length },
      old: old.slice(0, 3).join(""),
      text: old.length && count ? `${chapter}${old[1]}${count}` : "",
      mayBeOther: OTHER_WORK.test(sentence) || candidatesFor(reference).length > 1 || unsure.has(meant),
      // Who names a formula right beside it shows which word does that.
      sign: before === "(" ? (WORD_BEFORE.exec(lead)?.[0] ?? "") : null,
      isBeside: Math.abs(distance) <= BESIDE,
    };
  });
  const signs = new Set(found.flatMap(({ sign, isBeside }) => (sign && isBeside ? sign : [])));
  const isKnown = ({ text, sign, mayBeOther }: (typeof found)[number]) =>
    text !== "" && !mayBeOther && (sign === null || signs.has(sign));
  // With one end renewed, a range would have other figures in it.
  const isOtherEnd = (one: (typeof found)[number], other: (typeof found)[number]) => {
    const [first, last] = one.start < other.start ? [one, other] : [other, one];
    const between = linesOfParagraph(one.paragraph).slice(first.start + first.length, last.start);
    return one.paragraph === other.paragraph && BETWEEN_ENDS.test(between);
  };
  const unknown = found.filter((one) => !isKnown(one));
  const isCertain = (one: (typeof found)[number]) =>
    isKnown(one) && !unknown.some((other) => isOtherEnd(one, other));
  const areCertain = new Map(found.map((one) => [one, isCertain(one)]));
  const certain = new Map(
    found
      .filter((one) => areCertain.get(one))
      .map((one) => [`${places.get(one.paragraph)} ${one.start}`, one] as const),
  );
  for (const { paragraph, start, length, text } of [...certain.values()].sort(
    (one, other) => other.start - one.start,
  ))
    writeAt(paragraph, start, length, text, tracking);
  /** "图4.5与图4.6" names two, of which the second one is meant. */
  const lastOf = ({ paragraph, start, end, meant }: Place) => {
    const kind = kindOf(was.get(meant)?.label ?? "").toLowerCase();
    const words = linesOfParagraph(paragraph).slice(start, end).toLowerCase();
    return { paragraph, start: start + (kind ? Math.max(0, words.lastIndexOf(kind)) : 0), end };
  };
  const placeNow = ({ paragraph, start, end }: Omit<Place, "meant">) => {
    const moved = [...certain.values()]
      .filter((one) => one.paragraph === paragraph && one.start < start)
      .reduce((sum, { text, length }) => sum + text.length - length, 0);
    return placeOf(linesOfParagraph(paragraph), start + moved, end + moved);
  };
  return {
    toCheck: found
      .filter((one) => !areCertain.get(one))
      .map(({ reference }) => [placeNow(lastOf(reference)), reference.now]),
    renewed: [...certain.values()].map(({ text, old, ...one }) => [
      placeNow({ ...one, end: one.start + text.length }),
      `was ${old}`,
    ]),
    placeNow: (one) => placeNow(lastOf(one)),
  };
}
