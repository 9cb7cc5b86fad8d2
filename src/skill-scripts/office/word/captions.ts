/*
 * Tables and figures are counted by fields, and each shows the number that Word saved in it last. Word renews them only
 * when somebody tells it to, so whoever adds or removes one does it.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { withPlainDigits } from "../../../shared/values/index.ts";
import { type ClauseNumber, spellNumber } from "../../../shared/word-numbering/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import {
  childrenOf,
  hasOtherThanText,
  isOn,
  linesOfParagraph,
  nearest,
  textOfParagraph,
} from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import { type ClauseNumbers, clauseNumbersIn, MAIN, withoutNumbers } from "./clause-numbers.ts";
import {
  type Field,
  fieldsIn,
  placeOfField,
  startOf,
  textOfField,
  wantedNumber,
  writeField,
} from "./fields.ts";
import { labelOfFormula } from "./formula-numbers.ts";
import { HAN_NUMBER, JOINT_SIGN, plainNumber } from "./typed-numbers.ts";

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

/** Of new captions and formulas, as their writer counted, which may differ from how the whole document counts. */
export const typedLabels = new WeakMap<Element, string>();

const COUNT = String.raw`(?:\d+|${HAN_NUMBER})`;
const NUMBER = String.raw`(?:\p{Lu}${JOINT_SIGN}?)?${COUNT}(?:${JOINT_SIGN}${COUNT})*`;
/** A sign alone may be a word, as "图" and "표" are. A letter alone is that of a choice or a quantity: "A. 1 Ω", "U: 6 V". */
const WORD = String.raw`(?:[\p{sc=Han}\p{sc=Hangul}]|\p{L}(?=\p{M}*\p{L}))[\p{L}\p{M}]*`;

/**
 * "Table 2. Codes", "Table: Codes", "表1 各区", "表1各区", "表1pH", "Table A-1", "Table S1", "图四—2 湖". Only a document with
 * such captions tells that the second is one, and that those without a blank are. "图1a" is a part of one.
 */
export const CAPTION = new RegExp(
  String.raw`^\s*(${WORD})(?<!\p{L}${HAN_NUMBER})\.?\s*` +
    String.raw`(?:(?:[(（](?=${NUMBER}[)）]))?(${NUMBER})(?:(?<=[(（]${NUMBER})[)）])?\s*)?` +
    String.raw`(?:([.:：|–—-])(?!\d|${HAN_NUMBER}(?!\p{L}))|(?=\s|$)|(?<=[\d)）])(?=[\p{Lu}\p{Lo}\p{Ps}\p{Pi}])|` +
    String.raw`(?<=^\s*(?!\p{sc=Latin})\p{L}.*\d)(?=\p{Ll}(?![\s.,;:、，。)）~–-])))\s*`,
  "u",
);
/**
 * What may be a number of something else stays as it is typed, as in "Day 2: Leaves", "Time 1 s" and "Answer 2", or it would change
 * with the figures around it. Where an unusual word does name figures, whoever changes their order is told of it.
 */
export const NAME_OF_FIGURE = new RegExp(
  `^(?:${[
    "[附插续續]?[图圖図表]|照片|地图|그림|표|(?:ال)?(?:شكل|جدول|صورة|خريطة|رسم|مخطط)",
    "fig(?:s|ure|ura|uur|ur)?|tab(?:le|leau|elle|el|la|ela|ella|lo|ulka)?|abb(?:ildung)?|obr(?:ázek)?|rys(?:unek)?",
    "рис(?:унок)?|табл(?:ица)?|şekil|hình|bảng|gambar",
    "chart|diagram|graph|illustration|image|map|photo|picture|scheme",
  ].join("|")})$`,
  "iu",
);
/** Parts two that stand side by side, as their pictures do. */
export const NEXT_CAPTION = /\n|(?:\t|[^\S\n]{2,})(?=\s*\p{L})/u;
export const isTab = (one: Element) => one.localName === "tab" && one.parentNode?.nodeName === "w:r";
export const SENTENCE_END = /[.:!?。：！？；;,]\s*$/;
/** Whether words follow the number at once, as in "表1各区", but also in "图1显示各区" and "摄于2023年4月". */
const isJoined = (line: string, [head]: RegExpExecArray) => head.length < line.length && /\d$/.test(head);

