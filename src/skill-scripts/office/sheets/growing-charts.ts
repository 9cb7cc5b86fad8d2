/* A chart that ended just before new cells takes them in, as it does when they are typed in. */
import type { Element } from "@xmldom/xmldom";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { ACCENT, SERIES_COLOURS } from "../look.ts";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { linksOf, linksPartOf, targetOf } from "../package-links.ts";
import type { CellStyles } from "./cell-styles.ts";
import { type IsNew, isBehindNew, isWithin, readRange } from "./growing-ranges.ts";
import { relatedParts } from "./inserted-lines.ts";
import { isReading } from "./moved-cells.ts";
import type { IsPartOfTable, Range } from "./parts-of-tables.ts";
import { isFigure } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  columnLetters,
  columnNumber,
  type Insertion,
  type SheetCell,
  scanSheet,
} from "./sheet-text.ts";

export const isRow = ({ fromRow, toRow }: Range) => fromRow === toRow;

function written({ prefix, fromColumn, toColumn, fromRow, toRow }: Range): string {
  const ends = [cellName(fromColumn, fromRow), cellName(toColumn, toRow)];
  return `${prefix}!${[...new Set(ends)].map((one) => one.replace(/([A-Z]+)(\d+)/, "$$$1$$$2")).join(":")}`;
}

/** By how many cells a single column or row of values has grown at its end. */
export function growthOf(range: Range, isNew: IsNew): number {
  const isAcross = isRow(range);
  if (isAcross === (range.fromColumn === range.toColumn)) return 0;
  let by = 0;
  while (
    isAcross
      ? isNew(range.name, range.toColumn + by + 1, range.toRow, true, range.fromColumn)
      : isNew(range.name, range.toColumn, range.toRow + by + 1)
  )
    by += 1;
  return by;
}

/** The cells right behind a range, in its own direction or beside it. */
const behind = (range: Range, by: number, isAcross = isRow(range)): Range =>
  isAcross
    ? { ...range, fromColumn: range.toColumn + 1, toColumn: range.toColumn + by }
    : { ...range, fromRow: range.toRow + 1, toRow: range.toRow + by };

/**
 * Answers how many charts have grown, and those that may be meant to stay, to grow or to move on, such as one of the last
 * six months. `parts` names each sheet's part.
 */
export async function growCharts(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
  styles: CellStyles,
  isPart: IsPartOfTable,
): Promise<{ grown: number; readonly left: [place: string, cells: string][] }> {
  const goesOn: GoesOn = async (added, headings) => {
    const sheets = new Map<string, string>();
    for (const { name } of [...added.map(({ range }) => range), ...headings]) {
      const part = parts.get(name);
      if (part && !sheets.has(name)) sheets.set(name, await workbook.text(part));
    }
    return isGoingOn(sheets, added, headings, styles);
  };
  const charts: { readonly name: string; readonly series: Element[]; readonly values: Range[] }[] = [];
  /** By the headings that they stand below or beside, so that a chart of the months' totals grows with the months. */
  const valuesUnder = new Map<string, Range[]>();
  for (const name of workbook.names(/^xl\/charts\/chart\d*\.xml$/)) {
    if (!(await workbook.text(name)).includes("!$")) continue;
    const series = elementsIn(await workbook.part(name), "ser");
    const values = series.flatMap((one) => rangeIn(one, "val") ?? []);
    charts.push({ name, series, values });
    for (const headings of new Set(series.flatMap(headingsOf)))
      valuesUnder.set(headings, [...(valuesUnder.get(headings) ?? []), ...values]);
  }
  let grown = 0;
  const left: [string, string][] = [];
  for (const { name, series, values } of charts) {
    const ofOthers = series.flatMap(headingsOf).flatMap((headings) => valuesUnder.get(headings) ?? []);
    const together = new Set([...values, ...ofOthers]);
    // A new customer has figures in some of the months only.
    const isInNewLine: IsNew = (sheet, column, row, isAcross = false, from = column) =>
      [...together].some(
        (range) =>
          range.name === sheet &&
          isRow(range) === isAcross &&
          isNew(sheet, isAcross ? column : range.fromColumn, isAcross ? range.fromRow : row, isAcross, from),
      );
    const longer = series.flatMap((one) => growthOfSeries(one, isNew, isInNewLine));
    const headings = longer.flatMap((one) => one.headings);
    const added = longer.flatMap((one) => one.added);
    const hasOwn = values.some((range) => growthOf(range, isNew) > 0);
    const isSure = (hasOwn && !headings.length) || (await goesOn(added, headings));
    const [first] = values;
    const leave = async (cells: Range) => {
      left.push([await placeOfChart(workbook, parts, name), written(cells)]);
    };
    const isLonger = isSure && longer.length > 0;
    if (first && (isBehindNew(first, isNew) || (isLonger && (await isPart(first, isRow(first)))))) {
      await leave(first);
      continue;
    }
    for (const { by, places } of isSure ? longer : [])
      for (const { reference, range } of places) {
        const { toColumn, toRow } = behind(range, by);
        pointTo(reference, written({ ...range, toColumn, toRow }));
      }
    let hasMore = isLonger;
    for (const plot of new Set(series.map((one) => one.parentNode as Element)))
      while (await addSeries(workbook, parts, plot, isNew, goesOn, { isPart, leave })) hasMore = true;
    if (hasMore) grown += 1;
  }
  return { grown, left };
}

