/*
 * Shortens or closes the conversation while more work arrives, and brings `exchanges` into line
 * with what must remain.
 */
import { expect } from "vitest";
import { channelMessages } from "../../bench/story.ts";
import { compareRecords } from "./compare.ts";
import { hold, send, sendAndAnswer } from "./exchanges.ts";
import { moveToNewConversation, reload, type Walk } from "./walk.ts";

export async function rewind(walk: Walk): Promise<void> {
  if (walk.exchanges.length === 0) await sendAndAnswer(walk);
  const { app, sessionId, exchanges } = walk;
  // One of the last three exchanges: with five, index 4, 3 or 2; with one, index 0. The same index
  // picks the assistant message, so both lists must run in step.
  const place = Math.max(0, exchanges.length - 1 - Math.floor(walk.random() * 3));
  const answers = (await channelMessages(app, sessionId)).filter(({ role }) => role === "assistant");
  const rewound = app.client("rewindSession", sessionId, answers[place]?.turnId ?? "");
  exchanges.splice(place);
  if (walk.random() < 0.5) await sendAndAnswer(walk);
  expect(await rewound).toMatchObject({ ok: true });
  // The page follows only a rewind that it asked for itself.
  await reload(walk);
}

export async function archive(walk: Walk): Promise<void> {
  const { exchange, endAs } = await hold(walk);
  // This word is not entered in `exchanges`, so the comparison fails if the queued message shows
  // up in the records.
  await send(walk, walk.word("ask"));
  expect(await walk.app.client("archiveSession", walk.sessionId)).toEqual({ ok: true });
  endAs("interrupted", exchange.perhaps);
  await compareRecords(walk);
  await moveToNewConversation(walk);
}
