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
  const end = blocks.findIndex((block, index) => index >= to && sectionAt(block));
  const section = blocks[end] && sectionAt(blocks[end]);
  const [width, height] = ["w:w", "w:h"].map(
    (name) => section && childOf(section, "pgSz")?.getAttribute(name),
  );
  if (!section || !width || !height || Number(width) > Number(height)) return;
  const start = blocks.findLastIndex((block, index) => index < from && sectionAt(block)) + 1;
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

const liesAcross = (section: Element | null | undefined): boolean => {
  const size = section && childOf(section, "pgSz");
  return Number(size?.getAttribute("w:w")) > Number(size?.getAttribute("w:h"));
};

/** Whether the pages behind this end of a section lie across, and those before it don't. */
export function turnsAcross(body: Element, end: Element): boolean {
  const blocks = childrenOf(body);
  const next = blocks.slice(blocks.indexOf(end) + 1).find(sectionAt);
  return !liesAcross(sectionAt(end)) && liesAcross(next && sectionAt(next));
}

/** Those that it had from the sections before it. */
export function takeHeaders(section: Element, before: readonly Element[]): void {
  const kindOf = (one: Element) => `${one.localName} ${one.getAttribute("w:type")}`;
  const isReference = ({ localName }: Element) => /^(?:header|footer)Reference$/.test(localName ?? "");
  for (const reference of before.toReversed().flatMap((one) => childrenOf(one).filter(isReference)))
    if (!childrenOf(section).some((own) => kindOf(own) === kindOf(reference)))
      section.insertBefore(reference.cloneNode(true), section.firstChild);
}

const sectionAt = (block: Element) =>
  block.localName === "sectPr" ? block : childOf(childOf(block, "pPr") ?? block, "sectPr");

/** Its paper and what stands on each page. Where the page numbers begin anew belongs to one place, and not to the page. */
const pageOf = (section: Element) =>
  childrenOf(section)
    .filter(({ localName }) => !["type", "pgNumType", "titlePg"].includes(localName ?? ""))
    .map(String)
    .sort()
    .join("");

const beginsCount = (section: Element) => childOf(section, "pgNumType")?.hasAttribute("w:start");

/**
 * To be called before some blocks of the body go or change places, of which one ends a section. Its answer after that puts the
 * others on the pages that they had, such as a wide table on one that lies across.
 */
export function watchPages(body: Element, moving: readonly Element[]): () => void {
  const blocks = childrenOf(body);
  const ends = blocks.flatMap((block) => sectionAt(block) ?? []);
  const sections = ends.map((one, index) => {
    const section = one.cloneNode(true) as Element;
    takeHeaders(section, ends.slice(0, index));
    return section;
  });
  const pages = new Map<Element, Element>();
  let count = 0;
  for (const block of blocks) {
    const section = sections[count];
    if (section) pages.set(block, section);
    if (sectionAt(block)) count += 1;
  }
  return () => {
    const ended = moving.filter(sectionAt);
    remove(...ended.flatMap((block) => sectionAt(block) ?? []));
    const standing = childrenOf(body).filter((block) => pages.has(block) && block.localName !== "sectPr");
    const used = new Set<Element>();
    let stretch: Element[] = [];
    for (const [index, block] of standing.entries()) {
      const [own, next] = [block, standing[index + 1]].map((one) => one && pages.get(one));
      if (!own) continue;
      stretch.push(own);
      if (!sectionAt(block) && next && pageOf(next) === pageOf(own)) continue;
      const opening = stretch.find((one) => !used.has(one) && beginsCount(one)) ?? (stretch[0] as Element);
      const section = opening.cloneNode(true) as Element;
      if (used.has(opening)) goOn(section);
      for (const one of stretch) used.add(one);
      stretch = [];
      const former = sectionAt(block) ?? (next ? undefined : childOf(body, "sectPr"));
      if (former) former.parentNode?.replaceChild(section, former);
      else endSection(block, section);
    }
    remove(...ended.filter((block) => isEmpty(block) && !sectionAt(block)));
  };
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
