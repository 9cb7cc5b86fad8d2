/*
 * A new price in a list also changes the months that are closed, on sheets that nobody has named. Their results go with the
 * change, so the ones before it are kept until the workbook is computed.
 */
import { keptNote, removeOldNotes } from "../kept-notes.ts";
import type { OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { isAlike, OF_THE_MOMENT, shownChange } from "./compared-results.ts";
import { SheetFormulas } from "./formulas.ts";
import { attributeOf, cellName, type SheetCell, scanSheet } from "./sheet-text.ts";
import { areaReader } from "./unknown-results.ts";

const MOST_OF_SHEET = 3;
const MOST_AREAS = 1000;
const TODAY = /\bTODAY\(/i;

/** Numbers by sheet and cell. */
type Figures = Record<string, Record<string, string>>;

const notedFor = (content: Uint8Array) => keptNote<Figures>("results", content);

/** Those of `workbook`, which is unchanged still. Where an earlier change has taken them away, they are the ones before that. */
export async function figuresBefore(
  content: Uint8Array,
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changed: ReadonlySet<string>,
): Promise<Figures> {
  const figures: Figures = {};
  const noted = (await notedFor(content).load()) ?? {};
  for (const [sheet, part] of parts) {
    if (changed.has(sheet)) continue;
    const ofSheet = { ...noted[sheet] };
    scanSheet(await workbook.text(part), {
      cell: (cell) => {
        if (cell.formula && cell.value && (attributeOf(cell, "t") ?? "n") === "n")
          ofSheet[cellName(cell.column, cell.row)] = cell.value;
      },
    });
    if (Object.keys(ofSheet).length) figures[sheet] = ofSheet;
  }
  return figures;
}

export async function keepFigures(content: Uint8Array, figures: Figures): Promise<void> {
  if (!Object.keys(figures).length) return;
  await removeOldNotes();
  await notedFor(content).save(figures);
}

type Results = ReadonlyMap<string, ReadonlyMap<string, { readonly type: string; readonly value: string }>>;

/** `content` is the workbook before it was computed. Of each sheet, its totals come first. */
export async function changedElsewhere(
  content: Uint8Array,
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  results: Results,
): Promise<{ changedOnOtherSheets?: Record<string, string[]> }> {
  const figures = await notedFor(content).load();
  if (!figures) return {};
  const areasIn = await areaReader(workbook, parts);
  const changedOnOtherSheets: Record<string, string[]> = {};
  for (const [sheet, part] of parts) {
    const [before, now] = [figures[sheet], results.get(sheet)];
    if (!before || !now) continue;
    const cells: SheetCell[] = [];
    scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && cells.push(cell) });
    const formulas = new SheetFormulas(cells);
    const changed = cells.flatMap(({ column, row }) => {
      const place = cellName(column, row);
      const [former, present] = [before[place], now.get(place)];
      if (!former || present?.type !== "n" || !present.value || isAlike(former, present.value)) return [];
      const formula = formulas.textOf({ column, row }) ?? "";
      if (OF_THE_MOMENT.test(formula) || TODAY.test(formula)) return [];
      const areas = (areasIn(formula, sheet) ?? []).filter((area) => area.sheet === sheet.toLowerCase());
      return [
        { column, row, areas, text: `${place} ${shownChange(rounded(former), rounded(present.value))}` },
      ];
    });
    const texts = totalsFirst(changed).map(({ text }) => text);
    if (texts.length) changedOnOtherSheets[sheet] = shortList(texts, MOST_OF_SHEET);
  }
  return Object.keys(changedOnOtherSheets).length ? { changedOnOtherSheets } : {};
}

/** As a sheet shows it: 5904.4, not 5904.400000000001. */
const rounded = (value: string) => String(Number(Number(value).toPrecision(12)));

interface Area {
  readonly columns: readonly [from: number, to: number];
  readonly rows: readonly [from: number, to: number];
}

const isOneCell = ({ columns, rows }: Area) => columns[0] === columns[1] && rows[0] === rows[1];

/** Without what they sum up. */
function totalsFirst<Cell extends { column: number; row: number; areas: readonly Area[] }>(
  cells: readonly Cell[],
): Cell[] {
  const isTotal = ({ areas }: Cell) => !areas.every(isOneCell);
  const totals = cells.filter(isTotal);
  const summedUp = new Map(
    totals.flatMap(({ areas }) =>
      areas.flatMap((area) => (isOneCell(area) ? [] : [[`${area.columns} ${area.rows}`, area]])),
    ),
  );
  // Each running total of a long list has an area of its own.
  const areas = [...summedUp.values()].slice(-MOST_AREAS);
  const isInside = (number: number, [from, to]: Area["rows"]) => from <= number && number <= to;
  const isPart = ({ column, row }: Cell) =>
    areas.some(({ columns, rows }) => isInside(column, columns) && isInside(row, rows));
  return [...totals, ...cells.filter((cell) => !isTotal(cell))].filter((cell) => !isPart(cell));
}
