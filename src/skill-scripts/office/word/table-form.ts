import type { Element } from "@xmldom/xmldom";
import { isDark, isFigureColumn, narrowedTable } from "../look.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { ORDER } from "../templates/looks.ts";
import { nearest, textOfParagraph } from "../templates/paragraphs.ts";
import type { TableBlock } from "../text/manuscript.ts";
import { beside, captionWordsOf } from "./captions.ts";
import { picturesIn } from "./pictures.ts";

/* What a new table takes from the old one, and the order in which Word wants all settings. */
const TABLE = {
  taken: [
    "tblStyle",
    "tblStyleRowBandSize",
    "tblStyleColBandSize",
    "tblBorders",
    "shd",
    "tblCellMar",
    "tblLook",
  ],
  order: [
    ...["tblStyle", "tblpPr", "tblOverlap", "bidiVisual", "tblStyleRowBandSize", "tblStyleColBandSize"],
    ...["tblW", "jc", "tblCellSpacing", "tblInd", "tblBorders", "shd", "tblLayout", "tblCellMar", "tblLook"],
    ...["tblCaption", "tblDescription", "tblPrChange"],
  ],
};
const CELL = {
  taken: ["tcBorders", "shd", "vAlign"],
  order: [
    ...["cnfStyle", "tcW", "gridSpan", "hMerge", "vMerge", "tcBorders", "shd", "noWrap", "tcMar"],
    ...["textDirection", "tcFitText", "vAlign", "hideMark", "cellIns", "cellDel", "cellMerge", "tcPrChange"],
  ],
};
const PARAGRAPH = {
  taken: ["pStyle", "spacing", "ind"],
  order: [
    ...["pStyle", "keepNext", "keepLines", "pageBreakBefore", "framePr", "widowControl", "numPr"],
    ...["suppressLineNumbers", "pBdr", "shd", "tabs", "suppressAutoHyphens", "kinsoku", "wordWrap"],
    ...["overflowPunct", "topLinePunct", "autoSpaceDE", "autoSpaceDN", "bidi", "adjustRightInd"],
    ...["snapToGrid", "spacing", "ind", "contextualSpacing", "mirrorIndents", "suppressOverlap", "jc"],
    ...["textDirection", "textAlignment", "textboxTightWrap", "outlineLvl", "divId", "cnfStyle", "rPr"],
    ...["sectPr", "pPrChange"],
  ],
};
const LETTERS = {
  /** Bold and coloured ones may stand out in other rows. */
  ofHeader: ["rFonts", "b", "bCs", "color", "sz", "szCs"],
  taken: ["rFonts", "sz", "szCs"],
  order: ORDER.w ?? [],
};
const AFTER_INDENT = ["tblBorders", "shd", "tblLayout", "tblCellMar", "tblLook"];
const OF_ONE_WORD = ["i", "iCs", "u", "strike", "highlight", "rStyle", "lang"];

const NO_GROUND = "auto";
const TWIPS = 20;
const PADDING_POINTS = 5.5;

const childrenOf = (element: Element | undefined): Element[] =>
  [...(element?.childNodes ?? [])].filter((node): node is Element => node.nodeType === 1);
const childOf = (element: Element | undefined, name: string) =>
  childrenOf(element).find(({ localName }) => localName === name);

/**
 * Gives a table the columns of an old one of its kind, such as that of another day. One with a header also has the look of
 * an old one: its style, its lines, and the cells of its header and of the row below. Its `columns` stand where the new text
 * sets them, and else as the old ones like them. Where that asks for a look of its own, only the widths are taken.
 */
