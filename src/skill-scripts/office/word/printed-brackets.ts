import type { Element } from "@xmldom/xmldom";
import { hasReversedLetter } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { set } from "../templates/turned-text.ts";

const PARTS = /^word\/(?:document|footnotes|endnotes|header\d*|footer\d*)\.xml$/;
/** Between a bracket that opens, or a quotation mark, and what is written from the left, unless a sign turns the bracket as well. */
const BEHIND_BRACKET = /(?<=(?<!\u200e)[\p{Ps}\p{Pi}"]\u200f?)(?=\u200e?[+-]?[\p{Nd}\p{sc=Latin}])/u;

const BRACKET_AT_END = /[\p{Ps}\p{Pi}"]\u200f?$/u;
const HALF_POINTS = "2";

/**
 * LibreOffice may end an Arabic line wherever its direction changes, also behind the bracket of "(2026/2027)". Only a blank that
 * keeps its neighbours together holds it: here one that is too small to be seen. Answers whether there were any.
 */
export async function keepBrackets(file: OfficePackage): Promise<boolean> {
  let hasAny = false;
  for (const name of file.names(PARTS)) {
    if (!hasReversedLetter(await file.text(name))) continue;
    const brackets = new Map<Element, string>();
    for (const piece of elementsIn(await file.part(name), "t")) {
      const [run, paragraph] = [nearest(piece, ["r"]), nearest(piece, ["p"])];
      const text = piece.textContent ?? "";
      if (run?.prefix !== "w" || !paragraph || !text) continue;
      // The number may be bold, and the bracket not.
      const before = brackets.get(paragraph) ?? "";
      brackets.set(paragraph, BRACKET_AT_END.exec(text)?.[0] ?? "");
      const [first = "", ...others] = (before + text).split(BEHIND_BRACKET);
      if (!others.length || !hasReversedLetter(paragraph.textContent ?? "")) continue;
      holdTogether(run, piece, [first.slice(before.length), ...others]);
      hasAny = true;
    }
  }
  return hasAny;
}

/** All but the last part get runs of their own, since the blank between them has another size. */
function holdTogether(run: Element, piece: Element, parts: readonly string[]): void {
  const format = childOf(run, "rPr");
  const contents = childrenOf(run).filter((one) => one !== format);
  const write = (text: string, ...before: Element[]) => {
    const part = run.parentNode?.insertBefore(run.cloneNode(false), run) as Element;
    const own = part.appendChild(format?.cloneNode(true) ?? elementLike(run, "rPr")) as Element;
    const written = elementLike(piece, "t", text);
    written.setAttribute("xml:space", "preserve");
    for (const one of [...before, written]) part.appendChild(one);
    return own;
  };
  for (const [index, text] of parts.slice(0, -1).entries()) {
    write(text, ...(index ? [] : contents.slice(0, contents.indexOf(piece))));
    const blank = write("\u00a0");
    for (const name of ["sz", "szCs"] as const) set(blank, name, HALF_POINTS);
  }
  piece.textContent = parts.at(-1) ?? "";
  piece.setAttribute("xml:space", "preserve");
}
