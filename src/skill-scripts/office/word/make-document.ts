import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { Element } from "@xmldom/xmldom";
import {
  BorderStyle,
  Document,
  ExternalHyperlink,
  Footer,
  FootnoteReferenceRun,
  type ILevelsOptions,
  ImageRun,
  ImportedXmlComponent,
  type IParagraphOptions,
  type ISectionPropertiesOptions,
  Packer,
  PageNumber,
  Paragraph,
  type ParagraphChild,
  Tab,
  Table,
  TableCell,
  TableOfContents,
  TableRow,
  TextRun,
} from "docx";
import { isCutLine } from "../../../shared/cut-lines/index.ts";
import {
  blockDirections,
  type Direction,
  directionOfColumn,
  directionOfLines,
  directionWithin,
  hasReversedWord,
  isFigure,
  isReadFromRight,
  partsForRuns,
  partsOfLineInOrder,
  withAllDigitsInOrder,
  withArrowsTurned,
  withNumbersInPlace,
  withSignsInParts,
} from "../../../shared/text-direction/index.ts";
import type { Environment } from "../../base/index.ts";
import { pagesOfDocument } from "../libre-office.ts";
import { COLOURS, hasChinese, textWidth } from "../look.ts";
import { officeCommand, writeMade } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage } from "../office-package.ts";
import { fitInto } from "../picture.ts";
import { watchFiguresBeside } from "../templates/figures-beside-text.ts";
import { CHANGED } from "../templates/moved-blocks.ts";
import { numbersWithBlanks, rangesThatFall } from "../templates/numbers-turned.ts";
import { setText, textOfParagraph } from "../templates/paragraphs.ts";
import {
  type Block,
  blocksKeptAtPictures,
  COLUMN_GAP,
  type ItemBlock,
  isRuled,
  isToWriteIn,
  leastRowHeight,
  type Manuscript,
  NO_FOOTER,
  type PictureBlock,
  picturesOnLine,
  plainText,
  readManuscript,
  roomOfPictures,
  type Span,
  type TableBlock,
  tableScale,
  textWidthOf,
  wordsOf,
} from "../text/manuscript.ts";
import {
  BELOW_LIST_SHARE,
  CELL_PADDING_POINTS,
  MAX_PICTURE_SHARE,
  WHOLE_TABLE_SHARE,
} from "../text/type-scale.ts";
import { blocksAboveFormulas, isFormula } from "./above-formulas.ts";
import { linesAboveAnswers, MOST_LINES } from "./answers.ts";
import { bodyOf, childrenOf, MAIN } from "./blocks.ts";
import { bookFooters, bookMargins, bookStyles, finishBook } from "./book.ts";
import { watchChapterPages } from "./chapter-pages.ts";
import { watchClauses } from "./clauses-of-form.ts";
import { closingsIn } from "./closings.ts";
import { CONTENTS_TO_RENEW } from "./contents.ts";
import { endOfLetter, isNoteBelow, linesToSign, type SignedOn, signedWithoutTitle } from "./end-of-letter.ts";
import { equation, largeEquation, lettersOf, withoutTag } from "./equations.ts";
import { type Field, fieldsIn } from "./fields.ts";
import { nameFieldsAfter } from "./fields-that-went.ts";
import { fittedTo } from "./fitted-text.ts";
import { hasChaptersAround, hasSeveralChapters, putInto, renewContents, wordsKept } from "./form.ts";
import { holdsImprint, imprintOf, withoutImprint } from "./imprint.ts";
import { wordsIn } from "./length-of-text.ts";
import { signedSide } from "./look-of-text.ts";
import { nameMarksAfter } from "./marks-in-text.ts";
import { namesInColumns } from "./names-in-columns.ts";
import { countNewCaptions, countSecondLines } from "./new-captions.ts";
import { fillContents, NO_HEADINGS_YET } from "./new-contents.ts";
import { leaveCoverBare } from "./numbers-on-pages.ts";
import {
  annexesLook,
  annexMarkLook,
  isAnnexList,
  isAnnexMark,
  linesOf,
  OFFICIAL_MARGINS,
  officialBlocks,
  officialIndent,
  officialLevels,
  officialStyles,
  redHeadOf,
  signatureOf,
  titleIndent,
  titlesBelowLetter,
  withAnnexesSet,
} from "./official.ts";
import { deadReferences } from "./places.ts";
import { watchReferences } from "./references.ts";
import { watchRoomBelowFigures } from "./room-below-figures.ts";
import {
  CODE_FONT,
  INDENTED,
  lineOf,
  listIndent,
  listLevels,
  QUOTE_INDENT,
  quoteBar,
  spaceAbove,
  stylesOf,
  TABLE_GAP_POINTS,
  twips,
  withLetters,
} from "./styles.ts";
import { watchUsersWords } from "./users-words.ts";

const PIXELS_PER_POINT = 96 / 72;
/** For the space above a picture and its caption. */
const SMALL_ROOM = 40;

const MAY_BE_CHAPTER =
  'The only "#" heading became the title of the document, and the "##" ones its chapters. If it is itself a chapter, write "title: none" in the head.';

const COLUMNS_OF_PAGE =
  "Not set: the new text has the columns of the page that it stands on. A list can be a table with more columns.";

const NOT_TRACKED =
  "This file has tracked changes, and what came and went with this call is not marked as one: whoever reads it by its marks would take that for a hidden change. " +
  "Rows of a table, clauses and words are changed with replace_text.cjs and --track, from the old file. Where that can't be, tell the user what is not marked.";

