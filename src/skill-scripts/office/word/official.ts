/* 公文: the form that Chinese offices use among themselves, as the national standard sets it. Sizes are in points. */
import {
  type ILevelsOptions,
  type IParagraphOptions,
  type IStylesOptions,
  LevelFormat,
  LevelSuffix,
  Paragraph,
  Tab,
  TextRun,
} from "docx";
import { isCutLine } from "../../../shared/cut-lines/index.ts";
import { hasChinese, lineStarts, textWidth } from "../look.ts";
import {
  type Block,
  type Manuscript,
  plainText,
  type Span,
  textWidthOf,
  wordsOf,
} from "../text/manuscript.ts";
import { lineOf, twips } from "./styles.ts";

const [TITLE_FACE, TEXT_FACE] = ["方正小标宋简体", "仿宋"];
const HEADING_FACES = ["黑体", "楷体", TEXT_FACE];
const RED = "E60012";
const LINE_POINTS = 28;

const faceOf = (eastAsia: string, latin = "Times New Roman") => ({ ascii: latin, hAnsi: latin, eastAsia });

/** Above and below the text. */
export const OFFICIAL_MARGINS = { top: 105, bottom: 99 } as const;

/** Each paragraph begins two characters in, and goes on at the margin. */
export const officialIndent = (size: number) => ({ firstLineChars: 200, firstLine: twips(2 * size) });

/** 1． （1） ①, below the headings 一、 and （一）. Without a number, a list has bullets. */
export const officialLevels = (start: number | null, size: number): ILevelsOptions[] =>
  Array.from({ length: 9 }, (_, level) => ({
    level,
    ...(start === null
      ? { format: LevelFormat.BULLET, text: "•", suffix: LevelSuffix.SPACE }
      : {
          format: level < 2 ? LevelFormat.DECIMAL : LevelFormat.DECIMAL_ENCLOSED_CIRCLE,
          text: ["%1．", "（%2）"][level] ?? `%${level + 1}`,
          suffix: LevelSuffix.NOTHING,
          start,
        }),
    style: { paragraph: { indent: officialIndent(size) } },
  }));

/** What is annexed, as "附件：1. 书目" names it below the text. */
const ANNEXES = /^\s*附\s*件\s*[：:]/;

/** A sentence may begin like that, too. */
export const namesAnnexes = (text: string): boolean => ANNEXES.test(text) && !/^.*。\s*$/.test(text);

export const isAnnexList = (block: Block): boolean =>
  block.kind === "paragraph" && namesAnnexes(plainText(block.spans));

/** Such as whom to ask: a whole paragraph in brackets, below the date. */
export const isNote = (text: string): boolean => /^[（(][^（()）]+[)）]$/.test(text.trim());

/** What is cut off and handed in has a line of its own above it; a sentence may speak of it. */
export const isSlipMark = (text: string): boolean =>
  /^[（(【]?\p{sc=Han}{0,10}回\s*执[单条联]?[）)】]?$/u.test(text.trim());

/** Where an annex begins. */
export const marksAnnex = (text: string): boolean =>
  /^附\s*件\s*[\d一二三四五六七八九十]*$/.test(text.trim());

export const isAnnexMark = (block: Block | undefined): boolean =>
  (block?.kind === "paragraph" || block?.kind === "heading") && marksAnnex(plainText(block.spans));

/** Of a line whose style begins two characters in. */
const AT_MARGIN = { firstLine: 0, firstLineChars: 0 };

/** Of a slip. */
const SLIP_TITLE: IParagraphOptions = {
  alignment: "center",
  indent: AT_MARGIN,
  spacing: { after: twips(LINE_POINTS / 2) },
};

const ANNEX_MARK = "AnnexMark";
export const ANNEX_TITLE = "AnnexTitle";

/** Null for all but "附件1" above an annex. As a heading it keeps its style, by which Word lists it. */
export function annexMarkLook(block: Block): IParagraphOptions | null {
  if (!isAnnexMark(block)) return null;
  return block.kind === "heading"
    ? { indent: AT_MARGIN, spacing: { after: twips(LINE_POINTS) } }
    : { style: ANNEX_MARK };
}

