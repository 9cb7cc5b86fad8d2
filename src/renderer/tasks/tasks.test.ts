/*
 * Runs the task modules in a real page and checks what the user would see, hear or find stored.
 * Callbacks given to inPage run inside the page with the exports of the test entry, while the code
 * around them drives that page from outside through Playwright. One bench serves all tests, but
 * each test starts from freshly loaded markup and a store with one project of four conversations,
 * of which "here" is on the screen. Several tests share arrays and maps with the entry, such as
 * notices, made or repeats, and steer or read the page's surroundings through them.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../base/testing/bench.ts";
import type { RuntimeSession } from "../live-turn/index.ts";

/**
 * Only the type is imported, so the page code is never loaded into the test process itself.
 */
type Entry = typeof import("./testing/entry.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "tasks/testing/entry.ts" });
}, 60_000);
// When the start of the bench fails, bench is still undefined here, and the optional call keeps a
// second error from covering the first.
afterAll(() => bench?.stop());
beforeEach(async () => {
  // The containers must stand in the page before the parts are initialised: initTaskCenter, for
  // one, looks up its dock at once.
  await bench.load(
    '<section id="taskCenterDock" hidden></section><div id="liveTaskStrip" hidden></div><div id="runningJobs" hidden></div><div id="messagesContainer"></div>',
  );
  await inPage(async ({ initI18n, store }) => {
    await initI18n();
    // Conversations outside these four, such as "run1" or "deleted" further down, are unknown to
    // the store, and tests use that on purpose.
    const sessions = ["here", "asks", "broke", "finished"].map((id) => ({ id, title: `About ${id}` }));
    store.set("projects", [{ id: "p", name: "Reports", path: "C:\\work\\report\\", sessions }] as never);
    store.set("activeSessionId", "here");
  });
});

/**
 * The bench is handed over as a function because it is assigned only in beforeAll; read at this
 * point it would be undefined.
 */
const inPage = pageRunner<Entry>(() => bench);

/**
 * Opens the dialog, and may be called several times in one test. The first call makes the button
 * and initialises the dialog; later calls find the button and only click it, so nothing is
 * initialised twice on the same page.
 */
const openScheduledTasks = () =>
  inPage(({ initScheduledTasks }) => {
    const standing = document.getElementById("scheduledTaskBtn");
    if (standing) return standing.click();
    const button = document.createElement("button");
    button.id = "scheduledTaskBtn";
    document.body.append(button);
    initScheduledTasks({
      readComposer: () => "",
      clearComposer: () => undefined,
      openAccountSettings: () => undefined,
    });
    button.click();
  });

test("the strip shows the latest plan with the step under way, until the turn is over", async () => {
  const seen = await inPage(({ initLiveTaskStrip, newLiveTurn }) => {
    const render = initLiveTaskStrip();
    const turn = newLiveTurn("turn", 0);
    const look = () => {
      // Renders and then reads only the lines that are visible. With none visible the joined text
      // is empty, which turns into "hidden".
      render(turn);
      const lines = [...document.querySelectorAll("#liveTaskStripHeader, li")].filter((line) =>
        line.checkVisibility(),
      );
      return lines.map(({ textContent }) => textContent.trim()).join(" ") || "hidden";
    };
    // The map keeps the order of insertion, so the call written last is the latest one.
    const write = (id: string, input: Record<string, unknown>) =>
      turn.tools.set(id, { id, name: "TodoWrite", input });
    const seen = [look()];
    // This plan is replaced by the next call, so "Old" must not turn up in any look.
    write("1", { todos: [{ content: "Old" }] });
    write("2", { todos: [{ content: "Read", status: "completed" }, { content: "<b>Write</b>" }] });
    write("still streaming", {});
    turn.taskRun = { plan: [{ id: "understand" }, { id: "execute" }], activeStep: "execute" };
    seen.push(look());
    turn.taskRun = { plan: [{ id: "todo_1" }, { id: "todo_2" }], activeStep: "todo_2" };
    seen.push(look());
    // The click folds the list, so only the header is left to read in the fourth look.
    document.getElementById("liveTaskStripHeader")?.click();
    seen.push(look());
    turn.final = { type: "turn.completed", payload: {}, ts: 1 };
    return [...seen, look()];
  });
  // The tags have to appear as typed, which shows that the words of a plan are put in as text and
  // not parsed as markup.
  expect(seen).toEqual([
    "hidden",
    "Plan: 1 of 2 done ✓ Read ○ <b>Write</b>",
    "Plan: 1 of 2 done · Now: <b>Write</b> ✓ Read ▸ <b>Write</b>",
    "Plan: 1 of 2 done · Now: <b>Write</b>",
    "hidden",
  ]);
});

