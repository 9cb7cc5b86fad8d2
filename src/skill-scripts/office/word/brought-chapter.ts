/* A chapter of another document comes among those of a report, looks like them and counts on with them. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { removeComments } from "../templates/final-text.ts";
import { blocksOf, type Heading, headingNamed, headingsIn } from "../templates/named-parts.ts";
import { linesOfParagraph, replaceInParagraph, setText } from "../templates/paragraphs.ts";
import { append } from "./appended-text.ts";
import {
  basesIn,
  bodyOf,
  childOf,
  childrenOf,
  isListed,
  MAIN,
  piecesOf,
  styleOf,
  textOf,
  valOf,
} from "./blocks.ts";
import { captionWordsOf, headingsOf, isSequence, sequenceOf } from "./captions.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { type Field, fieldsIn } from "./fields.ts";
import { watchRoom } from "./fitted-blocks.ts";
import { forgetOldText, numberDrawings } from "./form.ts";
import { sectionIn } from "./kept-sections.ts";
import { countOfColumns } from "./one-paper.ts";
import { numberAsBefore } from "./own-numbers.ts";
import { linesIn } from "./pictures.ts";
import { placeNamedBy } from "./places.ts";
import { type ToCheck, watchReferences } from "./references.ts";
import { dressLikeOthers } from "./table-form.ts";
import { liesAcross, pagesLike, takeHeaders, watchPages } from "./turned-pages.ts";
import { arabicOf, HAN_NUMBER, ROMAN_NUMBER, romanOf, writtenLike } from "./typed-numbers.ts";

/**
 * Both are names of headings, looked up with `headingNamed`: `chapter` among those of the other
 * file, `before` among the report's.
 */
interface Wanted {
  readonly chapter: string;
  /** The heading above which it comes, else it is the last. */
  readonly before: string | undefined;
}

/** "3 Lakes", "3.1 Deep lakes", "Part IV: Seas", "第三章 湖泊", "三、湖泊", "（三）湖泊". "2030 in view" begins with a year. */
const TYPED = new RegExp(
  [
    String.raw`^(\s*(?:第|\p{Ps}|\p{L}{2,}\s+)?)`,
    String.raw`(\p{Nd}{1,3}(?:\.\p{Nd}+)*|${HAN_NUMBER}|${ROMAN_NUMBER}(?!\p{L}))`,
    String.raw`([.．、:：]?(?:\s+|$)|[.．、:：](?=\p{L})|\p{Pe}\s*|(?<=第[^\p{P}\s]+)(?:部分|\p{sc=Han})[:：]?\s*)`,
  ].join(""),
  "u",
);

const OF_CHAPTER =
  "These are about the chapter that came: its numbers in its own file and here, and its lines that may name them as they were. All else is about the text that was there before.";

const LACKS_NUMBER =
  "It came without a number, and the report's chapters have typed ones. If it is one of them, give it the next, and count on those behind it.";

/**
 * The fields at the top speak of the report's own text and those in `ofChapter` of what came.
 * There the optional ones are left out when they have nothing to tell.
 */
type Brought = ToCheck & {
  /** Of the other file, where some stand in the chapter. */
  readonly comments: readonly string[];
  readonly ofChapter: Pick<ToCheck, "numbersChanged" | "linesToCheck" | "referencesToCheck"> & {
    readonly note: string;
    readonly lacksNumber?: string;
  };
};

