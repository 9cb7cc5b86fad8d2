/*
 * Checks the decisions behind a conversation's view with plain objects and no page: the order and
 * names of messages, which of them are drawn, whether a turn shows live or committed, and what an
 * answer offers. Small builders make messages and sessions with just the fields a case needs, and
 * each test hands them to the model functions and compares what comes back. The cases on the
 * number of drawn messages lean on a count remembered per session id, so their calls must keep
 * their order.
 */
import { describe, expect, test, vi } from "vitest";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { aDraftCard } from "../../../shared/records/records-fixture.ts";
import type { RuntimeSession } from "../../live-turn/index.ts";
import { newLiveTurn } from "../../live-turn/model/index.ts";
import {
  hasBrokenOff,
  isCurrentRetryTarget,
  mayAskAgain,
  scheduledDraftPreviewModel,
  shouldShowRetryAction,
} from "./answer-model.ts";
import {
  buildMinimapItems,
  committedMessagesForRender,
  mergeSwitchNotices,
  orderCommittedMessages,
  resetCommittedWindowCount,
} from "./committed-model.ts";
import { addGuestLines } from "./guest-lines.ts";
import {
  liveInsertAnchorTurnId,
  liveTurnRenderMode,
  runtimeVisualSig,
  shouldSkipCommittedAssistantForLiveTurn,
} from "./live-model.ts";
import { messageKey } from "./render-keys.ts";
import { looksSame } from "./same-message.ts";

/**
 * Minutes after 10:00 UTC on a fixed day, so `at(7)` is "2025-01-01T10:07:00.000Z". The day lies
 * in the past, which the cases about late cards further down rely on.
 */
const at = (minute: number) => new Date(Date.UTC(2025, 0, 1, 10, minute)).toISOString();
/**
 * An empty `turnId` or a missing `minute` leaves the property out altogether instead of setting it
 * to undefined. `more` is spread last, so it can replace anything, the id and content included.
 */
const said = (
  role: string,
  turnId: string,
  minute?: number,
  more: ConversationMessage = {},
): ConversationMessage => ({
  role,
  ...(turnId && { turnId }),
  id: `${role}-${turnId}`,
  content: `${role} ${turnId}`,
  ...(minute !== undefined && { timestamp: at(minute) }),
  ...more,
});
/**
 * The cast goes through `unknown`, so the compiler does not notice a missing field: a model
 * function that begins to read another one finds undefined here until it gets a default.
 */
const session = (parts: Partial<RuntimeSession>) =>
  ({
    phase: "idle",
    turnId: null,
    liveTurn: null,
    queue: [],
    committedMessages: [],
    switchNotices: [],
    ...parts,
  }) as unknown as RuntimeSession;

test("messages stand as they are stored, whatever the clock said, each prompt above its answer", () => {
  // Stored order and clock disagree on purpose: the minutes run 8, 7, 9, 1, 3, none, 5. The first
  // answer is stored above its prompt, and the second one only after the prompt of turn 3. Sorting
  // by time would put "user-3" first.
  const messages = [
    said("assistant", "1", 8),
    said("user", "1", 7),
    said("user", "2", 9),
    said("user", "3", 1),
    said("assistant", "2", 3),
    said("assistant", "none"),
    said("user", "4", 5),
  ];
  // The minute serves as the binding version too, so that the number in a notice's id tells when
  // it was made.
  const notices = [2, 6].map(
    (minute) =>
      ({
        bindingVersion: minute,
        mode: "character",
        characterName: "Ada",
        ts: Date.parse(at(minute)),
      }) as const,
  );
  const ids = orderCommittedMessages(mergeSwitchNotices(messages, notices)).map(({ id }) => id);
  // The notice of minute 2 stands behind "user-3" of minute 1, and that of minute 6 behind
  // "user-4" of minute 5, although messages stamped 7 to 9 stand further up.
  expect(ids).toEqual([
    ...["user-1", "assistant-1", "user-2", "assistant-2", "user-3"],
    ...["character-binding-notice:2", "assistant-none", "user-4", "character-binding-notice:6"],
  ]);
  // A turn without a final event has been running since minute 4, so the notice of minute 6 is
  // held back and that of minute 2 stays.
  const running = { startedAt: Date.parse(at(4)), final: null };
  const drawn = mergeSwitchNotices(messages, notices, running).filter(({ role }) => role === "notice");
  expect(drawn.map(({ id }) => id)).toEqual(["character-binding-notice:2"]);
  // Prompts make the items: turns 3 and 4 have one without an answer, while the answer of turn
  // "none", which has no prompt, gets none.
  expect(buildMinimapItems({ committedMessages: messages }).map(({ turnId }) => turnId)).toEqual([
    "1",
    "2",
    "3",
    "4",
  ]);
});

