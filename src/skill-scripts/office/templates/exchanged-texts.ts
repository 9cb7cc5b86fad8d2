/* Questions and other stretches of a text change places as they are, where each is named whole in place of another. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { CAPTION, isEmptyLine } from "../word/captions.ts";
import { GONE } from "../word/clause-numbers.ts";
import { wordsBehindNumber } from "../word/clause-rows.ts";
import { bare, framesIn, linesInBoxes, MARKS, picturesIn } from "../word/pictures.ts";
import { mendBookmarks } from "./clauses.ts";
import { lineCounter } from "./lines-beside.ts";
import { letterOf } from "./models-of-lines.ts";
import { moveBlock } from "./moved-blocks.ts";
import { childrenOf, nearest } from "./paragraphs.ts";
import type { Tracking } from "./tracked-changes.ts";

const [PICTURE, TABLE] = ["[Picture]", "[Table]"];
const MARK_OF_TABLE = /^\s*\[Table(?:: [^\n]*)?\]\s*$/;

/** As one that is read in the file, without its blanks. */
const asShown = (line: string) => bare(MARK_OF_TABLE.test(line) ? TABLE : line.replace(MARKS, PICTURE));
const linesOf = (text: string) => text.split("\n").filter((line) => line.trim());
const isOfFigure = (line: string) =>
  [PICTURE, TABLE].includes(asShown(line)) || Boolean(CAPTION.exec(line)?.[2]);

function linesShownIn(block: Element): string[] {
  if (block.localName === "tbl") return [TABLE];
  const pictures = picturesIn(block);
  const shown = elementsIn(block, "*")
    .filter((one) => !nearest(one, [...GONE, "txbxContent"]))
    .map((one) => {
      if (pictures.includes(one)) return PICTURE;
      return one.localName === "br" ? "\n" : one.localName === "t" ? one.textContent : "";
    });
  return shown.join("").split("\n").map(bare).filter(Boolean);
}

/**
 * The blocks that have these lines and no others, one after the other. Null where there are none, or several such places. Figures may
 * be left out, and the words in a figure or text box may be named as lines of their own.
 */
function blocksWith(text: string, blocks: readonly Element[], shown: readonly string[][]): Element[] | null {
  const lines = linesOf(text).map(asShown);
  const endFrom = (start: number): number | null => {
    let [count, place] = [0, start];
    for (; count < lines.length; place += 1) {
      const [block, own = []] = [blocks[place], shown[place]];
      if (!block || (!own.length && !(count && (isEmptyLine(block) || framesIn(block).length)))) return null;
      for (const line of own) {
        const words = line.replaceAll(PICTURE, "");
        if ([line, words].includes(lines[count] ?? "")) count += 1;
        else if (words || !count) return null;
      }
      const inBoxes = new Set(linesInBoxes(block).map(bare));
      while (inBoxes.has(lines[count] ?? "")) count += 1;
    }
    return place;
  };
  const places = blocks.flatMap((_, start) => {
    const end = endFrom(start);
    return end === null ? [] : [blocks.slice(start, end)];
  });
  return places.length === 1 ? (places[0] ?? null) : null;
}

interface Exchanged {
  readonly phrase: string;
  readonly wording: string;
  /** The phrase that comes in its place. */
  readonly incoming: string;
}

/** Each takes the place of another one, and all of them are there again. A question may get the number of its new place. */
function exchangedIn(changes: Readonly<Record<string, string>>): Exchanged[] {
  const keyOf = (text: string) => {
    const [first = "", ...others] = linesOf(text);
    const words = isOfFigure(first) ? "" : wordsBehindNumber(first);
    return [words || asShown(first), ...others.map(asShown)].join("\n");
  };
  const phrases = Object.keys(changes).filter(
    (phrase) => linesOf(phrase).length > 1 && !linesOf(phrase).every(isOfFigure),
  );
  const byKey = new Map(phrases.map((phrase) => [keyOf(phrase), phrase]));
  if (byKey.size < phrases.length) return [];
  let found = phrases.flatMap((phrase): Exchanged[] => {
    const wording = changes[phrase] ?? "";
    const incoming = byKey.get(keyOf(wording));
    return incoming === undefined || incoming === phrase ? [] : [{ phrase, wording, incoming }];
  });
  for (let count = -1; count !== found.length; ) {
    count = found.length;
    const [leaving, coming] = [found.map((one) => one.phrase), found.map((one) => one.incoming)];
    found = found.filter(({ phrase, incoming }) => coming.includes(phrase) && leaving.includes(incoming));
  }
  return new Set(found.map((one) => one.incoming)).size === found.length ? found : [];
}

