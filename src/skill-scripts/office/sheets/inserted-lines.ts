/* Rows or a column put into a sheet: what stood there moves, and all that names it by its place goes along. */
import path from "node:path";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { isShared, SheetFormulas, shiftedFormula } from "./formulas.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import { tableWithColumn, widthsWithColumn } from "./inserted-column.ts";
import { formulaAfter, isBalance, isReading, rowsReadBy, TOKENS } from "./moved-cells.ts";
import { isTotalOf, YEAR } from "./parts-of-tables.ts";
import { isFigure } from "./sheet-changes.ts";
import {
  cellName,
  columnLetters,
  type Edit,
  edited,
  type Insertion,
  type SheetCell,
  type SheetElement,
  scanSheet,
} from "./sheet-text.ts";

/**
 * Whether rows that are put in there are the first of a table. An opening balance above them is no entry: the sums, or the
 * balance that goes on from it, begin below.
 */
export function areFirst(xml: string, row: number): boolean {
  const cells = new Map([row - 2, row - 1, row].map((one): [number, SheetCell[]] => [one, []]));
  const withFormula: SheetCell[] = [];
  let isSummedFromHere = false;
  const sumFromHere = new RegExp(`[A-Z]\\$?${row}:`);
  scanSheet(xml, {
    cell: (cell) => {
      if (!cell.isBlank) cells.get(cell.row)?.push(cell);
      if (cell.formula && (cells.has(cell.row) || isShared(cell))) withFormula.push(cell);
      if (sumFromHere.test(cell.formula))
        isSummedFromHere ||= (decodeXml(cell.formula).match(RANGES) ?? []).some((reference) => {
          const range = readRange(reference);
          return range && !range.name && range.fromRow === row && range.toRow > row;
        });
    },
  });
  const [before = [], above = [], first = []] = cells.values();
  const isHeader = (one: readonly SheetCell[]) =>
    !one.some((cell) => isFigure(cell) && !YEAR.test(cell.value));
  const formulas = new SheetFormulas(withFormula);
  const isGoingOn = ({ column }: SheetCell) =>
    !rowsReadBy(formulas.textOf({ column, row: row - 1 }) ?? "").has(row - 1) &&
    isBalance(formulas.textOf({ column, row }) ?? "", column, row);
  const isEntry = !first.some((cell) => isTotalOf(cell, false));
  const hasMore = first.some(({ column }) => !above.some((cell) => cell.column === column));
  const isBelowOpening =
    isHeader(before) && isEntry && (above.some(isGoingOn) || (isSummedFromHere && hasMore));
  return above.length > 0 && (isHeader(above) || isBelowOpening) && first.some(isFigure);
}

