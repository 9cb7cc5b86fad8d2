/* What belongs together: a table or pictures, with their caption in one or two languages above or below. */
import type { Element } from "@xmldom/xmldom";
import { hasOtherThanText, nearest, textOfParagraph } from "../templates/paragraphs.ts";
import {
  CAPTION,
  captionIn,
  captionLineOf,
  captionWordsOf,
  holdsItsPicture,
  isEmptyLine,
  isPicture,
  isSequence,
  linesBelowPictures,
  otherLanguageOf,
  SENTENCE_END,
  secondLineOf,
} from "./captions.ts";
import { fieldsIn } from "./fields.ts";
import { hasText } from "./pictures.ts";

/** Whoever names a line together with its picture or table says that it is their caption. */
export const namedCaptions = new WeakSet<Element>();

/**
 * "Invoice 12" above the rows of an old invoice is no caption: it is neither counted by Word nor one of several, and nobody has
 * named it so.
 */
export function captionsIn(blocks: readonly Element[]): Set<Element> {
  const counted = blocks.flatMap(fieldsIn).filter(isSequence);
  const paragraphs = new Set(counted.map(({ mark }) => nearest(mark, ["p"])));
  const lines = blocks.flatMap(captionLineOf);
  const isOneOfSeveral = (label: string) => lines.filter((one) => one.label === label).length > 1;
  const found = new Set(
    lines.flatMap(({ paragraph, label }) =>
      paragraphs.has(paragraph) || namedCaptions.has(paragraph) || isOneOfSeveral(label) ? paragraph : [],
    ),
  );
  return new Set([...found].flatMap((caption) => [caption, otherLanguageOf(caption) ?? caption]));
}

/** Pictures below each other, or one table. */
type Thing = readonly number[];

/** What stands above or below a caption and may belong to it, with the lines between. */
interface Link {
  readonly things: readonly Thing[];
  readonly places: readonly number[];
}

interface Caption {
  readonly lines: readonly number[];
  readonly label: string;
  readonly links: readonly [above: Link | null, below: Link | null];
  /** The nearest pictures, whatever text is between. */
  readonly far: readonly [above: Thing | null, below: Thing | null];
}

export interface Unit {
  readonly places: readonly number[];
  readonly isCaptioned: boolean;
}

const isThing = (block: Element | undefined) =>
  block !== undefined && (block.localName === "tbl" || isPicture(block));

function thingsIn(blocks: readonly Element[]): Thing[] {
  const things: number[][] = [];
  let last = -1;
  for (const [place, block] of blocks.entries()) {
    if (isPicture(block) && isPicture(blocks[last] ?? null)) things.at(-1)?.push(place);
    else if (isThing(block)) things.push([place]);
    if (isThing(block) || hasText(block) || hasOtherThanText(block)) last = place;
  }
  return things;
}

/** With those that stand beside nothing, as their picture may be the one that another seems to have. */
function linksIn(blocks: readonly Element[], captions: ReadonlySet<Element>, things: readonly Thing[]) {
  const places = new Map(blocks.map((block, place) => [block, place]));
  const thingAt = new Map(things.flatMap((thing) => thing.map((place) => [place, thing] as const)));
  const words = blocks.map((block) => (isThing(block) ? null : captionWordsOf(block)));
  const labels = new Set(
    blocks.flatMap((block, place) => (captions.has(block) && words[place]?.label) || []),
  );
  const isNumbered = (place: number) => Boolean(words[place]?.number);
  const farFrom = (start: number, step: number) => {
    let place = start + step;
    while (place in blocks && !isThing(blocks[place]) && !isNumbered(place)) place += step;
    const thing = thingAt.get(place);
    return thing && isPicture(blocks[place] ?? null) ? thing : null;
  };
  // Of several pictures, one may be a table that was pasted as such, with the only caption of its kind above it.
  const mayBeOfTwo = (thing: Thing) =>
    thing.length > 1 &&
    [(thing[0] ?? 0) - 1, (thing.at(-1) ?? 0) + 1].some((place) => {
      const text = blocks[place]?.localName === "p" ? textOfParagraph(blocks[place]) : "";
      const label = captionIn(text)?.[2] && !SENTENCE_END.test(text) && CAPTION.exec(text)?.[1];
      return label && !labels.has(label);
    });
  const found: Caption[] = [];
  for (const [place, block] of blocks.entries()) {
    const { label = "" } = words[place] ?? {};
    if (!(captions.has(block) || (isNumbered(place) && labels.has(label)))) continue;
    if (found.at(-1)?.lines.includes(place)) continue;
    const last = place + Number(secondLineOf(block) !== null);
    const isInList = [place - 1, last + 1].some((one) => isNumbered(one) && words[one]?.label === label);
    if (isInList && !captions.has(block)) continue;
    const beside = (one: number): Link | null => {
      const thing = thingAt.get(one);
      return thing && !mayBeOfTwo(thing) ? { things: [thing], places: thing } : null;
    };
    const behindEmpty = (start: number, step: number): Link | null => {
      const empty: number[] = [];
      for (let one = start; isEmptyLine(blocks[one] ?? null); one += step) empty.push(one);
      const link = empty.length ? beside(start + step * empty.length) : null;
      return link && { ...link, places: [...link.places, ...empty] };
    };
    const over = linesBelowPictures(block).flatMap((one) => places.get(one) ?? []);
    const overLines: Link | null = over.length
      ? {
          things: [...new Set(over.flatMap((one) => [thingAt.get(one) ?? []]))].filter((one) => one.length),
          places: over,
        }
      : null;
    const links: Caption["links"] = [beside(place - 1) ?? overLines, beside(last + 1)];
    found.push({
      lines: last > place ? [place, last] : [place],
      label: isNumbered(place) ? label : `${label}:`,
      links: holdsItsPicture(block)
        ? [null, null]
        : links.some(Boolean)
          ? links
          : [behindEmpty(place - 1, -1), behindEmpty(last + 1, 1)],
      far: [farFrom(place, -1), farFrom(last, 1)],
    });
  }
  return found;
}

