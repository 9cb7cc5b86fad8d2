import { stylesOf, withBases } from "./numbering.ts";
import { attribute, child, HIDDEN, isOn, outermost, type XmlElement } from "./xml.ts";

type Styles = ReadonlyMap<string, XmlElement>;

/**
 * Sets what Word hides apart, such as a note to colleagues: its reader would look for it in vain, and send it to others
 * with the file.
 */
export function withHiddenApart(element: XmlElement, styles: Styles, paragraph = element): XmlElement {
  const children: XmlElement[] = [];
  for (const one of element.children) {
    const last = children.at(-1);
    if (one.name === "p") children.push(withoutUnseenNumber(withHiddenApart(one, styles, one), styles));
    else if (one.name !== "r" || !isHidden(one, paragraph, styles))
      children.push(withHiddenApart(one, styles, paragraph));
    else if (last?.name === HIDDEN) last.children.push(one);
    else children.push({ name: HIDDEN, attributes: {}, children: [one], text: "" });
  }
  return { ...element, children };
}

/** Word counts no clause that is hidden as a whole, its end included. */
function withoutUnseenNumber(paragraph: XmlElement, styles: Styles): XmlElement {
  const format = child(paragraph, "pPr");
  const isUnseen =
    format &&
    isHidden(format, paragraph, styles) &&
    outermost(paragraph, "r", HIDDEN).every(({ name }) => name === HIDDEN);
  return isUnseen
    ? { ...paragraph, children: paragraph.children.filter((one) => one !== format) }
    : paragraph;
}

/** A run, or the format of a paragraph, which has that of its end in it. */
function isHidden(element: XmlElement, paragraph: XmlElement, styles: Styles): boolean {
  const settingIn = (one: XmlElement) => child(one, "rPr", "vanish");
  const isStyledSo = (chain: readonly XmlElement[]) => isOn(chain.map(settingIn).find(Boolean));
  const own = settingIn(element);
  if (own) return isOn(own);
  const style = child(element, "rPr", "rStyle");
  // Word takes a second style that hides for one that shows.
  return isStyledSo(withBases(attribute(style, "val"), styles)) !== isStyledSo(stylesOf(paragraph, styles));
}