export function followTable(
  table: Element,
  oldOnes: readonly Element[],
  letters: number,
  columns: TableBlock["columns"] = [],
  takesLook = true,
): void {
  const alike = oldOnes.find((one) => isOfKind(table, one));
  if (alike && !columns.some(({ width }) => width)) takeWidths(table, alike, letters);
  const old = alike ?? usualTable(table, oldOnes);
  if (!old || !takesLook || !elementsIn(table, "tblHeader").length) return;
  const oldRows = childrenOf(old).filter(({ localName }) => localName === "tr");
  takeSettings(table, old, "tblPr", TABLE);
  const [texts, oldTexts] = [textsOf(table), textsOf(old)];
  const columnsLike = columns.map(({ isAligned }, column) =>
    isAligned ? -1 : columnLike(column, texts, oldTexts),
  );
  elementsIn(table, "tr").forEach((row, index) => {
    const oldCells = childrenOf(oldRows[Math.min(index, 1)] ?? oldRows[0]).filter(
      ({ localName }) => localName === "tc",
    );
    elementsIn(row, "tc").forEach((cell, column) => {
      const oldCell = oldCells[Math.min(column, oldCells.length - 1)];
      if (!oldCell) return;
      takeSettings(cell, oldCell, "tcPr", CELL);
      const [oldText] = elementsIn(oldCell, "p");
      for (const paragraph of elementsIn(cell, "p")) {
        if (oldText) takeSettings(paragraph, oldText, "pPr", PARAGRAPH);
        const like = oldCells[columnsLike[column] ?? -1];
        if (like) takeSide(paragraph, elementsIn(like, "p")[0]);
        for (const run of elementsIn(paragraph, "r")) takeLetters(run, oldText);
      }
    });
  });
}

/**
 * Dresses a table that comes from another document like those of this one. Its columns stay, and grounds that mark some cells of a
 * row. `isRuled` tells tables from what only sets things side by side.
 */
export function dressLikeOthers(
  table: Element,
  others: readonly Element[],
  isRuled: (table: Element) => boolean,
): void {
  const isOfData = (one: Element) => rowsIn(one).length > 1 && isRuled(one) && !picturesIn(one).length;
  const old = isOfData(table) ? usualTable(table, others.filter(isOfData)) : undefined;
  if (!old) return;
  takeSettings(table, old, "tblPr", { ...TABLE, taken: [...TABLE.taken, "jc"] });
  const [rows, oldRows] = [rowsIn(table), rowsIn(old)];
  const headers = Math.max(1, rows.filter((row) => elementsIn(row, "tblHeader").length).length);
  for (const [index, row] of rows.entries()) {
    const isHeader = index < headers;
    const cells = cellsIn(row);
    const oldCells = cellsIn(oldRows[isHeader ? 0 : 1]);
    const marksSome = !isHeader && new Set(cells.slice(1).map(groundOf)).size > 1;
    for (const [column, cell] of cells.entries()) {
      const oldCell = oldCells[Math.min(column, oldCells.length - 1)];
      if (!oldCell) continue;
      const keepsGround = marksSome && groundOf(cell) !== NO_GROUND;
      takeSettings(cell, oldCell, "tcPr", marksSome ? { ...CELL, taken: ["tcBorders", "vAlign"] } : CELL);
      // The line below a table often belongs to its last row.
      const [lowest] = row === rows.at(-1) ? cellsIn(oldRows.at(-1)) : [];
      if (lowest) takeSettings(cell, lowest, "tcPr", { ...CELL, taken: ["tcBorders"] });
      const [oldText] = elementsIn(oldCell, "p");
      for (const paragraph of elementsIn(cell, "p").filter((one) => !elementsIn(one, "numPr").length))
        if (oldText) takeSettings(paragraph, oldText, "pPr", PARAGRAPH);
      const oldRun = oldText && elementsIn(oldText, "r")[0];
      for (const run of oldRun ? elementsIn(cell, "r").filter((one) => !nearest(one, ["oMath"])) : []) {
        const [colour] = elementsIn(run, "color");
        // White letters stand on a ground that has gone.
        const isLost = !keepsGround && colour !== undefined && !isDark(colour.getAttribute("w:val") ?? "");
        const taken = isHeader ? LETTERS.ofHeader : [...LETTERS.taken, ...(isLost ? ["color"] : [])];
        takeSettings(run, oldRun as Element, "rPr", { ...LETTERS, taken });
      }
    }
  }
}

