/*
 * Tables and figures are counted by fields, and each shows the number that Word saved in it last. Word renews them only
 * when somebody tells it to, so whoever adds or removes one does it.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { type ClauseNumber, spellNumber } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest, textOfParagraph } from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { type Field, fieldsIn, placeOfField, textOfField, writeField } from "./fields.ts";

const SEQUENCE = /^\s*SEQ\s+"?([^\s"\\]+)/i;
/** The number of the chapter, as in "Table 3.2". The style's name is in the language of the program. */
const CHAPTER = /^\s*STYLEREF\s+"?[^"\\]*?(\d)"?\s.*\\[nrsw]\b/i;
const REFERENCE = /^\s*REF\s+"?([^\s"\\]+)(?!.*\\[nrpw]\b)/i;
const FORMATS: Readonly<Record<string, string>> = {
  roman: "lowerRoman",
  ROMAN: "upperRoman",
  alphabetic: "lowerLetter",
  ALPHABETIC: "upperLetter",
};
/** What Word shows for a chapter without one. */
const NO_NUMBER = "0";
/** A number further behind belongs to no caption. */
const LONGEST_LABEL = 40;

/** Of new captions, as their writer counted, which may differ from how the whole document counts. */
export const typedLabels = new WeakMap<Element, string>();

/** "Table 2. Codes", "Table: Codes", "表1 各区", "Table A-1". Only a document with such captions tells that the second is one. */
export const CAPTION =
  /^\s*(\p{L}[\p{L}\p{M}]*)\.?\s*(?:((?:\p{Lu}[.–-])?\d+(?:[.–-]\d+)*)\s*)?(?:([.:：|–—-])(?!\d)|(?=\s|$))\s*/u;
const SENTENCE_END = /[.:!?。：！？；;,]\s*$/;
/** Word sets that of "Table 3-1" as a mark of its own. */
const HYPHEN = "\u2011";
const lettersOf = (one: Element): string =>
  one.localName === "noBreakHyphen" ? HYPHEN : one.localName === "t" ? (one.textContent ?? "") : "";

/** With those marks as the hyphens that they look like. */
export const wordsOf = (paragraph: Element): string =>
  [...elementsIn(paragraph, "*")]
    .map((one) => (one.localName === "br" ? "\n" : lettersOf(one)))
    .join("")
    .replaceAll(HYPHEN, "-");

/** What the field counts, such as "table", or nothing. */
export const sequenceOf = ({ instruction }: Field): string =>
  (SEQUENCE.exec(instruction)?.[1] ?? "").toLowerCase();

export const isSequence = (field: Field): boolean => sequenceOf(field) !== "";

export interface CaptionLine {
  readonly paragraph: Element;
  readonly label: string;
  readonly number: string;
  readonly isAboveTable: boolean;
}

interface Count {
  readonly fields: readonly Field[];
  /** What each field should show, by its first element. */
  readonly numbers: ReadonlyMap<Element, string>;
  /** What it does show. */
  readonly shown: ReadonlyMap<Element, string>;
  /** Struck out, but the numbers behind them go on from theirs until somebody accepts that. */
  readonly waiting: ReadonlySet<Element>;
}

/** Word keeps that of a struck field under another name. */
const struckInstructionOf = ({ code }: Field) =>
  code
    .filter(({ localName }) => localName === "delInstrText")
    .map(({ textContent }) => textContent)
    .join("");

/**
 * `typed` are captions whose number was a field with that instruction. Without `known` ones, the numbers that the file shows
 * tell which struck captions still count.
 */
