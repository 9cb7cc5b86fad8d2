/*
 * Tests the schedule tools through a connected client, so that arguments, token and answer are
 * exercised together. setUp serves tasks from memory and returns a `call` that adds a token for
 * one user and the conversation "c". Tests of stored data fill databases and JSON files in a
 * folder from dataFolderForTest, which they ask for before they open a store. They then read
 * through createTaskReaders, either directly or by handing its reader to setUp.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { ScheduledTask, ScheduledTaskRun } from "../../../shared/records/index.ts";
import { aDraftCard } from "../../../shared/records/records-fixture.ts";
import { createCapabilities } from "../../capabilities/index.ts";
import { openDraftLibrary, saveDraft } from "../../character-worlds/authoring/index.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { blobStoreDir, messageDbPath } from "../../config/index.ts";
import { ownerScopeFromPrincipal } from "../../identity/index.ts";
import { issueRuntimeIdentity } from "../../runtime-identity/token.ts";
import { loadBundledRegistry } from "../../skills/index.ts";
import { BlobStore, MessageStore, openMessageDatabase, ScheduledTaskStore } from "../../store/index.ts";
import { connectTo } from "../client-fixture.ts";
import type { CharacterLibrary } from "./character-tools.ts";
import type { ReadOpenCards } from "./schedule-tools.ts";
import { createToolBrokerMcpServer } from "./server.ts";
import { createTaskReaders } from "./stored-tasks.ts";

/**
 * One value for both sides: setUp signs the token with it and gives it to the server that has to
 * check the token.
 */
const secret = "s".repeat(32);
/**
 * The agent's own conversation is "c". Tasks with this sessionId are told as running in it, others
 * are not.
 */
const ids = { workspaceId: "w", projectId: "w", sessionId: "c", turnId: "t", attemptId: "a" };
/**
 * Derived from the same "device:mine" that the tasks name as their owner, which is what makes them
 * tasks of the caller.
 */
const principalId = ownerScopeFromPrincipal("device:mine") ?? "";
const daily = { type: "daily", hour: 8, minute: 30 } as const;
const summary = {
  id: "sum",
  title: "Summary",
  prompt: "Sum up",
  reminds: true,
  schedule: daily,
  sessionId: "c",
  enabled: true,
  nextRunAt: "2030-01-01T08:30:00.000Z",
};

/**
 * A whole record as the store takes it; tests spread it and replace what matters to them. Its
 * empty characterId means no character of its own, which the test with Coach and Emma relies on.
 */
const aStoredTask: ScheduledTask = {
  ...summary,
  ...{ lastRunAt: null, timeZone: "", createdAt: "", updatedAt: "" },
  ...{ ownerPrincipal: "device:mine", projectId: "p", characterId: "" },
  ...{ scheduleText: "", knowsPrivate: false, status: "scheduled" },
};

/**
 * A task as readTasks gives it. hasConversation belongs to that answer and not to the stored
 * record above.
 */
const mine = { ...summary, ownerPrincipal: "device:mine", hasConversation: true };

/**
 * Two share a name, so that name cannot pick one of them and the entityId has to.
 */
const characters = [
  { entityId: "d", name: "Daisy" },
  { entityId: "a1", name: "阿灯" },
  { entityId: "a2", name: "阿灯" },
];

/**
 * Each added task is laid over `mine`, so a test names only what differs. As the other user's task
 * is left out of the answer, the added ones start at index 2, after "sum" and "gone".
 */
async function setUp(more: readonly object[] = [], readOpenCards: ReadOpenCards = async () => []) {
  const { call } = await connectTo(
    createToolBrokerMcpServer({
      context: { platformOnly: true, characterWorlds: { enabled: true, ownerScope: principalId } },
      registryDeps: {
        capabilities: createCapabilities({ loadBundledRegistry }),
        characters: { read: async () => characters } as Partial<CharacterLibrary> as CharacterLibrary,
        // Besides the usual task there is one whose conversation is gone and one of another user,
        // which no answer may show.
        readTasks: async () => [
          mine,
          { ...mine, id: "gone", hasConversation: false },
          { ...summary, id: "other", ownerPrincipal: "user:other", hasConversation: true },
          ...more.map((task) => ({ ...mine, ...task })),
        ],
        readOpenCards,
      },
      runtimeIdentity: { secret, isRevoked: () => false },
    }),
  );
  // The start-up context above has no sessionId; user and conversation come with this token.
  const token = issueRuntimeIdentity({ ...ids, principalId }, { secret, audience: "tool-broker" });
  return (tool: string, args: object = {}) => call(tool, { ...args, __tovixRuntimeToken: token });
}