/** What names its parts and what names the report's are told apart, since both may have a "Figure 2". */
export async function bringChapter(
  book: OfficePackage,
  file: OfficePackage,
  { chapter, before }: Wanted,
): Promise<Brought> {
  const [body, source] = [bodyOf(await book.part(MAIN)), bodyOf(await file.part(MAIN))];
  const headings = await headingsIn(file, source);
  const wanted = headingNamed(chapter, headings);
  const others = await headingsIn(book, body);
  const next = before === undefined ? null : headingNamed(before, others);
  const named = blocksOf(wanted, source, headings);
  // The whole file is appended below, so this position finds the chapter again among the appended
  // blocks. It holds as long as these come back one for one and in order.
  const start = childrenOf(source).indexOf(wanted.paragraph);
  // Taken before anything is appended: from here on `own` means the report's blocks alone.
  const own = childrenOf(body);
  // Read while the chapter still stands in its own file, since joining changes the counts. The
  // list runs parallel to `named`, and so to `blocks` later.
  const oldNumbers = await numbersOf(file, named);
  const [typed, counted] = [await typedNumbersIn(file, headings), await clauseNumbersIn(file)];
  // Has to be known beforehand too: in the report a heading may gain Word's number or lose it, and
  // `numberHeadings` makes up for the difference.
  const wereNumbered = named.map((block) =>
    typed.has(block) ? "by hand" : counted.has(block) ? "by Word" : null,
  );
  // Asked before the comments are removed, for afterwards no mark would be left to find. The
  // removal covers the whole file, so its answer is passed on only if the chapter had some.
  const hasComments = named.some((block) => elementsIn(block, "commentReference").length);
  const comments = await removeComments(file);
  // The report's references are noted before the other text comes in, so that they can be compared
  // and renewed at the end.
  const renewReport = await watchReferences(book);
  // Behind the report it counts as in its own file at first. So its references are known once their numbers change.
  const appended = await appendOnPagesOf(book, file, next?.paragraph);
  const blocks = appended.slice(start, start + named.length);
  const renewChapter = await watchReferences(book, false, false, true);
  const keepPages = watchPages(body, appended);
  // Putting each block right before `next` keeps their order. Without `next` they already stand at
  // the end, where they were appended.
  if (next) for (const block of blocks) body.insertBefore(block, next.paragraph);
  // The other chapters go only now. They had to be there while the chapter's references and
  // numbers were read.
  remove(...appended.filter((block) => !blocks.includes(block)));
  keepPages();
  // How many levels the chapter goes down, or up when negative. A chapter of level 1 before a
  // heading of level 2 gives 2 - 1 = 1.
  const lower = next ? next.level - wanted.level : 0;
  // Styles come first, because the numbering below finds headings and their levels by style.
  await wearStylesOf(book, { own, blocks, all: appended, lower });
  countCaptionsOn(own, blocks);
  await numberAsBefore(book, blocks);
  const lacksNumber = await numberHeadings(book, { others, blocks, oldNumbers, wereNumbered, next });
  const { linesToCheck = [], referencesToCheck } = await renewChapter();
  // Comes after the chapter's references are renewed, so that only those whose target is really
  // gone turn into plain words.
  keepWordsOfDead(blocks, body);
  const { newLinesToCheck = [], ...toCheck } = await renewReport();
  // Tables and other blocks that are no paragraphs give the lines within them.
  const paragraphs = blocks.flatMap((block) => (block.localName === "p" ? block : linesIn(block)));
  const text = paragraphs.map(linesOfParagraph).join("\n");
  const wordsOf = (line: string) => line.replace(/[⟦⟧]/g, "");
  // Keeps the lines that stand in the chapter, and drops one that an earlier line repeats or
  // contains. The marks ⟦ and ⟧ are left out of the comparison, as the text has none around these
  // words.
  const lines = [...linesToCheck, ...newLinesToCheck].filter(
    (line, index, all) =>
      text.includes(wordsOf(line)) &&
      !all.slice(0, index).some((one) => wordsOf(one).includes(wordsOf(line))),
  );
  const numbers = await numbersOf(book, blocks);
  // Pairs the numbers by position, as 2 with 3, 2.1 with 3.1 and "Figure 2" with "Figure 3".
  // Blocks without a number on either side tell nothing.
  const changed = oldNumbers.flatMap((old, index) =>
    old && numbers[index] && old !== numbers[index] ? [[old, numbers[index]]] : [],
  );
  numberDrawings(await book.part(MAIN));
  await forgetOldText(book, await book.part(MAIN));
  return {
    ...toCheck,
    comments: hasComments ? comments : [],
    ofChapter: {
      note: OF_CHAPTER,
      ...(lacksNumber && { lacksNumber: LACKS_NUMBER }),
      ...(changed.length > 0 && { numbersChanged: Object.fromEntries(changed) }),
      ...(lines.length > 0 && { linesToCheck: lines }),
      ...(referencesToCheck && { referencesToCheck }),
    },
  };
}

