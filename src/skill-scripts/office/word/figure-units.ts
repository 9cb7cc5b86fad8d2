/* What belongs together: a table or pictures, with their caption in one or two languages above or below. */
import type { Element } from "@xmldom/xmldom";
import { hasOtherThanText, nearest } from "../templates/paragraphs.ts";
import {
  CAPTION,
  captionLineOf,
  captionWordsOf,
  isPicture,
  isSequence,
  otherLanguageOf,
  picturesAndLinesOver,
  secondLineOf,
} from "./captions.ts";
import { fieldsIn } from "./fields.ts";
import { hasText, textOf } from "./pictures.ts";

/** "Invoice 12" above the rows of an old invoice is no caption: it is neither counted by Word nor one of several. */
export function captionsIn(blocks: readonly Element[]): Set<Element> {
  const counted = blocks.flatMap(fieldsIn).filter(isSequence);
  const paragraphs = new Set(counted.map(({ mark }) => nearest(mark, ["p"])));
  const lines = blocks.flatMap(captionLineOf);
  const isOneOfSeveral = (label: string) => lines.filter((one) => one.label === label).length > 1;
  const found = new Set(
    lines.flatMap(({ paragraph, label }) =>
      paragraphs.has(paragraph) || isOneOfSeveral(label) ? paragraph : [],
    ),
  );
  return new Set([...found].flatMap((caption) => [caption, otherLanguageOf(caption) ?? caption]));
}

const isThing = (block: Element | undefined) =>
  block !== undefined && (block.localName === "tbl" || isPicture(block));

/** What stands below a caption, which may go on in another language. */
const blockBelow = (blocks: readonly Element[], index: number) =>
  blocks[index + (secondLineOf(blocks[index] as Element) ? 2 : 1)];

/**
 * Where the document has the captions with such a word: above what they name (more than 0) or below it (less). Those tell
 * it that stand beside one thing alone.
 */
function sidesOf(blocks: readonly Element[], captions: ReadonlySet<Element>) {
  const labelOf = (caption: Element) => CAPTION.exec(textOf(caption))?.[1] ?? "";
  const sides = new Map<string, number>();
  for (const [index, block] of blocks.entries()) {
    const above = blocks[index - 1];
    if (!captions.has(block) || (above && otherLanguageOf(block) === above)) continue;
    if (picturesAndLinesOver(block).length) continue;
    const side = Number(isThing(blockBelow(blocks, index))) - Number(isThing(above));
    sides.set(labelOf(block), (sides.get(labelOf(block)) ?? 0) + side);
  }
  return (caption: Element) => sides.get(labelOf(caption)) ?? 0;
}

export interface Unit {
  readonly places: number[];
  isCaptioned: boolean;
}

/**
 * The places of each table and of pictures below each other with their caption, which may stand above or below, and the
 * lines between them.
 */
export function unitsOf(blocks: readonly Element[]): Unit[] {
  const captions = captionsIn(blocks);
  const sideOf = sidesOf(blocks, captions);
  const units: (Unit & { isOpen: boolean })[] = [];
  for (const [index, block] of blocks.entries()) {
    const [first] = picturesAndLinesOver(block);
    const start = first ? blocks.indexOf(first) : -1;
    const above = start < 0 ? [] : units.filter(({ places }) => (places.at(-1) ?? 0) >= start);
    if (start >= 0 && above.every(({ places }) => (places[0] ?? 0) >= start)) {
      units.splice(units.length - above.length);
      const places = [...blocks.keys()].slice(start, index + 1);
      units.push({ places, isCaptioned: true, isOpen: false });
      for (const line of [block, otherLanguageOf(block) ?? block]) captions.add(line);
      continue;
    }
    const unit = units.at(-1);
    const isNext = unit?.places.at(-1) === index - 1;
    const isCaption = captions.has(block);
    const last = unit?.places.at(-1) ?? index;
    const isBelowOther =
      !unit?.isCaptioned &&
      [blocks[last] ?? null, block].every(isPicture) &&
      !blocks.slice(last + 1, index).some((one) => hasText(one) || hasOtherThanText(one));
    if (unit && (isCaption ? isNext && otherLanguageOf(block) === blocks[last] : isBelowOther)) {
      unit.places.push(index);
      continue;
    }
    const isOfNext = () =>
      isThing(blockBelow(blocks, index)) && (sideOf(block) || (unit?.isCaptioned ? 1 : -1)) > 0;
    const belongsAbove = isCaption ? !unit?.isOpen && !isOfNext() : isThing(block) && unit?.isOpen;
    if (unit && isNext && belongsAbove) {
      unit.places.push(index);
      [unit.isCaptioned, unit.isOpen] = [true, false];
    } else if (isCaption || isThing(block))
      units.push({ places: [index], isCaptioned: isCaption, isOpen: isCaption });
  }
  return partDoubtful(blocks, units);
}

/**
 * Each caption may seem to stand above its picture where a long text parts it from its own, which stands above that. Then the
 * first picture is left without a caption and the last caption without a picture, and nobody can tell what belongs together.
 */
function partDoubtful(blocks: readonly Element[], units: readonly Unit[]): Unit[] {
  const blockAt = (place = -1) => blocks[place] ?? null;
  const labelOf = ({ places: [first] }: Unit) => captionWordsOf(blockAt(first) as Element)?.label;
  const seemsAbove = ({ places: [first, ...others] }: Unit) =>
    !isPicture(blockAt(first)) && others.length > 0 && isPicture(blockAt(others.at(-1)));
  const above = units.filter(seemsAbove);
  const [lone] = units.filter(({ isCaptioned, places }) => !isCaptioned && isPicture(blockAt(places[0])));
  const labels = new Set(above.map(labelOf));
  if (!above.length || !lone) return [...units];
  const inUnits = new Set(units.flatMap(({ places }) => (places.length > 1 ? places : [])));
  const left = new Set(
    blocks.flatMap((block, place) => {
      const words = inUnits.has(place) ? null : captionWordsOf(block);
      return words?.number && labels.has(words.label) ? words.label : [];
    }),
  );
  return units.flatMap((unit) => {
    if (!seemsAbove(unit) || !left.has(labelOf(unit) ?? "")) return unit;
    const isShown = (place: number) => isPicture(blockAt(place));
    return [
      { places: unit.places.filter((place) => !isShown(place)), isCaptioned: true },
      { places: unit.places.filter(isShown), isCaptioned: false },
    ];
  });
}

export const figuresIn = (blocks: readonly Element[]): Element[][] =>
  unitsOf(blocks).map(({ places }) => places.flatMap((place) => blocks[place] ?? []));

export const unitFinder =
  (blocks: readonly Element[], units = unitsOf(blocks)) =>
  (block: Element | undefined): Element[] => {
    const place = block ? blocks.indexOf(block) : -1;
    const { places = [] } = units.find((one) => one.places.includes(place)) ?? {};
    return places.flatMap((index) => blocks[index] ?? []);
  };
