/* Rows or columns taken out of a sheet: what stood behind them moves up, and all that names it goes along. */
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { SheetFormulas } from "./formulas.ts";
import { readRange } from "./growing-ranges.ts";
import {
  CHART_FORMULAS,
  COLUMNS,
  LINKS,
  NAMES,
  NOTE_ANCHOR,
  ROWS,
  RULE_FORMULAS,
  relatedParts,
  TABLE_FORMULAS,
} from "./inserted-lines.ts";
import { listedCells } from "./listed-cells.ts";
import { cellsAfter, formulaAfter, GONE, isGone, lineAfter, type Removal } from "./moved-cells.ts";
import {
  attributeOf,
  cellName,
  columnNumber,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  withBlankCells,
} from "./sheet-text.ts";
import { isOfValues } from "./taken-along.ts";

/** `parts` names each sheet's part. Refused while a formula elsewhere reads nothing but what would go. */
export async function removeLines(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  removals: readonly Removal[],
): Promise<void> {
  // Tables are cut first because `cutTable` tells which column names go, and the check of the
  // formulas needs these. A refusal further down therefore leaves `workbook` changed in memory,
  // and it must not be saved after one.
  const goneNames: string[] = [];
  for (const removal of removals)
    for (const name of await relatedParts(workbook, parts.get(removal.sheet) ?? ""))
      if (name.startsWith("xl/tables/")) goneNames.push(...cutTable(await workbook.part(name), removal));
  // In lower case, as `formulasNeeding` compares them with the words of a formula in lower case. A
  // name whose cells go is no obstacle by itself, only a formula that uses it.
  const withName = elementsIn(await workbook.part("xl/workbook.xml"), "definedName").flatMap((name) =>
    isShort(name.textContent ?? "", "", removals) ? (name.getAttribute("name") ?? "").toLowerCase() : [],
  );
  const needing: string[] = [];
  // Two kinds in one list: columns of tables in brackets, such as `[Price]`, and plain defined
  // names. The bracket at the start later decides how each is searched for.
  const allGone = [...goneNames, ...withName];
  for (const [sheet, part] of parts)
    for (const place of formulasNeeding(await workbook.text(part), sheet, removals, allGone))
      needing.push(place);
  if (needing.length)
    throw refusal(
      "STILL_NEEDED",
      "Nothing was written. These formulas name cells that would all go, and would give #REF!: write them anew without these first, or empty them.",
      { formulas: listedCells(needing) },
    );
  // Each removal works on what the one before it has left, so the order counts. With row 8 first
  // and then row 3, the old rows 8 and 3 go; with row 3 first, the second removal would take the
  // old row 9.
  for (const removal of removals) await removeFrom(workbook, parts, removal);
}

/** Where the formulas of a row go with their columns, as those of totals do, and nothing but its name stays. */
export async function namesWithoutTotals(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  removals: readonly Removal[],
): Promise<string[]> {
  // Has to run before `removeLines`, as it looks at the cells that are about to go. The places it
  // answers are those after all removals.
  const found: string[] = [];
  for (const removal of removals.filter(({ isColumn }) => isColumn)) {
    const left = new Map<number, SheetCell[]>();
    const cut = new Set<number>();
    scanSheet(await workbook.text(parts.get(removal.sheet) ?? ""), {
      cell: (cell) => {
        if (!isGone(removal, cell.column)) {
          if (!cell.isBlank) left.set(cell.row, [...(left.get(cell.row) ?? []), cell]);
        } else if (cell.formula) cut.add(cell.row);
      },
    });
    // Rows in which one filled cell stays. If A12 says "Total" and C12 has the only sum, taking
    // out column C leaves A12 alone in a row that lost a formula, so it is found.
    const alone = [...left.values()].filter(({ length }) => length === 1).flat();
    // In a list of names, each stands alone.
    if (alone.length > left.size / 2) continue;
    // With 11 filled rows, one lone cell passes the test above, as 1 is not more than 5.5. If only
    // the column of names stays, all 11 stand alone and the sheet is passed over.
    for (const { row, column } of alone)
      if (cut.has(row)) {
        // Another removal on this sheet may move the cell further or take it away, in which case
        // there is nothing to report.
        const place = removals
          .filter(({ sheet }) => sheet === removal.sheet)
          .reduce((name, one) => cellsAfter(name, one), cellName(column, row));
        if (place !== GONE) found.push(`${removal.sheet}!${place}`);
      }
  }
  return found;
}

