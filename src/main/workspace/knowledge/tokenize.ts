const WORD = /[\p{L}\p{N}_-]{2,}/gu;
const CHINESE = /[\u3400-\u9fff]/;

/** The distinct words, then the pairs of neighbouring characters in Chinese ones, which no blanks divide. */
export function tokenize(text: string): string[] {
  const words = new Set(text.toLowerCase().match(WORD));
  const tokens = new Set(words);
  for (const word of words) {
    if (!CHINESE.test(word)) continue;
    for (let end = 2; end <= word.length; end += 1) tokens.add(word.slice(end - 2, end));
  }
  return [...tokens];
}
