import { budgetError } from "./budget.ts";

/**
 * An Aho-Corasick automaton over code points, in flat tables of 24 bytes a state. States are numbered breadth first
 * from the root, 0, so the children of a state are neighbours, sorted by code point: a transition is a binary search,
 * which no choice of keys can slow down.
 */
export interface KeyAutomaton {
  readonly stateCount: number;
  /** The code point that leads to each state. */
  readonly label: Int32Array;
  /** The children of a state run from its own first child to that of the next state. */
  readonly firstChild: Int32Array;
  readonly failure: Int32Array;
  /** The nearest state on the failure path at which a pattern ends, or 0. */
  readonly outputLink: Int32Array;
  /** The patterns that end at a state stand in `patternIds`, from its `outputStart` to its `outputEnd`. */
  readonly outputStart: Int32Array;
  readonly outputEnd: Int32Array;
  readonly patternIds: Int32Array;
}
type Tables = Omit<KeyAutomaton, "stateCount">;

const ENDED = -1;
/** A code point and a pattern's id are sorted as one number, which stays below 2^53. */
const ID_RANGE = 2 ** 31;

const at = (table: Int32Array, index: number): number => table[index] ?? 0;

/** A pattern's id is its position. No pattern is empty. */
export function buildAutomaton(patterns: readonly string[], maxStates: number): KeyAutomaton {
  const totalLength = patterns.reduce((sum, { length }) => sum + length, 0);
  const table = () => new Int32Array(Math.min(totalLength, Math.max(maxStates, 0)) + 2);
  const tables: Tables = {
    label: table(),
    firstChild: table(),
    failure: table(),
    outputLink: table(),
    outputStart: table(),
    outputEnd: table(),
    patternIds: Int32Array.from(patterns.keys()),
  };
  const { label, firstChild, outputStart, outputEnd, patternIds } = tables;
  const nextPoint = new Int32Array(patterns.length);
  const offsets = new Int32Array(patterns.length);

  function advance(id: number): void {
    const point = patterns[id]?.codePointAt(at(offsets, id)) ?? ENDED;
    nextPoint[id] = point;
    offsets[id] = at(offsets, id) + (point > 0xffff ? 2 : 1);
  }

  // Until a state has had its turn, its output range holds every pattern that passes through it.
  outputEnd[0] = patterns.length;
  let stateCount = 1;
  for (let state = 0; state < stateCount; state += 1) {
    const start = at(outputStart, state);
    const end = at(outputEnd, state);
    for (let place = start; place < end; place += 1) advance(at(patternIds, place));
    sortByNextPoint(patternIds, start, end, nextPoint);
    firstChild[state] = stateCount;
    outputEnd[state] = start;
    for (let place = start, previous = ENDED; place < end; place += 1) {
      const point = at(nextPoint, at(patternIds, place));
      if (point !== previous) {
        if (stateCount > maxStates) {
          throw budgetError("index", { limit: "maxAutomatonStates", maximum: maxStates, actual: stateCount });
        }
        label[stateCount] = point;
        outputStart[stateCount] = place;
        stateCount += 1;
        previous = point;
      }
      outputEnd[point === ENDED ? state : stateCount - 1] = place + 1;
    }
  }
  firstChild[stateCount] = stateCount;
  linkFailures(tables, stateCount);
  return { ...tables, stateCount };
}

/** Patterns that have ended come first, and equal code points keep their patterns in the order of their ids. */
function sortByNextPoint(ids: Int32Array, start: number, end: number, nextPoint: Int32Array): void {
  let place = start + 1;
  while (place < end && at(nextPoint, at(ids, place - 1)) <= at(nextPoint, at(ids, place))) place += 1;
  if (place >= end) return;
  const ranks = new Float64Array(ids.subarray(start, end)).map(
    (id) => (at(nextPoint, id) - ENDED) * ID_RANGE + id,
  );
  ids.set(
    ranks.sort().map((rank) => rank % ID_RANGE),
    start,
  );
}

function linkFailures(tables: Tables, stateCount: number): void {
  const { label, firstChild, failure, outputLink, outputStart, outputEnd } = tables;
  for (let state = 1; state < stateCount; state += 1) {
    for (let child = at(firstChild, state); child < at(firstChild, state + 1); child += 1) {
      const fallback = step(tables, at(failure, state), at(label, child));
      failure[child] = fallback;
      outputLink[child] =
        at(outputEnd, fallback) > at(outputStart, fallback) ? fallback : at(outputLink, fallback);
    }
  }
}

function step({ label, firstChild, failure }: Tables, from: number, point: number): number {
  for (let state = from; ; state = at(failure, state)) {
    let low = at(firstChild, state);
    let high = at(firstChild, state + 1);
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (at(label, middle) === point) return middle;
      if (at(label, middle) < point) low = middle + 1;
      else high = middle;
    }
    if (state === 0) return 0;
  }
}

/** Reports by end position; at one position the longer pattern first, and equal patterns by id. */
export function scanAutomaton(
  automaton: KeyAutomaton,
  points: Int32Array,
  report: (patternId: number, end: number) => void,
): void {
  const { outputLink, outputStart, outputEnd, patternIds } = automaton;
  let state = 0;
  for (let position = 0; position < points.length; position += 1) {
    state = step(automaton, state, at(points, position));
    for (let holder = state; holder !== 0; holder = at(outputLink, holder)) {
      for (let place = at(outputStart, holder); place < at(outputEnd, holder); place += 1) {
        report(at(patternIds, place), position + 1);
      }
    }
  }
}
