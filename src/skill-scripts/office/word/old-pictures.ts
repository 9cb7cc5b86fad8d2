/*
 * A new text names the pictures of the old one that stay as the extracted text does, also in a table or beside words. Each comes
 * along to its new place.
 */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { letterOf } from "../templates/models-of-lines.ts";
import { childOf, linesOfParagraph, nearest } from "../templates/paragraphs.ts";
import { runsAt } from "../templates/tracked-changes.ts";
import { type Manuscript, NAME_ALONE, plainText, type Span } from "../text/manuscript.ts";
import { NO_PICTURE, OLD_PICTURE } from "./captions.ts";
import { wordsBehindNumber } from "./clause-rows.ts";
import { exchangePicture, narrowTo, resize, sizeLike, UNITS_PER_TWIP } from "./exchanged-pictures.ts";
import { roomAt } from "./fitted-blocks.ts";
import { floats, outerFrame } from "./floating-frames.ts";
import { placeBesideText } from "./floats.ts";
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
import { labelsOf } from "./pictures-beside-text.ts";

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
  const all = elementsIn(paragraph, "*");
  const placeOf = ({ run, drawing }: Shown) => all.indexOf((run ?? drawing) as Element);
  return [...marks, ...picturesIn(paragraph).map((drawing) => ({ paragraph, drawing, stays: false }))].sort(
    (one, other) => placeOf(one) - placeOf(other),
  );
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

const lineOf = (picture: Element) => nearest(picture, ["p"]) as Element;

/** The next one above that has words. Above those of a cell, it stands above the table. */
function textAbove(line: Element): Element | null {
  for (let one = line.previousSibling as Element | null; one; one = one.previousSibling as Element | null)
    if (one.nodeType === 1 && wordsIn(one)) return one;
  const table = nearest(line, ["tbl"]);
  return table && textAbove(table);
}

/** How many lines above both of them say the same, whatever their numbers are. */
function linesAlikeAbove(line: Element, other: Element): number {
  const [above, like] = [textAbove(line), textAbove(other)];
  const isSame = above && like && wordsBehindNumber(wordsIn(above)) === wordsBehindNumber(wordsIn(like));
  return isSame && above !== like ? 1 + linesAlikeAbove(above, like) : Number(isSame);
}

/** Other questions have the letters of their answers as well, so the lines above tell which one is meant. */
function nearestIn(found: readonly Element[], { paragraph }: Shown): Element[] {
  const counts = found.map((one) => linesAlikeAbove(paragraph, lineOf(one)));
  return found.filter((_, index) => counts[index] === Math.max(...counts));
}

const LETTER_OF_ANSWER = /^\P{L}*\p{L}\s*[.．、)）:：]/u;

/** Since the picture before it, without the number or letter at their beginning. */
function wordsBefore(picture: Element, line: Element): string {
  const all = elementsIn(line, "*");
  const before = all.slice(0, all.indexOf(picture));
  const isMark = (one: Element) =>
    one.localName === "t" && [OLD_PICTURE, NO_PICTURE].includes(one.textContent ?? "");
  const last = before.findLastIndex(
    (one) => ["drawing", "pict", "object"].includes(one.localName ?? "") || isMark(one),
  );
  const words = before.slice(last + 1).filter((one) => one.localName === "t" && lineOf(one) === line);
  const text = words.map(({ textContent }) => textContent).join("");
  return wordsBehindNumber(text.replace(LETTER_OF_ANSWER, ""));
}

/** "N" and "m/s" stand behind the sums of many answers. */
const FEWEST_LETTERS = 6;
const lettersOf = (words: string) => {
  const letters = words.replace(/\P{L}/gu, "");
  return letters.length < FEWEST_LETTERS ? "" : letters;
};

/** Where answers have changed places, each picture follows its words, also when a question has other sums now. */
function behindSameWords(shown: Shown, old: readonly Element[]): Element | undefined {
  const own = wordsBefore((shown.run ?? shown.drawing) as Element, shown.paragraph);
  const wordsOf = (one: Element) => wordsBefore(one, lineOf(one));
  const same = old.filter((one) => own && wordsOf(one) === own);
  const letters = lettersOf(own);
  const found = same.length ? same : old.filter((one) => letters && lettersOf(wordsOf(one)) === letters);
  const [picture, another] = nearestIn(found, shown);
  return another ? undefined : picture;
}

