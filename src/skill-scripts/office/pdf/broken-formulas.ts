/* LibreOffice sets a red "¿" where it finds a formula incomplete, draws all in one size, and reports nothing. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { namesOfTextParts, nearest, piecesOf } from "../templates/paragraphs.ts";
import { MAIN } from "../word/blocks.ts";
import { settingsFor } from "../word/faces.ts";

const STYLES = "word/styles.xml";
/** Formulas have 12 points there. Beside a text of this size they are hard to read. */
const LARGE_POINTS = 16;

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

/** Tells where most formulas will be small beside their text, as in large print. A heading may have one, too. */
export async function smallFormulas(file: OfficePackage): Promise<{ smallFormulas?: string }> {
  if (!file.has(MAIN)) return {};
  const settingsOf = settingsFor(file.has(STYLES) ? await file.part(STYLES) : null);
  const paragraphs = new Set(
    elementsIn(await file.part(MAIN), "oMath").flatMap((formula) => nearest(formula, ["p"]) ?? []),
  );
  const sizes = [...paragraphs]
    .flatMap(piecesOf)
    .filter((piece) => !nearest(piece, ["oMath"]))
    .map((piece) => Number(settingsOf(piece).get("sz")) / 2 || 0)
    .sort((one, other) => one - other);
  const usual = sizes[Math.floor(sizes.length / 2)] ?? 0;
  return usual < LARGE_POINTS
    ? {}
    : {
        smallFormulas: `The text beside the formulas has ${usual} points, but LibreOffice draws formulas at 12, so they are small in the PDF. Look at the pages. Where they have to be read easily, as in large print, tell the user to make the PDF in Word, which keeps their size.`,
      };
}