const rowsIn = (table: Element) => childrenOf(table).filter(({ localName }) => localName === "tr");
const cellsIn = (row: Element | undefined) => childrenOf(row).filter(({ localName }) => localName === "tc");
const groundOf = (cell: Element) =>
  childOf(childOf(cell, "tcPr"), "shd")?.getAttribute("w:fill") || NO_GROUND;

/** That with the same heading, or else one of figures for figures and one of words for words. -1 without any. */
function columnLike(
  column: number,
  texts: readonly (readonly string[])[],
  oldTexts: readonly (readonly string[])[],
): number {
  const headings = oldTexts[0] ?? [];
  const same = headings.indexOf(texts[0]?.[column] ?? "");
  if (same >= 0 || !column) return Math.max(0, same);
  const isOfFigures = (rows: readonly (readonly string[])[], index: number) =>
    isFigureColumn(rows.slice(1).map((row) => row[index] ?? ""));
  return headings.findIndex(
    (_, index) => index > 0 && isOfFigures(oldTexts, index) === isOfFigures(texts, column),
  );
}

/** What is left for one that runs from the right is right for another. */
function takeSide(paragraph: Element, old: Element | undefined): void {
  const isReversed = (one: Element) => childOf(childOf(one, "pPr"), "bidi") !== undefined;
  if (old && isReversed(old) === isReversed(paragraph))
    takeSettings(paragraph, old, "pPr", { ...PARAGRAPH, taken: ["jc"] });
}

const linesOf = (table: Element): string =>
  [
    ...elementsIn(table, "tblStyle"),
    ...["tblBorders", "tcBorders"].flatMap((name) => elementsIn(table, name).slice(0, 1)).flatMap(childrenOf),
  ]
    .map((one) => `${one.localName}=${one.getAttribute("w:val")}`)
    .join();

/**
 * The nearest of those that have the lines of most. One with pictures mostly sets them side by side. Others only do so with the author's
 * name on a cover, where some have a caption.
 */
function usualTable(table: Element, given: readonly Element[]): Element | undefined {
  const oldOnes = given.filter((one) => !picturesIn(one).length || picturesIn(table).length);
  const isCaptioned = (one: Element) =>
    !picturesIn(one).length &&
    (["previousSibling", "nextSibling"] as const).some((side) => {
      const line = beside(one, side);
      return line !== null && Boolean(captionWordsOf(line)?.number);
    });
  const ofData = oldOnes.filter(isCaptioned);
  const all = ofData.length ? ofData : oldOnes;
  const times = new Map<string, number>();
  for (const lines of all.map(linesOf)) times.set(lines, (times.get(lines) ?? 0) + 1);
  const most = Math.max(...times.values());
  const blocks = childrenOf(table.parentNode as Element);
  const distanceOf = (one: Element) => Math.abs(blocks.indexOf(one) - blocks.indexOf(table));
  return all
    .filter((one) => times.get(linesOf(one)) === most)
    .sort((one, other) => distanceOf(one) - distanceOf(other))[0];
}

const textsOf = (table: Element) =>
  elementsIn(table, "tr").map((row) =>
    elementsIn(row, "tc").map((cell) => elementsIn(cell, "p").map(textOfParagraph).join("\n").trim()),
  );

/** Both have the same header, or else begin with the same word. */
function isOfKind(table: Element, old: Element): boolean {
  const [[own = []], [other = []]] = [textsOf(table), textsOf(old)];
  const compared = elementsIn(table, "tblHeader").length ? own : own.slice(0, 1);
  const isSame = own.length === other.length && compared.every((text, index) => text === other[index]);
  return isSame && compared.some(Boolean);
}

