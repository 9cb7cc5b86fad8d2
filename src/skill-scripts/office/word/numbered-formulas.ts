/* A new formula with a number stands as the others of its document do, and else in the middle with its number at the margin. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { besideIt } from "../templates/final-text.ts";
import { markRow, wrapAsNew } from "../templates/moved-blocks.ts";
import {
  childOf,
  childrenOf,
  hasFormula,
  nearest,
  textOfParagraph,
  wordsBesideFormulas,
} from "../templates/paragraphs.ts";
import { type Tracking, trackFormat } from "../templates/tracked-changes.ts";
import { settingsOf } from "../templates/turned-text.ts";
import { typedLabels } from "./captions.ts";
import { BEFORE_TABS } from "./dressed-paragraphs.ts";
import { widthAt } from "./fitted-blocks.ts";
import { numberOfFormula, wordsIn } from "./formula-numbers.ts";

/**
 * A tab stop in a paragraph's settings has the same element name, but its parent is "tabs". Only a
 * tab inside a run is a typed one.
 */
const isTab = (one: Element) => one.localName === "tab" && one.parentNode?.localName === "r";

interface Numbering {
  readonly number: string;
  /** Of the words that it stands for. */
  readonly look: Element | undefined;
  /** Without words beside it. */
  readonly isAlone: boolean;
}

/** Puts the number behind its formula. The answer is the paragraph where it stands at the margin. */
export function putNumber(
  formula: Element,
  { number, look, isAlone }: Numbering,
  tracking: Tracking | null,
): Element | null {
  const paragraph = nearest(formula, ["p"]);
  if (!paragraph) return null;
  // In a table the number may stand in another cell than the formula, so all paragraphs of the row
  // are searched before one is added.
  const row = nearest(paragraph, ["tr"]);
  // It stays when only the formula is another.
  const isThere = (line: Element) => wordsIn(numberOfFormula(line)).trim() === number;
  if ((row ? elementsIn(row, "p") : [paragraph]).some(isThere)) return null;
  // Cells and text boxes get no tabs: there the number follows the formula directly, behind a wide
  // blank.
  const isAtMargin = isAlone && !nearest(paragraph, ["tc", "txbxContent"]);
  const add = (name: string, text: string, next: Element | null) => {
    const run = elementLike(paragraph, "r");
    if (look) run.appendChild(look.cloneNode(true));
    run.appendChild(elementLike(paragraph, name, text));
    formula.parentNode?.insertBefore(run, next);
  };
  if (isAtMargin) add("tab", "", formula);
  // Read only after the first tab is in, and before anything goes behind the formula. Both later
  // runs are inserted before this same node, so they keep their order: tab, formula, tab, number.
  // Where the formula is last, it is null and they are appended.
  const behind = formula.nextSibling as Element | null;
  if (isAtMargin) add("tab", "", behind);
  add("t", isAtMargin ? number : `\u2003${number}`, behind);
  if (!isAtMargin) return null;
  changeFormat(paragraph, tracking, (format) => {
    // A centred or right-aligned line would shift as a whole, and older stops would catch the tabs
    // before the new ones do.
    remove(...["tabs", "jc"].flatMap((name) => childOf(format, name) ?? []));
    const width = widthAt(paragraph);
    const tabs = elementLike(format, "tabs");
    // A width of 9071 gives a centred stop at 4536 and a right one at 9071, so the number ends at
    // the margin however long it is.
    for (const [side, place] of [
      ["center", width / 2],
      ["right", width],
    ] as const) {
      const stop = tabs.appendChild(elementLike(format, "tab")) as Element;
      stop.setAttribute("w:val", side);
      stop.setAttribute("w:pos", String(Math.round(place)));
    }
    // The settings of a paragraph have a fixed order in the file format, so the stops go before
    // the first one that must follow them, or to the end if there is none.
    const next = childrenOf(format).find(({ localName }) => !BEFORE_TABS.includes(localName ?? ""));
    format.insertBefore(tabs, next ?? null);
  });
  return paragraph;
}

/**
 * The format of the paragraph's end mark, which also tells whether that end is a tracked
 * insertion.
 */