/** `parts` names each sheet's part. */
export async function insertLines(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  insertion: Insertion,
  /** What a new column is to have in that row. */
  textIn: (row: number) => string = () => "",
): Promise<void> {
  const kind = insertion.isColumn ? COLUMNS : ROWS;
  // What is printed, filtered or coloured takes them in, whatever it covers.
  const { isPart: _, kin = 0, ...place } = insertion;
  const placeFor = (cells: string): Insertion => {
    const isWithKin = (cells.match(RANGES) ?? []).some((one) => {
      const { fromColumn = 0, toColumn = 0 } = readRange(one) ?? {};
      return fromColumn <= kin && kin <= toColumn;
    });
    return isWithKin ? { ...place, isLeftOut: false } : place;
  };
  const inFormula =
    (own: string, grows = false, together?: string) =>
    (_: string, before: string, text: string) => {
      const change = before.includes("_xlnm.") ? placeFor(text) : insertion;
      return before + escapeXml(formulaAfter(decodeXml(text), own, change, () => grows, together));
    };
  /** A chart's labels stay as long as its values, and so do the names of one list's columns. */
  const allAtOnce = (xml: string, pattern: RegExp, grows = false) => {
    const together = [...xml.matchAll(pattern)].map(([, , text = ""]) => decodeXml(text)).join(" ");
    return xml.replace(pattern, inFormula("", grows, together));
  };
  const places = (_: string, before: string, text: string) =>
    before + formulaAfter(text, insertion.sheet, placeFor(text), () => before.includes("autoFilter"));
  const change = async (name: string, changed: (xml: string) => string) =>
    workbook.write(name, changed(await workbook.text(name)));

  for (const [sheet, part] of parts)
    await change(part, (xml) => {
      const places = (_: string, head: string, text: string) =>
        head +
        // The text of merged cells stands in their first, so they never begin earlier.
        formulaAfter(
          text,
          insertion.sheet,
          head.includes("mergeCell") ? { ...place, isFirst: false } : placeFor(text),
          () =>
            head.includes("mergeCell")
              ? insertion.isColumn === true && isHeadOfAll(xml, text, textIn)
              : /autoFilter|conditional|Validation/.test(head) ||
                // Newer rules stand beside their cells. Rows are taken in once they are filled.
                (insertion.isColumn === true && head.endsWith("sqref>")),
        );
      const { before, rows, after } = sheetWithRoom(xml, sheet, insertion);
      const around = (text: string) => {
        const moved = text.replace(RULE_FORMULAS, inFormula(sheet)).replace(LINKS, inFormula(sheet));
        if (sheet !== insertion.sheet) return moved;
        return (insertion.isColumn ? widthsWithColumn(moved, insertion) : moved)
          .replace(insertion.isColumn ? PLACES_ACROSS : PLACES, places)
          .replace(kind.breaks, (breaks) => withNumbers(breaks, BREAK, 0));
      };
      return around(before) + rows + around(after);
    });
  const withNumbers = (text: string, pattern: RegExp, offset: number) =>
    text.replace(pattern, (_, head: string, number: string) => {
      const isBehind = Number(number) + offset >= insertion.at;
      return head + (Number(number) + (isBehind ? insertion.count : 0));
    });

  await change("xl/workbook.xml", (xml) => allAtOnce(xml, NAMES, true));
  for (const name of workbook.names(/^xl\/charts\/[^/]+\.xml$/))
    await change(name, (xml) => allAtOnce(xml, CHART_FORMULAS));
  for (const name of workbook.names(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/)) {
    const [source] = elementsIn(await workbook.part(name), "worksheetSource");
    if (source?.getAttribute("sheet") !== insertion.sheet || source.hasAttribute("r:id")) continue;
    source.setAttribute(
      "ref",
      formulaAfter(
        source.getAttribute("ref") ?? "",
        insertion.sheet,
        placeFor(source.getAttribute("ref") ?? ""),
      ),
    );
  }
  const related = await relatedParts(workbook, parts.get(insertion.sheet) ?? "");
  const tables = workbook.names(/^xl\/tables\/[^/]+\.xml$/);
  for (const name of tables) {
    const own = related.includes(name) ? insertion.sheet : "";
    await change(name, (xml) => xml.replace(TABLE_FORMULAS, inFormula(own)));
  }
  for (const name of related) {
    await change(name, (xml) =>
      // Drawings count from 0.
      withNumbers(withNumbers(xml.replace(PLACES, places), kind.drawn, 1), kind.note, 1).replace(
        NOTE_ANCHOR,
        (_, head: string, numbers: string) =>
          head +
          numbers
            .split(",")
            .map((number, index) =>
              index % 4 === kind.corner ? withNumbers(number, /^(\s*)(\d+)/, 1) : number,
            )
            .join(),
      ),
    );
    if (!insertion.isColumn || !name.startsWith("xl/tables/")) continue;
    const table = await workbook.part(name);
    const follow = tableWithColumn(table, insertion, textIn);
    workbook.write(name, table.toString());
    for (const one of [...parts.values(), ...tables])
      await change(one, (xml) =>
        xml.replace(
          TABLE_FORMULAS,
          (_, before: string, text: string) => before + escapeXml(follow(decodeXml(text))),
        ),
      );
  }
}

/** Such as "Month" above all that the year's sum adds up. The heading of one quarter is none. */
function isHeadOfAll(xml: string, merged: string, textIn: (row: number) => string): boolean {
  const [, from, row, to] = /^([A-Z]+)(\d+):([A-Z]+)\d+$/.exec(merged) ?? [];
  return (
    textIn(Number(row)) === "" &&
    new RegExp(`<(?:[\\w.-]+:)?f\\b[^<]*\\b${from}\\$?\\d+:\\$?${to}\\$?\\d`).test(xml)
  );
}