async function countIn(
  file: OfficePackage,
  typed: ReadonlyMap<Element, string> = new Map(),
  known?: ReadonlySet<Element>,
): Promise<Count> {
  const text = await file.part(MAIN);
  const fields = fieldsIn(text);
  const byMark = new Map(fields.map((field) => [field.mark, field]));
  const numbers = new Map<Element, string>();
  const waiting = new Set(known);
  if (!fields.some(isSequence)) return { fields, numbers, shown: new Map(), waiting };
  const hasChapters = fields.some(({ instruction }) => CHAPTER.test(instruction));
  const clauses: ClauseNumbers = hasChapters ? await clauseNumbersIn(file) : new Map();
  const headings = await headingsOf(file);
  /** Each with the struck captions since the last one that stays. */
  const sequences = new Map<string, { count: number; chapter: string; struck: readonly Element[] }>();
  const chapters: { readonly number: string; readonly level: number }[] = [];
  /** Older programs read a second drawing of each text box, with the same numbers. */
  const drawn = new Map<Element | null, string[]>();

  const numberOf = (
    instruction: string,
    { shown = "", struck }: { shown?: string; struck?: Element } = {},
  ) => {
    const [, name = ""] = SEQUENCE.exec(instruction) ?? [];
    const [, above] = CHAPTER.exec(instruction) ?? [];
    if (above) return chapters.findLast(({ level }) => level === Number(above))?.number || NO_NUMBER;
    if (!name) return undefined;
    const switchOf = (letter: string) => new RegExp(`\\\\${letter}\\s*(\\d*)`, "i").exec(instruction)?.[1];
    const within = Number(switchOf("s"));
    const chapter = String(chapters.findLastIndex(({ level }) => level <= within));
    const before = sequences.get(name.toLowerCase());
    const isGoingOn = before && (!within || before.chapter === chapter);
    const last = isGoingOn ? before.count : 0;
    const start = switchOf("r");
    const [, format = ""] = /\\\*\s*(roman|alphabetic)/i.exec(instruction) ?? [];
    const spell = (count: number) => spellNumber(count, FORMATS[format] ?? "decimal");
    let count = start ? Number(start) : switchOf("c") === undefined ? last + 1 : last;
    const passed = isGoingOn && !known && !struck && spell(count) !== shown ? before.struck : [];
    const isWithout = passed.findIndex((_, index) => spell(count - index - 1) === shown) + 1;
    for (const one of passed.slice(0, isWithout)) waiting.delete(one);
    count -= isWithout;
    const others = (isGoingOn && before.struck) || [];
    sequences.set(name.toLowerCase(), { count, chapter, struck: struck ? [...others, struck] : [] });
    return switchOf("h") === undefined ? spell(count) : "";
  };
  for (const one of elementsIn(text, "*")) {
    const level = one.localName === "p" && headings.get(styleOf(one));
    if (level && textOfParagraph(one))
      chapters.push({ level, number: numberAlone(clauses.get(one)?.label ?? "") });
    const lost = typed.get(one);
    if (lost) numberOf(lost);
    const field = byMark.get(one);
    if (!field) continue;
    const struck = struckInstructionOf(field);
    if (SEQUENCE.test(struck) && (known?.has(one) ?? true)) {
      numberOf(struck, { struck: one });
      waiting.add(one);
    }
    const drawing = nearest(one, ["AlternateContent"]);
    const isSecond = nearest(one, ["Fallback"]) !== null;
    const number = isSecond
      ? drawn.get(drawing)?.shift()
      : numberOf(field.instruction, { shown: textOfField(field) });
    if (number === undefined) continue;
    numbers.set(one, number);
    if (drawing && !isSecond) drawn.set(drawing, [...(drawn.get(drawing) ?? []), number]);
  }
  return {
    fields,
    numbers,
    shown: new Map(fields.map((field) => [field.mark, textOfField(field)])),
    waiting,
  };
}

/** "3" of "Chapter 3." and of "第3章", as Word shows it before the count. */
export const numberAlone = (label: string): string =>
  label
    .replace(/(?![〇零一二三四五六七八九十百])\p{sc=Han}/gu, " ")
    .replace(/[\s.]+$/, "")
    .replace(/^.*\s/s, "");

export const styleOf = (paragraph: Element) =>
  elementsIn(paragraph, "pStyle")[0]?.getAttribute("w:val") ?? "";

/** By their names, which are the same in every language. */
async function stylesIn(file: OfficePackage): Promise<Map<string, string>> {
  const styles = file.has("word/styles.xml") ? elementsIn(await file.part("word/styles.xml"), "style") : [];
  const nameOf = (style: Element) => elementsIn(style, "name")[0]?.getAttribute("w:val") ?? "";
  return new Map(styles.map((style) => [nameOf(style).toLowerCase(), style.getAttribute("w:styleId") ?? ""]));
}

