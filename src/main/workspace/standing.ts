import { decodeText } from "../base/index.ts";
import type { FileDiffEntry } from "./file-change.ts";
import { digestOf, type FileContent } from "./file-content.ts";
import { textAfter } from "./line-diff.ts";
import { type Replacement, replacementsIn } from "./merge.ts";
import type { Standing } from "./versions/index.ts";

type Done = Pick<FileDiffEntry, "diff" | "digest" | "movedFrom">;

/** Whether the change can be found in a commit line by line. An empty file has none, and line ends alone are none. */
export function hasLines({ diff }: Pick<Done, "diff">): boolean {
  const { before, after } = textsOf(diff);
  return textAfter(diff) !== null && before.join("\n") !== after.join("\n");
}

/**
 * How a change stands in git: its own lines count, whatever else somebody has in the file. `committed` is what the last
 * commit has there; undefined for something else than the file, which was not read. One that `wasSettled` is open again only
 * where its own work is back, as from a stash: others go on with what was committed.
 */
export function standingOf(
  change: Done,
  present: FileContent,
  committed: FileContent | undefined,
  wasSettled = false,
): Standing {
  if (!hasLines(change) || committed === undefined) {
    // Git may keep a text with other line ends than the disk has, unless these are all that has changed.
    const isSame = present === committed || (committed && change.diff.length === 0);
    if (isSame) return digestOf(present) === change.digest ? "committed" : "away";
    // It has gone from there by that commit, whatever stands in its place again.
    if (change.digest === null && committed === null) return "committed";
    // The move is there, and the user has gone on with the file.
    if (change.movedFrom && committed !== null) return "committed";
    const isOther = textAfter(change.diff) !== null && digestOf(present) !== change.digest;
    return wasSettled && isOther ? "away" : "open";
  }
  const { before, made } = readLines(change);
  const there = replacementsIn(before, linesOf(committed));
  const here = replacementsIn(before, linesOf(present));
  if (!made || !there || !here) return "open";
  const isIn = (one: Replacement) => there.some((other) => holds(other, one));
  const isBack = (one: Replacement) => !wasSettled || here.some((other) => holds(other, one));
  const isOpen = (one: Replacement) =>
    !isIn(one) && isBack(one) && isLeft(one, near(one, here), near(one, there));
  const isPartly = made.some(isIn);
  const known = new Set(linesOf(committed));
  // Once the rest is committed, what it has done to lines that others have added, and not committed, belongs to these.
  const isOthers = ({ from, to }: Replacement) =>
    isPartly &&
    from < to &&
    before.slice(from, to).every((line) => line.trim() && !known.has(line)) &&
    there.some((one) => one.from <= from && one.to >= to && one.lines.length < one.to - one.from);
  if (made.some((one) => isOpen(one) && !isOthers(one))) return "open";
  return isPartly ? "committed" : "away";
}

/** Whether the last commit has anything of the change. */
export function isPartlyIn(change: Done, committed: FileContent): boolean {
  const { before, made } = readLines(change);
  const there = replacementsIn(before, linesOf(committed)) ?? [];
  return made?.some((one) => there.some((other) => holds(other, one))) ?? false;
}

function readLines({ diff }: Done) {
  const { before, after } = textsOf(diff);
  return { before, made: replacementsIn(before, after) };
}

function textsOf(diff: Done["diff"]) {
  const without = (left: "add" | "del") =>
    diff.flatMap(({ type, content }) => (type === left ? [] : withoutEnd(content)));
  return { before: without("add"), after: without("del") };
}

const withoutEnd = (line: string): string => line.replace(/\r$/, "");

/** Git may keep a text with other line ends than the disk has. */
const linesOf = (content: FileContent): string[] => (content ? decodeText(content).split(/\r?\n/) : []);

/** What somebody has put there besides stands around it. */
function holds(other: Replacement, { from, to, lines }: Replacement): boolean {
  let found = 0;
  for (const line of other.lines) if (line === lines[found]) found += 1;
  return other.from <= from && other.to >= to && found === lines.length;
}

const near = ({ from, to }: Replacement, others: readonly Replacement[]): Replacement[] =>
  others.filter((other) => other.from <= to && other.to >= from);

/**
 * Whether the file has anything here that the last commit lacks. Where that has a part of the change, somebody has gone on with
 * it since, and only the change's own lines tell: what others write beside them is not its work.
 */
function isLeft(one: Replacement, here: readonly Replacement[], there: readonly Replacement[]): boolean {
  const added = (some: readonly Replacement[]) => new Set(some.flatMap(({ lines }) => lines));
  const [present, committed] = [added(here), added(there)];
  if (!one.lines.some((line) => line.trim() && committed.has(line)))
    return JSON.stringify(here) !== JSON.stringify(there);
  const lacks = (some: readonly Replacement[], at: number) =>
    some.some(({ from, to }) => from <= at && at < to);
  return (
    one.lines.some((line) => present.has(line) && !committed.has(line)) ||
    Array.from({ length: one.to - one.from }, (_, index) => one.from + index).some(
      (at) => lacks(here, at) && !lacks(there, at),
    )
  );
}
