import { countWords } from "../../../shared/word-count/index.ts";
import { child, HIDDEN, isRemoved, seenChildren, type XmlElement } from "./xml.ts";

const BLANKS = new Set(["tab", "br", "cr", "ptab"]);

/** Without those that are deleted. */
export const countStandingWords = (elements: readonly XmlElement[]): number =>
  countWords(elements.map(standingText).join("\n"));

/** Our marks, list numbers and the signs of notes are no words of the author. */
function standingText(element: XmlElement): string {
  if (element.name === "t") return element.text;
  if (element.name === "noBreakHyphen") return "-";
  if (BLANKS.has(element.name)) return " ";
  const isGone = isRemoved(element) || child(element, "trPr")?.children.some(isRemoved);
  if (isGone || element.name === HIDDEN || element.name === "rt") return "";
  const text = seenChildren(element).map(standingText).join("");
  const isJoined = child(element, "pPr", "rPr")?.children.some(isRemoved);
  return element.name === "p" && !isJoined ? `${text}\n` : text;
}