export const makeWordDocument = officeCommand(
  ["TEXT.md OUTPUT.docx [--template FILE.docx]"],
  async (call) => {
    const input = call.input();
    const template = call.template(".docx", ".dotx");
    const output = call.output(".docx");
    if (!template) {
      const manuscript = signedWithoutTitle(await readManuscript(input, call.cwd));
      const {
        content: counted,
        captions,
        captionsOutOfOrder,
      } = await withCaptionsCounted(await packed(manuscript, output), output, manuscript);
      const { content, note } = manuscript.contents
        ? await withPagesCounted(counted, output, call.env)
        : { content: counted };
      const written = await writeMade(output, content, { source: input });
      const made = await OfficePackage.open(content, output);
      watchUsersWords(output)(await made.part("word/document.xml"), false);
      return {
        ...written,
        words: await wordsIn(made),
        ...(note && { note }),
        ...(captions.length > 0 && { captions }),
        ...(captionsOutOfOrder.length > 0 && { captionsOutOfOrder: Object.fromEntries(captionsOutOfOrder) }),
        ...rangesThatFall(manuscript.text),
        ...(await numbersWithBlanks([manuscript.text])),
        ...manuscript.warning,
      };
    }
    const former = await readFile(template);
    const form = await OfficePackage.open(former, template);
    const manuscript = await readManuscript(input, call.cwd, (place) => hasChaptersAround(form, place));
    const side = await signedSide(form);
    const letter = side ? asLetter(manuscript, side) : signedWithoutTitle(manuscript);
    const hasImprint = !manuscript.before && holdsImprint(childrenOf(bodyOf(await form.part(MAIN))));
    const fitted = await fittedTo(form, { ...letter, hasImprint });
    const made = await OfficePackage.open(await packed(fitted, output), output);
    const isChapter = manuscript.isTitleFromHeading && (await hasSeveralChapters(form));
    const renewReferences = await watchReferences(form);
    const nameFields = nameFieldsAfter([await form.part("word/document.xml")]);
    const nameMarks = await nameMarksAfter(form);
    const oldFields = new Set(fieldsIn(await form.part("word/document.xml")).map(({ mark }) => mark));
    const numberClauses = await watchClauses(form);
    const setPages = await watchChapterPages(form);
    const keepFiguresApart = await watchRoomBelowFigures(form);
    const nameUsersWords = watchUsersWords(output, await form.part("word/document.xml"));
    const settleFigures = await watchFiguresBeside(form);
    const { leftOut, captions, letterhead, mayBeOfOldText } = await putInto(form, made, fitted);
    const { figuresLeft } = settleFigures(null, mayBeOfOldText);
    const clauses = await numberClauses();
    const pages = await setPages(manuscript.newPages === "none");
    countSecondLines(await form.part("word/document.xml"));
    const toCheck = await renewReferences();
    const marksToCheck = await nameMarks(new Set(), null);
    const referencesToCheck = { ...toCheck.referencesToCheck, ...(await deadReferences(form)) };
    const isNew = ({ mark }: Field) => !oldFields.has(mark);
    const contents = manuscript.contents
      ? await fillContents(form, isNew, manuscript.footer === NO_FOOTER)
      : null;
    if (contents?.isFilled && bringsCover(manuscript)) await leaveCoverBare(form);
    const hasOldContents = (await renewContents(form, fitted.blocks)) || contents?.isFilled;
    const isWithinText = Boolean(manuscript.after || manuscript.before);
    // Its contents are filled once the chapters stand behind it.
    const isTitlePage = !isWithinText && !manuscript.blocks.length;
    await keepFiguresApart();
    const text = await form.part("word/document.xml");
    const keptFromTemplate = isWithinText ? [] : [...letterhead, ...(await wordsKept(form))];
    const isTracked = isWithinText && CHANGED.some((name) => elementsIn(text, name).length);
    const written = await writeMade(output, await form.save(), { source: input, form: former });
    return {
      ...written,
      words: await wordsIn(form),
      leftOut,
      ...(figuresLeft.length > 0 && { figuresLeft }),
      ...(captions.length > 0 && { captions }),
      ...(keptFromTemplate.length > 0 && { keptFromTemplate }),
      ...nameUsersWords(text, isWithinText),
      ...(isTracked && { notTracked: NOT_TRACKED }),
      ...clauses,
      ...(!isWithinText && pages),
      ...(isChapter && { title: MAY_BE_CHAPTER }),
      ...(manuscript.columns > 1 && { columns: COLUMNS_OF_PAGE }),
      ...toCheck,
      ...nameFields(null),
      ...marksToCheck,
      ...(Object.keys(referencesToCheck).length > 0 && { referencesToCheck }),
      ...(contents?.lacksHeadings && !isTitlePage && { contents: NO_HEADINGS_YET }),
      ...(hasOldContents && { note: CONTENTS_TO_RENEW }),
      ...(contents?.pageNumbers && { pageNumbers: contents.pageNumbers }),
      ...rangesThatFall(manuscript.text),
      ...(await numbersWithBlanks([manuscript.text])),
      ...fitted.warning,
    };
  },
);

async function withCaptionsCounted(
  content: Buffer,
  name: string,
  { tables, blocks }: Manuscript,
): Promise<{
  content: Buffer;
  captions: readonly string[];
  captionsOutOfOrder: Awaited<ReturnType<typeof countNewCaptions>>["outOfOrder"];
}> {
  const file = await OfficePackage.open(content, name);
  const document = await file.part("word/document.xml");
  const marks = new Set(blocks.flatMap((one) => (isAnnexMark(one) ? wordsOf(one).trim() : [])));
  const lines = elementsIn(document, "p").filter((one) => !marks.has(textOfParagraph(one).trim()));
  // "Task 1" may stand above a table, but not above one that has only three lines.
  const isOfScience = tables === "three-line";
  const { hasAny, assumed, outOfOrder } = await countNewCaptions(file, lines, { isOfScience });
  return {
    content: hasAny ? await file.save() : content,
    captions: assumed,
    captionsOutOfOrder: outOfOrder,
  };
}

/** The library leaves a page number out where it can't guess it. */
function textOrEmpty({ pieces: [first], code }: Field): Element | undefined {
  const end = code.at(-1);
  if (first || !end) return first;
  const empty = elementLike(end, "t");
  end.parentNode?.insertBefore(empty, end);
  return empty;
}

/** The library only guesses those of the table of contents. Where LibreOffice can't tell them, Word has to. */
async function withPagesCounted(
  content: Buffer,
  name: string,
  env: Environment,
): Promise<{ content: Buffer; note?: string }> {
  const file = await OfficePackage.open(content, name);
  const pages = await pagesOfDocument(content, env);
  const fields = fieldsIn(await file.part("word/document.xml"));
  let isKnown = pages !== null;
  for (const field of fields) {
    // LibreOffice writes the underscore as a number.
    const [, place] = /^PAGEREF _(\w+)/.exec(field.instruction) ?? [];
    if (!place) continue;
    const page = pages?.find(([name]) => name.endsWith(place))?.[1];
    const shown = textOrEmpty(field);
    if (page && shown) setText(shown, String(page));
    else isKnown = false;
  }
  const contents = fields.find(({ instruction }) => instruction.startsWith("TOC "));
  if (!isKnown) contents?.mark.setAttribute("w:dirty", "true");
  return { content: await file.save(), ...(!isKnown && { note: CONTENTS_TO_RENEW }) };
}

export async function packed(manuscript: Manuscript, name: string): Promise<Buffer> {
  const content = await Packer.toBuffer(documentOf(manuscript));
  const { contents, columns, style, text } = manuscript;
  const isTurned = (contents || columns > 1) && directionOfLines(text) === "rtl";
  if (!isTurned && style !== "book") return content;
  const file = await OfficePackage.open(content, name);
  if (style === "book") await finishBook(file);
  if (!isTurned) return file.save();
  // The library's columns and its styles for a table of contents all run from the left.
  const styles = await file.text("word/styles.xml");
  file.write("word/styles.xml", styles.replace(/w:styleId="TOC\d".*?<w:pPr>/gs, "$&<w:bidi/>"));
  // Programs may differ on which side such a section has the inner margin of a book.
  if (style === "book" && columns === 1) return file.save();
  const body = await file.text("word/document.xml");
  file.write("word/document.xml", body.replace(/<w:docGrid [^>]*>(?=<\/w:sectPr>)/g, "<w:bidi/>$&"));
  return file.save();
}

