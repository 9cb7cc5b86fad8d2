import path from "node:path";
import ExcelJS from "exceljs";
import * as z from "zod";
import {
  asChartLine,
  directionOf,
  directionOfColumn,
  directionWithin,
  hasReversedWord,
  isReadFromRight,
  partsInOrder,
  turnsNumbers,
  withNumbersInOrder,
} from "../../../shared/text-direction/index.ts";
import type { Environment } from "../../base/index.ts";
import { convertWithLibreOffice, DRAFT_LIMIT_MS } from "../libre-office.ts";
import { accentSchema, CJK_FONT, COLOURS, hasChinese, LATIN_FONT, textWidth } from "../look.ts";
import { officeCommand, readJson, writeMade } from "../office-call.ts";
import { OfficePackage } from "../office-package.ts";
import { PAPERS, paperSchema, SHEET_PAPERS, sheetPaperFor, sidesOfSheet, usualPaper } from "../paper.ts";
import { namesOfCurrency } from "../templates/names-of-currencies.ts";
import { numbersWithBlanks, rangesThatFall } from "../templates/numbers-turned.ts";
import { isRoundedIn, NUMBER_FORMATS } from "./cell-styles.ts";
import { areWithComma, figureIn, isUnclear, wholeFigureIn } from "./figures-as-text.ts";
import { MIN_ROWS_TO_FILTER } from "./filters.ts";
import {
  areTooWide,
  legibleWidths,
  type Need,
  smallLetters,
  widthsForLargeLetters,
  withNamesWhole,
} from "./legible-widths.ts";
import { listedCells } from "./listed-cells.ts";
import { scaleToFillPage, WALL_MARGIN_INCHES, WITH_OTHER_LETTERS } from "./page-width.ts";
import { writeRoomToSign } from "./room-to-sign.ts";
import {
  BESIDE_HEADING,
  columnWidth,
  drawnWidth,
  HEADING_ROOM,
  LARGE_LETTERS,
  LETTERS,
  LINE_HEIGHT,
  linesIn,
  linesOfHeading,
  NARROW_COLUMN,
  PART_OF_LINE,
  POINTS_PER_CHARACTER,
  roomyWidth,
  rowHeight,
  sizeInBold,
  type WidthOf,
  widthForHeading,
  widthForLines,
  widthForWords,
  widthWithUnit,
} from "./row-heights.ts";
import { formulasCounted, nameIn } from "./rows-of-totals.ts";
import { rangesOf } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet, sheetParts } from "./sheet-text.ts";
import { streamed } from "./streamed-workbook.ts";
import {
  asRemark,
  asRemarkFromRight,
  isNameWithAmount,
  isToReadFromLeft,
  numbersTurned,
  refuseNumbersTurned,
} from "./texts-of-cells.ts";
import {
  DAY_MS,
  datesTooEarly,
  dayIn,
  FIRST_DAY,
  longestDay,
  longestTime,
  momentIn,
  showsDays,
  showsTime,
  timeNumber,
} from "./times.ts";

/** For a formula, whose result is not known yet. */
const FIGURE_WIDTH = 13;
/** What a formula may give later, where its whole row is still 0, as in the table of a new year. */
const RESULT_TO_COME = 100_000;
const BESIDE_FIGURE = 2;
/** More, so that the figures of the last column don't touch the edge of their table. */
const AT_EDGE = 1;
/** In characters, of a text at the beginning of its cell. */
const SET_BACK = 1;
const NEARLY_WHITE = { argb: "FFFFFFFE" };
/** A filter's button may stand beside the heading of a column that counts the rows. */
const BESIDE_COUNT = 3;
const PORTRAIT_WIDTH = 110;
/** For a signature. Where there are many columns to fill in, they are for ticks. */
const HAND_WIDTH = 18;
/** Where a page has no room for columns of that width, nobody writes a telephone number into them. */
const LEAST_HAND_WIDTH = 15;
const MOST_FOR_HANDS = 2 * HAND_WIDTH;
/** For what somebody has said. */
const NOTE_WIDTH = 24;
/** On paper, in characters of the usual size, for each column to write in, before letters grow: about 6.5 cm. */
const ENOUGH_FOR_HANDS = 34;
/** The same for a single one, such as for remarks: the list beside it is there to be read. */
const ENOUGH_FOR_REMARKS = 27;
/** For all of them together, where they are more than two. */
const ENOUGH_FOR_ALL_HANDS = 90;
/** For a figure by hand, beside columns for words. */
const MARK_WIDTH = 12;
/** Of the widest box in a row, as a share of its width. Higher ones look empty beside their letters. */
const HIGHEST_BOX = 0.4;
/** In lines, so that a tick is surely beside its own entry. */
const ROOM_FOR_TICK = 2;
/** In rows. On an upright page, a shorter list to write in leaves much room below it. */
const SHORT_LIST = 7;
const TITLE_POINTS = 12;
const HEADING_POINTS = 16;
/** Above a plan for the wall, whose letters grow. All are larger than these. */
const HEADING_SIZES = [HEADING_POINTS, 15, 14, 13, 12];
const LINES_OF_HEADING = [1, 2, 3];
/** Of the room that a page on its side leaves to those who write, to turn it. */
const WORTH_TURNING = 0.9;
/** The same for an upright page, which people expect of a narrow table. */
const WORTH_LAYING_ON_SIDE = 0.75;
/** Of a wall's letters, so that its heading has fewer lines, or its page the usual side on top. */
const HARDLY_SMALLER = 0.95;
/** The same in a form, where those who write get the width that its heading takes. */
const SMALLER_BESIDE_HANDS = 0.9;
/** In per cent. In their usual size, letters leave more to those who write, since only then the width of all columns is sure. */
const HARDLY_LARGER = 120;
/** On a single page, smaller letters than that are worse than several pages. */
const WORTH_ANOTHER_PAGE = 70;
/** More don't fit on one page. */
const MOST_ROWS_ON_WALL = 60;
/** In each row of a plan that is shorter than its page. */
const MOST_LINES_FREE = 2;
/** Of a line, which each row of a plan gives up for larger letters, and gets back where its page has room left. */
const CLOSER = 0.25;
/** Of a plan's letters, for rows that are all as high as the highest. */
const ROWS_ALIKE = 0.9;
/** Of the letters above a plan's columns, as a part of the others' size, where those gain more than these lose. */
const SIZES_ABOVE_COLUMNS = [0.85, 0.7, 0.6];
/** In characters. Codes such as those of shifts are no longer. */
const CODE_WIDTH = 3;
const SMALL_PRINT =
  "On paper, these sheets have letters of that many points, since all their columns stand on one page's width. If somebody is to print them, leave out columns, part the table, or take larger paper, such as A3.";
/** Of a page's width. With its columns a little closer, a list that takes no more has room for a second column. */
const NARROW = 0.6;
/** In rows. A shorter one has large letters in a single column too. */
const LONG_LIST = 30;
const NARROW_LISTS =
  "On paper, these lists leave much of each page empty. To hang one up, print it from HTML in two columns, with larger letters (`tovix-pdf`).";
/** Below the header, with a row of totals. */
const MAX_ROWS = 2 ** 20 - 2;
/** More would take gigabytes, and minutes. */
const MAX_CELLS_IN_MEMORY = 100_000;