const PICKED = /^\(?((?:(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+)!\$[A-Z]+\$\d+,)+)(.+!)\$([A-Z]+)(\$\d+)\)?$/u;

/** A chart of single cells, such as those of the quarters between the months, takes in a further one of their kind. */
export async function growPickedCells(
  workbook: OfficePackage,
  newColumns: readonly (Insertion & { readonly start: number })[],
): Promise<number> {
  let grown = 0;
  for (const name of newColumns.some(({ kin }) => kin) ? workbook.names(/^xl\/charts\/chart\d*\.xml$/) : []) {
    const longer = elementsIn(await workbook.part(name), "f").flatMap((reference) => {
      const [, before = "", prefix = "", letters = "", row = ""] =
        PICKED.exec(reference.textContent ?? "") ?? [];
      const sheet = prefix.replace(/^'(.*)'!$|!$/, "$1").replaceAll("''", "'");
      const next = newColumns.find(
        (one) => letters && one.sheet === sheet && one.kin === columnNumber(letters),
      );
      if (!next) return [];
      const last = `${prefix}$${letters}${row}`;
      return [[reference, `(${before}${last},${prefix}$${columnLetters(next.start)}${row})`] as const];
    });
    for (const [reference, cells] of longer) pointTo(reference, cells);
    if (longer.length) grown += 1;
  }
  return grown;
}

/** Its upper left cell, its title and its part, in which its cells can be changed. */
export async function placeOfChart(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  chart: string,
): Promise<string> {
  const title = elementsIn(await workbook.part(chart), "title")[0]?.textContent?.trim();
  const about = title ? `${title}, ${chart}` : chart;
  for (const [sheet, part] of parts)
    for (const drawing of await relatedParts(workbook, part)) {
      if (!drawing.startsWith("xl/drawings/") || !workbook.has(linksPartOf(drawing))) continue;
      const link = elementsIn(await linksOf(workbook, drawing), "Relationship").find(
        (one) => targetOf(drawing, one) === chart,
      );
      const frame = elementsIn(await workbook.part(drawing), "chart").find(
        (one) => link && one.getAttribute("r:id") === link.getAttribute("Id"),
      );
      let anchor = frame?.parentNode;
      while (anchor && !anchor.nodeName.endsWith("Anchor")) anchor = anchor.parentNode;
      const [column, row] = ["col", "row"].map((kind) =>
        Number(anchor && elementsIn(anchor as Element, kind)[0]?.textContent),
      );
      if (anchor) return `${sheet}!${cellName((column ?? 0) + 1, (row ?? 0) + 1)} (${about})`;
    }
  return about;
}

const headingsOf = (series: Element): string[] =>
  elementsIn(series, "cat").flatMap((one) =>
    elementsIn(one, "f").map(({ textContent }) => textContent ?? ""),
  );

function rangeIn(series: Element, kind: string): Range | null {
  const [parent] = elementsIn(series, kind);
  const [reference] = parent ? elementsIn(parent, "f") : [];
  const text = reference?.textContent ?? "";
  return readRange(text) ?? readRange(text.replace(/!(.+)$/, "!$1:$1"));
}

/** What its values are named by. */
const LABELS = ["cat", "xVal"];

