import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import type { Painting } from "../pdf/shown-pages.ts";
import { MAIN } from "./clause-numbers.ts";

interface Picture extends Pick<Painting, "context"> {
  readonly width: number;
  readonly height: number;
  readonly scale: number;
}

/** Paper is drawn white. */
const INK = 250;

/** How much of a page is in use between its margins, lines to write on too. */
export async function pageFilled(
  file: OfficePackage,
  page: PDFPageProxy,
  { context, width, height, scale }: Picture,
): Promise<string> {
  const margins = elementsIn(await file.part(MAIN), "pgMar").at(-1);
  const [above = 0, below = 0] = ["w:top", "w:bottom"].map(
    (name) => Math.abs(Number(margins?.getAttribute(name))) / 20,
  );
  const end = height - Math.max(below, await topOfFooter(page, height));
  const { data } = context.getImageData(
    0,
    Math.floor(above * scale),
    Math.floor(width * scale),
    Math.floor((end - above) * scale),
  );
  const rows = (data.findLastIndex((value) => value < INK) + 1) / (4 * Math.floor(width * scale));
  return `${Math.ceil((100 * rows) / ((height - above - below) * scale))}%`;
}

/** In points from the foot of the page. Where the margin is small, it stands further up than that. */
async function topOfFooter(page: PDFPageProxy, height: number): Promise<number> {
  const { items } = await page.getTextContent({ includeMarkedContent: true });
  const besides: boolean[] = [];
  const lines = items.flatMap((item) => {
    if ("str" in item) return { isText: !besides.at(-1), bottom: Number(item.transform[5]), ...item };
    // So a PDF marks what is no part of its text, such as footers and the numbers of its lines.
    if (item.type === "endMarkedContent") besides.pop();
    else besides.push(besides.at(-1) || Reflect.get(item, "tag") === "Artifact");
    return [];
  });
  const texts = lines.filter(({ isText, str }) => isText && str.trim());
  const endOfText = Math.min(height / 2, ...texts.map(({ bottom }) => bottom));
  const footer = lines.filter(({ isText, bottom }) => !isText && bottom < endOfText);
  // Many have a line drawn above them.
  return Math.max(0, ...footer.map((line) => line.bottom + 2 * line.height));
}
