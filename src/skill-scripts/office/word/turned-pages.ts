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
  turn(across);
  if (isLast) return;
  endSection(blocks[to] as Element, across);
  goOn(section);
}

export function turn(section: Element): void {
  const size = childOf(section, "pgSz");
  const [width, height] = ["w:w", "w:h"].map((name) => size?.getAttribute(name) ?? "");
  if (!size || !width || !height) return;
  size.setAttribute("w:w", height);
  size.setAttribute("w:h", width);
  size.setAttribute("w:orient", Number(height) > Number(width) ? "landscape" : "portrait");
}

/** The pages around a text that comes into another document, turned where it needs that. */
export function pagesLike(home: Element, isAcross: boolean): Element {
  const own = home.cloneNode(true) as Element;
  goOn(own);
  if (liesAcross(own) !== isAcross) turn(own);
  return own;
}

export const liesAcross = (section: Element | null | undefined): boolean => {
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

/** Its paper and what stands on each page. */
const pageOf = (section: Element) =>
  childrenOf(section)
    .filter(({ localName }) => !["type", "pgNumType", "titlePg"].includes(localName ?? ""))
    .map(String)
    .sort()
    .join("");

const startOf = (section: Element) => childOf(section, "pgNumType")?.getAttribute("w:start") ?? "";

/** Of a section, in the order that Word wants. */
const SETTINGS = [
  ...["headerReference", "footerReference", "footnotePr", "endnotePr", "type", "pgSz", "pgMar", "paperSrc"],
  ...["pgBorders", "lnNumType", "pgNumType", "cols", "formProt", "vAlign", "noEndnote", "titlePg"],
  ...["textDirection", "bidi", "rtlGutter", "docGrid", "printerSettings", "sectPrChange"],
];

/** A new one where the section has none. */
export function settingOf(section: Element, name: string): Element {
  const behind = SETTINGS.slice(SETTINGS.indexOf(name) + 1);
  const next = childrenOf(section).find(({ localName }) => behind.includes(localName ?? ""));
  return (
    childOf(section, name) ?? (section.insertBefore(elementLike(section, name), next ?? null) as Element)
  );
}

/** Empty: from the pages before it. */
export function countPagesFrom(start: string, section: Element): void {
  if (start) settingOf(section, "pgNumType").setAttribute("w:start", start);
  else childOf(section, "pgNumType")?.removeAttribute("w:start");
}

/**
 * To be called before some blocks of the body go or change places. Its answer after that puts the others on the pages that they
 * had, such as a wide table on one that lies across, and begins a page where chapters have pages of their own.
 */
export function watchPages(body: Element, moving: readonly Element[]): () => void {
  const blocks = childrenOf(body).filter(({ localName }) => localName !== "sectPr");
  const ends = childrenOf(body).flatMap((block) => sectionAt(block) ?? []);
  const starts = ends.map(startOf);
  const sections = ends.map((one, index) => {
    const section = one.cloneNode(true) as Element;
    takeHeaders(section, ends.slice(0, index));
    return section;
  });
  const pages = new Map<Element, Element>();
  /** By the first block of a chapter, the last one before. Where only the paper is turned, none begins. */
  const endsBefore = new Map<Element | undefined, Element>();
  let count = 0;
  for (const [index, block] of blocks.entries()) {
    const [section, next] = [sections[count], sections[count + 1]];
    if (section) pages.set(block, section);
    if (!sectionAt(block)) continue;
    count += 1;
    if (section && next && pageOf(section) === pageOf(next)) endsBefore.set(blocks[index + 1], block);
  }
  const edges = endsBefore.size ? [blocks[0], blocks.at(-1)] : [];
  const [first, last] = [[...endsBefore.keys()], [...endsBefore.values()]].map(
    (all) => new Set([...all, ...edges]),
  );
  const runsOn = (block: Element, next: Element) => {
    const [own, other] = [block, next].map((one) => pages.get(one));
    if (sectionAt(block) || !own || !other) return false;
    const end = endsBefore.get(next);
    const hasLostEnd = end !== undefined && moving.includes(end) && !moving.includes(next);
    if (hasLostEnd || (own !== other && first?.has(next) && last?.has(block))) return false;
    return own === other || pageOf(own) === pageOf(other);
  };
  return () => {
    const ended = [...pages.keys()].filter((block) => sectionAt(block));
    remove(...moving.flatMap((block) => sectionAt(block) ?? []));
    const standing = childrenOf(body).filter((block) => pages.has(block));
    const used = new Set<Element>();
    let stretch: Element[] = [];
    for (const [index, block] of standing.entries()) {
      const [own, next] = [pages.get(block), standing[index + 1]];
      if (!own) continue;
      stretch.push(own);
      if (next && runsOn(block, next)) continue;
      const opening = stretch.find((one) => !used.has(one) && startOf(one)) ?? (stretch[0] as Element);
      const section = opening.cloneNode(true) as Element;
      if (used.has(opening)) goOn(section);
      for (const one of stretch) used.add(one);
      stretch = [];
      const [end, ofBody] = [sectionAt(block), next ? undefined : childOf(body, "sectPr")];
      if (end && ofBody) remove(end);
      const former = ofBody ?? end;
      if (former) former.parentNode?.replaceChild(section, former);
      else endSection(block, section);
    }
    remove(...ended.filter((block) => isEmpty(block) && !sectionAt(block)));
    // Where the page numbers begin anew belongs to a place, such as the first chapter, whichever that is now.
    const now = childrenOf(body).flatMap((block) => sectionAt(block) ?? []);
    if (now.length === starts.length)
      for (const [index, section] of now.entries()) countPagesFrom(starts[index] ?? "", section);
  };
}

/** On the next page, with the next number, and without the head of a first page. */
function goOn(section: Element): void {
  remove(...["type", "titlePg"].flatMap((name) => childOf(section, name) ?? []));
  countPagesFrom("", section);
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
