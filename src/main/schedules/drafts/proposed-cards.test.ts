/*
 * Checks the way from tool events to a card, and from a card to the change that its button makes.
 * The first test feeds events to the observer; the others put proposals through cardOfProposal
 * against a scope with a single stored task. Nothing is kept between those calls: a test that
 * needs an earlier card passes it in as the open one. Expected results are mostly the fields a
 * card would change, or the newer words it has to show first.
 */
import { expect, it } from "vitest";
import type { ListedTask } from "../../../shared/channels/index.ts";
import type { ScheduledDraftCard, TaskHome } from "../../../shared/records/index.ts";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import type { TaskWords } from "../task-words.ts";
import { cardOfProposal, createProposalObserver, fieldsOfCard, overtakenChange } from "./proposed-cards.ts";

/**
 * Gives the start at index 0 and the end at index 1, so that a test can interleave several calls.
 * The result is packed as JSON text under "content", because the observer parses it from there.
 */
const call = (id: string, name: string, result: unknown) =>
  [
    { type: "tool.started", payload: { id, name } },
    { type: "tool.done", payload: { id, status: "done", result: { content: JSON.stringify(result) } } },
  ] as unknown as RuntimeEvent[];

it("makes a card of each sound call of the agent's tool, and of nothing else", () => {
  const taken: unknown[] = [];
  const observe = createProposalObserver((...given) => taken.push(given));
  const proposal = { title: "Rent", prompt: "Pay the rent", schedule: { type: "daily", hour: 9 } };
  observe("s", call("1", "tovix_tb_tovix_schedule_card", { ok: true, proposal }));
  // An answer that is not ok is stored as null, which frees its place in the queue without handing
  // anything on.
  observe("s", call("2", "tovix_tb_tovix_schedule_card", { ok: false, error: "INVALID_SCHEDULE" }));
  observe("s", call("3", "somebody_tovix_schedule_card", { ok: true, proposal }));
  expect(taken).toEqual([["s", proposal]]);

  const [first, second, lost] = ["4", "5", "6"].map((id) =>
    call(id, "tovix_tb_tovix_schedule_card", { ok: true, proposal: { title: id } }),
  );
  // The starts arrive as 6, 4, 5, and the observer's map keeps that order. Call 6 never gets an
  // end.
  observe(
    "s",
    [lost, first, second].flatMap((events) => events?.[0] ?? []),
  );
  // Both ends arrive, 5 before 4, yet nothing is handed on: the loop stops at 6, which still runs
  // at the head of the map.
  observe(
    "s",
    [second, first].flatMap((events) => events?.[1] ?? []),
  );
  // The end of the turn lets the loop pass over 6 and drop it. Then 4 and 5 follow in the order of
  // their starts, not of their ends.
  observe("s", [{ type: "assistant.final", payload: {} }] as unknown as RuntimeEvent[]);
  expect(taken.slice(1)).toEqual([
    ["s", { title: "4" }],
    ["s", { title: "5" }],
  ]);
});

/**
 * The minute is spelled out because changed fields are found by strict deep comparison, where a
 * key that only one side has counts as a difference.
 */
const daily = (hour: number) => ({ type: "daily", hour, minute: 0 }) as const;
const task = { title: "Inspector", prompt: "He comes", reminds: true, schedule: daily(15) };

/**
 * Builds a card against a scope that knows only the task "t". The open card is found under "t" or
 * under "open", the latter for a card whose task does not exist yet.
 */
