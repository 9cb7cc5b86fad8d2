import {
  couldBePassword,
  isCodeNumber,
  isIssuedKey,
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

/** Named by one of these, a plain word can be a password too. */
const PASSWORD =
  "passw|pass[_-]?phrase|pass[_-]?code|pwd|kennw[oö]rt|zugangscode|mot de passe|mdp|contraseña|clave|senha|hasło|парол|密码|口令|" +
  "مرور|كلمة السر|الرقم السري|wlan|wi-?fi|(?:wpa|netzwerk|network)[ _-]?(?:schlüssel|key)|" +
  "(?<!\\p{L})(?:pass|pw|psk|pin|puk)(?!\\p{L})";
const IS_PASSWORD = new RegExp(PASSWORD, "iu");

/** Enough to hide it where nobody can be asked. */
export const isLikely = ({ value, name, isSure }: Candidate): boolean =>
  isSure || isPasswordLike(value) || isMachineMade(value) || value.includes(" ") || IS_PASSWORD.test(name);

/** A file in which somebody, or a program, keeps passwords. Code about them has other endings. */
const IS_LIST = new RegExp(
  `(?:${PASSWORD}|pass(?!port|ag)|log-?in|zugang)[\\p{L}\\d_ -]*\\.(?:txt|md|csv|docx?|odt|rtf|pdf|xlsx?|ods)(?!\\w)|` +
    "\\.(?:\\w*pass\\w*|netrc|[\\w-]*credentials)(?!\\w)",
  "iu",
);

const PRIVATE_KEY =
  /(-----BEGIN ([A-Z ]{0,30}PRIVATE KEY(?: BLOCK)?)-----)((?:(?!-----END)[\w+/=\s:\\,-]){100,})/g;
/** The words that open a purse of coins stand alone. */
const PURSE_WORDS = /^[\s\d.:]*((?:[a-z]{3,8}[ ,]+){11,23}[a-z]{3,8})\s*$/;

/** As programs find them in their environment. Whatever a person has set there may be a word too. */
const SETTING =
  /^\s*(?:export |ENV |- )?([A-Z][A-Z\d_]{2,60})\s?=\s?(["']?)([^\s"'`$(/][^"'`$(/]{4,200}?)\2(?:\s+#.*|\s*)$/;

/** Where a value can stand. */
const PLACE = new RegExp(
  [
    String.raw`(?<color>\x1b\[[\d;]*m)`,
    // Else an address stays as it is: the links in letters and on pages are full of what looks like keys.
    String.raw`(?<address>[a-z][\w+.-]{1,20}://)(?:(?<user>[^\s/:@"'<>]{0,100}:)(?<inAddress>[^\s/@"'<>]{3,200})(?=@))?[^\s"'<>]*`,
    String.raw`\\?["'\x60]?[\p{L}\p{N}_.-]{0,40}(?:${PASSWORD})[\p{L}\p{N}_. -]{0,30}\\?["'\x60]?` +
      String.raw`(?:\s{0,3}[:=：]\s{0,9}|[^<>]{0,30}>(?:<\w+>)?|,\s{0,3}(?=["'])|是|\s(?:is|ist|lautet|est|es|é)\s)` +
      String.raw`(?:(?<quote>\\?["'\x60])(?<quoted>(?:(?!\k<quote>).){3,200})\k<quote>|(?<lone>[^\s"'\x60<>，。（）]{3,200})(?=\s*$|\s+[(#;]|;\s|[（），。<]))`,
    String.raw`(?<sign>["'\x60])(?<whole>(?![\w+.-]{2,20}://|[,:])[^\s"'\x60]{4,200})\k<sign>`,
    // Long numbers are written in groups.
    String.raw`(?<token>(?:\p{Lu}{2}\d\d )?\p{Nd}{4}(?: \p{Nd}{2,4})+(?!\p{N})|[^\s\p{sc=Han}"'\x60,;|<>()[\]{}=:，；：。（）「」\\\x00-\x1f]+)`,
  ].join("|"),
  "giu",
);

export const changeCandidates = (text: string, source: string, change: Change): string =>
  changeInPieces(text, source, change).join("");

/** What is known of a line before it is read. */
interface Surroundings {
  readonly isList?: boolean;
  readonly isCode?: boolean;
  /** The name above it. */
  readonly label?: string;
}

/** Gives the text as its lines, long ones in several pieces, and what separates them. */
export function changeInPieces(text: string, source: string, change: Change): string[] {
  const isList = IS_LIST.test(source);
  const isCode = isProgram(text);
  let table: Table | null = null;
  let label = "";
  return text
    .replace(PRIVATE_KEY, (_all, begin, name, value) => begin + change({ value, name, isSure: true }))
    .split(/(\\n|\r?\n)/)
    .flatMap((line) => (line.length > 400 ? (line.match(/.{1,300}(?:[\s,;}&]|$)|.{1,300}/gs) ?? []) : line))
    .map((piece) => {
      if (!/[\p{L}\p{N}]/u.test(piece) || piece === "\\n") return piece;
      // The engine numbers the lines that it reads.
      const [number = ""] = /^\d+: /.exec(piece) ?? [];
      const line = piece.slice(number.length);
      const cells = table ? line.split(table.separator) : [];
      // Empty cells at the end may be missing.
      const row = cells.length > 1 ? table : null;
      table = tableOf(line) ?? row;
      if (row && table === row)
        return number + cells.map((cell, index) => changeCell(cell, row.names[index] ?? "", change)).join("");
      const above = label;
      label = isLabel(line) ? nameIn(line) : "";
      const surroundings = { isList: isList && !table, isCode: isCode && !COMMENT.test(line), label: above };
      return number + changeInLine(line, surroundings, change);
    });
}

/** Whoever notes something, in a line or a cell, writes less. */
const SENTENCE = /(?:[^\s|]+ ){8}[^\s|]/;

/** Of a file or a commit, as programs print them in every other line. */
const CHECKSUM = /(?:^commit |\bsha\d+[:=-])[\w+/=]+$/;

/** The records of tool servers are full of them, and the model needs them for its next call. */
const BEFORE_ID = /(?:Id|"id|workspaceKey)\\?"\s*:\s*\\?"$/;

const COMMENT = /^\s*(?:[#*;]|\/[/*]|--)/;

/** There, what opens something stands in quotation marks. */
function isProgram(text: string): boolean {
  const ends = text.match(/[;{}()[\],](?:\r?\n|\\n|$)/g) ?? [];
  return ends.length > 2 && ends.length > text.split(/\S\s*(?:\n|\\n)/).length * 0.3;
}

function changeCell(cell: string, name: string, change: Change): string {
  const value = coreOf(cell);
  const isPassword = IS_PASSWORD.test(name) && couldBePassword(value) && value.length < 60;
  return isPassword
    ? cell.replace(value, () => change({ value, name }))
    : changeInLine(cell, { label: name }, change);
}

function changeInLine(line: string, { isList, isCode, label = "" }: Surroundings, change: Change): string {
  const [, words] = PURSE_WORDS.exec(line) ?? [];
  if (words) return line.replace(words, () => change({ value: words, name: label }));
  const [, setting = "", , set = ""] = SETTING.exec(line) ?? [];
  if (/\p{L}/u.test(set) && couldBePassword(set))
    return line.replace(set, () => change({ value: set, name: setting }));
  const isShort = !isCode && !/[;{(,[]\s*$/.test(line) && !SENTENCE.test(line);
  const isNote = isShort || IS_PASSWORD.test(line);

  function isRaised(value: string, before: string): boolean {
    if (isPasswordLike(value) || isIssuedKey(value)) return true;
    const after = line.slice(before.length + value.length);
    if (after.startsWith("(") || CHECKSUM.test(before + value) || BEFORE_ID.test(before)) return false;
    const isSetting = value.length > 7 && /[:=]\s*["'`]$/.test(before);
    if (!isNote && !isSetting) return false;
    if (!isList && !/\p{N}/u.test(value)) return false;
    const name = nameIn(before) || label;
    const isNamed = IS_PASSWORD.test(name);
    // Programs number their sheets, columns and examples so.
    const isNumbered = !isNamed && /^\p{L}+\d$/u.test(value) && !/[:=：]\s*$/.test(before);
    if (isOdd(value) || isMachineMade(value)) return !isNumbered;
    if (/^\p{N}[\p{N} ]{3,}[#*]?$/u.test(value))
      return isNamed || (isCodeNumber(value) && /\p{L}/u.test(name) && !/\p{N}/u.test(name + after));
    // In a list, what stands first is whatever the others open.
    const isFirst = !/\p{L}/u.test(before) && line.trim() !== value;
    return (
      Boolean(isList) &&
      isShort &&
      !isFirst &&
      /^[^\P{L}\p{sc=Han}]{3,}$/u.test(value) &&
      !IS_PASSWORD.test(value)
    );
  }

  return line.replace(PLACE, (all, ...found) => {
    const { color, address, user, inAddress, quoted, lone, whole, token } = found.at(-1);
    if (color || (address && !inAddress)) return all;
    const place = found.at(-3);
    const named = inAddress ?? quoted ?? lone;
    const value: string =
      named?.replace(/\.$|(?<=^\w+)[}\]]+$/, "") ?? (whole ?? token).replace(AROUND_VALUE, "");
    const start = address ? address.length + user.length : all.lastIndexOf(value);
    const before = line.slice(0, place + start);
    const isBare = token !== undefined || lone !== undefined;
    const isName = isBare && (isCode || /^\s?[=:：]\s*[^\s=<]/.test(line.slice(place + all.length)));
    const isCandidate = isName
      ? isIssuedKey(value) || (isPasswordLike(value) && /[^\p{L}\p{N}]/u.test(value))
      : (named && couldBePassword(value)) || isRaised(value, before);
    if (!isCandidate) return all;
    const changed = change({
      value,
      name: rowNameIn(before) || nameIn(before) || label,
      isSure: isIssuedKey(value),
    });
    return all.slice(0, start) + changed + all.slice(start + value.length);
  });
}

/** An option's letter, brackets, and the marks of sentences and Markdown. */
const AROUND_VALUE = /^-[a-z](?=[^-]{4})|^[([{<*_~]+|[.,;)\]}>*_~]+$/g;

const coreOf = (cell: string) => cell.replace(/^[\s"'*([{]+|[\s"'*)\]},]+$/g, "");

const nameIn = (before: string): string =>
  before
    .split(/[,;|{}\t]|\s{2,}/)
    .map((piece) => piece.replace(/^[\s"'`]+|[\s"'`:=：-]+$/g, ""))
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
function tableOf(line: string): Table | null {
  if (line.length > 1000 || !IS_PASSWORD.test(line)) return null;
  for (const separator of SEPARATORS) {
    const names = line.split(separator).map(coreOf);
    const areNames = names.every((name) => /^(?:\p{L}[\p{L}\p{M}\p{N} _/().-]{0,40}|[,;|]?)$/u.test(name));
    if (areNames && names.length > 3 && names.some((name) => IS_PASSWORD.test(name)))
      return { separator, names };
  }
  return null;
}
