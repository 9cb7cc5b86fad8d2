import { convertWithLibreOffice } from "./libre-office.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "./office-call.ts";
import { OfficePackage, readDocument } from "./office-package.ts";
import { earlyDatesAsText } from "./sheets/early-dates.ts";
import { joinPieces } from "./sheets/join-pieces.ts";
import { datesTooEarly } from "./sheets/times.ts";

const MAIL_SOURCE =
  'LibreOffice would print the source of a mail, each attachment as pages of letters. Save the text that "$TOVIX_EXTRACT_SCRIPT" --text gives of it as a .txt file, and convert that.';

export const convertDocument = officeCommand(["FILE OUTPUT"], async (call) => {
  const source = call.input();
  const output = call.output(".pdf", ".docx", ".xlsx", ".pptx", ".odt", ".ods", ".odp", ".rtf");
  if ([".eml", ".msg"].includes(extensionOf(source))) throw refusal("WRONG_FORMAT", MAIL_SOURCE);
  const formats = { from: extensionOf(source), to: extensionOf(output) };
  const converted = await convertWithLibreOffice(await readDocument(source), formats, call.env);
  if (formats.to !== ".xlsx") return writeOutput(output, converted);
  const workbook = await OfficePackage.open(converted, output);
  await joinPieces(workbook);
  // Excel's own files have none.
  const early = formats.from.startsWith(".xl") ? [] : await earlyDatesAsText(workbook);
  return { ...(await writeOutput(output, await workbook.save())), ...datesTooEarly(early) };
});
