import { forFinding, withoutVowelMarks } from "../../shared/values/index.ts";

const WORD = /[\p{L}\p{M}\p{N}_-]{2,}/gu;
/** Thai, Lao, Burmese, Khmer, Japanese and Chinese have no blanks between words. */
const WITHOUT_BLANKS = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff\u3040-\u30ff\u3400-\u9fff]/;

/** The distinct words, also as `forFinding` gives them, and the pairs of neighbouring characters in those of a script without blanks. */
export function tokenize(text: string): string[] {
  const words = new Set(withoutVowelMarks(text.normalize("NFC")).toLowerCase().match(WORD));
  const tokens = new Set(words);
  for (const word of words) {
    tokens.add(forFinding(word));
    const characters = WITHOUT_BLANKS.test(word) ? [...word] : [];
    for (let at = 1; at < characters.length; at++) tokens.add(`${characters[at - 1]}${characters[at]}`);
  }
  return [...tokens];
}