const endOf = (paragraph: Element) => childOf(childOf(paragraph, "pPr") ?? paragraph, "rPr");

const isNew = (paragraph: Element) => {
  const end = endOf(paragraph);
  return end !== undefined && childOf(end, "ins") !== undefined;
};

function changeFormat(
  paragraph: Element,
  tracking: Tracking | null,
  change: (format: Element) => void,
): void {
  // A paragraph that is itself a tracked insertion has no earlier format to go back to, so its
  // change is made without a record.
  trackFormat(paragraph, "pPr", {
    tracking: isNew(paragraph) ? null : tracking,
    change: () => change(settingsOf(paragraph, "pPr")),
  });
}

/**
 * True for an empty text too. Letters, digits and symbols such as "+" make it false.
 */
const isSignAlone = (text: string) => /^[\p{P}\s]*$/u.test(text);

/** Whether a paragraph has nothing but a formula and its number, which stands behind a tab. */
function isNumbered(paragraph: Element): boolean {
  const number = wordsIn(numberOfFormula(paragraph)).trim();
  const words = wordsBesideFormulas(paragraph);
  // The number is cut from the end: "where (3)" leaves "where ", which is text, so the paragraph
  // does not count. The test for an empty number is needed because a slice up to -0 is empty and
  // would pass.
  return number !== "" && hasFormula(paragraph) && isSignAlone(words.slice(0, -number.length));
}

/** Whether a paragraph is such a number in a table that only sets formulas in their places. */
function isInTableOfFormulas(paragraph: Element): boolean {
  const table = nearest(paragraph, ["tbl"]);
  if (!table || hasFormula(paragraph) || !/^\p{Ps}.*\p{Pe}$/u.test(textOfParagraph(paragraph).trim()))
    return false;
  // One row with a second number, without a formula or with words beside it makes this an ordinary
  // table. Empty cells do no harm.
  return elementsIn(table, "tr").every((row) => {
    const lines = elementsIn(row, "p");
    const numbers = lines.filter((line) => !hasFormula(line) && numberOfFormula(line).length);
    const others = lines.filter((line) => !numbers.includes(line));
    return (
      numbers.length === 1 &&
      others.filter(hasFormula).length === 1 &&
      others.every((line) => isSignAlone(wordsBesideFormulas(line)))
    );
  });
}

/** `fresh` are numbered formulas as a new document has them. */
export function setLikeOthers(
  document: Document,
  fresh: readonly Element[],
  tracking: Tracking | null = null,
): void {
  const formulas = fresh.filter((one) => one.localName === "p" && isNumbered(one));
  if (!formulas.length) return;
  const all = elementsIn(document, "p");
  // Fresh formulas are left out, so that none becomes the model of another.
  const others = all.filter(
    (one) => !fresh.includes(one) && (nearest(one, ["tbl"]) ? isInTableOfFormulas(one) : isNumbered(one)),
  );
  for (const formula of formulas) {
    // The nearest one before it is followed, else the first of all. With others at paragraphs 4
    // and 20, a formula at 12 follows 4, and so does one at 2.
    const model = others.findLast((one) => all.indexOf(one) < all.indexOf(formula)) ?? others[0];
    if (!model) continue;
    const [look] = numberOfFormula(model).flatMap((run) => childOf(run, "rPr") ?? []);
    // Runs with a format of their own keep it. Each other one gets its own copy as first child,
    // where the file format wants it.
    for (const run of look ? numberOfFormula(formula) : [])
      if (run.localName === "r" && !childOf(run, "rPr"))
        run.insertBefore(look?.cloneNode(true) as Element, run.firstChild);
    if (!nearest(model, ["tbl"])) setAtTabs(formula, model, tracking);
    else if (mayBeTable(formula)) setInTable(formula, model, tracking);
  }
}

const OF_ITS_END = ["rPr", "sectPr", "pPrChange"];
/**
 * The model's page break and its tie to the next paragraph belong to where it stands, so they are
 * not copied along with its format.
 */
const OF_ONE_PLACE = [...OF_ITS_END, "pageBreakBefore", "keepNext"];

