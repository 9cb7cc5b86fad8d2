import type { Element } from "@xmldom/xmldom";
import { clear, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { hasOtherThanText, nearest, paragraphsIn, textOfParagraph, textPartsOf } from "./paragraphs.ts";

export const COMMENTS = "word/comments.xml";
export const COMMENT_MARKS = ["commentRangeStart", "commentRangeEnd", "commentReference"];

export const textOfComment = (comment: Element): string =>
  paragraphsIn(comment).map(textOfParagraph).join("\n").trim();

/** Answers their texts. */
export async function removeComments(file: OfficePackage): Promise<string[]> {
  for (const part of await textPartsOf(file))
    remove(...COMMENT_MARKS.flatMap((name) => elementsIn(part, name)));
  const comments = file.has(COMMENTS) ? elementsIn(await file.part(COMMENTS), "comment") : [];
  const texts = comments.map(textOfComment);
  for (const name of file.names(/^word\/comments\w*\.xml$/)) {
    const { documentElement } = await file.part(name);
    if (documentElement) clear(documentElement);
  }
  return texts;
}

export function removeRow(row: Element): void {
  const table = nearest(row, ["tbl"]);
  remove(row);
  if (table && !elementsIn(table, "tr").length) remove(table);
}

/** A bookmark, a comment or a moved text may begin or end between two paragraphs. */
export function besideIt(paragraph: Element, side: "previousSibling" | "nextSibling"): Element | null {
  let other = paragraph[side] as Element | null;
  while (other && /^bookmark|Range(?:Start|End)$/.test(other.localName ?? ""))
    other = other[side] as Element | null;
  return other;
}

/**
 * Without its end, a paragraph goes on in the next one, whose format holds for both. One without any text goes where
 * another paragraph stands beside it, and with it the places that references lead to: they would lead to the wrong clause.
 */
export function joinWithNext(paragraph: Element): void {
  const isFormat = ({ localName }: { localName: string | null }) => localName === "pPr";
  if (elementsIn(paragraph, "sectPr").length) return;
  const [before, next] = [besideIt(paragraph, "previousSibling"), besideIt(paragraph, "nextSibling")];
  const isEmpty = !textOfParagraph(paragraph) && !hasOtherThanText(paragraph);
  if (isEmpty) remove(...bookmarksWithin(paragraph));
  const rest = [...paragraph.childNodes].filter((one) => !isFormat(one));
  if (next?.localName === "p") {
    const place = [...next.childNodes].find((node) => !isFormat(node)) ?? null;
    for (const node of rest) next.insertBefore(node, place);
  } else if (isEmpty && before?.localName === "p") for (const node of rest) before.appendChild(node);
  // A cell ends with a paragraph, and two tables without one between them are one.
  else if (!isEmpty || next?.localName !== "tbl" || before?.localName === "tbl") return;
  remove(paragraph);
}

function bookmarksWithin(paragraph: Element): Element[] {
  const [starts, ends] = ["bookmarkStart", "bookmarkEnd"].map((name) => elementsIn(paragraph, name));
  const numberOf = (mark: Element) => mark.getAttribute("w:id");
  const isWhole =
    (others: readonly Element[] = []) =>
    (mark: Element) =>
      others.some((other) => numberOf(other) === numberOf(mark));
  return [...(starts ?? []).filter(isWhole(ends)), ...(ends ?? []).filter(isWhole(starts))];
}
