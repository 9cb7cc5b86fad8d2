import { attribute, child, isOn, outermost, type XmlElement } from "../xml-text/index.ts";

/** By their ids. */
export type WordStyles = ReadonlyMap<string, XmlElement>;

export const byAttribute = (elements: readonly XmlElement[], name: string) =>
  new Map(elements.map((element) => [attribute(element, name), element]));

export const valueIn = (element: XmlElement | undefined, ...names: string[]) =>
  attribute(element && child(element, ...names), "val");

/** The paragraph's style and those that it is based on, which give it what it doesn't say itself. */
export const stylesOf = (paragraph: XmlElement, styles: WordStyles): XmlElement[] =>
  withBases(valueIn(paragraph, "pPr", "pStyle"), styles);

function withBases(styleId: string, styles: WordStyles): XmlElement[] {
  const chain: XmlElement[] = [];
  let style = styles.get(styleId);
  // A damaged file may name a style as its own base.
  for (; style && !chain.includes(style); style = styles.get(valueIn(style, "basedOn"))) chain.push(style);
  return chain;
}

/** Whether Word shows a run to nobody. The format of a paragraph counts as one, since it has that of its end in it. */
export function isHidden(run: XmlElement, paragraph: XmlElement, styles: WordStyles): boolean {
  const settingIn = (one: XmlElement) => child(one, "rPr", "vanish");
  const isStyledSo = (chain: readonly XmlElement[]) => isOn(chain.map(settingIn).find(Boolean));
  const own = settingIn(run);
  if (own) return isOn(own);
  // Word takes a second style that hides for one that shows.
  return (
    isStyledSo(withBases(valueIn(run, "rPr", "rStyle"), styles)) !== isStyledSo(stylesOf(paragraph, styles))
  );
}

/** Its end included. Word gives such a clause no number. */
export function isHiddenAsWhole(paragraph: XmlElement, styles: WordStyles): boolean {
  const format = child(paragraph, "pPr");
  return [...(format ? [format] : []), ...outermost(paragraph, "r")].every((one) =>
    isHidden(one, paragraph, styles),
  );
}