/** Answers the changes that are left, and the phrases of what has changed places. */
export function exchangeTexts(
  bodies: readonly Element[],
  given: Readonly<Record<string, string>>,
  tracking: Tracking | null,
): { readonly changes: Readonly<Record<string, string>>; readonly exchanged: readonly string[] } {
  const exchanged = exchangedIn(given);
  const blocks = exchanged.length ? bodies.flatMap(childrenOf) : [];
  const shown = blocks.map(linesShownIn);
  const places = new Map(exchanged.map(({ phrase }) => [phrase, blocksWith(phrase, blocks, shown) ?? []]));
  const all = [...places.values()].flat();
  const isClear = new Set(all).size === all.length && [...places.values()].every((one) => one.length);
  if (!exchanged.length || !isClear) return { changes: given, exchanged: [] };
  const put = exchanged.map(({ phrase, incoming }) =>
    putBlocks(places.get(phrase) ?? [], [places.get(incoming) ?? []], tracking),
  );
  for (const putThem of put) putThem();
  for (const { ownerDocument } of bodies) if (ownerDocument) mendBookmarks(ownerDocument);
  const linesThere = shown.flat().map((line) => line.replaceAll(PICTURE, ""));
  const numbers = exchanged.flatMap(({ wording, incoming }) => {
    const [[old = "", ...others], [fresh = ""]] = [incoming, wording].map(linesOf) as [string[], string[]];
    if (asShown(old) === asShown(fresh)) return [];
    // Another part of an exam may have a question that begins alike. The lines below tell which one is meant.
    const first = bare(old.replace(MARKS, ""));
    if (linesThere.filter((line) => line.startsWith(first)).length < 2) return [[old, fresh] as const];
    const end = others.findIndex((line) => isOfFigure(line) && asShown(line) !== PICTURE);
    const below = others.slice(0, end < 0 ? undefined : end);
    const named = [old, fresh].map((line) =>
      linesOf([line, ...below].join("\n").replace(MARKS, "")).join("\n"),
    );
    return [named as [string, string]];
  });
  const others = Object.entries(given).filter(([phrase]) => !places.has(phrase));
  return { changes: Object.fromEntries([...others, ...numbers]), exchanged: [...places.keys()] };
}

/**
 * Several lines that go out, or to another place, as phrases of their own. They stay together where one of them may only be there to
 * tell which of several equal lines is meant. The answers to a question tell nothing.
 */
export function withLinesApart(
  bodies: readonly Element[],
  changes: Readonly<Record<string, string>>,
): Readonly<Record<string, string>> {
  const isGoing = ([phrase, wording]: [string, string]) => !wording && linesOf(phrase).length > 1;
  const entries = Object.entries(changes);
  if (!entries.some(isGoing)) return changes;
  // "Figure 2" in a text box goes with the line that this hangs in.
  const wordsInBoxes = new Set(bodies.flatMap(linesInBoxes).map(bare));
  const isOfSeveral = (change: [string, string]) =>
    isGoing(change) && !linesOf(change[0]).some((line) => isOfFigure(line) && !wordsInBoxes.has(bare(line)));
  const blocks = bodies.flatMap(childrenOf);
  const shown = blocks.map(linesShownIn);
  const timesOf = lineCounter(bodies);
  const comingIn = Object.values(changes).map((text) => `\n${linesOf(text).map(asShown).join("\n")}\n`);
  const isComing = (lines: readonly string[]) =>
    comingIn.some((text) => text.includes(`\n${lines.map(asShown).join("\n")}\n`));
  return Object.fromEntries(
    entries.flatMap((change) => {
      const all = isOfSeveral(change) ? linesOf(change[0]) : [];
      const own = all.length ? (blocksWith(change[0], blocks, shown) ?? []) : [];
      // They go with their figure or text box, and others may have the same.
      const inBoxes = new Set(isComing(all) ? [] : own.flatMap(linesInBoxes).map(bare));
      for (const line of own.flatMap(linesShownIn)) inBoxes.delete(line);
      const lines = all.filter((line) => !inBoxes.has(bare(line)));
      const isClear = isComing(lines) || lines.every((line) => timesOf(line) < 2 || letterOf(line));
      const isApart = (own.length > 1 || lines.length < all.length) && isClear;
      return isApart ? lines.map((line): [string, string] => [line, ""]) : [change];
    }),
  );
}

/** In the order of `incoming`, above or below what stands there. */
export function putBlocks(
  place: readonly Element[],
  incoming: readonly (readonly Element[])[],
  tracking: Tracking | null,
): () => void {
  const [first, last] = [place[0], place.at(-1)] as [Element, Element];
  const marks = [first, last.nextSibling].map((next) =>
    first.parentNode?.insertBefore((first.ownerDocument as Document).createComment(""), next),
  );
  return () => {
    const own = incoming.indexOf(place);
    for (const [index, blocks] of incoming.entries()) {
      const mark = marks[Number(own >= 0 && index > own)] ?? null;
      if (index !== own)
        for (const block of blocks)
          moveBlock(block, { parent: mark?.parentNode ?? null, next: mark }, tracking);
    }
    for (const mark of marks) mark?.parentNode?.removeChild(mark);
  };
}