/** What stands first on each slip and annex, with its look. An annex has a title like the letter's. */
export function titlesBelowLetter(
  blocks: readonly Block[],
  end: number,
  manuscript: Manuscript,
): ReadonlyMap<Block, IParagraphOptions> {
  const titles = new Map<Block, IParagraphOptions>();
  let above: "slip" | "page" | null = blocks[end - 1]?.kind === "pageBreak" ? "page" : "slip";
  for (const block of blocks.slice(end)) {
    const text = wordsOf(block).trim();
    const beginsPage = block.kind === "pageBreak" || isAnnexMark(block);
    const isMark = beginsPage || block.kind === "rule" || isCutLine(text);
    const isTitle =
      block.kind === "heading" ||
      (block.kind === "paragraph" && (isSlipMark(text) || (above === "page" && block.align === "center")));
    if (above && !isMark && isTitle)
      titles.set(
        block,
        above === "page"
          ? { style: ANNEX_TITLE, alignment: undefined, spacing: undefined, ...titleIndent(text, manuscript) }
          : SLIP_TITLE,
      );
    above = beginsPage ? "page" : isMark ? "slip" : null;
  }
  return titles;
}

/** The names of the annexes stand below each other, behind the colon. */
export const annexesLook = (size: number) => ({
  indent: { left: twips(5 * size), hanging: twips(3 * size) },
  spacing: { before: twips(LINE_POINTS) },
});

export function linesOf(spans: readonly Span[]): Span[][] {
  const lines: Span[][] = [[]];
  for (const span of spans)
    for (const [index, text] of (span.formula ? [span.text] : span.text.split("\n")).entries()) {
      if (index) lines.push([]);
      lines.at(-1)?.push({ ...span, text });
    }
  return lines;
}

/** "附件：藏书数据表" as a heading, and no "附件清单". */
const beginsAnnex = (block: Block): boolean =>
  isAnnexMark(block) ||
  (block.kind === "heading" &&
    /^附\s*件\s*[\d一二三四五六七八九十]*[\s：:]/.test(plainText(block.spans).trim()));

/** Lines may have been set in by hand. */
const withoutBlanks = (spans: readonly Span[]): Span[] =>
  linesOf(spans).flatMap((line, place) => {
    const first = line.findIndex(({ text, formula }) => formula || text.trim());
    const [begun, ...others] = line.slice(Math.max(0, first));
    return begun ? [{ ...begun, text: `${place ? "\n" : ""}${begun.text.trimStart()}` }, ...others] : [];
  });

/** The number of a line in a list of annexes, which a paragraph may have as well. */
function annexIn(block: Block): { number: number | null; spans: readonly Span[] } | null {
  if (block.kind === "item")
    return { number: block.number, spans: [{ text: `${block.number}. ` }, ...block.spans] };
  if (block.kind !== "paragraph") return null;
  const number = /^\s*(\d+)\s*[.．、]/.exec(plainText(block.spans))?.[1];
  return number ? { number: Number(number), spans: withoutBlanks(block.spans) } : null;
}

/** A list of annexes is one paragraph, and each annex begins a page of its own, also the first block if that `isBelowText`. */
export function withAnnexesSet(blocks: readonly Block[], isBelowText = false): Block[] {
  const all: Block[] = [];
  for (const block of blocks) {
    const last = all.at(-1);
    const annex = annexIn(block);
    if (last?.kind === "paragraph" && annex && annex.number === nextAnnex(last.spans)) {
      const lineEnd = annex.number > 1 ? [{ text: "\n" }] : [];
      all.splice(-1, 1, { ...last, spans: [...last.spans, ...lineEnd, ...annex.spans] });
      continue;
    }
    if (beginsAnnex(block) && (last || isBelowText)) {
      if (last?.kind === "rule") all.pop();
      if (all.at(-1)?.kind !== "pageBreak") all.push({ kind: "pageBreak" });
    }
    all.push(
      block.kind === "paragraph" && isAnnexList(block)
        ? { ...block, spans: withoutBlanks(block.spans) }
        : block,
    );
  }
  return all;
}

/** A line below an entry, such as （1） below 1., is a paragraph. */
export const officialBlocks = (blocks: readonly Block[]): Block[] =>
  withAnnexesSet(blocks).flatMap((block) => {
    if (block.kind !== "item") return block;
    const [first = [], ...others] = linesOf(block.spans);
    const below = others.map((spans): Block => ({ kind: "paragraph", spans, itemLevel: block.level }));
    return [{ ...block, spans: first }, ...below];
  });