/** Whether it would lose a cell. */
const isShort = (text: string, sheet: string, removals: readonly Removal[]) =>
  removals.reduce((formula, one) => formulaAfter(formula, sheet, one), text).split(GONE).length >
  text.split(GONE).length;

/**
 * Finds formulas that stay although something they name goes as a whole. `isShort` counts the lost
 * references before and after, so one that was already broken does not count against a formula.
 */
function formulasNeeding(
  xml: string,
  sheet: string,
  removals: readonly Removal[],
  goneNames: readonly string[],
): string[] {
  const withFormula: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  // A formula that goes itself needs nothing, whichever of the removals takes it.
  const goes = (cell: SheetCell) =>
    removals.some((one) => one.sheet === sheet && isGone(one, one.isColumn ? cell.column : cell.row));
  return withFormula.flatMap((cell) => {
    // Where `textOf` has no text to give, the formula's own element is used, without its tags and
    // with its entities decoded.
    const text = formulas.textOf(cell) ?? decodeXml(cell.formula.replace(/<[^>]*>/g, ""));
    // Whole words, so that a name `rate` is not found in `taxrate`. Columns of tables are searched
    // for in the full text instead, since brackets are no part of a word here.
    const words: readonly string[] = text.toLowerCase().match(/[\p{L}\p{N}_.\\]+/gu) ?? [];
    const isNeeding =
      isShort(text, sheet, removals) ||
      goneNames.some((name) => (name.startsWith("[") ? text.includes(name) : words.includes(name)));
    return isNeeding && !goes(cell) ? [`${sheet}!${cellName(cell.column, cell.row)}`] : [];
  });
}

/**
 * Applies one removal to the whole package. All sheets are rewritten, not just the one that loses
 * lines, because a formula on another sheet can name its cells. The formulas of tables, names and
 * charts follow, then pivot sources, and last the comments and drawings that belong to the sheet.
 */
