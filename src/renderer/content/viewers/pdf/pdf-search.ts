import type { PDFDocumentProxy } from "./pdf-library.ts";

/** How often a text stands in another; occurrences don't overlap. */
export function countOccurrences(text: string, query: string): number {
  return query ? text.toLowerCase().split(query).length - 1 : 0;
}

export interface PdfSearch {
  /**
   * The number of the page of each occurrence, in their order. Null when the search was no longer wanted before it
   * came to its end.
   */
  find(query: string, isWanted: () => boolean): Promise<number[] | null>;
}

export function createPdfSearch(document: PDFDocumentProxy): PdfSearch {
  const texts = new Map<number, Promise<string>>();
  const readPage = async (number: number): Promise<string> => {
    const { items } = await (await document.getPage(number)).getTextContent();
    return items.map((item) => ("str" in item ? item.str : "")).join(" ");
  };
  const textOf = (number: number): Promise<string> => {
    const text = texts.get(number) ?? readPage(number);
    texts.set(number, text);
    return text;
  };
  return {
    async find(query, isWanted) {
      const matches: number[] = [];
      for (let number = 1; number <= document.numPages; number++) {
        if (!isWanted()) return null;
        // A page that can't be read has nothing to find.
        const text = await textOf(number).catch(() => "");
        matches.push(...Array<number>(countOccurrences(text, query)).fill(number));
      }
      return isWanted() ? matches : null;
    },
  };
}