/** Word goes by the widths of the cells. Some programs leave those of the grid as they were made first. */
function widthsOf(table: Element, room: number): number[] {
  const grid = elementsIn(table, "gridCol").map((column) => Number(column.getAttribute("w:w")));
  const [row] = elementsIn(table, "tr");
  const cells = row ? elementsIn(row, "tcW") : [];
  const widths = cells.map((one) =>
    one.getAttribute("w:type") === "dxa" ? Number(one.getAttribute("w:w")) : 0,
  );
  const sumOf = (all: readonly number[]) => all.reduce((sum, width) => sum + width, 0);
  const isWhole = widths.length === grid.length && widths.every((width) => width > 0);
  return isWhole && sumOf(widths) <= Math.max(room, sumOf(grid)) ? widths : grid;
}

function takeWidths(table: Element, old: Element, letters: number): void {
  const [[grid], [oldGrid]] = [elementsIn(table, "tblGrid"), elementsIn(old, "tblGrid")];
  const widths = widthsOf(old, Number(elementsIn(table, "tblW")[0]?.getAttribute("w:w")));
  const rows = textsOf(table);
  const isBroken = (width: number, column: number) =>
    narrowedTable(
      rows.map((row) => [row[column] ?? ""]),
      { letters, width: width / TWIPS, padding: PADDING_POINTS },
    );
  if (!grid || !oldGrid || widths.length !== rows[0]?.length || widths.some(isBroken)) return;
  const ownGrid = oldGrid.cloneNode(true) as Element;
  elementsIn(ownGrid, "gridCol").forEach((column, index) => {
    column.setAttribute("w:w", String(widths[index]));
  });
  grid.parentNode?.replaceChild(ownGrid, grid);
  for (const row of elementsIn(table, "tr"))
    elementsIn(row, "tcW").forEach((width, column) => {
      width.setAttribute("w:w", String(widths[column]));
    });
  const total = widths.reduce((sum, width) => sum + width, 0);
  elementsIn(table, "tblW")[0]?.setAttribute("w:w", String(total));
}

/** As the tables are that came into the document before. */
export const isAtMargin = (table: Element): boolean =>
  Number(childOf(childOf(table, "tblPr"), "tblInd")?.getAttribute("w:w")) > 0;

/** Where its words would stand at the margin and its edge beside it, the edge moves in. */
export function keepAtMargin(table: Element): void {
  const settings = childOf(table, "tblPr");
  const padding = childOf(childOf(settings, "tblCellMar"), "left")?.getAttribute("w:w");
  if (!settings || !padding) return;
  const indent = elementLike(settings, "tblInd");
  indent.setAttribute("w:w", padding);
  indent.setAttribute("w:type", "dxa");
  const next = childrenOf(settings).find(({ localName }) => AFTER_INDENT.includes(localName ?? ""));
  settings.insertBefore(indent, next ?? null);
}

function takeSettings(
  own: Element,
  old: Element,
  name: string,
  { taken, order }: { readonly taken: readonly string[]; readonly order: readonly string[] },
): void {
  const settings =
    childOf(own, name) ?? (own.insertBefore(elementLike(own, name), own.firstChild) as Element);
  const isTaken = ({ localName }: Element) => taken.includes(localName ?? "");
  remove(...childrenOf(settings).filter(isTaken));
  for (const one of childrenOf(childOf(old, name)).filter(isTaken)) settings.appendChild(one.cloneNode(true));
  const placeOf = ({ localName }: Element) => order.indexOf(localName ?? "");
  for (const one of childrenOf(settings).sort((first, second) => placeOf(first) - placeOf(second)))
    settings.appendChild(one);
}

function takeLetters(run: Element, oldText: Element | undefined): void {
  const format = oldText && childOf(elementsIn(oldText, "r")[0], "rPr");
  if (!format) return;
  const own = childOf(run, "rPr") ?? (run.insertBefore(elementLike(run, "rPr"), run.firstChild) as Element);
  const has = new Set(childrenOf(own).map(({ localName }) => localName));
  for (const one of childrenOf(format))
    if (!has.has(one.localName) && !OF_ONE_WORD.includes(one.localName ?? ""))
      own.appendChild(one.cloneNode(true));
}
