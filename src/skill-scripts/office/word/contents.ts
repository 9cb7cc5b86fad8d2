/*
 * A table of contents shows what its headings were called when Word was last told to renew it. So whoever changes a
 * heading lets its line follow, and has Word count the pages.
 */
import type { Document, Element, Node } from "@xmldom/xmldom";
import type { Reading } from "../../../shared/word-numbering/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest, setText, textOfParagraph } from "../templates/paragraphs.ts";
import {
  acceptWithin,
  isOwn,
  liftRemoval,
  markEnd,
  markLike,
  markRemoved,
  type Tracking,
} from "../templates/tracked-changes.ts";
import { sequenceOf } from "./captions.ts";
import {
  type ClauseNumbers,
  clauseNumbersIn,
  isStruckOut,
  isThere,
  MAIN,
  textIn,
  withoutNumbers,
} from "./clause-numbers.ts";
import { type Field, fieldsIn, writeField } from "./fields.ts";
import { placeAround } from "./places-when-rejected.ts";

/** One with "\\a" leaves out the words before the names. */
const CONTENTS = /^\s*TOC\s(?!.*\\a\s)/s;
const LIST_OF_CAPTIONS = /\\c\s+"?([^\s"\\]+)/i;
const PAGE = /^\s*PAGEREF\s+"?([^\s"\\]+)/i;
/** It lists the headings of one bookmark. */
const OF_PART = /\\b\s/;
const STYLES = "word/styles.xml";

export const CONTENTS_TO_RENEW =
  "The table of contents, an index, or a list of tables or figures, may lack new lines or show old page numbers. Word offers to renew it when the file is opened: tell the user to agree.";

interface Line {
  readonly element: Element;
  /**
   * "Waiting" shows its heading as it is without changes on which nobody has decided, "old" with a number that it has no
   * more, "worded" in words that somebody has written there.
   */
  readonly shows: "heading" | "waiting" | "old" | "worded";
}

interface Contents {
  /** The first mark of its field, which stays. */
  readonly mark: Element;
  /** By their headings. */
  readonly lines: Map<Element, Line>;
  /** Further lines of a heading, as one has that somebody moved and another moved back. */
  readonly doubles: readonly Element[];
  /** Lines whose places are gone, with their headings or without them: whoever writes one anew takes its place away. */
  readonly dead: readonly Element[];
  /** What it lists a paragraph as: by its style, or in a list of tables for its number. Empty for one that it does not list. */
  readonly kindOf: (paragraph: Element) => string;
  /** For each kind a line to copy. */
  readonly models: ReadonlyMap<string, Element>;
  /** Whether Word lists it when it renews the table, also if it has no line. */
  readonly isListed: (paragraph: Element) => boolean;
  readonly was: string;
  /** The lines as they are by now. */
  readonly shown: Map<Element, Element>;
}

/** Numbers of clauses, and the tracked changes that count as made in them. */
interface Count {
  readonly reading: Reading;
  readonly clauses: ClauseNumbers;
  /** What has moved in tracked changes has its text of then there. */
  readonly struckCopies?: ReadonlyMap<Element, Element>;
}

interface Watched {
  /** The first with all changes accepted. There are others where some wait. */
  readonly counts: readonly Count[];
  readonly placeNamed: (
    bookmark: string,
  ) => { readonly paragraph: Element; readonly hasText?: boolean } | undefined;
  /** What goes to others has the whole table right, and else it is renewed when the headings change. */
  readonly isFinal: boolean;
}

interface Change {
  readonly clauses: ClauseNumbers;
  readonly tracking: Tracking | null;
  readonly isFinal: boolean;
  /** Where others' changes wait, the lines may still be in the old order, and stay in it. */
  readonly keepsOrder: boolean;
  readonly isMoved: (heading: Element) => boolean;
}

/**
 * To be called before a change of the `file`. Of its answers, `renew` is to be called after that, and tells whether Word has
 * to renew the pages, `close` when nothing more changes, and `toCheck` has the lines of a final text that are not as Word
 * would write them, each with what that is.
 */
