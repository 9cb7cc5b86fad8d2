import { forSearch } from "../../shared/values/index.ts";
import { namesCode, namesPassword, PASSWORD } from "./secret-names.ts";
import {
  couldBePassword,
  isCodeNumber,
  isIssuedKey,
  isIssuedNumber,
  isMachineMade,
  isOdd,
  isPasswordLike,
} from "./value-forms.ts";

/*
 * What in a tool's result could be a password or a key. Names and looks only raise the question here: what opens something
 * is decided by a model, which gets the lines without these values.
 */

export interface Candidate {
  readonly value: string;
  /** What stands before it, or above. */
  readonly name: string;
  /** Nothing else looks like it. */
  readonly isSure?: boolean;
}

/** Puts something else, or the same again, in the place of a value. */
export type Change = (candidate: Candidate) => string;

/** Enough to hide it where nobody can be asked. */
export const isLikely = ({ value, name, isSure }: Candidate): boolean =>
  isSure || isPasswordLike(value) || isMachineMade(value) || value.includes(" ") || namesPassword(name);

/** A file in which somebody, or a program, keeps passwords. Code about them has other endings. */
const IS_LIST = new RegExp(
  `(?:${PASSWORD}|pass(?!port|ag)|log-?in|zugang)[\\p{L}\\d_ -]*\\.(?:txt|md|csv|docx?|odt|rtf|pdf|xlsx?|ods)(?!\\w)|` +
    "\\.(?:\\w*pass\\w*|netrc|[\\w-]*credentials)(?!\\w)",
  "u",
);

const PRIVATE_KEY =
  /(-----BEGIN ([A-Z ]{0,30}PRIVATE KEY(?: BLOCK)?)-----)((?:(?!-----END)[\w+/=\s:\\,-]){100,})/g;
/** The words that open a purse of coins stand alone. */
const PURSE_WORDS = /^[\s\d.:]*((?:[a-z]{3,8}[ ,]+){11,23}[a-z]{3,8})\s*$/;

