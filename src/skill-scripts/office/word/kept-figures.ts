/*
 * A figure of the old text that the new one has again stays: references lead to its caption, which gets the new words, and its
 * drawing the new picture.
 */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest, piecesOf, textOfParagraph } from "../templates/paragraphs.ts";
import {
  beside,
  CAPTION,
  type CaptionLine,
  captionLineOf,
  isOldPicture,
  isPicture,
  isThing,
  OLD_PICTURE,
  typedLabels,
  wordsOf,
} from "./captions.ts";
import { MAIN } from "./clause-numbers.ts";
import { exchangePicture, otherPictures, resize, sizeLike } from "./exchanged-pictures.ts";
import { type Model, modelsIn, takeLabelOut, wear } from "./new-captions.ts";
import { picturesIn } from "./pictures.ts";
import { plainNumber } from "./typed-numbers.ts";

const bare = (text = "") => text.replace(/\s/g, "").toLowerCase();
const numberIn = (text: string) => plainNumber(CAPTION.exec(text)?.[2] ?? "");
const withoutLabel = (text: string) => text.replace(CAPTION, "");

/** They were about the old text. */
const REMARKS = ["commentRangeStart", "commentRangeEnd", "commentReference", "del", "moveFrom"];

interface Kept {
  /** What stands in the places of new blocks. */
  readonly blocks: ReadonlyMap<Element, readonly Element[]>;
  /** What is gone of an old block that stays. */
  readonly gone: ReadonlyMap<Element, string>;
  /** The ends of sections of the old text that such a block left in its place. */
  readonly ends: ReadonlyMap<Element, Element>;
}

/** `unitOf` tells what an old caption belongs to. */
export async function keepFigures(
  file: OfficePackage,
  { copies, replaced, room }: Record<"copies" | "replaced", readonly Element[]> & { room: number },
  isHeading: (copy: Element) => boolean,
  unitOf: (block: Element) => readonly Element[],
): Promise<Kept> {
  const models = modelsIn(await file.part(MAIN), new Set(copies));
  // One that shares its paragraph with the picture, or floats in a box, goes or stays with that.
  const isApart = (caption: Element) => !picturesIn(caption).length && !nearest(caption, ["txbxContent"]);
  const old = models.filter(
    ({ paragraph }) =>
      isApart(paragraph) &&
      replaced.some((block) => block === paragraph || elementsIn(block, "p").includes(paragraph)),
  );
  const [blocks, gone] = [new Map<Element, Element[]>(), new Map<Element, string>()];
  const ends = new Map<Element, Element>();
  if (!old.length) return { blocks, gone, ends };
  const lines = copies.filter((one) => !isHeading(one)).flatMap(captionLineOf);
  const captions = lines.map(({ paragraph }) => paragraph);
  const isExchange = copies.every(
    (one) => isThing(one) || isOldPicture(one) || captions.includes(one) || !one.textContent?.trim(),
  );
  const pairs = new Map<CaptionLine, Model>();
  // One with the same words may have another number now, if Word counts it.
  const haveSameWords = (line: string, other: string, isCounted: boolean) =>
    isCounted && bare(withoutLabel(line)) === bare(withoutLabel(other));
  const haveSameNumber = (line: string, other: string) => numberIn(line) === numberIn(other);
  for (const areSame of [haveSameWords, haveSameNumber])
    for (const line of lines.filter((one) => !pairs.has(one))) {
      const taken = new Set([...pairs.values()].map(({ paragraph }) => paragraph));
      const same = old.find(
        ({ paragraph, label, field }) =>
          bare(label) === bare(line.label) &&
          !taken.has(paragraph) &&
          areSame(wordsOf(line.paragraph), wordsOf(paragraph), field !== null),
      );
      if (same) pairs.set(line, same);
    }
  for (const [line, { paragraph }] of pairs) {
    const drawn = picturesAbove(line.paragraph);
    const things = unitOf(paragraph).filter((one) => picturesIn(one).length);
    const pictures = things.flatMap(picturesIn);
    // Words between them and their caption set them apart from it.
    if (!pictures.length) continue;
    const isOneForOne = drawn.length === pictures.length;
    // In a new text, notes over an old picture may say nothing of the new one.
    if (!isExchange && !drawn.some(isOldPicture)) {
      if (isOneForOne)
        for (const [index, picture] of drawn.flatMap(picturesIn).entries())
          resize(picture, sizeLike(pictures[index] as Element, picture, room));
      continue;
    }
    if (!isOneForOne && drawn.some(isOldPicture)) throw otherPictures(pictures.length, drawn.length);
    const [first] = drawn;
    if (!first || (!isOneForOne && things.some(({ localName }) => localName === "tbl"))) continue;
    const exchanged = drawn.slice(0, pictures.length);
    const owners = things.flatMap((one) => picturesIn(one).map(() => one));
    const changed = new Set(owners.slice(drawn.length));
    for (const [index, one] of exchanged.entries())
      for (const picture of picturesIn(one)) {
        exchangePicture(pictures[index] as Element, picture, room);
        changed.add(owners[index] as Element);
      }
    remove(...pictures.slice(drawn.length).map((one) => nearest(one, ["r"]) ?? one));
    const staying = things.filter((one) => picturesIn(one).length);
    for (const one of staying) {
      if (!isExchange) takeBreaks(one, first, ends);
      first.parentNode?.insertBefore(one, first);
      gone.set(one, changed.has(one) ? OLD_PICTURE : "");
    }
    for (const one of exchanged) blocks.set(one, one === first ? staying : []);
    remove(...exchanged);
  }
  for (const [line, model] of pairs) {
    const { paragraph } = model;
    const before = textOfParagraph(paragraph);
    const copy = line.paragraph;
    if (!isExchange) {
      remove(...REMARKS.flatMap((name) => elementsIn(paragraph, name)));
      takeBreaks(paragraph, copy, ends);
    }
    takeWords(line, model);
    copy.parentNode?.replaceChild(paragraph, copy);
    blocks.set(copy, [paragraph]);
    gone.set(paragraph, textOfParagraph(paragraph) === before ? "" : before);
  }
  return { blocks, gone, ends };
}