export const styleNamed = async (file: OfficePackage, name: string) => (await stylesIn(file)).get(name);

/** The levels of their styles. */
export async function headingsOf(file: OfficePackage): Promise<Map<string, number>> {
  return new Map(
    [...(await stylesIn(file))].flatMap(([name, id]) => {
      const [, level] = /^heading (\d)$/.exec(name) ?? [];
      return level ? [[id, Number(level)] as const] : [];
    }),
  );
}

export const isPicture = (block: Element | null): boolean =>
  block?.localName === "p" &&
  ["drawing", "pict", "object"].some((name) => elementsIn(block, name).length) &&
  !textOfParagraph(block).trim();

/** As the extracted text calls one. In a new text it is an old one that stays. */
export const OLD_PICTURE = "[Picture]";
/** One that goes, while others beside it stay. */
export const NO_PICTURE = "[No picture]";

const isCalled = (paragraph: Element | null, mark: string) =>
  paragraph?.localName === "p" && textOfParagraph(paragraph).trim() === mark;
export const isOldPicture = (paragraph: Element | null): boolean => isCalled(paragraph, OLD_PICTURE);
export const isNoPicture = (paragraph: Element | null): boolean => isCalled(paragraph, NO_PICTURE);

const isTable = (block: Element | null) => block?.localName === "tbl";
export const isThing = (block: Element | null) => isTable(block) || isPicture(block);

/** "Fig. 2-1 Lakes" names in another script what "图 2-1 湖泊" does. */
export function areInTwoLanguages(line: string, other: string): boolean {
  const [one, two] = [CAPTION.exec(line), CAPTION.exec(other)];
  const isLatin = (found: RegExpExecArray | null) => /^\p{sc=Latin}/u.test(found?.[1] ?? "");
  return Boolean(one?.[2] && two?.[2]) && isLatin(one) !== isLatin(two);
}

/**
 * The line right above or below with the same caption in another language. Where a figure's two stand above a table's two, the
 * languages take turns, so they are paired from the first.
 */
export function otherLanguageOf(line: Element): Element | null {
  const sameBeside = (one: Element, side: Side) => {
    const other = beside(one, side);
    const isSame = other?.localName === "p" && areInTwoLanguages(wordsOf(one), wordsOf(other));
    return isSame ? other : null;
  };
  let isSecond = false;
  for (let one = sameBeside(line, "previousSibling"); one; one = sameBeside(one, "previousSibling"))
    isSecond = !isSecond;
  return sameBeside(line, isSecond ? "previousSibling" : "nextSibling");
}

/** That of the two which stands below this line. */
export function secondLineOf(line: Element): Element | null {
  const other = otherLanguageOf(line);
  return other === beside(line, "nextSibling") ? other : null;
}

/**
 * A line beside a table or a picture that begins as captions do, and is no sentence such as "Table 2 shows the codes:". The
 * same caption in another language may stand between them.
 */
export function captionLineOf(paragraph: Element): CaptionLine[] {
  if (paragraph.localName !== "p" || elementsIn(paragraph, "numPr").length) return [];
  const text = textOfParagraph(paragraph);
  const [head = "", label = "", number = "", mark = ""] = CAPTION.exec(text) ?? [];
  const isCaption = mark || (number && !(text.length > head.length && SENTENCE_END.test(text)));
  if (!isCaption) return [];
  const isNamed = (block: Element | null) => isThing(block) || isOldPicture(block);
  const sides = (["previousSibling", "nextSibling"] as const).map((side) => {
    const next = beside(paragraph, side);
    return [next, next && beside(next, side)] as const;
  });
  // A list of figures has hundreds of such lines, and nothing that they stand beside.
  if (!sides.flat().some(isNamed)) return [];
  const other = otherLanguageOf(paragraph);
  const [above = null, below = null] = sides.map(([next, beyond]) =>
    next && next === other ? beyond : next,
  );
  if (![above, below].some(isNamed)) return [];
  return [{ paragraph, label, number, isAboveTable: isTable(below) && !(other && isThing(above)) }];
}

type Side = "previousSibling" | "nextSibling";

