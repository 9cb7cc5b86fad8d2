/* Changes as Word marks them, so that whoever gets the file sees each one and accepts or rejects it. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { wallClockOf } from "../../../shared/calendar/index.ts";
import { refusal } from "../office-call.ts";
import { clear, elementLike, elementsIn, remove } from "../office-package.ts";
import { type ChangesOf, plainChanges, SIGNS } from "./differences.ts";
import { joinWithNext } from "./final-text.ts";
import {
  childOf,
  formulaAround,
  leaveLink,
  linesOfParagraph,
  linkAround,
  nearest,
  piecesAndBreaksOf,
  releaseControlsAround,
  setText,
  textBehind,
  textBeside,
  textOfParagraph,
  textOfPiece,
  usualOf,
} from "./paragraphs.ts";
import { withWholeWords } from "./whole-words.ts";

export interface Tracking {
  readonly author: string;
  readonly date: Date;
  /** Nobody sees it, so nobody is to decide on it, and one click would bring back what was struck out there. */
  readonly isHidden: (run: Element) => boolean;
}

export function trackInParagraph(
  paragraph: Element,
  pattern: RegExp,
  replacementOf: (match: RegExpMatchArray) => string | null,
  tracking: Tracking,
  changesOf: ChangesOf = plainChanges,
): void {
  const text = linesOfParagraph(paragraph);
  let length = 0;
  const starts = new Set(piecesAndBreaksOf(paragraph).map((piece) => (length += textOfPiece(piece).length)));
  // From the end, so that the earlier matches keep their places.
  for (const match of [...text.matchAll(pattern)].reverse()) {
    const replacement = replacementOf(match);
    if (replacement === null) continue;
    const isApart = (place: number) => starts.has(match.index + place);
    const changes = withWholeWords(match[0], replacement, changesOf(match, replacement), isApart);
    for (const { at, removed, added, behind } of changes.toReversed()) {
      const into = behind && textBehind(behind, paragraph);
      const isInFront = at === 0 && !removed && match[0] !== "";
      trackChange(paragraph, {
        ...{ at: match.index + at, length: removed.length, isInFront },
        ...{ added, tracking, into },
      });
    }
  }
}

export function markEnd(paragraph: Element, kind: "ins" | "del", tracking: Tracking): void {
  const format = childOf(paragraph, "pPr") ?? elementLike(paragraph, "pPr");
  if (!format.parentNode) paragraph.insertBefore(format, paragraph.firstChild);
  const end = childOf(format, "rPr") ?? elementLike(paragraph, "rPr");
  if (!end.parentNode) format.insertBefore(end, childOf(format, "pPrChange") ?? null);
  if (childOf(end, kind)) return;
  const inserted = childOf(end, "ins");
  if (kind === "del" && inserted?.getAttribute("w:author") === tracking.author) {
    joinWithNext(paragraph);
    return;
  }
  end.insertBefore(markLike(paragraph, kind, tracking), inserted ? inserted.nextSibling : end.firstChild);
}

interface Change {
  readonly at: number;
  readonly length: number;
  /** Belongs to the words behind it, which may be those of a field or stand behind a tab. */
  readonly isInFront: boolean;
  readonly added: string;
  readonly tracking: Tracking;
  /** An empty text for what is added. */
  readonly into: Element | undefined;
}

