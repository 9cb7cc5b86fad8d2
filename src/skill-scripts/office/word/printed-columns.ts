/* Columns in a copy that LibreOffice prints. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import type { PlaceOnPage } from "../pdf/shown-pages.ts";
import { formulaAround, hasFormula, hasOtherThanText, nearest, piecesOf } from "../templates/paragraphs.ts";
import { childOf, childrenOf, MAIN, valOf } from "./blocks.ts";
import { nextId } from "./places-when-rejected.ts";
import { bookmark, insertFirst, paragraphsWith } from "./running-heads.ts";

/** In twentieths of a point. */
const TINY = { before: "0", after: "0", line: "20", lineRule: "exact" };
const PLACE = "tovixColumns";

const columnsIn = (section: Element) => Number(elementsIn(section, "cols")[0]?.getAttribute("w:num"));

/** The section that ends with the block above ends with this line instead. */
function tinyLineBelow(block: Element): Element {
  const [line, format, spacing] = [
    elementLike(block, "p"),
    elementLike(block, "pPr"),
    elementLike(block, "spacing"),
  ];
  for (const [name, value] of Object.entries(TINY)) spacing.setAttribute(`w:${name}`, value);
  format.appendChild(spacing);
  const section = childOf(childOf(block, "pPr"), "sectPr");
  if (section) format.appendChild(section);
  line.appendChild(format);
  block.parentNode?.insertBefore(line, block.nextSibling);
  return line;
}

/**
 * Where a formula without a word beside it ends the columns of a page, LibreOffice draws it below the first one and cuts it off.
 * So a tiny line ends them in its place. Answers whether there was one.
 */
export async function endColumnsBelowFormulas(file: OfficePackage): Promise<boolean> {
  const ends = elementsIn(await file.part(MAIN), "sectPr").flatMap((section) => {
    const last = nearest(section, ["p"]);
    const isAlone = last && !piecesOf(last).some((piece) => piece.textContent && !formulaAround(piece));
    return columnsIn(section) > 1 && isAlone && (hasFormula(last) || hasOtherThanText(last)) ? last : [];
  });
  for (const last of ends) tinyLineBelow(last);
  return ends.length > 0;
}

interface LevelColumns {
  readonly section: Element;
  /** The places of its first and its last block among all. */
  readonly first: number;
  readonly last: number;
}

/** Two columns of one width above another section on the same page: there, both end at about the same height. */
function levelColumnsIn(blocks: readonly Element[]): LevelColumns[] {
  const ends = blocks.flatMap((block, last) => {
    const section = block.localName === "sectPr" ? block : elementsIn(block, "sectPr")[0];
    return section ? [{ section, last }] : [];
  });
  return ends.flatMap(({ section, last }, index) => {
    const isLevel = valOf(childOf(ends[index + 1]?.section, "type")) === "continuous";
    const hasOwnWidths = elementsIn(section, "col").length > 0;
    return isLevel && columnsIn(section) === 2 && !hasOwnWidths
      ? [{ section, first: (ends[index - 1]?.last ?? -1) + 1, last }]
      : [];
  });
}

/**
 * To make columns level, LibreOffice also parts what stands first on a page from the paragraph that it is to stay with, such as
 * a question from its formula. Only a draft tells which one that is: then this is to be called for another copy with its places.
 */
export async function keepTogetherInColumns(
  file: OfficePackage,
  places?: ReadonlyMap<string, PlaceOnPage>,
): Promise<{ isDraft: boolean; isChanged: boolean }> {
  const text = await file.part(MAIN);
  const blocks = elementsIn(text, "body").slice(0, 1).flatMap(childrenOf);
  const level = levelColumnsIn(blocks);
  if (!level.length) return { isDraft: false, isChanged: false };
  const hasSetting = await paragraphsWith(file, "keepNext");
  const isKept = (block: Element | undefined) => block?.localName === "p" && hasSetting(block);
  const all = level.filter(({ first, last }) => blocks.slice(first, last).some(isKept));
  if (!places) {
    const marked = new Set(all.flatMap(({ first, last }) => blocks.slice(first, last + 2)));
    // LibreOffice moves the mark of a paragraph that ends a section into the one above, and loses the next one where it is empty.
    for (const end of all.flatMap(({ last }) => blocks[last] ?? []))
      if (piecesOf(end).length || hasOtherThanText(end)) tinyLineBelow(end);
      else marked.delete(end);
    markPlaces(text, blocks, marked);
    return { isDraft: all.length > 0, isChanged: all.length > 0 };
  }
  const parted = all.flatMap((columns) => lastOfParted(blocks, columns, isKept, places) ?? []);
  for (const block of parted) {
    const [run, end] = [elementLike(block, "r"), elementLike(block, "br")];
    end.setAttribute("w:type", "column");
    run.appendChild(end);
    tinyLineBelow(block).appendChild(run);
  }
  return { isDraft: false, isChanged: parted.length > 0 };
}

function markPlaces(text: Document, blocks: readonly Element[], marked: ReadonlySet<Element>): void {
  const firstId = nextId(text, "bookmarkStart");
  for (const [place, block] of blocks.entries()) {
    const paragraph = block.localName === "p" ? block : elementsIn(block, "p")[0];
    if (paragraph && marked.has(block))
      insertFirst(paragraph, ...bookmark(paragraph, firstId + place, `${PLACE}${place}`));
  }
}

/** The last one of the blocks that are to stay together and stand in both columns, where one has room for all of them. */
function lastOfParted(
  blocks: readonly Element[],
  { section, first, last }: LevelColumns,
  isKept: (block: Element | undefined) => boolean,
  places: ReadonlyMap<string, PlaceOnPage>,
): Element | undefined {
  const placeOf = (index: number) => places.get(`${PLACE}${index}`);
  const pointsOf = (name: string, side: string) =>
    Number(elementsIn(section, name)[0]?.getAttribute(`w:${side}`)) / 20;
  const middle = (pointsOf("pgSz", "w") + pointsOf("pgMar", "left") - pointsOf("pgMar", "right")) / 2;
  const below = placeOf(last + 1);
  const isParted = (index: number) => {
    const [own, next] = [placeOf(index), placeOf(index + 1)];
    const isOnLastPage = own && next && own.page === below?.page && next.page === own.page;
    return isOnLastPage && own.x < middle !== next.x < middle;
  };
  const parted = blocks.findIndex(
    (block, index) => index >= first && index < last && isKept(block) && isParted(index),
  );
  if (parted < 0 || !below) return;
  const start = blocks.findLastIndex((block, index) => index < parted && !isKept(block)) + 1;
  const top = placeOf(Math.max(start, first));
  const hasRoom = top && 2 * (top.y - below.y) <= top.y - pointsOf("pgMar", "bottom");
  if (!hasRoom || top.page !== below.page) return;
  return blocks.find((block, index) => index > parted && (index === last || !isKept(block)));
}
