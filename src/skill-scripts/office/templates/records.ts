import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";

const childrenOf = (element: Element): Element[] =>
  [...element.childNodes].filter((node): node is Element => node.nodeType === 1);

/** What follows the numbering of pages in a section. */
const AFTER_NUMBERING = [
  ...["cols", "formProt", "vAlign", "noEndnote", "titlePg", "textDirection", "bidi", "rtlGutter", "docGrid"],
  ...["printerSettings", "sectPrChange"],
];

/** The text once for each record, each as a section of its own: letterhead and page numbers begin anew. */
export function repeatBody(
  document: Document,
  count: number,
  fill: (copy: Element, index: number) => void,
): void {
  const [body] = elementsIn(document, "body");
  if (!body) return;
  const copies = Array.from({ length: count }, () => body.cloneNode(true) as Element);
  remove(...childrenOf(body));
  copies.forEach((copy, index) => {
    // Names of places in the text may stand once only.
    if (index) remove(...["bookmarkStart", "bookmarkEnd"].flatMap((name) => elementsIn(copy, name)));
    fill(copy, index);
    const [section] = elementsIn(copy, "sectPr");
    if (section) numberFromOne(section);
    if (index < count - 1) endSection(copy);
    for (const block of childrenOf(copy)) body.appendChild(block);
  });
}

function numberFromOne(section: Element): void {
  const children = childrenOf(section);
  const numbering =
    children.find(({ localName }) => localName === "pgNumType") ??
    section.insertBefore(
      elementLike(section, "pgNumType"),
      children.find(({ localName }) => AFTER_NUMBERING.includes(localName ?? "")) ?? null,
    );
  (numbering as Element).setAttribute("w:start", "1");
}

/** The last section stands behind the text; the others stand in their last paragraph. */
function endSection(body: Element): void {
  const section = childrenOf(body).at(-1);
  if (section?.localName !== "sectPr") return;
  remove(section, ...childrenOf(section).filter(({ localName }) => localName === "type"));
  let last = childrenOf(body).at(-1);
  if (last?.localName !== "p" || elementsIn(last, "sectPr").length)
    last = body.appendChild(elementLike(section, "p")) as Element;
  const format =
    childrenOf(last).find(({ localName }) => localName === "pPr") ??
    (last.insertBefore(elementLike(section, "pPr"), last.firstChild) as Element);
  format.appendChild(section);
}
