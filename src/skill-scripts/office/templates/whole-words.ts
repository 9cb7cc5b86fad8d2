/* Whoever decides on tracked changes reads words, and Chinese has no blanks between them. */
import { hasChinese } from "../look.ts";
import { type Difference, LEAST_KEPT_LETTERS, lettersIn, SIGNS } from "./differences.ts";

const WORDS = new Intl.Segmenter("zh", { granularity: "word" });

/** Where words begin. One that no dictionary has, such as 馆务会, comes in single letters: in a short wording, these are one. */
function startsIn(text: string): ReadonlySet<number> {
  const words = [...WORDS.segment(text)];
  const isShort = lettersIn(text) < LEAST_KEPT_LETTERS;
  const goesOn = (place: number) =>
    isShort && [words[place - 1], words[place]].every((word) => word?.segment.length === 1);
  return new Set(words.flatMap(({ index }, place) => (goesOn(place) ? [] : index)));
}

/** Changes a whole word for half a one, but for a part that `isApart` in the file, such as a bold letter or a counted number. */
export function withWholeWords(
  text: string,
  replacement: string,
  changes: readonly Difference[],
  isApart: (place: number) => boolean,
): readonly Difference[] {
  if (!hasChinese(text)) return changes;
  const [old, fresh] = [startsIn(text), startsIn(replacement.replace(SIGNS, ""))];
  let [lastEnd, moved] = [0, 0];
  const isWithinWord = (place: number) =>
    [text[place - 1], text[place]].every((letter = "") => hasChinese(letter)) &&
    !(old.has(place) && fresh.has(place + moved)) &&
    !isApart(place);
  return changes.map((change, index) => {
    const { at, removed, added } = change;
    const words = added.replace(SIGNS, "");
    const isReplaced = removed !== "" && words !== "";
    const next = changes[index + 1]?.at ?? text.length;
    let [start, end] = [at, at + removed.length];
    while (isReplaced && start > lastEnd && isWithinWord(start)) start -= 1;
    moved += words.length - removed.length;
    while (isReplaced && end < next && isWithinWord(end)) end += 1;
    lastEnd = end;
    const [before, behind] = [text.slice(start, at), text.slice(at + removed.length, end)];
    return { ...change, at: start, removed: before + removed + behind, added: before + added + behind };
  });
}
