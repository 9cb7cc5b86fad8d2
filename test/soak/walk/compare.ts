/*
 * Checks the application against the exchanges that the walk expects: first the stored and channel
 * lines, then the words on the page. `compareRecords` can be used alone where the page does not
 * matter.
 */
import { expect } from "vitest";
import { channelLines, pageWords, storedLines, untilQuiet, wordsIn } from "../../bench/story.ts";
import { SLOW, type Walk } from "./walk.ts";

export async function compareRecords({ app, sessionId, exchanges }: Walk): Promise<string[]> {
  await untilQuiet(app, sessionId);
  const lines = exchanges.flatMap(({ said, end }) => [...said, end]);
  expect(storedLines(app, sessionId)).toEqual(lines);
  expect(await channelLines(app, sessionId)).toEqual(lines.slice(-200));
  return lines;
}

/** The page loads the end of a long conversation, and also shows what was said before added words. */
export async function compare(walk: Walk): Promise<void> {
  const words = wordsIn(await compareRecords(walk));
  // A steered turn's first answer is known to the model but is not in the expected lines, so the
  // page may show such words or not.
  const interim = walk.exchanges.flatMap(({ known }) => known).filter((word) => !words.includes(word));
  const shown = async () => (await pageWords(walk.app)).filter((word) => !interim.includes(word)).slice(-12);
  await expect.poll(shown, SLOW).toEqual(words.slice(-12));
}
