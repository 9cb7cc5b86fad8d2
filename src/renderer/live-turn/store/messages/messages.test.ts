/*
 * Builds messages by hand and checks which of them are taken for one, what a merged message keeps,
 * and in what order pages are joined. The cases vary text, minute, turn and id, the facts by which
 * two copies can be told apart. Where it matters which copy survived, the turn id, record or meta
 * is compared besides the text. No store is needed, because the functions work on plain arrays or
 * on an object that holds the committed messages.
 */
import { describe, expect, test } from "vitest";
import type { ConversationMessage } from "../../../../shared/records/index.ts";
import { aDraftCard } from "../../../../shared/records/records-fixture.ts";
import {
  dedupeCommittedMessages,
  mergeIncomingCommittedMessages,
  mergeLatestConversationPage,
  mergeOlderConversationPage,
  upsertCommittedMessage,
} from "./index.ts";

/**
 * Minutes after 10:00 UTC, so 31 gives 10:31 and the distance between two messages is the
 * difference of their numbers.
 */
const at = (minute: number) => new Date(Date.UTC(2025, 0, 1, 10, minute)).toISOString();
const user = (content: string, minute: number, more: ConversationMessage = {}): ConversationMessage => ({
  role: "user",
  content,
  timestamp: at(minute),
  ...more,
});
/**
 * The role stands after the spread, or the one that comes from the user builder would win.
 */
const agent = (content: string, minute: number, more: ConversationMessage = {}): ConversationMessage => ({
  ...user(content, minute, more),
  role: "assistant",
});
const contents = (messages: readonly ConversationMessage[]) => messages.map(({ content }) => content);

/**
 * 34 characters four times over, 136 in all, to set it apart from short answers such as "Done.".
 */
const LONG = "a long answer that goes on and on ".repeat(4);

describe("the same words said twice stay two messages", () => {
  const live = [
    user("continue", 0, { turnId: "t1" }),
    agent("Done.", 1, { turnId: "t1" }),
    user("continue", 2, { turnId: "t2" }),
    agent("Done.", 3, { turnId: "t2" }),
  ];
  // Copies without a turn: text, role and time are all that ties them to the live messages.
  const fromEngine = live.map(({ turnId: _turn, ...message }, index) => ({
    ...message,
    id: `engine${index}`,
  }));

  test.each([
    ["live", dedupeCommittedMessages(live)],
    ["beside the engine's copies", dedupeCommittedMessages([...live, ...fromEngine])],
    ["after the engine's copies", dedupeCommittedMessages([...fromEngine, ...live])],
    ["on a loaded page", mergeIncomingCommittedMessages(live, fromEngine)],
    ["merged with the newest page", mergeLatestConversationPage(live, fromEngine)],
    ["merged with an older page", mergeOlderConversationPage(fromEngine, live)],
  ])("%s", (_where, messages) => {
    expect(contents(messages)).toEqual(["continue", "Done.", "continue", "Done."]);
    // The turn ids must survive even where the copies without them came first.
    expect(messages.map(({ turnId }) => turnId)).toEqual(["t1", "t1", "t2", "t2"]);
  });

  test("when the first ones know no turn", () => {
    // The same words stand two minutes earlier without a turn, and the new ones must not be
    // absorbed by them: 2 + 2 = 4.
    const session = { committedMessages: fromEngine.slice(0, 2) };
    for (const message of live.slice(2)) upsertCommittedMessage(session, message);
    expect(session.committedMessages).toHaveLength(4);
  });
});

// Each row gives two messages and how many are left of them. Long answers 20 minutes apart become
// one although the first has more around it, while equal ones 31 minutes apart stay two.
test.each([
  ["the answer with more around it", agent(`Steps. ${LONG}`, 0, { turnId: "t" }), agent(LONG, 20), 1],
  ["two short answers that differ", agent("Done", 0, { turnId: "t" }), agent("Done.", 1), 2],
  ["equal answers far apart", agent(LONG, 0, { turnId: "t" }), agent(LONG, 31), 2],
  [
    "a message and its stored copy",
    user("Hi", 0, { turnId: "t" }),
    user("Hi", 0, { id: "1", turnId: "t" }),
    1,
  ],
  [
    "a question and what joined its turn",
    user("a", 0, { turnId: "t" }),
    user("a", 1, { turnId: "t", steer: true }),
    2,
  ],
  [
    "one proposed schedule in two turns",
    agent("", 0, {
      turnId: "t1",
      meta: { scheduledDraft: aDraftCard({ title: "News", scheduleText: "Daily" }) },
    }),
    agent("", 1, {
      turnId: "t2",
      meta: { scheduledDraft: aDraftCard({ prompt: "News", scheduleText: "Daily" }) },
    }),
    1,
  ],
  [
    "two schedules with one title",
    agent("", 0, {
      turnId: "t1",
      meta: { scheduledDraft: aDraftCard({ title: "News", scheduleText: "Daily" }) },
    }),
    agent("", 1, {
      turnId: "t2",
      meta: { scheduledDraft: aDraftCard({ title: "News", scheduleText: "Weekly" }) },
    }),
    2,
  ],
])("%s", (_what, one, other, count) => {
  expect(dedupeCommittedMessages([one, other])).toHaveLength(count);
});

test("the richer record of a turn is kept, and its end clears the doubt about it", () => {
  const rich = agent("a", 0, { turnId: "t", record: { resultBlocks: [{ type: "table" }] } });
  const short = agent("a", 0, { turnId: "t", record: { persistenceCompact: true } });
  // Compared by identity: the full record itself is kept, not a mixture with the compact one.
  expect(dedupeCommittedMessages([rich, short])[0]?.record).toBe(rich.record);

  const doubt = agent("?", 0, {
    turnId: "t",
    failed: true,
    record: rich.record,
    meta: { outcomeUnknown: true },
  });
  const end = agent("Ok", 1, {
    turnId: "t",
    failed: false,
    record: null,
    meta: { terminal: "turn.completed" },
  });
  expect(dedupeCommittedMessages([doubt, end])[0]?.meta).toEqual(end.meta);
  // The null record of the real end wins over the richer one, which belonged to the doubtful
  // answer.
  expect(dedupeCommittedMessages([doubt, end])).toMatchObject([
    { content: "Ok", failed: false, record: null },
  ]);
});

test("pages are put together oldest first", () => {
  const newest = [user("a", 5, { turnId: "t" }), agent("b", 5, { turnId: "t" })];
  expect(contents(mergeLatestConversationPage([user("c", 6)], newest))).toEqual(["a", "b", "c"]);
  // The minutes run 5, 5, 1, 2, so sorting by time would put "c" and "d" first. The loaded lists
  // share "a" and "b", or just "d", with the page, and what is new must be placed around those.
  const afterClockChange = [...newest, user("c", 1), user("d", 2, { turnId: "u" })];
  for (const loaded of [
    [user("0", 4), ...newest],
    [user("0", 4), user("d", 2, { turnId: "u" })],
  ])
    expect(contents(mergeLatestConversationPage(loaded, afterClockChange))).toEqual([
      "0",
      "a",
      "b",
      "c",
      "d",
    ]);
  // "y" is on both sides and is absorbed by the loaded copy, which leaves "x" alone to go in
  // front.
  const older = [user("x", 1, { id: "1" }), user("y", 2, { id: "2" })];
  expect(contents(mergeOlderConversationPage(older, [user("y", 2, { id: "2" }), ...newest]))).toEqual([
    "x",
    "y",
    "a",
    "b",
  ]);
});
