/* A name for a column of a list, and the area that is printed, take in what is written right below them. */
import type { Element } from "@xmldom/xmldom";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import {
  type IsNew,
  isBehindNew,
  lastRowOf,
  RANGES,
  readRange,
  type TablesGoingOn,
} from "./growing-ranges.ts";
import type { IsPartOfTable, Range } from "./parts-of-tables.ts";
import { columnLetters } from "./sheet-text.ts";

interface Named {
  readonly element: Element;
  readonly name: string;
  readonly reference: string;
  readonly range: Range;
  readonly isPrinted: boolean;
  toRow: number;
  toColumn: number;
}

const PRINTED = "_xlnm.Print_Area";
const FORMULAS = /<(?:[\w.-]+:)?f\b[^>]*>([^<]+)/g;

/**
 * Answers the names that may be meant to stay, to grow or to move on, such as one for the last three months, and those that
 * have grown: only its words tell that one is for a quarter which is over.
 */
export async function growNames(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  {
    isNew,
    isWritten,
    columns,
    begun,
    goingOnBelow,
  }: {
    readonly isNew: IsNew;
    /** Also a total, which is printed too. */
    readonly isWritten: IsNew;
    /** New ones that go on from those on their left, as in "Sales!7". */
    readonly columns: ReadonlySet<string>;
    /** All that were empty until now. */
    readonly begun: ReadonlySet<string>;
    readonly goingOnBelow: TablesGoingOn;
  },
  isPart: IsPartOfTable,
): Promise<Record<"above" | "beside" | "grown", [name: string, cells: string][]>> {
  const all = elementsIn(await workbook.part("xl/workbook.xml"), "definedName").flatMap((element) => {
    const name = element.getAttribute("name") ?? "";
    const isPrinted = name === PRINTED;
    if (name.startsWith("_xlnm.") && !isPrinted) return [];
    return (element.textContent?.match(RANGES) ?? []).flatMap((reference): Named[] => {
      const range = readRange(reference);
      if (!range) return [];
      const { fromColumn, fromRow } = range;
      let { toRow, toColumn } = range;
      if (fromRow < toRow || fromColumn === toColumn)
        toRow = lastRowOf(range, range.name, isPrinted ? isWritten : isNew);
      const isFurther = (column: number) =>
        isPrinted
          ? begun.has(`${range.name}!${column}`) && hasSeveral(range, column, isWritten)
          : columns.has(`${range.name}!${column}`);
      if (fromColumn < toColumn) while (isFurther(toColumn + 1)) toColumn += 1;
      return [{ element, name, reference, range, isPrinted, toRow, toColumn }];
    });
  });
  const told: Record<"above" | "beside" | "grown", [string, string][]> = { above: [], beside: [], grown: [] };
  for (const one of all) {
    const { element, name, reference, range, isPrinted } = one;
    // `SUMIFS` needs columns of one length, also where a new row lacks one of them.
    if (!isPrinted && one.toRow === range.toRow)
      for (const other of all)
        if (isBeside(other, one) && (await areReadTogether(workbook, parts, name, other.name)))
          one.toRow = other.toRow;
    const [isLonger, isWider] = [one.toRow > range.toRow, one.toColumn > range.toColumn];
    const isLeftAbove = !isLonger && goingOnBelow.isFollowed(range, range.name);
    if (!isPrinted && (isLeftAbove || isBehindNew(range, isNew)))
      told.above.push([name, `=${element.textContent}`]);
    if (!isLonger && !isWider) continue;
    let isOfPart = false;
    for (const other of isPrinted ? [] : all)
      if (haveSameRows(other, one)) isOfPart ||= await isPart(other.range, isWider);
    if (isOfPart) {
      told[isWider ? "beside" : "above"].push([name, `=${element.textContent}`]);
      continue;
    }
    element.textContent = (element.textContent ?? "").replace(
      reference,
      reference.replace(/(:\$?)[A-Z]+(\$?)\d+$/, `$1${columnLetters(one.toColumn)}$2${one.toRow}`),
    );
    if (!isPrinted) told.grown.push([name, `=${element.textContent}`]);
  }
  return told;
}

/** A remark beside what is printed stands alone. */
function hasSeveral({ name, fromRow, toRow }: Range, column: number, isWritten: IsNew): boolean {
  let count = 0;
  for (let row = fromRow; row <= toRow && count < 2; row += 1) count += Number(isWritten(name, column, row));
  return count > 1;
}

const haveSameRows = (other: Named, { range }: Named): boolean =>
  !other.isPrinted &&
  other.range.name === range.name &&
  other.range.fromRow === range.fromRow &&
  other.range.toRow === range.toRow;

const isBeside = (other: Named, one: Named): boolean =>
  other.toRow > other.range.toRow && haveSameRows(other, one);

async function areReadTogether(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  ...names: readonly string[]
): Promise<boolean> {
  for (const part of parts.values())
    for (const [, formula = ""] of (await workbook.text(part)).matchAll(FORMULAS)) {
      const text = decodeXml(formula).toLowerCase();
      if (names.every((name) => text.includes(name.toLowerCase()))) return true;
    }
  return false;
}