async function removeFrom(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  removal: Removal,
): Promise<void> {
  const kind = removal.isColumn ? COLUMNS : ROWS;
  for (const [sheet, part] of parts)
    workbook.write(part, sheetWithout(await workbook.text(part), sheet, removal));
  const related = await relatedParts(workbook, parts.get(removal.sheet) ?? "");
  // Formulas stand escaped in the XML. Without decoding, a reference to a sheet named R&D would
  // read `R&amp;D` and not match its name.
  const inFormula = (_: string, before: string, text: string) =>
    before + escapeXml(formulaAfter(decodeXml(text), "", removal));
  for (const name of workbook.names(/^xl\/tables\/[^/]+\.xml$/))
    workbook.write(name, (await workbook.text(name)).replace(TABLE_FORMULAS, inFormula));
  const book = (await workbook.text("xl/workbook.xml")).replace(NAMES, inFormula);
  // Excel's own names, such as that of the area to print.
  const withoutEmpty = book.replace(
    /<((?:[\w.-]+:)?definedName)\b[^>]*"_xlnm\.[^>]*>[^<]*#REF![^<]*<\/\1>/g,
    "",
  );
  // Matched after the formulas were moved, since it is the move that leaves #REF! in them. Names
  // that people gave stay, even if they have lost their cells.
  workbook.write("xl/workbook.xml", withoutEmpty);
  for (const name of workbook.names(/^xl\/charts\/[^/]+\.xml$/)) {
    // The replaced text serves only to see whether this removal touches the chart. The change
    // itself is made on the elements by `cutChart`, which also has stored values to drop.
    const before = await workbook.text(name);
    if (before.replace(CHART_FORMULAS, inFormula) !== before) cutChart(await workbook.part(name), removal);
  }
  // The range stands here without its sheet, which has an attribute of its own. A source with
  // `r:id` lies in another workbook, where a sheet may have the same name.
  for (const name of workbook.names(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/))
    for (const source of elementsIn(await workbook.part(name), "worksheetSource"))
      if (source.getAttribute("sheet") === removal.sheet && !source.hasAttribute("r:id"))
        source.setAttribute("ref", cellsAfter(source.getAttribute("ref") ?? "", removal));
  // Tables are left out, as `cutTable` has already moved them.
  for (const name of related.filter((one) => !one.startsWith("xl/tables/"))) {
    // Drawings count lines from 0, removals from 1. If row 4 goes, a drawn 9 is row 10, which
    // becomes row 9 and is written as 8.
    const moved = (line: number, offset: number) => lineAfter(removal, line + offset) - offset;
    const numbers = (text: string, pattern: RegExp) =>
      text.replace(pattern, (_, head: string, line: string) => head + moved(Number(line), 1));
    const xml = (await workbook.text(name))
      .replace(NOTE, (_, head: string, cell: string, rest: string) => {
        const place = cellsAfter(cell, removal);
        return place === GONE ? "" : head + place + rest;
      })
      .replace(PIVOT, (_, head: string, cells: string) => head + cellsAfter(cells, removal))
      .replace(DRAWN_NOTE, (note) => {
        // Built anew from the source alone, it has no flags, so no search position is carried over
        // from one shape to the next. A shape without such a number is no note and stays.
        const line = new RegExp(kind.note.source).exec(note)?.[2];
        return line !== undefined && isGone(removal, Number(line) + 1) ? "" : note;
      })
      .replace(NOTE_ANCHOR, (_, head: string, all: string) => {
        // An anchor lists a column, an offset, a row and an offset for each of two corners.
        // `kind.corner` picks the two numbers that are lines of the kind removed; the others stay
        // as they are written.
        const places = all
          .split(",")
          .map((one, index) => (index % 4 === kind.corner ? moved(Number(one), 1) : one));
        return head + places.join(",");
      });
    // Must come last, as the notes above are judged by their old numbers. If row 5 goes, a note on
    // row 6 has the number 5; moved first, it would have 4, be taken for one on row 5 and be
    // dropped.
    workbook.write(name, numbers(numbers(xml, kind.drawn), kind.note));
  }
}

/**
 * The word boundary keeps `commentList` from matching, and the lazy middle ends at the first
 * closing tag, so that one comment is taken at a time, even over several lines.
 */
const NOTE =
  /(<(?:[\w.-]+:)?(?:comment|threadedComment)\b[^>]*?\sref=")([^"]+)("[^>]*>.*?<\/(?:[\w.-]+:)?(?:comment|threadedComment)>)/gs;
const PIVOT = /(<(?:[\w.-]+:)?location\b[^>]*?\sref=")([^"]+)/g;
/** Or a button, a tick box or a picture. */
export const DRAWN_NOTE = /<((?:[\w.-]+:)?shape)\b.*?<\/\1>/gs;

