/*
 * Follows scheduled tasks and reminders through the running application, from a wish in the chat
 * or the dialog to the run and its removal. Scripted replies play the model, and the tests compare
 * three views: the cards on the page, the task list from the client, and the requests that reached
 * the gateway. All tests share one application and one gateway, and the conversation variable is
 * replaced by some of them. They therefore depend on their order: tasks left by one test are
 * counted by a later one, and the last test moves the workspace folder away.
 */
import { renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ScheduledTaskDraft } from "../../src/shared/records/index.ts";
import { endRun, type RunningApplication, startApplication } from "../bench/application.ts";
import { farTime } from "../bench/far-time.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { channelMessages, createGate, untilQuiet } from "../bench/story.ts";

/**
 * Tests below assign anew to app and sessionId, and the helpers read them at the moment of use, so
 * they follow a restart or a new conversation.
 */
let gateway: ScriptedGateway;
let app: RunningApplication;
let sessionId: string;
let projectId: string;

beforeAll(async () => {
  gateway = await startGateway();
  // The texts and times that the tests look for are English, so the language must not depend on
  // the machine.
  app = await startApplication({ gatewayUrl: gateway.url, env: { LANG: "en_US.UTF-8" } });
  const state = await app.client("getFullState");
  [sessionId, projectId] = [state.activeSessionId ?? "", state.activeProjectId ?? ""];
});

afterAll(() => endRun(app, gateway));

/**
 * The same words can stand in a conversation more than once, and first() keeps the wait from
 * failing over several matches.
 */
const shown = (text: string) =>
  app.page.locator(".session-messages.is-active").getByText(text).first().waitFor();
/**
 * Looked up anew at each use, so it means the newest card at that moment; an older card has to be
 * found by its text.
 */
const card = () => app.page.locator(".scheduled-draft-article").last();
/**
 * Counts requests and not conversation turns: a turn in which the model calls a tool has one entry
 * before the tool's result and another after it.
 */
const asked = (words: string) => gateway.turns().filter(({ userText }) => userText.includes(words));
/**
 * Queues the model's draft apart from the replies to conversation turns, so a test can prepare
 * both without one taking the other's place.
 */
const modelDrafts = (prompt: string, schedule: object) =>
  gateway.replyAside(JSON.stringify({ prompt, schedule }));

/** By a double click, as many people do: the question opens once, and names the task. */
async function remove(title: string): Promise<void> {
  const item = app.page.locator(".scheduled-task-item", { hasText: title });
  await item.locator("[data-action=remove]").dblclick();
  const question = app.page.getByRole("alertdialog", { name: title });
  await question.getByRole("button", { name: "Remove" }).click();
  await item.waitFor({ state: "detached" });
}

/**
 * A refused call looks like an empty list, so expectations that name a task fail on it as well.
 */
async function tasks() {
  const answer = await app.client("listScheduledTasks", {});
  return answer.ok ? answer.tasks : [];
}

/**
 * The task is due from the moment it is made. This returns once it is stored, not once it has run,
 * so callers prepare the model's replies first and then wait for a visible effect.
 */
async function dueNow(prompt: string, reminds = false): Promise<void> {
  const schedule = { type: "once", at: new Date().toISOString() } as const;
  const task = { sessionId, projectId, prompt, reminds, schedule };
  expect(await app.client("createScheduledTask", task)).toMatchObject({ ok: true });
}

