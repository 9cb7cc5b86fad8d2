/* In a rota, a colour says who is off. It stays behind where another value is written, and says something wrong there. */
import type { OfficePackage } from "../office-package.ts";
import type { CellStyles } from "./cell-styles.ts";
import type { Change } from "./sheet-changes.ts";
import { attributeOf, cellName, type SheetCell, scanSheet, textOfCell, textsInCommon } from "./sheet-text.ts";

/** Fewer may be a coincidence. */
const LEAST_ALIKE = 2;

/**
 * The changed cells whose colour goes with another value, each with the one that goes with theirs, or null for none. A colour stands
 * for a value where all cells that have the one have the other. `before` is the sheet without the changes.
 */
export async function coloursOfOtherValues(
  workbook: OfficePackage,
  part: string,
  before: string,
  changes: readonly Change[],
  styles: CellStyles,
): Promise<[cell: string, colour: string | null][]> {
  const hasColours = workbook.has("xl/styles.xml") && /"solid"/.test(await workbook.text("xl/styles.xml"));
  if (!changes.length || !hasColours) return [];
  const shared = await textsInCommon(workbook);
  const textIn = (xml: string, cell: SheetCell) => (cell.isBlank ? "" : textOfCell(cell, xml, shared).trim());
  const changed = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const former = new Map<string, string>();
  scanSheet(before, {
    cell: (cell) => {
      const name = cellName(cell.column, cell.row);
      const text = changed.has(name) ? textIn(before, cell) : "";
      if (text) former.set(name, text);
    },
  });
  if (!former.size) return [];
  /** Null for a value with several colours, and for a colour with several values. */
  const [colourOfValue, valueOfColour] = [new Map<string, string | null>(), new Map<string, string | null>()];
  const cellsOfColour = new Map<string, number>();
  const now: { name: string; text: string; colour: string }[] = [];
  const xml = await workbook.text(part);
  scanSheet(xml, {
    cell: (cell) => {
      const [name, text] = [cellName(cell.column, cell.row), textIn(xml, cell)];
      const colour = styles.fillOf(attributeOf(cell, "s"));
      if (changed.has(name)) now.push({ name, text, colour });
      else if (text) {
        colourOfValue.set(text, onlyOne(colourOfValue.get(text), colour));
        valueOfColour.set(colour, onlyOne(valueOfColour.get(colour), text));
        cellsOfColour.set(colour, (cellsOfColour.get(colour) ?? 0) + 1);
      }
    },
  });
  const colourFor = (value: string): string | null => {
    const colour = colourOfValue.get(value);
    const isItsOwn =
      colour && valueOfColour.get(colour) === value && (cellsOfColour.get(colour) ?? 0) >= LEAST_ALIKE;
    return isItsOwn ? colour : null;
  };
  return now.flatMap(({ name, text, colour }): [string, string | null][] => {
    const replaced = former.get(name);
    if (!replaced || replaced === text) return [];
    const [own, old] = [colourFor(text), colourFor(replaced)];
    return (own && own !== colour) || (old && old === colour) ? [[name, own]] : [];
  });
}

const onlyOne = (known: string | null | undefined, one: string): string | null =>
  known === undefined || known === one ? one : null;
