/* Rows of a table in another order, each with all that belongs to it: formats, remarks, links, pictures, its height. */
import { distinct, shorten } from "../../../shared/values/index.ts";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import type { Sorting } from "./asked-cells.ts";
import { CellStyles } from "./cell-styles.ts";
import { areWithComma, figureIn } from "./figures-as-text.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { CHART_FORMULAS, LINKS, NAMES, NOTE, NOTE_ANCHOR, relatedParts } from "./inserted-lines.ts";
import { listedCells } from "./listed-cells.ts";
import { type Area, areasIn, TOKENS } from "./moved-cells.ts";
import { orderOfTexts } from "./order-of-texts.ts";
import { formulasOnPartedLists, partedBySorting, type SortedRows } from "./paired-lists.ts";
import { rangesOf } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  columnLetters,
  columnNumber,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
  sharedTexts,
  textOfCell,
} from "./sheet-text.ts";
import { shownPlace, shownRows } from "./shown-rows.ts";
import { DAY_MS, momentIn } from "./times.ts";

/** What cells refer to. */
type Texts = Parameters<typeof shownRows>[2];

/** The cells that change their places. */
type Block = SortedRows;

/** `parts` names each sheet's part. */
export async function sortRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sorting: Sorting,
) {
  const part = parts.get(sorting.sheet) ?? "";
  // Shared formulas are written out first, since the steps below take each cell apart from its
  // neighbours.
  const xml = withOwnFormulas(await workbook.text(part));
  // A workbook without shared texts may lack this part, and the list is empty then.
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = list ? [...sharedTexts(await workbook.text(list))] : [];
  const texts = { shared, styles: await CellStyles.of(workbook) };
  const { block, asText, mayBeHeadings } = blockOf(xml, sorting, texts);
  if (mayBeHeadings && !sorting.firstRowIsData)
    throw refusal(
      "MAY_BE_HEADINGS",
      `Nothing was written. Row ${block.fromRow} may belong to the headings. If it does, begin the range below it. If it is to be sorted too, add "firstRowIsData": true.`,
      { row: shownRows(xml, [block.fromRow], texts).get(block.fromRow) },
    );
  // The checks below read the sheets through the workbook, so it has to hold the same text that
  // was measured here. Refusals can still follow; the tests find the file on disk unchanged after
  // them.
  workbook.write(part, xml);
  // This has to come before anything moves: it compares formulas with the old row numbers. It also
  // makes sure that a single row read by a moving formula is the formula's own, on which
  // formulaMoved relies.
  await refuseOtherReaders(workbook, parts, sorting.sheet, block);
  const related = await relatedParts(workbook, part);
  await refuseTotalsAndPivots(workbook, related, block);
  workbook.write(part, sheetSorted(xml, sorting.sheet, block));
  // Links into the sorted rows may stand on any sheet, the sorted one included. An address without
  // a sheet name is taken to mean the sheet on which the link stands.
  for (const [sheet, one] of parts) {
    const follow = (_: string, head: string, text: string) =>
      head + escapeXml(formulaMoved(decodeXml(text), block, sheet));
    workbook.write(one, (await workbook.text(one)).replace(LINKS, follow));
  }
  // Tables and pivot tables were checked above and keep their places. Remarks and drawings are
  // rewritten.
  for (const name of related)
    if (!/\/(?:tables|pivotTables)\//.test(name))
      workbook.write(name, withThingsMoved(await workbook.text(name), block));
  // The rows to compare are read from the text before the sort, so they are looked up by their old
  // numbers. The block is handed back for refusePartedLists.
  return {
    count: block.newRows.size,
    asText: textsInOrder(sorting.sheet, asText),
    ...rowsToCompare(xml, sorting.sheet, block, texts),
    block,
  };
}

/** Both lists may have been sorted alike in one run, so this is asked after all of it. */
export async function refusePartedLists(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sorted: readonly Block[],
): Promise<void> {
  const isParted = partedBySorting(sorted);
  const formulas = await formulasOnPartedLists(workbook, parts, isParted);
  if (formulas.length)
    throw refusal(
      "PAIRED_BY_PLACE",
      "Nothing was written. These formulas take each row of the range together with the row at the same place of another list, and would mix them up without an error. First write them anew so that they find each row by its name, and compare their results after recalc.cjs with those before: SUMIF(Costs!A2:A9,Depots!A2:A9,Costs!C2:C9) in place of Costs!C2:C9 gives the costs in the order of Depots. Then sort.",
      { formulas: Object.fromEntries(formulas.slice(0, MOST_FORMULAS)) },
    );
  // Charts read their lists by place, as formulas do, but a series names them in separate
  // elements. So they are gathered for each series and the first is compared with the others.
  for (const name of workbook.names(/^xl\/charts\/[^/]+\.xml$/))
    for (const series of elementsIn(await workbook.part(name), "ser")) {
      const lists = DRAWN_TOGETHER.flatMap((kind) => elementsIn(series, kind))
        .flatMap((one) => elementsIn(one, "f"))
        .map((one) => one.textContent ?? "");
      // One reference can hold several areas, and one that names no area adds nothing. A series
      // with a single list has no other to part from.
      const [first, ...others] = lists.flatMap((list) => areasIn(list, ""));
      if (first && others.some((other) => isParted(first, other)))
        throw refusal(
          "PAIRED_BY_PLACE",
          `Nothing was written. A chart draws ${lists.join(" with ")}, row by row, and would give figures to wrong names then. Ask the user whether to sort a copy of the sheet.`,
        );
    }
}
/**
 * The elements of a series that are matched point by point. The name of the series is not among
 * them, as it is no list.
 */
const DRAWN_TOGETHER = ["cat", "val", "xVal", "yVal", "bubbleSize"];
const MOST_FORMULAS = 20;

/**
 * The row is the old one while blockOf gathers the cells, and the new one in what it returns.
 */
interface TextCell {
  readonly column: number;
  readonly row: number;
  readonly text: string;
}

const MOST_TEXTS = 10;
const TEXT_CHARS = 40;

/** Whoever reads them sees whether they stand by their letters and should not, as "Fri 19 Feb" before "Thu 18 Feb", or "high" before "low". */
function textsInOrder(sheet: string, cells: readonly TextCell[]): Readonly<Record<string, unknown>> {
  // Each column gets one entry, as its texts have an order of their own.
  const columns = distinct(cells.map(({ column }) => column)).map((column) => {
    // The rows are the new ones here, so the texts come as a reader meets them from top to bottom.
    const own = cells.filter((cell) => cell.column === column).sort((one, other) => one.row - other.row);
    const places = listedCells(
      rangesOf(own).map((range) => `${sheet}!${range}`),
      3,
    );
    // A word that many rows share is listed once. In the test B5:B6 gives "Fri 19 Feb", "Thu 18
    // Feb".
    const texts = distinct(own.map(({ text }) => shorten(text, TEXT_CHARS)));
    return [places.join(", "), shortList(texts, MOST_TEXTS)] as const;
  });
  return Object.fromEntries(columns);
}

/**
 * They show at once that a row was left out, or that a heading or a total was sorted in: it stood at an end of the range
 * before, and may now stand anywhere.
 */
function rowsToCompare(xml: string, sheet: string, block: Block, ofBook: Texts) {
  // A row counts as filled by any cell that is not blank, in whatever column. Empty rows went to
  // the end and would otherwise be shown as the last.
  const filled = new Set<number>();
  scanSheet(xml, { cell: (cell) => !cell.isBlank && filled.add(cell.row) });
  // The keys of newRows are old numbers in the new order, so this list runs from the new first row
  // to the new last one.
  const after = [...block.newRows.keys()].filter((row) => filled.has(row));
  const before = [...after].sort((one, other) => one - other);
  // With one row both ends are the same, and the object built from them has one entry. Without
  // rows there is none.
  const endsOf = (rows: readonly number[]) => [...rows.slice(0, 1), ...rows.slice(-1)];
  // The lines next to the range stay, and show whether it began or ended one row off.
  const beside = [block.fromRow - 1, block.toRow + 1].filter((row) => filled.has(row));
  const texts = shownRows(xml, [...endsOf(after), ...endsOf(before), ...beside], ofBook);
  // The key is the new place, but the text is found under the old number, since xml is from before
  // the sort. With row 3 moved to row 6, the entry is A6 with the text of row 3.
  const shown = (rows: readonly number[]) =>
    Object.fromEntries(rows.map((row) => [shownPlace(sheet, block.newRows.get(row) ?? row), texts.get(row)]));
  return {
    firstAndLast: shown(endsOf(after)),
    formerFirstAndLast: shown(endsOf(before)),
    leftInPlace: shown(beside),
  };
}

/** Cells that share a formula would not do so in another order. */
function withOwnFormulas(xml: string): string {
  // All cells with a formula are handed over, not just the sharing ones, and those that share are
  // picked afterwards.
  const withFormula: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  const edits = withFormula.filter(isShared).map((cell): Edit => {
    // Searched from the cell's own content on, since an earlier cell may hold the same formula
    // element.
    const start = xml.indexOf(cell.formula, cell.contentStart);
    // The name of the element is kept with its prefix, if it has one. Its attributes are dropped,
    // as they are what tied the cell to the shared formula. After a fill of D3:D5 with SUM(B3:C3),
    // D4 gets SUM(B4:C4) of its own.
    const tag = /^<([^\s/>]+)/.exec(cell.formula)?.[1] ?? "f";
    const text = `<${tag}>${escapeXml(formulas.textOf(cell) ?? "")}</${tag}>`;
    return { start, end: start + cell.formula.length, text };
  });
  return edited(xml, edits);
}

function blockOf(xml: string, sorting: Sorting, texts: Texts) {
  const { shared } = texts;
  const { sheet, columns, rows, order, language } = sorting;
  const [[fromColumn, toColumn], [fromRow, end]] = [columns, rows];
  // The end starts at the first row and grows with each filled cell, so A3:E100 with its last
  // entry in row 7 becomes rows 3 to 7. Blank cells below that stay where they are.
  let [toRow, hasRowAbove] = [fromRow, false];
  const beside = new Set<number>();
  const cells = new Map<number, SheetCell[]>();
  scanSheet(xml, {
    cell: (cell) => {
      const { column, row } = cell;
      // The line right above is let through as well, to see whether the range has anything over it
      // that can be headings.
      if (cell.isBlank || row < fromRow - 1 || row > end) return;
      if (row < fromRow) {
        hasRowAbove = true;
        return;
      }
      if (column >= fromColumn && column <= toColumn) {
        toRow = Math.max(toRow, row);
        const ofColumn = cells.get(column) ?? [];
        cells.set(column, ofColumn);
        ofColumn.push(cell);
      } else if (column === fromColumn - 1 || column === toColumn + 1) beside.add(column);
    },
  });
  // Asked before the refusal below, so a wrong heading is reported first.
  const sortedBy = columnsNamed(xml, sorting, texts);
  if (beside.size)
    throw refusal(
      "PART_OF_TABLE",
      `Nothing was written. The same rows go on in column ${[...beside].map(columnLetters).join(" and ")}, which would stay as it is. Name all columns of the table.`,
    );
  // Empty rows between the filled ones are part of the order and need a new place too.
  const before = Array.from({ length: toRow - fromRow + 1 }, (_, index) => fromRow + index);
  // A formula may give an empty text.
  const textOf = (cell: SheetCell) => textOfCell(cell, xml, shared).trim();
  // Tells a row that lacks one entry from one that has none at all: "emptyFirst" brings only the
  // former to the top.
  const filled = new Set([...cells.values()].flat().map(({ row }) => row));
  const asText: TextCell[] = [];
  const comparisons = sortedBy.map((column, index) => {
    const ofColumn = cells.get(column) ?? [];
    // One that gives an empty text has its type.
    if (ofColumn.some((cell) => cell.formula && !cell.value && !attributeOf(cell, "t")))
      throw refusal(
        "NOT_COMPUTED",
        `Nothing was written. The formulas in column ${columnLetters(column)} have no results yet: run recalc.cjs on the file first.`,
      );
    // Asked once of the whole column, so that commas are not judged anew for each cell.
    const isAmongCommas = areWithComma(ofColumn.map(textOf));
    // Blank cells are not in the map, and their rows get NO_KEY below.
    const keys = new Map(ofColumn.map((cell) => [cell.row, keyIn(cell, textOf(cell), isAmongCommas)]));
    // Keys of figures have an empty text, so the language is told from words and errors alone.
    const words = [...keys.values()].map(({ text }) => text).join("");
    const inOrder = orderOfTexts(language ?? languageOf(words));
    const ownOrder = typeof order === "string" ? order : order[index];
    // Both "up" and "emptyFirst" sort upwards.
    const direction = ownOrder === "down" ? -1 : 1;
    const keyOf = (row: number) => {
      const key = keys.get(row) ?? NO_KEY;
      // Compared as the very object that keyIn returns, so a formula that gives an empty text
      // counts as empty too.
      return key === NO_KEY && ownOrder === "emptyFirst" && filled.has(row) ? FIRST_KEY : key;
    };
    for (const [row, { rank, text }] of keys) if (rank === RANKS.words) asText.push({ column, row, text });
    // The rank is compared outside the direction, which turns round only figures and texts.
    // Downwards, 60 against 70 gives -1 * (60 - 70) = 10, so 70 goes first, while "缺考" with rank 1
    // stays behind both.
    return (one: number, other: number) => {
      const [first, second] = [keyOf(one), keyOf(other)];
      return (
        first.rank - second.rank ||
        direction * (first.figure - second.figure || inOrder(first.text, second.text))
      );
    };
  });
  // The first column that tells two rows apart decides. If none does, they keep their order, as
  // the sort is stable.
  const after = [...before].sort((one, other) =>
    comparisons.reduce((found, compare) => found || compare(one, other), 0),
  );
  // From old row to new row, put in by new row. sheetSorted and rowsToCompare rely on that order.
  // The marks by total, downwards, give 5 to 3, 7 to 4, 4 to 5, 3 to 6 and 6 to 7.
  const newRows = new Map(after.map((row, index) => [row, fromRow + index]));
  // The name of the sheet is in lower case because shareOf compares names as they stand, and its
  // callers pass theirs in lower case too.
  const block: Block = { sheet: sheet.toLowerCase(), fromColumn, toColumn, fromRow, toRow, newRows };
  return {
    block,
    asText: asText.map((cell) => ({ ...cell, row: newRows.get(cell.row) ?? cell.row })),
    mayBeHeadings: !hasRowAbove || isWordsOverFigures([...cells.values()], fromRow, textOf),
  };
}

/** Whether a row has words where all below it have figures. Who was absent from one test has figures elsewhere. */
function isWordsOverFigures(
  columns: readonly (readonly SheetCell[])[],
  row: number,
  textOf: (cell: SheetCell) => string,
): boolean {
  const rankOf = (cell: SheetCell) => keyIn(cell, textOf(cell), true).rank;
  // A column counts if its topmost filled cell stands in the row in question. One that is empty
  // there says nothing about headings.
  const withWords = columns.filter(([first]) => first?.row === row && rankOf(first) !== RANKS.nothing);
  const isFigureOrEmpty = (cell: SheetCell) => [RANKS.figure, RANKS.nothing].includes(rankOf(cell));
  // A single figure in the row rules headings out: 张伟, 60, 9 is data. Otherwise one column with
  // words over figures is enough. The length is asked because "every" holds for an empty list, and
  // a word with nothing below proves nothing.
  return (
    !withWords.some(([first]) => first && isFigureOrEmpty(first)) &&
    withWords.some((column) => column.length > 1 && column.slice(1).every(isFigureOrEmpty))
  );
}

/** By their headings, which stand in the lines right above the rows, or by their letters. */
function columnsNamed(xml: string, sorting: Sorting, texts: Texts): number[] {
  const { shared } = texts;
  const { columns, rows, sortBy, order } = sorting;
  const named = typeof sortBy === "string" ? [sortBy] : sortBy;
  if (typeof order !== "string" && order.length !== named.length)
    throw refusal(
      "INVALID_INPUT",
      'Nothing was written. "order" is one word for all columns, or a list with one for each in "sortBy".',
    );
  // Row by row, the texts of each column. The first row of the range is gathered too, so that a
  // refusal can tell that the heading stands there.
  const lines = new Map<number, Map<number, string>>();
  const ofSeveral = new Set<string>();
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank || cell.row > rows[0]) return;
      const line = lines.get(cell.row) ?? new Map<number, string>();
      lines.set(cell.row, line.set(cell.column, plain(textOfCell(cell, xml, shared))));
    },
    other: (kind, element) => {
      const [area] = kind === "mergeCell" ? areasIn(attributeOf(element, "ref") ?? "", "") : [];
      // A title over several columns names none of them alone, so it is left out of the search.
      // One merged downwards over a single column stays a heading.
      if (area && area.toColumn > area.fromColumn) ofSeveral.add(cellName(area.fromColumn, area.fromRow));
    },
  });
  const isWithin = (column: number) => column >= columns[0] && column <= columns[1];
  const withHeading = (heading: string, row: number) =>
    [...(lines.get(row) ?? [])].flatMap(([column, text]) =>
      text === heading && isWithin(column) && !ofSeveral.has(cellName(column, row)) ? column : [],
    );
  // A heading goes before a letter: a column headed "C" is meant by "C" even if it is another one.
  // Two equal headings in a line end the search, so that none further up is taken instead.
  return named.map((one) => {
    const heading = plain(one);
    for (let row = rows[0] - 1; lines.has(row); row -= 1) {
      const [column, another] = withHeading(heading, row);
      if (column && !another) return column;
      if (another) break;
    }
    // 0 stands for no letter. Columns count from 1, so isWithin turns it down, as it does a letter
    // outside the range.
    const letter = /^[a-z]{1,3}$/i.test(heading) ? columnNumber(heading) : 0;
    if (isWithin(letter)) return letter;
    // Two lines are enough to show what the headings look like. If both are empty, the refusal
    // goes without them.
    const above = [rows[0] - 2, rows[0] - 1].filter((row) => lines.has(row));
    throw refusal(
      "NO_SUCH_HEADING",
      withHeading(heading, rows[0]).length
        ? `Nothing was written. The heading "${one}" stands in row ${rows[0]}, which would be sorted in with the others: begin the range below all lines of headings.`
        : `Nothing was written. No single column has the heading "${one}" above the range. Name it as it stands there, or by its letter.`,
      above.length ? { rowsAbove: Object.fromEntries(shownRows(xml, above, texts)) } : {},
    );
  });
}

