import { distinct, forSearch } from "../values/index.ts";
import { namesCode, namesLock } from "./secret-names.ts";
import { isIssuedNumber } from "./value-forms.ts";

/* Where a value stands in a text: what names it, and whether it is one of many of its kind. */

/** A line, or one cell of a table. */
export interface Part {
  readonly text: string;
  /** The heading of its column, or the line above. */
  readonly label: string;
  /** The heading that names a lock, where this may tell how it opens. */
  readonly lock: string;
  readonly isCell: boolean;
  /** What else stands in its row. */
  readonly row: readonly [before: string, after: string];
}

/** Lines, long ones in several pieces, and what separates them. What can hold no secret is a plain string. */
export function piecesOf(text: string, hasNames: boolean, hasLocks: boolean): (string | Part)[][] {
  let table: Table | null = null;
  let label = "";
  let lock = "";
  let linesBelow = 0;
  const signBefore = signsIn(text);
  return text
    .split(/((?:^|\r?\n)\[exit code \d[^\n]*|\\n|\r?\n)/)
    .flatMap((line, index) =>
      index % 2 === 0 && line.length > 400 ? (line.match(/.{1,300}(?:[\s,;}&]|$)|.{1,300}/gs) ?? []) : line,
    )
    .map((piece, index, pieces) => {
      if (!/[\p{L}\p{N}]/u.test(piece) || piece === "\\n" || OWN_LINE.test(piece)) return [piece];
      const next = pieces[index + 2] ?? "";
      // Above the files that `ls` lists stands their size.
      const isTotal = PRINTED.test(next) && /^\p{L}+ \d+$/u.test(piece) && !namesCode(piece);
      if (isTotal || PRINTED.test(piece) || LINES_READ.test(piece)) return [piece];
      const number = numberBefore(piece, [pieces[index - 2], next]);
      const lead = number + signBefore(piece.slice(number.length));
      const line = piece.slice(lead.length);
      const cells = table ? line.split(table.separator) : [];
      // Empty cells at the end may be missing.
      const row = cells.length > 1 ? table : null;
      table = (hasNames ? tableOf(line, next) : null) ?? row;
      if (row && table === row)
        return [
          lead,
          ...cells.map((text, index) => ({
            ...{ text, label: row.names[index] ?? "", lock: "", isCell: true },
            row: [cells.slice(0, index).join(""), cells.slice(index + 1).join("")] as const,
          })),
        ];
      linesBelow++;
      if (hasLocks && isLabel(line) && !/\p{N}|[.。]$/u.test(line) && namesLock(line))
        [lock, linesBelow] = [nameIn(line), 0];
      else if (linesBelow > MOST_BELOW) lock = "";
      const above = label;
      // It may stand above several numbers.
      if (/\p{L}/u.test(line) && !isIssuedNumber(line.trim())) label = isLabel(line) ? nameIn(line) : "";
      const isCell = table !== null;
      return [lead, { text: line, label: isCell ? "" : above, lock, isCell, row: ["", ""] }];
    });
}

