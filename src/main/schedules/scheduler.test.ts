/*
 * Drives a real ScheduledTaskManager and its database under a faked clock, with simple fakes for
 * the conversations, the turns and the model that answers yes or no. start() builds both over one
 * file in the test's folder; crashFor() tears them down and builds them again, so what survives
 * has come from disk or from the ledger map. A task that comes due ends up in sends, and from
 * there the test plays the engine, passing the run's id to begin() and complete(). No turn
 * advances by itself, so a run waits until a test moves it. The tests set up shared variables such
 * as principal, status or present, let time pass, then compare sends, listed() and the returned
 * results.
 */
import { appendFileSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { readTaskPrompt } from "../../shared/conversation/index.ts";
import { startupProblems } from "../base/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { noteCopy } from "../config/index.ts";
import type { ProjectRecord } from "../projects/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import { openDatabase } from "../store/db/index.ts";
import { ScheduledTaskStore, type TurnInput } from "../store/index.ts";
import type { SendOptions } from "../turn/index.ts";
import {
  importPausedTaskTemplates,
  previewProjectTasks,
  readAutomationEntry,
  ScheduledTaskManager,
} from "./index.ts";
import type { TaskChanges } from "./types.ts";

const MINUTE = 60_000;
const EVERY_5 = { type: "interval", every: 5, unit: "minute" };
const DAILY = { type: "interval", every: 1, unit: "day" };

let folder: string;
let store: ScheduledTaskStore;
let scheduler: ScheduledTaskManager;
let principal: string;
/** Stands in for the turns: every send, the ledger by turn id, and the turns that run or wait. */
let sends: (SendOptions & { text: string })[];
/**
 * Outlives start(), unlike open: after crashFor() a turn still has its last recorded status but no
 * longer counts as running or waiting. The restart tests rest on that difference.
 */
let ledger: Map<string, Partial<TurnInput>>;
let open: Set<string>;
/**
 * Maps a turn's id to that of the turn that repeated it; without an entry there was no repetition.
 */
let successors: Map<string, string>;
/**
 * Belongs to the conversation "chat" alone; the others are idle whatever it says.
 */
let status: string;
/** Who answers in the conversation. */
let present: { id: string; name: string } | null;
/** What the conversation's model says of the words that it is asked about. */
const askYesOrNo = vi.fn(async (): Promise<readonly boolean[] | null> => null);
/**
 * Records the call and does nothing else, so a test that has a run interrupted must also report
 * its end with complete().
 */
const interruptScheduledRun = vi.fn();
const confirmReminders = vi.fn();
/**
 * Reports the run's end before it returns, so the scheduler is called back in the middle of its
 * own call to cancel. It ends the latest run sent, whichever item it is given, and so fits tests
 * in which that is the one withdrawn.
 */
const cancelQueuedMessage = vi.fn((sessionId: string, _itemId: string) => {
  scheduler.forTurns.completeQueuedRun(runId(-1), "turn.interrupted", { errorCode: "QUEUE_CANCELLED" });
  return { ok: true as const, sessionId, queueLength: 0 };
});

/**
 * Opens whatever the folder's database holds, so a later call finds what an earlier one stored.
 * The open turns are emptied, as queues do not outlast a process, while ledger, sends and
 * successors are left alone.
 */
function start(): void {
  store = new ScheduledTaskStore(path.join(folder, "scheduled-tasks.db"));
  open = new Set();
  // Serves both lookups below, since a run's turn bears the run's own id here. The records are
  // partial, hence the cast: a test fills in just the fields on which its case turns.
  const turnOf = (_sessionId: string, id: string) => (ledger.get(id) ?? null) as TurnInput | null;
  scheduler = new ScheduledTaskManager(store, {
    now: Date.now,
    // Read at each call, so a test can change the principal under a running scheduler.
    resolvePrincipal: () => principal,
    projects: { find: (id) => ({ id, path: folder }) as ProjectRecord },
    evidence: { askYesOrNo },
    confirmReminders,
    sessions: {
      // The id "gone" names a conversation that no longer exists; any other id is found without
      // being set up first.
      findById: (id) =>
        id === "gone"
          ? null
          : ({ id, projectId: "desk", status: id === "chat" ? status : "idle" } as SessionRecord),
      turns: {
        findTurnInputByScheduledRun: turnOf,
        getTurnInputByTurnId: turnOf,
        firstAttemptOf: (turnId) => turnId,
        characterOf: (_sessionId, { characterId } = {}) =>
          characterId ? { id: characterId, name: `Signora ${characterId}` } : present,
      },
    },
    turns: () => ({
      interruptScheduledRun,
      cancelQueuedMessage,
      isAtWork: () => true,
      isOpenTurn: (_sessionId, turnId) => open.has(turnId),
      successorOf: async (_sessionId, turnId) => successors.get(turnId) ?? null,
      async sendUserMessage(_sessionId, text, _files, options = {}) {
        // The run's id becomes the turn's id, which is why begin(), complete() and the ledger can
        // use one id for both.
        const turnId = options.scheduledTaskRunId ?? "";
        sends.push({ ...options, text });
        // The message is accepted but goes no further. Admitted in the ledger and open is the
        // state of a run that waits in its conversation's queue.
        ledger.set(turnId, { turnId, status: "admitted" });
        open.add(turnId);
        return { ok: true, queued: true, queueLength: 1, itemId: "item" };
      },
    }),
  });
  scheduler.start();
}

/**
 * Stopping and closing come first, so that nothing runs while the clock moves and start() meets
 * the whole gap at once. With zero it is a plain restart. No run is completed here, so one that
 * was under way stays unfinished in the store.
 */
function crashFor(ms: number): void {
  scheduler.stop();
  store.close();
  vi.advanceTimersByTime(ms);
  start();
}

/**
 * Also lets promises settle between timers, which the sending of a run needs; pass(0) does that
 * without moving the clock.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * A negative index counts from the end, so runId(-1) is the latest run sent. Gives an empty string
 * where there is no such send.
 */
const runId = (index: number) => sends.at(index)?.scheduledTaskRunId ?? "";
const listed = () => scheduler.list({})[0];

/**
 * Throws on a refusal, so that a test with a wrong set-up stops here and not at a later
 * expectation.
 */
function create(schedule: object, sessionId = "chat", prompt = "Do it"): string {
  const created = scheduler.create({ prompt, schedule, sessionId, projectId: "desk" });
  if (!created.ok) throw new Error(created.error);
  return created.task.id;
}

/**
 * Moves a waiting run into the engine. The ledger has to say promoted as well, since after a
 * restart the scheduler goes by the ledger.
 */
function begin(id: string): void {
  ledger.set(id, { turnId: id, scheduledTaskRunId: id, status: "promoted", promotedAt: Date.now() });
  scheduler.forTurns.markRunStarted(id, id, "attempt", Date.now());
}

/**
 * Ends a run well. The turn leaves open before the scheduler is told, so a check made during the
 * call no longer finds it; its ledger entry keeps the status it had.
 */
function complete(id: string): void {
  open.delete(id);
  scheduler.forTurns.completeRunById(id, "turn.completed", {});
}

// The clock starts on a Monday at 10:20 UTC, from which most times below are counted. start()
// comes last because it needs the folder and the values set before it.
beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse("2026-12-21T10:20:00Z") });
  folder = dataFolderForTest();
  [principal, sends, ledger, successors, status] = ["device:here", [], new Map(), new Map(), "idle"];
  present = null;
  // Clearing forgets the calls but keeps the implementation that ends the run, while the reset
  // below drops confirmReminders' implementation too. askYesOrNo is not touched, so a test that
  // counts its calls resets it first.
  cancelQueuedMessage.mockClear();
  confirmReminders.mockReset();
  start();
});

