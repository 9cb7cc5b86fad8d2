/* Rows of a table in another order, each with all that belongs to it: formats, remarks, links, pictures, its height. */
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import type { Sorting } from "./asked-cells.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { CHART_FORMULAS, LINKS, NAMES, NOTE, NOTE_ANCHOR, relatedParts } from "./inserted-lines.ts";
import { listedCells } from "./listed-cells.ts";
import { type Area, areasIn, TOKENS } from "./moved-cells.ts";
import {
  attributeOf,
  cellName,
  columnLetters,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
  sharedTexts,
  textOfCell,
} from "./sheet-text.ts";

/** The cells that change their places. */
interface Block extends Area {
  readonly newRows: ReadonlyMap<number, number>;
}

/** `parts` names each sheet's part. Answers how many rows were sorted. */
export async function sortRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sorting: Sorting,
): Promise<number> {
  const part = parts.get(sorting.sheet) ?? "";
  const xml = withOwnFormulas(await workbook.text(part));
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const block = blockOf(xml, sorting, list ? [...sharedTexts(await workbook.text(list))] : []);
  workbook.write(part, xml);
  await refuseOtherReaders(workbook, parts, sorting.sheet, block);
  const related = await relatedParts(workbook, part);
  await refuseTotalsAndPivots(workbook, related, block);
  workbook.write(part, sheetSorted(xml, sorting.sheet, block));
  for (const [sheet, one] of parts) {
    const follow = (_: string, head: string, text: string) =>
      head + escapeXml(formulaMoved(decodeXml(text), block, sheet));
    workbook.write(one, (await workbook.text(one)).replace(LINKS, follow));
  }
  for (const name of related)
    if (!/\/(?:tables|pivotTables)\//.test(name))
      workbook.write(name, withThingsMoved(await workbook.text(name), block));
  return block.newRows.size;
}

/** Cells that share a formula would not do so in another order. */
function withOwnFormulas(xml: string): string {
  const withFormula: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  const edits = withFormula.filter(isShared).map((cell): Edit => {
    const start = xml.indexOf(cell.formula, cell.contentStart);
    const tag = /^<([^\s/>]+)/.exec(cell.formula)?.[1] ?? "f";
    const text = `<${tag}>${escapeXml(formulas.textOf(cell) ?? "")}</${tag}>`;
    return { start, end: start + cell.formula.length, text };
  });
  return edited(xml, edits);
}

function blockOf(xml: string, sorting: Sorting, shared: readonly string[]): Block {
  const { sheet, columns, rows, sortBy, order, language } = sorting;
  const [[fromColumn, toColumn], [heading, end]] = [columns, rows];
  const headings = new Map<number, string>();
  const above = new Map<string, string>();
  let last = heading;
  const beside = new Set<number>();
  const keys = new Map<number, SheetCell>();
  const cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank || cell.row > end) return;
      const { column, row } = cell;
      if (row < heading) above.set(cellName(column, row), textOfCell(cell, xml, shared).trim());
      else if (row === heading) headings.set(column, textOfCell(cell, xml, shared).trim());
      else if (column >= fromColumn && column <= toColumn) {
        last = Math.max(last, row);
        cells.push(cell);
      } else if (column === fromColumn - 1 || column === toColumn + 1) beside.add(column);
    },
    // One beside a heading of two lines has its text in the first.
    other: (kind, element) => {
      const [area] = kind === "mergeCell" ? areasIn(attributeOf(element, "ref") ?? "", "") : [];
      const text = area?.toRow === heading && above.get(cellName(area.fromColumn, area.fromRow));
      if (area && text) headings.set(area.fromColumn, text);
    },
  });
  const inRange = [...headings].filter(([column]) => column >= fromColumn && column <= toColumn);
  const named = inRange.filter(([, text]) => text === sortBy.trim());
  const [by] = named[0] ?? [];
  if (by === undefined || named.length > 1)
    throw refusal(
      "NO_SUCH_HEADING",
      `Nothing was written. The range must begin with the row of its headings, and one of them must be "${sortBy}".`,
      { headings: inRange.map(([, text]) => text) },
    );
  if (beside.size)
    throw refusal(
      "PART_OF_TABLE",
      `Nothing was written. The same rows go on in column ${[...beside].map(columnLetters).join(" and ")}, which would stay as it is. Name all columns of the table.`,
    );
  for (const cell of cells) if (cell.column === by) keys.set(cell.row, cell);
  // One that gives an empty text has its type.
  if ([...keys.values()].some((cell) => cell.formula && !cell.value && !attributeOf(cell, "t")))
    throw refusal(
      "NOT_COMPUTED",
      `Nothing was written. The formulas below "${sortBy}" have no results yet: run recalc.cjs on the file first.`,
    );
  const before = Array.from({ length: last - heading }, (_, index) => heading + 1 + index);
  const keyOf = (row: number) => {
    const cell = keys.get(row);
    // A formula may give an empty text.
    const text = cell?.formula ? cell.value : cell && textOfCell(cell, xml, shared);
    return cell && text?.trim() ? keyIn(cell, text.trim()) : { rank: 3, figure: 0, text: "" };
  };
  const sortKeys = new Map(before.map((row) => [row, keyOf(row)]));
  const texts = [...sortKeys.values()].map(({ text }) => text).join("");
  const collator = new Intl.Collator(language ?? languageOf(texts), { numeric: true });
  const direction = order === "down" ? -1 : 1;
  const after = [...before].sort((one, other) => {
    const [first, second] = [sortKeys.get(one), sortKeys.get(other)];
    if (!first || !second) return 0;
    return (
      first.rank - second.rank ||
      direction * (first.figure - second.figure || collator.compare(first.text, second.text))
    );
  });
  const newRows = new Map(after.map((row, index) => [row, heading + 1 + index]));
  const area = { fromColumn, toColumn, fromRow: heading + 1, toRow: last };
  return { sheet: sheet.toLowerCase(), ...area, newRows };
}