/** As programs find them in their environment. Whatever a person has set there may be a word too. */
const SETTING =
  /^\s*(?:export |ENV |- )?([A-Z][A-Z\d_]{2,60})\s?=\s?(["']?)([^\s"'`$(/][^"'`$(/]{4,200}?)\2(?:\s+#.*|\s*)$/;

/** Also with what it is for, or since when: "Password (new)". */
const NAME = String.raw`[*_(]{0,3}\\?["'\x60]?[\p{L}\p{N}_.-]{0,40}(?:${PASSWORD})[\p{L}\p{N}_. -]{0,30}?(?: \([^()]{1,30}\))?\\?["'\x60]?`;
/** Markdown prints names in bold. */
const COLON = String.raw`[*_]{0,2}\s{0,3}(?:=>|[:=：→])[*_]{0,2}\s{0,9}`;

/** Where a value can stand, in folded text. */
const PLACES = {
  // Colors, and words as mails encode them.
  skipped: String.raw`(?<skipped>\x1b\[[\d;]*m|=\?[\w-]{2,20}\?[bq]\?[^\s?]*\?=)`,
  // Else an address stays as it is: the links in letters and on pages are full of what looks like keys.
  address: String.raw`(?<address>[a-z][\w+.-]{1,20}://)(?:(?<user>[^\s/:@"'<>]{0,100}:)(?<inAddress>[^\s/@"'<>]{3,200})(?=@))?[^\s"'<>]*`,
  phrase: String.raw`${NAME}${COLON}(?<phrase>\p{L}+(?: \p{L}+){1,3})(?=\s*$)`,
  named:
    String.raw`${NAME}(?:${COLON}|\s(?=["„“«])|\s[–—-]\s|[^<>]{0,30}>(?:<\w+>)?|,\s{0,3}(?=["'])|是|は|\s(?:is|ist|lautet|est|es|e|ar|er|je|هي|هو|это)\s)` +
    String.raw`(?:[„“«]\s?(?<inQuotes>[^„“”«»]{3,60}?)\s?[“”»]|(?<quote>\\?["'\x60])(?<quoted>(?:(?!\k<quote>).){3,200})\k<quote>|(?<lone>[^\s"'\x60<>，。（）]{3,200})(?=\s*$|\\?["'\x60]|\s+[(#;]|[,;]\s|[)（），。<]))`,
  // Where something names them, codes are also written as "739 204" or "7-3-9-1".
  grouped: String.raw`(?<grouped>(?<![\p{N}.,:/-])\p{Nd}{1,4}(?:[ -]\p{Nd}{1,4}){1,5}(?![\p{L}\p{N}]|[.,:/-]\p{N}))`,
  sign: String.raw`(?<sign>["'\x60])(?<whole>(?![\w+.-]{2,20}://|[,:])[^\s"'\x60]{4,200})\k<sign>`,
  // Long numbers are written in groups.
  token: String.raw`(?<token>(?:\p{Lu}{2}\d\d )?\p{Nd}{4}(?: \p{Nd}{2,4})+(?![\p{L}\p{N}])|[^\s\p{sc=Han}"'\x60,;|<>()[\]{}=:，；：。（）「」\\\x00-\x1f]+)`,
};
const PLACE = new RegExp(Object.values(PLACES).join("|"), "gu");
/** The same, and much faster, where no password is named, or nothing at all. */
const CODE_PLACES = { ...PLACES, phrase: "(?!)", named: "(?!)" };
const CODE_PLACE = new RegExp(Object.values(CODE_PLACES).join("|"), "gu");
const UNNAMED_PLACE = new RegExp(Object.values({ ...CODE_PLACES, grouped: "(?!)" }).join("|"), "gu");

export const changeCandidates = (text: string, source: string, change: Change): string =>
  changeInPieces(text, source, change).join("");

/** What is known of a line before it is read. */
interface Surroundings {
  readonly isList?: boolean;
  readonly isCode?: boolean;
  /** The name above it. */
  readonly label?: string;
  /** What else stands in its row. */
  readonly row?: readonly [before: string, after: string];
  readonly hasPassword: boolean;
  readonly hasCode: boolean;
  readonly hasWorkbook?: boolean;
  readonly numbers: Numbers;
}

/** Gives the text as its lines, long ones in several pieces, and what separates them. */
export function changeInPieces(text: string, source: string, change: Change): string[] {
  const isList = IS_LIST.test(forSearch(source));
  const isCode = isProgram(text);
  const numbers = new Numbers(text);
  // Spares looking for them in each line.
  const hasNames = namesCode(text);
  const hasWorkbook = /\.(?:xls[a-z]?|ods)(?!\w)/i.test(source + text);
  let table: Table | null = null;
  let label = "";
  return text
    .replace(PRIVATE_KEY, (_all, begin, name, value) => begin + change({ value, name, isSure: true }))
    .split(/(\\n|\r?\n)/)
    .flatMap((line) => (line.length > 400 ? (line.match(/.{1,300}(?:[\s,;}&]|$)|.{1,300}/gs) ?? []) : line))
    .map((piece, index, pieces) => {
      if (!/[\p{L}\p{N}]/u.test(piece) || piece === "\\n") return piece;
      const next = pieces[index + 2] ?? "";
      // As `ls` prints files, and above them their size.
      const isTotal = IS_LISTED_FILE.test(next) && /^\p{L}+ \d+$/u.test(piece) && !namesCode(piece);
      if (isTotal || IS_LISTED_FILE.test(piece)) return piece;
      // The engine numbers the lines that it reads.
      const [number = ""] = LINE_NUMBER.exec(piece) ?? [];
      const line = piece.slice(number.length);
      const cells = table ? line.split(table.separator) : [];
      // Empty cells at the end may be missing.
      const row = cells.length > 1 ? table : null;
      const hasPassword = hasNames && namesPassword(line);
      table = (hasNames ? tableOf(line, next) : null) ?? row;
      if (row && table === row)
        return (
          number +
          cells
            .map((cell, index) => {
              const [before, after] = [cells.slice(0, index).join(""), cells.slice(index + 1).join("")];
              return changeCell([before, cell, after], row.names[index] ?? "", numbers, change);
            })
            .join("")
        );
      const above = label;
      // It may stand above several numbers.
      if (/\p{L}/u.test(line)) label = isLabel(line) ? nameIn(line) : "";
      const surroundings = {
        ...{
          hasPassword,
          hasCode: hasNames && (namesCode(line) || namesCode(above)),
          hasWorkbook,
          numbers,
          label: above,
        },
        ...{ isList: isList && !table, isCode: isCode && !COMMENT.test(line) },
      };
      return number + changeInLine(line, surroundings, change);
    });
}

const LINE_NUMBER = /^\d+: /;
const IS_LISTED_FILE = /^[-bcdlps](?:[-r][-w][-xsStT]){3}/;

/** Whoever notes something, in a line or a cell, writes less. */
const SENTENCE = /(?:[^\s|]+ ){8}[^\s|]/;

/** Of a file or a commit, as programs print them in every other line. */
const CHECKSUM = /(?:^commit |\bsha\d+[:=-])[\w+/=]+$/;
const IS_CHECKSUM_OF = /^[\da-f]{32,128} [ *]\S/;

/** The records of tool servers are full of them, and the model needs them for its next call. */
const BEFORE_ID = /(?:(?:Id|"id|workspaceKey)\\?"\s*:\s*\\?"<?|Id>)$/;

const COMMENT = /^\s*(?:[#*;]|\/[/*]|--)/;

/** Somebody's words in a record. */
const IS_TEXT = /^\s*[[{]*\s*"[^"]*"\s*:\s*"/;

/** There, what opens something stands in quotation marks. */
function isProgram(text: string): boolean {
  const ends = text.match(/[;{}()[\],](?:\r?\n|\\n|$)/g) ?? [];
  return ends.length > 2 && ends.length > text.split(/\S\s*(?:\n|\\n)/).length * 0.3;
}

/** What the numbers of a text are shows only where they stand beside others. */
class Numbers {
  readonly #text: string;
  #columns?: { readonly amounts: ReadonlySet<string>; readonly counted: ReadonlySet<string> };
  #series?: ReadonlyMap<string, ReadonlySet<string>>;

  constructor(text: string) {
    this.#text = text;
  }

  /** Whether some in the same column are too short or too exact to open a lock. */
  isAmount = (place: Place): boolean => this.#columnsOf().amounts.has(columnOf(place));

  /** Whether those in the same column were counted out, so that they lie side by side. */
  isCounted = (place: Place): boolean => this.#columnsOf().counted.has(columnOf(place));

  /** Whether customers, documents or goods have numbers of this form here. */
  isOfSeries(value: string): boolean {
    if (!isIssuedNumber(value)) return false;
    if (!this.#series) {
      const series = new Map<string, Set<string>>();
      // Codes of a service may have one form too.
      const numbers = namesCode(this.#text) ? [] : this.#text.matchAll(ISSUED_NUMBERS);
      for (const [each] of numbers) {
        const form = formOf(each);
        series.set(form, (series.get(form) ?? new Set()).add(each));
      }
      this.#series = series;
    }
    return (this.#series.get(formOf(value))?.size ?? 0) > 2;
  }

  #columnsOf() {
    if (this.#columns) return this.#columns;
    const columns = new Map<string, string[]>();
    for (const line of forSearch(this.#text).split(/\\n|\r?\n/)) {
      const cells = line.replace(LINE_NUMBER, "").split(CELL_END);
      for (const [index, cell] of cells.entries()) {
        if (!/^\s*-?\d+(?:\.\d+)?\s*$/.test(cell)) continue;
        const name = `${cells.length} ${index}`;
        const column = columns.get(name) ?? [];
        column.push(cell.trim());
        columns.set(name, column);
      }
    }
    const amounts = new Set<string>();
    const counted = new Set<string>();
    for (const [name, column] of columns) {
      if (column.some((each) => !/^\d{4,8}$/.test(each))) amounts.add(name);
      const different = new Set(column.map(Number));
      const next = [...different].filter((each) => different.has(each + 1));
      if (next.length > 1 && next.length >= different.size / 2) counted.add(name);
    }
    this.#columns = { amounts, counted };
    return this.#columns;
  }
}

/** Empty for a value that has no cell to itself. */
function columnOf([before, value, after]: Place): string {
  const cells = before.split(CELL_END);
  const isAlone = !cells.at(-1)?.trim() && !after.split(CELL_END)[0]?.trim();
  return isAlone ? `${(before + value + after).split(CELL_END).length} ${cells.length - 1}` : "";
}

/** What stands before a value in its line, the value, and what follows. */
type Place = readonly [before: string, value: string, after: string];

const CELL_END = /[|;,\t]/;
const ISSUED_NUMBERS = /(?<![\p{L}\p{N}])[A-Z\d][A-Z\d/.-]{4,}(?![\p{L}\p{N}])/gu;
const formOf = (value: string) => value.replace(/[A-Z]/g, "A").replace(/\d/g, "0");

function changeCell([before, cell, after]: Place, name: string, numbers: Numbers, change: Change): string {
  const value = coreOf(cell);
  const isPassword = namesPassword(name) && couldBePassword(value) && value.length < 60;
  return isPassword
    ? cell.replace(value, () => change({ value, name }))
    : changeInLine(
        cell,
        {
          ...{ label: name, numbers, row: [before, after] },
          ...{ hasPassword: namesPassword(cell), hasCode: namesCode(name) || namesCode(cell) },
        },
        change,
      );
}

function changeInLine(
  line: string,
  { isList, isCode, label = "", hasPassword, hasCode, hasWorkbook, numbers, row = ["", ""] }: Surroundings,
  change: Change,
): string {
  const [, words] = PURSE_WORDS.exec(line) ?? [];
  if (words) return line.replace(words, () => change({ value: words, name: label }));
  const [, setting = "", , set = ""] = SETTING.exec(line) ?? [];
  if (/\p{L}/u.test(set) && couldBePassword(set))
    return line.replace(set, () => change({ value: set, name: setting }));
  const isShort = !isCode && !/[;{(,[]\s*$/.test(line) && !SENTENCE.test(line);

  function isRaised(value: string, before: string): boolean {
    if (isPasswordLike(value) || isIssuedKey(value)) return true;
    const after = line.slice(before.length + value.length);
    if (after.startsWith("(") || CHECKSUM.test(before + value) || BEFORE_ID.test(before)) return false;
    if (IS_CHECKSUM_OF.test(value + after) || (hasWorkbook && isCell(value, before))) return false;
    const name = nameIn(before) || label;
    const isNamed = namesPassword(name);
    if (/^\p{N}(?:[ -]*\p{N}){3,}[#*]?$/u.test(value)) {
      if (IS_DATE.test(value)) return false;
      if (isNamed) return true;
      if (isCode) return false;
      const place = [row[0] + before, value, after + row[1]] as const;
      if (namesCode(name)) return (value.length < 10 || /[ -]/.test(value)) && !numbers.isCounted(place);
      // Programs name what they keep.
      if (!isCodeNumber(value) || /"\s*:\s*$/.test(before)) return false;
      if (namesCode(line)) return !numbers.isCounted(place);
      const [untilNext = ""] = after.split(/[,;] (?=\p{L})/u);
      const isAlone = line.length < 200 && /\p{L}/u.test(name) && !/\p{N}/u.test(name + untilNext);
      return isShort && isAlone && !numbers.isAmount(place) && !numbers.isCounted(place);
    }
    const isSetting = value.length > 7 && /[:=]\s*["'`]$/.test(before);
    if (!isShort && !hasPassword && !isSetting) return false;
    if (line.trim() === value && namesPassword(label)) return couldBePassword(value);
    if (isNamed && isShort && /^(?=.*\p{L})(?=.*\p{N})[\p{L}\p{N}]{5,}$/u.test(value))
      return couldBePassword(value);
    if (!isList && !/\p{N}/u.test(value))
      return isShort && /^[a-z]{4,}$/.test(value) && !after.startsWith('":') && ACCOUNT.test(before);
    // Programs number their sheets, columns and examples so.
    const isNumbered = !isNamed && /^\p{L}+\d$/u.test(value) && !/[:=：]\s*$/.test(before);
    if (isOdd(value) || isMachineMade(value)) return !isNumbered && (isNamed || !numbers.isOfSeries(value));
    // In a list, what stands first is whatever the others open.
    const isFirst = !/\p{L}/u.test(before) && line.trim() !== value;
    return (
      Boolean(isList) &&
      isShort &&
      !isFirst &&
      /^[^\P{L}\p{sc=Han}]{3,}$/u.test(value) &&
      !namesPassword(value)
    );
  }

  let changed = "";
  let end = 0;
  const places = hasPassword ? PLACE : hasCode ? CODE_PLACE : UNNAMED_PLACE;
  // Folded, each letter keeps its place.
  for (const match of forSearch(line).matchAll(places)) {
    const { skipped, address, user, inAddress, phrase, inQuotes, quoted, lone, whole, grouped, token } =
      match.groups ?? {};
    if (skipped || (address && !inAddress)) continue;
    const named = inAddress ?? phrase ?? inQuotes ?? quoted ?? lone;
    const folded = named ?? whole ?? grouped ?? token ?? "";
    const from = address ? `${address}${user}`.length : match[0].lastIndexOf(folded);
    const found = line.slice(match.index + from, match.index + from + folded.length);
    const value = found.replace(named ? /\.$|(?<=^\w+)[)}\]]+$/ : AROUND_VALUE, "");
    const start = match.index + from + found.lastIndexOf(value);
    const before = line.slice(0, start);
    if (!named && isCutOff(value, before)) continue;
    const hasOwnValue = /^\s?[=:：]\s*[^\s=<]/.test(line.slice(match.index + match[0].length));
    const isName = hasOwnValue ? quoted || token || lone : isCode && (token || (lone && !IS_TEXT.test(line)));
    const isCandidate = isName
      ? isIssuedKey(value) || (isPasswordLike(value) && /[^\p{L}\p{N}]/u.test(value))
      : (named && couldBePassword(value)) || isRaised(value, before);
    if (!isCandidate) continue;
    const name = rowNameIn(before) || nameIn(before) || label;
    changed += line.slice(end, start) + change({ value, name, isSure: isIssuedKey(value) });
    end = start + value.length;
  }
  return changed + line.slice(end);
}

/** The rest of a path with a space in it, or of a formula. */
const isCutOff = (value: string, before: string) =>
  value.includes("/")
    ? /\/[^\s/"'`]+\/[^"'`|;:]* $/.test(before)
    : /^[^\p{L}\p{N}]/u.test(value) && before.endsWith("}");

/** As programs name one of a workbook. */
const isCell = (value: string, before: string) =>
  /["'`]$/.test(before) && /^[^!]+!\$?[A-Z]{1,3}\$?\d{1,7}$/.test(value);

const IS_DATE = /^(?:\d{4}-\d\d-\d\d|\d\d-\d\d-\d{4})$/;

/** An address or a user's name, and what separates it from the next. */
const ACCOUNT =
  /(?:@[\w.-]+\.\w+|(?<![\w/.])[a-z]+\.[a-z\d]+)["'`]?(?:\s*[|;,\t/:]\s*|\s+-\s+|\s{2,})["'`]?$/;

/** An option's letter, brackets, and the marks of sentences and Markdown. */
const AROUND_VALUE = /^-[a-z](?=[^-]{4})|^[([{<*_~]+|[.,;)\]}>*_~]+$/g;

const coreOf = (cell: string) => cell.replace(/^[\s"'*([{]+|[\s"'*)\]},]+$/g, "");

const nameIn = (before: string): string =>
  before
    .split(/[,;|{}\t]|\s{2,}|":\s*"/)
    .map((piece) => piece.replace(/^(?:[-*] )?[\s"'`*]+|[\s"'`*:=：→-]+$/g, ""))
    .findLast(Boolean)
    ?.slice(-60) ?? "";

/** What a row is about stands in its first cell. */
const rowNameIn = (before: string): string => /^[\s|]*([^|\n]{0,60}?)\s*\|.*\|/u.exec(before)?.[1] ?? "";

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