/** Old blocks that still stand above the new ones which take their place. */
export const leavingBlocks = new WeakSet<Element>();

/** What stands there once the leaving blocks are gone, which see each other until then. */
export function beside(block: Element, side: Side): Element | null {
  const isPassed = (one: Element) =>
    one.nodeType !== 1 || (leavingBlocks.has(one) && !leavingBlocks.has(block));
  let next = block[side] as Element | null;
  while (next && isPassed(next)) next = next[side] as Element | null;
  return next;
}

/** The instructions of their fields, by their paragraphs. */
const captionsIn = ({ fields }: Count): Map<Element, string> =>
  new Map(
    fields.filter(isSequence).flatMap(({ mark, instruction }) => {
      const paragraph = nearest(mark, ["p"]);
      return paragraph ? [[paragraph, instruction] as const] : [];
    }),
  );

/** Such as "Table 2", by the paragraphs of the captions. */
function labelsIn({ fields }: Count): ClauseNumbers {
  const labels = new Map<Element, ClauseNumber>();
  for (const field of fields.filter(isSequence)) {
    const paragraph = nearest(field.mark, ["p"]);
    const pieces = paragraph ? [...elementsIn(paragraph, "*")] : [];
    const last = field.pieces.at(-1);
    const upTo = last ? pieces.slice(0, pieces.indexOf(last) + 1) : [];
    const label = upTo.map(lettersOf).join("").replaceAll(HYPHEN, "-").trim();
    if (paragraph && label.length <= LONGEST_LABEL && /\p{L}/u.test(label))
      labels.set(paragraph, asClause(label));
  }
  return labels;
}

export const asClause = (label: string): ClauseNumber => ({ label, path: [label], level: 0, list: "" });

export const inFull = (labels: ClauseNumbers): ClauseNumbers => labels;

/** "Fig. 2", as many write in their text. */
export const shortened = (labels: ClauseNumbers): ClauseNumbers =>
  new Map(
    [...labels].map(([paragraph, { label }]) => [
      paragraph,
      asClause(label.replace(/^(\p{L}{3})\p{L}+/u, "$1.")),
    ]),
  );

const typedCaptionsIn = (text: Document, counted: ClauseNumbers) =>
  elementsIn(text, "p")
    .flatMap(captionLineOf)
    .filter(({ paragraph, number }) => /^\d+$/.test(number) && !counted.has(paragraph));

/** What typed captions should be called now that others stand before them, or don't any more. */
function movedOn(before: readonly CaptionLine[], after: readonly CaptionLine[]): [Element, ClauseNumber][] {
  const [added, gone] = [othersBefore(after, before), othersBefore(before, after)];
  return before.flatMap(({ paragraph, label, number }) => {
    const [more, less] = [added.get(paragraph), gone.get(paragraph)];
    if (more === undefined || less === undefined) return [];
    return [[paragraph, asClause(`${label} ${Number(number) + more - less}`)]];
  });
}

/** For each line that is in both, how many before it with its word are not. */
function othersBefore(lines: readonly CaptionLine[], others: readonly CaptionLine[]): Map<Element, number> {
  const common = new Set(others.map(({ paragraph }) => paragraph));
  const [counts, result] = [new Map<string, number>(), new Map<Element, number>()];
  for (const { paragraph, label } of lines) {
    const count = counts.get(label) ?? 0;
    if (common.has(paragraph)) result.set(paragraph, count);
    else counts.set(label, count + 1);
  }
  return result;
}

/** The words of those bookmarks that hold such a number, which is what a reference to them shows. */
function bookmarksIn(text: Document, { numbers }: Count): Map<string, string> {
  const [words, open, counted] = [new Map<string, string>(), new Map<string, string>(), new Set<string>()];
  for (const one of elementsIn(text, "*")) {
    const id = one.getAttribute("w:id") ?? "";
    if (one.localName === "bookmarkStart") open.set(id, (one.getAttribute("w:name") ?? "").toLowerCase());
    else if (one.localName === "bookmarkEnd") open.delete(id);
    for (const name of open.values()) {
      if (numbers.has(one)) counted.add(name);
      words.set(name, (words.get(name) ?? "") + lettersOf(one));
    }
  }
  return new Map([...words].filter(([name]) => counted.has(name)));
}

