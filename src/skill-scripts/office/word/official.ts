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
import { hasChinese, lineStarts, textWidth } from "../look.ts";
import { type Block, type Manuscript, plainText, type Span } from "../text/manuscript.ts";
import { lineOf, twips } from "./styles.ts";

const [TITLE_FACE, TEXT_FACE] = ["方正小标宋简体", "仿宋"];
const HEADING_FACES = ["黑体", "楷体", TEXT_FACE];
const RED = "E60012";
const LINE_POINTS = 28;

const faceOf = (eastAsia: string) => ({ ascii: "Times New Roman", hAnsi: "Times New Roman", eastAsia });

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
const ANNEXES = /^附\s*件\s*[：:]/;

export const isAnnexList = (block: Block): boolean =>
  block.kind === "paragraph" && ANNEXES.test(plainText(block.spans));

/** Who else gets the letter. It stands below all, between two lines. */
const COPIES = /^抄\s*送\s*[：:]/;

export const isCopies = (text: string): boolean => COPIES.test(text);

/** Such as whom to ask: a whole paragraph in brackets, below the date. */
export const isNote = (text: string): boolean => /^[（(][^（()）]+[)）]$/.test(text.trim());

/** Its lines go on behind the colon. */
export const copiesLook = ({ spans }: { spans: readonly Span[] }, size: number): IParagraphOptions | null =>
  COPIES.test(plainText(spans))
    ? {
        indent: { left: twips(3 * size), hanging: twips(3 * size) },
        spacing: { before: twips(LINE_POINTS) },
        border: { top: lineOf("000000", 8, 4), bottom: lineOf("000000", 8, 4) },
      }
    : null;

/** Where an annex begins. */
export const isAnnexMark = (block: Block | undefined): boolean =>
  (block?.kind === "paragraph" || block?.kind === "heading") &&
  /^附\s*件\s*[\d一二三四五六七八九十]*$/.test(plainText(block.spans).trim());

/** Of an annex or a slip. */
export const TITLE_BELOW_LETTER: IParagraphOptions = {
  alignment: "center",
  indent: { firstLine: 0, firstLineChars: 0 },
  spacing: { after: twips(LINE_POINTS / 2) },
};

/** The names of the annexes stand below each other, behind the colon. */
export const annexesIndent = (
  { spans }: { spans: readonly Span[] },
  size: number,
): IParagraphOptions | null =>
  ANNEXES.test(plainText(spans))
    ? { indent: { left: twips(5 * size), hanging: twips(3 * size) }, spacing: { before: twips(LINE_POINTS) } }
    : null;

export function linesOf(spans: readonly Span[]): Span[][] {
  const lines: Span[][] = [[]];
  for (const span of spans)
    for (const [index, text] of (span.formula ? [span.text] : span.text.split("\n")).entries()) {
      if (index) lines.push([]);
      lines.at(-1)?.push({ ...span, text });
    }
  return lines;
}

/** A line below an entry, such as （1） below 1., is a paragraph, and a list of annexes one with them all. */
export function officialBlocks(blocks: readonly Block[]): Block[] {
  const all: Block[] = [];
  for (const block of blocks) {
    const last = all.at(-1);
    if (block.kind === "paragraph" && isAnnexList(block)) {
      // They may have been set in by hand.
      const spans = block.spans.map((span) => ({ ...span, text: span.text.replace(/\n\s+/g, "\n") }));
      all.push({ ...block, spans });
    } else if (block.kind !== "item") all.push(block);
    else if (last?.kind === "paragraph" && block.number === nextAnnex(last.spans)) {
      const number = { text: `${block.number > 1 ? "\n" : ""}${block.number}. ` };
      all.splice(-1, 1, { ...last, spans: [...last.spans, number, ...block.spans] });
    } else {
      const [first = [], ...others] = linesOf(block.spans);
      const below = others.map((spans): Block => ({ kind: "paragraph", spans, itemLevel: block.level }));
      all.push({ ...block, spans: first }, ...below);
    }
  }
  return all;
}

