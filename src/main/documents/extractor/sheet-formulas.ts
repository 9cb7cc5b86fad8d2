import { cellName, shiftedFormula } from "../../../shared/sheet-cells/index.ts";
import { isWrittenForUser, ourWords } from "./markdown.ts";
import { attribute, child, type XmlElement } from "./xml.ts";

const MAX_AREAS = 40;
/** Outside of texts. A file has the English names, whatever language Excel speaks. */
const FROM_NOW = /^(?:[^"]|"[^"]*")*?(?<![\w.])(?:TODAY|NOW)\(/i;

/** A cell of another workbook, by the number of that one. */
const FROM_OTHERS = /"(?:[^"]|"")*"|\[([1-9]\d*)\][^[\]]*!/g;

type RowRange = [first: number, last: number];
/** By columns from 0. */
type Places = Map<number, RowRange[]>;

interface FormulaCell {
  readonly text: string;
  /** Cells of one name share the formula of the first, each shifted to its place. */
  readonly shared: string;
  readonly column: number;
  readonly row: number;
}

/** Other than 0, which a program may write that does not calculate. */
export const hasResult = (cell: XmlElement): boolean => {
  const stored = child(cell, "f") && child(cell, "v")?.text;
  return Boolean(stored) && (cell.attributes.t === "b" || Number(stored) !== 0);
};

/**
 * The formulas of one sheet that nobody has worked out. Programs that do not calculate store no value with them, or zeros: where no
 * other one of the workbook has a result, and Excel has not saved the file, all zeros are taken for such.
 */
export class SheetFormulas {
  readonly #first = new Map<string, FormulaCell>();
  readonly #zeros: { readonly cells: string[]; readonly formula: FormulaCell }[] = [];
  readonly #ofRows = new Map<number, Record<number, string>>();
  /** Where one is shown by its result. */
  readonly #results: Places = new Map();
  /** Those of them that count from the day or the moment at which they were worked out. */
  readonly #fromNow: Places = new Map();
  /** Those of them that another workbook has given, by its name. */
  readonly #fromOthers = new Map<string, Places>();
  readonly #linked: readonly string[];
  #isCalculated: boolean;

  /** `settings` say how the workbook calculates. Other programs than Excel ask it to do so at the next opening, or give it no number. */
  constructor(settings: XmlElement | undefined, linked: readonly string[]) {
    this.#linked = linked;
    const isToCalculate = ["1", "true"].includes(attribute(settings, "fullCalcOnLoad"));
    this.#isCalculated = attribute(settings, "calcId") !== "" && !isToCalculate;
  }

  /** `cells` are what its row shows. */
  add(cell: XmlElement, cells: string[], column: number, row: number): void {
    const written = child(cell, "f");
    if (!written) return;
    const formula = { text: written.text, shared: attribute(written, "si"), column, row };
    if (formula.shared && formula.text) this.#first.set(formula.shared, formula);
    if (isWrittenForUser()) {
      const ofRow = this.#ofRows.get(row) ?? {};
      ofRow[column] = this.#show(formula);
      this.#ofRows.set(row, ofRow);
    }
    const stored = child(cell, "v");
    // An empty text is a result.
    if (!stored?.text) {
      const shown = cell.attributes.t === "str" && stored ? "" : this.#show(formula);
      if (shown) cells[column] = shown;
      else this.#addResult(formula);
      return;
    }
    this.#addResult(formula);
    if (hasResult(cell)) this.#isCalculated = true;
    else if (!this.#isCalculated) this.#zeros.push({ cells, formula });
  }

  /** By their columns, from 0. Only for the user, who sees whether one has given way to a number. */
  readonly of = (row: number): Readonly<Record<number, string>> | undefined => this.#ofRows.get(row);

  /** Whoever reads their results can't tell them from typed values, and would write over them. */
  tell(): string {
    const names = namesOf(this.#results);
    const others = [...this.#fromOthers].map(([book, places]) => `${namesOf(places)} from "${book}"`);
    const fromOthers = others.length
      ? ` Some show what another workbook held when it was last read, which may be an earlier month's: ${others.join("; ")}.`
      : "";
    return names && ourWords(`[Formulas: ${names}.${fromOthers}]`);
  }

  /** The cells whose results are another day's when they are read later. Empty without any. */
  get fromNow(): string {
    return namesOf(this.#fromNow);
  }

  #addResult({ text, shared, column, row }: FormulaCell): void {
    addPlace(this.#results, column, row);
    const written = text || (this.#first.get(shared)?.text ?? "");
    if (FROM_NOW.test(written)) addPlace(this.#fromNow, column, row);
    const numbers = this.#linked.length ? [...written.matchAll(FROM_OTHERS)].map(([, number]) => number) : [];
    for (const number of new Set(numbers)) {
      const book = this.#linked[Number(number) - 1];
      if (!book) continue;
      const places: Places = this.#fromOthers.get(book) ?? new Map();
      this.#fromOthers.set(book, places);
      addPlace(places, column, row);
    }
  }

  get isCalculated(): boolean {
    return this.#isCalculated;
  }

  /** Once all rows are read, if it is not calculated. In next year's empty sheet all sums are 0, so the other sheets tell. */
  async showUnsolved(isCalculated: () => Promise<boolean>): Promise<void> {
    if (this.#zeros.length === 0 || (await isCalculated())) return;
    for (const { cells, formula } of this.#zeros)
      cells[formula.column] = this.#show(formula) || (cells[formula.column] ?? "");
    for (const places of [this.#results, this.#fromNow, this.#fromOthers]) places.clear();
  }

  #show({ text, shared, column, row }: FormulaCell): string {
    const first = this.#first.get(shared);
    const own = text || (first && shiftedFormula(first.text, column - first.column, row - first.row));
    return own ? `=${own}` : "";
  }
}

function addPlace(places: Places, column: number, row: number): void {
  const ranges = places.get(column) ?? [];
  places.set(column, ranges);
  const last = ranges.at(-1);
  if (last?.[1] === row - 1) last[1] = row;
  else ranges.push([row, row]);
}

/** "B2:C9, E4" */
function namesOf(places: Places): string {
  const areas: { readonly first: number; last: number; readonly rows: RowRange }[] = [];
  const lastWith = new Map<string, (typeof areas)[number]>();
  for (const [column, ranges] of [...places].sort(([one], [other]) => one - other))
    for (const rows of ranges) {
      const beside = lastWith.get(rows.join());
      if (beside?.last === column - 1) beside.last = column;
      else {
        const begun = { first: column, last: column, rows };
        lastWith.set(rows.join(), begun);
        areas.push(begun);
      }
    }
  const names = areas.slice(0, MAX_AREAS).map(({ first, last, rows: [top, bottom] }) => {
    const [start, end] = [cellName(first + 1, top), cellName(last + 1, bottom)];
    return start === end ? start : `${start}:${end}`;
  });
  const more = areas.length > MAX_AREAS ? ` and ${areas.length - MAX_AREAS} more places` : "";
  return names.join(", ") + more;
}
