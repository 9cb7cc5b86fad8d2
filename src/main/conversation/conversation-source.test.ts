/*
 * Reads conversation pages through getConversationPageFromSource, with real message and event
 * stores on an in-memory database and a stub for the engine. A test stores turns with turn(), puts
 * the engine's view of them into the shared `history`, and compares what read() shows. Setting
 * `runner` means an engine is already live; while it is null, the code has to go through `start`
 * to get one. These variables are renewed before each test, and tests change them freely between
 * reads.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ConversationPageOptions } from "../../shared/channels/index.ts";
import type { StoredTurnRecord } from "../../shared/records/index.ts";
import type { RuntimeEventType } from "../../shared/runtime-events/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { BlobStore } from "../store/blobs/index.ts";
import type { Db } from "../store/db/index.ts";
import { RuntimeEventStore } from "../store/events/index.ts";
import { MessageStore } from "../store/messages/index.ts";
import { openMessageDatabase } from "../store/schema/index.ts";
import { engineTexts, minute, prompt } from "./conversation-fixture.ts";
import type { ConversationItem } from "./conversation-item.ts";
import {
  type ConversationSourceContext,
  getConversationPageFromSource,
  type HistoryRunner,
} from "./index.ts";

let folder: string;
let db: Db;
let messages: MessageStore;
let events: RuntimeEventStore;
let session: { id: string; projectId: string; agentResumeId?: string };
let runner: HistoryRunner | null;
let history: ConversationItem[];
/**
 * Stands for starting the engine, so that tests can count the starts, make them fail or have them
 * yield no runner.
 */
const start = vi.fn<ConversationSourceContext["ensureSessionRunner"]>();

beforeEach(() => {
  folder = folderForTest();
  db = openMessageDatabase(":memory:");
  messages = new MessageStore(db, new BlobStore(folder));
  events = new RuntimeEventStore(db);
  // Without agentResumeId the engine is never started for a conversation, so tests that expect a
  // start depend on it.
  session = { id: "s", projectId: "p", agentResumeId: "engine-session" };
  runner = null;
  history = [];
  // `live` is declared further down; that works because the function runs only during a test, when
  // the whole module has been evaluated. The reset also drops what an earlier test made `start`
  // return.
  start.mockReset().mockImplementation(async () => ({ runner: live }));
});
afterEach(() => {
  db.close();
});

/**
 * Looks up `history` at the time of the call, so a test may replace it after making this the
 * runner. The limit is ignored: the whole history comes back.
 */
const live: HistoryRunner = {
  isAlive: () => true,
  getConversationPage: async () => ({ conversation: history }),
};
/**
 * The context is built anew for each read and looks up `session` and `runner` when asked. Each
 * turn counts as its own first attempt here, so no two turns are linked as retries. Passing null
 * for the id asks for the active conversation.
 */
const read = (options: ConversationPageOptions = {}, sessionId: string | null = "s") =>
  getConversationPageFromSource(
    {
      sessionManager: {
        findById: (id) => (id === session.id ? session : null),
        getActive: () => session,
        getConversationPage: (id, page) => ({
          ok: true,
          sessionId: id,
          projectId: "p",
          ...messages.getPage(id, page),
        }),
        getProjectedConversation: (id, page) => events.getProjectedConversation(id, page),
        turns: { firstAttemptOf: (turnId) => turnId },
      },
      runnerPool: { get: () => runner },
      ensureSessionRunner: start,
      engineTexts,
    },
    sessionId,
    options,
  );
const contents = (answer: { conversation: ConversationItem[] }) =>
  answer.conversation.map((item) => item.content);

/** A turn of one minute; without an answer its end was never stored. */
function turn(number: number, { answered = true } = {}) {
  const turnId = `t${number}`;
  // Sequence numbers are spaced by ten: turn 2 starts at 20, and its delta or completion gets 21.
  const event = (type: RuntimeEventType, ts: number, payload: object) => ({
    id: `${turnId}-${type}`,
    type,
    turnId,
    ts,
    seq: number * 10 + (type === "turn.started" ? 0 : 1),
    payload,
  });
  // The same clock as minute(): turn 2 starts at 120000 ms in the events and at minute(2) in the
  // messages, so the two can be put in one order by time.
  const at = number * 60_000;
  messages.append("s", { role: "user", content: `q${number}`, turnId, timestamp: minute(number) });
  events.appendRuntimeEvents("s", [event("turn.started", at, { text: `q${number}` })]);
  const assistant = `a${number}`;
  // The answer then exists only as a delta among the events, with no stored message, so a page can
  // show it only by way of the projection.
  if (!answered) {
    events.appendRuntimeEvents("s", [event("assistant.delta", at + 30_000, { text: assistant })]);
    return;
  }
  // engineMessageId is the id that engineTurn gives the same answer, which lets the two be
  // recognised as one.
  messages.append("s", {
    role: "assistant",
    content: assistant,
    turnId,
    timestamp: minute(number + 0.5),
    record: { turnId, assistantText: assistant, engineMessageId: `m${number}` } as object,
  });
  events.appendRuntimeEvents("s", [event("turn.completed", at + 30_000, { assistant })]);
}

