/** What changes as one: a Chinese character, a figure, a word. */
const UNIT = /\d+(?:[.,]\d+)*[%‰]?|\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}])+|./gsu;

/** Fewer that both texts have in common stay so by chance, and would cut the new one into shreds. */
const LEAST_KEPT_LETTERS = 8;

interface Difference {
  readonly at: number;
  readonly removed: string;
  readonly added: string;
}

/** What became of a text, without what stays at its start, at its end and in long stretches between. */
export const differences = (before: string, after: string): Difference[] =>
  differencesOf(before.match(UNIT) ?? [], after.match(UNIT) ?? [], 0);

const lengthOf = (units: readonly string[]) => units.join("").length;

function differencesOf(before: readonly string[], after: readonly string[], at: number): Difference[] {
  const most = Math.min(before.length, after.length);
  let [start, end] = [0, 0];
  while (start < most && before[start] === after[start]) start += 1;
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  const [old, fresh] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const from = at + lengthOf(before.slice(0, start));
  const { inOld, inFresh, length } = longestInBoth(old, fresh);
  const kept = old.slice(inOld, inOld + length).join("");
  if (kept.replace(/[^\p{L}\p{N}]/gu, "").length < LEAST_KEPT_LETTERS)
    return old.length || fresh.length ? [{ at: from, removed: old.join(""), added: fresh.join("") }] : [];
  const [oldRest, freshRest] = [old.slice(inOld + length), fresh.slice(inFresh + length)];
  return [
    ...differencesOf(old.slice(0, inOld), fresh.slice(0, inFresh), from),
    ...differencesOf(oldRest, freshRest, from + lengthOf(old) - lengthOf(oldRest)),
  ];
}

function longestInBoth(old: readonly string[], fresh: readonly string[]) {
  let longest = { inOld: 0, inFresh: 0, length: 0 };
  // For each place of the new text, how many units up to there also end at this place of the old one.
  let lengths: number[] = [];
  for (const [index, unit] of old.entries()) {
    const before = lengths;
    lengths = fresh.map((other, place) => (other === unit ? (before[place - 1] ?? 0) + 1 : 0));
    for (const [place, length] of lengths.entries())
      if (length > longest.length)
        longest = { inOld: index + 1 - length, inFresh: place + 1 - length, length };
  }
  return longest;
}
