import type { SaidHit } from "../../shared/channels/index.ts";
import { forSearch, placesPattern } from "../../shared/values/index.ts";
import { client, directedLines, el } from "../base/index.ts";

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
export function markWords(line: string, words: string): ChildNode[] {
  const wanted = words.split(/\s+/).map(placesPattern).filter(Boolean).join("|");
  const isMarked = forSearch(line)
    .split(new RegExp(`(${wanted})`))
    .flatMap((piece, index) => Array<boolean>(piece.length).fill(index % 2 === 1));
  const shown = new DocumentFragment();
  shown.append(...directedLines(line));
  const texts = document.createTreeWalker(shown, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) found.push(texts.currentNode as Text);
  let start = 0;
  for (const text of found) {
    const parts: (string | HTMLElement)[] = [];
    const { data } = text;
    for (let from = 0, to = 0; from < data.length; from = to) {
      while (to < data.length && isMarked[start + to] === isMarked[start + from]) to += 1;
      const textContent = data.slice(from, to);
      parts.push(isMarked[start + from] ? el("mark", "", { textContent }) : textContent);
    }
    start += data.length;
    text.replaceWith(...parts);
  }
  return [...shown.childNodes];
}
