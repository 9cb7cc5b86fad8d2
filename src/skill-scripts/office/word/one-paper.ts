/* A book is printed on one paper, whatever its chapters were written on. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { inPoints, type Paper } from "../paper.ts";
import { bodyOf, childOf, MAIN } from "./blocks.ts";
import { watchRoom } from "./fitted-blocks.ts";
import { mainSection } from "./kept-sections.ts";
import { twips } from "./styles.ts";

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

const inCm = (side: number) => Math.round((side / twips(72)) * 25.4) / 10;

/**
 * Gives all files the named paper, or else that of the first. A sheet to unfold among the pages of a file stays as large as it is.
 * Answers the paper, and the places of the files that had another.
 */
export async function setOnePaper(
  files: readonly OfficePackage[],
  named: Paper | undefined,
): Promise<{ readonly paper: string; readonly changed: readonly number[] }> {
  let wanted = named && inPoints(named).map(twips);
  const changed: number[] = [];
  for (const [index, file] of files.entries()) {
    const text = await file.part(MAIN);
    const own = sidesOf(childOf(mainSection(bodyOf(text)), "pgSz"));
    if (!own[0]) continue;
    wanted ??= own;
    const isThere = isAlike(own, wanted);
    if (isThere && !named) continue;
    const fitAgain = await watchRoom(file);
    if (!isThere) {
      changed.push(index);
      const factor = Math.min(1, Math.max(...wanted.map((side, place) => side / (own[place] ?? side))));
      for (const size of elementsIn(text, "pgSz").filter((one) => isAlike(sidesOf(one), own))) {
        setPaper(size, wanted);
        narrowMargins(childOf(size.parentNode as Element, "pgMar"), factor);
      }
    }
    fitAgain();
  }
  return { paper: `${(wanted ?? []).map(inCm).join(" × ")} cm`, changed };
}
