/* New names for the sheets, cells and tables of a workbook, and for them in formulas, charts and pivot tables. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { formulaWithSheets, namesOfSheets } from "./renamed-sheet.ts";

export const FORMULA_ELEMENTS = /^(?:f|formula\d?|definedName|\w+Formula|Fmla\w+)$/;

/**
 * `key` is a name without blanks by which others lead to it, and `name` may be one. What else depends on a `fixed` text,
 * only a reader can tell. A `margin` is printed above or below each page.
 */
export type KindOfText =
  ("text" | "name" | "key" | "sheet" | "formula") | ("address" | "margin" | "number" | "fixed");

/** What becomes of a text when words are replaced in it. */
export interface Wording {
  fresh(kind: KindOfText, text: string): string;
}

const LONGEST_SHEET_NAME = 31;
/** Excel would read it as a cell. */
const CELL = /^(?:[a-z]{1,3}\d+|r\d*c?\d*|c\d*)$/i;
const TOKENS =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]|[\p{L}_\\][\p{L}\p{N}_.\\]*(?![\p{L}\p{N}_.\\(!])/gu;

/** What cannot stand in a sheet's name is written otherwise: "[A]" becomes "(A)". */
const asSheetName = (text: string): string =>
  text
    .replaceAll("[", "(")
    .replaceAll("]", ")")
    .replace(/[:\\/?*]/g, " ")
    .slice(0, LONGEST_SHEET_NAME)
    .replace(/^[\s']+|[\s']+$/g, "") || "x";

export const asKey = (text: string): string => text.replace(/[^\p{L}\p{N}_]+/gu, "") || "x";

/** By the old names in small letters. */
type Names = ReadonlyMap<string, string>;

export class NewNames {
  readonly #words: Wording;
  readonly #sheets: Names;
  readonly #keys: Names;
  /** By their old names. */
  readonly sheetsRenamed: Names;

  private constructor(words: Wording, sheets: readonly string[], keys: readonly string[]) {
    this.#words = words;
    this.#sheets = namesFor(sheets, (name) => this.#sheetFrom(name));
    this.#keys = namesFor(keys, (key) => {
      const fresh = key.startsWith("_xlnm.") ? key : words.fresh("key", key);
      return fresh !== key && (CELL.test(fresh) || /^[\d.]/.test(fresh)) ? `_${fresh}` : fresh;
    });
    this.sheetsRenamed = new Map(
      sheets.map((name) => [name, this.#sheet(name)] as const).filter(([old, fresh]) => old !== fresh),
    );
  }

  static async of(file: OfficePackage, words: Wording): Promise<NewNames> {
    if (!file.has("xl/workbook.xml")) return new NewNames(words, [], []);
    const book = await file.part("xl/workbook.xml");
    const tables = await Promise.all(file.names(/^xl\/tables\/[^/]+\.xml$/).map((name) => file.part(name)));
    const keys = [
      ...elementsIn(book, "definedName").map((one) => one.getAttribute("name") ?? ""),
      ...tables
        .flatMap((part) => elementsIn(part, "table"))
        .flatMap((table) => ["displayName", "name"].map((one) => table.getAttribute(one) ?? "")),
    ];
    return new NewNames(words, namesOfSheets(book), keys);
  }

  /** The text itself where it names nothing that has a new name. */
  fresh(kind: KindOfText, text: string): string {
    if (kind === "sheet") return this.#sheet(text);
    if (kind === "key" || kind === "name") return this.#key(text);
    // A link may lead to "#Fees!A1".
    return kind === "formula" || (kind === "address" && text.startsWith("#")) ? this.#formula(text) : text;
  }

  #key(name: string): string {
    const fresh = this.#keys.get(name.toLowerCase()) ?? name;
    return fresh.toLowerCase() === name.toLowerCase() ? name : fresh;
  }

  /** A chart in a letter names the sheets of the workbook behind it. */
  #sheet(name: string): string {
    return this.#sheets.get(name.toLowerCase()) ?? this.#sheetFrom(name);
  }

  #sheetFrom(name: string): string {
    const fresh = this.#words.fresh("name", name);
    return fresh === name ? name : asSheetName(fresh);
  }

  /** Its quoted texts get new words too, as its cells do. */
  #formula(formula: string): string {
    const withSheets = (text: string): string =>
      text.startsWith("#")
        ? `#${withSheets(text.slice(1))}`
        : formulaWithSheets(text, (name) => this.#sheet(name));
    return withSheets(formula).replace(TOKENS, (token) => {
      if (!token.startsWith('"')) return this.#key(token);
      const text = token.slice(1, -1).replaceAll('""', '"');
      // `INDIRECT` and links name a sheet in a text.
      const renamed = text.includes("!") ? withSheets(text) : text;
      const fresh = renamed === text ? this.#words.fresh("text", text) : renamed;
      return `"${fresh.replaceAll('"', '""')}"`;
    });
  }
}

/** Two that would be alike are numbered. */
function namesFor(all: readonly string[], freshOf: (name: string) => string): Names {
  const names = new Map(all.map((name) => [name.toLowerCase(), { name, fresh: freshOf(name) }]));
  const taken = new Set([...names].filter(([, { name, fresh }]) => name === fresh).map(([key]) => key));
  return new Map(
    [...names].map(([key, { name, fresh: wanted }]) => {
      let fresh = wanted;
      for (let number = 2; name !== wanted && taken.has(fresh.toLowerCase()); number += 1)
        fresh = `${wanted.slice(0, LONGEST_SHEET_NAME - 1 - String(number).length)}_${number}`;
      taken.add(fresh.toLowerCase());
      return [key, fresh];
    }),
  );
}