/** Undefined below any other paragraph. */
function nextAnnex(spans: readonly Span[]): number | undefined {
  const text = plainText(spans);
  const names = text.replace(ANNEXES, "");
  if (names === text) return undefined;
  return names.trim() ? names.split("\n").length + 1 : 1;
}

/** Of a title, in half points. */
const titleSize = (size: number) => Math.round(size * 2.75);

/** In letters of a Chinese line, which leaves a gap beside numbers and foreign words. */
const lettersIn = (text: string): number =>
  textWidth(text.replace(/[“”‘’…—]/g, "国")) / 2 +
  (text.match(/(?<=\p{sc=Han})(?=[\p{Nd}a-z])|(?<=[\p{Nd}a-z])(?=\p{sc=Han})/giu)?.length ?? 0) / 4;

/**
 * A title of two lines parts between two words, near its middle. Its margins leave room for the first line alone: a line end
 * would stay in the way of whoever changes the title.
 */
export function titleIndent({ title, size, page }: Manuscript): IParagraphOptions {
  const letter = titleSize(size) / 2;
  const room = (page.width - 2 * page.margin) / letter;
  if (!hasChinese(title) || lettersIn(title) <= room) return {};
  const first = lineStarts(title)
    .map((index) => [title.slice(0, index), title.slice(index)].map(lettersIn))
    .find(([above = 0, below = 0]) => above >= below && above < room)?.[0];
  if (!first) return {};
  const side = twips(Math.max(0, ((room - first - 0.5) / 2) * letter));
  return { indent: { left: side, right: side } };
}

/** Over the usual styles. */
export function officialStyles(usual: IStylesOptions, { size }: Manuscript): IStylesOptions {
  const black = { color: "000000", size: size * 2 };
  // A fixed height would cut formulas.
  const line = { line: twips((LINE_POINTS * size) / 16), lineRule: "atLeast", before: 0, after: 0 } as const;
  const indent = officialIndent(size);
  const headings = [1, 2, 3, 4, 5, 6].map((level) => {
    const font = faceOf(HEADING_FACES[level - 1] ?? TEXT_FACE);
    const paragraph = { spacing: line, indent, keepNext: true, outlineLevel: level - 1 };
    return [`heading${level}`, { run: { ...black, font, bold: level > 2 }, paragraph }];
  });
  return {
    ...usual,
    default: {
      ...usual.default,
      document: {
        run: { ...black, font: faceOf(TEXT_FACE), language: { value: "en-US", eastAsia: "zh-CN" } },
        paragraph: { spacing: line },
      },
      title: {
        run: { ...black, size: titleSize(size), font: faceOf(TITLE_FACE), bold: false },
        paragraph: {
          alignment: "center",
          spacing: { before: 0, after: twips(LINE_POINTS), line: twips(size * 2.1), lineRule: "exact" },
          keepNext: true,
        },
      },
      listParagraph: { paragraph: { spacing: line } },
      ...Object.fromEntries(headings),
    },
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
          new TextRun({ children: [new Tab(), number, new Tab(), "签发人："] }),
          new TextRun({ text: signer, font: faceOf("楷体") }),
        ],
      }
    : { alignment: "center" as const, children: [new TextRun(number)] };
  const below = new Paragraph({
    ...line,
    spacing: { after: twips(LINE_POINTS) },
    ...(redHead && { border: { bottom: lineOf(RED, 18, 4) } }),
  });
  return [...(redHead ? [name] : []), ...(redHead || number || signer ? [below] : [])];
}

/** Who signs, and when, at the end. A note below it would say nothing alone on the next page. */
export const signatureOf = ({ author, date, size }: Manuscript, hasNoteBelow: boolean): Paragraph[] =>
  [author, date].filter(Boolean).map(
    (text, index, lines) =>
      new Paragraph({
        alignment: "right",
        keepLines: true,
        ...((hasNoteBelow || index < lines.length - 1) && { keepNext: true }),
        indent: { right: twips(size * 4), rightChars: 400 } as { right: number },
        ...(index === 0 && { spacing: { before: twips(LINE_POINTS) } }),
        children: [new TextRun(text)],
      }),
  );
