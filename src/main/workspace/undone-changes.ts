import { type Change, isEditedMove, requestOf } from "./file-change.ts";
import type { FileContent } from "./file-content.ts";
import { hasLines, isPartlyIn } from "./standing.ts";

/** The changes that are up for review, by the place of their file, the oldest first. */
type OpenChanges = ReadonlyMap<string, readonly Change[]>;

/** Where a change's file stands, and for a moved one also its other place. */
export const placesOf = ({ location, entry }: Change): string[] =>
  [location, entry.movedFrom, entry.movedTo].flatMap((place) => place ?? []);

export function byPlace(changes: readonly Change[]): OpenChanges {
  const places = new Map<string, Change[]>();
  for (const change of changes) {
    const here = places.get(change.location);
    if (here) here.push(change);
    else places.set(change.location, [change]);
  }
  return places;
}

/**
 * The changes that the recent ones have undone, and they with them: nothing of these is left that the user could judge. Not
 * where somebody has written to a file in between, whose work would be gone too.
 */
export function findUndone(recent: readonly Change[], open: OpenChanges): ReadonlySet<Change> {
  const undone = new Set<Change>();
  for (const change of recent)
    if (!undone.has(change)) {
      const moves = movesBack(change, open);
      for (const one of moves.length > 0 ? moves : changesToNothing(change, open)) undone.add(one);
    }
  return undone;
}

/** Those that have moved a file away and back. What was written to it meanwhile has come along. */
function movesBack(change: Change, open: OpenChanges): readonly Change[] {
  const moves: Change[] = [];
  let last: Change | undefined = change;
  while (last?.entry.movedFrom && !isEditedMove(last)) {
    const { movedFrom, turnId }: Change["entry"] = last.entry;
    const there: readonly Change[] = open.get(movedFrom) ?? [];
    const index = there.findIndex(({ entry }) => entry.turnId === turnId);
    const origin = there[index];
    if (!origin) return [];
    moves.push(last, origin);
    if (movedFrom === change.location) return moves;
    last = there[index - 1];
  }
  return [];
}

/** All changes of the file, and of those that moves have mixed up with it, when each place is again as it was. */
function changesToNothing({ location }: Change, open: OpenChanges): ReadonlySet<Change> {
  const changes = new Set<Change>();
  const places = new Set([location]);
  for (const place of places) {
    const here = open.get(place) ?? [];
    if (!isAsBefore(here, open)) return new Set();
    for (const change of here) {
      changes.add(change);
      for (const other of placesOf(change)) places.add(other);
    }
  }
  return changes;
}

/** Whether the changes of one file have come to nothing, and nobody has written there in between. */
export function isAsBefore(changes: readonly Change[], open: OpenChanges = new Map()): boolean {
  const isUnbroken = changes.every(
    ({ originalDigest }, index) => index === 0 || changes[index - 1]?.entry.digest === originalDigest,
  );
  const first = changes[0] && foundBy(changes[0], open);
  return isUnbroken && first !== undefined && first === changes.at(-1)?.entry.digest;
}

/** What stood in the place of a change before it. Of a file that was renamed and written to, the change of its new place tells. */
function foundBy(change: Change, open: OpenChanges): string | null | undefined {
  if (isEditedMove(change)) return null;
  const { turnId, movedTo = "" } = change.entry;
  const renamed = open.get(movedTo)?.find((other) => other.entry.turnId === turnId && isEditedMove(other));
  return renamed ? renamed.originalDigest : change.originalDigest;
}

/** Whether a change has only taken back the lines of the one before it, also where somebody has written among them. */
export function takesBack({ entry }: Change, before: Change, present: FileContent): boolean {
  const linesOf = ({ diff }: Change["entry"], type: string) =>
    diff.flatMap((line) => (line.type === type ? [line.content ?? ""] : []));
  const [added, removed] = [linesOf(before.entry, "add"), linesOf(before.entry, "del")];
  const isOpposite =
    JSON.stringify([added, removed]) === JSON.stringify([linesOf(entry, "del"), linesOf(entry, "add")]);
  // Of a line that was moved twice, nobody knows where it belongs.
  const isMove = removed.some((line) => added.includes(line));
  return isOpposite && !isMove && hasLines(before.entry) && !isPartlyIn(before.entry, present);
}

/**
 * Whether the task of the latest change has gone on in one of the files that are `left` with earlier work that it has undone in
 * others: a reject of that task would leave the earlier work standing there alone, as a question in the test without its answer.
 */
export function goesOnWith(latest: Change, undone: Iterable<Change>, left: OpenChanges): boolean {
  const task = requestOf(latest);
  const earlier = new Set([...undone].map(requestOf));
  earlier.delete(task);
  return [...left.values()].some((here) => {
    const last = here.at(-1);
    return last && requestOf(last) === task && here.some((change) => earlier.has(requestOf(change)));
  });
}

/**
 * The moves of files that later turns have moved on to where git has them. That is over: what gets a name again that a file had on
 * its way is not that file.
 */
export function findMovedOn(places: OpenChanges): ReadonlySet<Change> {
  const over = new Set<Change>();
  const isThere = (change: Change) =>
    over.has(change) || (change.isSettled && change.lastLook?.standing === "committed");
  const inPlace = ({ entry }: Change, place = "") =>
    places.get(place)?.find((other) => other.entry.turnId === entry.turnId);
  const end = (change: Change) => {
    const here = places.get(change.location) ?? [];
    const next = here[here.indexOf(change) + 1];
    const target = next?.entry.movedTo ? inPlace(next, next.entry.movedTo) : undefined;
    const origin = inPlace(change, change.entry.movedFrom);
    if (over.has(change) || !origin || !target || !isThere(target)) return;
    over.add(change).add(origin);
    for (const earlier of places.get(origin.location) ?? []) end(earlier);
  };
  for (const change of [...places.values()].flat()) end(change);
  return over;
}

/** Whether a change began with what the one before it had left. */
export const isNext = ({ originalDigest }: Change, before: Change | undefined): boolean =>
  before !== undefined && originalDigest !== undefined && before.entry.digest === originalDigest;

/**
 * With the other places of moved files, also where a later turn has moved them on, and with what is only away because one of these
 * changes has moved it or written over it: that would be there again without them.
 */
export function withLinked(changes: readonly Change[], places: OpenChanges): ReadonlySet<Change> {
  const isAway = ({ lastLook }: Change) => lastLook?.standing === "away";
  const linked = new Set(changes);
  for (const change of linked) {
    const { location, entry } = change;
    const here = places.get(location) ?? [];
    const [before, next] = [here[here.indexOf(change) - 1], here[here.indexOf(change) + 1]];
    if (next?.entry.movedTo) linked.add(next);
    if (before && isAway(before) && isNext(change, before)) linked.add(before);
    for (const other of placesOf(change).flatMap((place) => places.get(place) ?? []))
      if (other.location !== location && (other.entry.turnId === entry.turnId || isAway(other)))
        linked.add(other);
  }
  return linked;
}
