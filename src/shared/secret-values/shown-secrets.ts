import { distinct, forSearch } from "../values/index.ts";
import { stepsIn } from "./lock-steps.ts";
import {
  CODE,
  LOCK,
  namesCode,
  namesKey,
  namesLock,
  namesNumber,
  namesPassword,
  namesResult,
  namesSecret,
  PASSWORD,
  SECRET,
  SIGN_IN,
} from "./secret-names.ts";
import { comparedIn, coreOf, dataIn, nameIn, type Part, piecesOf } from "./text-layout.ts";
import {
  couldBePassword,
  isCodeNumber,
  isInRows,
  isIssuedKey,
  isIssuedNumber,
  isKeyedIn,
  isKeyLike,
  isMachineMade,
  isMonth,
  isOdd,
  isPasswordLike,
  isRandom,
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
  /** Its form or its name says that it is one. All else is a guess, which hides nothing where no model can judge it. */
  readonly isLikely: boolean;
  /** It may tell in words how to open a lock, and only its numbers are secret. */
  readonly isInWords?: boolean;
  /** Raised only since something else in the text was. */
  readonly isBeside?: boolean;
  /** Raised only since the same value opens something elsewhere. */
  readonly isElsewhere?: boolean;
  /** What stands around it in its line. */
  readonly around: readonly [before: string, after: string];
}

/** Puts something else, or the same again, in the place of a value. */
export type Change = (candidate: Candidate) => string;

/** A file in which somebody, or a program, keeps passwords. Code about them has other endings. */
const NOTES = String.raw`[\p{L}\d_ -]*\.(?:txt|md|csv|docx?|odt|rtf|pdf|xlsx?|ods)(?!\w)`;
const IS_ABOUT_LOCK = new RegExp(`(?:${LOCK})${NOTES}`, "u");
const IS_ABOUT_CODES = new RegExp(`(?:${CODE})${NOTES}`, "u");
const IS_LIST = new RegExp(
  `(?:${SECRET}|log-?in|zugang)${NOTES}|\\.(?:\\w*pass\\w*|netrc|[\\w-]*credentials)(?!\\w)`,
  "u",
);

export const PRIVATE_KEY =
  /(-----BEGIN ([A-Z ]{0,30}PRIVATE KEY(?: BLOCK)?)-----)((?:(?!-----END)[\w+/=\s:\\,-]){100,})/g;
/** The words that open a purse of coins stand alone. */
const PURSE_WORDS = /^[\s\d.:]*((?:[a-z]{3,8}[ ,]+){11,23}[a-z]{3,8})\s*$/;

/**
 * Whatever stands before a setting, such as a file's name, a time or the sign of a list, it is the same one. Only behind a word or
 * a bracket a program declares something, or calls it.
 */
const BEFORE_SETTING = String.raw`(?<!(?<!\\)(?:[\w.$(]|\p{Ll}\s{1,9}))`;
const AFTER_SETTING = String.raw`(?:[\s|\x60]|\\?"[}\]]+)*$`;

/** As programs find them in their environment. Whatever a person has set there may be a word too. */
const SETTING = new RegExp(
  String.raw`${BEFORE_SETTING}(?:export |ENV )?([A-Z][A-Z\d_]{2,60})\s?=\s?(["']?)([^\s"'\x60$(/][^"'\x60$(/]{4,200}?)\2(?:\s+#.*|${AFTER_SETTING})`,
  "u",
);

/** Also with what it is for, or since when: "Password (new)". */
const NAME = String.raw`[*_(]{0,3}\\?["'\x60]?[\p{L}\p{N}_.-]{0,40}(?:${PASSWORD})[\p{L}\p{N}_. -]{0,30}?(?: \([^()]{1,30}\))?\\?["'\x60]?`;
/** Markdown prints names in bold. */
const COLON = String.raw`[*_]{0,2}\s{0,3}(?:=>|[:=：→])[*_]{0,2}\s{0,9}`;