function documentOf(manuscript: Manuscript): Document {
  const { title, author, page, orientation, columns } = manuscript;
  const [isOfficial, isBook] = [manuscript.style === "公文", manuscript.style === "book"];
  const isSigned = isOfficial || manuscript.signedOn !== undefined;
  const ownBlocks = isOfficial ? officialBlocks(manuscript.blocks) : manuscript.blocks;
  const { text: blocks, imprint } =
    isOfficial || manuscript.hasImprint ? withoutImprint(ownBlocks) : { text: ownBlocks, imprint: [] };
  const lists = new Lists(manuscript);
  const kinds: Kinds = {
    references: referencesIn(blocks),
    indented: isBook ? new Set(blocks) : isSign(manuscript) ? new Set() : indentedIn(blocks),
    titles: isOfficial ? titlesBelowLetter(blocks, endOfLetter(blocks), manuscript) : new Map(),
    signed: isSigned ? lastOfLetter(blocks.slice(0, endOfLetter(blocks))) : new Set(),
    keptAtPictures: blocksKeptAtPictures(blocks),
    aboveFormulas: blocksAboveFormulas({ ...manuscript, blocks }),
    aboveAnswers: linesAboveAnswers({ ...manuscript, blocks }),
    closing: closingsIn({ ...manuscript, blocks }),
    aboveTables: new Set(
      blocks.filter((block, index) => blocks[index + 1]?.kind === "table" && (isOfficial || isTight(block))),
    ),
    aboveLists: new Set(blocks.filter((block, index) => leadsToList(block, blocks[index + 1]))),
    alone: new Set(
      blocks.filter((_, index) => {
        const [above, below] = [blocks[index - 1]?.kind, blocks[index + 1]?.kind];
        return above === "heading" ? !below || below === "heading" : !below && columns > 1;
      }),
    ),
    aboveHeadings: new Map(
      isOfficial || isBook || columns === 1
        ? []
        : blocks.flatMap((block, index) => {
            const next = blocks[index + 1];
            const hasSpace = ["heading", "paragraph", "quote", "code", "item"].includes(block.kind);
            return next?.kind === "heading" && hasSpace ? [[block, spaceAbove(next.level)]] : [];
          }),
    ),
    linesOfPictures: new Map(
      blocks.flatMap((block, index) =>
        block.kind === "picture" && !block.isBeside ? [[block, picturesOnLine(blocks, index)]] : [],
      ),
    ),
    openingTables: new Set(
      blocks.filter(({ kind }, index) => kind === "table" && isBelowTitleOnly(title, blocks.slice(0, index))),
    ),
  };
  const around = directionOfLines(manuscript.text);
  // Among Arabic lines, a table would else be looked at as the lines of an address are.
  const directions = blockDirections(
    around,
    blocks.map((block) =>
      block.kind === "table" && around === "rtl" ? wordsOf(block).replaceAll("\n", " ") : wordsOf(block),
    ),
  );
  const parts = blocks.map((block, index) =>
    partsOf(block, blocks[index - 1], manuscript, lists, kinds, directions[index] ?? "ltr"),
  );
  if (isSigned) {
    const end = endOfLetter(blocks);
    const lines = signatureOf(manuscript, linesToSign(manuscript), isNoteBelow(blocks[end]));
    parts.splice(
      end,
      0,
      lines.map(({ text, look }) => paragraph([{ text }], look, around)),
    );
  }
  const margin = twips(page.margin);
  const [top, bottom] = isOfficial
    ? [twips(OFFICIAL_MARGINS.top), twips(OFFICIAL_MARGINS.bottom)]
    : [margin, margin];
  const sides = isBook ? bookMargins(margin, around) : { left: margin, right: margin };
  const styles = stylesOf(manuscript);
  const opening = isOfficial
    ? [...redHeadOf(manuscript), ...titleOf({ ...manuscript, byline: "" })]
    : titleOf(manuscript);
  const isPlaced = blocks.some(({ kind }) => kind === "contents");
  const rest = [...(isPlaced ? [] : contentsOf(manuscript)), ...parts.flat()];
  // The last of them ends the columns: LibreOffice cuts off a formula that does so itself. Without the other, it puts a table on
  // the next page.
  const last =
    rest.at(-1) instanceof Table ? [tinyLine(), tinyLine()] : isFormula(blocks.at(-1)) ? [tinyLine()] : [];
  // What floats belongs to the page of the line below it.
  if (imprint.length) rest.push(imprintOf(imprint, manuscript), tinyLine());
  const [head, text] = columns > 1 ? [opening, [...rest, ...last]] : [[], [...opening, ...rest]];
  // A short text fills the first column alone unless something follows.
  const end = columns > 1 ? [tinyLine()] : [];
  // The library turns the sheet itself.
  const [width, height] = [page.width, page.height].sort((one, other) => one - other).map(twips);
  return new Document({
    title,
    creator: author || " ",
    lastModifiedBy: author || " ",
    styles: isOfficial
      ? officialStyles(styles, manuscript)
      : isBook
        ? bookStyles(styles, manuscript)
        : styles,
    evenAndOddHeaderAndFooters: isOfficial,
    ...(manuscript.contents && { pageNumbers: layout().estimatePageNumbers }),
    numbering: { config: lists.definitions },
    sections: [head, text, end]
      .filter((children) => children === text || children.length)
      .map((children) => ({
        properties: {
          page: {
            size: { width, height, orientation },
            margin: { top, bottom, ...sides },
          },
          ...(children === text && columnsOf(manuscript)),
          titlePage: (isBook && title !== "") || bringsCover(manuscript),
          ...(manuscript.firstNote > 1 && { footnoteProperties: { start: manuscript.firstNote } }),
          ...(children !== text && children !== head && { type: "continuous" }),
        },
        footers: footersOf(manuscript),
        children,
      })),
  });
}

/** A page of its own before the table of contents. */
function bringsCover({ blocks }: Manuscript): boolean {
  const [end, contents] = (["pageBreak", "contents"] as const).map((kind) =>
    blocks.findIndex((block) => block.kind === kind),
  ) as [number, number];
  return end >= 0 && end < contents;
}

/** Its author and date would else stand below the title, and its annexes follow at once. */
function asLetter(manuscript: Manuscript, side: SignedOn): Manuscript {
  const { style, title, after, before } = manuscript;
  const letter = { ...manuscript, blocks: withAnnexesSet(manuscript.blocks, Boolean(after)) };
  // Text below a place has the old signature among what it replaces, but a chapter is not signed.
  if (style !== "plain" || before || (after && !title)) return letter;
  return { ...letter, byline: "", signedOn: side };
}

/** What stands above its signature, with the list of its annexes. */
function lastOfLetter(letter: readonly Block[]): ReadonlySet<Block> {
  const last = letter.findLastIndex((block) => !isAnnexList(block) && block.kind !== "pageBreak");
  return new Set(letter.slice(Math.max(0, last)));
}

/** "各部门：" or "致：签证处", but no sentence that leads to what is below it, as in "现将有关事项通知如下：". */
const isSalutation = (text: string) => /[：:,]$|^致\s*[：:]/.test(text) && !/[。；]|[如以]下|下列/.test(text);

/** As "营业时间：" does, and "因店里忙，现招店员一名：". With numbers, the list may also be all that stands below "各位同学：". */
const leadsToList = (block: Block, next: Block | undefined) =>
  next?.kind === "table" ||
  (next?.kind === "item" && (next.number === null || wordsOf(block).includes("，")));

/** "敬礼！" below "此致", or "身体健康！" below "祝". */
const isWishBelow = (above: readonly Span[] = [], spans: readonly Span[]) =>
  /^\s*\p{sc=Han}{1,4}\s*$/u.test(plainText(above)) && /^\s*\p{sc=Han}{2,8}[！!]\s*$/u.test(plainText(spans));

/**
 * Each list has a numbering of its own, or it would count on from the one before it. One whose first number follows that
 * list's last does so, or an entry that is added later would give two the same number.
 */
class Lists {
  readonly definitions: { reference: string; levels: ILevelsOptions[] }[] = [];
  /** By level, and by the letter that those with letters begin with. */
  readonly #open = new Map<string, { reference: string; last: number | null }>();
  readonly #levelsFrom: (start: number | null) => ILevelsOptions[];

  constructor({ style, size }: Manuscript) {
    const levelsOf = style === "公文" ? officialLevels : listLevels;
    this.#levelsFrom = (start) => levelsOf(start, size);
  }

  numberingOf({ level, number, first = "", isFirst }: ItemBlock) {
    const kind = `${level}${first}`;
    const open = this.#open.get(kind);
    const isGoingOn = !isFirst || (open?.last != null && number === open.last + 1);
    const reference = open && isGoingOn ? open.reference : `list-${this.definitions.length}`;
    if (reference !== open?.reference) {
      const levels = this.#levelsFrom(number);
      this.definitions.push({ reference, levels: first ? levels.map(withLetters(first)) : levels });
    }
    this.#open.set(kind, { reference, last: number });
    return { reference, level: Math.min(level, 8) };
  }
}

/** The title stands above all of them. */
const columnsOf = ({ columns: count }: Manuscript): ISectionPropertiesOptions =>
  count > 1 ? { type: "continuous", column: { count, space: twips(COLUMN_GAP), separate: true } } : {};

const tinyLine = (options: IParagraphOptions = {}) =>
  new Paragraph({ ...options, spacing: { line: 20, lineRule: "exact", before: 0, after: 0 } });