/** The old pictures with the same words beside or below them. */
function withSameWords({ paragraph }: Shown, old: readonly Element[]): Element[] {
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

/** Those that float beside one line go by their places, as the letters do that name them, and not as somebody drew them. */
function asSeen(old: readonly Element[]): Element[] {
  const placeOf = (picture: Element) =>
    floats(picture) ? placeBesideText(picture, roomAt(lineOf(picture))) : null;
  const places = new Map(old.map((one) => [one, placeOf(one)]));
  return old.toSorted((one, other) => {
    const [place, next] = [places.get(one), places.get(other)];
    if (!place || !next || lineOf(one) !== lineOf(other)) return old.indexOf(one) - old.indexOf(other);
    const down = place.top - next.top;
    return Math.abs(down) > Math.min(place.height, next.height) / 2 ? down : place.left - next.left;
  });
}

/** What floated beside a line that comes in again stays there, unless the new text shows or names a figure for it. Answers those. */
function keepBesideSameWords(fresh: readonly Element[], old: readonly Element[]): Element[] {
  const isOfFigure = (one: Element | undefined) =>
    one !== undefined && (picturesIn(one).length > 0 || textOf(one).search(MARK) >= 0);
  const isFree = (line: Element) => {
    const place = fresh.indexOf(line);
    const below = fresh.slice(place + 1);
    const next = below.findIndex((one) => wordsIn(one) && !letterOf(wordsIn(one)));
    return ![line, fresh[place - 1], ...below.slice(0, next < 0 ? undefined : next)].some(isOfFigure);
  };
  const floating = old.filter(floats);
  return [...new Set(floating.map(lineOf))].flatMap((line) => {
    const words = wordsBehindNumber(wordsIn(line));
    const [same, another] = fresh.filter((one) => words && wordsBehindNumber(wordsIn(one)) === words);
    if (!same || another || same.localName !== "p" || !isFree(same)) return [];
    const own = floating.filter((one) => lineOf(one) === line);
    const run = same.appendChild(elementLike(same, "r"));
    for (const one of new Set([...own, ...own.flatMap(labelsOf)].map(holderOf))) {
      run.appendChild(one.cloneNode(true));
      remove(one);
    }
    return own;
  });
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

/** By their words, and else by their order. `isInDoubt` tells those that may belong to the page. */
function findOld(
  shown: readonly Shown[],
  old: readonly Element[],
  isInDoubt: (picture: Element) => boolean,
): Map<Shown, Element> {
  const found = new Map<Shown, Element>();
  const isFree = (picture: Element) => ![...found.values()].includes(picture);
  for (const one of shown) {
    const beside = shown.filter(({ paragraph }) => paragraph === one.paragraph);
    const same = nearestIn(withSameWords(one, old), one);
    const picture = same.length === beside.length ? same[beside.indexOf(one)] : behindSameWords(one, old);
    if (picture && isFree(picture)) found.set(one, picture);
  }
  const open = shown.filter((one) => !found.has(one));
  const marks = open.filter(({ run }) => run);
  const free = old.filter(isFree);
  const ways = [free.filter((one) => !isInDoubt(one)), free];
  const others = ways.find((some) => [marks, open].some(({ length }) => length === some.length)) ?? free;
  const inOrder = [marks, open].find(({ length }) => length === others.length);
  if (marks.length && !inOrder) throw notCertain(others.length, marks.length);
  for (const [index, one] of (inOrder ?? []).entries()) found.set(one, others[index] as Element);
  return found;
}

/** Answers what stands there. A new picture among words takes the place of one that floats. */
function bring({ run, drawing, stays, paragraph }: Shown, picture: Element, room: number): Element {
  const labels = floats(picture) && stays ? labelsOf(picture) : [];
  const isInWords = drawing && floats(picture) && wordsIn(paragraph);
  if (isInWords) exchangePicture(picture, drawing, room);
  const holder = holderOf(picture);
  const [table, cells] = [nearest(picture, ["tbl"]), nearest(paragraph, ["tbl"])];
  if (table && cells) takeSides(cells, table);
  const [text] = run ? elementsIn(run, "t") : [];
  const copy = holder.cloneNode(true) as Element;
  // An old table stands there until its whole text goes.
  if (!table) takePictureOut(picture);
  else if (stays) remove(holder);
  if (stays) text?.parentNode?.replaceChild(copy, text);
  else if (run) remove(run);
  for (const label of labels) copy.parentNode?.appendChild(holderOf(label).cloneNode(true));
  if (isInWords) drawing.parentNode?.replaceChild(copy, drawing);
  else if (drawing) resize(drawing, sizeLike(picture, drawing, room));
  return isInWords ? copy : (drawing ?? copy);
}

/**
 * To be called with the paragraphs and tables of the new text, and the pictures between the lines around it. Where neither words
 * nor their order tell which one is meant, nothing is written. `room` is the height of the page, in points.
 */
export function bringOldPictures(
  fresh: readonly Element[],
  pictures: readonly Element[],
  isInDoubt: (picture: Element) => boolean,
  room: number,
): Brought {
  const all = asSeen(pictures);
  const blocksOfAll = new Map(all.map((one) => [one, blockOf(one)]));
  const kept = keepBesideSameWords(fresh, all);
  const left = new Set(kept.flatMap((one) => blocksOfAll.get(one) ?? []));
  const old = all.filter((one) => !kept.includes(one));
  const shown = fresh
    .flatMap((one) => (one.localName === "p" ? [one] : linesIn(one)))
    .flatMap(shownIn)
    .filter(({ drawing }) => !drawing || !floats(outerFrame(drawing)));
  if (!shown.some(({ run }) => run)) return { blocks: new Map(), left, gone: new Map() };
  const found = findOld(shown, old, isInDoubt);
  for (const [{ stays }, picture] of found) if (stays) left.add(blockOf(picture));
  const { blocks: linesBrought, gone } = bringLines(found, fresh, room);
  const blocks = new Map(linesBrought);
  for (const [one, picture] of found) {
    const { run, stays, paragraph } = one;
    const hasFloated = floats(picture) && hasText(lineOf(picture));
    const placed = bring(one, picture, room);
    const [width] = elementsIn(nearest(paragraph, ["tc"]) ?? paragraph, "tcW");
    if (width) narrowTo(Number(width.getAttribute("w:w")) * UNITS_PER_TWIP, placed);
    const above = fresh[fresh.indexOf(paragraph) - 1];
    if (!run || !stays || !hasFloated || wordsIn(paragraph) || above?.localName !== "p" || !hasText(above))
      continue;
    // It floats beside the words above, as it did before.
    above.appendChild(run);
    blocks.set(paragraph, []);
    remove(paragraph);
  }
  return { blocks, gone, left };
}

const holderOf = (picture: Element) => nearest(picture, ["AlternateContent"]) ?? picture;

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
