import { CODE_SPAN, createFenceReader } from "../../base/index.ts";

const SHORT_SEPARATOR = /^\|?(?:\s*:?-+:?\s*\|)+$/;
const SEPARATOR = /^\|?(?:\s*:?-{3,}:?\s*\|)+(?:\s*:?-{3,}:?)?$/;
/** Pipes in here belong to the text and part no cells. */
const NO_CELLS = /\\\||\$\$.*?\$\$|\$[^$]+\$|\\\(.*?\\\)|\\\[.*?\\\]/g;

const withoutText = (line: string): string => line.replace(CODE_SPAN, "").replace(NO_CELLS, "");

function countCells(line: string): number {
  return withoutText(line).trim().replace(/^\|/, "").replace(/\|$/, "").split("|").length;
}

const isSeparator = (line: string): boolean => SEPARATOR.test(line.trim());
const isRow = (line: string): boolean => line.includes("|") && (countCells(line) >= 2 || isSeparator(line));

/** A separator needs three dashes a cell. */
function widenSeparator(line: string): string {
  const trimmed = line.trim();
  if (!SHORT_SEPARATOR.test(trimmed)) return line;
  return trimmed.replace(/-+/g, (dashes) => (dashes.length < 3 ? "---" : dashes));
}

const makeSeparator = (cells: number): string => `|${" --- |".repeat(cells)}`;

/** The parser would end a cell at a pipe inside of code. */
const escapeCodePipes = (row: string): string =>
  row.replace(CODE_SPAN, (code) => code.replace(/(?<!\\)\|/g, "\\|"));

/** Tells the lines of formulas that stand over several lines. */
function createFormulaReader(): (line: string) => boolean {
  let isOpen = false;
  return (line) => {
    const wasOpen = isOpen;
    const marks = line.replace(CODE_SPAN, "").match(/\$\$|\\\[|\\\]/g) ?? [];
    for (const mark of marks) isOpen = mark === "$$" ? !isOpen : mark === "\\[";
    return wasOpen || isOpen;
  };
}

/** Models forget the line between a table's header and its rows, or make it too short. */
export function repairMarkdownTables(text: string): string {
  if (!text.includes("|")) return text;
  const isCode = createFenceReader();
  const isFormula = createFormulaReader();
  const result: string[] = [];
  let rows: string[] = [];
  const endTable = () => {
    const table = rows.length > 1 ? rows.map(escapeCodePipes) : rows;
    const [header = "", ...others] = table;
    if (others.length && !table.some(isSeparator))
      result.push(header, makeSeparator(countCells(header)), ...others);
    else result.push(...table);
    rows = [];
  };
  for (const line of text.split("\n")) {
    const isPlain = !isCode(line) && !isFormula(line);
    const repaired = isPlain ? widenSeparator(line) : line;
    if (isPlain && isRow(repaired)) {
      rows.push(repaired);
      continue;
    }
    endTable();
    result.push(repaired);
  }
  endTable();
  return result.join("\n");
}

const TABLE_LINE = /^\s*\|/;

/**
 * While a table's first lines are being written, they already stand as a table: its header grows cell by cell
 * instead of turning from a line of pipes into one.
 */
export function completeGrowingTable(text: string): string {
  const lines = text.split("\n");
  if (!TABLE_LINE.test(lines.at(-1) ?? "")) return text;
  const isCode = createFenceReader();
  if (lines.map(isCode).at(-1)) return text;
  const start = lines.findLastIndex((line) => !TABLE_LINE.test(line)) + 1;
  const [header = "", separator = "", ...rows] = lines.slice(start);
  if (rows.length || /[^\s|:-]/.test(separator) || !/[^\s|]/.test(header)) return text;
  return [...lines.slice(0, start), header, makeSeparator(countCells(header))].join("\n");
}
