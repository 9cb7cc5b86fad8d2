/* Where it is not certain which picture or table belongs to a caption, each is named by its own number, and shown with its size. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, remove } from "../office-package.ts";
import { beside, isPicture } from "../word/captions.ts";
import { GONE } from "../word/clause-numbers.ts";
import { sizeOf } from "../word/exchanged-pictures.ts";
import {
  bare,
  framesIn,
  hasText,
  linesIn,
  linesInBoxes,
  linesNaming,
  picturesIn,
  picturesOver,
  takePictureOut,
  textOf,
} from "../word/pictures.ts";
import { labelsOf } from "../word/pictures-beside-text.ts";
import { removeEmptied } from "./clauses.ts";
import { blocksBeside, lineCounter, lineOfSeveral } from "./lines-beside.ts";
import { moveBlock, placedByNumber, strikeBlock } from "./moved-blocks.ts";
import { childrenOf, nearest, textOfParagraph } from "./paragraphs.ts";
import { markRemoved, type Tracking } from "./tracked-changes.ts";

const NAME = /\[(?:Picture|Text box|Table) \d+\]/g;
const LINE_WITH_NAME = /^[^\S\n]*\[(?:Picture|Text box|Table) \d+\][^\S\n]*$/gm;
const LINE_WITHOUT_NUMBER = /^[^\S\n]*\[(Picture|Table)(?:: [^\n]*)?\][^\S\n]*$/gm;
/** A text may say where a table is to stand in print. */
const TEXT_IN_BRACKETS = /^\s*\[[^\]\n]*\]\s*$/;
const PER_CENTIMETRE = 360_000;

export const isNumbered = (line: string): boolean => line.search(NAME) >= 0;

/** "[Picture 3]", "[Text box 1]" and "[Table 2]", in the order of the text. */
export function namesIn(bodies: readonly Element[]): Map<string, Element> {
  const isLeft = (one: Element) => !nearest(one, GONE);
  const pictures = bodies.flatMap(picturesIn).filter(isLeft);
  const boxes = bodies
    .flatMap(framesIn)
    .filter((one) => isLeft(one) && !pictures.includes(one) && linesInBoxes(one).length);
  const tables = bodies.flatMap(childrenOf).filter(({ localName }) => localName === "tbl");
  return new Map([
    ...pictures.map((one, index) => [`[Picture ${index + 1}]`, one] as const),
    ...boxes.map((one, index) => [`[Text box ${index + 1}]`, one] as const),
    ...tables.map((one, index) => [`[Table ${index + 1}]`, one] as const),
  ]);
}

export interface InQuestion {
  readonly name: string;
  readonly size?: string;
  /** The words above and below it. */
  readonly after: string;
  readonly before: string;
}

/** Among the `lines` of a text. */
function placeAmong(lines: readonly Element[], one: Element): number {
  const paragraph = one.localName === "tbl" ? linesIn(one)[0] : nearest(one, ["p"]);
  return paragraph ? lines.indexOf(paragraph) : -1;
}

/** With the words above it and below, or with those that name it. */
function shownToAsk(name: string, one: Element, lines: readonly Element[], named?: Element): InQuestion {
  const place = placeAmong(lines, one);
  const last = one.localName === "tbl" ? place + linesIn(one).length - 1 : place;
  const next = named ?? lines.slice(last + 1).find(hasText);
  const { width, height } = sizeOf(one);
  const [wide, high] = [width, height].map((side) => (side / PER_CENTIMETRE).toFixed(1));
  // The words beside it come before it.
  const previous = lines.slice(0, one.localName === "tbl" ? place : place + 1).findLast(hasText);
  return {
    name,
    ...(width > 0 && { size: `${wide} × ${high} cm` }),
    after: previous ? textOf(previous) : "",
    before: next ? textOf(next) : "",
  };
}

export const picturesToAsk = (bodies: readonly Element[], some: readonly Element[]): InQuestion[] =>
  [...namesIn(bodies)].flatMap(([name, one]) =>
    some.includes(one) ? shownToAsk(name, one, bodies.flatMap(linesIn)) : [],
  );

/** What may belong to the caption: all in the table that it stands in, or else what is nearest on each side. */
export function thingsAround(caption: Element, body: Element): InQuestion[] {
  const names = new Map([...namesIn([body])].map(([name, one]) => [one, name]));
  const lines = linesIn(body);
  const table = childrenOf(body).find((one) => one.localName === "tbl" && linesIn(one).includes(caption));
  const placeOf = (one: Element) => placeAmong(lines, one);
  const own = lines.indexOf(caption);
  const isWithin = (one: Element) => table !== undefined && nearest(one, ["tbl"]) === table;
  const all = [...names.keys()].filter((one) => one.localName !== "tbl" || !picturesIn(one).length);
  const [above, below] = [
    all.filter((one) => placeOf(one) <= own),
    all.filter((one) => placeOf(one) > own),
  ].map((some) => some.sort((one, other) => placeOf(one) - placeOf(other)));
  const isBeside = (one: Element, other: Element | undefined) =>
    other !== undefined &&
    !lines
      .slice(Math.min(placeOf(one), placeOf(other)) + 1, Math.max(placeOf(one), placeOf(other)))
      .some(hasText);
  const near = [
    ...(above ?? []).filter((one) => isBeside(one, above?.at(-1))),
    ...(below ?? []).filter((one) => isBeside(one, below?.[0])),
  ];
  const within = all.filter(isWithin);
  return (within.length ? within : near).map((one) => {
    const named =
      table && linesIn(table).find((line) => hasText(line) && picturesOver(line, table)[0]?.includes(one));
    return shownToAsk(names.get(one) ?? "", one, lines, named || undefined);
  });
}