afterEach(() => {
  scheduler.stop();
  store.close();
  vi.useRealTimers();
});

it("runs on time, never beside itself, and makes one run of all that was missed", async () => {
  const id = create(EVERY_5);
  await pass(5 * MINUTE);
  expect(sends).toMatchObject([{ nonInteractive: true, scheduledTaskId: id }]);
  begin(runId(0));
  // Due times at 10:30, 10:35 and 10:40 go by while the run of 10:25 is under way, and none is
  // sent beside it.
  await pass(17 * MINUTE);
  expect([sends.length, scheduler.remove(id, {}), scheduler.runNow(id, {})]).toMatchObject([
    1,
    { error: "TASK_ACTIVE" },
    { error: "ALREADY_RUNNING" },
  ]);
  // Once it ends, a single run is sent for the three missed times, without waiting for the next
  // due time.
  complete(runId(0));
  await pass(0);
  complete(runId(1));
  await pass(5 * MINUTE + 1_000);
  expect(sends).toHaveLength(3);
  complete(runId(2));

  // Three days hold 864 intervals of five minutes, and one run stands for them.
  crashFor(3 * 24 * 60 * MINUTE);
  await pass(MINUTE);
  expect(sends).toHaveLength(4);
});

it("names all for which the one run stands after a long closure, and lets it wait for one that is near", async () => {
  // Gives the due time that the run names first and then the others it stands for, each cut to
  // month, day, hour and minute.
  const told = () => {
    const { dueAt, missed = [] } = readTaskPrompt(sends.at(-1)?.text ?? "") ?? {};
    return [dueAt, ...missed].map((time) => time?.slice(5, 16));
  };
  const id = create({ type: "monthly", dayOfMonth: 31, hour: 9 });
  // From 21 December these 105 days lead to 5 April. The 31st becomes the 28th in February, and
  // April's date has not come yet, which leaves four due times.
  crashFor((31 + 28 + 31 + 15) * 24 * 60 * MINUTE);
  await pass(MINUTE);
  expect(told()).toEqual(["12-31T09:00", "01-31T09:00", "02-28T09:00", "03-31T09:00"]);
  complete(runId(-1));
  scheduler.remove(id, {});

  vi.setSystemTime(new Date(2027, 4, 1, 12));
  create({ type: "daily", hour: 6, minute: 30 });
  // At 06:28 the run of 2 May is overdue and that of 3 May is two minutes off. So nothing is sent
  // at 06:29, and at 06:30 one run names both.
  vi.setSystemTime(new Date(2027, 4, 3, 6, 28));
  crashFor(0);
  await pass(MINUTE);
  expect(sends).toHaveLength(1);
  await pass(MINUTE);
  expect([sends.length, told()]).toEqual([2, ["05-02T06:30", "05-03T06:30"]]);
  complete(runId(-1));
  await pass(60 * MINUTE);
  expect(sends).toHaveLength(2);
});

it("changes what a task does or when, and forgets a single date a week after its run", async () => {
  const id = create(DAILY);
  const at = new Date(Date.now() + 2 * MINUTE).toISOString();
  const once = { type: "once", at } as const;
  expect(scheduler.change(id, { schedule: once, prompt: "Call Ann" }, {})).toMatchObject({
    ok: true,
    task: {
      schedule: once,
      nextRunAt: at,
      prompt: "Call Ann",
      scheduleText: expect.stringContaining("Once"),
    },
  });
  // A refused schedule leaves the task as it was: the run still comes at the date set just before.
  expect(scheduler.change(id, { schedule: { type: "never" } }, {})).toMatchObject({
    error: "INVALID_SCHEDULE",
  });
  await pass(2 * MINUTE);
  begin(runId(0));
  complete(runId(0));
  // The days add up: six days after the run the task is still listed, and after eight it is gone.
  for (const [days, left] of [
    [6, id],
    [2, undefined],
  ] as const) {
    crashFor(days * 24 * 60 * MINUTE);
    await pass(MINUTE);
    expect(listed()?.id).toBe(left);
  }
});

it("notes what comes from a conversation that knows private files, and tells no other agent of later changes", async () => {
  const [wages, copy] = ["wages.csv", "copy.csv"].map((name) => path.join(folder, name)) as [string, string];
  writeFileSync(wages, "");
  writeFileSync(copy, "");
  create(DAILY);
  noteCopy(copy, [wages], "chat");
  // What was attached to it counts only once it is private.
  create(DAILY);
  // From here on wages.csv is private. The two tasks made earlier in "chat" stay unmarked, the one
  // made there next is marked, and the one made in "other" is not.
  writeFileSync(path.join(folder, ".ignore"), "# private\nwages.csv\n");
  const id = create(DAILY);
  const ofOther = create(DAILY, "other");
  const known = () => scheduler.list({}).map(({ knowsPrivate }) => knowsPrivate);
  // The marks may settle after create() has returned, so this polls; under faked timers waitFor
  // moves the clock on by itself.
  await vi.waitFor(() => expect(known()).toEqual([false, false, true, false]));
  const change = (taskId: string, changes: TaskChanges, writtenIn: string) =>
    expect(scheduler.change(taskId, changes, {}, writtenIn)).toMatchObject({ ok: true });
  // Words written from "chat" bring its knowledge along, so this change marks a task of another
  // conversation.
  change(ofOther, { prompt: "Ask Ann about her wages" }, "chat");
  expect(known()).toEqual([false, false, true, true]);
  change(id, { schedule: EVERY_5 }, "other");
  change(id, { prompt: "Ask Ann about her wages" }, "chat");
  // Both tasks were last changed from "chat", but "other" hears of its own alone. The change to
  // the marked task that belongs to "chat" is withheld from it.
  expect(scheduler.forTurns.tasksChangedFor("other", 0).map(({ taskId }) => taskId)).toEqual([ofOther]);
});