test("a question with a schedule's word is answered; a request gets a card, and the card one task or one turn", async () => {
  // No draft is prepared for this message: the word hourly alone must not turn a question into a
  // card.
  gateway.reply("About thirty.");
  await app.say("What is my hourly rate if I earn 5000 a month?");
  await shown("About thirty.");
  await untilQuiet(app, sessionId);

  const time = farTime();
  modelDrafts("Sum up the new files", {
    type: "weekdays_times",
    weekdays: [1, 2, 3, 4, 5],
    times: [{ hour: time.hour }],
  });
  await app.say(`Every weekday at ${time.text}, sum up the new files`);
  await card().getByText(`Every Mon to Fri at ${time.text}`).waitFor();
  // The second click must make no second task. The list below is matched as a whole, so one task
  // more would fail the test.
  await card().locator(".button-primary").dblclick();
  await card().getByText("The task is scheduled").waitFor();
  // This task is never removed, and the dialog test further down counts it.
  expect(await tasks()).toMatchObject([{ prompt: "Sum up the new files", status: "scheduled" }]);

  modelDrafts("Write a plan", { type: "daily", hour: time.hour });
  gateway.reply("Here is your plan.");
  await app.say("Every day, write me a plan");
  // The other button declines the schedule and sends the request as an ordinary turn. After the
  // double click exactly one request with these words may have reached the gateway.
  await card().locator(".button-secondary").dblclick();
  await shown("Here is your plan.");
  await card().getByText("Not scheduled").waitFor();
  expect(asked("write me a plan")).toHaveLength(1);
  await untilQuiet(app, sessionId);
});

test("what the user has taken back is news for the model also when only a card came since", async () => {
  const state = await app.client("getFullState");
  const filePath = path.join(state.projects.find(({ id }) => id === projectId)?.path ?? "", "plan.md");
  // The first reply writes the file through a tool, and the second is the text after the tool's
  // result.
  gateway.reply([{ tool: "write", input: { filePath, content: "Plan" } }], "It is written.");
  await app.say("Write plan.md");
  await shown("It is written.");
  await untilQuiet(app, sessionId);
  // The user takes the file back outside the conversation, so the model cannot know of it until a
  // later message tells it.
  expect(await app.client("rejectChange", sessionId, filePath)).toMatchObject({ ok: true });
  // This message ends in a card without a conversation turn. If the news were spent on it, the
  // next question would no longer carry it.
  modelDrafts("Lock the gate", { type: "daily", hour: farTime().hour });
  await app.say("Every day, remind me to lock the gate");
  await card().getByText("Lock the gate").first().waitFor();
  gateway.reply("Yes.");
  await app.say("Is the gate wooden?");
  await shown("Yes.");
  expect(asked("Is the gate wooden?")[0]?.userText).toContain('took back your latest changes to "plan.md"');
});

test("a wish in any words gets the agent's card, which makes a task, and then follows it", async () => {
  // 86,400,000 milliseconds are one day, so the task lies three days ahead and cannot come due
  // during the test.
  const at = new Date(Date.now() + 3 * 86_400_000).toISOString();
  const words = { title: "Packing", prompt: "Send the packing list", asksUser: false };
  const input = { ...words, schedule: { type: "once", at } };
  const tool = "tovix_tool_broker_tovix_schedule_card";
  // One turn with three replies: the first call makes a card, the second changes it, and the text
  // ends the turn. The second call must reuse the task id from the first result, or there would be
  // two cards.
  gateway.reply(
    [{ tool, input: { ...input, title: "Packing list" } }],
    ({ body }) => {
      // The last message of the request is the result of the first call, and the id stands in its
      // text.
      const taskId = /Its taskId is (sched_[\w-]+)/.exec(JSON.stringify(body.messages.at(-1)))?.[1];
      return [{ tool, input: { ...input, taskId } }];
    },
    "Please confirm the card.",
  );
  await app.say("In three days send me a packing list");
  await shown("Please confirm the card.");
  await card().getByText("Packing", { exact: true }).waitFor();
  const cards = app.page.locator(".scheduled-draft-article");
  // The title of the first call must be gone from every card, which shows that the second call
  // changed the card in place.
  expect(await cards.getByText("Packing list", { exact: true }).count()).toBe(0);

  // The user changes their mind before the click: the model learns of the card, and its next one takes the place.
  gateway.reply(({ userText }) => {
    // In a new turn the id comes from the user's message, where the application has noted the card
    // that is still unpressed.
    const taskId = /taskId (sched_[\w-]+)\. The user has not pressed/.exec(userText)?.[1];
    const corrected = { ...input, taskId, title: "Packing for Rome" };
    return [{ tool, input: corrected }];
  }, "Please confirm the new card.");
  await app.say("It is for Rome");
  await card().getByText("Packing for Rome", { exact: true }).waitFor();
  await app.page.getByText("A newer card replaces this one").waitFor();
  // After the reload the page is built anew, so the note about the newer card must come from what
  // was kept and not from the page's memory.
  await app.page.reload();
  await app.page.getByText("A newer card replaces this one").waitFor();
  await card().locator(".button-primary").click();
  await card().getByText("The task is scheduled").waitFor();
  const made = (await tasks()).filter(({ title }) => title.startsWith("Packing"));
  // Three tool calls went out for this wish, but only the one press of the button makes a task.
  expect(made).toHaveLength(1);
  const [task] = made;
  expect(task).toMatchObject({ prompt: "Send the packing list", nextRunAt: at });
  await app.page.locator("#scheduledTaskBtn").click();
  await remove("Packing for Rome");
  await app.page.keyboard.press("Escape");
  // The task was removed in the dialog, yet its card in the conversation has to tell of it too.
  await card().getByText("This task was removed").waitFor();
});

