/*
 * A Chinese name may go on as its surname beside another word, or as the given name alone. A dictionary knows which signs belong
 * together, so that "四周" is no surname. Which of the others tell of somebody, only a reader knows.
 */
import { distinct } from "../../../shared/values/index.ts";
import { shortList } from "../short-list.ts";

const DICTIONARY = new Intl.Segmenter("zh", { granularity: "word" });
const wordsIn = (text: string) => Array.from(DICTIONARY.segment(text), ({ segment }) => segment);

const NAME = /^\p{sc=Han}{2,4}$/u;
/** Recognised signs may stand apart. */
const CHINESE = /\p{sc=Han}(?: ?\p{sc=Han})*/gu;
/** An ordinary word, such as "大", stands beside more. */
const MOST_BESIDE_SURNAME = 8;
const MAX_LISTED = 12;

/** Of two signs: one alone stands in many words. */
export const givenNameOf = (name: string): string | undefined =>
  NAME.test(name) && name.length > 2 ? name.slice(-2) : undefined;

/** One sign, seldom two. */
export function surnamesOf(name: string): string[] {
  if (!NAME.test(name)) return [];
  const [first = ""] = wordsIn(name);
  return distinct([name.slice(0, 1), ...(first.length === 2 && name.length > 2 ? [first] : [])]);
}

/** Most words that are no names stand in the dictionary, or begin with one that does. */
export const looksLikeName = (text: string): boolean => NAME.test(text) && wordsIn(text)[0]?.length === 1;

interface Place {
  readonly before: string;
  readonly after: string;
  readonly shown: string;
}

/**
 * Where these parts stand as words of their own, with the words beside them: those with the fewest places first, and each
 * neighbour once. Those that stand beside many are left out, unless `isSecret`.
 */
export function placesOfParts(
  parts: readonly string[],
  texts: Iterable<string>,
  isSecret: boolean,
): string[] {
  const places = new Map(parts.map((part) => [part, [] as Place[]]));
  const anyPart = new RegExp(parts.join("|"), "u");
  for (const text of parts.length ? texts : [])
    for (const [signs] of text.matchAll(CHINESE)) {
      if (!anyPart.test(signs.replaceAll(" ", ""))) continue;
      const words = wordsIn(signs.replaceAll(" ", ""));
      for (const start of words.keys())
        for (const end of [start + 1, start + 2])
          places.get(end > words.length ? "" : words.slice(start, end).join(""))?.push({
            before: words[start - 1] ?? "",
            after: words[end] ?? "",
            shown: words.slice(Math.max(0, start - 1), end + 2).join(""),
          });
    }
  const found = [...places.values()]
    .map(eachNeighbourOnce)
    .filter(({ length }) => isSecret || length <= MOST_BESIDE_SURNAME)
    .sort((one, other) => one.length - other.length);
  return shortList(found.flat(), MAX_LISTED);
}

/** Of the words on both sides, the one that is there more often belongs to it, as in "老周" or "周老". */
function eachNeighbourOnce(places: readonly Place[]): string[] {
  const counts = new Map<string, number>();
  const sidesOf = ({ before, after }: Place) =>
    [after && `-${after}`, before && `${before}-`].filter(Boolean);
  for (const side of places.flatMap(sidesOf)) counts.set(side, (counts.get(side) ?? 0) + 1);
  const byNeighbour = new Map<string, string>();
  for (const place of places) {
    const [side = "", other = ""] = sidesOf(place);
    const nearest = (counts.get(other) ?? 0) > (counts.get(side) ?? 0) ? other : side;
    if (!byNeighbour.has(nearest)) byNeighbour.set(nearest, place.shown);
  }
  return [...byNeighbour.values()];
}