export async function watchContents(
  file: OfficePackage,
  { counts, placeNamed, isFinal }: Watched,
): Promise<{
  readonly renew: (clauses: ClauseNumbers, tracking: Tracking | null) => boolean;
  readonly close: () => void;
  readonly toCheck: (clauses: ClauseNumbers) => [line: string, now: string][];
}> {
  const text = await file.part(MAIN);
  passEnds(text, true);
  const fields = fieldsIn(text).filter(({ instruction }) => CONTENTS.test(instruction));
  const paragraphs = fields.length ? elementsIn(text, "p") : [];
  const isIn = (one: Element) => (count: Count) => textIn(count.reading, one).trim() !== "";
  const settled = new Set(paragraphs.filter((one) => counts.every(isIn(one))));
  const known = isFinal ? settled : new Set(paragraphs.filter((one) => counts.slice(0, 1).every(isIn(one))));
  const levelOf = fields.length ? await headingLevels(file) : () => null;
  const all = fields.map((field): Contents => {
    const isCounted = LIST_OF_CAPTIONS.test(field.instruction);
    const headings = [...settled].filter((one) => isCounted || levelOf(one) !== null);
    const contents = linesOf(field, placeNamed, counts, { settled, headings });
    const { lines, models, kindOf } = contents;
    // What stands before them all, as the heading of the table does, may be left out on purpose.
    const first = paragraphs.findIndex((one) => lines.has(one) || one === nearest(field.mark, ["p"]));
    const below = new Set(OF_PART.test(field.instruction) ? [] : paragraphs.slice(first));
    const isListed = (one: Element) =>
      lines.has(one) ||
      (models.has(kindOf(one)) &&
        !nearest(one, ["p"]) &&
        (!known.has(one) || (settled.has(one) && below.has(one) && (isCounted || levelOf(one) !== null))));
    const was = textsListed(text, isListed, counts[0]?.clauses ?? new Map());
    const shown = new Map([...lines].map(([heading, { element }]) => [heading, element]));
    return { ...contents, mark: field.mark, isListed, was, shown };
  });
  const inOrder = () => {
    const listed = new Set(all.flatMap(({ lines }) => [...lines.keys()]));
    return all.length ? elementsIn(text, "p").filter((one) => listed.has(one)) : [];
  };
  const isOld = (one: Element) => textIn("all rejected", one).trim() !== "";
  const order = inOrder();
  const old = new Set(order.filter(isOld));
  const struck = paragraphs.filter((one) => !textOfParagraph(one) && elementsIn(one, "delText").length);
  /** A line that was struck out stands there again when somebody refuses that, or that its heading goes. */
  const bringLinesBack = ({ lines, models, kindOf }: Contents, isTracked: boolean) => {
    const [line] = lines.values();
    for (const element of line ? struck : []) {
      const heading = isTracked ? null : placeNamed(placeStruckIn(element) ?? "")?.paragraph;
      if (heading && !known.has(heading) && !lines.has(heading) && textOfParagraph(heading).trim())
        for (const mark of elementsIn(element, "del")) liftRemoval(mark);
      const isLine = textOfParagraph(element) && styleOf(element) === styleOf(line?.element as Element);
      const { paragraph } = (isLine && placeNamed(placeNamedIn(element) ?? "")) || {};
      if (paragraph && !lines.has(paragraph) && models.has(kindOf(paragraph)))
        lines.set(paragraph, { element, shows: "heading" });
    }
  };
  const renewAll = (clauses: ClauseNumbers, tracking: Tracking | null) => {
    for (const contents of all) bringLinesBack(contents, tracking !== null);
    const present = inOrder();
    const isSameOrder = order.filter((one) => present.includes(one)).every((one, at) => one === present[at]);
    const change = {
      ...{ clauses, tracking, isFinal },
      keepsOrder: !isFinal && counts.length > 1 && isSameOrder,
      isMoved: (one: Element) => tracking !== null && old.has(one) && !isOld(one),
    };
    return all.filter((contents) => renew(text, contents, change)).length > 0;
  };
  return {
    renew: renewAll,
    close: () => passEnds(text, false),
    toCheck: (clauses) => all.flatMap((contents) => linesToCheck(text, contents, clauses)),
  };
}

