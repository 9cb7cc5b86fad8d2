import type { SaidHit } from "../../shared/channels/index.ts";
import { forSearch, placesPattern } from "../../shared/values/index.ts";
import { client, el } from "../base/index.ts";

const TYPING_PAUSE_MS = 200;
/** A single letter was said everywhere. A single Chinese character is a word. */
const IS_TELLING = /..|\p{Script=Han}/u;

/** The conversations in which the words were said; none when another search has begun meanwhile. */
export async function searchSaid(words: string, isWanted: () => boolean): Promise<readonly SaidHit[]> {
  if (!IS_TELLING.test(words)) return [];
  await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS));
  if (!isWanted()) return [];
  try {
    const answer = await client.searchSaid(words);
    return "hits" in answer ? answer.hits : [];
  } catch (error) {
    console.warn("[workspaces] what was said could not be searched:", error);
    return [];
  }
}

/** A line of what was said, with each of the words marked that were looked for. */
export function markWords(line: string, words: string): (string | HTMLElement)[] {
  const wanted = words.split(/\s+/).map(placesPattern).filter(Boolean).join("|");
  const pieces = forSearch(line).split(new RegExp(`(${wanted})`));
  let start = 0;
  return pieces.map((piece, index) => {
    const text = line.slice(start, start + piece.length);
    start += piece.length;
    return index % 2 ? el("mark", "", { textContent: text }) : text;
  });
}