it("keeps from other agents what a reminder tells of private files, also where nobody has read them", async () => {
  const isKept = () => scheduler.list({}).at(-1)?.knowsPrivate;
  const illness = "Call Layla about her panic attacks";
  writeFileSync(
    path.join(folder, "patients.csv"),
    "Name,Illness\nLayla Haddad,panic attacks,3\nليلى,قلق من العمل\n陈小明,化疗\n",
  );
  // Made before the file is private, this reminder is not kept, though its words match the file's.
  // It is looked at again once the file becomes private.
  const earlier = create(DAILY, "chat", illness);
  await pass(MINUTE);
  expect(isKept()).toBe(false);
  writeFileSync(path.join(folder, ".ignore"), "# private\npatients.csv\n");
  askYesOrNo.mockReset().mockResolvedValue([true]);
  await pass(MINUTE);
  await vi.waitFor(() => expect(askYesOrNo).toHaveBeenCalledOnce());
  await pass(MINUTE);
  expect(isKept()).toBe(true);
  scheduler.remove(earlier, {});
  // The fields are prompt, model's answer, questions expected and whether the reminder stays kept.
  // Null means no answer, and then it stays kept. The second Arabic prompt shares just the word
  // for "from" with the file, and the printer one just the number 3, so neither causes a question.
  // The name is still found with an Arabic preposition attached to it, and inside Chinese text
  // without spaces.
  for (const [prompt, ruling, questions, kept] of [
    [illness, [true], 1, true],
    [illness, null, 1, true],
    ["اتصل بليلى", [true], 1, true],
    ["اشتري قهوة من السوق", [true], 0, false],
    ["告诉陈小明时间", [true], 1, true],
    ["Call Layla about the flowers", [false], 1, false],
    ["Call the printer at 3", [true], 0, false],
  ] as const) {
    askYesOrNo.mockReset().mockResolvedValue(ruling);
    const id = create(DAILY, "chat", prompt);
    // Nobody hears it before that is known.
    expect(isKept()).toBe(true);
    await vi.waitFor(() => expect([askYesOrNo.mock.calls.length, isKept()]).toEqual([questions, kept]));
    // A later tick must neither ask again nor change the result, not even where no answer came.
    await pass(MINUTE);
    expect(isKept()).toBe(kept);
    // The model service gets nothing of the file that the reminder doesn't say.
    expect(JSON.stringify(askYesOrNo.mock.calls)).not.toContain("Haddad");
    // Another time says nothing new.
    if (ruling) scheduler.change(id, { schedule: EVERY_5 }, {}, "chat");
    expect([askYesOrNo.mock.calls.length, isKept()]).toEqual([questions, kept]);
    scheduler.remove(id, {});
  }
  // The application is closed before the answer.
  askYesOrNo.mockReset().mockReturnValue(new Promise(() => undefined));
  create(DAILY, "chat", "Call Layla about the books");
  await vi.waitFor(() => expect(askYesOrNo).toHaveBeenCalledOnce());
  // Stops with the question still pending. The reminder is stored as kept, so the new scheduler
  // begins from there, asks anew and releases it once the answer is no.
  scheduler.stop();
  store.close();
  askYesOrNo.mockReset().mockResolvedValue([false]);
  start();
  expect(isKept()).toBe(true);
  await pass(MINUTE);
  await vi.waitFor(() => expect(isKept()).toBe(false));
});

it("asks once about all that a conversation has planned, and not about the open folder around a private file", async () => {
  // The folder itself is not private, only the file in it. The third prompt shares nothing with
  // that file but the folder's name.
  mkdirSync(path.join(folder, "Osei v Brannock"));
  writeFileSync(path.join(folder, "Osei v Brannock/Winch.txt"), "Layla Haddad owes 5,000");
  for (const prompt of ["Osei: call Layla", "Osei: write to Layla", "Osei v Brannock: pay the fee"])
    create(DAILY, "chat", prompt);
  await pass(MINUTE);
  writeFileSync(path.join(folder, ".ignore"), "# private\nOsei v Brannock/Winch.txt\n");
  // One call brings two answers, for the two prompts that name Layla. One of them ends up kept;
  // the marks are sorted because it does not matter which.
  askYesOrNo.mockReset().mockResolvedValue([true, false]);
  await pass(MINUTE);
  const known = () => scheduler.list({}).map(({ knowsPrivate }) => knowsPrivate);
  await vi.waitFor(() => expect(known().sort()).toEqual([false, false, true]));
  expect(askYesOrNo).toHaveBeenCalledOnce();

  // Of a further file it is asked only where that has something else in common with them.
  askYesOrNo.mockResolvedValue([false]);
  // The counts add up over the loop. The diary shares just Layla, which was asked about already;
  // the letters add the word "write", which costs one more question; the further letters bring
  // nothing beyond that.
  for (const [name, text, questions] of [
    ["Diary.txt", "Layla was here", 1],
    ["Letters.txt", "I will write to Layla", 2],
    ["More letters.txt", "Layla did not write", 2],
  ] as const) {
    writeFileSync(path.join(folder, name), text);
    appendFileSync(path.join(folder, ".ignore"), `${name}\n`);
    await pass(MINUTE);
    await vi.waitFor(() => expect(known().sort()).toEqual([false, false, true]));
    expect(askYesOrNo).toHaveBeenCalledTimes(questions);
  }
});

it("tells a conversation's agent of what others have changed since it wrote of the task itself", () => {
  const id = create(DAILY);
  const since = Date.now();
  const newsFor = (sessionId: string, time = since) => scheduler.forTurns.tasksChangedFor(sessionId, time);
  const former = (sessionId: string) => scheduler.formerWords(id, sessionId);
  const change = (changes: TaskChanges, writtenIn = "") => {
    // Gives each change a time of its own, later than since, so that the changes can be told apart
    // and put in order.
    vi.advanceTimersByTime(1_000);
    expect(scheduler.change(id, changes, {}, writtenIn)).toMatchObject({ ok: true });
  };
  change({ prompt: "Do it, 50 €" }, "chat");
  expect([newsFor("chat"), former("chat")]).toEqual([[], []]);
  // Two changes from outside the conversation come to one piece of news with the latest words,
  // while the former words are listed newest first. The restart after them shows that both are
  // read from the database.
  change({ prompt: "Do it, 52 €" });
  change({ prompt: "Do it, 54 €" });
  crashFor(0);
  const news = [{ taskId: id, title: "Do it", now: { prompt: "Do it, 54 €" } }];
  expect(newsFor("chat")).toMatchObject(news);
  expect([newsFor("chat", Date.now()), newsFor("other")]).toEqual([[], []]);
  expect(former("chat")).toEqual([{ prompt: "Do it, 52 €" }, { prompt: "Do it, 50 €" }]);
  // A new title does not make "chat" the writer of the prompt, so the news about the prompt stands
  // until it writes a prompt itself, as it does at the end.
  change({ title: "Post" }, "chat");
  expect(newsFor("chat")).toMatchObject([{ now: { prompt: "Do it, 54 €" } }]);
  change({ prompt: "Do it, 56 €" }, "other");
  expect(newsFor("other")).toMatchObject([{ now: { title: "Post" } }]);
  change({ prompt: "Do it, 58 €" }, "chat");
  expect([newsFor("chat"), former("chat")]).toEqual([[], []]);
});

