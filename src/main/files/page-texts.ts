/*
 * What office programs print, and old ones have saved, takes a program of its own to read. Much of it is looked at more than once, so
 * each file is read once.
 */
import { setTimeout as pause } from "node:timers/promises";
import { type FoundFile, identityIn } from "./private-contents.ts";

/** Answers with the text of each file in turn. It is empty where none could be read. */
export type PageReader = (places: readonly string[]) => AsyncGenerator<string, void>;
let readPages: PageReader = async function* () {
  yield "";
};
let waitsForPages = 0;
const texts = new Map<string, { readonly text: Promise<string>; readonly begunAt: number }>();
const MOST_KEPT = 200;

/** A turn waits for `milliseconds`. */
export function readPagesWith(reader: PageReader, milliseconds: number): void {
  readPages = reader;
  waitsForPages = milliseconds;
  texts.clear();
}

export const isPages = (place: string): boolean => /\.(?:pdf|xls|doc|ppt)$/i.test(place);

/** A larger one is mostly a scan, which takes a minute to read. */
const MOST_PRINTED_BYTES = 2 ** 19;
export const areQuick = ({ place, stats }: FoundFile): boolean =>
  isPages(place) && (stats.size < MOST_PRINTED_BYTES || !/\.pdf$/i.test(place));

/** Also after it was moved. */
const keyOf = ({ stats }: FoundFile): string => `${stats.size}:${stats.mtimeMs}:${identityIn(stats)}`;

/** Whether somebody has had it read, or does so now. */
export const isBegun = (file: FoundFile): boolean => texts.has(keyOf(file));

/** Of these the program has said nothing before it ended, since one can't be read or the application was closed. */
const unanswered = new Set<string>();
export const isAnswered = (file: FoundFile): boolean => !unanswered.has(keyOf(file));

/** In the order of the files. */
export function textsOfPages(files: readonly FoundFile[]): Promise<string>[] {
  const unread = files.filter((file) => !texts.has(keyOf(file)));
  const reading = readPages(unread.map(({ place }) => place));
  let hasEnded = false;
  const end = (key: string): string => {
    unanswered.add(key);
    // Where one has ended the program, the others are read when somebody asks again.
    if (hasEnded) texts.delete(key);
    hasEnded = true;
    return "";
  };
  for (const key of unread.map(keyOf)) {
    unanswered.delete(key);
    const next = reading.next().then(
      ({ value, done }) => (done ? end(key) : value || ""),
      () => end(key),
    );
    texts.set(key, { text: next, begunAt: Date.now() });
  }
  void reading.return();
  const found = files.map((file) => texts.get(keyOf(file))?.text ?? Promise.resolve(""));
  for (const key of [...texts.keys()].slice(0, -MOST_KEPT)) texts.delete(key);
  return found;
}

/** Or until a part of that has passed. */
export const untilLate = (part = 1): Promise<void> => pause(waitsForPages * part, undefined, { ref: false });

/** The same since its reading began: nobody waits for a long scan twice. */
export function untilLateFor(file: FoundFile): Promise<void> {
  const { begunAt = Date.now() } = texts.get(keyOf(file)) ?? {};
  return pause(Math.max(0, begunAt + waitsForPages - Date.now()), undefined, { ref: false });
}