function cardOf(
  proposal: object,
  given: { task?: object; open?: ScheduledDraftCard; former?: readonly TaskWords[] } = {},
) {
  // Enabled and with a conversation, since a paused task or one without its conversation adds
  // fields to the change that nobody named.
  const stored = { ...task, id: "t", enabled: true, hasConversation: true, ...given.task } as ListedTask;
  const scope = {
    ...{ sessionId: "s", projectId: "p" },
    findTask: (id: string) => (id === "t" ? stored : undefined),
    formerWords: () => given.former ?? [],
    doerOf: ({ characterId }: TaskHome) => characterId,
    otherDoerOf: ({ characterId }: TaskHome) => characterId || undefined,
    takeOpenCard: (id: string) => (id === "t" || id === "open" ? given.open : undefined),
  };
  return cardOfProposal(proposal, scope, Date.now());
}

it("makes a new task's card of a whole proposal only, and removes only a task that is there", () => {
  const whole = { title: "Rent", prompt: "Pay the rent", schedule: daily(9) };
  expect(cardOf({ ...whole, taskId: "made up" })).toMatchObject({
    ...{ status: "pending", source: "agent" },
    draft: { prompt: "Pay the rent", scheduleText: "Daily at 09:00", sessionId: "s" },
  });
  const open = cardOf(whole) ?? undefined;
  const taskIdOf = (taskId: string) => cardOf({ ...whole, taskId }, { open })?.taskId;
  // An id is kept on a new task's card only when an open card was found under it; a made-up one is
  // dropped.
  expect(["open", "made up"].map(taskIdOf)).toEqual(["open", undefined]);
  const reminder = cardOf({ ...whole, reminds: true }) ?? undefined;
  // The second proposal does not name "reminds", so it comes from the open card; without that card
  // it would be false.
  expect(cardOf({ ...whole, taskId: "open" }, { open: reminder })?.draft.reminds).toBe(true);
  expect(cardOf({ taskId: "t", removes: true })).toMatchObject({
    ...{ change: { taskId: "t", removes: true }, draft: { title: "Inspector" } },
  });
  // Its words are for the user alone.
  const ofOther = { task: { knowsPrivate: true, sessionId: "hr" } };
  // The task belongs to conversation "hr" and the card to "s", so both a removal and a change are
  // marked.
  for (const proposal of [{ removes: true }, { schedule: daily(9) }])
    expect(cardOf({ ...proposal, taskId: "t" }, ofOther)?.change).toMatchObject({ isPrivate: true });
  // An empty schedule normalizes to null and so is missing. A removal of an unknown task must not
  // fall through to a new card, though its other fields are complete.
  for (const unsound of [
    { ...whole, schedule: {} },
    { ...whole, taskId: "gone", removes: true },
  ])
    expect(cardOf(unsound)).toBeNull();
});

it("says who does a task, and leaves one that goes on from another with that one's character", () => {
  const home = { projectId: "p", sessionId: "mornings", characterId: "Coach" };
  const after = { title: "Up", prompt: "Wake me", schedule: daily(8) };
  const followed = cardOf({ ...after, follows: "t" }, { task: home }) ?? undefined;
  expect(followed).toMatchObject({ home, doneBy: "Coach" });
  expect(followed).not.toHaveProperty("change");
  // The later proposal no longer says what it follows; the home comes from the open card.
  const later = cardOf({ ...after, taskId: "open", schedule: daily(9) }, { open: followed });
  expect(later).toMatchObject({ home, doneBy: "Coach" });
  expect(cardOf({ taskId: "t", removes: true }, { task: home })).toMatchObject({ doneBy: "Coach" });
  expect(cardOf(after, { task: home })).not.toHaveProperty("doneBy");
});

it("hands a task to the character that the user names, with all else as it is, also in a later card", () => {
  const handed = cardOf({ taskId: "t", characterId: "Daisy" }, { task: { characterId: "Coach" } });
  // No field differs and none was named, so the list is empty. The card still has an effect
  // through the character alone.
  expect(handed).toMatchObject({ doneBy: "Daisy", change: { characterId: "Daisy", fields: [] } });
  // The character is taken over from the open card's change. That card's empty field list lends no
  // words, so only the schedule is listed.
  const later = cardOf({ taskId: "t", schedule: daily(9) }, { open: handed ?? undefined });
  expect(later).toMatchObject({ doneBy: "Daisy", change: { characterId: "Daisy", fields: ["schedule"] } });
  const fresh = { title: "Quiz", prompt: "Ask me ten words", schedule: daily(20), characterId: "Daisy" };
  expect(cardOf(fresh)).toMatchObject({
    ...{ doneBy: "Daisy", home: { projectId: "p", sessionId: "s", characterId: "Daisy" } },
  });
});

