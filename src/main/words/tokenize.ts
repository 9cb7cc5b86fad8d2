const WORD = /[\p{L}\p{N}_-]{2,}/gu;
const CHINESE = /[\u3400-\u9fff]/;

/** The distinct words, then the pairs of neighbouring characters in Chinese ones, which have no blanks between words. */
export function tokenize(text: string): string[] {
  const words = new Set(text.toLowerCase().match(WORD));
  const tokens = new Set(words);
  for (const word of words) {
    const characters = CHINESE.test(word) ? [...word] : [];
    for (let at = 1; at < characters.length; at++) tokens.add(`${characters[at - 1]}${characters[at]}`);
  }
  return [...tokens];
}
