/*
 * A table of contents shows what its headings were called when Word was last told to renew it. So whoever changes a
 * heading lets its line follow, and has Word count the pages.
 */
import type { Document, Element, Node } from "@xmldom/xmldom";
import type { Reading } from "../../../shared/word-numbering/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest, textOfParagraph } from "../templates/paragraphs.ts";
import {
  acceptWithin,
  isOwn,
  markEnd,
  markLike,
  markRemoved,
  type Tracking,
} from "../templates/tracked-changes.ts";
import { sequenceOf } from "./captions.ts";
import { type ClauseNumbers, isStruckOut, isThere, MAIN, textIn } from "./clause-numbers.ts";
import { type Field, fieldsIn, writeField } from "./fields.ts";
import { newPlaceName, nextId } from "./places-when-rejected.ts";

/** One with "\\a" leaves out the words before the names. */
const CONTENTS = /^\s*TOC\s(?!.*\\a\s)/s;
const LIST_OF_CAPTIONS = /\\c\s+"?([^\s"\\]+)/i;
const PAGE = /^\s*PAGEREF\s+"?([^\s"\\]+)/i;

export const CONTENTS_TO_RENEW =
  "The table of contents, or a list of tables or figures, may lack new lines or show old page numbers. Word offers to renew it when the file is opened: tell the user to agree.";

interface Contents {
  /** The first mark of its field, which stays. */
  readonly mark: Element;
  /** By their headings. */
  readonly lines: ReadonlyMap<Element, Element>;
  /** Further lines of a heading, as one has that somebody moved and another moved back. */
  readonly doubles: readonly Element[];
  /** Headings whose lines somebody worded otherwise, or that were old before. */
  readonly others: ReadonlySet<Element>;
  /** What it lists a paragraph as: by its style, or in a list of tables for its number. Empty for one that it does not list. */
  readonly kindOf: (paragraph: Element) => string;
  /** For each kind a line, if one can be copied. */
  readonly models: ReadonlyMap<string, Element | null>;
  readonly was: string;
}

/** Numbers of clauses, and the tracked changes that count as made in them. */
interface Count {
  readonly reading: Reading;
  readonly clauses: ClauseNumbers;
  /** What has moved in tracked changes has its text of then there. */
  readonly struckCopies?: ReadonlyMap<Element, Element>;
}

interface Change {
  /** Those before it. */
  readonly paragraphs: ReadonlySet<Element>;
  readonly clauses: ClauseNumbers;
  readonly tracking: Tracking | null;
  /** Where others' changes wait, the lines may still be in the old order, and stay in it. */
  readonly keepsOrder: boolean;
  readonly isMoved: (heading: Element) => boolean;
}

/**
 * To be called before a change of the `file`. Of its answers, `renew` is to be called after that, and tells whether Word has
 * to renew the pages, and `close` when nothing more changes. A line may show its heading as any of `counts` has it.
 */
export async function watchContents(
  file: OfficePackage,
  counts: readonly Count[],
  headingOf: (bookmark: string) => Element | undefined,
): Promise<{
  readonly renew: (clauses: ClauseNumbers, tracking: Tracking | null) => boolean;
  readonly close: () => void;
}> {
  const text = await file.part(MAIN);
  passEnds(text, true);
  const fields = fieldsIn(text);
  const headings = new Map<Element | null, Element>();
  for (const { mark, instruction } of fields) {
    const heading = headingOf(PAGE.exec(instruction)?.[1] ?? "");
    if (heading) headings.set(nearest(mark, ["p"]), heading);
  }
  const all = fields
    .filter(({ instruction }) => CONTENTS.test(instruction))
    .map((field) => contentsOf(field, headings, counts));
  const isInAll = (one: Element) => counts.every(({ reading }) => textIn(reading, one).trim());
  const paragraphs = new Set(all.length ? elementsIn(text, "p").filter(isInAll) : []);
  const inOrder = () => {
    const listed = new Set(all.flatMap(({ lines }) => [...lines.keys()]));
    return all.length ? elementsIn(text, "p").filter((one) => listed.has(one)) : [];
  };
  const isOld = (one: Element) => textIn("all rejected", one).trim() !== "";
  const order = inOrder();
  const old = new Set(order.filter(isOld));
  const renewAll = (now: ClauseNumbers, tracking: Tracking | null) => {
    const present = inOrder();
    const isSameOrder = order.filter((one) => present.includes(one)).every((one, at) => one === present[at]);
    const change = {
      ...{ paragraphs, clauses: now, tracking },
      keepsOrder: counts.length === 1 && isSameOrder,
      isMoved: (one: Element) => tracking !== null && old.has(one) && !isOld(one),
    };
    return all.filter((contents) => renew(text, contents, change)).length > 0;
  };
  return { renew: renewAll, close: () => passEnds(text, false) };
}