function titleOf(manuscript: Manuscript): Paragraph[] {
  const { title, subtitle, headSpans, byline, style, text, titleAlign } = manuscript;
  const around = directionOfLines(text);
  if (!title) return [];
  if (style === "公文")
    return [
      paragraph(
        headSpans.title,
        { style: "Title", ...titleIndent(title, manuscript), ...(subtitle && { spacing: { after: 0 } }) },
        around,
      ),
      ...(subtitle ? [paragraph(headSpans.subtitle, { style: "Subtitle" }, around)] : []),
    ];
  // What stands below the title begins on its side.
  const side: IParagraphOptions =
    titleAlign || directionWithin(around, title) === "rtl" ? { alignment: titleAlign ?? "right" } : {};
  return [
    paragraph(headSpans.title, { style: "Title", alignment: titleAlign }, around),
    ...(subtitle ? [paragraph(headSpans.subtitle, { ...side, style: "Subtitle" }, around)] : []),
    paragraph(
      [{ text: byline }],
      { ...side, style: "Byline", ...(!byline && { spacing: { line: 20, lineRule: "exact" } }) },
      around,
    ),
  ];
}

/** It is large, and takes its time to load. */
const layout = (): typeof import("docx/layout") => createRequire(import.meta.url)("docx/layout");

/** With the page numbers as they are. Word can update them later. */
function contentsOf(
  { contents, text }: Manuscript,
  placing: IParagraphOptions = {},
): (Paragraph | TableOfContents)[] {
  if (!contents) return [];
  return [
    paragraph([{ text: contents }], { ...placing, style: "ContentsHeading" }, directionOfLines(text)),
    new TableOfContents(contents, {
      hyperlink: true,
      headingStyleRange: "1-3",
      // Headings of the user's document may have a level and no style.
      useAppliedParagraphOutlineLevel: true,
    }),
  ];
}

function footersOf(manuscript: Manuscript): { default?: Footer; even?: Footer; first?: Footer } {
  if (manuscript.footer === NO_FOOTER) return {};
  if (manuscript.style === "book" && !manuscript.footer) return bookFooters();
  return manuscript.style === "公文"
    ? { default: officialFooter("right"), even: officialFooter("left") }
    : { default: footerOf(manuscript) };
}

function footerOf(manuscript: Manuscript): Footer {
  const text = manuscript.footer ?? manuscript.title;
  const isReversed = directionWithin(directionOfLines(`${manuscript.text}\n${text}`), text) === "rtl";
  const parts = isReversed ? [withAllDigitsInOrder(text)] : withNumbersInPlace([text]);
  // Behind Arabic words, "1 / 2" would be turned.
  const mark = hasReversedWord(text) ? "\u200e" : "";
  const children = [...parts, new Tab(), mark, PageNumber.CURRENT, " / ", PageNumber.TOTAL_PAGES, mark];
  const line = new Paragraph({
    style: "Footer",
    bidirectional: isReversed || undefined,
    tabStops: [{ type: "right", position: twips(textWidthOf({ ...manuscript, columns: 1 })) }],
    children: children.map((child) => new TextRun({ children: [child] })),
  });
  return new Footer({ children: [line] });
}

/** What a block is to its neighbours. */
type Kinds = Readonly<
  Record<
    | "references"
    | "indented"
    | "signed"
    | "keptAtPictures"
    | "aboveFormulas"
    | "aboveTables"
    | "aboveLists"
    /** Nothing below belongs to them. */
    | "alone"
    | "openingTables",
    ReadonlySet<Block>
  >
> & {
  /**
   * In columns, with the points between the two. At the top of a column a heading's own space goes, and LibreOffice then often
   * finds no height at which the columns are level: all stood in the first one, and an empty page followed.
   */
  readonly aboveHeadings: ReadonlyMap<Block, number>;
  readonly aboveAnswers: ReturnType<typeof linesAboveAnswers>;
  readonly closing: ReturnType<typeof closingsIn>;
  /** Of slips and annexes, with their looks. */
  readonly titles: ReturnType<typeof titlesBelowLetter>;
  /** By the first on each. */
  readonly linesOfPictures: ReadonlyMap<Block, readonly PictureBlock[]>;
};

const isBold = ({ spans }: { readonly spans: readonly Span[] }) => spans.every(({ bold }) => bold);

/** Above a table. A heading has its own space, and a line in bold belongs to what follows. */
const isTight = (block: Block) => block.kind === "item" || (block.kind === "paragraph" && !isBold(block));

/** A table that went on to the next page would leave a title alone on this one, perhaps with a text below it. */
function isBelowTitleOnly(title: string, above: readonly Block[]): boolean {
  const start = above.findLastIndex(({ kind }) => kind === "pageBreak") + 1;
  // A text without a title may be put into the middle of a document.
  if (!title && !start) return false;
  const page = above.slice(start);
  return page.every(({ kind }, index) => kind === "heading" || (kind === "paragraph" && !page[index + 1]));
}

const isSingleLine = (block: Block, manuscript: Manuscript): boolean =>
  block.kind === "paragraph" &&
  manuscript.style !== "公文" &&
  // Most characters are half as wide as they are high.
  (textWidth(plainText(block.spans)) * manuscript.size) / 2 < textWidthOf(manuscript);

