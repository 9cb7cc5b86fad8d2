/*
 * Runs the plug-in's hooks against real Git repositories in temporary folders. One helper builds a
 * repository whose two branches conflict; the other plays the engine for one conversation and
 * calls the hooks around each piece of work, then for the next request. What a test does with Git
 * outside `run` counts as somebody else's doing, what it does inside as the model's own. The
 * plug-in's memory belongs to its module, so session IDs keep conversations apart, not plug-in
 * instances.
 */
import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { LiveFileHistoryGuardPlugin } from "./index.ts";

const IDENTITY = ["-c", "user.name=Tom", "-c", "user.email=tom@example.com"];
/** Before any answer of the conversations. */
const LONG_AGO = "2020-01-01T12:00:00Z";

/** A repository with one commit on "main", and another on "giftcards" that changes the same line. */
function repository(folder = folderForTest()) {
  // Git takes the reflog's times from the committer date too, and `standBefore` compares them with
  // the time of the last answer. Each Git command reads this object afresh, so a later change of
  // the date holds from the next one on.
  const env = { ...process.env, GIT_EDITOR: "true", GIT_COMMITTER_DATE: LONG_AGO };
  const git = (...args: string[]) => {
    const options = { cwd: folder, stdio: "pipe", env } as const;
    execFileSync("git", [...IDENTITY, ...args], options);
  };
  const write = (name: string, text: string) => writeFileSync(path.join(folder, name), text);
  const commit = (price: string) => {
    write("price.txt", price);
    git("add", ".");
    git("commit", "-m", price);
  };
  git("init", "-b", "main");
  // Tracked from the first commit on, so that a later edit is open work for `--autostash`, which
  // leaves untracked files alone.
  write("notes.txt", "");
  commit("40");
  git("switch", "-c", "giftcards");
  commit("50");
  git("switch", "main");
  // Git takes an empty date as none and uses the clock: the four moves of HEAD so far are old,
  // later ones are new.
  env.GIT_COMMITTER_DATE = "";
  return { folder, git, write, commit, env };
}

/** As the engine calls the plug-in. `told` answers the notes of the next request, each with the message below which it stands. */
async function conversation(folder: string, sessionID: string) {
  const plugin = await LiveFileHistoryGuardPlugin({ directory: folder } as never);
  const hooks = plugin as Record<string, (input: object, output?: object) => Promise<void>>;
  const messages: { info: object; parts: { id: string; type: string; text: string }[] }[] = [];
  const say = (role: string, created = Date.now()) => {
    const id = `${sessionID} ${messages.length}`;
    messages.push({
      info: { id, role, sessionID, time: { created } },
      parts: [{ id, type: "text", text: "" }],
    });
  };
  return {
    say,
    async run(work: () => void, command = "") {
      const call = { tool: "bash", sessionID, callID: "c", args: { command } };
      await hooks["tool.execute.before"]?.(call, { args: call.args });
      await hooks["shell.env"]?.({ ...call, cwd: folder }, { env: {} });
      // The plug-in only reads `command`; this does the work. Changes from before it are found by
      // the hooks above, while the hook below takes the new place and number of moves as known.
      work();
      const result = { output: "" };
      await hooks["tool.execute.after"]?.(call, result);
      say("assistant");
      return result.output;
    },
    async takeBack() {
      const properties = { sessionID, messageID: `${sessionID} ${messages.length - 1}` };
      messages.pop();
      await hooks.event?.({ event: { type: "message.removed", properties } });
    },
    /** The next request only makes a summary. */
    sumUp: () => hooks["experimental.session.compacting"]?.({ sessionID }),
    async told() {
      // The hook appends its notes to the parts it gets. With a copy, a note that shows again in a
      // later request has to come from the plug-in's memory.
      const sent = structuredClone(messages);
      await hooks["experimental.chat.messages.transform"]?.({}, { messages: sent });
      return sent.flatMap(({ parts }, index) =>
        [...(parts[0]?.text ?? "").matchAll(/(?:Git is now|reflog says:) (.*?)\. /g)].map(
          ([, place]) => `${index}: ${place}`,
        ),
      );
    },
  };
}

