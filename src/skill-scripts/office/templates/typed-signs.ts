/* Phrases by the letters that a file has for them, which whoever names them has typed in a plainer form. */
import type { Element } from "@xmldom/xmldom";
import { withLostSigns } from "../../../shared/charsets/index.ts";
import { distinct, escapeRegExp } from "../../../shared/values/index.ts";
import { wordsBehindNumber } from "../word/clause-rows.ts";
import { asPlain, storedIn, withLettersAsFound } from "./letters-as-found.ts";
import { linesOfParagraph, linesWithTabs } from "./paragraphs.ts";
import { phraseFinder } from "./phrases.ts";

const TYPED = /['"-]/;
/** A paragraph, or a cell of a row, without the blanks around it. */
const PIECE = /[^\s|](?:[^\t\n|]*[^\s|])?/gu;

/** Who changes a sign alone means that sign. */
const hasWords = (piece: string) => /[\p{L}\p{N}]/u.test(piece);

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

/** Answers in which forms the lines have a piece that stands there in another one than it is typed. */
function formFinder(paragraphs: readonly Element[], text: string): (piece: string) => readonly string[] {
  let lines: readonly { readonly stored: string; readonly plain: string }[] | undefined;
  return (piece) => {
    if (!hasWords(piece) || text.includes(piece)) return [];
    lines ??= paragraphs
      .map((one) => linesWithTabs(one))
      .map((stored) => ({ stored, plain: asPlain(stored) }));
    const plain = asPlain(piece);
    return distinct(
      lines.flatMap((line) => (line.plain.includes(plain) ? storedIn(line.stored, plain) : [])),
    );
  };
}

/**
 * The changes by the file's own letters, which the new words get too. A phrase that stands there as it is typed stays so. With
 * `isWhole`, also blanks and signs that nobody sees are those of the file, in each line that the changes repeat.
 */
export function withSignsAsStored(
  given: Readonly<Record<string, string>>,
  paragraphs: readonly Element[],
  isWhole: boolean,
): Readonly<Record<string, string>> {
  const text = paragraphs.map(linesOfParagraph).join("\n");
  const changes = withLostAsStored(given, text);
  const formsOf = formFinder(paragraphs, text);
  /** By the words behind their numbers, the pieces as they are typed, with the file's own letters. */
  const known = new Map<string, readonly [typed: string, stored: string]>();
  const stored = Object.entries(changes).flatMap(([phrase, wording]): (readonly [string, string])[] => {
    const isFound = () => text.includes(phrase) || phraseFinder([phrase])(text).length > 0;
    // A translation has thousands of phrases, most of which stand there letter by letter.
    if (!isWhole && (!TYPED.test(phrase) || isFound())) return [[phrase, wording]];
    const pieces = phrase.match(PIECE) ?? [];
    const forms = new Map(pieces.map((piece) => [piece, formsOf(piece)]));
    const several = pieces.length === 1 ? (forms.get(pieces[0] ?? "") ?? []) : [];
    if (several.length > 1 && !isFound()) {
      const phrases = several.map((form) => phrase.replace(PIECE, () => form));
      const wordings = phrases.map((one) => [one, withLettersAsFound(wording, phrase, one)] as const);
      const changed = wordings.filter(([one, fresh]) => fresh !== one || wording === phrase);
      return changed.length ? changed : [[phrase, wording]];
    }
    const own = phrase.replace(PIECE, (piece) => {
      const [form = piece, another] = forms.get(piece) ?? [];
      if (form === piece || another !== undefined) return piece;
      known.set(wordsBehindNumber(piece), [piece, form]);
      return form;
    });
    return [[own, withLettersAsFound(wording, phrase, own)]];
  });
  if (!known.size) return Object.fromEntries(stored);
  // What moves or changes places is repeated in the wording of another phrase.
  const repeated = (piece: string) => {
    const [typed, form] = known.get(wordsBehindNumber(piece)) ?? [piece, piece];
    return withLettersAsFound(piece, typed, form);
  };
  return Object.fromEntries(stored.map(([phrase, wording]) => [phrase, wording.replace(PIECE, repeated)]));
}
