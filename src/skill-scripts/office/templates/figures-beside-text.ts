/*
 * Whose picture it is that stands beside several texts, only a reader can tell. So it goes along with a text where that is plain. Else
 * it stays where its text has gone, and is named with the phrase that takes it out.
 */
import type { Element } from "@xmldom/xmldom";
import { withPlainDigits } from "../../../shared/values/index.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { isLeft } from "../word/changed-figures.ts";
import { clauseNumbersIn, GONE, MAIN } from "../word/clause-numbers.ts";
import { kindOfNumber, wordsBehindNumber } from "../word/clause-rows.ts";
import { isFloating } from "../word/exchanged-pictures.ts";
import { standsAboveItsLine } from "../word/floats.ts";
import { isInFile } from "../word/marks-in-text.ts";
import { linesIn, rowsOf } from "../word/pictures.ts";
import { removeEmptied } from "./clauses.ts";
import { blocksIn, keeping } from "./left-in-place.ts";
import { isSentence, letterOf } from "./models-of-lines.ts";
import { movedBlocks, strikeBlock } from "./moved-blocks.ts";
import { namesIn } from "./named-pictures.ts";
import { nearest, paragraphsIn, textOfParagraph } from "./paragraphs.ts";
import { keptPictures } from "./pictures-in-lines.ts";
import { markRemoved, type Tracking } from "./tracked-changes.ts";

const LONGEST = 60;

const textOf = (block: Element): string =>
  (block.localName === "p" ? [block] : linesIn(block)).map(textOfParagraph).join(" ").trim();

const lettersOf = (text: string) => text.replace(/\P{L}/gu, "");

interface Line {
  readonly block: Element;
  /** Its place among all blocks, of which some have no words. */
  readonly place: number;
  readonly text: string;
  /** With the number that Word sets before it. */
  readonly shown: string;
}

interface Place {
  /** The paragraph of a picture, or the cell or table around it. */
  readonly own: Element;
  /** What has words in the same row: the lines of the page, a cell or a text box, or else the cells beside each other. */
  readonly lines: readonly Line[];
  /** Of the line that it hangs in, or else of the next one. */
  readonly at: number;
  readonly isInLine: boolean;
}

/** The lines above and below it. Words beside it count as those above. */
const neighboursOf = ({ at, isInLine }: Place) =>
  (isInLine ? [at, at + 1] : [at - 1, at]) as [number, number];

/** A cell without words belongs to those beside it in its row, or else to those above and below. */
function* rowsAround(
  block: Element,
  blocksOf: (room: Element) => readonly Element[],
): Iterable<readonly [own: Element, row: readonly Element[]]> {
  const room = nearest(block, ["body", "tc", "txbxContent"]);
  if (!room) return;
  yield [block, blocksOf(room)];
  const table = room.localName === "tc" ? nearest(room, ["tbl"]) : null;
  if (!table) return;
  const rows = rowsOf(table);
  const cells = rows.find((row) => row.includes(room)) ?? [];
  yield [room, cells];
  yield [room, rows.flatMap((row) => row[cells.indexOf(room)] ?? [])];
  yield* rowsAround(table, blocksOf);
}

const isAnswer = (line: Line | undefined) => line !== undefined && letterOf(line.shown) !== "";
const FIRST = /^[^\p{L}\p{N}]*(?:①|[1أ]\s?[.．、)）:：](?!\p{N}))/u;
const isFirst = (line: Line | undefined) => line !== undefined && FIRST.test(withPlainDigits(line.shown));
/** As "（1）" and "B." belong to the text above them. */
const isPart = (line: Line | undefined) => isAnswer(line) || isFirst(line);
/** No mark ends a heading, as one ends a sentence. */
const isTitle = (line: Line | undefined) => !line || !/\p{Po}\s*$/u.test(line.text);

/** What floats beside the last answer to a question may have been drawn up from the next one. */
const mayBeOfNext = ({ own, lines, at }: Place) => isAnswer(lines[at]) && isFloating(own);

/** Whether it hangs in a text that has gone, or between two, and this was neither a part of what is left nor has parts there. */
function isPlain(place: Place, isGone: (line: Line) => boolean): boolean {
  const { own, lines, at, isInLine } = place;
  const isGoneAt = (index: number) => lines[index] !== undefined && isGone(lines[index]);
  if (!isGoneAt(at) || !(isInLine || isGoneAt(at - 1))) return false;
  let [start, end] = [at, at + 1];
  while (isGoneAt(start - 1)) start -= 1;
  while (isGoneAt(end)) end += 1;
  const [above, begin, next] = [lines[start - 1], lines[start], lines[end]];
  if (!isAnswer(begin) && isPart(next)) return false;
  if (isFirst(begin) && !isTitle(above)) return false;
  if (isInLine && next && end === at + 1 && mayBeOfNext(place)) return false;
  // A name stands beside a logo or a signature, and a caption in one line with its picture.
  const mayBeSentence = !isInLine || isFloating(own);
  return lines
    .slice(start, end)
    .some((line) => kindOfNumber(line.shown) || isAnswer(line) || (mayBeSentence && isSentence(line.text)));
}

/** Whether the words beside it have gone. */
function isBesideGone(place: Place, hasLeft: (line: Line) => boolean): boolean {
  const { own, lines, isInLine } = place;
  if (movedBlocks.has(own)) return false;
  const hasLeftAt = (index: number) => lines[index] !== undefined && hasLeft(lines[index]);
  const [above, next] = neighboursOf(place);
  if (hasLeftAt(above)) return true;
  return (!isInLine || mayBeOfNext(place)) && hasLeftAt(next) && !isPart(lines[next]);
}

