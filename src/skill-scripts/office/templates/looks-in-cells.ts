/* A label, or the number of a day, is often bold. What comes into the cell beside it, or below it as a further line, is not. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { SIGNS } from "./differences.ts";
import { wrapAsNew } from "./moved-blocks.ts";
import { cellsOf, columnsOf, rowsAround } from "./new-rows.ts";
import {
  childOf,
  isOn,
  nearest,
  paragraphsIn,
  piecesAndBreaksOf,
  setText,
  textOfPiece,
} from "./paragraphs.ts";
import type { Tracking } from "./tracked-changes.ts";

/** What a label hands on to its answer. */
const OF_TEXT = ["rFonts", "sz", "szCs", "rtl", "cs", "lang"];
const OF_CHANGES = ["ins", "del", "moveFrom", "moveTo", "rPrChange"];

/** That of the answers in its column, else the one in which Word would type there, else the letters of its row. */
function formatForAnswer(cell: Element): Element | null {
  const row = nearest(cell, ["tr"]);
  if (!row) return null;
  const column = columnsOf(row).indexOf(cell);
  const formatIn = (cells: readonly (Element | null | undefined)[]) => {
    const run = cells
      .flatMap((one) => (one ? elementsIn(one, "r") : []))
      .find((one) => one.textContent?.trim());
    return run && (childOf(run, "rPr")?.cloneNode(true) as Element | undefined);
  };
  const others = rowsAround(row)
    .slice(1)
    .filter((one) => one !== row);
  const ofColumn = formatIn(others.map((one) => columnsOf(one)[column]));
  if (ofColumn) return ofColumn;
  const [line] = paragraphsIn(cell);
  const ofMark = line && childOf(childOf(line, "pPr") ?? line, "rPr");
  const format = (ofMark?.cloneNode(true) as Element | undefined) ?? formatIn(cellsOf(row));
  for (const one of format ? [...elementsIn(format, "*")] : [])
    if (ofMark ? OF_CHANGES.includes(one.localName ?? "") : !OF_TEXT.includes(one.localName ?? ""))
      remove(one);
  return format ?? null;
}

export function fillEmptyCell(cell: Element, text: string, tracking: Tracking | null): void {
  const [line] = paragraphsIn(cell);
  if (!line) return;
  const format = formatForAnswer(cell);
  const run = line.appendChild(elementLike(line, "r")) as Element;
  if (format) run.appendChild(format);
  setText(run.appendChild(elementLike(line, "t")) as Element, text);
  if (tracking) wrapAsNew(run, tracking);
}

interface Line {
  readonly text: string;
  readonly pieces: readonly Element[];
}

function linesIn(cell: Element): Line[] {
  const lines = paragraphsIn(cell).flatMap((paragraph) => {
    const own: Element[][] = [[]];
    for (const piece of piecesAndBreaksOf(paragraph))
      if (piece.localName === "br") own.push([]);
      else own.at(-1)?.push(piece);
    return own;
  });
  return lines
    .map((pieces) => ({ pieces, text: pieces.map(textOfPiece).join("").replace(SIGNS, "").trim() }))
    .filter(({ text }) => text);
}

const isBold = ({ pieces }: Line): boolean =>
  pieces
    .filter((piece) => textOfPiece(piece).trim())
    .every((piece) => isOn(childOf(childOf(piece.parentNode as Element, "rPr") ?? piece, "b")));

/** To be called before the wording changes. Its answer takes the bold of a first line off those that have come below it. */
export function watchFirstLines(parts: readonly Document[]): () => void {
  const read = (cell: Element) => linesIn(cell).map((line) => ({ text: line.text, isBold: isBold(line) }));
  const before = new Map(parts.flatMap((part) => elementsIn(part, "tc")).map((cell) => [cell, read(cell)]));
  return () => {
    for (const [cell, [label, ...further]] of before) {
      const lines = label?.isBold ? linesIn(cell) : [];
      if (!label || lines.length < further.length + 2) continue;
      const table = nearest(cell, ["tbl"]);
      const others = [...before].flatMap(([other, [, ...below]]) =>
        nearest(other, ["tbl"]) === table ? below : [],
      );
      const alike = further.length ? further : others;
      if (2 * alike.filter((line) => line.isBold).length > alike.length) continue;
      const known = [label, ...further].map(({ text }) => text);
      for (const { pieces } of lines.slice(1).filter(({ text }) => !known.includes(text)))
        for (const format of pieces.flatMap((piece) => childOf(piece.parentNode as Element, "rPr") ?? []))
          remove(...["b", "bCs"].flatMap((name) => childOf(format, name) ?? []));
    }
  };
}