/** Figures stand before words such as "absent" in both directions, and empty cells behind all. */
function keyIn(cell: SheetCell, written: string) {
  const type = attributeOf(cell, "t") ?? "n";
  // A longer one is a code, of which a number would lose the last digits.
  const isNumber = type === "n" || /^[-+]?\d{1,15}(?:\.\d+)?$/.test(written);
  if (isNumber) return { rank: 0, figure: Number(written), text: "" };
  return { rank: type === "e" ? 2 : 1, figure: 0, text: written };
}

/** Without one, Chinese names would stand by their strokes. */
const languageOf = (texts: string) =>
  /[\p{sc=Hiragana}\p{sc=Katakana}]/u.test(texts) ? "ja" : /\p{sc=Han}/u.test(texts) ? "zh" : "en";

/** What a place has to do with the rows: all of them, none, one, or some. */
function shareOf(block: Block, area: Area): "none" | "all" | "one" | "some" {
  const { sheet, fromColumn, toColumn, fromRow, toRow } = area;
  if (sheet !== block.sheet || toColumn < block.fromColumn || fromColumn > block.toColumn) return "none";
  if (toRow < block.fromRow || fromRow > block.toRow) return "none";
  if (fromRow <= block.fromRow && toRow >= block.toRow) return "all";
  const isWithin = fromColumn >= block.fromColumn && toColumn <= block.toColumn;
  return fromRow === toRow && isWithin ? "one" : "some";
}

const isPartly = (block: Block, area: Area) => /one|some/.test(shareOf(block, area));

/** Whether they mean the row's new place or what stands in it, nobody can tell. */
async function refuseOtherReaders(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sorted: string,
  block: Block,
): Promise<void> {
  const found: string[] = [];
  for (const [sheet, part] of parts) {
    const xml = await workbook.text(part);
    const withFormula: SheetCell[] = [];
    scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    for (const cell of withFormula) {
      const { column, row } = cell;
      const own = {
        sheet: sheet.toLowerCase(),
        fromColumn: column,
        toColumn: column,
        fromRow: row,
        toRow: row,
      };
      const isMoving = sheet === sorted && shareOf(block, own) !== "none";
      const text = formulas.textOf(cell);
      const areas = areasIn(text ?? decodeXml(cell.formula.replace(/<[^>]*>/g, "")), own.sheet);
      const isOwnRow = (area: Area) => isMoving && area.fromRow === row && shareOf(block, area) === "one";
      if ((isMoving && text === null) || areas.some((area) => isPartly(block, area) && !isOwnRow(area)))
        found.push(`${sheet}!${cellName(column, row)}`);
    }
  }
  const isReading = (text: string) => areasIn(decodeXml(text), "").some((area) => isPartly(block, area));
  for (const [, head = "", text = ""] of (await workbook.text("xl/workbook.xml")).matchAll(NAMES))
    if (!head.includes("_xlnm.") && isReading(text)) found.push(/\sname="([^"]*)/.exec(head)?.[1] ?? "");
  if (found.length)
    throw refusal(
      "ROWS_NEEDED_IN_PLACE",
      "Nothing was written. These formulas or names read single rows of the range, or some of them, and would read others then. If one is a total within the range, leave its row out. Else let it find its row by a name (INDEX with MATCH), or empty it and write it anew after sorting.",
      { formulas: listedCells(found) },
    );
  for (const name of workbook.names(/^xl\/charts\/[^/]+\.xml$/))
    for (const [, , text = ""] of (await workbook.text(name)).matchAll(CHART_FORMULAS))
      if (isReading(text))
        throw refusal(
          "ROWS_NEEDED_IN_PLACE",
          `Nothing was written. A chart shows only ${decodeXml(text)}, and would show other rows then. Ask the user whether to sort a copy of the sheet.`,
        );
}

