/*
 * Plays the main process for browser tests of the conversation view: it builds stored messages,
 * hands them out in pages and sends runtime events. `start` connects the view and must have run
 * before `open` or `push`, since the view draws with what `connectView` got. `open` keeps the full
 * list in `stored` and gives the store its newest part; `loadOlder` later cuts earlier pages out
 * of the same list. Events from `push` go to the runtime store, whose subscription redraws the
 * active conversation. `open`, `loadOlder` and `push` work on the one conversation "s".
 */
import { buildTaskPrompt } from "../../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../../shared/records/index.ts";
import type { RuntimeEvent, RuntimeEventType } from "../../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { el, initAppearance, initI18n, store } from "../../../base/index.ts";
import { createTurnArticles } from "../../../live-turn/article/index.ts";
import { mergeOlderConversationPage, runtimeStore } from "../../../live-turn/index.ts";
import { renderGeneratedMedia } from "../../../live-turn/payload/index.ts";
import { renderProcess } from "../../../live-turn/process/index.ts";
import { renderTurnPromptsSlot } from "../../../live-turn/prompts/index.ts";
import * as status from "../../../live-turn/status/index.ts";
import * as view from "../index.ts";

export * from "../../../base/index.ts";
export * from "../../minimap/index.ts";
export * from "../index.ts";
export { runtimeStore };

/**
 * A fixed start makes the times in the page predictable: turn t1 begins one minute later, at 08:01
 * UTC.
 */
const START = Date.parse("2025-01-01T08:00:00Z");
const PAGE = 50;

/**
 * Built with the real prompt builder, so that the view can read title, instruction and condition
 * back out of the message text.
 */
const BOOKINGS_RUN = buildTaskPrompt({
  title: "New bookings",
  prompt: "Look in the mail for new bookings, and tell the user which ones.",
  dueAt: "2025-01-01T08:00:00Z, Wednesday",
  onlyIf: "there is a new booking",
});

/** What the main process has stored of the conversation "s", oldest first. */
let stored: ConversationMessage[] = [];

/** How long the main process takes for a page of older messages. */
export const older = { arrives: Promise.resolve() };

const articles = createTurnArticles({
  ...status,
  renderGeneratedMedia,
  renderProcess,
  renderTurnPromptsSlot,
  renderResultBlocks: () => undefined,
});

/** Answers with more or less in them, in turns of a minute each. */
export function turns(
  count: number,
  answer = "The **North** missed its plan.",
  from = 0,
): ConversationMessage[] {
  // `turns(2, "x", 5)` gives ut5, at5, ut6 and at6, with t5 asked at 08:05:00 and answered at
  // 08:05:09. `from` keeps ids and times apart when several lists are joined.
  return Array.from({ length: count }, (_, index): ConversationMessage[] => {
    const turnId = `t${from + index}`;
    const at = START + (from + index) * 60_000;
    const record = {
      turnId,
      startedAt: at,
      endedAt: at + 9000,
      assistantText: answer,
      terminal: "turn.completed" as const,
    };
    return [
      { id: `u${turnId}`, role: "user", content: `Question ${turnId}`, turnId, timestamp: time(at) },
      {
        id: `a${turnId}`,
        role: "assistant",
        content: answer,
        turnId,
        timestamp: time(at + 9000),
        record: {
          ...record,
          timeline: [{ id: `x${turnId}`, kind: "text", text: answer, ts: at, status: "done" }],
        },
      },
    ];
  }).flat();
}

/** Turns that a schedule began, with the same answer each. */
export const runs = (count: number, answer: string, from: number): ConversationMessage[] =>
  turns(count, answer, from).map((message) =>
    message.role === "user" ? { ...message, content: BOOKINGS_RUN } : message,
  );

const time = (ms: number) => new Date(ms).toISOString();

/** Shows the conversation "s" with the latest page of what is stored. */
export async function open(messages: ConversationMessage[], loaded = PAGE): Promise<void> {
  stored = messages;
  store.set("activeSessionId", "s");
  // The store gets copies, so nothing done to its messages changes `stored`.
  runtimeStore.syncCommittedMessages("s", structuredClone(messages.slice(-loaded)));
  view.showSessionMessages("s");
  view.renderConversation("s", { force: true, forceScrollBottom: true });
}

async function loadOlder(): Promise<boolean> {
  const known = runtimeStore.getRuntimeSession("s").committedMessages;
  // What is known must be the newest end of `stored`, because its length alone tells where it
  // begins. With 180 stored and 50 known, `start` is 130 and the page is 80 to 129.
  const start = stored.length - known.length;
  if (start <= 0) return false;
  // A test can put a promise of its own here and so decide when the page arrives.
  await older.arrives;
  const page = structuredClone(stored.slice(Math.max(0, start - PAGE), start));
  const merged = mergeOlderConversationPage(page, known);
  runtimeStore.syncCommittedMessages("s", merged);
  view.renderConversation("s", { preserveScroll: true, windowCount: merged.length });
  return true;
}

let seq = 0;
let batchSeq = 0;
/** Pushes events of the conversation "s", as the main process does. */
export function push(turnId: string, ...events: [RuntimeEventType, LooseRecord?][]): void {
  batchSeq += 1;
  const batch = events.map(([type, payload = {}]) => {
    seq += 1;
    // 100,000,000 ms is a good 1,666 turns of a minute, so pushed events are later than the stored
    // messages of shorter conversations, and `seq` keeps them a millisecond apart.
    const at = START + 100_000_000 + seq;
    return {
      schemaVersion: 1,
      id: `e${seq}`,
      type,
      sessionId: "s",
      turnId,
      seq,
      payload,
      ts: at,
      source: "test",
    };
  });
  runtimeStore.applyRuntimeBatch({ sessionId: "s", batchSeq, events: batch as unknown as RuntimeEvent[] });
}

/** Connects the region as the start of the page does it. */
export async function start(): Promise<void> {
  await initI18n();
  initAppearance();
  view.connectView({
    articles,
    loadOlderConversationForSession: loadOlder,
    syncComposerForActiveSession: () => undefined,
    updateTopbarTitles: () => undefined,
    appendArticleActions: (article) => article.append(el("div", "assistant-article-actions")),
    appendScheduledDraftArticle(_sessionId, message, before, key) {
      const card = el("article", "assistant-turn-article scheduled-draft-article", {
        "data-message-key": key,
      });
      card.textContent = String(message.content);
      view.messageListOf("s")?.insertBefore(card, before);
    },
    arrangeScheduledDrafts: () => undefined,
  });
  view.initMessageUi();
  // The active conversation is read at each notice, so a switch needs no new subscription.
  runtimeStore.subscribeRuntime(() => view.renderRuntimeForSession(store.get("activeSessionId") ?? ""));
}
