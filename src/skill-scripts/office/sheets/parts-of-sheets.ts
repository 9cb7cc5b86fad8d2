/* What a sheet shows beside its cells stands in parts of its own, to which it leads. */
import path from "node:path";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { addLink, declareType, freeNumber, linksOf, targetOf } from "../package-links.ts";
import { type SheetElement, scanSheet } from "./sheet-text.ts";

const LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
/** Excel refuses another order. */
const BEFORE_DRAWING =
  /^(?:sheetData|sheetCalcPr|sheetProtection|protectedRanges|scenarios|autoFilter|sortState|dataConsolidate|customSheetViews|mergeCells|phoneticPr|conditionalFormatting|dataValidations|hyperlinks|printOptions|pageMargins|pageSetup|headerFooter|rowBreaks|colBreaks|customProperties|cellWatches|ignoredErrors|smartTags|drawing)$/;

export const pathFrom = (part: string, other: string) => path.posix.relative(path.posix.dirname(part), other);

/** A sheet without one gets the `empty` one. `element` names it in the sheet, where it has to stand there too. */
export async function partOfSheet(
  workbook: OfficePackage,
  sheet: string,
  {
    kind,
    element,
    start,
    extension,
    type,
    empty,
  }: Readonly<Record<"kind" | "start" | "type" | "empty", string>> & {
    readonly element?: "drawing" | "legacyDrawing";
    readonly extension?: string;
  },
): Promise<string> {
  const xml = await workbook.text(sheet);
  // The pictures in a page's header stand in a part of the same kind as the papers of comments.
  const [, shown] = (element && new RegExp(`[<:]${element}\\s[^>]*:id=["']([^"']*)`).exec(xml)) || [];
  const known = elementsIn(await linksOf(workbook, sheet), "Relationship").find(
    (link) =>
      link.getAttribute("Type")?.endsWith(`/${kind}`) && (!element || link.getAttribute("Id") === shown),
  );
  if (known) return targetOf(sheet, known);
  const name = `${start}${freeNumber(workbook, start, extension)}${extension ?? ".xml"}`;
  workbook.write(name, empty);
  await declareType(workbook, name, type);
  const id = await addLink(workbook, sheet, { type: `${LINKS}/${kind}`, target: pathFrom(sheet, name) });
  if (!element) return name;
  let prefix = "";
  let before: SheetElement | undefined;
  scanSheet(xml, {
    other: (one, found) => {
      if (one === "sheetData") prefix = found.tag.slice(0, -one.length);
      if (BEFORE_DRAWING.test(one) && found.tag === prefix + one) before = found;
    },
  });
  const at = before?.end ?? xml.length;
  const link = `<${prefix}${element} xmlns:r="${LINKS}" r:id="${id}"/>`;
  workbook.write(sheet, xml.slice(0, at) + link + xml.slice(at));
  return name;
}
