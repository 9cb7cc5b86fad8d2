/* Whoever names a phrase types ' and " and -, where a finished text has ’ and “ and –. */
import type { Element } from "@xmldom/xmldom";
import { withLostSigns } from "../../../shared/charsets/index.ts";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { linesOfParagraph } from "./paragraphs.ts";
import { phraseFinder } from "./phrases.ts";

const TYPED = /['"-]/g;
const STORED: Readonly<Record<string, string>> = {
  "'": "(['\\u2018-\\u201b])",
  '"': '(["\\u201c-\\u201f«»])',
  "-": "(\\p{Pd})",
};
const OPENS = /(?:^|[\s\p{Ps}\p{Pd}])$/u;

/** A dash between figures is another one than the hyphen of a word. */
function useOf(sign: string, before: string): string {
  if (OPENS.test(before)) return `${sign} opens`;
  return sign === "-" && /\p{Nd}$/u.test(before) ? "- of figures" : sign;
}

const usesIn = (text: string) =>
  Array.from(text.matchAll(TYPED), ({ 0: sign, index }) => useOf(sign, text.slice(0, index)));

/** Who changes a sign alone means that sign. */
const hasTyped = (phrase: string) => phrase.search(TYPED) >= 0 && /[\p{L}\p{N}]/u.test(phrase);

/** Of a file that was made with control characters in place of signs: there the phrases have them too. */
function withLostAsStored(changes: Readonly<Record<string, string>>, text: string) {
  const whole = withLostSigns(text);
  if (whole === text) return changes;
  return Object.fromEntries(
    Object.entries(changes).flatMap(([phrase, wording]) => {
      const places = [...whole.matchAll(new RegExp(escapeRegExp(phrase), "gu"))];
      const stored = new Set(places.map(({ index }) => text.slice(index, index + phrase.length)));
      return [...(stored.size ? stored : [phrase])].map((one) => [one, wording]);
    }),
  );
}

/** The changes by the file's own signs, which the new words get too. A phrase that stands there as it is typed stays so. */
export function withSignsAsStored(
  given: Readonly<Record<string, string>>,
  paragraphs: readonly Element[],
): Readonly<Record<string, string>> {
  const text = paragraphs.map(linesOfParagraph).join("\n");
  const changes = withLostAsStored(given, text);
  if (!Object.keys(changes).some(hasTyped)) return changes;
  return Object.fromEntries(
    Object.entries(changes).flatMap(([phrase, wording]) => {
      const typed = [[phrase, wording]];
      // A translation has thousands of phrases, most of which stand there letter by letter.
      if (!hasTyped(phrase) || text.includes(phrase) || phraseFinder([phrase])(text).length) return typed;
      const parts = phrase.split(/(['"-])/).map((part) => STORED[part] ?? escapeRegExp(part));
      const pattern = new RegExp(parts.join(""), "gu");
      const uses = usesIn(phrase);
      const stored = new Map<string, string>();
      for (const [found, ...signs] of text.matchAll(pattern)) {
        const signOf = new Map(uses.map((use, place) => [use, signs[place]]));
        const fresh = wording.replace(
          TYPED,
          (sign, at: number) => signOf.get(useOf(sign, wording.slice(0, at))) ?? sign,
        );
        if (fresh !== found || wording === phrase) stored.set(found, fresh);
      }
      return stored.size ? [...stored] : typed;
    }),
  );
}
