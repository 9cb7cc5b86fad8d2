/* An answer may be a text of several paragraphs, which have the form's space and indents between them. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { besideIt } from "./final-text.ts";
import {
  blanksBefore,
  childOf,
  childrenOf,
  filledWithSeveral,
  nearest,
  piecesAndBreaksOf,
  piecesOf,
  setText,
  textOfPiece,
} from "./paragraphs.ts";
import { markEnd, markLike, markRemoved, runWith, type Tracking } from "./tracked-changes.ts";

const STYLES = "word/styles.xml";
/** A tab is no text. */
const blanksOf = (paragraph: Element) => blanksBefore(paragraph).replaceAll("\t", "");
const SPACES = [
  ["spacing", "before"],
  ["spacing", "after"],
  ["spacing", "afterAutospacing"],
  ["ind", "firstLine"],
  ["ind", "firstLineChars"],
] as const;
const OF_FIRST_PARAGRAPH = ["pageBreakBefore", "pPrChange"];

/** Where one answer fills a paragraph of a Word file, each empty line in it begins a new one. */
export async function partAtEmptyLines(file: OfficePackage, parts: readonly Document[]): Promise<void> {
  const paragraphs = parts
    .flatMap((part) => elementsIn(part, "p"))
    .filter((one) => filledWithSeveral.has(one));
  if (!paragraphs.length) return;
  const styles = await stylesIn(file);
  for (const paragraph of paragraphs) {
    // A control may be for one paragraph only.
    if (nearest(paragraph, ["sdt"]) || elementsIn(paragraph, "sdt").length) continue;
    const blanks = blanksOf(paragraph);
    const hasSpace = blanks !== "" || isSetApart(paragraph, styles);
    let [hasText, gap]: [boolean, Element[]] = [false, []];
    for (const piece of piecesAndBreaksOf(paragraph)) {
      if (!textOfPiece(piece).trim()) {
        gap.push(piece);
        continue;
      }
      const breaks = gap.filter(({ localName }) => localName === "br");
      if (hasText && breaks.length > 1) {
        beginParagraph(piece);
        unlinkAbove(nearest(piece, ["p"]));
        // Without space the empty line stays, at the end of what stands above it.
        remove(...gap.filter((one) => hasSpace || one !== breaks[0]));
        if (blanks) setText(piece, blanks + (piece.textContent ?? "").trimStart());
      }
      [hasText, gap] = [true, []];
    }
  }
}

export const stylesIn = async (file: OfficePackage): Promise<Document | null> =>
  file.has(STYLES) ? file.part(STYLES) : null;

/** Stands in a new text where a paragraph is to begin. */
export const NEW_PARAGRAPH = "\u2029";

/** Each holds the place of a new formula with a number. */
export const NUMBERED_FORMULA = "[\\u{10A000}-\\u{10BFFF}]";
const END_ABOVE = new RegExp(`\\s*\\n\\s*(?=${NUMBERED_FORMULA}\\s*(?:\\n|$))`, "gu");
const END_BELOW = new RegExp(`(?<=(?:^|${NEW_PARAGRAPH})${NUMBERED_FORMULA})\\s*\\n\\s*`, "gu");

/** Such a formula with a line of its own is a paragraph of its own, as in a new document. `more` tells whether words follow. */
export function withFormulasApart(text: string, more: boolean): string {
  const parted = text.replace(END_ABOVE, NEW_PARAGRAPH).replace(END_BELOW, NEW_PARAGRAPH);
  const isLast = new RegExp(`${NEW_PARAGRAPH}${NUMBERED_FORMULA}\\s*$`, "u").test(parted);
  return isLast && more ? parted.trimEnd() + NEW_PARAGRAPH : parted;
}

export function partAtMarks(parts: readonly Document[], tracking: Tracking | null): void {
  // From the end, so that what goes into the new paragraph is parted already.
  for (const piece of parts.flatMap((part) => elementsIn(part, "t")).reverse()) {
    const [first = "", ...others] = (piece.textContent ?? "").split(NEW_PARAGRAPH);
    if (!others.length) continue;
    const above = nearest(piece, ["p"]);
    const blanks = above ? blanksOf(above) : "";
    const begun: Element[] = [];
    for (const words of others.reverse()) {
      const next = elementLike(piece, "t", words);
      next.setAttribute("xml:space", "preserve");
      piece.parentNode?.insertBefore(next, piece.nextSibling);
      begun.push(next);
      beginParagraph(next, tracking);
      unlinkAbove(nearest(next, ["p"]));
    }
    piece.textContent = first;
    trimEdge(above, / +$/, tracking);
    const [last] = begun;
    trimEdge(last ? nearest(last, ["p"]) : null, /^ +/, tracking);
    for (const one of blanks ? begun : []) setText(one, blanks + one.textContent);
  }
}