/** Its labels and its values grow together. None where it does not grow. */
function growthOfSeries(series: Element, isNew: IsNew, isInNewLine: IsNew) {
  const all = elementsIn(series, "f").flatMap((reference) => {
    const kind = reference.parentNode?.parentNode?.localName ?? "";
    return kind === "tx" ? [] : { reference, kind, range: readRange(reference.textContent ?? "") };
  });
  const places = all.flatMap(({ range, ...place }) => (range ? { ...place, range } : []));
  const growths = places.map(({ kind, range }) => growthOf(range, kind === "val" ? isInNewLine : isNew));
  const ofValues = growths.filter((_, index) => !LABELS.includes(places[index]?.kind ?? ""));
  const [by = 0] = ofValues;
  if (by < 1 || places.length < all.length || ofValues.some((growth) => growth !== by)) return [];
  const added = places.flatMap(({ kind, range }) =>
    LABELS.includes(kind) ? [] : { range: behind(range, by), isAcross: isRow(range) },
  );
  /** Those that stood there before, or go on further. */
  const headings = places.flatMap(({ range }, index) => (growths[index] === by ? [] : behind(range, by)));
  return [{ by, places, added, headings }];
}

/** `isAcross` if they go on from what stands on their left, else from what stands above. */
type Added = { readonly range: Range; readonly isAcross: boolean };
type GoesOn = (added: readonly Added[], headings: readonly Range[]) => Promise<boolean>;

/**
 * Whether new figures go on with those before them under headings that stood there already, as in a year's table that is
 * filled month by month. What is worked out from the last month does not, such as a change, nor does a note or a date.
 */
function isGoingOn(
  sheets: ReadonlyMap<string, string>,
  added: readonly Added[],
  headings: readonly Range[],
  styles: CellStyles,
): boolean {
  const withThoseBefore = added.map(({ range, isAcross }) =>
    isAcross ? { ...range, fromColumn: range.fromColumn - 1 } : { ...range, fromRow: range.fromRow - 1 },
  );
  const cells = new Map<string, SheetCell>();
  for (const [sheet, xml] of sheets) {
    const wanted = [...withThoseBefore, ...headings].filter(({ name }) => name === sheet);
    scanSheet(xml, {
      cell: (cell) => {
        if (!cell.isBlank && wanted.some((range) => isWithin(range, cell.column, cell.row)))
          cells.set(`${sheet}!${cellName(cell.column, cell.row)}`, cell);
      },
    });
  }
  const filledIn = (range: Range) =>
    [...placesIn(range)].flatMap(
      ([column, row]) => cells.get(`${range.name}!${cellName(column, row)}`) ?? [],
    );
  const formatOf = (cell: SheetCell) => styles.numberFormat(attributeOf(cell, "s"));
  const placeBefore = ({ column, row }: SheetCell, isAcross: boolean) =>
    isAcross ? ([column - 1, row] as const) : ([column, row - 1] as const);
  const isDerived = (cell: SheetCell, isAcross: boolean) =>
    isReading(decodeXml(cell.formula.replace(/<[^>]*>/g, "")), ...placeBefore(cell, isAcross));
  const isFurther = (sheet: string, cell: SheetCell, isAcross: boolean) => {
    const before = cells.get(`${sheet}!${cellName(...placeBefore(cell, isAcross))}`);
    if (!isFigure(cell) || !before) return isFigure(cell) && !isDerived(cell, isAcross);
    const isAlike = ["General", formatOf(before)].includes(formatOf(cell));
    // Of figures that add up from month to month, each is.
    return isAlike && isDerived(cell, isAcross) === isDerived(before, isAcross);
  };
  return (
    headings.every((range) => filledIn(range).length === [...placesIn(range)].length) &&
    added.some(({ range }) => filledIn(range).length) &&
    added.every(({ range, isAcross }) =>
      filledIn(range).every((cell) => isFurther(range.name, cell, isAcross)),
    )
  );
}

function* placesIn({
  fromColumn,
  toColumn,
  fromRow,
  toRow,
}: Range): Generator<[column: number, row: number]> {
  for (let column = fromColumn; column <= toColumn; column += 1)
    for (let row = fromRow; row <= toRow; row += 1) yield [column, row];
}

function pointTo(reference: Element, cells: string): void {
  reference.textContent = cells;
  // It counts the old cells. The program that opens the workbook reads the new ones.
  const parent = reference.parentNode as Element;
  remove(...elementsIn(parent, "numCache"), ...elementsIn(parent, "strCache"));
}

const isPie = ({ localName }: Element) => /^(?:pie|ofPie|pie3D|doughnut)Chart$/.test(localName ?? "");

/**
 * Where each month has a series of its own, a new month gets one. What is worked out from the months, such as their
 * sum, does not.
 */
