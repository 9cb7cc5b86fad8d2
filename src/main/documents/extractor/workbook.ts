/*
 * Turns a spreadsheet into text with notes, or into a short listing of its sheets and their
 * headings. Both ways first gather what the whole workbook shares, such as texts and styles, then
 * stream the rows of each sheet. A row becomes an array of texts in which index 0 is column A,
 * while places and hidden columns are counted from 1. Formulas are gathered anew for each sheet,
 * but the unclear numbers are shared by all, so notes on the whole workbook are put together last.
 */
import { localDay } from "../../../shared/calendar/index.ts";
import type { FileContents, SheetContents } from "../../../shared/channels/index.ts";
import { columnLetters } from "../../../shared/sheet-cells/index.ts";
import { asTyped, type UnclearNumbers } from "../../../shared/text-direction/index.ts";
import { cutWithMark, decodePercents, numberAsCode, oneLine } from "../../../shared/values/index.ts";
import { type Comment, commentList, type Noted } from "./comments.ts";
import { advice, joinParts, ourWords, sheetTable, titledPart } from "./markdown.ts";
import type { OfficePackage } from "./office-package.ts";
import { textIn } from "./office-text.ts";
import { type Reading, rangesText, readEachPart } from "./reading.ts";
import { cellWithNumbersAsSeen, unclearNumbersNote } from "./seen-numbers.ts";
import { dateFormatKind, serialDateText } from "./serial-dates.ts";
import { hasResult, SheetFormulas } from "./sheet-formulas.ts";
import { columnOf, readStyles, SheetLook, type Styles } from "./sheet-look.ts";
import { HEAD_ROWS, headIn } from "./table-head.ts";
import { type EntryKind, typedByHand } from "./typed-by-hand.ts";
import { attribute, child, relationId, type XmlElement } from "./xml.ts";

/** In characters: a sheet may have gaps throughout. */
const MAX_ROWS_NOTE = 2000;

/** What a cell needs of its workbook to give its value. */
interface CellContext {
  /**
   * A cell of type "s" holds an index into this list, so an item without words must keep its place
   * too.
   */
  readonly sharedStrings: readonly string[];
  /**
   * One map for the whole workbook, handed along wherever the text of a cell or note is read. Its
   * note can be written only when the sheets are done.
   */
  readonly unclear: UnclearNumbers;
  /** By the number of a cell style. */
  readonly formats: readonly { dateKind: ReturnType<typeof dateFormatKind>; formatCode?: string }[];
  /**
   * Days then count from 1904 instead of 1900, which puts the same stored number 1462 days later.
   */
  readonly countsFrom1904: boolean;
  readonly styles: Styles;
  readonly calculation: XmlElement | undefined;
  /** The names of other workbooks, in the order of the numbers by which formulas name them. */
  readonly linked: readonly string[];
}

/**
 * The sheets are read first and the notes on the whole workbook stand before them in the text,
 * because reading the sheets is what gathers these notes.
 */
