/*
 * A CSV file says how each cell reads, and not what it is. One that Excel would show otherwise as a number or a date stays
 * the text that it is: an order's number would lose its last digits, and a postcode its zeros.
 */
import path from "node:path";
import type ExcelJS from "exceljs";
import { decodeText, isPlainText, withLostSigns } from "../../../shared/charsets/index.ts";
import { columnLetters } from "../../../shared/sheet-cells/index.ts";
import { directionOf } from "../../../shared/text-direction/index.ts";
import { readTable } from "../../../shared/text-files/index.ts";
import { withPlainDigits } from "../../../shared/values/index.ts";
import { CJK_FONT, hasChinese, LATIN_FONT, textWidth } from "../look.ts";
import { refusal } from "../office-call.ts";
import { type Amounts, amountsIn, readAmount } from "./amounts-with-marks.ts";
import { areWithComma, areWithThousands, figureIn, isAmount, isUnclear } from "./figures-as-text.ts";
import { halfOfDay } from "./names-of-times.ts";
import { columnWidth } from "./row-heights.ts";
import { streamed } from "./streamed-workbook.ts";
import { DAY_MS, FIRST_DAY, momentIn, timeNumber } from "./times.ts";
import { areDays } from "./typed-days.ts";

const MAX_ROWS = 2 ** 20;
const SAMPLE_BYTES = 4096;
/** The first line of a table, and not of a web page. */
const LINE_WITH_TABS = /^(?!\s*<)[^\r\n]*\t/;
const DAYS_BEFORE_1970 = 25_569;
const DIGIT = /\p{Nd}/u;
const WITH_MARK = /\p{Nd}[.,'’ ]\p{Nd}/u;
/** Most are, and each of millions would be read in several ways. */
const SHORT_NUMBER = /^(?:0|-?[1-9]\d{0,9})$/;
/** Names an order, a card, a postcode or a telephone, and counts nothing. */
export const CODE = /^(?:0\d+|\d{16,}|\+\d{7,})$/;
/** So that Excel leaves the text alone. */
const KEPT_AS_TEXT = /^="([^"]*)"$/;
/** Programs write these of very large and small results. Without its sign, as in 2E10, it may be a name. */
const SCIENTIFIC = /^-?\d(?:\.(\d+))?e[+-]\d{2,3}$/i;
const DATE = /^(\d{1,4})([./-])(\d{1,2})\2(\d{1,4})(?:([ T])((\d\d?):\d\d(:\d\d)?)(\.\d+)?)?$/;
const ORDERS = ["ymd", "dmy", "mdy"] as const;
/** As in "10/31/2026 02:00 PM", "2:00 p.m." and "2026/10/31 下午2:00". */
const HALVED_CLOCK =
  /^((?:[\d./-]+(?:\s+|(?=\p{L})))?)((?:\p{L}[\p{L}\p{M}.\s]*)?)(\d\d?)(:\d\d(?::\d\d)?(?:\.\d+)?)\s*((?:\p{L}[\p{L}\p{M}.\s]*)?)$/u;
/** Which Excel writes so. */
const HALF_IN_ENGLISH = /^[ap]\.?\s*m\b/i;

type Order = (typeof ORDERS)[number];
interface Cell {
  readonly value: string | number;
  /** As it was written. */
  readonly format?: string;
}

const MAY_BE_EITHER =
  "In these columns either the day or the month may stand first, so that their dates stay texts, and no formula counts with them. Where that matters, find out which it is, and write them as 2026-11-30 with set_cells.cjs.";
const TOO_EARLY =
  "Excel has no dates before March 1900, so those of these columns are texts, and no formula counts with them.";
const IN_OTHER_WAYS =
  "In these columns, days stay texts, since they are written in other ways than as 2026-11-30, 30.11.2026 or 11/30/2026, with or without a time behind them. Excel then can't filter by month, and no formula counts with them. Where that matters, write them as 2026-11-30 or 2026-11-30 14:05 with set_cells.cjs.";
const MAY_BE_AMOUNTS =
  "In these columns, some figures stay texts, and no formula counts with them: they may be names, as Room 12 is, be in different units, or have a sign or point of unclear meaning. Where they are amounts, write them as numbers with set_cells.cjs before you add them up.";
const WITH_THEIR_UNIT =
  'In these columns each cell is a number now, and only its format shows the word beside it: formulas, scripts and the extracted text have 20, and not CHF 20. Where they are names or days, as Room 12 and 12 May are, write them anew with set_cells.cjs and "format": "text".';
const WITH_THOUSANDS =
  "In these columns 1.200 was taken for 1200, since other figures there have no decimals. Where it is little more than 1, write these figures anew with set_cells.cjs.";

