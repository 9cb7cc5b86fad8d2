/*
 * What others have changed in a file by hand, followed by its words: a script that makes the file anew may set them otherwise, or
 * in another place.
 */

/** A line that somebody has written, or taken out. */
export interface ChangedLine {
  readonly text: string;
  /**
   * What stood there before: whoever adds a word to a line has written that word. Empty for a new line. Null where nobody knows
   * what the file held, and so whose line it is.
   */
  readonly former: string | null;
  readonly isTakenOut: boolean;
}

const HAN = String.raw`\p{sc=Han}\p{sc=Hira}\p{sc=Kana}`;
/** Where no space parts the words, each sign stands for itself, and so do ticks and currencies. */
const WORDS = new RegExp(
  String.raw`[${HAN}]|\d+(?:\.\d+)?|(?:(?![${HAN}\d])[\p{L}\p{M}\p{N}])+|[\p{Sc}\p{So}]`,
  "gu",
);
/** A word that so many lines have tells none of them apart. */
const MOST_ALIKE = 50;
const FIRST_LINES = 50;

/** Programs write the same number with more digits or less. */
const wordsIn = (text: string): string[] =>
  Array.from(text.matchAll(WORDS), ([word]) => (word.includes(".") ? String(Number(word)) : word));

/** Each with its own spaces, so that parts of it can be counted. */
const flat = (text: string): string =>
  wordsIn(text)
    .map((word) => ` ${word} `)
    .join("");

const countOf = (part: string, whole: string): number => whole.split(part).length - 1;

/** Those that the others lack, as often as they lack them. */
function without(lines: readonly string[], others: readonly string[]): string[] {
  const left = new Map<string, number>();
  for (const line of others) left.set(line, (left.get(line) ?? 0) + 1);
  return lines.filter((line) => {
    const count = left.get(line) ?? 0;
    left.set(line, count - 1);
    return count <= 0 && line.trim() !== "";
  });
}

/** Finds the line that has most words in common with another one, among those that are meant. Empty for none. */
function nearestIn(lines: readonly string[]): (text: string, isMeant?: (line: string) => boolean) => string {
  const places = new Map<string, number[]>();
  for (const [place, line] of lines.entries())
    for (const word of new Set(wordsIn(line))) {
      const known = places.get(word);
      if (known) known.push(place);
      else places.set(word, [place]);
    }
  return (text, isMeant = () => true) => {
    const shares = new Map<number, number>();
    for (const word of new Set(wordsIn(text))) {
      const found = places.get(word) ?? [];
      for (const place of found.length > MOST_ALIKE ? [] : found)
        shares.set(place, (shares.get(place) ?? 0) + 1);
    }
    let best = -1;
    for (const [place, share] of shares)
      if (share > (shares.get(best) ?? 0) && isMeant(lines[place] ?? "")) best = place;
    return lines[best] ?? "";
  };
}

/** Each of those that stand there `now` where nobody knows what stood there `before`. */
export function linesChanged(before: readonly string[] | null, now: readonly string[]): ChangedLine[] {
  if (!before) return now.flatMap((text) => (text.trim() ? { text, former: null, isTakenOut: false } : []));
  const [missing, fresh] = [without(before, now), without(now, before)];
  const [nearest, nextOf] = [nearestIn(missing), nearestIn(fresh)];
  const takenOut = missing.map((text) => ({ text, former: "", isTakenOut: true }));
  return [
    ...fresh.map((text) => ({ text, former: nearest(text), isTakenOut: false })),
    ...takenOut.filter((line) => !isHeldIn(nextOf(line.text), line)),
  ];
}

/**
 * Whether what somebody wrote in a line stands in another one, which has half of all its words too. Of many words some may have
 * been changed since.
 */
function isHeldIn(line: string, { text, former }: ChangedLine): boolean {
  const [all, earlier] = [wordsIn(text), wordsIn(former ?? "")];
  const known = new Set(earlier);
  const fresh = all.filter((word) => !known.has(word));
  // Beside a price may stand what was paid, which is the same number.
  const own = fresh.length > 0 ? fresh : without(all, earlier);
  const missing = without(all, wordsIn(line));
  const ownMissing = own.length - without(own, missing).length;
  return missing.length <= all.length / 2 && ownMissing <= (former === null ? 0 : own.length / 4);
}

/** Finds how the line of a change stands there by now: calls may have written other words of it anew. Empty where it has gone. */
function standingIn(
  lines: readonly string[],
  changes: readonly ChangedLine[],
): (change: ChangedLine) => string {
  const present = new Set(lines);
  const taken = new Set(changes.flatMap(({ text }) => (present.has(text) ? text : [])));
  let nearest: ReturnType<typeof nearestIn> | undefined;
  return (change) => {
    if (change.isTakenOut || present.has(change.text)) return change.text;
    nearest ??= nearestIn(lines);
    const isHeld = (line: string) => isHeldIn(line, change);
    // The same remark may stand beside several.
    const line =
      nearest(change.text, (one) => !taken.has(one) && isHeld(one)) || nearest(change.text, isHeld);
    taken.add(line);
    return line;
  };
}

/** The lines that a file had `before`, had no more, and has again `now`. */
export function linesBack(
  before: readonly string[],
  between: readonly string[],
  now: readonly string[],
): readonly string[] {
  const back = new Set(without(now, between));
  return without(before, between).filter((line) => back.has(line));
}

/** The changes that a file had before, and has no more, with their lines as they stood then. */
export function linesUndone(
  changes: readonly ChangedLine[],
  before: readonly string[],
  now: readonly string[],
): ChangedLine[] {
  const [wholeBefore = "", whole = ""] = [before, now].map((lines) => flat(lines.join("\n")));
  const [missing, nearest] = [new Set(without(before, now)), nearestIn(without(now, before))];
  const standing = standingIn(before, changes);
  return changes.flatMap((change) => {
    const text = standing(change);
    const part = flat(text);
    if (!part || !(change.isTakenOut || missing.has(text))) return [];
    const gained = countOf(part, whole) - countOf(part, wholeBefore);
    const isUndone = change.isTakenOut ? gained > 0 : gained < 0 && !isHeldIn(nearest(text), change);
    return isUndone ? { ...change, text } : [];
  });
}

/** Finds the last output that shows a file: most of its first lines, since programs print those first. -1 for none. */
export function finderIn(outputs: readonly string[]): (lines: readonly string[]) => number {
  let texts: readonly string[] | undefined;
  return (lines) => {
    // A number or a name by itself may be from anywhere.
    const first = lines
      .slice(0, FIRST_LINES)
      .filter((line) => wordsIn(line).length > 1)
      .map(flat);
    if (first.length === 0) return -1;
    texts ??= outputs.map(flat);
    return texts.findLastIndex(
      (text) => first.filter((line) => text.includes(line)).length > first.length / 2,
    );
  };
}

/** Those that a call has not shown. That a line is missing, only most of the file shows, which holds `present` now. */
export function linesUnread(
  changes: readonly ChangedLine[],
  present: readonly string[],
  output: string,
): readonly ChangedLine[] {
  // As a record has its ends of lines.
  const shown = output.replace(/\\[nrt]/g, "\n");
  const [whole, nearest] = [flat(shown), nearestIn(shown.split("\n"))];
  const isShown = (text: string) => whole.includes(flat(text));
  const isMostShown =
    changes.some(({ isTakenOut }) => isTakenOut) && present.filter(isShown).length > present.length / 2;
  return changes.filter((line) =>
    line.isTakenOut ? !isMostShown : !isShown(line.text) && !isHeldIn(nearest(line.text), line),
  );
}
