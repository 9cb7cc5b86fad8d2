/* Chinese, Japanese and Korean share many letters, and each country draws them in its own way. */
import type { Page } from "playwright-core";
import { textsToMark, writeLanguages } from "../web/in-page/languages-of-texts.ts";

/** With the first and last bytes of the usual letters there, and the first byte that follows them. */
const CHARSETS = {
  "zh-CN": ["gbk", 0xb0, 0xf7, 0xa1],
  "zh-TW": ["big5", 0xa4, 0xc5, 0x40],
  ja: ["euc-jp", 0xa4, 0xcf, 0xa1],
  // Without its Chinese letters, which hardly anybody writes there now. Nearly all those of Taiwan are among them.
  ko: ["euc-kr", 0xb0, 0xc8, 0xa1],
} as const;
type Language = keyof typeof CHARSETS;
const LANGUAGES = Object.keys(CHARSETS) as Language[];

const SHARED_LETTERS = /[\p{sc=Han}\p{sc=Hangul}\p{sc=Hiragana}\p{sc=Katakana}]/gu;

let known: ReadonlyMap<Language, ReadonlySet<string>> | undefined;

/** As their country's own charset has them: no other one has all letters of a longer text. */
function lettersByLanguage(): ReadonlyMap<Language, ReadonlySet<string>> {
  known ??= new Map(
    LANGUAGES.map((language) => {
      const [charset, first, last, firstBehind] = CHARSETS[language];
      const bytes: number[] = [];
      for (let lead = first; lead <= last; lead += 1)
        for (let next: number = firstBehind; next <= 0xfe; next += 1) bytes.push(lead, next);
      const letters = new TextDecoder(charset).decode(Uint8Array.from(bytes)).match(SHARED_LETTERS);
      return [language, new Set(letters)];
    }),
  );
  return known;
}

export const hasSharedLetters = (text: string) => text.search(SHARED_LETTERS) >= 0;

/** Undefined without such letters. A few words may be of several languages, and are then of the one `around` them. */
export function languageOfText(text: string, around?: Language): Language | undefined {
  const letters = text.match(SHARED_LETTERS);
  if (!letters) return undefined;
  const countIn = (language: Language) =>
    letters.filter((letter) => lettersByLanguage().get(language)?.has(letter)).length;
  const candidates = around ? [around, ...LANGUAGES] : LANGUAGES;
  return candidates.reduce((best, other) => (countIn(other) > countIn(best) ? other : best));
}

/** Whether it says which of these letters are meant. */
export const isSharedLanguage = (said: string) => /^(?:zh|yue|ja|ko)\b/i.test(said);

/** As in "Hant", which Taiwan and Hong Kong share. */
function scriptOf(language: string): string | undefined {
  try {
    return new Intl.Locale(language).maximize().script;
  } catch {
    return undefined;
  }
}

/**
 * Says of a web page and its parts in which of these languages they are, where they don't or are wrong. A browser else takes the
 * letters of another one, or thickens those for bold ones, and viewers of its PDF then mix them up with the thin ones.
 */
export async function sayLanguages(page: Page): Promise<void> {
  const found = await page.evaluateHandle(textsToMark);
  const [[whole, said] = ["", ""], ...parts] = await found.evaluate(({ texts }) => texts);
  const around = languageOfText(whole);
  if (!around) return;
  const isForeign = said === null;
  const languages = parts.map(([text, saidOfPart]) => {
    const language = languageOfText(text, around);
    return saidOfPart || (language === around && !isForeign) ? null : (language ?? null);
  });
  const ofPage = isForeign || scriptOf(said) === scriptOf(around) ? null : around;
  await page.evaluate(writeLanguages, { found, languages: [ofPage, ...languages] });
}