/** Of headings and captions, as they are read. Empty for other blocks. */
async function numbersOf(file: OfficePackage, blocks: readonly Element[]): Promise<string[]> {
  const [counted, levels] = [await clauseNumbersIn(file), await headingsOf(file)];
  return blocks.map((block) => {
    // Word's own label goes before a typed one. Of a typed one the closing marks are cut: "3.
    // Lakes" gives "3" and "Part IV: Seas" gives "Part IV".
    if (levels.has(styleOf(block)))
      return (
        counted.get(block)?.label.trim() ??
        (TYPED.exec(textOf(block))?.[0] ?? "").replace(/[.．、:：\s]+$/, "").trim()
      );
    const { label = "", number = "" } = captionWordsOf(block) ?? {};
    return number && `${label} ${number}`;
  });
}

/** The report's running text and headings may have styles of other names. */
export async function wearStylesOf(
  book: OfficePackage,
  {
    own,
    blocks,
    all,
    lower,
  }: Record<"own" | "blocks" | "all", readonly Element[]> & { readonly lower: number },
): Promise<void> {
  const levels = await headingsOf(book);
  // Headings, list items and captions are left out, so that they neither sway which style is the
  // usual one nor get it.
  const isText = (block: Element) =>
    block.localName === "p" && !levels.has(styleOf(block)) && !isListed(block) && !captionWordsOf(block);
  // `theirs` is judged by the whole other file, as a short chapter may hold mostly unusual text.
  // Only paragraphs in that style change; those in a special style keep it.
  const [usual = "", theirs = ""] = [own, all].map((some) => usualStyleOf(some.filter(isText)));
  const basesOf = basesIn(await book.part("word/styles.xml"));
  // The first of the table and its styles that says anything of lines decides. If it says just
  // "nil" or "none", the table counts as one without lines.
  const isRuled = (table: Element) => {
    const [style] = elementsIn(table, "tblStyle");
    const lines = [table, ...(style ? basesOf(valOf(style)) : [])].map(linesOf).find(({ length }) => length);
    return Boolean(lines?.some((line) => !["nil", "none"].includes(valOf(line))));
  };
  const tablesIn = (some: readonly Element[]) => some.filter(({ localName }) => localName === "tbl");
  for (const table of tablesIn(blocks)) dressLikeOthers(table, tablesIn(own), isRuled);
  for (const block of blocks) {
    const level = levels.get(styleOf(block));
    // Looks for a style of the level that the heading moves to. If the report has none, the
    // heading keeps its style.
    const [ranked] = [...levels].find(([, one]) => level && one === level + lower) ?? [];
    if (level && lower && ranked) setStyle(block, ranked);
    else if (usual !== theirs && isText(block) && styleOf(block) === theirs) setStyle(block, usual);
  }
}

/** Those that a table or style draws, or takes away. */
const linesOf = (tableOrStyle: Element): Element[] =>
  ["tblBorders", "tcBorders"].flatMap((name) => elementsIn(tableOrStyle, name)).flatMap(childrenOf);

interface TypedNumber {
  /** "3" and "1" of "3.1". */
  readonly parts: readonly string[];
  /**
   * The value of the last part alone: 1 for "3.1" and 4 for "Part IV".
   */
  readonly count: number;
  readonly write: (parts: readonly string[]) => string;
}

/**
 * "Part IV: Seas" splits into "Part ", "IV" and ": ". `write` puts other parts between the same
 * start and end, so the form outlasts a new number. A last part that comes to zero makes it no
 * number at all.
 */
function typedNumberOf(line: string): TypedNumber | null {
  const [, start = "", written = "", end = ""] = TYPED.exec(line) ?? [];
  const parts = written.split(".");
  const last = parts.at(-1) ?? "";
  const count = arabicOf(last) || romanOf(last);
  return count ? { parts, count, write: (others) => start + others.join(".") + end } : null;
}

/**
 * Siblings have the same heading above them, so "2.1" and "3.1" are not beside each other.
 */
const areBeside = (one: Heading, other: Heading) => one.level === other.level && one.above === other.above;

