/* A sheet of many rows fills the memory as a document tree, so its cells are found in the text. */

import { decodeXml } from "../xml-text/index.ts";

/** Where it stands in the text. */
export interface SheetElement {
  /** The last one begun. */
  readonly row: number;
  /** With the prefix that some programs write. */
  readonly tag: string;
  /** Its attributes as written. */
  readonly head: string;
  readonly start: number;
  readonly contentStart: number;
  readonly end: number;
}

export interface SheetCell extends SheetElement {
  /** From 1. */
  readonly column: number;
  /** Its element as written. Empty without one. */
  readonly formula: string;
  readonly value: string;
  /** It has a format at most. */
  readonly isBlank: boolean;
}

const A = "A".charCodeAt(0);
export function columnNumber(letters: string): number {
  let number = 0;
  for (const letter of letters.toUpperCase()) number = number * 26 + letter.charCodeAt(0) - A + 1;
  return number;
}

export function columnLetters(number: number): string {
  const rest = (number - 1) % 26;
  return (number > 26 ? columnLetters((number - 1 - rest) / 26) : "") + String.fromCharCode(A + rest);
}

export const cellName = (column: number, row: number) => `${columnLetters(column)}${row}`;

/**
 * Quoted texts and sheet names, columns of tables in brackets, the names of functions and others, and references. Only
 * the last are in groups.
 */
export const FORMULA_TOKENS =
  /"(?:[^"]|"")*"|\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]|'(?:[^']|'')*'|(?<![\w.\\])(\$?)([a-z]{1,3})(\$?)(\d{1,7})(?![\w.(\\!])|[\w.\\]+/gi;

/** What a formula becomes when its cell is copied so many columns and rows away. */
export function shiftedFormula(formula: string, columns: number, rows: number): string {
  return formula.replace(FORMULA_TOKENS, (token, fixedColumn, letters, fixedRow, digits) => {
    if (!letters) return token;
    const column = columnNumber(letters) + (fixedColumn ? 0 : columns);
    const row = Number(digits) + (fixedRow ? 0 : rows);
    if (column < 1 || row < 1) return "#REF!";
    const [, columnName, rowName] = /^([A-Z]+)(\d+)$/.exec(cellName(column, row)) ?? [];
    return `${fixedColumn}${columnName}${fixedRow}${rowName}`;
  });
}

interface SheetReader {
  readonly cell?: (cell: SheetCell) => void;
  /** After its cells. */
  readonly row?: (row: SheetElement) => void;
  /** Outside the rows, such as a merged range. */
  readonly other?: (name: string, element: SheetElement) => void;
}

/**
 * Comments and quoted sections may hold what looks like a tag, and attributes may hold a bracket. Nearly every cell has a
 * value alone: read at once, a large sheet takes half the time.
 */
const MARKUP =
  /<!--.*?-->|<!\[CDATA\[.*?\]\]>|<c(\s[^<>]*)><v>([^<]*)<\/v><\/c>|<(\/?)([\w.-]+:)?([\w.-]+)((?:[^>"']|"[^"]*"|'[^']*')*)>/gs;
const COLUMN = /\sr\s*=\s*["']([a-z]+)/i;

/**
 * Rows and cells may leave out their place, which then follows the last one's. A general parser builds a record of
 * each of a million elements, which takes several times as long.
 */
export function scanSheet(xml: string, reader: SheetReader): void {
  const open: SheetElement[] = [];
  let [row, column, formula, value, isInRow] = [0, 0, "", "", false];
  const close = (element: SheetElement, kind: string, contentEnd: number, end: number) => {
    if (kind === "v") value = decodeXml(xml.slice(element.contentStart, contentEnd));
    else if (kind === "f") formula = xml.slice(element.start, end);
    else if (kind === "c") {
      const { row: ofRow, tag, head, start, contentStart } = element;
      const isBlank = contentEnd === contentStart;
      // Written out, since copying the element takes many times as long, and a sheet may have a million cells.
      reader.cell?.({ row: ofRow, tag, head, start, contentStart, end, column, formula, value, isBlank });
    } else if (kind === "row") {
      isInRow = false;
      reader.row?.({ ...element, end });
    } else if (!isInRow) reader.other?.(kind, { ...element, end });
  };
  const columnOf = (head: string) => {
    const letters = COLUMN.exec(head)?.[1];
    return letters ? columnNumber(letters) : column + 1;
  };
  for (const found of xml.matchAll(MARKUP)) {
    const { index: start, 0: text, 1: ofCell, 2: stored = "", 3: slash, 4: prefix = "", 5: kind } = found;
    const end = start + text.length;
    if (ofCell !== undefined) {
      column = columnOf(ofCell);
      const contentStart = start + "<c>".length + ofCell.length;
      const [head, value] = [ofCell, decodeXml(stored)];
      reader.cell?.({
        row,
        tag: "c",
        head,
        start,
        contentStart,
        end,
        column,
        formula: "",
        value,
        isBlank: false,
      });
      continue;
    }
    if (kind === undefined) continue;
    const head = found[6] ?? "";
    if (slash) {
      const element = open.pop();
      if (element) close(element, kind, start, end);
      continue;
    }
    const element = { row, tag: prefix + kind, head, start, contentStart: end, end };
    if (kind === "row") {
      row = Number(attributeOf(element, "r") ?? row + 1);
      element.row = row;
      column = 0;
      isInRow = true;
    } else if (kind === "c") {
      column = columnOf(head);
      [formula, value] = ["", ""];
    }
    if (head.endsWith("/")) close(element, kind, end, end);
    else open.push(element);
  }
}

const ATTRIBUTES = /([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

export function attributeOf({ head }: Pick<SheetElement, "head">, name: string): string | undefined {
  // A million cells are asked for their place, and `matchAll` copies the pattern at each call.
  ATTRIBUTES.lastIndex = 0;
  for (let found = ATTRIBUTES.exec(head); found; found = ATTRIBUTES.exec(head))
    if (found[1] === name) return decodeXml(found[2] ?? found[3] ?? "");
  return undefined;
}

export const wordsOf = (xml: string) => decodeXml(xml.replace(/<[^>]*>/g, ""));

export function* sharedTexts(xml: string): Generator<string> {
  for (const [text] of xml.matchAll(/<(?:\w+:)?si(?:\/>|[ >].*?<\/(?:\w+:)?si>)/gs)) yield wordsOf(text);
}

/**
 * As its reader sees it, but for the format of numbers: empty where a formula gives nothing. `shared` are the texts that cells of
 * a workbook have in common.
 */
export const textOfCell = (cell: SheetCell, xml: string, shared: readonly string[]): string =>
  attributeOf(cell, "t") === "s"
    ? (shared[Number(cell.value)] ?? "")
    : cell.value || (cell.formula ? "" : wordsOf(xml.slice(cell.contentStart, cell.end)));

/** The part of the package that each sheet stands in, by its name. `links` are the workbook's relations. */
export function partsOfSheets(workbook: string, links: string): Map<string, string> {
  const parts = new Map<string | undefined, string>();
  scanSheet(links, {
    other: (_, link) => {
      const target = attributeOf(link, "Target") ?? "";
      parts.set(attributeOf(link, "Id"), target.startsWith("/") ? target.slice(1) : `xl/${target}`);
    },
  });
  const sheets = new Map<string, string>();
  scanSheet(workbook, {
    other: (kind, sheet) => {
      const part = kind === "sheet" && parts.get(attributeOf(sheet, "r:id"));
      if (part) sheets.set(attributeOf(sheet, "name") ?? "", part);
    },
  });
  return sheets;
}