interface StruckByName {
  readonly changes: Record<string, string>;
  readonly struck: string[];
  /** What stands for itself as a line of a wording, and comes there once that is written: see `putNamed`. */
  readonly moving: ReadonlyMap<string, Element>;
  /** A phrase with a number that nothing has. */
  readonly missing?: string;
  /** A line that stands in several places, and nobody can tell which one is meant. */
  readonly unclear?: string;
}

/**
 * Takes out what the phrases name so, and leaves the lines beside it as phrases of their own. One that stands elsewhere too goes
 * there alone.
 */
export function strikeNamed(
  bodies: readonly Element[],
  given: Readonly<Record<string, string>>,
  tracking: Tracking | null,
): StruckByName {
  const names = namesIn(bodies);
  const [changes, struck, moving]: [Record<string, string>, string[], Map<string, Element>] = [
    {},
    [],
    new Map(),
  ];
  const isNamed = ([phrase]: [string, string]) => phrase.search(NAME) >= 0;
  const named = Object.entries(given).filter(isNamed);
  const wordings = withNumbers(given, named);
  const going = new Set(named.flatMap(([phrase]) => phrase.match(NAME) ?? []));
  const missing = named.find(
    ([phrase, wording]) => wording || (phrase.match(NAME) ?? []).some((name) => !names.has(name)),
  );
  if (missing) return { changes, struck, moving, missing: missing[0] };
  for (const [phrase, wording] of Object.entries(wordings))
    for (const line of TEXT_IN_BRACKETS.test(phrase) ? [] : (wording.match(LINE_WITH_NAME) ?? [])) {
      const [name, thing] = [line.trim(), names.get(line.trim())];
      const block = thing && blockOf(thing, bodies);
      const isAlone = block === thing || (block && isPicture(block) && picturesIn(block).length === 1);
      if (!block || !isAlone || !going.has(name) || moving.has(name))
        return { changes, struck, moving, missing: wording };
      moving.set(name, block);
      placedByNumber.add(block);
    }
  if (!named.length) return { changes: { ...given }, struck, moving };
  const timesOf = lineCounter(bodies);
  const isRepeated = (line: string) => timesOf(line) > 1;
  const things = named.map(([phrase]) => (phrase.match(NAME) ?? []).flatMap((name) => names.get(name) ?? []));
  const blocks = things.map((some) => some.map((one) => blockOf(one, bodies)));
  const others = Object.fromEntries(Object.entries(given).filter((one) => !isNamed(one)));
  const unclear = lineOfSeveral(others, blocks, timesOf);
  if (unclear !== undefined) return { changes, struck, moving, unclear };
  const beside = new Map(
    named.map(([phrase], index) => [phrase, linesBeside(phrase, blocks[index] ?? [], isRepeated)]),
  );
  const gone = new Set<string>();
  const staying = new Set(moving.values());
  for (const thing of new Set(things.flat().filter((one) => !staying.has(blockOf(one, bodies)))))
    for (const line of strikeThing(thing, tracking)) gone.add(bare(line));
  for (const [phrase, wording] of Object.entries(wordings)) {
    const own = beside.get(phrase);
    const lines = own ? phrase.replace(NAME, "").split("\n") : [phrase];
    const left = lines.filter((line) => line.trim() && !(!wording && gone.has(bare(line))));
    if (own || !left.length) struck.push(phrase);
    for (const line of left)
      if (!own || !isRepeated(line)) changes[own ? line.trim() : line] = wording;
      else if (!own.has(bare(line))) return { changes, struck, moving, unclear: line.trim() };
    for (const line of own?.values() ?? []) if (hasText(line)) removeEmptied(line, false, tracking);
  }
  return { changes, struck, moving };
}

/** Whoever takes out "[Table 2]\nTable 2. Codes" and writes "[Table]" with that caption elsewhere means the same one. */
function withNumbers(
  given: Readonly<Record<string, string>>,
  named: readonly (readonly [phrase: string, wording: string])[],
): Record<string, string> {
  const entries = Object.entries(given).map(([phrase, wording]) => {
    const lines = new Set(wording.split("\n").map(bare).filter(Boolean));
    const isHere = (line: string) => line.search(NAME) < 0 && lines.has(bare(line));
    const names = named.flatMap(([one]) => (one.split("\n").some(isHere) ? (one.match(NAME) ?? []) : []));
    const numbered = wording.replace(LINE_WITHOUT_NUMBER, (line, kind: string) => {
      const place = names.findIndex((name) => name.startsWith(`[${kind} `));
      return place < 0 ? line : (names.splice(place, 1)[0] ?? line);
    });
    return [phrase, numbered];
  });
  return Object.fromEntries(entries);
}

