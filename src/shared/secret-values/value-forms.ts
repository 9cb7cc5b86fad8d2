import { forSearch } from "../values/index.ts";

/* What a value looks like, whatever stands beside it. That raises a question or spares one, and never answers it. */

const ISSUED_KEY =
  /^(?:\d{6}-){7}\d{6}$|^(?:[sr]k[-_]|gh[opsur]_|github_pat_|glpat-|xox[abeprs]-|npm_|hf_|AIza)(?=.*\d)(?=.*[A-Z])[\w.~+/=-]{16,}$/;
/** In a form, or with a beginning, that services and systems give their keys, and nothing else has. */
export const isIssuedKey = (value: string): boolean => ISSUED_KEY.test(value);

/** First, what ends in an amount or a measured figure, maybe run into a word. Days and years have two digits, or four. */
const OTHER =
  /\d\.(?:\d{3}|\d{5,})$|^\p{Lu}{1,5}[-/._ ]?\d[\d /._-]*\p{Lu}?$|^[^\p{L}]*\d[\d.,:/-]*[^\p{L}]*\p{L}{0,3}$|^\d{4}-\d\d-\d\d|^v?\d+\.\d|\p{sc=Han}|^[~.]*\/|\/.*\/|@[\w-]+\.\w|\.\p{L}{2,4}$|^#(?:[\da-fA-F]{3,8}|[A-Z\d/]+[!?])$/u;
/** Those that enter into compounds. */
const ELEMENT =
  "(?:A[glstu]|B[aeir]?|C[adelorsu]?|Dy|E[ru]|Fe?|G[ade]|H[fgo]?|I[nr]?|K|L[aiu]|M[gno]|N[abdi]?|Os?|P[bdrt]?|R[behu]|S[bceimnr]?|T[abehilm]|U|V|W|Yb?|Z[nr])";
const KNOWN_FORMS = [
  // Chemical formulas, as those of a supplier's list.
  new RegExp(`^[\\d·]*(?:${ELEMENT}[\\d₀-₉]*(?:[·.]\\d*)?)+[\\d⁺⁻+-]*$`),
  // Times, as calendars and programs write them.
  /^\d{8}T\d{4,6}Z?$|^(?:\d+(?:\.\d+)?(?:h|min|ms|m|s))+$/,
  // Cells of a workbook, as in "C10:C400".
  /^(?:[^\s!]+!)?\$?[A-Z]{1,3}\$?\d+:\$?[A-Z]{1,3}\$?\d+$/,
  // Short hashes, also as Git prints a range, and places in memory. The key of a purse is longer.
  /^0x[\dA-Fa-f]{1,16}$|^(?:0x)?[\da-f]{7,12}(?:(?:\.{2,3}|,)[\da-f]{7,12})*$/,
  // Programs and licences with their version, as in "AGPL-3.0-or-later".
  /^[a-z][\w-]*[/-]v?\d+(?:\.\d+)+(?:-[a-z-]+)?$/i,
  // What a pipeline runs, as in "actions/checkout@v4".
  /^[\w-]+\/[\w./-]+@v\d[\w.]*$/,
  // What somebody has measured, and where or by what, as columns are called: "moisture_30cm", "worms/m2".
  /^\p{L}+(?:[_/]\d+[cm]?m|\/[cdk]?m[23²³])$/u,
  // A language with its country, and kinds of files.
  /^(?:application|audio|image|message|text|video)\//,
];
/** A number, a unit or both. */
const MEASURE =
  /^\d*(?:[cdfghkmnptuμ]?(?:[abfgjklmnstvwΩ]|[aw]h|bps|eV|Hz|mol|Pa)|[cdh]|min|rpm|px|r?em)?[23²³]?$/iu;
/** As in "500mL×6", "10mV/s-100" or "60x40x12.5cm". */
const isMeasured = (value: string): boolean =>
  value.split(/[^\p{L}\p{N}]+|(?<=\d)x(?=\d)/iu).every((part) => MEASURE.test(part));

/** What nobody would take for a password. */
const isKnownForm = (value: string): boolean =>
  KNOWN_FORMS.some((form) => form.test(value)) || isMeasured(value) || isBankAccount(value);

/** Names that programs are full of. */
const TECHNICAL =
  /^(?:utf|sha|md|aes|hs|rs|es|oauth|base|python|ipv|rfc|http|ed|x|win|windows|u?int|float|libx|iso|node|status|draft)[_-]?\d+(?:[.-]\d+|url)?$/i;

/** No word, number, date, address or piece of code. */
export const isOdd = (value: string): boolean =>
  /^(?=.*\p{Nd})(?=.*\p{L}.*\p{L})[^()[\]{}<>|\\=]{5,200}$/u.test(value) &&
  !OTHER.test(value) &&
  !isKnownForm(value) &&
  !TECHNICAL.test(value);

/** As customers, documents and goods have them. */
export const isIssuedNumber = (value: string): boolean =>
  /^(?=.*\d)(?=.*[A-Z])[A-Z\d][A-Z\d/.-]{4,}$/.test(value);

/**
 * In capitals, and with rows of digits: the district, date and running number of a firm, a parcel or a booking. What a machine has
 * made up changes more often, or is hexadecimal, and what a person has made up is mostly a word.
 */