test("where a scheduled task's character gets the reply to its question, a line says so, and another who goes on", () => {
  // The speaker is stored with the answer, not the prompt. Passing `run` as the content makes the
  // prompt that of a scheduled task.
  const exchange = (turnId: string, speaker: string | null, content = turnId, more = {}) => [
    said("user", turnId, undefined, { content }),
    said("assistant", turnId, undefined, { record: { meta: { speaker } }, ...more }),
  ];
  const run = buildTaskPrompt({ title: "Riddle", prompt: "Ask a riddle" });
  const chosen = { meta: { characterSwitch: { mode: "character", characterName: "Bo" } } } as const;
  const card = { meta: { scheduledDraft: aDraftCard({ title: "News" }) } };
  const messages = [
    ...exchange("story", "Ann"),
    ...exchange("riddle", "Mo", run),
    ...exchange("the moon", "Mo"),
    ...exchange("remind me", null, "", card),
    ...exchange("the sun", "Mo"),
    ...exchange("go on", "Ann"),
    ...exchange("another riddle", "Mo", run),
    said("notice", "", undefined, chosen),
    ...exchange("hello", "Bo"),
    ...exchange("third riddle", "Mo", run),
    said("user", "a star"),
  ];
  // The last prompt has no stored answer yet, so its speaker can come only from the running turn,
  // matched by the turn id "a star".
  const running = { ...newLiveTurn("a star", 0), speaker: "Mo" };
  const drawn = addGuestLines(messages, running);
  // Pairs each inserted line with the turn of the message right below it, so "the moon: Mo" means
  // that the line stands directly above that prompt.
  const lines = drawn.flatMap(({ id, meta }, index) =>
    id?.startsWith("guest-line")
      ? `${drawn[index + 1]?.turnId}: ${meta?.characterSwitch?.characterName}`
      : [],
  );
  // "the sun" gets no line, since Mo just goes on after a card without a speaker, and neither does
  // "hello", since the notice above it has named Bo already.
  expect(lines).toEqual(["the moon: Mo", "go on: Ann", "a star: Mo"]);
});

describe("how many of the latest messages are drawn", () => {
  const count = (total: number, windowCount?: number, sessionId = "w") => {
    const messages = Array.from({ length: total }, (_, index) => said("user", `${index}`, index));
    return committedMessagesForRender(messages, { sessionId, windowCount }).length;
  };

  test("all of a short conversation, the last ones of a long one, and no fewer than before", () => {
    expect(count(161, undefined, "new")).toBe(80);
    // The order matters: 160 messages are all drawn, and the session remembers that, so 161 still
    // give 160. Without the first call they would give 80, as for the session "new".
    expect([count(160), count(161)]).toEqual([160, 160]);
    resetCommittedWindowCount("w");
    // A window count that is not a positive whole number is treated as if none were given.
    expect([0, -3, 2.5].map((windowCount) => count(200, windowCount))).toEqual([80, 80, 80]);
  });

  test("what the reader scrolled up for, and 240 of it from then on", () => {
    expect([count(300, 300), count(300)]).toEqual([300, 240]);
  });
});