export const RULE_FORMULAS = /(<(?:[\w.-]+:)?(?:formula[12]?|f)>)([^<]+)/g;
/** Also what a table fills into its next rows. */
export const TABLE_FORMULAS = /(<(?:[\w.-]+:)?(?:f|\w+Formula)(?:\s[^>]*)?>)([^<]+)/g;
export const LINKS = /(<(?:[\w.-]+:)?hyperlink\b[^>]*?\slocation=")([^"]+)/g;
const PLACES =
  /((?:<(?:[\w.-]+:)?(?:autoFilter|mergeCell))?\s(?:ref|sqref|topLeftCell|activeCell)="|<(?:[\w.-]+:)?sqref>)([^"<]+)/g;
/** New cells below such a range are taken in later, those beside it are not. */
const PLACES_ACROSS =
  /((?:<(?:[\w.-]+:)?(?:autoFilter|conditionalFormatting|dataValidation|mergeCell)\b[^<>]*?)?\s(?:ref|sqref)="|<(?:[\w.-]+:)?sqref>)([^"<]+)/g;
const BREAK = /(<(?:[\w.-]+:)?brk\b[^>]*?\sid=")(\d+)/g;
export const NAMES = /(<(?:[\w.-]+:)?definedName\b[^>]*>)([^<]+)/g;
export const CHART_FORMULAS = /(<(?:[\w.-]+:)?f(?:\s[^>]*)?>)([^<]+)/g;
/** `corner` is the place of a note's rows or columns among the numbers of its frame. */
export const ROWS = {
  breaks: /<(?:[\w.-]+:)?rowBreaks\b.*?<\/(?:[\w.-]+:)?rowBreaks>/s,
  drawn: /(<(?:[\w.-]+:)?row>)(\d+)/g,
  note: /(<(?:[\w.-]+:)?Row>)(\d+)/g,
  corner: 2,
};
export const COLUMNS = {
  breaks: /<(?:[\w.-]+:)?colBreaks\b.*?<\/(?:[\w.-]+:)?colBreaks>/s,
  drawn: /(<(?:[\w.-]+:)?col>)(\d+)/g,
  note: /(<(?:[\w.-]+:)?Column>)(\d+)/g,
  corner: 0,
};
/** By its cell. */
export const NOTE = /(<(?:[\w.-]+:)?(?:comment|threadedComment)\b[^>]*?\sref=")([^"]+)/g;
export const NOTE_ANCHOR = /(<(?:[\w.-]+:)?Anchor>)([^<]+)/g;

/** Its drawings, notes, tables and pivot tables. */
export async function relatedParts(workbook: OfficePackage, part: string): Promise<string[]> {
  const links = `xl/worksheets/_rels/${path.posix.basename(part)}.rels`;
  if (!workbook.has(links)) return [];
  return elementsIn(await workbook.part(links), "Relationship")
    .filter((link) => link.getAttribute("TargetMode") !== "External")
    .map((link) => path.posix.resolve("/xl/worksheets", link.getAttribute("Target") ?? "").slice(1))
    .filter((name) => /\.(?:xml|vml)$/.test(name) && workbook.has(name));
}

