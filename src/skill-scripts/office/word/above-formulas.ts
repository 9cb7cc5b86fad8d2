/* A question stands on one page with its formulas, and so does a sentence with the one that it leads to. */
import { type Block, type Manuscript, wordsOf } from "../text/manuscript.ts";
import { heightOfLine, MOST_LINES } from "./answers.ts";

/** With the space around it. Each row of a larger one adds one. */
const LINES_OF_FORMULA = 2;

/** On lines of its own. */
export const isFormula = (block: Block | undefined): boolean =>
  block?.kind === "paragraph" &&
  block.spans.some(({ formula }) => formula) &&
  block.spans.every(({ text, formula }) => formula || !text.trim());

const goesOn = (block: Block | undefined) =>
  isFormula(block) || (block?.kind === "paragraph" && block.itemLevel !== undefined);

/** The blocks that stay on the page of the next one for a formula. */
export function blocksAboveFormulas(manuscript: Manuscript): ReadonlySet<Block> {
  const { blocks } = manuscript;
  const heightOf = (block: Block) => {
    const lines = wordsOf(block).split("\n");
    return isFormula(block)
      ? LINES_OF_FORMULA + wordsOf(block).split("\\\\").length - 1
      : lines.reduce((sum, line) => sum + heightOfLine(line, manuscript), 0);
  };
  const kept = new Set<Block>();
  for (const [start, first] of blocks.entries()) {
    if ((first.kind !== "paragraph" && first.kind !== "item") || goesOn(first)) continue;
    const after = blocks.findIndex((block, index) => index > start && !goesOn(block));
    const whole = blocks.slice(start, after < 0 ? undefined : after);
    const isShort = whole.reduce((sum, block) => sum + heightOf(block), 0) <= MOST_LINES;
    for (const [place, block] of whole.slice(0, -1).entries()) {
      const leadsToFormula = !isFormula(block) && isFormula(whole[place + 1]);
      // LibreOffice moves all of a paragraph to the next page, which would leave much of this one empty.
      const isKept = isShort ? whole.some(isFormula) : leadsToFormula && heightOf(block) <= MOST_LINES;
      if (isKept) kept.add(block);
    }
  }
  return kept;
}