/** For a text that has no document around it yet. */
export function captionIn(line: string): RegExpExecArray | null {
  const found = CAPTION.exec(line);
  return found && isJoined(line, found) && SENTENCE_END.test(line) ? null : found;
}

/** Word sets that of "Table 3-1" as a mark of its own. */
const HYPHEN = "\u2011";
const lettersOf = (one: Element, isStruck = false): string =>
  one.localName === "noBreakHyphen"
    ? HYPHEN
    : one.localName === (isStruck ? "delText" : "t")
      ? (one.textContent ?? "")
      : "";

/** With those marks as the hyphens that they look like. */
const lineOf = (all: readonly Element[], isStruck = false): string =>
  all
    .map((one) => (one.localName === "br" ? "\n" : lettersOf(one, isStruck)))
    .join("")
    .replaceAll(HYPHEN, "-");

export const wordsOf = (paragraph: Element): string => lineOf(elementsIn(paragraph, "*"));

/** What the field counts, such as "table", or nothing. */
export const sequenceOf = ({ instruction }: Pick<Field, "instruction">): string =>
  (SEQUENCE.exec(instruction)?.[1] ?? "").toLowerCase();

export const isSequence = (field: Field): boolean => sequenceOf(field) !== "";
export const isChapterNumber = ({ instruction }: Field): boolean => CHAPTER.test(instruction);

/** What the field is and shows, or did before somebody struck it out. */
const inFile = ({ instruction, pieces, struck }: Field) =>
  struck.instruction ? struck : { instruction, pieces };

/** Older programs read a second drawing of each text box, with the same numbers. */
const isDrawnAgain = ({ mark }: Field) => nearest(mark, ["Fallback"]) !== null;

const isInserted = ({ mark }: Field) => nearest(mark, ["ins", "moveTo"]) !== null;

/** Earlier versions had Word count "A. 1 Ω" below a picture, whose figure then changed with the questions around it. */
export const choicesCounted = (text: Document): Field[] =>
  fieldsIn(text).filter((field) => {
    const [, letter = ""] = SEQUENCE.exec(field.instruction) ?? [];
    if (!/^[\p{Lu}\p{Ll}]$/u.test(letter)) return false;
    const [paragraph, start] = startOf(field);
    const before = paragraph && linesOfParagraph(paragraph).slice(0, start).trim();
    return before === `${letter}.`;
  });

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

/**
 * Without `known` ones, the numbers that the file shows tell which struck captions still count. Those that somebody has
 * `inserted` may be left out.
 */
