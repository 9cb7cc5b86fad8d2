/* A sum that names its lines one by one, such as `=B7+B9+B10`, takes in no new one, wherever that is put. */
import type { OfficePackage } from "../office-package.ts";
import { isRepeated } from "./former-ends.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { type CellsFound, type IsNew, isWithin } from "./growing-ranges.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import { isFigure } from "./sheet-changes.ts";
import { cellName, type SheetCell, scanSheet } from "./sheet-text.ts";

const CELL = String.raw`(?:'(?:[^']|'')+'!|[\p{L}\p{N}_.]+!)?\$?[a-z]{1,3}\$?\d+(?::\$?[a-z]{1,3}\$?\d+)?`;
const ADDED = new RegExp(String.raw`(?<![\p{L}\p{N}_.$!:])${CELL}(?:\s*[+-]\s*${CELL})+`, "giu");
const SUM = /\bSUM\(([^()]*)\)/gi;
/** A large sheet has a million formulas without such a sum. */
const HINT = /([a-z]{1,3})\$?\d+\s*[-+,]\s*(?:[^-+,()<]*!)?\$?\1\$?\d/i;

interface Sum {
  readonly sheet: string;
  readonly column: number;
  readonly row: number;
  readonly text: string;
  /** In one column. */
  readonly lines: readonly Area[];
  /** The rows of new cells among these or right behind them. */
  readonly added: readonly number[];
}

/** Those that lack a new figure. `parts` names each sheet's part. */
export async function sumsOneByOne(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
): Promise<CellsFound> {
  const names = new Map([...parts.keys()].map((name) => [name.toLowerCase(), name]));
  const sums = new Map<string, Sum[]>();
  for (const [sheet, part] of parts) {
    const formulas = formulasAdding(await workbook.text(part));
    for (const { column, row, text } of formulas.all) {
      // One that each row has, such as that of two days, moves on by itself. A long list has many thousands of them.
      if (isNew(sheet, column, row) || isRepeated(formulas.ofSheet, { column, row })) continue;
      for (const lines of linesIn(text, sheet)) {
        const of = names.get(lines[0]?.sheet ?? "") ?? "";
        const added = newRowsOf(lines, of, isNew);
        if (added.length) sums.set(of, [...(sums.get(of) ?? []), { sheet, column, row, text, lines, added }]);
      }
    }
  }
  const found: CellsFound = new Map();
  for (const [of, all] of sums)
    for (const one of lackingOne(await workbook.text(parts.get(of) ?? ""), all))
      found.set(one.sheet, [...(found.get(one.sheet) ?? []), one]);
  return found;
}

function formulasAdding(xml: string) {
  const withFormula: SheetCell[] = [];
  const shared = new Set<string>();
  if (HINT.test(xml))
    scanSheet(xml, {
      cell: (cell) => {
        if (!cell.formula) return;
        const [, id = ""] = /\bsi=["'](\d+)/.exec(cell.formula) ?? [];
        if (HINT.test(cell.formula)) shared.add(id);
        else if (!id || !shared.has(id)) return;
        withFormula.push(cell);
      },
    });
  const ofSheet = new SheetFormulas(withFormula);
  const all = withFormula.map(({ column, row }) => ({
    ...{ column, row },
    text: ofSheet.textOf({ column, row }) ?? "",
  }));
  return { all, ofSheet };
}

/** For each sum in a formula what it adds up, where that stands in one column. */
const linesIn = (formula: string, sheet: string): Area[][] =>
  (formula.replace(SUM, (_, inside: string) => inside.replaceAll(",", "+")).match(ADDED) ?? [])
    .map((sum) => areasIn(sum, sheet).sort((one, other) => one.fromRow - other.fromRow))
    .filter((lines) => {
      const columns = lines.flatMap((one) =>
        [one.fromColumn, one.toColumn].map((column) => `${one.sheet}!${column}`),
      );
      return new Set(columns).size === 1;
    });

function newRowsOf(lines: readonly Area[], of: string, isNew: IsNew): number[] {
  const [first, last] = [lines[0], lines.at(-1)];
  if (!first || !last) return [];
  const rows: number[] = [];
  for (let row = first.toRow + 1; row <= last.toRow || isNew(of, first.fromColumn, row); row += 1)
    if (isNew(of, first.fromColumn, row) && !lines.some((one) => isWithin(one, first.fromColumn, row)))
      rows.push(row);
  return rows;
}

/** A subtotal among the lines may have taken the new figure in, and what only sums up several of them is none itself. */
function lackingOne(xml: string, sums: readonly Sum[]): Sum[] {
  const rows = new Set(
    sums.flatMap(({ lines, added }) => [...added, ...lines.map(({ fromRow }) => fromRow)]),
  );
  const figures = new Set<string>();
  const withFormula: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.formula && (rows.has(cell.row) || isShared(cell))) withFormula.push(cell);
      if (rows.has(cell.row) && isFigure(cell)) figures.add(cellName(cell.column, cell.row));
    },
  });
  const formulas = new SheetFormulas(withFormula);
  return sums.filter(({ lines, added }) => {
    const column = lines[0]?.fromColumn ?? 0;
    const readBy = (row: number) =>
      areasIn(formulas.textOf({ column, row }) ?? "", "").filter(
        (area) => !area.sheet && area.fromColumn <= column && area.toColumn >= column,
      );
    const behind = lines.flatMap(({ fromRow }) => readBy(fromRow));
    // Two lines may each be worked out from the same rate.
    const summed = [...lines, ...behind.filter(({ fromRow, toRow }) => fromRow < toRow)];
    return added.some((row) => {
      const isOfSubtotal = behind.some((area) => isWithin(area, column, row));
      const read = readBy(row).filter((area) => summed.some((one) => areMeeting(one, area)));
      const isOfSeveral = new Set(read.flatMap(({ fromRow, toRow }) => [fromRow, toRow])).size > 1;
      // Interest or a tax on them is a cost of its own.
      const isSummingUp = isOfSeveral && !/[*/%]/.test(formulas.textOf({ column, row }) ?? "");
      return figures.has(cellName(column, row)) && !isOfSubtotal && !isSummingUp;
    });
  });
}

const areMeeting = (one: Area, other: Area) => one.fromRow <= other.toRow && other.fromRow <= one.toRow;