/**
 * A line break within a heading counts as a space, so it can be named in one line.
 */
const plain = (heading: string) => heading.replace(/\s+/g, " ").trim();

/**
 * Lower ranks stand first, whatever the direction.
 */
const RANKS = { figure: 0, words: 1, error: 2, nothing: 3 };
const NO_KEY = { rank: RANKS.nothing, figure: 0, text: "" };
/**
 * Stands before the figures, for rows that lack the entry under "emptyFirst".
 */
const FIRST_KEY = { ...NO_KEY, rank: -1 };

/** Figures stand before words such as "absent" in both directions, and empty cells behind all. */
function keyIn(cell: SheetCell, written: string, isAmongCommas: boolean | undefined) {
  if (!written) return NO_KEY;
  // A cell without a type holds a number, which includes real dates.
  const type = attributeOf(cell, "t") ?? "n";
  if (type === "n") return { rank: RANKS.figure, figure: Number(written), text: "" };
  // A longer one is a code, of which a number would lose the last digits.
  const isPlain = /^[-+]?\d{1,15}(?:\.\d+)?$/.test(written);
  // Tried in turn: a written figure, then plain digits, then a day. A text that is none of these
  // gives null.
  const figure = figureIn(written, isAmongCommas) ?? (isPlain ? Number(written) : dayNumber(written));
  // Compared with null because 0 is a figure as well.
  if (figure !== null) return { rank: RANKS.figure, figure, text: "" };
  return { rank: type === "e" ? RANKS.error : RANKS.words, figure: 0, text: written };
}

