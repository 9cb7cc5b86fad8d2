import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { nearest, textOfParagraph, textPartsOf } from "./paragraphs.ts";

/** They tell of an earlier format, or where a moved text or a comment has its place. */
const NOTES = /^(?:\w+Change|(?:moveFrom|moveTo|comment)Range(?:Start|End)|commentReference)$/;
const GONE = ["del", "moveFrom"];
const ADDED = ["ins", "moveTo"];

/** Accepts all tracked changes of a Word file, and removes its comments. */
export async function makeFinal(file: OfficePackage): Promise<void> {
  for (const part of await textPartsOf(file)) acceptChanges(part);
  for (const name of file.names(/^word\/comments\w*\.xml$/)) {
    const { documentElement } = await file.part(name);
    if (documentElement) clear(documentElement);
  }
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

/** Without its end, a paragraph goes on in the next one, whose format holds for both. */
function joinWithNext(paragraph: Element): void {
  const isFormat = ({ localName }: { localName: string | null }) => localName === "pPr";
  const next = paragraph.nextSibling as Element | null;
  if (elementsIn(paragraph, "sectPr").length) return;
  if (next?.localName !== "p") {
    // A cell ends with a paragraph.
    if (next && !textOfParagraph(paragraph) && !elementsIn(paragraph, "drawing").length) remove(paragraph);
    return;
  }
  const place = [...next.childNodes].find((node) => !isFormat(node)) ?? null;
  for (const node of [...paragraph.childNodes].filter((one) => !isFormat(one)))
    next.insertBefore(node, place);
  remove(paragraph);
}