export function isInRows(value: string): boolean {
  const rows = value.match(/[A-Z]+|\d+/g) ?? [];
  const [letters, digits] = [value.replace(/[^A-Z]/g, ""), value.replace(/\D/g, "")];
  return (
    isIssuedNumber(value) &&
    /[G-Z]/.test(letters) &&
    digits.length > letters.length * 0.7 &&
    (/\d{5}/.test(value) || (letters + digits).length / rows.length > 2)
  );
}

/** By its check digits. */
function isBankAccount(value: string): boolean {
  if (!/^[A-Z]{2}\d\d[A-Z\d]{11,30}$/.test(value)) return false;
  const digits = (value.slice(4) + value.slice(0, 4)).replace(/[A-Z]/g, (letter) =>
    String(parseInt(letter, 36)),
  );
  return BigInt(digits) % 97n === 1n;
}

/** The rights that Git prints, and dates of these years. */
const NO_CODE = /^100(?:644|755)$|^[0-3]?\d\/[0-3]?\d\/2\d$/;
const CODE = /^(?:\d{4}|\d{6}|\d{8})[#*]?$|^\d{4}(?: \d{4})+$|^\d\d?([ /-])\d\d?(?:\1\d\d?)+$/;
/**
 * As a PIN, the code of a door or a safe, or the key of a router. `isWary` beside others of them, where a lock with three or
 * five digits costs no further check.
 */
export function isCodeNumber(value: string, mayBeYear: boolean, isWary: boolean): boolean {
  const folded = forSearch(value);
  const isCode = CODE.test(folded) || (isWary && /^\d{3,8}[#*]?$/.test(folded));
  return (
    isCode &&
    !NO_CODE.test(folded) &&
    (mayBeYear || !/^(?:1[5-9]|20)\d\d(?: (?:1[5-9]|20)\d\d)*$/.test(folded))
  );
}

/** As 202612, by which taxes and wages name the month that they are for. */
export const isMonth = (value: string): boolean => /^20\d\d(?:0[1-9]|1[0-2])$/.test(forSearch(value));

/** A lock has up to eight digits, a card with money on it about 15. Others number goods, banks and invoices. */
export function isKeyedIn(value: string): boolean {
  const { length } = value.replace(/\P{N}/gu, "");
  return length < 9 || (length > 13 && length < 17);
}

/** In what machines make, digits, signs and letters change places more often than in names and words. */
export function isMachineMade(value: string): boolean {
  const changes = value.match(/\d(?=[^\d\s._/-])|[a-z](?=[^a-z\s._/-])|[A-Z](?=[^A-Za-z\s._/-])/g) ?? [];
  return (
    /^(?=.*\d)[\w+/=.~-]{16,}$/.test(value) && !isKnownForm(value) && changes.length / value.length > 0.18
  );
}

const HAS_BOTH_CASES = /[a-z].*[A-Z]|[A-Z].*[a-z]/;
/** Nobody can read it out as words and numbers: letters and digits take turns after one or two of a kind. */
export function isRandom(value: string): boolean {
  // The members of a program's objects are joined by dots too, as the parts of a token are.
  const [part = ""] = value.split(".").sort((one, other) => other.length - one.length);
  const runs = part.match(/[A-Z]?[a-z]+|[A-Z]+|\d+/g) ?? [];
  return (
    /^(?=.*[A-Za-z])(?=.*\d.*\d)(?:[A-Za-z\d]{6,}|[\w+/=~-]{16,})$/.test(part) &&
    (part.length > 7 || HAS_BOTH_CASES.test(part)) &&
    part.length / runs.length <= (part.length < 16 ? 2 : 2.7) &&
    !isKnownForm(part)
  );
}

/** In the form of a key, and of no checksum or id. */
export const isKeyLike = (value: string): boolean =>
  isIssuedKey(value) || ((isMachineMade(value) || isRandom(value)) && HAS_BOTH_CASES.test(value));

const WORD_WITH_NUMBER = /^\p{L}{4,}[^\p{L}\p{N}\s]?\d{2,8}[^\p{L}\p{N}\s]?$/u;
const WITH_SIGN = /^(?=.*[!#$%&?§€]).{6,40}$/u;
/** Escapes, globs and variables of programs. */
const SIGN_OF_CODE = /^!+[\w.$]+$|\/|%[\dA-F]{2}|[*&$?]\w/i;
/** Looks like a password wherever it stands. */
export const isPasswordLike = (value: string): boolean =>
  isOdd(value) &&
  (WORD_WITH_NUMBER.test(value) ||
    (isRandom(value) && HAS_BOTH_CASES.test(value)) ||
    (WITH_SIGN.test(value) && !SIGN_OF_CODE.test(value)));

/** In a place for a password also a word can be one, but no call, variable, hint or type. */
export const couldBePassword = (value: string): boolean =>
  /[\p{L}\d]{3}|\d(?:[ -]?\d){3}/u.test(value) &&
  !/\p{sc=Han}|[\p{L}\d_$)\]][([]|^\$?[([{<%]|^\$[\p{L}_]+$|[,;{]$|(?:\s\S+){4}/u.test(value) &&
  !/^(?:string|null|none|true|false|yes|undefined)$/i.test(value);