/** As Excel counts the days of real dates, which may stand in the same column. */
function dayNumber(text: string): number | null {
  // What is no date gives null and is passed on as it is. "2026-05-03" gives 46145, the number a
  // real date has in its cell.
  const moment = momentIn(text);
  return moment && (Date.parse(moment.day) - DAY_0) / DAY_MS + moment.time;
}
/**
 * Excel counts a 29 February 1900 that did not exist. Starting from 30 December 1899 makes the
 * days from March 1900 on agree with it.
 */
const DAY_0 = Date.UTC(1899, 11, 30);

/** By letters that others lack. Without a language, Chinese names would stand by their strokes, and Persian ones as Arabic ones do. */
const LANGUAGES: readonly (readonly [language: string, letters: RegExp])[] = [
  ["ja", /[\p{sc=Hiragana}\p{sc=Katakana}]/u],
  ["zh", /\p{sc=Han}/u],
  ["ur", /[\u0679\u0688\u0691\u06ba\u06c1\u06d2]/],
  ["fa", /[\u067e\u0686\u0698\u06a9\u06af\u06cc]/],
];
/**
 * The first match wins, so the order of the list matters. Japanese has Chinese characters too and
 * is asked for before Chinese; Urdu shares letters with Persian and is asked for before it.
 */
