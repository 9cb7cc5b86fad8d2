/* Which sheets of a workbook are printed. */
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { sheetNamed } from "./asked-cells.ts";
import { sheetParts } from "./sheet-text.ts";

const BOOK = "xl/workbook.xml";
const FILLED = /<(?:\w+:)?(?:v|f|is|drawing)[\s>]/;

const sheetsIn = async (workbook: OfficePackage) => elementsIn(await workbook.part(BOOK), "sheet");

/** Those that hold anything, by their names. */
export async function sheetsShown(workbook: OfficePackage): Promise<string[]> {
  const parts = await sheetParts(workbook);
  const names: string[] = [];
  for (const sheet of await sheetsIn(workbook)) {
    const [name, state] = ["name", "state"].map((one) => sheet.getAttribute(one) ?? "") as [string, string];
    const part = parts.get(name);
    // One without cells is a chart.
    if (!/hidden/i.test(state) && (!part || FILLED.test(await workbook.text(part)))) names.push(name);
  }
  return names;
}

/** Hides the others, which a formula may read. */
export async function showOnly(workbook: OfficePackage, wanted: readonly string[]): Promise<void> {
  const sheets = await sheetsIn(workbook);
  const all = sheets.map((sheet) => sheet.getAttribute("name") ?? "");
  const names = wanted.map((name) => sheetNamed(name, all));
  for (const [index, sheet] of sheets.entries())
    if (names.includes(all[index] ?? "")) sheet.removeAttribute("state");
    else sheet.setAttribute("state", "hidden");
  // LibreOffice prints the sheet that it opens with, hidden or not.
  const [list] = elementsIn(await workbook.part(BOOK), "sheets");
  const [view] = elementsIn(await workbook.part(BOOK), "workbookView");
  const opened = view ?? (list && elementLike(list, "workbookView"));
  opened?.setAttribute("activeTab", String(all.findIndex((name) => names.includes(name))));
  opened?.removeAttribute("firstSheet");
  if (view || !list || !opened) return;
  const views = elementLike(list, "bookViews");
  views.appendChild(opened);
  list.parentNode?.insertBefore(views, list);
}
