import type { Element } from "@xmldom/xmldom";
import { elementLike, remove } from "../office-package.ts";
import { childOf, childrenOf, hasOtherThanText, textOfParagraph } from "../templates/paragraphs.ts";

const isEmpty = (block: Element) =>
  block.localName === "p" && !textOfParagraph(block).trim() && !hasOtherThanText(block);

/** A wide table gets pages that lie across, between others of the same document that don't. */
export function turnPages(body: Element, turned: readonly Element[]): void {
  const blocks = childrenOf(body);
  const [from, to] = [turned[0], turned.at(-1)].map((one) => blocks.indexOf(one as Element)) as [
    number,
    number,
  ];
  const sectionOf = (block: Element) =>
    block.localName === "sectPr" ? block : childOf(childOf(block, "pPr") ?? block, "sectPr");
  const end = blocks.findIndex((block, index) => index >= to && sectionOf(block));
  const section = blocks[end] && sectionOf(blocks[end]);
  const [width, height] = ["w:w", "w:h"].map(
    (name) => section && childOf(section, "pgSz")?.getAttribute(name),
  );
  if (!section || !width || !height || Number(width) > Number(height)) return;
  const start = blocks.findLastIndex((block, index) => index < from && sectionOf(block)) + 1;
  const isFilled = (some: readonly Element[]) => some.some((block) => !isEmpty(block));
  if (isFilled(blocks.slice(start, from))) {
    endSection(blocks[from - 1] as Element, section.cloneNode(true) as Element);
    goOn(section);
  }
  const isLast = !isFilled(blocks.slice(to + 1, end + 1).filter(({ localName }) => localName !== "sectPr"));
  const across = isLast ? section : (section.cloneNode(true) as Element);
  const size = childOf(across, "pgSz");
  size?.setAttribute("w:w", height);
  size?.setAttribute("w:h", width);
  size?.setAttribute("w:orient", "landscape");
  if (isLast) return;
  endSection(blocks[to] as Element, across);
  goOn(section);
}

/** On the next page, with the next number, and without the head of a first page. */
function goOn(section: Element): void {
  remove(...["type", "titlePg"].flatMap((name) => childOf(section, name) ?? []));
  childOf(section, "pgNumType")?.removeAttribute("w:start");
}

function endSection(last: Element, section: Element): void {
  if (last.localName === "p") {
    const format = childOf(last, "pPr") ?? last.insertBefore(elementLike(last, "pPr"), last.firstChild);
    format.insertBefore(section, childOf(format as Element, "pPrChange") ?? null);
    return;
  }
  const paragraph = elementLike(last, "p");
  keepLow(paragraph).appendChild(section);
  last.parentNode?.insertBefore(paragraph, last.nextSibling);
}

/** So low that an empty line starts no page. Answers its new format. */
export function keepLow(line: Element): Element {
  const format = elementLike(line, "pPr");
  const spacing = format.appendChild(elementLike(line, "spacing")) as Element;
  for (const [name, value] of Object.entries({ before: "0", after: "0", line: "20", lineRule: "exact" }))
    spacing.setAttribute(`w:${name}`, value);
  remove(...childrenOf(line).filter(({ localName }) => localName === "pPr"));
  return line.insertBefore(format, line.firstChild) as Element;
}