/** Answers how formulas name the columns that go. */
function cutTable(part: Awaited<ReturnType<OfficePackage["part"]>>, removal: Removal): string[] {
  const [table] = elementsIn(part, "table");
  // Needs a range with two corners; with anything else the table is left as it is. The right
  // column is skipped, as the list of columns tells the width.
  const [, left = "", top, , bottom] =
    /^([A-Z]+)(\d+):([A-Z]+)(\d+)$/.exec(table?.getAttribute("ref") ?? "") ?? [];
  if (!table || !top) return [];
  const totals = Number(table.getAttribute("totalsRowCount"));
  // The rows between header and totals. For A3:D10 with one row of totals, 10 - 1 - 3 gives 6
  // rows, 4 to 9.
  const rows = Array.from(
    { length: Number(bottom) - totals - Number(top) },
    (_, index) => Number(top) + 1 + index,
  );
  const columns = elementsIn(part, "tableColumn");
  // Columns of a table have no letters of their own: the first stands at `left`, each further one
  // a column to the right.
  const gone = columns.filter((_, index) => isGone(removal, columnNumber(left) + index));
  const isWhole = removal.isColumn
    ? gone.length === columns.length
    : isGone(removal, Number(top)) || rows.every((row) => isGone(removal, row));
  if (isWhole)
    throw refusal(
      "TABLE_NEEDS_IT",
      `Nothing was written. A table of ${removal.sheet} needs its header and one row.`,
    );
  // Only now, since the checks above compare with the old range. `left` keeps the old letter, from
  // which the filters below are counted.
  for (const element of [table, ...elementsIn(part, "autoFilter")])
    element.setAttribute("ref", cellsAfter(element.getAttribute("ref") ?? "", removal));
  if (!removal.isColumn) return [];
  for (const filter of elementsIn(part, "filterColumn")) {
    // `colId` counts from 0 at the table's left edge. In a table from C on, 2 means column E; when
    // D goes, E becomes 4 and C stays 3, so the new number is 1.
    const column = columnNumber(left) + Number(filter.getAttribute("colId"));
    if (isGone(removal, column)) remove(filter);
    else
      filter.setAttribute(
        "colId",
        String(lineAfter(removal, column) - lineAfter(removal, columnNumber(left))),
      );
  }
  remove(...gone);
  elementsIn(part, "tableColumns")[0]?.setAttribute("count", String(columns.length - gone.length));
  // Formulas put an apostrophe before these characters in a column's name: `Cost #1` is written
  // `[Cost '#1]`. `formulasNeeding` searches for exactly this form.
  return gone.map((one) => `[${(one.getAttribute("name") ?? "").replace(/['#[\]]/g, "'$&")}]`);
}

/** A series without values goes, and what a series has stored counts the old cells. */
function cutChart(part: Awaited<ReturnType<OfficePackage["part"]>>, removal: Removal): void {
  for (const series of elementsIn(part, "ser")) {
    const references = elementsIn(series, "f");
    for (const one of references) {
      const cells = formulaAfter(one.textContent ?? "", "", removal);
      // A reference that did not move keeps its stored values, which still fit.
      if (cells === one.textContent) continue;
      one.textContent = cells;
      const parent = one.parentNode as typeof one;
      remove(...elementsIn(parent, "numCache"), ...elementsIn(parent, "strCache"));
    }
    // Looked at after all references were rewritten. Losing only its title or categories does not
    // take a series out of the chart.
    const isEmpty = references.some((one) => one.textContent?.includes(GONE) && isOfValues(one));
    if (isEmpty) remove(series);
  }
}

/** Merged cells have their text in the first, and keep it without that one. */
function heirsOfMerged(xml: string, removal: Removal): Map<string, string> {
  const heirs = new Map<string, string>();
  scanSheet(xml, {
    other: (kind, element) => {
      const range = kind === "mergeCell" && readRange(attributeOf(element, "ref") ?? "");
      if (!range) return;
      const { fromColumn, toColumn, fromRow, toRow } = range;
      const [first, last] = removal.isColumn ? [fromColumn, toColumn] : [fromRow, toRow];
      let next = first;
      // Looks for the first line of the merged cells that stays. If A3:A6 is merged and rows 3 and
      // 4 go, A5 inherits from A3. No heir is needed if the first line stays, and none exists if
      // all of them go.
      while (isGone(removal, next)) next += 1;
      if (next === first || next > last) return;
      const heir = removal.isColumn ? cellName(next, fromRow) : cellName(fromColumn, next);
      heirs.set(cellName(fromColumn, fromRow), heir);
    },
  });
  return heirs;
}

/**
 * Collects edits by their offsets in `xml` and applies them in one pass at the end. Places and
 * lines change only on the sheet of the removal; on others, just the formulas that name it do.
 */
