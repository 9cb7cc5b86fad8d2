/* Rows put into a sheet: what stood there moves down, and all that names it by its place goes along. */
import path from "node:path";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { SheetFormulas } from "./formulas.ts";
import { isFigure } from "./sheet-changes.ts";
import { type Edit, edited, type SheetCell, type SheetElement, scanSheet } from "./sheet-text.ts";

export interface Insertion {
  readonly sheet: string;
  /** The first new row. What stood there stands below them. */
  readonly row: number;
  readonly count: number;
  /** They stand right below a header, so ranges that began there begin with them. */
  isFirst?: boolean;
}

const YEAR = /^(?:19|20)\d\d$/;

/** Whether rows that are put in there are the first of a table. */
export function isBelowHeader(xml: string, row: number): boolean {
  const cells = new Map([row - 1, row].map((one): [number, SheetCell[]] => [one, []]));
  scanSheet(xml, { cell: (cell) => !cell.isBlank && cells.get(cell.row)?.push(cell) });
  const [header = [], first = []] = cells.values();
  return (
    header.length > 0 &&
    !header.some((cell) => isFigure(cell) && !YEAR.test(cell.value)) &&
    first.some(isFigure)
  );
}

/**
 * Quoted texts, cells of other files, columns of tables in brackets, references with their sheet, and names. Only the
 * references are in groups.
 */
const TOKENS =
  /"(?:[^"]|"")*"|'[^']*\[(?:[^']|'')*'![$\w:]+|\[\d+\][^!\s]*![$\w:]+|\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]|(?<![\p{L}\p{N}_.\\])(?:('(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?(?:(\$?[a-z]{1,3}\$?)(\d{1,7})(?::(\$?[a-z]{1,3}\$?)(\d{1,7}))?|(\$?)(\d{1,7}):(\$?)(\d{1,7}))(?![\p{L}\p{N}_.(\\!])|[\p{L}\p{N}_.\\]+/giu;

/** `isIncluded` says of a range that ends just above the new rows whether it takes them in. */
export function formulaWithRows(
  formula: string,
  own: string,
  { sheet, row, count, isFirst = false }: Insertion,
  isIncluded: (toRow: number) => boolean = () => false,
): string {
  const down = (one: string | number) => Number(one) + (Number(one) >= row ? count : 0);
  return formula.replace(
    TOKENS,
    (token, written, column, first, lastColumn, last, firstFixed, firstRow, lastFixed, lastRow) => {
      const name = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? own;
      const [from, to] = [first ?? firstRow, last ?? lastRow];
      if (!from || name.toLowerCase() !== sheet.toLowerCase()) return token;
      // Of a single row, only a sum that grows with each row begins in a fixed one.
      const isBegun =
        isFirst && Number(from) === row && to && (Number(to) > row || /.\$$/.test(column ?? ""));
      const start = `${written ? `${written}!` : ""}${column ?? firstFixed}${isBegun ? from : down(from)}`;
      if (!to) return start;
      // Figures that stand side by side in the last row have nothing to do with those in the new ones.
      const isOneRow = from === to && (column ?? "").replaceAll("$", "") !== lastColumn?.replaceAll("$", "");
      const grows = Number(to) === row - 1 && !isOneRow && isIncluded(Number(to));
      return `${start}:${lastColumn ?? lastFixed}${grows ? Number(to) + count : down(to)}`;
    },
  );
}

/** `parts` names each sheet's part. */
export async function insertRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  insertion: Insertion,
): Promise<void> {
  const inFormula =
    (own: string, grows = false) =>
    (_: string, before: string, text: string) =>
      before + escapeXml(formulaWithRows(decodeXml(text), own, insertion, () => grows));
  const places = (_: string, before: string, text: string) =>
    before + formulaWithRows(text, insertion.sheet, insertion, () => /autoFilter/.test(before));
  const change = async (name: string, changed: (xml: string) => string) =>
    workbook.write(name, changed(await workbook.text(name)));

  for (const [sheet, part] of parts)
    await change(part, (xml) => {
      const { before, rows, after } = sheetWithRows(xml, sheet, insertion);
      const around = (text: string) => {
        const moved = text.replace(RULE_FORMULAS, inFormula(sheet)).replace(LINKS, inFormula(sheet));
        if (sheet !== insertion.sheet) return moved;
        return moved.replace(PLACES, places).replace(PAGE_BREAKS, (breaks) => withNumbers(breaks, BREAK, 0));
      };
      return around(before) + rows + around(after);
    });
  const withNumbers = (text: string, pattern: RegExp, offset: number) =>
    text.replace(pattern, (_, head: string, number: string) => {
      const isBelow = Number(number) + offset >= insertion.row;
      return head + (Number(number) + (isBelow ? insertion.count : 0));
    });

  await change("xl/workbook.xml", (xml) => xml.replace(NAMES, inFormula("", true)));
  for (const name of workbook.names(/^xl\/charts\/[^/]+\.xml$/))
    await change(name, (xml) => xml.replace(CHART_FORMULAS, inFormula("")));
  for (const name of workbook.names(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/)) {
    const [source] = elementsIn(await workbook.part(name), "worksheetSource");
    if (source?.getAttribute("sheet") !== insertion.sheet || source.hasAttribute("r:id")) continue;
    source.setAttribute("ref", formulaWithRows(source.getAttribute("ref") ?? "", insertion.sheet, insertion));
  }
  for (const name of await relatedParts(workbook, parts.get(insertion.sheet) ?? ""))
    await change(name, (xml) =>
      // Drawings count rows from 0.
      withNumbers(withNumbers(xml.replace(PLACES, places), DRAWN_ROW, 1), NOTE_ROW, 1).replace(
        NOTE_ANCHOR,
        (_, head: string, numbers: string) =>
          head +
          numbers
            .split(",")
            .map((number, index) => (index % 4 === 2 ? withNumbers(number, /^(\s*)(\d+)/, 1) : number))
            .join(),
      ),
    );
}

