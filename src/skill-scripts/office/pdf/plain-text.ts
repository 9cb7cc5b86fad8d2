import { forFinding } from "../../../shared/values/index.ts";

/** For telling what may be left of a name. To hide it so would take each "على" along with "علي". */
export const sameLetters = (text: string) => forFinding(text).normalize("NFKD").replace(/\p{M}/gu, "");

/**
 * Without what the same name is often written with or without, such as the hyphen where a line ends. A document may
 * name a bracket by its look.
 */
export const plain = (text: string) =>
  text
    .normalize("NFKD")
    .replace(/[\s\p{M}\p{Pd}\p{Default_Ignorable_Code_Point}\u0640]/gu, "")
    .replace(/[’‘ʼ]/g, "'")
    .replace(/[)\]}»]/g, (bracket) => "([{«".charAt(")]}»".indexOf(bracket)))
    .toLowerCase();

/** The glyphs of each place where the phrase stands. */
export function placesIn<Glyph>(
  signs: readonly { readonly text: string; readonly glyphs: readonly Glyph[] }[],
  phrase: string,
): Glyph[][] {
  const letters = signs.flatMap(({ text }, index) =>
    Array.from(plain(text), (letter) => ({ letter, index })),
  );
  const wanted = [...plain(phrase)];
  if (!wanted.length) return [];
  return letters.flatMap(({ index }, start) => {
    const isThere = wanted.every((letter, offset) => letters[start + offset]?.letter === letter);
    const end = letters[start + wanted.length - 1]?.index ?? index;
    return isThere ? [signs.slice(index, end + 1).flatMap((sign) => sign.glyphs)] : [];
  });
}
