/* A row or column that is taken out goes from end to end of its sheet, also through other tables and what charts show. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { readRange } from "./growing-ranges.ts";
import { formulaAfter, GONE, isGone, type Removal } from "./moved-cells.ts";
import { attributeOf, cellName, scanSheet, textOfCell, textsInCommon } from "./sheet-text.ts";

/** Where an empty row or column parts what goes, with the first text of each part. Places are those before. */
export async function tablesCut(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  removals: readonly Removal[],
): Promise<[cells: string, text: string][]> {
  const found: [string, string][] = [];
  const shared = await textsInCommon(workbook);
  for (const removal of removals) {
    const { sheet, isColumn = false } = removal;
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const filled = new Set<number>();
    const gone = new Map<number, Map<number, string>>();
    const inherited = new Set<string>();
    scanSheet(xml, {
      cell: (cell) => {
        if (cell.isBlank) return;
        const [line, across] = isColumn ? [cell.column, cell.row] : [cell.row, cell.column];
        filled.add(across);
        if (!isGone(removal, line)) return;
        const ofLine = gone.get(line) ?? new Map<number, string>();
        gone.set(line, ofLine.set(across, textOfCell(cell, xml, shared)));
      },
      other: (kind, element) => {
        const range = kind === "mergeCell" && readRange(attributeOf(element, "ref") ?? "");
        if (!range) return;
        const last = isColumn ? range.toColumn : range.toRow;
        if (!isGone(removal, last)) inherited.add(cellName(range.fromColumn, range.fromRow));
      },
    });
    for (const [line, cells] of gone) {
      const nameOf = (across: number) => (isColumn ? cellName(line, across) : cellName(across, line));
      const pieces: { from: number; to: number; text: string }[] = [];
      for (const [across, text] of cells) {
        // A title that is merged over further columns stays.
        if (inherited.has(nameOf(across))) continue;
        const last = pieces.at(-1);
        let next = (last?.to ?? 0) + 1;
        while (filled.has(next) && next < across) next += 1;
        if (last && next === across) last.to = across;
        else pieces.push({ from: across, to: across, text });
      }
      if (pieces.length > 1)
        for (const { from, to, text } of pieces)
          found.push([`${sheet}!${nameOf(from)}${to > from ? `:${nameOf(to)}` : ""}`, text]);
    }
  }
  return found;
}

/** By their parts. */
export async function chartsEmptied(
  workbook: OfficePackage,
  removals: readonly Removal[],
): Promise<string[]> {
  const found: string[] = [];
  for (const name of workbook.names(/^xl\/charts\/chart\d*\.xml$/)) {
    const values = elementsIn(await workbook.part(name), "f").filter(isOfValues);
    const isLeft = ({ textContent }: Element) =>
      !removals.reduce((text, one) => formulaAfter(text, "", one), textContent ?? "").includes(GONE);
    if (values.length && !values.some(isLeft)) found.push(name);
  }
  return found;
}

const VALUES = ["val", "yVal"];

/** Whether a chart's reference names its figures, and not what they are called. */
export const isOfValues = (reference: Element): boolean =>
  VALUES.includes(reference.parentNode?.parentNode?.localName ?? "");