const RULE_FORMULAS = /(<(?:[\w.-]+:)?(?:formula[12]?|f)>)([^<]+)/g;
const LINKS = /(<(?:[\w.-]+:)?hyperlink\b[^>]*?\slocation=")([^"]+)/g;
const PLACES =
  /((?:<(?:[\w.-]+:)?autoFilter)?\s(?:ref|sqref|topLeftCell|activeCell)="|<(?:[\w.-]+:)?sqref>)([^"<]+)/g;
const PAGE_BREAKS = /<(?:[\w.-]+:)?rowBreaks\b.*?<\/(?:[\w.-]+:)?rowBreaks>/s;
const BREAK = /(<(?:[\w.-]+:)?brk\b[^>]*?\sid=")(\d+)/g;
const NAMES = /(<(?:[\w.-]+:)?definedName\b[^>]*>)([^<]+)/g;
const CHART_FORMULAS = /(<(?:[\w.-]+:)?f(?:\s[^>]*)?>)([^<]+)/g;
const DRAWN_ROW = /(<xdr:row>)(\d+)/g;
const NOTE_ROW = /(<x:Row>)(\d+)/g;
const NOTE_ANCHOR = /(<x:Anchor>)([^<]+)/g;

/** Its drawings, notes, tables and pivot tables. */
async function relatedParts(workbook: OfficePackage, part: string): Promise<string[]> {
  const links = `xl/worksheets/_rels/${path.posix.basename(part)}.rels`;
  if (!workbook.has(links)) return [];
  return elementsIn(await workbook.part(links), "Relationship")
    .filter((link) => link.getAttribute("TargetMode") !== "External")
    .map((link) => path.posix.resolve("/xl/worksheets", link.getAttribute("Target") ?? "").slice(1))
    .filter((name) => /\.(?:xml|vml)$/.test(name) && workbook.has(name));
}

function sheetWithRows(xml: string, sheet: string, insertion: Insertion) {
  const edits: Edit[] = [];
  const withFormula: SheetCell[] = [];
  let data: SheetElement | undefined;
  const move = (element: SheetElement) => {
    if (sheet !== insertion.sheet || element.row < insertion.row) return;
    const { start, contentStart: end } = element;
    const text = xml
      .slice(start, end)
      .replace(/(\sr=["'][A-Z]*)\d+/, (_, head: string) => `${head}${element.row + insertion.count}`);
    edits.push({ start, end, text });
  };
  scanSheet(xml, {
    cell: (cell) => {
      move(cell);
      if (cell.formula) withFormula.push(cell);
    },
    row: move,
    other: (kind, element) => {
      if (kind === "sheetData") data = element;
    },
  });
  const formulas = new SheetFormulas(withFormula);
  for (const cell of withFormula) {
    const start = xml.indexOf(cell.formula, cell.contentStart);
    edits.push({
      start,
      end: start + cell.formula.length,
      text: movedFormula(cell, formulas, sheet, insertion),
    });
  }
  const [from, to] = data ? [data.start, data.end] : [xml.length, xml.length];
  const inRows = edits.map((edit) => ({ ...edit, start: edit.start - from, end: edit.end - from }));
  return { before: xml.slice(0, from), rows: edited(xml.slice(from, to), inRows), after: xml.slice(to) };
}

/** Cells that share a formula would share one that is right for some of them only, so each gets its own. */
function movedFormula(cell: SheetCell, formulas: SheetFormulas, sheet: string, insertion: Insertion): string {
  // A sum that grows with each row ends in its own row. One that each row is a share of ends there in all of them.
  const above = formulas.textOf({ column: cell.column, row: cell.row - 1 }) ?? "";
  const isIncluded = (toRow: number) =>
    sheet !== insertion.sheet ||
    cell.row !== toRow ||
    new RegExp(`:\\$?[A-Z]+\\$?${toRow}(?!\\d)`).test(above);
  const moved = (text: string) => escapeXml(formulaWithRows(text, sheet, insertion, isIncluded));
  const text = formulas.textOf(cell);
  const tag = /^<([^\s/>]+)/.exec(cell.formula)?.[1] ?? "f";
  if (text !== null) return `<${tag}>${moved(text)}</${tag}>`;
  return cell.formula
    .replace(/(\sref=")([^"]+)/, (_, head: string, place: string) => {
      return head + (sheet === insertion.sheet ? formulaWithRows(place, sheet, insertion) : place);
    })
    .replace(/(>)([^<]+)/, (_, head: string, written: string) => head + moved(decodeXml(written)));
}