export async function readWorkbook(
  office: OfficePackage,
  workbook: string,
  isConverted: boolean,
): Promise<Reading> {
  const context = await cellContext(office, workbook);
  const relations = await office.relations(workbook);
  const people = await office.relatedElements(workbook, "person", "person");
  const sheets = await office.elements(workbook, "sheet");
  // An empty name where the sheet has no matching relation.
  const partOf = (sheet: XmlElement) => relations.find(({ id }) => id === relationId(sheet))?.part ?? "";
  /** Undefined until one sheet has told, or all have been looked through. */
  let isCalculated: boolean | undefined;
  // Goes through the sheets only if a sheet asks and none has told yet. Once a row shows a result,
  // no other row is tested and no further sheet is opened. The answer is kept, so the search isn't
  // repeated for the next sheet.
  const isAnyCalculated = async () => {
    if (isCalculated !== undefined) return isCalculated;
    let hasResults = false;
    for (const sheet of sheets)
      if (!hasResults)
        await office.eachElement(partOf(sheet), "row", ({ children }) => {
          hasResults ||= children.some(hasResult);
        });
    isCalculated = hasResults;
    return hasResults;
  };
  const fromNow: string[] = [];
  const readSheet = async (sheet: XmlElement) => {
    // `rows`, `places` and `kinds` grow together: the same index means the same row in each. The
    // index isn't the row number, since a file may leave rows out; that number is in `places`.
    const rows: string[][] = [];
    const places: number[] = [];
    const kinds: EntryKind[][] = [];
    const hidden = new Set<number>();
    const hiddenColumns: XmlElement[] = [];
    const margins: string[] = [];
    const look = new SheetLook(context.styles);
    const formulas = new SheetFormulas(context.calculation, context.linked);
    const part = partOf(sheet);
    await office.eachElement(part, ["headerFooter", ...SheetLook.elements], (element) => {
      if (element.name === "headerFooter") {
        margins.push(...element.children.map(({ text }) => marginText(text)));
        return;
      }
      const isHidden = isTrue(attribute(element, "hidden"));
      if (element.name !== "row") {
        look.add(element);
        // The element is kept rather than a number, as one element may cover a range of columns.
        if (isHidden) hiddenColumns.push(element);
        return;
      }
      // A row may come without its number and then follows the one before: after row 7 it is 8,
      // and at the start of a sheet 1.
      const place = Number(attribute(element, "r")) || (places.at(-1) ?? 0) + 1;
      // Also hands each cell to `formulas`, so what they tell is complete only after the last row.
      const cells = cellsOf(element, place, formulas, context);
      places.push(place);
      rows.push(cells);
      kinds.push(kindsOf(element, context));
      look.addRow(element, place, cells);
      if (isHidden) hidden.add(place);
    });
    // A sheet with results of its own answers for the whole workbook and spares the search.
    // Otherwise the search is handed over as a function, so it runs only if it is called for.
    if (formulas.isCalculated) isCalculated = true;
    else await formulas.showUnsolved(isAnyCalculated);
    if (formulas.fromNow) fromNow.push(`${attribute(sheet, "name")}: ${formulas.fromNow}`);
    const comments = commentList("### Comments", await commentsOf(office, part, people, context.unclear));
    const entries = places.map((number, index) => {
      const [cells = [], ofRow = []] = [rows[index], kinds[index]];
      return { number, cells, kinds: ofRow };
    });
    // Rows without any words count neither as hidden nor for the notes on numbers, though the
    // table still gets them.
    const filledRows = entries.filter(({ cells }) => cells.some((cell) => cell?.trim()));
    const filled = filledRows.map(({ number }) => number);
    // Made before the parts are joined, because the look of the sheet is told with regard to the
    // length of the table.
    const table = sheetTable(rows, places, attribute(sheet, "name"), formulas.of);
    return joinParts([
      // A long table may be cut off, with what stands below it.
      cutNumbersNote(filledRows),
      ...typedByHand(filledRows),
      formulas.tell(),
      table,
      hiddenNote(
        attribute(sheet, "state"),
        filled.filter((row) => hidden.has(row)),
        filledColumns(rows).filter((column) => hiddenColumns.some((range) => isWithin(range, column))),
      ),
      ...look.tell(table.length),
      titledPart(
        "### Headers and footers",
        [...new Set(margins)].filter((text) => /\p{L}/u.test(text)),
      ),
      comments,
    ]);
  };
  const names = sheets.map((sheet) => [`Sheet: ${attribute(sheet, "name")}`, sheet] as const);
  const read = await readEachPart(names, readSheet);
  // LibreOffice works them out anew as it converts a file, and keeps the day of its last saving.
  const oldDays = isConverted || !fromNow.length ? "" : await oldDaysNote(office, fromNow);
  // Must come after the sheets: `fromNow` and the unclear numbers are filled while these are read.
  return { ...read, text: joinParts([oldDays, unclearNumbersNote(context.unclear), read.text]) };
}

