/* A chart is asked for by its corner alone, and who asks sees neither how far it reaches nor what lies under it. */
import type { Document, Element } from "@xmldom/xmldom";
import { haveCellInCommon, type SheetArea } from "../../../shared/engine-plugins/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { dropLeftovers, linksOf } from "../package-links.ts";
import { drawingOf, type Place } from "./charts.ts";
import { listedCells } from "./listed-cells.ts";
import { EMU_PER_CM, widthBefore } from "./page-width.ts";
import { heightsAbove } from "./row-heights.ts";
import { rangesOf } from "./sheet-changes.ts";
import { cellName, type SheetCell, scanSheet } from "./sheet-text.ts";

/** Of a cell, what a chart may reach into without hiding anything, in cm. */
const LEEWAY_CM = 0.1;
/** Of a sheet. */
const LAST_LINES = { col: 2 ** 14, row: 2 ** 20 };

/**
 * The cells under the charts that were just added, and those of them that are filled. Refuses one that would lie on another.
 * `parts` names each sheet's part, and `sheets` that of each new chart.
 */
export async function placesOfCharts(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sheets: readonly string[],
): Promise<{ chartsCover: string[]; hiddenByCharts?: string[] }> {
  const [covered, hidden, pairs]: [string[], string[], string[]] = [[], [], []];
  for (const sheet of new Set(sheets)) {
    const part = parts.get(sheet) ?? "";
    const xml = await workbook.text(part);
    const drawing = await workbook.part(await drawingOf(workbook, part));
    const above = heightsAbove(xml);
    const areas = anchorsWith("graphicFrame", drawing).map((anchor) => ({
      sheet,
      ...cellsUnder(anchor, (column) => widthBefore(xml, column), above),
    }));
    // The new ones stand last.
    const before = areas.length - sheets.filter((one) => one === sheet).length;
    const added = areas.slice(before);
    covered.push(...added.map(nameOf));
    for (const [index, area] of added.entries())
      for (const other of areas.slice(0, before + index))
        if (haveCellInCommon(area, other)) pairs.push(`${nameOf(area)} on ${nameOf(other)}`);
    const filled: SheetCell[] = [];
    scanSheet(xml, {
      cell: (cell) => {
        const place = { sheet, rows: [cell.row, cell.row], columns: [cell.column, cell.column] } as const;
        if (!cell.isBlank && added.some((area) => haveCellInCommon(area, place))) filled.push(cell);
      },
    });
    hidden.push(...rangesOf(filled).map((range) => `${sheet}!${range}`));
  }
  if (pairs.length)
    throw refusal(
      "CHARTS_OVERLAP",
      `Nothing was written. A chart would hide a part of another: ${pairs.join(", ")}. "chartsCover" has the cells that each new one needs. Move their corners apart. To exchange a chart for another, name the corner of the old one and add "replace": true. { "chart": null } there takes it out.`,
      { chartsCover: covered },
    );
  return { chartsCover: covered, ...(hidden.length && { hiddenByCharts: listedCells(hidden) }) };
}

/** `parts` names each sheet's part. */
export async function removeCharts(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  corners: readonly Place[],
): Promise<void> {
  for (const { sheet, column, row } of corners) {
    const part = await drawingOf(workbook, parts.get(sheet) ?? "");
    // In a group, other things would go with it.
    const charts = anchorsWith("chart", await workbook.part(part))
      .filter((anchor) => !elementsIn(anchor, "grpSp").length)
      .map((anchor) => ({ anchor, corner: cellName(lineIn(anchor, "col"), lineIn(anchor, "row")) }));
    const gone = charts.filter(({ corner }) => corner === cellName(column, row));
    if (!gone.length)
      throw refusal(
        "NO_SUCH_CHART",
        `Nothing was written. No chart has its upper left corner in ${sheet}!${cellName(column, row)}. "charts" has the corners of those on this sheet.`,
        { charts: charts.map(({ corner }) => `${sheet}!${corner}`) },
      );
    const ids = gone.flatMap(({ anchor }) =>
      elementsIn(anchor, "chart").map((one) => one.getAttribute("r:id")),
    );
    const links = elementsIn(await linksOf(workbook, part), "Relationship");
    remove(
      ...gone.map(({ anchor }) => anchor),
      ...links.filter((one) => ids.includes(one.getAttribute("Id"))),
    );
  }
  if (corners.length) await dropLeftovers(workbook);
}

const anchorsWith = (name: string, drawing: Document) =>
  elementsIn(drawing, "*").filter(
    (one) => /^(?:one|two)CellAnchor$/.test(one.localName ?? "") && elementsIn(one, name).length,
  );

/** The first that it covers. */
const lineIn = (anchor: Element, name: "col" | "row") => Number(elementsIn(anchor, name)[0]?.textContent) + 1;

const nameOf = ({ sheet, columns, rows }: SheetArea) =>
  `${sheet}!${cellName(columns[0], rows[0])}:${cellName(columns[1], rows[1])}`;

/** What stands before a column and above a row is measured in cm. */
function cellsUnder(
  anchor: Element,
  widthBefore: (column: number) => number,
  heightAbove: (row: number) => number,
): Omit<SheetArea, "sheet"> {
  const [from, to] = ["from", "to"].map((name) => elementsIn(anchor, name)[0]);
  const [size] = elementsIn(anchor, "ext");
  const span = (name: "col" | "row", length: "cx" | "cy", before: (line: number) => number) => {
    const numberIn = (corner: Element | undefined, child: string) =>
      Number((corner && elementsIn(corner, child)[0]?.textContent) ?? 0);
    const edge = (corner: Element | undefined) =>
      before(numberIn(corner, name) + 1) + numberIn(corner, `${name}Off`) / EMU_PER_CM;
    const first = numberIn(from, name) + 1;
    const end = to ? edge(to) : edge(from) + Number(size?.getAttribute(length)) / EMU_PER_CM;
    // All lines from here on may be hidden, so they are not tried one by one.
    let [last, most] = [first, LAST_LINES[name]];
    while (last < most) {
      const middle = Math.floor((last + most) / 2);
      if (before(middle + 1) < end - LEEWAY_CM) last = middle + 1;
      else most = middle;
    }
    return [first, last] as const;
  };
  return { columns: span("col", "cx", widthBefore), rows: span("row", "cy", heightAbove) };
}