const hasLeftAbove = ({ lines, at }: Place, hasLeft: (line: Line) => boolean): boolean =>
  lines[at - 1] !== undefined && hasLeft(lines[at - 1] as Line);

function takeOut(paragraph: Element, pictures: readonly Element[], tracking: Tracking | null): void {
  if (!tracking) {
    remove(...pictures.map((one) => nearest(one, ["AlternateContent"]) ?? one));
    removeEmptied(paragraph, true, null);
  } else if (!nearest(paragraph, ["tc"])) strikeBlock(paragraph, tracking);
  else for (const run of elementsIn(paragraph, "r")) if (!nearest(run, GONE)) markRemoved(run, tracking);
}

/** What has become of the lines since `textBefore` was read. */
function compare(bodies: readonly Element[], textBefore: ReadonlyMap<Element, string>) {
  const textNow = keeping((block: Element) => (isInFile(block) ? textOf(block) : ""));
  const coming = bodies
    .flatMap(paragraphsIn)
    .filter((one) => textNow(one) && textNow(one) !== textBefore.get(one));
  const wordsComing = new Set(coming.map((one) => wordsBehindNumber(textNow(one))));
  const leaving = [...textBefore].filter(([line, text]) => textNow(line) !== text);
  const wordsLeaving = new Set(leaving.map(([, text]) => wordsBehindNumber(text)));
  // It may be the old one in other words.
  const isAnyNew = coming.some((one) => !textBefore.has(one));
  const isEmptied = ({ block, text }: Line) => (text ? !textNow(block) : !isInFile(block));
  // "Sales in 2027" has only got another year, also where that stood in the next line.
  const hasWordsOfAnother = ({ block, text }: Line) =>
    lettersOf(textNow(block)) !== lettersOf(text) && wordsLeaving.has(wordsBehindNumber(textNow(block)));
  return {
    isGone: (line: Line) => !isAnyNew && isEmptied(line) && !wordsComing.has(wordsBehindNumber(line.text)),
    /** Also where its words stand elsewhere now. */
    hasLeft: (line: Line) => isEmptied(line) || movedBlocks.has(line.block) || hasWordsOfAnother(line),
  };
}

export interface FigureLeft {
  /** The words above or beside it, and those below or behind it, as they were. */
  readonly stoodAfter: string;
  readonly stoodBefore: string;
  readonly takenOutBy: Readonly<Record<string, "">>;
}

interface Settled {
  readonly figuresLeft: readonly FigureLeft[];
  readonly paragraphs: ReadonlySet<Element>;
}

/**
 * To be called before a change of the `file`. Its answer after that takes out the pictures that plainly belonged to texts which have
 * gone, and names the others beside such texts. Told which `mayBeMeant`, it only names these.
 */
export async function watchFiguresBeside(
  file: OfficePackage,
): Promise<(tracking: Tracking | null, mayBeMeant?: (picture: Element) => boolean) => Settled> {
  const bodies = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const pictures = new Map<Element, Element[]>();
  for (const one of namesIn(bodies).values()) {
    const paragraph = one.localName === "tbl" ? null : nearest(one, ["p"]);
    if (paragraph) pictures.set(paragraph, [...(pictures.get(paragraph) ?? []), one]);
  }
  if (!pictures.size) return () => ({ figuresLeft: [], paragraphs: new Set() });
  const clauses = await clauseNumbersIn(file);
  const textBefore = new Map(bodies.flatMap(paragraphsIn).map((one) => [one, textOf(one)]));
  const blocksOf = keeping(blocksIn);
  const linesOf = keeping((row: readonly Element[]) =>
    row.flatMap((block, place): Line[] => {
      const text = textBefore.get(block) ?? textOf(block);
      const shown = `${clauses.get(block)?.label ?? ""} ${text}`.trim();
      return shown ? [{ block, place, text, shown }] : [];
    }),
  );
  const placeOf = (paragraph: Element): Place | undefined => {
    for (const [own, row] of rowsAround(paragraph, blocksOf)) {
      const lines = linesOf(row);
      const place = row.indexOf(own);
      const at = lines.findIndex((one) => one.place >= place);
      if (lines.length)
        return { own, lines, at: at < 0 ? lines.length : at, isInLine: lines[at]?.block === own };
    }
    return undefined;
  };
  const places = new Map([...pictures.keys()].map((one) => [one, placeOf(one)]));
  return (tracking, mayBeMeant) => {
    const { isGone, hasLeft } = compare(bodies, textBefore);
    const left = new Map<Element, Place>();
    for (const [paragraph, place] of places) {
      const standing =
        pictures.get(paragraph)?.filter((one) => isLeft(one) && (mayBeMeant?.(one) ?? true)) ?? [];
      if (!place || !standing.length) continue;
      const isKept = mayBeMeant !== undefined || standing.some((one) => keptPictures.has(one));
      if (!isKept && isPlain(place, isGone)) takeOut(paragraph, standing, tracking);
      else if (isBesideGone(place, hasLeft)) for (const one of standing) left.set(one, place);
      else if (hasLeftAbove(place, hasLeft))
        for (const one of standing.filter(standsAboveItsLine)) left.set(one, place);
    }
    const figuresLeft = [...namesIn(bodies)].flatMap(([name, one]): FigureLeft[] => {
      const place = left.get(one);
      if (!place) return [];
      const [stoodAfter = "", stoodBefore = ""] = neighboursOf(place).map((index) =>
        place.lines[index]?.shown.slice(0, LONGEST),
      );
      return [{ stoodAfter, stoodBefore, takenOutBy: { [name]: "" } }];
    });
    return { figuresLeft, paragraphs: new Set([...left.keys()].flatMap((one) => nearest(one, ["p"]) ?? [])) };
  };
}
