/* How keys match text. A change to any rule here needs a new `WORLD_BOOK_MATCHING_POLICY_VERSION`. */

const CJK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;
const WORD_CHARACTER = /[\p{L}\p{M}\p{N}\p{Pc}]/u;
/** No language stacks more marks on one letter; Unicode's stream-safe format stops at 30. */
const MAX_MARKS = 32;
const MARK_RUN = new RegExp(`\\p{M}{1,${MAX_MARKS}}`, "gu");

/** Sorting a run of combining marks takes quadratic time, so an overlong run is normalized piece by piece. */
function toNfc(text: string): string {
  if (text.length <= MAX_MARKS) return text.normalize("NFC");
  let normalized = "";
  let start = 0;
  let runEnd = -1;
  for (const { 0: run, index } of text.matchAll(MARK_RUN)) {
    if (index === runEnd) {
      normalized += text.slice(start, index).normalize("NFC");
      start = index;
    }
    runEnd = index + run.length;
  }
  return normalized + text.slice(start).normalize("NFC");
}

/** Lower case is not case folding: "ß" does not match "ss". */
export function matchingCopy(text: string, caseSensitive: boolean): string {
  return caseSensitive ? toNfc(text) : toNfc(text).toLowerCase();
}

/** Such text has no spaces between words, so its keys match inside words too. */
export function containsCjk(text: string): boolean {
  return CJK.test(text);
}

export function codePointsOf(text: string): Int32Array {
  const points = new Int32Array(text.length);
  let count = 0;
  for (let index = 0; index < text.length; count += 1) {
    const point = text.codePointAt(index) ?? 0;
    points[count] = point;
    index += point > 0xffff ? 2 : 1;
  }
  return points.subarray(0, count);
}

export function isWholeWordMatch(points: Int32Array, start: number, end: number): boolean {
  return !(start > 0 && isWordCharacter(points[start - 1])) && !isWordCharacter(points[end]);
}

function isWordCharacter(point: number | undefined): boolean {
  return point !== undefined && WORD_CHARACTER.test(String.fromCodePoint(point));
}
