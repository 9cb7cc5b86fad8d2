import { byAttribute, clauseCounter, type WordStyles } from "../../../shared/word-numbering/index.ts";
import type { OfficePackage } from "./office-package.ts";
import { child, isRemoved, type XmlElement } from "./xml.ts";

/**
 * Answers each paragraph's number or bullet, or "". "What does clause 4.2 say?" cannot be answered without them. A clause
 * that is struck out has the one that it had, and those behind it count without it, as references to them do.
 */
export async function readNumbering(
  office: OfficePackage,
  document: string,
  styles: WordStyles,
): Promise<(paragraph: XmlElement) => string> {
  const partsOf = (name: string) => office.relatedElements(document, "numbering", name);
  const lists = {
    lists: byAttribute(await partsOf("num"), "numId"),
    kinds: byAttribute(await partsOf("abstractNum"), "abstractNumId"),
    styles,
  };
  const [numberOf, formerNumberOf] = [clauseCounter(lists), clauseCounter(lists, "all rejected")];
  return (paragraph) => {
    const [number, former] = [numberOf(paragraph), formerNumberOf(paragraph)];
    const isStruckOut = child(paragraph, "pPr", "rPr")?.children.some(isRemoved);
    return (isStruckOut ? former : number)?.label ?? "";
  };
}
