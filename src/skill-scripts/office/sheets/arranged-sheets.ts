/* Whole sheets that go, or get another place among the others. */
import type { Document, Element } from "@xmldom/xmldom";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { dropLeftovers, linksOf } from "../package-links.ts";
import { isSheetRemoval, positionIn, sheetNamed } from "./asked-cells.ts";
import { countAnew, formulasBetween } from "./copied-sheet.ts";
import { FORMULAS, sheetsIn } from "./renamed-sheet.ts";
import { sheetParts } from "./sheet-text.ts";
import { formulasThroughOthers } from "./through-sheets.ts";

/**
 * Moves and removes whole sheets in the workbook part, in memory. Moves come first, then removals
 * in one go, and both hand the earlier sheet order to `countAnew`. A removal is refused when a
 * remaining formula, chart or pivot table reads a sheet that goes, or when no visible sheet would
 * be left. If the list of sheets has changed by the end, the formulas that now reach through other
 * sheets are reported.
 */
const BOOK = "xl/workbook.xml";
const MOST_LISTED = 20;

/** To be called once all else is done, since formulas may have been written anew so that they no longer read a sheet. */
export async function arrangeSheets(
  workbook: OfficePackage,
  parts: Map<string, string>,
  asked: Readonly<Record<string, Parameters<typeof positionIn>[0]>>,
): Promise<{ sheetsRemoved?: string[]; nowThroughOtherSheets?: Record<string, string> }> {
  const before = [...(await sheetParts(workbook)).keys()];
  const book = await workbook.part(BOOK);
  // Moves run in the order of the keys, so each position counts from what earlier moves left, and
  // sheets still to be removed count too.
  for (const [place, given] of Object.entries(asked)) {
    const position = positionIn(given);
    if (position) moveSheet(book, sheetNamed(place, [...parts.keys()]), position);
  }
  const gone = Object.entries(asked).flatMap(([place, given]) =>
    isSheetRemoval(given) ? sheetNamed(place, [...parts.keys()]) : [],
  );
  if (gone.length) await removeSheets(workbook, parts, gone);
  const now = [...(await sheetParts(workbook)).keys()];
  const others = now.join() === before.join() ? {} : await formulasThroughOthers(workbook, before);
  return {
    ...(gone.length && { sheetsRemoved: gone }),
    ...(Object.keys(others).length && { nowThroughOtherSheets: others }),
  };
}

const named = (sheets: readonly Element[], name: string) =>
  sheets.find((sheet) => sheet.getAttribute("name") === name);

/**
 * `position` counts from 1 among the sheets without the moved one. With A, B, C and A to 2, the
 * others are B, C, so A goes before C: B, A, C. Past the end, `next` is null and the sheet goes
 * last.
 */
function moveSheet(book: Document, name: string, position: number): void {
  const before = elementsIn(book, "sheet");
  const sheet = named(before, name);
  const next = before.filter((one) => one !== sheet)[position - 1] ?? null;
  if (sheet) sheet.parentNode?.insertBefore(sheet, next);
  countAnew(book, before);
}

async function removeSheets(
  workbook: OfficePackage,
  parts: Map<string, string>,
  gone: readonly string[],
): Promise<void> {
  // Excel ignores case in sheet names, so a formula may write one differently.
  const isGone = (sheet: string) => gone.some((one) => one.toLowerCase() === sheet.toLowerCase());
  const reading = new Map<string, string>();
  // Gathered while `parts` still holds the sheets. Formulas on sheets that go as well do not
  // count.
  for (const sheet of gone)
    for (const [place, formula] of await formulasBetween(workbook, parts, [sheet, sheet]))
      if (!gone.some((one) => place.startsWith(`${one}!`))) reading.set(place, formula);
  const book = await workbook.part(BOOK);
  const before = elementsIn(book, "sheet");
  const removed = gone.flatMap((sheet) => named(before, sheet) ?? []);
  const ids = removed.map((sheet) => sheet.getAttribute("r:id"));
  remove(
    ...removed,
    ...elementsIn(await linksOf(workbook, BOOK), "Relationship").filter((link) =>
      ids.includes(link.getAttribute("Id")),
    ),
    ...elementsIn(book, "definedName").filter((name) => sheetsIn(name.textContent ?? "").some(isGone)),
  );
  countAnew(book, before);
  await dropLeftovers(workbook);
  for (const sheet of gone) parts.delete(sheet);
  // Searched after `dropLeftovers`, so that only charts still in the package count. All share one
  // key, so the last formula found stands for them.
  for (const name of workbook.names(/^xl\/charts\/[^/]+\.xml$/))
    for (const [, , formula = ""] of (await workbook.text(name)).matchAll(FORMULAS))
      if (sheetsIn(decodeXml(formula)).some(isGone)) reading.set("a chart", decodeXml(formula));
  for (const name of workbook.names(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/))
    for (const source of elementsIn(await workbook.part(name), "worksheetSource"))
      if (isGone(source.getAttribute("sheet") ?? ""))
        reading.set("a pivot table", source.getAttribute("ref") ?? "");
  // The package in memory is already changed here, so a caller must not save it after a refusal.
  if (reading.size)
    throw refusal(
      "SHEET_IS_READ",
      `Nothing was written. Other sheets read ${gone.join(", ")}, and would show errors without it. Write their formulas anew first, or leave the sheet.`,
      { formulas: Object.fromEntries([...reading].slice(0, MOST_LISTED)) },
    );
  // Matches "veryHidden" too, and `every` is true of an empty list, so removing all sheets is
  // refused as well.
  if (elementsIn(book, "sheet").every((sheet) => /hidden/i.test(sheet.getAttribute("state") ?? "")))
    throw refusal("LAST_SHEET", "Nothing was written. A workbook needs a sheet that can be seen.");
}
