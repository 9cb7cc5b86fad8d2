/* What keeps its order among Arabic words: telephone numbers, codes, and numbers with signs, powers and units. */

/**
 * Digits in groups, as telephone, card and policy numbers, codes such as 2026-031, 10 000 and the ratio 1 : 10 have them. In
 * a file's name, words may be tied to a code, and the ending goes with it. Behind Latin letters, all keeps its order anyway.
 */
const GROUPS =
  /(?<!\p{N}[.,:]?)\p{Nd}+(?: : \p{Nd}+)+(?![.,:]?\p{N})|(?<![\p{sc=Latin}\p{N}][ _–-]?|[\p{N}][.,:]|(?<!\p{sc=Arabic})[/_=?&–-])(?:(?:\([+0]\p{Nd}+\) ?|\+?\p{Nd}+[ _\u2011-])\p{Nd}+(?:[ _\u2011-]\p{Nd}+)*(?:[.,]\p{Nd}{1,2}(?![\p{N}.,:/–]))?|\p{Nd}+(?:[/.]\p{Nd}+)*[\u2011–-]\p{Nd}+(?:[/._\u2011–-]\p{Nd}+)*)(?:\.\p{sc=Latin}+\d?)?(?!\p{N}|[/_–-](?!\p{sc=Arabic})|[.,:]\p{N})/gu;
/** It keeps its order together with its unit. */
const QUANTITY = /^\p{Nd}{1,3}(?: \p{Nd}{3})+ ?\p{sc=Latin}/u;
const FIRST_ZERO = /^[0٠]\p{Nd}/u;

/** Of Arabic digits too. */
export const numberOf = (digits: string): number =>
  [...digits].reduce((value, digit) => 10 * value + (digit.charCodeAt(0) & 15), 0);

const MONTH = "(?:0?[1-9]|1[0-2])";
const DAY = "(?:0?[1-9]|[12]\\d|3[01])";
const DAY_OF_YEAR = `(?:${DAY}-${MONTH}|${MONTH}-${DAY})`;
const YEAR = "(?:19|20)\\d\\d";
const DATE = new RegExp(`^(?:${YEAR}-${DAY_OF_YEAR}|${DAY_OF_YEAR}-${YEAR})$`);
const END_OF_PERIOD = new RegExp(
  `^(?:${YEAR}-${DAY_OF_YEAR}|${DAY_OF_YEAR}(?:-(?:${YEAR}|\\d\\d))?|${MONTH}-${YEAR})$`,
);
const IS_YEAR = new RegExp(`^${YEAR}$`);
const MOST_OF_SMALL = 99;
/** From 26 to 447 hardly anything is counted. */
const WIDEST_RANGE = 10;

/** As 95-110, 1.5-2.5 or 05/01/2027-04/01/2028, but not 2026-4471, which is a number of that year. */
function isRange(from: string, to: string): boolean {
  if ([from, to].every((end) => END_OF_PERIOD.test(end.replace(/[/.]/g, "-")))) return true;
  if (![from, to].every((end) => /^\d+(?:\.\d+)?$/.test(end)) || from.includes(".") !== to.includes("."))
    return false;
  const [least, most] = [Number(from), Number(to)];
  if (Math.max(least, most) <= MOST_OF_SMALL) return true;
  if (FIRST_ZERO.test(from) || FIRST_ZERO.test(to) || (IS_YEAR.test(from) && !IS_YEAR.test(to))) return false;
  return least <= most && most <= WIDEST_RANGE * least;
}

/**
 * Arabic text around groups of digits would put the last one first, which makes another number of them. Only what tells the
 * same from either side is left to it: dates, ranges such as 2025-2026, and small numbers in a row.
 */
function isOneNumber(text: string): boolean {
  if (text.includes(":")) return true;
  const groups = text.match(/\p{Nd}+/gu) ?? [];
  const [first = "", second = ""] = groups;
  const isLong = groups.some(({ length }) => length > 2);
  if (text.startsWith("+")) return isLong;
  if (text.includes(" ")) {
    if (groups.length > 2) return isLong || /[-\u2011]/.test(text) || FIRST_ZERO.test(first);
    // "في 2026 15 طالبًا" has two numbers.
    return second.length > 2 && second.length >= first.length;
  }
  const digits = text.replace(/\.\p{L}.*/u, "").replace(/\p{Nd}/gu, (digit) => String(numberOf(digit)));
  const [from = "", to, ...others] = digits.split(/[_\u2011–-]/);
  if (others.length > 0) return !DATE.test(digits);
  return to === undefined || !isRange(from, to);
}

/** With the numbers that are written in groups at odd places. */
export function withGroupsApart(text: string): string[] {
  const parts: string[] = [];
  let end = 0;
  for (const { 0: number, index } of text.matchAll(GROUPS)) {
    if (!isOneNumber(number) || QUANTITY.test(text.slice(index))) continue;
    parts.push(text.slice(end, index), number);
    end = index + number.length;
  }
  return [...parts, text.slice(end)];
}