/** From 1, and null for text. Word knows its own headings by their names, in any language, and others by their levels. */
export async function headingLevels(file: OfficePackage): Promise<(paragraph: Element) => number | null> {
  const styles = file.has(STYLES) ? elementsIn(await file.part(STYLES), "style") : [];
  const byId = new Map(styles.map((style) => [style.getAttribute("w:styleId"), style]));
  const settingOf = (one: Element | undefined, name: string) =>
    one && childOf(one, name)?.getAttribute("w:val");
  const ownLevel = (one: Element | undefined) => settingOf(one && childOf(one, "pPr"), "outlineLvl");
  const asLevel = (level: string) => (Number(level) < 9 ? Number(level) + 1 : null);
  const levelOf = (one: Element | undefined, most = 9): number | null => {
    const level = ownLevel(one);
    if (level) return asLevel(level);
    const [, named] = /^heading (\d)/i.exec(settingOf(one, "name") ?? "") ?? [];
    if (named) return Number(named);
    const base = settingOf(one, "basedOn");
    return base && most > 0 ? levelOf(byId.get(base), most - 1) : null;
  };
  return (paragraph) => {
    const level = ownLevel(paragraph);
    return level ? asLevel(level) : levelOf(byId.get(styleOf(paragraph)));
  };
}

const headingsListed = (text: Document, isListed: Contents["isListed"]): Element[] =>
  elementsIn(text, "p").filter((one) => isListed(one) && !isStruckOut(one) && textOfParagraph(one).trim());

const textsListed = (text: Document, isListed: Contents["isListed"], clauses: ClauseNumbers): string =>
  headingsListed(text, isListed)
    .map((one) => textsOf(one, { reading: "all accepted", clauses }).join("\t"))
    .join("\n");

function linesOf(
  { instruction, pieces }: Field,
  placeNamed: Watched["placeNamed"],
  counts: readonly Count[],
  { settled, headings }: { settled: ReadonlySet<Element>; headings: readonly Element[] },
) {
  const [lines, models] = [new Map<Element, Line>(), new Map<string, Element>()];
  const [doubles, dead]: [Element[], Element[]] = [[], []];
  const [, sequence] = LIST_OF_CAPTIONS.exec(instruction) ?? [];
  const kindOf = sequence ? (one: Element) => captionKind(one, sequence) : kindOfHeading;
  const marked = new Set<Element>();
  const learn = (heading: Element, line: Element) => {
    const kind = kindOf(heading);
    const former = models.get(kind);
    if (!kind || (former && !marked.has(former))) return;
    const model = line.cloneNode(true) as Element;
    remove(...edgesOf(model).flat());
    if (["ins", "del"].some((name) => elementsIn(model, name).length)) marked.add(model);
    if (!former || !marked.has(model)) models.set(kind, model);
  };
  const shownIn = (line: Element, heading: Element): Line["shows"] => {
    const shown = partsOfLine(line).map(textOf);
    // Where only the words have changed in tracked changes, its number may still be the old one.
    const called = counts.flatMap((count) =>
      counts.map(({ clauses }) => textsOf(heading, { ...count, clauses })),
    );
    const isAs = (form: (texts: readonly string[]) => string) => (texts: readonly string[]) =>
      form(texts) === form(shown);
    return called.slice(0, 1).some(isAs(withoutBlanks))
      ? "heading"
      : called.some(isAs(withoutBlanks))
        ? "waiting"
        : called.some(isAs((texts) => withoutNumbers(withoutBlanks(texts))))
          ? "old"
          : "worded";
  };
  const all = new Set(pieces.map((piece) => nearest(piece, ["p"])));
  /** Some programs write lines without links. */
  const headingCalledLike = (line: Element) => {
    const [words, [count]] = [withoutBlanks(partsOfLine(line).map(textOf)), counts];
    const isCalledSo = (one: Element) => count && withoutBlanks(textsOf(one, count)) === words;
    const paragraph = words ? headings.find((one) => !all.has(one) && isCalledSo(one)) : undefined;
    return paragraph && { paragraph, hasText: true };
  };
  for (const line of all) {
    if (!line || !textOfParagraph(line)) continue;
    const name = placeNamedIn(line);
    const place = name ? placeNamed(name) : headingCalledLike(line);
    if (!name && !place) continue;
    const shows = place && shownIn(line, place.paragraph);
    if (!place || !shows || (!place.hasText && shows === "worded")) dead.push(line);
    else if (lines.has(place.paragraph)) doubles.push(line);
    else {
      lines.set(place.paragraph, { element: line, shows });
      learn(place.paragraph, line);
    }
  }
  for (const line of dead) {
    const words = textOf(partsOfLine(line).at(-1) ?? []);
    const heading = words && [...settled].find((one) => textOfParagraph(one).trim() === words);
    if (heading) learn(heading, line);
  }
  return { lines, doubles, dead, kindOf, models };
}

