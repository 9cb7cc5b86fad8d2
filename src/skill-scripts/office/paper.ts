/* The sizes of paper, and the one that lies in the printers where the user is. */
import * as z from "zod";

/** In mm, upright. */
export type Paper = readonly [short: number, long: number];

/** B4 and B5 are those of East Asia, where copiers hold them, and 8开 is the paper of Chinese tests. */
export const PAPERS = {
  A3: [297, 420],
  A4: [210, 297],
  A5: [148, 210],
  A6: [105, 148],
  B4: [257, 364],
  B5: [182, 257],
  "8开": [260, 368],
  "16开": [184, 260],
  Letter: [215.9, 279.4],
  Legal: [215.9, 355.6],
} as const satisfies Record<string, Paper>;

/** Stickers are hardly smaller, and 21 × 29.7 was meant in cm. */
const LEAST_SIDE = 30;

const paperUpTo = (longest: number, order: "the short one first" | "in any order") =>
  z.string().transform((text, context): Paper => {
    const [, one, other] = /^([\d.]+)\s*(?:mm)?\s*[x×*]\s*([\d.]+)\s*(?:mm)?$/i.exec(text.trim()) ?? [];
    const given = [Number(one), Number(other)] as const;
    const sides = order === "in any order" ? ([Math.min(...given), Math.max(...given)] as const) : given;
    if (sides[0] >= LEAST_SIDE && sides[0] <= sides[1] && sides[1] <= longest) return sides;
    // Printers write 8K.
    const name = text.trim().replace(/k$/i, "开").toLowerCase();
    const named = Object.entries(PAPERS).find(([one]) => one.toLowerCase() === name);
    if (named) return named[1];
    const message =
      `expected ${Object.keys(PAPERS).join(", ")}, or the two sides in mm, ${order}, such as 270x390 ` +
      `(${LEAST_SIDE} to ${longest})`;
    context.addIssue({ code: "custom", message });
    return z.NEVER;
  });

/** Word takes no longer side. */
export const paperSchema = paperUpTo(558, "the short one first");
/** For a page that one picture fills and that lies as it does, such as a large poster. PDF readers show no longer side. */
export const picturePaperSchema = paperUpTo(5080, "in any order");

const POINTS_PER_MM = 72 / 25.4;

export const inPoints = ([short, long]: Paper): [short: number, long: number] => [
  Math.round(short * POINTS_PER_MM * 10) / 10,
  Math.round(long * POINTS_PER_MM * 10) / 10,
];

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

/** By which a workbook names it. It can name no other, and no size in mm. */
export const SHEET_PAPERS = { Letter: 1, Legal: 5, A3: 8, A4: 9, A5: 11, B4: 12, B5: 13, A6: 70 } as const;
const sheetPapers = Object.entries(SHEET_PAPERS) as [keyof typeof SHEET_PAPERS, number][];

/** The largest that a workbook can name and that fits on this one. `told` is for an answer where they differ. */
export function sheetPaperFor([short, long]: Paper) {
  const areaOf = (name: keyof typeof PAPERS) => PAPERS[name][0] * PAPERS[name][1];
  const [name = "A6"] = sheetPapers
    .map(([one]) => one)
    .filter((one) => PAPERS[one][0] <= short && PAPERS[one][1] <= long)
    .sort((one, other) => areaOf(other) - areaOf(one));
  const isSame = PAPERS[name][0] === short && PAPERS[name][1] === long;
  const paperSet = `${name}, since an Excel file can't name paper of ${short} × ${long} mm. Tell the user to choose theirs in Excel before printing.`;
  return { name, told: isSame ? {} : { paperSet } };
}

/** In cm, upright. Most that are not known here are about as large as A4. */
export function sidesOfSheet(paper: string | number | undefined): readonly [number, number] {
  const [name = "A4"] = sheetPapers.find(([, code]) => code === Number(paper)) ?? [];
  const [short, long] = PAPERS[name];
  return [short / 10, long / 10];
}