/** What the field shows, cut at such hyphens. */
function partsOf({ pieces: [first], pieces }: Field): Element[][] {
  const paragraph = first && nearest(first, ["p"]);
  const parts: Element[][] = [[]];
  for (const one of paragraph ? elementsIn(paragraph, "*") : [])
    if (pieces.includes(one)) parts.at(-1)?.push(one);
    else if (lettersOf(one) === HYPHEN && parts.at(-1)?.length) parts.push([]);
  return parts.filter(({ length }) => length);
}

const CASES = [
  (text: string) => text,
  (text: string) => text.toLowerCase(),
  (text: string) => text.toUpperCase(),
];

interface Renewed {
  /** The captions before and after the change, for the references to them that are typed. */
  readonly was: ClauseNumbers;
  readonly now: ClauseNumbers;
  /** Those that are new, as they were typed. */
  readonly typed: ClauseNumbers;
  /** References whose number is not certain, each with what it should be. */
  readonly toCheck: readonly (readonly [place: string, now: string])[];
}

/** To be called before a change of the `file`, and its answer after that. */
export async function watchCaptions(
  file: OfficePackage,
): Promise<(tracking: Tracking | null) => Promise<Renewed>> {
  const text = await file.part(MAIN);
  const before = await countIn(file);
  const [was, old] = [labelsIn(before), bookmarksIn(text, before)];
  const typed = typedCaptionsIn(text, was);
  const counted = captionsIn(before);
  return async (tracking) => {
    // A translated caption may have lost its field, and is one still.
    const kept = captionsIn(await countIn(file, new Map(), before.waiting));
    const lost = new Map(
      [...counted].filter(([caption]) => !kept.has(caption) && /\d/.test(textOfParagraph(caption))),
    );
    const after = await countIn(file, lost, before.waiting);
    const toCheck: [string, string][] = [];
    const isCountedAnew = ({ mark }: Field) => before.numbers.get(mark) !== after.numbers.get(mark);
    // Those that nobody has renewed for long are renewed as a whole, or two captions would show one number.
    const renewedSequences = new Set(after.fields.filter(isCountedAnew).map(sequenceOf).filter(Boolean));
    for (const field of after.fields) {
      const [former, number] = [before.numbers.get(field.mark), after.numbers.get(field.mark)];
      const isRenewed = renewedSequences.has(sequenceOf(field));
      if (!number || number === textOfField(field) || !(isRenewed || isCountedAnew(field))) continue;
      const isCertain = isRenewed || former === undefined || former === before.shown.get(field.mark);
      if (isCertain) writeField(field, number, tracking);
      else toCheck.push([placeOfField(field), number]);
    }
    const renewed = await countIn(file, lost, before.waiting);
    const words = bookmarksIn(text, renewed);
    for (const field of renewed.fields) {
      const [, name = ""] = REFERENCE.exec(field.instruction) ?? [];
      const [former, present] = [old, words].map((all) => all.get(name.toLowerCase()));
      const parts = partsOf(field);
      const shown = parts.map((pieces) => pieces.map(lettersOf).join("")).join(HYPHEN);
      if (!former || !present || former === present || !shown || shown === present) continue;
      const change = CASES.find((written) => written(former) === shown);
      const texts = change?.(present).split(HYPHEN);
      if (texts?.length === parts.length)
        for (const [index, pieces] of parts.entries())
          writeField({ ...field, pieces }, texts[index] ?? "", tracking);
      else toCheck.push([placeOfField(field), present]);
    }
    const now = labelsIn(renewed);
    const asTyped = [...now.keys()].flatMap((paragraph) => {
      const label = typedLabels.get(paragraph);
      return label ? [[paragraph, asClause(label)] as const] : [];
    });
    const present = typedCaptionsIn(text, now);
    return {
      was: new Map([
        ...was,
        ...typed.map(({ paragraph, label, number }) => [paragraph, asClause(`${label} ${number}`)] as const),
      ]),
      now: new Map([...now, ...movedOn(typed, present)]),
      typed: new Map(asTyped),
      toCheck,
    };
  };
}
