const setOf = (extensions: string): ReadonlySet<string> => new Set(extensions.split(" "));

/** Read as they are. */
export const TEXT_EXTENSIONS = setOf(".txt .md .csv .json .yaml .yml .xml .html .htm");

/** Read by the extraction script. */
export const OFFICE_EXTENSIONS = setOf(".pdf .docx .xlsx .pptx .rtf");

/** The pictures in which the extraction script recognises characters. */
export const IMAGE_EXTENSIONS = setOf(".png .jpg .jpeg .bmp .tif .tiff .webp .gif");

export const EXTRACTABLE_EXTENSIONS: ReadonlySet<string> = new Set([
  ...OFFICE_EXTENSIONS,
  ...TEXT_EXTENSIONS,
]);
