export interface SharedTexts {
  /** The page itself stands first. */
  readonly elements: readonly Element[];
  /** With the language that the element is said to be in. Null for a page that is mostly in Latin letters. */
  readonly texts: readonly (readonly [text: string, said: string | null])[];
}

/** Those with Chinese, Japanese or Korean letters whose language may have to be said. */
export function textsToMark(): SharedTexts {
  const { body, documentElement: page } = document;
  const countOf = (signs: RegExp, text: string) => text.match(signs)?.length ?? 0;
  const shared = /[\p{sc=Han}\p{sc=Hangul}\p{sc=Hiragana}\p{sc=Katakana}]/gu;
  const latin = /\p{sc=Latin}+/gu;
  const whole = body.textContent;
  // With some names only, the page would have other Latin letters than it has.
  const isForeign = countOf(shared, whole) <= countOf(latin, whole);
  const texts: [string, string | null][] = [[whole, isForeign ? null : page.lang]];
  const elements: Element[] = [page];
  if (countOf(shared, whole) === 0) return { elements, texts };
  for (const element of body.querySelectorAll("*")) {
    const own = Array.from(element.childNodes, (node) => (node instanceof Text ? node.data : "")).join("");
    if (countOf(shared, own) === 0 || (isForeign && countOf(latin, own) > 0)) continue;
    const said = element.closest("[lang]:not(:root)")?.getAttribute("lang") ?? "";
    elements.push(element);
    texts.push([own, said]);
  }
  return { elements, texts };
}

/** Those without one stay as they are. */
export function writeLanguages({
  found,
  languages,
}: {
  found: SharedTexts;
  languages: readonly (string | null)[];
}): void {
  for (const [index, element] of found.elements.entries()) {
    const language = languages[index];
    if (language) element.setAttribute("lang", language);
  }
}