test("two cards stand below one answer, and one is taken back when the user no longer wants it", async () => {
  const tool = "tovix_tool_broker_tovix_schedule_card";
  const at = new Date(Date.now() + 3 * 86_400_000).toISOString();
  const inputs = ["Bread", "Milk"].map((title) => ({
    title,
    prompt: title,
    reminds: true,
    schedule: { type: "once", at },
  }));
  // Both calls go out in a single reply, so the two cards belong to the same answer.
  const calls = inputs.map((input) => ({ tool, input }));
  gateway.reply(calls, "Please confirm both cards.");
  await app.say("In three days remind me of the bread and of the milk");
  await app.page.getByText("Bread", { exact: true }).waitFor();
  await card().getByText("Milk", { exact: true }).waitFor();
  gateway.reply(({ userText }) => {
    // The message names both open cards. The last match belongs to Milk, the later card, so Bread
    // has to stay open.
    const taskId = [...userText.matchAll(/taskId (sched_[\w-]+)\. The user has not pressed/g)].at(-1)?.[1];
    return [{ tool, input: { taskId, withdraw: true } }];
  }, "Fine, nothing is scheduled.");
  await app.say("Never mind");
  await card().getByText("Not scheduled").waitFor();
  // A card that was taken back must leave nothing to press, or the unwanted task could still be
  // made.
  expect(await card().locator("button").count()).toBe(0);

  // The other one still waits, and neither the user nor the model has to remember that.
  await app.page.locator("#scheduledTaskBtn").click();
  await app.page.getByText("not confirmed by you yet").waitFor();
  await app.page.keyboard.press("Escape");
  gateway.reply(
    [{ tool: "tovix_tool_broker_tovix_schedule_list", input: {} }],
    "The bread still waits for you.",
  );
  await app.say("What will you remind me of?");
  await shown("The bread still waits for you.");
  // The last message of the last request holds what the list tool returned, which is all the model
  // learns about open cards there.
  const listed = JSON.stringify(gateway.turns().at(-1)?.body.messages.at(-1));
  expect(listed).toMatch(/notConfirmed.*Bread/);
  expect(listed).not.toContain("Milk");
});

