import type { Span } from "../../shared/engine-plugins/index.ts";

/** The texts of its cells, by their places in it. */
type Line = ReadonlyMap<number, string>;
/** The rows of a sheet, or its columns, by their numbers. */
export type Lines = ReadonlyMap<number, Line>;

/** Lines that stand `by` further down, or to the right, than they did. */
export interface Run {
  from: number;
  to: number;
  readonly by: number;
}

/**
 * Where the lines of a sheet stand now, as far as what they hold tells. Those that nothing tells apart, or that were
 * written anew, went with the lines around them.
 */
export function runsBetween(was: Lines, is: Lines): Run[] {
  const [marksBefore, marksNow] = [ownMarks(was), ownMarks(is)];
  const runs: Run[] = [];
  for (const line of inOrder(was)) {
    const marks = marksOf(was.get(line)).filter((mark) => marksBefore.get(mark) === line);
    const place = placeNow(line, was, is, new Set(marks.flatMap((mark) => marksNow.get(mark) || [])));
    if (!place) continue;
    const last = runs.at(-1);
    if (last?.by === place - line) last.to = line;
    else runs.push({ from: line, to: line, by: place - line });
  }
  for (const [index, run] of runs.entries()) {
    const isLike = (line: number) =>
      was.has(line) && wholeOf(was.get(line)) === wholeOf(is.get(line + run.by));
    while (run.from - 1 > (runs[index - 1]?.to ?? 0) && isLike(run.from - 1)) run.from -= 1;
    while (run.to + 1 < (runs[index + 1]?.from ?? Number.POSITIVE_INFINITY) && isLike(run.to + 1))
      run.to += 1;
  }
  return runs;
}

/** Undefined when a single text has moved, and most of the line has not. */
function placeNow(line: number, was: Lines, is: Lines, candidates: ReadonlySet<number>): number | undefined {
  const texts = new Set(was.get(line)?.values());
  const inCommon = (place: number) =>
    [...new Set(is.get(place)?.values())].filter((text) => texts.has(text)).length;
  const [best] = [...candidates].sort(
    (one, other) => inCommon(other) - inCommon(one) || Math.abs(one - line) - Math.abs(other - line),
  );
  const hasStayed = best !== undefined && !candidates.has(line) && inCommon(line) >= inCommon(best);
  return hasStayed ? undefined : best;
}

/** By which a line can be found again. Single numbers are too much alike, and those that count the lines stay where they are. */
const marksOf = (line: Line | undefined): string[] => {
  const words = [...(line?.values() ?? [])].filter((text) => Number.isNaN(Number(text)));
  return line ? [...new Set([...words, wholeOf(line)])] : [];
};

/** However far it has moved across. */
const wholeOf = (line: Line | undefined): string => [...(line?.values() ?? [])].join("\n");

/** The line of each mark, and 0 for one that several have. */
function ownMarks(lines: Lines): ReadonlyMap<string, number> {
  const found = new Map<string, number>();
  for (const [number, line] of lines)
    for (const mark of marksOf(line)) found.set(mark, found.has(mark) ? 0 : number);
  return found;
}

const inOrder = (lines: Lines): number[] => [...lines.keys()].sort((one, other) => one - other);

/** The lines, as they are numbered now, in which something else stands. Empty where none has moved. */
export function placesChanged(runs: readonly Run[], last: number): Span[] {
  if (runs.every(({ by }) => by === 0)) return [];
  const changed: Span[] = [];
  let next = 1;
  for (const { from, to, by } of runs) {
    if (by !== 0) continue;
    if (next < from) changed.push([next, from - 1]);
    next = to + 1;
  }
  return [...changed, [next, last]];
}