function partsOf(
  block: Block,
  before: Block | undefined,
  manuscript: Manuscript,
  lists: Lists,
  kinds: Kinds,
  around: Direction,
): (Paragraph | Table | TableOfContents)[] {
  const { references, indented, titles, signed, keptAtPictures, aboveFormulas, aboveTables } = kinds;
  const { aboveHeadings, alone, closing } = kinds;
  const isOfficial = manuscript.style === "公文";
  const linesKept = kinds.aboveAnswers.get(block);
  const lastLine = block.kind === "table" ? 0 : wordsOf(block).split("\n").length - 1;
  // A table has no space of its own below it, and an empty paragraph for a page break can leave an empty page.
  const isBelowTable = before?.kind === "table" && block.kind !== "heading";
  // Where all lines have one spacing, it keeps that.
  const isBelowList =
    before?.kind === "item" &&
    block.kind === "paragraph" &&
    block.itemLevel === undefined &&
    !isOfficial &&
    !manuscript.lineSpacing;
  const spacing = {
    ...(isBelowTable && { before: twips(TABLE_GAP_POINTS) }),
    ...(isBelowList && { before: twips(manuscript.size * BELOW_LIST_SHARE) }),
    ...(aboveTables.has(block) && { after: twips(isOfficial ? 6 : TABLE_GAP_POINTS) }),
    ...(before && aboveHeadings.has(before) && { before: 0 }),
    ...(aboveHeadings.has(block) && { after: twips(aboveHeadings.get(block) ?? 0) }),
  };
  const placing: IParagraphOptions = {
    ...(before?.kind === "pageBreak" && { pageBreakBefore: true }),
    ...(Object.keys(spacing).length > 0 && { spacing }),
    ...(((linesKept && lastLine > 0 && lastLine <= MOST_LINES) ||
      (closing.closings.has(block) && lastLine > 0) ||
      (block.kind === "item" && aboveFormulas.has(block))) && { keepLines: true }),
    // On the page before its slip, nobody would cut there, and a signature alone on a page signs nothing.
    ...((signed.has(block) ||
      closing.above.has(block) ||
      keptAtPictures.has(block) ||
      aboveFormulas.has(block) ||
      linesKept?.has(lastLine) ||
      block.kind === "rule" ||
      (block.kind === "paragraph" && isCutLine(plainText(block.spans))) ||
      // Short sections would all go to the next page together.
      (!alone.has(block) &&
        // Such as the date of a letter, which would stand at the foot of a page with its heading, or what says what a table holds.
        (((before?.kind === "heading" || aboveTables.has(block)) && isSingleLine(block, manuscript)) ||
          // A line in bold speaks of what follows, as a heading does.
          (block.kind === "paragraph" && isBold(block))))) && {
      keepNext: true,
    }),
  };
  switch (block.kind) {
    case "heading":
      return [
        paragraph(
          block.spans,
          {
            ...placing,
            style: `Heading${block.level}`,
            alignment: block.align,
            ...(isOfficial && annexMarkLook(block)),
            ...titles.get(block),
          },
          around,
        ),
      ];
    case "paragraph": {
      const text = plainText(block.spans);
      const numbered = numberedFormula(block.spans, manuscript);
      if (numbered) return [new Paragraph({ ...placing, ...numbered })];
      if (titles.has(block))
        return [paragraph(block.spans, { ...placing, style: "Normal", ...titles.get(block) }, around)];
      if (block.align)
        return [paragraph(block.spans, { ...placing, style: "Normal", alignment: block.align }, around)];
      const mark = isOfficial && annexMarkLook(block);
      if (mark) return [paragraph(block.spans, { ...placing, ...mark }, around)];
      if (isAnnexList(block) && (isOfficial || indented.has(block))) {
        const { indent, spacing } = annexesLook(manuscript.size);
        const place = { ...placing, ...(isOfficial && { spacing }), style: "Normal", indent };
        return [paragraph(block.spans, place, around)];
      }
      if (block.itemLevel !== undefined && !isOfficial) {
        const { left } = listIndent(block.itemLevel, manuscript.size);
        return [paragraph(block.spans, { ...placing, style: "ListParagraph", indent: { left } }, around)];
      }
      // An entry of a list of references: its number or its author stands out.
      if (/^\[\d+\]\s/.test(text) || references.has(block))
        return [paragraph(block.spans, { ...placing, indent: listIndent(0, manuscript.size) }, around)];
      if (!indented.has(block) || isAnnexMark(block) || isCutLine(text))
        return [paragraph(block.spans, { ...placing, style: "Normal" }, around)];
      const isOpening = !before || before.kind === "pageBreak";
      const above = before?.kind === "paragraph" ? linesOf(before.spans).at(-1) : undefined;
      // Each line begins two characters in, as those of a poem do.
      return linesOf(block.spans).map((spans, line, lines) => {
        // Whom a letter addresses stands at the margin, and so does its wish.
        const isLast = line === lines.length - 1;
        const isLead = isLast && kinds.aboveLists.has(block);
        const isAddress = isOpening && line === 0 && !isLead && isSalutation(plainText(spans));
        const isWish = isWishBelow(lines[line - 1] ?? above, spans);
        const { after } = placing.spacing ?? {};
        const below = { keepNext: placing.keepNext, ...(after && { spacing: { after } }) };
        const place = line === 0 ? placing : isLast ? below : {};
        const keepNext = linesKept?.has(line) || (!isLast && closing.closings.has(block)) || place.keepNext;
        const spacing = isLast ? place.spacing : { ...place.spacing, after: 0 };
        const [first, ...others] = spans;
        // Many type the two characters too.
        const begun = first ? [{ ...first, text: first.text.replace(/^\u3000+/, "") }, ...others] : spans;
        const names = namesInColumns(begun, manuscript);
        const style = isAddress || isWish ? "Normal" : INDENTED;
        return paragraph(
          names?.spans ?? begun,
          { ...place, spacing, keepNext, style, ...names?.look },
          around,
        );
      });
    }
    case "quote":
      return [
        paragraph(
          block.spans,
          {
            ...placing,
            style: "Quote",
            alignment: block.align,
            ...quoteBarOf(block.spans, manuscript, around),
          },
          around,
        ),
      ];
    case "code":
      return [paragraph(block.spans, { ...placing, style: "Code" }, "ltr")];
    case "item": {
      const numbering = lists.numberingOf(block);
      const { left, hanging } = listIndent(numbering.level, manuscript.size);
      const { left: margin } = listIndent(0, manuscript.size);
      const look: IParagraphOptions = block.isQuoted
        ? {
            style: "Quote",
            // Its number stands where other quotations begin.
            indent: { left: left - margin + hanging + twips(QUOTE_INDENT), hanging },
            ...quoteBarOf(block.spans, manuscript, around),
          }
        : {};
      if (block.isDone === null) return [paragraph(block.spans, { ...placing, numbering, ...look }, around)];
      // A box takes the place of the bullet, but not of a number.
      const indent = isOfficial ? officialIndent(manuscript.size) : { left, hanging };
      const place = block.number === null ? { indent } : { numbering };
      const box = { text: block.isDone ? "☑" : "☐", isDone: block.isDone };
      const spans = [box, { text: " " }, ...block.spans];
      return [paragraph(spans, { ...placing, ...place, ...look }, around)];
    }
    case "table":
      return [
        ...(placing.pageBreakBefore ? [tinyLine(placing)] : []),
        ...(before?.kind === "table" ? [new Paragraph(placing)] : []),
        tableOf(block, manuscript, around, {
          isKept: placing.keepNext,
          isOpening: kinds.openingTables.has(block),
        }),
      ];
    case "picture": {
      const { caption, spans, align: alignment = "center" } = block;
      const line = kinds.linesOfPictures.get(block) ?? [];
      if (!line.length) return [];
      const { indent, mostOf } = roomOfPictures(line, manuscript);
      return [
        new Paragraph({
          spacing: { before: twips(6) },
          ...placing,
          alignment,
          ...(indent > 0 && { indent: { [alignment]: twips(indent) } }),
          keepNext: Boolean(caption || linesKept) || line.some((one) => keptAtPictures.has(one)),
          children: line.flatMap((one, place) => [
            ...(place ? [new TextRun("\u2003")] : []),
            imageOf(one, mostOf(one.picture), manuscript),
          ]),
        }),
        // A letterhead's own style of that name may begin at the margin.
        ...(caption ? [paragraph(spans, { style: "Caption", alignment }, around)] : []),
      ];
    }
    case "rule":
      return [
        // Office programs draw the lines of neighbours with equal borders as one.
        ...(before?.kind === "rule" ? [new Paragraph({})] : []),
        new Paragraph({ ...placing, border: { bottom: lineOf(COLOURS.line) } }),
      ];
    case "contents":
      return contentsOf(manuscript, placing);
    case "pageBreak":
      return [];
  }
}

function imageOf({ picture, caption }: PictureBlock, width: number, { page }: Manuscript): ImageRun {
  const { height, margin } = page;
  const most = picture.isSized ? height - 2 * margin - SMALL_ROOM : height * MAX_PICTURE_SHARE;
  const transformation = fitInto(
    picture,
    Math.min(picture.width, width * PIXELS_PER_POINT),
    most * PIXELS_PER_POINT,
  );
  const altText = { name: caption, description: caption };
  return new ImageRun({ type: picture.type, data: picture.data, transformation, altText });
}

/** In the middle, with its number at the margin. */
function numberedFormula(spans: readonly Span[], manuscript: Manuscript): IParagraphOptions | null {
  const [only, ...others] = spans.filter(({ text, formula }) => formula || text.trim());
  const parts = only?.formula && !others.length && withoutTag(only.formula.tex);
  if (!parts) return null;
  const width = twips(textWidthOf(manuscript));
  const tab = () => new TextRun({ children: [new Tab()] });
  return {
    tabStops: [
      { type: "center", position: Math.round(width / 2) },
      { type: "right", position: width },
    ],
    children: [tab(), largeEquation(parts.tex), tab(), new TextRun(parts.tag)],
  };
}

/** Such as "Ito, H. (2021). Parks." A sentence of a text can look like it, but not each paragraph below a heading. */
const isReference = (block: Block) =>
  block.kind === "paragraph" &&
  /^\p{L}[^?!。？！]{0,400}?[(（](?:\d{4}|n\.d\.)[^()（）]{0,30}[)）][.．。]/u.test(plainText(block.spans));

/** With a bracket between two full stops, as no sentence has it. It may say "o. J." or "in press" in place of a year. */
const isSurelyReference = (block: Block) =>
  block.kind === "paragraph" &&
  /^\p{L}[^?!。？！]{0,400}?[.．]\s?[(（][^()（）]{1,40}[)）][.．。]/u.test(plainText(block.spans));

/** Among them are entries without an author or a year, such as a law. */
function referencesIn(blocks: readonly Block[]): ReadonlySet<Block> {
  const sections: Block[][] = [[]];
  for (const block of blocks)
    if (block.kind === "heading") sections.push([]);
    else sections.at(-1)?.push(block);
  const isList = (section: readonly Block[]) =>
    section.length > 1 &&
    (section.every(isReference) || section.filter(isSurelyReference).length > section.length / 2);
  return new Set(sections.filter(isList).flat());
}