/** It tells which step of the model's own command has failed. */
const OWN_LINE = /^\r?\n?\[exit code \d/;

/** Of the lines that may tell how to open the lock above them. */
const MOST_BELOW = 6;

/** The engine numbers the lines that it reads, and our extractor names the place of each row of a workbook. */
export const LINE_NUMBER = /^(?:\d+: )?A\d+: (?=\|)|^\d+: /;

/** What it says below them. */
const LINES_READ = /^\((?:End of file|Showing lines|Output capped)\b/;

/** `grep` does too, maybe behind the file's name, and marks so those around what it has found. A combination may begin like that. */
function numberBefore(line: string, around: readonly (string | undefined)[]): string {
  const [found = "", number] = FOUND_LINE.exec(line) ?? [];
  const isNext = (other = "") => Math.abs(Number(FOUND_LINE.exec(other)?.[1]) - Number(number)) === 1;
  const isNumbered = !/^\d/.test(line.slice(found.length)) && around.some(isNext);
  return LINE_NUMBER.exec(line)?.[0] ?? (isNumbered ? found : "");
}

const FOUND_LINE = /^(?:[^\s:]*[./][^\s:]*?[:-])?(\d+)[:-]/;

/** What a diff or a quote sets before each line. Elsewhere a figure may have such a sign itself. */
function signsIn(text: string): (line: string) => string {
  const sign = /(?:^|\n|\\n)@@ -\d/.test(text)
    ? /^(?:\+\+|--|[+-])/
    : /^(?:(?:> ?)+|\+{1,2}(?!\d)|-(?![-\d]))/;
  return (line) => sign.exec(line)?.[0] ?? "";
}

/** Files as `ls` lists them, how much Git has changed in each, the headings of our own extractor, and whom a calendar or contact is about. */
const PRINTED =
  /^UID:[\w@.-]+$|^(?:TEL|ATTENDEE|ORGANIZER);[A-Z-]+=|^ \S*:mailto:|^[-bcdlps](?:[-r][-w][-xsStT]){3}|^ \S.* \| +\d+ [+-]+$|^ \d+ files? changed, \d|^## (?:Sheet:|Headers and footers)/;

/** Our scripts write a row as "A: Tea | B: 12 | C: 2100". The letter of a column names nothing, nor does a figure on the way to the words. */
const COLUMNS = /(?<=\| )(?:[A-Z]{1,3}: [^|\p{L}]*\| )*[A-Z]{1,3}: $/u;

export const nameIn = (before: string): string =>
  before
    .replace(COLUMNS, "")
    .split(/[,;|{}\t]|\s{2,}|":\s*"/)
    .map((piece) => piece.replace(/^(?:[-*] )?[\s"'`*]+|[\s"'`*:=：→-]+$/g, ""))
    .findLast(Boolean)
    ?.slice(-60) ?? "";

/** Letters and lists put a name, or the account, above what opens it. */
const isLabel = (line: string) => line.length < 60 && /\p{L}/u.test(line) && !/[=;{}"'`<>]|,$/.test(line);

interface Table {
  readonly separator: RegExp;
  readonly names: readonly string[];
}

/** A cell in quotation marks may hold the separator. */
const NOT_QUOTED = `(?=(?:[^"]*"[^"]*")*[^"]*$)`;
const SEPARATORS = [`,${NOT_QUOTED}`, `;${NOT_QUOTED}`, "\\t", "\\|", " {2,}"].map(
  (each) => new RegExp(`(${each})`),
);

/** Browsers and mail programs export passwords as tables, and programs print them so. */
function tableOf(line: string, next: string): Table | null {
  if (line.length > 1000 || !namesCode(line)) return null;
  for (const separator of SEPARATORS) {
    const names = line.split(separator).map(coreOf);
    const areNames = names.every((name) => /^(?:\p{L}[\p{L}\p{M}\p{N} _/().-]{0,40}|[,;|]?)$/u.test(name));
    // With two columns it could be a sentence.
    const isTable = names.length > 3 || (names[0] && names[2] && next.split(separator).length === 3);
    if (areNames && isTable && names.some(namesCode)) return { separator, names };
  }
  return null;
}

export const coreOf = (cell: string) => cell.replace(/^[\s"'*([{]+|[\s"'*)\]},]+$/g, "");

/** What stands before a value in its line, the value, and what follows. */
type Place = readonly [before: string, value: string, after: string];

const NUMBER = /^-?\d+(?:\.\d+)?$/;
const CELL_END = /[|;,\t]/;

/** Tells whether the others in its column show that a value was counted, measured or given out, and opens nothing. */
export function dataIn(text: string): (place: Place, isCode?: boolean) => boolean {
  let columns: ReturnType<typeof columnsOf> | undefined;
  return ([before, value, after], isCode) => {
    const index = before.split(CELL_END).length - 1;
    const cells = (before + value + after).split(CELL_END);
    if (cells[index]?.trim() !== value) return false;
    columns ??= columnsOf(text);
    const column = columns.get(`${cells.length} ${index}`);
    if (NUMBER.test(forSearch(value))) return column?.hasData === true;
    if (cells.length < 2 || !column) return false;
    return (isCode ? column.isCounted : column.hasIds) || (column.hasNames && isIssuedNumber(value));
  };
}

/** Tells whether a program has held a number against another one, as a failed test does with an amount: "4900 !== 4950". */
export function comparedIn(text: string): (value: string) => boolean {
  let numbers: ReadonlySet<string> | undefined;
  return (value) => {
    numbers ??= new Set(
      Array.from(text.matchAll(/(?<![\w.])(\d+) [!=]==? (\d+)(?![\w.])/g), ([, ...both]) => both).flat(),
    );
    return numbers.has(value);
  };
}

function columnsOf(text: string) {
  const columns = new Map<string, string[]>();
  const signBefore = signsIn(text);
  for (const each of text.split(/\\n|\r?\n/)) {
    const line = each.replace(LINE_NUMBER, "");
    const cells = line.slice(signBefore(line).length).split(CELL_END);
    for (const [index, cell] of cells.entries()) {
      const name = `${cells.length} ${index}`;
      const column = columns.get(name) ?? [];
      column.push(cell.trim());
      columns.set(name, column);
    }
  }
  return new Map([...columns].map(([name, cells]) => [name, natureOf(cells)]));
}

function natureOf(cells: readonly string[]) {
  const numbers = cells.map(forSearch).filter((cell) => NUMBER.test(cell));
  // Too short or too exact to open a lock.
  const areAmounts = numbers.some((each) => !/^\d{4,8}$/.test(each));
  const different = new Set(numbers.map(Number));
  const next = [...different].filter((each) => different.has(each + 1));
  const names = cells.filter((cell) => /^[A-Z]{2,}(?:[-./][A-Z]+)*$/.test(cell));
  return {
    hasData: areAmounts || (next.length > 1 && next.length >= different.size / 2),
    hasIds: cells.filter(isIssuedNumber).length > 2,
    // "OAK-W", "SKIRT": among them, "DR-SH6" is the short name of something too.
    hasNames: names.length > 2 && names.length > cells.filter(Boolean).length / 2,
    isCounted: areCounted(distinct(cells.filter(isIssuedNumber))),
  };
}

/** "P1009", "P1014", "P1002": that codes which somebody has made up lie so close is less likely than one in ten thousand. */
function areCounted(cells: readonly string[]): boolean {
  const numbers = cells.map((cell) => Number(cell.replace(/\D/g, "")));
  const [form = "", ...others] = distinct(cells.map((cell) => cell.replace(/\d/g, "0")));
  const share = (Math.max(...numbers) - Math.min(...numbers)) / 10 ** form.replace(/\D/g, "").length;
  return cells.length > 2 && others.length === 0 && cells.length * share ** (cells.length - 1) < 1e-4;
}