/** Ages, days overdue and days left are stored as they were, and would be taken for today's. */
async function oldDaysNote(office: OfficePackage, places: readonly string[]): Promise<string> {
  const [saved] = await office.elements(await office.related("", "core-properties"), "modified");
  // Without a readable date this is NaN and `day` stays empty. That never equals today, so the
  // note is still given, saying that the day may not be today.
  const time = Date.parse(saved?.text ?? "");
  const day = Number.isNaN(time) ? "" : localDay(new Date(time));
  if (day === localDay()) return "";
  return advice(
    `[Some results count from the day on which the workbook was last saved, ${day ? `${day}, not from today` : "which may not be today"}: ${places.join("; ")}; and all that build on these, on any sheet. For today's, run \`recalc.cjs\` of the skill \`tovix-xlsx\` on a copy, and read that.]`,
  );
}

const MAX_HEADING = 40;

/** Each sheet with what its columns are called, and how many rows stand below that. */
export async function workbookContents(
  office: OfficePackage,
  workbook: string,
): Promise<Pick<FileContents, "sheets" | "hiddenRows"> & Noted> {
  const context = await cellContext(office, workbook);
  const relations = await office.relations(workbook);
  const people = await office.relatedElements(workbook, "person", "person");
  const sheets: SheetContents[] = [];
  const comments: Comment[] = [];
  const words: string[] = [];
  let hiddenRows = 0;
  for (const sheet of await office.elements(workbook, "sheet")) {
    // Only the first filled rows are kept to find the headings. The others are just counted, so a
    // long sheet needn't be held.
    const first: string[][] = [];
    const hidden: XmlElement[] = [];
    let [count, last] = [0, 0];
    const formulas = new SheetFormulas(context.calculation, context.linked);
    const part = relations.find(({ id }) => id === relationId(sheet))?.part ?? "";
    await office.eachElement(part, ["col", "row"], (element) => {
      if (element.name === "col") {
        if (isTrue(attribute(element, "hidden"))) hidden.push(element);
        return;
      }
      // Moves on before empty rows are left out. Otherwise a later row without a number of its own
      // would get too low a place.
      last = Number(attribute(element, "r")) || last + 1;
      const cells = cellsOf(element, last, formulas, context);
      if (!cells.some((cell) => cell?.trim())) return;
      count += 1;
      // Of all the cells, only those with an @ are passed on as words.
      words.push(...cells.filter((cell) => cell?.includes("@")));
      // Counts over all sheets, and only rows that hold something.
      if (isTrue(attribute(element, "hidden"))) hiddenRows += 1;
      if (first.length < HEAD_ROWS) first.push(cells);
    });
    comments.push(...(await commentsOf(office, part, people, context.unclear)));
    const isHidden = (column: number) => hidden.some((range) => isWithin(range, column));
    sheets.push({
      ...{ name: attribute(sheet, "name"), ...belowHead(first, count, isHidden) },
      ...(/hidden/i.test(attribute(sheet, "state")) && { isHidden: true }),
    });
  }
  // Drops sheets without a single heading, such as empty ones. Their comments stay in the result.
  return {
    ...{ sheets: sheets.filter(({ columns }) => columns.length > 0), comments, words },
    ...(hiddenRows > 0 && { hiddenRows }),
  };
}

/** Of a table with `count` rows, from the first ones that hold anything. */
export function belowHead(
  first: readonly (readonly (string | undefined)[])[],
  count: number,
  isHidden = (_column: number) => false,
): Pick<SheetContents, "rows" | "columns"> {
  const head = headIn(first);
  // Empty headings are left out, but `index` still counts them, so `index + 1` is the real column
  // that the hidden ranges are compared with.
  const columns = (first[head] ?? []).flatMap((cell, index) =>
    cell?.trim()
      ? [{ name: cutWithMark(oneLine(cell), MAX_HEADING), ...(isHidden(index + 1) && { isHidden: true }) }]
      : [],
  );
  // `head` counts from 0, and rows above the headings are no data either: 12 filled rows with the
  // headings in the second, so `head` 1, leave 10.
  return { rows: count - head - 1, columns };
}

