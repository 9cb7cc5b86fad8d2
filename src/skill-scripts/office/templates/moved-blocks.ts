/* Tables, pictures and empty lines, which no phrase names, go along with the clauses around them. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { picturesIn } from "../word/pictures.ts";
import { childOf, formulaAround, nearest } from "./paragraphs.ts";
import { acceptWithin, isOwn, markEnd, markLike, markRemoved, type Tracking } from "./tracked-changes.ts";

export const CHANGED = ["ins", "del", "moveFrom", "moveTo"];
const PLACES = ["bookmarkStart", "bookmarkEnd", "commentRangeStart", "commentRangeEnd", "commentReference"];

/** Those that a change has put elsewhere. */
export const movedBlocks = new WeakSet<Element>();
/** Those that a wording names by their numbers. They come there, and go along with no clause. */
export const placedByNumber = new WeakSet<Element>();

/** `next` is what will stand right below it. */
export function moveBlock(
  block: Element,
  { parent, next }: { parent: Node | null; next: Node | null },
  tracking: Tracking | null,
): void {
  leaveSection(block);
  if (tracking) {
    const isOthers = (mark: Element) => mark.getAttribute("w:author") !== tracking.author;
    const isChanged = CHANGED.some((name) => elementsIn(block, name).some(isOthers));
    if (isChanged && (block.localName === "tbl" || picturesIn(block).length)) throw changedByOthers();
    // What others have struck out as a whole waits in its old place.
    if (isChanged && elementsIn(block, "r").every((run) => nearest(run, ["del"]))) return;
    const isNew = !isChanged && formatsOf(block).every((format) => format && childOf(format, "ins"));
    if (!isNew) {
      leaveStruckOut(block, tracking);
      if (isChanged) {
        acceptWithin(block);
        remove(...CHANGED.flatMap((name) => elementsIn(block, name)));
      } else remove(...elementsIn(block, "del"));
      for (const run of runsIn(block)) wrapAsNew(run, tracking);
      markWhole(block, "ins", tracking);
    }
  }
  parent?.insertBefore(block, next);
  movedBlocks.add(block);
}

/** What a mark of a change may hold: a formula comes and goes as a whole. */
const runsIn = (block: Element) => new Set(elementsIn(block, "r").map((run) => formulaAround(run) ?? run));

/** Its last paragraph ends a section, often with the page. That end stays, or it would turn the pages around the new place. */
function leaveSection(block: Element): void {
  const format = block.localName === "p" && childOf(block, "pPr");
  const section = format && childOf(format, "sectPr");
  if (!section) return;
  const end = elementLike(block, "p");
  end.appendChild(elementLike(block, "pPr")).appendChild(section);
  block.parentNode?.insertBefore(end, block.nextSibling);
}

const changedByOthers = () =>
  refusal(
    "CHANGES_IN_TABLE",
    "Nothing was written. A table or a picture can't move in tracked changes while others' changes in it wait for a decision. Leave it in its place with its chapter, and tell the user.",
  );

const rowsOf = (block: Element) => [...(block.localName === "tr" ? [block] : []), ...elementsIn(block, "tr")];

/** Those that say whether the whole of it is new. */
const formatsOf = (block: Element): (Element | undefined)[] =>
  block.localName === "p"
    ? [childOf(childOf(block, "pPr") ?? block, "rPr")]
    : rowsOf(block).map((row) => childOf(row, "trPr"));

export function wrapAsNew(run: Element, tracking: Tracking): void {
  if (isOwn(run, "ins", tracking)) return;
  const mark = markLike(run, "ins", tracking);
  run.parentNode?.replaceChild(mark, run);
  mark.appendChild(run);
}

function leaveStruckOut(block: Element, tracking: Tracking): void {
  const left = block.cloneNode(true) as Element;
  block.parentNode?.insertBefore(left, block);
  remove(...PLACES.flatMap((name) => elementsIn(left, name)));
  giveOwnNumbers(left);
  strikeBlock(left, tracking);
}

/** No two paragraphs, rows or pictures may have the same. */
export function giveOwnNumbers(copy: Element): void {
  for (const one of [copy, ...elementsIn(copy, "*")]) one.removeAttribute("w14:paraId");
  const pictures = elementsIn(copy.ownerDocument as Document, "docPr");
  const last = Math.max(0, ...pictures.map((one) => Number(one.getAttribute("id")) || 0));
  for (const [index, one] of elementsIn(copy, "docPr").entries())
    one.setAttribute("id", String(last + index + 1));
}

/** Makes it a row of runs, which alone can be struck out. */
export function openField(field: Element): void {
  const add = (name: string, place: Element | null, text = "") => {
    const run = elementLike(field, "r");
    field.insertBefore(run, place);
    return run.appendChild(elementLike(field, name, text)) as Element;
  };
  const shown = field.firstChild as Element | null;
  add("fldChar", shown).setAttribute("w:fldCharType", "begin");
  add("instrText", shown, field.getAttribute("w:instr") ?? "");
  add("fldChar", shown).setAttribute("w:fldCharType", "separate");
  add("fldChar", null).setAttribute("w:fldCharType", "end");
  while (field.firstChild) field.parentNode?.insertBefore(field.firstChild, field);
  remove(field);
}

export function strikeBlock(block: Element, tracking: Tracking): void {
  for (const field of elementsIn(block, "fldSimple")) openField(field);
  for (const run of runsIn(block)) if (!nearest(run, ["del"])) markRemoved(run, tracking);
  markWhole(block, "del", tracking);
}

function markWhole(block: Element, kind: "ins" | "del", tracking: Tracking): void {
  if (block.localName === "p") markEnd(block, kind, tracking);
  for (const row of rowsOf(block)) markRow(row, kind, tracking);
}

export function markRow(row: Element, kind: "ins" | "del", tracking: Tracking): void {
  const format = childOf(row, "trPr") ?? elementLike(row, "trPr");
  if (!format.parentNode) row.insertBefore(format, childOf(row, "tblPrEx")?.nextSibling ?? row.firstChild);
  if (!childOf(format, kind))
    format.insertBefore(markLike(row, kind, tracking), childOf(format, "trPrChange") ?? null);
}
