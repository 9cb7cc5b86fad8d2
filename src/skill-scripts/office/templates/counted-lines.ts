/* The extracted text shows the numbers and bullets that Word sets before its lines. They are no text of these. */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import type { ClauseNumbers } from "../word/clause-numbers.ts";
import { beginningLike } from "../word/named-formulas.ts";
import { linesOfParagraph } from "./paragraphs.ts";
import { asRead } from "./phrases.ts";

/** Up to a formula, or the mark of a look or a note. */
const PLAIN_BEGINNING = /^[^$<*[]*/;
const NUMERALS = /\p{Nd}+|[一二三四五六七八九十百]+/gu;

function labelsLike(label: string): RegExp {
  const alike = escapeRegExp(label).replace(NUMERALS, (one) =>
    /\p{Nd}/u.test(one) ? "\\p{Nd}+" : "\\p{Lo}+",
  );
  return new RegExp(`^${alike} `, "u");
}

/** A new wording of a line, which Word numbers by itself. */
export const withoutLabelLike = (label: string, wording: string): string =>
  wording
    .split("\n")
    .map((line) => line.replace(labelsLike(label), ""))
    .join("\n");

/**
 * The phrases without these, where that leaves no doubt about the line, and their new wordings too: Word sets the number that is
 * right there.
 */
export function withoutNumbersOfWord(
  numbers: ClauseNumbers,
  changes: Readonly<Record<string, string>>,
  paragraphs: readonly Element[],
): Record<string, string> {
  const texts = paragraphs.map((one) => asRead(linesOfParagraph(one)));
  const holding = (words: string) => texts.filter((text) => text.includes(asRead(words))).length;
  const labels = new Set([...numbers.values()].map(({ label }) => label));
  /** Of a line as it is given. Null where it is typed, or as good in several places. */
  const labelOf = (line: string) => {
    const [label = ""] = line.split(" ", 1);
    if (!labels.has(label)) return null;
    const rest = line.slice(label.length + 1);
    const [words = ""] = PLAIN_BEGINNING.exec(rest) ?? [];
    if (!words.trim()) return beginningLike(rest, paragraphs).length === 1 ? label : null;
    const isCounted = holding(words) === 1;
    return isCounted && !holding(`${label} ${words}`) ? label : null;
  };
  const plain = new Map<string, string>();
  const kinds = new Map<string, RegExp[]>();
  for (const phrase of Object.keys(changes))
    for (const line of phrase.split("\n")) {
      const label = labelOf(line);
      if (!label) continue;
      plain.set(line, line.slice(label.length + 1));
      kinds.set(phrase, [...(kinds.get(phrase) ?? []), labelsLike(label)]);
    }
  const without = (text: string, own: readonly RegExp[] = []) =>
    text
      .split("\n")
      .map((line) => plain.get(line) ?? own.reduce((rest, kind) => rest.replace(kind, ""), line))
      .join("\n");
  return Object.fromEntries(
    Object.entries(changes).map(([phrase, text]) => [without(phrase), without(text, kinds.get(phrase))]),
  );
}