/** Puts each in the place of the paragraph that stands for it. Answers the name of one that has none. */
export function putNamed(
  moving: ReadonlyMap<string, Element>,
  paragraphs: readonly Element[],
  tracking: Tracking | null,
): string | undefined {
  for (const [name, block] of moving) {
    const place = paragraphs.find((one) => one.nodeName === "w:p" && textOfParagraph(one).trim() === name);
    if (!place || nearest(place, ["tbl"])) return name;
    moveBlock(block, { parent: place.parentNode, next: place }, tracking);
    // Two tables would grow together, and each text ends with a paragraph.
    const isNeeded = block.localName === "tbl" && beside(place, "nextSibling")?.localName !== "p";
    // Words that the name has taken the place of wait there, struck out.
    if (tracking && elementsIn(place, "delText").length) removeEmptied(place, false, tracking);
    else if (isNeeded || elementsIn(place, "sectPr").length) remove(...elementsIn(place, "r"));
    else remove(place);
  }
  return undefined;
}

export function blockOf(thing: Element, bodies: readonly Element[]): Element {
  let block = thing;
  while (block.parentNode && !bodies.includes(block.parentNode as Element))
    block = block.parentNode as Element;
  return block;
}

/** The lines that others say as well, by their words: within the table of a picture, or on the side where the phrase has them. */
function linesBeside(
  phrase: string,
  blocks: readonly Element[],
  isRepeated: (line: string) => boolean,
): Map<string, Element> {
  const all = phrase.split(NAME).map((part) => part.split("\n").filter((line) => line.trim()));
  const known = all.flat().filter((line) => !isRepeated(line));
  const ends = [
    [blocks[0], "previousSibling", all[0]],
    [blocks.at(-1), "nextSibling", all.at(-1)],
  ] as const;
  const near = ends.flatMap(([block, side, lines = []]) =>
    block ? blocksBeside(block, side, [...lines, ...known]) : [],
  );
  const within = blocks.filter((one) => picturesIn(one).length).flatMap(linesIn);
  return new Map(
    all
      .flat()
      .filter(isRepeated)
      .flatMap((line) => {
        const isSame = (one: Element) => bare(textOf(one)) === bare(line);
        const [own, another] = within.filter(isSame);
        const found = own && !another ? own : near.find(isSame);
        return found ? [[bare(line), found] as const] : [];
      }),
  );
}

/** Answers the words that went with it. */
function strikeThing(thing: Element, tracking: Tracking | null): string[] {
  if (thing.localName === "tbl") {
    if (tracking) strikeBlock(thing, tracking);
    else remove(thing);
    return [];
  }
  const labels = labelsOf(thing);
  const letters = [thing, ...labels].flatMap(linesInBoxes);
  if (!tracking) return [...letters, ...[...labels, thing].flatMap(takePictureOut)];
  const lines = linesNaming(thing);
  const words = [...letters, ...lines.map(textOf)];
  for (const one of labels) {
    const run = nearest(one, ["r"]);
    if (run) markRemoved(ownRun(run, one), tracking);
  }
  for (const one of lines.flatMap((line) => elementsIn(line, "r")))
    if (!nearest(one, GONE)) markRemoved(one, tracking);
  const [run, paragraph] = [nearest(thing, ["r"]), nearest(thing, ["p"])];
  const isAlone = paragraph && !hasText(paragraph) && picturesIn(paragraph).length === 1;
  if (isAlone && !nearest(paragraph, ["tc"])) strikeBlock(paragraph, tracking);
  else if (run) markRemoved(ownRun(run, thing), tracking);
  return words;
}

/** Two pictures may share a run, which is struck out as a whole. */
export function ownRun(run: Element, picture: Element): Element {
  const holder = childrenOf(run).find((one) => one === picture || picturesIn(one).includes(picture));
  const content = childrenOf(run).filter(({ localName }) => localName !== "rPr");
  if (!holder || content.length === 1) return run;
  const [format] = childrenOf(run).filter(({ localName }) => localName === "rPr");
  const place = content.indexOf(holder);
  const runOf = (parts: readonly Element[]) => {
    const part = run.cloneNode(false) as Element;
    for (const one of [...(format ? [format.cloneNode(true)] : []), ...parts]) part.appendChild(one);
    run.parentNode?.insertBefore(part, run);
    return part;
  };
  if (place > 0) runOf(content.slice(0, place));
  const own = runOf([holder]);
  if (place + 1 === content.length) remove(run);
  return own;
}
