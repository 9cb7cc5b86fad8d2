/* A sheet's new name, and all that names the sheet. */
import type { Document } from "@xmldom/xmldom";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { cellName, scanSheet, sheetParts } from "./sheet-text.ts";

/** Quoted texts, and what stands before "!": a sheet, or the first and the last of several. */
const TOKENS =
  /"(?:[^"]|"")*"|('(?:[^']|'')*'|(?<![\p{L}\p{N}_.\]#])[\p{L}\p{N}_.]+(?::[\p{L}\p{N}_.]+)?)!/gu;
export const FORMULAS = /(<(?:[\w.-]+:)?(?:f|formula[12]?|\w+Formula)(?:\s[^>]*)?>)([^<]+)/g;
export const LINKS = /(<(?:[\w.-]+:)?hyperlink\b[^>]*?\slocation=")([^"]+)/g;
export const NAMES = /(<(?:[\w.-]+:)?definedName\b[^>]*>)([^<]+)/g;
/** Excel's own rules. */
const NO_NAME = /^$|^'|'$|[:\\/?*[\]]|^history$|.{32}/i;

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

/** Of a sheet's name, or those of the first and the last, as formulas write them before "!". */
const namesIn = (written: string) =>
  written
    .replace(/^'(.*)'$/, "$1")
    .replaceAll("''", "'")
    .split(":");

/** The sheets of this file that a formula names, in small letters. */
export const sheetsIn = (formula: string) =>
  [...formula.toLowerCase().matchAll(TOKENS)].flatMap(([, written]) =>
    written && !written.includes("[") ? namesIn(written) : [],
  );

export const formulaWithSheet = (formula: string, from: string, to: string): string =>
  formulaWithSheets(formula, (name) => (isSame(name, from) ? to : name));

/** With the name that `freshOf` gives each sheet of this file. */
export function formulaWithSheets(formula: string, freshOf: (name: string) => string): string {
  return formula.replace(TOKENS, (token, written?: string) => {
    // Of another file.
    if (!written || written.includes("[")) return token;
    const names = namesIn(written);
    const renamed = names.map(freshOf);
    if (renamed.every((name, index) => name === names[index])) return token;
    return `'${renamed.join(":").replaceAll("'", "''")}'!`;
  });
}

/** Also those that are one chart. */
export const namesOfSheets = (book: Document) =>
  elementsIn(book, "sheet").map((sheet) => sheet.getAttribute("name") ?? "");

export function refuseUnfitName(name: string, others: readonly string[]): void {
  if (NO_NAME.test(name) || others.some((other) => isSame(name, other)))
    throw refusal(
      "NO_SHEET_NAME",
      `"${name}" cannot be a sheet's name: it has at most 31 characters, none of : \\ / ? * [ ], and no other sheet has it.`,
    );
}

/**
 * All at once, since one may take the name that another gives up. Answers the cells whose formula has an old name in a quoted text,
 * as `INDIRECT` takes it.
 */
export async function renameSheets(
  workbook: OfficePackage,
  names: readonly (readonly [from: string, to: string])[],
): Promise<string[]> {
  const freshOf = (name: string) => names.find(([from]) => isSame(from, name))?.[1] ?? name;
  const all = namesOfSheets(await workbook.part("xl/workbook.xml")).map(freshOf);
  for (const [, to] of names) refuseUnfitName(to, all.toSpliced(all.indexOf(to), 1));
  const follow = (_: string, before: string, text: string) =>
    before + escapeXml(formulaWithSheets(decodeXml(text), freshOf));
  for (const name of workbook.names(/^xl\/(?:worksheets|chartsheets|charts|tables)\/[^/]+\.xml$/))
    workbook.write(name, (await workbook.text(name)).replace(FORMULAS, follow).replace(LINKS, follow));
  const book = (await workbook.text("xl/workbook.xml")).replace(NAMES, follow);
  workbook.write("xl/workbook.xml", book);
  for (const sheet of elementsIn(await workbook.part("xl/workbook.xml"), "sheet"))
    sheet.setAttribute("name", freshOf(sheet.getAttribute("name") ?? ""));
  for (const name of workbook.names(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/))
    for (const source of elementsIn(await workbook.part(name), "worksheetSource"))
      if (source.hasAttribute("sheet") && !source.hasAttribute("r:id"))
        source.setAttribute("sheet", freshOf(source.getAttribute("sheet") ?? ""));
  return await textsNaming(
    workbook,
    names.map(([from]) => from.toLowerCase()),
  );
}

async function textsNaming(workbook: OfficePackage, names: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const [sheet, part] of await sheetParts(workbook))
    scanSheet(await workbook.text(part), {
      cell: ({ formula, column, row }) => {
        const texts = formula
          ? (decodeXml(formula.replace(/^<[^>]*>/, "")).match(/"(?:[^"]|"")*"/g) ?? [])
          : [];
        if (texts.some((text) => names.some((name) => text.toLowerCase().includes(name))))
          found.push(`${sheet}!${cellName(column, row)}`);
      },
    });
  return found;
}
