import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { formulaAround, hasFormula, hasOtherThanText, nearest, piecesOf } from "../templates/paragraphs.ts";
import { MAIN } from "./blocks.ts";

/** In twentieths of a point. */
const TINY = { before: "0", after: "0", line: "20", lineRule: "exact" };

/**
 * Where a formula without a word beside it ends the columns of a page, LibreOffice draws it below the first one and cuts it off.
 * So a tiny line ends them in its place. Answers whether there was one.
 */
export async function endColumnsBelowFormulas(file: OfficePackage): Promise<boolean> {
  const ends = elementsIn(await file.part(MAIN), "sectPr").flatMap((section) => {
    const last = nearest(section, ["p"]);
    const columns = Number(elementsIn(section, "cols")[0]?.getAttribute("w:num"));
    const isAlone = last && !piecesOf(last).some((piece) => piece.textContent && !formulaAround(piece));
    return columns > 1 && isAlone && (hasFormula(last) || hasOtherThanText(last)) ? [{ section, last }] : [];
  });
  for (const { section, last } of ends) {
    const [line, format, spacing] = [
      elementLike(last, "p"),
      elementLike(last, "pPr"),
      elementLike(last, "spacing"),
    ];
    for (const [name, value] of Object.entries(TINY)) spacing.setAttribute(`w:${name}`, value);
    format.appendChild(spacing);
    format.appendChild(section);
    line.appendChild(format);
    last.parentNode?.insertBefore(line, last.nextSibling);
  }
  return ends.length > 0;
}