/**
 * Both ends belong to the range: min 3 and max 5 cover C, D and E.
 */
const isWithin = (range: XmlElement, column: number) =>
  Number(attribute(range, "min")) <= column && column <= Number(attribute(range, "max"));

/** What is printed above and below each page, without its fonts and places, and without what Excel puts in itself. */
const marginText = (written: string): string =>
  written
    .replace(/&(?:"[^"]*"|K(?:[\dA-F]{6}|\d\d[+-]\d{3})|\d+|([^"K\d]))/gi, (_, code?: string) =>
      code === "&" ? "&" : /[LCR]/i.test(code ?? "") ? " " : "",
    )
    .replace(/\s+/g, " ")
    .trim();

/**
 * Who adds up what the screen shows, as under a filter, gets another sum than the sheet. And a hidden column may hold what
 * no customer should see.
 */
function hiddenNote(state: string, rows: readonly number[], columns: readonly number[]): string {
  // Matches "veryHidden" as well as "hidden". Rows and columns needn't be told then, as nothing of
  // the sheet is shown.
  if (/hidden/i.test(state)) return ourWords("[Hidden from the user: this sheet.]");
  const parts = [
    rows.length ? `rows ${someOf(rows)}` : "",
    columns.length ? `columns ${columns.map(columnLetters).join(", ")}` : "",
  ].filter(Boolean);
  return parts.length ? ourWords(`[Hidden from the user: ${parts.join("; ")}.]`) : "";
}

/** More than 15 digits, with zeros in place of the others. A number that is round anyway, as in a budget, has lost none. */
const CUT_NUMBER = /^-?[1-9]\d{11}(?!000)\d{3}0+$/;
/**
 * So many places are named and the others counted: 23 give 20 places "and 3 more".
 */
const MAX_CUT_NUMBERS = 20;

/** One of them may stand among texts that have all their digits, and looks as whole as these. */
function cutNumbersNote(
  rows: readonly {
    readonly number: number;
    readonly cells: readonly string[];
    readonly kinds: readonly EntryKind[];
  }[],
): string {
  // Only figures are looked at, since a number stored as text keeps its digits. Spaces and
  // hyphens, which a format may add, are taken out first. 1234567890123450 is told: 16 digits,
  // with 345 before the last zero. 5000000000000000 isn't, as its 13th to 15th digits are zeros
  // too.
  const places = rows.flatMap(({ number, cells, kinds }) =>
    cells.flatMap((cell, column) =>
      kinds[column] === "figure" && cell.length > 15 && CUT_NUMBER.test(cell.replace(/[ -]/g, ""))
        ? `${columnLetters(column + 1)}${number}`
        : [],
    ),
  );
  if (!places.length) return "";
  const more = places.length - MAX_CUT_NUMBERS;
  return ourWords(
    `[Excel keeps 15 digits of a number, and these are longer: ${places.slice(0, MAX_CUT_NUMBERS).join(", ")}${more > 0 ? ` and ${more} more` : ""}. The zeros at their end stand in place of the real digits. Where one names something, such as a person, a card or an order, it is wrong as it stands here, and the workbook no longer has the right one: pass it on nowhere, look for it elsewhere or ask the user, and tell them which it is.]`,
  );
}

/** From 1. */
function filledColumns(rows: readonly (readonly string[])[]): number[] {
  const columns = new Set<number>();
  // `forEach` passes over the holes of a row, so `trim` doesn't meet undefined.
  for (const row of rows)
    row.forEach((cell, index) => {
      if (cell.trim()) columns.add(index + 1);
    });
  // Without the comparison, numbers would be sorted as text, with 10 before 2.
  return [...columns].sort((one, other) => one - other);
}

function someOf(rows: readonly number[]): string {
  const all = rangesText(rows);
  // Cuts at the last comma within the limit, so that no range is broken in the middle: "120-135"
  // can't end up as "120-1".
  return all.length > MAX_ROWS_NOTE
    ? `${all.slice(0, all.lastIndexOf(",", MAX_ROWS_NOTE))} and further ones`
    : all;
}

