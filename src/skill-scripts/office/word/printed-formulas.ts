import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { childrenOf, namesOfTextParts } from "../templates/paragraphs.ts";
import { valOf } from "./blocks.ts";
import { settingsFor } from "./faces.ts";

const STYLES = "word/styles.xml";
/** Of a text for which a file names none, in half points. */
const UNNAMED = 20;

/** LibreOffice draws all formulas at 12 points, whatever size their text has. Answers whether there were any. */
export async function keepSizeOfFormulas(file: OfficePackage): Promise<boolean> {
  const settingsOf = settingsFor(file.has(STYLES) ? await file.part(STYLES) : null);
  let hasAny = false;
  for (const name of namesOfTextParts(file)) {
    if (!(await file.text(name)).includes("oMath")) continue;
    for (const formula of elementsIn(await file.part(name), "oMath")) {
      const signs = elementsIn(formula, "t");
      const [first] = signs;
      if (!first) continue;
      const own = valOf(elementsIn(formula, "sz")[0]);
      setSize(formula, Number(own || settingsOf(first).get("sz") || UNNAMED) / 2);
      // A straight one, as in 30", would begin a text that goes on behind the formula.
      for (const sign of signs) sign.textContent = (sign.textContent ?? "").replaceAll('"', "″");
      hasAny = true;
    }
  }
  return hasAny;
}

/** By a command of LibreOffice's own equations: it writes a function of Word as its name, and behind that its operand in braces. */
function setSize(formula: Element, points: number): void {
  const content = childrenOf(formula);
  const wrap = (name: string, ...inside: readonly Element[]) => {
    const part = elementLike(formula, name);
    for (const one of inside) part.appendChild(one);
    return part;
  };
  const command = wrap("r", elementLike(formula, "t", `size ${points}`));
  formula.appendChild(wrap("func", wrap("fName", command), wrap("e", ...content)));
}