it("names what will run to a model, the next first, without what another conversation knows of private files", () => {
  create(DAILY, "other", "Water the plants");
  // A paused task has no run to come and so is missing from both lists below.
  scheduler.setEnabled(create(DAILY, "other", "Paused"), false, {});
  writeFileSync(path.join(folder, "wages.csv"), "");
  writeFileSync(path.join(folder, ".ignore"), "# private\nwages.csv\n");
  // Written in "chat" after the file became private, this task counts as private at once. "other"
  // learns its schedule and next time, but neither its title nor its condition.
  create({ ...EVERY_5, onlyIf: "Ann has her wage" }, "chat", "Ring Ann");
  // Made first but due a day from now, so it stands second in both lists.
  const plants = "Water the plants; Every 1 day(s); next 2026-12-22T10:20:00+00:00, Tuesday";
  const next = "next 2026-12-21T10:25:00+00:00, Monday";
  const told = (sessionId: string) => scheduler.forTurns.describeComing(sessionId).split("\n");
  expect(told("chat")).toEqual([`Ring Ann; Every 5 min, only if: Ann has her wage; ${next}`, plants]);
  expect(told("other")).toEqual([`kept-private-by-the-user; Every 5 min; ${next}`, plants]);
});

it("sends a reminder as one until it is changed into work, and knows none in an earlier version's list", async () => {
  const id = create(EVERY_5);
  // The store is closed before another connection strips the tables. With user_version set back to
  // 3, the next start has to bring them up to date again and keep the task.
  store.close();
  const earlier = openDatabase(path.join(folder, "scheduled-tasks.db"));
  earlier.exec(
    "ALTER TABLE scheduled_tasks DROP COLUMN reminds; ALTER TABLE scheduled_tasks DROP COLUMN time_zone; ALTER TABLE scheduled_tasks DROP COLUMN knows_private; DROP TABLE scheduled_task_changes; DROP TABLE reminder_cards; DROP TABLE offered_cards; ALTER TABLE scheduled_task_runs DROP COLUMN is_shown; ALTER TABLE scheduled_tasks DROP COLUMN character_id; PRAGMA user_version = 3",
  );
  earlier.close();
  crashFor(0);
  // Changes the task, runs it by hand and reads the text that was sent, so it shows what reached
  // the prompt and not just what was stored. The run is completed because the next could not begin
  // beside it.
  const kindAfter = async (change: TaskChanges) => {
    expect(scheduler.change(id, change, {})).toMatchObject({ ok: true });
    scheduler.runNow(id, {});
    await pass(0);
    complete(runId(-1));
    const request = readTaskPrompt(sends.at(-1)?.text ?? "");
    return [request?.prompt, request?.reminds];
  };
  expect(await kindAfter({})).toEqual(["Do it", undefined]);
  expect(await kindAfter({ prompt: "Ring Ann", reminds: true })).toEqual(["Ring Ann", true]);
  // New words alone keep the kind: it stays a reminder until reminds is set to false, which reads
  // back as undefined.
  expect(await kindAfter({ prompt: "Ring Ben" })).toEqual(["Ring Ben", true]);
  expect(await kindAfter({ prompt: "List the calls", reminds: false })).toEqual([
    "List the calls",
    undefined,
  ]);
});

it("lets the character do a task that answered when it was made, whoever is chosen by then", async () => {
  present = { id: "Bianca", name: "Signora Bianca" };
  create(EVERY_5);
  // Who is present when the run comes due no longer counts, as the character was stored with the
  // task.
  present = { id: "Toni", name: "Toni" };
  await pass(5 * MINUTE);
  expect(sends).toMatchObject([{ characterId: "Bianca" }]);
  expect(listed()?.characterName).toBe("Signora Bianca");
});

it("lets another character take a task over, also for a run that waits, and for good", async () => {
  present = { id: "Bianca", name: "Signora Bianca" };
  const id = create(EVERY_5);
  await pass(5 * MINUTE);
  // The run of 10:25 still waits, so it is withdrawn and sent again with the new character. The
  // restart afterwards shows that the choice was stored and that nothing is sent a third time.
  expect(scheduler.change(id, { characterId: "Daisy" }, {}, "chat")).toMatchObject({ ok: true });
  await pass(MINUTE);
  crashFor(0);
  expect(sends.map(({ characterId }) => characterId)).toEqual(["Bianca", "Daisy"]);
  expect(listed()).toMatchObject({ characterName: "Signora Daisy", prompt: "Do it", sessionId: "chat" });
});

it("goes on from another task with its character and in its conversation, or here once that is gone", () => {
  present = { id: "Toni", name: "Toni" };
  const home = { projectId: "desk", sessionId: "chat", characterId: "Bianca" };
  // The request names "other", while home names the conversation and character of the earlier
  // task. Home's conversation wins if it exists, otherwise the request's own is used; the
  // character is taken over in both cases.
  const follow = (given: typeof home, id: string) => {
    const request = { prompt: "Wake me", schedule: EVERY_5, sessionId: "other", projectId: "desk" };
    const made = scheduler.create({ ...request, id, home: given });
    return made.ok && [made.task.id, made.task.sessionId, made.task.characterId];
  };
  // A second click makes no second task.
  for (const _ of [1, 2]) expect(follow(home, "sched_1")).toEqual(["sched_1", "chat", "Bianca"]);
  expect(follow({ ...home, sessionId: "gone" }, "sched_2")).toEqual(["sched_2", "other", "Bianca"]);
  expect(scheduler.list({})).toHaveLength(2);
  const doers = ["Bianca", ""].map((characterId) => scheduler.otherDoerOf({ ...home, characterId }, "other"));
  expect(doers).toEqual(["Signora Bianca", undefined]);
});

it("ends with its last day, and asks no model on days that are left out", async () => {
  // The local hour at which it is 12:00 UTC, so the daily time falls on that instant wherever the
  // test runs.
  const at = { type: "daily", hour: new Date("2026-12-21T12:00:00Z").getHours() };
  create({ ...at, except: [{ firstDay: "2026-12-22" }], lastDay: "2026-12-23" });
  const day = 24 * 60 * MINUTE;
  const counts: number[] = [];
  // Each round lets a day pass while closed and counts the runs so far. The 21st is made up for on
  // the 22nd, the 22nd is left out, the 23rd still counts as the last day, and nothing follows: 1,
  // 1, 2, 2.
  for (let days = 0; days < 4; days += 1) {
    crashFor(day);
    await pass(MINUTE);
    if (open.size > 0) complete(runId(-1));
    counts.push(sends.length);
  }
  expect(counts).toEqual([1, 1, 2, 2]);
  // An ended task stays enabled and scheduled; the missing next time is what shows that it is
  // over.
  expect(listed()).toMatchObject({ enabled: true, status: "scheduled", nextRunAt: null });
  // It can be seen for a while that it is over.
  crashFor(8 * day);
  await pass(MINUTE);
  expect(scheduler.list({})).toEqual([]);
});

it("asks a run that came due for its condition, and does at once what is begun by hand", async () => {
  const onlyIf = "it is the last Monday of the month";
  const id = create({ ...EVERY_5, onlyIf });
  expect(listed()?.schedule).toEqual({ ...EVERY_5, onlyIf });
  await pass(5 * MINUTE);
  expect(sends.at(-1)?.text).toContain(`\nOnly if: ${onlyIf}\n`);
  // A mail that has come is still there at the next run.
  expect(sends.at(-1)?.text).toContain("what you have told the user already does not count again");
  const request = { title: "Do it", prompt: "Do it", dueAt: expect.stringContaining("10:25") };
  expect(readTaskPrompt(sends.at(-1)?.text ?? "")).toMatchObject(request);
  complete(runId(-1));
  // Begun by hand, the run goes out without the condition, though the task still has it.
  scheduler.runNow(id, {});
  await pass(0);
  expect(sends).toHaveLength(2);
  expect(sends.at(-1)?.text).not.toContain(onlyIf);
});