/** Letters, digits, and the stroke of "لـ", by which a foreign word is tied. A percent sign follows other digits too. */
const ARABIC = "(?!٪)[\\p{sc=Arabic}\\p{sc=Hebrew}\u0640]";
const WITHIN_BRACKETS = `(?:(?!${ARABIC})[^()[\\]\\n])`;
/** With others in them, as in "K₃[Fe(CN)₆]". */
const BRACKETS = [1, 2].reduce(
  (inner) => `[([](?:${WITHIN_BRACKETS}|${inner})*[)\\]]`,
  `[([]${WITHIN_BRACKETS}*[)\\]]`,
);
/** As in "2π√(L/g)", "(NH₄)₂SO₄" or "2H₂O (l)". Others belong to the sentence. */
const BRACKETS_OF_FORMULA =
  `(?:(?<=[^\\s([]|\\p{Sm} )(?<!${ARABIC})${BRACKETS}|${BRACKETS}(?= ?[\\p{Sm}([/^²³]|-?(?!${ARABIC})[\\p{L}\\p{N}])` +
  `|(?<=[\\p{sc=Latin}\\p{No}⁺⁻)\\]] )\\(\\p{Ll}{1,2}\\))`;
/**
 * What stands between Arabic words, up to a comma or a stop. A sign that ties it to such a word is none of its own, nor is
 * that of a choice, as in "A- الماء". In "A) 5 m B) 7 m", all runs from the left anyway.
 */
const STRETCH = new RegExp(
  `(?:(?!${ARABIC}|[.,:;!?…]{1,3}(?:\\s|$)|(?<=${ARABIC})[-–/\\p{No}]|[-–+×÷=/](?=${ARABIC})|-(?=\\s)(?<=^(?:[A-Za-z]- .*\\s)?[A-Za-z]-))[^()[\\]\\n\\t،؛]|(?<=(?<!\\S|[\\p{N}\\p{Sm}] )[A-Za-z])\\)|${BRACKETS_OF_FORMULA})+`,
  "gu",
);
/** Units, variables and chemical elements have fewer small letters than words and names. "2-propanol" is one name. */
const FROM_WORD = /(?<!\p{L}|\d-)\p{L}*(?:\p{Lu}\p{Ll}{2}|\p{Ll}{5}).*/su;
/**
 * With the signs that stand right at it, as the charge of SO42- does. A limit is one, as in "يُحفظ < 25 °C": turned around, the
 * sign would say the opposite. What is compared with a variable, as in "س < 7", is read from its side.
 */
