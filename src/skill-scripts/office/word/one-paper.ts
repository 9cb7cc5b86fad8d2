/* A book is printed on one paper, whatever its chapters were written on. */
import type { Element } from "@xmldom/xmldom";
import type * as z from "zod";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { inPoints, PAPERS, type Paper } from "../paper.ts";
import type { pagesSchema } from "../text/manuscript.ts";
import { bodyOf, childOf, childrenOf, MAIN } from "./blocks.ts";
import { watchRoom } from "./fitted-blocks.ts";
import { mainSection } from "./kept-sections.ts";
import { twips } from "./styles.ts";
import { liesAcross, settingOf, turn } from "./turned-pages.ts";

const SIDES = ["w:w", "w:h"];
/** Programs round the sides of a paper differently. */
const ROUNDED = twips(2);

/** In twips, the short one first, however the page lies. */
const sidesOf = (size: Element | undefined): number[] =>
  SIDES.map((side) => Number(size?.getAttribute(side))).sort((one, other) => one - other);

const isAlike = (one: readonly number[], other: readonly number[]) =>
  one.every((side, index) => Math.abs(side - (other[index] ?? 0)) < ROUNDED);

/** A page that lies across goes on doing so. */
export function setPaper(size: Element, [short = 0, long = 0]: readonly number[]): void {
  const isAcross = Number(size.getAttribute("w:w")) > Number(size.getAttribute("w:h"));
  for (const [index, side] of (isAcross ? [long, short] : [short, long]).entries())
    size.setAttribute(SIDES[index] ?? "", String(side));
  size.removeAttribute("w:code");
}

/** Enough for a hand, and for every printer. */
const LEAST_MARGIN = twips(36);

/** Those of a large paper would leave little of a small one. */
function narrowMargins(margins: Element | undefined, factor: number): void {
  for (const one of margins?.attributes ?? [])
    if (Number(one.value) > LEAST_MARGIN)
      one.value = String(Math.max(LEAST_MARGIN, Math.round(Number(one.value) * factor)));
}

/** Word takes "Letter" where a page names none. */
function namePapers(body: Element): void {
  if (!elementsIn(body, "sectPr").length) body.appendChild(elementLike(body, "sectPr"));
  for (const size of elementsIn(body, "sectPr").map((section) => settingOf(section, "pgSz")))
    if (!sidesOf(size)[0]) setPaper(size, inPoints(PAPERS.Letter).map(twips));
}

function setColumns(section: Element, count: number): void {
  const columns = settingOf(section, "cols");
  // Uneven ones have a width each.
  remove(...childrenOf(columns));
  columns.removeAttribute("w:equalWidth");
  columns.setAttribute("w:num", String(count));
}

export const countOfColumns = (section: Element | undefined) =>
  Number(childOf(section, "cols")?.getAttribute("w:num")) || 1;

const inCm = (side: number) => Math.round((side / twips(72)) * 25.4) / 10;

/**
 * Gives all files the named paper, or else that of the first. A sheet to unfold among the pages of a file stays as large as it is.
 * The text gets the named columns, and what had others, such as a title above it, keeps them.
 * Answers the paper, and the places of the files that had another.
 */
export async function setOnePaper(
  files: readonly OfficePackage[],
  named: Paper | undefined,
  { orientation, columns }: z.infer<typeof pagesSchema> = {},
): Promise<{ readonly paper: string; readonly changed: readonly number[] }> {
  let wanted = named && inPoints(named).map(twips);
  const isAsked = Boolean(named || orientation || columns);
  const changed: number[] = [];
  for (const [index, file] of files.entries()) {
    const text = await file.part(MAIN);
    if (isAsked) namePapers(bodyOf(text));
    const main = mainSection(bodyOf(text));
    const own = sidesOf(childOf(main, "pgSz"));
    if (!own[0]) continue;
    wanted ??= own;
    const isThere = isAlike(own, wanted);
    if (isThere && !isAsked) continue;
    const fitAgain = await watchRoom(file);
    const sizes = elementsIn(text, "pgSz").filter((one) => isAlike(sidesOf(one), own));
    const count = countOfColumns(main);
    for (const size of sizes) {
      const section = size.parentNode as Element;
      if (orientation && liesAcross(section) !== (orientation === "landscape")) turn(section);
      if (columns && countOfColumns(section) === count) setColumns(section, columns);
    }
    if (!isThere) {
      changed.push(index);
      const factor = Math.min(1, Math.max(...wanted.map((side, place) => side / (own[place] ?? side))));
      for (const size of sizes) {
        setPaper(size, wanted);
        narrowMargins(childOf(size.parentNode as Element, "pgMar"), factor);
      }
    }
    fitAgain();
  }
  return { paper: `${(wanted ?? []).map(inCm).join(" × ")} cm`, changed };
}
