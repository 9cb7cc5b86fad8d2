/*
 * A new text names the pictures of the old one that stay as the extracted text does, also in a table or beside words. Each comes
 * along to its new place.
 */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn, remove } from "../office-package.ts";
import { childOf, linesOfParagraph, nearest } from "../templates/paragraphs.ts";
import { runsAt } from "../templates/tracked-changes.ts";
import { type Manuscript, NAME_ALONE, plainText, type Span } from "../text/manuscript.ts";
import { NO_PICTURE, OLD_PICTURE } from "./captions.ts";
import { exchangePicture, narrowTo, resize, sizeLike, UNITS_PER_TWIP } from "./exchanged-pictures.ts";
import {
  bare,
  hasText,
  linesIn,
  picturesIn,
  picturesOver,
  rowsOf,
  takePictureOut,
  textOf,
} from "./pictures.ts";

const MARK = /\[(?:No p|P)icture\]/g;

const notCertain = (old: number, named: number) =>
  refusal(
    "PICTURE_WITHOUT_PLACE",
    `Old pictures between "after" and "before" that are still to be placed: ${old}, in the new text: ${named}. Name each of them in their order, ` +
      `with "${OLD_PICTURE}" for one that stays and "${NO_PICTURE}" for one that goes. One from elsewhere is written with its file, which lies in word/media of the document.`,
  );

/** To be called with a text that comes into a document. */
export function refuseNamesAlone(blocks: Manuscript["blocks"]): void {
  const texts = blocks.flatMap((one) => (one.kind === "paragraph" ? plainText(one.spans) : []));
  const [name] = texts.flatMap((text) => NAME_ALONE.exec(text)?.[0].trim() ?? []);
  if (name)
    throw refusal(
      "PICTURE_WITHOUT_PLACE",
      `Nothing was written, since "${name}" would stand there as words. A table that stays is left outside "after" and "before", or written anew, whole, and a picture that stays is "${OLD_PICTURE}". replace_text.cjs moves both with their captions.`,
    );
}

const withPlainMark = (span: Span): Span =>
  span.oldPicture ? { ...span, text: span.oldPicture === "stays" ? OLD_PICTURE : NO_PICTURE } : span;

/** Without the descriptions of the pictures, by which nobody can tell them apart. */
export const withPlainMarks = (block: Manuscript["blocks"][number]): Manuscript["blocks"][number] => {
  if (block.kind === "table")
    return { ...block, rows: block.rows.map((row) => row.map((cell) => cell.map(withPlainMark))) };
  return "spans" in block ? { ...block, spans: block.spans.map(withPlainMark) } : block;
};

/** Whether it sets such pictures side by side. */
export const isTableOfOldPictures = (block: Manuscript["blocks"][number] | undefined): boolean =>
  block?.kind === "table" && block.rows.flat(2).some(({ oldPicture }) => oldPicture);

interface Shown {
  readonly paragraph: Element;
  /** Holds the place of an old picture. A new one has none. */
  readonly run?: Element;
  readonly drawing?: Element;
  readonly stays: boolean;
}

function shownIn(paragraph: Element): Shown[] {
  const marks = [...linesOfParagraph(paragraph).matchAll(MARK)].reverse().flatMap(({ 0: mark, index }) => {
    const [run, ...others] = runsAt(paragraph, index, mark.length);
    remove(...others);
    return run ? [{ paragraph, run, stays: mark === OLD_PICTURE }] : [];
  });
  return [
    ...marks.reverse(),
    ...picturesIn(paragraph).map((drawing) => ({ paragraph, drawing, stays: false })),
  ];
}

const wordsIn = (line: Element) => bare(textOf(line).replace(MARK, ""));

/** The words that a picture in a table stands above. */
function wordsBelow(paragraph: Element): string {
  const rows = rowsOf(nearest(paragraph, ["tbl"]) as Element);
  const place = rows.findIndex((cells) => cells.flatMap(linesIn).includes(paragraph));
  const column = (rows[place] ?? []).findIndex((cell) => linesIn(cell).includes(paragraph));
  const lines = rows.slice(place).flatMap((cells) => (cells[column] ? linesIn(cells[column]) : []));
  return (
    lines
      .slice(lines.indexOf(paragraph) + 1)
      .map(wordsIn)
      .find(Boolean) ?? ""
  );
}

/** The old pictures with the same words beside or below them. */
function alike({ paragraph }: Shown, old: readonly Element[]): Element[] {
  const lineOf = (picture: Element) => nearest(picture, ["p"]) as Element;
  const own = wordsIn(paragraph);
  if (own) return old.filter((picture) => wordsIn(lineOf(picture)) === own);
  const below = nearest(paragraph, ["tbl"]) && wordsBelow(paragraph);
  if (!below) return [];
  const tables = new Set(old.flatMap((picture) => nearest(picture, ["tbl"]) ?? []));
  return [...tables].flatMap((table) =>
    linesIn(table)
      .filter((line) => wordsIn(line) === below)
      .flatMap((line) => picturesOver(line, table)[0] ?? [])
      .filter((picture) => old.includes(picture)),
  );
}

