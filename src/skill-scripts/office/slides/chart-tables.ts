/* Behind each chart lies a table, from which PowerPoint draws it anew when somebody changes it there. */
import { asChartLine } from "../../../shared/text-direction/index.ts";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { linksOf, targetOf } from "../package-links.ts";
import { fittedLine, legendWithoutLines } from "../scatter-lines.ts";
import type { Chart } from "./deck.ts";

const SHEET = "xl/worksheets/sheet1.xml";
const SERIES = /<c:(val|yVal)>.*?<c:f>[^<]*\$([A-Z]+)\$\d+<\/c:f>(.*?)<\/c:\1>/gs;

/** In the colour of the slide: a line would run through its own figures wherever it turns upwards. */
const LABEL_GROUND = '<c:spPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></c:spPr>';
const LINE_LABELS = /(?<=<c:lineChart>.*<c:dLbls><c:numFmt [^>]*>)/gs;

/** What the library writes for the axis of labels, and no axis of figures may have. */
const OF_LABELS = /<c:(?:auto|lblAlgn|noMultiLvlLbl) [^>]*>/g;
/** On that axis. Its figures have decimals of their own. */
const FORMAT_ALONG = /<c:numFmt formatCode="[^"]*" sourceLinked="1"\/>/;

function withLines(xml: string, chart: Chart): string {
  const toDraw = [...chart.series];
  return (
    xml
      .replace(OF_LABELS, "")
      .replace(FORMAT_ALONG, '<c:numFmt formatCode="General" sourceLinked="0"/>')
      // Where values lie below zero, the figures of the axis would stand among the points.
      .replace(/(?<=<c:tickLblPos val=")nextTo/g, "low")
      .replace(/(<c:ser>.*?)(<c:xVal>.*?<\/c:xVal>)/gs, (_, look: string, along: string) => {
        const [, colour = ""] = /srgbClr val="(\w+)"/.exec(look) ?? [];
        const { values = [] } = toDraw.shift() ?? {};
        const own = chart.labels.filter((_, place) => values[place] !== null);
        const line = fittedLine(chart, colour, Math.min(...(own.length ? own : chart.labels).map(Number)));
        // LibreOffice draws it along all figures here, also those that only other series have a value for.
        const ownAlong = along.replace(/<c:pt idx="(\d+)">.*?<\/c:pt>/g, (point, place) =>
          values[place] === null ? "" : point,
        );
        return look + line + (line ? ownAlong : along);
      })
      .replace(/<c:legendPos [^>]*>/, (place) => place + legendWithoutLines(chart, chart.series.length))
  );
}

/** The library leaves a 0 out there, and writes an empty number for a missing value. Arabic words need their order. */
export async function mendChartTables(deck: OfficePackage, charts: readonly Chart[]): Promise<void> {
  const numberOf = (name: string) => Number(/\d+/.exec(name));
  const names = deck.names(/^ppt\/charts\/chart\d+\.xml$/);
  names.sort((one, other) => numberOf(one) - numberOf(other));
  for (const [index, name] of names.entries()) {
    const [asked, written] = [charts[index], await deck.text(name)];
    const chart = asked?.type === "scatter" ? withLines(written, asked) : written;
    const zeros = new Set(
      [...chart.matchAll(SERIES)].flatMap(([, , column, values = ""]) =>
        [...values.matchAll(/<c:pt idx="(\d+)"><c:v>0<\/c:v>/g)].map(
          ([, place]) => `${column}${Number(place) + 2}`,
        ),
      ),
    );
    const mended = chart
      .replace(/<c:pt idx="\d+"><c:v><\/c:v><\/c:pt>/g, "")
      .replace(LINE_LABELS, LABEL_GROUND)
      // The library names the typeface for Latin letters alone, and Arabic ones would have another than on the rest of the slide.
      .replace(/<a:latin typeface="([^"]*)"\/>(?!\s*<a:(?:ea|cs)\b)/g, '$&<a:cs typeface="$1"/>')
      .replace(/(?<=<(?:a:t|c:v)>)[^<]+/g, (text) => escapeXml(asChartLine(decodeXml(text))));
    deck.write(name, mended);
    for (const link of elementsIn(await linksOf(deck, name), "Relationship")) {
      const part = targetOf(name, link);
      const table = await OfficePackage.open(await deck.bytes(part), part);
      const cells = (await table.text(SHEET)).replace(
        /<c r="([A-Z]+\d+)"><v><\/v><\/c>/g,
        (_, place: string) => (zeros.has(place) ? `<c r="${place}"><v>0</v></c>` : ""),
      );
      table.write(SHEET, cells);
      deck.write(part, await table.save());
    }
  }
}
