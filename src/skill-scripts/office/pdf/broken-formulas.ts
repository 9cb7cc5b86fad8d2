/* LibreOffice sets a red "¿" where it finds a formula incomplete, and reports nothing. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { namesOfTextParts } from "../templates/paragraphs.ts";

const MARK = "¿";

const BROKEN =
  "On these pages a formula has a red ¿ where LibreOffice could not draw a part of it. Don't hand the PDF over like that: look at the pages, and write the formula in another way, or tell the user, who can print the file in Word.";

/** Whether the file has formulas, and that sign nowhere itself, as Spanish has. */
export async function wouldShowBroken(file: OfficePackage): Promise<boolean> {
  let hasFormula = false;
  for (const name of namesOfTextParts(file)) {
    if ((await file.text(name)).includes(MARK)) return false;
    hasFormula ||= elementsIn(await file.part(name), "oMath").length > 0;
  }
  return hasFormula;
}

export function brokenFormulas(pages: readonly string[]): object {
  const broken = pages.flatMap((text, index) => (text.includes(MARK) ? [index + 1] : []));
  return broken.length ? { brokenFormulas: { pages: broken, note: BROKEN } } : {};
}
