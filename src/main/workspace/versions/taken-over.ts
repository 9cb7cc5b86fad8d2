/* What a text has of others' change to an earlier one, where the two can't be merged: by words and signs, each in its place. */
import { decodeText, looksLikeText } from "../../base/index.ts";
import { replacementsIn } from "../merge.ts";
import { piecesIn } from "../pieces.ts";
import { linesOfAll, wordsBrought } from "./lost-files.ts";
import type { OthersChange } from "./open-work.ts";

/** Lines of others' of which a text has something. */
export interface TakenOver {
  /** What they had made them of. */
  readonly before: readonly string[];
  /** None where they had only taken lines out. */
  readonly theirs: readonly string[];
  readonly now: readonly string[];
  /** It stands there as they had written it. Else the text has words of theirs in a line of its own. */
  readonly isSure: boolean;
  /** Nobody knows whether they are others' at all. */
  readonly mayBeOwn?: boolean;
}

interface Text {
  readonly lines: readonly string[];
  /** How often it has each line. */
  readonly counts: ReadonlyMap<string, number>;
  /** Of each line, and these in one word, whatever stands between them. */
  readonly pieces: readonly string[][];
  readonly keys: readonly string[];
  /** For each piece, the one in which it stands. */
  readonly lineOf: readonly number[];
}

/** For each piece of a text its place in another one; -1 where it isn't sure to stand there. */
type Places = readonly number[];

/** What others have written in one line, from one piece of the text up to another. Empty where they have taken something out. */
interface Part {
  readonly line: number;
  readonly from: number;
  to: number;
}

interface Beside {
  /** What the text was made of, the latest first: what these have has not come with it. */
  readonly known: readonly Buffer[];
  /** What the file holds now, of which the text may have only a part. */
  readonly present: Buffer | null;
}

export function findTakenOver(
  { made, from }: OthersChange,
  content: Buffer,
  { known, present }: Beside,
): readonly TakenOver[] {
  const readText = reader();
  const [base, theirs, text] = [readText(from), readText(made), readText(content)];
  const isWhole = !present || present.equals(content);
  const file = isWhole ? text : readText(present);
  const inText = placesIn(theirs, text);
  const inFile = isWhole ? inText : placesIn(theirs, file);
  const fromFile = isWhole ? null : placesIn(file, text);
  const throughFile = fromFile ? inFile.map((place) => fromFile[place] ?? -1) : inText;
  const inKnown = known.map((one) => placesIn(theirs, readText(one)));
  const fromBase = placesIn(base, theirs);
  const parts = partsOf(theirs, fromBase);
  const isOpen = (part: Part) => stands(theirs, part, inFile);
  // What the file still has came from there, if at all: a like line of the conversation's may stand in the same place.
  const placesOf = (part: Part) => (isOpen(part) ? throughFile : inText);
  const isTaken = (part: Part) =>
    stands(theirs, part, placesOf(part)) && !inKnown.some((places) => stands(theirs, part, places));
  // As many like lines are missing in the text as they had added.
  const isLeftOut = (line: string) => {
    const [before = 0, after = 0, standing = 0, taken = 0] = [base, theirs, file, text].map(
      ({ counts }) => counts.get(line) ?? 0,
    );
    return !isWhole && standing - taken >= after - before;
  };
  const formerOf = new Map<number, Set<string>>();
  for (const [piece, place] of fromBase.entries()) {
    const line = theirs.lineOf[place];
    if (line === undefined) continue;
    const former = formerOf.get(line) ?? new Set();
    formerOf.set(line, former.add(base.lines[base.lineOf[piece] ?? -1] ?? ""));
  }
  let compared: ReturnType<typeof compareLines> | undefined;
  const lines = () => (compared ??= compareLines(content, known));
  let shift = 0;
  return (replacementsIn([...base.lines], [...theirs.lines]) ?? []).flatMap((change) => {
    const start = change.from + shift;
    shift += change.lines.length - (change.to - change.from);
    const gone =
      change.lines.length > 0
        ? []
        : base.lines.slice(change.from, change.to).filter((line) => lines().lacks(line));
    if (gone.length > 0) return [{ before: gone, theirs: [], now: [], isSure: true }];
    const found = change.lines.flatMap((line, index): TakenOver[] => {
      const own = parts.get(start + index) ?? [];
      if (own.length === 0 || isLeftOut(line)) return [];
      const before = [...(formerOf.get(start + index) ?? [])];
      const taken = own.filter(isTaken);
      const places = taken.map((part) => text.lineOf[placesOf(part)[part.from] ?? -1] ?? -1);
      const now = [...new Set(places)].map((place) => text.lines[place] ?? "");
      if (taken.length > 0) return [{ before, theirs: [line], now, isSure: true }];
      const reworded = own.some(isOpen) ? [] : lines().withWordsOf(line, before);
      return reworded.length > 0 ? [{ before, theirs: [line], now: reworded, isSure: false }] : [];
    });
    const added = found.filter(({ before, isSure }) => isSure && before.length === 0);
    if (added.length < 2) return found;
    const all = (key: "theirs" | "now") => added.flatMap((one) => one[key]);
    const together = { before: [], theirs: all("theirs"), now: all("now"), isSure: true };
    return [together, ...found.filter((one) => !added.includes(one))];
  });
}

