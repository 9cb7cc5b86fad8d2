import { SaxesParser } from "saxes";

/** Named without its prefix, since writers choose their own. */
export interface XmlElement {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: XmlElement[];
  text: string;
}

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

/** Empty when the element or the attribute is missing. */
export function attribute(element: XmlElement | undefined, name: string): string {
  const attributes = element?.attributes ?? {};
  return attributes[name] ?? prefixedAttribute(attributes, name);
}

/** A slide has an `id` of its own beside that of its relation. */
export const relationId = (element: XmlElement): string => prefixedAttribute(element.attributes, "id");

function prefixedAttribute(attributes: XmlElement["attributes"], name: string): string {
  for (const key in attributes) if (key.endsWith(`:${name}`)) return attributes[key] ?? "";
  return "";
}

/** A setting of Word without a value is on. */
export const isOn = (setting: XmlElement | undefined): boolean =>
  setting !== undefined && !["0", "false", "off"].includes(attribute(setting, "val"));

/** Follows a path of names, taking the first child of each. */
export const child = (element: XmlElement, ...names: string[]): XmlElement | undefined =>
  names.reduce<XmlElement | undefined>(
    (parent, name) => parent?.children.find((one) => one.name === name),
    element,
  );

/**
 * What a reader of the document does not see: the second drawing of a shape for older programs, phonetic guides, and
 * the tab stops of a paragraph.
 */
const UNSEEN = new Set(["Fallback", "rPh", "pPr"]);

/** Tracked changes of Word, which nobody has accepted or rejected. */
export const CHANGES: ReadonlyMap<string, string> = new Map([
  ["del", "deleted"],
  ["moveFrom", "moved away"],
  ["ins", "inserted"],
  ["moveTo", "moved here"],
]);
export const isChange = ({ name }: XmlElement): boolean => CHANGES.has(name);
export const isRemoved = ({ name }: XmlElement): boolean => name === "del" || name === "moveFrom";

/** Around text that Word shows to nobody. No file has an element of that name. */
export const HIDDEN = "hidden text";

export const seenChildren = (element: XmlElement): XmlElement[] =>
  element.children.filter(({ name }) => !UNSEEN.has(name));

/** The outermost elements of these names, in the order of the document. */
export const outermost = (element: XmlElement, ...names: string[]): XmlElement[] =>
  seenChildren(element).flatMap((one) => (names.includes(one.name) ? one : outermost(one, ...names)));