test("cards change only what was asked: the newer one takes in the older, and leaves a later edit", async () => {
  const tool = "tovix_tool_broker_tovix_schedule_card";
  // Gives a time a number of whole days from now, such as four days for the moved schedule.
  const at = (day: number) => new Date(Date.now() + day * 86_400_000).toISOString();
  const once = (day: number) => ({ type: "once", at: at(day) }) as const;
  const [stored, moved] = [once(3), once(4)];
  // The task exists before any card, so each card below is a proposal to change it and not to make
  // it.
  const created = await app.client("createScheduledTask", {
    ...{ sessionId, projectId, title: "Inspector", prompt: "The inspector comes", schedule: stored },
  });
  const taskId = created.ok ? created.task.id : "";
  // Lets the model change only the named fields, then waits until the turn is over; otherwise the
  // next change could fall into a turn that is still running.
  const change = async (words: string, changes: object) => {
    gateway.reply([{ tool, input: { taskId, asksUser: false, ...changes } }], `Card for: ${words}`);
    await app.say(words);
    await shown(`Card for: ${words}`);
    await untilQuiet(app, sessionId);
  };
  await change("He comes a day later", { schedule: moved });
  // The card before this one was never pressed. The new one names only the prompt, yet it must
  // also hold the moved time, or that wish would be lost.
  await change("I need the folder", { prompt: "The inspector comes: bring the folder" });
  await card().getByText("bring the folder").waitFor();
  // An edit by hand to the title, a field that neither card has named, so it must survive the
  // press below.
  await app.client("changeScheduledTask", {
    ...{ sessionId, projectId, taskId, draft: { title: "School inspector" } as ScheduledTaskDraft },
  });
  await card().locator(".button-primary").click();
  await card().getByRole("heading", { name: "The task is changed" }).waitFor();
  // Each field has another source: the title comes from the edit by hand, the prompt from the
  // second card and the time from the first.
  expect((await tasks()).find(({ id }) => id === taskId)).toMatchObject({
    ...{ title: "School inspector", prompt: "The inspector comes: bring the folder", schedule: moved },
  });
  // The text filter ignores case, so it finds the cards under the old and the new title. Two cards
  // and no button mean that the replaced one is closed as well.
  const itsCards = app.page.locator(".scheduled-draft-article", { hasText: "Inspector" });
  expect([await itsCards.count(), await itsCards.locator("button").count()]).toEqual([2, 0]);

  await change("Without Ann", { prompt: "The inspector comes, without Ann" });
  await card().getByText("without Ann").waitFor();
  // This time the edit by hand meets the very field that the open card wants to change, so the two
  // contradict each other.
  const newer = "The inspector comes to room 9";
  await app.client("changeScheduledTask", {
    ...{ sessionId, projectId, taskId, draft: { prompt: newer } as ScheduledTaskDraft },
  });
  const promptNow = async () => (await tasks()).find(({ id }) => id === taskId)?.prompt;
  // The press must not overwrite the newer prompt unseen: nothing is saved, and the card shows the
  // text that is stored now.
  await card().locator(".button-primary").click();
  await app.page.getByText("Nothing was saved: this has changed since the card was made.").waitFor();
  await card().getByText(newer).waitFor();
  expect(await promptNow()).toBe(newer);
  // A card that changes only the time still carries the disputed prompt, so it has to show the
  // stored text again.
  await change("A day later, please", { schedule: once(5) });
  await card().getByText(newer).waitFor();
  gateway.reply("I will put up a card with both.");
  await app.say("I want both");
  await shown("I will put up a card with both.");
  // The model is told how to settle the conflict. Its scripted reply only promises a card, so the
  // open card stays the one that the next press confirms.
  expect(asked("I want both")[0]?.userText).toContain("put up a card that holds both");
  // By now the card has shown the newer text. This press goes through, and the card's prompt
  // replaces the edit by hand.
  await card().locator(".button-primary").click();
  await card().getByRole("heading", { name: "The task is changed" }).waitFor();
  expect(await promptNow()).toBe("The inspector comes, without Ann");

  // Changed by hand while no card is open: the model is told, and what it still writes from memory is shown as that.
  const byHand = "The inspector comes at noon, without Ann";
  await app.client("changeScheduledTask", {
    ...{ sessionId, projectId, taskId, draft: { prompt: byHand } as ScheduledTaskDraft },
  });
  // The scripted call leaves out the words at noon, as a model does that writes from an older
  // state of the task.
  await change("There is cake", { prompt: "The inspector comes, without Ann. There is cake" });
  await card().getByText(byHand).waitFor();
  // The turn made two requests. The first names the edit by hand in the user's message; the second
  // holds the tool's result, which repeats the stored prompt.
  const [first, again] = asked("There is cake");
  expect(first?.userText).toContain(JSON.stringify({ prompt: byHand }));
  expect(JSON.stringify(again?.body.messages.at(-1))).toContain(byHand);
  // Now the new prompt contains the stored one in full, so the card has no lost words to warn of
  // and shows no present state beside it.
  await change("And tea", { prompt: `${byHand}. There are cake and tea` });
  await card().getByText("cake and tea").waitFor();
  expect(await card().getByText("At present").count()).toBe(0);
  // Taken away because the dialog test expects an exact list of tasks.
  await app.client("removeScheduledTask", taskId, { sessionId });
});