const columnSchema = z.strictObject({
  header: z.string(),
  format: z.string().optional(),
  width: z.number().positive().optional(),
  formula: z.string().optional(),
  total: z.union([z.enum(["sum", "average"]), z.string().startsWith("=")]).optional(),
});
/** Excel takes a file for damaged whose page header is longer than 255 characters, with their codes. */
const titleSchema = z.string().max(100).optional();
const valueSchema = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const cellSchema = z.union([
  valueSchema,
  z.strictObject({ value: valueSchema, format: z.string().optional() }),
]);
const rowSchema = z.array(cellSchema);
/** The heading of a section among the others, and a sum of them, which nobody is to miss. */
const markedRowSchema = z.union([
  z.strictObject({ section: rowSchema }),
  z.strictObject({ total: rowSchema }),
]);
type GivenRow = z.infer<typeof rowSchema> | z.infer<typeof markedRowSchema>;
const cellsIn = (row: GivenRow) => ("section" in row ? row.section : "total" in row ? row.total : row);
const markOf = (row: GivenRow) => ("section" in row ? "section" : "total" in row ? "total" : null);
const sheetSchema = z
  .strictObject({
    name: z.string().regex(/^[^*?:\\/[\]]{1,31}$/, "expected at most 31 characters, none of * ? : \\ / [ ]"),
    columns: z.array(columnSchema).min(1),
    rows: z.array(z.union([rowSchema, markedRowSchema])).max(MAX_ROWS),
    totalLabel: z.string().optional(),
    title: titleSchema,
    heading: z.string().min(1).optional(),
    /** What those who sign the whole list are asked for. */
    below: z.array(z.string().min(1)).default([]),
    lines: z.int().min(1).max(10).default(1),
    orientation: z.enum(["portrait", "landscape"]).optional(),
  })
  .refine(
    ({ columns, rows }) => rows.every((row) => cellsIn(row).length <= columns.length),
    "a row has more cells than there are columns",
  )
  .refine(
    ({ columns, rows }) =>
      !rows.some((row) => markOf(row) === "total") ||
      !columns.some(({ total }) => total === "sum" || total === "average"),
    'a column\'s total would count the rows marked as "total" once more: write its formula there',
  )
  .transform(({ rows, ...sheet }) => ({
    ...sheet,
    rows: rows.map(cellsIn),
    marks: new Map(
      rows.flatMap((row, index) => {
        const mark = markOf(row);
        return mark ? [[index, mark] as const] : [];
      }),
    ),
  }));
const workbookSchema = z.strictObject({
  accent: accentSchema,
  title: titleSchema,
  paper: paperSchema.default(() => PAPERS[usualPaper()]),
  sheets: z
    .array(sheetSchema)
    .min(1)
    .refine(
      (sheets) => new Set(sheets.map(({ name }) => name.toLowerCase())).size === sheets.length,
      "two sheets have the same name",
    ),
});

type Sheet = z.infer<typeof sheetSchema>;
type Cell = {
  readonly value: z.infer<typeof valueSchema>;
  readonly format: string | undefined;
  /** What a formula gives at most, where that is known. */
  readonly result?: number | string | undefined;
};
/** By sheet and cell. */
type Results = ReadonlyMap<string, number | string>;

/** The row of the table's header. A heading stands above it. */
const headerRow = ({ heading }: Sheet) => (heading ? 2 : 1);

/** One table a sheet, its header in row 1 or below its heading, so that a formula's row numbers can be told from the data. */
export const makeWorkbook = officeCommand(["WORKBOOK.json OUTPUT.xlsx"], async (call) => {
  const source = call.input();
  const { accent, title, paper: asked, sheets } = await readJson(source, workbookSchema);
  const { name: paper, told } = sheetPaperFor(asked);
  const output = call.output(".xlsx");
  const fileName = path.basename(output, path.extname(output)).slice(0, 100);
  const font = { name: hasChinese(JSON.stringify(sheets)) ? CJK_FONT : LATIN_FONT, size: LETTERS };
  const isWithComma = usualMark(sheets);
  const read = cellsRead(sheets);
  let early: string[] = [];
  let datesAsText: string[] = [];
  let figuresRounded: string[] = [];
  let toFillIn: string[] = [];
  let printedLetters: Record<string, number> = {};
  let narrowLists: string[] = [];
  let results: Results = new Map();
  let needsResults = false;
  const fill = (workbook: ExcelJS.Workbook) => {
    [early, datesAsText, figuresRounded, toFillIn, printedLetters, narrowLists] = [[], [], [], [], {}, []];
    // The library writes "Unknown" in an empty one's place.
    workbook.creator = " ";
    workbook.lastModifiedBy = " ";
    const all: (ReturnType<typeof addSheet> & {
      readonly sheet: Sheet;
      readonly series: readonly Sheet[];
    })[] = [];
    for (const sheet of sheets) {
      const printed = { title: title ?? (sheet.heading ? "" : fileName), ...sheet };
      const isAlike = (one: Sheet) => one.heading && headersOf(one) === headersOf(sheet);
      const series = sheet.heading ? sheets.filter(isAlike) : [sheet];
      const added = addSheet(workbook, printed, { font, accent, paper, isWithComma, read, results, series });
      for (const cells of added.early) early.push(`${sheet.name}!${cells}`);
      for (const cells of added.datesAsText) datesAsText.push(`${sheet.name}!${cells}`);
      for (const cells of added.figuresRounded) figuresRounded.push(`${sheet.name}!${cells}`);
      toFillIn.push(...added.toFillIn);
      if (added.letters) printedLetters[sheet.name] = added.letters;
      if (added.isNarrowList) narrowLists.push(sheet.name);
      needsResults ||= added.needsResults;
      all.push({ ...added, sheet, series });
    }
    for (const { worksheet, scale, fillPage, series } of all) {
      // Beside the others of its series, one would look like a poster.
      const scales = all.flatMap((one) => (series.includes(one.sheet) ? one.scale : []));
      const most = Math.max(100, Math.min(...scales));
      const own = Math.min(scale, most);
      // Excel makes a sheet that is to fit its page only smaller, and by its width.
      if (own !== 100) Object.assign(worksheet.pageSetup, { scale: own, fitToPage: false });
      fillPage(own);
    }
  };
  const cellCount = sheets.reduce((sum, { columns, rows }) => sum + columns.length * rows.length, 0);
  const isLarge = cellCount > MAX_CELLS_IN_MEMORY;
  let content = await (isLarge ? streamed(fill) : whole(fill));
  if (needsResults) {
    results = await resultsIn(content, call.env);
    if (results.size > 0) content = await (isLarge ? streamed(fill) : whole(fill));
  }
  const workbook = !isLarge && (await OfficePackage.open(content, output));
  const turned = workbook && (await numbersTurned(workbook));
  refuseNumbersTurned(turned, output, call);
  if (workbook && sheets.some(({ heading }) => heading)) {
    await setOwnTypeface(workbook, font);
    content = await workbook.save();
  }
  return {
    ...(await writeMade(output, content, { source })),
    ...told,
    ...turned,
    ...(!isLarge && rangesThatFall(textsIn(sheets).join("\n"))),
    ...(!isLarge && (await numbersWithBlanks(textsIn(sheets)))),
    ...(datesAsText.length && { datesAsText: listedCells(datesAsText) }),
    ...(figuresRounded.length && { figuresRounded: listedCells(figuresRounded) }),
    ...datesTooEarly(early),
    ...(toFillIn.length && { toFillIn }),
    ...(Object.keys(printedLetters).length && { toPrint: { letters: printedLetters, note: SMALL_PRINT } }),
    ...(narrowLists.length && { pagesHalfEmpty: { sheets: narrowLists, note: NARROW_LISTS } }),
  };
});

const textsIn = (sheets: readonly Sheet[]): string[] =>
  sheets.flatMap(({ columns, rows }) => {
    const values = [...columns.map(({ header }) => header), ...rows.flat().map(valueIn)];
    return values.filter((value) => typeof value === "string" && !value.startsWith("=")).map(String);
  });

