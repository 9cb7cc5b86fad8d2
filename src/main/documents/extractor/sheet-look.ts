import { columnNumber } from "../../../shared/sheet-cells/index.ts";
import { colourRules } from "./colour-rules.ts";
import { type ColouredRow, colouredCells } from "./coloured-cells.ts";
import { fillColour, workbookColours } from "./colours.ts";
import type { OfficePackage } from "./office-package.ts";
import { attribute, child, isOn, type XmlElement } from "./xml.ts";

/** By the numbers that the sheets have for them. */
export interface Styles {
  /** Empty when no cell of the workbook has a colour. */
  readonly cells: readonly { readonly colour: string; readonly isBold: boolean }[];
  /** The colours that rules give to cells. */
  readonly rules: readonly string[];
}

export async function readStyles(
  office: OfficePackage,
  workbook: string,
  styles: XmlElement | undefined,
): Promise<Styles> {
  const listed = (name: string) => (styles && child(styles, name)?.children) ?? [];
  const colourIn = await workbookColours(office, workbook, styles);
  const fills = listed("fills").map((fill) => fillColour(fill, colourIn));
  const fonts = listed("fonts").map((font) => isOn(child(font, "b")));
  const cells = listed("cellXfs").map((style) => ({
    colour: fills[Number(attribute(style, "fillId"))] ?? "",
    isBold: fonts[Number(attribute(style, "fontId"))] ?? false,
  }));
  return {
    cells: cells.some(({ colour }) => colour) ? cells : [],
    rules: listed("dxfs").map((style) => fillColour(child(style, "fill"), colourIn)),
  };
}

interface SheetRow extends ColouredRow {
  /** Of the cells that the file leaves out. Undefined for a row without a style of its own. */
  readonly colour: string | undefined;
}

/** Collects, while a sheet is read, what its colours tell. */
export class SheetLook {
  static readonly elements = ["col", "row", "mergeCell", "conditionalFormatting"];
  readonly #styles: Styles;
  readonly #rows: SheetRow[] = [];
  readonly #others: XmlElement[] = [];

  constructor(styles: Styles) {
    this.#styles = styles;
  }

  /** For all but rows. */
  add(element: XmlElement): void {
    this.#others.push(element);
  }

  addRow(row: XmlElement, number: number, texts: readonly string[]): void {
    const { cells: styles } = this.#styles;
    if (styles.length === 0) return;
    const colours: string[] = [];
    let [column, isBold] = [-1, true];
    for (const { attributes } of row.children) {
      column = columnOf(attributes.r ?? "") ?? column + 1;
      const style = styles[Number(attributes.s ?? 0)];
      colours[column] = style?.colour ?? "";
      if (texts[column]?.trim()) isBold &&= style?.isBold ?? false;
    }
    const hasStyle = ["1", "true"].includes(attribute(row, "customFormat"));
    const colour = hasStyle ? (styles[Number(attribute(row, "s"))]?.colour ?? "") : undefined;
    this.#rows.push({ number, texts, colours, isBold, colour });
  }

  /** For the reader of a table that is that long. */
  tell(tableLength: number): string[] {
    const named = (name: string) => this.#others.filter((element) => element.name === name);
    return [
      colouredCells(withMergedNames(this.#wholeRows(named("col")), named("mergeCell")), tableLength),
      colourRules(named("conditionalFormatting"), this.#styles.rules),
    ];
  }

  /** A cell that the file leaves out has the colour of its row, or else of its column, as far as the table goes. */
  #wholeRows(columns: readonly XmlElement[]): readonly ColouredRow[] {
    const width = this.#rows.reduce((most, { texts }) => Math.max(most, texts.length), 0);
    const ofColumns: string[] = [];
    for (const column of columns) {
      const colour = this.#styles.cells[Number(attribute(column, "style"))]?.colour;
      const last = Math.min(width, Number(attribute(column, "max")));
      if (colour)
        for (let index = Number(attribute(column, "min")); index <= last; index += 1)
          ofColumns[index - 1] = colour;
    }
    return this.#rows.map((row) => {
      if (!row.colour && ofColumns.length === 0) return row;
      const colours = [...row.colours];
      for (let index = 0; index < width; index += 1) colours[index] ??= row.colour ?? ofColumns[index] ?? "";
      return { ...row, colours };
    });
  }
}

/** From 0. Null for a cell that does not say where it stands. */
export function columnOf(reference: string): number | null {
  const letters = /^[A-Z]{1,3}/.exec(reference)?.[0];
  return letters ? columnNumber(letters) - 1 : null;
}

/** A week may stand above its days, and a name beside two rows. */
function withMergedNames(
  rows: readonly ColouredRow[],
  merged: readonly XmlElement[],
): readonly ColouredRow[] {
  if (merged.length === 0) return rows;
  const width = rows.reduce((most, { colours }) => Math.max(most, colours.length), 0);
  const named = new Map(rows.map((row) => [row.number, { ...row, names: [...row.texts] }]));
  for (const range of merged) {
    const [start = "", end = ""] = attribute(range, "ref").split(":");
    const [from = 0, to = 0] = [start, end].map((place) => columnOf(place) ?? 0);
    const [top = 0, bottom = 0] = [start, end].map((place) => Number(place.replace(/\D+/, "")));
    const name = named.get(top)?.texts[from];
    for (let row = top; name && row <= Math.min(bottom, rows.at(-1)?.number ?? 0); row += 1)
      for (let column = from; column <= Math.min(to, width); column += 1) {
        const { names = [] } = named.get(row) ?? {};
        names[column] = name;
      }
  }
  return [...named.values()];
}
