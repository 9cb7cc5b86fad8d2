import path from "node:path";
import type { FileChange } from "../../shared/records/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import { decodeText, isInsideFolder, isPlainText } from "../base/index.ts";
import { type ChangingCall, lastChangeOf, namesFolderOf, readCommand } from "./changing-call.ts";
import type { FileContent } from "./file-content.ts";
import { MOMENT_MS } from "./versions/index.ts";

/** What was done to a file, so that it can be held against what was done to others. */
export interface MarkedChange {
  readonly location: string;
  readonly changedAt: number;
  /** The words that have come and gone. A new file has none, nor has what is no text. */
  readonly marks: readonly string[];
  /** The call that ran then speaks of it, and of its place. */
  readonly isTold: boolean;
}

/** What a call was given, with the scripts that it runs. */
interface Order {
  readonly input: readonly unknown[];
  readonly folder: string;
  readonly words: ReadonlySet<string>;
}

/** Chinese has no spaces between its words. */
const WORD = /\p{Ideographic}|(?:(?!\p{Ideographic})[\p{L}\p{M}\p{N}_])+|\S/gu;
/** Enough to tell, and a thousand files may have been written anew. */
const MOST_WORDS = 50;

const orders = new WeakMap<object, Order>();

function orderOf(call: ChangingCall, folder: string): Order {
  const known = orders.get(call);
  if (known) return known;
  const input = [call.input, ...readCommand(fieldsOf(call.input), folder).input];
  const texts: string[] = [];
  JSON.stringify(input, (_, value) => {
    if (typeof value === "string") texts.push(value);
    return value;
  });
  // In a pattern, the letter of `\b` is no part of the word behind it.
  const words = texts.flatMap((text) => text.replaceAll(/\\\w/g, " ").match(WORD) ?? []);
  const order = { input, folder, words: new Set(words) };
  orders.set(call, order);
  return order;
}

/**
 * Whether it speaks of all that has come and gone in a file, and of a folder around it. Every command works in the workspace
 * itself: of what lies there, it has to speak of that kind, as in `*.csv`.
 */
function tellsOf(order: Order, location: string, marks: readonly string[]): boolean {
  const namesFolderAround = (place: string): boolean =>
    isInsideFolder(order.folder, path.dirname(place)) &&
    (namesFolderOf(order, place) || namesFolderAround(path.dirname(place)));
  const isPlaceTold =
    path.dirname(location) === order.folder
      ? order.words.has(path.extname(location).slice(1))
      : namesFolderAround(location);
  return isPlaceTold && marks.every((mark) => order.words.has(mark.slice(1)));
}

/** Whether a call speaks of the folder of a file that has only changed its place. */
export const tellsOfPlace = (call: ChangingCall, folder: string, location: string): boolean =>
  tellsOf(orderOf(call, folder), location, []);

export function markChange(
  location: string,
  before: FileContent | undefined,
  after: FileContent | undefined,
  { call, folder }: { readonly call: ChangingCall; readonly folder: string },
): MarkedChange {
  const texts = before && after ? [before, after].map(decodeText) : [];
  const words = texts.every(isPlainText) ? changedWords(texts) : [];
  const isTold = words.length > 0 && tellsOf(orderOf(call, folder), location, words);
  return { location, changedAt: lastChangeOf(location), marks: words.slice(0, MOST_WORDS), isTold };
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
 * to all of them, or goes through many. Whoever saves a few texts leaves something in each that none of the others got in that
 * moment. A change of which the command speaks is the command's, though the user may have made the same one there. What has no
 * words to tell that, such as a letter in Word, is the program's too: it made what it was run for, and mostly names none of it.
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
  const isLikeOthers = (one: MarkedChange, mark: string) =>
    byMark.get(mark)?.some((other) => other !== one && isNear(one, other)) ?? false;
  const hasWords = ({ marks }: MarkedChange) => marks.length > 0;
  const unlike = new Set(
    changes.filter((one) => !(hasWords(one) && one.marks.every((mark) => isLikeOthers(one, mark)))),
  );
  const partIn = (one: MarkedChange) => {
    if (!unlike.has(one)) return undefined;
    if (one.isTold || !hasWords(one)) return "perhaps";
    const savedAtOnce = [...unlike].filter((other) => isNear(one, other));
    return savedAtOnce.length > MOST_SAVED_BY_HAND ? "perhaps" : "unclear";
  };
  return new Map(changes.map((one) => [one.location, partIn(one)]));
}
