/* Where a paper, its margins or its columns were changed by hand, tables and pictures keep their width, and a print lacks what lies beyond the edge. */
import type { Element } from "@xmldom/xmldom";
import type { OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { bodyOf, childrenOf, MAIN, seenIn, shortened } from "./blocks.ts";
import { isCutOff } from "./fitted-blocks.ts";
import { sectionIn } from "./kept-sections.ts";

const MAX_LISTED = 10;
const OFF_PAPER =
  "These tables and pictures go on beyond the edge of the paper, where they are cut off, or over the next column. join_docx.cjs FILE.docx OUTPUT.docx --paper A4, or whichever paper the file is to have, makes them fit, also where it has that already. One that still doesn't fit, make smaller by hand: for a table, the w:w of its gridCol, tcW and tblW.";

export async function blocksOffPaper(file: OfficePackage): Promise<object> {
  const blocks = childrenOf(bodyOf(await file.part(MAIN)));
  let section: Element | undefined;
  const off: string[] = [];
  // Backwards, because the settings of a section stand at its end. Where blocks 4 and 9 hold
  // settings, 9 to 5 are measured by those of 9, and 4 to 0 by those of 4.
  for (const [index, block] of [...blocks.entries()].reverse()) {
    section = sectionIn(block) ?? section;
    // A block with no settings at or after it can't be measured and is passed over.
    if (!section || !isCutOff(block, section)) continue;
    const above = blocks[index - 1];
    // `unshift` brings the list back into the order of the text. A table is known by its own
    // words, but a picture may have none, so the block above helps to find it.
    off.unshift(
      block.localName === "tbl" || !above
        ? shortened(seenIn(block))
        : `${seenIn(block)}, below: ${shortened(seenIn(above))}`,
    );
  }
  return off.length ? { offThePaper: { blocks: shortList(off, MAX_LISTED), note: OFF_PAPER } } : {};
}