/**
 * The two ways in which XML writes a true value. Anything else, also a missing attribute, counts
 * as false.
 */
const isTrue = (written: string) => ["1", "true"].includes(written);

/** A thread is also saved as a plain note of its cell, for older programs. */
async function commentsOf(
  office: OfficePackage,
  sheet: string,
  people: readonly XmlElement[],
  unclear: UnclearNumbers,
): Promise<Comment[]> {
  const nameOf = (id: string) =>
    attribute(
      people.find((person) => attribute(person, "id") === id),
      "displayName",
    );
  const threads = (await office.relatedElements(sheet, "threadedComment", "threadedComment")).map(
    (comment) => ({
      author: nameOf(attribute(comment, "personId")),
      date: attribute(comment, "dT"),
      anchor: attribute(comment, "ref"),
      text: child(comment, "text")?.text ?? "",
    }),
  );
  const threadedCells = new Set(threads.map(({ anchor }) => anchor));
  // Notes name their author by the place in this list, so its order must stay.
  const authors = await office.relatedElements(sheet, "comments", "author");
  const notes = (await office.relatedElements(sheet, "comments", "comment")).map((note) => ({
    author: authors[Number(attribute(note, "authorId"))]?.text,
    anchor: attribute(note, "ref"),
    text: cellText(note, unclear),
  }));
  // A note is dropped if its cell has a thread, or the same words would be told twice.
  return [...threads, ...notes.filter(({ anchor }) => !threadedCells.has(anchor))];
}

async function cellContext(office: OfficePackage, workbook: string): Promise<CellContext> {
  const sharedStrings: string[] = [];
  const unclear: UnclearNumbers = new Map();
  await office.eachElement(await office.related(workbook, "sharedStrings"), "si", (item) =>
    sharedStrings.push(cellText(item, unclear)),
  );
  const [styles] = await office.elements(await office.related(workbook, "styles"), "styleSheet");
  // An empty list where the workbook has no styles or lacks this group of them.
  const listed = (name: string) => (styles && child(styles, name)?.children) ?? [];
  // Holds just the formats that the workbook defines itself. Built-in ones have a number but no
  // code here, so the kind of date must also be told from the number alone.
  const formatCodes = new Map(
    listed("numFmts").map((format) => [attribute(format, "numFmtId"), attribute(format, "formatCode")]),
  );
  const [settings] = await office.elements(workbook, "workbookPr");
  const [calculation] = await office.elements(workbook, "calcPr");
  return {
    ...{ sharedStrings, unclear },
    formats: listed("cellXfs")
      .map((style) => attribute(style, "numFmtId"))
      .map((id) => ({
        dateKind: dateFormatKind(Number(id), formatCodes.get(id)),
        formatCode: formatCodes.get(id),
      })),
    countsFrom1904: isTrue(attribute(settings, "date1904")),
    styles: await readStyles(office, workbook, styles),
    calculation,
    linked: await linkedWorkbooks(office, workbook),
  };
}

/**
 * Formulas name another workbook by its place, as in [1], so a link whose file isn't found still
 * takes up an entry.
 */
async function linkedWorkbooks(office: OfficePackage, workbook: string): Promise<string[]> {
  const links = await office.elements(workbook, "externalReference");
  const relations = links.length ? await office.relations(workbook) : [];
  return Promise.all(
    links.map(async (link) => {
      const part = relations.find(({ id }) => id === relationId(link))?.part ?? "";
      const [file] = await office.relations(part);
      // Decoded before the folders are cut off, so that an encoded separator is cut as well:
      // "Plans/Budget%20A.xlsx" becomes "Budget A.xlsx".
      return decodePercents(file?.part ?? "").replace(/^.*[\\/]/, "");
    }),
  );
}

