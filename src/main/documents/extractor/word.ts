/*
 * Turns the body, notes, margins, drawings and comments of a Word document into one Markdown text,
 * and counts its words. Each part is first rewritten so that fields, hidden text and tracked
 * changes can be told, then note numbers are written into its elements. Only after that are
 * paragraphs and tables turned into text, because they read what the earlier steps left in the
 * tree. Styles are shared by the steps for hidden text, numbers, lists and headings.
 */
import type { UnclearNumbers } from "../../../shared/text-direction/index.ts";
import { distinct, oneLine } from "../../../shared/values/index.ts";
import { byAttribute, stylesOf } from "../../../shared/word-numbering/index.ts";
import { colouredCells } from "./coloured-cells.ts";
import { type Comment, commentList } from "./comments.ts";
import { drawingsOf } from "./drawings.ts";
import { withFieldsTold } from "./fields.ts";
import { withHiddenApart } from "./hidden-text.ts";
import { joinParts, markdownTable, marked, ourWords, titledPart } from "./markdown.ts";
import { readNumbering } from "./numbering.ts";
import type { OfficePackage } from "./office-package.ts";
import { noteMark, textIn } from "./office-text.ts";
import type { WordCount } from "./reading.ts";
import { readNumbersAsSeen, unclearNumbersNote } from "./seen-numbers.ts";
import { countStandingWords } from "./word-count.ts";
import { changesIn, withWordlessChangesTold } from "./wordless-changes.ts";
import {
  attribute,
  child,
  HIDDEN,
  isChange,
  isOn,
  isRemoved,
  outermost,
  seenChildren,
  type XmlElement,
} from "./xml.ts";

/** Below the nine levels of headings. */
const BODY_LEVEL = 10;
/** Word's own limit. */
const MAX_COLUMNS = 63;

export async function readWord(
  office: OfficePackage,
  document: string,
): Promise<{ text: string; words: WordCount }> {
  const [stored] = await office.elements(document, "body");
  if (!stored) throw new Error("The file holds no Word document.");
  const styles = byAttribute(await office.relatedElements(document, "styles", "style"), "styleId");
  // Innermost runs first: fields, hidden text, joined changes, then changes without words. Body,
  // notes and margins all pass through it, so the later steps find the same kinds of elements in
  // each.
  const told = (part: XmlElement) =>
    withWordlessChangesTold(withChangesJoined(withHiddenApart(withFieldsTold(part), styles)));
  const body = told(stored);
  const notes = [
    ...(await office.relatedElements(document, "footnotes", "footnote")),
    ...(await office.relatedElements(document, "endnotes", "endnote")),
  ].map(told);
  const margins = [
    ...(await office.relatedElements(document, "header", "hdr")),
    ...(await office.relatedElements(document, "footer", "ftr")),
  ].map(told);
  // The first count includes the notes, and the second is their share of it. Margins and comments
  // are in neither.
  const words = { all: countStandingWords([body, ...notes]), inNotes: countStandingWords(notes) };
  // Changes the elements in place, so it has to come before any text is taken from the body or the
  // notes.
  numberNotes(body, notes);
  const unclear: UnclearNumbers = new Map();
  // Every part adds to the one map, which must be full before the note about it is written at the
  // head of the text.
  for (const part of [body, ...notes, ...margins]) readNumbersAsSeen(part, unclear, styles);
  const numberOf = await readNumbering(office, document, styles);
  const textOf = (paragraph: XmlElement) => {
    const [listed, text] = [numberOf(paragraph), textIn(paragraph).trim()];
    const number = listed === "-" ? marked("-", "•") : listed;
    // An empty paragraph shows no number or bullet, even if it belongs to a list.
    return number && text ? `${number} ${text}` : text;
  };
  // Paragraphs within a table are not blocks of their own: the table reads them through the same
  // function, so list numbers appear in cells too.
  const blocks = outermost(body, "p", "tbl").map((block) =>
    block.name === "p" ? paragraph(block, textOf(block), styles) : table(block, textOf),
  );
  const text = joinParts([
    changesNote([body, ...notes, ...margins].flatMap(changesIn)),
    unclearNumbersNote(unclear),
    ...blocks,
    titledPart("## Charts and diagrams", (await drawingsOf(office, document)).filter(Boolean)),
    titledPart("## Notes", notesOf(notes)),
    titledPart("## Headers and footers", marginsOf(margins)),
    commentList(
      "## Comments",
      commentsOf(
        await office.relatedElements(document, "comments", "comment"),
        await office.relatedElements(document, "commentsExtended", "commentEx"),
        body,
      ),
    ),
  ]);
  return { text, words };
}