it("does not begin an interval anew when only the task's words are changed", async () => {
  const id = create({ type: "interval", every: 2, unit: "day" });
  const planned = listed()?.nextRunAt;
  // Had the change begun the interval anew, the next run would have moved by the hour that passes
  // here, from 10:20 to 11:20 on the 23rd.
  await pass(60 * MINUTE);
  // A card and the page's form always name the schedule, in whatever order.
  const schedule = { unit: "day", every: 2, type: "interval" };
  expect(scheduler.change(id, { title: "Plants", schedule }, {})).toMatchObject({
    task: { title: "Plants", nextRunAt: planned },
  });
});

it("keeps to the clock on the wall when the computer travels, and to the count of hours", async () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  // Registered before any expectation, so that a failing one cannot leave the zone to later tests.
  onTestFinished(() => void vi.unstubAllEnvs());
  create({ type: "daily", hour: 9 });
  create({ type: "hourly", every: 5 });
  await pass(MINUTE);
  const planned = () => scheduler.list({}).map(({ nextRunAt }) => nextRunAt);
  // Nine in Berlin is 08:00 UTC in winter, and today's has passed. Five hours from 10:20 are put
  // on the full hour, 15:00 UTC.
  expect(planned()).toEqual(["2026-12-22T08:00:00.000Z", "2026-12-21T15:00:00.000Z"]);
  vi.stubEnv("TZ", "America/New_York");
  await pass(MINUTE);
  // Nine in New York is 14:00 UTC. The planned day stays the 22nd, although nine on the 21st is
  // still ahead there, and the count of hours does not move.
  expect(planned()).toEqual(["2026-12-22T14:00:00.000Z", "2026-12-21T15:00:00.000Z"]);
  crashFor(0);
  vi.stubEnv("TZ", "Europe/Berlin");
  await pass(MINUTE);
  expect([planned()[0], sends]).toEqual(["2026-12-22T08:00:00.000Z", []]);
});

it("runs once for a day that was missed at home and has not come to its hour farther west", async () => {
  vi.stubEnv("TZ", "Europe/Warsaw");
  onTestFinished(() => void vi.unstubAllEnvs());
  create({ type: "weekly", weekday: 2, hour: 10 });
  // Stopped first, so that no running scheduler sees the clock or the zone change. Ten in Warsaw
  // was 09:00 UTC, twenty minutes ago; in London it is 09:20, and ten is still to come.
  scheduler.stop();
  vi.setSystemTime(Date.parse("2026-12-22T09:20Z"));
  vi.stubEnv("TZ", "Europe/London");
  crashFor(0);
  await pass(2 * 60 * MINUTE);
  expect(sends.map(({ text }) => readTaskPrompt(text))).toMatchObject([
    { dueAt: expect.stringContaining("T10:00:00+00:00") },
  ]);
  expect(sends[0]?.text).not.toContain("Due again");
});

it.each([false, true])(
  "keeps what repeats going when the clock is set back by days, and runs nothing twice (restarted: %s)",
  async (restarts) => {
    const HOURS = 60 * MINUTE;
    const ids = [
      create({ type: "daily", hour: 11 }),
      create({ type: "hourly", every: 3 }),
      create({ type: "once", at: "2026-12-21T11:00:00Z" }),
    ];
    /** How often each has run since the last look. */
    const runs = async (ms: number) => {
      const ended: SendOptions[] = [];
      // setSystemTime moves the clock without firing timers, so each step calls tick() itself.
      // Every run is ended at once, as an open one would hold up the next.
      for (let passed = 0; passed < ms; passed += 10 * MINUTE) {
        vi.setSystemTime(Date.now() + 10 * MINUTE);
        scheduler.tick();
        await pass(0);
        // Taking the sends out of the list lets the next look start from nothing.
        for (const sent of sends.splice(0)) {
          ended.push(sent);
          complete(sent.scheduledTaskRunId ?? "");
        }
      }
      return ids.map((id) => ended.filter(({ scheduledTaskId }) => scheduledTaskId === id).length);
    };
    // This leads from 10:20 on the 21st to shortly after eleven on the 24th: eleven o'clock four
    // times, 24 spans of three hours, and the single date once.
    expect(await runs(72 * HOURS + 45 * MINUTE)).toEqual([4, 24, 1]);
    // It is five past eleven, and eleven o'clock comes once more in a few minutes.
    vi.setSystemTime(Date.now() - 48 * HOURS - 15 * MINUTE);
    if (restarts) crashFor(0);
    // Eleven o'clock on the 22nd comes a second time within these two hours, but that day's run
    // was made before the clock went back.
    expect(await runs(2 * HOURS)).toEqual([0, 0, 0]);
    // The daily task goes on with the 23rd, 24th and 25th, and the single date stays done.
    expect(await runs(71 * HOURS)).toEqual([3, 23, 0]);
  },
);

it("runs a single date once, makes none that has passed, and runs a paused task only by hand", async () => {
  const late = { prompt: "Do it", schedule: { type: "once", at: "2026-12-21T10:18:00Z" } };
  const refusal = { ok: false, error: "AI_DRAFT_INVALID_NEXT_RUN" };
  expect(scheduler.create({ ...late, sessionId: "chat", projectId: "desk" })).toEqual(refusal);
  const id = create({ type: "once", at: "2026-12-21T10:21:00Z" });
  await pass(MINUTE);
  complete(runId(0));
  crashFor(MINUTE);
  await pass(5 * MINUTE);
  scheduler.setEnabled(id, false, {});
  scheduler.runNow(id, {});
  await pass(0);
  complete(runId(1));
  // nonInteractive tells the two apart: true for the run that came due, false for the one begun by
  // hand.
  expect(sends.map(({ nonInteractive }) => nonInteractive)).toEqual([true, false]);
  expect(listed()).toMatchObject({ status: "paused", nextRunAt: null, lastRun: { status: "succeeded" } });
});

it("resumes a paused task with the card that gives it a time, also the same, and with no other change", () => {
  const schedule = { type: "daily", hour: 11, minute: 0 };
  const id = create(schedule);
  const { nextRunAt } = listed() ?? {};
  scheduler.setEnabled(id, false, {});
  // Neither a new title from the conversation nor a new time given without one switches the task
  // on again.
  scheduler.change(id, { title: "Plants" }, {}, "chat");
  // The user's own form has a switch for it.
  scheduler.change(id, { schedule: { ...schedule, hour: 12 } }, {});
  expect(listed()).toMatchObject({ enabled: false, status: "paused", nextRunAt: null });
  // A time given from the conversation does resume it. Here it differs from the stored twelve
  // o'clock; the second time below it equals the stored one and still resumes the task.
  scheduler.change(id, { schedule }, {}, "chat");
  expect(listed()).toMatchObject({ enabled: true, status: "scheduled", nextRunAt });
  scheduler.setEnabled(id, false, {});
  scheduler.change(id, { schedule }, {}, "chat");
  expect(listed()).toMatchObject({ enabled: true, status: "scheduled", nextRunAt });
});