/** What the line of a heading is to show. */
function textsFor({ element, shows }: Line, texts: readonly string[], isFinal: boolean): readonly string[] {
  const shown = partsOfLine(element).map(textOf);
  if (shows === "waiting" && !isFinal) return shown;
  return shows === "worded" && shown.length === texts.length && texts.length > 1
    ? [...texts.slice(0, 1), ...shown.slice(1)]
    : shows === "worded"
      ? shown
      : texts;
}

function renew(
  text: Document,
  { mark, lines, doubles, dead, kindOf, models, isListed, was, shown }: Contents,
  { clauses, tracking, isFinal, keepsOrder, isMoved }: Change,
): boolean {
  const paragraphs = elementsIn(text, "p");
  const count: Count = { reading: "all accepted", clauses };
  const headings = headingsListed(text, isListed);
  const isThere = paragraphs.some((one) => one === nearest(mark, ["p"]));
  const isSame = textsListed(text, isListed, clauses) === was;
  if (!isThere || (isSame && !isFinal && !doubles.length)) return false;
  const former = [...lines.keys()];
  const isAsBefore = headings.length === lines.size && headings.every((one, index) => one === former[index]);
  const isOld = !isAsBefore || dead.length > 0 || [...lines.values()].some(({ shows }) => shows === "old");
  const isRight = headings.every((heading) => {
    const line = lines.get(heading);
    const texts = textsOf(heading, count);
    return (
      line &&
      withoutBlanks(textsFor(line, texts, isFinal)) === withoutBlanks(partsOfLine(line.element).map(textOf))
    );
  });
  if (isRight && !isOld && !doubles.length) return false;
  const old = [...[...lines.values()].map(({ element }) => element), ...doubles, ...dead];
  const around = old[0]?.parentNode;
  // Where lines come, go or move, only Word knows on which pages the others are.
  if (isOld) mark.setAttribute("w:dirty", "true");
  if (!around || !headings.length || old.some((line) => line.parentNode !== around)) return isOld;

  const [start = [], end = []] = [0, 1].map((edge) => old.flatMap((line) => edgesOf(line)[edge] ?? []));
  remove(...start, ...end);
  const isOwnLine = (line: Element) =>
    tracking !== null && elementsIn(line, "r").every((run) => isOwn(run, "ins", tracking));
  const stays = (one: Element) => {
    const line = lines.get(one)?.element;
    return line !== undefined && !isMoved(one) && !isOwnLine(line);
  };
  const misplaced = tracking && !keepsOrder ? outOfOrder(former.filter(stays), headings) : new Set<Element>();
  const isNewThere = (one: Element) => isMoved(one) || misplaced.has(one);
  const all = new Set<Node>(old);
  let last: Element | undefined;
  for (const heading of headings) {
    const own = lines.get(heading);
    const known = isNewThere(heading) ? undefined : own?.element;
    const line =
      known ?? ((own?.element ?? models.get(kindOf(heading)))?.cloneNode(true) as Element | undefined);
    if (!line) continue;
    if (!known) acceptWithin(line);
    const blocks = [...around.childNodes];
    const next = last ? last.nextSibling : (old[0] ?? null);
    // In tracked changes, a line that was there has its place until somebody decides.
    const canMove = tracking ? isOwnLine(line) : last && blocks.indexOf(line) < blocks.indexOf(last);
    if (line !== next && (!known || (canMove && !keepsOrder))) around.insertBefore(line, next);
    if (!own) leadTo(heading, line, last ?? old[0]);
    // Names of paragraphs stand once only.
    if (!known) for (const attribute of ["w14:paraId", "w14:textId"]) line.removeAttribute(attribute);
    const texts = textsOf(heading, count);
    if (!own && partsOfLine(line).length > texts.length) dropNumber(line);
    writeLine(line, own ? textsFor(own, texts, isFinal) : texts, known ? tracking : null);
    if (!known && tracking) markNew(line, tracking);
    all.add(line);
    shown.set(heading, line);
    last = line;
  }
  const present = () => [...around.childNodes].filter((node): node is Element => all.has(node));
  // Else the next paragraph would become a part of the table.
  const closing = end.length ? present().at(-1) : null;
  const gone = [...lines].filter(([heading]) => !headings.includes(heading) || isNewThere(heading));
  for (const line of [...gone.map(([, { element }]) => element), ...doubles, ...dead])
    takeOutLine(line, tracking, line === closing);
  const left = present();
  const [first] = left;
  const behindFormat = first && (childOf(first, "pPr")?.nextSibling ?? first.firstChild);
  for (const node of start) first?.insertBefore(node, behindFormat ?? null);
  for (const node of end) left.at(-1)?.appendChild(node);
  return isOld;
}

