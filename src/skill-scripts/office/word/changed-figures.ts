/* Figures and tables with their captions, in a text that somebody changes or has marked changes in. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childrenOf, nearest } from "../templates/paragraphs.ts";
import { liftRemoval } from "../templates/tracked-changes.ts";
import { captionWordsOf, isThing, OLD_PICTURE } from "./captions.ts";
import { GONE, MAIN } from "./clause-numbers.ts";
import { figuresIn, unitsOf } from "./figure-units.ts";
import { isInFile } from "./marks-in-text.ts";
import { hasText, linesIn, picturesIn, textOf } from "./pictures.ts";

export interface FigureInText {
  /** With the captions. */
  readonly blocks: readonly Element[];
  /** The pictures or the table alone. */
  readonly things: readonly Element[];
  /** As a reader of the extracted text knows it. */
  readonly lines: readonly string[];
}

const lineOf = (block: Element) =>
  (block.localName === "p" ? [block] : linesIn(block)).filter(hasText).map(textOf).join(" | ") || OLD_PICTURE;

/** A caption that is struck out has no text for whoever reads on, so they are looked for in a copy where it has. */
export function figuresAsTheyLie(text: Document): FigureInText[] {
  return elementsIn(text, "body").flatMap((body) => {
    const copy = body.cloneNode(true) as Element;
    for (const mark of elementsIn(copy, "del")) liftRemoval(mark);
    const [blocks, copies] = [childrenOf(body), childrenOf(copy)];
    const blocksAt = (places: readonly number[]) => places.flatMap((place) => blocks[place] ?? []);
    return unitsOf(copies).map(({ places }) => ({
      blocks: blocksAt(places),
      things: blocksAt(places.filter((place) => isThing(copies[place] ?? null))),
      lines: places.flatMap((place) => (copies[place] ? lineOf(copies[place]) : [])),
    }));
  });
}

const WITHOUT_CAPTION =
  'Their pictures or tables are still there. To take out the whole of one, run it again from the old file with a line more before the caption: { "[Picture]\\nFigure 2. Lakes": "" }, or "[Table]" for a table.';

/** To be called before a change of the `file`. Its answer after that names captions that went alone. */
export async function watchFigures(
  file: OfficePackage,
): Promise<() => { captionsTakenOut?: { hint: string; captions: string[] } }> {
  const bodies = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const figures = bodies
    .flatMap((body) => figuresIn(childrenOf(body)))
    .map((blocks) => ({
      things: blocks.filter(isThing),
      captions: blocks
        .filter((block) => !isThing(block) && captionWordsOf(block))
        .map((line) => ({ line, text: textOf(line) })),
    }));
  const isLeft = (block: Element) =>
    isInFile(block) &&
    ([block, ...linesIn(block)].some(hasText) || picturesIn(block).some((one) => !nearest(one, GONE)));
  return () => {
    const torn = figures.filter(
      ({ things, captions }) => things.some(isLeft) && !captions.some(({ line }) => isLeft(line)),
    );
    const captions = torn.flatMap((figure) => figure.captions.map(({ text }) => text));
    return captions.length ? { captionsTakenOut: { hint: WITHOUT_CAPTION, captions } } : {};
  };
}