it("withdraws a run that only waits when its task is paused, so that it can be removed", async () => {
  const id = create(EVERY_5);
  await pass(5 * MINUTE);
  expect(scheduler.remove(id, {})).toMatchObject({ error: "TASK_ACTIVE" });
  // Pausing cancels the queued message, whose end is reported during that call. The run is then
  // interrupted and no longer active, which is what allows the removal.
  expect(scheduler.setEnabled(id, false, {})).toMatchObject({ task: { status: "paused" } });
  expect(listed()?.lastRun).toMatchObject({ status: "interrupted", error: "QUEUE_CANCELLED" });
  expect(scheduler.remove(id, {})).toEqual({ ok: true });
});

describe.each([false, true])("a changed task whose run waits (killed during the change: %s)", (isKilled) => {
  const once = (time: string) => ({ type: "once", at: `2026-12-21T${time}:00.000Z` });
  const daily = (minutes: number) => ({ type: "daily", hour: 11, minute: minutes });
  const interval = { type: "interval", every: 50, unit: "minute" };
  const prompt = "Pony 300";

  // Each task is changed at 11:25, when its run of 11:10 has waited for a quarter of an hour; the
  // last column lists what is sent after that. New words or a new condition send the 11:10 run
  // anew, while a new time replaces it. A new time of 11:20 has already passed and is sent at
  // once.
  it.each([
    ["its new words", interval, { prompt }, ["11:10 Pony 300", "12:00 Pony 300"]],
    ["its new words once", once("11:10"), { prompt, schedule: once("11:10") }, ["11:10 Pony 300"]],
    [
      "its new condition",
      interval,
      { schedule: { ...interval, onlyIf: "it rains" } },
      ["11:10 Do it", "12:00 Do it"],
    ],
    ["its later date alone", once("11:10"), { schedule: once("11:40") }, ["11:40 Do it"]],
    ["its later time alone", daily(10), { schedule: daily(40) }, ["11:40 Do it"]],
    ["its new time that has come meanwhile", daily(10), { schedule: daily(20) }, ["11:20 Do it"]],
  ])("runs with %s", async (_what, schedule, change, runs) => {
    // The daily hours are local and the results are compared as text, so the zone is fixed.
    vi.stubEnv("TZ", "UTC");
    onTestFinished(() => void vi.unstubAllEnvs());
    const id = create(schedule);
    await pass(65 * MINUTE);
    const waiting = runId(0);
    const changes = () => scheduler.change(id, change, {});
    if (isKilled) {
      // One cancel throws, as if the application died in the middle of the change. The change must
      // be stored by then, since the restart has nothing else to go by.
      cancelQueuedMessage.mockImplementationOnce(() => {
        throw new Error("killed");
      });
      expect(changes).toThrow("killed");
      crashFor(0);
    } else expect(changes()).toMatchObject({ ok: true });
    // Either way the queue was asked just once to drop the message, and the old run may no longer
    // start.
    expect([cancelQueuedMessage.mock.calls, scheduler.forTurns.canStartRun(waiting)]).toEqual([
      [["chat", "item"]],
      "unknown",
    ]);
    // Runs until 12:10, which takes in the interval's next due time at 12:00. Completing a new run
    // keeps it from holding up the one after it.
    for (let minute = 0; minute < 45; minute += 1) {
      await pass(MINUTE);
      if (runId(-1) !== waiting) complete(runId(-1));
    }
    const told = sends.slice(1).map(({ text }) => readTaskPrompt(text));
    expect(told.map((task) => `${task?.dueAt?.slice(11, 16)} ${task?.prompt}`)).toEqual(runs);
  });
});

it("does not do again for a day what was done for it, when the time is moved right after", async () => {
  const at = (hour: number, minute = 0) => ({ hour, minute });
  vi.setSystemTime(new Date(2027, 0, 11, 8, 59));
  const id = create({ type: "weekly", weekday: 1, ...at(9) });
  await pass(MINUTE);
  begin(runId(0));
  // The calls build on each other: each starts from the schedule and the runs that the one before
  // has left.
  const next = (schedule: object) => {
    expect(scheduler.change(id, { schedule }, {})).toMatchObject({ ok: true });
    return listed()?.nextRunAt;
  };
  const on = (day: number, hour: number, minute = 0) => new Date(2027, 0, day, hour, minute).toISOString();
  // 09:15 today is still ahead, but this Monday has had its run at nine, so the next is a week
  // later. It makes no difference whether that run has ended.
  expect(next({ type: "weekly", weekday: 1, ...at(9, 15) })).toBe(on(18, 9, 15));
  complete(runId(0));
  expect(next({ type: "weekly", weekday: 1, ...at(9, 30) })).toBe(on(18, 9, 30));
  // Tuesday has had no run, so it is free. Of 10:00 and 17:00 today, the first counts as done by
  // the run at nine, and 17:00 is next.
  expect(next({ type: "weekly", weekday: 2, ...at(9) })).toBe(on(12, 9));
  expect(next({ type: "daily_times", times: [at(10), at(17)] })).toBe(on(11, 17));
  // A single date is asked for as such.
  expect(next({ type: "once", at: on(11, 11) })).toBe(on(11, 11));
  await pass(121 * MINUTE);
  // A failed run does not count as the day's work: at 11:02, noon of the same day is still
  // planned.
  scheduler.forTurns.completeRunById(runId(1), "turn.failed", { error: "No network" });
  await pass(MINUTE);
  expect([sends.length, next({ type: "daily", ...at(12) })]).toEqual([2, on(11, 12)]);
});

it("sends a waiting run by hand anew with the changed words, and leaves one that has begun", async () => {
  const id = create(DAILY);
  scheduler.runNow(id, {});
  await pass(0);
  // The waiting run is cancelled and sent anew, and it stays one begun by hand, with
  // nonInteractive false.
  scheduler.change(id, { prompt: "Pony 300" }, {});
  await pass(0);
  expect(sends).toMatchObject([{}, { nonInteractive: false, text: expect.stringContaining("Pony 300") }]);
  // Once begun, a run keeps the words it was sent with, and the count of cancels stays at one.
  begin(runId(1));
  scheduler.change(id, { prompt: "Pony 310" }, {});
  await pass(MINUTE);
  expect([sends.length, cancelQueuedMessage.mock.calls.length, listed()?.status]).toEqual([2, 1, "running"]);
});

// Each case is what the ledger says at the restart. Without an entry the run is sent again; with
// one it is not, and its state follows from the entry. A turn that was dispatching may or may not
// have arrived, so it is marked dispatch_unknown and not repeated.
it.each([
  ["before the ledger had it", undefined, 2, "queued"],
  ["while it waited", { status: "admitted" }, 1, "queued"],
  ["in the engine", { status: "promoted", promotedAt: 1 }, 1, "promoted"],
  ["on its way there", { status: "dispatching" }, 1, "dispatch_unknown"],
  ["before its end was noted", { status: "failed", terminalType: "turn.stalled" }, 1, "stalled"],
] as const)("a run that the application died over %s", async (_moment, turn, sendCount, status) => {
  scheduler.runNow(create(DAILY), {});
  await pass(0);
  // An undefined turn makes an empty map. The ledger is replaced before the restart, so that the
  // new scheduler meets it.
  ledger = new Map(turn && [[runId(0), { turnId: runId(0), ...turn }]]);
  crashFor(0);
  await pass(MINUTE);
  expect([sends.length, listed()?.lastRun?.status]).toEqual([sendCount, status]);
});