const languageOf = (texts: string) => LANGUAGES.find(([, letters]) => letters.test(texts))?.[0] ?? "en";

/** What a place has to do with the rows: all of them, none, one, or some. */
function shareOf(block: Block, area: Area): "none" | "all" | "one" | "some" {
  const { sheet, fromColumn, toColumn, fromRow, toRow } = area;
  if (sheet !== block.sheet || toColumn < block.fromColumn || fromColumn > block.toColumn) return "none";
  if (toRow < block.fromRow || fromRow > block.toRow) return "none";
  // It is enough to cover the rows, be it in one column. With the block A3:E7, D$3:D$7 is "all",
  // $D4 is "one", and D3:D5 is "some", as is D4:H4, which goes beyond the columns. A block of a
  // single row is "all" to itself.
  if (fromRow <= block.fromRow && toRow >= block.toRow) return "all";
  const isWithin = fromColumn >= block.fromColumn && toColumn <= block.toColumn;
  return fromRow === toRow && isWithin ? "one" : "some";
}

/**
 * The two kinds that a new order can break. "all" holds the same rows afterwards, though in
 * another order.
 */
const isPartly = (block: Block, area: Area) => ["one", "some"].includes(shareOf(block, area));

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
      // Whether the formula itself goes along. Only then may it read a single row, and only the
      // one it stands in.
      const isMoving = sheet === sorted && shareOf(block, own) !== "none";
      const text = formulas.textOf(cell);
      // If the formula cannot be told, what is written in the cell is searched instead.
      const areas = areasIn(text ?? decodeXml(cell.formula.replace(/<[^>]*>/g, "")), own.sheet);
      const isOwnRow = (area: Area) => isMoving && area.fromRow === row && shareOf(block, area) === "one";
      // In row 4, RANK($D4,D$3:D$7) passes: $D4 is its own row and the other area is all of them.
      // A running sum that reads D3 from row 4 does not, since row 3 goes elsewhere. A moving
      // formula that cannot be told is refused as well.
      if ((isMoving && text === null) || areas.some((area) => isPartly(block, area) && !isOwnRow(area)))
        found.push(`${sheet}!${cellName(column, row)}`);
    }
  }
  // Names and charts stand in no row, so there is no own row to allow.
  const isReading = (text: string) => areasIn(decodeXml(text), "").some((area) => isPartly(block, area));
  // Names with this prefix are Excel's built-in ones, such as print areas, and are passed over.
  for (const [, head = "", text = ""] of (await workbook.text("xl/workbook.xml")).matchAll(NAMES))
    if (!head.includes("_xlnm.") && isReading(text)) found.push(/\sname="([^"]*)/.exec(head)?.[1] ?? "");
  if (found.length)
    throw refusal(
      "ROWS_NEEDED_IN_PLACE",
      "Nothing was written. These formulas or names read single rows of the range, or some of them, and would read others then. If one is a total within the range, leave its row out. Else let it find its row by a name (INDEX with MATCH), or put its present value there, sort, and then write the formula anew.",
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

/**
 * A table may be sorted if the range lies between its headings and its totals; a pivot table that
 * shares cells with the range is refused in each case. A table A2:E8 with a totals row allows
 * A3:E7, but neither A2:E7 nor A3:E8.
 */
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
      // A missing count reads as 0, which means no totals.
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

/**
 * Merged cells and links stand outside the cells and name their place in "ref", so they have to be
 * moved apart from them.
 */
const PLACED = /(<(?:[\w.-]+:)?(mergeCell|hyperlink)\b[^>]*?\sref=")([^"]+)/g;
const RULED =
  /<(?:[\w.-]+:)?(?:conditionalFormatting|dataValidation)\b[^>]*?\ssqref="([^"]+)|<(?:[\w.-]+:)?sqref>([^<]+)/g;
