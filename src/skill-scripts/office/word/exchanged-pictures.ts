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
import { areOneCaption, CAPTION, captionLineOf, wordsOf } from "./captions.ts";

const UNITS_PER_POINT = 12_700;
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
    `${old} pictures stand there, and the new text has ${fresh}. Write one for each, in their order, and "${OLD_PICTURE}" for one that stays. ` +
      "To put one in the place of several, name the lines around the whole figure, and write its caption too.",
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

function resize(drawing: Element, size: Size): void {
  const frames = elementsIn(drawing, "xfrm").flatMap((frame) => childOf(frame, "ext") ?? []);
  for (const one of [...elementsIn(drawing, "extent"), ...frames]) {
    one.setAttribute("cx", String(Math.round(size.width)));
    one.setAttribute("cy", String(Math.round(size.height)));
  }
}

/** As wide as the other, if that has a width. `room` is the height of the page, in points. */
function sizeLike(other: Element, picture: Element, room: number): Size {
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

/** A table is read by its columns, in which a picture stands above its words. */
function linesOf(block: Element): Element[] {
  if (block.localName !== "tbl") return [block];
  const named = (name: string, parent: Element) =>
    childrenOf(parent).filter(({ localName }) => localName === name);
  const rows = named("tr", block).map((row) => named("tc", row));
  const columns = Array.from({ length: Math.max(0, ...rows.map(({ length }) => length)) }, (_, column) =>
    rows.flatMap((row) => row[column] ?? []),
  );
  return columns.flat().flatMap((cell) => childrenOf(cell).flatMap(linesOf));
}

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

/**
 * For a text of pictures alone, whose captions stay: puts these in the places of the old ones that stand between the two
 * lines. Null for any other text or place.
 */
export function placeForPictures(
  body: Element,
  { after, before, title, blocks, page }: Manuscript,
  neighboursIn: (lines: readonly Element[]) => readonly [above: number, below: number],
): ((fresh: readonly Element[]) => string[]) | null {
  const isOld = (block: Manuscript["blocks"][number]) =>
    block.kind === "paragraph" && plainText(block.spans).trim() === OLD_PICTURE;
  const isOfPictures = blocks.some(({ kind }) => kind === "picture") && !title;
  if (!after || !before || !isOfPictures || !blocks.every((one) => one.kind === "picture" || isOld(one)))
    return null;
  const lines = childrenOf(body).flatMap(linesOf);
  const isThere = (phrase: string) => lines.some((line) => bare(textOf(line)).includes(bare(phrase)));
  if (![after, before].every(isThere)) return null;
  const [above, below] = neighboursIn(lines);
  const next = lines[below] as Element;
  const hasText = (line: Element) => textOf(line).trim() !== "";
  const isInTable = (line: Element) => line.parentNode !== body;
  const all = lines.slice(above + 1, below);
  // What stands in a table above other words belongs to those.
  const between = isInTable(next) ? all.slice(all.findLastIndex(hasText) + 1) : all;
  const [caption] = captionLineOf(next);
  const isOfOther = (line: Element) => !isInTable(line) && hasText(line) && !areOneCaption(line, next);
  const found = new Set(between.filter((line) => caption || !isFloating(line)).flatMap(picturesIn));
  const isNamed = caption || between.some(isInTable);
  const brings = (words: string) =>
    words && !(isNamed && (!CAPTION.exec(words)?.[2] || bare(words) === bare(wordsOf(next))));
  const isNew = (block: Manuscript["blocks"][number]) => block.kind === "picture" && brings(block.caption);
  if (!found.size || between.some(isOfOther) || blocks.some(isNew)) return null;

  const old = picturesIn(body).filter((one) => found.has(one));
  const staying = blocks.filter(isOld).length;
  const isAdded = staying === old.length;
  if (!isAdded && blocks.length !== old.length) throw otherPictures(old.length, blocks.length);
  return (fresh) => {
    const [pictures, inPlace] = [[...fresh], [...old]];
    let last: Element | null = null;
    for (const block of blocks) {
      const picture = isOld(block) ? undefined : pictures.shift();
      const next = isAdded && picture ? undefined : old.shift();
      if (picture && next) exchangePicture(next, picture, page.height);
      else if (next) last = nearest(next, ["p"]);
      else if (picture) {
        resize(picture, sizeLike(inPlace[0] as Element, picture, page.height));
        last = addBeside(last, old[0] as Element, picture);
      }
    }
    return isAdded ? [] : blocks.filter((one) => !isOld(one)).map(() => OLD_PICTURE);
  };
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