function trackChange(paragraph: Element, { at, length, isInFront, added, tracking, into }: Change): void {
  let [offset, last]: [number, Element | undefined] = [0, undefined];
  const pieces = piecesAndBreaksOf(paragraph);
  const hidden: Element[] = [];
  const struck: Element[] = [];
  for (const [index, piece] of pieces.entries()) {
    const size = textOfPiece(piece).length;
    const [from, to] = [Math.max(0, at - offset), Math.min(size, at + length - offset)];
    offset += size;
    const isOfNext = isInFront && from === size && !formulaAround(pieces[index + 1]);
    const isOutside = from > to || (length > 0 && from === to) || (last && !length) || isOfNext;
    if (into ? piece !== into : isOutside) continue;
    releaseControlsAround(piece);
    const formula = formulaAround(piece);
    const isBehind = from === size && formulaAround(pieces[index + 1]) !== formula;
    if (formula && !length && (isBehind || at === 0))
      last = textBeside(formula, paragraph, isBehind).parentNode as Element;
    else if (formula) throw changeInFormula();
    else {
      const run = runWith(piece, from, to);
      if (length && tracking.isHidden(run)) {
        hidden.push(run);
        continue;
      }
      last = run;
    }
    if (length) struck.push(last);
  }
  last ??= hidden.at(-1);
  if (!last) return;
  const fresh = added ? (last.cloneNode(true) as Element) : null;
  if (fresh) {
    const [piece] = ["t", "br"].flatMap((name) => elementsIn(fresh, name));
    if (piece) {
      const words = elementLike(piece, "t");
      piece.parentNode?.replaceChild(words, piece);
      setText(words, added);
    }
    const texts = struck.flatMap((run) => elementsIn(run, "t"));
    const usual = usualOf(texts.map((text) => ({ piece: text, letters: textOfPiece(text).length })));
    if (usual) copyLook(usual.parentNode as Element, fresh);
    const mark = isOwn(last, "ins", tracking) ? fresh : markLike(last, "ins", tracking);
    if (mark !== fresh) mark.appendChild(fresh);
    last.parentNode?.insertBefore(mark, last.nextSibling);
    if (mark !== fresh) standBeside(mark);
    const link = linkAround(last);
    if (link && struck.some((run) => linkAround(run) !== link)) leaveLink(mark);
  }
  for (const run of struck) markRemoved(run, tracking);
  if (!length) takeOut(last);
  const words = added.replace(SIGNS, "");
  if (fresh && words) bringBack(paragraph, fresh, words, tracking);
  remove(...hidden);
}

function copyLook(from: Element, to: Element): void {
  const [own, look] = [childOf(to, "rPr"), childOf(from, "rPr")];
  if (own) remove(own);
  if (look) to.insertBefore(look.cloneNode(true), to.firstChild);
}

const changeInFormula = () =>
  refusal(
    "CHANGE_IN_FORMULA",
    "Nothing was written. Within a formula no change can be tracked. Leave it as it is, or leave --track out.",
  );

/** Each insertion has one author, so that of another is parted where a new one stands in it. */
export function standBeside(mark: Element): void {
  const around = mark.parentNode as Element;
  if (around.localName !== "ins") return;
  const rest = around.cloneNode(false) as Element;
  while (mark.nextSibling) rest.appendChild(mark.nextSibling);
  around.parentNode?.insertBefore(mark, around.nextSibling);
  if (!rest.firstChild) return;
  setNumber(rest, nextNumber(mark));
  mark.parentNode?.insertBefore(rest, mark.nextSibling);
}

/** The run with that part of the text alone. What stands before and after it in the run gets runs of its own. */
export function runWith(piece: Element, from: number, to: number): Element {
  const run = piece.parentNode as Element;
  const text = textOfPiece(piece);
  const isFormat = (node: Node) => node.localName === "rPr";
  const content = [...run.childNodes].filter((node) => !isFormat(node));
  const index = content.indexOf(piece);
  const emptyRun = () => {
    const copy = run.cloneNode(false) as Element;
    for (const format of [...run.childNodes].filter(isFormat)) copy.appendChild(format.cloneNode(true));
    return copy;
  };
  const partOf = (words: string) => {
    if (words === "\n") return piece.cloneNode(true);
    const part =
      words === text
        ? (piece.cloneNode(true) as Element)
        : elementLike(piece, piece.localName === "delText" ? "delText" : "t", words);
    // Slides keep blanks anyway, and know no such attribute.
    if (piece.prefix !== "a") part.setAttribute("xml:space", "preserve");
    return part;
  };
  const before = [...content.slice(0, index), ...(from > 0 ? [partOf(text.slice(0, from))] : [])];
  const after = [...(to < text.length ? [partOf(text.slice(to))] : []), ...content.slice(index + 1)];
  for (const [nodes, place] of [
    [before, run],
    [after, run.nextSibling],
  ] as const) {
    if (!nodes.length) continue;
    const own = emptyRun();
    for (const node of nodes) own.appendChild(node);
    run.parentNode?.insertBefore(own, place);
  }
  run.replaceChild(partOf(text.slice(from, to)), piece);
  return run;
}

/** Runs with exactly that part of the paragraph's text. */
export function runsAt(paragraph: Element, at: number, length: number): Element[] {
  const runs: Element[] = [];
  let offset = 0;
  for (const piece of piecesAndBreaksOf(paragraph)) {
    const size = textOfPiece(piece).length;
    const [from, to] = [Math.max(0, at - offset), Math.min(size, at + length - offset)];
    offset += size;
    if (from < to) runs.push(runWith(piece, from, to));
  }
  return runs;
}