const NOTATION =
  /(?:(?<!^\s+)[<>≤≥≈] |[-−+±<>≤≥≈~√#|°\p{Sc}([]{0,3})[\p{L}\p{N}](?:.*[\p{L}\p{N}])?(?:[-−](?<=\p{sc=Latin}\S*)(?![\p{L}\p{N}])|[)\]}%‰٪°′″+⁺⁻#|↑↓]){0,3}/su;
/**
 * It has a sign, an operator or a unit, or begins with a bracket. Dates, ranges and prices have none, and are read from the
 * right in Arabic.
 */
const IS_EXPRESSION =
  /^(?:[-−+±<>≤≥≈~√#]|°\p{L})|^\P{L}*\d(?:[\s/-]|\s?°\s?)?\p{L}|^[([]\S*\p{L}\S*[)\]]\S|(?![~|])[\p{Sm}^#]|^[\d.,]+ ?°$|-$/u;
/** Words, an address or the name of a file. */
const IS_OTHER = /\p{L} \p{L}+ \p{L}|[.@_]\p{L}/u;
/** In a list without commas. Thousands may be parted by blanks. */
const FROM_SECOND_NUMBER = /(?<=\d) (?!\d{3}(?!\d))[-−+]?\d.*/su;
/**
 * An equation with Arabic words is read from the right, as "س + 2 = 7" and "3 × 5 = 15 دينار" are. Without such a word, a
 * difference or a quotient would say something else from there.
 */
const GOES_ON = { behindWord: /^\s*[-−+×÷*/] \P{L}*= /u, atWord: /^\d+ \P{L}*= /u };
const IS_CALCULATION = /^[\d.,%()=×*+]+ [\d.,%()=×*+\s]+$/u;

/** Such as 1.6×10⁻¹⁹ C, -5 °C, 3x + 5 = 11 or 12/A. */
function expressionIn(stretch: string, isAtWord: boolean, isBeforeWord: boolean): string {
  const own = stretch.replace(isAtWord ? GOES_ON.atWord : GOES_ON.behindWord, "");
  const start = own.replace(FROM_WORD, "");
  // The words go on, as in "5 in stock".
  if (start !== own && /\p{L}\s*$/u.test(start)) return "";
  const [notation = ""] = NOTATION.exec(start.replace(FROM_SECOND_NUMBER, "")) ?? [];
  if ((isAtWord || isBeforeWord || /^\s*=/.test(own)) && IS_CALCULATION.test(notation)) return "";
  return IS_EXPRESSION.test(notation) && !IS_OTHER.test(notation) ? notation : "";
}

/**
 * A text from the right in parts. Those at odd places are read from the left as a whole, and Arabic words before them would
 * turn them around.
 */
export function partsInOrder(text: string): string[] {
  return withGroupsApart(text).flatMap((part, index) => {
    if (index % 2) return [part];
    const parts: string[] = [];
    let end = 0;
    for (const { 0: stretch, index } of part.matchAll(STRETCH)) {
      const isAtWord = index > 0 && /^\p{L}\S/u.test(part.slice(index - 1, index + 1));
      const isBeforeWord = /\p{L}/u.test(part.charAt(index + stretch.length));
      const isBehindVariable = /(?<!\p{L})\p{L}$/u.test(part.slice(Math.max(0, index - 2), index));
      const own = isBehindVariable ? stretch : stretch.trimStart();
      const expression = expressionIn(own, isAtWord, isBeforeWord);
      if (!expression) continue;
      const start = index + stretch.indexOf(expression);
      parts.push(part.slice(end, start), expression);
      end = start + expression.length;
    }
    return [...parts, part.slice(end)];
  });
}

const ARROWS = ["→⇒⟶", "←⇐⟵"] as const;
const FOREIGN = "(?![\\p{sc=Arabic}\\p{sc=Hebrew}])";
const ARROW_FROM_THE_RIGHT = {
  /** All but those between foreign words, which run from the left there too. */
  rtl: new RegExp(`[→⇒⟶](?!(?<=${FOREIGN}\\p{L}\\P{L}*)[^\\p{L}\\p{N}]*${FOREIGN}[\\p{L}\\p{N}])`, "gu"),
  ltr: /(?<=[\p{sc=Arabic}\p{sc=Hebrew}][^\p{L}\p{N}]*)[→⇒⟶](?=[^\p{L}\p{N}]*[\p{sc=Arabic}\p{sc=Hebrew}])/gu,
};

function cutAs(parts: readonly string[], text: string): string[] {
  let end = 0;
  return parts.map(({ length }) => {
    end += length;
    return text.slice(end - length, end);
  });
}

/**
 * The texts that make up a line. What stands between Arabic words is read from the right, but no program turns an arrow around:
 * "الحمض → الماء" would pour water into acid. Whoever writes arrows to both sides means the sides.
 */
export function withArrowsTurned(texts: readonly string[], direction: "ltr" | "rtl"): string[] {
  const line = texts.join("");
  if (!/[→⇒⟶]/.test(line) || /[←⇐⟵]/.test(line)) return [...texts];
  const turned = line.replace(ARROW_FROM_THE_RIGHT[direction], (arrow) =>
    ARROWS[1].charAt(ARROWS[0].indexOf(arrow)),
  );
  const parts = partsInOrder(line);
  const own = cutAs(parts, turned);
  return cutAs(texts, parts.map((part, index) => (index % 2 ? part : own[index])).join(""));
}

/** The same of each of the texts that make up a line. A power may be one of its own. */
export function partsOfLineInOrder(texts: readonly string[]): string[][] {
  const parts = partsInOrder(texts.join("")).entries();
  let [place, rest] = [0, ""];
  return texts.map((text) => {
    const own = [""];
    for (let start = 0; start < text.length; ) {
      while (!rest) [place, rest] = parts.next().value ?? [0, text];
      const part = rest.slice(0, text.length - start);
      if (place % 2 === own.length % 2) own.push(part);
      else own[own.length - 1] += part;
      start += part.length;
      rest = rest.slice(part.length);
    }
    return own;
  });
}

/** A formula among Arabic words, as in "السرعة = 9.8 m/s". */
const FORMULA = /(?:a|\([^#()]*\))(?:(?:[=a]|\([^#()]*\))*(?:a|\([^#()]*\)))?|./g;

/**
 * An equation in Arabic words is read from the right, where programs set each from the left. `kinds` has a sign for each of
 * its parts: # for Arabic words, = for operators, brackets, and a for others. Answers the parts in the order to be set.
 */
export function equationFromTheRight<Part extends { textContent: string | null }>(
  parts: readonly Part[],
  kinds: string,
): Part[] {
  const groups = [...kinds.matchAll(FORMULA)].map(({ 0: group, index }) => {
    const own = parts.slice(index, index + group.length);
    for (const bracket of /^[()]$/.test(group) ? own : [])
      bracket.textContent = (bracket.textContent ?? "").replace(/[()[\]]/, (sign) =>
        ")(][".charAt("()[]".indexOf(sign)),
      );
    return own;
  });
  return groups.reverse().flat();
}
