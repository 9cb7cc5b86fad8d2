import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { nearest, paragraphsIn, textOfParagraph, textPartsOf } from "./paragraphs.ts";

/** They tell of an earlier format, or where a moved text or a comment has its place. */
const NOTES = /^(?:\w+Change|(?:moveFrom|moveTo|comment)Range(?:Start|End)|commentReference)$/;
const COMMENTS = "word/comments.xml";
const GONE = ["del", "moveFrom"];
const ADDED = ["ins", "moveTo"];

/** Accepts all tracked changes of a Word file, and removes its comments, whose texts are the answer. */
export async function makeFinal(file: OfficePackage): Promise<string[]> {
  for (const part of await textPartsOf(file)) acceptChanges(part);
  const comments = file.has(COMMENTS) ? elementsIn(await file.part(COMMENTS), "comment") : [];
  const texts = comments.map((one) => paragraphsIn(one).map(textOfParagraph).join("\n").trim());
  for (const name of file.names(/^word\/comments\w*\.xml$/)) {
    const { documentElement } = await file.part(name);
    if (documentElement) clear(documentElement);
  }
  return texts;
}

function acceptChanges(part: Document): void {
  const marks = (names: readonly string[]) => names.flatMap((name) => elementsIn(part, name));
  // Among properties it speaks of the paragraph's end or the row, and elsewhere it holds the changed text.
  const isProperty = ({ parentNode }: Element) => /^(?:r|tr)Pr$/.test(parentNode?.localName ?? "");
  remove(...elementsIn(part, "*").filter(({ localName }) => NOTES.test(localName ?? "")));
  remove(...marks(GONE).filter((mark) => !isProperty(mark)));
  for (const mark of marks(ADDED).filter((one) => !isProperty(one)))
    while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
  remove(...marks(ADDED));
  for (const mark of marks(GONE)) {
    const [row, paragraph] = [nearest(mark, ["trPr"]) && nearest(mark, ["tr"]), nearest(mark, ["p"])];
    remove(mark);
    if (row) removeRow(row);
    else if (paragraph) joinWithNext(paragraph);
  }
}

function removeRow(row: Element): void {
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
  const isEmpty = !textOfParagraph(paragraph) && !elementsIn(paragraph, "drawing").length;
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
