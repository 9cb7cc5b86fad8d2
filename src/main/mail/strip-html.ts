import { setImmediate as nextRound } from "node:timers/promises";
import { convert } from "html-to-text";

/** The converter holds the main process, for seconds on a large or deeply nested mail. A piece takes it some milliseconds. */
const PIECE_LENGTH = 16_000;

const SELECTORS = [
  { selector: "a", options: { ignoreHref: true } },
  { selector: "img", format: "skip" },
];

/** Never fails. Pieces are cut before a tag. */
export async function stripHtml(html: string): Promise<string> {
  const texts: string[] = [];
  for (let start = 0; start < html.length; ) {
    const nextTag = html.indexOf("<", start + PIECE_LENGTH);
    const end = nextTag < 0 ? html.length : nextTag;
    texts.push(textIn(html.slice(start, end)).trim());
    start = end;
    await nextRound();
  }
  return texts.filter(Boolean).join("\n");
}

/** The converter gives up on markup that is nested too deeply. */
function textIn(piece: string): string {
  try {
    return convert(piece, { wordwrap: false, selectors: SELECTORS });
  } catch {
    return piece.replace(/<[^<>]*>/g, "");
  }
}