test("the agent sees the tasks of its user only, and proposes a change of one of them", async () => {
  const call = await setUp();
  const { tasks } = await call("tovix_schedule_list");
  expect(tasks).toMatchObject([
    { taskId: "sum", when: "Daily at 08:30", state: "on", runsInThisConversation: true },
    { taskId: "gone" },
  ]);
  // The time moves from 08:30 to 09:15. The proposal must hold the id and the schedule and nothing
  // else, while the words that the card leaves alone come back in `stays`.
  const later = { ...daily, hour: 9, minute: 15 };
  const { proposal, stays, note } = await call("tovix_schedule_card", { taskId: "sum", schedule: later });
  expect(proposal).toEqual({ taskId: "sum", schedule: later });
  // They may tell of the day that was moved.
  expect([stays, note]).toEqual([
    { title: "Summary", prompt: "Sum up" },
    expect.stringContaining("no longer right"),
  ]);
  // An empty onlyIf has to reach the proposal as it is and not be dropped as if it had not been
  // sent.
  const unconditional = { ...later, onlyIf: "" };
  expect(await call("tovix_schedule_card", { taskId: "sum", schedule: unconditional })).toMatchObject({
    ...{ insteadOf: { when: "Daily at 08:30" }, proposal: { schedule: unconditional } },
  });
  // The title is sent again unchanged and the prompt is new. With both given, no words are left
  // over, which is why `stays` must be absent below.
  const rewritten = await call("tovix_schedule_card", {
    taskId: "sum",
    title: "Summary",
    prompt: "Sum it up",
  });
  expect(rewritten).toMatchObject({
    insteadOf: { prompt: "Sum up" },
    note: expect.stringContaining("older value"),
  });
  expect(rewritten).not.toHaveProperty("stays");
  // No task has the id "open". A card that brings both prompt and schedule is accepted for it all
  // the same, and so is a withdrawal. The last case of the loop below sends the schedule alone and
  // is refused.
  const ofOpenCard = { taskId: "open", prompt: "Sum up", schedule: later };
  expect(await call("tovix_schedule_card", { ...ofOpenCard, asksUser: false })).toMatchObject({
    when: "Daily at 09:15",
    proposal: ofOpenCard,
  });
  expect(await call("tovix_schedule_card", { taskId: "open", withdraw: true })).toMatchObject({
    proposal: { taskId: "open", withdraws: true },
  });
  // Another user's task gets the same answer as one that does not exist, so the agent cannot tell
  // the two apart. The second case names no task at all.
  for (const wrong of [
    { taskId: "other", remove: true },
    { remove: true },
    { taskId: "open", schedule: later },
  ])
    expect(await call("tovix_schedule_card", wrong)).toMatchObject({ error: "TASK_NOT_FOUND" });
});

test("the agent hears who does a task, and lets a new one follow it", async () => {
  // The sessionId "mornings" differs from the token's "c", so the list must say that this task
  // does not run here.
  const call = await setUp([{ id: "wake", title: "Up", sessionId: "mornings", character: "Coach" }]);
  const { tasks } = await call("tovix_schedule_list");
  expect(tasks.at(-1)).toMatchObject({ taskId: "wake", character: "Coach", runsInThisConversation: false });
  const after = { prompt: "Wake me", reminds: true, schedule: { ...daily, firstDay: "2127-01-21" } };
  // Following is held to the same rule as changing: a task of the same user can be named, that of
  // another user is not found.
  const follow = (follows: string) => call("tovix_schedule_card", { ...after, follows });
  expect(await follow("wake")).toMatchObject({ proposal: { ...after, follows: "wake" } });
  expect(await follow("other")).toMatchObject({ error: "TASK_NOT_FOUND" });
  // The user's list of steps names the task by it.
  expect(await call("tovix_schedule_card", { taskId: "wake", remove: true })).toMatchObject({
    task: { title: "Up", reminds: true },
  });
});