/** Most lines stand in all texts, and are taken apart once. */
function reader(): (content: Buffer) => Text {
  const known = new Map<string, { readonly pieces: string[]; readonly key: string }>();
  const read = (line: string) => {
    const pieces = known.get(line)?.pieces ?? piecesIn(line);
    const one = known.get(line) ?? { pieces, key: pieces.join(" ") };
    known.set(line, one);
    return one;
  };
  return (content) => {
    const text = decodeText(content);
    const lines = looksLikeText(text) ? text.split(/\r?\n/) : [];
    const counts = new Map<string, number>();
    for (const line of lines) counts.set(line, (counts.get(line) ?? 0) + 1);
    const all = lines.map(read);
    const lineOf = all.flatMap(({ pieces }, line) => pieces.map(() => line));
    return {
      lines,
      counts,
      pieces: all.map(({ pieces }) => pieces),
      keys: all.map(({ key }) => key),
      lineOf,
    };
  };
}

/** The parts of two lists one after the other: as many items are the same in both, or stand in place of the others. */
function compare(some: readonly string[], others: readonly string[]) {
  const all = { from: 0, to: some.length, lines: [...others] };
  let at = 0;
  const parts = (replacementsIn([...some], [...others]) ?? [all]).flatMap(({ from, to, lines }) => {
    const same = from - at;
    at = to;
    return [
      { isSame: true, count: same, instead: same },
      { isSame: false, count: to - from, instead: lines.length },
    ];
  });
  return [...parts, { isSame: true, count: some.length - at, instead: some.length - at }];
}

/** Compares lines first, and their pieces where these differ. From the end, all are counted from there. */
function follow(text: Text, other: Text, isFromEnd: boolean): Places {
  const inOrder = <Item>(items: readonly Item[]) => (isFromEnd ? items.toReversed() : items);
  const [lines, others] = [inOrder(text.pieces), inOrder(other.pieces)];
  const piecesAt = (all: typeof lines, from: number, to: number) =>
    inOrder(inOrder(all.slice(from, to)).flat());
  const places: number[] = [];
  let [line, at, next] = [0, 0, 0];
  for (const { isSame, count, instead } of compare(inOrder(text.keys), inOrder(other.keys))) {
    const own = piecesAt(lines, line, line + count);
    const same = [{ isSame, count: own.length, instead: own.length }];
    for (const part of isSame ? same : compare(own, piecesAt(others, at, at + instead))) {
      for (let index = 0; index < part.count; index += 1) places.push(part.isSame ? next + index : -1);
      next += part.instead;
    }
    line += count;
    at += instead;
  }
  return places;
}