test("the task centre lists the eight most urgent conversations, and opens the one that is chosen", async () => {
  await inPage(({ initTaskCenter, newLiveTurn }) => {
    const asking = newLiveTurn("turn", 1);
    asking.permissions.set("r", {} as never);
    // The sentence of a failure is stored in one language.
    const stored = "模型只返回了一个片段。";
    // The row has to get its sentence from this code: it is expected to read "The answer was
    // interrupted. Try again." and not the stored text.
    const failure = { errorCode: "ENGINE_INTERRUPTED" };
    const record = { terminal: "turn.failed", assistantText: stored, meta: { failure } };
    // Of these eleven records nine count. "quiet" has nothing to report, and "deleted" failed but
    // is not among the projects. If it counted, the summary would speak of two failures instead of
    // one.
    const given: Record<string, object> = {
      quiet: {},
      here: { queue: [1, 2] },
      finished: { attention: "done" },
      deleted: { attention: "failed" },
      ...Object.fromEntries(
        [1, 2, 3, 4].map((at) => [`run${at}`, { phase: "streaming", _turnStartedAt: at }]),
      ),
      again: { phase: "streaming" },
      asks: { phase: "awaiting_user", liveTurn: asking },
      broke: { attention: "failed", committedMessages: [{ role: "assistant", content: stored, record }] },
    };
    // Spread before the given record, so each conversation states only what makes it differ from
    // an idle one.
    const idle = { phase: "idle", queue: [], committedMessages: [], _turnStartedAt: 0 };
    initTaskCenter(
      {
        getCachedRuntimeSessionIds: () => Object.keys(given),
        peekRuntimeSession: (sessionId) =>
          ({ sessionId, ...idle, ...given[sessionId] }) as unknown as RuntimeSession,
        // Nothing is ever announced, so the test sees what the first draw inside initTaskCenter
        // made.
        subscribeRuntime: () => () => undefined,
      },
      { current: () => [] },
      (sessionId) => {
        // The title carries the chosen id out of the page, where Playwright can read it.
        document.title = sessionId;
      },
    );
  });
  const { page } = bench;
  // The name of the button is its summary followed by the count of all nine items, not of the
  // eight rows.
  await page.getByRole("button", { name: "1 did not finish 9" }).click();
  const rows = page.locator(".task-center-item");
  const ids = await rows.evaluateAll((all) => all.map(({ dataset }) => dataset.sessionId));
  // Running conversations go by their start, latest first: 4, 3, 2, 1, and then "again", whose
  // start is 0. "finished" comes ninth and is cut off by the limit of eight.
  expect(ids).toEqual(["broke", "asks", "run4", "run3", "run2", "run1", "again", "here"]);
  const texts = (await rows.allInnerTexts()).map((text) => text.replace(/\n/g, " | "));
  // The running row belongs to "run4", which no project lists: it is still shown, with general
  // words for its title and workspace.
  expect([texts[0], texts[2], texts[7]]).toEqual([
    "About broke | Reports | Did not finish | The answer was interrupted. Try again.",
    "Untitled conversation | Unknown workspace | Running",
    "About here | Reports | Queued | Queued: 2",
  ]);
  // The second row is "asks". It is not the active conversation, so choosing it both closes the
  // panel and hands on its id.
  await rows.nth(1).click();
  expect([await page.title(), await page.locator("#taskCenterPanel").isVisible()]).toEqual(["asks", false]);
});

test("a running job stands above its conversation's composer, and in the task centre when nothing else does", async () => {
  await inPage(({ initRunningJobs, initTaskCenter, pushJobs }) => {
    const ended = { sessionId: "asks", phase: "idle", attention: "done", queue: [], committedMessages: [] };
    const nothing = {
      // The runtime knows "asks" alone, so the row for "here" can only come from its job.
      getCachedRuntimeSessionIds: () => ["asks"],
      peekRuntimeSession: () => ended as unknown as RuntimeSession,
      subscribeRuntime: () => () => undefined,
    };
    // The two parts need each other. The arrow puts off reading renderTaskCenter until a job
    // changes; passing the constant itself would throw, as it is declared on the next line.
    const jobs = initRunningJobs(() => renderTaskCenter());
    const renderTaskCenter = initTaskCenter(nothing, jobs, () => undefined);
    const job = {
      id: "a",
      turnId: "t1",
      name: "node <b>simulate.js",
      command: "node <b>simulate.js",
      progress: { current: 3, total: 40 },
    };
    pushJobs([
      { ...job, sessionId: "here" },
      { ...job, id: "b", sessionId: "asks", progress: null },
    ]);
  });
  const { page } = bench;
  const area = page.locator("#runningJobs");
  const lines = async () => (await area.innerText()).split("\n").filter(Boolean);
  // Two jobs were pushed, but the area above the composer counts only the one of the conversation
  // on the screen.
  expect(await lines()).toEqual(["1 job running", "node <b>simulate.js", "3 of 40", "Stop"]);
  await page.getByRole("button", { name: "2 jobs running" }).click();
  const rows = (await page.locator(".task-center-item").allInnerTexts()).map((row) =>
    row.replace(/\n/g, " | "),
  );
  // What has just ended out of sight still runs its server.
  expect(rows).toEqual([
    expect.stringMatching(/ \| Job running \| node <b>simulate\.js$/),
    expect.stringMatching(/ \| Finished \| 1 job running: node <b>simulate\.js$/),
  ]);
  await page.keyboard.press("Escape");

  // The first attempt is answered with a job that still runs, so its line and button have to stay
  // for a second try. Only after that one does the area empty.
  await page.getByRole("button", { name: "Stop node <b>simulate.js" }).click();
  await page.getByText("The job has not ended yet.").waitFor();
  await page.getByRole("button", { name: "Stop node <b>simulate.js" }).click();
  await area.waitFor({ state: "hidden" });
  // The job of "asks" goes on. Its item is the only one left and gives the dock its status, so the
  // count is hidden and the text ends after the summary.
  expect(await page.locator("#taskCenterToggle").innerText()).toBe("1 job running");
});