test("an answer is shown once, live or committed", () => {
  const liveTurn = newLiveTurn("t", 0);
  const answer = said("assistant", "t", 1);
  const draft = said("assistant", "t", 1, { meta: { scheduledDraft: aDraftCard({ title: "News" }) } });
  // While the turn runs, the live article wins and the committed answer is skipped. An answer with
  // a draft card is the exception: it is drawn from the committed copy, and the live one goes.
  const running = session({ phase: "streaming", turnId: "t", liveTurn, committedMessages: [answer] });
  expect(liveTurnRenderMode(running)).toBe("render");
  expect(shouldSkipCommittedAssistantForLiveTurn(running, answer)).toBe(true);
  expect(liveInsertAnchorTurnId(running)).toBe("t");
  expect(shouldSkipCommittedAssistantForLiveTurn(running, draft)).toBe(false);
  expect(liveTurnRenderMode(session({ liveTurn, committedMessages: [draft] }))).toBe("remove-duplicate");

  const final = { type: "turn.completed", payload: {}, ts: 1 } as const;
  const ended = session({ liveTurn: { ...liveTurn, final }, committedMessages: [answer] });
  expect(liveTurnRenderMode(ended)).toBe("remove-duplicate");
  // Until the answer is committed, the ended turn stays on the page, or nothing would show it.
  expect(liveTurnRenderMode({ ...ended, committedMessages: [] })).toBe("render");
  expect(liveInsertAnchorTurnId(ended)).toBe("");
});

// `renderRuntimeSession` skips drawing when this signature is unchanged, so a visible change
// missing from it would not reach the page by itself.
test("a conversation counts as changed when a message joins it, and when an open card says more", () => {
  const liveTurn = newLiveTurn("t", 0);
  const before = runtimeVisualSig(session({ liveTurn }));
  expect(runtimeVisualSig(session({ liveTurn, committedMessages: [said("user", "t2")] }))).not.toBe(before);
  const asking = (requestId: string, more = {}) => {
    const permissions = new Map([[requestId, { requestId, toolName: "bash", ...more }]]);
    return runtimeVisualSig(session({ liveTurn: { ...liveTurn, permissions } }));
  };
  expect(asking("p1")).not.toBe(asking("p2"));
  // The same request counts as changed once it is renewed, though its id stays.
  expect(asking("p1")).not.toBe(asking("p1", { renewedAt: 1 }));
});

test("each message has a name of its own", () => {
  const steer = (content: string, meta = {}) =>
    said("user", "t", 1, { content, meta: { steer: true, ...meta } });
  const messages = [
    said("user", "t"),
    steer("go on", { steerSeq: 1 }),
    steer("go on", { steerSeq: 2 }),
    steer("go   on"),
    { id: "x" },
    { role: "user" },
  ];
  // Sequence numbers keep two equal steering messages apart; without one, the words serve, with
  // runs of spaces made one. The last message has neither id, turn nor time, so its index 5 stands
  // in for the time and again as the place.
  expect(messages.map(messageKey)).toEqual([
    "user:t",
    "user:t:steer:1",
    "user:t:steer:2",
    "user:t:steer:go on",
    "x",
    "user:5:5",
  ]);
});

test("a new copy of a message is drawn only when it looks different", () => {
  const record = { turnId: "t", tools: [{ id: "1" }] };
  const message = said("assistant", "t", 1, { record });
  // The clone shares no object with the message, so the comparison has to go by value. A `failed`
  // of false equals a missing one, and `projected` is not among the marks that can be seen.
  expect(looksSame(message, { ...structuredClone(message), failed: false, meta: { projected: true } })).toBe(
    true,
  );
  const changes: ConversationMessage[] = [
    { content: "else" },
    { failed: true },
    { record: { ...record, tools: [{ id: "2" }] } },
    { meta: { scheduledDraft: aDraftCard() } },
  ];
  for (const change of changes) expect(looksSame(message, { ...message, ...change })).toBe(false);
});