function sheetWithout(written: string, sheet: string, removal: Removal): string {
  const isOwn = sheet === removal.sheet;
  const lineOf = ({ row, column }: { row: number; column: number }) => (removal.isColumn ? column : row);
  const edits: Edit[] = [];
  const withFormula: SheetCell[] = [];
  const heirs = isOwn ? heirsOfMerged(written, removal) : new Map<string, string>();
  // Adds heirs that the file does not have as cells yet, so that the scan meets them. The offsets
  // below count in this text, not in `written`.
  const xml = withBlankCells(written, [...heirs.values()]);
  // Contents of merged cells that go, waiting for their heirs. An heir comes later in the text
  // than the cell it inherits from; what nobody has taken by the end leads to the refusal.
  const texts = new Map<string, string>();
  let [from, to] = [xml.length, xml.length];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.formula) withFormula.push(cell);
      if (!isOwn) return;
      const { start, contentStart, end, column, row, tag } = cell;
      if (isGone(removal, lineOf(cell))) {
        const heir = heirs.get(cellName(column, row));
        if (heir && !cell.isBlank) texts.set(heir, xml.slice(start, end));
        // When rows go, the edit of the row already covers its cells, and a second one would
        // overlap it.
        if (removal.isColumn) edits.push({ start, end, text: "" });
        return;
      }
      const place = removal.isColumn
        ? cellName(lineAfter(removal, column), row)
        : cellName(column, lineAfter(removal, row));
      const inherited = texts.get(cellName(column, row));
      texts.delete(cellName(column, row));
      const rest = (inherited ?? xml.slice(start, contentStart))
        .slice(tag.length + 1)
        .replace(/\sr=["'][^"']*["']/, "");
      // An heir is replaced whole by the cell it inherits from, under its own new place. For other
      // cells only the opening tag is rewritten, which leaves the content free for the edit of a
      // formula.
      edits.push({ start, end: inherited ? end : contentStart, text: `<${tag} r="${place}"${rest}` });
    },
    row: ({ start, contentStart, end, row }) => {
      if (!isOwn) return;
      if (!removal.isColumn && isGone(removal, row)) edits.push({ start, end, text: "" });
      else {
        // `spans` is an optional hint at the columns in use, which would be wrong once columns
        // have gone.
        const head = xml.slice(start, contentStart).replace(/\sspans="[^"]*"/, "");
        const number = removal.isColumn ? row : lineAfter(removal, row);
        edits.push({ start, end: contentStart, text: head.replace(/(\sr=["'])\d+/, `$1${number}`) });
      }
    },
    other: (kind, element) => {
      if (kind === "sheetData") [from, to] = [element.start, element.end];
    },
  });
  if (texts.size)
    throw refusal(
      "MERGED_CELL",
      `Nothing was written. The text of the merged cells at ${[...texts.keys()].join(", ")} would go.`,
    );
  const formulas = new SheetFormulas(withFormula);
  const without = (text: string) => formulaAfter(text, sheet, removal);
  for (const cell of withFormula) {
    if (isOwn && isGone(removal, lineOf(cell))) continue;
    // The search starts at the cell's content, so that an equal formula in an earlier cell is not
    // hit.
    const start = xml.indexOf(cell.formula, cell.contentStart);
    // Where there is a text, it is written out in full in a bare tag, so that no cell depends on a
    // formula shared by one that may go.
    const text = formulas.textOf(cell);
    const tag = /^<([^\s/>]+)/.exec(cell.formula)?.[1] ?? "f";
    // One that fills several cells names them.
    const moved =
      text === null
        ? cell.formula
            .replace(
              /(\sref=")([^"]+)/,
              (_, head: string, cells: string) => head + (isOwn ? cellsAfter(cells, removal) : cells),
            )
            .replace(
              /(>)([^<]+)/,
              (_, head: string, own: string) => head + escapeXml(without(decodeXml(own))),
            )
        : `<${tag}>${escapeXml(without(text))}</${tag}>`;
    edits.push({ start, end: start + cell.formula.length, text: moved });
  }
  const inFormula = (_: string, head: string, text: string) => head + escapeXml(without(decodeXml(text)));
  const around = (text: string) => {
    const moved = text.replace(RULE_FORMULAS, inFormula).replace(LINKS, inFormula);
    return isOwn ? placesWithout(moved, removal) : moved;
  };
  // The offsets count from the start of `xml`, but the edits are applied to the slice that begins
  // at `from`: with 400 there, 520 becomes 120.
  const inRows = edits.map((edit) => ({ ...edit, start: edit.start - from, end: edit.end - from }));
  return around(xml.slice(0, from)) + edited(xml.slice(from, to), inRows) + around(xml.slice(to));
}

const PLACED =
  /<((?:[\w.-]+:)?(mergeCell|hyperlink|conditionalFormatting|dataValidation|protectedRange|ignoredError|autoFilter))\b([^>]*?\s(?:ref|sqref)=")([^"]+)("[^>]*?)(\/>|>.*?<\/\1>)/gs;
const FILTER =
  /(<(?:[\w.-]+:)?filterColumn\b[^>]*?\scolId=")(\d+)"[^>]*?(?:\/>|>.*?<\/(?:[\w.-]+:)?filterColumn>)/gs;
const SORTED = /<((?:[\w.-]+:)?sortState)\b(?:[^>]*\/>|.*?<\/\1>)/gs;
const LISTS =
  /<((?:[\w.-]+:)?(?:mergeCells|hyperlinks|dataValidations|protectedRanges|ignoredErrors|cols))\b[^>]*>\s*<\/\1>/g;
const WIDTH = /<(?:[\w.-]+:)?col\s[^>]*>/g;

/** Of what stands around the rows. Excel calls a file damaged that merges a single cell, or has an empty list. */
function placesWithout(text: string, removal: Removal): string {
  const moved = text.replace(
    PLACED,
    (_, tag: string, kind: string, head: string, cells: string, rest: string, end: string) => {
      // One element may list several ranges. When column B goes, `B2:B9 D2:D9` becomes `C2:C9`,
      // and the element goes only if no range is left.
      const left = cells
        .split(" ")
        .map((one) => cellsAfter(one, removal))
        .filter((one) => one !== GONE);
      const [first = "", last = first] = left[0]?.split(":") ?? [];
      if (!first || (kind === "mergeCell" && first === last)) return "";
      // Read from the old range, as the numbers of the filters count from its left edge. The sort
      // state is dropped and not moved, since it names cells by their old places.
      const start = columnNumber(/^[A-Z]+/.exec(cells)?.[0] ?? "A");
      const filters = end.replace(SORTED, "").replace(FILTER, (filter, before: string, number: string) => {
        const column = start + Number(number);
        if (!removal.isColumn) return filter;
        if (isGone(removal, column)) return "";
        return filter.replace(
          before + number,
          before + (lineAfter(removal, column) - lineAfter(removal, start)),
        );
      });
      return `<${tag}${head}${left.join(" ")}${rest}${kind === "autoFilter" ? filters : end}`;
    },
  );
  // The counts are optional, and entries may just have gone, so they are left out instead of being
  // counted anew.
  const numbered = moved
    .replace(/(<(?:[\w.-]+:)?(?:mergeCells|dataValidations)\b[^>]*?)\scount="\d+"/g, "$1")
    .replace(removal.isColumn ? COLUMNS.breaks : ROWS.breaks, (breaks) =>
      breaks.replace(
        /(\sid=")(\d+)/g,
        (_, head: string, line: string) => head + lineAfter(removal, Number(line)),
      ),
    );
  const widths = (element: string) => {
    const [min = 0, max = 0] = ["min", "max"].map((name) =>
      Number(new RegExp(`\\s${name}="(\\d+)"`).exec(element)?.[1]),
    );
    // For a column that goes, `lineAfter` gives the place where the next one moves in, hence the 1
    // less at the end. If column 5 goes, 2 to 5 becomes 2 to 4; an entry for column 5 alone
    // becomes 5 to 4 and is dropped.
    const [first, last] = [lineAfter(removal, min), lineAfter(removal, max) - (isGone(removal, max) ? 1 : 0)];
    return first > last
      ? ""
      : element.replace(/(\smin=")\d+/, `$1${first}`).replace(/(\smax=")\d+/, `$1${last}`);
  };
  // Empty lists are looked for last, because the steps above are what empties them.
  return (removal.isColumn ? numbered.replace(WIDTH, widths) : numbered).replace(LISTS, "");
}