async function countIn(
  file: OfficePackage,
  known?: ReadonlySet<Element>,
  inserted: ReadonlySet<Element> = new Set(),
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
    for (const one of passed.slice(0, isWithout)) {
      waiting.delete(one);
      numbers.delete(one);
    }
    count -= isWithout;
    const others = (isGoingOn && before.struck) || [];
    sequences.set(name.toLowerCase(), { count, chapter, struck: struck ? [...others, struck] : [] });
    return switchOf("h") === undefined ? spell(count) : "";
  };
  for (const one of elementsIn(text, "*")) {
    const level = one.localName === "p" && headings.get(styleOf(one));
    if (level && textOfParagraph(one))
      chapters.push({ level, number: numberAlone(clauses.get(one)?.label ?? "") });
    const field = byMark.get(one);
    if (!field || inserted.has(one)) continue;
    const { instruction: struck } = field.struck;
    if (SEQUENCE.test(struck) && (known?.has(one) ?? true)) {
      const number = numberOf(struck, { struck: one });
      if (number) numbers.set(one, number);
      waiting.add(one);
    }
    const drawing = nearest(one, ["AlternateContent"]);
    const isSecond = isDrawnAgain(field);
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
    shown: new Map(fields.map((field) => [field.mark, textOfField(inFile(field))])),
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

/** The levels of their styles. Papers in a book have some of their own, such as "heading 1 (2)". */
export async function headingsOf(file: OfficePackage): Promise<Map<string, number>> {
  return new Map(
    [...(await stylesIn(file))].flatMap(([name, id]) => {
      const [, level] = /^heading (\d)(?: \(\d+\))?$/.exec(name) ?? [];
      return level ? [[id, Number(level)] as const] : [];
    }),
  );
}

const hasPicture = (block: Element | null) =>
  block !== null && ["drawing", "pict", "object"].some((name) => elementsIn(block, name).length);

export const isPicture = (block: Element | null): boolean =>
  block?.localName === "p" && hasPicture(block) && !textOfParagraph(block).trim();

/** Whoever breaks the line below a picture has its caption in the same paragraph. Another page may begin there, too. */
export const holdsItsPicture = (paragraph: Element): boolean =>
  hasPicture(paragraph) &&
  /^\s*\n/.test(wordsOf(paragraph)) &&
  !elementsIn(paragraph, "br").some((one) => one.getAttribute("w:type") === "page");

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
    return isSame && [one, other].every(isNumbered) ? other : null;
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

/** The words right behind the number of those that are captions, which stay so when the others have gone or count on. */
const joinedWords = new WeakMap<Element, string>();

/** "3-22025", and what else the number may be where the words behind it begin with a digit: "3-2", "3-22" and so on. */
function waysToCut(number: string): string[] {
  const [, chapter = "", count = ""] = /^(.*?)(\d+)$/.exec(number) ?? [];
  return [number, ...Array.from(count.slice(1), (_, index) => chapter + count.slice(0, index + 1))];
}

/**
 * The number of a line that begins as captions do. Where words follow it at once, as in "表1各区" and "表12025年各区", the
 * document tells it: Word counts it, or it stands beside in another language, or others count on. Null for what is no caption.
 */
export function numberOf(line: Element): string | null {
  const text = wordsOf(line);
  const found = CAPTION.exec(text);
  const [, , number = ""] = found ?? [];
  if (!found || !isJoined(text, found)) return number;
  const start = text.indexOf(number);
  const known = joinedWords.get(line);
  if (known && text.endsWith(known) && text.length - known.length > start)
    return text.slice(start, text.length - known.length);
  const around = (["previousSibling", "nextSibling"] as const).map((side) => {
    const other = beside(line, side);
    return other?.localName === "p" ? wordsOf(other) : "";
  });
  const others = [...text.split("\n").slice(1), ...around].flatMap((words) =>
    areInTwoLanguages(text, words) ? (CAPTION.exec(words)?.[2] ?? []) : [],
  );
  const counted = fieldsIn(line).filter(isSequence).map(labelOf);
  const ways = waysToCut(number);
  const own =
    ways.find((way) => counted.some((label) => label.endsWith(way))) ??
    ways.find((way) => others.includes(way)) ??
    (isCountedByWord(line, number) ? number : numberInRow(line, found, ways));
  if (own) joinedWords.set(line, text.slice(start + own.length));
  return own ?? null;
}

const isNumbered = (line: Element) => numberOf(line) !== null;

const isCountedByWord = (line: Element, number = "") =>
  fieldsIn(line).some((field) => isSequence(field) && number.endsWith(textOfField(field)));

/** Looked for first, since a long text may have thousands of lines such as "共3个". */
const isNearThing = (line: Element) =>
  (["previousSibling", "nextSibling"] as const).some((side) => {
    let one = beside(line, side);
    for (let lines = 0; one && lines < MOST_LINES && !isThing(one) && !isOldPicture(one); lines += 1)
      one = beside(one, side);
    return isThing(one) || isOldPicture(one);
  });

/**
 * The one that other lines with this word count on from, where it is the word that is counted: what follows the
 * number is the same in all of "摄于2023年" and "摄于2024年". "第3章" and "ZK3井" are other names.
 */
function numberInRow(
  line: Element,
  [, label = "", number = ""]: RegExpExecArray,
  ways: readonly string[],
): string | undefined {
  if (label === "第" || /^\p{sc=Latin}/u.test(label) || !isNearThing(line)) return undefined;
  const [, chapter = ""] = /^(.*?)\d+$/.exec(number) ?? [];
  const named = new RegExp(`${label}\\s*[(（]?${NUMBER}(?!\\d)[)）]?(.?)`, "gu");
  const behind = new Set<string>();
  const counts: number[][] = [];
  let place = 0;
  for (let one = line.parentNode?.firstChild ?? null; one; one = one.nextSibling) {
    if (one === line) place = counts.length;
    if (!one.textContent?.includes(label)) continue;
    const text = one.localName === "p" ? wordsOf(one as Element) : "";
    for (const [, sign = ""] of text.matchAll(named)) behind.add(sign);
    for (const part of text.split(NEXT_CAPTION).slice(Number(one === line))) {
      const found = part.trimStart().startsWith(label) ? captionIn(part) : null;
      const other = found?.[1] === label && found[2]?.startsWith(chapter) && found[2].slice(chapter.length);
      if (other) counts.push(waysToCut(other).map(Number));
    }
  }
  const isBetween = (count: number) =>
    (counts[place - 1] ?? [0]).includes(count - 1) && (counts[place]?.includes(count + 1) ?? true);
  const isNext = (count: number) => counts.some(([one = 0]) => Math.abs(one - count) === 1);
  if (behind.size < 2 || !counts.length) return undefined;
  const countOf = (way: string) => Number(way.slice(chapter.length));
  return ways.find((way) => isBetween(countOf(way)) || (way === number && isNext(countOf(way))));
}

/** Of a line that begins as captions do, wherever it stands. */
export function captionWordsOf(paragraph: Element): Pick<CaptionLine, "label" | "number"> | null {
  if (paragraph.localName !== "p" || elementsIn(paragraph, "numPr").length) return null;
  const text = textOfParagraph(paragraph);
  const [head = "", label = "", number = "", mark = ""] = CAPTION.exec(text) ?? [];
  const isCaption =
    mark ||
    (number &&
      (!(text.length > head.length && SENTENCE_END.test(text)) || isCountedByWord(paragraph, number)));
  const own = isCaption ? numberOf(paragraph) : null;
  return own === null ? null : { label, number: own };
}

/** What is above stands on another page then. */
const beginsPage = (line: Element) => elementsIn(line, "pageBreakBefore").some(isOn);

/** More text is none that belongs to a picture. */
const MOST_LINES = 4;
const LONGEST_LINE = 200;
const FIRST_PART = /^\s*[(（]?a[)）]/i;
/** Below a picture that others of the same figure stand above. */
const LATER_PART = /^\s*[(（]?[b-z][)）]/i;

/** The lines above it, up to the first of the pictures that they stand below. */
export function linesBelowPictures(caption: Element): Element[] {
  const numbered = (one: Element | null) => {
    const words = one && captionWordsOf(one);
    return words?.number ? words : null;
  };
  const own = numbered(caption);
  // In a list of captions each stands above the next.
  if (!own || beginsPage(caption) || numbered(beside(caption, "nextSibling"))?.label === own.label) return [];
  const isLine = (one: Element | null): one is Element => {
    const text = one?.localName === "p" && !hasOtherThanText(one) ? textOfParagraph(one) : "";
    return text.trim() !== "" && text.length <= LONGEST_LINE && !numbered(one);
  };
  const first = secondLineOf(caption) ? caption : (otherLanguageOf(caption) ?? caption);
  const found: Element[] = [];
  for (let isGoingOn = true; isGoingOn; ) {
    const lines: Element[] = [];
    let above = beside(found[0] ?? first, "previousSibling");
    for (; lines.length < MOST_LINES && isLine(above); above = beside(above, "previousSibling"))
      lines.unshift(above);
    if (!lines[0] || !isPicture(above)) break;
    isGoingOn = LATER_PART.test(textOfParagraph(lines[0]));
    found.unshift(...lines);
    for (; above && isPicture(above); above = beside(above, "previousSibling")) found.unshift(above);
  }
  return found;
}

/**
 * Whether captions with this word stand below what they name. The nearest one tells it that has something on one side alone, and
 * where all others have a picture on both, this one does.
 */
function areBelow(caption: Element, label: string): boolean | undefined {
  let isOneOfSeveral = false;
  const sideOf = (line: Element) => {
    if (!textOfParagraph(line).trimStart().startsWith(label) || captionWordsOf(line)?.label !== label)
      return 0;
    const [above, below] = thingsBeside(line).map(isThing);
    const isOverLine = above || linesBelowPictures(line).length > 0;
    isOneOfSeveral ||= line !== caption && (below || isOverLine);
    return Number(below) - Number(isOverLine);
  };
  let ends: (Element | null)[] = [caption, caption];
  while (ends.some(Boolean)) {
    ends = ends.map((one, index) => one && beside(one, index ? "nextSibling" : "previousSibling"));
    const side = ends.map((one) => (one ? sideOf(one) : 0)).find(Boolean);
    if (side) return side < 0;
  }
  return isOneOfSeveral ? sideOf(caption) < 0 : undefined;
}

/**
 * The pictures above this caption with the lines between, such as "(a) Before  (b) After" or "Note: …". Nothing where it stands
 * right below them, and for "Invoice 12" below a logo and an address.
 */
function picturesAndLinesOver(caption: Element): Element[] {
  const over = linesBelowPictures(caption);
  if (!over.length) return [];
  const isBelow = areBelow(caption, captionWordsOf(caption)?.label ?? "");
  const isOfLines = () =>
    !thingsBeside(caption).slice(1).some(isThing) &&
    (fieldsIn(caption).some(isSequence) ||
      FIRST_PART.test(textOfParagraph(over.find((one) => !isPicture(one)) as Element)));
  return isBelow || isOfLines() ? over : [];
}

const isNamed = (block: Element | null) => isThing(block) || isOldPicture(block);

/** Whoever presses Enter once more has one between a picture and its caption. */
export const isEmptyLine = (block: Element | null): boolean =>
  block?.localName === "p" &&
  !textOfParagraph(block).trim() &&
  !hasOtherThanText(block) &&
  !["sectPr", "br"].some((name) => elementsIn(block, name).length) &&
  !beginsPage(block);

/** What stands above and below a caption, which may go on in another language there. */
export function thingsBeside(caption: Element): [above: Element | null, below: Element | null] {
  const other = otherLanguageOf(caption);
  const at = (side: Side) => {
    const next = beside(caption, side);
    return next && next === other ? beside(next, side) : next;
  };
  const behindEmpty = (next: Element | null, side: Side) => {
    let one = next;
    while (one && isEmptyLine(one)) one = beside(one, side);
    return isNamed(one) ? one : next;
  };
  const [above, below] = [beginsPage(caption) ? null : at("previousSibling"), at("nextSibling")];
  if ([above, below].some(isNamed)) return [above, below];
  return [behindEmpty(above, "previousSibling"), behindEmpty(below, "nextSibling")];
}

/**
 * A line that begins as captions do beside a table or a picture, or below the lines of one, and is no sentence such as "Table 2
 * shows the codes:".
 */
export function captionLineOf(paragraph: Element): CaptionLine[] {
  const { label, number } = captionWordsOf(paragraph) ?? {};
  // "January 2027" below the table for two signatures is a date.
  if (label === undefined || number === undefined || /^[12]\d{3}$/.test(number)) return [];
  if (number && holdsItsPicture(paragraph)) return [{ paragraph, label, number, isAboveTable: false }];
  const isBelowLines = picturesAndLinesOver(paragraph).length > 0;
  const sides = (["previousSibling", "nextSibling"] as const).flatMap((side) => {
    const next = beside(paragraph, side);
    return [next, next && beside(next, side)];
  });
  // A list of figures has hundreds of such lines, and nothing that they stand beside.
  if (!isBelowLines && !sides.some((one) => isNamed(one) || isEmptyLine(one))) return [];
  const [above, below] = thingsBeside(paragraph);
  if (!isBelowLines && ![above, below].some(isNamed)) return [];
  const isAboveTable = isTable(below) && !isBelowLines && !(otherLanguageOf(paragraph) && isThing(above));
  return [{ paragraph, label, number, isAboveTable }];
}

export type Side = "previousSibling" | "nextSibling";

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

/** "Table 2" up to the end of the field, from the beginning of its line. Nothing for a number without a word. */
function labelOf(field: Field): string {
  const { pieces } = inFile(field);
  const paragraph = nearest(field.mark, ["p"]);
  const all = paragraph ? [...elementsIn(paragraph, "*")] : [];
  const last = pieces.at(-1);
  const upTo = last ? all.slice(0, all.indexOf(last) + 1) : [];
  const behindTab = upTo.slice(upTo.findLastIndex(isTab) + 1);
  const [line, lineBehindTab] = [upTo, behindTab].map((some) =>
    lineOf(some, field.struck.instruction !== ""),
  ) as [string, string];
  const label =
    (/\p{L}/u.test(lineBehindTab) ? lineBehindTab : line).split(NEXT_CAPTION).at(-1)?.trim() ?? "";
  return label.length <= LONGEST_LABEL && /\p{L}/u.test(label) ? label : "";
}

/** What a caption is known by, also when the one before it in its line has gone. */
const keys = new WeakMap<Element, Element>();

/** Such as "Table 2", by the paragraphs of the captions, and by its field where another one stands there before it. */
function labelsIn({ fields, numbers }: Pick<Count, "fields" | "numbers">): Map<Element, ClauseNumber> {
  const labels = new Map<Element, ClauseNumber>();
  for (const field of fields.filter((one) => isSequence(one) || numbers.has(one.mark))) {
    const paragraph = nearest(field.mark, ["p"]);
    const label =
      sequenceOf(inFile(field)) && !isDrawnAgain(field) && (labelOfFormula(field) || labelOf(field));
    const first = paragraph && labels.get(paragraph);
    // The same in another language.
    const isSame = first && numberIn(first.label) === numberIn(label || "");
    if (!paragraph || !label || isSame) continue;
    const key = keys.get(field.mark) ?? (first ? field.mark : paragraph);
    keys.set(field.mark, key);
    labels.set(key, asClause(label));
  }
  return labels;
}

export const asClause = (label: string): ClauseNumber => ({ label, path: [label], level: 0, list: "" });

/** One that was `known` stays a caption when its picture has gone. Those of a pair may stand in the cells below it. */
export const isStillCaption = (line: Element, known: ReadonlySet<Element>): boolean =>
  captionLineOf(line).length > 0 ||
  (known.has(line) && captionWordsOf(line) !== null) ||
  (captionWordsOf(line) !== null && isBelowPictures(nearest(line, ["tr"])));

function isBelowPictures(row: Element | null): boolean {
  const rows = row?.parentNode ? childrenOf(row.parentNode as Element) : [];
  return hasPicture(row) || hasPicture(rows[rows.indexOf(row as Element) - 1] ?? null);
}

/**
 * The words of those bookmarks that hold such a number, which is what a reference to them shows. It does so too while they
 * are struck out.
 */
function bookmarksIn(text: Document, { numbers }: Count): Map<string, string> {
  const [open, counted] = [new Map<string, string>(), new Set<string>()];
  const [words, struck] = [new Map<string, string>(), new Map<string, string>()];
  for (const one of elementsIn(text, "*")) {
    const id = one.getAttribute("w:id") ?? "";
    const name = one.localName === "bookmarkStart" && (one.getAttribute("w:name") ?? "").toLowerCase();
    // The second drawing of a text box has its bookmarks, too.
    if (name && !words.has(name)) open.set(id, name);
    else if (one.localName === "bookmarkEnd") open.delete(id);
    for (const place of open.values()) {
      if (numbers.has(one)) counted.add(place);
      words.set(place, (words.get(place) ?? "") + lettersOf(one));
      struck.set(place, (struck.get(place) ?? "") + lettersOf(one, true));
    }
  }
  return new Map(
    [...counted].map((name) => {
      const live = words.get(name) ?? "";
      return [name, /\p{N}/u.test(live) ? live : (struck.get(name) ?? "")] as const;
    }),
  );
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
  /**
   * The captions before and after the change, for the references to them that are typed. Where somebody's captions are decided
   * on now, a text may call the others what they were called before those.
   */
  readonly was: ClauseNumbers;
  readonly now: ClauseNumbers;
  /** Those that are new, as they were typed. */
  readonly typed: ClauseNumbers;
  /** References whose number is not certain, each with what it should be. */
  readonly toCheck: readonly (readonly [place: string, now: string])[];
}

/** As if all captions were refused that somebody has added or struck out, and nobody decided on. */
async function earlierLabels(file: OfficePackage, before: Count): Promise<Map<Element, ClauseNumber>> {
  const added = before.fields.filter((field) => isSequence(field) && isInserted(field));
  const present = added.length ? labelsIn(before) : new Map<Element, ClauseNumber>();
  if (!added.length) return present;
  const struck = new Set(before.fields.flatMap((one) => (one.struck.instruction ? one.mark : [])));
  const { numbers } = await countIn(file, struck, new Set(added.map(({ mark }) => mark)));
  const labels = new Map<Element, ClauseNumber>();
  for (const field of before.fields) {
    const paragraph = nearest(field.mark, ["p"]);
    const { label = "" } = (paragraph && present.get(paragraph)) ?? {};
    const [shown = "", number] = [before.shown, numbers].map((all) => all.get(field.mark));
    if (paragraph && number && label && label === labelOf(field))
      labels.set(paragraph, asClause(label.slice(0, label.length - shown.length) + number));
  }
  return labels;
}

/** Those that show the number of another one, and that Word would not count so. */
function doublesIn(count: Count): Field[] {
  const isCounted = (field: Field) => isSequence(field) && !isDrawnAgain(field);
  const named = count.fields.filter(isCounted).map((field) => ({ field, name: labelOf(field) }));
  const names = new Map<string, number>();
  for (const { name } of named) names.set(name, (names.get(name) ?? 0) + 1);
  return named.flatMap(({ field, name }) => {
    const number = count.numbers.get(field.mark);
    return name && (names.get(name) ?? 0) > 1 && number && number !== textOfField(field) ? field : [];
  });
}

const isCountedSo = (number: string, asked: string) =>
  `Word counts this one as ${number}, not as ${asked}: by its place among those that it counts, and without typed ones`;

const isDouble = (number = "") =>
  `another caption has this number too: this one becomes ${number} when Word renews its fields`;

/**
 * To be called before a change of the `file`, which is `final` if it accepts all tracked ones, and its answer after that.
 * Word counts all captions and references anew before it prints them. Here it is done wherever one has come or gone, or
 * somebody has decided on one.
 */
export async function watchCaptions(
  file: OfficePackage,
  final = false,
): Promise<(tracking: Tracking | null) => Promise<Renewed>> {
  const text = await file.part(MAIN);
  const before = await countIn(file);
  const [was, old] = [labelsIn(before), bookmarksIn(text, before)];
  const [earlier, waited] = [await earlierLabels(file, before), waitingIn(before)];
  return async (tracking) => {
    const after = await countIn(file, before.waiting);
    const toCheck: [string, string][] = [];
    const isCountedAnew = ({ mark }: Field) => before.numbers.get(mark) !== after.numbers.get(mark);
    const waits = waitingIn(after);
    const decided = [...waited].flatMap(([mark, name]) => (waits.has(mark) ? [] : name));
    const isOther = (asked: string, number = "") =>
      plainNumber(withPlainDigits(asked)) !== plainNumber(number);
    const wanted = new Map(
      after.fields.flatMap((field) => {
        const number = wantedNumber(field);
        return number && isOther(number, before.shown.get(field.mark)) ? [[field.mark, number] as const] : [];
      }),
    );
    // Those that nobody has renewed for long are renewed as a whole, or two captions would show one number.
    const renewedSequences = new Set(
      [
        ...after.fields.filter(isCountedAnew).map(sequenceOf),
        ...decided,
        ...(final ? doublesIn(after).map(sequenceOf) : []),
      ].filter(Boolean),
    );
    const isRenewing = final || renewedSequences.size > 0 || wanted.size > 0;
    for (const field of after.fields) {
      const [former, number] = [before.numbers.get(field.mark), after.numbers.get(field.mark)];
      const { instruction, pieces } = inFile(field);
      const isRenewed = renewedSequences.has(sequenceOf({ instruction })) || wanted.has(field.mark);
      if (!number || number === textOfField({ pieces }) || !(isRenewed || isCountedAnew(field))) continue;
      const isCertain = isRenewed || former === undefined || former === before.shown.get(field.mark);
      if (field.struck.instruction) writeStruck(pieces, number, tracking);
      else if (isCertain) writeField(field, number, tracking);
      else toCheck.push([placeOfField(field), number]);
    }
    const renewed = await countIn(file, before.waiting);
    for (const field of renewed.fields) {
      const [asked, number] = [wanted.get(field.mark), renewed.numbers.get(field.mark)];
      if (asked && number && isOther(asked, number))
        toCheck.push([placeOfField(field), isCountedSo(number, asked)]);
    }
    for (const field of doublesIn(renewed))
      toCheck.push([placeOfField(field), isDouble(renewed.numbers.get(field.mark))]);
    const words = bookmarksIn(text, renewed);
    for (const field of renewed.fields) {
      const [, name = ""] = REFERENCE.exec(field.instruction) ?? [];
      const [former, present] = [old, words].map((all) => all.get(name.toLowerCase()));
      const parts = partsOf(field);
      const shown = parts.map((pieces) => pieces.map((one) => lettersOf(one)).join("")).join(HYPHEN);
      if (!present || !shown || shown === present) continue;
      const isFollowing = former !== undefined && former !== present;
      const change =
        (isFollowing && CASES.find((written) => written(former) === shown)) ||
        (isRenewing && CASES.find((written) => withoutNumbers(written(present)) === withoutNumbers(shown)));
      const texts = change ? change(present).split(HYPHEN) : [];
      if (texts.length === parts.length)
        for (const [index, pieces] of parts.entries())
          writeField({ ...field, pieces }, texts[index] ?? "", tracking);
      else if (isFollowing) toCheck.push([placeOfField(field), present]);
    }
    const now = labelsIn(renewed);
    const isStruck = ({ struck }: Field) => struck.instruction !== "";
    const living = new Set(
      [...labelsIn({ ...renewed, fields: renewed.fields.filter((one) => !isStruck(one)) }).values()].map(
        ({ label }) => label,
      ),
    );
    // Nobody tracks a new number in what is struck out, so the next may have got the same.
    for (const { mark } of isRenewing ? renewed.fields.filter(isStruck) : []) {
      const paragraph = nearest(mark, ["p"]);
      if (paragraph && living.has(now.get(paragraph)?.label ?? "")) now.delete(paragraph);
    }
    const asTyped = [...now.keys()].flatMap((paragraph) => {
      const label = typedLabels.get(paragraph);
      return label ? [[paragraph, asClause(label)] as const] : [];
    });
    return {
      was: decided.length && earlier.size ? earlier : was,
      now,
      typed: new Map(asTyped),
      toCheck,
    };
  };
}

/** What the captions count that somebody has added or struck out, and nobody has decided on, by the marks of their fields. */
const waitingIn = ({ fields }: Count): Map<Element, string> =>
  new Map(
    fields.flatMap((field) => {
      const name = sequenceOf(inFile(field));
      return name && (field.struck.instruction || isInserted(field)) ? [[field.mark, name] as const] : [];
    }),
  );

/** "4.5" of "Figure 4.5" and "Figure 4\u20115: Means". */
const numberIn = (label: string) => /\p{N}+(?:\P{L}\p{N}+)*/u.exec(label.replaceAll(HYPHEN, "-"))?.[0];

/** Word tracks no changes in what is struck out, so one that may be taken back leaves it alone. */
function writeStruck([first, ...others]: readonly Element[], text: string, tracking: Tracking | null): void {
  if (!first || tracking) return;
  first.textContent = text;
  for (const one of others) one.textContent = "";
}
