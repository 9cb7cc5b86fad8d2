import type { Element } from "@xmldom/xmldom";
import { isFigureColumn, narrowedTable } from "../look.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { textOfParagraph } from "../templates/paragraphs.ts";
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
    ...[
      "tblStyle",
      "bidiVisual",
      "tblStyleRowBandSize",
      "tblStyleColBandSize",
      "tblW",
      "jc",
      "tblBorders",
      "shd",
    ],
    ...["tblLayout", "tblCellMar", "tblLook"],
  ],
};
const CELL = {
  taken: ["tcBorders", "shd", "vAlign"],
  order: ["tcW", "gridSpan", "vMerge", "tcBorders", "shd", "tcMar", "vAlign"],
};
const PARAGRAPH = {
  taken: ["pStyle", "spacing", "ind"],
  order: [
    "pStyle",
    "keepNext",
    "keepLines",
    "widowControl",
    "bidi",
    "spacing",
    "ind",
    "contextualSpacing",
    "jc",
  ],
};
const AFTER_INDENT = ["tblBorders", "shd", "tblLayout", "tblCellMar", "tblLook"];
const OF_ONE_WORD = ["i", "iCs", "u", "strike", "highlight", "rStyle", "lang"];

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
