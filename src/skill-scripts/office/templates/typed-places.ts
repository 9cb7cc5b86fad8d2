/* Places that somebody has typed into a text, such as "[Name]", "【姓名】" and "«NAME»". */
import type { Element } from "@xmldom/xmldom";
import { distinct, escapeRegExp } from "../../../shared/values/index.ts";
import { linesOfParagraph, textOfParagraph } from "./paragraphs.ts";

/** Sources have mere numbers in brackets. */
const IN_BRACKETS = /[[［【«<][^[\]［］【】«»<>]*\p{L}[^[\]［］【】«»<>]*[\]］】»>]/gu;

/** Sentences have round brackets, quotation marks, commas and the like around their own words. */
const MARKS = String.raw`[[\]［］{}«»【】\p{S}\p{Pc}#%&*@]+`;

export const typedPlacesIn = (paragraphs: readonly Element[]): string[] =>
  distinct(paragraphs.flatMap((paragraph) => textOfParagraph(paragraph).match(IN_BRACKETS) ?? []));

/** The places of a name, with their marks, which it may have itself; none where it stands in the sentences alone. */
export function typedPlacesOf(name: string, paragraphs: readonly Element[]): string[] {
  if (typedPlacesIn(paragraphs).includes(name)) return [name];
  const marked = new RegExp(`(${MARKS})${escapeRegExp(name)}(${MARKS})`, "gu");
  const places = paragraphs.flatMap((paragraph) =>
    Array.from(linesOfParagraph(paragraph).matchAll(marked), ([, before = "", behind = ""]) => {
      const length = Math.min(before.length, behind.length);
      return before.slice(before.length - length) + name + behind.slice(0, length);
    }),
  );
  return distinct(places);
}
