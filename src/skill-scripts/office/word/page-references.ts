const MARKS =
  /<w:fldChar\b[^>]*?w:fldCharType="(\w+)"[^>]*?(?:\/>|>.*?<\/w:fldChar>)|<w:instrText\b[^>]*>([^<]*)<\/w:instrText>/gs;

interface Field {
  readonly marks: { readonly start: number; readonly end: number }[];
  instruction: string;
  isInner: boolean;
}

/** In the order of their ends. Null where some of their marks are missing. */
function fieldsIn(text: string): Field[] | null {
  const open: Field[] = [];
  const fields: Field[] = [];
  for (const { index, 0: mark, 1: kind, 2: instruction = "" } of text.matchAll(MARKS)) {
    if (kind === "begin") open.push({ marks: [], instruction: "", isInner: open.length > 0 });
    const field = open.at(-1);
    if (!field) return null;
    field.marks.push({ start: index, end: index + mark.length });
    field.instruction += instruction;
    if (kind === "end") fields.push(...open.splice(-1));
  }
  return fields;
}

/** What they show stays. */
const withoutMarks = (text: string, fields: readonly Field[]): string =>
  fields
    .flatMap(({ marks }) => marks)
    .sort((one, other) => other.start - one.start)
    .reduce((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), text);

/** LibreOffice counts figures on through all chapters, also those that begin with 1 in each. */
export function withChaptersCounted(text: string): string {
  const isOfChapter = ({ instruction }: Pick<Field, "instruction">) => /^\s*SEQ\s.*\\s/is.test(instruction);
  return withoutMarks(text, fieldsIn(text)?.filter(isOfChapter) ?? []).replace(
    /<w:fldSimple\b[^>]*?w:instr="([^"]*)"[^>]*>(.*?)<\/w:fldSimple>/gs,
    (field, instruction: string, shown: string) => (isOfChapter({ instruction }) ? shown : field),
  );
}

/**
 * LibreOffice shows a table of contents with the page numbers that are saved in it, which may be old, or right in other
 * typefaces only. As lines of their own, its references to pages are counted.
 */
export function withPagesCounted(text: string): string {
  const fields = fieldsIn(text) ?? [];
  const contents = fields.filter(({ instruction }) => /^\s*TOC\s/.test(instruction));
  // LibreOffice saves the whole line as the reference, and would print nothing but the page in its place.
  const isWholeLine = (field: Field) =>
    field.isInner &&
    !contents.includes(field) &&
    text.slice(field.marks[0]?.start, field.marks.at(-1)?.start).includes("<w:tab/>");
  if (fields.some(isWholeLine)) return text;
  const bookmarks = new Set(
    [...text.matchAll(/<w:bookmarkStart\b[^>]*?w:name="([^"]+)"/g)].map(([, name]) => name),
  );
  const isWhole = ({ marks }: Field) =>
    [...text.slice(marks[0]?.start, marks.at(-1)?.end).matchAll(/\bPAGEREF\s+([^\s<]+)/g)].every(([, name]) =>
      bookmarks.has(name ?? ""),
    );
  return withoutMarks(text, contents.filter(isWhole));
}
