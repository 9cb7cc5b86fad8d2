/*
 * Formulas that count to the latest month, as `VLOOKUP(A2,Plan!A:G,6,FALSE)` does, stay on it when a new one follows. Whatever
 * they count by, such as a number in another cell, computing tells: they give something else with an empty line right before
 * that month, and the same with one behind it. What finds a month by its name, or takes them all in, does not.
 */
import type { Environment } from "../../base/index.ts";
import { OfficePackage } from "../office-package.ts";
import { isAlike, resultsInEach } from "./compared-results.ts";
import { argumentsIn, COUNTING, formulasReadingElsewhere } from "./counted-places.ts";
import { formulasByPlace } from "./formulas.ts";
import { readRange } from "./growing-ranges.ts";
import { insertLines } from "./inserted-lines.ts";
import type { Area } from "./moved-cells.ts";
import { formulasThatMayDiffer } from "./results-by-order.ts";
import { isQuicklyComputed, type Place, placesAfter, someOf } from "./rows-counted.ts";
import { cellName, type Insertion } from "./sheet-text.ts";

type Parts = ReadonlyMap<string, string>;
type Found = [place: string, formula: string][];
/** All new rows, or all new columns, each behind the one that was the latest until now. */
type Added = readonly Pick<Insertion, "sheet" | "isColumn" | "at">[];

export async function formulasCountingToFormer(
  workbook: OfficePackage,
  parts: Parts,
  added: Added,
  /** Cells such as a summary's own column of that month. The new one stands beside them. */
  goingOn: ReadonlySet<string>,
  env: Environment,
): Promise<Found> {
  const groups: Found = [];
  for (const [sheet, formulas] of added.length
    ? await formulasThatMayDiffer(workbook, added.map(withFormer))
    : []) {
    const cells = [...formulas].flatMap(([place, text]) => {
      const { fromColumn: column = 0, fromRow: row = 0 } = readRange(`${place}:${place}`) ?? {};
      const isMeant = !goingOn.has(`${sheet}!${place}`) && (added[0]?.isColumn || isCountingRows(text));
      return isMeant ? { column, row, text } : [];
    });
    for (const group of formulasByPlace(sheet, cells)) groups.push(group);
  }
  if (!groups.length) return [];
  const computed =
    (await isQuicklyComputed(workbook)) && (await thoseMoved(workbook, parts, added, groups, env));
  if (computed) return computed;
  // A number that is written out tells it, too.
  const countingOver = (distance: number) => {
    const borders = added.map((one) => ({ ...one, at: one.at + distance, count: 0 }));
    return formulasReadingElsewhere(workbook, parts, borders);
  };
  const further = new Set((await countingOver(0)).map(([place]) => place));
  return (await countingOver(-1)).filter(([place]) => !further.has(place) && !goingOn.has(place));
}

/** Both lines, the one that was the latest and the new one. */
function withFormer({ sheet, isColumn = false, at }: Added[number]): Area {
  const [all, both] = [
    [1, Number.POSITIVE_INFINITY],
    [at - 1, at],
  ] as const;
  const [[fromColumn, toColumn], [fromRow, toRow]] = isColumn ? [both, all] : [all, both];
  return { sheet: sheet.toLowerCase(), fromColumn, toColumn, fromRow, toRow };
}

async function thoseMoved(
  workbook: OfficePackage,
  parts: Parts,
  added: Added,
  groups: Found,
  env: Environment,
): Promise<Found | null> {
  const content = await workbook.save({ isPacked: false });
  const cells = groups.map(([name]) => {
    const at = name.lastIndexOf("!");
    return someOf(name.slice(at + 1), name.slice(0, at));
  });
  // From the last one, so that the others stand where they did.
  const fromLast = [...added].sort((one, other) => other.at - one.at);
  const emptyAt = (distance: number) => fromLast.map((one) => ({ ...one, at: one.at + distance, count: 1 }));
  const states = await Promise.all(
    [[], emptyAt(-1), emptyAt(0)].map(async (empty) => {
      const copy = await OfficePackage.open(content, "copy");
      // A table wants a name for each column.
      for (const line of empty) await insertLines(copy, parts, line, () => `Empty ${line.at}`);
      const placeAfter = placesAfter(empty);
      const asked = new Map<string, Set<string>>();
      for (const cell of cells.flat()) {
        const { sheet, column, row } = placeAfter(cell) ?? cell;
        asked.set(sheet, (asked.get(sheet) ?? new Set<string>()).add(cellName(column, row)));
      }
      return { content: await copy.save({ isPacked: false }), asked, placeAfter };
    }),
  );
  const results = await resultsInEach(states, env);
  if (!results) return null;
  const isMoved = (cell: Place) => {
    const [now = "", before = "", behind = ""] = states.map(({ placeAfter }, index) => {
      const { sheet, column, row } = placeAfter(cell) ?? cell;
      return results[index]?.(sheet, cellName(column, row));
    });
    return !isAlike(now, before) && isAlike(now, behind);
  };
  return groups.filter((_, index) => {
    const ofGroup = cells[index] ?? [];
    // A list that shows all rows once more has one of them for each.
    const isOfOne = added[0]?.isColumn || ofGroup.length === 1;
    return ofGroup.filter(isMoved).length > (isOfOne ? 0 : 1);
  });
}

/** New rows come often, and most formulas find theirs by a name: they are not worth the seconds that computing takes. */
const isCountingRows = (formula: string): boolean =>
  [...formula.matchAll(/\b(INDEX|HLOOKUP|OFFSET|INDIRECT)\(/gi)].some(({ 0: call, 1: name = "", index }) => {
    const { row } = COUNTING[name.toUpperCase()] ?? {};
    const number = row === undefined ? "" : argumentsIn(formula.slice(index + call.length))[row] || "0";
    return number !== "0" && !/\bX?MATCH\(/i.test(number);
  });
