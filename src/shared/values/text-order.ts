import { forSearch } from "./texts.ts";

/** As `sort` takes it. */
export type TextOrder = (one: string, other: string) => number;

/** Arabic letters with a hamza, and the two that end a word in one of two ways. */
const WRITTEN_OTHERWISE = /[\u0622-\u0626\u0629\u0649]/g;
/** A long table asks for a million of them. */
const PLAIN = new Map(
  Array.from("\u0622\u0623\u0624\u0625\u0626\u0629\u0649", (letter) => [letter, forSearch(letter)]),
);

/**
 * How names are put in order. `Intl` takes "أ", "إ" and "ا" for three letters, and "ة" and "ه" for two. People write one for the
 * other, and lists of names count them as one. Other languages in Arabic letters keep their own order.
 */
export function textOrder(language?: string, options: Intl.CollatorOptions = {}): TextOrder {
  const collator = new Intl.Collator(language, options);
  const locale = new Intl.Locale(collator.resolvedOptions().locale).maximize();
  if (locale.script === "Arab" && locale.language !== "ar") return collator.compare;
  const keyOf = (text: string) => text.replace(WRITTEN_OTHERWISE, (letter) => PLAIN.get(letter) ?? letter);
  return (one, other) => collator.compare(keyOf(one), keyOf(other)) || collator.compare(one, other);
}