/** What the engine holds of the same turn. */
const engineTurn = (number: number): ConversationItem[] => [
  {
    id: `u${number}`,
    turnId: `t${number}`,
    role: "user",
    content: prompt(`q${number}`),
    timestamp: minute(number + 0.1),
  },
  {
    id: `m${number}`,
    engineMessageId: `m${number}`,
    role: "assistant",
    content: `a${number}`,
    timestamp: minute(number + 0.2),
  },
];

describe("a page", () => {
  it("shows the turn under way, holds no more than its limit, and the next one goes on without a gap", async () => {
    // Six answered turns store twelve messages and the seventh only its question, which makes the
    // total of 13; the unfinished a7 is shown but not counted.
    for (let number = 1; number <= 6; number += 1) turn(number);
    turn(7, { answered: false });
    history = [1, 2, 3, 4, 5, 6].flatMap(engineTurn);
    for (const source of ["tovix", "opencode"]) {
      // With no runner to be had, the page comes from the stores alone. Both sources have to give
      // the same messages.
      start.mockResolvedValue({ runner: source === "tovix" ? null : live });
      const newest = await read({ limit: 4 });
      expect(newest).toMatchObject({
        source,
        total: 13,
        hasMore: true,
        projectionSource: "tovix-projection",
      });
      // The four newest stored messages are a5, q6, a6 and q7. The a7 from the events takes a
      // place, so a5 drops out and nextBefore has to lie where the older page picks it up again.
      expect(contents(newest)).toEqual(["q6", "a6", "q7", "a7"]);
      expect(newest.conversation.some((item) => "storedSeq" in item)).toBe(false);

      const older = await read({ limit: 50, before: newest.nextBefore });
      expect(contents(older)).toEqual([1, 2, 3, 4, 5].flatMap((number) => [`q${number}`, `a${number}`]));
      // With `before` set, the events are not read, so neither source nor projectionSource is
      // added.
      expect(older).not.toHaveProperty("projectionSource");
    }
  });

  it("doesn't show what was rewound, though the engine still holds it", async () => {
    for (const number of [1, 2, 3]) turn(number);
    runner = live;
    history = [1, 2, 3].flatMap(engineTurn);
    // Takes t2 and the later t3 out of the stored messages, while `history` keeps all three turns.
    messages.deleteFromTurn("s", "t2");
    expect(contents(await read())).toEqual(["q1", "a1"]);
    messages.deleteFromTurn("s", "t1");
    expect(contents(await read())).toEqual([]);
  });

  it("shows an answer that only the engine has, and stored messages that it never saw", async () => {
    messages.append("s", { role: "user", content: "from long ago", timestamp: minute(0) });
    turn(1);
    // Only the question is stored and the turn has no events, so a2 can come from nowhere but the
    // engine.
    messages.append("s", { role: "user", content: "q2", turnId: "t2", timestamp: minute(2) });
    runner = live;
    history = [1, 2].flatMap(engineTurn);
    const answer = await read();
    expect(contents(answer)).toEqual(["from long ago", "q1", "a1", "q2", "a2"]);
    // The engine's a2 names no turn; it has to take t2 from the question it answers.
    expect(answer.conversation[4]).toMatchObject({ turnId: "t2" });
  });

  it("tells how a turn went as it was stored: to the engine, a stopped one has failed", async () => {
    messages.append("s", { role: "user", content: "q1", turnId: "t1", timestamp: minute(1) });
    messages.append("s", {
      role: "assistant",
      content: "a1",
      turnId: "t1",
      timestamp: minute(1.2),
      record: {
        terminal: "turn.interrupted",
        assistantText: "a1",
        engineMessageId: "m1",
        durationMs: 9,
      } as object,
    });
    runner = live;
    // The engine's version of the same answer contradicts the stored record in both terminal and
    // durationMs, so the assertions show whose values win.
    const told: StoredTurnRecord = {
      terminal: "turn.failed",
      assistantText: "a1",
      durationMs: 1,
      tools: [{ id: "t" }],
    };
    history = engineTurn(1).map((item) =>
      item.role === "assistant" ? { ...item, failed: true, record: told } : item,
    );
    const [, answer] = (await read()).conversation;
    expect(answer).toMatchObject({ record: { terminal: "turn.interrupted", durationMs: 9 } });
    expect(answer).not.toHaveProperty("failed");
  });
});

