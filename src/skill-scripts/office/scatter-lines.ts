/* The lines of a chart, most of all of a scatter chart. A fitted one follows its figures when somebody changes them. */
import * as z from "zod";
import { clamp } from "../../shared/values/index.ts";

const FITTED = {
  linear: '<c:trendlineType val="linear"/>',
  quadratic: '<c:trendlineType val="poly"/><c:order val="2"/>',
  exponential: '<c:trendlineType val="exp"/>',
  logarithmic: '<c:trendlineType val="log"/>',
  power: '<c:trendlineType val="power"/>',
};
type Fitted = keyof typeof FITTED;
const kinds = Object.keys(FITTED) as Fitted[];

export const lineFields = {
  /** Through every point, straight or as a curve, or fitted to them. */
  line: z.enum(["joined", "smooth", ...kinds]).optional(),
  /** Where a fitted one begins along the axis, such as at 0, to show what it meets there. */
  lineFrom: z.number().optional(),
};

interface Lines {
  readonly line?: z.infer<typeof lineFields.line>;
  readonly lineFrom?: number | undefined;
}

const fittedIn = ({ line }: Lines): Fitted | undefined => kinds.find((kind) => kind === line);

export const areJoined = (lines: Lines): boolean => lines.line !== undefined && !fittedIn(lines);

export const hasLineToBegin = (chart: string, lines: Lines): boolean =>
  (lines.line === undefined || chart === "scatter") &&
  (lines.lineFrom === undefined || fittedIn(lines) !== undefined);
export const NO_LINE_TO_BEGIN = `"line" is for a scatter chart, and "lineFrom" for one whose line is ${kinds.join(", ")}`;

/**
 * So many readings that their marks would hide the line. These are then as thin as that, and only show one that stands
 * alone between two gaps.
 */
export const hidesLine = (points: number): boolean => points > 31;
export const THIN_MARK = 2;

/** Thousands of dots would be one block. As small as this, they cover no more of a chart than a hundred usual ones. */
export const dotSize = (usual: number, dots: number): number =>
  clamp(Math.round((10 * usual) / Math.sqrt(dots)), THIN_MARK, usual);

/** Else LibreOffice writes "Polynomial (U)" beside the line, in the language of the machine. */
const NO_NAME = "\u00a0";

/**
 * Stands between the looks of a series and its figures. `least` is the first of them along the axis. Without its formula:
 * LibreOffice writes that with fifteen decimals, across the points.
 */
export function fittedLine(lines: Lines, colour: string, least: number): string {
  const kind = fittedIn(lines);
  if (!kind) return "";
  const before = Math.max(0, least - (lines.lineFrom ?? least));
  return (
    `<c:trendline><c:name>${NO_NAME}</c:name><c:spPr><a:ln w="19050"><a:solidFill><a:srgbClr val="${colour}"/></a:solidFill></a:ln></c:spPr>` +
    `${FITTED[kind]}${before ? `<c:backward val="${before}"/>` : ""}<c:dispRSqr val="0"/><c:dispEq val="0"/></c:trendline>`
  );
}

/** Each fitted line would have an entry of its own beside that of its series. LibreOffice keeps it, without a name. */
export const legendWithoutLines = (lines: Lines, series: number): string =>
  Array.from({ length: fittedIn(lines) ? series : 0 }, (_, index) => series + index)
    .map((place) => `<c:legendEntry><c:idx val="${place}"/><c:delete val="1"/></c:legendEntry>`)
    .join("");
