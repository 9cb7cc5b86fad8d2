import { SaxesParser } from "saxes";
import { prefixedAttribute, type XmlElement } from "../../../shared/xml-text/index.ts";

export {
  attribute,
  child,
  isOn,
  outermost,
  seenChildren,
  type XmlElement,
} from "../../../shared/xml-text/index.ts";

const localName = (name: string) => name.slice(name.indexOf(":") + 1);

/** Hands over each outermost element of that name, or of those names, when it is complete, and keeps nothing else in memory. */
export async function streamElements(
  source: AsyncIterable<string>,
  name: string | readonly string[],
  visit: (element: XmlElement) => void,
): Promise<void> {
  const names = [name].flat();
  const parser = new SaxesParser();
  const open: XmlElement[] = [];
  const addText = (text: string) => {
    const innermost = open.at(-1);
    if (innermost) innermost.text += text;
  };
  parser.on("opentag", (tag) => {
    const element = { name: localName(tag.name), attributes: tag.attributes, children: [], text: "" };
    open.at(-1)?.children.push(element);
    if (open.length > 0 || names.includes(element.name)) open.push(element);
  });
  parser.on("text", addText);
  parser.on("cdata", addText);
  parser.on("closetag", () => {
    const closed = open.pop();
    if (closed && open.length === 0) visit(closed);
  });
  for await (const piece of source) parser.write(piece);
  parser.close();
}

/** A slide has an `id` of its own beside that of its relation. */
export const relationId = (element: XmlElement): string => prefixedAttribute(element.attributes, "id");

/** Tracked changes of Word, which nobody has accepted or rejected. */
export const CHANGES: ReadonlyMap<string, string> = new Map([
  ["del", "deleted"],
  ["moveFrom", "moved away"],
  ["ins", "inserted"],
  ["moveTo", "moved here"],
]);
export const isChange = ({ name }: XmlElement): boolean => CHANGES.has(name);
export const isRemoved = ({ name }: XmlElement): boolean => name === "del" || name === "moveFrom";

/** Says in its text what was changed where no words were. No file has an element of that name. */
export const TOLD_CHANGE = "told change";

/** Around text that Word shows to nobody. No file has an element of that name. */
export const HIDDEN = "hidden text";
