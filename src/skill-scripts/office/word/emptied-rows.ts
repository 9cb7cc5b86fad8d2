/*
 * Whoever empties the cells of a row may want a blank form as well as a clause out of the table, and only the wording tells: a row
 * that is named whole, with nothing in its place, goes. Any other stays, and the model is told of it.
 */
import type { Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { removeRow } from "../templates/final-text.ts";
import { markRow } from "../templates/moved-blocks.ts";
import { nearest, thingsBesideText } from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";

/** Pictures, fields to fill in, and what goes on in the rows below. A control may hold the whole row. */
export const holdsMore = (row: Element): boolean =>
  row.parentNode?.localName !== "tbl" ||
  thingsBesideText(row).some((one) => !nearest(one, ["del"])) ||
  ["sdt", "ffData"].some((name) => elementsIn(row, name).length > 0) ||
  elementsIn(row, "vMerge").some((merge) => merge.getAttribute("w:val") === "restart");

/** False for one that stays, since it holds more than words. */
export function takeOutRow(row: Element, tracking: Tracking | null): boolean {
  if (holdsMore(row)) return false;
  if (tracking) markRow(row, "del", tracking);
  else removeRow(row);
  return true;
}