it("leaves out a failed answer that was tried again, also when only the engine has a name for it", async () => {
  turn(1);
  const [, failure] = messages.getAll("s");
  // Dropping the record also drops engineMessageId, so the engine's m1 can't be matched to this
  // message by name. The events of t1 still hold a1, which must not bring it back either.
  messages.updateById(failure?.id ?? "", (message) => ({
    ...message,
    record: undefined,
    meta: { superseded: true },
  }));
  messages.append("s", { role: "assistant", content: "a2", turnId: "t2", timestamp: minute(1.9) });
  // No runner is set yet, so this read covers the stores and events without the engine.
  expect(contents(await read({ preferLocal: true }))).toEqual(["q1", "a2"]);
  runner = live;
  const [question = {}, failed = {}] = engineTurn(1);
  // The engine holds the retry as the same question asked again under a new id, at 1.6, between
  // the failure at 1.2 and the answer at 1.9.
  const again = { ...question, id: "u9", timestamp: minute(1.6) };
  const answer = { id: "m9", role: "assistant", content: "a2", timestamp: minute(1.9) };
  // The failure comes with empty content, so its text can't tell that it is the stored a1.
  history = [question, { ...failed, content: "", failed: true }, again, answer];
  expect(contents(await read())).toEqual(["q1", "a2"]);
});

it("shows a message that joined a running turn once", async () => {
  turn(1);
  const steer = { turnId: "t1", timestamp: minute(1.6), meta: { steer: true, steerSeq: 1 } };
  messages.append("s", { role: "user", content: "and also", ...steer });
  runner = live;
  // The engine's words for the joined message differ from the stored ones, so comparing texts
  // would not find the pair, and the message would show twice if it were taken over.
  history = [...engineTurn(1), { id: "u2", role: "user", content: prompt("x"), timestamp: minute(1.7) }];
  expect(contents(await read())).toEqual(["q1", "a1", "and also"]);

  // The engine answers each of the two; the turn has one answer, and the other words are among its steps.
  const interim = { id: "a0", role: "assistant", content: "half done", timestamp: minute(1.4) };
  const answer = engineTurn(1).slice(1);
  // The right side still reads the previous `history`, whose last item is the joined message. The
  // order becomes q1, the interim answer, the joined message, a1.
  history = [...engineTurn(1).slice(0, 1), interim, ...history.slice(-1), ...answer];
  expect(contents(await read())).toEqual(["q1", "a1", "and also"]);
});

describe("the engine", () => {
  // `runner` stays null in these cases, so only the options keep the engine from starting. The
  // second case also needs TOVIX_SESSION_SWITCH_EAGER_RESUME not to be "1", which would override
  // allowEngineSpawn.
  it.each([
    ["a read in passing", { preferLocal: true }, "tovix-local-first", true],
    ["a read that may not start it", { allowEngineSpawn: false }, "tovix-local-first", false],
    ["an older page", { before: 3 }, undefined, undefined],
  ])("isn't started for %s", async (_case, options, source, officialRefreshRecommended) => {
    turn(1);
    const answer = await read(options);
    expect(contents(answer)).toEqual(["q1", "a1"]);
    // The older page has no expected source, so the spread adds nothing and just `ok` is checked
    // for it.
    expect(answer).toMatchObject({ ok: true, ...(source && { source, officialRefreshRecommended }) });
    expect(start).not.toHaveBeenCalled();
  });

  it("is left to its work by a read of what is stored", async () => {
    turn(1);
    const getConversationPage = vi.fn();
    // The runner is live, so the read would ask it for its history if storedOnly did not come
    // first.
    runner = { isAlive: () => true, getConversationPage };
    expect(await read({ storedOnly: true })).toMatchObject({ ok: true, total: 2 });
    expect(getConversationPage).not.toHaveBeenCalled();
  });

  it("is started when its history is wanted, and may fail", async () => {
    turn(1);
    history = engineTurn(1);
    expect(await read()).toMatchObject({ source: "opencode" });
    // A failed start is only logged, and the answer is the stored one without a warning. Its
    // source "tovix" is there because the turn has events.
    start.mockRejectedValue(new Error("no engine"));
    expect(await read()).toMatchObject({ source: "tovix" });
    // A live engine that fails while it is read is reported, unlike one that could not be started:
    // the stored page comes with a warning and the error's message.
    runner = { isAlive: () => true, getConversationPage: () => Promise.reject(new Error("gone")) };
    const answer = await read();
    expect(answer).toMatchObject({
      source: "tovix-fallback",
      warning: "OPENCODE_MESSAGES_UNAVAILABLE",
      detail: "gone",
    });
    expect(contents(answer)).toEqual(["q1", "a1"]);
  });

  it("has no history of a conversation that never had an engine session", async () => {
    // Nothing is stored either, and an empty conversation is still ok, not NOT_FOUND.
    session = { id: "s", projectId: "p" };
    expect(await read()).toMatchObject({ ok: true, conversation: [] });
    expect(start).not.toHaveBeenCalled();
  });
});

it("answers for the active conversation without an id, and NOT_FOUND for an unknown one", async () => {
  expect(await read({}, null)).toMatchObject({ ok: true, sessionId: "s" });
  // An unknown id must not fall back to the active conversation; only a missing id does.
  expect(await read({}, "unknown")).toEqual({
    ok: false,
    error: "NOT_FOUND",
    sessionId: "unknown",
    conversation: [],
    total: 0,
    hasMore: false,
    before: null,
    nextBefore: null,
  });
});
