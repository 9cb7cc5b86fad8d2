import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { isOn } from "../templates/paragraphs.ts";
import { childOf, childrenOf, MAIN, textWidthAt } from "./blocks.ts";

/** As a signature has, or a caption. */
const MOST_LINES = 4;
/** Programs round the widths of columns. */
const ROUNDED_TWIPS = 40;

const staysWithNext = (line: Element | undefined): boolean => isOn(childOf(childOf(line, "pPr"), "keepNext"));

/** LibreOffice goes by the first line of a row, too. */
const isRowKept = (row: Element | undefined): boolean => staysWithNext(row && elementsIn(row, "p")[0]);

/** What follows the table up to the first line that may end a page. None where that is more than a few lines. */
function linesKeptBelow(table: Element): Element[] {
  const blocks = childrenOf(table.parentNode as Element);
  const below = blocks.slice(blocks.indexOf(table) + 1);
  const last = below.findIndex((one) => one.localName !== "p" || !staysWithNext(one));
  const lines = below.slice(0, last + 1);
  const isPlain = (one: Element) =>
    one.localName === "p" &&
    ["sectPr", "pageBreakBefore", "framePr", "outlineLvl", "numPr", "anchor", "br"].every(
      (name) => !elementsIn(one, name).length,
    );
  return lines.length <= MOST_LINES && lines.every(isPlain) ? lines : [];
}

/**
 * Word brings the last rows of a table along when the line below them goes to the next page. LibreOffice does so only between
 * rows, and a signature stood alone there. So such lines become a last row without borders.
 */
export async function keepLastRows(file: OfficePackage): Promise<boolean> {
  const text = await file.part(MAIN);
  let isChanged = false;
  for (const table of elementsIn(text, "tbl").filter((one) => one.parentNode?.localName === "body")) {
    const rows = childrenOf(table).filter(({ localName }) => localName === "tr");
    const columns = childrenOf(childOf(table, "tblGrid") ?? table).filter(
      ({ localName }) => localName === "gridCol",
    );
    const last = rows.at(-1);
    // It keeps a table whole that Word does.
    if (!last || !isRowKept(last) || rows.every(isRowKept)) continue;
    const width = columns.reduce((sum, one) => sum + Number(one.getAttribute("w:w")), 0);
    if (Math.abs(width - textWidthAt(text, table)) > ROUNDED_TWIPS) continue;
    const lines = linesKeptBelow(table);
    if (!lines.length) continue;
    table.appendChild(rowOf(lines, { like: last, columns: columns.length, width }));
    isChanged = true;
  }
  return isChanged;
}

function rowOf(
  lines: readonly Element[],
  { like, columns, width }: { like: Element; columns: number; width: number },
): Element {
  const make = (name: string, values: Record<string, string | number>, ...children: Element[]) => {
    const made = elementLike(like, name);
    for (const [key, value] of Object.entries(values)) made.setAttribute(`w:${key}`, String(value));
    for (const child of children) made.appendChild(child);
    return made;
  };
  const none = (...sides: string[]) => sides.map((side) => make(side, { val: "nil" }));
  const noRoom = ["top", "left", "bottom", "right"].map((side) => make(side, { w: 0, type: "dxa" }));
  const format = make(
    "tcPr",
    {},
    make("tcW", { w: width, type: "dxa" }),
    make("gridSpan", { val: columns }),
    make("tcBorders", {}, ...none("left", "bottom", "right")),
    make("tcMar", {}, ...noRoom),
  );
  return make("tr", {}, make("trPr", {}, make("cantSplit", {})), make("tc", {}, format, ...lines));
}
