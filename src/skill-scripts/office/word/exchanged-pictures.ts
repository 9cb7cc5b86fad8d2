/*
 * Where a new picture takes the place of an old one, the drawing stays: its width, its frame, what is laid over it, and the
 * caption below it, which references lead to.
 */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { fitInto } from "../picture.ts";
import { childOf, childrenOf, nearest, textOfParagraph, withPlainDigits } from "../templates/paragraphs.ts";
import { type Manuscript, plainText } from "../text/manuscript.ts";
import { MAX_PICTURE_SHARE } from "../text/type-scale.ts";
import { areOneCaption, beside, CAPTION, captionLineOf, isPicture, wordsOf } from "./captions.ts";

const UNITS_PER_POINT = 12_700;
const UNITS_PER_PIXEL = 9525;
const HOLDERS = ["drawing", "pict", "object"];
/** A picture, one of an older program, a chart, and a diagram. */
const SHOWN = ["blip", "imagedata", "chart", "relIds"];
/** As the extracted text calls one. In a new text it is one that stays. */
export const OLD_PICTURE = "[Picture]";

export const isOldPicture = (paragraph: Element): boolean =>
  paragraph.localName === "p" && textOfParagraph(paragraph).trim() === OLD_PICTURE;

export const otherPictures = (old: number, fresh: number) =>
  refusal(
    "OTHER_PICTURES_THERE",
    `Pictures there: ${old}, in the new text: ${fresh}. Write one for each, in their order, and "${OLD_PICTURE}" for one that stays. ` +
      "To put one in the place of several, name the lines around the whole figure, and write its caption too.",
  );

const oldStays = (place: string) =>
  refusal(
    "OLD_PICTURE_STAYS",
    `The old picture right ${place} would stay beside the new one. To put that in its place, write "![](new.png)" alone, ` +
      `between the lines right above and below the old one, and any words in a run of their own. Where the old one stays, end the text with "${OLD_PICTURE}".`,
  );

/** In the order of the text. A text box alone is none. */
export const picturesIn = (block: Element): Element[] =>
  elementsIn(block, "*").filter(
    (one) =>
      HOLDERS.includes(one.localName ?? "") &&
      !nearest(one, ["Fallback"]) &&
      SHOWN.some((name) => elementsIn(one, name).some((shown) => nearest(shown, HOLDERS) === one)),
  );

interface Size {
  readonly width: number;
  readonly height: number;
}

const sizeIn = (extent: Element | undefined): Size => ({
  width: Number(extent?.getAttribute("cx")),
  height: Number(extent?.getAttribute("cy")),
});

function sizeOf(picture: Element): Size {
  const [extent] = elementsIn(picture, "extent");
  if (extent) return sizeIn(extent);
  // Older programs write it as a web page does.
  const [width = 0, height = 0] = ["width", "height"].map((name) =>
    Number(new RegExp(`[";]\\s*${name}:\\s*([\\d.]+)pt`).exec(`${picture}`)?.[1] ?? 0),
  );
  return { width: width * UNITS_PER_POINT, height: height * UNITS_PER_POINT };
}

/** Of the widest in a paragraph, in pixels. */
export const widthOf = (paragraph: Element): number =>
  Math.max(0, ...picturesIn(paragraph).map((one) => sizeOf(one).width || 0)) / UNITS_PER_PIXEL;

export function resize(drawing: Element, size: Size): void {
  const frames = elementsIn(drawing, "xfrm").flatMap((frame) => childOf(frame, "ext") ?? []);
  for (const one of [...elementsIn(drawing, "extent"), ...frames]) {
    one.setAttribute("cx", String(Math.round(size.width)));
    one.setAttribute("cy", String(Math.round(size.height)));
  }
}

/** As wide as the other, if that has a width. `room` is the height of the page, in points. */
export function sizeLike(other: Element, picture: Element, room: number): Size {
  const [own, { width, height }] = [sizeOf(picture), sizeOf(other)];
  return width ? fitInto(own, width, Math.max(height, room * MAX_PICTURE_SHARE * UNITS_PER_POINT)) : own;
}

export function exchangePicture(old: Element, fresh: Element, room: number): void {
  const [picture, another] = elementsIn(old, "pic");
  const [image] = elementsIn(fresh, "blipFill");
  const size = sizeLike(old, fresh, room);
  // Older programs would go on showing the old one.
  const drawn = nearest(old, ["AlternateContent"]);
  if (drawn) remove(...elementsIn(drawn, "Fallback"));
  const former = picture && childOf(picture, "blipFill");
  if (!former || !image || another) {
    resize(fresh, size);
    old.parentNode?.replaceChild(fresh, old);
    return;
  }
  const frame = elementsIn(picture, "xfrm")[0];
  for (const name of ["rot", "flipH", "flipV"]) frame?.removeAttribute(name);
  // In a group, other things have their places beside it.
  if (picture.parentNode?.localName === "graphicData") resize(old, size);
  else if (frame) {
    const inner = sizeIn(childOf(frame, "ext"));
    resize(picture, fitInto(size, inner.width, inner.height));
  }
  picture.replaceChild(image, former);
  const [words] = elementsIn(fresh, "docPr").map((one) => one.getAttribute("descr") ?? "");
  for (const one of [...elementsIn(old, "docPr").slice(0, 1), ...elementsIn(picture, "cNvPr")])
    one.setAttribute("descr", words ?? "");
}