/** By what it holds: some programs give a workbook the name of a table, and many a table that of a workbook. */
export function isDelimitedTable(extension: string, content: Uint8Array): boolean {
  const text = decodeText(content.subarray(0, SAMPLE_BYTES));
  if (!isPlainText(text)) return false;
  return [".csv", ".tsv"].includes(extension) || (extension === ".xls" && LINE_WITH_TABS.test(text));
}

/** A workbook that shows what the file says, with what the agent must know of it. */
export async function workbookOfTable(
  file: string,
  content: Uint8Array,
): Promise<{ content: Uint8Array; toCheck: object }> {
  const text = withLostSigns(decodeText(content));
  const { separator, rows: read } = readTable(text);
  const rows = [...read];
  if (rows.length > MAX_ROWS)
    throw refusal(
      "TOO_MANY_ROWS",
      `${file} has ${rows.length} rows, and a sheet has room for ${MAX_ROWS}. Part it first.`,
    );
  const columns = Array.from(
    { length: rows.reduce((most, row) => Math.max(most, row.length), 0) },
    // Of hundreds of thousands of dates and amounts most are alike.
    (_, index) => [...new Set(rows.map((row) => row[index] ?? ""))],
  );
  const amounts = columns.map(amountsIn);
  const marks = new Set(
    columns.map((column, index) => marksOf(column, amounts[index])).filter((mark) => mark !== undefined),
  );
  // A decimal comma would part the cells there.
  const usualMark = marks.size === 1 ? marks.has(true) : separator === "," ? false : undefined;
  const readers = columns.map((column, index) => readerOf(column, amounts[index], usualMark));
  const named = (kind: Reader["datesLeft"]) =>
    readers.flatMap(({ datesLeft }, index) => (datesLeft === kind ? columnLetters(index + 1) : []));
  const [either, early, unread] = [named("either"), named("early"), named("unread")];
  const unsure = readers.flatMap(({ leavesAmounts }, index) =>
    leavesAmounts ? columnLetters(index + 1) : [],
  );
  const grouped = readers.flatMap(({ takesThousands }, index) =>
    takesThousands ? columnLetters(index + 1) : [],
  );
  const units = amounts.flatMap((one, index) =>
    one?.isByColumn && !readers[index]?.leavesAmounts ? columnLetters(index + 1) : [],
  );
  const font = { name: hasChinese(text) ? CJK_FONT : LATIN_FONT, size: 10 };
  const styles = new Map<string, Partial<ExcelJS.Style>>();
  const styleFor = (format = "", isInLines = false) => {
    const kind = `${format} ${isInLines}`;
    const made = {
      font,
      ...(format && { numFmt: format }),
      ...(isInLines && { alignment: { wrapText: true } }),
    };
    return styles.get(kind) ?? styles.set(kind, made).get(kind) ?? made;
  };
  const made = await streamed((workbook) => {
    const sheet = workbook.addWorksheet(sheetName(file), {
      views: [{ rightToLeft: directionOf(rows[0]?.join("\n") ?? "") === "rtl" }],
    });
    for (const [index, column] of columns.entries()) {
      const lines = column.flatMap((one) => (one.includes("\n") ? one.split("\n") : one));
      const widest = lines.reduce((most, line) => Math.max(most, textWidth(line)), 0);
      sheet.getColumn(index + 1).width = columnWidth(widest);
    }
    for (const [number, row] of rows.entries()) {
      const target = sheet.getRow(number + 1);
      for (const [index, written] of row.entries()) {
        const { value, format } = readers[index]?.read(written) ?? { value: written };
        if (value === "") continue;
        const cell = target.getCell(index + 1);
        cell.value = value;
        cell.style = styleFor(format, written.includes("\n"));
      }
      target.commit();
    }
  });
  return {
    content: made,
    toCheck: {
      ...(either.length > 0 && { datesAsText: { columns: either, note: MAY_BE_EITHER } }),
      ...(unread.length > 0 && { datesNotRead: { columns: unread, note: IN_OTHER_WAYS } }),
      ...(early.length > 0 && { datesTooEarly: { columns: early, note: TOO_EARLY } }),
      ...(unsure.length > 0 && { amountsAsText: { columns: unsure, note: MAY_BE_AMOUNTS } }),
      ...(grouped.length > 0 && { pointsBetweenThousands: { columns: grouped, note: WITH_THOUSANDS } }),
      ...(units.length > 0 && { unitsInFormat: { columns: units, note: WITH_THEIR_UNIT } }),
    },
  };
}

const sheetName = (file: string) =>
  path
    .basename(file, path.extname(file))
    .replace(/[*?:\\/[\]]|^'|'$/g, " ")
    .slice(0, 31)
    .trim() || "Table";

