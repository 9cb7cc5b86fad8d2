import { convertWithLibreOffice } from "./libre-office.ts";
import { extensionOf, officeCommand, writeOutput } from "./office-call.ts";
import { readDocument } from "./office-package.ts";

export const convertDocument = officeCommand(["FILE OUTPUT"], async (call) => {
  const source = call.input();
  const output = call.output(".pdf", ".docx", ".xlsx", ".pptx", ".odt", ".ods", ".odp", ".rtf");
  const formats = { from: extensionOf(source), to: extensionOf(output) };
  return writeOutput(output, await convertWithLibreOffice(await readDocument(source), formats, call.env));
});
