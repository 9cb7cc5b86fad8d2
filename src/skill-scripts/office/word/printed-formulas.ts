import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { childrenOf, namesOfTextParts, nearest } from "../templates/paragraphs.ts";
import { valOf } from "./blocks.ts";
import { settingsFor } from "./faces.ts";

const STYLES = "word/styles.xml";
/** Of a text for which a file names none, in half points. */
const UNNAMED = 20;

/** LibreOffice draws all formulas black and at 12 points, whatever look their text has. Answers whether there were any. */
export async function keepLookOfFormulas(file: OfficePackage): Promise<boolean> {
  const settingsOf = settingsFor(file.has(STYLES) ? await file.part(STYLES) : null);
  const lookOf = (name: string, sign: Element) =>
    valOf(elementsIn(nearest(sign, ["r"]) ?? sign, name)[0]) || settingsOf(sign).get(name);
  const colorOf = (sign: Element) => /^[\dA-F]{6}$/i.exec(lookOf("color", sign) ?? "")?.[0] ?? "";
  let hasAny = false;
  for (const name of namesOfTextParts(file)) {
    if (!(await file.text(name)).includes("oMath")) continue;
    for (const formula of elementsIn(await file.part(name), "oMath")) {
      const signs = elementsIn(formula, "t");
      const [first] = signs;
      if (!first) continue;
      const own = valOf(elementsIn(formula, "sz")[0]);
      const points = Number(own || settingsOf(first).get("sz") || UNNAMED) / 2;
      // A straight one, as in 30", would begin a text that goes on behind the formula.
      for (const sign of signs) sign.textContent = (sign.textContent ?? "").replaceAll('"', "″");
      setColors(formula, colorOf);
      command(`size ${points}`, formula, childrenOf(formula));
      hasAny = true;
    }
  }
  return hasAny;
}

const textOf = (parts: readonly Element[]) =>
  parts.flatMap((part) => elementsIn(part, "t").map(({ textContent }) => textContent)).join("");

/** LibreOffice marks what is missing beside such a sign, as in "= 3". */
const [LACKS_FIRST, LACKS_LAST] = [/^\s*[=≠≡≈∼∝<>≤≥⩽⩾≪≫×÷·⋅∗*/]/u, /[=≠≡≈∼∝<>≤≥⩽⩾≪≫×÷·⋅∗*/+\-−±]\s*$/u];
const NOTHING = '""';
const lacks = (sign: RegExp, part: Element | undefined) =>
  part?.localName === "r" && !elementsIn(part, "lit").length && sign.test(textOf([part]));

/** One of LibreOffice's own equations: it writes a function of Word as its name, and behind that its operand in braces. */
function command(text: string, holder: Element, parts: readonly Element[]): void {
  const wrap = (name: string, ...inside: readonly Element[]) => {
    const part = elementLike(holder, name);
    for (const one of inside) part.appendChild(one);
    return part;
  };
  const words = (content: string) => wrap("r", elementLike(holder, "t", content));
  const before = lacks(LACKS_FIRST, parts[0]) ? [words(NOTHING)] : [];
  const behind = lacks(LACKS_LAST, parts.at(-1)) ? [words(NOTHING)] : [];
  const place = holder.insertBefore(elementLike(holder, "func"), parts[0] ?? null);
  place.appendChild(wrap("fName", words(text)));
  place.appendChild(wrap("e", ...before, ...parts, ...behind));
}

/** What may hold several signs in a row. */
const ROWS = ["oMath", "e", "num", "den", "sub", "sup", "deg", "lim"];

/** In each row, of the parts beside each other that have the same one. */
function setColors(holder: Element, colorOf: (sign: Element) => string): void {
  if (!ROWS.includes(holder.localName ?? "")) {
    for (const part of childrenOf(holder)) setColors(part, colorOf);
    return;
  }
  const groups: { color: string; parts: Element[] }[] = [];
  for (const part of childrenOf(holder)) {
    const [color = "", another] = new Set(elementsIn(part, "t").map(colorOf));
    const isMixed = another !== undefined;
    if (isMixed) setColors(part, colorOf);
    const last = groups.at(-1);
    if (last && !isMixed && last.color === color) last.parts.push(part);
    else groups.push({ color: isMixed ? "" : color, parts: [part] });
  }
  for (const { color, parts } of groups)
    if (color && (groups.length === 1 || hasPairs(parts)))
      command(`color hex ${color.toUpperCase()}`, holder, parts);
}

/** Nothing is drawn of a bracket whose other one has another colour. */
const hasPairs = (parts: readonly Element[]) =>
  textOf(parts).split(/\p{Ps}/u).length === textOf(parts).split(/\p{Pe}/u).length;
