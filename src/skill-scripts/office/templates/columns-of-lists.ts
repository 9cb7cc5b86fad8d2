/*
 * Whoever makes a table with a row of places doesn't know what will stand there, and leaves its columns about as wide as each
 * other. Once a list has filled it, these follow its texts, as in a new document.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { columnShares, linesOfRows } from "../look.ts";
import { elementsIn } from "../office-package.ts";
import { childOf, childrenOf, styleOf } from "../word/blocks.ts";
import { isNewPicture } from "../word/new-pictures.ts";
import { picturesIn } from "../word/pictures.ts";
import { marginsOfCell, usualSizesIn } from "./narrow-cells.ts";
import { cellsOf, columnsOf } from "./new-rows.ts";
import { linesOfParagraph, nearest, paragraphsIn } from "./paragraphs.ts";

const TWIPS = 20;
/** Of its lines. For less, the columns stay as they were set. */
const WORTH_SAVING = 0.1;

const textOf = (cell: Element) => paragraphsIn(cell).map(linesOfParagraph).join("\n");
const widthOf = (one: Element) => Number(one.getAttribute("w:w"));
const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** Where that makes the table clearly shorter. One whose columns follow the page or their texts by themselves stays as it is. */
export function fitColumns(table: Element, styles: Document | null): void {
  const grid = childrenOf(childOf(table, "tblGrid") ?? table).filter(
    ({ localName }) => localName === "gridCol",
  );
  const rows = elementsIn(table, "tr").filter((row) => nearest(row, ["tbl"]) === table);
  const cells = rows.flatMap(cellsOf);
  const [cell] = cells;
  const [line] = cell ? paragraphsIn(cell) : [];
  const widths = grid.map(widthOf);
  const hasWidths = cells.every((one) => {
    const own = childOf(childOf(one, "tcPr"), "tcW");
    return own?.getAttribute("w:type") === "dxa" && widthOf(own) > 0;
  });
  if (!line || !cell || !hasWidths || !widths.every((width) => width > 0)) return;
  if (rows.some((row) => columnsOf(row).length !== grid.length) || elementsIn(table, "tbl").length) return;
  // What goes over several columns says nothing about one of them.
  const texts = rows
    .filter((row) => cellsOf(row).length === grid.length)
    .map((row) => cellsOf(row).map(textOf));
  if (!texts.length || picturesIn(table).length || texts.flat().some(isNewPicture)) return;
  // A long list has thousands of paragraphs in a few styles.
  const ofStyles = new Map(cells.flatMap(paragraphsIn).map((one) => [styleOf(one), one]));
  const letters = Math.max(...[...ofStyles.values()].map(usualSizesIn(styles))) / 2;
  const whole = sumOf(widths);
  const padding = marginsOfCell(cell) / 2 / TWIPS;
  const shares = columnShares(texts, { letters, width: whole / TWIPS, padding });
  const fitted = shares.map((share) => Math.floor(share * whole));
  const linesWith = (all: readonly number[]) =>
    sumOf(
      linesOfRows(
        texts,
        all.map((width) => width / TWIPS - 2 * padding),
        letters,
      ),
    );
  if (linesWith(fitted) > (1 - WORTH_SAVING) * linesWith(widths)) return;
  for (const [column, one] of grid.entries()) one.setAttribute("w:w", String(fitted[column]));
  for (const row of rows) {
    const columns = columnsOf(row);
    for (const [column, one] of columns.entries()) {
      if (!one) continue;
      const next = columns.findIndex((other, place) => place > column && other);
      const own = sumOf(fitted.slice(column, next < 0 ? undefined : next));
      childOf(childOf(one, "tcPr"), "tcW")?.setAttribute("w:w", String(own));
    }
  }
}
