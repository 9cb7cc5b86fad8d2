/* Figures and tables with their captions, in a text that somebody changes or has marked changes in. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childrenOf, nearest } from "../templates/paragraphs.ts";
import { liftRemoval } from "../templates/tracked-changes.ts";
import { isEmptyLine, isThing, OLD_PICTURE } from "./captions.ts";
import { GONE, MAIN } from "./clause-numbers.ts";
import { figuresIn, unitsOf } from "./figure-units.ts";
import { isInFile } from "./marks-in-text.ts";
import { framesIn, hasText, linesIn, linesInBoxes, picturesIn, textOf } from "./pictures.ts";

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
      lines: places.flatMap((place) =>
        copies[place] && !isEmptyLine(copies[place]) ? lineOf(copies[place]) : [],
      ),
    }));
  });
}

const LONGEST = 40;

interface NamedFrame {
  readonly frame: Element;
  readonly name: string;
}

/** Its figures and text boxes. */
function framesNamedIn(block: Element): NamedFrame[] {
  const pictures = new Set(picturesIn(block));
  return framesIn(block).flatMap((frame) => {
    if (pictures.has(frame)) return { frame, name: OLD_PICTURE };
    const words = linesInBoxes(frame).join(" | ").slice(0, LONGEST);
    return words ? { frame, name: `[Text box] ${words}` } : [];
  });
}

const namesOf = (frames: readonly NamedFrame[]) => frames.map(({ name }) => name);

/** What there is of one in the extracted text, in a few words. */
export function nameOf(block: Element): string {
  if (block.localName === "tbl") return "[Table]";
  return [...namesOf(framesNamedIn(block)), textOf(block).trim().slice(0, LONGEST)].filter(Boolean).join(" ");
}

export const isLeft = (frame: Element): boolean => isInFile(frame) && !nearest(frame, GONE);

/** Whether a reader sees anything of it. */
export const isStanding = (block: Element): boolean =>
  isInFile(block) && ([block, ...linesIn(block)].some(hasText) || framesIn(block).some(isLeft));

/** A table is read line by line, so that a picture in it has its neighbours too. */
const linesOf = (block: Element) => (block.localName === "tbl" ? linesIn(block) : [block]);

interface Gone {
  readonly gone: readonly string[];
  /** Around the place, up to the next words. */
  readonly after: string;
  readonly before: string;
}

/**
 * To be called before a change of the `file`. Its answer after that names each picture, table and caption that went, with what
 * stands above and below the place now: who reads it sees when one went that was not meant, or one stayed.
 */
export async function watchFigures(file: OfficePackage): Promise<() => { figuresTakenOut?: Gone[] }> {
  const bodies = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const all = bodies.map((body) => {
    // "Section 3 Rent" begins as a caption does, and belongs to no figure.
    const ofFigures = new Set(figuresIn(childrenOf(body)).flat());
    return childrenOf(body)
      .filter(isStanding)
      .map((block) => ({
        block,
        name: ofFigures.has(block) ? nameOf(block) : "",
        // A question's line may hold its figure.
        lines: linesOf(block).map((line) => ({ line, frames: framesNamedIn(line) })),
      }));
  });
  return () => {
    const present = bodies.map((body) => childrenOf(body).flatMap(linesOf).filter(isStanding));
    const found = all.flatMap((blocks, index) => {
      const now = present[index] ?? [];
      const standing = new Set(now);
      const groups = new Map<Element | undefined, string[]>();
      let last: Element | undefined;
      const add = (gone: readonly string[]) => {
        if (gone.length) groups.set(last, [...(groups.get(last) ?? []), ...gone]);
      };
      for (const { block, name, lines } of blocks) {
        if (name && !isStanding(block)) {
          add([name]);
          continue;
        }
        for (const { line, frames } of lines) {
          if (standing.has(line)) last = line;
          add(namesOf(frames.filter(({ frame }) => !isLeft(frame))));
        }
      }
      return Array.from(groups, ([above, gone]): Gone => {
        const place = above ? now.indexOf(above) + 1 : 0;
        const upTo = now.slice(0, place).findLastIndex(hasText);
        const next = now.findIndex((one, at) => at >= place && hasText(one));
        const named = (some: readonly Element[]) => some.map(nameOf).join(" ");
        return {
          gone,
          after: named(now.slice(Math.max(0, upTo), place)),
          before: named(now.slice(place, next < 0 ? undefined : next + 1)),
        };
      });
    });
    return found.length ? { figuresTakenOut: found } : {};
  };
}
