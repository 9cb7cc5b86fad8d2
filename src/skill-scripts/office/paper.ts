/* The sizes of paper, and the one that lies in the printers where the user is. */
import * as z from "zod";

/** In points, upright. */
export const PAPER_POINTS = {
  A3: [841.9, 1190.6],
  A4: [595.3, 841.9],
  A5: [419.5, 595.3],
  Letter: [612, 792],
} as const;

export const paperSchema = z.enum(["A3", "A4", "A5", "Letter"]);

/** By the tables of Unicode. All others have A4. */
const LETTER_REGIONS = "BZ CA CL CO CR GT MX NI PA PH PR SV US VE".split(" ");

/** The member became a method. */
type Region = Intl.Locale & { readonly timeZones?: readonly string[]; getTimeZones?(): readonly string[] };

/** The clock tells where that is: many have a system in American English, and live elsewhere. */
export function usualPaper(): "A4" | "Letter" {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const isThere = (code: string) => {
    const region: Region = new Intl.Locale(`und-${code}`);
    return (region.getTimeZones?.() ?? region.timeZones)?.includes(timeZone);
  };
  return LETTER_REGIONS.some(isThere) ? "Letter" : "A4";
}

/** By which a workbook names it. */
export const SHEET_PAPERS = { Letter: 1, A3: 8, A4: 9 } as const;

/** In cm, upright. */
const SHEET_SIDES = new Map<number, readonly [number, number]>([
  [SHEET_PAPERS.Letter, [21.6, 27.9]],
  [5, [21.6, 35.6]],
  [SHEET_PAPERS.A3, [29.7, 42]],
  [11, [14.8, 21]],
]);

/** In cm, upright. Most that are not known here are about as large as A4. */
export const sidesOfSheet = (paper: string | number | undefined): readonly [number, number] =>
  SHEET_SIDES.get(Number(paper)) ?? [21, 29.7];