it("changes of a task what was asked for since the last click, and nothing that is merely named again", () => {
  const changes = (proposal: object, given: Parameters<typeof cardOf>[1] = {}) => {
    const card = cardOf({ taskId: "t", ...proposal }, given);
    return card && fieldsOfCard(card);
  };
  const earlier = cardOf({ taskId: "t", schedule: daily(11) }) ?? undefined;
  const removal = cardOf({ taskId: "t", removes: true }) ?? undefined;
  expect(changes({ ...task, schedule: daily(11) })).toEqual({ schedule: daily(11) });
  expect(changes({ prompt: "Folder!" }, { open: earlier })).toEqual({
    ...{ prompt: "Folder!", schedule: daily(11) },
  });
  // 15 is what the task has already, so naming it cancels the 11 of the open card and leaves the
  // prompt alone.
  expect(changes({ prompt: "Folder!", schedule: daily(15) }, { open: earlier })).toEqual({
    prompt: "Folder!",
  });
  // Here nothing would differ from the task any more. The card then lists what was named, rather
  // than nothing.
  expect(changes({ schedule: daily(15) }, { open: earlier })).toEqual({ schedule: daily(15) });
  // A card that removes lends none of its words to the next one.
  expect(changes({ prompt: "Folder!" }, { open: removal })).toEqual({ prompt: "Folder!" });
  // Its time makes a paused one run again.
  const paused = { task: { enabled: false } };
  expect(changes({ ...task, title: "He" }, paused)).toEqual({ title: "He", schedule: daily(15) });
  // It runs again, so the card names all of it.
  expect(changes({ title: "He" }, { task: { hasConversation: false } })).toEqual({ ...task, title: "He" });
});

it("keeps a condition with a new time, until an empty one takes it away", () => {
  const onlyIf = "it is no holiday";
  const conditional = { schedule: { ...daily(15), onlyIf } };
  const due = (schedule: object, given: Parameters<typeof cardOf>[1]) =>
    cardOf({ taskId: "t", schedule }, given)?.draft.schedule;
  expect(due(daily(7), { task: conditional })).toEqual({ ...daily(7), onlyIf });
  // An empty condition is neither null nor undefined, so it displaces the standing one, and
  // normalizing leaves no such key.
  expect(due({ ...daily(7), onlyIf: "" }, { task: conditional })).toEqual(daily(7));
  const open = cardOf({ taskId: "t", ...conditional }) ?? undefined;
  // The stored task has no condition here; it comes from the open card, whose schedule goes before
  // the stored one.
  expect(due(daily(7), { open })).toEqual({ ...daily(7), onlyIf });
  const ofNew = cardOf({ prompt: "List the lessons", ...conditional }) ?? undefined;
  const again = { taskId: "open", prompt: "List the lessons", schedule: daily(7) };
  expect(cardOf(again, { open: ofNew })?.draft.schedule).toEqual({ ...daily(7), onlyIf });
});