/** Of several like pieces in a row nobody knows which one is new: those are sure that are found from both ends. */
function placesIn(text: Text, other: Text): Places {
  const last = other.lineOf.length - 1;
  const fromEnd = follow(text, other, true).toReversed();
  return follow(text, other, false).map((place, index) =>
    place === last - (fromEnd[index] ?? -1) ? place : -1,
  );
}

/** By their lines. */
function partsOf({ lineOf }: Text, fromBase: Places): ReadonlyMap<number, readonly Part[]> {
  const parts = new Map<number, Part[]>();
  const add = (line: number, from: number, to: number) => {
    const own = parts.get(line) ?? [];
    const last = own.at(-1);
    if (last && last.to === from && to > from) last.to = to;
    else parts.set(line, [...own, { line, from, to }]);
  };
  const kept = new Set(fromBase);
  for (const [index, line] of lineOf.entries()) if (!kept.has(index)) add(line, index, index + 1);
  let [piece, at] = [-1, -1];
  for (const [index, place] of fromBase.entries()) {
    if (place < 0) continue;
    const line = lineOf[place] ?? -1;
    if (place === at + 1 && index > piece + 1 && lineOf[at] === line) add(line, place, place);
    [piece, at] = [index, place];
  }
  return parts;
}

/** Whether all of it stands there in a row, beside something that it stood beside in its line. */
function stands({ pieces, lineOf }: Text, { line, from, to }: Part, places: Places): boolean {
  const isBeside = (index: number) => {
    const [one = -1, next = -1] = index > 0 ? places.slice(index - 1, index + 1) : [];
    return one >= 0 && next === one + 1;
  };
  if (from === to) return isBeside(from);
  for (let index = from + 1; index < to; index += 1) if (!isBeside(index)) return false;
  const beside = [from, to].filter((index) => lineOf[index - 1] === line && lineOf[index] === line);
  if (beside.length > 0) return beside.some(isBeside);
  // A line of nothing but signs may be anybody's.
  return (places[from] ?? -1) >= 0 && (pieces[line] ?? []).some((piece) => /[\p{L}\p{N}]/u.test(piece));
}

const lettersIn = (words: Iterable<string>): number => [...words].reduce((sum, word) => sum + word.length, 0);

/** The lines that a text has, and lacks, beside what it was made of. */
function compareLines(content: Buffer, known: readonly Buffer[]) {
  const [present, former, latest] = [linesOfAll([content]), linesOfAll(known), linesOfAll(known.slice(0, 1))];
  const missingIn = (some: typeof present, others: typeof present) =>
    [...some].flatMap(([letters, line]) => (others.has(letters) ? [] : line));
  const fresh = missingIn(present, former);
  const wordsOf = new Map(fresh.map((line) => [line, wordsBrought([line], [])]));
  const gone = missingIn(latest, present);
  const goneLines = new Set(gone);
  const [brought, lost] = [wordsBrought(fresh, missingIn(former, present)), wordsBrought(gone, fresh)];
  const everKnown = wordsBrought([...former.values()], []);
  return {
    lacks: (line: string) => goneLines.has(line),
    /** The new lines into which others' line has gone, that stands there no more. */
    withWordsOf: (line: string, before: readonly string[]): readonly string[] => {
      const [all, own] = [wordsBrought([line], []), wordsBrought([line], before)];
      // The value that they had replaced is gone there too, or most of the line has come, with a word that was nowhere before.
      const isReplaced = [...wordsBrought(before, [line])].some((word) => lost.has(word));
      const come = [...own].filter((word) => brought.has(word));
      return come.length === 0
        ? []
        : fresh.filter((one) => {
            const taken = come.filter((word) => wordsOf.get(one)?.has(word));
            const isMost =
              lettersIn(taken) > lettersIn(all) / 2 && taken.some((word) => !everKnown.has(word));
            return isMost || (isReplaced && taken.length > 0);
          });
    },
  };
}
