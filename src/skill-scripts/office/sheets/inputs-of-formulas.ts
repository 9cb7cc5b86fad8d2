/* Tells formulas apart by all that goes into them, so that what one gave is known where another one is the same. */
import { createHash } from "node:crypto";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { callsForeign, mayCallForeign } from "./foreign-functions.ts";
import { SheetFormulas } from "./formulas.ts";
import { TOKENS } from "./moved-cells.ts";
import {
  attributeOf,
  cellName,
  type SheetCell,
  scanSheet,
  sheetParts,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";
import { areaReader } from "./unknown-results.ts";

/** Without its source, the figure of another day is better than none. */
export const FEED = /\b(?:_xll\.|(?:RTD|CUBE[A-Z]+)\()/;
/** The functions that came after 2007, of which each LibreOffice lacks others. */
const NEWER = "_xlfn.";
/**
 * RAND takes in RANDBETWEEN and RANDARRAY as well. A match puts the mark below before the
 * formula's digest.
 */
const OF_THE_MOMENT = /\b(?:TODAY|NOW|RAND[A-Z]*)\(/i;
/** They give something else at another place, whatever stands there. */
const OF_THEIR_PLACE = /\b(?:ROWS?|COLUMNS?|CELL|SHEETS?)\(/i;
/**
 * A link by number, as in `[1]Prices!A1`. A table's column named by digits alone matches too,
 * which merely adds one more digest to the inputs.
 */
const OTHER_WORKBOOK = /\[\d+\]/;
/**
 * Stands before a digest whose inputs change by themselves. Base64 has no such sign, so the first
 * character is enough to tell.
 */
const CHANGING = "~";
/** Each calls the next, and thousands would fill the stack. */
const LONGEST_CHAIN = 1000;
/**
 * Counted over all areas that one instance reads, not for each area.
 */
const MOST_CELLS_READ = 5_000_000;

/**
 * Cheap enough to run on a whole sheet's XML, which spares scanning those without such a function.
 */
export const mayNeedExcel = (text: string) => text.includes(NEWER) || mayCallForeign(text);
const digestOf = (text: string) => createHash("sha256").update(text).digest("base64");

interface Sheet {
  readonly name: string;
  readonly xml: string;
  readonly cells: ReadonlyMap<string, SheetCell>;
  readonly formulas: SheetFormulas;
}

/**
 * Gives a formula a digest of its text and of all that it reads, following formulas down to plain
 * values. A null anywhere below makes everything above it null. Sheets are scanned when first
 * asked for, and all results are kept, so an instance holds for the workbook as it was when read.
 */
export class Inputs {
  readonly #texts: ReadonlyMap<string, string>;
  readonly #areasIn: Awaited<ReturnType<typeof areaReader>>;
  readonly #shared: readonly string[];
  readonly #otherWorkbooks: string;
  readonly #sheets = new Map<string, Sheet>();
  /**
   * Holds both cells, by place, and areas, by their JSON. Undefined means not worked out yet,
   * while null is a result: it can't be told.
   */
  readonly #known = new Map<string, string | null>();
  #depth = 0;
  #cellsRead = 0;

  private constructor(
    texts: ReadonlyMap<string, string>,
    areasIn: Awaited<ReturnType<typeof areaReader>>,
    shared: readonly string[],
    otherWorkbooks: string,
  ) {
    this.#texts = texts;
    this.#areasIn = areasIn;
    this.#shared = shared;
    this.#otherWorkbooks = otherWorkbooks;
  }

  static async of(workbook: OfficePackage): Promise<Inputs> {
    const parts = await sheetParts(workbook);
    const texts = new Map<string, string>();
    for (const [name, part] of parts) texts.set(name, await workbook.text(part));
    const links = workbook.names(/^xl\/externalLinks\/[^/]+\.xml$/).map((name) => workbook.text(name));
    const others = digestOf((await Promise.all(links)).join());
    return new Inputs(texts, await areaReader(workbook, parts), await textsInCommon(workbook), others);
  }

  /** The cells that Excel alone may compute, each with what goes into it. Null where that can't be told. */
  ofSheet(name: string): { cell: SheetCell; inputs: string | null }[] {
    if (!mayNeedExcel(this.#texts.get(name) ?? "")) return [];
    const sheet = this.#sheet(name);
    return [...(sheet?.cells.values() ?? [])].flatMap((cell) => {
      const formula = cell.formula && sheet ? textOf(sheet.formulas, cell) : "";
      if (!formula.includes(NEWER) && !callsForeign(formula)) return [];
      const inputs = this.#ofFormula(sheet as Sheet, cell);
      // Changing inputs count as unknown, unless the formula itself takes from a feed.
      const isOld = inputs?.startsWith(CHANGING) && !FEED.test(formula);
      return { cell, inputs: isOld ? null : inputs };
    });
  }

  #sheet(written: string): Sheet | undefined {
    // A formula may spell a sheet's name in other capitals, so the workbook's own spelling is the
    // key.
    const name = [...this.#texts.keys()].find((one) => one.toLowerCase() === written.toLowerCase());
    const known = this.#sheets.get(name ?? "");
    if (known || name === undefined) return known;
    const xml = this.#texts.get(name) ?? "";
    const cells = new Map<string, SheetCell>();
    scanSheet(xml, { cell: (cell) => !cell.isBlank && cells.set(cellName(cell.column, cell.row), cell) });
    const formulas = new SheetFormulas([...cells.values()].filter(({ formula }) => formula));
    const sheet = { name, xml, cells, formulas };
    this.#sheets.set(name, sheet);
    return sheet;
  }

  #ofFormula(sheet: Sheet, cell: SheetCell): string | null {
    const place = `${sheet.name}!${cellName(cell.column, cell.row)}`;
    const known = this.#known.get(place);
    if (known !== undefined) return known;
    // For one that reads itself.
    this.#known.set(place, "");
    // Counts only formulas still being worked out, since known ones have returned above. In a
    // fresh chain of 1001 cells the last gets null, and so does each one that leads to it.
    this.#depth += 1;
    const inputs =
      this.#depth > LONGEST_CHAIN ? null : this.#inputsOf(sheet, textOf(sheet.formulas, cell), place);
    this.#depth -= 1;
    this.#known.set(place, inputs);
    return inputs;
  }

  #inputsOf(sheet: Sheet, formula: string, place: string): string | null {
    const areas = this.#areasIn(formula, sheet.name);
    if (!areas) return null;
    // Addresses give way to `#`, since the contents follow below. With the same figures in A1:A3
    // and B1:B3, a formula over the one equals its twin over the other.
    const all = [formula.replace(TOKENS, (token, _, cells?: string) => (cells ? "#" : token))];
    // Here the address itself matters, so the place and the unaltered formula go in again.
    if (OF_THEIR_PLACE.test(formula)) all.push(place, formula);
    if (OTHER_WORKBOOK.test(formula)) all.push(this.#otherWorkbooks);
    let isChanging = OF_THE_MOMENT.test(formula);
    for (const area of areas) {
      const read = this.#contentOf(area);
      if (read === null) return null;
      isChanging ||= read.startsWith(CHANGING);
      all.push(read);
    }
    // The mark stays outside the digest, so that formulas reading this one can see it and pass it
    // on. JSON keeps the borders between the entries.
    return (isChanging ? CHANGING : "") + digestOf(JSON.stringify(all));
  }

  #contentOf(area: Area): string | null {
    const key = JSON.stringify(area);
    const known = this.#known.get(key);
    if (known !== undefined) return known;
    const content = this.#readAll(area);
    this.#known.set(key, content);
    return content;
  }

  #readAll(area: Area): string | null {
    // Looked at only before an area is begun, so the last one may go beyond the limit.
    if (this.#cellsRead > MOST_CELLS_READ) return null;
    const [sheet, contents] = [this.#sheet(area.sheet), [] as string[]];
    let isChanging = false;
    for (const cell of sheet ? cellsIn(sheet, area) : []) {
      this.#cellsRead += 1;
      // A formula counts by its inputs, not by the result stored in the sheet.
      const own = cell.formula ? this.#ofFormula(sheet as Sheet, cell) : this.#valueOf(sheet as Sheet, cell);
      if (own === null) return null;
      isChanging ||= cell.formula !== "" && own.startsWith(CHANGING);
      // Places are counted from the area's corner: C5 within C4:D9 gives `0 1`. A block with the
      // same contents elsewhere thus gives the same digest, while a gap between cells still shows.
      contents.push(`${cell.column - area.columns[0]} ${cell.row - area.rows[0]} ${own}`);
    }
    return (isChanging ? CHANGING : "") + digestOf(JSON.stringify(contents));
  }

  #valueOf({ xml }: Sheet, cell: SheetCell): string {
    const type = attributeOf(cell, "t") ?? "n";
    // Numbers are written one way, so `1.50` equals `1.5`. The leading quote keeps the text 1
    // apart from the number 1.
    return type === "n" ? String(Number(cell.value)) : `"${textOfCell(cell, xml, this.#shared)}`;
  }
}

export const textOf = (formulas: SheetFormulas, cell: SheetCell) =>
  formulas.textOf(cell) ?? decodeXml(cell.formula.replace(/<[^>]*>/g, ""));

type Area = NonNullable<ReturnType<Awaited<ReturnType<typeof areaReader>>>>[number];

/**
 * Takes the shorter way: for a whole column of 1,048,576 rows in a sheet of 500 cells, it goes
 * through the 500. Order enters the digest, and both ways go row by row as long as the sheet lists
 * its cells so.
 */
function cellsIn({ cells }: Sheet, { columns: [left, right], rows: [top, bottom] }: Area): SheetCell[] {
  if ((right - left + 1) * (bottom - top + 1) > cells.size)
    return [...cells.values()].filter(
      ({ column, row }) => left <= column && column <= right && top <= row && row <= bottom,
    );
  const found: SheetCell[] = [];
  for (let row = top; row <= bottom; row += 1)
    for (let column = left; column <= right; column += 1)
      found.push(...[cells.get(cellName(column, row)) ?? []].flat());
  return found;
}