const marksOf = (column: readonly string[], amounts: Amounts | undefined) =>
  areWithComma([...column, ...(amounts?.figures ?? [])].filter((text) => WITH_MARK.test(text)));

interface Reader {
  readonly read: (text: string) => Cell;
  /** Why a column's dates are texts. */
  readonly datesLeft?: "either" | "early" | "unread";
  readonly leavesAmounts: boolean;
  /** Only the column tells that its points are no decimal ones. */
  readonly takesThousands?: boolean;
}

const isCode = (text: string) =>
  DIGIT.test(text) && (CODE.test(withPlainDigits(text)) || KEPT_AS_TEXT.test(text));

const wordsOf = (text: string) => KEPT_AS_TEXT.exec(text)?.[1] ?? text.replace(/^\t|\t$/g, "");

function readerOf(
  column: readonly string[],
  amounts: Amounts | undefined,
  usualMark: boolean | undefined,
): Reader {
  const ownMark = marksOf(column, amounts);
  const isGrouped =
    ownMark === undefined && areWithThousands([...column.slice(1), ...(amounts?.figures ?? [])]);
  const takesThousands = isGrouped && usualMark === undefined;
  // Where the other columns have decimal points, nobody can tell.
  const isUntold = isGrouped && usualMark === false;
  const isWithComma = isUntold ? undefined : (ownMark ?? (isGrouped || usualMark));
  // Above the amounts of a bank's table may stand the account.
  const isOfNames =
    !amounts?.mark &&
    column.some((text) => !SHORT_NUMBER.test(text) && isCode(text)) &&
    !column.some((text) => WITH_MARK.test(text) && numberIn(text, isWithComma));
  if (isOfNames) return { read: (text) => ({ value: wordsOf(text), format: "@" }), leavesAmounts: false };
  const dates = column.map((text) => clockOf(text)?.text ?? text).filter((text) => DATE.test(text));
  const fitting = ORDERS.map((order) => dates.filter((text) => dateIn(text, order)).length);
  const most = Math.max(...fitting);
  const [order, ...others] = ORDERS.filter((_, index) => most > 0 && fitting[index] === most);
  const isEarly = order && dates.some((text) => Number(dateIn(text, order)?.value) < FIRST_NUMBER);
  const isUnsure = others.length > 0 ? "either" : isEarly ? "early" : undefined;
  const known = new Map<string, Cell>();
  const look = (text: string): Cell => {
    if (SHORT_NUMBER.test(text)) return { value: Number(text) };
    if (!DIGIT.test(text)) return { value: text };
    const clock = clockOf(text);
    const plain = clock?.text ?? text;
    const time = (order && !isUnsure ? dateIn(plain, order) : null) ?? timeIn(plain);
    if (time) return { ...time, format: time.format?.replace(/h+(:.*)/, clock?.format ?? "$&") };
    return (
      numberIn(text, isWithComma) ?? amountIn(text, amounts?.mark, isWithComma) ?? { value: wordsOf(text) }
    );
  };
  const read = (text: string): Cell => {
    const cell = known.get(text) ?? look(text);
    known.set(text, cell);
    return cell;
  };
  const isLeft = (text: string) => typeof read(text).value === "string";
  const figures = column.slice(1).filter((text) => DIGIT.test(text));
  const hasNumbers = figures.some((text) => !isLeft(text));
  const leavesAmounts =
    amounts?.texts.some(isLeft) ||
    figures.some((text) => isLeft(text) && (hasNumbers ? isAmount(text) : isUnclear(text)));
  const datesLeft =
    isUnsure ?? (areDays(column.slice(1).filter((text) => text && isLeft(text))) ? "unread" : undefined);
  return { read, leavesAmounts, takesThousands, ...(datesLeft && { datesLeft }) };
}

/** A clock of twelve hours as one of 24, with what its format is to say. Null for any other text. */
function clockOf(text: string): { readonly text: string; readonly format: string } | null {
  // Most cells have no clock, or no words beside it.
  if (!/\p{Nd}:\p{Nd}/u.test(text) || !/\p{L}/u.test(text)) return null;
  const [, day = "", before = "", hour = "", rest = "", behind = ""] =
    HALVED_CLOCK.exec(withPlainDigits(text)) ?? [];
  const start = Boolean(before) === Boolean(behind) ? undefined : halfOfDay(before || behind);
  if (start === undefined || Number(hour) > 12) return null;
  const hours = String((Number(hour) % 12) + start).padStart(2, "0");
  const isEnglish = HALF_IN_ENGLISH.test(behind);
  return {
    text: `${day.trim()} ${hours}${rest}`.trim(),
    format: isEnglish ? `${"h".repeat(hour.length)}$1 AM/PM` : "$&",
  };
}

