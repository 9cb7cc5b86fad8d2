/* Behind each chart lies a table, from which PowerPoint draws it anew when somebody changes it there. */
import { asChartLine } from "../../../shared/text-direction/index.ts";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { linksOf, targetOf } from "../package-links.ts";

const SHEET = "xl/worksheets/sheet1.xml";
const SERIES = /<c:val>.*?<c:f>[^<]*\$([A-Z]+)\$\d+<\/c:f>(.*?)<\/c:val>/gs;

/** In the colour of the slide: a line would run through its own figures wherever it turns upwards. */
const LABEL_GROUND = '<c:spPr><a:solidFill><a:schemeClr val="bg1"/></a:solidFill></c:spPr>';
const LINE_LABELS = /(?<=<c:lineChart>.*<c:dLbls><c:numFmt [^>]*>)/gs;

/** The library leaves a 0 out there, and writes an empty number for a missing value. Arabic words need their order. */
export async function mendChartTables(deck: OfficePackage): Promise<void> {
  for (const name of deck.names(/^ppt\/charts\/chart\d+\.xml$/)) {
    const chart = await deck.text(name);
    const zeros = new Set(
      [...chart.matchAll(SERIES)].flatMap(([, column, values = ""]) =>
        [...values.matchAll(/<c:pt idx="(\d+)"><c:v>0<\/c:v>/g)].map(
          ([, place]) => `${column}${Number(place) + 2}`,
        ),
      ),
    );
    const mended = chart
      .replace(/<c:pt idx="\d+"><c:v><\/c:v><\/c:pt>/g, "")
      .replace(LINE_LABELS, LABEL_GROUND)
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
