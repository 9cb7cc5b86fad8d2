import { normalizeUnicode, OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { Glyph, Operators } from "./drawn-texts.ts";

const ARABIC_LETTER = /(?=\p{L})\p{sc=Arabic}/u;
/** Alef never joins the lam after it: such a glyph is a lam-alef that its writer has already turned round. */
const TURNED_LAM_ALEF = /^[اأإآ]ل$/;

export const hasArabic = (text: string): boolean => ARABIC_LETTER.test(text);

/** The first column of a table that is mostly Arabic stands on the right. */
export function inReadingOrder(rows: readonly string[][]): string[][] {
  const letters = rows.flat().join("").match(/\p{L}/gu) ?? [];
  const isRightToLeft = letters.filter(hasArabic).length > letters.length / 2;
  return rows.map((row) => (isRightToLeft ? row.toReversed() : row));
}

/**
 * The library turns a drawn line round letter by letter, and so also the letters of one glyph, such as lam-alef. Only
 * the page's glyphs tell these from the article, which has the same letters. A text that they do not spell stays as it is.
 */
export function withLigaturesMended(texts: readonly string[], operators: Operators): string[] {
  const glyphs = arabicGlyphsOf(operators);
  const drawn = glyphs.flat();
  const mended = glyphs.flatMap((letters) =>
    TURNED_LAM_ALEF.test(letters.join("")) ? letters : letters.toReversed(),
  );
  let end = 0;
  return texts.map((text) => {
    const letters = [...text].filter(hasArabic).reverse();
    const start = end;
    end += letters.length;
    if (drawn.slice(start, end).join("") !== letters.join("")) return text;
    const due = mended.slice(start, end);
    return [...text].map((character) => (hasArabic(character) ? due.pop() : character)).join("");
  });
}

/** The Arabic letters of each glyph, in the order in which the page draws them. */
function arabicGlyphsOf({ fnArray, argsArray }: Operators): string[][] {
  const shown = fnArray.flatMap((operation, position): Glyph[] =>
    operation === OPS.showText ? argsArray[position][0] : [],
  );
  return shown.map((glyph) =>
    typeof glyph === "number" ? [] : [...normalizeUnicode(glyph.unicode)].filter(hasArabic),
  );
}