type Layout = ReadonlyMap<Caption, Link>;

/** Each way to place the captions, all with one word on the same side. No thing has two. */
function layoutsOf(captions: readonly Caption[], taken: ReadonlySet<Thing>): Layout[] {
  const labels = [...new Set(captions.map(({ label }) => label))];
  return Array.from({ length: 2 ** labels.length }, (_, sides) => {
    const links = captions.flatMap((caption) => {
      const link = caption.links[(sides >> labels.indexOf(caption.label)) % 2 ? 1 : 0];
      return link ? [[caption, link] as const] : [];
    });
    const owners = new Map<Thing, number>();
    for (const thing of links.flatMap(([, { things }]) => things))
      owners.set(thing, (owners.get(thing) ?? 0) + 1);
    const isFree = (thing: Thing) => owners.get(thing) === 1 && !taken.has(thing);
    return new Map(links.filter(([, { things }]) => things.every(isFree)));
  });
}

/**
 * What each caption belongs to, where only one way gives the most of them their things. Where pictures follow each other
 * without text between, both sides may fit, and nobody can tell.
 */
function placed(captions: readonly Caption[], taken: ReadonlySet<Thing>): Layout {
  const layouts = layoutsOf(captions, taken);
  const most = Math.max(...layouts.map(({ size }) => size));
  const best = layouts.filter(({ size }) => size === most);
  const owners = new Map<Thing, Set<Caption>>();
  for (const [caption, { things }] of best.flatMap((layout) => [...layout]))
    for (const thing of things) owners.set(thing, (owners.get(thing) ?? new Set()).add(caption));
  // One that stands right beside them and would have nothing may be their own.
  const isOfOneLeft = (things: readonly Thing[]) =>
    captions.some(
      (one) =>
        !best.some((layout) => layout.has(one)) &&
        one.links.some((link) => link?.things.some((thing) => things.includes(thing))),
    );
  // A long text may part each from its own picture, and then the next one's stands right beside it.
  const isOfAnother = ({ label, far }: Caption, { things }: Link) => {
    const own = captions.filter((one) => one.label === label);
    const near = Math.max(...best.map((layout) => own.filter((one) => layout.has(one)).length));
    return far.some((thing, side) => {
      const all = new Set(own.flatMap((one) => one.far[side] ?? []));
      return all.size > near && !(thing && things.includes(thing));
    });
  };
  return new Map(
    captions.flatMap((caption) => {
      const [link, another] = new Set(best.flatMap((layout) => layout.get(caption) ?? []));
      const isCertain =
        link?.things.every((thing) => owners.get(thing)?.size === 1) && !isOfOneLeft(link.things);
      return link && !another && isCertain && !isOfAnother(caption, link) ? [[caption, link] as const] : [];
    }),
  );
}

/** More words than these are tried one by one, as each doubles the ways. */
const MOST_TOGETHER = 8;

/**
 * The places of each table and of pictures below each other with their caption, which may stand above or below, and the
 * lines between them. Where it is not certain what a caption belongs to, both are left alone.
 */
export function unitsOf(blocks: readonly Element[]): Unit[] {
  const [own, things] = [captionsIn(blocks), thingsIn(blocks)];
  const captions = linksIn(blocks, own, things);
  const labels = [...new Set(captions.map(({ label }) => label))];
  const numbered = labels.filter((label) => !label.endsWith(":"));
  const together = numbered.slice(0, MOST_TOGETHER);
  const [layout, taken] = [new Map<Caption, Link>(), new Set<Thing>()];
  for (const some of [
    together,
    ...[...numbered, ...labels].filter((one) => !together.includes(one)).map((one) => [one]),
  ]) {
    const ofLabels = captions.filter(({ label }) => some.includes(label));
    for (const [caption, link] of placed(ofLabels, taken)) layout.set(caption, link);
    for (const caption of ofLabels)
      for (const link of layout.has(caption) ? [layout.get(caption)] : caption.links)
        for (const thing of link?.things ?? []) taken.add(thing);
  }
  const units = [...layout].map(([{ lines }, { places }]) =>
    [...places, ...lines].sort((one, other) => one - other),
  );
  const inUnits = new Set(units.flat());
  const isLeft = (places: readonly number[]) => !places.some((place) => inUnits.has(place));
  const alone = captions.flatMap(({ lines }) =>
    isLeft(lines) && lines.some((place) => own.has(blocks[place] as Element)) ? [lines] : [],
  );
  return [
    ...[...units, ...alone].map((places) => ({ places, isCaptioned: true })),
    ...things.filter(isLeft).map((places) => ({ places, isCaptioned: false })),
  ].sort((one, other) => (one.places[0] ?? 0) - (other.places[0] ?? 0));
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
