/*
 * Formulas in new rows and columns. Whoever writes one may have counted the rows and columns as they are now or as they
 * will be, and not every formula means the same cells in both.
 */
import { changesOf, type SheetRequest, twoRunsNeeded } from "./asked-cells.ts";
import { SheetFormulas, shiftedFormula } from "./formulas.ts";
import { type Area, areasIn, formulaAfter, lineAfter, TOKENS } from "./moved-cells.ts";
import { type Change, isFormula } from "./sheet-changes.ts";
import { cellName, columnNumber, type Insertion, type SheetCell, scanSheet } from "./sheet-text.ts";

/** Such as `=SUM(C2:C9)`. */
const ONE_FUNCTION = /^=\s*[\w.]+\([^()]*\)\s*$/;
/** The subtotal of a new section with one item. */
const ONE_CELL = /^=\s*[$a-z]+\d+\s*$/i;

/** `xml` is the sheet without its new lines. */
export function refuseUnclearPlaces(xml: string, { insertions, newColumns }: SheetRequest): void {
  const lines: [Insertion, Change[]][] = [];
  for (const one of insertions) lines.push([one, changesOf(one.values, one.column, one.at)]);
  for (const one of newColumns) {
    const values = one.values.map((value) => [value]);
    lines.push([one, changesOf(values, one.at, one.row)]);
  }
  if (!lines.some(([, cells]) => cells.some(({ value }) => isFormula(value)))) return;
  const withFormula: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  for (const [line, cells] of lines)
    for (const cell of cells) {
      const moved = isFormula(cell.value) ? namedBehind(cell.value, line) : [];
      if (moved.length === 0 || namesNewCells(cell, line, cells) || isGoingOn(cell, line, formulas)) continue;
      throw twoRunsNeeded(
        `The formula for "${line.sheet}!${cellName(cell.column, cell.row)}" names ${moved[0]}, where another cell stands now than after this run.`,
        "Put null in place of each such formula. Where those beside it go on, it is there then; write the others in a next run, with the places that they find.",
      );
    }
}

/** The references that mean other cells once the line is there. */
const namedBehind = (formula: string, line: Insertion): string[] =>
  [...formula.matchAll(TOKENS)].flatMap(([token, , cells]) =>
    cells && formulaAfter(token, line.sheet, line) !== token ? token : [],
  );

/**
 * Those that were given in its own new row, as in a price times a number, or those that it only adds up, as below a new
 * column and a new section.
 */
function namesNewCells({ column, row, value }: Change, line: Insertion, cells: readonly Change[]): boolean {
  const formula = String(value);
  const isIn = (area: Area, one: Pick<Change, "column" | "row">) =>
    area.fromColumn <= one.column &&
    one.column <= area.toColumn &&
    area.fromRow <= one.row &&
    one.row <= area.toRow;
  const isInOwnRow = (area: Area) =>
    !line.isColumn &&
    area.fromRow === row &&
    area.toRow === row &&
    cells.some((one) => one.value !== null && isIn(area, one));
  const last = line.isColumn ? Number.POSITIVE_INFINITY : line.at + line.count;
  const isOfSection = (area: Area) =>
    !line.isColumn && line.at <= area.fromRow && area.fromRow < area.toRow && area.toRow < last;
  const isInOwnColumn = (area: Area) =>
    area.fromColumn === column && area.toColumn === column && area.toRow < last;
  const isSum = ONE_FUNCTION.test(formula) || (!line.isColumn && ONE_CELL.test(formula));
  const moved = areasIn(namedBehind(formula, line).join(), line.sheet);
  return (
    !moved.some((area) => isIn(area, { column, row })) &&
    (moved.every(isInOwnRow) ||
      (isSum && areasIn(formula, line.sheet).every((area) => isInOwnColumn(area) || isOfSection(area))))
  );
}

/** Whether one beside the new line, copied to the place, would read the same: so a balance or a profit goes on. */
function isGoingOn({ column, row, value }: Change, line: Insertion, formulas: SheetFormulas): boolean {
  const formula = String(value).slice(1).trim();
  // A fixed place may be meant as it is now, such as the next one in a list of rates.
  const fixed = line.isColumn ? /\$([a-z]+)/gi : /\$(\d+)/g;
  const isFixedBehind = [...formula.matchAll(fixed)].some(
    ([, place = ""]) => (line.isColumn ? columnNumber(place) : Number(place)) >= line.at,
  );
  if (isFixedBehind) return false;
  return [line.at - 1, line.at].some((beside) => {
    const from = line.isColumn ? { column: beside, row } : { column, row: beside };
    const text = formulas.textOf(from);
    const distance = (line.isColumn ? column : row) - lineAfter(line, beside);
    return [true, false].some((isGrowing) => {
      const after = text && formulaAfter(text, line.sheet, line, () => isGrowing);
      const shift = [line.isColumn ? distance : 0, line.isColumn ? 0 : distance] as const;
      return after && shiftedFormula(after, ...shift) === formula;
    });
  });
}