function setAtTabs(paragraph: Element, model: Element, tracking: Tracking | null): void {
  changeFormat(paragraph, tracking, (format) => {
    // What remains belongs at the end of the settings, so the model's are all inserted before the
    // first of it.
    remove(...childrenOf(format).filter(({ localName }) => !OF_ITS_END.includes(localName ?? "")));
    const [end] = childrenOf(format);
    const other = childOf(model, "pPr");
    for (const one of other ? childrenOf(other) : [])
      if (!OF_ONE_PLACE.includes(one.localName ?? "")) format.insertBefore(one.cloneNode(true), end ?? null);
  });
  // The tabs that come before the first formula of a line, in document order.
  const tabsBefore = (line: Element) => {
    const parts = elementsIn(line, "*").filter((one) => isTab(one) || one.localName === "oMath");
    return parts.slice(
      0,
      parts.findIndex((one) => !isTab(one)),
    );
  };
  // A formula that begins at the margin has none.
  if (!tabsBefore(model).length) remove(...tabsBefore(paragraph).map((tab) => tab.parentNode as Element));
}

/** Two tables with nothing between them would be one. */
const mayBeTable = (paragraph: Element) =>
  besideIt(paragraph, "nextSibling")?.localName === "p" &&
  besideIt(paragraph, "previousSibling")?.localName !== "tbl" &&
  !["del", "sectPr"].some((name) => elementsIn(paragraph, name).length);

function setInTable(paragraph: Element, model: Element, tracking: Tracking | null): void {
  const [table, row] = [nearest(model, ["tbl"]), nearest(model, ["tr"])] as [Element, Element];
  // A shallow copy: it gets only the table's settings and the model's row, not the other rows with
  // their formulas.
  const copy = table.cloneNode(false) as Element;
  paragraph.parentNode?.insertBefore(copy, paragraph);
  const settings = childrenOf(table).filter(({ localName }) => /^tbl(?:Pr|Grid)$/.test(localName ?? ""));
  for (const one of [...settings, row]) copy.appendChild(one.cloneNode(true));
  // These ids must be unique in a document, and the copy would repeat them.
  for (const one of elementsIn(copy, "*")) one.removeAttribute("w14:paraId");
  const lines = elementsIn(copy, "p");
  // Both must be found before the old content goes, since the formula tells one cell and the
  // model's position in its row the other.
  const [ofFormula, ofNumber] = [lines.find(hasFormula), lines[elementsIn(row, "p").indexOf(model)]];
  // Word centres what stands in one.
  const [around] = elementsIn(copy, "oMathPara");
  remove(...elementsIn(copy, "oMath"));
  for (const line of lines)
    remove(...childrenOf(line).filter((one) => one !== around && one.localName !== "pPr"));
  // Insertions are unwrapped, as each piece is wrapped again below if changes are tracked.
  const content = childrenOf(paragraph).flatMap((one) => (one.localName === "ins" ? childrenOf(one) : one));
  // Pieces with a tab are dropped, as the cells do their work. The rest is moved, not copied, out
  // of the old paragraph.
  for (const one of content)
    if (one.localName === "oMath") (around ?? ofFormula)?.appendChild(one);
    else if (one.localName !== "pPr" && !elementsIn(one, "tab").length) ofNumber?.appendChild(one);
  // The label is kept by paragraph, and this one is about to go.
  const label = typedLabels.get(paragraph);
  if (label && ofNumber) typedLabels.set(ofNumber, label);
  if (tracking) {
    for (const one of lines.flatMap(childrenOf))
      if (/^(?:r|fldSimple|oMath|oMathPara)$/.test(one.localName ?? "")) wrapAsNew(one, tracking);
    for (const one of elementsIn(copy, "tr")) markRow(one, "ins", tracking);
    // The end of the line above is the old one then.
    const above = besideIt(copy, "previousSibling");
    const end = above && endOf(above);
    // The old end goes with this paragraph. The one above stops being an insertion in its place,
    // so that rejecting the changes leaves as many ends as before.
    if (end && !isNew(paragraph)) remove(...elementsIn(end, "ins"));
  }
  remove(paragraph);
}
