/* Where a formula has no room, LibreOffice draws all of it, lets only a part be seen, and says nothing. */
import { decodePDFRawStream, PDFDocument, PDFRawStream } from "pdf-lib";

/** As LibreOffice writes them: the rectangle in which all that follows is seen, if it is one, and where a text begins. */
const STEP =
  /(?:(?<from>-?[\d.]+) -?[\d.]+ (?<height>-?[\d.]+) re\n)?W\*? n|(?:[\d.-]+ ){0,4}-?[\d.]+ (?<place>-?[\d.]+) T[dm]/g;
/** In points. Of smaller letters, so much above the line that they stand on tells them. */
const LETTER = 3;
const ROUNDED = 1;

const CUT_OFF =
  "On these pages a formula or a line is cut off, and perhaps nothing of it can be read. Don't hand the PDF over like that: look at the pages. " +
  'Where its paragraph or its row has a fixed height (w:lineRule or w:hRule is "exact"), Word cuts it off too: write "atLeast" there. Else put a word behind the formula, or tell the user, who can print the file in Word.';

const WHOLE_PAGE = [-Infinity, Infinity] as const;

function cutsText(drawn: string): boolean {
  let [bottom, top]: readonly [number, number] = WHOLE_PAGE;
  for (const { groups: { place, from, height } = {} } of drawn.matchAll(STEP)) {
    if (place === undefined)
      [bottom, top] = from === undefined ? WHOLE_PAGE : [Number(from), Number(from) + Number(height)];
    else if (Number(place) < bottom - ROUNDED || Number(place) > top - LETTER) return true;
  }
  return false;
}

/** What the agent must know of a text that LibreOffice has printed. */
export async function cutOffInText(pdf: Uint8Array): Promise<object> {
  const document = await PDFDocument.load(pdf, { updateMetadata: false });
  const pages = document.getPages().flatMap((page, index) => {
    const drawing = page.node.Contents();
    if (!(drawing instanceof PDFRawStream)) return [];
    return cutsText(Buffer.from(decodePDFRawStream(drawing).decode()).toString("latin1")) ? [index + 1] : [];
  });
  return pages.length ? { cutOff: { pages, note: CUT_OFF } } : {};
}
