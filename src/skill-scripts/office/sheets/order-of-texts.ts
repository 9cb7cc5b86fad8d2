import { textOrder } from "../../../shared/values/index.ts";
import byStrokes from "./characters-by-strokes.json" with { type: "json" };

/** No number of strokes has as many characters. */
const STEP = 1000;
/** For private use, so that every language leaves them in the order of their codes, behind all letters and digits. */
const PRIVATE = 0xf0000;
/** `Intl` has these before its characters of one stroke, of two, and so on. */
const MARKS = Array.from({ length: 60 }, (_, index) => `\ufdd0${String.fromCodePoint(0x2801 + index)}`);

/**
 * How a language puts texts in order. `Intl` counts the strokes of Chinese characters as in traditional writing, where 艹 and
 * 阝 have one more than in the mainland. Official lists there also put 王毅 before 王小洪, as the shorter name.
 */
export function orderOfTexts(language: string): (one: string, other: string) => number {
  const { collation, script } = new Intl.Locale(language).maximize();
  if (collation !== "stroke" || script !== "Hans") return textOrder(language, { numeric: true });
  const collator = new Intl.Collator(language, { numeric: true });
  const places = new Map(
    Object.entries(byStrokes).flatMap(([strokes, characters]) =>
      Array.from(characters, (one, index) => [one, Number(strokes) * STEP + index]),
    ),
  );
  /** Others than those of the official table (通用规范汉字表), as in traditional writing, stand behind all with as many strokes. */
  const placeOfOther = (character: string) =>
    (MARKS.findLastIndex((mark) => collator.compare(mark, character) < 0) + 2) * STEP - 1;
  const keys = new Map<string, string>();
  const keyOf = (text: string) => {
    const known = keys.get(text);
    if (known !== undefined) return known;
    // Names of two characters are often written with a blank, as wide as the others.
    const words = text.replace(/\s/g, "");
    const isShortName = /^\p{Script=Han}{2}(?!\p{Script=Han})/u.test(words);
    const key = words
      .replace(/^\p{Script=Han}/u, `$&${isShortName ? "a" : "b"}`)
      .replace(/\p{Script=Han}/gu, (one) =>
        String.fromCodePoint(PRIVATE + (places.get(one) ?? placeOfOther(one))),
      );
    keys.set(text, key);
    return key;
  };
  return (one, other) => collator.compare(keyOf(one), keyOf(other)) || collator.compare(one, other);
}
