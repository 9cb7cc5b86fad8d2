/*
 * Word writes what a field shows anew, on a key or when somebody prints, and words that were changed there are gone again.
 * So what is written beside its text stands outside of it, and a field with another text is none any more.
 */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { wholeWords } from "../templates/differences.ts";
import {
  childOf,
  childrenOf,
  linesOfParagraph,
  nearest,
  setText,
  textBeside,
} from "../templates/paragraphs.ts";
import {
  isOwn,
  liftRemoval,
  markLike,
  markRemoved,
  runsAt,
  standBeside,
  type Tracking,
  takeOut,
} from "../templates/tracked-changes.ts";
import {
  elementsOfField,
  type Field,
  fieldsIn,
  heldIn,
  isControl,
  isFormula,
  KEEPS_TEXT,
  leftBehind,
  ofToday,
  startOf,
  textOfField,
  wantedText,
} from "./fields.ts";
import { type Places, placeNamedBy, textOfPlace } from "./places.ts";

const isStruck = (one: Element) => nearest(one, ["del", "moveFrom"]) !== null;

const runOf = (one: Element) =>
  ["fldSimple", "sdt"].includes(one.localName ?? "") ? one : (one.parentNode as Element);

interface Watched {
  /** What the fields show. */
  readonly texts: readonly string[];
  /** To be called for each phrase with its new wording. */
  reword(phrase: RegExpMatchArray, wording: string): void;
  /** To be called after the change. */
  release(tracking: Tracking | null): void;
}

/** Shows the words of a heading, and not its number. */
export const showsWords = (paragraph: Element): boolean =>
  fieldsIn(paragraph).some(({ instruction }) => /^\s*REF\s(?!.*\\[nrw])/is.test(instruction));

/** To be called before the wording of a Word paragraph changes. `places` are those of the whole text. */
export function watchFields(paragraph: Element, places: Places): Watched {
  const present = () =>
    heldIn(paragraph).filter(
      ({ instruction, code }) => !KEEPS_TEXT.test(instruction) && !code.some(isStruck),
    );
  const fields = present();
  const before = new Map(fields.map((field) => [field.mark, textOfField(field)]));
  const placeOf = (field: Field) => places.get(placeNamedBy(field) ?? "");
  // A text in their place is right, and stays so.
  const replaceable = fields
    .filter((field) => ((placeNamedBy(field) && !placeOf(field)) || ofToday(field)) && textOfField(field))
    .map((field) => ({ mark: field.mark, start: startOf(field)[1], length: textOfField(field).length }));
  const confirmed = new Set<Element>();
  const references = fields
    .filter((field) => textOfField(field) && !leftBehind.has(field.mark))
    .filter((field) => !placeNamedBy(field) || placeOf(field))
    .map((field) => referenceOf(paragraph, field));
  /** What is written within a control alone is what somebody has filled in. */
  const overrun = new Set<Element>();
  return {
    texts: [...before].flatMap(([mark, text]) => (text && !leftBehind.has(mark) ? text : [])),
    reword({ 0: phrase, index = 0 }, wording) {
      const end = index + phrase.length;
      if (phrase === wording) {
        for (const { mark, start, length } of replaceable)
          if (start < end && start + length > index) confirmed.add(mark);
      } else
        for (const { mark, start, words } of references)
          if (index < start || end > start + words.length) overrun.add(mark);
    },
    release(tracking) {
      if (tracking) bringBackCode(paragraph);
      const controls = present().filter(
        (one) => isControl(one) && overrun.has(one.mark) && before.get(one.mark) !== textOfField(one),
      );
      const isGone = new Set(controls.map(({ mark }) => mark));
      for (const one of tracking ? [] : controls) {
        const reference = references.find(({ mark }) => mark === one.mark);
        if (reference && placeIn(one, reference.words) >= 0) release(paragraph, one, reference.words);
        else if (!textOfField(one) || (reference && placeOfWords(paragraph, reference, isGone)))
          makeText(one);
      }
      for (const field of present().filter((one) => !isControl(one) && !isFormula(one))) {
        const was = before.get(field.mark);
        // Word would write an error over the words of one that leads nowhere.
        if (confirmed.has(field.mark)) makeText(field);
        if (!was || was === textOfField(field) || confirmed.has(field.mark)) continue;
        const place = textOfField(field) ? placeOf(field) : null;
        // A heading that has got the same words is shown as it is now, and a caption once it is counted anew.
        if (place && [textOfPlace(place), textOfPlace(place, wantedText)].includes(textOfField(field)))
          continue;
        if (tracking) strike(withCode(field), was, tracking);
        else release(paragraph, field, was);
      }
      const left = new Set(
        present().flatMap((one) => (before.get(one.mark) === textOfField(one) ? one.mark : [])),
      );
      const changed = new Set(present().flatMap((one) => (isControl(one) || isFormula(one) ? one.mark : [])));
      for (const one of references)
        if (!left.has(one.mark) && !confirmed.has(one.mark) && !changed.has(one.mark))
          bringBackReference(paragraph, one, tracking);
      if (tracking) bringBackStretches(paragraph, tracking);
    },
  };
}

