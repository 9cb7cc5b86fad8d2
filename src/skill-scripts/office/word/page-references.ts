import { type Edit, edited } from "../sheets/sheet-text.ts";

/** LibreOffice counts a field that somebody has struck out, too, and the references to it. */
const MARKS =
  /<w:fldChar\b[^>]*?w:fldCharType="(\w+)"[^>]*?(?:\/>|>.*?<\/w:fldChar>)|<w:(?:instr|delInstr)Text\b[^>]*>([^<]*)<\/w:(?:instr|delInstr)Text>/gs;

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

const TAB = "<w:tab/>";
const RUN = /^<w:r\b[^>]*>(?:<w:rPr>.*?<\/w:rPr>)?/s;
const LINK = /<w:hyperlink\b[^>]*?w:anchor="([^"]+)"[^>]*>(.*?)<\/w:hyperlink>/gs;
const END = '<w:r><w:fldChar w:fldCharType="end"/></w:r>';

/** Begins a reference behind the last tab before `end`. */
function pageBehindTab(text: string, end: number, instruction: string): Edit {
  const tab = text.lastIndexOf(TAB, end);
  const start = Math.max(text.lastIndexOf("<w:r>", tab), text.lastIndexOf("<w:r ", tab));
  const [run = "<w:r>"] = RUN.exec(text.slice(start, tab)) ?? [];
  const field = [
    '<w:fldChar w:fldCharType="begin"/>',
    `<w:instrText xml:space="preserve">${instruction}</w:instrText>`,
    '<w:fldChar w:fldCharType="separate"/>',
  ];
  const behind = tab + TAB.length;
  return { start: behind, end: behind, text: `</w:r><w:r>${field.join("</w:r><w:r>")}</w:r>${run}` };
}

/**
 * In tables of contents that LibreOffice has saved, the page is plain text, or the reference to it holds the tab before it,
 * in place of which nothing but the page would be printed.
 */
function withPagesApart(text: string): string {
  const fields = fieldsIn(text) ?? [];
  const edits = fields.flatMap(({ marks, instruction, isInner }): Edit[] => {
    const [start, end] = [marks[0]?.start ?? 0, marks.at(-1)?.start ?? 0];
    if (/^\s*TOC\s/.test(instruction))
      return [...text.slice(start, end).matchAll(LINK)].flatMap(
        ({ index, 0: link, 1: place, 2: line = "" }) => {
          const behindTab = line.slice(line.lastIndexOf(TAB)).replace(/<[^>]+>/g, "");
          // Some tables of contents have no pages.
          if (line.includes("PAGEREF") || !line.includes(TAB) || !/^[\divxlc]+$/i.test(behindTab)) return [];
          const close = start + index + link.lastIndexOf("</");
          return [
            pageBehindTab(text, close, ` PAGEREF ${place} \\h `),
            { start: close, end: close, text: END },
          ];
        },
      );
    const codes = marks.slice(0, -1);
    const isWithTab = isInner && text.lastIndexOf(TAB, end) > (codes.at(-1)?.end ?? 0);
    if (!isWithTab || !/^\s*PAGEREF\s/.test(instruction)) return [];
    return [...codes.map((mark) => ({ ...mark, text: "" })), pageBehindTab(text, end, instruction)];
  });
  return edited(text, edits);
}

/**
 * LibreOffice shows a table of contents with the page numbers that are saved in it, which may be old, or right in other
 * typefaces only. As lines of their own, its references to pages are counted.
 */
export function withPagesCounted(saved: string): string {
  const text = withPagesApart(saved);
  const fields = fieldsIn(text) ?? [];
  const contents = fields.filter(({ instruction }) => /^\s*TOC\s/.test(instruction));
  const bookmarks = new Set(
    [...text.matchAll(/<w:bookmarkStart\b[^>]*?w:name="([^"]+)"/g)].map(([, name]) => name),
  );
  const isWhole = ({ marks }: Field) =>
    [...text.slice(marks[0]?.start, marks.at(-1)?.end).matchAll(/\bPAGEREF\s+([^\s<]+)/g)].every(([, name]) =>
      bookmarks.has(name ?? ""),
    );
  // Word hides the pages in its web view. Outside of a table of contents, LibreOffice hides them on paper too.
  return withoutMarks(text, contents.filter(isWhole)).replace(/<w:webHidden\b[^>]*\/>/g, "");
}