async function refuseTotalsAndPivots(
  workbook: OfficePackage,
  related: readonly string[],
  block: Block,
): Promise<void> {
  for (const name of related) {
    if (!/\/(?:tables|pivotTables)\//.test(name)) continue;
    const part = await workbook.part(name);
    for (const one of [...elementsIn(part, "table"), ...elementsIn(part, "location")]) {
      const [area] = areasIn(one.getAttribute("ref") ?? "", block.sheet);
      if (!area || shareOf(block, area) === "none") continue;
      const isTable = one.localName === "table";
      const hasTotals = Number(one.getAttribute("totalsRowCount")) > 0 && area.toRow <= block.toRow;
      if (!isTable || hasTotals || area.fromRow >= block.fromRow)
        throw refusal(
          "NOT_SORTED",
          isTable
            ? "Nothing was written. The range holds the headings or the totals of a table: begin with its headings, and end above its totals."
            : "Nothing was written. A pivot table stands there, which only Excel can sort.",
        );
    }
  }
}

const PLACED = /(<(?:[\w.-]+:)?(mergeCell|hyperlink)\b[^>]*?\sref=")([^"]+)/g;
const RULED =
  /<(?:[\w.-]+:)?(?:conditionalFormatting|dataValidation)\b[^>]*?\ssqref="([^"]+)|<(?:[\w.-]+:)?sqref>([^<]+)/g;
const SPARKLINES = /<((?:[\w.-]+:)?sparklineGroups)\b.*?<\/\1>/gs;

