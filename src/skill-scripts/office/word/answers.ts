/* A question stands on one page with the answers to choose from, such as "A." to "D.". */
import { textWidth } from "../look.ts";
import { letterOf } from "../text/lettered-points.ts";
import { type Block, type Manuscript, plainText, textWidthOf } from "../text/manuscript.ts";

/** "A．" or "(b)", also several on a line. */
const LETTER = /(?<=^|\s)[(（]?([A-Za-z])[.．、)）]/g;
/** The long points of a contract may stand on two pages, and so may a test that is all one paragraph. */
export const MOST_LINES = 12;

interface Line {
  readonly block: Block;
  /** Among the lines of the block. */
  readonly place: number;
  readonly letters: string;
  /** In lines of the page. */
  readonly height: number;
}

function linesOf(block: Block, manuscript: Manuscript): Line[] {
  if (block.kind !== "paragraph" && block.kind !== "item")
    return [{ block, place: 0, letters: "", height: 0 }];
  const counted = block.kind === "item" && block.first ? `${letterOf(block.first, block.number ?? 0)} ` : "";
  return (counted + plainText(block.spans)).split("\n").map((line, place) => ({
    ...{ block, place },
    letters: Array.from(line.matchAll(LETTER), ([, letter = ""]) => letter.toLowerCase()).join(""),
    height: heightOfLine(line, manuscript),
  }));
}

/** In lines of the page. Most characters are half as wide as they are high. */
export const heightOfLine = (line: string, manuscript: Manuscript): number =>
  Math.max(1, Math.ceil((textWidth(line) * manuscript.size) / 2 / textWidthOf(manuscript)));

/** By their blocks, the lines that stand on one page with the next one. */
export function linesAboveAnswers(manuscript: Manuscript): ReadonlyMap<Block, ReadonlySet<number>> {
  const lines = manuscript.blocks.flatMap((block) => linesOf(block, manuscript));
  const kept = new Map<Block, Set<number>>();
  for (const [start, { letters: first }] of lines.entries()) {
    if (!first.startsWith("a")) continue;
    let [letters, end] = [first, start + 1];
    const next = () => String.fromCharCode(97 + letters.length);
    while (lines[end]?.letters.startsWith(next())) letters += lines[end++]?.letters;
    const height = lines.slice(start, end).reduce((sum, line) => sum + line.height, 0);
    if (letters.length < 2 || height > MOST_LINES) continue;
    for (const { block, place } of lines.slice(Math.max(0, start - 1), end - 1))
      kept.set(block, (kept.get(block) ?? new Set()).add(place));
  }
  return kept;
}
