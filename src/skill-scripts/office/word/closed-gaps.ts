/* Numbers that a change has left out of a row, so that nobody counts on from a gap. */
import type { Element } from "@xmldom/xmldom";
import type { ClauseNumber } from "../../../shared/word-numbering/index.ts";
import { numbersOf } from "./numbered-things.ts";
import type { TypedClause } from "./typed-clauses.ts";

/** In the order of the text. */
type Row<One> = ReadonlyMap<One, number>;

const missingBetween = <One>(row: Row<One>, from: number, to: number): number[] => {
  const there = new Set(row.values());
  const all = Array.from({ length: Math.max(0, to - from - 1) }, (_, index) => from + index + 1);
  return all.filter((count) => !there.has(count));
};

/**
 * The numbers that are missing since the change. Between two that stood there before, a text may lack some on purpose, which
 * others have by now.
 */
export function gapsSince<One>(before: Row<One>, now: Row<One>): number[] {
  const start = Math.min(...before.values(), ...now.values()) - 1;
  const gaps: number[] = [];
  let last: One | undefined;
  const [end] = [...now.keys()].slice(-1);
  for (const [one, count] of now) {
    if (!before.has(one) && one !== end) continue;
    const countIn = (row: Row<One>, of: One | undefined) => (of && row.get(of)) ?? start;
    const missing = missingBetween(now, countIn(now, last), count);
    const known = missingBetween(before, countIn(before, last), countIn(before, one));
    if (missing.length > known.length) gaps.push(...missing);
    last = one;
  }
  return gaps;
}

/** Those of one article that are numbered in the same way. */
function rowsIn(clauses: ReadonlyMap<Element, TypedClause>, all: ReadonlyMap<Element, number>) {
  const rows = new Map<string, [Element, TypedClause][]>();
  for (const [one, clause] of clauses) {
    const name = `${clause.article && all.get(clause.article)} ${clause.row}`;
    const row = rows.get(name) ?? [];
    rows.set(name, row);
    row.push([one, clause]);
  }
  return rows;
}

/** Whether one of the lines begins with it. "6.5 t" has another number. */
const isBegunWith = (label: string, lines: readonly string[]) =>
  lines.some((line) => line.startsWith(label) && /^\p{P}(?!\p{N})/u.test(line.slice(label.length)));

/**
 * The clauses as they are `counted` on, with those behind a new gap moved up: who takes one out and puts another in further down
 * may have given that, and all behind it, numbers that are too high. Among the `texts`, a line that is not known as a clause may have
 * the missing number, as "7．（12分）" does.
 */
export function withoutNewGaps(
  before: ReadonlyMap<Element, TypedClause>,
  now: ReadonlyMap<Element, TypedClause>,
  counted: ReadonlyMap<Element, ClauseNumber>,
  texts: ReadonlyMap<Element, { readonly shown: string }>,
): Map<Element, ClauseNumber> {
  const labels = new Map(counted);
  const others = [...texts].flatMap(([one, { shown }]) => (now.has(one) ? [] : shown.trim()));
  const countOf = (one: Element) => Number(numbersOf(counted.get(one)?.label ?? "").at(-1));
  const all = new Map([...before.keys(), ...now.keys()].map((one, place) => [one, place]));
  const rowsBefore = rowsIn(before, all);
  for (const [name, row] of rowsIn(now, all)) {
    const old = rowsBefore.get(name);
    const counts = row.map(([one]) => countOf(one));
    // Where the number before a gap is there twice, the second of these has been forgotten.
    const isTwice = (count: number) => counts.indexOf(count) !== counts.lastIndexOf(count);
    const gaps = old
      ? gapsSince(
          new Map(old.map(([one, { number }]) => [one, number])),
          new Map(row.map(([one]) => [one, countOf(one)])),
        ).filter((gap) => !isTwice(gap - 1) && !row.some(([, { as }]) => isBegunWith(as(gap), others)))
      : [];
    for (const [paragraph, clause] of gaps.length ? row : []) {
      const count = countOf(paragraph);
      const label = clause.as(count - gaps.filter((gap) => gap < count).length);
      labels.set(paragraph, { ...clause, label, path: [...clause.path.slice(0, -1), label] });
    }
  }
  return labels;
}