/** Of headings in a row. "12 lakes" may be a whole title among others without numbers. */
async function typedNumbersIn(
  file: OfficePackage,
  headings: readonly Heading[],
): Promise<Map<Element, TypedNumber>> {
  const counted = await clauseNumbersIn(file);
  // A heading that Word counts has no typed number here, even if its title begins with one.
  const numberOf = ({ paragraph }: Heading) =>
    counted.has(paragraph) ? null : typedNumberOf(textOf(paragraph));
  return new Map(
    headings.flatMap((heading) => {
      const number = numberOf(heading);
      if (!number) return [];
      const row = headings.filter((one) => areBeside(one, heading));
      const counts = row.flatMap((one) => numberOf(one)?.count ?? []);
      // More than half of the row must have numbers, or the numbers must run 1, 2 and so on. Three
      // of four pass, as 6 > 4, even with "2030 in view" among them. One "12 lakes" among three
      // headings fails, as 2 < 3.
      const isRow =
        2 * counts.length > row.length ||
        (counts.length > 1 && counts.every((count, index) => count === index + 1));
      return isRow ? [[heading.paragraph, number] as const] : [];
    }),
  );
}

interface Numbered {
  /** The report's own headings. */
  readonly others: readonly Heading[];
  /**
   * Entry for entry, `oldNumbers` and `wereNumbered` belong to these blocks, whose first is the
   * chapter's heading.
   */
  readonly blocks: readonly Element[];
  /** Of the blocks in their own file. */
  readonly oldNumbers: readonly string[];
  readonly wereNumbered: readonly ("by hand" | "by Word" | null)[];
  readonly next: Heading | null;
}

/**
 * As the report's own are: by Word, or typed with the number that the chapter has there. Those behind it count on. Answers whether it
 * has come without a number among typed ones, as an annex may.
 */
async function numberHeadings(
  book: OfficePackage,
  { others, blocks, oldNumbers, wereNumbered, next }: Numbered,
): Promise<boolean> {
  const [levels, counted] = [await headingsOf(book), await clauseNumbersIn(book)];
  const typed = await typedNumbersIn(book, others);
  const top = blocks[0] && levels.get(styleOf(blocks[0]));
  // The heading whose row the chapter joins. At the end of the report that is the last one of the
  // chapter's level, read from its new style.
  const beside = next ?? others.findLast(({ level }) => level === top);
  const row = beside ? others.filter((one) => areBeside(one, beside)) : [];
  const numbersOfRow = (some: readonly Heading[]) =>
    some.flatMap(({ paragraph }) => {
      const number = typed.get(paragraph);
      return number ? [{ paragraph, number }] : [];
    });
  const place = next ? row.indexOf(next) : row.length;
  // The row is split where the chapter goes in. Headings without a typed number are passed over on
  // both sides.
  const [above, below] = [numbersOfRow(row.slice(0, place)), numbersOfRow(row.slice(place))];
  const model = (below[0] ?? above.at(-1))?.number;
  // The chapter takes the number of the first heading behind it, or one more than the last before
  // it. Before "2 End" that is 2, and behind it 2 + 1 = 3.
  const count = model && model.count + Number(!below.length);
  const headings = blocks.filter((block) => levels.has(styleOf(block)));
  for (const block of headings) {
    const [piece] = piecesOf(block);
    const index = blocks.indexOf(block);
    const kind = wereNumbered[index];
    // Where Word counts the heading now, a typed number would stand there as a second one.
    if (kind === "by hand" && counted.has(block))
      replaceInParagraph(block, new RegExp(TYPED, "gu"), () => "");
    // Word no longer counts it, so its old number is typed in. Without that, `renumber` would find
    // nothing to replace.
    if (kind === "by Word" && !counted.has(block) && model && piece)
      setText(piece, `${oldNumbers[index]} ${piece.textContent}`);
  }
  const [chapter] = headings;
  // Nothing is to be typed where the report's row has no typed numbers or Word counts the chapter.
  if (!model || !count || !chapter || counted.has(chapter)) return false;
  // Asks how it was in its own file, since a bare title such as "12 lakes" would look numbered
  // here.
  const old = wereNumbered[0] ? typedNumberOf(textOf(chapter)) : null;
  if (!old) return true;
  // Where they are in no order, only a reader can tell what they should be.
  const countsOn = below.every(({ number }, index) => number.count === count + index);
  // With the chapter as 2, headings 2 and 3 move on to 3 and 4. A row of 2 and 2 stays as it is.
  for (const { paragraph, number } of countsOn ? below : []) {
    const heading = others.findIndex((one) => one.paragraph === paragraph);
    // A heading's part ends at the next one of its level or a higher one; -1 means it runs to the
    // end of the report.
    const end = others.findIndex(
      ({ level }, index) => index > heading && level <= (others[heading]?.level ?? 0),
    );
    const inside = others.slice(heading, end < 0 ? undefined : end).map((one) => one.paragraph);
    renumber(
      inside.filter((one) => typed.has(one)),
      number,
      numberedLike(number, number.count + 1),
    );
  }
  renumber(headings, old, numberedLike(model, count));
  return false;
}

