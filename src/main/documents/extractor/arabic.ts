const ARABIC_LETTER = /(?=\p{L})\p{sc=Arabic}/u;

/** The first column of a table that is mostly Arabic stands on the right. */
export function inReadingOrder(rows: readonly string[][]): string[][] {
  const isRightToLeft = isMostlyArabic(rows.flat().join(""));
  return rows.map((row) => (isRightToLeft ? row.toReversed() : row));
}

export const isMostlyArabic = (text: string): boolean => {
  const letters = text.match(/\p{L}/gu) ?? [];
  return letters.filter((letter) => ARABIC_LETTER.test(letter)).length > letters.length / 2;
};