interface Reference {
  readonly mark: Element;
  readonly start: number;
  readonly words: string;
  /** The word before it, such as "clause". */
  readonly lead: string;
  readonly runs: readonly Element[];
}

const LONGEST_LEAD = 20;
const leadAt = (text: string, at: number) =>
  (/\S*\s*$/.exec(text.slice(Math.max(0, at - LONGEST_LEAD), at))?.[0] ?? "").replace(/\p{P}/gu, "");

/** Without what somebody has struck out. */
export const runsOf = (field: Field): Element[] =>
  elementsOfField(field)
    .flatMap((one) => (one.localName === "r" || one === field.mark ? one : elementsIn(one, "r")))
    .filter((run) => !isStruck(run));

export const copyOf = (field: Field): Element[] => runsOf(field).map((run) => run.cloneNode(true) as Element);

export function referenceOf(paragraph: Element, field: Field): Reference {
  const [, start] = startOf(field);
  return {
    ...{ mark: field.mark, start },
    words: textOfField(field),
    lead: leadAt(linesOfParagraph(paragraph), start),
    runs: copyOf(field),
  };
}

/**
 * Where the new wording names the same, in another order, it would be a typed number that nobody renews. "4" alone may be
 * any number, and is this one only behind the same word.
 */
export function placeOfWords(
  paragraph: Element,
  { words, lead }: Pick<Reference, "words" | "lead">,
  gone?: ReadonlySet<Element>,
): RegExpExecArray | null {
  const text = linesOfParagraph(paragraph);
  const isBare = /^[\p{L}\p{N}.,–-]*$/u.test(words);
  const pattern = new RegExp(`(?<!\\p{N}[.,]?)${escapeRegExp(words)}(?![.,]?\\p{N})`, "gu");
  const [place, other] = typedIn(paragraph, pattern, gone).filter(
    ({ index }) => !(isBare && leadAt(text, index) !== lead),
  );
  return place && !other ? place : null;
}

function bringBackReference(paragraph: Element, reference: Reference, tracking: Tracking | null): void {
  const place = placeOfWords(paragraph, reference);
  const { words, runs } = reference;
  if (place) putReference(paragraph, runsAt(paragraph, place.index, words.length), runs, tracking);
}

/** What a pattern finds outside of fields and controls, but for those that are `gone`. */
export function typedIn(paragraph: Element, pattern: RegExp, gone?: ReadonlySet<Element>): RegExpExecArray[] {
  const inFields = heldIn(paragraph)
    .filter(({ mark }) => !gone?.has(mark))
    .map((field) => [startOf(field)[1], textOfField(field).length] as const);
  return [...linesOfParagraph(paragraph).matchAll(pattern)].filter(
    ({ 0: words, index }) =>
      !inFields.some(([start, length]) => start < index + words.length && start + length > index),
  );
}

/** In place of what is `typed`. What others have written stays in tracked changes. */
export function putReference(
  paragraph: Element,
  typed: readonly Element[],
  runs: readonly Element[],
  tracking: Tracking | null,
): void {
  const [first] = typed;
  if (!first || (tracking && !typed.every((run) => isOwn(run, "ins", tracking)))) return;
  for (const run of runs) first.parentNode?.insertBefore(run, first);
  remove(...typed);
  const simple = runs.find(({ localName }) => localName === "fldSimple");
  if (tracking) for (const field of fieldsIn(paragraph)) if (field.mark === simple) withCode(field);
}

/** Where the field's own text stands within its new one. */
function placeIn(field: Field, was: string): number {
  const [first, second] = [...textOfField(field).matchAll(wholeWords(was))];
  return first && !second ? first.index : -1;
}

function release(paragraph: Element, field: Field, was: string): void {
  const { mark, code, pieces } = field;
  const [text, place] = [textOfField(field), placeIn(field, was)];
  if (place >= 0) {
    const [start, end] = [place, place + was.length];
    if (start) setText(textBeside(runOf(mark), paragraph, false), text.slice(0, start));
    if (end < text.length) setText(textBeside(runOf(code.at(-1) ?? mark), paragraph, true), text.slice(end));
    for (const [index, piece] of pieces.entries()) setText(piece, index ? "" : was);
  } else makeText(field);
}

