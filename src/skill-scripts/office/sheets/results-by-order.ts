/*
 * What depends on the order of rows gives something else once they are sorted: the latest entry, the first of several with one
 * name, the step of a scale. Whether it does, only computing tells.
 */
import type { Environment } from "../../base/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { isAlike, OF_THE_MOMENT, resultsInEach, shownChange } from "./compared-results.ts";
import { SheetFormulas } from "./formulas.ts";
import type { Area } from "./moved-cells.ts";
import type { SortedRows } from "./paired-lists.ts";
import { cellName, type SheetCell, scanSheet, sheetParts } from "./sheet-text.ts";
import { areaReader } from "./unknown-results.ts";

/** Whatever the order is. A formula with no other function is not worth the seconds that computing takes. */
const ALIKE_IN_ANY_ORDER =
  /^(?:SUM(?:IFS?|PRODUCT|SQ)?|COUNT(?:A|BLANK|IFS?)?|AVERAGE(?:A|IFS?)?|(?:MIN|MAX)(?:A|IFS)?|MEDIAN|LARGE|SMALL|RANK(?:\.EQ|\.AVG)?|STDEV(?:\.[SP])?|SUBTOTAL|ROUND(?:UP|DOWN)?|ABS|INT|IF|IFERROR|AND|OR|NOT|ROWS?|COLUMNS?|YEAR|MONTH|DAY|DATE|TODAY)$/i;
const FUNCTIONS = /([\p{L}_][\p{L}\p{N}_.]*)\(/gu;

/** By sheet and cell. */
type Formulas = ReadonlyMap<string, ReadonlyMap<string, string>>;

/** `content` is the workbook before that, and `workbook` has its results still. Without LibreOffice nothing is answered. */
export async function resultsOfOtherOrder(
  content: Uint8Array,
  workbook: OfficePackage,
  sorted: readonly SortedRows[],
  env: Environment,
): Promise<[place: string, change: string][]> {
  const asked = await formulasThatMayDiffer(workbook, sorted);
  if (!asked.size) return [];
  const after = await workbook.save({ isPacked: false });
  const states = [
    { content, asked },
    { content: after, asked },
  ] as const;
  const [former, present] = (await resultsInEach(states, env)) ?? [];
  if (!former || !present) return [];
  return [...asked].flatMap(([sheet, formulas]) =>
    [...formulas].flatMap(([place, formula]): [string, string][] => {
      const [before, now] = [former(sheet, place), present(sheet, place)];
      if (before === undefined || now === undefined || isAlike(before, now)) return [];
      return [[`${sheet}!${place}`, `=${formula}: ${shownChange(before, now)}`]];
    }),
  );
}

/** Those among the rows or columns that change their places go along with their own. */
export async function formulasThatMayDiffer(
  workbook: OfficePackage,
  sorted: readonly Area[],
): Promise<Formulas> {
  const parts = await sheetParts(workbook);
  const areasIn = await areaReader(workbook, parts);
  const found = new Map<string, Map<string, string>>();
  for (const [sheet, part] of parts) {
    const withFormula: SheetCell[] = [];
    scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    const ofSheet = new Map<string, string>();
    for (const cell of withFormula) {
      const { column, row } = cell;
      const own = { sheet: sheet.toLowerCase(), columns: [column, column], rows: [row, row] } as const;
      const formula = formulas.textOf(cell);
      if (!formula || sorted.some((rows) => isCrossing(own, rows))) continue;
      const functions = [...formula.matchAll(FUNCTIONS)].map(([, name = ""]) => name);
      if (functions.every((name) => ALIKE_IN_ANY_ORDER.test(name)) || OF_THE_MOMENT.test(formula)) continue;
      const areas = areasIn(formula, sheet);
      const isReading = !areas || areas.some((area) => sorted.some((rows) => isCrossing(area, rows)));
      if (isReading) ofSheet.set(cellName(column, row), formula);
    }
    if (ofSheet.size) found.set(sheet, ofSheet);
  }
  return found;
}

type Areas = NonNullable<ReturnType<Awaited<ReturnType<typeof areaReader>>>>;

const isCrossing = ({ sheet, columns, rows }: Areas[number], sorted: Area) =>
  sheet === sorted.sheet &&
  rows[0] <= sorted.toRow &&
  rows[1] >= sorted.fromRow &&
  columns[0] <= sorted.toColumn &&
  columns[1] >= sorted.fromColumn;
