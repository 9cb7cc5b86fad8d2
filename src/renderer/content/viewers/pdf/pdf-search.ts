import {
  type DrawnGlyph,
  followGlyphs,
  hasTextFromTheRight,
  withWrittenLines,
} from "../../../../shared/pdf-glyphs/index.ts";
import { forSearch } from "../../../../shared/values/index.ts";
import { loadPdfLibrary, type PDFDocumentProxy, type PDFPageProxy } from "./pdf-library.ts";

/** How often a text stands in another; occurrences don't overlap. */
const countOccurrences = (text: string, query: string): number => (query ? text.split(query).length - 1 : 0);

/** Lines and typefaces part a text anywhere, so blanks don't count, nor do accents and vowel signs. */
const searchable = (text: string): string => forSearch(text.normalize("NFKD").replace(/[\s\p{M}]/gu, ""));

export interface PdfSearch {
  /**
   * The number of the page of each occurrence, in their order. Null when the search was no longer wanted before it
   * came to its end.
   */
  find(query: string, isWanted: () => boolean): Promise<number[] | null>;
}

export function createPdfSearch(document: PDFDocumentProxy): PdfSearch {
  const texts = new Map<number, Promise<string>>();
  const readPage = async (number: number): Promise<string> =>
    searchable(await textOfPage(await document.getPage(number)));
  const textOf = (number: number): Promise<string> => {
    const text = texts.get(number) ?? readPage(number);
    texts.set(number, text);
    return text;
  };
  return {
    async find(query, isWanted) {
      const wanted = searchable(query);
      const matches: number[] = [];
      for (let number = 1; number <= document.numPages; number++) {
        if (!isWanted()) return null;
        // A page that can't be read has nothing to find.
        const text = await textOf(number).catch(() => "");
        matches.push(...Array<number>(countOccurrences(text, wanted)).fill(number));
      }
      return isWanted() ? matches : null;
    },
  };
}

async function textOfPage(page: PDFPageProxy): Promise<string> {
  const items = (await page.getTextContent()).items.filter((item) => "str" in item);
  const viewport = page.getViewport({ scale: 1 });
  const texts = items.map(({ str, transform, width }) => {
    const [left = 0, y = 0] = viewport.convertToViewportPoint(transform[4], transform[5]);
    return { text: str, left, right: left + width, y };
  });
  if (!texts.some(({ text }) => hasTextFromTheRight(text))) return texts.map(({ text }) => text).join("");
  const library = await loadPdfLibrary();
  const glyphs: DrawnGlyph[] = [];
  followGlyphs(await page.getOperatorList(), page, library, (glyph) => glyphs.push(glyph));
  return withWrittenLines(texts, glyphs, (line) => line)
    .map(({ text }) => text)
    .join("");
}