/** Undefined below any other paragraph. */
function nextAnnex(spans: readonly Span[]): number | undefined {
  const text = plainText(spans);
  const names = text.replace(ANNEXES, "");
  if (names === text) return undefined;
  return names.trim() ? names.split("\n").length + 1 : 1;
}

/** Of a title, in half points. */
const titleSize = ({ size, headingSizes }: Pick<Manuscript, "size" | "headingSizes">) =>
  Math.round(2 * (headingSizes[0] ?? size * 1.375));

/** In letters of a Chinese line, which leaves a gap beside numbers and foreign words. */
const lettersIn = (text: string): number =>
  textWidth(text.replace(/[“”‘’…—]/g, "国")) / 2 +
  (text.match(/(?<=\p{sc=Han})(?=[\p{Nd}a-z])|(?<=[\p{Nd}a-z])(?=\p{sc=Han})/giu)?.length ?? 0) / 4;

/** By which a line is wider than its letters need. Typefaces differ in the gaps beside numbers. */
const SPARE = 0.5;

/** Where the lines of a title end that have room for so many letters. */
function lineEnds(title: string, most: number): number[] {
  const ends: number[] = [];
  for (let end = 1; end <= title.length; end++)
    if (lettersIn(title.slice(ends.at(-1) ?? 0, end)) > most) ends.push(end - 1);
  return ends;
}

/**
 * What a title leaves free on both sides, so that its lines part between two words and are of like length. All in points. A line end
 * would stay in the way of whoever changes the title.
 */
export function sideOfTitle(title: string, size: number, width: number): number {
  const room = width / size;
  if (!hasChinese(title) || title.includes("\n") || lettersIn(title) <= room) return 0;
  const starts = lineStarts(title);
  const [best] = starts
    .map((index) => lettersIn(title.slice(0, index)))
    .filter((first) => first < room)
    .map((first) => {
      const ends = lineEnds(title, first + SPARE);
      return { first, lines: ends.length + 1, torn: ends.filter((end) => !starts.includes(end)).length };
    })
    // One line more than needed may save a word. The narrowest of those that are equally good comes first.
    .filter(({ lines }) => lines <= lettersIn(title) / room + 2)
    .sort((one, other) => one.torn - other.torn || one.lines - other.lines);
  return best ? Math.max(0, ((room - best.first - SPARE) / 2) * size) : 0;
}

export function titleIndent(title: string, manuscript: Manuscript): IParagraphOptions {
  const side = twips(
    sideOfTitle(title, titleSize(manuscript) / 2, textWidthOf({ ...manuscript, columns: 1 })),
  );
  return side ? { indent: { left: side, right: side } } : {};
}