/** Excel writes characters that XML cannot hold as `_x000D_`. */
function cellText(item: XmlElement, unclear: UnclearNumbers): string {
  // One pass is enough and must not be repeated: text that really reads "_x000D_" is stored as
  // "_x005F_x000D_", and the first code gives back just the underscore.
  const stored = textIn(item).replace(/_x([\dA-F]{4})_/g, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
  return asTyped(cellWithNumbersAsSeen(stored, unclear));
}

/** Empty cells are left as holes: a row that is only styled up to the last column stays short. */
function cellsOf(row: XmlElement, place: number, formulas: SheetFormulas, context: CellContext): string[] {
  const cells: string[] = [];
  let column = -1;
  for (const cell of row.children) {
    // A cell may lack its reference and then stands right after the one before. Cell C5 gives 2, a
    // next one without a reference 3.
    column = columnOf(cell.attributes.r ?? "") ?? column + 1;
    const value = cellValue(cell, context);
    if (value) cells[column] = value;
    // Called for cells without a value too, since a formula may have been saved without its
    // result.
    formulas.add(cell, cells, column, place);
  }
  return cells;
}

/**
 * Counts the columns just as `cellsOf` does, so that both arrays can be read with the same index.
 */
function kindsOf(row: XmlElement, { formats }: CellContext): EntryKind[] {
  const kinds: EntryKind[] = [];
  let column = -1;
  for (const { attributes, children } of row.children) {
    column = columnOf(attributes.r ?? "") ?? column + 1;
    const { t: type = "n", s: style = "0" } = attributes;
    // Stands after the column has moved on, or a cell left out here would shift those behind it.
    // Truth values, errors and cells with only a style get no kind.
    if (!children.length || type === "b" || type === "e") continue;
    kinds[column] = type !== "n" ? "text" : formats[Number(style)]?.dateKind ? "day" : "figure";
  }
  return kinds;
}

/** Of a formula, the value that was saved with it. */
function cellValue(
  cell: XmlElement,
  { sharedStrings, unclear, formats, countsFrom1904 }: CellContext,
): string {
  // A cell without a type is a number, and one without a style has the first.
  const { t: type = "n", s: style = "0" } = cell.attributes;
  // Such a cell has its text inside itself and no `v`, so the check below would take it for empty.
  if (type === "inlineStr") return cellText(cell, unclear);
  const stored = child(cell, "v")?.text ?? "";
  // Must come before the conversion, as `Number("")` is 0 and an empty cell would show a zero.
  if (stored === "") return "";
  if (type === "s") return sharedStrings[Number(stored)] ?? "";
  if (type === "b") return stored === "1" ? "TRUE" : "FALSE";
  const number = Number(stored);
  // Results of formulas that are text, and errors, stay as they were stored.
  if (type !== "n" || !Number.isFinite(number)) return stored;
  const { dateKind, formatCode } = formats[Number(style)] ?? {};
  const shown = dateKind
    ? serialDateText(number, dateKind, countsFrom1904)
    : numberAsCode(number, formatCode);
  // Where the format gives no text, a long whole number is taken as stored, because a JavaScript
  // number can't hold all its digits: 12345678901234567 would come out as 12345678901234600.
  return shown || (LONG_WHOLE_NUMBER.test(stored) ? stored : withoutNoise(number));
}

/** An order's, which other programs than Excel store with all its digits. */
const LONG_WHOLE_NUMBER = /^-?\d{16,}$/;

/** Excel keeps 15 digits. After a subtraction their end is noise too: 87.6499999999996 is 87.65. */
function withoutNoise(number: number): string {
  // The way through `Number` and back drops zeros at the end, so the lengths show how much the
  // last three digits matter.
  const [full = "", short = ""] = [15, 12].map((digits) => String(Number(number.toPrecision(digits))));
  // The shorter form wins only if it saves more than the three digits cut. 87.6499999999996 has 16
  // characters and 87.65 has 5, so 87.65 is taken. 3.14159265358979 against 3.14159265359 is 16 to
  // 13, so the full one stays.
  return short.length < full.length - 3 ? short : full;
}