/** A table is read by its rows, as in the extracted text. */
const linesIn = (block: Element): Element[] =>
  elementsIn(block, "p").filter((line) => !nearest(line, ["txbxContent"]));

const textOf = (line: Element) =>
  elementsIn(line, "t")
    .filter((text) => !nearest(text, ["txbxContent"]))
    .map(({ textContent }) => textContent)
    .join("");

const bare = (text: string) => withPlainDigits(text.replace(/\s/g, ""));

/** Of a letterhead, or beside the text. */
export const isFloating = (block: Element): boolean =>
  !["inline", "object", "sym"].some((name) => elementsIn(block, name).length) &&
  elementsIn(block, "pict").every((one) => /position:\s*absolute/.test(`${one}`));

const hasText = (line: Element) => textOf(line).trim() !== "";

/** Those right above words in a table: of their column, and of the whole row that these stand in. */
function picturesOver(words: Element, table: Element): Element[][] {
  const named = (name: string, parent: Element) =>
    childrenOf(parent).filter(({ localName }) => localName === name);
  const rows = named("tr", table);
  const place = rows.findIndex((row) => linesIn(row).includes(words));
  const column = named("tc", rows[place] ?? table).findIndex((cell) => linesIn(cell).includes(words));
  const rightAbove = (cells: readonly Element[]) => {
    const lines = cells.flatMap(linesIn);
    const above = lines.slice(0, lines.indexOf(words));
    const last = above.findLastIndex((one) => hasText(one) && !areOneCaption(one, words));
    return above.slice(last + 1).flatMap(picturesIn);
  };
  const upTo = rows.slice(0, place + 1).map((row) => named("tc", row));
  const ofColumn = rightAbove(upTo.flatMap((cells) => cells[column] ?? []));
  const found = ofColumn.length ? ofColumn : rightAbove(upTo.flat());
  return [found, rows.map(picturesIn).find((row) => row.some((one) => found.includes(one))) ?? []];
}

interface Neighbours {
  readonly body: Element;
  readonly find: (lines: readonly Element[]) => readonly [above: number, below: number];
  /** A table or pictures with their caption. */
  readonly unitOf: (block: Element | undefined) => readonly Element[];
}

interface Standing {
  /** Each way to tell which are meant, from the fewest. */
  readonly pictures: readonly (readonly Element[])[];
  /** Has a caption or words in a table. */
  readonly isNamed: boolean;
  /** Whether there are other words between the two lines. */
  readonly isWithWords: boolean;
  readonly next: Element | undefined;
  /** Whether a picture without a caption stays right below the line above. */
  readonly isBelowOther: boolean;
  /** Before which a text above them stands, where that is not certain without them. */
  readonly place: Element | undefined;
}

/**
 * The pictures right above the line below a new text stay with that: with a caption, words in a table, or a name. A new text
 * that `isAlone` has nothing but pictures.
 */
function standingAbove({ body, find, unitOf }: Neighbours, isAlone: boolean): Standing {
  const lines = linesIn(body);
  const [above, below] = find(lines);
  const next = lines[below];
  const all = childrenOf(body).filter(({ localName }) => localName !== "sectPr");
  const placeOf = (line: Element | undefined) =>
    all.findIndex((block) => line && (block === line || linesIn(block).includes(line)));
  const [top, end] = [placeOf(lines[above]), next ? placeOf(next) : all.length];
  const table = next && nearest(next, ["tbl"]);
  const isTable = (block: Element | undefined) => block?.localName === "tbl";
  const unit = unitOf(next);
  const own = all.slice(isTable(all[top]) ? top : top + 1, end).filter((one) => unit.includes(one));
  const between = all.slice(top + 1, end);
  const isOther = (one: Element) => hasText(one) && !own.includes(one) && !areOneCaption(one, next);
  const isWithWords = !table && between.some((one) => !isTable(one) && isOther(one));
  const isNamed =
    Boolean(table || (next && captionLineOf(next).length)) || (!isWithWords && between.some(isTable));
  const isFree = (one: Element | undefined) =>
    one !== undefined && isPicture(one) && !isFloating(one) && !unitOf(one).some(hasText);
  const found = {
    isNamed,
    isWithWords,
    next,
    isBelowOther: top >= 0 && isFree(between[0]),
    place: undefined,
  };
  if (table) return { ...found, pictures: picturesOver(next, table) };
  const ofCaption = own.flatMap(picturesIn);
  if (ofCaption.length) {
    const inLines = new Set(lines.slice(above + 1, below).flatMap(picturesIn));
    return { ...found, pictures: [ofCaption.filter((one) => inLines.has(one)), ofCaption] };
  }
  const last = between.findLastIndex((one) => isOther(one) && !(isAlone && !isWithWords && isTable(one)));
  const ofOther = last < 0 ? [] : unitOf(between[last]);
  const free = between.slice(last + 1).filter((one) => !isFloating(one) && !ofOther.includes(one));
  // Further above, a logo stands over the room for the text. Without a line below, all words there go.
  const isBeside = isAlone || between.slice(-2).some((one) => picturesIn(one).length);
  if (!isBeside || (!next && isWithWords)) return { ...found, pictures: [] };
  const [place] = free.filter((one) => picturesIn(one).length && !unitOf(one).includes(all[top] as Element));
  return { ...found, pictures: [free.flatMap(picturesIn)], place };
}

