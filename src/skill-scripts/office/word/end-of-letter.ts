/* Where a letter ends, and who signs it there. */
import { isCutLine } from "../../../shared/cut-lines/index.ts";
import { directionOfLines } from "../../../shared/text-direction/index.ts";
import { type Block, isMostlyChinese, type Manuscript, plainText, wordsOf } from "../text/manuscript.ts";
import { isImprint } from "./imprint.ts";
import { isAnnexMark, isNote, isSlipMark } from "./official.ts";

export type SignedOn = NonNullable<Manuscript["signedOn"]>;

const SIGNED =
  "The text has no title, so author and date stand at its end, as in a letter. Where nobody is to sign it, take them out of its head.";

/** What is cut off and handed in, what is annexed, and who gets a copy stand below the signature. */
export function endOfLetter(blocks: readonly Block[]): number {
  const next = blocks.findIndex((block, index) => {
    if (block.kind !== "heading" && block.kind !== "paragraph") return false;
    const text = plainText(block.spans).trim();
    const isApart = block.kind === "heading" || blocks[index - 1]?.kind === "pageBreak";
    return (
      [isCutLine, isImprint, isSlipMark].some((test) => test(text)) ||
      isAnnexMark(block) ||
      (isApart && /^附\s*件/.test(text))
    );
  });
  const end = next < 0 ? blocks.length : blocks[next - 1]?.kind === "rule" ? next - 1 : next;
  // An annex may begin a page.
  const last = blocks.findLastIndex((block, index) => index < end && block.kind !== "pageBreak");
  return isNoteBelow(blocks[last]) ? last : end;
}

/** Such as whom to ask. A slip may have its name in brackets, too. */
export const isNoteBelow = (block: Block | undefined): boolean =>
  block?.kind === "paragraph" && isNote(plainText(block.spans)) && !isSlipMark(plainText(block.spans));

/** On a line of its own, or beside something else about whoever signs, as in "Date: 5 May" or "Ann Lee, Head". */
function isSaidIn(blocks: readonly Block[], words: string): boolean {
  const lines = blocks.flatMap((block) =>
    block.kind === "table" && block.hasHeader ? [] : wordsOf(block).split("\n"),
  );
  return lines.some((line) => {
    const [before = "", ...others] = line.split(words);
    const [first, last] = [before.trim(), others.join(words).trim()];
    return others.length > 0 && /^$|[,،，:：]$/.test(first) && /^$|^[,،，][^.。]*$/.test(last);
  });
}

/** Whoever has written it, and when. A letter may say so itself, but an office is named in many lines of its papers. */
export const linesToSign = ({ author, date, blocks, style }: Manuscript): string[] =>
  [...author.split("\n"), date].filter(
    (line) => line.trim() && (style === "公文" || !isSaidIn(blocks, line.trim())),
  );

/** Its author and date have no title to stand below. */
export function signedWithoutTitle(manuscript: Manuscript): Manuscript {
  const { title, style, after, before, text, warning } = manuscript;
  if (title || style !== "plain" || after || before || !linesToSign(manuscript).length) return manuscript;
  const signedOn = directionOfLines(text) === "ltr" && isMostlyChinese(text) ? "right" : "left";
  return { ...manuscript, byline: "", signedOn, warning: { ...warning, signature: SIGNED } };
}

/** With its signature among its blocks, for whoever sets these alone. */
export function withSignature(manuscript: Manuscript): Manuscript {
  const { blocks, signedOn: align } = manuscript;
  if (!align) return manuscript;
  const spans = [{ text: linesToSign(manuscript).join("\n") }];
  return {
    ...manuscript,
    blocks: blocks.toSpliced(endOfLetter(blocks), 0, { kind: "paragraph", spans, align }),
  };
}