async function addSeries(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  plot: Element,
  isNew: IsNew,
  goesOn: GoesOn,
  { isPart, leave }: { readonly isPart: IsPartOfTable; readonly leave: (cells: Range) => Promise<void> },
): Promise<boolean> {
  const series = elementsIn(plot, "ser");
  const last = series.at(-1);
  const [before, values] = series.slice(-2).map((one) => rangeIn(one, "val"));
  const name = last && rangeIn(last, "tx");
  if (isPie(plot) || !last || !before || !values || !name) return false;
  const isOfRow = isRow(values);
  const next = (range: Range): Range =>
    isOfRow
      ? { ...range, fromRow: range.fromRow + 1, toRow: range.toRow + 1 }
      : { ...range, fromColumn: range.fromColumn + 1, toColumn: range.toColumn + 1 };
  const [newName, newValues] = [next(name), next(values)];
  if (written(next(before)) !== written(values)) return false;
  const hasNew = (range: Range) =>
    [...placesIn(range)].some(([column, row]) => isNew(range.name, column, row, !isOfRow));
  // Before the sheet is read, which takes a second where it is large.
  if (!hasNew(newName) && !hasNew(newValues)) return false;
  const part = parts.get(values.name);
  // A chart may show another workbook's cells, or those of a sheet that is gone.
  if (!part) return false;
  const sheet = await workbook.text(part);
  const [formerCells, newCells] = [values, newValues].map((range) => filledCells(sheet, range));
  const hasFormula = (cells: readonly SheetCell[] = []) => cells.some(({ formula }) => formula);
  if (hasFormula(newCells) !== hasFormula(formerCells)) return false;
  if (!isNew(name.name, newName.fromColumn, newName.fromRow, !isOfRow)) {
    // A line that the chart has left out until now stays out.
    const isNewLine = newCells?.every(({ column, row }) => isNew(values.name, column, row, !isOfRow));
    if (!isNewLine || !(await goesOn([{ range: newValues, isAcross: !isOfRow }], [newName]))) return false;
  }

  const [first = values] = series.flatMap((one) => rangeIn(one, "val") ?? []);
  const shown = { ...first, toColumn: values.toColumn, toRow: values.toRow };
  if (await isPart(shown, !isOfRow)) {
    await leave(shown);
    return false;
  }

  const added = last.cloneNode(true) as Element;
  remove(...elementsIn(added, "extLst"), ...elementsIn(added, "dPt"));
  for (const [kind, range] of [
    ["tx", newName],
    ["val", newValues],
  ] as const)
    for (const parent of elementsIn(added, kind))
      for (const reference of elementsIn(parent, "f")) pointTo(reference, written(range));
  const all = elementsIn(plot.parentNode as Element, "ser");
  const numberOf = (one: Element, kind: string) => Number(elementsIn(one, kind)[0]?.getAttribute("val"));
  const order = numberOf(last, "order") + 1;
  for (const one of all)
    if (numberOf(one, "order") >= order)
      elementsIn(one, "order")[0]?.setAttribute("val", String(numberOf(one, "order") + 1));
  elementsIn(added, "order")[0]?.setAttribute("val", String(order));
  const index = Math.max(...all.map((one) => numberOf(one, "idx"))) + 1;
  elementsIn(added, "idx")[0]?.setAttribute("val", String(index));
  giveColour(added, index, plot);
  plot.insertBefore(added, last.nextSibling);
  return true;
}

function filledCells(xml: string, range: Range): SheetCell[] {
  const cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => !cell.isBlank && isWithin(range, cell.column, cell.row) && cells.push(cell),
  });
  return cells;
}

const THEME_COLOURS = 6;

/** It came with that of the series before it. */
function giveColour(series: Element, index: number, plot: Element): void {
  const colours = elementsIn(series, "spPr").flatMap((look) =>
    ["schemeClr", "srgbClr"].flatMap((kind) => elementsIn(look, kind)),
  );
  const own = colours[0]?.getAttribute("val") ?? "";
  const palette = [ACCENT, ...SERIES_COLOURS];
  const used = new Set(elementsIn(plot, "srgbClr").map((one) => one.getAttribute("val")?.toUpperCase()));
  const free = palette.find((one) => !used.has(one)) ?? palette[index % palette.length] ?? ACCENT;
  for (const colour of colours.filter((one) => one.getAttribute("val") === own)) {
    const isOfTheme = colour.localName === "schemeClr";
    colour.setAttribute("val", isOfTheme ? `accent${(index % THEME_COLOURS) + 1}` : free);
    if (!isOfTheme) continue;
    clear(colour);
    if (index < THEME_COLOURS) continue;
    const darker = elementLike(colour, "lumMod");
    darker.setAttribute("val", index < 2 * THEME_COLOURS ? "60000" : "80000");
    colour.appendChild(darker);
  }
}
