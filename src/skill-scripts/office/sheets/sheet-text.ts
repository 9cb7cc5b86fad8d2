/* A sheet of many rows fills the memory as a document tree, so its cells are found and replaced in the text. */
import path from "node:path";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";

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

/** Rows or columns that are put into a sheet. */
export interface Insertion {
  readonly sheet: string;
  /** Else rows. */
  readonly isColumn?: boolean;
  /** The first new row or column. What stood there stands behind them. */
  readonly at: number;
  readonly count: number;
  /** They stand right behind a header, so ranges that began there begin with them. */
  isFirst?: boolean;
  /** Ranges that end there do not take it in. */
  readonly isLeftOut?: boolean;
  /** The nearest column before it that works out the same, such as the quarter before a new one. */
  kin?: number | undefined;
  /**
   * Whether a range beside them leaves out figures of its table. `across` are the columns of its first and last cell, or
   * the rows where the new lines are columns. Such a range may be meant to stay, to grow or to move on.
   */
  isPart?: (from: number, to: number, across: readonly number[]) => boolean;
  /** How many of the new rows have the formulas of those above them. Totals at their end do not. */
  readonly continued?: number;
}

/** Replaces a part of a text. One with equal ends inserts. */
export interface Edit {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** Each sheet's part, by the sheet's name and in the workbook's order. */
export async function sheetParts(workbook: OfficePackage): Promise<Map<string, string>> {
  const links = elementsIn(await workbook.part("xl/_rels/workbook.xml.rels"), "Relationship");
  const sheets = elementsIn(await workbook.part("xl/workbook.xml"), "sheet").flatMap((sheet) => {
    const link = links.find((one) => one.getAttribute("Id") === sheet.getAttribute("r:id"));
    // A sheet that is one chart has no cells.
    if (!link?.getAttribute("Type")?.endsWith("/worksheet")) return [];
    const part = path.posix.resolve("/xl", link.getAttribute("Target") ?? "").slice(1);
    return [[sheet.getAttribute("name") ?? "", part] as const];
  });
  return new Map(sheets);
}

const A = "A".charCodeAt(0);
export const columnNumber = (letters: string) =>
  [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - A + 1, 0);

export function columnLetters(number: number): string {
  const rest = (number - 1) % 26;
  return (number > 26 ? columnLetters((number - 1 - rest) / 26) : "") + String.fromCharCode(A + rest);
}

export const cellName = (column: number, row: number) => `${columnLetters(column)}${row}`;

interface SheetReader {
  readonly cell?: (cell: SheetCell) => void;
  /** After its cells. */
  readonly row?: (row: SheetElement) => void;
  /** Outside the rows, such as a merged range. */
  readonly other?: (name: string, element: SheetElement) => void;
}

/** Comments and quoted sections may hold what looks like a tag, and attributes may hold a bracket. */
const MARKUP = /<!--.*?-->|<!\[CDATA\[.*?\]\]>|<(\/?)([\w.-]+:)?([\w.-]+)((?:[^>"']|"[^"]*"|'[^']*')*)>/gs;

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
  for (const { index: start, 0: text, 1: slash, 2: prefix = "", 3: kind, 4: head = "" } of xml.matchAll(
    MARKUP,
  )) {
    if (kind === undefined) continue;
    const end = start + text.length;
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
      const letters = /^[a-z]+/i.exec(attributeOf(element, "r") ?? "")?.[0];
      column = letters ? columnNumber(letters) : column + 1;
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

const KEPT = /^(?:s|cm|vm|ph)\s*=/;

/** A cell with another content. Its format stays. */
export function cellText(
  cell: Pick<SheetCell, "row" | "column" | "tag" | "head">,
  type: string,
  content: string,
): string {
  const kept = (cell.head.match(ATTRIBUTES) ?? []).filter((written) => KEPT.test(written));
  const ownType = type && type !== "n" ? [`t="${type}"`] : [];
  const head = [cell.tag, `r="${cellName(cell.column, cell.row)}"`, ...kept, ...ownType].join(" ");
  return `<${head}>${content}</${cell.tag}>`;
}

/** An element of the same vocabulary as the cell. */
export function valueText({ tag }: Pick<SheetCell, "tag">, value: string): string {
  const name = `${tag.slice(0, tag.indexOf(":") + 1)}v`;
  return `<${name}>${escapeXml(value)}</${name}>`;
}

/** In a cell of the type "inlineStr". */
export function wordsText({ tag }: Pick<SheetCell, "tag">, words: string): string {
  const [is, t] = ["is", "t"].map((name) => tag.replace(/c$/, name));
  return `<${is}><${t} xml:space="preserve">${escapeXml(words)}</${t}></${is}>`;
}

const isError = (cell: SheetCell) => attributeOf(cell, "t") === "e";

/** The errors that formulas have as their stored results, by their cells. */
export function storedErrors(xml: string): Map<string, string> {
  const errors = new Map<string, string>();
  if (!/\st=["']e["']/.test(xml)) return errors;
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.formula && isError(cell)) errors.set(cellName(cell.column, cell.row), cell.value);
    },
  });
  return errors;
}

/**
 * A program that opens the workbook shows a stored result as it is, also when the inputs have changed since. Errors may
 * stay until it is computed, to tell those that were there from new ones.
 */
export function withoutResults(xml: string, { keepsErrors = false } = {}): string {
  const edits: Edit[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.formula && cell.value && !(keepsErrors && isError(cell)))
        edits.push({ start: cell.start, end: cell.end, text: cellText(cell, "", cell.formula) });
    },
  });
  return edited(xml, edits);
}

/** The edits must not overlap. */
export function edited(text: string, edits: readonly Edit[]): string {
  let at = 0;
  const pieces: string[] = [];
  const inOrder = [...edits].sort((one, other) => one.start - other.start || one.end - other.end);
  for (const { start, end, text: replacement } of inOrder) {
    pieces.push(text.slice(at, start), replacement);
    at = end;
  }
  return pieces.join("") + text.slice(at);
}

export const isReversedSheet = (xml: string): boolean =>
  /<(?:[\w.-]+:)?sheetView [^>]*rightToLeft="(?:1|true)"/.test(xml);
