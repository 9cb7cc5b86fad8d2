/*
 * Translates the wording around counted numbers, which a numbering level holds as a pattern. The
 * list and level of each counted clause lead through `listsIn` to the level element, which is
 * changed in place. Patterns come back as replaced or left.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, childrenOf } from "../templates/paragraphs.ts";
import { checkLookIn, isLookCheckedIn } from "../templates/spelling.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";

export const NUMBERING = "word/numbering.xml";

/**
 * Gives "" where the parent, the child or its value is missing.
 */
export const settingOf = (parent: Element | undefined, name: string) =>
  (parent && childOf(parent, name)?.getAttribute("w:val")) ?? "";

/** Answers a list with its levels. What it sets anew comes before what it has from its kind. */
export function listsIn(numbering: Document) {
  const [kinds, lists] = [elementsIn(numbering, "abstractNum"), elementsIn(numbering, "num")];
  const levelsIn = (parent: Element) => childrenOf(parent).filter(({ localName }) => localName === "lvl");
  return (id: string) => {
    const list = lists.find((one) => one.getAttribute("w:numId") === id);
    const kindId = settingOf(list, "abstractNumId");
    const named = kinds.find((one) => one.getAttribute("w:abstractNumId") === kindId);
    const shared = settingOf(named, "numStyleLink");
    // A kind that links to a style has its levels in the kind with the same `styleLink`. Without
    // the test for "", kinds lacking that link would match each other.
    const kind = shared ? kinds.find((one) => settingOf(one, "styleLink") === shared) : named;
    // A list's own levels lie one step deeper, inside its overrides. `levelAt` takes the first
    // match, so this order lets them win.
    const levels = [...(list ? childrenOf(list).flatMap(levelsIn) : []), ...(kind ? levelsIn(kind) : [])];
    const levelAt = (level: number) => levels.find((one) => one.getAttribute("w:ilvl") === String(level));
    return { list, levelAt };
  };
}

/** Any language has them. Others are written in the signs of one. */
const PLAIN_FORMATS = /^(?:decimal|upper|lower|ordinal|cardinal|bullet|none|$)/;

/**
 * Word counts "第一条" by "第%1条", which stands in no paragraph. A phrase changes it as a whole, or "1" would change the
 * mark for the number.
 */
export async function replaceInNumbering(
  file: OfficePackage,
  changes: Readonly<Record<string, string>>,
  language: Intl.Locale | null,
): Promise<{ replaced: Set<string>; left: Set<string> }> {
  const [replaced, left] = [new Set<string>(), new Set<string>()];
  const clauses = await clauseNumbersIn(file);
  if (!clauses.size) return { replaced, left };
  const listOf = listsIn(await file.part(NUMBERING));
  // Clauses share levels, and the set visits each once. A second visit would look up "Article %1"
  // as if it were still to be translated.
  const levels = new Set([...clauses.values()].map(({ list, level }) => listOf(list).levelAt(level)));
  for (const level of levels) {
    const [text, format] = [settingOf(level, "lvlText"), settingOf(level, "numFmt")];
    if (!level || !/%[1-9]/.test(text)) continue;
    const fresh = Object.hasOwn(changes, text) ? changes[text] : undefined;
    const isPlain = PLAIN_FORMATS.test(format);
    if (fresh === undefined) {
      const isDone = language && isLookCheckedIn(language, childOf(level, "rPr"));
      // "(%3)" in decimals needs no translation, but "第%1条" does, and so does a bare "%1" counted
      // in Chinese.
      if (!isDone && (!isPlain || /\p{L}{2}|\p{sc=Han}/u.test(text))) left.add(text);
      continue;
    }
    replaced.add(text);
    childOf(level, "lvlText")?.setAttribute("w:val", fresh);
    // Otherwise "Article %1" would print as "Article 一".
    if (!isPlain && !/\p{sc=Han}/u.test(fresh)) childOf(level, "numFmt")?.setAttribute("w:val", "decimal");
    const look = childOf(level, "rPr") ?? (level.appendChild(elementLike(level, "rPr")) as Element);
    // This mark keeps a later run from naming the translated pattern as left.
    if (language) checkLookIn(language, look);
  }
  return { replaced, left };
}
