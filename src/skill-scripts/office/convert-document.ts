import { convertWithLibreOffice } from "./libre-office.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "./office-call.ts";
import { OfficePackage, readDocument } from "./office-package.ts";
import { earlyDatesAsText } from "./sheets/early-dates.ts";
import { joinPieces } from "./sheets/join-pieces.ts";
import { momentsAsDates } from "./sheets/moments-as-text.ts";
import { datesTooEarly } from "./sheets/times.ts";
import { deadReferences } from "./word/places.ts";

const MAIL_SOURCE =
  'LibreOffice would print the source of a mail, each attachment as pages of letters. Save the text that "$TOVIX_EXTRACT_SCRIPT" --text gives of it as a .txt file, and convert that.';

export const convertDocument = officeCommand(["FILE OUTPUT"], async (call) => {
  const source = call.input();
  const output = call.output(".pdf", ".docx", ".xlsx", ".pptx", ".odt", ".ods", ".odp", ".rtf");
  if ([".eml", ".msg"].includes(extensionOf(source))) throw refusal("WRONG_FORMAT", MAIL_SOURCE);
  const formats = { from: extensionOf(source), to: extensionOf(output) };
  const content = await readDocument(source);
  const converted = await convertWithLibreOffice(content, formats, call.env);
  if (formats.to !== ".xlsx")
    return { ...(await writeOutput(output, converted)), ...(await errorsInText(content, formats)) };
  const workbook = await OfficePackage.open(converted, output);
  await joinPieces(workbook);
  if ([".csv", ".tsv"].includes(formats.from)) await momentsAsDates(workbook);
  // Excel's own files have none.
  const early = formats.from.startsWith(".xl") ? [] : await earlyDatesAsText(workbook);
  return { ...(await writeOutput(output, await workbook.save())), ...datesTooEarly(early) };
});

/** A PDF goes to others, who would be the first to read "Reference source not found" there. */
async function errorsInText(content: Uint8Array, { from, to }: { from: string; to: string }) {
  if (!from.startsWith(".do") || to !== ".pdf") return {};
  // LibreOffice also reads older files, and mends damaged ones.
  const file = await OfficePackage.open(content, "document.docx").catch(() => null);
  const referencesToCheck = file ? await deadReferences(file, true) : {};
  return Object.keys(referencesToCheck).length > 0 && { referencesToCheck };
}
