/* What a PDF holds as its writer has put it there. */
import { decodePDFRawStream, PDFArray, type PDFDocument, PDFName, PDFRawStream, type PDFRef } from "pdf-lib";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";

/** Of a locked document, since the library that knows its objects knows no locks. Null for a damaged one. */
export async function copyWithoutLock(document: PDFDocumentProxy): Promise<Uint8Array | null> {
  // The copy of a single source has its lock too. A second one without a document adds nothing but lifts that.
  const sources = [{ document: null }, {} as { document: null }];
  return await document.extractPages(sources);
}

export interface PhotoInPdf {
  readonly reference: PDFRef;
  readonly stream: PDFRawStream;
  /** With all that a camera has noted in it. */
  readonly jpeg: Uint8Array;
  /** What a program has noted beside it. */
  readonly notes: Uint8Array;
}

export const photosIn = ({ context }: PDFDocument): PhotoInPdf[] =>
  context.enumerateIndirectObjects().flatMap(([reference, stream]) => {
    if (!(stream instanceof PDFRawStream)) return [];
    const entry = (name: string) => stream.dict.lookup(PDFName.of(name));
    const filter = entry("Filter");
    const filters = filter instanceof PDFArray ? filter.asArray() : [filter];
    if (entry("Subtype") !== PDFName.of("Image") || filters.pop() !== PDFName.of("DCTDecode")) return [];
    const packed = stream.dict.clone();
    packed.set(PDFName.of("Filter"), context.obj(filters));
    const notes = entry("Metadata");
    return {
      ...{ reference, stream },
      jpeg: filters.length > 0 ? unpacked(PDFRawStream.of(packed, stream.contents)) : stream.contents,
      notes: notes instanceof PDFRawStream ? unpacked(notes) : new Uint8Array(),
    };
  });

/** Empty where that is damaged. */
function unpacked(stream: PDFRawStream): Uint8Array {
  try {
    return decodePDFRawStream(stream).decode();
  } catch {
    return new Uint8Array();
  }
}
