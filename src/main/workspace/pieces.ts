/** Words, and each sign beside them: one can turn a condition round. Where lines break, a formatter decides. */
const PIECE =
  /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]|(?:(?![\p{sc=Han}\p{sc=Hira}\p{sc=Kana}])[\p{L}\p{M}\p{N}])+|\S/gu;

export const piecesIn = (text: string): string[] => text.match(PIECE) ?? [];
