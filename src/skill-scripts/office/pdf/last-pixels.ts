import { decodePDFRawStream, type PDFDocument, PDFName, PDFRawStream, PDFRef } from "pdf-lib";

/** The width and height of a rectangle outside of which nothing shows. The first is what lies between the margins of its page. */
const SHOWN = /(?<=^\S+ \S+ )(\S+) (\S+)(?= re\nW)/gm;
/** How large a pixel of the web page is there. What is drawn by itself, such as a part that lets others shine through, has a 1. */
const PIXEL = /(?<= n\nq\n)(?!1 )(\S+) 0 0 \1 /;
/** Of a pixel. So much may come from rounding. */
const ROUNDED = 0.01;

/**
 * A browser lays out a web page in whole pixels, and shows only so much of the last ones as there is between the margins: frames
 * and tables that reach these had a thin line there, or none. Here these pixels show as a whole.
 */
export function showLastPixels(pdf: PDFDocument): void {
  for (const { node } of pdf.getPages()) {
    const [place, stream] = [node.get(PDFName.of("Contents")), node.Contents()];
    if (!(place instanceof PDFRef && stream instanceof PDFRawStream)) continue;
    const drawing = Buffer.from(decodePDFRawStream(stream).decode()).toString("latin1");
    const pixel = Number(PIXEL.exec(drawing)?.[1]);
    if (!pixel) continue;
    const whole = (side: string) => Math.ceil(Number(side) / pixel - ROUNDED) * pixel;
    const mended = drawing.replace(SHOWN, (_, width, height) => `${whole(width)} ${whole(height)}`);
    pdf.context.assign(place, pdf.context.flateStream(Buffer.from(mended, "latin1")));
  }
}
