/* What no page shows, and whoever gets the file can read all the same. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";

/** Each with the parts of a file that hold it, and its words there. */
const PLACES: Readonly<Record<string, readonly [parts: RegExp, wordsOf: (part: Document) => string[]]>> = {
  comments: [
    /comment[^/]*\.xml$/i,
    (part) => ["p", "text", "author"].flatMap((name) => elementsIn(part, name).map(textOf)),
  ],
  "deleted text": [/^word\/[^/]+\.xml$/, (part) => elementsIn(part, "del").map(textOf)],
  "authors of comments and changes": [
    /^word\/[^/]+\.xml$|commentAuthors\.xml$/,
    (part) =>
      ["comment", "ins", "del", "cmAuthor"]
        .flatMap((name) => elementsIn(part, name))
        .flatMap((one) => ["w:author", "name"].map((name) => one.getAttribute(name) ?? "")),
  ],
  "title, author and other properties": [
    /^docProps\/[^/]+\.xml$/,
    // Times and counts are no words.
    (part) =>
      elementsIn(part, "*")
        .filter(isLeaf)
        .map(textOf)
        .filter((text) => /\p{L}{2}/u.test(text)),
  ],
  "addresses of links": [
    /\.rels$|^word\/[^/]+\.xml$/,
    (part) => [
      ...elementsIn(part, "Relationship")
        .filter((link) => link.getAttribute("TargetMode") === "External")
        .map((link) => link.getAttribute("Target") ?? ""),
      ...elementsIn(part, "instrText")
        .map(textOf)
        .filter((field) => field.trim().startsWith("HYPERLINK")),
    ],
  ],
  "descriptions of pictures": [
    /^(?:word|ppt|xl)\/.+\.xml$/,
    (part) =>
      ["docPr", "cNvPr"]
        .flatMap((name) => elementsIn(part, name))
        .flatMap((picture) => ["title", "descr"].map((name) => picture.getAttribute(name) ?? "")),
  ],
};

const textOf = (element: Element) => element.textContent ?? "";
const isLeaf = (element: Element) => elementsIn(element, "*").length === 0;

/** Word by word, so that "Ann" is not found in "planned", and "Ann Li" is in "ann.li@example.test". */
const wordsOf = (text: string) =>
  ` ${(text.toLowerCase().match(/\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu) ?? []).join(" ")} `;

/** Where these phrases stand unseen. Places without any are left out. */
export async function findUnseen(
  file: OfficePackage,
  phrases: readonly string[],
): Promise<Record<string, string[]>> {
  const found: Record<string, string[]> = {};
  for (const [place, [parts, textsIn]] of Object.entries(PLACES)) {
    const texts: string[] = [];
    for (const name of file.names(parts))
      for (const text of textsIn(await file.part(name))) texts.push(wordsOf(text));
    const there = phrases.filter((phrase) => {
      const words = wordsOf(phrase);
      return words.trim() && texts.some((text) => text.includes(words));
    });
    if (there.length) found[place] = there;
  }
  return found;
}
