import { setImmediate as nextRound } from "node:timers/promises";
import { convert, type DomNode, type FormatCallback } from "html-to-text";
import { SMALL_FORMATTERS, SMALL_SELECTORS } from "../base/small-signs.ts";

/** The converter holds the main process, for seconds on a large or deeply nested mail. A piece takes it some milliseconds. */
const PIECE_LENGTH = 16_000;
/** How far a piece may grow to end between two rows or paragraphs. */
const FURTHER_LENGTH = 4_000;

const oneLine = { leadingLineBreaks: 1, trailingLineBreaks: 1 };
const SELECTORS = [
  { selector: "a", options: { ignoreHref: true } },
  { selector: "img", format: "skip" },
  { selector: "tr", format: "block", options: oneLine },
  { selector: "td", format: "cell" },
  { selector: "th", format: "cell" },
  ...SMALL_SELECTORS,
];

/** Mail programs wrap the text of a cell into a paragraph, which would break its row into lines. */
const cell: FormatCallback = (element, walk, builder) => {
  let content = element;
  for (let only = onlyChild(element); only && /^(?:p|div)$/.test(only.name ?? ""); only = onlyChild(only))
    content = only;
  walk(content.children, builder);
  builder.addLiteral("\t");
};

function onlyChild({ children }: DomNode): DomNode | undefined {
  const filled = children.filter(({ type, data }) => type !== "text" || data?.trim());
  return filled.length === 1 ? filled[0] : undefined;
}

/** A row of a table becomes a line, with tabs between its cells. Never fails. */
export async function stripHtml(html: string): Promise<string> {
  const texts: string[] = [];
  for (let start = 0; start < html.length; ) {
    const end = endOfPiece(html, start);
    texts.push(textIn(html.slice(start, end)).trim());
    start = end;
    await nextRound();
  }
  return texts.filter(Boolean).join("\n");
}

/** Before a tag, best before one that begins a line. A cell may hold paragraphs, so rows come first. */
function endOfPiece(html: string, start: number): number {
  const least = start + PIECE_LENGTH;
  const further = html.slice(least, least + FURTHER_LENGTH);
  const line = [/<tr\b/i, /<(?:p|div|li|br)\b/i].map((tag) => further.search(tag)).find((at) => at >= 0);
  if (line !== undefined) return least + line;
  const nextTag = html.indexOf("<", least);
  return nextTag < 0 ? html.length : nextTag;
}

/** The converter gives up on markup that is nested too deeply. */
function textIn(piece: string): string {
  try {
    const text = convert(piece, {
      wordwrap: false,
      selectors: SELECTORS,
      formatters: { cell, ...SMALL_FORMATTERS },
    });
    return text
      .replace(/ *\t */g, "\t")
      .replace(/[\t ]+$/gm, "")
      .replace(/\n{3,}/g, "\n\n");
  } catch {
    return piece.replace(/<[^<>]*>/g, "");
  }
}
