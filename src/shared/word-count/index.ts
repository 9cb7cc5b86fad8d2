/** Of Chinese and Japanese. Each is a word, also a comma or a full stop. */
const SIGNS = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Bopomofo}、-〿・ー！-｠`;
const WORDS = new RegExp(`[${SIGNS}]|[^\\s${SIGNS}]+`, "gu");

/** As Word counts them. */
export const countWords = (text: string): number => text.match(WORDS)?.length ?? 0;