// The five-minute task goes on at its next due time. The daily one has none so soon, but after 31
// minutes its cut-off run is no longer active either.
it.each([
  [EVERY_5, 5, 2],
  [DAILY, 31, 1],
])("a run without a known end does not hold up %j for good", async (schedule, minutes, sendCount) => {
  scheduler.runNow(create(schedule), {});
  await pass(0);
  begin(runId(0));
  // The ledger still says promoted while no open turn is left, so nothing will report an end.
  crashFor(0);
  await pass(minutes * MINUTE);
  expect([sends.length, store.findActiveRun(runId(0))]).toEqual([sendCount, null]);
});

it("lets the user run or delete a task at once whose run a crash has cut off", async () => {
  const id = create(DAILY);
  // Within one process the begun run blocks removal. After the first crash the task can be run
  // again at once, and after the second it can be removed.
  for (const _run of [1, 2]) {
    expect(scheduler.runNow(id, {})).toMatchObject({ ok: true });
    await pass(0);
    begin(runId(-1));
    expect(scheduler.remove(id, {})).toMatchObject({ error: "TASK_ACTIVE" });
    crashFor(0);
  }
  expect([scheduler.remove(id, {}), listed(), sends.length]).toEqual([{ ok: true }, undefined, 2]);
});

it.each([
  ["a quit", { type: "once", at: "2026-12-21T10:20:30Z" }, true],
  ["a crash", DAILY, true],
  ["a crash", EVERY_5, false],
])(
  "the next start tells of a run cut off by %s, where %j has no other soon",
  async (how, schedule, isTold) => {
    // startupProblems() is not tied to this test's scheduler, so a title of its own picks out the
    // entries of this case.
    const title = `${how} ${isTold}`;
    scheduler.change(create(schedule), { title }, {});
    if (schedule.type !== "once") scheduler.runNow(listed()?.id ?? "", {});
    await pass(MINUTE);
    begin(runId(0));
    const facts = { errorCode: "APPLICATION_CLOSED" };
    // A quit still notes the end, in the ledger and with the scheduler, whereas a crash leaves the
    // run as begun.
    if (how === "a quit") {
      ledger.set(runId(0), { status: "interrupted", terminalType: "turn.interrupted", ...facts });
      scheduler.forTurns.completeRunById(runId(0), "turn.interrupted", facts);
    }
    const told = () => startupProblems().filter(({ params }) => params?.task === title);
    expect(told()).toEqual([]);
    crashFor(0);
    expect(told()).toHaveLength(isTold ? 1 : 0);
    if (how === "a quit")
      expect(listed()?.lastRun).toMatchObject({ status: "interrupted", error: facts.errorCode });
    // Writing in another conversation leaves the notice standing; writing in the task's own clears
    // it.
    scheduler.userWrote("elsewhere");
    expect(told()).toHaveLength(isTold ? 1 : 0);
    scheduler.userWrote(listed()?.sessionId ?? "");
    expect(told()).toEqual([]);
  },
);

it.each([
  ["open", 0],
  ["closed", 3 * MINUTE],
])(
  "tells of a reminder whose card nobody has answered, also where the application is %s then",
  async (_, ms) => {
    const dueAt = "2026-12-21T10:21:30.000Z";
    // Called once the card's time has come, and makes the task itself. A plain create() refuses a
    // date that has passed, so isOverdue goes with this one.
    confirmReminders.mockImplementation(({ sessionId }) =>
      scheduler.create({
        ...{ sessionId, projectId: "desk", prompt: "Turn off the stove", reminds: true, isOverdue: true },
        schedule: { type: "once", at: dueAt },
      }),
    );
    scheduler.followReminderCard({ sessionId: "chat", dueAt });
    await pass(MINUTE);
    expect(sends).toEqual([]);
    // Closed from 10:21 to 10:24, so the due time of 10:21:30 goes by with nothing running.
    if (ms) crashFor(ms);
    await pass(MINUTE);
    expect(sends.map(({ text }) => readTaskPrompt(text)?.title)).toEqual(["Turn off the stove"]);
    await pass(5 * MINUTE);
    expect(confirmReminders).toHaveBeenCalledOnce();
  },
);

// The columns are the direction, the former time, the card's time, how long the application is
// closed and the runs expected. Moved earlier, the task runs for 10:22 and no more at 10:24. Moved
// later, it still runs at 10:22, as the card is unanswered then, and once more at 10:24.
it.each([
  ["earlier", "10:24", "10:22", 0, ["10:22"]],
  ["earlier, while the application was closed", "10:24", "10:22", 5 * MINUTE, ["10:22"]],
  ["later", "10:22", "10:24", 0, ["10:22", "10:24"]],
])("a reminder that an unanswered card has moved %s comes then", async (_, former, moved, closed, times) => {
  const once = (time: string) => ({ type: "once", at: `2026-12-21T${time}:00.000Z` });
  const id = create(once(former));
  confirmReminders.mockImplementation(() =>
    scheduler.change(id, { schedule: once(moved), isOverdue: true }, {}, "chat"),
  );
  scheduler.followReminderCard({ sessionId: "chat", dueAt: once(moved).at });
  if (closed) crashFor(closed);
  const runs: (string | undefined)[] = [];
  for (let minute = 0; minute < 8; minute += 1) {
    await pass(MINUTE);
    // runs grows by one with each send, so equal lengths mean that this minute brought none.
    if (sends.length === runs.length) continue;
    runs.push(listed()?.lastRun?.scheduledFor.slice(11, 16));
    begin(runId(-1));
    complete(runId(-1));
  }
  expect(runs).toEqual(times);
});

it("keeps a reminder that is over for as long as a card may give it a later time", async () => {
  create({ type: "once", at: "2026-12-21T10:21:00.000Z" });
  await pass(2 * MINUTE);
  begin(runId(0));
  complete(runId(0));
  // The run is over on 21 December, but the card could still move the reminder to 5 January. After
  // ten days, past the usual week, it is therefore still listed; after twenty the card's time has
  // gone by and the task is dropped.
  scheduler.followReminderCard({ sessionId: "chat", dueAt: "2027-01-05T10:00:00.000Z" });
  crashFor(10 * 24 * 60 * MINUTE);
  await pass(MINUTE);
  expect(scheduler.list({})).toHaveLength(1);
  crashFor(10 * 24 * 60 * MINUTE);
  await pass(3 * MINUTE);
  expect(scheduler.list({})).toEqual([]);
});