test("of a job that has failed by itself a line stays until the user has read it", async () => {
  await inPage(({ breakJob, initRunningJobs }) => {
    initRunningJobs(() => undefined);
    const job = { id: "a", sessionId: "here", name: "watch.sh", command: "sh watch.sh" };
    // Both jobs broke, but the area shows the one of "here" alone. The second, in another
    // conversation, must neither add a line nor push out the first.
    breakJob({ ...job, exitCode: 2, lastWords: "No rule to make target 'docs'." });
    breakJob({ ...job, id: "b", sessionId: "asks", exitCode: null, lastWords: "" });
  });
  const { page } = bench;
  const area = page.locator("#runningJobs");
  const lines = (await area.innerText()).split("\n").filter(Boolean);
  expect(lines).toEqual([
    "watch.sh",
    "Ended by itself, with code 2",
    "No rule to make target 'docs'.",
    "Close",
  ]);
  await page.getByRole("button", { name: "Close the line about watch.sh" }).click();
  // One line was on show, so closing it hides the whole area.
  await area.waitFor({ state: "hidden" });
});

test("only an end that the user would miss makes a sound and a notification", async () => {
  const { notices, tones } = await inPage(async ({ createCompletionAlerts, notices }) => {
    let now = 10_000;
    // The clock moves only by what each end passes as "later". The eight ends fall at 10000 three
    // times, then at 11000, 12000, 14000, 15000 and 15100.
    Date.now = () => now;
    document.hasFocus = () => true;
    const tones: number[] = [];
    // Notes the pitch instead of playing it. stop has to be replaced as well, because the browser
    // throws when an oscillator is stopped that was never started.
    OscillatorNode.prototype.start = function () {
      tones.push(Math.round(this.frequency.value));
    };
    OscillatorNode.prototype.stop = () => undefined;
    const alerts = createCompletionAlerts(() => undefined);
    const end = (sessionId: string, ok: boolean, durationMs: number, later: number) => {
      // The id is taken from the clock, so the three ends at 10000 share one id and differ only by
      // conversation.
      now += later;
      alerts.alertTaskDone({ id: `${now}`, sessionId, ok, durationMs, snippet: `Line\n${"x".repeat(500)}` });
    };
    // This conversation is on the screen of a focused window, and the next end is a short success.
    // Neither gives a notice: the first one expected is that of "broke", which failed after the
    // same five seconds.
    end("here", false, 20_000, 0);
    end("asks", true, 5000, 0);
    end("broke", false, 5000, 0);
    end("asks", true, 20_000, 1000);
    await alerts.setNotificationPrefs({ notify: false });
    end("asks", true, 20_000, 1000);
    await alerts.setNotificationPrefs({ notify: true, sound: false });
    // Without focus even the conversation on the screen counts as unseen, so the end of "here" now
    // gives a notice.
    document.hasFocus = () => false;
    end("here", true, 20_000, 2000);
    end("asks", false, 20_000, 1000);
    // Comes 100 ms after the one before and adds no fourth notice.
    end("broke", false, 20_000, 100);
    // The sounds waited for an idle page, in the order of their ends.
    await new Promise((resolve) => requestIdleCallback(resolve));
    return { notices, tones };
  });
  // Two ends were heard, each as a pair of tones. Nothing is added after the sound was switched
  // off, though three more ends follow.
  expect(tones).toEqual([466, 349, 659, 880]);
  // The body is cut at 220 characters, counted with its heading, and the line break after "Line"
  // has become a space.
  expect(notices).toMatchObject([
    {
      sessionId: "broke",
      title: "Task did not finish",
      body: "Reports · About broke\nLine ".padEnd(220, "x"),
    },
    { sessionId: "here", title: "Task finished" },
    { sessionId: "asks", title: "Task did not finish" },
  ]);
});

test("a scheduled run is told however quick it was, by its title, and a failed one by what it was to remind of", async () => {
  const told = await inPage(async ({ createCompletionAlerts, notices }) => {
    document.hasFocus = () => true;
    // The array is emptied in place, since the page goes on writing to this same one.
    notices.length = 0;
    const { alertTaskDone } = createCompletionAlerts(() => undefined);
    // At 900 ms this is far shorter than the five-second success that gave no notice in the test
    // before. Being scheduled is what makes it worth telling.
    const end = { id: "1", sessionId: "asks", ok: true, durationMs: 900 };
    alertTaskDone({
      ...end,
      snippet: "## Ready\n**Take it out** [now](https://a.test).",
      scheduled: { title: "Cake", prompt: "Remind me of the cake" },
    });
    // The later properties win over those of "end", which turns it into a failed run in another
    // conversation.
    alertTaskDone({
      ...{ ...end, sessionId: "broke", ok: false, snippet: "The model cannot be reached." },
      scheduled: { title: "Pills", prompt: "Remind me: two pills, after the meal" },
    });
    return notices;
  });
  // The marks of the heading, the bold words and the link are gone from the body. The failed run
  // gives its prompt first and the reason after it, so what was to be remembered is not lost.
  expect(told).toMatchObject([
    { title: "Cake", body: expect.stringMatching(/\nReady Take it out now\.$/) },
    {
      title: "Pills: Task did not finish",
      body: expect.stringMatching(/\nRemind me: two pills, after the meal · The model cannot be reached\.$/),
    },
  ]);
  // The same words also stand inside the window, and leave once the conversation they came from is
  // opened.
  const reminder = bench.page.getByText("Cake: Ready Take it out now.");
  await reminder.waitFor();
  await inPage(({ store }) => store.set("activeSessionId", "asks"));
  await reminder.waitFor({ state: "detached" });
});