/** Where a value can stand, in folded text. */
const PLACES = {
  // Colors, signs and words as JSON and mails encode them, and bank accounts.
  skipped: String.raw`(?<skipped>\x1b\[[\d;]*m|\\u[\da-f]{4}(?![\p{L}\p{N}])|=\?[\w-]{2,20}\?[bq]\?[^\s?]*\?=|[a-z]{2}\d\d(?: [a-z\d]{4}){3,7}(?: [a-z\d]{1,3})?(?![\p{L}\d]))`,
  // Else only what is called a key is sought in an address: links are full of what looks like one.
  address: String.raw`(?<address>[a-z][\w+.-]{1,20}://)(?:(?<user>[^\s/:@"'<>]{0,100}:)(?<inAddress>[^\s/@"'<>]{3,200})(?=@))?[^\s"'<>]*`,
  signIn: String.raw`${SIGN_IN}(?<shown>(?=[^\s"'\x60]*\d)(?=[^\s"'\x60]*[a-z])[^\s"'\x60$<>{}()]{8,2000})`,
  phrase: String.raw`${NAME}${COLON}(?<phrase>[\p{L}\p{N}]+(?:,? [\p{L}\p{N}]+){1,5})(?=\s*$)`,
  named:
    String.raw`${NAME}(?:${COLON}|\s(?=["„“«])|\s[–—-]\s|[^<>]{0,30}>(?:<\w+>)?|,\s{0,3}(?=["'])|是|は|\s(?:is|ist|lautet|est|es|e|ar|er|je|هي|هو|это)\s)` +
    String.raw`(?:[„“«]\s?(?<inQuotes>[^„“”«»]{3,60}?)\s?[“”»]|(?<quote>\\?["'\x60])(?<quoted>(?:(?!\k<quote>).){3,200})\k<quote>|(?<lone>[^\s"'\x60<>，。（）]{3,200})(?=\s*$|\\?["'\x60]|\s+[|(#;]|[,;]\s|[)（），。<]))`,
  // As in "739 204" or "7-3-9-1".
  grouped: String.raw`(?<grouped>(?<![\p{N}.,:/-])\p{Nd}{1,5}(?:[ -]\p{Nd}{1,5}){1,5}(?![\p{L}\p{N}]|[.,:/-]\p{N}))`,
  sign: String.raw`(?<sign>["'\x60])(?<whole>(?![\w+.-]{2,20}://|[,:])[^\s"'\x60]{4,200})\k<sign>`,
  token: String.raw`(?<token>[^\s\p{sc=Han}"'\x60,;|<>()[\]{}=:，；：。（）「」\\！？\x00-\x1f]+)`,
};
const PLACE = new RegExp(Object.values(PLACES).join("|"), "gu");
/** The same, and much faster, where no password is named. */
const UNNAMED_PLACE = new RegExp(Object.values({ ...PLACES, phrase: "(?!)", named: "(?!)" }).join("|"), "gu");

