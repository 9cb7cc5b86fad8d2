import { PDFDict, PDFDocument, PDFName, PDFRef } from "pdf-lib";
import { dropPhotoNotes } from "./photo-notes.ts";

/** The others, such as the author, stand in a window that few who send a PDF ever open. The title is shown above the pages. */
const KEPT = ["Title", "Creator", "Producer", "CreationDate", "ModDate", "Trapped"].map((name) =>
  PDFName.of(name),
);
const METADATA = PDFName.of("Metadata");

/**
 * A PDF without what LibreOffice has taken over from the properties of the file. Like its comments, that was written for those
 * who work on it. It and browsers also take over what cameras have noted in photos.
 */
export async function withoutProperties(content: Buffer): Promise<{ content: Buffer; title: string }> {
  const pdf = await PDFDocument.load(content, { updateMetadata: false });
  const title = pdf.getTitle()?.trim() ?? "";
  const hasNotes = dropPhotoNotes(pdf);
  const hasProperties = dropProperties(pdf);
  if (!hasProperties && !hasNotes) return { content, title };
  if (hasProperties) dropMetadata(pdf);
  return { content: Buffer.from(await pdf.save({ updateFieldAppearances: false })), title };
}

/** Answers whether there were any. */
function dropProperties({ context }: PDFDocument): boolean {
  const about = context.lookup(context.trailerInfo.Info);
  if (!(about instanceof PDFDict)) return false;
  const unseen = about.keys().filter((name) => !KEPT.includes(name));
  for (const name of unseen) dropEntry(about, name);
  return unseen.length > 0;
}

/** Newer programs write the properties here once more. */
const dropMetadata = ({ catalog }: PDFDocument) => dropEntry(catalog, METADATA);

/** What stands in an object of its own would stay in the file. */
function dropEntry(entries: PDFDict, name: PDFName): void {
  const value = entries.get(name);
  if (value instanceof PDFRef) entries.context.delete(value);
  entries.delete(name);
}

/** Takes out who made the file, and who wrote its comments, which stay. */
export function unsign(pdf: PDFDocument): void {
  dropProperties(pdf);
  dropMetadata(pdf);
  for (const page of pdf.getPages())
    for (const reference of page.node.Annots()?.asArray() ?? []) {
      const note = pdf.context.lookup(reference);
      // Of a form's field this is its own name.
      const isField = note instanceof PDFDict && note.get(PDFName.of("Subtype")) === PDFName.of("Widget");
      if (note instanceof PDFDict && !isField) dropEntry(note, PDFName.of("T"));
    }
}