const numberOfDay = (day: string) => DAYS_BEFORE_1970 + Date.parse(day) / DAY_MS;
const FIRST_NUMBER = DAYS_BEFORE_1970 + FIRST_DAY / DAY_MS;

function dateIn(text: string, order: Order): Cell | null {
  const [
    ,
    first = "",
    mark = "",
    second = "",
    third = "",
    between = "",
    clock = "",
    hour = "",
    seconds,
    fraction = "",
  ] = DATE.exec(text) ?? [];
  // Nobody writes the month first with points.
  if (!first || (order === "mdy" && mark === ".")) return null;
  const parts = [first, second, third];
  const partOf = (letter: string) => parts[order.indexOf(letter)] ?? "";
  if (partOf("y").length !== 4) return null;
  const day = [partOf("y"), partOf("m").padStart(2, "0"), partOf("d").padStart(2, "0")].join("-");
  const moment = momentIn(clock ? `${day} ${clock}${fraction}` : day);
  if (!moment) return null;
  const codes = [...order].map((letter) => letter.repeat(partOf(letter).length));
  const time = clock && `${between === "T" ? '"T"' : " "}${clockCode(hour, seconds)}${fraction && ".000"}`;
  // Excel would put the mark of its own language for a slash.
  return {
    value: numberOfDay(moment.day) + moment.time,
    format: codes.join(mark === "/" ? "\\/" : mark) + time,
  };
}

const clockCode = (hour: string, seconds: string | undefined) =>
  `${"h".repeat(hour.length)}:mm${seconds ? ":ss" : ""}`;

function timeIn(text: string): Cell | null {
  const value = timeNumber(text);
  if (value === null) return null;
  const [hour = "", , seconds] = text.split(":");
  return {
    value,
    format: value < 1 ? clockCode(hour, seconds) : clockCode("h", seconds).replace("h", "[h]"),
  };
}

function numberIn(text: string, isWithComma: boolean | undefined): Cell | null {
  const plain = withPlainDigits(text);
  const [isScientific, places = ""] = SCIENTIFIC.exec(plain) ?? [];
  if (isScientific)
    return { value: Number(plain), format: `0${places && `.${"0".repeat(places.length)}`}E+00` };
  if (isWithComma === undefined && isUnclear(text)) return null;
  const value = figureIn(text, isWithComma);
  return value === null ? null : { value, format: formatOf(plain, value) };
}

/** With the sign or word of its column, which the cell then shows and no formula sees. */
function amountIn(text: string, mark: string | undefined, isWithComma: boolean | undefined): Cell | null {
  const amount = mark ? readAmount(text) : null;
  if (!amount || (amount.mark && amount.mark !== mark)) return null;
  const { figure, before, behind, minus, isSignInside } = amount;
  if (isWithComma === undefined && isUnclear(figure)) return null;
  const size = figureIn(figure, isWithComma);
  if (size === null) return null;
  const code = formatOf(amount.written, size);
  const quoted = (words: string) => words && `"${words}"`;
  const signed = (sign: string) =>
    `${isSignInside ? "" : sign}${quoted(before)}${isSignInside ? sign : ""}${code}${quoted(behind)}`;
  const formats = {
    "": signed(""),
    "-": isSignInside ? `${signed("")};${signed("-")}` : signed(""),
    "+": `${signed("+")};${signed("-")};${signed("")}`,
    "(": `${signed("")};(${signed("")})`,
  };
  return { value: minus === "-" || minus === "(" ? -size : size, format: formats[minus] };
}

/** With as many decimals, and the same marks. */
function formatOf(plain: string, value: number): string {
  const [, sign = "", written = "", share = ""] = /^([+-]?)(.*?)(\s*[%٪])?$/.exec(plain) ?? [];
  const [, before = written, decimals = ""] = /^(.*)[.,\u066b](\d+)$/.exec(written) ?? [];
  const whole = before.replace(/\D/g, "");
  const size = Number(`${whole}.${decimals}`) / (share ? 100 : 1);
  const isDecimal = decimals !== "" && size === Math.abs(value);
  // The last digits of a computed value are noise, and Excel has none of them.
  if (isDecimal && whole.length + decimals.length > 15) return "General";
  const isGrouped = /\d\D/.test(isDecimal ? before : written);
  const code = `${isGrouped ? "#,##0" : "0"}${isDecimal ? `.${"0".repeat(decimals.length)}` : ""}${share.replace("٪", "%")}`;
  return sign === "+" ? `+${code};-${code};${code}` : code;
}
