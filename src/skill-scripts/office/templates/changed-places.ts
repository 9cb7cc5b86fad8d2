/* What a replaced phrase meant in each of its places only a reader can tell, so the answer shows them. */

const MAX_LISTED = 80;
const MAX_LISTED_OF_PHRASE = 20;

/** Behind the phrase or before it, with or without a hyphen, and "[clause 3].2". */
const TOUCHES_WORD = /[\p{L}\p{N}]-?\[[\p{L}\p{N}]|[\p{L}\p{N}]\](?:-?[\p{L}\p{N}]|\.\p{N})/u;

/** The phrase in its line, in brackets, with the words that it touches and those beside them. */
export function placeOf(text: string, start: number, end: number, [open, close] = ["[", "]"]): string {
  const before = /(?:\S{0,20}\s)?\S{0,20}$/.exec(text.slice(0, start))?.[0] ?? "";
  const after = /^\S{0,20}(?:\s\S{0,20})?/.exec(text.slice(end))?.[0] ?? "";
  return `${before}${open}${text.slice(start, end)}${close}${after}`.replace(/\s+/g, " ").trim();
}

/**
 * Whether "2026-01" is a year, or "Meierhof" the party Meier, only a reader can tell, so these come first. A phrase that stood
 * once, between blanks and marks, is what was meant: a whole translation has hundreds of these. The name of a place may be an
 * ordinary word, whose places are shown from the `least` on.
 */
export function placesToCheck(
  places: Iterable<readonly [phrase: string, places: readonly string[]]>,
  least = 2,
) {
  const changedIn: Record<string, string[]> = {};
  let room = MAX_LISTED;
  let notListed = 0;
  for (const [phrase, all] of places) {
    const [within, whole] = [true, false].map((isWithin) =>
      all.filter((place) => TOUCHES_WORD.test(place) === isWithin),
    ) as [string[], string[]];
    const listed: string[] = [];
    for (const some of [eachWordOnce(within), all.length >= least ? whole : []]) {
      const counts = new Map<string, number>();
      for (const place of some) counts.set(place, (counts.get(place) ?? 0) + 1);
      const shown = mostUnlike([...counts.keys()], Math.min(room, MAX_LISTED_OF_PHRASE));
      room -= shown.length;
      notListed += counts.size - shown.length;
      for (const place of shown) {
        const times = counts.get(place) ?? 0;
        listed.push(times > 1 ? `${place} (${times} times)` : place);
      }
    }
    if (listed.length) changedIn[phrase] = listed;
  }
  return { changedIn, ...(notListed && { morePlaces: notListed }) };
}

const LONGER_WORD = /[\p{L}\p{M}\p{N}.-]*\[.*\](?:[.-]?[\p{L}\p{M}\p{N}])*/u;

/** A novel has "[علي]ه" on each page. What stands beside it tells more only of a word that is there once. */
function eachWordOnce(places: readonly string[]): string[] {
  const words = places.map((place) => LONGER_WORD.exec(place)?.[0] ?? place);
  const [seen, isOften] = [new Set<string>(), new Set<string>()];
  for (const word of words) (seen.has(word) ? isOften : seen).add(word);
  return words.map((word, index) => (isOften.has(word) ? word : (places[index] ?? word)));
}

/**
 * In their order. Where a phrase stands often, it may mean something else in a few places, as in the titles of
 * sources: these read otherwise than the rest, or stand far from it.
 */
function mostUnlike(places: readonly string[], most: number): readonly string[] {
  if (places.length <= most) return places;
  const pairs = places.map((place) => new Set(Array.from(place, (_, at) => place.slice(at, at + 2))));
  const isListed = new Set<number>();
  const distances = places.map(() => Number.POSITIVE_INFINITY);
  while (isListed.size < most) {
    const next = distances.indexOf(Math.max(...distances));
    isListed.add(next);
    const own = pairs[next] ?? new Set();
    for (const [index, other] of pairs.entries()) {
      const shared = [...other].filter((pair) => own.has(pair)).length / Math.min(own.size, other.size);
      const distance = 1 - shared + Math.abs(index - next) / places.length;
      distances[index] = isListed.has(index) ? -1 : Math.min(distances[index] ?? 0, distance);
    }
  }
  return places.filter((_, index) => isListed.has(index));
}

/**
 * What a translation has left as it was: a name, or a sentence that was forgotten. Where somebody has begun it before, what
 * reads like the new wordings comes last.
 */
export function textLeft(
  texts: readonly string[],
  phrases: RegExp,
  { numbering, changes }: { numbering: Iterable<string>; changes: Readonly<Record<string, string>> },
) {
  const left = texts.map((text) => text.split(phrases).join(" … ").replace(/\s+/g, " ").trim());
  const words = left.filter((one) => /\p{L}{2}|\p{sc=Han}/u.test(one));
  const [old, fresh] = [Object.keys(changes), Object.values(changes)].map(
    (wordings) => new Set(wordings.flatMap(lettersTogether)),
  ) as [Set<string>, Set<string>];
  const isTranslated = (text: string) => {
    const [inOld, inNew] = [old, fresh].map(
      (all) => lettersTogether(text).filter((one) => all.has(one)).length,
    );
    return (inNew ?? 0) > (inOld ?? 0);
  };
  const all = [...new Set([...numbering, ...words])];
  const sorted = [...all.filter((text) => !isTranslated(text)), ...all.filter(isTranslated)];
  const notTranslated = sorted.slice(0, MAX_LISTED);
  const more = all.length - notTranslated.length;
  return { ...(all.length > 0 && { notTranslated }), ...(more > 0 && { moreNotTranslated: more }) };
}

/** By three, as each language has its own. Chinese words are shorter. */
const lettersTogether = (text: string): string[] =>
  Array.from(text, (_, at) =>
    text.slice(at, at + (/^\p{sc=Han}/u.test(text.slice(at)) ? 1 : 3)).toLowerCase(),
  );
