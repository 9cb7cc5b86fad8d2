import type { Document, Element } from "@xmldom/xmldom";
import {
  byAttribute,
  type ClauseNumber,
  clauseCounter,
  type Reading,
} from "../../../shared/word-numbering/index.ts";
import type { XmlElement } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";

export const MAIN = "word/document.xml";
export const GONE = ["del", "moveFrom"];

/** The numbers and bullets that Word sets, by their paragraphs. */
export type ClauseNumbers = ReadonlyMap<Element, ClauseNumber>;

/** Most styles and lists are only looked up by their names, so what is in them is read when it is asked for. */
export function treeOf(element: Element): XmlElement {
  let children: XmlElement[] | undefined;
  return {
    name: element.localName ?? "",
    attributes: Object.fromEntries([...element.attributes].map(({ name, value }) => [name, value])),
    get children() {
      children ??= childrenOf(element).map(treeOf);
      return children;
    },
    get text() {
      return childrenOf(element).length ? "" : (element.textContent ?? "");
    },
  };
}

/** The tracked changes whose text is not there, by which of them count as made. */
const WITHOUT: Readonly<Record<Reading, readonly string[]>> = {
  "all accepted": GONE,
  "all rejected": ["ins", "moveTo"],
  "as it lies there": [],
};

export const isThere = (one: Element, reading: Reading): boolean => !nearest(one, WITHOUT[reading]);

/** With its end, so that nothing of it is left in that `reading`. */
function isGoneIn(reading: Reading, paragraph: Element): boolean {
  const end = childOf(childOf(paragraph, "pPr") ?? paragraph, "rPr");
  const isMarked = WITHOUT[reading].some((name) => end && childOf(end, name));
  return isMarked && !textIn(reading, paragraph);
}

export const textIn = (reading: Reading, paragraph: Element): string =>
  ["t", "delText"]
    .flatMap((name) => elementsIn(paragraph, name))
    .filter((piece) => isThere(piece, reading) && nearest(piece, ["p"]) === paragraph)
    .map((piece) => piece.textContent)
    .join("");

export const isStruckOut = (paragraph: Element): boolean => isGoneIn("all accepted", paragraph);

export async function clauseNumbersIn(
  file: OfficePackage,
  reading: Reading = "all accepted",
): Promise<ClauseNumbers> {
  const numbers = new Map<Element, ClauseNumber>();
  const numberOf = await clauseCounterOf(file, reading);
  for (const paragraph of numberOf ? elementsIn(await file.part(MAIN), "p") : []) {
    // Word counts those of a text box apart.
    if (nearest(paragraph, ["p"])) continue;
    const number = numberOf?.(paragraph);
    if (number && !isGoneIn(reading, paragraph)) numbers.set(paragraph, number);
  }
  return numbers;
}

/** It counts, so it is asked once for each paragraph, in their order. Null where a file has no lists. */
export async function clauseCounterOf(
  file: OfficePackage,
  reading: Reading = "all accepted",
): Promise<((paragraph: Element) => ClauseNumber | null) | null> {
  if (!file.has(MAIN) || !file.has("word/numbering.xml")) return null;
  const numbering = await file.part("word/numbering.xml");
  const styles = file.has("word/styles.xml") ? [await file.part("word/styles.xml")] : [];
  const byId = (parts: readonly Document[], name: string, id: string) =>
    byAttribute(parts.flatMap((part) => elementsIn(part, name)).map(treeOf), id);
  const numberOf = clauseCounter(
    {
      lists: byId([numbering], "num", "numId"),
      kinds: byId([numbering], "abstractNum", "abstractNumId"),
      styles: byId(styles, "style", "styleId"),
    },
    reading,
  );
  return (paragraph) => numberOf(treeOf(paragraph));
}

/** "§ 3" and "§ 14" are the same but for that. */
export const withoutNumbers = (text: string): string => text.replace(/\p{N}+/gu, "0");

/** For each clause the one that it belongs to, as "(2)" does to "§ 3", whatever number that has by now. */
export function articlesOf(clauses: ClauseNumbers): ReadonlyMap<Element, Element | undefined> {
  const above: Element[] = [];
  const articles = new Map<Element, Element | undefined>();
  for (const [paragraph, { path }] of clauses) {
    above.length = Math.min(above.length, Math.max(path.length - 1, 0));
    articles.set(paragraph, above.at(-1));
    above.push(paragraph);
  }
  return articles;
}