function contentsOf(
  { mark, instruction, pieces }: Field,
  headings: ReadonlyMap<Element | null, Element>,
  counts: readonly Count[],
): Contents {
  const lines = new Map<Element, Element>();
  const doubles: Element[] = [];
  const others = new Set<Element>();
  const was: string[] = [];
  const [, sequence] = LIST_OF_CAPTIONS.exec(instruction) ?? [];
  const kindOf = sequence ? (one: Element) => captionKind(one, sequence) : styleOf;
  const models = new Map<string, Element | null>();
  for (const line of new Set(pieces.map((piece) => nearest(piece, ["p"])))) {
    const heading = headings.get(line);
    if (!line || !heading || !textOfParagraph(line)) continue;
    const shown = partsOfLine(line).map(textOf).join("\t");
    // Where only the words have changed in tracked changes, its number may still be the old one.
    const called = counts.flatMap((count) =>
      counts.map(({ clauses }) => textsOf(heading, { ...count, clauses }).join("\t")),
    );
    if (!called.some(Boolean)) continue;
    if (lines.has(heading)) {
      doubles.push(line);
      continue;
    }
    lines.set(heading, line);
    const isSame = called.includes(shown);
    was.push(isSame ? shown : (called[0] ?? ""));
    if (!isSame) others.add(heading);
    const kind = kindOf(heading);
    const isMarked = ["ins", "del"].some((name) => elementsIn(line, name).length);
    if (!kind || models.get(kind)) continue;
    const model = isSame && !isMarked ? (line.cloneNode(true) as Element) : null;
    if (model) remove(...edgesOf(model).flat());
    models.set(kind, model);
  }
  return { mark, lines, doubles, others, kindOf, models, was: was.join("\n") };
}