test("one card hands a task to the character that the user names", async () => {
  const call = await setUp();
  const hand = (character: string) => call("tovix_schedule_card", { taskId: "sum", character });
  // Sent in lower case, the name still finds Daisy. The proposal carries her entityId "d", the
  // answer her name as it is written.
  expect(await hand("daisy")).toMatchObject({
    ...{ proposal: { taskId: "sum", characterId: "d" }, character: "Daisy", stays: { prompt: "Sum up" } },
  });
  // An entityId is taken in place of a name, which is the way out when a name is shared.
  expect(await hand("a2")).toMatchObject({ proposal: { characterId: "a2" } });
  // Two characters match, so neither is chosen. The answer lists just those two, and the hint
  // points to the entityId.
  expect(await hand("阿灯")).toMatchObject({
    ...{ error: "CHARACTER_NOT_FOUND", hint: expect.stringContaining("entityId") },
    characters: characters.slice(1),
  });
  // Nothing matches here, so all the characters are offered instead of a selection.
  expect(await hand("Tovix")).toMatchObject({ error: "CHARACTER_NOT_FOUND", characters });
  const quiz = { prompt: "Ask me ten words", schedule: daily, asksUser: false, character: "Daisy" };
  expect(await call("tovix_schedule_card", quiz)).toMatchObject({ proposal: { characterId: "d" } });
});

test("the words of a task that may tell of private files are told in its own conversation alone", async () => {
  const onlyIf = "Ann is still ill";
  // Hides the outer `secret` within this test only. setUp still signs with the outer one, since it
  // was defined in that scope.
  const secret = { title: "Call Ann", prompt: "Ask about her illness", schedule: { ...daily, onlyIf } };
  // Both tasks are private and have the same words. They differ in their conversation: "own" keeps
  // the token's "c", "others" runs in "hr".
  const call = await setUp([
    { ...secret, id: "own", knowsPrivate: true },
    { ...secret, id: "others", knowsPrivate: true, sessionId: "hr", conversation: "Ann's sick notes" },
  ]);
  const { tasks, note } = await call("tovix_schedule_list");
  const hidden = "kept-private-by-the-user";
  // The time is told for both. For the task of the other conversation, title and prompt are
  // replaced, and the condition says only that it does not run each time.
  expect(tasks.slice(2)).toMatchObject([
    { taskId: "own", ...secret },
    {
      ...{ taskId: "others", title: hidden, prompt: hidden, when: "Daily at 08:30" },
      condition: expect.stringContaining("not each time"),
    },
  ]);
  expect(note).toContain("Go by the time");
  const schedule = { ...daily, hour: 9 };
  // The task can be moved although its words are withheld; the note then has the agent send the
  // user to look at them.
  const moved = await call("tovix_schedule_card", { taskId: "others", schedule });
  expect(moved).toMatchObject({
    proposal: { taskId: "others", schedule },
    note: expect.stringContaining("Ask them to look"),
  });
  // Searches the whole answers as text, so a word that slipped into any field would fail here, the
  // conversation's title "Ann's sick notes" included.
  expect(JSON.stringify([tasks[3], moved])).not.toMatch(/Ann|still ill/);
  // The user has allowed this call.
  expect(note).toContain("`withPrivate`");
  // The same task at the same index as above, now with title, prompt and condition in full.
  const whole = await call("tovix_schedule_list", { withPrivate: true });
  expect(whole.tasks[3]).toMatchObject({ taskId: "others", ...secret });
});

test("a task without its conversation is told as one that runs again when it is changed", async () => {
  const call = await setUp();
  const { tasks } = await call("tovix_schedule_list");
  expect(tasks).toMatchObject([
    { nextRun: expect.any(String) },
    { state: expect.stringMatching(/^does not run/) },
  ]);
  // toMatchObject ignores extra fields, so the check above would pass even if the second task had
  // a nextRun. This one makes sure that it has none.
  expect(tasks).not.toMatchObject([{}, { nextRun: expect.anything() }]);
  const change = (more: object) => call("tovix_schedule_card", { taskId: "gone", ...more });
  expect(await change({ title: "Sums" })).toMatchObject({ proposal: { taskId: "gone", title: "Sums" } });
  // What the call names `remove` is `removes` in the proposal.
  expect(await change({ remove: true })).toMatchObject({ proposal: { taskId: "gone", removes: true } });
});