it("shows what a card would undo before it does so, also when a newer card has taken the old words in", () => {
  const card = cardOf({ taskId: "t", prompt: "He comes, without Ann" });
  if (!card) throw new Error("no card");
  const newer = { ...task, prompt: "He comes to room 9" };
  // Time and title have moved, but the card writes only the prompt, which still reads as it did
  // when the card was made.
  expect(overtakenChange(card, { ...task, schedule: daily(8), title: "He" })).toBeNull();
  // The task already says what the card would write, so nothing is lost.
  expect(overtakenChange(card, { ...task, prompt: "He comes, without Ann" })).toBeNull();
  const change = overtakenChange(card, newer);
  expect(change).toMatchObject({ newer: { prompt: newer.prompt } });
  // Whether the user has pressed it or not.
  for (const open of [card, { ...card, ...(change && { change }) }]) {
    // The proposal names only a time, so the prompt is carried over together with the words it was
    // first based on, "He comes". Taking the task's present words as its base would hide that room
    // 9 gets lost.
    const next = cardOf({ taskId: "t", schedule: daily(10) }, { task: newer, open });
    expect(next?.change?.newer).toEqual({ prompt: newer.prompt });
    expect(next && overtakenChange(next, newer)).toBeNull();
    // Having shown room 9 does not cover room 8: each further state has to be shown again.
    expect(next && overtakenChange(next, { ...newer, prompt: "To room 8" })).toMatchObject({
      newer: { prompt: "To room 8" },
    });
  }
  // This time the agent names the prompt itself, so its base is the task as it stands now and
  // there is nothing to warn of.
  const aware = cardOf({ taskId: "t", prompt: "To room 9, without Ann" }, { task: newer, open: card });
  expect([aware?.change?.newer, aware && overtakenChange(aware, newer)]).toEqual([undefined, null]);
});

it("shows what the task says now beside words that were written from an older state, and only then", () => {
  const first = "Write a post with our prices: kids class 50 €, adults 80 €";
  const second = first.replace("50", "52");
  const now = { ...task, prompt: second.replace("80", "85"), schedule: daily(10) };
  // Two older states: the kids class goes from 50 to 52, then the adults from 80 to 85 and the
  // hour from 9 to 10.
  const former = [{ prompt: second }, { prompt: first, schedule: daily(9) }];
  const more = ". Trial lessons are free";
  const cases: [proposal: TaskWords, newer: TaskWords | undefined][] = [
    [{ prompt: first + more }, { prompt: now.prompt }],
    [{ prompt: second + more }, { prompt: now.prompt }],
    [{ prompt: now.prompt + more }, undefined],
    [{ prompt: now.prompt.replace("52", "54") }, undefined],
    [{ prompt: now.prompt + more, schedule: daily(9) }, { schedule: daily(10) }],
    [{ schedule: daily(11) }, undefined],
    // Back to what it was, or nearly, as the user has asked.
    [{ schedule: daily(9) }, undefined],
    [{ ...now, prompt: second }, undefined],
  ];
  for (const [proposal, newer] of cases) {
    const card = cardOf({ taskId: "t", ...proposal }, { task: now, former });
    // The proposal stands on both sides so that a failure tells which case it was.
    expect([proposal, card?.change?.newer]).toEqual([proposal, newer]);
    // It has been shown, so one press saves the card's words.
    expect(card && overtakenChange(card, now)).toBeNull();
  }
  // What others have added resembles what the agent adds.
  const added = { ...task, prompt: `${first}. Trial lessons are free` };
  const drinks = { taskId: "t", prompt: `${first}. Drinks are free` };
  // The old text is still recognized as the base, although "are free" also occurs in what others
  // have added.
  expect(cardOf(drinks, { task: added, former: [{ prompt: first }] })?.change?.newer).toEqual({
    prompt: added.prompt,
  });
  const chinese = { prompt: "每周一写一篇价目：儿童课50元" };
  const raised = { ...task, prompt: "每周一写一篇价目：儿童课52元" };
  const card = cardOf(
    { taskId: "t", prompt: `${chinese.prompt}，试听免费` },
    { task: raised, former: [chinese] },
  );
  // Chinese puts no spaces between words, so the base has to be recognized without them: 50 became
  // 52, and the proposal still says 50.
  expect(card?.change?.newer).toEqual({ prompt: raised.prompt });
});