function sheetSorted(xml: string, sheet: string, block: Block): string {
  const rows = new Map<number, SheetElement>();
  const cells = new Map<number, SheetCell[]>();
  let [from, to] = [xml.length, xml.length];
  scanSheet(xml, {
    cell: (cell) => {
      const ofRow = cells.get(cell.row) ?? [];
      cells.set(cell.row, ofRow);
      ofRow.push(cell);
    },
    row: (row) => block.newRows.has(row.row) && rows.set(row.row, row),
    other: (kind, element) => {
      if (kind === "sheetData") [from, to] = [element.start, element.end];
    },
  });
  const isMoving = ({ column }: SheetCell) => column >= block.fromColumn && column <= block.toColumn;
  const [any] = rows.values();
  const oldRows = new Map([...block.newRows].map(([old, row]) => [row, old]));
  const written = [...oldRows].map(([row, old]) => {
    const element = rows.get(old);
    const tag = element?.tag ?? any?.tag ?? "row";
    const head = (element?.head ?? "")
      .replace(/\s(?:r|spans)=(?:"[^"]*"|'[^']*')/g, "")
      .replace(/\/\s*$/, "");
    const staying = (cells.get(row) ?? []).filter((cell) => !isMoving(cell));
    const ofRow = [...staying, ...(cells.get(old) ?? []).filter(isMoving)];
    const texts = ofRow
      .sort((one, other) => one.column - other.column)
      .map((cell) => (isMoving(cell) ? cellOnRow(xml, cell, row, block) : xml.slice(cell.start, cell.end)));
    return `<${tag} r="${row}"${head}>${texts.join("")}</${tag}>`;
  });
  const ends = [...rows.values()];
  const [start, end] = [ends[0]?.start ?? to, ends.at(-1)?.end ?? to];
  const around = (text: string) => {
    for (const [, inHead, inBody] of text.replace(SPARKLINES, "").matchAll(RULED))
      refusePartlyRuled(inHead ?? inBody ?? "", sheet, block);
    return text.replace(PLACED, (_, head: string, kind: string, place: string) => {
      const [area] = areasIn(place, block.sheet);
      const share = area ? shareOf(block, area) : "none";
      if (share === "some" || (share === "all" && kind === "mergeCell" && block.newRows.size > 1))
        throw refusal(
          "MERGED_CELL",
          `Nothing was written. ${sheet}!${place} is one cell or link over several rows or beyond the range, so its rows cannot be sorted.`,
        );
      return head + (share === "one" ? placeAfter(place, block) : place);
    });
  };
  return (
    around(xml.slice(0, from)) +
    xml.slice(from, start) +
    written.join("") +
    xml.slice(end, to) +
    around(xml.slice(to))
  );
}

/** A rule for some rows only may mean them or their places. */
function refusePartlyRuled(places: string, sheet: string, block: Block): void {
  const areas = places
    .trim()
    .split(/\s+/)
    .flatMap((place) => areasIn(place, block.sheet));
  const columnsIn = (row: number) =>
    areas
      .filter((area) => row >= area.fromRow && row <= area.toRow && shareOf(block, area) !== "none")
      .map(({ fromColumn, toColumn }) => `${fromColumn}:${toColumn}`)
      .sort()
      .join();
  if (new Set([...block.newRows.keys()].map(columnsIn)).size > 1)
    throw refusal(
      "RULED_IN_PART",
      `Nothing was written. A conditional format or a validation holds for ${sheet}!${places} only, which is a part of the rows, and would hold for others then. Ask the user whether it is to hold for all.`,
    );
}

function cellOnRow(xml: string, cell: SheetCell, row: number, block: Block): string {
  const { tag, start, end, contentStart, column, formula } = cell;
  const head = xml.slice(start + tag.length + 1, contentStart).replace(/\sr=["'][^"']*["']/, "");
  const content = xml.slice(contentStart, end);
  const moved = formula.replace(
    /(>)([^<]+)/,
    (_, before: string, text: string) => before + escapeXml(formulaMoved(decodeXml(text), block)),
  );
  return `<${tag} r="${cellName(column, row)}"${head}${formula ? content.replace(formula, () => moved) : content}`;
}

/** Single rows that it reads are its own. */
const formulaMoved = (text: string, block: Block, own = block.sheet) =>
  text.replace(TOKENS, (token, sheet?: string, cells?: string) => {
    const [area] = areasIn(token, own.toLowerCase());
    if (!cells || !area || shareOf(block, area) !== "one") return token;
    return (sheet ? `${sheet}!` : "") + placeAfter(cells, block);
  });

const placeAfter = (place: string, { newRows }: Block) =>
  place.replace(/\d+/g, (row) => String(newRows.get(Number(row)) ?? row));

const DRAWN_NOTE = /<((?:[\w.-]+:)?shape)\b.*?<\/\1>/gs;
const ANCHOR = /<((?:[\w.-]+:)?(?:twoCell|oneCell)Anchor)\b.*?<\/\1>/gs;

/** Remarks, and the pictures that begin in a cell. Charts stay where they are. */
function withThingsMoved(xml: string, block: Block): string {
  const distance = (column: number, row: number) =>
    column >= block.fromColumn && column <= block.toColumn ? (block.newRows.get(row) ?? row) - row : 0;
  // Drawings count from 0.
  const numberIn = (text: string, name: string) =>
    Number(new RegExp(`<(?:[\\w.-]+:)?${name}>\\s*(\\d+)`).exec(text)?.[1] ?? -1) + 1;
  const further = (text: string, pattern: RegExp, by: number) =>
    text.replace(pattern, (_, head: string, row: string) => head + (Number(row) + by));
  return xml
    .replace(NOTE, (whole, head: string, place: string) => {
      const [area] = areasIn(place, block.sheet);
      return area && shareOf(block, area) !== "none" ? head + placeAfter(place, block) : whole;
    })
    .replace(DRAWN_NOTE, (shape) => {
      const by = distance(numberIn(shape, "Column"), numberIn(shape, "Row"));
      return further(shape, /(<(?:[\w.-]+:)?Row>\s*)(\d+)/g, by).replace(
        NOTE_ANCHOR,
        (_, head: string, numbers: string) =>
          head +
          numbers
            .split(",")
            .map((one, index) => (index % 4 === 2 ? Number(one) + by : one))
            .join(),
      );
    })
    .replace(ANCHOR, (anchor) => {
      const isPicture = /<(?:[\w.-]+:)?pic[\s>]/.test(anchor);
      const by = isPicture ? distance(numberIn(anchor, "col"), numberIn(anchor, "row")) : 0;
      return further(anchor, /(<(?:[\w.-]+:)?row>\s*)(\d+)/g, by);
    });
}
