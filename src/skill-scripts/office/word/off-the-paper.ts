/* Where a paper or its margins were changed by hand, tables and pictures keep their width, and a print lacks what lies beyond the edge. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { bodyOf, childOf, childrenOf, MAIN, seenIn, shortened, valOf } from "./blocks.ts";
import { sizeOf } from "./exchanged-pictures.ts";
import { UNITS_PER_TWIP, widthOfTable } from "./fitted-blocks.ts";
import { sectionIn } from "./kept-sections.ts";

const MAX_LISTED = 10;
const OFF_PAPER =
  "These tables and pictures go on beyond the edge of the paper, where they are cut off. Make them smaller, for a table the w:w of its gridCol, tcW and tblW. Where the paper was changed by hand, do that anew in the earlier file with join_docx.cjs FILE.docx OUTPUT.docx --paper A4, which fits them.";

const numberIn = (one: Element | undefined, name: string) => Number(one?.getAttribute(name) ?? 0);

/** In twips, from the edge where it begins. What is centred reaches as far on both sides. */
function endOf(block: Element, section: Element | undefined): number {
  const margin = (side: string) => numberIn(childOf(section, "pgMar"), `w:${side}`);
  const settings = childOf(block, "tblPr");
  if (!settings) {
    const widths = elementsIn(block, "inline").map((one) => sizeOf(one).width / UNITS_PER_TWIP);
    return widths.length ? margin("left") + Math.max(...widths) : 0;
  }
  // It follows the paper by itself.
  if (childOf(settings, "tblW")?.getAttribute("w:type") === "pct") return 0;
  if (valOf(childOf(settings, "jc")) === "center") return widthOfTable(block);
  const start = margin(childOf(settings, "bidiVisual") ? "right" : "left");
  return start + numberIn(childOf(settings, "tblInd"), "w:w") + widthOfTable(block);
}

export async function blocksOffPaper(file: OfficePackage): Promise<object> {
  const blocks = childrenOf(bodyOf(await file.part(MAIN)));
  let section: Element | undefined;
  const off: string[] = [];
  for (const [index, block] of [...blocks.entries()].reverse()) {
    section = sectionIn(block) ?? section;
    const paper = numberIn(childOf(section, "pgSz"), "w:w");
    if (!paper || endOf(block, section) <= paper) continue;
    const above = blocks[index - 1];
    off.unshift(
      block.localName === "tbl" || !above
        ? shortened(seenIn(block))
        : `${seenIn(block)}, below: ${shortened(seenIn(above))}`,
    );
  }
  return off.length ? { offThePaper: { blocks: shortList(off, MAX_LISTED), note: OFF_PAPER } } : {};
}
