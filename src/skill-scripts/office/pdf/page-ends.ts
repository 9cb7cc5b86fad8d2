import { writtenTextsOf } from "../../../shared/pdf-glyphs/index.ts";
import { openPdf } from "./shown-pages.ts";

/** In letters, with those of its header and footer. */
const SHORT_PAGE = 400;
/** Of the height of a page. Further up, the text was meant to end there. */
const FOOT = 0.25;

interface Piece {
  readonly text: string;
  readonly font: string;
  readonly height: number;
}

interface Line {
  readonly place: number;
  readonly texts: string[];
  readonly pieces: Piece[];
}

interface Page {
  readonly text: string;
  readonly height: number;
  readonly lines: Line[];
}

/** LibreOffice doesn't always keep a heading with its text where the file says so. */
const HEADINGS_AT_FOOT =
  "These look like headings at the end of a page in the PDF, with their text on the next one. Where that is so, put <w:pageBreakBefore/> into the w:pPr of each, behind any w:pStyle, w:keepNext and w:keepLines, in a copy of the Word file that is only for the PDF, and convert that copy.";

/** Of a printed text. */
export function pageEndsToCheck(pages: readonly Page[]): object {
  const headings = headingsAtFoot(pages);
  const [before = "", last = ""] = pages.length > 1 ? pages.slice(-2).map(shownOn) : [];
  // Of letters with a page each, the last one is as long as the others.
  const isLeftOver = last.length <= Math.min(SHORT_PAGE, before.length / 2);
  return {
    ...(headings.length > 0 && { headingsAtFoot: { headings, note: HEADINGS_AT_FOOT } }),
    // It may have no more than the signatures of a contract.
    ...(last && isLeftOver && { aloneOnLastPage: last }),
  };
}

const shownOn = ({ lines }: Page) =>
  lines
    .map(textOf)
    .join("\n")
    .replace(/_{3,}|\.{4,}/g, "___");

export async function pagesOf(pdf: Buffer): Promise<Page[]> {
  const { document, library } = await openPdf(pdf);
  try {
    const pages: Page[] = [];
    for (let number = 1; number <= document.numPages; number += 1) {
      const page = await document.getPage(number);
      const lines = new Map<number, Line>();
      let text = "";
      for (const written of await writtenTextsOf(page, library)) {
        text += written.text + (written.items.some(({ hasEOL }) => hasEOL) ? "\n" : "");
        if (!written.text.trim()) continue;
        const place = Math.round(written.items[0]?.transform[5]);
        const line = lines.get(place) ?? { place, texts: [], pieces: [] };
        line.texts.push(written.text);
        for (const { str, fontName, height } of written.items)
          if (str.trim()) line.pieces.push({ text: str, font: fontName, height: Math.round(height) });
        lines.set(place, line);
      }
      const [, bottom = 0, , top = 0] = page.view;
      pages.push({
        text,
        height: top - bottom,
        lines: [...lines.values()].sort((a, b) => b.place - a.place),
      });
      page.cleanup();
    }
    return pages;
  } finally {
    await document.destroy();
  }
}

const textOf = ({ texts }: Line) => texts.join(" ").replace(/\s+/g, " ").trim();
const lookOf = ({ font, height }: Piece) => `${font} ${height}`;
const hasLetters = ({ text }: Piece) => /\p{L}/u.test(text);
/** Names in Latin letters have a font of their own in a Chinese or Arabic text. */
const isCased = ({ text }: Piece) => /\p{Lu}|\p{Ll}/u.test(text);

/** By their look, which is not that of the text. */
function headingsAtFoot(pages: readonly Page[]): string[] {
  // Headers and footers stand in the same place on several pages.
  const keyOf = (line: Line) => `${line.place} ${textOf(line).replace(/\p{N}+/gu, "0")}`;
  const seen = new Map<string, number>();
  for (const key of pages.flatMap(({ lines }) => lines.map(keyOf))) seen.set(key, (seen.get(key) ?? 0) + 1);
  const texts = pages.map(({ lines }) => lines.filter((line) => seen.get(keyOf(line)) === 1));
  const pieces = texts.flat().flatMap((line) => line.pieces.filter(hasLetters));
  const usual = [true, false].map((cased) => usualOf(pieces.filter((piece) => isCased(piece) === cased)));
  const isUsual = (piece: Piece) => usual.some((one) => one && lookOf(one) === lookOf(piece));
  const smallest = Math.min(...usual.flatMap((one) => one?.height ?? []));
  const isHeading = (line: Line) => {
    const words = line.pieces.filter(hasLetters);
    const isOther = words.length > 0 && words.every((one) => !isUsual(one) && one.height >= smallest);
    // The last words of a paragraph may be in another font, too.
    return isOther && !/\p{STerm}$/u.test(textOf(line));
  };
  return texts.flatMap((lines, index) => {
    const [above, last] = lines.slice(-2);
    const next = texts[index + 1]?.[0];
    if (!above || !last || !next || last.place > (pages[index]?.height ?? 0) * FOOT) return [];
    return isHeading(last) && !isHeading(above) && next.pieces.some(isUsual) ? [textOf(last)] : [];
  });
}

function usualOf(pieces: readonly Piece[]): Piece | undefined {
  const letters = new Map<string, number>();
  for (const piece of pieces)
    letters.set(lookOf(piece), (letters.get(lookOf(piece)) ?? 0) + piece.text.length);
  const most = Math.max(...letters.values());
  return pieces.find((piece) => letters.get(lookOf(piece)) === most);
}