it("tries a reminder's card again once a minute, as long as that fails", async () => {
  confirmReminders.mockImplementation(() => {
    throw new Error("The disk is full.");
  });
  // Due half a minute from now. The three minutes that follow bring three attempts, as a call that
  // throws leaves the card unsettled.
  scheduler.followReminderCard({ sessionId: "chat", dueAt: "2026-12-21T10:20:30.000Z" });
  await pass(3 * MINUTE);
  expect(confirmReminders).toHaveBeenCalledTimes(3);
});

it("tells after a crash when a reminder was due that nobody was shown, and nothing of one that was", async () => {
  const at = "2026-12-21T10:21:00.000Z";
  for (const title of ["Pill", "Tea"])
    scheduler.create({
      ...{ title, prompt: title, reminds: true, schedule: { type: "once", at } },
      ...{ sessionId: title, projectId: "desk" },
    });
  await pass(MINUTE);
  for (const index of [0, 1]) begin(runId(index));
  // Both runs are under way at the crash. Pill was shown, so just Tea is reported, with the time
  // at which it was due.
  scheduler.noteShown("Pill", runId(0));
  crashFor(MINUTE);
  const told = startupProblems().filter(({ code }) => code === "REMINDER_CUT_OFF");
  expect(told.map(({ params }) => params)).toEqual([{ task: "Tea", dueAt: at }]);
});

it("gives a run whose failed turn was repeated the end of the repetition", async () => {
  scheduler.runNow(create(DAILY), {});
  await pass(0);
  begin(runId(0));
  // Set before the end is reported, because the scheduler then looks for a repetition. That lookup
  // is asynchronous, hence pass(0); the completed repetition replaces the failure and its error.
  successors.set(runId(0), "again");
  ledger.set("again", { status: "completed" });
  scheduler.forTurns.completeRunById(runId(0), "turn.failed", { errorCode: "EMPTY_RESPONSE" });
  await pass(0);
  expect(listed()?.lastRun).toMatchObject({ status: "succeeded", error: null });
});

it("lets three runs out of their queues at a time, also before any has reached the engine", async () => {
  for (const sessionId of ["a", "b", "c", "d"]) create(EVERY_5, sessionId);
  await pass(5 * MINUTE);
  const { canStartRun } = scheduler.forTurns;
  // Each yes takes a place at once, although no run has begun, so the fourth must wait. A run that
  // ends frees its place and is itself unknown from then on.
  expect([0, 1, 2, 3].map((index) => canStartRun(runId(index)))).toEqual([true, true, true, false]);
  complete(runId(0));
  expect([canStartRun(runId(3)), canStartRun(runId(0))]).toEqual([true, "unknown"]);
});

it("stops the run of whoever has left, and neither shows nor runs their tasks", async () => {
  create(EVERY_5);
  await pass(5 * MINUTE);
  begin(runId(0));
  principal = "user:ann";
  scheduler.handlePrincipalChange();
  expect(interruptScheduledRun).toHaveBeenCalledWith(expect.objectContaining({ id: runId(0) }));
  complete(runId(0));
  await pass(20 * MINUTE);
  expect([scheduler.list({}), sends.length]).toEqual([[], 1]);
  // Counts the tasks of principals other than the present one, apart for device and accounts, and
  // within one project if it is given. Back on the device, it is the account's task that rests.
  expect(scheduler.countResting({ projectId: "desk" })).toEqual({ ofDevice: 1, ofAccounts: 0 });
  expect(scheduler.countResting({ projectId: "other" })).toEqual({ ofDevice: 0, ofAccounts: 0 });
  create(EVERY_5);
  principal = "device:here";
  expect(scheduler.countResting({})).toEqual({ ofDevice: 0, ofAccounts: 1 });
});

it("runs nothing in an archived conversation, says so, and takes a changed task to the open one", async () => {
  const id = create(EVERY_5);
  // Changed under a running scheduler. Four due times, from 10:25 to 10:40, go by without a run,
  // and a start by hand is refused as well.
  status = "archived";
  await pass(20 * MINUTE);
  expect([sends, listed()?.hasConversation, scheduler.runNow(id, {})]).toEqual([
    [],
    false,
    { ok: false, error: "SCOPE_MISSING" },
  ]);
  expect(scheduler.change(id, { sessionId: "gone" }, {})).toEqual({ ok: false, error: "SCOPE_MISSING" });
  const here = { sessionId: "open", projectId: "desk" };
  expect(scheduler.change(id, { title: "Plants", ...here }, {})).toMatchObject({ ok: true, task: here });
  // What it missed meanwhile is not made up for.
  await pass(MINUTE);
  expect(sends).toEqual([]);
  await pass(5 * MINUTE);
  expect(sends).toHaveLength(1);
});

it("takes over the earlier file, where one broken task or lost conversation stops no other", async () => {
  const file = path.join(folder, "scheduled-tasks.json");
  const task = { workspaceId: "desk", sessionId: "chat", prompt: "Do it", schedule: EVERY_5 };
  // The first task has a number for its schedule and is dropped. The second is taken in but sends
  // nothing, as its conversation is gone, and the third runs: two listed, one sent, and the file
  // is removed.
  writeFileSync(
    file,
    JSON.stringify({ tasks: [{ ...task, schedule: 1 }, { ...task, sessionId: "gone" }, task] }),
  );
  scheduler.importLegacy(file);
  await pass(5 * MINUTE);
  expect([existsSync(file), scheduler.list({}).length, sends.length]).toEqual([false, 2, 1]);
});

it("takes a pack's tasks in paused, word for word, names those that it skipped, and packs none that is over", async () => {
  const read = (text: string) =>
    readAutomationEntry({ declaredBytes: 0, read: async () => Buffer.from(text) });
  // declaredBytes is zero throughout, so the 300,000 blanks are refused for the size actually read
  // and not for the one declared.
  const refusals = await Promise.all(["{", '{"schemaVersion":2}', " ".repeat(300_000)].map(read));
  expect(refusals.map(({ skippedAutomations }) => skippedAutomations[0]?.reason)).toEqual(
    ["CORRUPT", "TOO_NEW", "TOO_LARGE"].map((reason) => `AUTOMATIONS_${reason}`),
  );
  // The first template has no prompt and is skipped under its index; the second comes in paused
  // and so has no next run.
  const templates = [{ schedule: DAILY }, { prompt: "Chart daily users", schedule: DAILY }];
  expect(
    importPausedTaskTemplates(scheduler, templates, { sessionId: "chat", projectId: "desk" }),
  ).toMatchObject({
    tasks: [{ prompt: "Chart daily users", status: "paused", nextRunAt: null }],
    skipped: [{ index: 0, reason: "INVALID_AUTOMATION_TEMPLATE" }],
  });
  const paused = scheduler.list({ projectId: "desk" });
  const at = "2026-01-01T10:00:00.000Z";
  // Copies of the paused task, given a single date that is past and has been run. The list is
  // mocked for one call to hold both, and the preview has to leave the copies out.
  const rung = paused.map((task) => ({ ...task, schedule: { type: "once" as const, at }, lastRunAt: at }));
  vi.spyOn(scheduler, "list").mockReturnValueOnce([...paused, ...rung]);
  expect(previewProjectTasks(scheduler, "desk")).toMatchObject([{ schedule: DAILY }]);
});
