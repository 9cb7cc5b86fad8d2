/* New words keep the boxes of the old ones, which may be too small for them, or stand in the order of the other side. */
import type { Element } from "@xmldom/xmldom";
import { asTyped, directionOf } from "../../../shared/text-direction/index.ts";
import { textWidth } from "../look.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { childOf, childrenOf, nearest, textOfParagraph } from "../templates/paragraphs.ts";
import { stylesOfShape } from "./alignment.ts";
import { heightOf } from "./contents.ts";
import type { Box } from "./deck.ts";
import { slideNames } from "./form.ts";
import { boxOf, EMU } from "./parts-of-deck.ts";

/** Of a text whose styles name none. */
const USUAL_POINTS = 18;
const MOST_LISTED = 20;

const ROWS_FROM_OTHER_SIDE =
  "The text runs from the other side now, and these boxes stand as they did. Where their order matters, as in a process, exchange their places (`a:off` in the slide's XML, with `jszip`) together with what belongs to them, and turn the arrows between them (`flipH`).";

/** `before` has the old texts, also of the paragraphs that have `changed`. Those that it lacks beside these are new. */
export async function boxesToCheck(
  file: OfficePackage,
  changed: readonly Element[],
  before: ReadonlyMap<Element, string>,
) {
  // Both lists are cut separately, and a key is left out of the answer when its list is empty.
  const warnings: string[] = [];
  const rows: string[] = [];
  for (const [index, name] of (await slideNames(file)).entries()) {
    const slide = await file.part(name);
    const all = elementsIn(slide, "p").filter(({ nodeName }) => nodeName === "a:p");
    // If `before` knows no paragraph of this slide, none counts as added. Otherwise a slide
    // without recorded texts would be taken for new from top to bottom.
    const added = new Set(all.some((one) => before.has(one)) ? all.filter((one) => !before.has(one)) : []);
    const own = all.filter((one) => added.has(one) || changed.includes(one));
    const tell = (text: string) => `Slide ${index + 1}: ${asTyped(text)}`;
    // A paragraph without a recorded text is compared with itself, so an added one never counts as
    // turned.
    const oldText = (paragraph: Element) => before.get(paragraph) ?? textOfParagraph(paragraph);
    // Several changed paragraphs may share one body. The set has each body measured once, with its
    // unchanged paragraphs too, as they take up room as well.
    for (const body of new Set(own.map((paragraph) => nearest(paragraph, ["txBody"])))) {
      const room = body && (await roomFor(file, name, body));
      const problem = room && outgrown(elementsIn(body, "p"), { oldText, added }, room);
      if (problem) warnings.push(tell(problem));
    }
    const isTurned = (one: Element) => directionOf(oldText(one)) !== directionOf(textOfParagraph(one));
    // One turned paragraph is enough to list the rows of the whole slide.
    if (own.some(isTurned)) rows.push(...rowsOf(elementsIn(slide, "sp")).map((row) => tell(row.join(" | "))));
  }
  return {
    ...(warnings.length > 0 && { warnings: shortList(warnings, MOST_LISTED) }),
    ...(rows.length > 0 && {
      rowsFromOtherSide: { hint: ROWS_FROM_OTHER_SIDE, rows: shortList(rows, MOST_LISTED) },
    }),
  };
}

interface Room {
  readonly width: number;
  /**
   * Infinite for a table cell, where only the width can be outgrown.
   */
  readonly height: number;
  readonly pointsOf: (paragraph: Element) => number;
}

/** In inches, within the margins. Null where the words need no box, or run from above. */
async function roomFor(file: OfficePackage, slide: string, body: Element): Promise<Room | null> {
  const cell = nearest(body, ["tc"]);
  const shape = nearest(body, ["sp"]);
  const styles = shape ? await stylesOfShape(file, slide, shape) : [];
  // The first box in the chain wins, so a placeholder without a place of its own takes that of its
  // layout, then that of the master.
  const box = cell ? boxOfCell(cell) : styles.map((style) => boxOf(style)).find(Boolean);
  const [settings] = elementsIn(body, "bodyPr");
  // A missing or empty `vert` passes, as does "horz". With another value, such as "vert270", lines
  // do not run across the width, and the estimate would not hold.
  if (
    !box ||
    settings?.getAttribute("wrap") === "none" ||
    /^(?!horz)./.test(settings?.getAttribute("vert") || "")
  )
    return null;
  const margin = (side: string, usual: number) => {
    const own = settings?.getAttribute(`${side}Ins`);
    // An inset of "0" is a text that is not empty, so it counts as given and does not fall back to
    // the usual margin.
    return own ? Number(own) / EMU : usual;
  };
  const pointsOf = (paragraph: Element) => {
    const level = Number(childOf(paragraph, "pPr")?.getAttribute("lvl") ?? 0) + 1;
    // The nearest look comes first: what the runs of the paragraph say, then the styles for its
    // level, from the shape outwards.
    const looks = [
      ...elementsIn(paragraph, "rPr"),
      ...styles
        .flatMap((style) => elementsIn(style, `lvl${level}pPr`))
        .flatMap((one) => elementsIn(one, "defRPr")),
    ];
    // Sizes are in hundredths of a point, so "1800" gives 18. A look without a size gives no
    // usable number, and the empty list drops it so that the next one counts.
    return looks.flatMap((look) => Number(look.getAttribute("sz")) / 100 || [])[0] ?? USUAL_POINTS;
  };
  return {
    width: box.w - margin("l", 0.1) - margin("r", 0.1),
    height: box.h - margin("t", 0.05) - margin("b", 0.05),
    pointsOf,
  };
}

