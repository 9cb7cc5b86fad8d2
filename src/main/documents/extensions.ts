const setOf = (extensions: string): ReadonlySet<string> => new Set(extensions.split(" "));

/** Names by which a file without a known content is taken for a document: its text is read as it is. */
export const TEXT_EXTENSIONS = setOf(".txt .md .csv .json .yaml .yml .xml .html .htm");

/** Names that promise a document. What the file holds decides how it is read. */
const OFFICE_EXTENSIONS = setOf(
  ".pdf .docx .xlsx .pptx .doc .xls .ppt .odt .ods .odp .wps .et .dps .rtf .eml .msg",
);

export const EXTRACTABLE_EXTENSIONS: ReadonlySet<string> = new Set([
  ...OFFICE_EXTENSIONS,
  ...TEXT_EXTENSIONS,
]);
