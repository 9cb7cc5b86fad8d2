/* What a chart itself says of the figures in its cells. It follows them once all formulas have their results. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { isWithin, readRange } from "./growing-ranges.ts";
import { attributeOf, scanSheet } from "./sheet-text.ts";

/** Stands in the axis of a chart whose figures are not known yet. Other programs pass over it. */
export const FIGURES_TO_COME = "<!--figures to come-->";

/** Of an axis that reaches so far, no step has decimals. */
const LEAST_WITH_WHOLE_STEPS = 20;

export const formatOfSteps = (format: string, most: number): string =>
  most >= LEAST_WITH_WHOLE_STEPS ? format.replace(/\.[0#?]+/g, "") : format;

/** Excel cuts off what long bars have in common, and a small difference then looks large. */
export const beginningOfBars = (least: number, most: number): string =>
  most > 0 && least > 0.8 * most ? '<c:min val="0"/>' : "";

interface Drawn {
  readonly chart: string;
  readonly holder: Element;
  readonly range: NonNullable<ReturnType<typeof readRange>>;
  /** By their place in the range. */
  readonly figures: Map<number, string>;
}

/** Programs that only preview a workbook draw the copy of the figures in its charts. `parts` names each sheet's part. */
export async function renewFigures(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
): Promise<void> {
  const drawn: Drawn[] = [];
  const toSettle: string[] = [];
  for (const chart of workbook.names(/^xl\/charts\/chart\d*\.xml$/)) {
    const xml = await workbook.text(chart);
    if (xml.includes(FIGURES_TO_COME)) toSettle.push(chart);
    else if (!xml.includes("numCache")) continue;
    for (const holder of elementsIn(await workbook.part(chart), "numRef")) {
      const cells = elementsIn(holder, "f")[0]?.textContent ?? "";
      const range = readRange(cells) ?? readRange(cells.replace(/!(.+)$/, "!$1:$1"));
      if (range && parts.has(range.name)) drawn.push({ chart, holder, range, figures: new Map() });
    }
  }
  for (const [sheet, part] of parts) {
    const ofSheet = drawn.filter(({ range }) => range.name === sheet);
    if (!ofSheet.length) continue;
    scanSheet(await workbook.text(part), {
      cell: ({ column, row, value, head }) => {
        if (!value || (attributeOf({ head }, "t") ?? "n") !== "n") return;
        for (const { range, figures } of ofSheet)
          if (isWithin(range, column, row))
            figures.set((row - range.fromRow) * widthOf(range) + column - range.fromColumn, value);
      },
    });
  }
  for (const one of drawn) for (const cache of elementsIn(one.holder, "numCache")) fill(cache, one);
  for (const chart of toSettle) {
    const ofChart = drawn.filter(
      (one) => one.chart === chart && ["val", "yVal"].includes(one.holder.parentNode?.localName ?? ""),
    );
    workbook.write(chart, settled(await workbook.text(chart), ofChart));
  }
}

function settled(xml: string, drawn: readonly Drawn[]): string {
  let [least, most] = [Number.POSITIVE_INFINITY, 0];
  for (const { figures } of drawn)
    for (const figure of figures.values())
      [least, most] = [Math.min(least, Number(figure)), Math.max(most, Number(figure))];
  const hasOwnBeginning = !xml.includes("<c:barChart>") || xml.includes("<c:min ");
  return xml
    .replace(FIGURES_TO_COME, hasOwnBeginning ? "" : beginningOfBars(least, most))
    .replace(/(<c:numFmt formatCode=")([^"]*)(" sourceLinked=")1/, (written, head, format, link) => {
      const ofSteps = formatOfSteps(format, most);
      return ofSteps === format ? written : `${head}${ofSteps}${link}0`;
    });
}

const widthOf = ({ fromColumn, toColumn }: Drawn["range"]) => toColumn - fromColumn + 1;

function fill(cache: Element, { range, figures }: Drawn): void {
  remove(...elementsIn(cache, "pt"));
  const count = widthOf(range) * (range.toRow - range.fromRow + 1);
  elementsIn(cache, "ptCount")[0]?.setAttribute("val", String(count));
  const [behind = null] = elementsIn(cache, "extLst");
  for (const [place, figure] of figures) {
    const point = elementLike(cache, "pt");
    point.setAttribute("idx", String(place));
    point.appendChild(elementLike(cache, "v", figure));
    cache.insertBefore(point, behind);
  }
}