/** The blank between two sentences would set the first line in. */
function trimEdge(paragraph: Element | null, blanks: RegExp, tracking: Tracking | null): void {
  const pieces = paragraph ? piecesOf(paragraph).filter((one) => one.textContent) : [];
  const piece = blanks.source.startsWith("^") ? pieces[0] : pieces.at(-1);
  const found = piece && blanks.exec(piece.textContent ?? "");
  if (!found) return;
  const run = runWith(piece, found.index, found.index + found[0].length);
  if (tracking) markRemoved(run, tracking);
  else remove(run);
}

/** With more than the last text above it, a picture, a table or a signature would take half a page along to the next one. */
function unlinkAbove(last: Element | null): void {
  const first = last && besideIt(last, "previousSibling");
  if (first) remove(...elementsIn(first, "keepNext"));
}

/** All from `piece` on goes into a paragraph of the same look. */
export function beginParagraph(piece: Element, tracking: Tracking | null = null): void {
  let [half, place] = [piece, piece];
  while (place.localName !== "p") {
    const parent = place.parentNode as Element;
    const children = childrenOf(parent);
    const rest = children.slice(children.indexOf(place) + 1);
    // Each tracked change has a number of its own.
    const isChange = tracking && parent.localName === "ins";
    const copy = isChange ? markLike(parent, "ins", tracking) : (parent.cloneNode(false) as Element);
    const format = childOf(parent, "pPr") ?? childOf(parent, "rPr");
    if (format) copy.appendChild(format.cloneNode(true));
    for (const one of [half, ...rest]) copy.appendChild(one);
    [half, place] = [copy, parent];
  }
  half.removeAttribute("w14:paraId");
  remove(...OF_FIRST_PARAGRAPH.flatMap((name) => elementsIn(half, name)));
  // A section ends with its last paragraph.
  remove(...elementsIn(place, "sectPr"));
  place.parentNode?.insertBefore(half, place.nextSibling);
  if (tracking) markEnd(place, "ins", tracking);
}

/** Whether space or an indent shows where a new paragraph begins. */
function isSetApart(paragraph: Element, styles: Document | null): boolean {
  const formats = formatsFor(paragraph, styles);
  // Such paragraphs have none between them where they are of one style, as a new one is.
  const closeness = formats.flatMap((format) => childOf(format, "contextualSpacing") ?? [])[0];
  const isClose = closeness && !["0", "false", "off"].includes(closeness.getAttribute("w:val") ?? "");
  return SPACES.some(([name, attribute]) => {
    if (isClose && name === "spacing") return false;
    const values = formats.map((format) => childOf(format, name)?.getAttribute(`w:${attribute}`));
    return Number(values.find(Boolean)) > 0;
  });
}

/** Each holds where the ones before it say nothing. */
export function formatsFor(paragraph: Element, styles: Document | null): Element[] {
  // Looking through all that the styles hold would take a long list most of its time.
  const settings = styles?.documentElement ? childrenOf(styles.documentElement) : [];
  const all = settings.filter(({ localName }) => localName === "style");
  const named = (format: Element | undefined, name: string) => {
    const id = format && childOf(format, name)?.getAttribute("w:val");
    return all.find((one) => one.getAttribute("w:styleId") === id);
  };
  const formatsOf = (style: Element | undefined): (Element | undefined)[] =>
    style ? [childOf(style, "pPr"), ...formatsOf(named(style, "basedOn"))] : [];
  const own = childOf(paragraph, "pPr");
  const usual = all.find(
    (one) => one.getAttribute("w:type") === "paragraph" && one.getAttribute("w:default"),
  );
  const table = nearest(paragraph, ["tbl"]);
  const defaults = settings
    .filter(({ localName }) => localName === "docDefaults")
    .flatMap((one) => elementsIn(one, "pPr"));
  return [
    own,
    ...formatsOf(named(own, "pStyle") ?? usual),
    ...formatsOf(named(table ? childOf(table, "tblPr") : undefined, "tblStyle")),
    ...defaults,
  ].flatMap((format) => format ?? []);
}
