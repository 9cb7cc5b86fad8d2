/*
 * No rule knows all captions: one may stand beside a floating picture, or have a number such as "3.1.2". So whoever changes the
 * figures of a text is shown what became of its rows of numbers, however these are written.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import {
  asClause,
  CAPTION,
  type CaptionLine,
  headingsOf,
  numberOf,
  SENTENCE_END,
  styleOf,
} from "./captions.ts";
import { type ClauseNumbers, GONE, isThere, MAIN, textIn } from "./clause-numbers.ts";
import { gapsSince } from "./closed-gaps.ts";
import { isInFile } from "./marks-in-text.ts";
import { NUMBER, nameIn, nameOf, numbersOf, wordOf } from "./numbered-things.ts";

type Reading = Parameters<typeof isThere>[1];

const PICTURES = ["drawing", "pict", "object"];
/** Of text between a picture and its caption. */
const MOST_LINES = 2;

interface Line {
  readonly paragraph: Element;
  readonly label: string;
  /** Behind the number. */
  readonly words: string;
  readonly isNearThing: boolean;
}

interface Text {
  readonly lines: readonly Line[];
  /** The pictures and tables. */
  readonly things: readonly Element[];
  readonly places: ReadonlyMap<Element, number>;
}

const hasThing = (block: Element) =>
  block.localName === "tbl" || PICTURES.some((name) => elementsIn(block, name).length > 0);

function isNearThing(paragraph: Element): boolean {
  if (hasThing(paragraph) || nearest(paragraph, ["txbxContent"])) return true;
  return (["previousSibling", "nextSibling"] as const).some((side) => {
    let lines = 0;
    for (let next = paragraph[side]; next && lines < MOST_LINES; next = next[side]) {
      if (next.nodeType === 1 && hasThing(next as Element)) return true;
      if (next.textContent?.trim()) lines += 1;
    }
    return false;
  });
}

/** Lines that begin as captions do, wherever they stand. */
function textOf(text: Document, reading: Reading, headings: ReadonlyMap<string, number>): Text {
  const paragraphs = elementsIn(text, "p").filter((one) => !nearest(one, ["Fallback"]));
  const lines = paragraphs.flatMap((paragraph): Line[] => {
    const line = textIn(reading, paragraph);
    const [head = "", word = "", written = "", mark] = CAPTION.exec(line) ?? [];
    const isSentence = !mark && line.length > head.length && SENTENCE_END.test(line);
    const isClause =
      word === "第" || headings.has(styleOf(paragraph)) || elementsIn(paragraph, "numPr").length > 0;
    if (!written || isSentence || isClause) return [];
    const number = (reading === "all accepted" && numberOf(paragraph)) || written;
    const words = line.slice(line.indexOf(number) + number.length).trim();
    return [{ paragraph, label: `${word} ${number}`, words, isNearThing: isNearThing(paragraph) }];
  });
  const isLeft = (thing: Element) =>
    isThere(thing, reading) &&
    (thing.localName !== "tbl" ||
      !thing.textContent ||
      elementsIn(thing, "p").some((one) => textIn(reading, one)));
  return {
    lines,
    things: elementsIn(text, "*").filter(
      (one) =>
        [...PICTURES, "tbl"].includes(one.localName ?? "") && !nearest(one, ["Fallback"]) && isLeft(one),
    ),
    places: new Map(paragraphs.map((one, place) => [one, place])),
  };
}

/** A list of figures has their lines once more, and a word that mostly stands elsewhere counts something else. */
function captionsIn({ lines }: Text, known: ClauseNumbers): Line[] {
  const words = new Set([...known.values()].map(({ label }) => wordOf(label)));
  const named = new Set([...known.values()].map(({ label }) => nameIn(label)));
  const near = new Set(lines.flatMap((one) => (one.isNearThing ? nameIn(one.label) : [])));
  const isOfFigures = (word: string) => {
    const all = new Set(lines.flatMap(({ label }) => (wordOf(label) === word ? nameIn(label) : [])));
    return words.has(word) || 2 * [...all].filter((one) => near.has(one)).length > all.size;
  };
  const last = new Map(lines.map((one) => [nameIn(one.label), one]));
  const ofFigures = new Map(
    [...new Set(lines.map(({ label }) => wordOf(label)))].map((one) => [one, isOfFigures(one)]),
  );
  return lines.filter((one) => {
    const id = nameIn(one.label);
    const isOnly = !near.has(id) && !named.has(id) && last.get(id) === one;
    return ofFigures.get(wordOf(one.label)) && (one.isNearThing || isOnly);
  });
}

interface Row {
  /** "图3-" */
  readonly name: string;
  readonly counts: ReadonlyMap<Element, number>;
}