/** The fewest that have to move, so that those that stay are in the order of `all`. */
function outOfOrder(listed: readonly Element[], all: readonly Element[]): ReadonlySet<Element> {
  const present = listed.filter((one) => all.includes(one));
  const moved = new Set<Element>();
  for (;;) {
    const left = present.filter((one) => !moved.has(one));
    const crossed = left.map(
      (one, at) =>
        left.filter((other, place) => place !== at && place < at !== all.indexOf(other) < all.indexOf(one))
          .length,
    );
    const most = Math.max(0, ...crossed);
    const worst = left[crossed.indexOf(most)];
    if (!most || !worst) return moved;
    moved.add(worst);
  }
}

/** As phrases that stand there only: a tab goes before the page. */
function linesToCheck(
  text: Document,
  { isListed, shown }: Contents,
  clauses: ClauseNumbers,
): [line: string, now: string][] {
  return headingsListed(text, isListed).flatMap((heading): [string, string][] => {
    const texts = textsOf(heading, { reading: "all accepted", clauses });
    const line = shown.get(heading);
    const parts = line ? partsOfLine(line).map(textOf) : [];
    if (!line || withoutBlanks(parts) === withoutBlanks(texts)) return [];
    // Its number is right, and may be another one in the file that this is a copy of.
    const behindNumber = parts.length === texts.length && texts.length > 1 ? 1 : 0;
    const phraseOf = (all: readonly string[]) => `${all.slice(behindNumber).join("\t")}\t`;
    return [[phraseOf(parts), phraseOf(asIn(line, texts))]];
  });
}

const styleOf = (paragraph: Element) => elementsIn(paragraph, "pStyle")[0]?.getAttribute("w:val") ?? "";

/** Some get their level one by one. */
const kindOfHeading = (paragraph: Element): string => {
  const level = childOf(childOf(paragraph, "pPr") ?? paragraph, "outlineLvl")?.getAttribute("w:val") ?? "";
  return `${styleOf(paragraph)} ${level}`.trim();
};

const captionKind = (paragraph: Element, sequence: string): string =>
  fieldsIn(paragraph)
    .map(sequenceOf)
    .find((name) => name === sequence.toLowerCase()) ?? "";