/** A table grows with its words. */
function boxOfCell(cell: Element): Box | null {
  const cells = childrenOf(cell.parentNode as Element).filter(({ localName }) => localName === "tc");
  const columns = elementsIn(nearest(cell, ["tbl"]) as Element, "gridCol");
  // Cells covered by a merged neighbour still have their own `tc`, so the place among the cells is
  // also the column. A cell at place 1 with a `gridSpan` of 2 gets the widths of columns 1 and 2.
  const start = cells.indexOf(cell);
  const own = columns.slice(start, start + Number(cell.getAttribute("gridSpan") || 1));
  const w = own.reduce((sum, column) => sum + Number(column.getAttribute("w")), 0) / EMU;
  return w ? { x: 0, y: 0, w, h: Number.POSITIVE_INFINITY } : null;
}

/** These are estimates, and only what needs more room than the old words did is told. */
function outgrown(
  paragraphs: readonly Element[],
  { oldText, added }: { oldText: (paragraph: Element) => string; added: ReadonlySet<Element> },
  { width, height, pointsOf }: Room,
): string | null {
  // In inches, as a point is 1/72 of one: a word of width 10 at 18 points takes 10 * 18 * 0.52 /
  // 72 = 1.3.
  const widthOf = (word: string, one: Element) => (textWidth(word) * pointsOf(one) * 0.52) / 72;
  for (const one of paragraphs) {
    const [old, fresh] = [oldText(one), textOfParagraph(one)].map(longestWordOf) as [string, string];
    // Old and new word are measured at the same size, so a word that was too wide before is no
    // reason to warn unless the new one is wider still.
    if (widthOf(fresh, one) > Math.max(width, widthOf(old, one)))
      return `"${fresh}" is wider than its box, which tears it apart. Take a shorter word, a wider box or smaller letters.`;
  }
  const heightOfAll = (some: readonly Element[], textOf: (paragraph: Element) => string) =>
    some.reduce((sum, one) => sum + heightOf(textOf(one), pointsOf(one), width) + spaceAround(one), 0);
  // Added paragraphs had no height before. They count only in the new sum, which is how a list
  // with more items can outgrow its box.
  const old = paragraphs.filter((one) => !added.has(one));
  // A text that already ran over its box may stay as tall as it was.
  if (heightOfAll(paragraphs, textOfParagraph) <= Math.max(height, heightOfAll(old, oldText))) return null;
  // These words only help to find the box. The paragraph that grew may be another one.
  const [first = ""] = paragraphs.map(textOfParagraph).filter(Boolean);
  return `"${first.slice(0, 40)}" may have more lines than its box has room for. Shorten it, or give it a larger box or smaller letters.`;
}

/** In inches, above and below a paragraph that says so itself. */
const spaceAround = (paragraph: Element) =>
  ["spcBef", "spcAft"]
    .flatMap((name) => elementsIn(paragraph, name))
    .flatMap((space) => elementsIn(space, "spcPts"))
    .reduce((sum, points) => sum + Number(points.getAttribute("val")) / 7200, 0);

/** Chinese ones may be parted anywhere. */
const longestWordOf = (text: string) =>
  (text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [])
    .filter((word) => textWidth(word) === word.length)
    .reduce((longest, word) => (word.length > longest.length ? word : longest), "");

const middleOf = ({ y, h }: Box) => y + h / 2;

/** The words of boxes that stand side by side, in their order from the left. The layout places all others. */
function rowsOf(shapes: readonly Element[]): string[][] {
  const rows: { readonly box: Box; readonly words: string }[][] = [];
  const placed = shapes
    .filter((shape) => !elementsIn(shape, "ph").length)
    .map((shape) => ({
      box: boxOf(shape),
      words: elementsIn(shape, "p").map(textOfParagraph).join(" ").trim(),
    }))
    .filter((one): one is { box: Box; words: string } => one.box !== null && /[\p{L}\p{N}]/u.test(one.words))
    .sort((one, other) => one.box.x - other.box.x);
  // The boxes come sorted by their left edges, so comparing each with the last one of a row is
  // enough. One that fits no row begins its own.
  for (const one of placed) {
    const row = rows.find((others) => {
      const last = others.at(-1)?.box as Box;
      // Middles may differ by less than a quarter of the last box's height: for a box 1 inch high,
      // by less than 0.25.
      const isLevel = Math.abs(middleOf(last) - middleOf(one.box)) < last.h / 4;
      // Boxes may overlap by 0.05 inches and still stand side by side. With more, they count as
      // lying over each other.
      return isLevel && last.x + last.w <= one.box.x + 0.05;
    });
    if (row) row.push(one);
    else rows.push([one]);
  }
  // A box alone in its row has no neighbour to exchange places with.
  return rows.filter(({ length }) => length > 1).map((row) => row.map(({ words }) => words));
}
