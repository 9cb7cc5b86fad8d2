/*
 * Turns a tree of equation elements into one TeX string, calling itself on the children and
 * letting each element's name choose how their results are put together.
 */
import { attribute, child, type XmlElement } from "./xml.ts";

/** In TeX: read one after the other, the parts of a fraction or a power would be another number. */
export function equationText(element: XmlElement): string {
  const part = (name: string) => {
    // A missing child gives nothing, but an empty one gives "{}", which keeps a fraction's two
    // arguments in place.
    const found = child(element, name);
    return found ? `{${equationText(found)}}` : "";
  };
  const set = (name: string, usual: string) => {
    const setting = child(element, `${element.name}Pr`, name);
    return setting ? attribute(setting, "val") : usual;
  };
  const all = (name: string) => element.children.filter((one) => one.name === name).map(equationText);
  // An empty "{}" is two characters long and is dropped, so x with only a 2 above gives "{x}^{2}".
  const limits = () =>
    [part("sub"), part("sup")].map((text, position) => (text.length > 2 ? "_^".charAt(position) + text : ""));
  switch (element.name) {
    case "t":
      return element.text;
    case "f":
      return `\\frac${part("num")}${part("den")}`;
    case "sSup":
    case "sSub":
    case "sSubSup":
      return part("e") + limits().join("");
    case "rad": {
      // Without its braces "{3}" becomes "[3]"; an empty degree leaves out the brackets too.
      const degree = part("deg").slice(1, -1);
      return `\\sqrt${degree && `[${degree}]`}${part("e")}`;
    }
    case "d":
      return set("begChr", "(") + all("e").join(set("sepChr", "|")) + set("endChr", ")");
    case "nary":
      return `${set("chr", "∫")}${limits().join("")} ${part("e")}`;
    case "m":
      return `\\begin{matrix}${all("mr").join(" \\\\ ")}\\end{matrix}`;
    case "mr":
      return all("e").join(" & ");
    default:
      return element.children.map(equationText).join("");
  }
}
