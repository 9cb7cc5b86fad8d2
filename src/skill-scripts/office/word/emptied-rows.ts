/*
 * A clause that goes from a table would leave its row there, empty between the lines. The extracted text doesn't show that, and
 * no phrase names it.
 */
import type { Document, Element } from "@xmldom/xmldom";
import type { Reading } from "../../../shared/word-numbering/index.ts";
import { elementsIn } from "../office-package.ts";
import { removeRow } from "../templates/final-text.ts";
import { markRow } from "../templates/moved-blocks.ts";
import { nearest, thingsBesideText } from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import { isThere } from "./clause-numbers.ts";

/** Whoever empties one cell beside empty ones may want to have it filled in anew. */
const LEAST_CELLS = 2;

/** The texts of the cells in each row that has some. */
function textsOfRows(parts: readonly Document[], reading: Reading): Map<Element, Map<Element, string>> {
  const rows = new Map<Element, Map<Element, string>>();
  for (const piece of parts.flatMap((part) => ["t", "delText"].flatMap((name) => elementsIn(part, name)))) {
    const text = piece.textContent?.trim();
    if (!text || !isThere(piece, reading)) continue;
    // A table may stand in the cell of another one.
    for (let cell = nearest(piece, ["tc"]); cell; cell = nearest(cell.parentNode as Element, ["tc"])) {
      const row = nearest(cell, ["tr"]);
      if (!row) break;
      const cells = rows.get(row) ?? new Map<Element, string>();
      rows.set(row, cells.set(cell, `${cells.get(cell) ?? ""}${text}`));
    }
  }
  return rows;
}

/** Pictures, fields to fill in, and what goes on in the rows below. A control may hold the whole row. */
export const holdsMore = (row: Element): boolean =>
  row.parentNode?.localName !== "tbl" ||
  thingsBesideText(row).some((one) => !nearest(one, ["del"])) ||
  ["sdt", "ffData"].some((name) => elementsIn(row, name).length > 0) ||
  elementsIn(row, "vMerge").some((merge) => merge.getAttribute("w:val") === "restart");

/** To be called before a change. Its answer after that takes out each row whose last words have gone. */
export function watchRows(parts: readonly Document[]): (tracking: Tracking | null) => void {
  const [old, shown] = [textsOfRows(parts, "all rejected"), textsOfRows(parts, "all accepted")];
  return (tracking) => {
    const present = textsOfRows(parts, tracking ? "all accepted" : "as it lies there");
    for (const [row, cells] of old) {
      // Others may have struck out its words, which wait for a decision.
      const isEmptied = !present.has(row) && (!tracking || shown.has(row));
      const isNumber = ![...cells.values()].some((text) => /\p{L}{2}/u.test(text));
      const isForm = cells.size < LEAST_CELLS && elementsIn(row, "tc").length >= LEAST_CELLS;
      if (isEmptied && (!isForm || isNumber)) takeOutRow(row, tracking);
    }
  };
}

/** False for one that stays, since it holds more than words. */
export function takeOutRow(row: Element, tracking: Tracking | null): boolean {
  if (holdsMore(row)) return false;
  if (tracking) markRow(row, "del", tracking);
  else removeRow(row);
  return true;
}
