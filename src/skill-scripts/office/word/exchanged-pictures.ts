/*
 * Where a new picture takes the place of an old one, the drawing stays: its width, its frame, what is laid over it, and the
 * caption below it, which references lead to.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { isPlainRecord } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { fitInto, type Picture } from "../picture.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { type Manuscript, plainText } from "../text/manuscript.ts";
import { MAX_PICTURE_SHARE } from "../text/type-scale.ts";
import {
  beside,
  captionIn,
  captionLineOf,
  captionWordsOf,
  isNoPicture,
  isOldPicture,
  isPicture,
  NO_PICTURE,
  OLD_PICTURE,
  otherLanguageOf,
  wordsOf,
} from "./captions.ts";
import { figureInTable } from "./figure-in-table.ts";
import { bare, hasText, linesIn, picturesIn, picturesOver, rowsOf, takePictureOut } from "./pictures.ts";

const UNITS_PER_POINT = 12_700;
export const UNITS_PER_TWIP = UNITS_PER_POINT / 20;
const UNITS_PER_PIXEL = 9525;
const WORDS_STAY = refusal(
  "CAPTION_WITHOUT_PICTURE",
  "The caption would stand there without a picture. To take out a whole figure, write no text at all, and name the paragraphs above and below the figure with its caption.",
);

const NOTHING_NEW = refusal(
  "NOTHING_CHANGED",
  `"${OLD_PICTURE}" alone leaves everything as it is. Write "![](new.png)" for a picture that is exchanged, and "${NO_PICTURE}" for one that goes.`,
);

export const otherPictures = (old: number, fresh: number) =>
  refusal(
    "OTHER_PICTURES_THERE",
    `Pictures there: ${old}, in the new text: ${fresh}. Write one for each, in their order, with "${OLD_PICTURE}" for one that stays and "${NO_PICTURE}" for one that goes. ` +
      "To put one in the place of several, name the lines around the whole figure, and write its caption too.",
  );

const oldStays = (place: string) =>
  refusal(
    "OLD_PICTURE_STAYS",
    `The old picture right ${place} would stay beside the new one. To put that in its place, write "![](new.png)" alone, ` +
      `between the lines right above and below the old one, and any words in a run of their own. Where the old one stays, end the text with "${OLD_PICTURE}".`,
  );

const noPictureThere = (line: string) =>
  refusal(
    "NO_PICTURE_THERE",
    `Nothing was written. "${line}" stands within a table, and no picture right beside it. ` +
      'A new one comes into a cell with replace_text.cjs, by its whole row as the extracted text shows it: { "| Sun | hot |": "| Sun | hot<br>![](new.png) |" }.',
  );

interface Size {
  readonly width: number;
  readonly height: number;
}

const sizeIn = (extent: Element | undefined): Size => ({
  width: Number(extent?.getAttribute("cx")),
  height: Number(extent?.getAttribute("cy")),
});

export function sizeOf(picture: Element): Size {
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

/** A picture that is wider gets smaller. */
export function narrowTo(width: number, picture: Element): void {
  const size = sizeOf(picture);
  if (size.width > width && width > 0) resize(picture, { width, height: (size.height * width) / size.width });
}

/** On a drawing whose width the new text gives, until it has its place. No file has it. */
const SIZED = "sized";

/** To be called with a new text as it was made, whose pictures stand in the order of its manuscript. */
export function markSized(text: Document, { blocks }: Pick<Manuscript, "blocks">): void {
  const pictures = picturesOf(blocks);
  const drawings = elementsIn(text, "drawing");
  if (drawings.length !== pictures.length) return;
  for (const [index, { isSized }] of pictures.entries())
    if (isSized) drawings[index]?.setAttribute(SIZED, "");
}

export function unmarkSized(text: Document): void {
  for (const drawing of elementsIn(text, "drawing")) drawing.removeAttribute(SIZED);
}

/** Those in footnotes stand in another part of the file. */
export function picturesOf(value: unknown): Picture[] {
  if (Array.isArray(value)) return value.flatMap(picturesOf);
  if (!isPlainRecord(value)) return [];
  if (value.picture) return [value.picture as Picture, ...picturesOf(value.spans)];
  return Object.entries(value).flatMap(([name, member]) => (name === "footnote" ? [] : picturesOf(member)));
}

/**
 * As wide as the other, if that has a width and the new text gives none. `room` is the height of the page, in points.
 */
export function sizeLike(other: Element, picture: Element, room: number): Size {
  const [own, { width, height }] = [sizeOf(picture), sizeOf(other)];
  return width && !picture.hasAttribute(SIZED)
    ? fitInto(own, width, Math.max(height, room * MAX_PICTURE_SHARE * UNITS_PER_POINT))
    : own;
}

/** The link of the old picture, by that of the one that took its place. */
export const formerLinks = new WeakMap<Element, string>();
/** The links of pictures that have another size than the old ones. */
export const resizedLinks = new WeakSet<Element>();

