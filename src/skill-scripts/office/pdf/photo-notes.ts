import { type PDFDocument, PDFName, PDFRawStream, PDFRef } from "pdf-lib";
import { photosIn } from "../../../shared/pdf-objects/index.ts";
import { withoutNotes } from "./whole-photo.ts";

const METADATA = PDFName.of("Metadata");

/**
 * A photo comes into a PDF with all that its camera has noted, such as where it was taken, and no page shows that. Its pixels stay as
 * they are. Answers whether there was anything to take out.
 */
export function dropPhotoNotes(pdf: PDFDocument): boolean {
  let isChanged = false;
  for (const { reference, stream, jpeg, notes } of photosIn(pdf)) {
    const bare = withoutNotes(Buffer.from(jpeg));
    const isNoted = bare !== null && bare.length < jpeg.length;
    if (!isNoted && notes.length === 0) continue;
    isChanged = true;
    const dict = stream.dict.clone();
    const beside = dict.get(METADATA);
    if (beside instanceof PDFRef) pdf.context.delete(beside);
    dict.delete(METADATA);
    // It may have been packed once more, and stays so where nothing is taken out of it: a damaged one may not unpack.
    if (isNoted && jpeg !== stream.contents) {
      dict.delete(PDFName.of("DecodeParms"));
      dict.set(PDFName.of("Filter"), PDFName.of("DCTDecode"));
    }
    pdf.context.assign(reference, PDFRawStream.of(dict, isNoted ? bare : stream.contents));
  }
  return isChanged;
}
