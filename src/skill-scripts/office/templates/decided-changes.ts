/* Tracked changes of a Word file that somebody has decided on: all, those of one person, or those at some words. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { type FigureInText, figuresAsTheyLie } from "../word/changed-figures.ts";
import { GONE, isThere } from "../word/clause-numbers.ts";
import { isInFile } from "../word/marks-in-text.ts";
import { dropComments } from "../word/notes.ts";
import { placeOf } from "./changed-places.ts";
import { wholeWords } from "./differences.ts";
import { COMMENT_MARKS, COMMENTS, joinWithNext, removeRow, textOfComment } from "./final-text.ts";
import { childOf, childrenOf, nearest, textOfParagraph, textPartsOf } from "./paragraphs.ts";
import { liftRemoval } from "./tracked-changes.ts";

type Verdict = "accept" | "reject";

export interface Asked {
  /** Names of people, and words at which something was changed. These go before the names. */
  readonly accept?: readonly string[] | undefined;
  readonly reject?: readonly string[] | undefined;
  /** All others are accepted. */
  readonly final?: boolean | undefined;
}

const MARK = /^(?:ins|del|moveFrom|moveTo|\w+Change)$/;
/** What tells of other things than the format that it stands in. */
const NO_FORMAT = /^(?:rPr|sectPr|ins|del|moveFrom|moveTo|cell\w+|(?:header|footer)Reference|\w+Change)$/;

const isMark = ({ localName }: Element) => MARK.test(localName ?? "");
const isFormat = ({ localName }: Element) => localName?.endsWith("Change") ?? false;
const authorOf = (mark: Element) => mark.getAttribute("w:author") ?? "";
const idOf = (one: Element) => one.getAttribute("w:id") ?? "";
const isText = ({ localName }: Element) => localName === "t" || localName === "delText";
/** It speaks of a paragraph's end or a row. Elsewhere a mark holds the changed text. */
const isProperty = ({ parentNode }: Element) => /^(?:r|tr)Pr$/.test(parentNode?.localName ?? "");

export class DecidedChanges {
  /** For a reader to see whether the words meant them all. */
  readonly places = new Map<string, string[]>();
  readonly #file: OfficePackage;
  readonly #parts: readonly Document[];
  readonly #marks: readonly Element[];
  readonly #signs: readonly Element[];
  readonly #verdicts = new Map<Element, Verdict>();
  readonly #figures: readonly FigureInText[];
  /** Both places of a moved text have the same name. */
  readonly #moves = new Map<Element, string>();

  private constructor(file: OfficePackage, parts: readonly Document[]) {
    this.#file = file;
    this.#parts = parts;
    this.#marks = parts.flatMap((part) => elementsIn(part, "*").filter(isMark));
    this.#signs = parts.flatMap((part) => elementsIn(part, "commentReference"));
    this.#figures = this.#marks.length ? parts.flatMap(figuresAsTheyLie) : [];
    for (const part of parts) this.#nameMoves(part);
  }