test("what a conversation says that knows something private stands in no notice and in no list, only how it ended", async () => {
  const told = await inPage(async (page) => {
    const { createCompletionAlerts, createTaskEnds, buildTaskPrompt, runtimeStore } = page;
    // With the window out of focus each of the four ends gives a notice, so there is one to check
    // for every case.
    document.hasFocus = () => false;
    page.notices.length = 0;
    page.privateOnes.add("asks");
    // "Ann" is the word to watch for. It occurs in this answer and in the prompt of the second
    // run, so a leak from either would be found.
    const answer = "Ann forgot the day, and you still go and see the doctor.";
    const runs = [
      { title: "Good night", prompt: "Comfort me about my diary" },
      { title: "Doctor", prompt: "Ask her about Ann", reminds: true },
    ];
    // The turn ids are "0" and "1", by position. createTaskEnds finds a schedule by looking for
    // the user's message with the same turn id, so the turn "asked" counts as unscheduled.
    const messages = runs.map((run, at) => ({
      role: "user",
      turnId: `${at}`,
      content: buildTaskPrompt(run),
    }));
    // The answer is committed too, so that the task centre has something to hold back.
    runtimeStore.syncCommittedMessages("asks", [
      ...messages,
      { role: "assistant", content: answer },
    ] as never);
    const end = createTaskEnds((task) => {
      runtimeStore.markTaskEnd(task.sessionId, task.ok);
      createCompletionAlerts(() => undefined).alertTaskDone(task);
    });
    const turn = { sessionId: "asks", durationMs: 9000, snippet: answer };
    // Each end is awaited before the next, because createTaskEnds asks for a successor and for
    // privacy first. The order of the notices below rests on that.
    for (const turnId of ["0", "1", "asked"])
      await end({ ...turn, turnId, type: "turn.completed", ok: true });
    await end({ ...turn, turnId: "0", type: "turn.failed", ok: false });
    page.initTaskCenter(runtimeStore, { current: () => [] }, () => undefined);
    return page.notices;
  });
  // Matched as a whole: project and conversation may be named, but neither the prompt nor the
  // answer may follow.
  const body = "Reports · About asks";
  expect(told).toMatchObject([
    { title: "Good night: Task finished", body },
    { title: "Doctor: This is your reminder.", body },
    { title: "Task finished", body },
    { title: "Good night: Task did not finish", body },
  ]);
  await bench.page.locator("#taskCenterToggle").click();
  // Once this row is there the task centre has been drawn, so the text read next includes its
  // panel.
  await bench.page.locator(".task-center-item", { hasText: "About asks" }).waitFor();
  const seen = await bench.page.locator("body").innerText();
  expect(seen).toContain("Good night: Task finished");
  expect(seen).not.toContain("Ann");
  // What is kept for a restart must hold as little as what is shown.
  expect(await inPage(() => JSON.stringify({ ...localStorage }))).not.toContain("Ann");
});

test("what is due behind other work of the conversation on the screen stays in sight until its turn has come", async () => {
  const standing = await inPage(({ createCompletionAlerts, store }) => {
    // Whoever comes back to the window finds it there.
    document.hasFocus = () => false;
    const alerts = createCompletionAlerts(() => undefined);
    // The conversation is waiting for the user's answer, which is why the work that is due cannot
    // start yet.
    const run = { sessionId: "here", isAsking: true };
    const tea = { title: "Tea", prompt: "Take out the tea", reminds: true, dueAt: "2025-01-01T08:00:00Z" };
    alerts.alertTaskDue({ ...run, id: "1", scheduled: tea });
    alerts.alertTaskDue({ ...run, id: "2", scheduled: { title: "Post", prompt: "Post" } });
    // "here" is already active. Choosing it once more must not take away what waits there, unlike
    // the reminder of a finished run.
    store.set("activeSessionId", "here");
    // A toast on its way out is still in the page, so it is excluded by its mark.
    const shown = document.querySelector(".toast:not([data-toast-removing])")?.textContent;
    // Only the first one is withdrawn, after its text was read. The notice of "2" must outlast it.
    alerts.takeBackDue("1");
    return shown;
  });
  expect(standing).toMatch(/Tea: Take out the tea\s*This is your reminder\. \(was due .*2025.*\)\s*Close/);
  await bench.page.getByText("Tea: Take out the tea").waitFor({ state: "detached" });
  // Only the run that reminds is passed on as told; "Post" does not remind and is not recorded.
  expect(await inPage(({ reminded }) => reminded)).toEqual([["here", "1"]]);
  // Without the flag for a reminder, the notice gives the reason for the wait instead.
  expect(await bench.page.locator(".toast-msg").allInnerTexts()).toEqual([
    "Post: Due now. The assistant first needs your answer to its question in that conversation.",
  ]);
});

test("a reminder that was told when it was due makes no second sound or notice once it is answered", async () => {
  const seen = await inPage(async ({ createCompletionAlerts, notices }) => {
    let tones = 0;
    OscillatorNode.prototype.start = () => {
      tones += 1;
    };
    OscillatorNode.prototype.stop = () => undefined;
    notices.length = 0;
    const alerts = createCompletionAlerts(() => undefined);
    // Waits for an idle page first, since sounds are put off until then. The first value says
    // whether there was any tone, the second counts the notices so far, and the rest are the
    // toasts that stand.
    const look = async () => {
      await new Promise((resolve) => requestIdleCallback(resolve));
      const standing = document.querySelectorAll(".toast:not([data-toast-removing]) .toast-msg");
      return [tones > 0, notices.length, ...[...standing].map(({ textContent }) => textContent)];
    };
    const run = { sessionId: "asks", scheduled: { title: "Pills", prompt: "Pills", reminds: true } };
    const due = { ...run, isAsking: true };
    // Three runs fall due and make three notices. The first two toasts are then closed, and the
    // one of "left" stays.
    for (const id of ["closed", "closed before a restart", "left"]) alerts.alertTaskDue({ ...due, id });
    for (const close of [...document.querySelectorAll<HTMLElement>(".toast-action")].slice(0, 2))
      close.click();
    const whenDue = await look();
    // Only the tones start again from zero. The notices keep adding up, so a second count of 3
    // means that none came after the answers.
    tones = 0;
    for (const id of ["closed", "left"]) {
      // The answer is told before the due notice is withdrawn. For "left" the answer takes the
      // place of the notice; for "closed" nothing may come back.
      alerts.alertTaskDone({ ...run, id, ok: true, durationMs: 900, snippet: `Take those ${id}.` });
      alerts.takeBackDue(id);
    }
    // A second instance on the same page plays the part of a restart. It is told of the same run
    // again and has to know that the user closed it.
    const restarted = createCompletionAlerts(() => undefined);
    const id = "closed before a restart";
    restarted.alertTaskDue({ ...due, id });
    restarted.alertTaskDone({ ...run, id, ok: true, durationMs: 900, snippet: "Take them." });
    return [whenDue, await look()];
  });
  expect(seen).toEqual([
    [true, 3, "Pills: This is your reminder."],
    // Whoever was away for both still finds it.
    [false, 3, "Pills: Take those left."],
  ]);
});

