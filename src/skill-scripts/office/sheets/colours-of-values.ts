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
  const changed = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const former = new Map<string, string>();
  const texts = (xml: string, take: (name: string, text: string, cell: SheetCell) => void) =>
    scanSheet(xml, {
      cell: (cell) => {
        const text = cell.isBlank ? "" : textOfCell(cell, xml, shared).trim();
        take(cellName(cell.column, cell.row), text, cell);
      },
    });
  texts(before, (name, text) => {
    if (text && changed.has(name)) former.set(name, text);
  });
  if (!former.size) return [];
  const valuesOf = new Map<string, Map<string, number>>();
  const coloursOf = new Map<string, Set<string>>();
  const now: { name: string; text: string; colour: string }[] = [];
  texts(await workbook.text(part), (name, text, cell) => {
    const colour = styles.fillOf(attributeOf(cell, "s"));
    if (changed.has(name)) {
      now.push({ name, text, colour });
      return;
    }
    if (!text) return;
    coloursOf.set(text, (coloursOf.get(text) ?? new Set<string>()).add(colour));
    const values = valuesOf.get(colour) ?? new Map<string, number>();
    valuesOf.set(colour, values.set(text, (values.get(text) ?? 0) + 1));
  });
  const colourFor = (value: string): string | null => {
    const [colour, ...others] = coloursOf.get(value) ?? [];
    const values = colour ? valuesOf.get(colour) : undefined;
    const isItsOwn = !others.length && values?.size === 1 && (values.get(value) ?? 0) >= LEAST_ALIKE;
    return (isItsOwn && colour) || null;
  };
  return now.flatMap(({ name, text, colour }): [string, string | null][] => {
    const before = former.get(name);
    if (!before || before === text) return [];
    const [own, old] = [colourFor(text), colourFor(before)];
    return (own && own !== colour) || (old && old === colour) ? [[name, own]] : [];
  });
}