/** Word parts a change wherever the typeface changes. */
function withChangesJoined(element: XmlElement): XmlElement {
  const children: XmlElement[] = [];
  // Children are joined before their parents. Three insertions in a row by one author become one,
  // but another author, another kind of change or any element in between starts a new one. The
  // joined one keeps all but its children from the first.
  for (const child of element.children.map(withChangesJoined)) {
    const last = children.at(-1);
    const goesOn =
      last &&
      isChange(child) &&
      last.name === child.name &&
      attribute(last, "author") === attribute(child, "author");
    if (goesOn) children[children.length - 1] = { ...last, children: [...last.children, ...child.children] };
    else children.push(child);
  }
  return { ...element, children };
}

/** Empty without tracked changes. */
function changesNote(changes: readonly XmlElement[]): string {
  if (changes.length === 0) return "";
  // Each author is named once, and changes without one still count: five changes by two people
  // read "5 by" and both names.
  const authors = [...new Set(changes.map((change) => attribute(change, "author")).filter(Boolean))];
  const by = authors.length > 0 ? ` by ${authors.join(", ")}` : "";
  return ourWords(
    `[Tracked changes that nobody has accepted or rejected: ${changes.length}${by}. Each is marked at its place.]`,
  );
}

/** A style's id differs by language; the name of a heading's does not. Others are based on one, or say their level. */
function headingLevel(style: XmlElement): number | null {
  const name = attribute(child(style, "name"), "val").toLowerCase();
  // "heading 2" gives 2, and a name without a digit gives 1.
  if (name.startsWith("heading")) return Number(name.replace(/\D/g, "")) || 1;
  const outline = attribute(child(style, "pPr", "outlineLvl"), "val");
  // Outline levels start at 0, so "0" is level 1, and "9" becomes BODY_LEVEL, which is no heading.
  // Null means that this style says nothing and the next one is asked.
  return outline ? Number(outline) + 1 : null;
}

function paragraph(element: XmlElement, text: string, styles: ReadonlyMap<string, XmlElement>): string {
  const level =
    stylesOf(element, styles)
      .map(headingLevel)
      .find((one) => one !== null) ?? BODY_LEVEL;
  // Markdown has six levels, so 7 to 9 are written as 6. An empty heading gets no signs.
  return text && level < BODY_LEVEL ? marked(`${"#".repeat(Math.min(6, level))} `) + text : text;
}

function table(element: XmlElement, textOf: (paragraph: XmlElement) => string): string {
  // A merged cell keeps its neighbours in their columns.
  const columnsOf = (cell: XmlElement) => {
    // A missing or zero span counts as one column.
    const span = Number(attribute(child(cell, "tcPr", "gridSpan"), "val")) || 1;
    const text = outermost(cell, "p").map(textOf).join("\n");
    const colour = cellColour(child(cell, "tcPr", "shd"));
    // A cell over three columns gives its text once and then two empty ones, while all three carry
    // the text as their name and the same colour.
    return Array.from({ length: Math.min(span, MAX_COLUMNS) }, (_, index) => ({
      text: index === 0 ? text : "",
      name: text,
      colour,
    }));
  };
  const rows = outermost(element, "tr").map((row, index) => {
    const cells = outermost(row, "tc").flatMap(columnsOf);
    return {
      number: index + 1,
      texts: cells.map(({ text }) => text),
      names: cells.map(({ name }) => name),
      colours: cells.map(({ colour }) => colour),
      isBold: outermost(row, "r").every((run) => isOn(child(run, "rPr", "b"))),
    };
  });
  const written = markdownTable(rows.map(({ texts }) => texts));
  return joinParts([written, colouredCells(rows, written.length)]);
}