interface Exchange {
  /** What the new text has beside these pictures. Null where nothing else changes. */
  readonly others: Manuscript["blocks"] | null;
  readonly place: Element | undefined;
  /** Takes them out of the new text, and answers what is gone of the old one. */
  readonly exchange: (text: Element, drawingOf: (paragraph: Element) => Element) => string[];
}

/** The pictures at the end of a new text take the places of those that stand there. Null where there are none. */
export function placeForPictures(
  { after, before, title, blocks, page }: Manuscript,
  neighbours: Neighbours,
): Exchange | null {
  type Block = Manuscript["blocks"][number];
  const isOld = (block: Block) => block.kind === "paragraph" && plainText(block.spans).trim() === OLD_PICTURE;
  const isShown = (block: Block) => block.kind === "picture" || isOld(block);
  const lines = linesIn(neighbours.body).map((line) => bare(textOf(line)));
  const isThere = (phrase: string) => lines.some((line) => line.includes(bare(phrase)));
  if (!(after || before) || !blocks.some(isShown) || ![after, before].every(isThere)) return null;
  const standing = standingAbove(neighbours, !title && blocks.every(isShown));
  const { isNamed, isWithWords, next, place } = standing;
  const places = standing.pictures.filter(({ length }) => length);
  const most = places.at(-1);
  if (!most) {
    if (standing.isBelowOther && blocks[0]?.kind === "picture") throw oldStays(`below "${after}"`);
    return null;
  }

  const isNew = (block: Block) =>
    block.kind === "picture" &&
    block.caption !== "" &&
    !(
      isNamed &&
      (!CAPTION.exec(block.caption)?.[2] || (next && bare(block.caption) === bare(wordsOf(next))))
    );
  const start = blocks.findLastIndex((one) => !isShown(one) || isNew(one)) + 1;
  const [others, shown] = [blocks.slice(0, start), blocks.slice(start)];
  if (!shown.length) {
    const isCaptioned = (index: number): boolean => {
      const [block, following] = [blocks[index], blocks[index + 1]];
      if (!following || (block && isNew(block))) return true;
      if (isShown(following)) return isCaptioned(index + 1);
      return following.kind === "paragraph" && Boolean(CAPTION.exec(plainText(following.spans))?.[2]);
    };
    // A letter may have pictures above its old signature.
    const isInDoubt = isNamed
      ? blocks.some((one, index) => one.kind === "picture" && !isCaptioned(index))
      : !isWithWords;
    if (isInDoubt) throw oldStays(before ? `above "${before}"` : `below "${after}"`);
    return null;
  }
  const old = places.find(({ length }) => length === shown.length) ?? most;
  const isAdded = shown.filter(isOld).length === old.length;
  if (!isAdded && shown.length !== old.length) throw otherPictures(old.length, shown.length);
  const exchange: Exchange["exchange"] = (text, drawingOf) => {
    const paragraphs = childrenOf(text)
      .filter((one) => isPicture(one) || isOldPicture(one))
      .slice(-shown.length);
    const left = [...old];
    let last: Element | null = null;
    for (const [index, paragraph] of paragraphs.entries()) {
      const block = shown[index];
      const picture = isOldPicture(paragraph) ? undefined : drawingOf(paragraph);
      const words = block?.kind === "picture" && block.caption && beside(paragraph, "nextSibling");
      remove(paragraph, ...(words ? [words] : []));
      const former = isAdded && picture ? undefined : left.shift();
      if (picture && former) exchangePicture(former, picture, page.height);
      else if (former) last = nearest(former, ["p"]);
      else if (picture) {
        resize(picture, sizeLike(old[0] as Element, picture, page.height));
        last = addBeside(last, left[0] as Element, picture);
      }
    }
    return isAdded ? [] : shown.filter((one) => !isOld(one)).map(() => OLD_PICTURE);
  };
  return { others: others.length || title || isWithWords ? others : null, place, exchange };
}

/** In a paragraph like that of the picture above or below it. */
function addBeside(above: Element | null, below: Element, picture: Element): Element {
  const like = above ?? (nearest(below, ["p"]) as Element);
  const paragraph = elementLike(like, "p");
  const settings = childOf(like, "pPr");
  if (settings) paragraph.appendChild(settings.cloneNode(true));
  remove(...["sectPr", "pageBreakBefore"].flatMap((name) => elementsIn(paragraph, name)));
  paragraph.appendChild(elementLike(like, "r")).appendChild(picture);
  like.parentNode?.insertBefore(paragraph, above ? above.nextSibling : like);
  return paragraph;
}
