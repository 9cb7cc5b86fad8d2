import { namesPassword, SIGN_IN } from "./secret-names.ts";
import { changeCandidates, PRIVATE_KEY } from "./shown-secrets.ts";
import { isIssuedKey, isPasswordLike, isRandom } from "./value-forms.ts";

/** Behind a sign, in quotation marks or not, in an address, or where a program signs in. */
const IS_SET = new RegExp(String.raw`[:=>]\s*["'\x60]?$|://[^\s/@]*:$|${SIGN_IN}$`, "iu");
const IS_ENDED = /^(?:["'`\s,;@<]|$)/;
/** Made to be shown. */
const IS_OPEN = /(?:(?:^|[^a-z])id|Id|ID|[Pp]ublic\w*)["'`]?\s*[:=]\s*["'`]?$/;
/** Pictures and programs may stand in quotation marks too. */
const MOST_LETTERS = 200;

const PIECE = /.{1,300}(?:[ \t,;}&]|$)|.{1,300}/gm;
const WORD_WITH_DIGIT = /[^\s"'`,;:=<>()|@]*\d[^\s"'`,;:=<>()|@]*/g;

const looksOpening = (value: string) => isIssuedKey(value) || isPasswordLike(value) || isRandom(value);

/**
 * The passwords and keys of a file that can be told without a model: what looks like one and stands alone behind a name or a
 * sign. For warnings, where a false one costs trust: a mere word, number or checksum is none.
 */
export function openingValuesIn(text: string): string[] {
  const found = Array.from(text.matchAll(PRIVATE_KEY), ([, , , value = ""]) => value);
  // Spares a close look at whole programs. The first line may name the columns of a table.
  const lines = (text.match(PIECE) ?? []).filter(
    (line, index) => index === 0 || line.match(WORD_WITH_DIGIT)?.some(looksOpening),
  );
  changeCandidates(lines.join("\n"), "", ({ value, name, isSure, isLikely, around: [before, after] }) => {
    const isNamed = namesPassword(name);
    const isAlone =
      (isNamed || (IS_SET.test(before) && !IS_OPEN.test(before))) &&
      IS_ENDED.test(after) &&
      value.length < MOST_LETTERS;
    const isOpening = (isLikely && isRandom(value)) || (isNamed && isPasswordLike(value));
    if (isSure || (isAlone && isOpening)) found.push(value);
    return value;
  });
  return found;
}