/** A table that sets pictures side by side has them and their words in the middle, or where the old one did. */
function takeSides(table: Element, old: Element): void {
  const [lines, oldLines] = [linesIn(table), linesIn(old)];
  const isOfPicture = (line: Element) => picturesIn(line).length > 0 || textOf(line).search(MARK) >= 0;
  for (const line of lines) {
    const like = oldLines.find((one) => isOfPicture(one) === isOfPicture(line));
    const [own, side] = [line, like].map((one) => one && childOf(childOf(one, "pPr") ?? one, "jc"));
    if (own && side) own.parentNode?.replaceChild(side.cloneNode(true), own);
    else if (own && like) remove(own);
  }
}

interface Brought {
  /** What stands in the places of new blocks. */
  readonly blocks: ReadonlyMap<Element, readonly Element[]>;
  /** Of the old text, without those pictures now. */
  readonly left: ReadonlySet<Element>;
  /** What is gone of an old line that came along. */
  readonly gone: ReadonlyMap<Element, string>;
}

/**
 * To be called with the paragraphs and tables of the new text, and the pictures between the lines around it. Where neither words
 * nor their order tell which one is meant, nothing is written. `room` is the height of the page, in points.
 */
export function bringOldPictures(fresh: readonly Element[], old: readonly Element[], room: number): Brought {
  const shown = fresh.flatMap((one) => (one.localName === "p" ? [one] : linesIn(one))).flatMap(shownIn);
  const [found, left] = [new Map<Shown, Element>(), new Set<Element>()];
  if (!shown.some(({ run }) => run)) return { blocks: new Map(), left, gone: new Map() };
  const isFree = (picture: Element) => ![...found.values()].includes(picture);
  for (const one of shown) {
    const [picture, another] = alike(one, old);
    if (picture && !another && isFree(picture)) found.set(one, picture);
  }
  const others = old.filter(isFree);
  const open = shown.filter((one) => !found.has(one));
  const marks = open.filter(({ run }) => run);
  const inOrder = [marks, open].find(({ length }) => length === others.length);
  if (marks.length && !inOrder) throw notCertain(others.length, marks.length);
  for (const [index, one] of (inOrder ?? []).entries()) found.set(one, others[index] as Element);
  for (const [{ stays }, picture] of found) if (stays) left.add(blockOf(picture));
  const lines = bringLines(found, fresh, room);
  for (const [{ run, drawing, stays, paragraph }, picture] of found) {
    const holder = nearest(picture, ["AlternateContent"]) ?? picture;
    const table = nearest(picture, ["tbl"]);
    const cells = nearest(paragraph, ["tbl"]);
    if (table && cells) takeSides(cells, table);
    const [text] = run ? elementsIn(run, "t") : [];
    const copy = holder.cloneNode(true) as Element;
    // An old table stands there until its whole text goes.
    if (!table) takePictureOut(picture);
    else if (stays) remove(holder);
    if (stays) text?.parentNode?.replaceChild(copy, text);
    else if (run) remove(run);
    const [width] = elementsIn(nearest(paragraph, ["tc"]) ?? paragraph, "tcW");
    if (drawing) resize(drawing, sizeLike(picture, drawing, room));
    const placed = drawing ?? copy;
    if (width) narrowTo(Number(width.getAttribute("w:w")) * UNITS_PER_TWIP, placed);
  }
  return { ...lines, left };
}

const blockOf = (picture: Element) => nearest(picture, ["tbl"]) ?? (nearest(picture, ["p"]) as Element);

/** Old lines of pictures, such as a pair, come along as they are. Their pictures are `found` no more then. */
function bringLines(
  found: Map<Shown, Element>,
  fresh: readonly Element[],
  room: number,
): Pick<Brought, "blocks" | "gone"> {
  const [blocks, gone] = [new Map<Element, readonly Element[]>(), new Map<Element, string>()];
  for (const line of new Set([...found.values()].map(blockOf))) {
    const pictures = picturesIn(line);
    const own = [...found].filter(([, picture]) => pictures.includes(picture));
    const places = own.map(([{ paragraph }]) => fresh.indexOf(paragraph));
    const [first = -1] = places;
    const isWhole =
      line.localName === "p" &&
      !hasText(line) &&
      !elementsIn(line, "sectPr").length &&
      own.every(([one, picture], index) => picture === pictures[index] && !wordsIn(one.paragraph)) &&
      places.every((place, index) => place === first + index && place >= 0);
    if (!isWhole || own.length !== pictures.length) continue;
    fresh[first]?.parentNode?.insertBefore(line, fresh[first]);
    gone.set(line, own.every(([{ stays }]) => stays) ? "" : OLD_PICTURE);
    for (const [one, picture] of own) {
      if (one.drawing) exchangePicture(picture, one.drawing, room);
      else if (!one.stays) takePictureOut(picture);
      blocks.set(one.paragraph, one === own[0]?.[0] ? [line] : []);
      found.delete(one);
      remove(one.paragraph);
    }
  }
  return { blocks, gone };
}
