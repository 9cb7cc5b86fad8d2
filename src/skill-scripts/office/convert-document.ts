import { convertWithLibreOffice } from "./libre-office.ts";
import { extensionOf, officeCommand, writeOutput } from "./office-call.ts";
import { OfficePackage, readDocument } from "./office-package.ts";
import { joinPieces } from "./sheets/join-pieces.ts";

export const convertDocument = officeCommand(["FILE OUTPUT"], async (call) => {
  const source = call.input();
  const output = call.output(".pdf", ".docx", ".xlsx", ".pptx", ".odt", ".ods", ".odp", ".rtf");
  const formats = { from: extensionOf(source), to: extensionOf(output) };
  const converted = await convertWithLibreOffice(await readDocument(source), formats, call.env);
  if (formats.to !== ".xlsx") return writeOutput(output, converted);
  const workbook = await OfficePackage.open(converted, output);
  await joinPieces(workbook);
  return writeOutput(output, await workbook.save());
});