/** In characters. Of a shorter line, the indent of running text would take a good part, and break one that just fits. */
const SHORTEST_LINE = 20;

/** Its letters are so large that few stand side by side. A notice in the official form keeps to that. */
const isSign = ({ style, size, page }: Manuscript) =>
  style !== "公文" && textWidthOf({ page, columns: 1 }) < SHORTEST_LINE * size;

/** "班级____ 姓名____" above a test. */
const isForNames = (text: string) => /^(?:\s*\p{L}+\s*[：:]?\s*_{2,}){2,}\s*$/u.test(text);

/** It may set two signatures side by side. */
const isWithoutLines = (block: Block) => block.kind === "table" && !block.hasHeader && !block.isGrid;

/** Behind its end may stand a bracket or the number of a note. */
const isSentence = (block: Block) => /[。！？!?…]\P{L}*$/u.test(wordsOf(block));

/** "合计大写：壹佰元整" and "备注：月底前付清。", but not "上午9:30 开会。" */
const namesValue = (block: Block) => /^[^。，：:]{1,12}(?<!\d)[：:]\s*\S/u.test(wordsOf(block));

/**
 * Such as a delivery note: around its table, or above where people sign, it has mostly names and sums, which are no sentences. All
 * of them begin at the edge, as the table and the signatures do. Below these may stand a remark, and below the line for names of a
 * test its questions.
 */
function isSlip(page: readonly Block[]): boolean {
  const lines = page.filter((block) => (block.kind === "paragraph" && !block.align) || isWithoutLines(block));
  const isToSign = (block: Block) => isWithoutLines(block) || isForNames(wordsOf(block));
  const others = lines.filter((block) => !isToSign(block));
  const tables = page.filter((block) => block.kind === "table" && !isWithoutLines(block));
  if (!tables.length && lines.findLastIndex(isToSign) < others.length / 2) return false;
  const [first] = others;
  if (tables.length && first && isAddressed(first, page[page.indexOf(first) + 1])) return false;
  // "安排如下：" leads to a table, but as the last line, "收货人：" is to be signed.
  const isTextAtTable = (block: Block) =>
    !namesValue(block) &&
    (isSentence(block) || (block !== others.at(-1) && /[：:]\s*$/.test(wordsOf(block))));
  const sentences = others.filter(tables.length ? isTextAtTable : isSentence);
  // Short minutes have as many lines on time, place and people, but say more in their sentences.
  const lengthOf = (some: readonly Block[]) => some.reduce((sum, block) => sum + wordsOf(block).length, 0);
  return 2 * sentences.length <= others.length && 2 * lengthOf(sentences) <= lengthOf([...others, ...tables]);
}

/** "各位家长：" above "现将安排通知如下：", but not "客户：" above "日期：1月5日". */
const isAddressed = (first: Block, next: Block | undefined): boolean =>
  next?.kind === "paragraph" &&
  isSalutation(wordsOf(first)) &&
  !isSalutation(wordsOf(next)) &&
  !namesValue(next);

/**
 * On a Chinese page each paragraph begins two characters in, also a sum or an English sentence among them: they have one
 * edge. Only whom a certificate addresses, below its title, and a line for names are no running text. An English letter may
 * name a Chinese person.
 */
function indentedIn(blocks: readonly Block[]): ReadonlySet<Block> {
  const pages: Block[][] = [[]];
  for (const block of blocks)
    if (block.kind === "pageBreak") pages.push([]);
    else pages.at(-1)?.push(block);
  const isChinese = (page: readonly Block[]) => {
    const words = page
      .flatMap((block) => (block.kind === "paragraph" || block.kind === "heading" ? [block.spans] : []))
      .map((spans) => plainText(spans.filter(({ formula, code }) => !formula && !code)))
      .join("\n");
    const chinese = words.match(/\p{Script=Han}/gu) ?? [];
    const latin = words.match(/\p{Script=Latin}{2,}/gu) ?? [];
    return chinese.length > latin.length && directionOfLines(words) === "ltr";
  };
  return new Set(
    pages
      .filter((page) => isChinese(page) && !isSlip(page))
      .flatMap((page) => {
        const address = addressBelowTitle(page);
        return page.filter((block) => block !== address && !isForNames(wordsOf(block)));
      }),
  );
}

/** "胡欣怡 同学：" on a certificate. Below the first of several headings, "目的有两个：" begins a text. */
function addressBelowTitle(page: readonly Block[]): Block | undefined {
  const isTitle = (block: Block) => block.kind === "heading" || (block.kind === "paragraph" && block.align);
  const place = page.findIndex((block) => !isTitle(block));
  const [first, next] = place > 0 ? page.slice(place) : [];
  const isLetter = next?.kind === "paragraph" && page.filter(({ kind }) => kind === "heading").length < 2;
  return first && isLetter && isSalutation(wordsOf(first)) ? first : undefined;
}

/** On the outer side of the sheet, between dashes. */
function officialFooter(alignment: "left" | "right"): Footer {
  const children = [new TextRun({ children: ["— ", PageNumber.CURRENT, " —"], size: 28, font: "宋体" })];
  return new Footer({ children: [new Paragraph({ alignment, children })] });
}

/** A border stays on its side of the page, whichever way the text runs. */
function quoteBarOf(spans: readonly Span[], { accent }: Manuscript, around: Direction): IParagraphOptions {
  if (directionWithin(around, plainText(spans)) === "ltr") return {};
  return { border: { left: { style: BorderStyle.NONE }, right: quoteBar(accent) } };
}

/**
 * At hard blanks, LibreOffice ends a line within a group of digits, as in "52 9" and "40 8815". Between Arabic digits, a plain
 * blank would turn them.
 */
const withLineEnds = (text: string) =>
  text.replace(/(?<=\d)\u00a0(?=\d)/g, " ").replaceAll("\u00a0", "\u202f");

/** Words alone, behind an Arabic one. */
const FOREIGN_IN_BRACKETS =
  /(?<=[\p{sc=Arabic}\p{sc=Hebrew}]\P{L}{0,20})(\((?=[^()]*\p{sc=Latin})[^()\n\p{sc=Arabic}\p{sc=Hebrew}]+\))/u;

/**
 * What is read from the left stands at odd places, here with the brackets around it. LibreOffice would end a line between that of
 * "(Concor)" and its word.
 */
function withBracketsWhole(parts: readonly string[]): string[] {
  const whole = parts.flatMap((part, index) => (index % 2 ? part : part.split(FOREIGN_IN_BRACKETS)));
  for (let index = 1; index < whole.length; index += 2) {
    let [before = "", kept = "", after = ""] = whole.slice(index - 1, index + 2);
    if (before.endsWith("(") && after.startsWith(")"))
      [before, kept, after] = [before.slice(0, -1), `(${kept})`, after.slice(1)];
    whole.splice(index - 1, 3, before, kept, after);
  }
  return whole;
}

/** A line that ended between them would part "€ 180" and "3.7 %". */
const withSumsWhole = (text: string) => text.replace(/(?<=\p{Sc}) (?=\d)|(?<=\d) (?=[\p{Sc}%‰])/gu, "\u00a0");

/** The same of "28,339.900 ر.ع" in running text. A narrow cell may have no room for both. */
const withUnitsWhole = (text: string) =>
  text.replace(/(?<=\d[.,]\d+) (?=[\p{sc=Arabic}\p{sc=Hebrew}])/gu, "\u00a0");

/** Without a sign before it, LibreOffice draws the words behind it over each other where Arial is missing. */
const withDotsApart = (text: string) => text.replaceAll("·", "\u200f·");

/** An English sentence or line behind an Arabic one, whose full stop would stand before it. */
const FOREIGN_AT_END =
  /(?<=(?:^|\n|[.!?؟/|–—]\s)\s*)\p{sc=Latin}[^\n\p{sc=Arabic}\p{sc=Hebrew}]*[.!?](?=\s*(?:\n|$))/gu;