test("a reminder is called one from its card to its time, and the model does no part of it", async () => {
  const tool = "tovix_tool_broker_tovix_schedule_card";
  const schedule = { type: "daily", hour: farTime().hour };
  gateway.reply(
    [{ tool, input: { prompt: "Write the report", reminds: true, schedule } }],
    "Press the button.",
  );
  await app.say("Let me think of the report in the evenings");
  await card().getByText("Remind you of this?").waitFor();
  await card().locator(".button-primary").click();
  await card().getByText("You will be reminded").waitFor();
  // New tasks stand at the end of the list; the tests below rely on this too.
  const made = (await tasks()).at(-1);
  expect(made).toMatchObject({ prompt: "Write the report", reminds: true });
  expect(await app.client("removeScheduledTask", made?.id ?? "", { sessionId })).toEqual({ ok: true });

  // The reply has to be ready before the reminder is made, because it is due at once.
  gateway.reply("Time for the report as a Word file.");
  await dueNow("Write the report as a Word file", true);
  await shown("Time for the report as a Word file.");
  await card().getByText("This reminder was removed").waitFor();
  expect(await app.page.locator(".runtime-user-message").last().innerText()).toMatch(/^Reminder\s/);
  // The names take the first request and the rest apart, and the empty rest shows that the
  // reminder cost the model one single request.
  const [told, ...others] = asked("Remind the user of this:\nWrite the report as a Word file");
  expect([told?.userText.includes("do no part of it"), others]).toEqual([true, []]);
  // Its words alone would call for a file.
  expect(told?.userText).not.toContain("tovix_task_contract");
  // Asked again until it is accepted, because the run may still be ending when its words are
  // already on the page.
  await expect
    .poll(async () => app.client("removeScheduledTask", (await tasks()).at(-1)?.id ?? "", { sessionId }))
    .toEqual({ ok: true });
});

// The first value only fills the title. The last one decides whether a task is stored beforehand
// and the card moves it, or the card stands for a reminder that is not stored yet.
test.each([
  ["comes at its time", "Remind you of this?", false],
  ["that is moved to an earlier time comes then", "Change the reminder to this?", true],
])("a reminder %s although nobody has pressed its card's button", async (_, question, isMoved) => {
  const reminder = { title: "Stove", prompt: "Turn off the stove", reminds: true };
  const inSeconds = (seconds: number) =>
    ({ type: "once", at: new Date(Date.now() + seconds * 1000).toISOString() }) as const;
  // The stored time is an hour away, so a reminder within seconds can only come from the time on
  // the unpressed card.
  const stored = isMoved
    ? await app.client("createScheduledTask", {
        ...{ sessionId, projectId, ...reminder, schedule: inSeconds(3600) },
      })
    : null;
  // Four seconds leave room for the card to appear and its question to be read before the reminder
  // comes. The time is fixed here once, so the stored task can be compared with it.
  const schedule = inSeconds(4);
  const input = stored?.ok ? { taskId: stored.task.id, schedule } : { ...reminder, schedule };
  // The first two replies belong to the turn that puts up the card, and the third to the reminder
  // itself.
  gateway.reply(
    [{ tool: "tovix_tool_broker_tovix_schedule_card", input }],
    "Press the button.",
    "The stove is still on.",
  );
  await app.say("Tell me in a moment to turn off the stove");
  await card().getByText(question).waitFor();
  // Both cases write into the same conversation, so the second one finds the sentence of the first
  // and must wait for two.
  await expect.poll(() => app.page.getByText("The stove is still on.").count()).toBe(stored ? 2 : 1);
  await card().getByText("You were reminded").waitFor();
  const made = (await tasks()).filter(({ title }) => title === "Stove");
  // Exactly one task may carry the title, with the card's time: moving a reminder must not leave a
  // second one behind.
  expect(made).toMatchObject([{ schedule }]);
  expect(await app.client("removeScheduledTask", made[0]?.id ?? "", { sessionId })).toEqual({ ok: true });
});

