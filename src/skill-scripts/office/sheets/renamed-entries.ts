/*
 * Whoever renames an entry that cells offer for a choice, or that a sum asks for, leaves its old name in all rows that were
 * filled in before. They count for nothing then, and no error shows it.
 */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { namedAreas } from "./counted-places.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { CELLS, LISTS, OFFERED } from "./growing-choices.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import { ADDING, NAMED, questionsIn } from "./new-codes.ts";
import { type Change, isWordsOnly, rangesOf } from "./sheet-changes.ts";
import { cellName, type SheetCell, scanSheet, textOfCell, textsInCommon } from "./sheet-text.ts";

/**
 * Serves twice: in `before` it leads from a sheet to its XML, in `takingIn` from a defined name in
 * small letters to its area.
 */
type Sheets = ReadonlyMap<string, string>;
type Place = Pick<SheetCell, "column" | "row">;

interface Renamed extends Place {
  readonly sheet: string;
  readonly old: string;
  readonly now: string;
}

/** Cells that take their entries from others. */
interface Taking {
  readonly entries: Area;
  readonly cells: Area;
  /**
   * False for a sum. There a changed cell may just ask for another entry, which `oldNamesIn` has
   * to tell from a new name.
   */
  readonly isChoice: boolean;
}

const keyOf = (text: string) => text.trim().toLowerCase();

/**
 * Both ends count as inside. The sheet is not compared, so callers must have matched it first.
 */
const isIn = ({ column, row }: Place, area: Area) =>
  column >= area.fromColumn && column <= area.toColumn && row >= area.fromRow && row <= area.toRow;

/** Answers the cells that still have such a name, with that. `before` has the sheets as they were, with the new rows. */
export async function cellsWithOldName(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: Sheets,
  changes: ReadonlyMap<string, readonly Change[]>,
): Promise<[place: string, old: string][]> {
  const shared = await textsInCommon(workbook);
  const renamed = [...changes].flatMap(([sheet, ofSheet]) =>
    renamedIn(sheet, before.get(sheet) ?? "", ofSheet, shared),
  );
  // Most of the work is reading every sheet, so it is skipped when no text was replaced.
  if (!renamed.length) return [];
  const names = await namedAreas(workbook, parts);
  /** By the sheets that may still have the old name. */
  const asked = new Map<string, Map<string, Renamed & Taking>>();
  // These texts have the changes already, unlike `before`, so cells that were renamed too no
  // longer count as old.
  for (const [sheet, part] of parts)
    for (const taking of takingIn(await workbook.text(part), sheet, names))
      for (const one of renamed) {
        const { entries, cells, isChoice } = taking;
        // Areas carry their sheet in small letters, and `asked` is keyed the same way.
        if (entries.sheet !== one.sheet.toLowerCase() || !isIn(one, entries)) continue;
        const ofSheet = asked.get(cells.sheet) ?? new Map<string, Renamed & Taking>();
        const { fromColumn, toColumn, fromRow, toRow } = cells;
        // Several sums may ask for one name in the same column. The key leaves out where they ask,
        // so that column is searched once for them.
        const key = [one.old, one.now, isChoice, fromColumn, toColumn, fromRow, toRow].join("\n");
        asked.set(cells.sheet, ofSheet.set(key, { ...one, ...taking }));
      }
  const found: [string, string][] = [];
  for (const [sheet, part] of parts) {
    const ofSheet = [...(asked.get(sheet.toLowerCase())?.values() ?? [])];
    if (ofSheet.length)
      for (const one of oldNamesIn(await workbook.text(part), ofSheet, shared))
        found.push([`${sheet}!${one[0]}`, one[1]]);
  }
  return found;
}