  static async of(file: OfficePackage, { accept = [], reject = [], final }: Asked): Promise<DecidedChanges> {
    const decided = new DecidedChanges(file, await textPartsOf(file));
    if (final) for (const mark of decided.#marks) decided.#verdicts.set(mark, "accept");
    const authors = new Set(decided.#marks.map(authorOf).filter(Boolean));
    const asked = [
      ...accept.map((name) => ({ name, verdict: "accept" as const })),
      ...reject.map((name) => ({ name, verdict: "reject" as const })),
    ];
    for (const { name, verdict } of asked.filter((one) => authors.has(one.name)))
      for (const mark of decided.#marks) if (authorOf(mark) === name) decided.#verdicts.set(mark, verdict);
    for (const { name, verdict } of asked.filter((one) => !authors.has(one.name))) {
      const atWords = name.trim() ? decided.#marksAt(name.trim()) : new Set<Element>();
      const marks = atWords.size ? atWords : decided.#marksAbove(name.trim());
      if (!marks.size) throw noSuchChange(name, [...authors]);
      for (const mark of marks) decided.#verdicts.set(mark, verdict);
    }
    return decided;
  }

  /** Whether nothing of a struck paragraph will be left. */
  isLeaving = (paragraph: Element): boolean =>
    elementsIn(paragraph, "*").every((one) => !GONE.includes(one.localName ?? "") || this.#goes(one));

  /** Answers whose changes are still open, and the comments that went with their text. */
  async settle() {
    const decided = this.#marks.filter((mark) => this.#verdicts.has(mark));
    const open = this.#marks.filter((mark) => !this.#verdicts.has(mark));
    const texts = decided.filter((mark) => !isFormat(mark));
    const copied = await this.#copiedComments();
    const leftOut = this.#figuresThatGo();
    for (const mark of decided.filter(isFormat))
      if (this.#verdicts.get(mark) === "reject") bringFormatBack(mark);
      else remove(mark);
    for (const mark of texts.filter((one) => !isProperty(one))) {
      if (this.#goes(mark)) removeWords(mark, copied);
      else if (mark.localName === "del") liftRemoval(mark);
      else unwrap(mark);
    }
    const ends = texts.filter(isProperty).map((mark) => ({
      goes: this.#goes(mark),
      row: nearest(mark, ["trPr"]) && nearest(mark, ["tr"]),
      paragraph: nearest(mark, ["p"]),
      mark,
    }));
    remove(...ends.map(({ mark }) => mark));
    // A caption that goes with its table would stay as an empty line above that.
    for (const { goes, row } of ends) if (goes && row) removeRow(row);
    for (const { goes, row, paragraph } of ends) if (goes && !row && paragraph) joinWithNext(paragraph);
    const moving = new Set(open.flatMap((mark) => this.#moves.get(mark) ?? []));
    for (const part of this.#parts)
      for (const { name, marks } of rangesIn(part)) if (!moving.has(name)) remove(...marks);
    return {
      leftOut,
      changesLeftOf: [...new Set(open.filter(isInFile).map(authorOf))].filter(Boolean),
      commentsTakenOut: await this.#dropPlaceless(copied),
    };
  }

  #goes(mark: Element): boolean {
    const verdict = this.#verdicts.get(mark);
    return verdict !== undefined && (verdict === "accept") === GONE.includes(mark.localName ?? "");
  }

  #nameMoves(part: Document): void {
    const all = elementsIn(part, "*");
    for (const { name, marks, kind } of rangesIn(part)) {
      const [from = 0, to = 0] = marks.map((mark) => all.indexOf(mark));
      for (const mark of all.slice(from, to)) if (mark.localName === kind) this.#moves.set(mark, name);
    }
  }

  /** All that belongs to the changes at these words, as they stood before or stand now. */
  #marksAt(words: string): Set<Element> {
    const paragraphs = this.#parts.flatMap((part) => elementsIn(part, "p"));
    const foundBy = (pattern: RegExp) => {
      const places: string[] = [];
      const marks = paragraphs.flatMap((paragraph) => [...marksIn(paragraph, pattern, places)]);
      return { marks, places };
    };
    const whole = foundBy(wholeWords(words));
    // Chinese has no blanks between its words.
    const { marks, places } = whole.marks.length ? whole : foundBy(new RegExp(escapeRegExp(words), "g"));
    const found = new Set(marks);
    this.places.set(words, places);
    for (const mark of [...found]) {
      const row = nearest(mark, ["tr"]);
      const format = row && childOf(row, "trPr");
      const isTheirs = (one: Element) => isMark(one) && !isFormat(one) && authorOf(one) === authorOf(mark);
      if (format && childrenOf(format).some(isTheirs))
        for (const one of elementsIn(row, "*").filter(isTheirs)) found.add(one);
    }
    for (const mark of [...found]) for (const one of this.#marksOfFigure(mark)) found.add(one);
    const moves = new Set([...found].flatMap((mark) => this.#moves.get(mark) ?? []));
    for (const [mark, name] of this.#moves) if (moves.has(name)) found.add(mark);
    return found;
  }

  /** A picture has no words, so a caption that nobody has changed names the changes of its figure or table. */
  #marksAbove(words: string): Set<Element> {
    const [figure, another] = this.#figures.filter(({ blocks, things }) =>
      blocks.some((block) => !things.includes(block) && words && textOfParagraph(block).includes(words)),
    );
    if (!figure || another) return new Set();
    this.places.set(words, [...figure.lines]);
    return new Set(figure.things.flatMap((thing) => elementsIn(thing, "*").filter(isMark)));
  }

  /** Of a figure or a table that one person added or struck out with its captions, which nobody wants without it. */
  #marksOfFigure(mark: Element): Element[] {
    const isTheirs = (one: Element | null) =>
      one !== null && one.localName === mark.localName && authorOf(one) === authorOf(mark);
    const { blocks = [] } =
      this.#figures.find((one) => one.blocks.some((block) => isWithin(mark, block))) ?? {};
    const isWhole = blocks.flatMap(runsIn).every((run) => isTheirs(nearest(run, [mark.localName ?? ""])));
    return isWhole ? blocks.flatMap((block) => elementsIn(block, "*").filter(isTheirs)) : [];
  }

  /** The figures and tables of which nothing will be left, but for those that only move. */
  #figuresThatGo(): string[] {
    const goes = (run: Element) => changesAround(run).some((mark) => this.#goes(mark));
    const isLeaving = (thing: Element) => runsIn(thing).length > 0 && runsIn(thing).every(goes);
    const going = this.#figures.filter(({ things }) => things.length > 0 && things.every(isLeaving));
    const staying = new Set(
      this.#figures.filter((one) => !going.includes(one)).flatMap(({ things }) => things.map(contentOf)),
    );
    return going
      .filter(({ things }) => !things.every((thing) => staying.has(contentOf(thing))))
      .flatMap(({ lines }) => lines);
  }

  /** Those on a moved text stand at both of its places. */
  async #copiedComments(): Promise<Set<string>> {
    const comments = this.#signs.length ? await this.#comments() : [];
    const textOf = new Map(comments.map((one) => [idOf(one), `${authorOf(one)}\n${textOfComment(one)}`]));
    const all = this.#parts.flatMap((part) => elementsIn(part, "*"));
    const ids = new Map<string, string[]>();
    for (const id of this.#signs.map(idOf)) {
      const [from = 0, to = 0] = COMMENT_MARKS.map((name) =>
        all.findIndex((one) => one.localName === name && idOf(one) === id),
      );
      const words = all.slice(from, to).filter(isText);
      const key = [textOf.get(id), ...words.map(({ textContent }) => textContent)].join("");
      ids.set(key, [...(ids.get(key) ?? []), id]);
    }
    return new Set([...ids.values()].filter(({ length }) => length > 1).flat());
  }

  /** Comments that went with their text. No reader would see them any more. */
  async #dropPlaceless(copied: ReadonlySet<string>): Promise<string[]> {
    const gone = new Set(this.#signs.filter((sign) => !isInFile(sign)).map(idOf));
    if (!gone.size) return [];
    const isGone = (one: Element) => gone.has(idOf(one));
    for (const part of this.#parts)
      remove(...COMMENT_MARKS.flatMap((name) => elementsIn(part, name)).filter(isGone));
    const comments = (await this.#comments()).filter(isGone);
    await dropComments(this.#file, comments);
    return comments.filter((one) => !copied.has(idOf(one))).map(textOfComment);
  }

  async #comments(): Promise<Element[]> {
    return this.#file.has(COMMENTS) ? elementsIn(await this.#file.part(COMMENTS), "comment") : [];
  }
}

const noSuchChange = (name: string, people: readonly string[]) =>
  refusal(
    "NO_SUCH_CHANGE",
    `Nothing was written. "${name}" is nobody who has changed this file, and nothing was changed at these words. Name one of the "people", or words of one paragraph as they stand there with or without the change.`,
    { people },
  );

/** Of moved texts. */
function rangesIn(part: Document) {
  return ["moveFrom", "moveTo"].flatMap((kind) =>
    elementsIn(part, `${kind}RangeStart`).map((start) => {
      const end = elementsIn(part, `${kind}RangeEnd`).find(
        (one) => one.getAttribute("w:id") === start.getAttribute("w:id"),
      );
      return { kind, name: start.getAttribute("w:name") ?? "", marks: end ? [start, end] : [start] };
    }),
  );
}

const changesOfEnd = (paragraph: Element) => {
  const end = childOf(childOf(paragraph, "pPr") ?? paragraph, "rPr");
  return end ? childrenOf(end).filter(isMark) : [];
};

/** Those around a run that hold changed text, the innermost first. */
function changesAround(run: Element, paragraph: Element | null = null): Element[] {
  const marks: Element[] = [];
  for (let one = run.parentNode; one && one !== paragraph; one = one.parentNode)
    if (isMark(one as Element)) marks.push(one as Element);
  return marks;
}

const runsIn = (block: Element) => elementsIn(block, "r").filter((run) => !childOf(run, "commentReference"));

function isWithin(one: Element, block: Element): boolean {
  for (let around: Node | null = one; around; around = around.parentNode) if (around === block) return true;
  return false;
}

/** The same in both places of one that moves. */
const contentOf = (thing: Element) =>
  elementsIn(thing, "*")
    .map((one) => (isText(one) ? one.textContent : (one.getAttribute("r:embed") ?? "")))
    .join("");

const formatChangesIn = (format: Element | undefined) => (format ? childrenOf(format).filter(isFormat) : []);

const wordsOfRun = (run: Element) =>
  childrenOf(run)
    .filter(isText)
    .map(({ textContent }) => textContent)
    .join("");

/** Those at the words, with what the same person has changed right beside them: an old wording and its new one. */
function marksIn(paragraph: Element, pattern: RegExp, places: string[]): Set<Element> {
  const runs = elementsIn(paragraph, "r").filter(
    (run) => nearest(run, ["p"]) === paragraph && !childOf(run, "commentReference"),
  );
  const around = runs.map((run) => changesAround(run, paragraph));
  const found = new Set<Element>();
  const named = new Set<number>();
  for (const reading of ["all accepted", "all rejected", "as it lies there"] as const) {
    let text = "";
    const spans = runs.map((run) => {
      const from = text.length;
      if (isThere(run, reading)) text += wordsOfRun(run);
      return { run, from, to: text.length };
    });
    for (const { 0: words, index } of text.matchAll(pattern)) {
      const [known, end] = [found.size + named.size, index + words.length];
      for (const [at, { run, from, to }] of spans.entries()) {
        if (from >= end || (to <= index && !(from === to && from > index))) continue;
        if (around[at]?.length) named.add(at);
        for (const mark of formatChangesIn(childOf(run, "rPr"))) found.add(mark);
      }
      if (words.length === text.trim().length)
        for (const mark of formatChangesIn(childOf(paragraph, "pPr"))) found.add(mark);
      if (found.size + named.size > known) places.push(placeOf(text, index, end));
    }
  }
  for (const run of named) {
    const author = around[run]?.[0] && authorOf(around[run][0]);
    const isTheirs = (mark: Element) => authorOf(mark) === author;
    let [first, last] = [run, run];
    while (around[first - 1]?.some(isTheirs)) first -= 1;
    while (around[last + 1]?.some(isTheirs)) last += 1;
    for (const mark of around.slice(first, last + 1).flat()) if (isTheirs(mark)) found.add(mark);
    if (last < runs.length - 1) continue;
    const own = changesOfEnd(paragraph).filter(isTheirs);
    const before = paragraph.previousSibling as Element | null;
    // Whoever writes on at the end of a text begins with a new end of the paragraph before.
    const isGoingOn = !own.length && first === 0 && before?.localName === "p";
    for (const mark of isGoingOn ? changesOfEnd(before).filter(isTheirs) : own) found.add(mark);
  }
  return found;
}

function unwrap(mark: Element): void {
  while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
  remove(mark);
}

/** Marks of others go that held nothing else. What somebody remarked on the words stays, unless it has moved with them. */
function removeWords(mark: Element, copied: ReadonlySet<string>): void {
  for (const sign of COMMENT_MARKS.flatMap((name) => elementsIn(mark, name)))
    if (!copied.has(idOf(sign)))
      mark.parentNode?.insertBefore(
        sign.localName === "commentReference" ? (sign.parentNode ?? sign) : sign,
        mark,
      );
  let around: Element | null = mark;
  do {
    const next = around.parentNode as Element | null;
    remove(around);
    around = next;
  } while (around && isMark(around) && !around.firstChild);
  // An empty control would ask to be filled in.
  const control = around?.localName === "sdtContent" && !around.firstChild ? around.parentNode : null;
  if (control) remove(control as Element);
}

function bringFormatBack(change: Element): void {
  const format = change.parentNode as Element;
  const former = childOf(change, format.localName ?? "");
  const others = childrenOf(format).filter(({ localName }) => NO_FORMAT.test(localName ?? ""));
  if (former) {
    remove(...childrenOf(format).filter((one) => !others.includes(one)));
    // Word calls a file damaged that has them in another order.
    const areFirst = ["rPr", "sectPr"].includes(format.localName ?? "");
    const place = areFirst ? change : (others[0] ?? null);
    for (const one of childrenOf(former)) format.insertBefore(one, place);
  }
  remove(change);
}
