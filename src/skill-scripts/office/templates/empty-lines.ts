/* As Word does in a mail merge, which leaves out the line of the firm in the address of somebody without one. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, remove } from "../office-package.ts";
import { sizeOf } from "../word/exchanged-pictures.ts";
import { besideIt } from "./final-text.ts";
import { childrenOf, nearest, textOfParagraph, textOfPiece } from "./paragraphs.ts";
import { markRemoved, runWith, type Tracking } from "./tracked-changes.ts";

const BLANK = ["t", "tab", "br", "lastRenderedPageBreak"];
const OF_ITS_PLACE = ["sectPr", "pageBreakBefore", "sdt"];

/** Takes out the lines that hold nothing but places which stay empty, before these are filled. */
export function leaveOutEmptyLines(paragraphs: readonly Element[], filled: (text: string) => string): void {
  const isOut = (line: readonly Element[]) => {
    const text = textOfLine(line);
    return isPlain(line) && text.includes("{{") && !filled(text).trim();
  };
  const inLetter = paragraphs.filter(
    (one) => one.nodeName === "w:p" && textOfParagraph(one).includes("{{") && !isBesideOthers(one),
  );
  for (const paragraph of inLetter) {
    const lines = linesOf(paragraph);
    const out = lines.filter(isOut);
    if (out.length && out.length === lines.length) leaveOut(paragraph);
    else takeOut(lines, out);
  }
}

/**
 * The same for a place without such marks, as "[Line 2]", whose words are replaced in the meantime: the answer takes out the
 * lines that lost all of theirs.
 */
export function watchLines(paragraph: Element): (tracking: Tracking | null) => void {
  const endOf = (line: readonly Element[] | undefined) =>
    line?.at(-1)?.localName === "br" ? line.at(-1) : undefined;
  const withEnds = (lines: readonly Element[][]) =>
    lines.map((line, index) => ({ line, above: endOf(lines[index - 1]), end: endOf(line) }));
  const before = withEnds(linesOf(paragraph)).filter(({ line }) => textOfLine(line).trim());
  return (tracking) => {
    const lines = linesOf(paragraph).map((line) => line.filter((one) => !nearest(one, ["del"])));
    const out = withEnds(lines)
      .filter(({ line, above, end }) => {
        // New words may bring an empty line of their own.
        const isOld = before.some((one) => one.above === above && one.end === end);
        return isOld && isPlain(line) && !textOfLine(line).trim();
      })
      .map(({ line }) => line);
    if (out.length && out.length < lines.length && !isBesideOthers(paragraph)) takeOut(lines, out, tracking);
  };
}

/** In the units of a picture's size. */
const LINE_HEIGHT = 180_000;

/**
 * A letterhead leaves empty lines to sign on, between the greeting and the name. A signature that comes in right beside one of these
 * takes the place of as many as it is high.
 */
export function takeRoomToSign(signature: Element): void {
  const paragraph = nearest(signature, ["p"]);
  const lines = paragraph ? linesOf(paragraph) : [];
  const at = lines.findIndex((line) => line.includes(signature));
  const line = lines[at] ?? [];
  // A seal may stand beside it.
  const isFirst = line.find(({ localName }) => localName === "drawing") === signature;
  if (!paragraph || !isFirst || textOfLine(line).trim()) return;
  const above = roomBeside(paragraph, lines.slice(0, at).toReversed(), "previousSibling");
  const below = roomBeside(paragraph, lines.slice(at + 1), "nextSibling");
  // In the middle of the room it has its own place.
  if (above.length && below.length) return;
  const room = [...above, ...below].slice(0, Math.ceil(sizeOf(signature).height / LINE_HEIGHT));
  takeOut(
    lines,
    lines.filter((one) => room.includes(one)),
  );
  for (const one of room) if (!Array.isArray(one)) leaveOut(one);
}

/** The empty lines up to the next text: those of its own paragraph, and empty paragraphs. */
function roomBeside(
  paragraph: Element,
  lines: readonly Element[][],
  side: "previousSibling" | "nextSibling",
): (Element[] | Element)[] {
  const end = lines.findIndex((line) => !isBlank(line));
  if (end >= 0) return lines.slice(0, end);
  const room: (Element[] | Element)[] = [...lines];
  let next = besideIt(paragraph, side);
  for (; next?.nodeName === "w:p" && linesOf(next).every(isBlank); next = besideIt(next, side))
    room.push(next);
  return next?.nodeName === "w:p" ? room : [];
}

const isBlank = (line: readonly Element[]) => isPlain(line) && !textOfLine(line).trim();

const textOfLine = (line: readonly Element[]) => line.map(({ textContent }) => textContent).join("");

const isPlain = (line: readonly Element[]) =>
  line.every((one) => BLANK.includes(one.localName ?? "") && !one.getAttribute("w:type"));

function takeOut(
  lines: readonly Element[][],
  out: readonly Element[][],
  tracking: Tracking | null = null,
): void {
  const kept = lines.filter((line) => !out.includes(line));
  // The last line has no end of its own.
  const ends = kept.at(-1) === lines.at(-1) ? [] : (kept.at(-1) ?? []).slice(-1);
  for (const one of [...out.flat(), ...ends])
    if (tracking) markRemoved(runWith(one, 0, textOfPiece(one).length), tracking);
    else remove(one);
}

/** What stands in them, with their ends. */
function linesOf(paragraph: Element): Element[][] {
  const lines: Element[][] = [[]];
  for (const one of elementsIn(paragraph, "*")) {
    if (one.parentNode?.localName !== "r" || one.localName === "rPr" || nearest(one, ["p"]) !== paragraph)
      continue;
    lines.at(-1)?.push(one);
    if (one.localName === "br" && !one.getAttribute("w:type")) lines.push([]);
  }
  return lines;
}

/** Lines may belong to those of the next cell, such as their labels, when there are as many. An empty cell only sets them apart. */
function isBesideOthers(paragraph: Element): boolean {
  const cell = nearest(paragraph, ["tc"]);
  const heightOf = (one: Element) => elementsIn(one, "p").flatMap(linesOf).length;
  const cells = childrenOf((cell?.parentNode ?? paragraph) as Element).filter(
    (one) => one.localName === "tc" && (one === cell || one.textContent?.trim()),
  );
  const place = cell ? cells.indexOf(cell) : -1;
  const beside = place < 0 ? [] : [cells[place - 1], cells[place + 1]];
  return beside.some((one) => one && cell && heightOf(one) === heightOf(cell));
}

/** A cell, a header and what stands between two tables keep a paragraph. */
export function leaveOut(paragraph: Element): void {
  const siblings = childrenOf(paragraph.parentNode as Element);
  const at = siblings.indexOf(paragraph);
  const hasNeighbour = [siblings[at - 1], siblings[at + 1]].some((one) => one?.localName === "p");
  if (!hasNeighbour || nearest(paragraph, ["sdt"])) return;
  if (OF_ITS_PLACE.some((name) => elementsIn(paragraph, name).length)) return;
  for (const mark of ["bookmarkStart", "bookmarkEnd"].flatMap((name) => elementsIn(paragraph, name)))
    paragraph.parentNode?.insertBefore(mark, paragraph);
  remove(paragraph);
}