/** What an address gives to a service by name, as in "?key=…&size=2". */
const IN_QUERY = /(?<=[?&#;])([\w.[\]-]{1,60})=([^\s"'<>&#;\\\x60)]{3,2000})/g;
/** What a letter or a page leads to is often made for each reader, and is to be followed. */
const LINK = /(?:(?:href|src)=(?:3D)?\\?["']?|\]\()$/i;

export const changeCandidates = (...given: Parameters<typeof changeInPieces>): string =>
  changeInPieces(...given).join("");

/** Where `git diff` or `head` goes on with another file, or a program's record begins or ends: notes beside code are still notes. */
const NEXT_FILE = /(?<=^|\n|\\n)(?=diff --git |==> \S|\{\n[ \t]+")|(?<=(?:^|\n)\{(?:\n[ \t][^\n]*)+\n\}\n)/;

/**
 * Gives the text as its lines, long ones in several pieces, and what separates them. What `isKnown` to open something elsewhere may do
 * so here, whatever stands around it.
 */
export const changeInPieces = (
  text: string,
  source: string,
  change: Change,
  isKnown: (value: string) => boolean = () => false,
): string[] => text.split(NEXT_FILE).flatMap((file) => changeInFile(file, source, change, isKnown));

function changeInFile(
  text: string,
  source: string,
  change: Change,
  isKnown: (value: string) => boolean,
): string[] {
  // Spares looking for them in each line.
  const hasNames = namesCode(text);
  const hasLocks = namesLock(text);
  const surroundings = {
    hasNames,
    hasLocks,
    isList: IS_LIST.test(forSearch(source)),
    isAboutLock: IS_ABOUT_LOCK.test(forSearch(source)),
    isAboutCodes: IS_ABOUT_CODES.test(forSearch(source)),
    isProgram: isProgram(text),
    isData: dataIn(text),
    isPlace: placesIn(text),
    isCompared: comparedIn(text),
    isKnown,
  };
  const withoutKeys = text.replace(
    PRIVATE_KEY,
    (_all, begin, name, value) =>
      begin + change({ value, name, isSure: true, isLikely: true, around: ["", ""] }),
  );
  const pieces = piecesOf(withoutKeys, hasNames, hasLocks);
  const changeAll = (change: Change, isWary: boolean) => {
    const known = { ...surroundings, isWary };
    return pieces.map((parts) =>
      parts.map((part) => (typeof part === "string" ? part : changeInPart(part, known, change))).join(""),
    );
  };
  const first = new Set<string>();
  let hasKnown = false;
  const unchanged = changeAll((candidate) => {
    if (candidate.isElsewhere) hasKnown = true;
    else first.add(placeOf(candidate));
    return candidate.value;
  }, false);
  if (first.size === 0) return hasKnown ? changeAll(change, false) : unchanged;
  return changeAll((candidate) => change({ ...candidate, isBeside: !first.has(placeOf(candidate)) }), true);
}

const placeOf = ({ value, around }: Candidate): string => around.join(`\0${value}\0`);

/** What is known of a line before it is read. */
interface Surroundings {
  /** Something is called a password or a code. */
  readonly hasNames: boolean;
  readonly hasLocks: boolean;
  readonly isList: boolean;
  readonly isAboutLock: boolean;
  readonly isAboutCodes: boolean;
  readonly isProgram: boolean;
  readonly isData: ReturnType<typeof dataIn>;
  readonly isPlace: ReturnType<typeof placesIn>;
  readonly isCompared: ReturnType<typeof comparedIn>;
  readonly isKnown: (value: string) => boolean;
  /** Something else in the text could open something. */
  readonly isWary: boolean;
}

/** Whoever notes something, in a line or a cell, writes less. */
const SENTENCE = /(?:[^\s|]+ ){8}[^\s|]/;

/** By what stands around it. */
const EXPLAINED = [
  // Cells of a workbook, in formulas and where our scripts name them, or a comparison what has changed there.
  /(?:^|[|;,\t(`]|![A-Z]{1,3}\d+:)\s*"?=[^|;\t]*⟦[^|;\t]*[A-Z]{1,3}\$?\d/,
  /⟦[^!⟧]+![A-Z]{1,3}\d+⟧: \S/,
  /["'`][^"'`]*⟦[^!⟧]+![A-Z]{1,3}\d[:A-Z\d⟧]*(?:["'`]| \()/,
  // Files, also their copies, and commits.
  /⟧(?: \([^()]{1,20}\)| \d{1,3})+\.[a-z][a-z\d]{1,4}(?![\p{L}\d])/iu,
  /^commit ⟦|\bsha\d+[:=-]⟦?[\w+/=]{32}|⟦[\da-f]{32,128}⟧ {2}\S/,
  // What a program takes from elsewhere.
  /\bfrom ⟦[\w.]+⟧ import |\bimport (?:["']⟦|⟦\w+\.\w)/,
  // What a program calls, also on a number, such as the type that it prints with each figure.
  /⟦[a-z_]\w*(?:\.\w+)+⟧\((?:["']|-?(?:\d|nan|inf))/,
  /⟦[a-z_]\w*(?:\.[a-z_](?:\w*[a-z_])?)+⟧\(/,
  // What the template of a page does with a value, as in "{{ code|lower }}".
  /\{[{%][^{}]*\|\s?⟦[a-z_]+⟧/,
  // What a test is given stands in its name.
  /\w\[⟦/,
  // The records of tool servers, which the model needs for its next call.
  /(?:(?:Id|"id|workspaceKey)\\?"\s*:\s*\\?"<?|Id>| id=")⟦/,
];
const isExplained = (place: string) => EXPLAINED.some((form) => form.test(place));

/** Sought only where a word begins, since a picture is one word of a million letters. */
const PLACE_IN_TABLE = /(?<![^\s!"'`,;:(=])[^\s!"'`,;:(=]+![$A-Z\d:]+/g;

/** How a formula begins, or what it takes from one row, as "C4-D4". */
const FORMULA = /^=\$?[A-Z]{1,3}\$?\d+[-+*/:]|^\$?[A-Z]{1,3}\$?(\d+)(?:[-+*/]\$?[A-Z]{1,3}\$?\1)+$/;

/** "Centre!C17" and "Centre!C18": nobody makes up several passwords so. */
function placesIn(text: string): (value: string) => boolean {
  let counts: Map<string, number> | undefined;
  const sheetOf = (value: string) =>
    /^([^\s!]+)!\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?$/.exec(value)?.[1];
  return (value) => {
    const sheet = sheetOf(value);
    if (!sheet) return FORMULA.test(value);
    if (!counts) {
      counts = new Map();
      for (const place of distinct(text.match(PLACE_IN_TABLE) ?? [])) {
        const named = sheetOf(place);
        if (named) counts.set(named, (counts.get(named) ?? 0) + 1);
      }
    }
    return (counts.get(sheet) ?? 0) > 2;
  };
}

/** Beside what is sold or booked stand its price and a sum. */
const AMOUNT = /(?<![\d.,])\d[\d.,]*[.,]\d\d(?![\d.,])/g;

/** So people write, also where a program prints it. */
const WORDS_IN_A_ROW = /(?:\p{L}+ ){2}\p{L}*\d/u;

const COMMENT = /^\s*(?:[#*;]|\/[/*]|--)/;

/** As in YAML: a command may print that beside a program. */
const PLAIN_SETTING = new RegExp(
  String.raw`(?:${BEFORE_SETTING}[\w.\-]+\s?[:=]\s?|\s[\w.\-]+=)[^\s"'\x60()[\]{},;]+${AFTER_SETTING}`,
  "u",
);

/** Somebody's words in a record. */
const IS_TEXT = /^\s*[[{]*\s*"[^"]*"\s*:\s*"/;

/** There, what opens something stands in quotation marks. */
export function isProgram(text: string): boolean {
  const ends = text.match(/(?:[;{}()[\],]|\):)(?:\r?\n|\\n|$)/g) ?? [];
  return ends.length > 2 && ends.length > text.split(/\S\s*(?:\n|\\n)/).length * 0.3;
}

function changeInPart(
  { text: line, label, lock, isCell, row }: Part,
  {
    hasNames,
    hasLocks,
    isList,
    isAboutLock,
    isAboutCodes,
    isProgram,
    isData,
    isPlace,
    isCompared,
    isKnown,
    isWary,
  }: Surroundings,
  change: Change,
): string {
  const isLikely = (value: string, name: string) =>
    isList || isKeyLike(value) || namesSecret(name) || namesKey(name);
  const changeWhole = (value: string, name: string, isSeen = false, from = 0) => {
    const start = line.indexOf(value, from);
    const [before, after] = [line.slice(0, start), line.slice(start + value.length)];
    const around = [row[0] + before, after + row[1]] as const;
    return before + change({ value, name, isLikely: isSeen || isLikely(value, name), around }) + after;
  };
  const whole = coreOf(line);
  const isCode = isProgram && !COMMENT.test(line) && !WORDS_IN_A_ROW.test(line);
  if (
    namesPassword(label) &&
    !(isCode && label === "pass") &&
    couldBePassword(whole) &&
    (isCell ? whole.length < 60 : !/\s/.test(whole))
  )
    return changeWhole(whole, label);
  const [, words] = PURSE_WORDS.exec(line) ?? [];
  if (words) return changeWhole(words, label, true);
  const found = SETTING.exec(line);
  const [, setting = "", quote, set = ""] = found ?? [];
  // So programs name their own words too: "RUNNING = 'running'".
  const isAssigned =
    isCode && line.includes(" = ") && !(quote && (namesPassword(setting) || namesKey(setting)));
  if (!isAssigned && /\p{L}/u.test(set) && couldBePassword(set))
    return changeWhole(set, setting, false, line.indexOf("=", found?.index));
  const isSetting = PLAIN_SETTING.test(line);
  const isShort = !isCode && !/[;{(,[]\s*$/.test(line) && !SENTENCE.test(line);
  const hasPassword = hasNames && namesPassword(line);
  const hasLock = hasLocks && !isCode && namesLock(row[0] + line + row[1]);
  const isBelowLock = !isCode && (lock !== "" || isAboutLock);
  const mayHaveSteps = hasLock || isBelowLock;
  const isPriced = () => !isCell && (line.match(AMOUNT) ?? []).length > 1;

  /** To a firm, a parcel, a booking or goods: such a number opens nothing. */
  function isGivenOut(value: string, name: string): boolean {
    if (isList || hasPassword || !isIssuedNumber(value) || namesKey(name)) return false;
    // Longer ones nobody would key in.
    if (namesCode(name) && !/^[A-Z\d]{13,}$/.test(value)) return false;
    return isPriced() || (!isPasswordLike(value) && (isInRows(value) || namesNumber(name)));
  }

  function isRaised(value: string, before: string, after: string): boolean {
    // Above prices stand the headings of a table, which name other things as well.
    const name = nameIn(before) || (label && !isPriced() ? label : "");
    if (isGivenOut(value, name)) return false;
    if (isPasswordLike(value)) return true;
    const isNumber = /^\p{N}(?:[ /-]*\p{N}){2,}[#*]?$/u.test(value);
    if (!isNumber && !isShort && !hasPassword)
      return (
        (isMachineMade(value) || (isOdd(value) && (isRandom(value) || namesKey(nameIn(before))))) &&
        (isSetting || /[:=]\s*["'`]$/.test(before))
      );
    const isOneOfMany = (isCode = false) =>
      !isList && isData([row[0] + before, value, after + row[1]], isCode);
    if (isNumber)
      return namesPassword(name) || (!isCode && isCodeAt(name, value, before, after) && !isOneOfMany());
    if (namesCode(name) && isShort && /^(?=.*\p{L})(?=.*\p{N})[\p{L}\p{N}-]{5,}$/u.test(value))
      return couldBePassword(value) && (namesPassword(name) || !isOneOfMany(true));
    if (!isList && !/\p{N}/u.test(value)) return isShort && isWordAlone(value, after) && ACCOUNT.test(before);
    // Programs number their sheets, columns and examples so.
    const isNumbered = /^\p{L}+-?\d$/u.test(value) && !/[:=：]\s*$/.test(before);
    if (isOdd(value) || isMachineMade(value)) return namesPassword(name) || !(isNumbered || isOneOfMany());
    // In a list, what stands first is whatever the others open.
    const isFirst = !/\p{L}/u.test(before) && line.trim() !== value;
    const isWord = /^[^\P{L}\p{sc=Han}]{3,}$/u.test(value) && !namesPassword(value);
    return isList && !isCell && isShort && !isFirst && isWord;
  }

  function isCodeAt(name: string, value: string, before: string, after: string): boolean {
    // Programs name what they keep.
    const isMember = /"\s*:\s*$/.test(before);
    const isStatus = /^[1-5]\d\d$/.test(value) && (namesResult(name) || (isMember && !isWary && !hasLock));
    if (namesCode(name)) return isKeyedIn(value) && !isStatus;
    if (isCompared(value) && !isWary) return false;
    // With four digits it may be the PIN of what the name says.
    if (namesNumber(name) && !/^\p{N}{4}$/u.test(value)) return false;
    // Else it is a total, an extension or a port.
    const isSetOff = isAboutCodes || /(?:[:：]|\s[=–—-])\s*$/.test(before);
    const isNoted = isWary || isSetOff;
    // A sentence that speaks of no lock or code has years.
    const mayBeYear = isSetOff || (isWary && (isShort || hasLock || namesCode(line)));
    if (!isCodeNumber(value, mayBeYear, isWary) || isMember) return false;
    const [untilNext = ""] = after.split(/[,;] (?=\p{L})/u);
    // Before a word it counts or measures something.
    const isAlone = /\p{L}/u.test(name) && !/\p{N}/u.test(name + untilNext) && !/^\s?\p{L}/u.test(after);
    return (
      namesCode(line) ||
      (hasLock && isCodeNumber(value, mayBeYear, false)) ||
      (isAlone && isNoted && (isWary || (isShort && !isMonth(value))))
    );
  }

  function withoutSteps(from: number, to: number): string {
    const text = line.slice(from, to);
    const isNamed = isBelowLock || namesLock(row[0] + line.slice(0, from));
    const steps = mayHaveSteps ? stepsIn(text, isNamed, isBelowLock) : null;
    if (!steps) return text;
    const [start, end] = steps;
    const [before, after] = [line.slice(0, from + start), line.slice(from + end)];
    const name = nameIn(before) || lock || label;
    const around = [row[0] + before, after + row[1]] as const;
    const value = text.slice(start, end);
    return (
      text.slice(0, start) +
      change({ value, name, isLikely: false, isInWords: true, around }) +
      text.slice(end)
    );
  }

  let changed = "";
  let end = 0;

  function changeQuery(from: number, length: number): void {
    const isLink = LINK.test(line.slice(0, from));
    for (const { 0: set, 1: name = "", 2: value = "", index } of line
      .slice(from, from + length)
      .matchAll(IN_QUERY)) {
      const isNamed = namesPassword(name) || (namesKey(name) && (isOdd(value) || isMachineMade(value)));
      if (!isIssuedKey(value) && (isLink || !isNamed || !couldBePassword(value))) continue;
      const start = from + index + set.length - value.length;
      const around = [row[0] + line.slice(0, start), line.slice(start + value.length) + row[1]] as const;
      changed +=
        withoutSteps(end, start) +
        change({ value, name, isSure: isIssuedKey(value), isLikely: isLikely(value, name), around });
      end = start + value.length;
    }
  }

  const places = hasPassword ? PLACE : UNNAMED_PLACE;
  // Folded, each letter keeps its place.
  for (const match of forSearch(line).matchAll(places)) {
    const {
      skipped,
      address,
      user,
      inAddress,
      shown,
      phrase,
      inQuotes,
      quoted,
      lone,
      whole,
      grouped,
      token,
    } = match.groups ?? {};
    if (address && !inAddress) changeQuery(match.index, match[0].length);
    if (skipped || (address && !inAddress)) continue;
    const named = inAddress ?? shown ?? phrase ?? inQuotes ?? quoted ?? lone;
    const folded = named ?? whole ?? grouped ?? token ?? "";
    const from = address ? `${address}${user}`.length : match[0].lastIndexOf(folded);
    const found = line.slice(match.index + from, match.index + from + folded.length);
    const value = found.replace(named ? /[.,]$|(?<=^\d+);$|(?<=^\w+)[)}\]]+$/ : AROUND_VALUE, "");
    const start = match.index + from + found.lastIndexOf(value);
    const before = line.slice(0, start);
    const after = line.slice(start + value.length);
    if (!named && (isCutOff(value, before) || isPlace(value))) continue;
    const hasOwnValue = /^\s?[=:：]\s*[^\s=<]/.test(line.slice(match.index + match[0].length));
    const isSet = isSetting && (lone || isRandom(value));
    const isName = hasOwnValue
      ? quoted || token || lone
      : isCode && !/^\d+$/.test(value) && !isSet && (token || (lone && !IS_TEXT.test(line)));
    const isSeen = isName
      ? isPasswordLike(value) && /[^\p{L}\p{N}]/u.test(value)
      : isRaised(value, before, after);
    const isCandidate =
      isIssuedKey(value) ||
      (named && !isName && couldBePassword(value)) ||
      (isSeen && !isExplained(`${before}⟦${value}⟧${after}`));
    if (!isCandidate && !isKnown(value)) continue;
    const name = rowNameIn(before) || nameIn(before) || label;
    changed +=
      withoutSteps(end, start) +
      change({
        ...{ value, name, isSure: isIssuedKey(value), around: [row[0] + before, after + row[1]] },
        isLikely: Boolean(inAddress ?? shown) || isLikely(value, nameIn(before) || label),
        isElsewhere: !isCandidate,
      });
    end = start + value.length;
  }
  return changed + withoutSteps(end, line.length);
}

/** Further words make it a remark, such as "paid cash". */
const isWordAlone = (value: string, after: string) =>
  /^[a-z]{4,}$/.test(value) && couldBePassword(value) && !/^(?:":|\[| [a-z])/.test(after);

/** The rest of a path with a space in it. */
const isCutOff = (value: string, before: string) =>
  value.includes("/") && /\/[^\s/"'`]+\/[^"'`|;:]* $/.test(before);

/** An address or a user's name, and what separates it from the next. */
const ACCOUNT =
  /(?:@[\w.-]+\.\w+|(?<![\w/.])[a-z]+\.[a-z\d]+)["'`]?(?:\s*[|;,\t/:]\s*|\s+-\s+|\s{2,})["'`]?$/;

/** An option's letter, what programs set before a word, brackets, and the marks of sentences and Markdown. */
const AROUND_VALUE = /^-[a-z](?=[^-]{4})|^[@+-]+(?=.*\p{L})|^[([{<*_~]+|[.,;)\]}>*_~]+$/gu;

/** What a row is about stands in its first cell. */
const rowNameIn = (before: string): string => /^[\s|]*([^|\n]{0,60}?)\s*\|.*\|/u.exec(before)?.[1] ?? "";
