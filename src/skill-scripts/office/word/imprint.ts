/* 版记: who else gets an official paper, and who has printed it, at the foot of its last page. */
import type { Element } from "@xmldom/xmldom";
import { BorderStyle, Paragraph, Tab, Table, TableCell, TableRow, TextRun } from "docx";
import { elementsIn } from "../office-package.ts";
import { type Block, type Manuscript, plainText, textWidthOf } from "../text/manuscript.ts";
import { textOf } from "./blocks.ts";
import { lineOf, twips } from "./styles.ts";

const COPIES = /^抄\s*[送报]\s*[：:]/;
/** Whom the paper addresses, where they are too many to be named above the text. */
const RECIPIENTS = /^主\s*送\s*[：:]/;
/** "某某办公室 2027年1月4日印发", and no sentence that tells of it. Until the paper is signed, its day is left open. */
const PRINTED =
  /^(?=.*发$)([^，。；：,;:]*?)\s*([\p{N}\p{Pc}\p{S}X零一二三四五六七八九十]*\s*年(?:(?:[^\p{L}，。；：,;:]|[X零一二三四五六七八九十])*[月日]){2}\s*印\s*发)$/isu;

export const isImprint = (text: string): boolean => COPIES.test(text) || PRINTED.test(text);

const isPart = (line: string) => isImprint(line) || RECIPIENTS.test(line);

/** Whether an old paper has a place for it, between lines. In older ones that also has keywords, or how many were printed. */
export function holdsImprint(blocks: readonly Element[]): boolean {
  const hasLines = (block: Element | undefined) =>
    block !== undefined && elementsIn(block, "pBdr").length > 0;
  return blocks.some((block, index) => {
    if (block.localName === "p")
      return isImprint(textOf(block).trim()) && [block, blocks[index - 1]].some(hasLines);
    const rows = elementsIn(block, "tr").map((row) => textOf(row).trim());
    const parts = rows.filter(isPart);
    return parts.some(isImprint) && 2 * parts.length >= rows.filter(Boolean).length;
  });
}

/** A table may set the two parts of such a line side by side. None of one that holds anything else. */
function linesIn(block: Block | undefined): string[] {
  if (block?.kind === "table") {
    const lines = block.rows.map((row) => row.map(plainText).join(" ").trim()).filter(Boolean);
    return lines.every(isPart) ? lines : [];
  }
  return block?.kind === "paragraph"
    ? plainText(block.spans)
        .trim()
        .split(/\s*\n\s*/)
    : [];
}

/** Wherever the text names who gets a copy, and whatever lines it has drawn around that. */
export function withoutImprint(blocks: readonly Block[]): {
  readonly text: readonly Block[];
  readonly imprint: readonly string[];
} {
  const lines = blocks.filter(({ kind }) => kind !== "rule" && kind !== "pageBreak");
  const isLike = (form: RegExp, block: Block | undefined) => form.test(linesIn(block)[0] ?? "");
  const parts = lines.filter(
    (block, index) =>
      isLike(COPIES, block) ||
      (isLike(RECIPIENTS, block) && isLike(COPIES, lines[index + 1])) ||
      // Below the title of a rule, such a line tells how old that is.
      (isLike(PRINTED, block) && (index === lines.length - 1 || isLike(COPIES, lines[index - 1]))),
  );
  if (!parts.length) return { text: blocks, imprint: [] };
  const isAround = (index: number) =>
    blocks[index]?.kind === "rule" &&
    [index - 1, index + 1].some((place) => parts.some((part) => part === blocks[place]));
  const others = blocks.filter((block, index) => !parts.includes(block) && !isAround(index));
  const imprint: string[] = [];
  for (const line of parts.flatMap(linesIn))
    if (isPart(line) || !/[，、；,]$/.test(imprint.at(-1) ?? "")) imprint.push(line);
    // Names go on in the next line.
    else imprint.push(`${imprint.pop()}${line}`);
  return { text: others.slice(0, others.findLastIndex(({ kind }) => kind !== "pageBreak") + 1), imprint };
}

/** In eighths of a point. */
const [OUTER_LINE, INNER_LINE] = [8, 6];

/** A table that floats, so that it stays at the foot of the page when the text above it changes. */
export function imprintOf(lines: readonly string[], manuscript: Manuscript): Table {
  const width = twips(textWidthOf({ ...manuscript, columns: 1 }));
  const size = Math.round((manuscript.size * 14) / 16);
  const letter = twips(size);
  const rows = lines.map((line, index) => {
    const [, printer = "", day] = PRINTED.exec(line) ?? [];
    const children = day
      ? [
          new TextRun({ text: printer, size: 2 * size }),
          new TextRun({ children: [new Tab(), day], size: 2 * size }),
        ]
      : [new TextRun({ text: line, size: 2 * size })];
    const isBelowRecipients = RECIPIENTS.test(lines[index - 1] ?? "");
    const borders = {
      top: isBelowRecipients
        ? { style: BorderStyle.NONE }
        : lineOf("000000", index ? INNER_LINE : OUTER_LINE),
      ...(index === lines.length - 1 && { bottom: lineOf("000000", OUTER_LINE) }),
    };
    const paragraph = new Paragraph({
      // One letter is left at each side, and the names go on behind the colon.
      indent: day
        ? { left: letter, right: letter }
        : { left: 4 * letter, hanging: 3 * letter, right: letter },
      ...(day && { tabStops: [{ type: "right", position: width - letter }] }),
      spacing: { line: 240, lineRule: "auto", before: twips(3), after: twips(3) },
      children,
    });
    return new TableRow({
      cantSplit: true,
      children: [new TableCell({ width: { size: width, type: "dxa" }, borders, children: [paragraph] })],
    });
  });
  const noLine = { style: BorderStyle.NONE, size: 0 };
  return new Table({
    width: { size: width, type: "dxa" },
    columnWidths: [width],
    layout: "fixed",
    margins: { left: 0, right: 0 },
    borders: { top: noLine, bottom: noLine, left: noLine, right: noLine, insideHorizontal: noLine },
    float: {
      horizontalAnchor: "page",
      verticalAnchor: "margin",
      relativeHorizontalPosition: "center",
      relativeVerticalPosition: "bottom",
      overlap: "never",
    },
    rows,
  });
}