/** The old block begins a page where the new one does, and what section ended with it ends without it. */
function takeBreaks(old: Element, fresh: Element, ends: Map<Element, Element>): void {
  remove(...elementsIn(old, "pageBreakBefore"));
  if (old.localName !== "p") return;
  const settings = childOf(old, "pPr") ?? elementLike(old, "pPr");
  if (!settings.parentNode) old.insertBefore(settings, old.firstChild);
  // Word wants them in their order.
  const next = childrenOf(settings).find(
    ({ localName }) => !["pStyle", "keepNext", "keepLines"].includes(localName ?? ""),
  );
  for (const mark of elementsIn(fresh, "pageBreakBefore")) settings.insertBefore(mark, next ?? null);
  const section = childOf(settings, "sectPr");
  if (!section) return;
  const end = elementLike(old, "p");
  end.appendChild(elementLike(old, "pPr")).appendChild(section);
  old.parentNode?.insertBefore(end, old.nextSibling);
  ends.set(old, end);
}

/** Those of the new figure whose first caption this is. */
function picturesAbove(caption: Element): Element[] {
  const above = beside(caption, "previousSibling");
  return above && (isPicture(above) || isOldPicture(above)) ? [...picturesAbove(above), above] : [];
}

/** Its label, with the field that counts and the marks of its places, stays. */
function takeWords(line: CaptionLine, model: Model): void {
  const { paragraph } = model;
  const text = textOfParagraph(paragraph);
  takeLabelOut(line);
  const label = typedLabels.get(line.paragraph);
  if (label) typedLabels.set(paragraph, label);
  // "Figure 2" alone names it.
  if (["", withoutLabel(text)].includes(textOfParagraph(line.paragraph))) return;
  wear(line.paragraph, model);
  const words = childrenOf(line.paragraph).filter(({ localName }) => localName !== "pPr");
  const length = CAPTION.exec(text)?.[0].length ?? 0;
  let [offset, last] = [0, null as Element | null];
  for (const piece of piecesOf(paragraph)) {
    const own = piece.textContent ?? "";
    const kept = own.slice(0, Math.max(0, length - offset));
    offset += own.length;
    if (kept === own) continue;
    piece.textContent = kept;
    piece.setAttribute("xml:space", "preserve");
    last ??= nearest(piece, ["r"]);
  }
  const [first] = piecesOf(line.paragraph);
  if (!last && first) first.textContent = ` ${first.textContent}`;
  const runs = elementsIn(paragraph, "r");
  const behind = last ? runs.slice(runs.indexOf(last) + 1) : [];
  remove(
    ...behind
      .filter((run) => !elementsIn(run, "commentReference").length)
      .map((run) => nearest(run, ["oMath", "fldSimple"]) ?? run),
  );
  const [parent, next] = [last?.parentNode ?? paragraph, last?.nextSibling ?? null];
  for (const one of words) parent.insertBefore(one, next);
}
