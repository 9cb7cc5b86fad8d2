/*
 * Asks the conversation channels through a bench and checks both the answers and what they leave
 * behind in the sessions, the active workspace, the engine pool and the hooks. A test first calls
 * open, which takes a context from the shared bench and registers the channels on it. The mocks
 * that come back from it are the objects the handlers work with, so their recorded calls show what
 * a handler did.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import { userDataPath } from "../config/index.ts";
import * as engineTexts from "../engine-text/index.ts";
import { registerConversationChannels, SESSION_SWITCH_WARMUP_DELAY_MS } from "./conversations.ts";
import { ConversationBench } from "./conversations-fixture.ts";

const bench = new ConversationBench();

function open() {
  const opened = bench.open();
  const hooks = { observe: vi.fn() };
  registerConversationChannels({ ...opened.context, hooks, engineTexts });
  return { ...opened, hooks };
}

test("a deletion ends the running turn, also that of the workspace's only conversation", async () => {
  const { sessions, pool, turns, run } = open();
  const first = sessions.create("p");
  const second = sessions.create("p");
  // The second argument makes the turn count as running, so this deletion meets a busy
  // conversation.
  run(first.id, true);
  expect(await bench.ask(members.deleteSession, first.id)).toEqual({ ok: true });
  // One call each, with the first id alone: the other conversation keeps its engine and its turn.
  expect([pool.terminateSession.mock.calls, turns.forgetConversation.mock.calls]).toEqual([
    [[first.id]],
    [[first.id]],
  ]);
  expect(sessions.activeSessionId).toBe(second.id);
  // The ids are copied into an array first, because the loop deletes from what it walks over.
  for (const { id } of [...sessions.iterateSessions()])
    expect(await bench.ask(members.deleteSession, id)).toEqual({ ok: true });
  expect(await bench.ask(members.listSessions)).toEqual({ sessions: [], activeSessionId: null });
  expect(await bench.ask(members.deleteSession, "unknown")).toEqual({ ok: false, error: "NOT_FOUND" });
});

test("archiving the conversation on show moves on to its neighbour, and from the last one to none", async () => {
  const { sessions } = open();
  // Conversations that were there before are archived below, after the two new ones exist, so that
  // these two are the only neighbours left.
  const before = sessions.listForProject("p").map(({ id }) => id);
  const [one, two] = [sessions.create("p"), sessions.create("p")];
  for (const id of before) sessions.archive(id);
  expect(await bench.ask(members.archiveSession, two.id)).toEqual({ ok: true });
  expect(sessions.activeSessionId).toBe(one.id);
  await bench.ask(members.archiveSession, one.id);
  expect(sessions.activeSessionId).toBeNull();
  expect(await bench.ask(members.archiveSession, "unknown")).toEqual({ ok: false, error: "NOT_FOUND" });
  // The record of an archived conversation may still be found by its id, but switching treats it
  // like an unknown one.
  expect(await bench.ask(members.switchSession, one.id)).toEqual({ ok: false, error: "NOT_FOUND" });
  expect(sessions.activeSessionId).toBeNull();
});

test("the active workspace follows the conversation on show", async () => {
  const { sessions, projects, hooks } = open();
  const created = await bench.ask(members.createSession, "Report", "q");
  expect(created).toMatchObject({ ok: true, session: { title: "Report", projectId: "q" } });
  expect(projects.activeProjectId).toBe("q");
  expect(hooks.observe).toHaveBeenCalledWith("session.start", expect.objectContaining({ source: "desktop" }));
  const other = sessions.create("p");
  await bench.ask(members.switchSession, other.id);
  expect(projects.activeProjectId).toBe("p");
  // An id that names no workspace is refused. It does not fall back to the active one.
  expect(await bench.ask(members.createSession, "", "gone")).toEqual({ ok: false, error: "NO_PROJECT" });
});

test("only the conversation that the user stays with is made ready, once", async () => {
  const { sessions, ensureSessionRunner } = open();
  const [one, two] = [sessions.create("p"), sessions.create("p")];
  // Needed before the first switch, since the warm-up sets its timer during the switch.
  vi.useFakeTimers();
  const answers = [];
  for (const { id } of [one, two, two]) answers.push(await bench.ask(members.switchSession, id));
  // The third switch answers false because the warm-up that the second one scheduled for the same
  // conversation is still pending.
  expect(answers.map((answer) => answer.ok && answer.runnerWarmupPending)).toEqual([true, true, false]);
  await vi.advanceTimersByTimeAsync(SESSION_SWITCH_WARMUP_DELAY_MS);
  // Both timers have fired by now. The one for the first conversation found another on show and
  // did nothing.
  expect(ensureSessionRunner.mock.calls).toEqual([[two.id]]);
});

test("what was allowed for a whole conversation is taken back, also while its turn runs", async () => {
  const { sessions, run } = open();
  const { id } = sessions.create("p");
  const runner = run(id, true);
  sessions.setPermissionGrants(id, { folder: ["/letters"], git: ["here.test"] });
  // Only one of the two hosts stands in the grants above, so the other must survive the
  // withdrawal.
  writeFileSync(userDataPath("git-hosts.json"), '{"here.test": true, "there.test": true}');
  expect(await bench.ask(members.getSessionPermission, id)).toMatchObject({ hasGrants: true });
  expect(await bench.ask(members.withdrawPermissions, id)).toMatchObject({ ok: true, hasGrants: false });
  expect([sessions.findById(id)?.permissionGrants, runner.forgetGrants.mock.calls.length]).toEqual([{}, 1]);
  expect(JSON.parse(readFileSync(userDataPath("git-hosts.json"), "utf8"))).toEqual({ "there.test": true });
});

test("a conversation's own permission mode reaches its idle engine at once", async () => {
  const { sessions, run } = open();
  const { id } = sessions.create("p");
  const runner = run(id);
  const set = (modeId: string | null) => bench.ask(members.setSessionPermission, id, modeId);
  // The mode is answered under another name than it was asked for, and the engine gets that name
  // too.
  expect(await set("bypassPermissions")).toMatchObject({ ok: true, modeId: "full", inherited: false });
  expect(await set("inherit")).toMatchObject({ modeId: null, effectiveModeId: "ask", inherited: true });
  expect(runner.setPermissionMode.mock.calls).toEqual([["full"], ["ask"]]);
  expect(await set("root")).toEqual({ ok: false, error: "NOT_FOUND" });
  // From here on the turn runs, and the same request is refused before anything is stored.
  run(id, true);
  expect(await set("plan")).toEqual({ ok: false, error: "BUSY" });
});
