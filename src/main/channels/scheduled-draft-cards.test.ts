/*
 * Checks what becomes of draft cards when a button is pressed, when their time comes unanswered,
 * and when they are counted. The session and schedule managers are plain objects with just the
 * methods that the path under test calls, cast through `unknown`, so a new call in that path fails
 * here until the fake has it. Times are reckoned from the present moment, because the code under
 * test compares them with the real clock.
 */
import { expect, it, vi } from "vitest";
import type { ScheduledTaskDraft } from "../../shared/records/index.ts";
import { aDraftCard } from "../../shared/records/records-fixture.ts";
import type { ScheduledTaskManager } from "../schedules/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { ChannelContext } from "./context.ts";
import { confirmReminders, countOpenCards, createFromCard, rejectCard } from "./scheduled-draft-cards.ts";

/**
 * A negative number gives a time ahead: `secondsAgo(-600)` is ten minutes from now.
 */
const secondsAgo = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();

// The first card was offered 60 seconds before its time and pressed 30 seconds after it, so it is
// refused as late. The second was offered when its time had already been gone for 10 seconds; that
// doesn't count as late, and the scheduler gets to decide.
it.each([
  [90, "AI_DRAFT_INVALID_NEXT_RUN"],
  [20, "asked"],
])("a card offered %i seconds ago, whose time came 30 seconds ago, is answered with %s", (offered, error) => {
  const schedule = { type: "once", at: secondsAgo(30) } as const;
  const message = { meta: { scheduledDraft: aDraftCard({ schedule }, { createdAt: secondsAgo(offered) }) } };
  const sessions: unknown = { findMessage: () => message };
  // "asked" comes from nowhere but this `create`, so finding it in the answer proves that the
  // scheduler was reached.
  const scheduler: unknown = { list: () => [], create: () => ({ ok: false, error: "asked" }) };
  const choice = { sessionId: "s", projectId: "p", messageId: "m" };
  expect(createFromCard(sessions as SessionManager, scheduler as ScheduledTaskManager, choice)).toEqual({
    ok: false,
    error,
  });
});

it("when its time has come, an unanswered card makes or moves its reminder, and none does that was declined, wants work done or would end what repeats", () => {
  const at = secondsAgo(600);
  const offered = { reminds: true, schedule: { type: "once", at }, nextRunAt: at } as const;
  // A card that gives an existing task the offered time. `before` holds the values that the card
  // knows the task by, which decide whether it still counts as a reminder to be moved.
  const moving = (before: Partial<ScheduledTaskDraft>, taskId = "old") =>
    aDraftCard(offered, { change: { taskId, fields: ["schedule"], before } });
  // Each name becomes a message id below and says why its card is or isn't acted on. `later`
  // differs from `open` in its time alone, which isn't the `dueAt` that is confirmed.
  const cards = {
    open: aDraftCard(offered),
    declined: aDraftCard(offered, { status: "rejected" }),
    work: aDraftCard({ ...offered, reminds: false }),
    later: aDraftCard({ ...offered, nextRunAt: secondsAgo(-600) }),
    moved: moving({ schedule: { type: "once", at: secondsAgo(-900) } }),
    ending: moving({ schedule: { type: "daily", hour: 9, minute: 0 } }),
    idling: moving({ reminds: false }),
    overtaken: moving({ schedule: { type: "once", at: secondsAgo(-900) } }, "newer"),
    removing: aDraftCard(offered, { change: { taskId: "old", removes: true } }),
  };
  const messages = Object.entries(cards).map(([id, scheduledDraft]) => ({ id, meta: { scheduledDraft } }));
  const changed: unknown[] = [];
  // `updateMessageMeta` runs the update on empty facts and notes the card that results. Nothing is
  // written back, so the cards themselves stay as they were built.
  const sessions: unknown = {
    findById: () => ({ projectId: "p" }),
    getConversationPage: () => ({ conversation: messages }),
    findMessage: (_: string, wanted: string) => messages.find(({ id }) => id === wanted),
    updateMessageMeta: (_: string, id: string, update: (meta: object) => { scheduledDraft: object }) =>
      changed.push([id, update({}).scheduledDraft]),
  };
  const create = vi.fn(({ id }) => ({ ok: true, task: { id } }));
  const change = vi.fn((id) => ({ ok: true, task: { id } }));
  // The task "old" is missing here, so `moved` has nothing to be compared with and goes ahead.
  // "newer" now runs in 20 minutes while the card `overtaken` knows it as running in 15, so that
  // card would write over a later change.
  const list = () => [{ id: "newer", schedule: { type: "once", at: secondsAgo(-1200) } }];
  const scheduler: unknown = { create, change, list };
  const card = { sessionId: "s", dueAt: at };
  confirmReminders(sessions as SessionManager, scheduler as ScheduledTaskManager, card);
  expect(create.mock.calls).toMatchObject([[{ id: "sched_open", sessionId: "s", projectId: "p" }]]);
  expect(change.mock.calls).toEqual([
    ["old", expect.objectContaining({ schedule: offered.schedule, isOverdue: true }), {}, "s"],
  ]);
  // `overtaken` is written too, though no task was changed for it: it stays pending and shows from
  // then on what is newer.
  expect(changed).toMatchObject([
    ["open", { status: "created", taskId: "sched_open", isUnanswered: true }],
    ["moved", { status: "created", taskId: "old", isUnanswered: true }],
    ["overtaken", { status: "pending", change: { newer: {} } }],
  ]);
});

