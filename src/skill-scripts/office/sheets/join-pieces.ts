import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";

const TYPEFACE = ["rFont", "charset", "family", "scheme"];

/**
 * LibreOffice sets Chinese and Latin letters in two typefaces, and so cuts "4个" into two pieces, which programs read
 * as a list and not as a text. Pieces that differ in nothing else become one.
 */
export async function joinPieces(workbook: OfficePackage): Promise<void> {
  for (const name of workbook.names(/^xl\/sharedStrings\.xml$/))
    for (const text of elementsIn(await workbook.part(name), "si")) joinPiecesOf(text);
}

function joinPiecesOf(text: Element): void {
  const pieces = elementsIn(text, "r");
  if (new Set(pieces.map(formatOf)).size !== 1) return;
  const joined = pieces.flatMap((piece) => elementsIn(piece, "t")).map(({ textContent }) => textContent);
  const whole = elementLike(text, "t", joined.join(""));
  whole.setAttribute("xml:space", "preserve");
  text.insertBefore(whole, pieces[0] ?? null);
  remove(...pieces);
}

const formatOf = (piece: Element) =>
  elementsIn(piece, "rPr")
    .flatMap((format) => [...format.childNodes])
    .filter(({ localName }) => !TYPEFACE.includes(localName ?? ""))
    .map(String)
    .sort()
    .join();
