/* The paragraphs and tables of a Word file, and what stands in them. */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn } from "../office-package.ts";
import { hasOtherThanText, nearest } from "../templates/paragraphs.ts";
import { OLD_PICTURE } from "./captions.ts";

export const MAIN = "word/document.xml";

const MAX_SHOWN = 80;

export const childrenOf = (element: Element): Element[] =>
  [...element.childNodes].filter((node): node is Element => node.nodeType === 1);

export const childOf = (element: Element | undefined, name: string) =>
  element && childrenOf(element).find(({ localName }) => localName === name);

export const valOf = (element: Element | undefined) => element?.getAttribute("w:val") ?? "";

/** Without those of a box that floats beside it. */
export const piecesOf = (element: Element) =>
  elementsIn(element, "t").filter((text) => !nearest(text, ["txbxContent"]));

export const joined = (pieces: readonly Element[]) => pieces.map(({ textContent }) => textContent).join("");

export const textOf = (element: Element) => joined(piecesOf(element));

/** A picture is called as in the extracted text. Cells in one word would look like a password. */
export const seenIn = (block: Element, others: ReadonlySet<string> = new Set()): string => {
  const lines = block.localName === "tbl" ? elementsIn(block, "p") : [block];
  return lines
    .map((line) => (textOf(line).trim() ? textOf(line) : hasOtherThanText(line) ? OLD_PICTURE : ""))
    .filter((words) => words && !others.has(words))
    .join(" | ");
};

export const shortened = (text: string) => (text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN)}…` : text);

export const bodyOf = (document: Document) => {
  const [body] = elementsIn(document, "body");
  if (body?.namespaceURI?.startsWith("http://schemas.openxmlformats.org/")) return body;
  throw refusal(
    "WRONG_FORMAT",
    "The template is in another edition of the format. Convert it to .docx first.",
  );
};

/** That of a paragraph which names none. LibreOffice marks none as the default in what was a web page. */
export function usualStyle(styles: Document): Element | undefined {
  const ofParagraphs = elementsIn(styles, "style").filter(
    (one) => one.getAttribute("w:type") === "paragraph",
  );
  return (
    ofParagraphs.find((one) => one.getAttribute("w:default")) ??
    ofParagraphs.find((one) => valOf(childOf(one, "name")).toLowerCase() === "normal")
  );
}

/** The style of that id, and those that it is based on in turn. A damaged file may name a style as its own base. */
export function basesIn(styles: Document): (id: string) => Element[] {
  const byId = new Map(elementsIn(styles, "style").map((one) => [one.getAttribute("w:styleId"), one]));
  const usual = usualStyle(styles);
  return (id) => {
    const found = new Set<Element>();
    let style = byId.get(id) ?? usual;
    while (style && !found.has(style)) {
      found.add(style);
      style = byId.get(valOf(childOf(style, "basedOn")));
    }
    return [...found];
  };
}

/** What the first of these paragraphs or styles says that has such a setting. */
export const firstSetting = (all: readonly Element[], format: "pPr" | "rPr", name: string): string =>
  all.map((one) => valOf(childOf(childOf(one, format), name))).find(Boolean) ?? "";

export const styleOf = (paragraph: Element) => valOf(childOf(childOf(paragraph, "pPr"), "pStyle"));

export const isListed = (paragraph: Element) => Boolean(childOf(childOf(paragraph, "pPr"), "numPr"));

const A4_TEXT_TWIPS = 8788;

/** Of a line on the page of this block, in twentieths of a point. */
export function textWidthAt(text: Document, block: Element): number {
  const all = elementsIn(text, "*");
  const from = all.indexOf(block);
  const section = all.find((one, index) => index > from && one.localName === "sectPr");
  const [size, margin] = ["pgSz", "pgMar"].map((name) => section && childOf(section, name));
  const numberOf = (one: Element | undefined, name: string) => Number(one?.getAttribute(`w:${name}`));
  return numberOf(size, "w") - numberOf(margin, "left") - numberOf(margin, "right") || A4_TEXT_TWIPS;
}
