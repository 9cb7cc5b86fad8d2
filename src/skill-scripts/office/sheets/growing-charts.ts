/* A chart that ended just before new cells takes them in, as it does when they are typed in. */
import type { Element } from "@xmldom/xmldom";
import { ACCENT, SERIES_COLOURS } from "../look.ts";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { type IsNew, readRange } from "./growing-ranges.ts";
import { cellName, scanSheet } from "./sheet-text.ts";

type Range = NonNullable<ReturnType<typeof readRange>>;

const isRow = ({ fromRow, toRow }: Range) => fromRow === toRow;

function written({ prefix, fromColumn, toColumn, fromRow, toRow }: Range): string {
  const ends = [cellName(fromColumn, fromRow), cellName(toColumn, toRow)];
  return `${prefix}!${[...new Set(ends)].map((one) => one.replace(/([A-Z]+)(\d+)/, "$$$1$$$2")).join(":")}`;
}

/** By how many cells a single column or row of values has grown at its end. */
function growthOf(range: Range, isNew: IsNew): number {
  const isAcross = isRow(range);
  if (isAcross === (range.fromColumn === range.toColumn)) return 0;
  let by = 0;
  while (
    isAcross
      ? isNew(range.name, range.toColumn + by + 1, range.toRow, true)
      : isNew(range.name, range.toColumn, range.toRow + by + 1)
  )
    by += 1;
  return by;
}

/** Answers how many charts have grown. `parts` names each sheet's part. */
export async function growCharts(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
): Promise<number> {
  let grown = 0;
  for (const name of workbook.names(/^xl\/charts\/chart\d*\.xml$/)) {
    if (!(await workbook.text(name)).includes("!$")) continue;
    const chart = await workbook.part(name);
    const series = elementsIn(chart, "ser");
    const values = series.flatMap((one) => rangeIn(one, "val") ?? []);
    // A new customer has figures in some of the months only.
    const isInNewLine: IsNew = (sheet, column, row, isAcross = false) =>
      values.some(
        (range) =>
          range.name === sheet &&
          isRow(range) === isAcross &&
          isNew(sheet, isAcross ? column : range.fromColumn, isAcross ? range.fromRow : row, isAcross),
      );
    const hasGrown = series.map((one) => growSeries(one, isNew, isInNewLine));
    let isLonger = hasGrown.some(Boolean);
    for (const plot of new Set(series.map((one) => one.parentNode as Element)))
      while (await addSeries(workbook, parts, plot, isNew)) isLonger = true;
    if (isLonger) grown += 1;
  }
  return grown;
}

function rangeIn(series: Element, kind: string): Range | null {
  const [parent] = elementsIn(series, kind);
  const [reference] = parent ? elementsIn(parent, "f") : [];
  const text = reference?.textContent ?? "";
  return readRange(text) ?? readRange(text.replace(/!(.+)$/, "!$1:$1"));
}

/** Its labels and its values grow together. */
function growSeries(series: Element, isNew: IsNew, isInNewLine: IsNew): boolean {
  const references = elementsIn(series, "f").filter((one) => one.parentNode?.parentNode?.localName !== "tx");
  const ranges = references.map((one) => readRange(one.textContent ?? ""));
  const growths = ranges.map((range, index) => {
    const isOfValues = references[index]?.parentNode?.parentNode?.localName === "val";
    return range ? growthOf(range, isOfValues ? isInNewLine : isNew) : 0;
  });
  const least = Math.min(...growths);
  if (!growths.length || least < 1 || growths.some((growth) => growth !== least)) return false;
  references.forEach((reference, index) => {
    const range = ranges[index];
    if (!range) return;
    const end = isRow(range) ? { toColumn: range.toColumn + least } : { toRow: range.toRow + least };
    pointTo(reference, written({ ...range, ...end }));
  });
  return true;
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
  if (!isNew(name.name, newName.fromColumn, newName.fromRow, !isOfRow)) return false;
  const sheet = await workbook.text(parts.get(values.name) ?? "");
  if (hasFormula(sheet, newValues) !== hasFormula(sheet, values)) return false;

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

function hasFormula(xml: string, { fromColumn, toColumn, fromRow, toRow }: Range): boolean {
  let isFound = false;
  scanSheet(xml, {
    cell: ({ column, row, formula }) => {
      if (formula && column >= fromColumn && column <= toColumn && row >= fromRow && row <= toRow)
        isFound = true;
    },
  });
  return isFound;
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