test("the model learns what Git is in the middle of, once in each conversation that has not seen it begin", async () => {
  const folder = folderForTest();
  const first = await conversation(folder, "first");
  first.say("user");
  expect(await first.told()).toEqual([]);
  const { git, write, commit } = repository(folder);
  // Without a repository the place was null, so this request starts over: with no answer yet, the
  // moves up to now count as known.
  expect(await first.told()).toEqual([]);
  commit("45");
  write("notes.txt", "my open work");
  const rebase = () => expect(() => git("rebase", "--autostash", "giftcards")).toThrow();
  // Commit 45 was made outside and is found before the command. The rebase, which stops at 45
  // against 50, is the call's own and is not told.
  await first.run(rebase);
  expect(await first.told()).toEqual(['1: "commit: 45"']);

  const next = await conversation(folder, "next");
  const open = "in the middle of `git rebase`, on no branch, with open work set aside in Git's autostash";
  next.say("user");
  // A conversation that begins here starts from an empty place, which differs from the real one
  // and is told without a "before".
  expect(await next.told()).toEqual([`0: ${open}`]);
  next.say("assistant");
  next.say("user");
  expect(await next.told()).toEqual([`0: ${open}`]);
  git("rebase", "--abort");
  expect(await next.told()).toEqual([`0: ${open}`, `2: on "main" (before: ${open})`]);

  const tree = path.join(folderForTest(), "tree");
  git("worktree", "add", "--detach", tree);
  const beside = await conversation(tree, "beside");
  beside.say("user");
  expect(await beside.told()).toEqual(["0: on no branch"]);
});

test("the model learns that others have switched the branch, also while it thought or the application was closed", async () => {
  const { folder, git, commit } = repository();
  const fix = await conversation(folder, "fix");
  fix.say("user");
  expect(await fix.told()).toEqual([]);
  git("switch", "giftcards");
  await fix.run(() => commit("60"));
  await fix.sumUp();
  // The request for the summary tells nothing and keeps the move for the next one.
  expect(await fix.told()).toEqual([]);
  const moved = 'on "giftcards" (before: on "main")';
  expect(await fix.told()).toEqual([`1: ${moved}`]);
  await fix.run(() => git("switch", "main"));
  expect(await fix.told()).toEqual([`1: ${moved}`]);

  git("switch", "giftcards");
  const reopened = await conversation(folder, "reopened");
  reopened.say("user", 0);
  // The four old moves lie before this answer. The first switch after it reads "moving from main
  // to giftcards", so "main" is where it ended. Commit 60 is told too, since another conversation
  // made it.
  reopened.say("assistant", Date.now() - 60_000);
  reopened.say("user");
  expect(await reopened.told()).toEqual([`2: ${moved}`, '2: "commit: 60"']);
  await reopened.takeBack();
  reopened.say("user");
  expect(await reopened.told()).toEqual([`2: ${moved}`, '2: "commit: 60"']);
});

test("the model learns of a commit that others have made before it can amend it, once, and of none of its own", async () => {
  const { folder, git, commit } = repository();
  const fix = await conversation(folder, "amend");
  fix.say("user");
  await fix.told();
  await fix.run(() => commit("60"));
  expect(await fix.told()).toEqual([]);
  commit("70");
  // Nothing new, though HEAD has moved.
  git("switch", "giftcards");
  git("switch", "main");
  fix.say("user");
  const told = ['2: "commit: 70"'];
  expect(await fix.told()).toEqual(told);
  await fix.run(() => git("commit", "--amend", "-m", "seventy"));
  expect(await fix.told()).toEqual(told);
  const next = await conversation(folder, "later");
  next.say("user");
  expect(await next.told()).toEqual([]);
});

test("what a switch of the branch brings is no loss, and what a command makes of the user's commit is one", async () => {
  const { folder, git, write, commit, env } = repository();
  const fix = await conversation(folder, "back");
  const look = "cat price.txt";
  const make = "node make.mjs price.txt";
  const isGone = /price\.txt" has changed while this command ran.* are gone: "(.+?)"/;
  fix.say("user");
  git("switch", "giftcards");
  await fix.run(() => undefined, look);
  await fix.told();

  git("switch", "main");
  fix.say("user");
  await fix.told();
  // The file goes from 40 to 50 here, and the output must stay empty: both texts are still
  // committed.
  expect(await fix.run(() => git("switch", "giftcards"), `git switch giftcards && ${look}`)).toBe("");

  // The user goes back, and on from there.
  for (const [price, work] of [
    ["41", () => git("reset", "--hard", "HEAD~")],
    ["42", () => write("price.txt", "50")],
    ["43", () => commit("51")],
  ] as const) {
    await fix.run(() => undefined, look);
    await fix.told();
    // `-f` drops the uncommitted 50 that the second round leaves behind.
    git("switch", "-f", "main");
    env.GIT_COMMITTER_DATE = LONG_AGO;
    commit(price);
    env.GIT_COMMITTER_DATE = "";
    fix.say("user");
    await fix.told();
    // The three works take the new commit's text out of the file by a reset, a plain write and a
    // further commit.
    expect(isGone.exec(await fix.run(work, make))?.[1]).toBe(price);
  }
});