/**
 * Changes only the last part and writes it in the model's script: "Part II: " with a count of 3
 * becomes "Part III: ".
 */
const numberedLike = ({ parts, write }: TypedNumber, count: number) => {
  const numbered = [...parts.slice(0, -1), writtenLike(parts.at(-1) ?? "", count)];
  return { parts: numbered, label: write(numbered) };
};

/** A chapter's heading, and those below that begin with its number, as "3.1" does. */
function renumber(
  [chapter, ...below]: readonly Element[],
  old: TypedNumber,
  { parts, label }: ReturnType<typeof numberedLike>,
): void {
  // The pattern is tied to the start of the text, so even with the "g" flag it replaces just the
  // number in front.
  const write = (heading: Element, text: string) =>
    replaceInParagraph(heading, new RegExp(TYPED, "gu"), () => text);
  if (chapter) write(chapter, label);
  // Compared by value, since "二" above and the 2 of "2.1" are the same number in different
  // scripts.
  const plain = (some: readonly string[]) => some.map((one) => arabicOf(one) || romanOf(one));
  for (const heading of below) {
    const number = typedNumberOf(textOf(heading));
    const [above, behind] = [number?.parts.slice(0, old.parts.length), number?.parts.slice(old.parts.length)];
    // Skips headings that do not begin with the chapter's old number or have nothing behind it.
    // "1、Parents" has the single part 1, so it stays.
    if (!number || !above || !behind?.length || plain(above).join() !== plain(old.parts).join()) continue;
    // "2.1" stands below "二、" as well.
    const now = plain(parts).map((one) => writtenLike(above[0] ?? "", one));
    // When chapter 2 becomes 3, "2.1" gives 3 and the rest, 1, so "3.1". The heading keeps its own
    // marks around the number.
    write(heading, number.write([...now, ...behind]));
  }
}

/** On the pages around `next`, but for what needs wide ones. Answers the blocks of the other text, the `index`th that comes. */
export async function appendOnPagesOf(
  book: OfficePackage,
  file: OfficePackage,
  next: Element | undefined,
  index = 1,
): Promise<Element[]> {
  const [body, source] = [bodyOf(await book.part(MAIN)), bodyOf(await file.part(MAIN))];
  const own = childrenOf(body);
  // In Word a section's settings stand at its end and hold for what comes before them. So the
  // first of these behind `next` tells the pages on which `next` stands.
  const ends = own.flatMap((block) => sectionIn(block) ?? []);
  const end = ends.find(
    (one) => !next || elementsIn(body, "*").indexOf(one) > elementsIn(body, "*").indexOf(next),
  );
  // Copies, because appending and the loop at the end change or replace the originals. `last` has
  // the pages of the report's final text, `home` those on which the chapter goes.
  const [last, home] = [ends.at(-1), next ? end : ends.at(-1)].map((one) => one?.cloneNode(true) as Element);
  if (!last || !home) return append(book, file, index, true);
  // A section that names no header takes over that of the section before. Used in another place,
  // `home` would take over the wrong one, so the earlier sections are handed in.
  takeHeaders(home, ends.slice(0, ends.indexOf((next ? end : ends.at(-1)) as Element)));
  const bare = home.cloneNode(true) as Element;
  // References to headers and footers point to parts of the report's package, which the other file
  // does not have.
  remove(...childrenOf(bare).filter(({ localName }) => /Reference$/.test(localName ?? "")));
  // Has to look at the other file before its pages change, so that `makeFit` can act on the new
  // room afterwards.
  const makeFit = await watchRoom(file);
  // One that lies across among upright ones, without columns, is there for a wide table.
  const runsAcross = liesAcross(home) && (countOfColumns(home) > 1 || ends.every(liesAcross));
  for (const section of elementsIn(source, "sectPr")) {
    // What stands in columns has room on an upright page too.
    const isWide = liesAcross(section) && countOfColumns(section) === 1;
    const pages = pagesLike(bare, runsAcross || isWide);
    remove(...childrenOf(section));
    // The nodes belong to the report's XML document and have to be imported before they can stand
    // in another.
    for (const one of childrenOf(pages))
      section.appendChild((source.ownerDocument as Document).importNode(one as Node, true));
  }
  makeFit();
  const appended = await append(book, file, index, true);
  // Starts with the section that closes the report's own text; those of its earlier pages stay
  // untouched.
  const sections = childrenOf(body)
    .flatMap((block) => sectionIn(block) ?? [])
    .slice(ends.length - 1);
  let isOfReport = true;
  for (const [index, section] of sections.entries()) {
    const following = sections[index + 1];
    // Text between two like sections simply joins the pages of the next one. For two upright files
    // this leaves a single section.
    if (following && liesAcross(section) === liesAcross(following)) {
      remove(section);
      continue;
    }
    // The report's own last text stays on its pages.
    section.parentNode?.replaceChild(isOfReport ? last : pagesLike(home, liesAcross(section)), section);
    isOfReport = false;
  }
  // The body's closing settings are no block of text, and callers cut the chapter out by position.
  return appended.filter(({ localName }) => localName !== "sectPr");
}

