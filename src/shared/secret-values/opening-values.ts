import { namesPassword, SIGN_IN } from "./secret-names.ts";
import { changeCandidates, isProgram, PRIVATE_KEY } from "./shown-secrets.ts";
import { couldBePassword, isIssuedKey, isOdd, isPasswordLike, isRandom } from "./value-forms.ts";

/** Behind a sign, in quotation marks or not, in an address, or where a program signs in. */
const IS_SET = new RegExp(String.raw`[:=>]\s*["'\x60]?$|://[^\s/@]*:$|${SIGN_IN}$`, "iu");
const IS_ENDED = /^(?:["'`\s,;@<]|$)/;
/** Made to be shown. */
const IS_OPEN = /(?:(?:^|[^a-z])id|Id|ID|[Pp]ublic\w*)["'`]?\s*[:=]\s*["'`]?$/;
/** Pictures and programs may stand in quotation marks too. */
const MOST_LETTERS = 200;

/**
 * The name that a value is set by, as in `DB_PASSWORD=`, `name="password" value="`, `PASSWORD '` or `define('DB_PASSWORD', '`, and the
 * mark that opens a text.
 */
const SET_BY = new RegExp(
  String.raw`(?:([^\s,;|{}()<>:=："'\x60][^,;|{}()<>:=："'\x60]*)(?:["'\x60]?\s*(?:=>|[:=>：])|["']\s+value\s*=|\s(?=["']))|` +
    String.raw`\(\s*["']([\w.-]+)["']\s*,)\s*(["'\x60]?)$`,
  "iu",
);
/** "passwordEncoding" names no password. */
const LAST_PART = /(?:[_.-]|\p{Ll}(?=\p{Lu}))(?!.*(?:[_.-]|\p{Ll}\p{Lu}))/u;
const BEFORE_IN_ADDRESS = String.raw`://[^\s/@:]*:`;
const IS_IN_ADDRESS = new RegExp(`${BEFORE_IN_ADDRESS}$`);
const HAS_IN_ADDRESS = new RegExp(`${BEFORE_IN_ADDRESS}[^\\s/@]+@`);

const PIECE = /.{1,300}(?:[ \t,;}&]|$)|.{1,300}/gm;
const WORD_WITH_DIGIT = /[^\s"'`,;:：=<>()|@]*\d[^\s"'`,;:：=<>()|@]*/g;

const looksOpening = (value: string) => isIssuedKey(value) || isPasswordLike(value) || isRandom(value);

const maySetPassword = (text: string) => namesPassword(text) || HAS_IN_ADDRESS.test(text);

/** Tells what a text sets as a password. What calls itself one stands for another. */
function passwordsCalledIn(text: string): (value: string, before: string) => boolean {
  let isCode: boolean | undefined;
  return (value, before) => {
    if (!couldBePassword(value) || namesPassword(value)) return false;
    const [, name = "", called = name, mark] = SET_BY.exec(before) ?? [];
    isCode ??= isProgram(text);
    const isNamed = (mark || !isCode) && namesPassword(called.split(LAST_PART).at(-1) ?? "");
    return isNamed || IS_IN_ADDRESS.test(before);
  };
}

/**
 * The passwords and keys of a file that can be told without a model: what looks like one and stands alone behind a name or a
 * sign. For warnings, where a false one costs trust: a mere word, number or checksum is none.
 */
export function openingValuesIn(text: string): string[] {
  const found = Array.from(text.matchAll(PRIVATE_KEY), ([, , , value = ""]) => value);
  const isCalledPassword = passwordsCalledIn(text);
  const hasNames = maySetPassword(text);
  // There a plain word can be one too, but also a label or a type.
  const isSetAsPassword = (value: string, before: string) => isOdd(value) && isCalledPassword(value, before);
  // Spares a close look at whole programs. The first line may name the columns of a table.
  const lines = (text.match(PIECE) ?? []).filter(
    (line, index) =>
      index === 0 ||
      line
        .match(WORD_WITH_DIGIT)
        ?.some((word) => looksOpening(word) || (hasNames && isOdd(word) && maySetPassword(line))),
  );
  changeCandidates(lines.join("\n"), "", ({ value, name, isSure, isLikely, around: [before, after] }) => {
    const isNamed = namesPassword(name);
    const isAlone =
      (isNamed || (IS_SET.test(before) && !IS_OPEN.test(before))) &&
      IS_ENDED.test(after) &&
      value.length < MOST_LETTERS;
    const isOpening =
      (isLikely && isRandom(value)) || (isNamed && isPasswordLike(value)) || isSetAsPassword(value, before);
    if (isSure || (isAlone && isOpening)) found.push(value);
    return value;
  });
  return found;
}

export interface SetWords {
  readonly values: readonly string[];
  /** Those in which they stand, without any value. */
  readonly lines: readonly string[];
}

const WORD_MARK = "⟦…⟧";

/** The plain words that are set as passwords: some perhaps, or labels, types and what a test makes up. Only a model can tell. */
export function wordsSetIn(text: string): SetWords {
  const lines = maySetPassword(text) ? (text.match(PIECE) ?? []).filter(maySetPassword) : [];
  const isCalledPassword = passwordsCalledIn(text);
  const values: string[] = [];
  const marked = changeCandidates(lines.join("\n"), "", ({ value, around: [before, after] }) => {
    if (isOdd(value) || !IS_ENDED.test(after) || !isCalledPassword(value, before)) return "…";
    values.push(value);
    return WORD_MARK;
  });
  return { values, lines: marked.split("\n").filter((line) => line.includes(WORD_MARK)) };
}
