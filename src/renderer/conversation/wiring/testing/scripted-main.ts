/*
 * Plays the main process for a page under test, from one mutable state that tests share. Requests
 * take an answer from `main.answers` first, then a default, then a bare ok. Pushes go the other
 * way, straight to the listeners held by `globalThis.fakeMain`, which must exist before this
 * module is evaluated.
 */
import type {
  AssistantClient,
  ConversationPageOptions,
  FullState,
} from "../../../../shared/channels/index.ts";
import type { ConversationMessage, TimelineEntry } from "../../../../shared/records/index.ts";
import { aSessionSummary } from "../../../../shared/records/records-fixture.ts";
import type { RuntimeEvent, RuntimeEventType } from "../../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";

/**
 * Parameters typed `never[]` let answers with any parameters fit in one record; the call below
 * casts to match.
 */
type Answers = Partial<Record<string, (...values: never[]) => unknown>>;

const START = Date.parse("2026-01-05T09:00:00Z");

/** A conversation of so many turns, a minute each. */
export function turns(count: number, name = "t"): ConversationMessage[] {
  // `turns(2, "b")` gives four messages: b1 asked at 09:00:00 and answered at 09:00:09, b2 at
  // 09:01:00 and 09:01:09. A count of 0 gives none.
  return Array.from({ length: count }, (_, index): ConversationMessage[] => {
    const turnId = `${name}${index + 1}`;
    const at = (seconds: number) => new Date(START + index * 60_000 + seconds * 1000).toISOString();
    const answer = `Answer ${turnId}`;
    const timeline: TimelineEntry[] = [{ id: "text", kind: "text", text: answer, ts: START, status: "done" }];
    const record = { turnId, engineMessageId: `engine-${turnId}`, assistantText: answer, timeline };
    return [
      { id: `${turnId}-u`, role: "user", content: `Question ${turnId}`, turnId, timestamp: at(0) },
      { id: `${turnId}-a`, role: "assistant", content: answer, turnId, timestamp: at(9), record },
    ];
  }).flat();
}

/** What the main process of a test holds. A test may change it, and put its own answers first. */
export const main = {
  answers: {} as Answers,
  messages: { a: turns(3, "a"), b: turns(2, "b") } as Record<string, ConversationMessage[]>,
  state: {
    activeProjectId: "review",
    activeSessionId: "a",
    projects: [
      {
        id: "review",
        name: "Quarterly review",
        path: "/home/ana/review",
        sessions: [
          aSessionSummary({ id: "a", title: "Revenue by region, Q3" }),
          aSessionSummary({ id: "b", title: "供应商合同风险对比" }),
        ],
      },
      {
        id: "thesis",
        name: "Thesis",
        path: "/home/ana/thesis",
        sessions: [aSessionSummary({ id: "c", title: "Chapter 3" })],
      },
    ],
    conversation: [],
    runtime: { sessions: {} },
    runnerSessionIds: [],
    agent: { ok: true, ready: true, cliPath: null },
    models: [],
    permissions: { activeModeId: "ask", modes: [] },
    setupHint: null,
    homeFolder: "/home/ada",
    busy: false,
  } as FullState,
};

/** The page that ends before a message, as the main process cuts it: cursors are message numbers from 1. */
function pageOf(sessionId: string, { before, limit = 50 }: ConversationPageOptions = {}) {
  const all = main.messages[sessionId] ?? [];
  // With 6 messages, `before` 5 and `limit` 2, `end` is 4 and `start` 2: messages 3 and 4 come
  // back, and `nextBefore` is 3. Asking before 3 gives messages 1 and 2 and a null cursor. Without
  // `before`, the page ends at the newest message.
  const end = before ? before - 1 : all.length;
  const start = Math.max(0, end - limit);
  return {
    ok: true,
    conversation: structuredClone(all.slice(start, end)),
    total: all.length,
    hasMore: start > 0,
    nextBefore: start > 0 ? start + 1 : null,
    source: "tovix-local-first",
  };
}

const answers: Answers = {
  listRunningJobs: () => ({ ok: true, jobs: [] }),
  getLocale: () => ({ ok: true, locale: "en" }),
  // A copy, so the page cannot change the script's state through what it was given.
  getFullState: () => structuredClone(main.state),
  getSessionConversation: pageOf,
  openChanges: () => ({ ok: true, changes: [] }),
  listMemoryProposals: () => ({ ok: true, proposals: [] }),
  getRuntimeSnapshot: () => ({ ok: false, error: "SESSION_ID_REQUIRED" }),
  switchSession: (id: string) => {
    // Kept, so that a later `getFullState` names the same conversation.
    main.state.activeSessionId = id;
    return { ok: true, sessionId: id };
  },
};

/** Tells the page something, as the main process does. */
export function push(member: keyof AssistantClient, payload: unknown): void {
  // Listeners run before `push` returns; without one, nothing happens.
  for (const listener of globalThis.fakeMain.listeners[member] ?? []) listener(payload);
}

/**
 * Counts on across conversations and turns, so no event number or id comes twice.
 */
let numbers = 0;

/** Pushes events of one turn, each with its type and payload. */
export function pushEvents(
  sessionId: string,
  turnId: string | null,
  ...events: [type: RuntimeEventType, payload?: LooseRecord][]
): void {
  const numbered = events.map(([type, payload = {}]) => {
    numbers += 1;
    return { type, payload, sessionId, turnId, seq: numbers, ts: Date.now(), id: `e${numbers}` };
  });
  // All events go out as one batch, numbered by its last event: two events in a first call get 1
  // and 2, and the batch 2.
  push("onRuntimeEvents", { sessionId, batchSeq: numbers, events: numbered as unknown as RuntimeEvent[] });
}

// Looked up at each call, so an answer that a test replaces midway counts from the next request.
globalThis.fakeMain.answer = (member, values) =>
  (main.answers[member] ?? answers[member] ?? (() => ({ ok: true })))(...(values as never[]));