/** Of most of the text. */
function usualStyleOf(texts: readonly Element[]): string {
  const lengths = new Map<string, number>();
  // Weighs styles by length of text, not by paragraphs, so many short lines do not outvote the
  // running text. Without any text the answer is "".
  for (const text of texts)
    lengths.set(styleOf(text), (lengths.get(styleOf(text)) ?? 0) + textOf(text).length);
  return [...lengths].sort(([, one], [, other]) => other - one)[0]?.[0] ?? "";
}

/**
 * An empty `style` takes the name away, and the paragraph falls back to the default. The format
 * has to be the first child of the paragraph, and the style the first in the format, as Word's
 * schema orders them.
 */
export function setStyle(paragraph: Element, style: string): void {
  const format = childOf(paragraph, "pPr") ?? elementLike(paragraph, "pPr");
  if (!format.parentNode) paragraph.insertBefore(format, paragraph.firstChild);
  remove(...childrenOf(format).filter(({ localName }) => localName === "pStyle"));
  if (!style) return;
  const named = elementLike(format, "pStyle");
  named.setAttribute("w:val", style);
  format.insertBefore(named, format.firstChild);
}

/** Captions that come count as the report's `own` do, such as anew in each chapter. */
export function countCaptionsOn(own: readonly Element[], blocks: readonly Element[]): void {
  // One instruction for each sequence; where the report has several, the last one holds.
  const sequences = new Map(own.flatMap(fieldsIn).map((field) => [sequenceOf(field), field.instruction]));
  for (const field of blocks.flatMap(fieldsIn)) countOn(field, sequences);
}

function countOn(field: Field, sequences: ReadonlyMap<string, string>): void {
  if (!isSequence(field)) return;
  // A sequence that the report lacks keeps its own instruction, without the switch "\r 5" or the
  // like, which would set the count to a fixed number.
  const instruction = sequences.get(sequenceOf(field)) ?? field.instruction.replace(/\s*\\r\s*\d+/i, "");
  if (!field.code.length) field.mark.setAttribute("w:instr", instruction);
  // A field's code can be split over several elements. The first takes the whole instruction, and
  // the others must go, or their remains would be read as part of it.
  const [first, ...others] = field.code.filter(({ localName }) => localName === "instrText");
  if (first) first.textContent = instruction;
  remove(...others);
}

/** Word would write "Error!" in place of what names a part that has not come. */
function keepWordsOfDead(blocks: readonly Element[], body: Element): void {
  // Names are compared in lower case, since Word does not tell bookmarks apart by case.
  const places = new Set(
    elementsIn(body, "bookmarkStart").map((one) => one.getAttribute("w:name")?.toLowerCase()),
  );
  for (const field of blocks.flatMap(fieldsIn)) {
    const place = placeNamedBy(field);
    if (!place || places.has(place)) continue;
    // With its code gone, the field's last shown words stay as plain text. A field that is one
    // element has no such code, so its content is moved out in front of it before the element is
    // removed.
    if (field.code.length) remove(...field.code);
    else {
      while (field.mark.firstChild) field.mark.parentNode?.insertBefore(field.mark.firstChild, field.mark);
      remove(field.mark);
    }
  }
}