/** Over the usual styles. What the head of the text names holds. */
export function officialStyles(usual: IStylesOptions, manuscript: Manuscript): IStylesOptions {
  const { size, font, headingFont = "", headingSizes, lineSpacing, named, titleAlign } = manuscript;
  const face = (usualFace: string) =>
    hasChinese(headingFont) ? faceOf(headingFont, font) : faceOf(usualFace, headingFont || font);
  const textFace = faceOf(named.has("cjkFont") ? manuscript.cjkFont : TEXT_FACE, font);
  const black = { color: "000000", size: size * 2 };
  // A fixed height would cut formulas.
  const height = { line: twips((LINE_POINTS * size) / 16), lineRule: "atLeast" } as const;
  const multiple = lineSpacing && ({ line: 240 * lineSpacing, lineRule: "auto" } as const);
  const line = { ...(multiple ?? height), before: 0, after: 0 };
  const indent = officialIndent(size);
  const headings = [1, 2, 3, 4, 5, 6].map((level) => {
    const run = {
      ...black,
      size: Math.round(2 * (headingSizes[level] ?? size)),
      font: face(HEADING_FACES[level - 1] ?? TEXT_FACE),
      bold: level > 2,
    };
    return [
      `heading${level}`,
      { run, paragraph: { spacing: line, indent, keepNext: true, outlineLevel: level - 1 } },
    ];
  });
  const title = {
    run: { ...black, size: titleSize(manuscript), font: face(TITLE_FACE), bold: false },
    paragraph: {
      alignment: titleAlign ?? "center",
      spacing: {
        ...{ before: 0, after: twips(LINE_POINTS) },
        ...{ line: twips(titleSize(manuscript) * 0.764), lineRule: "exact" as const },
      },
      keepNext: true,
    },
  } as const;
  const below = { spacing: { ...line, after: twips(LINE_POINTS) }, keepNext: true };
  const own = [
    {
      ...{ id: "ContentsHeading", name: "TOC Heading", basedOn: "Normal" },
      run: { ...black, font: face("黑体") },
      paragraph: { ...below, alignment: "center" },
    },
    {
      ...{ id: "Subtitle", name: "Subtitle", basedOn: "Normal" },
      run: { ...black, font: face("楷体") },
      paragraph: { ...below, alignment: title.paragraph.alignment },
    },
    {
      ...{ id: ANNEX_MARK, name: "Annex Mark", basedOn: "Normal" },
      run: { font: face("黑体") },
      paragraph: below,
    },
    {
      ...{ id: ANNEX_TITLE, name: "Annex Title", basedOn: "Heading1" },
      run: title.run,
      paragraph: { ...title.paragraph, indent: AT_MARGIN, outlineLevel: 0 },
    },
  ] as const;
  const others = usual.paragraphStyles?.filter(({ id }) => !own.some((one) => one.id === id)) ?? [];
  return {
    ...usual,
    default: {
      ...usual.default,
      document: {
        run: { ...black, font: textFace, language: { value: "en-US", eastAsia: "zh-CN" } },
        paragraph: { spacing: line },
      },
      title,
      listParagraph: { paragraph: { spacing: line } },
      hyperlink: { run: { color: "000000", underline: { type: "none" } } },
      ...Object.fromEntries(headings),
    },
    paragraphStyles: [...others, ...own],
  };
}

/** The issuer's name in red, the document's number, who has approved it, and a red line. */
export function redHeadOf({ redHead, number, signer, size, page }: Manuscript): Paragraph[] {
  const width = page.width - 2 * page.margin;
  const face = {
    font: faceOf(TITLE_FACE),
    color: RED,
    size: 2 * Math.min(42, Math.floor(width / redHead.length)),
  };
  const name = new Paragraph({
    alignment: "center",
    spacing: { line: 240, lineRule: "auto", after: twips(LINE_POINTS) },
    children: [new TextRun({ ...face, text: redHead })],
  });
  // A letter to those above has both at its sides, one character in.
  const line = signer
    ? {
        tabStops: [
          { type: "left" as const, position: twips(size) },
          { type: "right" as const, position: twips(width - size) },
        ],
        children: [
          new TextRun({ children: [new Tab(), number, new Tab(), "签发人："], size: 2 * size }),
          new TextRun({ text: signer, font: faceOf("楷体"), size: 2 * size }),
        ],
      }
    : { alignment: "center" as const, children: [new TextRun({ text: number, size: 2 * size })] };
  const below = new Paragraph({
    ...line,
    spacing: { after: twips(LINE_POINTS) },
    ...(redHead && { border: { bottom: lineOf(RED, 18, 4) } }),
  });
  return [...(redHead ? [name] : []), ...(redHead || number || signer ? [below] : [])];
}

/**
 * Who signs, and when, at the end. The names stand in the middle above the date, whose end is four letters from the margin, or
 * more where a name needs the room: a seal covers both. A note below them would say nothing alone on the next page.
 */
export function signatureOf(
  manuscript: Manuscript,
  lines: readonly string[],
  hasNoteBelow: boolean,
): { readonly text: string; readonly look: IParagraphOptions }[] {
  const { size, signedOn = "center" } = manuscript;
  const isInMiddle = signedOn === "center";
  const widths = lines.map((line) => lettersIn(line) * size);
  const room = textWidthOf(manuscript);
  const width = Math.min(room, Math.max((widths.at(-1) ?? 0) + 8 * size, ...widths.map((one) => one + size)));
  return lines.map((text, index) => ({
    text,
    look: {
      style: "Normal",
      alignment: signedOn,
      keepLines: true,
      ...((hasNoteBelow || index < lines.length - 1) && { keepNext: true }),
      ...(isInMiddle && { indent: { left: twips(room - width) } }),
      ...(isInMiddle && index === 0 && { spacing: { before: twips(LINE_POINTS) } }),
    },
  }));
}