/** Whether the run stands in such a mark of the same author. */
export function isOwn(run: Element, kind: "ins" | "del", { author }: Pick<Tracking, "author">): boolean {
  const mark = nearest(run, [kind, "p"]);
  return mark?.localName === kind && mark.getAttribute("w:author") === author;
}

export function takeOut(run: Element): void {
  const around = run.parentNode as Element;
  remove(run);
  if (["ins", "hyperlink"].includes(around.localName ?? "") && !around.firstChild) takeOut(around);
}

/** Words that their author struck out and now writes again stand there as before, without a mark. */
function bringBack(paragraph: Element, fresh: Element, words: string, tracking: Tracking): void {
  const runs = elementsIn(paragraph, "r").filter((run) => nearest(run, ["p"]) === paragraph);
  const place = runs.indexOf(fresh);
  const isStruck = (run: Element) => isOwn(run, "del", tracking) && !tracking.isHidden(run);
  const start = runs.findLastIndex((run, index) => index < place && !isStruck(run)) + 1;
  const end = runs.findIndex((run, index) => index > place && !isStruck(run));
  const beside = runs.slice(start, end < 0 ? undefined : end).filter((run) => run !== fresh);
  const marks = [...new Set(beside.flatMap((run) => nearest(run, ["del"]) ?? []))];
  const texts = marks.map((mark) => textsOfRemoved(mark).map(textOfPiece).join(""));
  for (const first of marks.keys())
    for (let last = first + 1; last <= marks.length; last += 1) {
      if (texts.slice(first, last).join("") !== words) continue;
      for (const mark of marks.slice(first, last)) liftRemoval(mark);
      takeOut(fresh);
      return;
    }
}

/**
 * Whole clauses come back too, with their notes and the places that references lead to. `before` has the paragraphs that
 * were there before this change: a new one among them has moved. The answer has the names of the places in a copy that went,
 * each with that in the clause which is back.
 */
export function bringBackClauses(
  text: Document,
  tracking: Tracking,
  before: ReadonlyMap<Element, unknown>,
): Map<string, string> {
  const places = new Map<string, string>();
  const isOwnEnd = (paragraph: Element, kind: "ins" | "del") => {
    const end = childOf(childOf(paragraph, "pPr") ?? paragraph, "rPr");
    return (end && childOf(end, kind))?.getAttribute("w:author") === tracking.author;
  };
  const isNew = (one: Element) =>
    isOwnEnd(one, "ins") && elementsIn(one, "r").every((run) => isOwn(run, "ins", tracking));
  const isStruck = (one: Element) =>
    isOwnEnd(one, "del") && elementsIn(one, "r").every((run) => isOwn(run, "del", tracking));
  const groups: { readonly isNew: boolean; readonly paragraphs: Element[] }[] = [];
  for (const paragraph of elementsIn(text, "p")) {
    const isFresh = isNew(paragraph);
    if (!isFresh && !isStruck(paragraph)) continue;
    const group = groups.at(-1);
    const isNext = group?.isNew === isFresh && group.paragraphs.at(-1)?.nextSibling === paragraph;
    if (isNext) group.paragraphs.push(paragraph);
    else groups.push({ isNew: isFresh, paragraphs: [paragraph] });
  }
  for (const [index, group] of groups.entries()) {
    const next = groups[index + 1];
    if (!next || next.isNew === group.isNew || group.paragraphs.at(-1)?.nextSibling !== next.paragraphs[0])
      continue;
    const [fresh, struck] = [group, next]
      .sort((one, other) => Number(other.isNew) - Number(one.isNew))
      .map(({ paragraphs }) => paragraphs) as [Element[], Element[]];
    const written = fresh.map(textOfParagraph).join("\n");
    const texts = struck.map((one) => textsOfRemoved(one).map(textOfPiece).join(""));
    const first = texts.findIndex((_, at) => texts.slice(at, at + fresh.length).join("\n") === written);
    if (first < 0) continue;
    for (const [at, one] of struck.slice(first, first + fresh.length).entries()) {
      for (const mark of elementsIn(one, "del")) liftRemoval(mark);
      const moved = fresh[at];
      if (!moved || !before.has(moved)) continue;
      const own = bookmarksIn(one);
      for (const [place, name] of bookmarksIn(moved)) places.set(name.toLowerCase(), own.get(place) ?? name);
      clear(moved);
      while (one.firstChild) moved.appendChild(one.firstChild);
      one.parentNode?.replaceChild(moved, one);
      fresh[at] = one;
    }
    remove(...fresh);
  }
  return places;
}