test("the dialog makes what its preview showed, runs it by hand, and removes it", async () => {
  modelDrafts("Look at the build", { type: "interval", every: 2, unit: "hour" });
  await app.page.locator("#promptInput").fill("Look at the build every 2 hours");
  await app.page.locator("#scheduledTaskBtn").click();
  await app.page.locator("#scheduledTaskPreview").getByText("Every 2 hours").waitFor();
  // A bait: if the button asked the model again instead of taking the previewed draft, the task
  // would be called Something else.
  modelDrafts("Something else", { type: "daily", hour: 3 });
  await app.page.locator("#scheduledTaskCreateBtn").dblclick();
  const item = app.page.locator(".scheduled-task-item", { hasText: "Look at the build" });
  await item.locator("[data-action=run]").click();
  await item.getByText("Last run").waitFor();
  // One run by hand gives one request. The list holds the task left by the first test and this
  // one, so the double click has made no duplicate.
  expect([
    asked("Task content:\nLook at the build").length,
    (await tasks()).map(({ prompt }) => prompt),
  ]).toEqual([1, ["Sum up the new files", "Look at the build"]]);

  // A change that is saved reaches its task also when the dialog closes at once.
  await item.getByRole("button", { name: "Edit" }).click();
  await app.page.getByLabel("When", { exact: true }).fill("every 3 hours");
  modelDrafts("Look at the build", { type: "interval", every: 3, unit: "hour" });
  await app.page.getByRole("button", { name: "Save the change" }).click();
  await app.page.keyboard.press("Escape");
  await expect.poll(async () => (await tasks()).at(-1)?.schedule).toMatchObject({ every: 3 });
  // Searched in all requests, since the dialog asks for a draft outside the conversation. The
  // stored schedule goes along with the new words, so the model knows what is being changed.
  const question = gateway.requests.findLast(({ userText }) => userText.includes("every 3 hours"));
  expect(question?.userText).toContain('"schedule":{"type":"interval","every":2,"unit":"hour"}');
  await app.page.locator("#scheduledTaskBtn").click();
  await remove("Look at the build");
  await app.page.keyboard.press("Escape");
  // The words typed into the prompt field became the task's content, so they must not wait there
  // to be sent again.
  expect(await app.page.locator("#promptInput").inputValue()).toBe("");
});

test("a run that nobody watches waits for no card", async () => {
  const question = {
    question: "Which one?",
    header: "Choice",
    options: [{ label: "A", description: "The first" }],
  };
  // The first two replies each need a person, one to allow the command and one to answer. The
  // third is reached only if both calls return without waiting.
  gateway.reply(
    [{ tool: "bash", input: { command: "rm -rf notes", description: "Tidies up" } }],
    [{ tool: "question", input: { questions: [question] } }],
    "I left the notes alone.",
  );
  await dueNow("Tidy up");
  await shown("I left the notes alone.");
  // The last request carries the results of both earlier calls, so a single look covers both
  // refusals.
  const told = JSON.stringify(gateway.turns().at(-1)?.body.messages);
  expect(told).toContain("nobody can agree to that now");
  expect(told).toContain("Nobody can answer now");
  await expect.poll(async () => (await tasks()).at(-1)?.lastRun?.status).toBe("succeeded");
  const request = await app.page.locator(".runtime-user-message").last().innerText();
  // The s flag lets the pattern run across line breaks, from the label to the task's own words.
  expect(request).toMatch(/^Scheduled task\s.*Tidy up\n/s);
});

test("a run that the application died over is not repeated, and its task is free again", async () => {
  // Nobody holds on to this gate, so it never opens and the run is certain to be unfinished when
  // the application dies.
  gateway.reply([{ until: createGate().until }]);
  await dueNow("Count the stock");
  await expect.poll(() => asked("Count the stock").length).toBe(1);
  await app.kill();
  // The same folders bring back the stored task. The variable must be replaced because the helpers
  // would otherwise use the dead window.
  app = await startApplication({ folders: app.folders });
  await expect.poll(async () => (await tasks()).at(-1)?.lastRun?.status).toBe("interrupted");
  // A task that still counted as running could not be freed this way; the removal shows that the
  // dead run holds nothing.
  expect(await app.client("removeScheduledTask", (await tasks()).at(-1)?.id ?? "", { sessionId })).toEqual({
    ok: true,
  });
  // Still the one request from before the kill: the restart has marked the run and not begun it
  // again.
  expect(asked("Count the stock")).toHaveLength(1);
});