function renew(
  text: Document,
  { mark, lines, doubles, others, kindOf, models, was }: Contents,
  { paragraphs: before, clauses, tracking, keepsOrder, isMoved }: Change,
): boolean {
  const paragraphs = elementsIn(text, "p");
  const count: Count = { reading: "all accepted", clauses };
  const isNew = (one: Element) => !before.has(one) && models.has(kindOf(one)) && !nearest(one, ["p"]);
  const headings = paragraphs.filter(
    (one) => (lines.has(one) || isNew(one)) && !isStruckOut(one) && textOfParagraph(one).trim(),
  );
  const isThere = paragraphs.some((one) => one === nearest(mark, ["p"]));
  const isRight = headings.map((one) => textsOf(one, count).join("\t")).join("\n") === was;
  if (!isThere || (isRight && !doubles.length)) return false;
  const old = [...lines.values(), ...doubles];
  const around = old[0]?.parentNode;
  const former = [...lines.keys()];
  const isAsBefore = headings.length === lines.size && headings.every((one, index) => one === former[index]);
  const isOld = !isAsBefore || others.size > 0;
  // Where lines come, go or move, only Word knows on which pages the others are.
  if (isOld) mark.setAttribute("w:dirty", "true");
  if (!around || !headings.length || old.some((line) => line.parentNode !== around)) return isOld;

  const [start = [], end = []] = [0, 1].map((edge) => old.flatMap((line) => edgesOf(line)[edge] ?? []));
  remove(...start, ...end);
  const all = new Set<Node>(old);
  let last: Element | undefined;
  for (const heading of headings) {
    const own = lines.get(heading);
    const known = isMoved(heading) ? undefined : own;
    const line = known ?? ((own ?? models.get(kindOf(heading)))?.cloneNode(true) as Element | undefined);
    if (!line) continue;
    if (!known) acceptWithin(line);
    const blocks = [...around.childNodes];
    const next = last ? last.nextSibling : (old[0] ?? null);
    // In tracked changes, a line that was there has its place until somebody decides.
    const canMove = tracking
      ? elementsIn(line, "r").every((run) => isOwn(run, "ins", tracking))
      : last && blocks.indexOf(line) < blocks.indexOf(last);
    if (line !== next && (!known || (canMove && !keepsOrder))) around.insertBefore(line, next);
    if (!own) leadTo(heading, line, last ?? old[0]);
    // Names of paragraphs stand once only.
    if (!known) for (const attribute of ["w14:paraId", "w14:textId"]) line.removeAttribute(attribute);
    if (!others.has(heading)) writeLine(line, textsOf(heading, count), known ? tracking : null);
    if (!known && tracking) markNew(line, tracking);
    all.add(line);
    last = line;
  }
  const present = () => [...around.childNodes].filter((node): node is Element => all.has(node));
  // Else the next paragraph would become a part of the table.
  const closing = end.length ? present().at(-1) : null;
  for (const [heading, line] of lines)
    if (!headings.includes(heading) || isMoved(heading)) takeOutLine(line, tracking, line === closing);
  for (const line of doubles) takeOutLine(line, tracking, line === closing);
  const left = present();
  const [first] = left;
  const behindFormat = first && (childOf(first, "pPr")?.nextSibling ?? first.firstChild);
  for (const node of start) first?.insertBefore(node, behindFormat ?? null);
  for (const node of end) left.at(-1)?.appendChild(node);
  return isOld;
}

const styleOf = (paragraph: Element) => elementsIn(paragraph, "pStyle")[0]?.getAttribute("w:val") ?? "";

const captionKind = (paragraph: Element, sequence: string): string =>
  fieldsIn(paragraph)
    .map(sequenceOf)
    .find((name) => name === sequence.toLowerCase()) ?? "";

/** The texts between the tabs of a paragraph. */
function partsOf(paragraph: Element, reading: Reading = "all accepted"): Element[][] {
  const parts: Element[][] = [[]];
  for (const one of elementsIn(paragraph, "*").filter((each) => isThere(each, reading)))
    if (one.localName === "t" || one.localName === "delText") parts.at(-1)?.push(one);
    else if (one.localName === "tab" && one.parentNode?.localName === "r") parts.push([]);
  return parts;
}

const textOf = (pieces: readonly Element[]) =>
  pieces
    .map((piece) => piece.textContent)
    .join("")
    .replace(/\s+/g, " ")
    .trim();

/** Without the page. */
const partsOfLine = (line: Element) => partsOf(line).slice(0, -1);

const textsOf = (heading: Element, { clauses, reading, struckCopies }: Count): string[] => [
  ...[clauses.get(heading)?.label.trim() ?? ""].filter(Boolean),
  ...partsOf(struckCopies?.get(heading) ?? heading, reading).map(textOf),
];

function writeLine(line: Element, texts: readonly string[], tracking: Tracking | null): void {
  if (partsOfLine(line).length !== texts.length) return;
  for (const [index, text] of texts.entries()) {
    const pieces = partsOfLine(line)[index] ?? [];
    if (textOf(pieces) !== text) writeField({ pieces }, text, tracking);
  }
}