async function whole(fill: (workbook: ExcelJS.Workbook) => void): Promise<Uint8Array> {
  const workbook = new ExcelJS.Workbook();
  workbook.calcProperties.fullCalcOnLoad = true;
  fill(workbook);
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

/** Columns are as wide as its digits, and not every machine has the one that the library sets. */
async function setOwnTypeface(workbook: OfficePackage, { name, size }: Partial<ExcelJS.Font>) {
  const styles = await workbook.text("xl/styles.xml");
  workbook.write(
    "xl/styles.xml",
    styles.replace(/<font>.*?<\/font>/, `<font><sz val="${size}"/><name val="${name}"/></font>`),
  );
}

/** Empty without LibreOffice. Then each formula keeps the room of a long figure. */
async function resultsIn(content: Uint8Array, env: Environment): Promise<Results> {
  const results = new Map<string, number | string>();
  try {
    const endsAt = Date.now() + DRAFT_LIMIT_MS;
    const computed = await convertWithLibreOffice(content, { from: ".xlsx", to: ".xlsx", endsAt }, env);
    const workbook = await OfficePackage.open(computed, "workbook.xlsx");
    for (const [sheet, part] of await sheetParts(workbook)) {
      let found = new Map<string, number | string>();
      scanSheet(await workbook.text(part), {
        cell(cell) {
          const type = attributeOf(cell, "t") ?? "n";
          if (cell.formula && /^(?:n|str)$/.test(type))
            found.set(cellName(cell.column, cell.row), type === "n" ? Number(cell.value) : cell.value);
        },
        row() {
          // A month that is still to come needs room too.
          const most = Math.max(0, ...[...found.values()].map((result) => Number(result) || 0));
          for (const [cell, result] of found)
            results.set(`${sheet}!${cell}`, result || most || RESULT_TO_COME);
          found = new Map();
        },
      });
    }
  } catch {
    // The file is as good without it, only wider.
  }
  return results;
}

/** Answers the cells whose dates are texts: as they were written, or since one of their column is too early for Excel. */
function addSheet(
  workbook: ExcelJS.Workbook,
  sheet: Sheet,
  look: {
    font: Partial<ExcelJS.Font>;
    accent: string;
    paper: keyof typeof SHEET_PAPERS;
    isWithComma: boolean | undefined;
    read: ReadonlySet<string>;
    results: Results;
    /** Those with a heading and the same columns, such as one for each month, hang side by side. */
    series: readonly Sheet[];
  },
) {
  const { name, columns, rows, marks, heading, below, title = "" } = sheet;
  const top = headerRow(sheet);
  const rightToLeft = runsFromRight(sheet);
  const isForWall = Boolean(heading) && rows.length <= MOST_ROWS_ON_WALL;
  const widthOfText = isForWall ? drawnWidth : roomyWidth;
  // The size stands before the typeface, since a year behind it would be a part of it.
  // A heading that says the same would stand there twice.
  const headerWith = (points: number) =>
    title !== heading &&
    title && {
      oddHeader: `&C&${points}&"${look.font.name},Bold"${asChartLine(title).replaceAll("&", "&&")}`,
    };
  // Office programs fill in the name by themselves, and would turn "جدول 3-2".
  const nameBelow = turnsNumbers(name) ? "" : "&L&A";
  const worksheet = workbook.addWorksheet(name, {
    views: [
      {
        state: "frozen",
        ySplit: top,
        showGridLines: false,
        rightToLeft,
      },
    ],
    headerFooter: { ...headerWith(TITLE_POINTS), oddFooter: `${nameBelow}&R&P / &N` },
    pageSetup: {
      // The library's list lacks Letter.
      paperSize: SHEET_PAPERS[look.paper] as ExcelJS.PaperSize,
      fitToPage: true,
      fitToHeight: 0,
      printTitlesRow: `1:${top}`,
      // As its title does, above it.
      horizontalCentered: true,
    },
  });
  const hasTotals = rows.length > 0 && columns.some(({ total }) => total);
  const boxes = rows.length > 0 ? [...columns.keys()].filter((index) => isToFillIn(look.series, index)) : [];
  // Paper has no filter, one would hide the rows of a second block beside the first, and who sorts by it tears sections apart.
  const hasFilter =
    rows.length >= MIN_ROWS_TO_FILTER &&
    marks.size === 0 &&
    !(isForWall || (heading && boxes.length)) &&
    !columns.slice(1).some(({ header }) => header && header === columns[0]?.header);
  const early: { column: number; row: number }[] = [];
  const datesAsText: { column: number; row: number }[] = [];
  const figuresRounded: { column: number; row: number }[] = [];
  // What another formula reads must not change with what somebody filters, and the totals beside it count the same rows.
  const isOfShown =
    hasFilter &&
    !columns.some((_, index) =>
      look.read.has(`${worksheet.getColumn(index + 1).letter}${top + rows.length + 1}`),
    );
  /** Behind the last cell that the heading of a section has for itself: the empty ones beside it are its room too. */
  const endOfCell = (at: number, index: number) => {
    const text = marks.get(at) === "section" && valueIn(rows[at]?.[index]);
    let end = index + 1;
    if (typeof text !== "string" || text === "" || text.startsWith("=")) return end;
    while (end < columns.length && (valueIn(rows[at]?.[end]) ?? "") === "") end += 1;
    return end;
  };
  const formulas = columns.map(({ formula }) => formula);
  const marked = new Map(
    [...marks].map(([at, mark]) => {
      const values = (rows[at] ?? []).map(valueIn);
      const counted = mark === "total" ? formulasCounted(formulas, values) : new Set<number>();
      return [at, { name: nameIn(values), counted }];
    }),
  );
  const filled = columns.map((column, index) => {
    const place = worksheet.getColumn(index + 1);
    const averageOfColumn = new RegExp(`^=AVERAGE\\w*\\(\\$?${place.letter}\\$?\\d`, "i");
    const written = rows.map((row, at): Cell => {
      const cell =
        row[index] ?? (marked.get(at)?.counted.has(index) === false ? null : column.formula) ?? null;
      const isAverage = averageOfColumn.test(String(valueIn(cell)));
      const format = isAverage ? formatOfAverage(column.format) : column.format;
      const own = { format, ...(typeof cell === "object" && cell ? cell : { value: cell }) };
      return own.format === "date" && momentOf(own)?.time ? { ...own, format: "datetime" } : own;
    });
    const days = written.map((cell) => {
      const moment = momentOf(cell);
      return moment && { ...moment, text: dayIn(String(cell.value)) ?? String(cell.value) };
    });
    const isEarly = days.some((one) => one && Date.parse(one.day) < FIRST_DAY);
    // Texts and dates would not sort together.
    const given = written.map((cell, row): Cell => {
      const day = isEarly && days[row];
      if (day) early.push({ column: index + 1, row: top + row + 1 });
      return day ? { value: day.text, format: "text" } : cell;
    });
    const filledIn = given.filter(({ value }) => value !== null);
    // Among figures that nobody has given a format, a word such as "absent" stands on their side too.
    const usualFormat = 2 * filledIn.filter(isFigure).length > filledIn.length ? "General" : undefined;
    const format = isEarly ? "text" : (column.format ?? usualFormat);
    // For what is filled in later: a number such as 0088 would lose its zeros.
    place.style = {
      font: look.font,
      alignment: {
        vertical: "middle",
        ...(format === "text" && (rightToLeft ? { horizontal: "right" } : { horizontal: "left", indent: 1 })),
      },
      ...numberFormatOf(format),
    };
    // With three decimals asked for, "1.085" may well be a rate among amounts such as "1.250,00".
    const usual = /\.000/.test(column.format ?? "") ? undefined : look.isWithComma;
    const isAmongCommas = areWithComma(given.map(({ value }) => value)) ?? usual;
    const resultAt = (row: number) => look.results.get(`${name}!${place.letter}${top + row + 1}`);
    const body = given.map(
      ({ value, format }, row): Cell => ({
        ...{ value: figureOrText(value, format, isAmongCommas), format },
        result: resultAt(row),
      }),
    );
    const isAverage = column.total === "average";
    const isKnown = (isAverage || column.total === "sum") && !body.some(isFormula);
    const most = body.reduce((all, { value }) => {
      const amount = typeof value === "number" ? Math.abs(value) : 0;
      return isAverage ? Math.max(all, amount) : all + amount;
    }, 0);
    const result = isKnown ? most : resultAt(rows.length);
    const last = totalOf(sheet, index, place.letter, isOfShown);
    const isToTellApart = isAverage || averageOfColumn.test(String(last.value));
    const shown = isToTellApart ? formatOfAverage(last.format, body) : last.format;
    const total = hasTotals ? [{ ...last, format: shown, result }] : [];
    const ownCells = body.filter((_, at) => endOfCell(at, index) === index + 1);
    const isCount = countsRows(body);
    // An average is no longer than what stands above it.
    const measured = isCount ? total : [...ownCells, ...(isAverage && isKnown ? [] : total)];
    // On the screen there is room for results that grow.
    const mayGrow = rows.length === 0 || (!heading && measured.some(isFormula));
    const least = Math.max(widthOfText(column.header) + 2, mayGrow ? FIGURE_WIDTH : 0);
    const widest = measured.reduce(
      (most, cell) => Math.max(most, widthOf(cell, widthOfText)),
      isCount ? Math.max(least, `${rows.length}`.length) : least,
    );
    const asked =
      column.width && Math.max(column.width, widthWithUnit(column.header), widthForWords(column.header));
    const width = widthForLines(
      asked ?? (isCount ? widest + BESIDE_COUNT : columnWidth(widest)),
      ownCells.flatMap(({ value }) => (typeof value === "string" ? value : [])),
    );
    const cells: Cell[] = [{ value: column.header, format: "text" }, ...body, ...total];
    const side = directionOfColumn(
      rightToLeft ? "rtl" : "ltr",
      body.map(({ value }) => (typeof value === "string" ? value : "")),
    );
    const isFigures = body.some(isFigure);
    const isWords = !isFigures && body.some(({ value }) => value);
    const isNumbers = body.some((cell) => isFigure(cell) && !isMoment(cell));
    return { cells, width, format, side, isFigures, isNumbers, isWords };
  });
  const isLast = (index: number) => index === columns.length - 1;
  const hasSums = hasTotals || [...marks.values()].includes("total");
  // A narrow list of amounts is sent or filed among upright pages. The places and times of a race hang on a wall.
  const hasAmounts =
    isForWall &&
    filled.some(
      ({ cells, isNumbers }, index) => index > 0 && isNumbers && (hasSums || isAmount(columns[index], cells)),
    );
  /** Nobody writes on it or files it, so nothing counts but how large its letters are. */
  const isPoster = isForWall && !boxes.length && !hasAmounts;
  /** Side by side, as for each day or line, they often get colours, at whose edge none is to stand. */
  const areAlike = filled.map(({ isFigures, format }, index) =>
    [filled[index - 1], filled[index + 1]].some(
      (beside) => isPoster && isFigures && beside?.isFigures && beside.format === format,
    ),
  );
  const areCodes = filled.map(
    ({ cells, isWords }, index) =>
      isForWall &&
      !boxes.length &&
      isWords &&
      index > 0 &&
      cells.slice(1).every(({ value }) => textWidth(String(value ?? "")) <= CODE_WIDTH),
  );
  const needOf = (index: number) => {
    const { cells = [], width = 0 } = filled[index] ?? {};
    const isText = (cell: Cell) => typeof cell.value === "string" && !isFormula(cell) && !momentOf(cell);
    const texts = cells.map((cell, row) =>
      isText(cell) && endOfCell(row - 1, index) === index + 1 ? String(cell.value) : "",
    );
    // Somebody wants that width.
    if (columns[index]?.width) return { least: width, texts };
    const figures = cells.reduce(
      (most, cell) => (isText(cell) ? most : Math.max(most, leastWidthOf(cell))),
      widthWithUnit(columns[index]?.header ?? ""),
    );
    const least = figures + (isLast(index) && !areAlike[index] ? AT_EDGE : 0);
    return { least, texts, isToFillIn: boxes.includes(index), isOfCodes: areCodes[index] };
  };
  /** What the longest heading of a section lacks beside its own cell goes to that one. On a wall, a long one has several lines. */
  const withSections = (widths: readonly number[]) => {
    const roomy = [...widths];
    for (const at of marks.keys())
      for (const index of columns.keys()) {
        const end = endOfCell(at, index);
        if (end === index + 1 || columns[index]?.width) continue;
        const [own = 0, text] = [roomy[index], String(valueIn(rows[at]?.[index]))];
        const room = sumOf(roomy.slice(index, end));
        const lacking = widthOfText(text) - room;
        const isInLines = isForWall && widthForLines(room, [text]) === room;
        if (lacking + BESIDE_FIGURE > 0 && !isInLines)
          roomy[index] = Math.max(own, columnWidth(own + lacking));
      }
    return roomy;
  };
  const given = withSections(filled.map(({ width }) => width));
  const withNames = (cell: Cell, width: number): Cell =>
    isForWall && typeof cell.value === "string" && !isFormula(cell)
      ? { ...cell, value: withNamesWhole(cell.value, width) }
      : cell;
  const linesAt = (row: number, index: number, widths: readonly number[], sizeOfHeading = 1) => {
    const cell = filled[index]?.cells[row];
    if (!cell) return 1;
    if (row === 0)
      return linesOf(cell, widths[index] ?? 0, sizeOfHeading * sizeInBold(columns[index]?.header ?? ""));
    const room = sumOf(widths.slice(index, endOfCell(row - 1, index)));
    const lines = linesOf(withNames(cell, room), room);
    // In several lines, a text stays in its own cell, unless that is joined to those beside it.
    return lines === 1 || isForWall ? lines : linesOf(cell, widths[index] ?? 0);
  };
  const legible = legibleWidths(given, needOf, isForWall);
  const toFillIn = heading ? boxes.filter((index) => !columns[index]?.width) : [];
  const forWords = toFillIn.filter((index) => !isForFigure(columns[index]));
  /** They share what the others leave. Among many figures, what seems to be for words may be for their sum. */
  const freeBoxes = 2 * forWords.length >= toFillIn.length ? forWords : toFillIn;
  const isWide = sumOf(legible) > PORTRAIT_WIDTH;
  const isToFile = !isForWall || (hasAmounts && hasChinese(heading ?? ""));
  const headingSizes = isToFile ? [HEADING_POINTS] : HEADING_SIZES;
  /** The largest in which it has as few lines as in the smallest. */
  const pointsOfHeading = (width: number) => {
    const lines = headingSizes.map((points) => linesOfHeading(heading ?? "", width, points));
    return headingSizes[lines.indexOf(Math.min(...lines))] ?? HEADING_POINTS;
  };
  const headingHeight = (width: number) => {
    const points = pointsOfHeading(width);
    return HEADING_ROOM * HEADING_POINTS * linesOfHeading(heading ?? "", width, points);
  };
  // The longest of a series decides how large all of them print.
  const mostRows = Math.max(...look.series.map((one) => one.rows.length));
  const closer = isPoster && sheet.lines === 1 ? CLOSER : 0;
  if (isPoster)
    Object.assign(worksheet.pageSetup.margins ?? {}, { left: WALL_MARGIN_INCHES, right: WALL_MARGIN_INCHES });
  const pageFor = (width: number, points: number, isAcross: boolean) =>
    scaleToFillPage(width, points, isAcross, look.paper, isPoster);
  const heightOfHeader = (lines: number, size: number) =>
    rowHeight(top, Math.ceil((size * lines) / PART_OF_LINE) * PART_OF_LINE);
  /** Sections and notes among the rows have their own. */
  const mostLines = (lines: readonly number[]) =>
    lines.reduce((most, own, row) => (marks.has(row) ? most : Math.max(most, own)), 0);
  const heightWith = (
    tried: readonly number[],
    sizeOfHeading = 1,
    { ofTitle = headingHeight(sumOf(tried)), areAlike = false } = {},
  ) => {
    const lines = Array.from({ length: mostRows + (hasTotals ? 2 : 1) }, (_, row) =>
      Math.max(...filled.map((_, index) => linesAt(row, index, tried, sizeOfHeading))),
    );
    const [ofHeader = 1, ...ofRows] = lines;
    const least = Math.max(sheet.lines, areAlike ? mostLines(ofRows) : 0);
    const heights = ofRows.map((own, row) =>
      rowHeight(top + row + 1, Math.max(own, marks.has(row) ? sheet.lines : least) - closer),
    );
    return ofTitle + heightOfHeader(ofHeader, sizeOfHeading) + sumOf(heights);
  };
  const lettersWith = (tried: readonly number[], isAcross: boolean, sizeOfHeading = 1) =>
    pageFor(sumOf(tried), heightWith(tried, sizeOfHeading), isAcross).letters;
  const layoutWith = (isAcross: boolean, size: number) => {
    const needWith = (index: number): Need => {
      const need = needOf(index);
      const sizeOfHeading = isPoster ? size * sizeInBold(columns[index]?.header ?? "") : size;
      return sizeOfHeading === 1 || columns[index]?.width ? need : { ...need, sizeOfHeading };
    };
    const lettersOf = (tried: readonly number[]) => {
      const roomy = withSections(tried);
      if (!isPoster) return lettersWith(roomy, isAcross);
      // Its heading gets its room later: in as many lines as leave the largest letters.
      const sizes = [false, true].flatMap((areAlike) => {
        const height = heightWith(roomy, size, { ofTitle: 0, areAlike });
        return LINES_OF_HEADING.map((lines) => {
          const width = Math.max(
            sumOf(roomy),
            widthForHeading(heading ?? "", lines, Math.min(...headingSizes)),
          );
          const ofHeading = HEADING_ROOM * HEADING_POINTS * lines;
          return (areAlike ? 1 : ROWS_ALIKE) * pageFor(width, ofHeading + height, isAcross).letters;
        });
      });
      return Math.max(...sizes);
    };
    return { ...widthsForLargeLetters(legible, needWith, lettersOf, isPoster), size };
  };
  const layouts = new Map<boolean, ReturnType<typeof layoutWith>>();
  const largest = (isAcross: boolean) => {
    const known = layouts.get(isAcross);
    if (known) return known;
    const plain = layoutWith(isAcross, 1);
    let best = plain;
    // What the entries gain must be more than what their headings lose.
    const worthOf = ({ letters, size }: typeof plain) => letters * letters * size;
    for (const size of isPoster ? SIZES_ABOVE_COLUMNS : []) {
      const tried = layoutWith(isAcross, size);
      if (HARDLY_SMALLER * worthOf(tried) > worthOf(best)) best = tried;
    }
    layouts.set(isAcross, best);
    return best;
  };
  /** In characters of the usual size. */
  const pageWidth = (isAcross: boolean) => pageFor(1, 1, isAcross).room(100);
  const handWidth = Math.min(HAND_WIDTH, MOST_FOR_HANDS / freeBoxes.length);
  const isMark = (index: number) => toFillIn.includes(index) && !freeBoxes.includes(index);
  const widthsOn = (isAcross: boolean) => {
    const roomy = withRoomForHands(withSections(isForWall ? largest(isAcross).widths : legible), {
      ...{ freeBoxes, handWidth, needOf, widthOfText },
      page: isAcross ? Number.POSITIVE_INFINITY : pageWidth(false),
    });
    return roomy.map((width, index) =>
      isMark(index) ? Math.max(width, widthForHeader(MARK_WIDTH, columns[index]?.header)) : width,
    );
  };
  /** Its heading may have two lines, since words need the room more. */
  const withNarrowMarks = (widths: readonly number[]) =>
    widths.map((width, index) => {
      if (!isMark(index)) return width;
      const { header = "" } = columns[index] ?? {};
      const inTwoLines = Math.max(widthForWords(header), textWidth(header) / 2 + BESIDE_HEADING);
      const least = Math.max(MARK_WIDTH, needOf(index).least, inTwoLines);
      return Math.min(width, widthForHeader(least, header));
    });
  /** What a page that way gives: room to those who write on it, and else large letters. */
  const givenBy = (isAcross: boolean) => {
    if (freeBoxes.length) {
      const given = widthsOn(isAcross);
      return Math.min(...freeBoxes.map((index) => given[index] ?? 0));
    }
    return isForWall && !boxes.length && (isWide || !hasAmounts) ? largest(isAcross).withNames : 0;
  };
  const worthIt = !freeBoxes.length ? HARDLY_SMALLER : isWide ? WORTH_TURNING : WORTH_LAYING_ON_SIDE;
  // More of them are for ticks.
  const isForWriting = forWords.length > 0 && freeBoxes.length * LEAST_HAND_WIDTH <= pageWidth(false);
  const moreForHands = (room: number, width: number) =>
    Math.max(0, Math.floor((2 * (room - width)) / freeBoxes.length) / 2);
  const isToRead = toFillIn.length === 1;
  const enoughForHands = isToRead
    ? ENOUGH_FOR_REMARKS
    : Math.min(ENOUGH_FOR_HANDS, ENOUGH_FOR_ALL_HANDS / freeBoxes.length);
  /** Letters grow only as far as those who write keep the room that they need. */
  const pageWith = (tried: readonly number[], points: number, isAcross: boolean) => {
    const width = sumOf(tried);
    const page = pageFor(width, points, isAcross);
    const narrowest = Math.min(...freeBoxes.map((index) => tried[index] ?? 0));
    let { scale } = page;
    const ofMarks = Math.max(0, ...toFillIn.filter(isMark).map((index) => tried[index] ?? 0));
    const isTooNarrow = () => {
      const ofHands = narrowest + moreForHands(page.room(scale), width);
      // Words take more room than the mark beside them.
      return ofHands * scale < 100 * enoughForHands || ofHands <= 2 * ofMarks;
    };
    while (isForWriting && scale > 100 && (scale < HARDLY_LARGER || isTooNarrow())) scale -= 1;
    return { ...page, scale };
  };
  /** On its side, a short list has larger letters beside that room. */
  const isLargerAcross = () => {
    const [upright = 0, across = 0] = [false, true].map((isAcross) => {
      const tried = widthsOn(isAcross);
      return pageWith(tried, heightWith(tried), isAcross).scale;
    });
    // What people sign for is filed among upright pages, unless it fills their width.
    const isToFileUpright = hasAmounts && toFillIn.length > 0 && upright > 100;
    const isMuchLarger = WORTH_LAYING_ON_SIDE * Math.min(LARGE_LETTERS, across) > upright;
    return across > 100 && isMuchLarger && !isToFileUpright;
  };
  // What is too short to fill an upright page has more room for words on its side.
  const wantedWidth = mostRows <= SHORT_LIST && !hasAmounts ? NOTE_WIDTH : HAND_WIDTH;
  /** An upright page has too little room to write in, and on its side the list fits one page too. */
  const isCramped = () => {
    const others = sumOf(widthsOn(false).filter((_, index) => !freeBoxes.includes(index)));
    const isTooNarrow = others + freeBoxes.length * wantedWidth > pageWidth(false);
    return isTooNarrow && lettersWith(widthsOn(true), true) >= 100;
  };
  const isTurned =
    worthIt * givenBy(!isWide) > (givenBy(isWide) || WORTH_ANOTHER_PAGE) ||
    (!isWide && ((isForWriting && isCramped()) || (isForWall && boxes.length > 0 && isLargerAcross())));
  const isOnSide = sheet.orientation ? sheet.orientation === "landscape" : isWide !== isTurned;
  const sizeOfHeading = isPoster ? largest(isOnSide).size : 1;
  const free = [...columns.keys()].filter((index) => !columns[index]?.width);
  const widths = withRoomForHeading(withNarrowMarks(widthsOn(isOnSide)), heading ?? "", {
    ...{ columns: freeBoxes.length ? freeBoxes : free, page: pageWidth(isOnSide) },
    sizes: headingSizes,
    worthIt: freeBoxes.length ? SMALLER_BESIDE_HANDS : HARDLY_SMALLER,
    lettersWith: (tried) => (isToFile ? 0 : lettersWith(tried, isOnSide, sizeOfHeading)),
  });
  /** In a reversed sheet no text is set back, so those of a plan need no room for that. */
  const isRoomy = (index: number) =>
    isPoster && rightToLeft && !columns[index]?.width && !filled[index]?.isFigures;
  const printed = widths.map((width, index) =>
    isRoomy(index) && width >= NARROW_COLUMN ? width - SET_BACK : width,
  );
  for (const [index, width] of printed.entries()) worksheet.getColumn(index + 1).width = width;
  const sheetWidth = sumOf(printed);
  if (hasFilter)
    worksheet.autoFilter = { from: `A${top}`, to: { row: top + rows.length, column: columns.length } };
  worksheet.pageSetup.orientation = isOnSide ? "landscape" : "portrait";
  let height = 0;
  if (heading) {
    const place = worksheet.getCell("A1");
    worksheet.mergeCells(1, 1, 1, columns.length);
    // No formula reads it.
    place.value = withNumbersInOrder(heading);
    place.style = {
      font: { ...look.font, bold: true, size: pointsOfHeading(sheetWidth) },
      alignment: {
        ...{ vertical: "middle", horizontal: "center", wrapText: true },
        ...(directionOf(heading) === "rtl" && { readingOrder: "rtl" }),
      },
    };
    const target = worksheet.getRow(1);
    height = headingHeight(sheetWidth);
    target.height = height;
    target.commit();
  }
  const isForm = boxes.length > 0;
  // A narrow column that somebody wants may have none.
  const hasRoomBeside = filled.map(
    ({ cells }, index) =>
      !columns[index]?.width ||
      cells.every((cell) => !isFigure(cell) || leastWidthOf(cell) + AT_EDGE <= (widths[index] ?? 0)),
  );
  /** Of what stands above the rows, on each page. */
  let above = 0;
  /** By the texts in them. */
  const linesOfRows: number[] = [];
  /** One object for all cells that look alike: with one each, a hundred thousand rows take minutes. */
  const styles: Record<string, Partial<ExcelJS.Style>> = {};
  for (let row = 0; row <= rows.length + (hasTotals ? 1 : 0); row += 1) {
    const role = row === 0 ? "header" : row > rows.length ? "total" : "body";
    const dress = marks.get(row - 1) ?? role;
    const target = worksheet.getRow(top + row);
    let lines = 1;
    let endOfHeading = 0;
    for (const [index, { cells, format, side, isFigures, isWords }] of filled.entries()) {
      const given = cells[row];
      if (!given) continue;
      const isBesideHeading = index < endOfHeading;
      const end = endOfCell(row - 1, index);
      const cell = row ? withNames(given, sumOf(widths.slice(index, end))) : given;
      endOfHeading = Math.max(endOfHeading, end);
      const isHeadingBeside = index + 1 < endOfHeading;
      // What a section or its sum is called stands as texts do, also above dates.
      const isName = typeof cell.value === "string" && marked.get(row - 1)?.name === index;
      // A figure may later take the place of "absent", or of nothing.
      const isForFigure = role === "body" && isFigures && !["text", undefined].includes(format);
      // How many entries a column of words has stands below these.
      const isRight =
        role === "header" ? isFigures : !isName && ((isFigure(cell) && !isWords) || isForFigure);
      const needed = linesAt(row, index, widths, sizeOfHeading);
      lines = Math.max(lines, needed);
      const wrapText = needed > 1;
      const typed = typeof cell.value === "string" ? cell.value : "";
      const isFromRight = hasReversedWord(typed)
        ? directionWithin(side, typed) === "rtl"
        : rightToLeft && isReadFromRight(typed);
      const asWritten = isFromRight ? asRemarkFromRight : rightToLeft ? String : asRemark;
      const text = isFormula(cell) ? typed : asWritten(typed);
      // A telephone number, or a remark that begins with an Arabic name.
      const isFromLeft = isFromRight
        ? isNameWithAmount(text)
        : rightToLeft
          ? !/\p{L}/u.test(text) && partsInOrder(text).length > 1
          : isToReadFromLeft(text);
      const isAtEdge = isForm || isLast(index);
      const besideEdge = isAtEdge && hasRoomBeside[index] ? 1 : 0;
      // None stands in the letters of a heading that runs on.
      const sideLines = isForm
        ? SIDES.filter((side) => !(side === "left" ? isBesideHeading : isHeadingBeside))
        : null;
      const isInMiddle = areCodes[index] === true || (areAlike[index] === true && !isName);
      // The filter's button covers the right end of a header. In a reversed sheet it is on the left, and LibreOffice
      // sets back only some of the texts there.
      const isSetBack = !rightToLeft && !isInMiddle && (widths[index] ?? 0) >= NARROW_COLUMN;
      const indentOnRight = role === "header" && hasFilter ? 2 : besideEdge;
      const indentOfFigure = rightToLeft || isInMiddle ? 0 : indentOnRight;
      const indent = isRight ? indentOfFigure : isSetBack ? 1 : 0;
      const kind = [
        ...[role, dress, cell.format, isRight, isInMiddle, indent],
        ...[wrapText, isFromRight, isFromLeft, besideEdge],
        ...(sideLines ?? []),
      ].join();
      styles[kind] ??= {
        ...styleOf(dress, look, sideLines),
        ...(role === "header" && {
          font: {
            ...styleOf(dress, look, null).font,
            size: LETTERS * sizeOfHeading,
            // LibreOffice sets a text back only where it looks otherwise than the one on its left.
            ...(besideEdge && !isForm && { color: NEARLY_WHITE }),
          },
        }),
        ...numberFormatOf(cell.format),
        alignment: {
          vertical: "middle",
          // Figures line up on the right in every sheet, and texts begin there in a reversed one.
          horizontal: isInMiddle ? "center" : isRight || rightToLeft ? "right" : "left",
          indent,
          // LibreOffice takes every text for one from the left.
          ...(isFromRight && { readingOrder: "rtl" }),
          ...(isFromLeft && { readingOrder: "ltr" }),
          wrapText,
        },
      };
      const place = target.getCell(index + 1);
      const stored = storedValue(cell, top + row);
      if (isForDays(cell) && typeof stored === "string" && /\p{Nd}/u.test(stored))
        datesAsText.push({ column: index + 1, row: top + row });
      if (
        typeof stored === "number" &&
        isRoundedIn(NUMBER_FORMATS[cell.format ?? ""] ?? cell.format ?? "", stored)
      )
        figuresRounded.push({ column: index + 1, row: top + row });
      // What a joined cell is given would go to the heading that it is a part of.
      if (!place.isMerged) place.value = stored === typed ? (isBesideHeading ? null : text) : stored;
      place.style = styles[kind];
      if (isForWall && wrapText && isHeadingBeside)
        worksheet.mergeCells(top + row, index + 1, top + row, endOfHeading);
    }
    if (role === "body") linesOfRows.push((isForm ? lines : Math.max(lines, sheet.lines)) - closer);
    target.height =
      role === "header"
        ? heightOfHeader(lines, sizeOfHeading)
        : rowHeight(top + row, (role === "body" ? Math.max(lines, sheet.lines) : lines) - closer);
    height += target.height;
    if (role === "header") above = height;
    target.commit();
  }
  const pageOf = (points: number) => (heading ? pageWith(printed, points, isOnSide) : null);
  const setHeights = (linesWith: (own: number) => number) => {
    for (const [row, lines] of linesOfRows.entries()) {
      const target = worksheet.findRow(top + row + 1);
      if (target) target.height = rowHeight(top + row + 1, linesWith(lines));
    }
  };
  const alike = linesOfRows.map((lines, row) => (marks.has(row) ? lines : mostLines(linesOfRows)));
  const moreForAlike = LINE_HEIGHT * (sumOf(alike) - sumOf(linesOfRows));
  const scaleWith = (more: number) => pageOf(height + more)?.scale ?? 100;
  if (isPoster && moreForAlike && scaleWith(moreForAlike) >= ROWS_ALIKE * scaleWith(0)) {
    linesOfRows.splice(0, alike.length, ...alike);
    setHeights((lines) => lines);
    height += moreForAlike;
  }
  if (below.length > 0) {
    const { scale = 100, room } = pageOf(height) ?? {};
    const width = room && freeBoxes.length > 0 ? room(scale) : sheetWidth;
    const last = top + rows.length + (hasTotals ? 1 : 0);
    height += writeRoomToSign(worksheet, below, { last, columns: columns.length, width, scale }, look.font);
  }
  const page = pageOf(height);
  const isLarge = columns.length * rows.length > MAX_CELLS_IN_MEMORY;
  const isTight =
    areTooWide(given) ||
    freeBoxes.some((index) => (widths[index] ?? 0) < handWidth) ||
    (isForm && hasRoomBeside.includes(false));
  if (page?.isFitted) worksheet.pageSetup.fitToHeight = 1;
  /** The lower rows grow first, up to the height of the others, and then all of them. */
  const spreadRows = (room: number) => {
    const heightsWith = (least: number) =>
      sumOf(linesOfRows.map((lines, row) => rowHeight(top + row + 1, Math.max(lines, least))));
    const free = room + heightsWith(0);
    const most = mostLines(linesOfRows);
    // People add a row later, which is to have its place too.
    const isFull = (least: number) =>
      heightsWith(least) + (least > most ? Math.max(2 * LINE_HEIGHT, rowHeight(top + 1, least)) : 0) > free;
    let least = most + MOST_LINES_FREE;
    while (least > 0 && isFull(least)) least -= PART_OF_LINE;
    if (least > 0) setHeights((lines) => Math.max(lines, least));
  };
  return {
    worksheet,
    scale: page?.scale ?? 100,
    /** Hands need more room than the heads above, so what they write in takes what is left of the page. */
    fillPage(scale: number) {
      if (!page) return;
      // What stands above and below the rows would grow too. A single page needs no number.
      if (scale > 100) worksheet.headerFooter = { ...headerWith(Math.round((100 * TITLE_POINTS) / scale)) };
      if (!isForm) {
        if (isForWall && !hasAmounts) spreadRows(page.height(scale) - height);
        return;
      }
      const more = moreForHands(page.room(scale), sheetWidth);
      const filledUp = widths.map((width, index) => (freeBoxes.includes(index) ? width + more : width));
      for (const index of freeBoxes) worksheet.getColumn(index + 1).width = filledUp[index];
      const heightsWith = (least: number) =>
        linesOfRows.map((lines, row) => rowHeight(top + row + 1, Math.max(lines, least)));
      const others = height - above - sumOf(heightsWith(sheet.lines));
      const pagesWith = (least: number, room: number) => {
        // People add a row later, which is to have its place too.
        const atEnd = others + (least === sheet.lines ? 0 : LINE_HEIGHT * least);
        return pagesFor([...heightsWith(least), atEnd], room - above);
      };
      const room = page.height(scale);
      // Much lower rows than somebody wants are worse than a second page.
      const lowest = Math.max(1, sheet.lines / 2 + PART_OF_LINE);
      // Where another typeface makes its columns wider, a sheet prints smaller, and has more rows on each page.
      const [end, pages] =
        pagesWith(lowest, room) === 1
          ? [lowest, 1]
          : [sheet.lines, pagesWith(sheet.lines, WITH_OTHER_LETTERS * room)];
      const widestBox = Math.max(...boxes.map((index) => filledUp[index] ?? 0));
      const highest = (HIGHEST_BOX * POINTS_PER_CHARACTER * widestBox) / LINE_HEIGHT;
      const most = PART_OF_LINE * Math.floor(Math.max(ROOM_FOR_TICK, highest) / PART_OF_LINE);
      let least = Math.max(sheet.lines, most);
      while (least > end && pagesWith(least, room) > pages) least -= PART_OF_LINE;
      if (least !== sheet.lines) setHeights((lines) => Math.max(lines, least));
    },
    toFillIn: toFillIn.map((index) => `${name}!${columns[index]?.header}`),
    early: rangesOf(early),
    datesAsText: rangesOf(datesAsText),
    figuresRounded: rangesOf(figuresRounded),
    letters: smallLetters(
      widths,
      sidesOfSheet(SHEET_PAPERS[look.paper])[1] / sidesOfSheet(SHEET_PAPERS.A4)[1],
    ),
    isNarrowList:
      heading &&
      !boxes.length &&
      rows.length >= LONG_LIST &&
      sheetWidth * (page?.scale ?? 100) <= 100 * NARROW * pageWidth(isOnSide),
    // On paper, room that they do not need makes all letters smaller. Without a format, a formula may give words, which begin
    // on the left.
    needsResults: filled.some(({ cells }) =>
      cells.some(
        (cell) =>
          isFormula(cell) &&
          cell.result === undefined &&
          (isTight || ((heading || !cell.format) && !isLarge)),
      ),
    ),
  };
}

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** For rows of these heights, none of which is parted. */
function pagesFor(heights: readonly number[], room: number): number {
  let [pages, used] = [1, 0];
  for (const height of heights) {
    if (used + height > room) [pages, used] = [pages + 1, 0];
    used += height;
  }
  return pages;
}

/** On a full page, the other columns give up what their texts and figures do not need. More would make all letters smaller. */
function withRoomForHands(
  widths: readonly number[],
  {
    freeBoxes,
    handWidth,
    needOf,
    widthOfText,
    page,
  }: {
    freeBoxes: readonly number[];
    handWidth: number;
    needOf: (index: number) => Need;
    widthOfText: WidthOf;
    page: number;
  },
): number[] {
  const withHands = (all: readonly number[], hand: number) =>
    all.map((width, index) => (freeBoxes.includes(index) ? Math.max(width, hand) : width));
  const roomy = withHands(widths, handWidth);
  if (!freeBoxes.length || sumOf(roomy) <= page) return roomy;
  const close = widths.map((width, index) => {
    const { least, texts } = needOf(index);
    const needed = texts.reduce((most, text) => Math.max(most, widthOfText(text) + BESIDE_FIGURE), least);
    // Lines stand on both sides of it.
    return Math.min(width, needed + 1);
  });
  const others = sumOf(close.filter((_, index) => !freeBoxes.includes(index)));
  return withHands(close, Math.min(handWidth, Math.floor((page - others) / freeBoxes.length)));
}

/** Chinese breaks within a word. So these columns take what it lacks for fewer lines, unless that costs a wall its large letters. */
function withRoomForHeading(
  widths: readonly number[],
  heading: string,
  {
    columns,
    page,
    sizes,
    worthIt,
    lettersWith,
  }: {
    columns: readonly number[];
    page: number;
    sizes: readonly number[];
    worthIt: number;
    lettersWith: (widths: readonly number[]) => number;
  },
): readonly number[] {
  const present = sumOf(widths);
  const enough = hasChinese(heading) ? LARGE_LETTERS : Number.POSITIVE_INFINITY;
  const growing = sumOf(columns.map((index) => widths[index] ?? 0));
  const most = growing ? linesOfHeading(heading, present, HEADING_POINTS) : 1;
  const tried = Array.from({ length: most - 1 }, (_, index) => index + 1).flatMap((lines) =>
    sizes.flatMap((points) => {
      const needed = widthForHeading(heading, lines, points);
      if (needed > page) return [];
      const share = Math.max(0, needed - present) / growing;
      const wider = widths.map((width, index) => (columns.includes(index) ? width * (1 + share) : width));
      return [{ wider, letters: lettersWith(wider) }];
    }),
  );
  const largest = Math.max(lettersWith(widths), ...tried.map(({ letters }) => letters));
  return tried.find(({ letters }) => letters >= worthIt * Math.min(enough, largest))?.wider ?? widths;
}

const widthForHeader = (width: number, header = "") => widthForLines(width, [header], sizeInBold(header));

const valueIn = (cell: z.infer<typeof cellSchema> | undefined) =>
  typeof cell === "object" ? cell?.value : cell;

const numberFormatOf = (format: string | undefined) => format && { numFmt: NUMBER_FORMATS[format] ?? format };

/** The other columns of figures tell whether the workbook's decimals stand behind a comma. */
function usualMark(sheets: readonly Sheet[]): boolean | undefined {
  const marks = new Set<boolean | undefined>();
  for (const { columns, rows } of sheets)
    for (const [index, { format = "" }] of columns.entries())
      if (/[0#]/.test(NUMBER_FORMATS[format] ?? format))
        marks.add(areWithComma(rows.map((row) => valueIn(row[index]))));
  marks.delete(undefined);
  return marks.size === 1 ? marks.has(true) : undefined;
}

/** A figure that was written as text would be left out of every sum. One that may be another number stays text. */
function figureOrText(value: Cell["value"], format = "", isAmongCommas?: boolean): Cell["value"] {
  if (typeof value !== "string") return value;
  const time = format in NUMBER_FORMATS || !showsTime(format) ? null : timeNumber(value);
  if (time !== null) return time;
  const code = NUMBER_FORMATS[format] ?? format;
  if (!/[0#]/.test(code) || (/[%٪]/.test(value) && !code.includes("%"))) return value;
  const whole = format === "integer" ? wholeFigureIn(value) : null;
  if (whole !== null || (isAmongCommas === undefined && isUnclear(value))) return whole ?? value;
  return figureIn(value, isAmongCommas) ?? value;
}

/** In a column of texts nothing is a formula, so that data from outside cannot become one. */
const isFormula = ({ value, format }: Cell) =>
  format !== "text" && typeof value === "string" && value.startsWith("=");

const isFigure = (cell: Cell) =>
  (isFormula(cell) && typeof cell.result !== "string") ||
  (typeof cell.value === "number" && cell.format !== "text") ||
  /^date/.test(cell.format ?? "");

/** A day or a time of day. Hours that somebody has worked are an amount. */
const isMoment = ({ format = "" }: Cell) => {
  const code = NUMBER_FORMATS[format] ?? format;
  return showsDays(code) || (showsTime(code) && !/\[[hms]+\]/i.test(code));
};

function widthOf(cell: Cell, widthOfText: WidthOf = textWidth): number {
  const { value, format = "", result } = cell;
  const timeFormat = showsTime(NUMBER_FORMATS[format] ?? format) ? format : undefined;
  if (momentOf(cell) || (isFormula(cell) && isForDays(cell)))
    return textWidth(longestDay(NUMBER_FORMATS[format] ?? format));
  if (isFormula(cell)) {
    // It may give other words later, such as "order more".
    const words = String(value)
      .split('"')
      .filter((_, index) => index % 2);
    const shown = { value: result ?? null, format: timeFormat ?? "" };
    const known = result === undefined ? FIGURE_WIDTH : widthOf(shown, widthOfText);
    return Math.max(known, ...words.map(widthOfText));
  }
  if (timeFormat && typeof value === "number") return textWidth(longestTime(value, timeFormat));
  return widthOfText(
    typeof value === "number" ? `${Math.round(value).toLocaleString("en")}.00 ¥` : String(value ?? ""),
  );
}

/** Each number is the next one, so none will ever be a long figure. */
function countsRows(cells: readonly Cell[]): boolean {
  const numbers = cells.flatMap(({ value }) => value ?? []);
  return numbers.length > 1 && numbers.every((value, index) => value === index + 1);
}

/** With what stands before and behind its digits, such as a currency or "%". */
const FIGURE_CODE = /^((?:"[^"]*"|[\p{Sc} ])*)[#,0]+(?:\.(0+))?((?:"[^"]*"|[\p{Sc}% ])*)$/u;

/** A format may have parts for figures above and below zero, and for zero. The figure's own sign stands for that in the part. */
function partForValue(code: string, value: number): string {
  const [usual = "", below = usual, zero = usual] = code.split(";");
  return (value < 0 ? below : value === 0 ? zero : usual).replace(/^(?:\[\w+\])?-?/, "");
}

/** Of its column, without room for what may be written there later. */
function leastWidthOf(cell: Cell): number {
  const { value, format = "", result = value } = cell;
  const code = NUMBER_FORMATS[format] ?? format;
  if (typeof result === "number" && showsTime(code) && !showsDays(code)) return widthOf(cell) + BESIDE_FIGURE;
  if (!code && typeof value === "number") return textWidth(String(value)) + BESIDE_FIGURE;
  const part = partForValue(code, Number(result));
  // Such as "-" for zero.
  if (code.includes(";") && !/[#0?]/.test(part)) return textWidth(part.replaceAll('"', "")) + BESIDE_FIGURE;
  const shown = FIGURE_CODE.exec(part);
  if (!shown || typeof result !== "number") return columnWidth(widthOf(cell));
  const [, before = "", { length: digits } = "", unit = ""] = shown;
  const figure = (unit.includes("%") ? 100 * result : result).toLocaleString("en", {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
  return textWidth(figure + (before + unit).replaceAll('"', "")) + BESIDE_FIGURE;
}

const linesOf = (cell: Cell, width: number, size?: number) =>
  typeof cell.value === "string" && !isFormula(cell) ? linesIn(cell.value, width, size) : 1;

function storedValue(cell: Cell, row: number): ExcelJS.CellValue {
  const { value, format } = cell;
  if (isFormula(cell)) return { formula: String(value).slice(1).replaceAll("{row}", String(row)) };
  if (format === "text") return value === null ? null : String(value);
  const moment = momentOf(cell);
  if (moment) return new Date(Date.parse(moment.day) + moment.time * DAY_MS);
  return value;
}

/** A day that its cell is to show as a date. */
const momentOf = (cell: Cell) => (isForDays(cell) ? momentIn(String(cell.value)) : null);

const isForDays = ({ format = "" }: Cell) => showsDays(NUMBER_FORMATS[format] ?? format);

const runsFromRight = ({ columns }: Sheet) =>
  directionOf(columns.map(({ header }) => header).join("\n")) === "rtl";

/** The single cells that any formula names, whatever their sheet, but for what a row of totals counts from its own. */
function cellsRead(sheets: readonly Sheet[]): ReadonlySet<string> {
  const read = new Set<string>();
  const add = (text: unknown) => {
    if (typeof text !== "string" || !text.startsWith("=")) return;
    for (const cell of text.match(CELL) ?? []) read.add(cell.replaceAll("$", "").toUpperCase());
  };
  for (const { columns, rows } of sheets) {
    for (const { formula, total } of columns) {
      add(formula);
      if (total?.includes("!")) add(total);
    }
    for (const row of rows) for (const cell of row) add(valueIn(cell));
  }
  return read;
}
const CELL = /\$?\b[a-z]{1,3}\$?\d+\b/gi;

function totalOf(sheet: Sheet, index: number, letter: string, isOfShown: boolean): Cell {
  const { columns, rows, totalLabel } = sheet;
  const { total, format, header = "" } = columns[index] ?? {};
  if (total?.startsWith("=")) return { value: total, format };
  const top = headerRow(sheet);
  const cells = `${letter}${top + 1}:${letter}${top + rows.length}`;
  if (total && isOfShown) return { value: `=SUBTOTAL(${total === "sum" ? 109 : 101},${cells})`, format };
  if (total) return { value: `=${total.toUpperCase()}(${cells})`, format };
  const isAverage = columns.every((column) => !column.total || column.total === "average");
  const labels = isAverage ? ["平均", "المتوسط", "Average"] : ["合计", "الإجمالي", "Total"];
  const usualLabel = labels[hasChinese(header) ? 0 : runsFromRight(sheet) ? 1 : 2] ?? "";
  return { value: index === 0 ? (totalLabel ?? usualLabel) : null, format: "text" };
}

/**
 * With one decimal more than whole figures have, since averages of classes or months lie close together. Without a format, Excel
 * would show all that it has.
 */
function formatOfAverage(format: string | undefined, body: readonly Cell[] = []): string {
  if (!format) {
    const places = body.map((cell) =>
      isFormula(cell) ? 2 : typeof cell.value === "number" ? `${cell.value}`.split(".")[1]?.length : 0,
    );
    return `0.${"0".repeat(places.reduce((most: number, one = 0) => Math.max(most, one), 1))}`;
  }
  const code = NUMBER_FORMATS[format] ?? format;
  if (showsDays(code) || showsTime(code) || /\?\/|E[+-]/.test(code)) return format;
  return code.replace(/"[^"]*"|\\.|\[[^\]]*\]|[#0,?]*[#0](?:\.[#0?]*)?/g, (part) =>
    /^[#0,?]+$/.test(part) ? `${part}.0` : part,
  );
}

/** A column without anything in it waits for ticks, marks or signatures, often on paper. */
const isToFillIn = (series: readonly Sheet[], column: number) =>
  series.every(
    ({ columns, rows }) =>
      !columns[column]?.formula && rows.every((row) => (valueIn(row[column]) ?? "") === ""),
  );

/** Such as a mark out of 20, which takes no more room than its heading. Words do. */
const isForFigure = ({ format = "text", header }: Partial<Sheet["columns"][number]> = {}) =>
  format !== "text" || /\p{Nd}/u.test(header ?? "");

/** Money, as its format or heading says, or what is counted in thousands. */
function isAmount(
  { format = "", header = "" }: Partial<Sheet["columns"][number]> = {},
  cells: readonly Cell[],
): boolean {
  if (/\p{Sc}/u.test(format + header)) return true;
  if (format !== "year" && cells.some(({ value }) => typeof value === "number" && value >= 1000)) return true;
  const unit = /[(（]([^()（）]+)[)）]/.exec(header)?.[1];
  return unit !== undefined && namesOfCurrency(unit).size > 0;
}

const headersOf = ({ columns }: Sheet) => JSON.stringify(columns.map(({ header }) => header));

const SIDES = ["left", "right"] as const;

/** In a form, lines at the sides tell to which column a tick belongs. Null elsewhere. */
function styleOf(
  role: "header" | "body" | "section" | "total",
  { font, accent }: { font: Partial<ExcelJS.Font>; accent: string },
  sideLines: readonly (typeof SIDES)[number][] | null,
): Partial<ExcelJS.Style> {
  const isForm = sideLines !== null;
  const colour = (hex: string) => ({ argb: `FF${hex}` });
  const fill = (hex: string): ExcelJS.Fill => ({ type: "pattern", pattern: "solid", fgColor: colour(hex) });
  const line = (hex: string) => ({ style: "thin", color: colour(hex) }) as const;
  const sides = (hex: string) => Object.fromEntries((sideLines ?? []).map((side) => [side, line(hex)]));
  if (role === "header")
    return {
      font: { ...font, bold: true, color: colour(COLOURS.paper) },
      fill: fill(accent),
      ...(isForm && { border: { ...sides(COLOURS.paper) } }),
    };
  if (role === "body" || role === "section") {
    const hex = isForm ? COLOURS.quiet : COLOURS.line;
    const letters = role === "section" ? { ...font, bold: true, color: colour(accent) } : font;
    return { font: letters, border: { bottom: line(hex), ...sides(hex) } };
  }
  return {
    font: { ...font, bold: true },
    fill: fill(COLOURS.shade),
    border: { top: line(accent), ...(isForm && { bottom: line(COLOURS.quiet) }), ...sides(COLOURS.quiet) },
  };
}
