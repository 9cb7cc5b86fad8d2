import type { Element } from "@xmldom/xmldom";
import { countWords } from "../../../shared/word-count/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";

const PARTS = /^word\/(?:document|footnotes|endnotes)\.xml$/;
/** Text boxes for older programs, readings above characters, and what was moved away, or a formula struck out. */
const TWICE = ["Fallback", "rt", "moveFrom", "del"];

function textOf(element: Element): string {
  if (element.localName === "p") return "\n";
  if (element.localName === "t") return nearest(element, TWICE) ? "" : (element.textContent ?? "");
  return /^(?:tab|br|cr)$/.test(element.localName ?? "") ? " " : "";
}

/** What a text was to have by a teacher's or an editor's rule, such as 3000字. */
export async function wordsIn(file: OfficePackage): Promise<number> {
  const parts = await Promise.all(file.names(PARTS).map((name) => file.part(name)));
  return countWords(parts.flatMap((part) => elementsIn(part, "*").map(textOf)).join(""));
}
