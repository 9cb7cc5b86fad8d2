import { isHidden, type WordStyles } from "../../../shared/word-numbering/index.ts";
import { HIDDEN, type XmlElement } from "./xml.ts";

/**
 * Sets what Word hides apart, such as a note to colleagues: its reader would look for it in vain, and send it to others
 * with the file.
 */
export function withHiddenApart(element: XmlElement, styles: WordStyles, paragraph = element): XmlElement {
  const children: XmlElement[] = [];
  for (const one of element.children) {
    const last = children.at(-1);
    if (one.name === "p") children.push(withHiddenApart(one, styles, one));
    else if (one.name !== "r" || !isHidden(one, paragraph, styles))
      children.push(withHiddenApart(one, styles, paragraph));
    else if (last?.name === HIDDEN) last.children.push(one);
    else children.push({ name: HIDDEN, attributes: {}, children: [one], text: "" });
  }
  return { ...element, children };
}
