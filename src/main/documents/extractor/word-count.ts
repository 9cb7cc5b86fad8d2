import { child, HIDDEN, isRemoved, seenChildren, type XmlElement } from "./xml.ts";

const BLANKS = new Set(["tab", "br", "cr", "ptab"]);
/** Of Chinese and Japanese. Each is a word, also a comma or a full stop. */
const SIGNS = String.raw`\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Bopomofo}、-〿・ー！-｠`;
const WORDS = new RegExp(`[${SIGNS}]|[^\\s${SIGNS}]+`, "gu");

/** As Word counts them, without those that are deleted. */
export const countWords = (elements: readonly XmlElement[]): number =>
  elements.map(standingText).join("\n").match(WORDS)?.length ?? 0;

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
