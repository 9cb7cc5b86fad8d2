import type { Element } from "@xmldom/xmldom";
import { withoutSmallSigns } from "../../../shared/small-signs/index.ts";
import { elementsIn, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { areInTwoLanguages, wordsOf } from "./captions.ts";

const HOLDERS = ["drawing", "pict", "object"];
/** A picture, one of an older program, a chart, a diagram, handwriting, and what another program has drawn. */
const SHOWN = ["blip", "imagedata", "chart", "relIds", "contentPart", "OLEObject"];
/** What is drawn with Word's own shapes, and with those of older programs. */
const SHAPES = ["wsp"];
const OLD_SHAPES = ["arc", "curve", "line", "oval", "polyline", "rect", "roundrect", "shape"];

/** All that hangs in a text beside its words, in its order: figures, and text boxes. */
export const framesIn = (block: Element): Element[] =>
  elementsIn(block, "*").filter(
    (one) => HOLDERS.includes(one.localName ?? "") && !nearest(one, ["Fallback"]),
  );

/** The lines of the text boxes in it. */
export const linesInBoxes = (block: Element): string[] =>
  elementsIn(block, "p")
    .filter((line) => nearest(line, ["txbxContent"]) && !nearest(line, ["Fallback"]))
    .map((line) =>
      elementsIn(line, "t")
        .map(({ textContent }) => textContent)
        .join(""),
    )
    .filter((line) => line.trim());

const hasWords = (shape: Element) =>
  elementsIn(shape, "textpath").length > 0 || linesInBoxes(shape).length > 0;

/** A line across the page parts the text. */
const isDrawn = (shape: Element) => !hasWords(shape) && shape.getAttribute("o:hr") !== "t";

/**
 * The figures of a text in their order, whatever they are made with, as the extracted text marks them. A text box alone is none: its
 * words stand there.
 */
export const picturesIn = (block: Element): Element[] =>
  framesIn(block).filter((frame) => {
    const has = (names: readonly string[], isMeant = (_: Element) => true) =>
      names.some((name) =>
        elementsIn(frame, name).some((one) => nearest(one, HOLDERS) === frame && isMeant(one)),
      );
    return has(SHOWN) || has(frame.localName === "drawing" ? SHAPES : OLD_SHAPES, isDrawn);
  });

/** A table is read by its rows, as in the extracted text. */
export const linesIn = (block: Element): Element[] =>
  elementsIn(block, "p").filter((line) => !nearest(line, ["txbxContent"]));

/** Without the words of text boxes that hang in it. It may stand in one itself. */
export function textOf(line: Element): string {
  const box = nearest(line, ["txbxContent"]);
  return elementsIn(line, "t")
    .filter((text) => nearest(text, ["txbxContent"]) === box)
    .map(({ textContent }) => textContent)
    .join("");
}

export const hasText = (line: Element) => textOf(line).trim() !== "";

const named = (name: string, parent: Element) =>
  childrenOf(parent).filter(({ localName }) => localName === name);

export const rowsOf = (table: Element): Element[][] => named("tr", table).map((row) => named("tc", row));

/** The marks by which the extracted text shows pictures, with their descriptions. They are no words of the file. */
export const MARKS = /\[Picture(?:: (?:[^[\]\n]|\[[^[\]\n]*\])+)?\]/g;

export const bare = (text: string) => withoutSmallSigns(text.replace(/\s/g, ""));

/** Those right above words in a table: of their column, and of the whole row that these stand in. */
export function picturesOver(words: Element, table: Element): Element[][] {
  const rows = rowsOf(table);
  const place = rows.findIndex((cells) => cells.flatMap(linesIn).includes(words));
  const column = (rows[place] ?? []).findIndex((cell) => linesIn(cell).includes(words));
  const rightAbove = (cells: readonly Element[]) => {
    const lines = cells.flatMap(linesIn);
    const above = lines.slice(0, lines.indexOf(words));
    const last = above.findLastIndex(
      (one) => hasText(one) && !areInTwoLanguages(wordsOf(one), wordsOf(words)),
    );
    return above.slice(last + 1).flatMap(picturesIn);
  };
  const upTo = rows.slice(0, place + 1);
  const ofColumn = rightAbove(upTo.flatMap((cells) => cells[column] ?? []));
  const found = ofColumn.length ? ofColumn : rightAbove(upTo.flat());
  return [
    found,
    rows.map((cells) => cells.flatMap(picturesIn)).find((row) => row.some((one) => found.includes(one))) ??
      [],
  ];
}

/** With what stands for it alone. Answers the words that go with it. */
export function takePictureOut(picture: Element): string[] {
  const holder = nearest(picture, ["AlternateContent"]) ?? picture;
  const paragraph = nearest(holder, ["p"]);
  const column = columnOf(picture);
  const words = linesNaming(picture).map(textOf);
  if (column) {
    takeColumnOut(column);
    return words;
  }
  const name = cellOfNameBelow(picture);
  if (name) remove(...elementsIn(name, "r"));
  const run = nearest(holder, ["r"]);
  const isBlank = (one: Element | undefined) =>
    one?.localName === "r" &&
    !hasText(one) &&
    childrenOf(one).every(({ localName }) => ["rPr", "t", "tab"].includes(localName ?? ""));
  remove(holder);
  if (!run || !paragraph || hasText(run) || picturesIn(run).length) return words;
  // The gap to the other picture would leave that beside the middle. One between words is theirs.
  const runs = hasText(paragraph) ? [] : childrenOf(run.parentNode as Element);
  const place = runs.indexOf(run);
  const gap = [runs[place - 1], runs[place + 1]].find(isBlank);
  remove(run, ...(gap ? [gap] : []));
  const isLeft = hasText(paragraph) || picturesIn(paragraph).length || elementsIn(paragraph, "sectPr").length;
  const isAlone = nearest(paragraph, ["tc"]) && named("p", paragraph.parentNode as Element).length === 1;
  if (!isLeft && !isAlone) remove(paragraph);
  return words;
}

/** What names it alone, and has nothing to name without it: in its column, or in the row of words below. */
export function linesNaming(picture: Element): Element[] {
  const column = columnOf(picture);
  const cells = column ? cellsOf(column) : [cellOfNameBelow(picture)];
  return cells.flatMap((cell) => (cell ? linesIn(cell).filter(hasText) : []));
}

function cellOfNameBelow(picture: Element): Element | undefined {
  const [cell, table] = [nearest(picture, ["tc"]), nearest(picture, ["tbl"])];
  const rows = cell && table ? rowsOf(table) : [];
  const place = rows.findIndex((cells) => cell && cells.includes(cell));
  const [own = [], below = []] = [rows[place], rows[place + 1]];
  const isRowOfNames = below.length === own.length && !below.some((one) => picturesIn(one).length);
  const areOnlyPictures = own.every((one) => !hasText(one) && picturesIn(one).length < 2);
  return cell && own.length > 1 && isRowOfNames && areOnlyPictures ? below[own.indexOf(cell)] : undefined;
}

interface Column {
  readonly table: Element;
  readonly place: number;
}

/** In a table that only sets pictures side by side, with a line of words for each at most. */
function columnOf(picture: Element): Column | null {
  const [cell, table] = [nearest(picture, ["tc"]), nearest(picture, ["tbl"])];
  const rows = table ? rowsOf(table) : [];
  const place = rows.flatMap((cells) => (cell ? cells.indexOf(cell) : -1)).find((index) => index >= 0) ?? -1;
  const ofPictures = rows.filter((cells) => cells.some((one) => picturesIn(one).length));
  const isEven = rows.every(({ length }) => length === rows[0]?.length && length > 1);
  const isForPictures =
    table &&
    isEven &&
    !["gridSpan", "vMerge"].some((name) => elementsIn(table, name).length) &&
    ofPictures.flat().every((one) => !hasText(one)) &&
    rows.length <= 2 * ofPictures.length;
  const isOnly = rows.flatMap((cells) => cells[place] ?? []).flatMap(picturesIn).length === 1;
  return isForPictures && isOnly ? { table, place } : null;
}

const cellsOf = ({ table, place }: Column) => rowsOf(table).flatMap((row) => row[place] ?? []);

/** The others get its room. */
function takeColumnOut(column: Column): void {
  const { table, place } = column;
  const widths = elementsIn(table, "gridCol");
  const widthOf = (one: Element | undefined) => Number(one?.getAttribute("w:w")) || 0;
  const all = widths.reduce((sum, one) => sum + widthOf(one), 0);
  const left = all - widthOf(widths[place]);
  const share = left > 0 ? all / left : 1;
  remove(...cellsOf(column), ...widths.slice(place, place + 1));
  const others = rowsOf(table)
    .flat()
    .flatMap((cell) => childOf(childOf(cell, "tcPr") ?? cell, "tcW") ?? []);
  for (const one of [...elementsIn(table, "gridCol"), ...others])
    if (widthOf(one)) one.setAttribute("w:w", String(Math.round(widthOf(one) * share)));
}
