import { writtenTextsOf } from "../../../../shared/pdf-glyphs/index.ts";
import { forFinding } from "../../../../shared/values/index.ts";
import { loadPdfLibrary, type PDFDocumentProxy, type PDFPageProxy } from "./pdf-library.ts";

/** How often a text stands in another; occurrences don't overlap. */
const countOccurrences = (text: string, query: string): number => (query ? text.split(query).length - 1 : 0);

/** Lines and typefaces part a text anywhere, so blanks don't count, nor do accents and vowel signs. */
const searchable = (text: string): string => forFinding(text.normalize("NFKD").replace(/[\s\p{M}]/gu, ""));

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

const textOfPage = async (page: PDFPageProxy): Promise<string> =>
  (await writtenTextsOf(page, await loadPdfLibrary())).map(({ text }) => text).join("");