test("runs end with their deleted conversation, and leave nothing at work", async () => {
  const created = await app.client("createSession");
  // Later runs go to this conversation, because dueNow reads the shared variable.
  sessionId = created.ok ? created.session.id : "";
  gateway.reply([{ until: createGate().until }]);
  await dueNow("Water the plants");
  await expect.poll(() => asked("Water the plants").length).toBe(1);
  // The first run is held at the gate, so this one has to queue behind it, which the queue length
  // of 1 confirms before the deletion.
  await dueNow("Feed the cat");
  await expect.poll(() => app.client("getRuntimeSnapshot", sessionId)).toMatchObject({ queueLength: 1 });

  await app.client("deleteSession", sessionId);
  // Expected of both tasks, although one run was under way and the other had not begun.
  const ended = { lastRun: { status: "interrupted" } };
  // With null the list is not limited to one conversation, which is needed as the one in question
  // has just been deleted.
  const listed = await app.client("listScheduledTasks", { sessionId: null });
  expect(listed.ok && listed.tasks.filter((task) => task.sessionId === sessionId)).toMatchObject([
    ended,
    ended,
  ]);
  // Deleting must also cut off the model's answer in progress, not just mark the run as ended.
  await expect.poll(() => asked("Water the plants")[0]?.aborted).toBe(true);
  expect(asked("Feed the cat")).toEqual([]);
});

test("a run in a folder whose engine settings nobody agreed to fails, and asks nobody", async () => {
  const folder = path.join(app.folders.home, "Tovix Workbench");
  // Even an empty settings file in the workspace is enough to need the user's agreement, and no
  // one gives it here.
  writeFileSync(path.join(folder, "opencode.json"), "{}");
  const created = await app.client("createSession");
  sessionId = created.ok ? created.session.id : "";
  await dueNow("Read the news");
  // It must fail instead of waiting, since a scheduled run has nobody at the window to ask.
  await expect.poll(async () => (await tasks()).at(-1)?.lastRun?.status).toBe("failed");
  expect(JSON.stringify(await channelMessages(app, sessionId))).toContain("asked whether you trust them");
  expect(asked("Read the news")).toEqual([]);

  // The task outlives its conversation and stays in the list, marked as having none.
  await app.client("deleteSession", sessionId);
  expect(await app.client("listScheduledTasks", { sessionId: null })).toMatchObject({
    tasks: expect.arrayContaining([expect.objectContaining({ sessionId, hasConversation: false })]),
  });
});

test("a run that cannot begin waits, the list says why, and a pause withdraws it", async () => {
  const created = await app.client("createSession");
  sessionId = created.ok ? created.session.id : "";
  const folder = path.join(app.folders.home, "Tovix Workbench");
  // The folder is not put back, so a test that needs the workspace has to stand before this one.
  renameSync(folder, `${folder} away`);
  // Whatever still ends from an earlier turn could make the folder anew.
  writeFileSync(folder, "");
  await dueNow("Count the files");
  // The run is kept in the queue with its reason, unlike the run above, which failed at once.
  await expect
    .poll(() => app.client("getRuntimeSnapshot", sessionId))
    .toMatchObject({ queue: [{ obstacle: { params: { cause: "INVALID_WORKDIR" } } }] });
  await app.page.locator("#scheduledTaskBtn").click();
  const item = app.page.locator(".scheduled-task-item", { hasText: "Count the files" });
  await item.getByText("Waiting for its turn · The workspace's folder cannot be reached.").waitFor();
  // Pausing the task must also take its waiting run out of the queue; otherwise that run would
  // begin as soon as the folder came back.
  await item.locator("[data-action=toggle]").click();
  await item.getByText("The last run did not finish").waitFor();
  await remove("Count the files");
});
