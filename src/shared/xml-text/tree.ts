/** Named without its prefix, since writers choose their own. */
export interface XmlElement {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: XmlElement[];
  text: string;
}

/** Empty when the element or the attribute is missing. */
export function attribute(element: XmlElement | undefined, name: string): string {
  const attributes = element?.attributes ?? {};
  return attributes[name] ?? prefixedAttribute(attributes, name);
}

/** Whatever prefix its writer chose. */
export function prefixedAttribute(attributes: XmlElement["attributes"], name: string): string {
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

export const seenChildren = (element: XmlElement): XmlElement[] =>
  element.children.filter(({ name }) => !UNSEEN.has(name));

/** The outermost elements of these names, in the order of the document. */
export const outermost = (element: XmlElement, ...names: string[]): XmlElement[] =>
  seenChildren(element).flatMap((one) => (names.includes(one.name) ? one : outermost(one, ...names)));