/**
 * Sparklines also name their cells in sqref elements, and would be taken for rules.
 */
const SPARKLINES = /<((?:[\w.-]+:)?sparklineGroups)\b.*?<\/\1>/gs;

/**
 * Puts the sheet together anew: the rows of the block are written in their new order and the other
 * rows are copied. What stands before and after the cells is checked for rules and merged cells,
 * and single-row places in it are moved.
 */
function sheetSorted(xml: string, sheet: string, block: Block): string {
  const rows = new Map<number, SheetElement>();
  const cells = new Map<number, SheetCell[]>();
  // Without any sheetData both stay at the end, and the whole text is treated as surroundings.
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
  // Lends the name of its element, prefix included, to rows that the file did not write out.
  const [any] = rows.values();
  // Turned round, from new row to old. It runs from the top down, as rows have to be written.
  const oldRows = new Map([...block.newRows].map(([old, row]) => [row, old]));
  const written = [...oldRows].map(([row, old]) => {
    const element = rows.get(old);
    const tag = element?.tag ?? any?.tag ?? "row";
    // The attributes come from the old row, which is how its height goes along. The number is
    // written anew, spans may no longer fit the cells, and the slash of an empty element would
    // close the row too early.
    const head = (element?.head ?? "")
      .replace(/\s(?:r|spans)=(?:"[^"]*"|'[^']*')/g, "")
      .replace(/\/\s*$/, "");
    // Cells beside the block belong to the place and not to the moving row, so they are taken from
    // the row that stands there now.
    const staying = (cells.get(row) ?? []).filter((cell) => !isMoving(cell));
    const ofRow = [...staying, ...(cells.get(old) ?? []).filter(isMoving)];
    // The two groups may interleave, and cells have to stand in a row by column.
    const texts = ofRow
      .sort((one, other) => one.column - other.column)
      .map((cell) => (isMoving(cell) ? cellOnRow(xml, cell, row, block) : xml.slice(cell.start, cell.end)));
    return `<${tag} r="${row}"${head}>${texts.join("")}</${tag}>`;
  });
  const ends = [...rows.values()];
  const [start, end] = [ends[0]?.start ?? to, ends.at(-1)?.end ?? to];
  const around = (text: string) => {
    // Checked here because a rule is not rewritten: it has to hold for the same columns in each
    // row or the sort is refused.
    for (const [, inHead, inBody] of text.replace(SPARKLINES, "").matchAll(RULED))
      refusePartlyRuled(inHead ?? inBody ?? "", sheet, block);
    return text.replace(PLACED, (_, head: string, kind: string, place: string) => {
      const [area] = areasIn(place, block.sheet);
      const share = area ? shareOf(block, area) : "none";
      // A cell merged down over all rows cannot be sorted either, unless there is just one. A link
      // over all of them stays as it is.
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
  // Describes a row by the columns the rule covers in it. They are put in order, so that the order
  // of the areas does not matter.
  const columnsIn = (row: number) =>
    areas
      .filter((area) => row >= area.fromRow && row <= area.toRow && shareOf(block, area) !== "none")
      .map(({ fromColumn, toColumn }) => `${fromColumn}:${toColumn}`)
      .sort()
      .join();
  // Each row has to give the same description. A rule for D4 gives "4:4" in row 4 and nothing in
  // the others, which makes two. One for "D3:D5 D6:D7" gives "4:4" in each and passes.
  if (new Set([...block.newRows.keys()].map(columnsIn)).size > 1)
    throw refusal(
      "RULED_IN_PART",
      `Nothing was written. A conditional format or a validation holds for ${sheet}!${places} only, which is a part of the rows, and would hold for others then. Ask the user whether it is to hold for all.`,
    );
}

/**
 * Writes a cell with its new address. Its other attributes, the style among them, and its stored
 * value are kept, so results are the old ones until the file is recalculated.
 */
function cellOnRow(xml: string, cell: SheetCell, row: number, block: Block): string {
  const { tag, start, end, contentStart, column, formula } = cell;
  const head = xml.slice(start + tag.length + 1, contentStart).replace(/\sr=["'][^"']*["']/, "");
  const content = xml.slice(contentStart, end);
  const moved = formula.replace(
    /(>)([^<]+)/,
    (_, before: string, text: string) => before + escapeXml(formulaMoved(decodeXml(text), block)),
  );
  // The replacement is a function because a dollar sign in a plain string can have a meaning of
  // its own there, and formulas are full of them.
  return `<${tag} r="${cellName(column, row)}"${head}${formula ? content.replace(formula, () => moved) : content}`;
}

/** Single rows that it reads are its own. */
const formulaMoved = (text: string, block: Block, own = block.sheet) =>
  text.replace(TOKENS, (token, sheet?: string, cells?: string) => {
    // A token without a sheet name is looked up on the sheet that was handed in: the block's for
    // its formulas, the link's own for links.
    const [area] = areasIn(token, own.toLowerCase());
    // Functions, texts and areas of several rows come back as they were written.
    if (!cells || !area || shareOf(block, area) !== "one") return token;
    return (sheet ? `${sheet}!` : "") + placeAfter(cells, block);
  });

/**
 * Changes each number that is a moved row and leaves column letters and dollar signs: with row 4
 * moved to 5, $B4:C4 becomes $B5:C5. It must get the place without the sheet name, whose digits
 * would be changed too.
 */
const placeAfter = (place: string, { newRows }: Block) =>
  place.replace(/\d+/g, (row) => String(newRows.get(Number(row)) ?? row));

const DRAWN_NOTE = /<((?:[\w.-]+:)?shape)\b.*?<\/\1>/gs;
const ANCHOR = /<((?:[\w.-]+:)?(?:twoCell|oneCell)Anchor)\b.*?<\/\1>/gs;

/** Remarks, and the pictures that begin in a cell. Charts stay where they are. */
function withThingsMoved(xml: string, block: Block): string {
  // How many rows down a thing goes, negative for up. Outside the columns of the block it is 0, as
  // for a place that numberIn did not find.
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
      // Row 3 and column 1 mean B4. If that row moves to 5, the distance is 1 and the shape gets
      // row 4.
      const by = distance(numberIn(shape, "Column"), numberIn(shape, "Row"));
      // The box has to move with its cell. Its anchor lists column, offset, row and offset for the
      // upper corner and then for the lower one, so the rows are at index 2 and 6.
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
      // The first column and row in an anchor are those of its upper left corner, and they decide
      // to which row the picture belongs.
      const by = isPicture ? distance(numberIn(anchor, "col"), numberIn(anchor, "row")) : 0;
      // Both corners move by the same distance, so the picture spans as many rows as before.
      return further(anchor, /(<(?:[\w.-]+:)?row>\s*)(\d+)/g, by);
    });
}
