/* As long as a file lists another workbook, Excel asks about it at each opening, also if nothing reads that any more. */
import { decodePercents } from "../../../shared/values/index.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { dropPart, linksOf, linksPartOf, targetOf } from "../package-links.ts";

/** What formulas stand in, also those of charts and names. */
export const MAY_READ = /^xl\/(?!externalLinks\/|pivotCache\/|sharedStrings\.xml$).*\.(?:xml|vml)$/;
/** Such as `[1]Rates!B2`, by the place in the list. Number 0 is this workbook. */
const READS = /\[([1-9]\d*)\][^<[\]]*!/g;

/** By their places in the list. Formulas may read a name there too, as `[1]!VAT` does, or several sheets at once. */
export async function workbooksRead(workbook: OfficePackage): Promise<ReadonlySet<number>> {
  const read = new Set<number>();
  for (const name of workbook.names(MAY_READ))
    for (const [, number] of (await workbook.text(name)).matchAll(READS)) read.add(Number(number));
  return read;
}

/** Takes out the list once nothing reads any of them, and answers their names. */
export async function dropUnreadWorkbooks(workbook: OfficePackage): Promise<{ linksRemoved?: string[] }> {
  const main = "xl/workbook.xml";
  const [list] = elementsIn(await workbook.part(main), "externalReferences");
  if (!list) return {};
  if ((await workbooksRead(workbook)).size > 0) return {};
  const ids = elementsIn(list, "externalReference").map((one) => one.getAttribute("r:id"));
  const links = elementsIn(await linksOf(workbook, main), "Relationship");
  const linksRemoved: string[] = [];
  for (const link of links.filter((one) => ids.includes(one.getAttribute("Id")))) {
    const part = targetOf(main, link);
    for (const file of elementsIn(await linksOf(workbook, part), "Relationship"))
      linksRemoved.push(decodePercents(file.getAttribute("Target") ?? "").replace(/^.*[\\/]/, ""));
    workbook.drop(linksPartOf(part));
    await dropPart(workbook, part);
    remove(link);
  }
  remove(list);
  return { linksRemoved };
}
