/* A form to print has no marks: what is to be filled in are the empty cells of its tables, and lines to write on. */
import type { Document, Element } from "@xmldom/xmldom";
import { firstUnits } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { nearest, piecesOf, textOfParagraph } from "./paragraphs.ts";

const MAX_NAME_CHARS = 60;
const LEAST_HALF_POINTS = 12;
const OTHER_CONTENT = ["drawing", "pict", "object", "sym", "sdt", "tbl", "fldChar", "fldSimple"];
/** They say who changed the paragraph's mark, and may not stand in a run. */
const CHANGES_OF_MARK = ["ins", "del", "moveFrom", "moveTo", "rPrChange"];

interface Cell {
  readonly element: Element;
  readonly column: number;
  /** Its own, or that of the cell above which reaches down into it. */
  readonly text: string;
  readonly isFree: boolean;
}

/**
 * Makes each a `{{name}}`, by the label to its left. Where several stand side by side, or none has a label, the head of
 * the column belongs to the name. A box of one cell and a line to write on have the name of the text above them.
 */
export function openEmptyCells(parts: readonly Document[]): void {
  const counts = new Map<string, number>();
  const placeFor = (name: string) => {
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return `{{${count > 1 ? `${name} ${count}` : name}}}`;
  };
  for (const table of parts.flatMap((part) => elementsIn(part, "tbl"))) {
    const heads = new Map([[0, elementsIn(table, "tc").length === 1 ? lineAbove(table) : ""]]);
    for (const row of childrenOf(table, "tr")) {
      const cells = cellsOf(row, heads);
      for (const [index, { element, column, isFree }] of cells.entries()) {
        const label = cells.slice(0, index).findLast(({ text }) => text)?.text ?? "";
        const isAlone = cells[index - 1]?.text && !cells[index + 1]?.isFree;
        const head = isAlone ? "" : (heads.get(column) ?? "");
        const name = firstUnits([label, head].filter(Boolean).join(" "), MAX_NAME_CHARS).trim();
        if (isFree && name) write(element, placeFor(name));
      }
      for (const { column, text } of cells) if (text) heads.set(column, text);
    }
  }
  for (const part of parts) {
    let name = "";
    for (const paragraph of elementsIn(part, "p").filter((one) => !nearest(one, ["tbl"]))) {
      const text = textOfParagraph(paragraph);
      const [line] = piecesOf(paragraph).filter(isUnderlined);
      if (text.trim()) name = firstUnits(plainName(text), MAX_NAME_CHARS).trim();
      // The blanks stay, as the rest of the line.
      else if (line && name) line.textContent = placeFor(name) + line.textContent;
    }
  }
}

const plainName = (text: string): string => text.replace(/[{}\s]+/g, " ").trim();

function isUnderlined(piece: Element): boolean {
  const [underline] = elementsIn(nearest(piece, ["r"]) ?? piece, "u");
  return Boolean(underline) && underline?.getAttribute("w:val") !== "none";
}

function lineAbove(table: Element): string {
  for (let above = table.previousSibling; above && above.localName !== "tbl"; above = above.previousSibling) {
    const words = above.localName === "p" ? textOfParagraph(above as Element).trim() : "";
    if (words) return plainName(words);
  }
  return "";
}

const childrenOf = (parent: Element, name: string): Element[] =>
  [...parent.childNodes].filter((node): node is Element => node.localName === name);

function cellsOf(row: Element, heads: ReadonlyMap<number, string>): Cell[] {
  let column = 0;
  return childrenOf(row, "tc").map((element) => {
    const [merge] = elementsIn(element, "vMerge");
    const reachesDown = merge && merge.getAttribute("w:val") !== "restart";
    const own = elementsIn(element, "t").map((piece) => piece.textContent);
    const text = reachesDown ? (heads.get(column) ?? "") : plainName(own.join(""));
    const isFree = !text && !reachesDown && !OTHER_CONTENT.some((name) => elementsIn(element, name).length);
    const cell = { element, column, text, isFree };
    column += Number(elementsIn(element, "gridSpan")[0]?.getAttribute("w:val")) || 1;
    return cell;
  });
}

function write(cell: Element, text: string): void {
  const [paragraph] = elementsIn(cell, "p");
  if (!paragraph) return;
  const run = elementLike(paragraph, "r");
  // Word types in the format of the paragraph's mark.
  const format = elementsIn(paragraph, "rPr").at(-1)?.cloneNode(true) as Element | undefined;
  if (format) {
    remove(...CHANGES_OF_MARK.flatMap((name) => elementsIn(format, name)));
    // In an empty row it may be tiny, so that the row is low.
    const sizes = ["sz", "szCs"].flatMap((name) => elementsIn(format, name));
    remove(...sizes.filter((size) => Number(size.getAttribute("w:val")) < LEAST_HALF_POINTS));
    run.appendChild(format);
  }
  run.appendChild(elementLike(paragraph, "t", text));
  paragraph.appendChild(run);
}