/** Empty for white, and for what is left to Word. */
function cellColour(shading: XmlElement | undefined): string {
  const colour = attribute(shading, "fill").toUpperCase();
  // Compared in capitals, so that "auto" and "ffffff" are recognised in either case.
  return ["AUTO", "FFFFFF"].includes(colour) ? "" : colour;
}

/** Word shows them numbered by their marks' places in the text, whatever ids they are stored under. */
function numberNotes(body: XmlElement, notes: readonly XmlElement[]): void {
  // Each kind counts from 1 by itself. Marks with the ids 7 and 3, in this order, become 1 and 2,
  // and the notes stored under these ids get the same numbers. A note that no mark points to gets
  // an empty text.
  for (const kind of ["footnote", "endnote"]) {
    const marks = outermost(body, `${kind}Reference`);
    const numbers = new Map(marks.map((mark, index) => [attribute(mark, "id"), String(index + 1)]));
    for (const element of [...marks, ...notes.filter(({ name }) => name === kind)])
      element.text = numbers.get(attribute(element, "id")) ?? "";
  }
}

/** Footnotes and endnotes, under the marks that stand for them in the text. */
const notesOf = (notes: readonly XmlElement[]): string[] =>
  notes.flatMap((note) => {
    // A note without text is left out.
    const text = oneLine(textIn(note));
    return text ? `${noteMark(note)}: ${text}` : [];
  });

/** Each once, and none that is only a page number. */
const marginsOf = (margins: readonly XmlElement[]): string[] =>
  distinct(margins.map((margin) => oneLine(textIn(margin)))).filter((text) => /\p{L}/u.test(text));

/** `threads` know a comment by its last paragraph. */
function commentsOf(
  comments: readonly XmlElement[],
  threads: readonly XmlElement[],
  body: XmlElement,
): Comment[] {
  if (comments.length === 0) return [];
  const anchors = commentedTexts(body);
  const paragraphOf = (comment: XmlElement) => attribute(outermost(comment, "p").at(-1), "paraId");
  // Leads from a last paragraph back to its comment. An answer is found in steps: the comment's
  // last paragraph, its thread, the parent paragraph named there, and here the id of the comment
  // that ends with it. "none" keeps a comment without a parent from being looked up under an empty
  // key.
  const ids = new Map(comments.map((comment) => [paragraphOf(comment), attribute(comment, "id")]));
  const threadOf = new Map(threads.map((thread) => [attribute(thread, "paraId"), thread]));
  return comments.map((comment) => ({
    answers: ids.get(attribute(threadOf.get(paragraphOf(comment)), "paraIdParent") || "none"),
    isResolved: ["1", "true"].includes(attribute(threadOf.get(paragraphOf(comment)), "done")),
    id: attribute(comment, "id"),
    author: attribute(comment, "author"),
    // The time on its author's clock, whatever zone stands behind it.
    date: attribute(comment, "date").replace(/Z$/, ""),
    anchor: anchors.get(attribute(comment, "id")),
    text: textIn(comment),
  }));
}

/** By the comment's id. A range may span paragraphs and overlap others. */
function commentedTexts(body: XmlElement): Map<string, string> {
  const texts = new Map<string, string>();
  const open = new Set<string>();
  const walk = (element: XmlElement) => {
    // Ranges are opened and closed before the text is added, and each text goes to all that are
    // open. If A covers "one two" and B "two three", the run "two" is added to both.
    if (element.name === "commentRangeStart") open.add(attribute(element, "id"));
    if (element.name === "commentRangeEnd") open.delete(attribute(element, "id"));
    const isWhole = element.name === "r" || element.name === HIDDEN;
    // A space at the start of each paragraph keeps the words of two paragraphs apart in a range
    // that spans them.
    const text = element.name === "p" ? " " : isWhole ? textIn(element) : "";
    for (const id of open) texts.set(id, (texts.get(id) ?? "") + text);
    // Runs and hidden parts were already read as a whole, and going into them would add their text
    // twice. Removed elements are passed over with all they hold.
    if (!isWhole) for (const one of seenChildren(element)) if (!isRemoved(one)) walk(one);
  };
  walk(body);
  return texts;
}
