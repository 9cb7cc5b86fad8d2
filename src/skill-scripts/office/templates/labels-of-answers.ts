/* A cell or line that is there to be filled in says nothing of its answer. What stands around it does. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { columnsOf } from "./new-rows.ts";
import { nearest, paragraphsIn, textOfParagraph } from "./paragraphs.ts";

const HAS_WORDS = /\p{L}/u;

/**
 * For each answer what stands nearest: the heading of its column, the labels in its row, or else the text of its part. Answers
 * that stand around the same place get the same list.
 */
export function watchLabels(
  paragraphs: readonly Element[],
  answers: ReadonlySet<Element>,
): (answer: Element) => readonly Element[] {
  const hasWords = (one: Element) => HAS_WORDS.test(textOfParagraph(one));
  const labelsIn = (block: Element) =>
    paragraphsIn(block).filter((one) => !answers.has(one) && hasWords(one));
  const headings = new Map<Element, readonly Element[][]>();
  const parts = new Map<Document | null, readonly Element[]>();
  const headingsOf = (table: Element) => {
    const known = headings.get(table);
    if (known) return known;
    const found: Element[][] = [];
    for (const row of elementsIn(table, "tr").filter((one) => nearest(one, ["tbl"]) === table))
      for (const [column, cell] of columnsOf(row).entries())
        if (cell && !found[column]?.length) found[column] = labelsIn(cell);
    headings.set(table, found);
    return found;
  };
  const partOf = ({ ownerDocument }: Element) => {
    const known = parts.get(ownerDocument);
    const own = known ?? paragraphs.filter((one) => one.ownerDocument === ownerDocument && hasWords(one));
    parts.set(ownerDocument, own);
    return own;
  };
  return (answer) => {
    const cell = nearest(answer, ["tc"]);
    const [row, table] = [cell && nearest(cell, ["tr"]), cell && nearest(cell, ["tbl"])];
    const heading = row && table ? headingsOf(table)[columnsOf(row).indexOf(cell)] : undefined;
    if (heading?.length) return heading;
    const inRow = row ? labelsIn(row) : [];
    return inRow.length ? inRow : partOf(answer);
  };
}