test("what ended unseen is told again after a restart, until it is closed or leads to its conversation", async () => {
  /** Answers the conversations that are marked, and the reminders that stand in the window. */
  const restart = async () => {
    // Loads the page anew, so whatever is found afterwards was kept in storage and not in memory.
    await bench.load('<div id="messagesContainer"></div>');
    const marked = await inPage(async ({ initI18n, store, createCompletionAlerts }) => {
      await initI18n();
      const sessions = ["here", "asks", "broke"].map((id) => ({ id, title: id }));
      const alerts = createCompletionAlerts((id) => store.set("activeSessionId", id));
      // The projects are set only after the alerts exist, so what was stored has to survive the
      // time in which no conversation is known yet.
      store.set("projects", [{ id: "p", name: "Reports", path: "/work", sessions }] as never);
      store.set("activeSessionId", "here");
      const marked: [string, boolean][] = [];
      alerts.recallUnseen(({ sessionId, ok }) => marked.push([sessionId, ok]));
      // Sorted, because the test does not depend on the order in which the marks are handed back.
      return marked.sort();
    });
    return [marked, await bench.page.locator(".toast-msg").allInnerTexts()];
  };
  await inPage(({ createCompletionAlerts }) => {
    const { alertTaskDone } = createCompletionAlerts(() => undefined);
    const end = { id: "1", ok: true, durationMs: 900, snippet: "Turn off the stove!" };
    const scheduled = { title: "Stove", prompt: "Remind me" };
    alertTaskDone({ ...end, sessionId: "asks", scheduled });
    const strings = { title: "Strings", prompt: "Remind me" };
    alertTaskDone({ ...end, id: "2", sessionId: "asks", snippet: "Order them.", scheduled: strings });
    alertTaskDone({ ...end, sessionId: "broke", ok: false });
    // This conversation is on the screen and the next one is in no project. Neither may be marked
    // or told again after a restart.
    alertTaskDone({ ...end, sessionId: "here", scheduled });
    alertTaskDone({ ...end, id: "3", sessionId: "deleted", scheduled });
  });
  const marks = [
    ["asks", true],
    ["broke", false],
  ];
  const both = ["Stove: Turn off the stove!", "Strings: Order them."];
  // Three stand at first. The third has the same words as the first, but only the two of "asks"
  // come back later.
  expect(await bench.page.locator(".above-conversation .toast-msg").allInnerTexts()).toEqual([
    ...both,
    both[0],
  ]);
  expect(await restart()).toEqual([marks, both]);
  // Closing one reminder forgets that one alone. The other returns, and the mark of "asks" stays
  // even when both are closed, since the conversation itself has not been opened.
  await bench.page.getByRole("button", { name: "Close" }).last().click();
  expect(await restart()).toEqual([marks, both.slice(0, 1)]);
  await bench.page.getByRole("button", { name: "Close" }).click();
  expect(await restart()).toEqual([marks, []]);
  await inPage(({ createCompletionAlerts }) => {
    const scheduled = { title: "Stove", prompt: "Remind me" };
    const end = { sessionId: "asks", ok: true, durationMs: 900, snippet: "Turn off the stove!" };
    const { alertTaskDone } = createCompletionAlerts(() => undefined);
    // Two ends with the same words but different ids are two reminders, and both must come back.
    for (const id of ["3", "4"]) alertTaskDone({ ...end, id, scheduled });
  });
  expect(await restart()).toEqual([marks, [both[0], both[0]]]);
  // A click on one leads to the conversation, and that settles the other one too. The count is
  // polled because toasts take a moment to leave.
  await bench.page.getByText("Turn off the stove!").first().click();
  await expect.poll(() => bench.page.locator(".toast-msg").count()).toBe(0);
  expect(await inPage(({ store }) => store.get("activeSessionId"))).toBe("asks");
  // The visit has also cleared the mark of "asks", while "broke" has not been opened and keeps its
  // own.
  expect(await restart()).toEqual([[["broke", false]], []]);

  // A crash broke off what ran there, and no end of it is told.
  await inPage(async ({ keepFailureMarks, runtimeStore }) => {
    keepFailureMarks(runtimeStore);
    runtimeStore.getRuntimeSession("asks").attention = "failed";
    runtimeStore.notify();
    // Two frames pass before the page is loaded again, to give the announced change time to be
    // stored.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  });
  // "asks" is back, this time as failed, and without any words: only a mark was kept.
  expect(await restart()).toEqual([
    [
      ["asks", false],
      ["broke", false],
    ],
    [],
  ]);

  // Nothing that was said there outlives a deleted conversation.
  const kept = await inPage(({ store }) => {
    // With the projects emptied every conversation counts as deleted, and no stored key for unseen
    // ends may be left.
    store.set("projects", []);
    return { ...localStorage };
  });
  expect(Object.keys(kept).filter((key) => key.includes("unseen"))).toEqual([]);
});

test("a reminder leaves once somebody has worked below it for a while and looks elsewhere, and not before", async () => {
  const { clock, mouse } = bench.page;
  // Installed before the reminder is made, so that its timers run on the clock that the test
  // moves.
  await clock.install();
  await inPage(({ createCompletionAlerts }) => {
    const { alertTaskDone } = createCompletionAlerts(() => undefined);
    const scheduled = { title: "Pills", prompt: "Remind me" };
    alertTaskDone({ id: "1", sessionId: "asks", ok: true, durationMs: 900, snippet: "Two.", scheduled });
  });
  // The click in the corner is the sign that somebody is there. Then the conversation changes, a
  // second passes, and the answer says whether the reminder stands and whether it is still stored.
  const look = async (sessionId: string) => {
    await mouse.click(1, 1);
    await inPage(({ store }, id) => store.set("activeSessionId", id), sessionId);
    await clock.runFor(1000);
    const kept = await inPage(() => JSON.stringify({ ...localStorage }).includes("Two."));
    return [await bench.page.getByText("Pills: Two.").count(), kept];
  };
  // Nobody was at the desk.
  await clock.fastForward(600_000);
  // Ten minutes have gone by without any input, so they do not count. The reminder has to survive
  // this first sign of life and the change of conversation.
  expect(await look("broke")).toEqual([1, true]);
  // This minute follows a click, so it counts as work below the reminder. The next change of
  // conversation then removes it from the window and from storage.
  await clock.fastForward(60_000);
  expect(await look("here")).toEqual([0, false]);
});

test("a task is over once nothing repeats its turn, counts from the first attempt, and may have nothing to tell", async () => {
  const told = await inPage(async ({ createTaskEnds, repeats, runtimeStore, buildTaskPrompt }) => {
    const told: unknown[] = [];
    const take = createTaskEnds((task) => told.push(task));
    type End = "turn.failed" | "turn.completed" | "turn.interrupted";
    // Every attempt takes five seconds, and only a completed turn counts as ok.
    const end = (turnId: string, type: End, snippet = "") =>
      take({ sessionId: "s", turnId, type, ok: type === "turn.completed", durationMs: 5000, snippet });
    // Makes the client name "second" as the successor of "first". The failure of "first" is then
    // not told, and "second" is told under the id "first" with 5000 + 5000 = 10000 ms.
    repeats.set("first", "second");
    await end("first", "turn.failed");
    await end("second", "turn.completed");
    // An interrupted turn ends the matter before a successor is even asked for, so nothing is
    // told.
    await end("archived", "turn.interrupted");
    await end("alone", "turn.failed");
    const content = buildTaskPrompt({ title: "Eggs", prompt: "Tell me when they are out" });
    const requests = ["quiet", "loud"].map((turnId) => ({ role: "user", turnId, content }));
    runtimeStore.syncCommittedMessages("s", requests as never);
    // A dash alone counts as having nothing to tell. The same schedule with real words in the next
    // turn is told.
    await end("quiet", "turn.completed", "–");
    await end("loud", "turn.completed", "Buy eggs.");
    // A run that only reminds is told as a success even if its turn failed, with its own words in
    // place of the error.
    const reminder = buildTaskPrompt({ title: "Flowers", prompt: "Water them", reminds: true });
    const request = { role: "user", turnId: "offline", content: reminder };
    runtimeStore.syncCommittedMessages("s", [request] as never);
    await end("offline", "turn.failed", "The model cannot be reached.");
    return told;
  });
  const scheduled = { title: "Eggs", prompt: "Tell me when they are out" };
  // Six turns of seven tasks' worth of cases shrink to four reports: "first" appears once, and
  // "archived" and "quiet" not at all.
  expect(told).toEqual([
    { id: "first", sessionId: "s", ok: true, durationMs: 10_000, snippet: "", isPrivate: false },
    { id: "alone", sessionId: "s", ok: false, durationMs: 5000, snippet: "", isPrivate: false },
    {
      id: "loud",
      sessionId: "s",
      ok: true,
      durationMs: 5000,
      snippet: "Buy eggs.",
      isPrivate: false,
      scheduled,
    },
    // The user has what they asked for.
    expect.objectContaining({ id: "offline", ok: true, snippet: "Water them\nThis is your reminder." }),
  ]);
});

test("a task that no model has read is shown before it is made", async () => {
  // The new task needs a project to belong to, and beforeEach sets only the active conversation.
  await inPage(({ store }) => store.set("activeProjectId", "p"));
  await openScheduledTasks();
  const { page } = bench;
  await page.locator("#scheduledTaskPrompt").fill("the same every day");
  await page.locator("#scheduledTaskCreateBtn").click();
  await page.locator("#scheduledTaskPreview", { hasText: "the same" }).waitFor();
  expect(await page.locator("#scheduledTaskStatus").innerText()).toContain("No model could read this");
  // The first click only showed how the words were understood. The task is made by the second
  // click on the same button.
  expect(await inPage(({ made }) => made)).toEqual([]);
  await page.locator("#scheduledTaskCreateBtn").click();
  await expect.poll(() => inPage(({ made }) => made)).toMatchObject([{ prompt: "the same every day" }]);
});

test("the list of scheduled tasks says what to do while no conversation is open, and else what runs next", async () => {
  // beforeEach has made "here" active, so it has to be taken away for the hint to appear.
  await inPage(({ store }) => store.set("activeSessionId", null));
  await openScheduledTasks();
  await expect
    .poll(() => bench.page.locator("#scheduledTaskList").innerText())
    .toBe("Open a conversation first: a task runs in the one it was made in.");

  await inPage(() => {
    const at = "2030-05-01T09:00:00.000Z";
    // "more" is spread last, so a task can replace any of the defaults, above all its next run.
    const task = (title: string, more: object) => ({
      ...{ id: title, title, prompt: "", projectId: "p", sessionId: "here", hasConversation: true },
      ...{ enabled: true, status: "idle", lastRun: null, lastRunAt: null, nextRunAt: at, ...more },
    });
    // Expected order: next runs of 1 April, 1 May, 2 May and 3 May, then the task that is switched
    // off. "Call Li" comes last although it has a next run, because it was to run once and has
    // done so.
    const tasks = [
      task("Call Li", { schedule: { type: "once", at }, lastRunAt: at }),
      task("Daily report", {
        ...{ prompt: "Sum up the orders", schedule: { type: "daily", hour: 9, minute: 0 }, lastRunAt: at },
      }),
      task("Weekly plan", {
        schedule: { type: "daily", hour: 9, minute: 0 },
        nextRunAt: "2030-05-02T09:00:00.000Z",
        ...{ status: "running", lastRun: { status: "promoted" } },
      }),
      task("Pay rent", { schedule: { type: "once", at }, nextRunAt: "2030-04-01T09:00:00.000Z" }),
      task("Pay day", {
        schedule: { type: "monthly", dayOfMonth: 28, hour: 9, minute: 0, onlyIf: "the list is complete" },
        nextRunAt: "2030-05-03T09:00:00.000Z",
      }),
      task("Old report", {
        schedule: { type: "daily", hour: 9, minute: 0, onlyIf: "it is no holiday" },
        enabled: false,
        nextRunAt: null,
      }),
    ];
    const resting = { ofDevice: 0, ofAccounts: 0 };
    // Only the named methods of the client are replaced; the others stay as the test entry made
    // them.
    Object.assign(globalThis.assistantClient, {
      listScheduledTasks: async () => ({ ok: true, tasks, resting, waiting: [] }),
    });
  });
  await bench.page.locator("[data-scheduled-scope=all]").click();
  await expect
    .poll(() => bench.page.locator("#scheduledTaskList h4").allInnerTexts())
    .toEqual(["Pay rent", "Daily report", "Weekly plan", "Pay day", "Old report", "Call Li"]);
  // "Weekly plan" is marked as running while its last run was "promoted", and that pair is worded
  // as a run that was cut off.
  expect(await bench.page.locator("[data-task-id='Weekly plan'] p").first().innerText()).toMatch(
    /The last run was cut off, and is not repeated · .*Next: /,
  );
  // A task with a condition may turn out not to run, so its date is called a check and not a run.
  expect(await bench.page.locator("[data-task-id='Pay day'] p").first().innerText()).toMatch(
    /On · Next check .*2030/,
  );

  // The model says when, and may name new words. The text is saved as it was written.
  await inPage(({ store }) => {
    store.set("activeProjectId", "p");
    store.set("activeSessionId", "here");
    const schedule = { type: "daily", hour: 10, minute: 0 };
    // The model's prompt "Sum up" differs from every text typed below, so the test can tell whose
    // words were saved.
    Object.assign(globalThis.assistantClient, {
      parseScheduledTaskDraft: async ({ text }: { text: string }) => ({
        ...{ ok: true, source: "model" },
        draft: { title: `Read: ${text}`, prompt: "Sum up", schedule },
      }),
    });
  });
  const { page } = bench;
  // Each entry holds the time, the instruction and the title that should be kept. The first leaves
  // the instruction as it was and keeps "Daily report"; the other two change it and take the
  // model's title.
  const edits = [
    ["Every day at 10", "Sum up the orders", "Daily report"],
    ["Every day at 10", "Not on holidays. Sum up the orders", null],
    ["", "At 10: Sum up the orders", null],
  ] as const;
  // The listed tasks are not altered by saving, so each round starts from the same "Daily report".
  // The label waited for belongs to the form for a new task, which shows that the edit is over.
  for (const [when, text] of edits) {
    await page.locator("[data-task-id='Daily report']").getByRole("button", { name: "Edit" }).click();
    await page.getByLabel("When", { exact: true }).fill(when);
    await page.getByLabel("Instruction").fill(text);
    await page.getByRole("button", { name: "Save the change" }).click();
    await page.getByLabel("What should be done, and when?").waitFor();
  }
  expect(await inPage(({ made }) => made)).toMatchObject(
    edits.map(([when, prompt, kept]) => {
      // Time and instruction are joined for the model. With an empty time the instruction goes
      // alone, without a leading colon.
      const request = when ? `${when}: ${prompt}` : prompt;
      return { prompt, title: kept ?? `Read: ${request}`, schedule: { hour: 10 } };
    }),
  );

  // The condition stood among the words that they have replaced.
  await page.locator("[data-task-id='Old report']").getByRole("button", { name: "Edit" }).click();
  await page.getByLabel("When", { exact: true }).fill("Every day at 10");
  await page.getByLabel("Instruction").fill("Sum up the year");
  await page.getByRole("button", { name: "Save the change" }).click();
  // The new time says nothing of the holiday, so the condition is dropped, and the user has to be
  // told which one it was.
  await page.locator("#scheduledTaskStatus", { hasText: "No longer only if: it is no holiday" }).waitFor();

  // Who empties both fields writes a new task, and goes on writing.
  await page.locator("[data-task-id='Daily report']").getByRole("button", { name: "Edit" }).click();
  await page.getByLabel("Instruction").fill("");
  await page.getByLabel("When", { exact: true }).fill("");
  // Typed to whatever has the focus, without choosing a field, so the test fails if emptying the
  // second field loses the user's place.
  await page.keyboard.type("Every day at 8, list what is due");
  await page.getByRole("button", { name: "Create", exact: true }).click();
  // For a new task the prompt is the model's, unlike the edits above, where the typed text was
  // saved.
  await expect.poll(() => inPage(({ made }) => made.at(-1))).toMatchObject({ prompt: "Sum up" });
});

test("what the user has saved is finished wherever they look next, and what fails is told and kept", async () => {
  const { page } = bench;
  await inPage(({ drafts, made, store, tasks }) => {
    made.length = 0;
    store.set("activeProjectId", "p");
    store.set("activeSessionId", "here");
    for (const title of ["Board", "Fees"])
      tasks.push({
        ...{ id: title, title, prompt: "Beginners 1500", projectId: "p", sessionId: "here", enabled: true },
        ...{ hasConversation: true, lastRun: null, lastRunAt: null, nextRunAt: null, status: "idle" },
        schedule: { type: "daily", hour: 9, minute: 0 },
      });
    const resting = { ofDevice: 0, ofAccounts: 0 };
    Object.assign(globalThis.assistantClient, {
      // A copy is given out each time, so the page sees a later change to the tasks only when it
      // asks for the list again.
      listScheduledTasks: async () => ({ ok: true, tasks: structuredClone(tasks), resting, waiting: [] }),
      // The request stays open and its resolver is queued, so the test can act while the model is
      // still reading.
      parseScheduledTaskDraft: () => new Promise((resolve) => drafts.push(resolve)),
    });
  });
  // Settles the oldest open request. The given properties come last and decide between success and
  // failure.
  const answer = (given: object) =>
    inPage(({ drafts }, next) => drafts.shift()?.(next), {
      draft: { title: "Read", prompt: "", schedule: { type: "daily", hour: 9, minute: 0 } },
      ...given,
    });
  const edit = (title: string) =>
    page.locator(`[data-task-id=${title}]`).getByRole("button", { name: "Edit" }).click();
  const text = page.locator("#scheduledTaskPrompt");
  const save = async (words: string) => {
    await text.fill(words);
    await page.locator("#scheduledTaskCreateBtn").click();
    // The status shows that the request is under way, so a resolver is queued before the test
    // calls answer.
    await page.locator("#scheduledTaskStatus", { hasText: "Reading the schedule" }).waitFor();
  };
  const made = () => inPage((entry) => entry.made);

  await openScheduledTasks();
  await edit("Board");
  await save("Beginners 1550");
  await edit("Fees");
  // "Fees" is open while "Board" is still being read. The late answer must save "Board" with 1550
  // and leave this field alone.
  expect(await text.inputValue()).toBe("Beginners 1500");
  await answer({ ok: true, source: "model" });
  await expect.poll(made).toMatchObject([{ prompt: "Beginners 1550" }]);
  expect(await text.inputValue()).toBe("Beginners 1500");

  await save("Beginners 80");
  await page.keyboard.press("Escape");
  // The dialog is closed by now, so the failure has to reach the user through a toast that names
  // the task.
  await answer({ ok: false, error: "AI_DRAFT_FAILED" });
  const told = page.locator(".toast-error");
  await told.getByText("“Fees” is not changed. ").waitFor();
  // Meanwhile the task gets another text and time elsewhere.
  await inPage(({ tasks }) =>
    Object.assign(tasks[1] ?? {}, {
      prompt: "Beginners 90",
      schedule: { type: "daily", hour: 11, minute: 0 },
    }),
  );
  await openScheduledTasks();
  // Waiting for the new time makes sure that the list holds the changed task before it is edited.
  await page.locator("[data-task-id=Fees]", { hasText: "11:00" }).waitFor();
  await edit("Fees");
  // The unsaved text comes back, but the time is the current one, and the text saved in between is
  // shown beside it so that it is not overwritten unnoticed.
  expect(await text.inputValue()).toBe("Beginners 80");
  expect(await page.getByLabel("When", { exact: true }).inputValue()).toContain("11:00");
  await page.getByText("It now says: Beginners 90").waitFor();
  // The draft is back before the user's eyes, so the toast about it has nothing more to say.
  await expect.poll(() => told.count()).toBe(0);
  await page.locator("#scheduledTaskCreateBtn").click();
  await page.keyboard.press("Escape");
  await answer({ ok: true, source: "model" });
  // The empty object matches the earlier save of "Board". The retry goes through with the dialog
  // closed, and its changed text brings in the model's title.
  await expect.poll(made).toMatchObject([{}, { prompt: "Beginners 80", title: "Read" }]);

  await openScheduledTasks();
  await save("Call Li at 3");
  await page.keyboard.press("Escape");
  await answer({ ok: false, error: "AI_DRAFT_FAILED" });
  // A new task has no title yet, so the message names it by the words that were typed, and these
  // are back in the field when the dialog opens again.
  await told.getByText("“Call Li at 3” is not scheduled. ").waitFor();
  await openScheduledTasks();
  expect(await text.inputValue()).toBe("Call Li at 3");
});
