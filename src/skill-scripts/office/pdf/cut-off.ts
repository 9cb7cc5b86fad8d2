/* Where a formula has no room, LibreOffice draws all of it, lets only a part be seen, and says nothing. */
import { decodePDFRawStream, PDFDocument, PDFRawStream } from "pdf-lib";

/**
 * As LibreOffice writes them: what keeps the state of the page and brings it back, what moves all that follows, the rectangle in
 * which all that follows is seen, if it is one, and where a text begins.
 */
const STEP =
  /(?<!\S)(?:(?<kept>q)|(?<back>Q)|(?<moved>(?:[\d.-]+ ){6})cm|(?:(?<!re\s)(?<seen>(?:[\d.-]+ ){4})re\s)?W\*? n|(?<place>(?:[\d.-]+ ){2}|(?:[\d.-]+ ){6})T[dm])(?!\S)/g;
/** In points. Of smaller letters, so much above the line that they stand on tells them. */
const LETTER = 3;
const ROUNDED = 1;

const CUT_OFF =
  "On these pages a formula or a line is cut off, and perhaps nothing of it can be read. Don't hand the PDF over like that: look at the pages. " +
  'Where its paragraph or its row has a fixed height (w:lineRule or w:hRule is "exact"), Word cuts it off too: write "atLeast" there. Else put a word behind the formula, or tell the user, who can print the file in Word.';

/** As a PDF writes where things are drawn: how far each way leads to the right and up, and where it begins. */
type Way = readonly [number, number, number, number, number, number];

interface State {
  readonly way: Way;
  readonly bottom: number;
  readonly top: number;
}

const WHOLE_PAGE: State = { way: [1, 0, 0, 1, 0, 0], bottom: -Infinity, top: Infinity };

const numbersIn = (text: string) => text.trim().split(" ").map(Number);

const heightOf = ([, right, , up, , start]: Way, x: number, y: number) => right * x + up * y + start;

const within = ([a, b, c, d, e, f]: Way, [g, h, i, j, k, l]: Way): Way => [
  a * g + b * i,
  a * h + b * j,
  c * g + d * i,
  c * h + d * j,
  e * g + f * i + k,
  e * h + f * j + l,
];

function seenWithin({ way, bottom, top }: State, rectangle: string): State {
  const [x = 0, y = 0, width = 0, height = 0] = numbersIn(rectangle);
  const corners = [x, x + width].flatMap((side) => [y, y + height].map((end) => heightOf(way, side, end)));
  return { way, bottom: Math.max(bottom, Math.min(...corners)), top: Math.min(top, Math.max(...corners)) };
}

function isTextCut({ way, bottom, top }: State, place: string): boolean {
  const numbers = numbersIn(place);
  const ofText = within((numbers.length === 2 ? [1, 0, 0, 1, ...numbers] : numbers) as unknown as Way, way);
  const line = ofText[5];
  // Letters may be turned, or stand on their heads.
  const letter = line + (LETTER * ofText[3]) / (Math.hypot(ofText[2], ofText[3]) || 1);
  return Math.min(line, letter) < bottom - ROUNDED || Math.max(line, letter) > top;
}

function cutsText(drawn: string): boolean {
  const kept: State[] = [];
  let state = WHOLE_PAGE;
  for (const { groups: { kept: isKept, back, moved, seen, place } = {} } of drawn.matchAll(STEP)) {
    if (isKept) kept.push(state);
    else if (back) state = kept.pop() ?? WHOLE_PAGE;
    else if (moved) state = { ...state, way: within(numbersIn(moved) as unknown as Way, state.way) };
    else if (seen) state = seenWithin(state, seen);
    else if (place && isTextCut(state, place)) return true;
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