export function makeText({ mark, code }: Field): void {
  if (mark.localName === "sdt") {
    for (const field of fieldsIn(mark)) makeText(field);
    const content = childOf(mark, "sdtContent");
    while (content?.firstChild) mark.parentNode?.insertBefore(content.firstChild, mark);
    remove(mark);
  } else if (code.length) {
    const runs = new Set(code.map(runOf));
    remove(...code);
    remove(...[...runs].filter((run) => childrenOf(run).every(({ localName }) => localName === "rPr")));
  } else {
    while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
    remove(mark);
  }
}

/** What is one element can't be struck out. */
export function withCode(field: Field): Field {
  const { mark, instruction } = field;
  if (field.code.length) return field;
  const put = (name: string, text: string, kind?: string) => {
    const [run, one] = [elementLike(mark, "r"), elementLike(mark, name, text)];
    if (kind) one.setAttribute("w:fldCharType", kind);
    run.appendChild(one);
    mark.parentNode?.insertBefore(run, mark);
    return one;
  };
  const start = [put("fldChar", "", "begin"), put("instrText", instruction), put("fldChar", "", "separate")];
  while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
  const end = put("fldChar", "", "end");
  remove(mark);
  return { ...field, mark: start[0] as Element, code: [...start, end] };
}

function strike(field: Field, was: string, tracking: Tracking): void {
  const runs = [...new Set(field.pieces.map(runOf))];
  const [first, last] = [field.code[0], field.code.at(-1)].map((one) => runOf(one as Element)) as [
    Element,
    Element,
  ];
  const place = placeIn(field, was);
  let end = 0;
  const placed = runs.map((run) => {
    const start = end;
    end += textOfRun(run).length;
    return { run, isBefore: end <= place, isBehind: start >= place + was.length, start, end };
  });
  const isApart = placed.every(
    ({ isBefore, isBehind, start, end }) =>
      isBefore || isBehind || (start >= place && end <= place + was.length),
  );
  const insert = (mark: Element, beside: Element, isBehind: boolean) => {
    beside.parentNode?.insertBefore(mark, isBehind ? beside.nextSibling : beside);
    standBeside(mark);
  };
  if (place >= 0 && isApart) {
    const markOf = (run: Element) => nearest(run, ["ins"]) ?? run;
    for (const { run } of placed.filter(({ isBefore }) => isBefore)) insert(markOf(run), first, false);
    for (const { run } of placed.filter(({ isBehind }) => isBehind).reverse())
      insert(markOf(run), last, true);
    return;
  }
  const [model] = runs;
  if (model) {
    const [mark, run, text] = [
      markLike(last, "ins", tracking),
      elementLike(model, "r"),
      elementLike(model, "t"),
    ];
    const look = childOf(model, "rPr");
    if (look) run.appendChild(look.cloneNode(true));
    run.appendChild(text);
    mark.appendChild(run);
    setText(text, textOfField(field));
    insert(mark, last, true);
  }
  for (const run of new Set([...field.code.map(runOf), ...runs])) markRemoved(run, tracking);
}

const textOfRun = (run: Element) =>
  elementsIn(run, "t")
    .map(({ textContent }) => textContent)
    .join("");

const removalOf = (one: Element) => nearest(one, ["del"]);

/** Where only the text was brought back. */
function bringBackCode(paragraph: Element): void {
  for (const { code } of fieldsIn(paragraph)) {
    const removals = new Set(code.map(removalOf));
    if (removals.has(null)) for (const removal of removals) if (removal) liftRemoval(removal);
  }
}

/** Where an author now writes what they had struck out, all is as before. */
export function bringBackStretches(paragraph: Element, tracking: Pick<Tracking, "author">): void {
  const stretches: Element[][] = [[]];
  for (const run of elementsIn(paragraph, "r").filter((one) => nearest(one, ["p"]) === paragraph))
    if (isOwn(run, "ins", tracking) || isOwn(run, "del", tracking)) stretches.at(-1)?.push(run);
    else stretches.push([]);
  for (const runs of stretches) {
    const textIn = (name: string) =>
      runs.flatMap((run) => elementsIn(run, name).map(({ textContent }) => textContent)).join("");
    if (!textIn("t") || textIn("t") !== textIn("delText")) continue;
    // The same number may be that of another place.
    if (textIn("instrText") && textIn("instrText") !== textIn("delInstrText")) continue;
    for (const run of runs) {
      const removal = removalOf(run);
      if (removal) liftRemoval(removal);
      else if (isOwn(run, "ins", tracking)) takeOut(run);
    }
  }
}
