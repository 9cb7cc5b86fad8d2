/* 公文: the form that Chinese offices use among themselves, as the national standard sets it. Sizes are in points. */
import { type ILevelsOptions, type IStylesOptions, LevelFormat, LevelSuffix, Paragraph, TextRun } from "docx";
import type { Manuscript } from "../text/manuscript.ts";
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
  const tableHeader = { run: { bold: true, color: "000000" } };
  return {
    ...usual,
    paragraphStyles: usual.paragraphStyles?.map((style) =>
      style.id === "TableHeader" ? { ...style, ...tableHeader } : style,
    ),
    default: {
      ...usual.default,
      document: {
        run: { ...black, font: faceOf(TEXT_FACE), language: { value: "en-US", eastAsia: "zh-CN" } },
        paragraph: { spacing: line },
      },
      title: {
        run: { ...black, size: Math.round(size * 2.75), font: faceOf(TITLE_FACE), bold: false },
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

/** The issuer's name in red, the document's number, and a red line. */
export function redHeadOf({ redHead, number, page }: Manuscript): Paragraph[] {
  if (!redHead) return [];
  const size = Math.min(42, Math.floor((page.width - 2 * page.margin) / redHead.length));
  const face = { font: faceOf(TITLE_FACE), color: RED, size: size * 2 };
  return [
    new Paragraph({
      alignment: "center",
      spacing: { line: 240, lineRule: "auto", after: twips(LINE_POINTS) },
      children: [new TextRun({ ...face, text: redHead })],
    }),
    new Paragraph({
      alignment: "center",
      spacing: { after: twips(LINE_POINTS) },
      border: { bottom: lineOf(RED, 18, 4) },
      children: [new TextRun(number)],
    }),
  ];
}

/** Who signs, and when, at the end. */
export const signatureOf = ({ author, date, size }: Manuscript): Paragraph[] =>
  [author, date].filter(Boolean).map(
    (text, index) =>
      new Paragraph({
        alignment: "right",
        keepLines: true,
        indent: { right: twips(size * 4), rightChars: 400 } as { right: number },
        ...(index === 0 && { spacing: { before: twips(LINE_POINTS) } }),
        children: [new TextRun(text)],
      }),
  );