export function exchangePicture(old: Element, fresh: Element, room: number): void {
  const [picture, another] = elementsIn(old, "pic");
  const [image] = elementsIn(fresh, "blipFill");
  const [was, now] = [old, fresh].flatMap((one) => elementsIn(one, "blip").slice(0, 1));
  if (was && now && !another) formerLinks.set(now, was.getAttribute("r:embed") ?? "");
  const size = sizeLike(old, fresh, room);
  if (now && Math.abs(size.width - sizeOf(old).width) > UNITS_PER_PIXEL) resizedLinks.add(now);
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

/** Of a letterhead, or beside the text. */
export const isFloating = (block: Element): boolean =>
  !["inline", "object", "sym"].some((name) => elementsIn(block, name).length) &&
  elementsIn(block, "pict").every((one) => /position:\s*absolute/.test(`${one}`));

interface Neighbours {
  readonly body: Element;
  readonly find: (lines: readonly Element[]) => readonly [above: number, below: number];
  /** A table or pictures with their caption. */
  readonly unitOf: (block: Element | undefined) => readonly Element[];
  /** Those between words of one table or paragraph, if that is the place. */
  readonly within: readonly Element[] | null;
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
  /** Whether the one line that is named has other rows of its table on the side of the new text. */
  readonly isInsideTable: boolean;
  /** Before which a text above them stands, where that is not certain without them. */
  readonly place: Element | undefined;
}

function hasRowBeside(line: Element | undefined, side: -1 | 1): boolean {
  const table = line && nearest(line, ["tbl"]);
  const rows = table ? rowsOf(table) : [];
  const place = rows.findIndex((cells) => cells.flatMap(linesIn).includes(line as Element));
  return (side < 0 ? rows.slice(0, place) : rows.slice(place + 1)).flat().some(hasText);
}

/**
 * The pictures right above the line below a new text stay with that: with a caption, words in a table, or a name. A new text
 * that `isAlone` has nothing but pictures, and one that `isBare` no captions for them.
 */
function standingAbove(
  { body, find, unitOf, within }: Neighbours,
  { isAlone, isBare }: Record<"isAlone" | "isBare", boolean>,
): Standing {
  if (within)
    return {
      ...{ pictures: [within], isNamed: true, isWithWords: false },
      ...{ next: undefined, isBelowOther: false, isInsideTable: false, place: undefined },
    };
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
  const isOther = (one: Element) =>
    hasText(one) && !own.includes(one) && !(next && otherLanguageOf(next) === one);
  const isWithWords = !table && between.some((one) => !isTable(one) && isOther(one));
  const isNamed =
    Boolean(table || (next && captionLineOf(next).length)) || (!isWithWords && between.some(isTable));
  const isFree = (one: Element | undefined) =>
    one !== undefined && isPicture(one) && !isFloating(one) && !unitOf(one).some(hasText);
  const found = {
    isNamed,
    isWithWords,
    next,
    // Where only empty lines are between.
    isBelowOther: top >= 0 && isFree(between.find((one) => hasText(one) || picturesIn(one).length)),
    isInsideTable: above < 0 ? hasRowBeside(next, -1) : !next && hasRowBeside(lines[above], 1),
    place: undefined,
  };
  if (table) return { ...found, pictures: picturesOver(next, table) };
  const ofCaption = own.flatMap(picturesIn);
  if (ofCaption.length) {
    // "(b) After" alone means the picture right above it, and a caption all of its figure.
    const isOfOne = above < 0 && next && !captionWordsOf(next)?.number;
    const last = lines.findLastIndex((line, index) => index < below && picturesIn(line).length);
    const start = isOfOne ? lines.findLastIndex((line, index) => index < last && hasText(line)) : above;
    const inLines = new Set(lines.slice(start + 1, below).flatMap(picturesIn));
    return { ...found, pictures: [ofCaption.filter((one) => inLines.has(one)), ofCaption] };
  }
  const whole = unitOf(between.find((one) => hasText(one) || picturesIn(one).length));
  const ofWhole = whole.flatMap(picturesIn);
  const isRest = (one: Element) => whole.includes(one) || !(hasText(one) || picturesIn(one).length);
  if (isBare && ofWhole.length && whole.some(hasText) && between.every(isRest))
    return { ...found, isNamed: true, isWithWords: false, pictures: [ofWhole] };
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
  const isCalled = (block: Block, mark: string) =>
    block.kind === "paragraph" && plainText(block.spans).trim() === mark;
  const isOld = (block: Block) => isCalled(block, OLD_PICTURE);
  const isGone = (block: Block) => isCalled(block, NO_PICTURE);
  const isShown = (block: Block) => block.kind === "picture" || isOld(block) || isGone(block);
  const hasMarks = blocks.some((block) => isOld(block) || isGone(block));
  const inTable = title ? null : figureInTable(neighbours.body, { after, before }, blocks);
  if (inTable) {
    const exchange: Exchange["exchange"] = (text, drawingOf) => {
      const fresh = childrenOf(text).find(isPicture);
      if (fresh) exchangePicture(inTable.picture, drawingOf(fresh), page.height);
      const gone = [...(fresh ? [OLD_PICTURE] : []), ...inTable.writeCaptions()];
      if (!gone.length)
        throw refusal("NOTHING_CHANGED", "These captions stand there already, with the same words.");
      return gone;
    };
    return { others: null, place: undefined, exchange };
  }
  if (!(after || before) || !blocks.some(isShown)) return null;
  const isAlone = !title && blocks.every(isShown);
  const isBare = isAlone && !blocks.some((one) => one.kind === "picture" && one.caption);
  const standing = standingAbove(neighbours, { isAlone, isBare });
  const { isNamed, next, place } = standing;
  // Pictures with one place alone say nothing of the text on its other side.
  const isWithWords = standing.isWithWords && !(isAlone && !(after && before));
  const places = standing.pictures.filter(({ length }) => length);
  const most = places.at(-1);
  if (!most) {
    if (isAlone && standing.isInsideTable) throw noPictureThere(after || before);
    if (standing.isBelowOther && blocks[0]?.kind === "picture" && !hasMarks)
      throw oldStays(`below "${after}"`);
    return null;
  }

  const isNew = (block: Block) =>
    block.kind === "picture" &&
    block.caption !== "" &&
    !(isNamed && (!captionIn(block.caption)?.[2] || (next && bare(block.caption) === bare(wordsOf(next)))));
  const start = blocks.findLastIndex((one) => !isShown(one) || isNew(one)) + 1;
  const [others, shown] = [blocks.slice(0, start), blocks.slice(start)];
  if (!shown.length) {
    const isCaptioned = (index: number): boolean => {
      const [block, following] = [blocks[index], blocks[index + 1]];
      if (!following || (block && isNew(block))) return true;
      if (isShown(following)) return isCaptioned(index + 1);
      return following.kind === "paragraph" && Boolean(captionIn(plainText(following.spans))?.[2]);
    };
    // A letter may have pictures above its old signature.
    const isInDoubt = isNamed
      ? blocks.some((one, index) => one.kind === "picture" && !isCaptioned(index))
      : !isWithWords;
    if (isInDoubt && !hasMarks) throw oldStays(before ? `above "${before}"` : `below "${after}"`);
    return null;
  }
  const first = blocks.findIndex((one) => !isOld(one));
  const areAllOld = shown.every(isOld) && !others.slice(first).some(isShown);
  // The upper one of two gets the caption that it lacked.
  if (first > 0 && areAllOld && first + shown.length === most.length)
    return {
      others: others.slice(first),
      place: nearest(most[first] as Element, ["p"]) ?? undefined,
      exchange(text) {
        remove(...childrenOf(text).filter(isOldPicture));
        return [];
      },
    };
  const old = places.find(({ length }) => length === shown.length) ?? most;
  const isAdded = !shown.some(isGone) && shown.filter(isOld).length === old.length;
  if (!isAdded && shown.length !== old.length) throw otherPictures(old.length, shown.length);
  if (!others.length && shown.every(isOld)) throw NOTHING_NEW;
  const figure = neighbours.unitOf(
    childrenOf(neighbours.body).find((one) => picturesIn(one).includes(old[0] as Element)),
  );
  if (shown.every(isGone) && figure.some(hasText) && figure.flatMap(picturesIn).length === shown.length)
    throw WORDS_STAY;
  const exchange: Exchange["exchange"] = (text, drawingOf) => {
    const paragraphs = childrenOf(text)
      .filter((one) => isPicture(one) || isOldPicture(one) || isNoPicture(one))
      .flatMap(parted)
      .slice(-shown.length);
    const left = [...old];
    const gone: string[] = [];
    let last: Element | null = null;
    for (const [index, paragraph] of paragraphs.entries()) {
      const block = shown[index];
      const picture = isPicture(paragraph) ? drawingOf(paragraph) : undefined;
      const words = block?.kind === "picture" && block.caption && beside(paragraph, "nextSibling");
      remove(paragraph, ...(words ? [words] : []));
      const former = isAdded && picture ? undefined : left.shift();
      if (former && !isOldPicture(paragraph)) gone.push(OLD_PICTURE);
      // In a cell, it would move what stands below.
      if (picture && former) exchangePicture(former, picture, neighbours.within ? 0 : page.height);
      else if (former && isNoPicture(paragraph)) gone.push(...takePictureOut(former));
      else if (former) last = nearest(former, ["p"]);
      else if (picture) {
        resize(picture, sizeLike(old[0] as Element, picture, page.height));
        last = addBeside(last, left[0] as Element, picture);
      }
    }
    return gone;
  };
  return { others: others.length || title || isWithWords ? others : null, place, exchange };
}

/** A line of pictures, as one for each. */
function parted(line: Element): Element[] {
  const drawings = elementsIn(line, "drawing");
  if (drawings.length < 2) return [line];
  const lines = drawings.map((_, place) => {
    const own = line.cloneNode(true) as Element;
    remove(...elementsIn(own, "drawing").filter((_, at) => at !== place));
    line.parentNode?.insertBefore(own, line);
    return own;
  });
  remove(line);
  return lines;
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
