/* Formulas as a sheet stores them. */
import { FORMULA_TOKENS, shiftedFormula } from "../../../shared/sheet-cells/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { attributeOf, cellName, type SheetCell } from "./sheet-text.ts";

export { shiftedFormula };

/**
 * What a column of formulas becomes in a further row, `distance` rows behind the second of two neighbours, or a row of
 * formulas in a further column. A reference that is the same in both stays, with or without its `$`, as the total in a
 * column of shares. Null where the two are not alike.
 */
export function continuedFormula(
  [first, second]: readonly [first: string, second: string],
  step: number,
  distance: number,
  isRow = false,
): string | null {
  const shifted = (token: string, by: number) => shiftedFormula(token, isRow ? by : 0, isRow ? 0 : by);
  const split = (formula: string) => [...formula.matchAll(FORMULA_TOKENS)].map(([token]) => token);
  const [before, after] = [split(first), split(second)];
  let index = 0;
  let isAlike = before.length === after.length;
  const rest = (formula: string) => formula.replace(FORMULA_TOKENS, "_");
  const next = second.replace(FORMULA_TOKENS, (token) => {
    const own = before[index++] ?? "";
    if (own === token) return token;
    isAlike &&= shifted(own, step) === token;
    return shifted(token, distance);
  });
  return isAlike && rest(first) === rest(second) ? next : null;
}

/** Of several cells, only the first has its formula written out. */
export const isShared = ({ formula }: SheetCell) => /\bt=["']shared/.test(formula);

interface Formula {
  readonly text: string;
  /** Cells of one number share the formula of the first, each shifted to its place. */
  readonly shared: string;
  readonly isArray: boolean;
}

function readFormula({ formula }: SheetCell): Formula {
  const [, head = "", text = ""] =
    /^<[^\s/>]+((?:[^>"']|"[^"]*"|'[^']*')*)>(.*?)(?:<\/[^<]*>)?$/s.exec(formula) ?? [];
  const type = attributeOf({ head }, "t");
  return {
    text: decodeXml(text),
    shared: (type === "shared" && attributeOf({ head }, "si")) || "",
    isArray: type === "array" || type === "dataTable",
  };
}

/** The formulas of one sheet, each written out. */
export class SheetFormulas {
  readonly #ofCells = new Map<string, Formula>();
  readonly #cells: readonly SheetCell[];
  readonly #first = new Map<string, { cell: SheetCell; text: string }>();

  constructor(cells: readonly SheetCell[]) {
    this.#cells = cells;
    for (const cell of cells) {
      const formula = readFormula(cell);
      this.#ofCells.set(cellName(cell.column, cell.row), formula);
      if (formula.shared && formula.text) this.#first.set(formula.shared, { cell, text: formula.text });
    }
  }

  /** Null for a cell without one, or with one that fills several cells. */
  textOf({ column, row }: { readonly column: number; readonly row: number }): string | null {
    const formula = this.#ofCells.get(cellName(column, row));
    if (!formula || formula.isArray) return null;
    const first = this.#first.get(formula.shared);
    if (formula.text || !first) return formula.text || null;
    return shiftedFormula(first.text, column - first.cell.column, row - first.cell.row);
  }

  /** Those that would lose their formula with this one. */
  dependingOn({ column, row }: { readonly column: number; readonly row: number }): SheetCell[] {
    const formula = this.#ofCells.get(cellName(column, row));
    if (!formula?.shared || !formula.text) return [];
    return this.#cells.filter(
      (cell) => this.#ofCells.get(cellName(cell.column, cell.row))?.shared === formula.shared,
    );
  }
}

/** As in `["Sales!B2:B9", "=C2*2"]`: like ones below each other are one entry. */
export function formulasByPlace(
  sheet: string,
  cells: readonly { readonly column: number; readonly row: number; readonly text: string }[],
): [place: string, formula: string][] {
  const found: { column: number; row: number; last: number; text: string }[] = [];
  const lastOfColumn = new Map<number, (typeof found)[number]>();
  for (const { column, row, text } of cells) {
    const above = lastOfColumn.get(column);
    if (above?.last === row - 1 && shiftedFormula(above.text, 0, row - above.row) === text) above.last = row;
    else {
      const begun = { column, row, last: row, text };
      lastOfColumn.set(column, begun);
      found.push(begun);
    }
  }
  return found.map(({ column, row, last, text }) => [
    `${sheet}!${cellName(column, row)}${last > row ? `:${cellName(column, last)}` : ""}`,
    `=${text}`,
  ]);
}
