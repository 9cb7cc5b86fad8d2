/* A sheet of many rows fills the memory as a document tree, so its cells are found and replaced in the text. */
import path from "node:path";
import {
  attributeOf,
  cellName,
  columnNumber,
  type SheetCell,
  scanSheet,
  sharedTexts,
} from "../../../shared/sheet-cells/index.ts";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";

export {
  attributeOf,
  cellName,
  columnLetters,
  columnNumber,
  type SheetCell,
  type SheetElement,
  scanSheet,
  sharedTexts,
  textOfCell,
  wordsOf,
} from "../../../shared/sheet-cells/index.ts";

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

const SHARED = "xl/sharedStrings.xml";

/** The texts that cells of a workbook have in common. */
export const textsInCommon = async (workbook: OfficePackage): Promise<string[]> =>
  workbook.has(SHARED) ? [...sharedTexts(await workbook.text(SHARED))] : [];

const ATTRIBUTES = /[\w:.-]+\s*=\s*(?:"[^"]*"|'[^']*')/g;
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

/** Many programs write no cell where nothing stands, as behind the first of merged ones. Their row has to be there. */
export function withBlankCells(xml: string, names: readonly string[]): string {
  const edits: Edit[] = [];
  const columns = new Map<number, number[]>();
  for (const name of names) {
    const [, letters = "", digits] = /^([A-Z]+)(\d+)$/.exec(name) ?? [];
    columns.set(Number(digits), [...(columns.get(Number(digits)) ?? []), columnNumber(letters)]);
  }
  let cells: SheetCell[] = [];
  if (columns.size)
    scanSheet(xml, {
      cell: (cell) => columns.has(cell.row) && cells.push(cell),
      row: ({ row }) => {
        // Excel takes a file for damaged whose cells stand in another order.
        for (const column of columns.get(row)?.sort((one, other) => one - other) ?? []) {
          const [last, next] = [cells.at(-1), cells.find((one) => one.column >= column)];
          const at = next?.start ?? last?.end;
          if (last && at !== undefined && next?.column !== column)
            edits.push({ start: at, end: at, text: `<${last.tag} r="${cellName(column, row)}"/>` });
        }
        cells = [];
      },
    });
  return edited(xml, edits);
}

/** In a cell of the type "inlineStr". */
export function wordsText({ tag }: Pick<SheetCell, "tag">, words: string): string {
  const [is, t] = ["is", "t"].map((name) => tag.replace(/c$/, name));
  return `<${is}><${t} xml:space="preserve">${escapeXml(words)}</${t}></${is}>`;
}

const isError = (cell: SheetCell) => attributeOf(cell, "t") === "e";

export const isText = (cell: SheetCell): boolean =>
  ["s", "str", "inlineStr"].includes(attributeOf(cell, "t") ?? "");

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
