/**
 * Says of a Chinese, Japanese or Korean page what it is, where it doesn't, or says "en". A browser may else thicken the letters
 * of another language for bold ones, and viewers of its PDF then mix them up with the thin ones.
 */
export function sayLanguage(): void {
  const { body, documentElement: page } = document;
  const countOf = (signs: RegExp) => body.textContent.match(signs)?.length ?? 0;
  const [chinese, korean] = [countOf(/\p{sc=Han}/gu), countOf(/\p{sc=Hangul}/gu)];
  const japanese = countOf(/[\p{sc=Hiragana}\p{sc=Katakana}]/gu);
  // With some names only, these would have other Latin letters than the rest.
  const isForeign = chinese + korean + japanese <= countOf(/\p{sc=Latin}+/gu);
  if (isForeign || /^(?:zh|yue|ja|ko)\b/i.test(page.lang)) return;
  // Japanese has Chinese signs too, and a Chinese text may name something Japanese.
  page.lang = korean > chinese ? "ko" : 5 * japanese > chinese ? "ja" : "zh";
}