test("what can be done with an answer", () => {
  const failed = said("assistant", "t", 1, { failed: true });
  expect(shouldShowRetryAction(failed)).toBe(true);
  expect(shouldShowRetryAction(said("assistant", "t", 1, { record: { terminal: "turn.stalled" } }))).toBe(
    true,
  );
  // An unknown outcome outweighs the failure: no retry is offered.
  expect(shouldShowRetryAction({ ...failed, record: { meta: { outcomeUnknown: true } } })).toBe(false);
  const closed = said("assistant", "t", 1, {
    record: { terminal: "turn.interrupted", meta: { notes: [{ code: "APPLICATION_CLOSED" }] } },
  });
  // An answer cut off by the application's closing can be retried, yet does not count as broken
  // off.
  expect([shouldShowRetryAction(closed), hasBrokenOff(closed), hasBrokenOff(failed)]).toEqual([
    true,
    false,
    true,
  ]);
  // A turn that was stopped before its first word ends without a record.
  const stopped = said("assistant", "t", 1, { record: null, meta: { terminal: "turn.interrupted" } });
  expect([mayAskAgain(stopped), mayAskAgain(failed)]).toEqual([true, false]);
  // The spread makes a new object, so the target must be found by something other than identity.
  expect(isCurrentRetryTarget([said("user", "t"), { ...failed }], failed)).toBe(true);
  expect(isCurrentRetryTarget([failed, said("user", "t2")], failed)).toBe(false);
  const scheduledDraft = aDraftCard(
    { title: "News" },
    { status: "rejecting", task: { id: "1", nextRunAt: at(0) } },
  );
  // `toEqual` passes over properties that are undefined, so marks such as `isLate` may be present
  // without a value. The card has a task, but while it is "rejecting" it does not count as
  // created.
  expect(scheduledDraftPreviewModel({ id: "m", meta: { scheduledDraft } })).toEqual({
    messageId: "m",
    action: "create",
    taskId: "sched_m",
    isAgents: false,
    created: false,
    prompt: "",
    title: "News",
    scheduleText: "scheduled.words.daily",
    nextRunAt: at(0),
  });
  // A card that has waited for its click no longer offers the day that has passed since.
  const schedule = {
    type: "daily",
    hour: 9,
    minute: 0,
    onlyIf: "it is the last Friday of the month",
  } as const;
  const conditional = scheduledDraftPreviewModel({
    id: "m",
    meta: { scheduledDraft: aDraftCard({ schedule, nextRunAt: "2026-01-05T09:00:00.000Z" }) },
  });
  expect(conditional.isConditional).toBe(true);
  expect(Date.parse(conditional.nextRunAt)).toBeGreaterThan(Date.now());
  vi.stubGlobal("navigator", { language: "en" });
  const once = { title: "Oven", schedule: { type: "once", at: at(0) } } as const;
  const late = (changes: Parameters<typeof aDraftCard>[1], draft: Parameters<typeof aDraftCard>[0] = once) =>
    scheduledDraftPreviewModel({ id: "m", meta: { scheduledDraft: aDraftCard(draft, changes) } }).isLate;
  // The one-time run lay in 2025. The open card says that it is late; one whose task was created,
  // or one that removes a task, does not.
  expect([late({}), late({ status: "created" }), late({ change: { taskId: "1", removes: true } })]).toEqual([
    true,
    undefined,
    undefined,
  ]);
  const ended = { schedule: { type: "daily", hour: 9, minute: 0, lastDay: "2026-01-05" } } as const;
  expect(late({}, ended)).toBe(true);
  const renamed = (status: "pending" | "created", newer = {}) => {
    const change = { taskId: "1", before: { title: "Topics" }, newer };
    const card = aDraftCard({ title: "Morning pages" }, { status, change });
    return scheduledDraftPreviewModel({ id: "m", meta: { scheduledDraft: card } }).formerTitle;
  };
  // The former title shows only while the card is pending and `newer` brings no title of its own.
  expect([renamed("pending"), renamed("created"), renamed("pending", { title: "Prompts" })]).toEqual([
    "Topics",
    undefined,
    undefined,
  ]);
  // The model has taken the minute that had begun for "now", or the card has waited for its turn's end.
  const secondsAgo = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();
  const justOver = { schedule: { type: "once", at: secondsAgo(30) } } as const;
  // The run was due 30 seconds ago. A card made 20 seconds ago came 10 seconds after that time and
  // is not late; one made 90 seconds ago was there 60 seconds before it and is.
  expect([20, 90].map((seconds) => late({ createdAt: secondsAgo(seconds) }, justOver))).toEqual([
    undefined,
    true,
  ]);
});