/** In a table, also "رقم الفاتورة Invoice No." */
const FOREIGN_IN_CELL =
  /(?<=(?:^|\n|[.!?؟/|–—\p{sc=Arabic}\p{sc=Hebrew}]\s)\s*)\p{sc=Latin}+\s[^\n\p{sc=Arabic}\p{sc=Hebrew}]*[.!?](?=\s*(?:\n|$))/gu;

const BEGINS_WITH_UNIT = /^\s?[%‰°]?\s?\p{sc=Latin}/u;

/** Words alone are in order on either side. */
const isExpression = (text: string) =>
  !/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text) &&
  /\p{L}/u.test(text) &&
  /[\p{N}\p{S}\p{P}]/u.test(text) &&
  !isReadFromRight(text);

/** About as wide as a letter in a table is. */
const LETTER_PIXELS = 7;

function element(name: string, ...children: (ImportedXmlComponent | TextRun)[]): ImportedXmlComponent {
  const made = new ImportedXmlComponent(name.includes(":") ? name : `w:${name}`);
  for (const child of children) made.push(child);
  return made;
}

/** A click in Word ticks it. */
function tickBox(isDone: boolean, shown: readonly TextRun[]): ParagraphChild {
  const sign = (name: string, code: string) =>
    new ImportedXmlComponent(`w14:${name}`, { "w14:val": code, "w14:font": "Segoe UI Symbol" });
  const states = [
    new ImportedXmlComponent("w14:checked", { "w14:val": isDone ? "1" : "0" }),
    sign("checkedState", "2611"),
    sign("uncheckedState", "2610"),
  ];
  const settings = element("sdtPr", element("w14:checkbox", ...states));
  return element("sdt", settings, element("sdtContent", ...shown)) as unknown as ParagraphChild;
}

function withReading(base: TextRun, { text, size }: NonNullable<Span["reading"]>): ParagraphChild {
  const setting = (name: string, value: number | string) =>
    new ImportedXmlComponent(`w:${name}`, { "w:val": value });
  const settings = [
    setting("rubyAlign", "center"),
    setting("hps", size),
    setting("hpsRaise", size * 2 - 2),
    setting("hpsBaseText", size * 2),
    setting("lid", "zh-CN"),
  ];
  const above = element("rt", new TextRun({ text: `\u2009${text}\u2009`, size }));
  const ruby = element("ruby", element("rubyPr", ...settings), above, element("rubyBase", base));
  return element("r", ruby) as unknown as ParagraphChild;
}

/** Brackets to write between: `（　　）`. With one blank they are to be ticked. */
const ROOM = /([(（](?:\u3000|\s{2})\s*[)）])/;

/** A line that ended within them would leave no room. About as wide, of figure spaces, the only ones that LibreOffice keeps. */
const unbroken = (room: string) =>
  room.replace(/\s+/, (spaces) => "\u2007".repeat(Math.ceil(spaces.replaceAll("\u3000", "    ").length / 2)));

const withTabs = (text: string) =>
  text.split("\t").flatMap((part, index) => (index ? [new Tab(), part] : [part]));

/** In Chinese, LibreOffice ends a line after any of them. */
const UNBROKEN = { eastAsia: "en-US" };

/** `width` is that of a table's cell, in pixels, and `size` in half points, where it is not that of the style. */
function paragraph(
  spans: readonly Span[],
  options: IParagraphOptions,
  around: Direction,
  width = 0,
  size?: number,
): Paragraph {
  const text = plainText(spans);
  const direction = directionWithin(around, text);
  // Without Arabic letters, a line keeps its order, as "SO₄²⁻" and "90–100" do. A point has its number on the right.
  const isKept = direction === "rtl" && (isFigure(text) || isExpression(text));
  const isPoint = Boolean(options.numbering || options.indent);
  const isReversed = (direction === "rtl" && (!isKept || isPoint)) || undefined;
  // A formula on a line of its own is centred, and in LibreOffice the words beside it are too.
  const hasWords = spans.some(({ text, formula }) => !formula && text.trim());
  const isWords = ({ code, formula }: Span) => !code && !formula;
  // Word takes these marks from the Latin typeface where nothing says that they are Chinese. An apostrophe is not.
  const isChinese = hasChinese(text) && /[“”‘’…—]/.test(text) && !/\p{sc=Latin}’\p{sc=Latin}/u.test(text);
  const turned = withArrowsTurned(
    spans.map((span) => (isWords(span) ? span.text : "")),
    direction,
  );
  const withOwnStops = (words: string) =>
    isReversed ? words.replace(width ? FOREIGN_IN_CELL : FOREIGN_AT_END, "$&\u200e") : words;
  const texts = spans.map((span, place) => (isWords(span) ? withOwnStops(turned[place] ?? "") : span.text));
  const inOrder = isKept
    ? withSignsInParts(texts.map((one) => (isPoint && one.trim() ? ["", one] : [one])))
    : isReversed
      ? withSignsInParts(
          partsOfLineInOrder(texts.map((text, place) => (spans[place]?.formula ? "\n" : text))).map(
            withBracketsWhole,
          ),
        )
      : withNumbersInPlace(texts).map((one) => [one]);
  const children = spans.flatMap(
    (
      { bold, italic, strike, script, colour, code, link, formula, footnote, picture },
      place,
    ): ParagraphChild[] => {
      if (formula) {
        const own = equation(formula.tex, formula.isDisplayed && !hasWords, colour);
        // Else the unit behind it would stand before it, and a quantity before it, as in "70 kg: $R = 7$ mL/h", beside that.
        const hasUnit = isReversed && BEGINS_WITH_UNIT.test(spans[place + 1]?.text ?? "");
        return hasUnit ? [new TextRun({ text: "\u200f\u200e", rightToLeft: false }), own] : [own];
      }
      if (footnote)
        return [
          new FootnoteReferenceRun({
            children: [paragraph([{ text: " " }, ...footnote], { style: "FootnoteText" }, direction)],
          }),
        ];
      if (picture) {
        const { type, data } = picture;
        return [
          new ImageRun({
            type,
            data,
            transformation: fitInto(
              picture,
              Math.min(picture.width, width || picture.width),
              picture.isSized || !width ? picture.height : width,
            ),
          }),
        ];
      }
      const marks = {
        size,
        bold,
        italics: italic,
        strike,
        superScript: script === "sup" || undefined,
        subScript: script === "sub" || undefined,
        color: colour,
        font: code ? CODE_FONT : isChinese ? ({ hint: "eastAsia" } as const) : undefined,
        style: link && "Hyperlink",
      };
      const { reading, isDone, text: own = "" } = spans[place] ?? {};
      if (reading) return [withReading(new TextRun({ ...marks, text: own }), reading)];
      const inLine = inOrder[place] ?? [];
      const parts = isReversed && !code ? partsForRuns(inLine) : inLine;
      const runs = parts.flatMap((part, index) => {
        const isKept = index % 2 === 1;
        const whole = direction === "ltr" ? withSumsWhole : width ? String : withUnitsWhole;
        const words = isReversed ? withDotsApart(part) : part;
        const text = isKept ? withLineEnds(part) : code ? part : whole(words);
        return text.split("\n").flatMap((line, row) =>
          (code ? [line] : line.split(ROOM)).map((piece, piecePlace) => {
            const room = piecePlace % 2 === 1 && { text: unbroken(piece), language: UNBROKEN };
            const breaks = row && !piecePlace ? 1 : 0;
            const rightToLeft = isReversed && !isKept;
            const tabbed = piece.includes("\t") && { text: undefined, children: withTabs(piece) };
            return new TextRun({ ...marks, text: piece, break: breaks, rightToLeft, ...tabbed, ...room });
          }),
        );
      });
      if (isDone !== undefined) return [tickBox(isDone, runs)];
      return link ? [new ExternalHyperlink({ link, children: runs })] : runs;
    },
  );
  let { alignment } = options;
  // What a column holds stands on its side, whatever it is written in.
  const isHeading = options.style === "TableHeader" || options.style === "RuledHeader";
  if (direction === "ltr" && around === "rtl" && width && alignment === "left") alignment = "right";
  if (direction === "rtl" && alignment !== "center") {
    // The columns of a table are on the left where nothing says more.
    const isOnLeft = alignment === "left" && (!width || (isHeading && around === "ltr"));
    // Office programs disagree on what left and right mean in a reversed paragraph.
    if (isReversed) alignment = isOnLeft ? "end" : undefined;
    else alignment = isOnLeft ? "left" : "right";
  }
  return new Paragraph({
    ...options,
    alignment,
    children,
    widowControl: true,
    bidirectional: isReversed,
    // The paragraph's own mark makes its line as high as large letters would, also in an empty cell.
    ...(size && { run: { size } }),
  });
}

