import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf } from "../templates/paragraphs.ts";
import { checkLookIn, isLookCheckedIn } from "../templates/spelling.ts";
import { settingsOf } from "../templates/turned-text.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";

const NUMBERING = "word/numbering.xml";

const settingOf = (parent: Element | undefined, name: string) =>
  (parent && childOf(parent, name)?.getAttribute("w:val")) ?? "";

/** Answers a list with its levels. What it sets anew comes before what it has from its kind. */
function listsIn(numbering: Document) {
  const kinds = elementsIn(numbering, "abstractNum");
  const levelsIn = (parent: Element) => childrenOf(parent).filter(({ localName }) => localName === "lvl");
  return (id: string) => {
    const list = elementsIn(numbering, "num").find((one) => one.getAttribute("w:numId") === id);
    const kindId = settingOf(list, "abstractNumId");
    const named = kinds.find((one) => one.getAttribute("w:abstractNumId") === kindId);
    const shared = settingOf(named, "numStyleLink");
    const kind = shared ? kinds.find((one) => settingOf(one, "styleLink") === shared) : named;
    const levels = [...(list ? childrenOf(list).flatMap(levelsIn) : []), ...(kind ? levelsIn(kind) : [])];
    const levelAt = (level: number) => levels.find((one) => one.getAttribute("w:ilvl") === String(level));
    return { list, levelAt };
  };
}

/**
 * LibreOffice prints clause 1.1 below 第一条 as 一.1, since it does not know that a level may show all its numbers in
 * digits. Such a clause gets its number as a text.
 */
export async function writeNumbersInDigits(file: OfficePackage): Promise<void> {
  if (!file.has(NUMBERING) || !(await file.text(NUMBERING)).includes("isLgl")) return;
  const numbering = await file.part(NUMBERING);
  const listOf = listsIn(numbering);
  const last = elementsIn(numbering, "num").at(-1);
  let free = Math.max(...elementsIn(numbering, "num").map((list) => Number(list.getAttribute("w:numId"))));
  for (const [paragraph, { label, level, list: id }] of await clauseNumbersIn(file)) {
    const { list, levelAt } = listOf(id);
    const own = levelAt(level);
    const above = Array.from({ length: level }, (_, index) => settingOf(levelAt(index), "numFmt"));
    if (!list || !own || !childOf(own, "isLgl") || above.every((format) => format.startsWith("decimal")))
      continue;
    free += 1;
    // Of the same kind, so that the levels below and above count on.
    const fresh = list.cloneNode(true) as Element;
    fresh.setAttribute("w:numId", String(free));
    remove(...childrenOf(fresh).filter(({ localName }) => localName === "lvlOverride"));
    const override = fresh.appendChild(elementLike(list, "lvlOverride")) as Element;
    override.setAttribute("w:ilvl", String(level));
    const printed = override.appendChild(own.cloneNode(true)) as Element;
    childOf(printed, "lvlText")?.setAttribute("w:val", label);
    list.parentNode?.insertBefore(fresh, last?.nextSibling ?? null);

    const numberOf = settingsOf(settingsOf(paragraph, "pPr"), "numPr");
    remove(...childrenOf(numberOf).filter(({ localName }) => localName !== "ins"));
    for (const [name, value] of Object.entries({ numId: free, ilvl: level }))
      settingsOf(numberOf, name).setAttribute("w:val", String(value));
  }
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
  const levels = new Set([...clauses.values()].map(({ list, level }) => listOf(list).levelAt(level)));
  for (const level of levels) {
    const [text, format] = [settingOf(level, "lvlText"), settingOf(level, "numFmt")];
    if (!level || !/%[1-9]/.test(text)) continue;
    const fresh = Object.hasOwn(changes, text) ? changes[text] : undefined;
    const isPlain = PLAIN_FORMATS.test(format);
    if (fresh === undefined) {
      const isDone = language && isLookCheckedIn(language, childOf(level, "rPr"));
      if (!isDone && (!isPlain || /\p{L}{2}|\p{sc=Han}/u.test(text))) left.add(text);
      continue;
    }
    replaced.add(text);
    childOf(level, "lvlText")?.setAttribute("w:val", fresh);
    if (!isPlain && !/\p{sc=Han}/u.test(fresh)) childOf(level, "numFmt")?.setAttribute("w:val", "decimal");
    const look = childOf(level, "rPr") ?? (level.appendChild(elementLike(level, "rPr")) as Element);
    if (language) checkLookIn(language, look);
  }
  return { replaced, left };
}
