import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import { directionSet } from "../templates/turned-text.ts";

const [TEXT, STYLES, NUMBERING] = ["word/document.xml", "word/styles.xml", "word/numbering.xml"];
const OTHER_SIDE: Readonly<Record<string, string>> = {
  left: "right",
  start: "right",
  right: "left",
  end: "left",
};

/**
 * To Word, the left of a list's numbers is where their lines begin. LibreOffice takes it for the left also in lines from the
 * right, and puts the numbers into the margin. Answers whether there were any.
 */
export async function keepNumbersOutOfMargin(file: OfficePackage): Promise<boolean> {
  if (!file.has(NUMBERING)) return false;
  const [text, numbering] = await Promise.all([file.part(TEXT), file.part(NUMBERING)]);
  const styles = file.has(STYLES) ? await file.part(STYLES) : null;
  const lists = new Map(
    elementsIn(numbering, "num").map((list) => [
      list.getAttribute("w:numId"),
      elementsIn(list, "abstractNumId")[0]?.getAttribute("w:val"),
    ]),
  );
  const directions = new Map<string | null | undefined, Set<string>>();
  for (const number of elementsIn(text, "numId")) {
    const [list, paragraph] = [lists.get(number.getAttribute("w:val")), nearest(number, ["p"])];
    if (list && paragraph)
      directions.set(list, (directions.get(list) ?? new Set()).add(directionSet(paragraph, styles)));
  }
  const sides = elementsIn(numbering, "abstractNum")
    .filter((list) => [...(directions.get(list.getAttribute("w:abstractNumId")) ?? [])].join() === "rtl")
    .flatMap((list) => elementsIn(list, "lvlJc"));
  for (const side of sides) {
    const own = side.getAttribute("w:val") ?? "";
    side.setAttribute("w:val", OTHER_SIDE[own] ?? own);
  }
  return sides.length > 0;
}
