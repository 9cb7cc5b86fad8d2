import { type Block, type Manuscript, wordsOf } from "../text/manuscript.ts";
import { heightOfLine, MOST_LINES } from "./answers.ts";

/** Empty lines between a closing and a name. Below a question they are for its answer. */
const hasRoomToSign = (block: Block) => /\S\s*\n[^\S\n]*\n\s*\S/.test(wordsOf(block));
const endsSentence = (block: Block) => /\p{STerm}\P{L}*$/u.test(wordsOf(block));

/**
 * How a letter closes, as with a wish, a name and who gets a copy. Those lines stand on one page, with the end of what they sign:
 * `above` has what stays with the next block.
 */
export function closingsIn(manuscript: Manuscript) {
  const { blocks, columns } = manuscript;
  const [closings, above] = [new Set<Block>(), new Set<Block>()];
  const isShort = (block: Block | undefined) =>
    block?.kind === "paragraph" &&
    (hasRoomToSign(block) || !endsSentence(block)) &&
    wordsOf(block)
      .split("\n")
      .every((line) => heightOfLine(line, manuscript) === 1);
  for (const [index, text] of blocks.entries()) {
    if (text.kind !== "paragraph" || isShort(text) || !isShort(blocks[index + 1])) continue;
    const end = blocks.findIndex((block, place) => place > index && !isShort(block));
    const lines = blocks.slice(index + 1, end < 0 ? blocks.length : end);
    const count = lines.flatMap((block) => wordsOf(block).split("\n")).length;
    const isLast = count > 1 && columns === 1 && (end < 0 || blocks[end]?.kind === "pageBreak");
    if (count > MOST_LINES || !(isLast || lines.some(hasRoomToSign))) continue;
    for (const block of lines) closings.add(block);
    for (const block of [text, ...lines.slice(0, -1)]) above.add(block);
  }
  return { closings, above };
}
