import path from "node:path";
import type { FileChange } from "../../shared/records/index.ts";
import { decodeText, isPlainText } from "../base/index.ts";
import { lastChangeOf } from "./changing-call.ts";
import type { FileContent } from "./file-content.ts";
import { MOMENT_MS } from "./versions/index.ts";

/** What was done to a file, so that it can be held against what was done to others. */
export interface MarkedChange {
  readonly location: string;
  readonly changedAt: number;
  /** The words that have come and gone. For what has none, its folder and kind. */
  readonly marks: readonly string[];
  readonly hasWords: boolean;
  readonly isNew: boolean;
}

/** Chinese has no spaces between its words. */
const WORD = /\p{Ideographic}|(?:(?!\p{Ideographic})[\p{L}\p{M}\p{N}_])+|\S/gu;
/** Enough to tell, and a thousand files may have been written anew. */
const MOST_WORDS = 50;

/** Without both contents only the kind of the file counts. */
export function markChange(
  location: string,
  before: FileContent | undefined,
  after: FileContent | undefined,
): MarkedChange {
  const texts = before && after ? [before, after].map(decodeText) : [];
  const words = texts.every(isPlainText) ? changedWords(texts).slice(0, MOST_WORDS) : [];
  const isNew = before === null;
  const kind = `${isNew ? "new" : "changed"} ${path.dirname(location)}/*${path.extname(location)}`;
  const hasWords = words.length > 0;
  return { location, changedAt: lastChangeOf(location), marks: hasWords ? words : [kind], hasWords, isNew };
}

function changedWords([before = "", after = ""]: readonly string[]): string[] {
  const lines = [...countChanges(before.split("\n"), after.split("\n"))];
  const wordsOf = (isMeant: (count: number) => boolean) =>
    lines.flatMap(([line, count]) => (isMeant(count) ? (line.match(WORD) ?? []) : []));
  const words = countChanges(
    wordsOf((count) => count < 0),
    wordsOf((count) => count > 0),
  );
  return [...words].map(([word, count]) => `${count > 0 ? "+" : "-"}${word}`);
}

/** How many more there are of each than before, where that differs. */
function countChanges(before: readonly string[], after: readonly string[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const item of after) counts.set(item, (counts.get(item) ?? 0) + 1);
  for (const item of before) counts.set(item, (counts.get(item) ?? 0) - 1);
  return new Map([...counts].filter(([, count]) => count !== 0));
}

/** An editor saves all that is open in it. */
const MOST_SAVED_BY_HAND = 5;

/**
 * What these files may hold of the user's, who could have saved them while a program worked on the others. A program does the same
 * to all of them, or goes through many. Whoever saves a few leaves something in each that none of the others got in that moment.
 * New files of one kind in one folder are one piece of work, however long each takes.
 */
export function findUsersParts(
  changes: readonly MarkedChange[],
): ReadonlyMap<string, FileChange["userWork"]> {
  const byMark = new Map<string, MarkedChange[]>();
  for (const change of changes)
    for (const mark of change.marks) {
      const marked = byMark.get(mark);
      if (marked) marked.push(change);
      else byMark.set(mark, [change]);
    }
  const isNear = (one: MarkedChange, other: MarkedChange) =>
    Math.abs(one.changedAt - other.changedAt) < MOMENT_MS;
  const isLikeOthers = (one: MarkedChange, mark: string) => {
    const marked = byMark.get(mark) ?? [];
    if (!one.hasWords && marked.length > (one.isNew ? 1 : MOST_SAVED_BY_HAND)) return true;
    return marked.some((other) => other !== one && isNear(one, other));
  };
  const unlike = new Set(changes.filter((one) => !one.marks.every((mark) => isLikeOthers(one, mark))));
  const partIn = (one: MarkedChange) => {
    if (!unlike.has(one)) return one.hasWords ? undefined : "perhaps";
    const savedAtOnce = [...unlike].filter((other) => isNear(one, other));
    return savedAtOnce.length > MOST_SAVED_BY_HAND ? "perhaps" : "unclear";
  };
  return new Map(changes.map((one) => [one.location, partIn(one)]));
}
