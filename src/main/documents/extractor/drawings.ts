import { joinParts, markdownTable, ourWords } from "./markdown.ts";
import type { OfficePackage } from "./office-package.ts";
import { textIn } from "./office-text.ts";
import { attribute, child, outermost, type XmlElement } from "./xml.ts";

/** The words and figures of a part's diagrams and charts, which stand in parts of their own. */
export const drawingsOf = async (office: OfficePackage, part: string): Promise<string[]> => [
  ...(await office.relatedElements(part, "diagramData", "ptLst")).map(diagramText),
  ...(await office.relatedElements(part, "chart", "chart")).map(chartText),
];

const diagramText = (points: XmlElement): string =>
  outermost(points, "p")
    .flatMap((paragraph) => textIn(paragraph).trim() || [])
    .join("\n");

/** The title, and the values that were saved with the chart: one row a series. */
function chartText(chart: XmlElement): string {
  const valuesOf = (series: XmlElement | undefined, ...names: string[]) => {
    const values: string[] = [];
    const [holder] = series ? outermost(series, ...names) : [];
    // A point without a value is left out of the file. Of several levels of names the first is the nearest.
    for (const point of holder ? outermost(holder, "pt") : [])
      values[Number(attribute(point, "idx"))] ??= child(point, "v")?.text ?? "";
    return values;
  };
  const allSeries = outermost(chart, "ser");
  const rows = allSeries.map((series) => [valuesOf(series, "tx")[0], ...valuesOf(series, "val", "yVal")]);
  const title = child(chart, "title");
  const head = [ourWords("Chart"), ...valuesOf(allSeries[0], "cat", "xVal")];
  return joinParts([
    title ? textIn(title).trim() : "",
    rows.length > 0 ? markdownTable([head, ...rows]) : "",
  ]);
}