/** Their names, by how many letters and other bookmarks stand before them. */
function bookmarksIn(paragraph: Element): Map<string, string> {
  const names = new Map<string, string>();
  let letters = 0;
  for (const one of elementsIn(paragraph, "*"))
    if (one.localName === "t") letters += textOfPiece(one).length;
    else if (one.localName === "bookmarkStart")
      names.set(`${letters} ${names.size}`, one.getAttribute("w:name") ?? "");
  return names;
}

const textsOfRemoved = (mark: Element) =>
  elementsIn(mark, "*").filter(({ localName }) => localName === "delText" || localName === "br");

/** Word calls what is struck out by other names. */
function renameTexts(within: Element, names: Readonly<Record<string, string>>): void {
  for (const [from, to] of Object.entries(names))
    for (const piece of elementsIn(within, from).filter((one) => !formulaAround(one))) {
      const renamed = elementLike(piece, to, piece.textContent ?? "");
      for (const { name, value } of piece.attributes) renamed.setAttribute(name, value);
      renamed.setAttribute("xml:space", "preserve");
      piece.parentNode?.replaceChild(renamed, piece);
    }
}

export function liftRemoval(mark: Element): void {
  renameTexts(mark, { delText: "t", delInstrText: "instrText" });
  while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
  remove(mark);
}

/** Only their text: a paragraph keeps what became of its end. */
export function acceptWithin(one: Element): void {
  const marks = (names: readonly string[]) =>
    names.flatMap((name) => elementsIn(one, name)).filter((mark) => !nearest(mark, ["rPr", "trPr"]));
  remove(...marks(["del", "moveFrom"]));
  for (const mark of marks(["ins", "moveTo"])) {
    while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
    remove(mark);
  }
}

/** What its own author takes back leaves no trace, as in Word: else the other side reads a withdrawn offer. */
export function markRemoved(run: Element, tracking: Tracking): void {
  if (isOwn(run, "ins", tracking)) {
    takeOut(run);
    return;
  }
  renameTexts(run, { t: "delText", instrText: "delInstrText" });
  const mark = markLike(run, "del", tracking);
  run.parentNode?.replaceChild(mark, run);
  mark.appendChild(run);
}

/** The time on the author's clock: Word and others show it as it stands, though its "Z" names another zone. */
export const dateInWord = (date: Date): string => `${wallClockOf(date)}Z`;

export function markLike(
  run: Element,
  kind: "ins" | "del" | "pPrChange" | "rPrChange" | "tblPrChange",
  { author, date }: Tracking,
): Element {
  // A formula has names of its own.
  const like = (run.namespaceURI?.endsWith("/math") && nearest(run, ["p"])) || run;
  const mark = elementLike(like, kind);
  const name = (word: string) => (like.prefix ? `${like.prefix}:${word}` : word);
  setNumber(mark, nextNumber(run));
  mark.setAttributeNS(like.namespaceURI, name("author"), author);
  mark.setAttributeNS(like.namespaceURI, name("date"), dateInWord(date));
  return mark;
}

/** Of a paragraph, its words or a table, as it was before this change. */
export function trackFormat(
  of: Element,
  kind: "pPr" | "rPr" | "tblPr",
  { tracking, change }: { tracking: Tracking | null; change: () => void },
): void {
  const former = (childOf(of, kind)?.cloneNode(true) as Element | undefined) ?? elementLike(of, kind);
  change();
  const format = childOf(of, kind);
  if (!tracking || !format || childOf(format, `${kind}Change`) || String(format) === String(former)) return;
  remove(...["rPr", "sectPr"].flatMap((name) => childOf(former, name) ?? []));
  format.appendChild(markLike(of, `${kind}Change`, tracking)).appendChild(former);
}

const numberName = ({ prefix }: Element) => (prefix ? `${prefix}:id` : "id");

const setNumber = (mark: Element, number: number) =>
  mark.setAttributeNS(mark.namespaceURI, numberName(mark), String(number));

function nextNumber(element: Element): number {
  const document = element.ownerDocument;
  const numbers = ["ins", "del"].flatMap((kind) =>
    document
      ? elementsIn(document, kind).map((mark) => Number(mark.getAttribute(numberName(element))) || 0)
      : [],
  );
  return Math.max(9000, ...numbers) + 1;
}
