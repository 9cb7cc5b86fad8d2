/*
 * Checks the exact wording that reaches the model about cards, pressed buttons and changed tasks
 * from between two answers of the engine. Hand-built messages go in, and the text that comes back
 * is split into lines, of which the first is a heading that most comparisons skip. What `engine`
 * holds in a message's meta drives the cases: null in a completed turn marks the application's own
 * answer, an object marks the engine's, and the position and start time of the last such turn
 * decide what still counts as news.
 */
import { expect, it } from "vitest";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import type { ChangedTask } from "../model/index.ts";
import { tellChangedTasks, tellOwnAnswers } from "./own-answers.ts";

const draft = { title: "Timesheet", schedule: { type: "daily", hour: 15, minute: 0 } };
/**
 * The id is made of role and turn, so a card without a `change` gets a task id such as
 * sched_assistant-3. No timestamp is set; a missing one counts as time 0.
 */
const said = (role: string, turnId: string, content: string, meta: object = {}) =>
  ({ id: `${role}-${turnId}`, role, turnId, content, meta }) as ConversationMessage;
const own = { terminal: "turn.completed", engine: null };
const card = (turnId: string, status: string, more: object = {}) =>
  said("assistant", turnId, "Please confirm", { ...own, scheduledDraft: { status, draft, ...more } });

// The engine's answer in turn 2 is the dividing line: card 1 lies before it, still pending, and is
// left out. Turn 5 failed, so it is no own answer. Card 4 has no question in the list and
// therefore starts with "a card" instead of "To".
it("tells the model of what was answered without it since its last turn, and how each card stands", () => {
  const told = tellOwnAnswers([
    card("1", "pending"),
    said("assistant", "2", "Done.", { terminal: "turn.completed", engine: {} }),
    said("user", "3", "Every day at three, my timesheet"),
    card("3", "pending"),
    card("4", "created"),
    card("late", "created", { isUnanswered: true }),
    said("assistant", "5", "", { terminal: "turn.failed", engine: null }),
  ]).split("\n");
  expect(told.slice(1)).toEqual([
    expect.stringMatching(
      /^- To "Every day at three.*\(Daily at 15:00\), taskId sched_assistant-3\..* not pressed/,
    ),
    expect.stringMatching(/^- a card .*sched_assistant-4\..* confirmed/),
    expect.stringMatching(/sched_assistant-late\. The user had not pressed .* went off all the same\.$/),
  ]);
  expect(tellOwnAnswers([said("user", "1", "hello")])).toBe("");
});

// The last engine turn began at 09:02, with the user's message and not with the answer at 09:03.
// The press at 09:01 is old news, the ones at 09:04 are told.
it("tells of an older card that the user has pressed since the last turn began", () => {
  const at = (minute: number) => `2026-12-28T09:0${minute}:00.000Z`;
  const pressed = (turnId: string, updatedAt: string, state: object = {}) => {
    const { meta, ...message } = card(turnId, "created");
    return {
      ...message,
      meta: { ...meta, scheduledDraft: { ...meta?.scheduledDraft, updatedAt, ...state } },
    };
  };
  // Still pending, but `newer` makes it count like a pressed card, and its task id comes from
  // `change`.
  const overtaken = { status: "pending", change: { taskId: "sched_old", newer: { prompt: "To room 9" } } };
  const told = tellOwnAnswers([
    pressed("1", at(1)),
    pressed("2", at(4)),
    pressed("2", at(4), overtaken),
    { ...said("user", "3", "Yes, please"), timestamp: at(2) },
    { ...said("assistant", "3", "Press the button.", { engine: {} }), timestamp: at(3) },
  ] as ConversationMessage[]).split("\n");
  expect(told.slice(1)).toEqual([
    expect.stringMatching(/sched_assistant-2\..* confirmed/),
    expect.stringMatching(/sched_old\..* Nothing was saved.*holds both/),
  ]);
});

// The name stands in the title and in the condition, so both have to be kept out of the line.
it("names no words of a task on whose card they stand for the user alone", () => {
  const schedule = { ...draft.schedule, onlyIf: "Ann is ill" };
  const change = { taskId: "sched_hr", isPrivate: true };
  const scheduledDraft = { status: "created", change, draft: { title: "Call Ann", schedule } };
  const told = tellOwnAnswers([said("assistant", "1", "", { ...own, scheduledDraft })]);
  expect(told).toMatch(/kept-private-by-the-user \(Daily at 15:00\), taskId sched_hr\..* confirmed/);
  expect(told).not.toContain("Ann");
});

// 09:00 UTC is still the 9th at ten hours behind UTC, so either day passes, whatever the zone of
// the machine.
it("names the day of a card so that no country reads another one", () => {
  const schedule = { type: "once", at: "2027-04-10T09:00:00.000Z" };
  const once = said("assistant", "1", "", {
    ...own,
    scheduledDraft: { status: "pending", draft: { title: "VAT", schedule } },
  });
  expect(tellOwnAnswers([once])).toMatch(/Once at 2027-04-(?:09|10)T/);
});

// The prompt has 735 characters and its new part stands at the very end, so a cut at the 300 that
// hold for quoted titles would lose it.
it("gives the model the whole new text of a task that the user has changed since its last turn began", () => {
  const at = "2026-12-28T09:02:00.000Z";
  const prompt = `${"Our prices. ".repeat(60)}Kids class 52 €`;
  const changed = [{ taskId: "sched_1", title: "Monday post", now: { prompt, schedule: draft.schedule } }];
  const messages = [
    { ...said("user", "1", "Every monday our prices"), timestamp: at },
    said("assistant", "1", "Press the button.", { engine: {} }),
  ] as ConversationMessage[];
  // Hands out the change only when asked for one exact moment, which proves where the last turn is
  // taken to begin.
  const told = (since: number) =>
    tellChangedTasks(messages, (time) => (time === since ? (changed as ChangedTask[]) : []));
  expect(told(Date.parse(at)).split("\n")[1]).toBe(
    `- "Monday post", taskId sched_1: ${JSON.stringify({ prompt, when: "Daily at 15:00" })}`,
  );
  expect(told(0)).toBe("");
});
