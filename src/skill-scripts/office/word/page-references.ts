const MARKS =
  /<w:fldChar\b[^>]*?w:fldCharType="(\w+)"[^>]*?(?:\/>|>.*?<\/w:fldChar>)|<w:instrText\b[^>]*>([^<]*)<\/w:instrText>/gs;

interface Field {
  readonly marks: { readonly start: number; readonly end: number }[];
  instruction: string;
}

/**
 * LibreOffice shows a table of contents with the page numbers that are saved in it, which may be old, or right in other
 * typefaces only. As lines of their own, its references to pages are counted.
 */
export function withPagesCounted(text: string): string {
  const open: Field[] = [];
  const contents: Field[] = [];
  for (const { index, 0: mark, 1: kind, 2: instruction = "" } of text.matchAll(MARKS)) {
    if (kind === "begin") open.push({ marks: [], instruction: "" });
    const field = open.at(-1);
    if (!field) return text;
    field.marks.push({ start: index, end: index + mark.length });
    field.instruction += instruction;
    if (kind !== "end") continue;
    open.pop();
    if (/^\s*TOC\s/.test(field.instruction)) contents.push(field);
    // LibreOffice saves the whole line as the reference, and would print nothing but the page in its place.
    else if (open.length && text.slice(field.marks[0]?.start, index).includes("<w:tab/>")) return text;
  }
  const bookmarks = new Set(
    [...text.matchAll(/<w:bookmarkStart\b[^>]*?w:name="([^"]+)"/g)].map(([, name]) => name),
  );
  const isWhole = ({ marks }: Field) =>
    [...text.slice(marks[0]?.start, marks.at(-1)?.end).matchAll(/\bPAGEREF\s+([^\s<]+)/g)].every(([, name]) =>
      bookmarks.has(name ?? ""),
    );
  return contents
    .filter(isWhole)
    .flatMap(({ marks }) => marks)
    .sort((one, other) => other.start - one.start)
    .reduce((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), text);
}