/** What begins and ends the whole table, where that stands in one of its lines. */
function edgesOf(line: Element): [start: Element[], end: Element[]] {
  const children = childrenOf(line);
  const marksIn = (one: Element) =>
    elementsIn(one, "fldChar").map((mark) => mark.getAttribute("w:fldCharType"));
  const placeOf = (kind: string) => children.findIndex((one) => marksIn(one).includes(kind));
  const isFirst = CONTENTS.test(elementsIn(line, "instrText")[0]?.textContent ?? "");
  const start = isFirst ? children.slice(placeOf("begin"), placeOf("separate") + 1) : [];
  const marks = children.filter((one) => !start.includes(one)).flatMap(marksIn);
  const countOf = (kind: string) => marks.filter((mark) => mark === kind).length;
  const end = children.findLast((one) => marksIn(one).includes("end"));
  return [start, end && countOf("end") > countOf("begin") ? [end] : []];
}

/** Gives the heading a place of its own, which the line names. Its page is that of the line beside it for now. */
function leadTo(heading: Element, line: Element, beside: Element | undefined): void {
  const text = heading.ownerDocument as Document;
  const [id, name] = [nextId(text, "bookmarkStart"), newPlaceName(text, "_Toc")];
  const [start, end] = ["bookmarkStart", "bookmarkEnd"].map((kind) => {
    const mark = elementLike(heading, kind);
    mark.setAttribute("w:id", String(id));
    return mark;
  }) as [Element, Element];
  start.setAttribute("w:name", name);
  heading.insertBefore(start, childOf(heading, "pPr")?.nextSibling ?? heading.firstChild);
  heading.appendChild(end);

  for (const one of elementsIn(line, "hyperlink")) one.setAttribute("w:anchor", name);
  for (const one of elementsIn(line, "instrText"))
    one.textContent = (one.textContent ?? "").replace(PAGE, (words, old) => words.replace(old, name));
  const [page, pageBeside] = [line, beside].map((one) => one && partsOf(one).at(-1)?.at(-1));
  if (page && pageBeside) page.textContent = pageBeside.textContent;
}

function markNew(line: Element, tracking: Tracking): void {
  for (const run of elementsIn(line, "r")) {
    const mark = markLike(run, "ins", tracking);
    run.parentNode?.replaceChild(mark, run);
    mark.appendChild(run);
  }
  markEnd(line, "ins", tracking);
}

const isNewRun = (run: Element) => nearest(run, ["ins"]) !== null;

/**
 * Where the table ends in its last line and that is new, it is the end of the line above that came with it: else the next
 * paragraph would become a part of the table when the line is rejected. While lines come and go, each has its own end.
 */
function passEnds(text: Document, isForLast: boolean): void {
  for (const { mark, code } of fieldsIn(text).filter(({ instruction }) => CONTENTS.test(instruction))) {
    const [first, last] = [mark, code.at(-1)].map((one) => one && nearest(one, ["p"]));
    const siblings = last?.parentNode ? childrenOf(last.parentNode as Element) : [];
    const above = siblings.slice(
      Math.max(0, siblings.indexOf(first as Element)),
      siblings.indexOf(last as Element),
    );
    const endOf = (line: Element) => childOf(childOf(line, "pPr") ?? line, "rPr");
    const markOf = (line: Element, kind: "ins" | "del") => {
      const end = endOf(line);
      return end && childOf(end, kind);
    };
    const isNew = (line: Element) =>
      elementsIn(line, "t").length > 0 && elementsIn(line, "t").every(isNewRun);
    const other = above.findLast((line) => !isNew(line));
    if (!last || !other || !isNew(last)) continue;
    const [from, to] = isForLast ? [other, last] : [last, other];
    const [end, format] = [markOf(from, "ins"), childOf(to, "pPr")];
    if (!end || !format || markOf(to, "ins") || markOf(to, "del")) continue;
    const place =
      endOf(to) ?? format.insertBefore(elementLike(to, "rPr"), childOf(format, "pPrChange") ?? null);
    place.insertBefore(end, place.firstChild);
  }
}

function takeOutLine(line: Element, tracking: Tracking | null, keepsEnd: boolean): void {
  if (tracking) {
    for (const run of elementsIn(line, "r")) if (!nearest(run, ["del"])) markRemoved(run, tracking);
    if (!keepsEnd) markEnd(line, "del", tracking);
  }
  if (!elementsIn(line, "delText").length) remove(line);
}