function sheetWithRoom(xml: string, sheet: string, insertion: Insertion) {
  const edits: Edit[] = [];
  const withFormula: SheetCell[] = [];
  let data: SheetElement | undefined;
  const move = (element: SheetElement) => {
    if (sheet !== insertion.sheet || insertion.isColumn || element.row < insertion.at) return;
    const { start, contentStart: end } = element;
    const text = xml
      .slice(start, end)
      .replace(/(\sr=["'][A-Z]*)\d+/, (_, head: string) => `${head}${element.row + insertion.count}`);
    edits.push({ start, end, text });
  };
  const moveRight = ({ start, contentStart: end, tag, column, row }: SheetCell) => {
    if (sheet !== insertion.sheet || !insertion.isColumn || column < insertion.at) return;
    const rest = xml.slice(start + tag.length + 1, end).replace(/\sr=["'][^"']*["']/, "");
    edits.push({ start, end, text: `<${tag} r="${cellName(column + insertion.count, row)}"${rest}` });
  };
  /** A row may say which columns it fills, and need not. */
  const forgetWidth = ({ start, contentStart: end }: SheetElement) => {
    const text = xml.slice(start, end);
    const plain = text.replace(/\sspans="[^"]*"/, "");
    if (plain !== text) edits.push({ start, end, text: plain });
  };
  scanSheet(xml, {
    cell: (cell) => {
      move(cell);
      moveRight(cell);
      if (cell.formula) withFormula.push(cell);
    },
    row: (row) => {
      move(row);
      if (insertion.isColumn) forgetWidth(row);
    },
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
  const { column, row } = cell;
  const before = insertion.isColumn ? { column: column - 1, row } : { column, row: row - 1 };
  const neighbour = formulas.textOf(before) ?? "";
  const text = formulas.textOf(cell);
  const isIncluded = (last: number) => {
    const end = insertion.isColumn ? `${columnLetters(last)}(?![A-Z])` : `[A-Z]+\\$?${last}(?!\\d)`;
    if (new RegExp(`:\\$?${end}`).test(neighbour)) return true;
    if (sheet === insertion.sheet) return (insertion.isColumn ? column : row) !== last;
    // Beside a list on another sheet each row has a sum of its own, too.
    return !neighbour || shiftedFormula(neighbour, column - before.column, row - before.row) !== text;
  };
  const isOwnStart = (from: number) => {
    const next = formulas.textOf(insertion.isColumn ? { column: column + 1, row } : { column, row: row + 1 });
    const start = insertion.isColumn ? `\\b${columnLetters(from)}\\$?\\d+:` : `[A-Z]\\$?${from}:`;
    const isHere = sheet === insertion.sheet && (insertion.isColumn ? column : row) === from;
    return isHere && next !== null && !new RegExp(start).test(next);
  };
  const change: Insertion = {
    ...insertion,
    isPart: (from, to, across) =>
      isOwnStart(from) || (isIncluded(to) && insertion.isPart?.(from, to, across) === true),
  };
  const isAlike = (one: number, other: number) => {
    const [near, far] = [one, other].map((line) => formulas.textOf({ column, row: line }));
    return typeof near === "string" && shiftedFormula(near, 0, other - one) === far;
  };
  // The closing balance below a column of them is the last one.
  const isClosing = () => {
    const last = formulas.textOf({ column, row: row - 1 }) ?? "";
    const isLast = isAlike(row - 2, row - 1)
      ? isReading(last, column, row - 2)
      : isBalance(last, column, row - 1);
    return isLast && isReading(text ?? "", column, row - 1);
  };
  const isRunning =
    !insertion.isColumn &&
    sheet === insertion.sheet &&
    row === insertion.at &&
    (isAlike(row - 1, row) || isAlike(row + 1, row) || isClosing() || isBalance(text ?? "", column, row));
  const moved = (one: string) => {
    const written = formulaAfter(one, sheet, change, isIncluded);
    return escapeXml(isRunning ? goingOnBelow(written, insertion) : written);
  };
  const tag = /^<([^\s/>]+)/.exec(cell.formula)?.[1] ?? "f";
  if (text !== null) return `<${tag}>${moved(text)}</${tag}>`;
  return cell.formula
    .replace(/(\sref=")([^"]+)/, (_, head: string, place: string) => {
      return head + (sheet === insertion.sheet ? formulaAfter(place, sheet, insertion) : place);
    })
    .replace(/(>)([^<]+)/, (_, head: string, written: string) => head + moved(decodeXml(written)));
}

/** A balance goes on from the row above it, which is now the last of the new ones. It would leave them out. */
function goingOnBelow(formula: string, { at, count, continued = count }: Insertion): string {
  return formula.replace(TOKENS, (token, written?: string) =>
    written ? token : token.replace(new RegExp(`^(\\$?[a-z]+)${at - 1}$`, "i"), `$1${at - 1 + continued}`),
  );
}
