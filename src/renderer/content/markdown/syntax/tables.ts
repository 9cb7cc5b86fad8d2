import type { MarkedToken, Token, Tokens } from "marked";
import { escapeFormulaPipes } from "../../../../shared/formulas/index.ts";
import { CODE_SPAN } from "../../../base/index.ts";
import type { AnswerLexer } from "./lexer.ts";

const PIPE = /(?<!\\)\|/g;
const SEPARATOR = /^[\s|:-]*$/;

const cellsOf = (row: string): string[] =>
  row
    .trim()
    .replace(/^\||(?<!\\)\|$/g, "")
    .split(PIPE);

/** The parser ends a cell at any pipe, also inside of code or a formula. */
const escapeInnerPipes = (row: string): string =>
  escapeFormulaPipes(row.replace(CODE_SPAN, (code) => code.replace(PIPE, "\\|")));

/** A row with more cells than the header would lose the last ones. */
function repairRows(table: Tokens.Table): string {
  const isTooWide = (row: string) => cellsOf(row).length > table.header.length;
  const joinLastCells = (row: string) => {
    const cells = cellsOf(row);
    const last = cells.splice(table.header.length - 1).filter((cell) => cell.trim());
    return `|${[...cells, last.join("\\|")].join("|")}|`;
  };
  return table.raw
    .split("\n")
    .map((row) => (isTooWide(row) ? escapeInnerPipes(row) : row))
    .map((row) => (isTooWide(row) ? joinLastCells(row) : row))
    .join("\n");
}

/** Models forget the line between the header and the rows, or give it too few cells. */
function asTable([header = "", ...rows]: string[]): string {
  const written = rows[0] !== undefined && SEPARATOR.test(rows[0]) ? cellsOf(rows.shift() ?? "") : [];
  const separator = cellsOf(header).map((_, index) => /:?-+:?/.exec(written[index] ?? "")?.[0] ?? "---");
  return [header, `|${separator.join("|")}|`, ...rows].join("\n");
}

/**
 * Without pipes at their edges, lines are rows only when all have as many cells. With two each and nothing below the
 * first they are more likely a signature: "Jane Doe | Sales".
 */
function areRows(lines: string[]): boolean {
  const width = cellsOf(lines[0] ?? "").length;
  if (width === 2 && !lines.some((line) => line.startsWith("|") || SEPARATOR.test(line))) return false;
  const fits = (line: string) =>
    line.startsWith("|") || SEPARATOR.test(line) || cellsOf(line).length === width;
  return lines.length > 1 && width > 1 && lines.every(fits);
}

/** A table that is still being written stands as one from its first cell on. */
function repairParagraph(text: string, isGrowing: boolean): string {
  const runs: { hasPipes: boolean; lines: string[] }[] = [];
  for (const line of text.split("\n")) {
    const hasPipes = escapeInnerPipes(line).search(PIPE) >= 0;
    const last = runs.at(-1);
    if (last?.hasPipes === hasPipes) last.lines.push(line);
    else runs.push({ hasPipes, lines: [line] });
  }
  const repaired = runs.map((run) => {
    const rows = run.lines.map(escapeInnerPipes);
    const isBegun = isGrowing && run === runs.at(-1) && rows.length < 3 && rows[0]?.startsWith("|");
    if (isBegun && rows.every((row) => /^[\s|]*$/.test(row))) return "";
    return run.hasPipes && (isBegun || areRows(rows)) ? `\n${asTable(rows)}\n` : run.lines.join("\n");
  });
  return repaired.join("\n");
}

interface Place {
  /** The blocks end a text that still grows. */
  isGrowing: boolean;
  /** The lines of a list item are never made a table. */
  isInList?: boolean;
}

/** Makes tables of paragraphs that were meant as tables, and keeps rows whole. All other blocks stay as they are. */
export function repairTables(blocks: Token[], lexer: AnswerLexer, { isGrowing, isInList }: Place): Token[] {
  return (blocks as MarkedToken[]).flatMap((block, index): Token[] => {
    if (!block.raw.includes("|")) return [block];
    const isLast = isGrowing && index === blocks.length - 1;
    const readAgain = (before: string, after: string) =>
      after === before ? [block] : lexer.readBlocks(after);
    if (block.type === "table") return readAgain(block.raw, repairRows(block));
    if (block.type === "paragraph" && !isInList)
      return readAgain(block.text, repairParagraph(block.text, isLast));
    if (block.type === "blockquote")
      block.tokens = repairTables(block.tokens, lexer, { isGrowing: isLast, isInList: isInList ?? false });
    if (block.type === "list")
      for (const item of block.items)
        item.tokens = repairTables(item.tokens, lexer, { isGrowing: false, isInList: true });
    return [block];
  });
}