it("shows no replaced answers again, whichever button of a card is pressed", async () => {
  // A card from the agent has no text to send, so `rejectCard` never reaches `turns` and a context
  // with sessions alone is enough.
  const card = { id: "m", meta: { scheduledDraft: aDraftCard({}, { source: "agent" }) } };
  const answer = { id: "new" };
  const sessions: unknown = {
    // The same pending card is found each time and updates are dropped, so the second button isn't
    // refused because of the first.
    findMessage: () => card,
    updateMessageMeta: () => null,
    getConversationPage: () => ({ conversation: [{ id: "old", meta: { superseded: true } }, answer, card] }),
  };
  const scheduler: unknown = { list: () => [], create: () => ({ ok: true, task: { id: "t" } }) };
  const choice = { sessionId: "s", projectId: "p", messageId: "m" };
  const shown = { ok: true, conversation: [answer, card] };
  expect(createFromCard(sessions as SessionManager, scheduler as ScheduledTaskManager, choice)).toMatchObject(
    shown,
  );
  expect(await rejectCard({ sessions } as ChannelContext, choice)).toMatchObject(shown);
});

it("counts a waiting card where its conversation is, forgets none while that is away, and lists tasks without them when messages can't be read", () => {
  const kept: boolean[] = [];
  const scheduler: unknown = {
    // Filters as it is told to and notes each verdict in `kept`, since a card that is dropped here
    // would be forgotten.
    openCards: (isOpen: (card: object) => boolean) =>
      [
        { sessionId: "here", messageId: "m" },
        { sessionId: "away", messageId: "n" },
      ].filter((card) => {
        kept.push(isOpen(card));
        return kept.at(-1);
      }),
  };
  const findMessage = vi.fn(() => ({ meta: { scheduledDraft: aDraftCard() } }));
  const sessions: unknown = {
    findById: (id: string) => (id === "here" ? { projectId: "p" } : null),
    findMessage,
  };
  const count = () => countOpenCards(sessions as SessionManager, scheduler as ScheduledTaskManager);
  // Both cards are kept, yet one is counted: the conversation "away" can't be found, so there is
  // no workspace to show its card under.
  expect([count(), kept]).toEqual([[{ sessionId: "here", projectId: "p", count: 1 }], [true, true]]);
  // The error arises inside the callback given to `openCards`, for the card "here";
  // `countOpenCards` must turn it into an empty list.
  findMessage.mockImplementation(() => {
    throw new Error("database disk image is malformed");
  });
  expect(count()).toEqual([]);
});