/** The texts between the tabs of a paragraph. */
function partsOf(paragraph: Element, reading: Reading = "all accepted"): Element[][] {
  const parts: Element[][] = [[]];
  const isPart = (one: Element) => isThere(one, reading) && nearest(one, ["p"]) === paragraph;
  for (const one of elementsIn(paragraph, "*").filter(isPart))
    if (one.localName === "t" || one.localName === "delText") parts.at(-1)?.push(one);
    else if (one.localName === "tab" && one.parentNode?.localName === "r") parts.push([]);
  return parts;
}

const textOf = (pieces: readonly Element[]) =>
  pieces
    .map((piece) => piece.textContent)
    .join("")
    .replace(/[\t\r\n]+/g, " ")
    .trim();

const withoutBlanks = (texts: readonly string[]) => texts.join("").replace(/\s/g, "");

/** The place of its heading. LibreOffice writes the page as plain text. */
const placeNamedIn = (line: Element): string | undefined =>
  fieldsIn(line).flatMap(({ instruction }) => PAGE.exec(instruction)?.[1] ?? [])[0] ??
  elementsIn(line, "hyperlink")[0]?.getAttribute("w:anchor") ??
  undefined;

const placeStruckIn = (line: Element): string | undefined =>
  fieldsIn(line).flatMap(({ struck }) => PAGE.exec(struck.instruction)?.[1] ?? [])[0];

/** Without the page. */
const partsOfLine = (line: Element) => partsOf(line).slice(0, -1);

const textsOf = (heading: Element, { clauses, reading, struckCopies }: Count): string[] => [
  ...[clauses.get(heading)?.label.trim() ?? ""].filter(Boolean),
  ...partsOf(struckCopies?.get(heading) ?? heading, reading).map(textOf),
];

/** Behind some numbers stands a blank, and no tab. */
function asIn(line: Element, texts: readonly string[]): readonly string[] {
  const [number, words, ...others] = texts;
  return partsOfLine(line).length === texts.length - 1 ? [`${number} ${words}`, ...others] : texts;
}

function writeLine(line: Element, texts: readonly string[], tracking: Tracking | null): void {
  const parts = asIn(line, texts);
  if (partsOfLine(line).length !== parts.length) return;
  for (const [index, text] of parts.entries()) {
    const pieces = partsOfLine(line)[index] ?? [];
    if (withoutBlanks([textOf(pieces)]) !== withoutBlanks([text])) writeField({ pieces }, text, tracking);
  }
}

/** A heading without a number has a line without one. */
function dropNumber(line: Element): void {
  const tab = elementsIn(line, "tab").find(({ parentNode }) => parentNode?.localName === "r");
  remove(...(partsOf(line)[0] ?? []), ...(tab ? [tab] : []));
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

/** Lines that name their headings by words alone get the numbers that these have in the file. */
export async function numberContents(file: OfficePackage, blocks: readonly Element[]): Promise<void> {
  const [text, clauses] = [await file.part(MAIN), await clauseNumbersIn(file)];
  const headings = new Map(
    elementsIn(text, "bookmarkStart").map((mark) => [mark.getAttribute("w:name"), nearest(mark, ["p"])]),
  );
  for (const line of blocks.flatMap((block) => elementsIn(block, "p"))) {
    const heading = headings.get(placeNamedIn(line) ?? "");
    const [words] = partsOfLine(line)[0] ?? [];
    const number = heading && clauses.get(heading)?.label.trim();
    if (!words || !number) continue;
    const [written, shown] = [words.textContent ?? "", textOfParagraph(heading)];
    // Its number may have been typed, too.
    setText(words, `${number} ${written.endsWith(shown) ? shown : written}`);
  }
}

/** Gives the heading a place of its own, which the line names. Its page is that of the line beside it for now. */
export function leadTo(heading: Element, line: Element, beside: Element | undefined): void {
  const name = placeAround(heading, "_Toc");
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