/** The texts that became others, unless they only changed places. */
function renamedIn(sheet: string, xml: string, changes: readonly Change[], shared: readonly string[]) {
  const given = new Map(
    changes.flatMap(({ column, row, value }) =>
      isWordsOnly(value) ? [[cellName(column, row), value] as const] : [],
    ),
  );
  // An old text that is written again on the same sheet has only moved. With East, Harbour, Mill
  // over Harbour, Mill, East, each old name is found here and nothing counts as renamed. A change
  // of capitals or outer spaces alone drops out the same way.
  const written = new Set([...given.values()].map(keyOf));
  const rows = new Set(changes.map(({ row }) => row));
  const renamed: Renamed[] = [];
  if (given.size)
    scanSheet(xml, {
      cell: (cell) => {
        // A blank cell had no name to lose, and a formula's text was not typed. The test of the
        // row spares building a cell name for the rest of the sheet.
        if (cell.isBlank || cell.formula || !rows.has(cell.row)) return;
        const now = given.get(cellName(cell.column, cell.row));
        const old = now ? textOfCell(cell, xml, shared).trim() : "";
        if (now && old && !written.has(keyOf(old)))
          renamed.push({ sheet, column: cell.column, row: cell.row, old, now });
      },
    });
  return renamed;
}

/** By lists to choose from, and by sums such as `SUMIF(Log!C:C,A2,Log!E:E)`. */
function takingIn(xml: string, sheet: string, names: Sheets): Taking[] {
  // Puts the area in place of a defined name, as `Lists!$A$1:$A$3` for `Garages`, since entries
  // are matched by area. An unknown name stays as it is.
  const withAreas = (formula: string) =>
    formula.replace(NAMED, (name) => names.get(name.toLowerCase()) ?? name);
  // One list may cover several ranges, parted by spaces, so each offered area is paired with each
  // range.
  const choices = [...xml.matchAll(LISTS)].flatMap(([list]) => {
    const offered = areasIn(withAreas(decodeXml(OFFERED.exec(list)?.[0] ?? "")), sheet);
    const choosing = (CELLS.exec(list)?.[1] ?? "").split(/\s+/).flatMap((range) => areasIn(range, sheet));
    return offered.flatMap((entries) => choosing.map((cells) => ({ entries, cells, isChoice: true })));
  });
  if (!ADDING.test(xml)) return choices;
  const withFormula: SheetCell[] = [];
  // A cell that shares a formula may hold no text of its own. It is collected as well, and its
  // text is tested again once `formulas` has worked it out.
  scanSheet(xml, { cell: (cell) => (ADDING.test(cell.formula) || isShared(cell)) && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  const sums = withFormula.flatMap((cell) => {
    const text = formulas.textOf(cell) ?? "";
    // A name that is a string in the formula has no cell that could have been renamed.
    return (ADDING.test(text) ? questionsIn(withAreas(text), sheet) : []).flatMap(({ list, asked }) =>
      typeof asked === "string" ? [] : { entries: asked, cells: list, isChoice: false },
    );
  });
  return [...choices, ...sums];
}

/**
 * Looks for the old and the new name in one scan and answers ranges with the old name.
 */
function oldNamesIn(xml: string, asked: readonly (Renamed & Taking)[], shared: readonly string[]) {
  const byName = new Map<string, (Renamed & Taking)[]>();
  for (const one of asked)
    for (const name of [one.old, one.now]) byName.set(keyOf(name), [...(byName.get(keyOf(name)) ?? []), one]);
  const found = new Map<Taking, SheetCell[]>(asked.map((one) => [one, []]));
  const chosen = new Set<Taking>();
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank || cell.formula) return;
      const text = keyOf(textOfCell(cell, xml, shared));
      for (const one of byName.get(text) ?? []) {
        if (!isIn(cell, one.cells)) continue;
        // The old name is collected for lists and sums alike. The new one matters only for a sum:
        // if Sums!A1 goes from Harbour to Mill and the log has Mill already, nothing is reported.
        // For a list it proves nothing, as some rows may have been renamed along with it.
        if (text === keyOf(one.old)) found.get(one)?.push(cell);
        // Somebody has only chosen what the sum is to show.
        else if (!one.isChoice) chosen.add(one);
      }
    },
  });
  // Keyed by range, so cells reached through both a list and a sum are named once.
  const places = new Map<string, string>();
  for (const one of asked)
    if (!chosen.has(one)) for (const range of rangesOf(found.get(one) ?? [])) places.set(range, one.old);
  return places;
}