test("the agent hears whether a paused task runs again with its card", async () => {
  const call = await setUp([{ id: "paused", enabled: false }]);
  const change = (more: object) => call("tovix_schedule_card", { taskId: "paused", ...more });
  // The schedule sent is the one that the task already has, and still it sets the task going
  // again. A new title leaves it paused, and with a removal there is nothing to say about it.
  expect(await change({ schedule: daily })).toMatchObject({ paused: expect.stringContaining("runs again") });
  expect(await change({ title: "Sums" })).toMatchObject({ paused: expect.stringContaining("stays so") });
  expect(await change({ remove: true })).not.toHaveProperty("paused");
});

test("the agent can say why nothing came: how the last run ended, or what it waits for", async () => {
  const at = "2026-01-05T10:01:00.000Z";
  const run = { scheduledFor: at, manual: false, queuedAt: at, error: null };
  const once = { schedule: { type: "once", at }, sessionId: "other", conversation: "Mails" };
  // The first two have the same past time and differ only in the status of their run: queued makes
  // the task "due", succeeded makes it "over". The third keeps its daily schedule, so a failed run
  // leaves it "on".
  const call = await setUp([
    { ...once, lastRun: { ...run, status: "queued" } },
    { ...once, lastRun: { ...run, status: "succeeded" } },
    { lastRun: { ...run, manual: true, scheduledFor: "manual:1", status: "failed", error: "NO_MODEL" } },
  ]);
  const { tasks } = await call("tovix_schedule_list");
  // The local time zone may shift the day: 10:01 UTC on the 5th is still the 4th at UTC-12 and
  // already the 6th at UTC+14. All of these begin with "2026-01-0". For the manual run, whose
  // scheduledFor is no date, the time has to come from queuedAt.
  const dueAt = expect.stringMatching(/^2026-01-0/);
  expect(tasks).toMatchObject([
    { state: "on", lastRun: "none" },
    {},
    {
      ...{ state: "due", conversation: "Mails" },
      lastRun: { dueAt, outcome: expect.stringMatching(/it waits until .*the user's answer/) },
    },
    { state: "over", lastRun: { dueAt, outcome: expect.stringMatching(/^done/) } },
    { state: "on", lastRun: { dueAt, outcome: "failed", error: "NO_MODEL" } },
  ]);
});

test("a task can run while its conversation is there and not archived, and others hear its title if nothing is private", async () => {
  // Comes first, so that the store below and the readers look into the same folder.
  const folder = dataFolderForTest();
  const store = new ScheduledTaskStore(path.join(folder, "scheduled-tasks.db"));
  for (const id of ["open", "archived", "deleted"])
    store.saveTask({ ...aStoredTask, id, sessionId: id, ownerPrincipal: "" });
  // One reader serves the whole test: what is written to the files or the database afterwards must
  // show at its next call.
  const { readTasks } = createTaskReaders();
  const canRun = async () => (await readTasks()).map(({ hasConversation }) => hasConversation);
  // There is no index of conversations yet. Not knowing is not taken for deleted, so all three
  // count as able to run.
  expect(await canRun()).toEqual([true, true, true]);
  const sessions = {
    p: [
      { id: "open", status: "idle", title: "Layla's panic attacks" },
      { id: "archived", status: "archived" },
    ],
  };
  writeFileSync(path.join(folder, "sessions-index.json"), JSON.stringify({ sessions }));
  // "open" is idle, "archived" is in the index but put away, and "deleted" is not in it at all.
  // Only the first can still run.
  expect(await canRun()).toEqual([true, false, false]);
  const titles = async () => (await readTasks()).map(({ conversation }) => conversation);
  expect((await titles())[0]).toBe("Layla's panic attacks");
  writeFileSync(path.join(folder, "projects.json"), JSON.stringify({ projects: [{ path: folder }] }));
  writeFileSync(path.join(folder, ".ignore"), "# private\npatients.csv\n");
  // Once the folder is listed as a project and its .ignore names a file, the title that was told a
  // moment ago is withheld.
  expect(await titles()).toEqual([undefined, undefined, undefined]);
  const run = { id: "run", taskId: "open", sessionId: "open", scheduledFor: summary.nextRunAt };
  const ofNobody = {
    ownerPrincipal: "",
    projectId: "p",
    manual: false,
    leaseOwner: null,
    leaseExpiresAt: null,
  };
  store.insertRun({ ...run, ...ofNobody, status: "queued", queuedAt: null } as ScheduledTaskRun);
  // Only "open" has a run. A task without one gives null, not a missing field, so the two cases
  // can be told apart.
  expect(await readTasks()).toMatchObject([{ lastRun: { status: "queued" } }, { lastRun: null }, {}]);
});

test("a task is done by the character that it was made with, else by that of its conversation", async () => {
  const folder = dataFolderForTest();
  const store = new ScheduledTaskStore(path.join(folder, "scheduled-tasks.db"));
  const library = openDraftLibrary({
    ...{ db: openMessageDatabase(messageDbPath()), blobs: new BlobStore(blobStoreDir()) },
  });
  // Returns both ids of the new character. The conversation below is bound to a revisionId, a task
  // names an entityId.
  const make = (name: string) =>
    saveDraft(library, principalId, { action: "create", kind: "character", canonical: { name } });
  const { bindings } = library.repository;
  const at = { sessionId: "quiz", ownerScope: principalId };
  bindings.setBinding(at, 0, { mode: "character", characterRevisionId: make("Emma").revisionId });
  const save = (id: string, sessionId: string, characterId = "") =>
    store.saveTask({ ...aStoredTask, id, sessionId, characterId });
  // Task 1 runs in the conversation that is bound to Emma but names Coach, and its own character
  // wins. Task 2 names none and gets Emma. Task 3 runs in a conversation without a binding, so
  // nobody is named.
  save("1", "quiz", make("Coach").entityId);
  save("2", "quiz");
  save("3", "plain");
  const tasks = await createTaskReaders().readTasks();
  expect(tasks.map(({ character }) => character)).toEqual(["Coach", "Emma", undefined]);
});

test("a card that could not run, or may come too late, says so", async () => {
  const call = await setUp();
  // A card is a reminder unless `more` says otherwise, and a reminder is accepted without
  // `asksUser`. The next calls pass their own `more` to test that question.
  const card = (schedule: object, more: object = { reminds: true }) =>
    call("tovix_schedule_card", { prompt: "Turn off the stove", schedule, ...more });
  // Nobody would be asked about a mail at that time.
  expect(await card(daily, {})).toMatchObject({ error: "ASKS_USER_MISSING" });
  // Left out, asksUser is an error of its own; true is refused with a way to go on; false is
  // accepted further down.
  expect(await card(daily, { asksUser: true })).toMatchObject({
    error: "TASK_ASKS_USER",
    hint: expect.stringMatching(/let the task prepare everything up to there.*offer a reminder/),
  });
  // "sum" is a reminder. Turning it into a task that asks the user is refused just as a new one
  // is.
  const ofReminder = { taskId: "sum", reminds: false, asksUser: true };
  expect(await call("tovix_schedule_card", ofReminder)).toMatchObject({ error: "TASK_ASKS_USER" });
  expect(await card(daily, { asksUser: false })).toMatchObject({ ok: true });
  expect(await card({ type: "once", at: "2020-01-01T07:00:00" })).toMatchObject({
    error: "TIME_HAS_PASSED",
    hint: expect.stringMatching(/^It is \d{4}-/),
  });
  expect(await card({ type: "yearly" })).toMatchObject({ error: "INVALID_SCHEDULE" });
  // A model that has taken the wrong days, or a day that is over, sees it here.
  expect(await card({ type: "weekly", weekday: 1, weeks: [1], hour: 8 })).toMatchObject({
    when: "Mon at 08:00, only the first Mon of a month",
  });
  // The excepted days 0 and 6 are told as Sun and Sat. In 2127 February has 28 days, so the 28th
  // is a Friday in both February and March, and 31 days later it is a Monday. None of the three
  // falls on a weekend, so none is moved.
  const on28th = { type: "monthly", dayOfMonth: 28, hour: 9, except: [0, 6], instead: "before" };
  const payDay = await card({ ...on28th, firstDay: "2127-02-01" });
  expect(payDay).toMatchObject({
    when: "Monthly on day 28 at 09:00, from 2127-02-01, earlier if on Sun / Sat",
    next: [
      expect.stringMatching(/^2127-02-28.*Friday$/),
      expect.stringMatching(/^2127-03-28.*Friday$/),
      expect.stringMatching(/^2127-04-28.*Monday$/),
    ],
    note: expect.stringContaining("coming dates stand in next"),
  });
  // The last day is over, so no date is left, and the hint says so.
  expect(await card({ ...daily, lastDay: "2026-01-05" })).toMatchObject({
    hint: expect.stringContaining("No day from now on"),
  });
  // Counts from the real clock. Five minutes ahead brings the warning, ninety do not; where
  // exactly between them it stops is not tested.
  const noteFor = async (minutes: number) => {
    const at = new Date(Date.now() + minutes * 60_000).toISOString();
    return (await card({ type: "once", at })).note;
  };
  expect(await noteFor(5)).toMatch(/It is \d{4}-.*too late/);
  expect(await noteFor(90)).not.toContain("too late");
});

test("the agent hears what comes of a moved reminder if nobody presses its card's button", async () => {
  // A single time in January 2126, on the given day at 09:00, written without a time zone.
  const once = (day: number) => ({ type: "once", at: `2126-01-0${day}T09:00:00` });
  const call = await setUp([
    { id: "post", reminds: true, schedule: once(4) },
    { id: "pill", reminds: true, schedule: daily },
  ]);
  // Moves either reminder to the 2nd. "post" was due once on the 4th: with the card unanswered it
  // comes on the 2nd and on the 4th as well. "pill" is daily, and its unanswered card changes
  // nothing.
  const noteFor = async (taskId: string) =>
    (await call("tovix_schedule_card", { taskId, schedule: once(2) })).note;
  expect(await noteFor("post")).toMatch(/comes at this time all the same, and at its former time as well/);
  expect(await noteFor("pill")).toContain("all stays as it was");
});

test("the agent hears which cards the user has not confirmed, and the words only of those in its own conversation", async () => {
  const folder = dataFolderForTest();
  const store = new ScheduledTaskStore(path.join(folder, "scheduled-tasks.db"));
  const messages = new MessageStore(openMessageDatabase(messageDbPath()), new BlobStore(blobStoreDir()));
  // A card is kept in two places: the draft stands in the message's meta, while the task store
  // holds only its owner, conversation and message id. Both are needed for the card to be found.
  const offer = (id: string, sessionId: string, facts: object = {}, owner = "device:mine") => {
    const draft = { title: `Pills ${id}`, schedule: { ...daily, firstDay: "2126-01-04" } };
    const scheduledDraft = aDraftCard(draft, { taskId: `sched_${id}`, ...facts });
    messages.append(sessionId, { id, role: "assistant", content: "", meta: { scheduledDraft } });
    store.addOfferedCard(owner, { sessionId, messageId: id });
  };
  offer("begins", "c");
  // This card changes the task "sum", so the answer names that id and not "sched_ends".
  offer("ends", "other", { change: { taskId: "sum", fields: ["schedule"] } });
  offer("done", "c", { status: "created" });
  offer("others", "c", {}, "user:other");
  // Only the open cards come from the stores; the tasks are still those that setUp serves from
  // memory. "done" is created already and "others" belongs to another user, so neither is told.
  const call = await setUp([], createTaskReaders().readOpenCards);
  const { notConfirmed } = await call("tovix_schedule_list");
  const when = expect.stringContaining("2126-01-04");
  // toEqual allows no extra field, which matters for the second card: it belongs to another
  // conversation, so it must come without its title.
  expect(notConfirmed).toEqual({
    cards: [
      {
        ...{ taskId: "sched_begins", wouldDo: "create", title: "Pills begins", when },
        conversation: "this one",
        unanswered: expect.stringContaining("nothing is scheduled"),
      },
      {
        taskId: "sum",
        wouldDo: "change",
        when,
        conversation: "another one",
        unanswered: expect.stringContaining("all stays"),
      },
    ],
    note: expect.stringContaining("unanswered"),
  });
  // Only the messages are deleted, not the entries in the task store. An entry whose message is
  // gone is not told, and with no card left the whole field is absent instead of an empty list.
  messages.deleteConversation("c");
  messages.deleteConversation("other");
  expect(await call("tovix_schedule_list")).not.toHaveProperty("notConfirmed");
});
