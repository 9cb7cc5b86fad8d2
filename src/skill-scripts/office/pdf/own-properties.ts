import { PDFDict, PDFDocument, PDFName, PDFRef } from "pdf-lib";
import { dropPhotoNotes } from "./photo-notes.ts";

/** They stand in a window that few who send a PDF ever open. The title stays: it is shown above the pages. */
const UNSEEN = ["Author", "Subject", "Keywords"].map((name) => PDFName.of(name));
const METADATA = PDFName.of("Metadata");

/**
 * A PDF without what LibreOffice has taken over from the properties of the file. Like its comments, that was written for those
 * who work on it. It and browsers also take over what cameras have noted in photos.
 */
export async function withoutProperties(content: Buffer): Promise<{ content: Buffer; title: string }> {
  const pdf = await PDFDocument.load(content, { updateMetadata: false });
  const title = pdf.getTitle()?.trim() ?? "";
  const { context, catalog } = pdf;
  const hasNotes = dropPhotoNotes(pdf);
  const about = context.lookup(context.trailerInfo.Info);
  const hasProperties = about instanceof PDFDict && UNSEEN.some((name) => about.has(name));
  if (!hasProperties && !hasNotes) return { content, title };
  if (hasProperties) {
    for (const name of UNSEEN) about.delete(name);
    // Newer versions write them here once more.
    const metadata = catalog.get(METADATA);
    if (metadata instanceof PDFRef) context.delete(metadata);
    catalog.delete(METADATA);
  }
  return { content: Buffer.from(await pdf.save({ updateFieldAppearances: false })), title };
}