/**
 * As a column of English texts beside their translation. Names that fit on one line below an Arabic heading stand as in any
 * Arabic column, unless somebody wants them on the left.
 */
function holdsForeignTexts(cells: readonly string[], width: number, isForeign: boolean): boolean {
  const written = cells.filter((cell) => /\p{L}/u.test(cell));
  const foreign = written.filter((cell) => !hasReversedWord(cell));
  const lines = foreign.flatMap((cell) => cell.split("\n"));
  return (
    2 * foreign.length > written.length &&
    (isForeign || lines.some((line) => textWidth(line) * LETTER_PIXELS >= width))
  );
}

/** In points, about: only a rendering knows. Infinite for one with pictures. */
function heightOf(table: TableBlock, manuscript: Manuscript): number {
  const { rows, columns, scale, padding } = table;
  const letters = manuscript.size * scale;
  const linesOf = (cell: readonly Span[], column: number) => {
    const room = (columns[column]?.share ?? 0) * textWidthOf(manuscript) - 2 * padding;
    const lines = plainText(cell).split("\n");
    return lines.reduce(
      (sum, line) => sum + Math.max(1, Math.ceil((textWidth(line) * letters) / 2 / room)),
      0,
    );
  };
  if (rows.flat(2).some(({ picture, oldPicture }) => picture || oldPicture)) return Infinity;
  return rows.reduce((sum, cells, row) => {
    const height = Math.max(...cells.map(linesOf)) * letters * 1.2 + 2 * CELL_PADDING_POINTS.down;
    return sum + Math.max(height, leastRowHeight(table, row, cells.some(isToWriteIn)));
  }, 0);
}

/** Tells the rows that stand on one page with the next one. */
function rowsKeeper({ rows, hasHeader }: TableBlock): (row: number) => boolean {
  const holdsPicture = rows.map((cells) => cells.flat().some(({ picture }) => picture));
  const isOfPictures = rows.map((cells, row) => holdsPicture[row] && !plainText(cells.flat()).trim());
  const first = hasHeader ? 1 : 0;
  // Words above the first pictures name them, and so do those above each of the others.
  const areNamedBelow = isOfPictures[first];
  return (row) => {
    if (row < first) return true;
    if (isOfPictures[row]) return areNamedBelow === true && !holdsPicture[row + 1];
    if (holdsPicture[row + 1]) return !areNamedBelow && isOfPictures[row + 1] === true && !holdsPicture[row];
    // Neither the header nor the last row stands alone on a page, unless it is as large as a picture.
    return !holdsPicture[row] && (row < 2 || row === rows.length - 2);
  };
}

/** Of a cell that is read line by line. */
const LONG_TEXT = 80;

function tableOf(
  table: TableBlock,
  manuscript: Manuscript,
  direction: Direction,
  { isKept = false, isOpening = false },
): Table {
  const { rows, hasHeader, isForm, isCalendar, columns, scale, padding } = table;
  const width = twips(textWidthOf(manuscript));
  const widths = columns.map(({ share }) => Math.floor(share * width));
  const [across, down] = [twips(padding), twips(CELL_PADDING_POINTS.down)];
  const hasAllLines = isRuled(table, manuscript);
  const isThreeLine = hasHeader && manuscript.tables === "three-line" && !hasAllLines;
  const noLine = { style: BorderStyle.NONE, size: 0 };
  const line =
    hasAllLines || (hasHeader && !isThreeLine) ? lineOf(hasAllLines ? "000000" : COLOURS.line) : noLine;
  const edge = isThreeLine ? lineOf("000000", 12) : line;
  const side = hasAllLines ? line : noLine;
  const roomOf = (column: number) => (((widths[column] ?? 0) - 2 * across) / twips(1)) * PIXELS_PER_POINT;
  const sides = columns.map(({ align, isAligned }, column) => {
    const texts = rows.map((row) => plainText(row[column] ?? []));
    const [heading = "", cells] = hasHeader ? [texts[0], texts.slice(1)] : ["", texts];
    const side = directionOfColumn(direction, cells);
    const isForeign =
      (isAligned && align === "left") || (/\p{L}/u.test(heading) && !hasReversedWord(heading));
    return side === "rtl" && holdsForeignTexts(cells, roomOf(column), isForeign) ? "ltr" : side;
  });
  const isWhole = !isOpening && heightOf(table, manuscript) <= WHOLE_TABLE_SHARE * manuscript.page.height;
  const staysWithNext = isWhole ? () => true : rowsKeeper(table);
  const hasTexts = rows.some((cells) => cells.filter((one) => plainText(one).length > LONG_TEXT).length > 1);
  const isCentred = hasHeader || (hasAllLines && isForm);
  const beginsAtEdge =
    isWithoutLines(table) && direction === "ltr" && columns.every(({ align }) => align === "left");
  const rowOf = (cells: readonly (readonly Span[])[], row: number) => {
    const isHeader = hasHeader && row === 0;
    const isWrittenIn = hasAllLines && !isHeader && cells.some(isToWriteIn);
    const isRuledHeader = hasAllLines || isThreeLine;
    const style = !isHeader ? "TableText" : isRuledHeader ? "RuledHeader" : "TableHeader";
    const keepNext = row === rows.length - 1 ? isKept : staysWithNext(row);
    const children = cells.map((given, column) => {
      // LibreOffice draws formulas in black, whatever they stand on.
      const spans = isHeader
        ? given.flatMap((span) => (span.formula && lettersOf(span.formula.tex)) ?? span)
        : given;
      const size = widths[column] ?? 0;
      const letters = scale === tableScale(manuscript) ? undefined : Math.floor(manuscript.size * scale * 2);
      return new TableCell({
        width: { size, type: "dxa" },
        // The days of a week stand at one height, however much is written below them, and so do texts in two languages.
        verticalAlign: isHeader || (isCentred && !(isCalendar || hasTexts)) ? "center" : "top",
        ...(isHeader && isThreeLine && { borders: { bottom: lineOf("000000", 6) } }),
        ...(isHeader && !isRuledHeader && { shading: { fill: manuscript.accent } }),
        children: [
          paragraph(
            spans,
            { style, keepNext, alignment: columns[column]?.align },
            sides[column] ?? direction,
            roomOf(column),
            letters,
          ),
        ],
      });
    });
    const least = leastRowHeight(table, row, isWrittenIn);
    return new TableRow({
      children,
      cantSplit: true,
      ...(isHeader && { tableHeader: true }),
      ...(least > 0 && { height: { value: twips(least), rule: "atLeast" } }),
    });
  };
  return new Table({
    width: { size: width, type: "dxa" },
    columnWidths: widths,
    layout: "fixed",
    // Where no line is drawn, the texts begin at the edge of those around.
    margins: { top: down, bottom: down, left: beginsAtEdge ? 0 : across, right: across },
    borders: {
      top: edge,
      bottom: edge,
      insideHorizontal: line,
      left: side,
      right: side,
      insideVertical: side,
    },
    visuallyRightToLeft: direction === "rtl",
    rows: rows.map(rowOf),
  });
}