function rowsOf(labels: ClauseNumbers, placeOf: (one: Element) => number): Map<string, Row> {
  const rows = new Map<string, Row & { counts: Map<Element, number> }>();
  for (const [one, { label }] of [...labels].sort(([one], [other]) => placeOf(one) - placeOf(other))) {
    const [written, numbers] = [label.replace(/\s/g, ""), numbersOf(label)];
    const last = [...written.matchAll(NUMBER)].at(-1);
    if (!wordOf(label) || !last) continue;
    const id = nameOf(wordOf(label), numbers.slice(0, -1));
    const row = rows.get(id) ?? { name: written.slice(0, last.index), counts: new Map() };
    rows.set(id, row);
    row.counts.set(one, Number(numbers.at(-1)));
  }
  return rows;
}

const disorderIn = ({ counts }: Row): number =>
  [...counts.values()].filter((count, index, all) => count <= (all[index - 1] ?? -1)).length;

/** Each row in which a number is missing, there twice or out of place since the change. */
function brokenRows(old: ReadonlyMap<string, Row>, now: ReadonlyMap<string, Row>): [string, string][] {
  return [...now].flatMap(([id, row]): [string, string][] => {
    const former = old.get(id) ?? { name: "", counts: new Map() };
    const missing = former.counts.size ? gapsSince(former.counts, row.counts) : [];
    if (!missing.length && disorderIn(row) <= disorderIn(former)) return [];
    const counts = [...row.counts.values()].join(", ");
    return [[row.name, counts + (missing.length ? ` (no ${missing.join(", ")})` : "")]];
  });
}

/** Those of a new text. */
export function rowsOutOfOrder(
  captions: readonly CaptionLine[],
  paragraphs: readonly Element[],
): [row: string, numbers: string][] {
  const labels = captions.map(
    ({ paragraph, label, number }) => [paragraph, asClause(`${label} ${number}`)] as const,
  );
  return brokenRows(
    new Map(),
    rowsOf(new Map(labels), (one) => paragraphs.indexOf(one)),
  );
}

interface Captions {
  readonly was: ClauseNumbers;
  readonly now: ClauseNumbers;
}

interface Rows extends Captions {
  /** The same, with a mark at each number that names two since the change: a text may mean either. */
  readonly unclear: ClauseNumbers;
  readonly broken: readonly [row: string, numbers: string][];
}

/**
 * To be called before a change of the `file`, and its answer after that. It takes the captions that were counted on, and adds
 * the others where a picture or a table has come, gone or moved.
 */
export async function watchCaptionRows(file: OfficePackage): Promise<(counted: Captions) => Rows> {
  const text = await file.part(MAIN);
  const headings = await headingsOf(file);
  const marks = [...GONE, "ins", "moveTo"].flatMap((name) => elementsIn(text, name));
  const accepted = textOf(text, "all accepted", headings);
  const rejected = marks.length ? textOf(text, "all rejected", headings) : accepted;
  return ({ was: known, now: knownNow }) => {
    // What somebody struck out earlier goes when that is accepted.
    const before = marks.every(isInFile) ? accepted : rejected;
    const after = textOf(text, "all accepted", headings);
    const isChanged =
      before.things.length !== after.things.length ||
      before.things.some((one, place) => one !== after.things[place]);
    const [was, now] = [new Map(known), new Map(knownNow)];
    const paragraphOf = (one: Element) => (one.localName === "p" ? one : (nearest(one, ["p"]) ?? one));
    const placeOf = new Map<Element, number>();
    if (isChanged) {
      const [ofKnown, ofKnownNow] = [known, knownNow].map((all) => new Set([...all.keys()].map(paragraphOf)));
      const old = captionsIn(before, known);
      const standing = new Set(after.lines.map(({ paragraph }) => paragraph));
      const left = old.filter(({ paragraph }) => !standing.has(paragraph));
      const all = new Set(before.lines.map(({ paragraph }) => paragraph));
      for (const { paragraph, label } of old)
        if (!ofKnown?.has(paragraph)) was.set(paragraph, asClause(label));
      const present = new Set(captionsIn(after, knownNow));
      for (const one of after.lines) {
        // One that moves in tracked changes is a copy.
        const former = all.has(one.paragraph)
          ? one.paragraph
          : left.find(({ words }) => words === one.words)?.paragraph;
        const isCaption = former ? was.has(former) : present.has(one);
        if (!isCaption || ofKnownNow?.has(one.paragraph) || now.has(former ?? one.paragraph)) continue;
        now.set(former ?? one.paragraph, asClause(one.label));
        placeOf.set(former ?? one.paragraph, after.places.get(one.paragraph) ?? 0);
      }
    }
    const rows = rowsOf(was, (one) => before.places.get(paragraphOf(one)) ?? 0);
    const rowsNow = rowsOf(now, (one) => placeOf.get(one) ?? after.places.get(paragraphOf(one)) ?? 0);
    const timesIn = (labels: ClauseNumbers, id: string) =>
      [...labels.values()].filter(({ label }) => nameIn(label) === id).length;
    const isUnclear = (label: string) =>
      timesIn(now, nameIn(label)) > Math.max(1, timesIn(was, nameIn(label)));
    return {
      was,
      now,
      unclear: new Map(
        [...now].map(([one, clause]) => [
          one,
          isUnclear(clause.label) ? asClause(`${clause.label} ?`) : clause,
        ]),
      ),
      broken: brokenRows(rows, rowsNow),
    };
  };
}
