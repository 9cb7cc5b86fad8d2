/*
 * Groups of a scatter chart share the figures along its axis, with empty cells where others have theirs. Excel ends a fitted line
 * with the points of its group. LibreOffice draws it from the first to the last of these figures.
 */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { isWithin, readRange } from "./growing-ranges.ts";
import { attributeOf, scanSheet, sheetParts } from "./sheet-text.ts";

type Ends = readonly [first: number, last: number];

const endsOf = (figures: Iterable<number>): Ends => {
  let [first, last] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (const figure of figures) [first, last] = [Math.min(first, figure), Math.max(last, figure)];
  return [first, last];
};

/** By their place in a row or column of cells, written as in a chart. */
function figuresIn(xml: string, cells: string): Map<number, number> {
  const range = readRange(cells);
  const figures = new Map<number, number>();
  if (range)
    scanSheet(xml, {
      cell: ({ column, row, value, head }) => {
        if (value && isWithin(range, column, row) && (attributeOf({ head }, "t") ?? "n") === "n")
          figures.set(row - range.fromRow + column - range.fromColumn, Number(value));
      },
    });
  return figures;
}

/** Along the axis: those of all its figures, and those of the points, once there are any. */
export function endsAlong(xml: string, labels: string, values: string): { all: Ends; own: Ends } {
  const [along, up] = [figuresIn(xml, labels), figuresIn(xml, values)];
  const own = [...along].flatMap(([place, figure]) => (up.has(place) ? figure : []));
  return { all: endsOf(along.values()), own: endsOf(own.length ? own : along.values()) };
}

/** For LibreOffice alone: Excel takes no line that ends before its figures do. Answers whether there was one to shorten. */
export async function endLinesWithPoints(workbook: OfficePackage): Promise<boolean> {
  const parts = await sheetParts(workbook);
  let isChanged = false;
  for (const name of workbook.names(/^xl\/charts\/chart\d*\.xml$/)) {
    if (!(await workbook.text(name)).includes("trendline>")) continue;
    for (const series of elementsIn(await workbook.part(name), "ser")) {
      const lines = elementsIn(series, "trendline");
      const [labels = "", values = ""] = ["xVal", "yVal"].map(
        (kind) => elementsIn(series, kind).flatMap((one) => elementsIn(one, "f"))[0]?.textContent ?? "",
      );
      const [name, ofValues] = [labels, values].map((cells) => readRange(cells)?.name);
      const sheet = parts.get(name ?? "");
      if (!lines.length || !sheet || name !== ofValues) continue;
      const { all, own } = endsAlong(await workbook.text(sheet), labels, values);
      if (!Number.isFinite(all[0])) continue;
      for (const line of lines) {
        shorten(line, "backward", own[0] - all[0]);
        shorten(line, "forward", all[1] - own[1]);
      }
      isChanged = true;
    }
  }
  return isChanged;
}

function shorten(line: Element, side: "backward" | "forward", by: number): void {
  const reach = elementsIn(line, side)[0] ?? elementLike(line, side);
  reach.setAttribute("val", String(Number(reach.getAttribute("val")) - by));
  line.appendChild(reach);
}
