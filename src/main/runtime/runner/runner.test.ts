/*
 * Drives a runner against a scripted engine view and checks what leaves it: the end of a turn, the
 * drafts that reach the page and the replies that go back to the engine. A test starts a turn,
 * plays engine events into the view and then polls, because the runner judges many requests
 * asynchronously. What the runner finds while judging comes from real files in the workspace and
 * from replaceable means such as the keeper, the mail facts and the yes-or-no questions. Drafts
 * and replies pile up within a test, so later steps count on top of earlier ones and the order of
 * steps matters. A request that waits for the user keeps its id, by which it is answered, shown
 * again or withdrawn.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { ZipFile } from "yazl";
import { MAKINGS_LIST, makingLine } from "../../../shared/blackened-files/index.ts";
import { refusalIn, refusalText } from "../../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { fieldsOf, recordsOf } from "../../../shared/values/index.ts";
import { sha256Hex, WORK_FOLDER } from "../../base/index.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { longTaskDbPath } from "../../config/index.ts";
import { withRecognisedNote } from "../../documents/extractor/reading.ts";
import { findMakers } from "../../documents/index.ts";
import { buildLayeredEngineText } from "../../engine-text/index.ts";
import type { YesOrNoQuestion } from "../../evidence/index.ts";
import { filesChangedSince } from "../../mail/index.ts";
import { fenceOf, LongTaskStore } from "../../store/index.ts";
import { jobIn } from "../../store/long-tasks/jobs-fixture.ts";
import { NOTHING_UNSENT, type PlannedPush } from "../../workspace/index.ts";
import * as confinement from "../confinement/index.ts";
import { markPromptParts } from "../events/index.ts";
import { foreignEngineFilesRefusal } from "../policy/index.ts";
import type { PermissionReply } from "../server/index.ts";
import { makeRunner, ScriptedView, WORKSPACE } from "./runner-fixture.ts";
import { childRequestId } from "./subagent-items.ts";

// With the spy option the real functions of these modules go on working, but a single one can be
// overridden. That is how a test decides what canConfine or findMakers returns while the rest of
// the module runs as it is.
vi.mock(import("../confinement/index.ts"), { spy: true });
vi.mock(import("../../documents/index.ts"), { spy: true });

/**
 * Plays the request that the engine makes before it runs a shell command. The id is the handle for
 * the rest of the test: respondPermission takes it, the view's reply carries it and the card's
 * payload has it as requestId, so requests that are open together need different ids.
 */
const permission = (view: ScriptedView, id: string, command: string) =>
  view.engineSays("permission.asked", { id, permission: "bash", patterns: [command], metadata: { command } });
/**
 * Describes what can be brought back in the workspace. A null makes findUnkept resolve to null,
 * which means that no version holds anything; an empty list is truthy, so it gives an object with
 * no files, which means that nothing is at risk. Names in held are files that can still be copied
 * before a command runs. So keeperOf(["film.mp4"]) has one file that is neither in a version nor
 * can be copied.
 */
const keeperOf = (files: string[] | null, held: string[] = []) => ({
  findUnkept: async () => files && { files, held: new Set(held) },
  findUnsent: async () => ({
    commits: [],
    committed: [] as string[],
    secret: [] as string[],
    unfinished: [],
    conflicts: [],
    open: [] as string[],
    named: [] as string[],
  }),
  copyHeld: async () => undefined,
  copyEarlier: async () => ({ allow: true }),
  // Works in two steps: the call itself secures the files, and the function that it resolves to
  // lets go of them again and resolves to a text. Tests that need to watch either step put their
  // own function here by spreading keeperOf into a new object.
  holdUnkept: async () => async () => "",
  describeLossSince: async () => "",
  hasTurnWritten: () => false,
});
const PICTURE = Buffer.from("89504e470d0a1a0a", "hex");
/**
 * Asks one question under a fixed id. The engine can ask several at once, so an answer is a list
 * with one list of choices for each question, and here it has a single inner list.
 */
const question = (view: ScriptedView) =>
  view.engineSays("question.asked", { id: "que_1", questions: [{ question: "Which?", header: "Choice" }] });

describe("the engine of a runner", () => {
  // Both refusals are thrown by the call itself and not reported as the end of a turn, so the
  // caller has to catch them. A missing argument and a folder that does not exist have different
  // messages.
  it("refuses options that it can't start with", () => {
    const { runner, options } = makeRunner();
    expect(() => runner.ensureProcess("", options)).toThrow("RUNNER_MISSING_ARGS");
    expect(() => runner.ensureProcess(path.join(WORKSPACE, "gone"), options)).toThrow(
      "Working directory not",
    );
  });

  it("does not start in a folder that is refused, and tells why in the given words", async () => {
    const { runner, views, refuseWorkspace, nextEnd } = makeRunner();
    // The refusal counts for one look only, because of the Once. That is enough here, as the turn
    // must end with it and not try the start again.
    refuseWorkspace.mockReturnValueOnce(foreignEngineFilesRefusal(["session.js"]));
    runner.sendUserMessage("Hello");
    // A turn that fails ends with a plain string, the words for the user, while a turn that
    // completes ends with an object. That views stays empty proves that the folder was judged
    // before an engine was made.
    expect(await nextEnd()).toMatch(/^This folder contains .*: session.js$/);
    expect(views).toHaveLength(0);
  });

  const document = (model: string, apiKey: string) =>
    JSON.stringify({ model, provider: { tovix: { options: { apiKey, baseURL: "http://gateway" } } } });
  // The fingerprints decide whether the engine must be replaced, and the document decides whether
  // its session survives. The first two rows both raise the model fingerprint from 1 to 2, but
  // only the first has another model in the document, so only it loses the session. The last row
  // leaves both fingerprints alone and changes the search paths, which must be enough for a new
  // engine.
  it.each([
    { change: "another model", next: document("b", "1"), models: "2", tools: "1", keeps: false },
    { change: "a renewed key", next: document("a", "2"), models: "2", tools: "1", keeps: true },
    { change: "other tool servers", next: document("a", "1"), models: "1", tools: "2", keeps: true },
    { change: "a new pack", next: document("a", "1"), models: "1", tools: "1", paths: "/pack", keeps: true },
  ])(
    "is replaced for $change; its session goes on: $keeps",
    async ({ next, models, tools, paths, keeps }) => {
      // Builds the start options with a fixed command and data folder, so that the rows differ
      // from the starting options in nothing but the four values given here.
      const of = (
        opencodeConfig: string,
        modelConfigFingerprint: string,
        toolConfigFingerprint: string,
        searchPaths = "",
      ) => ({
        agentCommand: "engine",
        dataDir: "/data/engine.db",
        ...{ opencodeConfig, modelConfigFingerprint, toolConfigFingerprint, searchPaths },
      });
      const { runner, views, begin, nextEnd, given } = makeRunner(of(document("a", "1"), "1", "1"));
      const view = await begin("Hello");
      // A lazy call takes note of the new options without starting an engine. As the turn is still
      // running, the old engine must be left alone; ending it here would cut off the answer.
      runner.ensureProcess(WORKSPACE, of(next, models, tools, paths), { lazy: true });
      expect(view.terminate).not.toHaveBeenCalled();
      view.answer("Hi");
      await nextEnd();
      // The same call as before, now between two turns, is what ends the old engine. Options that
      // were noted during a turn therefore need no further change to take effect.
      runner.ensureProcess(WORKSPACE, of(next, models, tools, paths), { lazy: true });
      expect(view.terminate).toHaveBeenCalledOnce();
      expect(runner.agentResumeId).toBe(keeps ? view.sessionID : null);
      // Where the session is lost there is exactly one entry in given, and where it goes on there
      // is none. A resume id and such an entry together would be a contradiction, which is why
      // both are checked.
      expect(given).toHaveLength(keeps ? 0 : 1);
      await begin("Again");
      expect(views).toHaveLength(2);
    },
  );

  it("that ends within a turn fails it once, and the next turn resumes its session", async () => {
    const { begin, nextEnd, ends } = makeRunner();
    const view = await begin("Hello");
    view.emit("exit", { code: 3 });
    expect(await nextEnd()).toBe("The assistant engine stopped unexpectedly (code 3).");
    const next = await begin("Again");
    expect(next.options.resumeSessionID).toBe(view.sessionID);
    // The end that nextEnd returned is taken out of ends, so an empty list here means that the
    // exit was not reported a second time, neither at once nor when the next turn replaced the
    // engine.
    expect(ends).toEqual([]);
  });

  it("that ends before it took the prompt is replaced, and the next one gets it unchanged", async () => {
    const { runner, views, begin, nextEnd, later } = makeRunner();
    const view = await begin("Hello");
    view.answer("Hi");
    await nextEnd();
    // The exit comes first and the rejection second, as when a process dies while it is being sent
    // something. Since the prompt was not taken, sending it to a new engine can't make it run
    // twice; that is what permits the silent replacement.
    view.sendPrompt.mockImplementation(async () => {
      view.emit("exit", { code: null });
      throw new Error("fetch failed");
    });
    const image = { name: "a.png", path: "/a.png" };
    // The call sits within the polling because the runner may still be closing the last turn and
    // answer false. A false means that nothing was taken, so repeating the call doesn't send the
    // message twice.
    await later(() => expect(runner.sendUserMessage({ text: "Look", files: [image] })).toBe(true));
    await later(() => expect(views[1]?.prompts).toEqual(["Look"]));
    expect(views[1]?.options.resumeSessionID).toBe(view.sessionID);
    expect(views[1]?.sendPrompt).toHaveBeenCalledWith(expect.objectContaining({ files: [image] }));
    views[1]?.answer("A picture");
    expect(await nextEnd()).toMatchObject({ code: 0, output: "A picture" });

    // One that ends as well is told of.
    const broken = views[1];
    // Now the replacement dies in the same way, so a third engine gets the prompt. That one has
    // recorded it before it exits, and from then on an exit must end the turn with its code, as
    // the work may have begun.
    broken?.sendPrompt.mockImplementation(async () => {
      broken.emit("exit", { code: null });
      throw new Error("fetch failed");
    });
    await later(() => expect(runner.sendUserMessage("Again")).toBe(true));
    await later(() => expect(views[2]?.prompts).toEqual(["Again"]));
    views[2]?.emit("exit", { code: 1 });
    expect(await nextEnd()).toBe("The assistant engine stopped unexpectedly (code 1).");
  });

  it("that ends while a start waits for its round of the event loop is replaced", async () => {
    const [first, second] = [makeRunner(), makeRunner()];
    // The original is fetched before the spy takes its place. Calling createSession through the
    // prototype within the mock would only reach the mock again and recurse.
    const create = ScriptedView.prototype.createSession;
    const created = vi.spyOn(ScriptedView.prototype, "createSession");
    // The spy sits on the prototype that other tests share, so it has to be removed even where an
    // expectation fails; that is why this is registered before anything can throw.
    onTestFinished(() => created.mockRestore());
    created.mockImplementation(async function (this: ScriptedView) {
      // Just the first engine of the second runner is lost, one round of the event loop after its
      // session was asked for. At that moment the start has its session but has not sent the
      // prompt, a gap in which nobody waits for the engine and its end could go unnoticed.
      if (this === second.views[0]) setImmediate(() => this.loseEngine());
      return create.call(this);
    });
    first.runner.sendUserMessage("A");
    second.runner.sendUserMessage("B");
    // Two engines were made, the first without a prompt and the second with it. An empty first
    // list is as important as the second: it shows that the prompt was not sent into an engine
    // that was gone.
    await second.later(() => expect(second.views.map(({ prompts }) => prompts)).toEqual([[], ["B"]]));
  });

  it("is let go without a word by terminate, also while it starts", async () => {
    const { runner, views, begin, ends, runtimeIdentity, later } = makeRunner();
    runner.sendUserMessage("Hello");
    await later(() => expect(views).toHaveLength(1));
    runner.terminate();
    // terminate was called when the view existed but had no prompt yet. The start is asynchronous
    // and has to notice by itself that it is no longer wanted, hence the polling.
    await later(() => expect(views[0]?.terminate).toHaveBeenCalled());
    expect(runner.spawnOptions).toBeNull();

    // terminate has cleared the spawn options, so the runner needs new ones before it can take
    // another turn.
    runner.ensureProcess(WORKSPACE, { agentCommand: "engine", dataDir: "/data/engine.db" }, { lazy: true });
    const view = await begin("Hello");
    runner.terminate();
    await later(() => expect(view.terminate).toHaveBeenCalled());
    expect(view.abort).toHaveBeenCalled();
    // The first argument is cut off, and what remains must be the session and the reason. The
    // identity is bound to the session, so the right one has to be withdrawn when the runner lets
    // go of it.
    expect(runtimeIdentity.revokeOpencodeRuntimeIdentity.mock.lastCall?.slice(1)).toEqual([
      view.sessionID,
      "runner_terminated",
    ]);
    // The session outlives the process: the id is kept so that a later engine can go on with it.
    // No end is reported either, since whoever terminates a runner doesn't wait for the turn.
    expect(runner.agentResumeId).toBe(view.sessionID);
    expect(ends).toEqual([]);
  });
});

describe("stopping", () => {
  it("tries a refused abort again, and replaces an engine that goes on working", async () => {
    const { runner, begin, nextEnd, later } = makeRunner();
    const view = await begin("Hello");
    view.abort.mockResolvedValue(false);
    view.getSessionStatus.mockResolvedValue("busy");
    runner.interrupt();
    // The user gets the end of the turn at once, although the engine refuses the abort and stays
    // busy. The runner itself remains busy until the engine is dealt with, so that no new turn
    // mixes with the old work.
    expect(await nextEnd()).toMatchObject({ code: null, interrupted: true, interruptedByUser: true });
    expect(runner.isBusy()).toBe(true);
    await later(() => expect(runner.isBusy()).toBe(false));
    // The order is a first abort, one more try and then the end of the server. A third abort or a
    // second end of the server would fail here.
    expect(view.abort).toHaveBeenCalledTimes(2);
    expect(view.endSharedServer).toHaveBeenCalledOnce();
  });

  it("keeps what the stopped turn still reports out of the next one", async () => {
    const { runner, begin, nextEnd, later } = makeRunner();
    const view = await begin("First");
    view.message("assistant", [{ type: "text", text: "Old" }], { id: "msg_old" });
    runner.interrupt();
    await nextEnd();
    await later(() => expect(runner.isBusy()).toBe(false));

    // Merely records the prompt, so that the test decides when the user's message turns up. The
    // late events of the first turn can then be placed exactly between the new prompt and the
    // first sign that the engine works on it.
    view.sendPrompt.mockImplementationOnce(async (prompt) => void view.prompts.push(prompt.text));
    await begin("Second");
    // Three leftovers follow: the abort's error, an idle and more text for the old message. The
    // error must not fail the second turn, the idle must not complete it with an empty answer, and
    // the text must not be added, which would make "Older" of the first answer and spoil the
    // output "New".
    view.engineSays("session.error", {
      error: { name: "MessageAbortedError", data: { message: "Aborted" } },
    });
    view.engineSays("session.idle", {});
    view.engineSays("message.part.delta", { messageID: "msg_old", partID: "p", field: "text", delta: "er" });
    view.message("user", [{ type: "text", text: "Second" }]);
    view.answer("New");
    expect(await nextEnd()).toMatchObject({ code: 0, output: "New" });
  });

  it("takes no call of long ago for work of the turn when the engine sends it again", async () => {
    const { begin, nextEnd, drafts } = makeRunner();
    const view = await begin("First");
    view.answer("Hi");
    await nextEnd();
    // Sends one finished edit twice, once as the session's own and once marked as a sub-agent's.
    // Its call id belongs to no call of the running turn, which is the sign by which both ways
    // have to recognise it as old.
    const sendOldCalls = () => {
      const state = { status: "completed", input: { filePath: "a.md" }, output: "Edited" };
      const part = { id: "prt_0", messageID: "msg_000000", type: "tool", tool: "edit", callID: "old", state };
      const event = { type: "message.part.updated", properties: { part } };
      view.emit("event", event);
      view.emit("event", { ...event, __tovixSubagentSessionID: "ses_child" });
    };

    // Keeps the engine silent after it took the prompt, so that the old calls can arrive before
    // the user's message does.
    view.sendPrompt.mockImplementationOnce(async (prompt) => void view.prompts.push(prompt.text));
    await begin("Change the cover");
    // It clears old results after a turn, and may still be at that when the next one begins.
    sendOldCalls();
    view.message("user", [{ type: "text", text: "Change the cover" }]);
    view.answer("Done.");
    // The second time they come after the answer, when the turn is about to end. Taken for new
    // work they could hold the turn open or count as a change that it made.
    sendOldCalls();
    expect(await nextEnd()).toMatchObject({ output: "Done." });
    // No prompt was sent again and no tool or sub-agent draft reached the page, so the old calls
    // neither disturbed the recovery nor showed up as work.
    expect(view.prompts).toEqual(["First", "Change the cover"]);
    expect(drafts.filter(({ type }) => /^(tool|subagent)\./.test(type))).toEqual([]);
  });

  it("completes a turn once when a quit cannot wait, but only after the engine said that it is done", async () => {
    const { runner, begin, nextEnd, ends } = makeRunner();
    const view = await begin("Hello");
    expect(runner.finishWithoutDelay()).toBe(false);
    view.answer("Hi");
    // Both calls report that the turn is done, but the second must not end it again. Before the
    // answer the result was false, as cutting off a working engine would pass half a turn for a
    // whole one; after the end it is false again, as there is nothing left to finish.
    expect([runner.finishWithoutDelay(), runner.finishWithoutDelay()]).toEqual([true, true]);
    expect(await nextEnd()).toMatchObject({ code: 0, output: "Hi", interrupted: false });
    expect([runner.finishWithoutDelay(), ends]).toEqual([false, []]);
  });

  it("refuses what the engine asks for when no turn runs, and ends its work", async () => {
    const { begin, nextEnd, later } = makeRunner();
    const view = await begin("Hello");
    view.answer("Hi");
    await nextEnd();
    // The engine claims to be busy although no turn runs. Refusing its request alone would leave
    // it working without anybody who sees it, so the abort is expected as well.
    view.getSessionStatus.mockResolvedValue("busy");
    permission(view, "per_late", "ls");
    await later(() => expect(view.abort).toHaveBeenCalledOnce());
    expect(view.respondPermission).toHaveBeenCalledWith("per_late", { reply: "reject" }, expect.anything());
  });
});

describe("requests of the engine", () => {
  it("hold the turn open, without any time limit, until the user answers", async () => {
    const { runner, begin, nextEnd, ends, draftsOf, later } = makeRunner();
    const view = await begin("Hello");
    question(view);
    view.answer("Waiting");
    // The question is still open, so neither the timer for a response nor the probe for idleness
    // may be running. Either of them would end the turn while the user is still thinking.
    await later(() =>
      expect(runner.diagnostics().timers).toMatchObject({ response: false, idleProbe: false }),
    );
    expect(ends).toEqual([]);
    expect(runner.respondUserQuestion("que_1", { response: "The first" })).toBe(true);
    // The single answer becomes [["The first"]]: the outer list has one entry for each question
    // and the inner one the choices for it.
    expect(view.respondQuestion).toHaveBeenCalledWith("que_1", [["The first"]]);
    expect(draftsOf("user_question.resolved")).toHaveLength(1);
    // Nothing more is played into the view after the user's answer, so no event can end the turn.
    // The runner has to ask the engine for its state instead, which the flag tells.
    expect(await nextEnd()).toMatchObject({ code: 0, completedByIdleProbe: true });
  });

  // The two rows name the file in different ways, as an attachment's path and within the text of a
  // command. The file's name has a space in it, so the command must be read with its quotes; split
  // at spaces, the path would not be found.
  it.each([
    ["a mail's letter", "mail_send_mail", (file: string) => ({ text: "Hi", attachments: [{ path: file }] })],
    ["a command's script", "bash", (file: string) => ({ command: `npm publish && node "${file}"` })],
  ])("tell whether %s was written anew since the user wrote", async (_what, permission, metadataOf) => {
    dataFolderForTest();
    const { runner, begin, draftsOf, later } = makeRunner();
    const view = await begin("Send it");
    const file = path.join(folderForTest(), "letter 1.cjs");
    // The count serves both as the id and as the number of cards expected so far, so the calls
    // have to be made as 1, 2, 3 without a gap.
    const ask = async (count: number) => {
      const request = { id: `per_${count}`, permission, metadata: metadataOf(file) };
      view.engineSays("permission.asked", request);
      await later(() => expect(draftsOf("permission.requested")).toHaveLength(count));
      const { isAskedAgain, filesRenewed } = fieldsOf(draftsOf("permission.requested").at(-1)?.payload);
      return [isAskedAgain, filesRenewed];
    };
    // Words refuse the request, and the assistant message after them shows that the model has read
    // them. Without that message the next request would count as made before the words and be
    // refused without a card.
    const objectTo = (id: string) => {
      runner.respondPermission(id, { allow: false, words: "The fee is still in it" });
      view.message("assistant", []);
    };
    writeFileSync(file, "// The fee is 500.");
    // On the first card neither fact is set. The second asks for the same thing with the same
    // contents, so it is marked as asked again and no more; after the file was rewritten, the
    // third also names it, by its base name.
    expect(await ask(1)).toEqual([undefined, undefined]);
    objectTo("per_1");
    expect(await ask(2)).toEqual([true, undefined]);
    objectTo("per_2");
    writeFileSync(file, "// Welcome.");
    expect(await ask(3)).toEqual([true, ["letter 1.cjs"]]);
    // The first two were refused and the third is still waiting for the user, so two replies is
    // the final number.
    await later(() => expect(view.respondPermission).toHaveBeenCalledTimes(2));
  });

  it("take a push for the same as before the user wrote only while it sends the same commits", async () => {
    const unsent = { committed: [], secret: [], unfinished: [], conflicts: [], open: [], named: [] };
    let commits = ["with the key"];
    // Reads commits at each call, so that the assignment further down changes what the next push
    // would send. The command stays the same throughout, and the commits alone make the
    // difference.
    const findUnsent = async () => ({ ...unsent, commits });
    const { runner, begin, draftsOf, later } = makeRunner({}, { keeper: { ...keeperOf([]), findUnsent } });
    const view = await begin("Push it");
    const ask = async (count: number) => {
      permission(view, `per_${count}`, "git push");
      await later(() => expect(draftsOf("permission.requested")).toHaveLength(count));
      runner.respondPermission(`per_${count}`, { allow: false, words: "Take the key out first" });
      view.message("assistant", []);
      return fieldsOf(draftsOf("permission.requested").at(-1)?.payload).isAskedAgain;
    };
    // The elements are awaited from left to right, so the second request is made after the first
    // was refused. With the same commits it counts as the same push.
    expect([await ask(1), await ask(2)]).toEqual([undefined, true]);
    commits = ["without it"];
    // The mark has to be gone, not false: with other commits this is a new question, although the
    // user has refused a push with this very command twice.
    expect(await ask(3)).toBeUndefined();
  });

  it("come back when the answer does not reach the engine", async () => {
    const { runner, begin, draftsOf, later } = makeRunner();
    const view = await begin("Publish");
    permission(view, "per_1", "git push");
    view.respondPermission.mockRejectedValue(new Error("fetch failed"));
    expect(runner.respondPermission("per_1", { allow: true, remember: true })).toBe(true);
    // The answer was accepted with true before its delivery failed. Delivery is tried twice, and
    // then the same request comes back as a new card, so that it doesn't hang in the engine with
    // no way to answer it.
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(2));
    expect(view.respondPermission).toHaveBeenCalledTimes(2);
    view.respondPermission.mockResolvedValue(true);
    expect(runner.respondPermission("per_1", { allow: true, remember: true })).toBe(true);
    // Kept here and not in the engine, which would let other conversations of the folder have it too.
    expect(view.respondPermission).toHaveBeenLastCalledWith("per_1", { reply: "once" }, expect.anything());
  });

  it("are all answered by words, which allow none of them", async () => {
    const { runner, begin, draftsOf, later } = makeRunner();
    const view = await begin("Publish both");
    for (const id of ["per_1", "per_2"]) permission(view, id, `git push ${id}`);
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(2));
    // Words given to one card close the other one too. They may speak of either, and a "yes" in
    // them is not taken for a permission, since no card was allowed by its button.
    expect(runner.respondPermission("per_1", { allow: false, words: "yes, the first" })).toBe(true);
    // The model had made this call too, and what it calls next knows the words.
    permission(view, "per_3", "git push per_3");
    // Three replies for two cards: the third request came before the model had answered, so it was
    // refused with the same words and no card was shown for it.
    await later(() => expect(view.respondPermission).toHaveBeenCalledTimes(3));
    view.message("assistant", []);
    // They may have been about the other one, or a yes.
    permission(view, "per_4", "git push per_2");
    permission(view, "per_5", "git push --tags");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(4));
    // The key has to be missing where nothing is repeated, which the in operator tests. The third
    // card repeats the command of the second request, though under a new id, and so is marked; the
    // fourth has a command that was not asked about before.
    expect(draftsOf("permission.requested").map(({ payload }) => "isAskedAgain" in payload)).toEqual([
      ...[false, false],
      ...[true, false],
    ]);
    // Just the two requests that had cards are resolved on the page. The one that was refused
    // without a card must not leave a resolution for something that was never shown.
    expect(draftsOf("permission.resolved")).toHaveLength(2);
    for (const [, answer] of view.respondPermission.mock.calls as unknown as [
      string,
      { message: string },
    ][]) {
      expect(answer).toMatchObject({
        reply: "reject",
        message: expect.stringMatching(/"yes, the first".* make the same call again/),
      });
      // The engine puts its own words before it.
      expect(refusalIn(`The user rejected this: ${answer.message}`)).toEqual({
        refused: true,
        userAnswer: "words",
      });
    }
  });

  it("let a removal that the user allows reach no further than other commands", async () => {
    dataFolderForTest();
    // Forced to true, so that the replies have a reach to check. Without confinement there would
    // be nothing to tell a removal from a push here.
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    const { runner, begin, later } = makeRunner();
    const view = await begin("Tidy up");
    // The same removal comes twice. Although the first was allowed with remember, the second still
    // gets the confined reach and no open folders, so a remembered yes doesn't widen what the
    // command may touch. The push has no reach in its reply, as it has to get out to the server.
    for (const [id, command, answer] of [
      ["per_1", "rm -r old", { reply: "once", reach: "confined", openFolders: [] }],
      ["per_2", "rm -r old", { reply: "once", reach: "confined", openFolders: [] }],
      ["per_3", "git push", { reply: "once" }],
    ] as const) {
      permission(view, id, command);
      runner.respondPermission(id, { allow: true, remember: true });
      await later(() => expect(view.respondPermission).toHaveBeenCalledWith(id, answer, expect.anything()));
    }
  });

  it("tell the model that a folder was allowed for one command only, since no later task may rely on it", async () => {
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    const { runner, begin, later } = makeRunner({ permissionMode: "ask" });
    const view = await begin("Back up my diary every night");
    const told: unknown[] = [];
    const answered = () => (view.respondPermission.mock.lastCall ?? []) as unknown[];
    // The two rounds differ in nothing but remember. After an answer for once the text names
    // /media as allowed to this command only; after one for good there is nothing to warn of and
    // tellAfter gives undefined.
    for (const remember of [false, true]) {
      const id = `per_${remember}`;
      permission(view, id, "TOVIX_ASK='/media/usb' ls /media/usb");
      runner.respondPermission(id, { allow: true, remember });
      // Waits until the last reply is the one for this id. Otherwise the second round could read
      // the reply of the first and call its tellAfter again.
      await later(() => expect(answered()[0]).toBe(id));
      told.push(await (answered()[1] as PermissionReply).tellAfter?.());
    }
    expect(told).toEqual([expect.stringContaining("changes in /media to this command only"), undefined]);
  });

  it("leave a mail that cannot be sent to its tool, which says why", async () => {
    dataFolderForTest();
    // Returns undefined where the account is not known by this id, as happens when the model gives
    // an address in its place. Such a mail can't leave, so it needs no card: the reply lets the
    // tool run, and the tool's own error tells the model what was wrong.
    const mailFactsOf = ({ accountId }: Record<string, unknown>) =>
      accountId === "mail_1" ? { mailFrom: "ann@example.test" } : undefined;
    const { begin, draftsOf, later } = makeRunner({}, { mailFactsOf });
    const view = await begin("Write to Li");
    for (const accountId of ["ann@example.test", "mail_1"]) {
      const metadata = { accountId, to: "li@example.test" };
      view.engineSays("permission.asked", { id: accountId, permission: "mail_send_mail", metadata });
    }
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    // One card for two requests, and it belongs to the account that exists. The other request was
    // answered instead, and the one with the card has no reply yet.
    expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "mail_1" } }]);
    expect(view.respondPermission.mock.calls).toEqual([
      ["ann@example.test", { reply: "once" }, expect.anything()],
    ]);
  });

  it("tell of a mail in doubt, from elsewhere, or in answer to the same email, only before what may be that one once more, which the model says", async () => {
    dataFolderForTest();
    // The six mails went to the same recipient and differ in what speaks for or against a
    // repetition: not confirmed, sent from elsewhere, an answer to the same email, or the same
    // mail. The times ascend, and the cards keep this order.
    const before = { to: ["li@example.test"], isConfirmed: false };
    const mailsBefore = [
      { ...before, subject: "Interview", at: 1 },
      { ...before, subject: "Your offer", at: 2 },
      { ...before, subject: "Thanks", at: 3, isConfirmed: true },
      { ...before, subject: "Parking", at: 4, isConfirmed: true, isFromElsewhere: true },
      { ...before, subject: "Re: Viewing", at: 5, isConfirmed: true, answersSame: true },
      { ...before, subject: "Offer", at: 6, isConfirmed: true, isSame: true },
    ];
    const asked: YesOrNoQuestion[] = [];
    const askYesOrNo = async (_id: string, question: YesOrNoQuestion) => {
      // The runner puts other questions to the model as well. Those get false throughout and are
      // left out of asked, so that asked counts just the questions about earlier mails.
      const isOfEarlier = question.statements.some((one) => one.includes("earlier one"));
      if (!isOfEarlier) return question.statements.map(() => false);
      asked.push(question);
      // The question has been pushed already, so the length is 1 for the first card and gives a
      // verdict, and 2 for the second and gives null, which stands for a model that did not
      // answer.
      return asked.length > 1
        ? null
        : question.statements.map((one) =>
            /"(?:Interview|Parking)"|follows it with news|once more\. \(/.test(one),
          );
    };
    const { begin, draftsOf, later } = makeRunner({}, { mailFactsOf: () => ({ mailsBefore }), askYesOrNo });
    const view = await begin("Send Li the offer");
    const metadata = { to: "li@example.test", subject: "Offer" };
    // With a verdict, the first card drops the mails that were said to be about something else or
    // to be followed by news, and three of six remain. Without one, the second card shows all six,
    // since a missing answer leaves the doubt standing.
    for (const [index, expected] of [
      ["Your offer", "Thanks", "Offer"],
      ["Interview", "Your offer", "Thanks", "Parking", "Re: Viewing", "Offer"],
    ].entries()) {
      view.engineSays("permission.asked", { id: `per_${index}`, permission: "mail_send_mail", metadata });
      await later(() => expect(draftsOf("permission.requested")).toHaveLength(index + 1));
      const { mailsBefore: told } = fieldsOf(draftsOf("permission.requested").at(-1)?.payload);
      // The last mail told is the one that is the same. Just the first card knows from the model
      // that the user has ordered it once more, so just there it may go again.
      expect(recordsOf(told).map(({ subject }) => subject)).toEqual(expected);
      // Whoever has ordered it once more has no doubt.
      expect(recordsOf(told).at(-1)?.mayGoAgain).toBe(index === 0 ? true : undefined);
    }
    expect(asked[0]?.statements).toHaveLength(5);
  });

  it("name the recipients of a mail who come from nowhere but the model", async () => {
    dataFolderForTest();
    // Gives facts for whatever addresses the mail has. known is a similar address that was written
    // to before, or empty where there is none; isLikelier says that the known one is probably
    // meant, and isColleague that the domain is the user's.
    const mailFactsOf = ({ to }: Record<string, unknown>) => ({
      neverSeen: String(to)
        .split(",")
        .map((address) => ({
          address,
          known:
            {
              "tn-yyq@a.test": "tn-yy@a.test",
              "jon.mile@a.test": "jon.miles@a.test",
              "sue@rao.test": "sue@roa.test",
              "ruth@oakmail.test": "ruth@oakmial.test",
              "anna.meyer@a.test": "anna.meier@a.test",
            }[address] ?? "",
          isLikelier: address.startsWith("jon"),
          isColleague: address.endsWith("@a.test"),
        })),
    });
    /** The addresses of which the model is asked whether the user has given them. */
    const asked: string[][] = [];
    const askYesOrNo = async (_id: string, { statements }: YesOrNoQuestion) => {
      // Takes the address out of each statement and leaves an empty string where a statement is
      // about something else. The empty ones are dropped from asked but stay in doubted, because
      // there must be one verdict for each statement, in the same order.
      const doubted = statements.map((one) => /goes to (\S+), an address/.exec(one)?.[1] ?? "");
      asked.push(doubted.filter(Boolean));
      return doubted.map((address) => address === "al-naser@a.test");
    };
    const { runner, begin, draftsOf, later } = makeRunner({}, { mailFactsOf, askYesOrNo });
    const view = await begin("Tell Nasser, and Li (给li@a.test发)");
    // What a tool has read counts as a source. The case of the letters and the full stop behind
    // the address must not matter, as "TOM" here is written small in the mail that follows.
    const read = { type: "tool", tool: "read", state: { output: "Tom <TOM@a.test>, al-nasser@a.test." } };
    // What the model says itself is no source, and neither is the error of a mail tool, which
    // merely repeats the address that the model gave it. Otherwise an invented address would vouch
    // for itself.
    const said = { type: "text", text: "I write to nasser@a.test." };
    const failed = { type: "tool", tool: "mail_send_mail", state: { output: "Refused: nasser@a.test" } };
    view.message("assistant", [read, said, failed]);
    const cardOf = async (id: string, to: string) => {
      // Each card is followed by one more question, even if no address is in doubt; then the list
      // of addresses in it is empty. Waiting for that question makes sure that the card has its
      // final facts before they are read.
      const looks = asked.length;
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata: { to } });
      await later(() => expect(asked).toHaveLength(looks + 1));
      const { readFromPicture, mistypedTo } = fieldsOf(draftsOf("permission.requested").at(-1)?.payload);
      return { readFromPicture, mistypedTo, asked: asked.at(-1) };
    };
    const to = "li@a.test,tom@a.test,nasser@a.test";
    const calm = { asked: [] };
    // Of the three recipients the first was typed by the user, between Chinese characters without
    // a space, and the second was read by a tool. Just the third is left to ask about.
    expect(await cardOf("per_1", to)).toEqual({ asked: ["nasser@a.test"] });
    expect(await cardOf("per_2", "li@a.test")).toEqual(calm);
    // What the user answers to the card counts too.
    const words = "yes, nasser@a.test is right";
    runner.respondPermission("per_1", { allow: false, words });
    // Words for the first card close the second as well, which makes two replies.
    await later(() => expect(view.respondPermission).toHaveBeenCalledTimes(2));
    // The words reach the history as the error of the refused call, exactly as the runner has put
    // them. Playing back the real message checks that the user's part can be found in it, although
    // errors of this tool are no source otherwise.
    const [[, { message: error }]] = view.respondPermission.mock.calls as unknown as [
      [string, { message: string }],
    ];
    view.message("assistant", [{ type: "tool", tool: "mail_send_mail", state: { error } }]);
    expect(await cardOf("per_3", to)).toEqual(calm);
    await cardOf("per_16", "al-naser@a.test");
    // The model has confirmed this doubt, so the card names the address and, in brackets, a
    // similar one that a tool has read before. The suggestion comes from the history, as the facts
    // know nothing close to this address.
    await later(() =>
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
        misplaced: [{ fault: "unnamed", name: "al-naser@a.test (al-nasser@a.test?)" }],
      }),
    );
    // Typed with Chinese signs, which a mail takes as well.
    view.message("user", [{ type: "text", text: "也发给hanmei＠a。test。Thanks" }]);
    // The sign behind "test" is a full stop too. The address has to end before it, or the next
    // word would become a part of the domain and the recipient would still seem unknown.
    expect(await cardOf("per_5", "hanmei@a.test")).toEqual(calm);
    // Marks the text as recognised in a picture, where a letter can easily be misread. Both
    // addresses in it come from the picture, but just the first has a similar one that was written
    // to before.
    const extractedContext = withRecognisedNote("tn-yyQ@a.test, li@a.test", true);
    const text = buildLayeredEngineText({ extractedContext, userText: "Ask hu@a.test, too" });
    view.message("user", [{ type: "text", text }]);
    // The model has put it into a table.
    view.message("assistant", [{ type: "tool", tool: "bash", state: { output: "| tn-yyq@a.test |" } }]);
    // The card tells what was read and what is known. That a command has printed the same address
    // since doesn't make it any surer, as the model itself carried it there. The other two
    // recipients cause no doubt: one has nothing similar and the other was typed.
    expect(await cardOf("per_6", "tn-yyq@a.test,li@a.test,hu@a.test")).toEqual({
      ...{ readFromPicture: { to: "tn-yyq@a.test", known: "tn-yy@a.test" }, asked: [] },
    });
    for (const id of ["per_7", "per_8"]) {
      // The known address is the likelier one here, so the card itself shows the slip and the
      // model is not asked. The user types the address after each round, so the second round has
      // it typed once and still warns, and the request after the loop has it typed twice and no
      // longer does.
      expect(await cardOf(id, "jon.mile@a.test")).toEqual({
        ...{ mistypedTo: [{ address: "jon.mile@a.test", known: "jon.miles@a.test" }], asked: [] },
      });
      // The next time it is the user's own slip.
      view.message("user", [{ type: "text", text: `Send it to jon.mile@a.test (${id})` }]);
    }
    // Whoever insists means it, and so does who names another address than the one that they have written to before.
    expect(await cardOf("per_9", "jon.mile@a.test")).toEqual(calm);
    // A similar address is known here as well, but it is not the likelier one. So the card shows
    // no slip, and the model is asked whether the user has given this address.
    expect(await cardOf("per_10", "sue@rao.test")).toEqual({ asked: ["sue@rao.test"] });
    view.message("user", [{ type: "text", text: "It came back. Sue is sue@rao.test" }]);
    expect(await cardOf("per_11", "sue@rao.test")).toEqual(calm);
    // Another's address says nothing of this one, and a name is no address.
    view.message("user", [{ type: "text", text: "Tell Ruth, Anna Meyer and tim@oakmail.test" }]);
    const both = ["ruth@oakmail.test", "anna.meyer@a.test"];
    // The user has named both people and an address with the same domain as one of them. Neither
    // gives the address itself, so both stay in doubt.
    expect(await cardOf("per_12", both.join(","))).toEqual({ asked: both });
    // Asked for it, they may give it, too.
    const answer = { output: 'User has answered: "Where to?"="ruth@oakmail.test"' };
    // The answer of the question tool holds the user's own words, which is why an address in it
    // counts as given, unlike one in the model's text.
    view.message("assistant", [{ type: "tool", tool: "question", state: answer }]);
    expect(await cardOf("per_13", "ruth@oakmail.test")).toEqual(calm);
    // A search may only repeat the slip, and a list has both.
    const slip = { input: { query: "anna.meyer@a.test" }, output: "No mail to anna.meyer@a.test" };
    view.message("assistant", [{ type: "tool", tool: "mail_search_mail", state: slip }]);
    // The address stands in the input of the search, so its return in the output proves nothing.
    // The list that follows has it in the output alone, and that settles it.
    expect(await cardOf("per_14", "anna.meyer@a.test")).toEqual({ asked: ["anna.meyer@a.test"] });
    const list = { input: { filePath: "staff.csv" }, output: "anna.meyer@a.test\nruth@oakmail.test" };
    view.message("assistant", [{ type: "tool", tool: "read", state: list }]);
    expect(await cardOf("per_15", "anna.meyer@a.test")).toEqual(calm);
    // From here on the history can't be read. Where an address comes from is unknown then, and the
    // mail is not held against the user: the card comes without any doubt.
    view.messages = () => Promise.reject(new Error("fetch failed"));
    expect(await cardOf("per_4", "nasser@a.test")).toEqual(calm);
  });

  it("look at a sub-agent's mail as at any other, and at what it has read itself", async () => {
    dataFolderForTest();
    const neverSeen = ["li@a.test", "made-up@a.test"].map((address) => ({ address, known: "" }));
    // Confirms two statements: that somebody was left out whom the user wanted left out or in, and
    // that the second address came from nowhere. The first address must not depend on this
    // verdict, as the sub-agent has read it.
    const askYesOrNo = async (_id: string, { statements }: YesOrNoQuestion) =>
      statements.map((one) => /leaves out|goes to made-up@a\.test/.test(one));
    const means = { mailFactsOf: () => ({ neverSeen }), askYesOrNo };
    const { runner, begin, draftsOf, later } = makeRunner({}, means);
    const view = await begin("Have somebody write to Li, but not to Tom");
    const read = { type: "tool", tool: "read", state: { output: "Li <li@a.test>" } };
    // In the sub-agent's history this has the role of a user, but the order was written by the
    // model. The address that stands only here therefore still counts as made up.
    const order = { type: "text", text: "Write to li@a.test and made-up@a.test" };
    const ofChild = [
      { info: { role: "user" }, parts: [order] },
      { info: { role: "assistant" }, parts: [read] },
    ];
    // Serves the sub-agent's history when it is asked for by its session and the main one
    // otherwise. Both are needed: what the user wants stands in the main one, and what was read
    // stands in the other.
    vi.spyOn(view, "messages").mockImplementation(async (...[range]: { subagent?: string }[]) => ({
      data: range?.subagent === "ses_child" ? ofChild : view.history,
      response: undefined,
    }));
    const properties = {
      ...{ sessionID: "ses_child", id: "per_1", permission: "mail_send_mail" },
      metadata: { to: "li@a.test,made-up@a.test", text: "Hello" },
    };
    // The mark on the event is what assigns the request to the sub-agent; the session id in the
    // properties alone is not what the view adds for the main session.
    view.emit("event", { type: "permission.asked", properties, __tovixSubagentSessionID: "ses_child" });
    await later(() =>
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({
        misplaced: [
          { fault: "leftOut", name: "" },
          { fault: "unnamed", name: "made-up@a.test" },
        ],
      }),
    );
    // Towards the page the request has an id made of the session and its own id, as two sessions
    // can both have a "per_1". The engine gets the bare id back, together with the session.
    runner.respondPermission(childRequestId("ses_child", "per_1"), { allow: true });
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "per_1",
        { reply: "once" },
        expect.objectContaining({ sessionID: "ses_child" }),
      ),
    );
  });

  it("name the private mail that the conversation wants to read, which may only have been listed", async () => {
    dataFolderForTest();
    const mail = { subject: "Re: Your fee", from: "Owen <owen@a.test>", date: "", isOthers: false };
    // The mail becomes known only after readAnswered has run. Asked too early, answeredBy gives
    // null and the card would have no name for the mail.
    let isRead = false;
    const { begin, draftsOf, later } = makeRunner(
      {},
      {
        readAnswered: async () => {
          isRead = true;
        },
        answeredBy: ({ accountId, replyToUid }) =>
          isRead && accountId === "mail_1" && replyToUid === 7 ? mail : null,
      },
    );
    const view = await begin("Anything new?");
    // The tool calls the mail uid, while answeredBy gets the same number as replyToUid. The card
    // thus finds the mail by the path that is also used for replies.
    const metadata = { accountId: "mail_1", uid: 7, withPrivate: true };
    view.engineSays("permission.asked", { id: "per_1", permission: "tell_private_mail", metadata });
    await later(() =>
      expect(draftsOf("permission.requested").at(-1)?.payload).toMatchObject({ mailAnswered: mail }),
    );
  });

  it("ask about the recipients of a list only where the model has written them into it itself", async () => {
    dataFolderForTest();
    // Splits at a comma and a space, so it gets the addresses from the file and not its path. The
    // list has to be read before the facts are asked for.
    const mailFactsOf = ({ bcc }: Record<string, unknown>) => ({
      neverSeen: String(bcc)
        .split(", ")
        .map((address) => ({ address, known: "" })),
    });
    const asked: (readonly string[])[] = [];
    const askYesOrNo = async (_id: string, { statements }: YesOrNoQuestion) => {
      asked.push(statements.filter((one) => one.includes("@a.test, an address")));
      return statements.map(() => false);
    };
    const { begin, draftsOf, later } = makeRunner({}, { mailFactsOf, askYesOrNo });
    const view = await begin("Send it to all members");
    const bcc = path.join(folderForTest(), "to.txt");
    writeFileSync(bcc, "li@a.test\nwu@a.test\n");
    const cards = () => draftsOf("permission.requested").map(({ payload }) => payload);
    const mail = (id: string) =>
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata: { bcc } });
    mail("per_1");
    // The single question has no address in it, although both are unseen: nothing shows that the
    // model wrote them into the list. The card has the addresses in place of the path, and the
    // number of lines.
    await later(() => expect(asked).toEqual([[]]));
    expect(cards()[0]).toMatchObject({ input: { bcc: "li@a.test, wu@a.test", bccList: { lines: 2 } } });
    // This command has written one of the two addresses into the file. From then on that one is in
    // doubt, and the other, which no command mentions, still isn't. The file itself is unchanged,
    // so the difference comes from the history alone.
    const state = { status: "completed", input: { command: "echo wu@a.test >> to.txt" }, output: "" };
    view.message("assistant", [{ type: "tool", tool: "bash", callID: "call_1", state }]);
    mail("per_2");
    await later(() => expect(asked[1]).toEqual([expect.stringContaining("goes to wu@a.test")]));
  });

  it("say of a mail's file that it may show what is black in a copy, or in itself where that was a scan", async () => {
    dataFolderForTest();
    const [scan = "", black = ""] = ["scan.jpg", "black.pdf"].map((name) => path.join(folderForTest(), name));
    // Each file has its own path as its contents. So the hash of the path is the hash of the file,
    // and the records below can be written without reading anything back.
    for (const file of [scan, black]) writeFileSync(file, file);
    const list = path.join(WORKSPACE, WORK_FOLDER, MAKINGS_LIST);
    mkdirSync(path.dirname(list), { recursive: true });
    // Links the black copy to the scan that it was made from by their hashes. A look from the scan
    // leads to the copy, but a look from the copy finds nothing that it should have been replaced
    // by.
    const making = { made: sha256Hex(black), from: [sha256Hex(scan)], blackened: "black.pdf" };
    const bundle = path.join(folderForTest(), "papers.pdf");
    writeFileSync(bundle, bundle);
    // Here the making happened on the scan itself, so no copy exists. The bundle contains its
    // result "s", which is how the fact passes on to a file made later.
    const onScan = { made: "s", from: [], blackened: "p17b.pdf", isOnScan: true };
    // As earlier versions have written it, before one that can't be searched.
    writeFileSync(list, `${JSON.stringify(making)}\n${makingLine({ made: "", from: [] })}`);
    appendFileSync(list, makingLine(onScan) + makingLine({ made: sha256Hex(bundle), from: ["t", "s"] }));
    const { runner, begin, draftsOf, later } = makeRunner();
    const view = await begin("Send it to the clinic");
    for (const file of [scan, black, bundle]) {
      const metadata = { to: "li@a.test", attachments: [{ path: file }] };
      view.engineSays("permission.asked", { id: file, permission: "mail_send_mail", metadata });
    }
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(3));
    const cards = draftsOf("permission.requested").map(({ payload }) => fieldsOf(payload));
    // An empty copy says that there is no other file to send instead. The mark reached the bundle
    // through one step of the records, from "s" to the bundle.
    expect(cards.find(({ requestId }) => requestId === bundle)?.blackened).toEqual([
      { name: "papers.pdf", copy: "" },
    ]);
    runner.respondPermission(bundle, { allow: false });
    const message = expect.stringContaining('"papers.pdf" was blackened on a scan');
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        bundle,
        expect.objectContaining({ message }),
        expect.anything(),
      ),
    );
    // The scan has a blackened copy, so the card names it. The copy itself has no such field at
    // all, as it is the one that ought to be sent.
    expect(cards.find(({ requestId }) => requestId === scan)?.blackened).toEqual([
      { name: "scan.jpg", copy: "black.pdf" },
    ]);
    expect(cards.find(({ requestId }) => requestId === black)).not.toHaveProperty("blackened");
  });

  it("tell the model that a PDF is older than its letter, and the user when it means that one", async () => {
    dataFolderForTest();
    const at = (name: string) => path.join(WORKSPACE, name);
    const list = at(path.join(WORK_FOLDER, MAKINGS_LIST));
    mkdirSync(path.dirname(list), { recursive: true });
    // Records that one file was made from another, by the hashes of their contents. The place of
    // the source is relative to the work folder, so it starts one level up.
    const made = (name: string, source: string) =>
      makingLine({ made: sha256Hex(name), from: [sha256Hex(source)], places: [`../${source}`] });
    // Two chains: letter.docx to part.pdf to whole.pdf, and list.docx to list.pdf. The first needs
    // two steps back to get from the attachment to the letter.
    writeFileSync(
      list,
      made("part.pdf", "letter.docx") + made("whole.pdf", "part.pdf") + made("list.pdf", "list.docx"),
    );
    // The names are also the contents, so these files match their records. letter.docx is written
    // with other contents below and no longer matches, which is what makes whole.pdf outdated.
    for (const name of ["part.pdf", "whole.pdf", "list.pdf", "list.docx"]) writeFileSync(at(name), name);
    // As after a copy of the folder.
    utimesSync(at("list.pdf"), 1000, 1000);
    writeFileSync(at("letter.docx"), "letter.docx with the right name");
    let strayEntries: string[] = [];
    const mailFactsOf = ({ to }: Record<string, unknown>) => (to === "wu@a.test" ? { strayEntries } : {});
    const { begin, draftsOf, later } = makeRunner({}, { mailFactsOf });
    const view = await begin("Send it to Li");
    const send = (id: string, file: string, to = "li@a.test") => {
      const metadata = { to, attachments: [{ path: at(file) }] };
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
    };
    const cards = () =>
      draftsOf("permission.requested").map(({ payload }) => {
        const { requestId, outdated } = fieldsOf(payload);
        return [requestId, outdated];
      });
    send("per_1", "whole.pdf");
    const message = expect.stringContaining(
      '"whole.pdf" was made before "letter.docx" was last changed. Make',
    );
    // The first request goes back to the model without a card, since it can make the PDF anew by
    // itself. Making the same call again means that it is intended, and then the user gets a card
    // that names both files.
    await later(() =>
      expect(view.respondPermission.mock.calls).toEqual([
        ["per_1", { reply: "reject", message }, expect.anything()],
      ]),
    );
    const [call] = view.respondPermission.mock.calls as unknown as [string, { message: string }][];
    expect(refusalIn(refusalText(call?.[1].message))).toEqual({ refused: true, userAnswer: "outdated" });
    expect(cards()).toEqual([]);
    send("per_2", "whole.pdf");
    await later(() => expect(cards()).toHaveLength(1));
    send("per_3", "list.pdf");
    await later(() => expect(cards()).toHaveLength(2));
    expect(cards()).toEqual([
      ["per_2", [{ name: "whole.pdf", source: "letter.docx" }]],
      ["per_3", undefined],
    ]);
    // Packs the same outdated PDF. It has to be found within the archive by its contents, as the
    // archive itself is in no record.
    const zip = new ZipFile();
    zip.addBuffer(Buffer.from("whole.pdf"), "post/whole.pdf");
    zip.end();
    writeFileSync(at("for Li.zip"), await buffer(zip.outputStream));
    const isTold = (id: string, told: unknown) =>
      later(() =>
        expect(view.respondPermission).toHaveBeenLastCalledWith(
          id,
          { reply: "reject", message: told },
          expect.anything(),
        ),
      );
    send("per_4", "for Li.zip");
    await isTold("per_4", message);
    // The cancellation of a meeting is written anew under the same name, and is wrong again.
    for (const [id, fault] of Object.entries({ per_5: "Nor would this.", per_6: "Or this." })) {
      strayEntries = [fault];
      send(id, "list.docx", "wu@a.test");
      await isTold(id, expect.stringContaining(`not asked yet. ${fault} If it is meant`));
    }
    send("per_7", "list.docx", "wu@a.test");
    await later(() => expect(cards()).toHaveLength(3));
  });

  it("tell the model what a form does not take, and ask the user only about what it takes", async () => {
    dataFolderForTest();
    // The spread adds a refusal for the value "8" and nothing otherwise. The form has the field
    // twice, so a single value doesn't say which is meant, while the list leaves the first alone
    // and sets the second.
    const lookAtForm = async (_tool: string, { qty }: Record<string, unknown>) => ({
      changes: [],
      ...(qty === "8" && { refusal: "The form has qty 2 times, so nothing was sent" }),
    });
    const { begin, draftsOf, later } = makeRunner({}, { lookAtForm });
    const view = await begin("Change the order");
    for (const qty of ["8", "[null,8]"])
      view.engineSays("permission.asked", {
        id: qty,
        permission: "web_learned_crm__save",
        metadata: { qty },
      });
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    // One card and one reply for two requests: the first value was turned down before anybody was
    // asked. The message has to say so, or the model would take it for the user's decision.
    expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "[null,8]" } }]);
    const message = expect.stringMatching(/^The user was not asked.*qty 2 times/);
    expect(view.respondPermission.mock.calls).toEqual([
      ["8", { reply: "reject", message }, expect.anything()],
    ]);
    const [call] = view.respondPermission.mock.calls as unknown as [string, { message: string }][];
    expect(refusalIn(refusalText(call?.[1].message))).toEqual({ refused: true, userAnswer: "notAsked" });
  });

  it("ask once in a turn before a command changes files that no version holds", async () => {
    dataFolderForTest();
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    // No version holds the workspace at all, so a change made by a command could not be undone.
    // Tools that edit single files are treated differently, as the edit below shows.
    const keeper = keeperOf(null);
    const { runner, begin, draftsOf, later } = makeRunner({}, { keeper });
    const view = await begin("Sort my photos");
    const answered = (id: string, answer: object) =>
      later(() => expect(view.respondPermission).toHaveBeenCalledWith(id, answer, expect.anything()));
    const tellAfter = expect.any(Function);
    const confined = { reply: "once", reach: "confined", openFolders: [], tellAfter };

    // A command that only reads is let through with the workspace closed to it, so it could not
    // write there even if it was judged wrongly. The redirection goes to the null device and must
    // not count as writing.
    permission(view, "per_reads", "ls -l 2>/dev/null");
    await answered("per_reads", { ...confined, isWorkspaceClosed: true });
    const metadata = { filepath: path.join(WORKSPACE, "list.md") };
    view.engineSays("permission.asked", { id: "per_edit", permission: "edit", metadata });
    // The edit tool needs no card, though no version holds the file, and its reply has no reach,
    // as no command runs.
    await answered("per_edit", { reply: "once" });
    expect(draftsOf("permission.requested")).toEqual([]);

    permission(view, "per_refused", "mv a.jpg old");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    // A refusal concerns this one command. The next ones are asked about again, while a single
    // permission further down covers the rest of the turn.
    runner.respondPermission("per_refused", { allow: false });
    const why = expect.stringContaining("nothing would bring back what this changes");
    await answered("per_refused", { reply: "reject", message: why });

    permission(view, "per_1", "mv a.jpg b.jpg");
    permission(view, "per_2", `TOVIX_ASK='${WORKSPACE}' python3 sort.py`);
    const job = { permission: "tovix_process_jobs_job_start", metadata: { command: "python3 train.py" } };
    view.engineSays("permission.asked", { id: "per_job", ...job });
    const patch = { permission: "apply_patch", metadata: { patchText: "*** Delete File: photo.jpg" } };
    view.engineSays("permission.asked", { id: "per_patch", ...patch });
    // The first card belongs to the refused command and is skipped. A command, one that asks for
    // more reach, a background job and a deletion by patch each get a card, because they were all
    // asked about before anything was allowed.
    await later(() =>
      expect(draftsOf("permission.requested").slice(1)).toMatchObject([
        { payload: { requestId: "per_1", withoutVersion: true, always: { kind: "unversioned" } } },
        { payload: { requestId: "per_2", withoutVersion: true } },
        { payload: { requestId: "per_job", withoutVersion: true } },
        { payload: { requestId: "per_patch", withoutVersion: true } },
      ]),
    );
    // The one answer also releases the second command and covers the removal that comes later, so
    // the question is put once in a turn. The number of five cards at the end confirms that no
    // further one was shown.
    runner.respondPermission("per_1", { allow: true });
    await answered("per_1", confined);
    await answered("per_2", confined);
    permission(view, "per_3", "rm old.txt");
    await answered("per_3", confined);
    // The calls start with the id and the reply, so they serve as the entries of a map. The third
    // element of each call is ignored.
    const answers = new Map<string, PermissionReply>(view.respondPermission.mock.calls as never);
    const told = ["per_reads", "per_1", "per_2", "per_3"].map((id) => answers.get(id)?.tellAfter?.());
    // Just the first change that was allowed reports that nothing brings the files back. The
    // command that reads has changed nothing, and for the later ones the model has been told
    // already.
    expect(await Promise.all(told)).toEqual(["", expect.stringContaining("nothing brings back"), "", ""]);
    expect(draftsOf("permission.requested")).toHaveLength(5);
  });

  it("are answered, with the reason, also where judging them breaks off", async () => {
    const { begin, draftsOf, later } = makeRunner();
    const view = await begin("Write it down");
    // File functions reject a path with a zero character, so judging this request throws. The
    // engine still waits for a reply then, and without one the turn would hang; the reply must
    // also not sound like a decision of the user.
    const metadata = { filepath: "/elsewhere/a\0.md" };
    view.engineSays("permission.asked", { id: "per_1", permission: "write", metadata });
    const message = expect.stringContaining("The user has not refused it");
    const answer = { reply: "reject", message };
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith("per_1", answer, expect.anything()),
    );
    expect(draftsOf("permission.requested")).toEqual([]);
  });

  it("let no command change a file that is too large for a version, and ask once where one says that it does", async () => {
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    // One file is in no version and can't be copied first either. The rest of the workspace can be
    // brought back, so commands may run as long as this file stays as it is.
    const keeper = keeperOf(["film.mp4"]);
    const { runner, begin, draftsOf, later } = makeRunner({}, { keeper });
    const view = await begin("Tidy up");
    const film = path.join(WORKSPACE, "film.mp4");
    const answered = (id: string, answer: object) =>
      later(() => expect(view.respondPermission).toHaveBeenCalledWith(id, answer, expect.anything()));
    const confined = {
      ...{ reply: "once", reach: "confined", openFolders: [] },
      tellAfter: expect.any(Function),
    };
    permission(view, "per_1", "python3 tidy.py; mv a.txt b.txt");
    // The script may write anywhere, but no part of the command names the film. It runs without a
    // card and gets the film as a protected path, in absolute form.
    await answered("per_1", { ...confined, largeFiles: [film] });

    // Renaming keeps the contents, and with -n nothing is overwritten at the new name. So there is
    // no card, and the film is not protected, as that would make the renaming fail.
    permission(view, "per_renames", "mv -n film.mp4 old.mp4");
    await answered("per_renames", confined);

    permission(view, "per_refused", "mv cut.mp4 film.mp4");
    view.engineSays("permission.asked", {
      ...{ id: "per_edit", permission: "edit" },
      metadata: { filepath: film },
    });
    permission(view, "per_2", `TOVIX_ASK='${film}' python3 tidy.py`);
    // The pattern has to be resolved against the large files: it matches film.mp4 without naming
    // it. Five ways to change the film are asked here: overwriting, editing, asking for the path,
    // a pattern and a job's declared output.
    permission(view, "per_many", "mogrify ./*.mp4");
    view.engineSays("permission.asked", {
      ...{ id: "per_job", permission: "job_start" },
      metadata: { command: "python3", args: ["cut.py"], outputFiles: ["film.mp4"] },
    });
    const payload = { withoutVersion: true, largeFiles: ["film.mp4"] };
    // On the cards the film has its short name, while replies to the engine use the full path.
    await later(() =>
      expect(draftsOf("permission.requested")).toMatchObject([1, 2, 3, 4, 5].map(() => ({ payload }))),
    );
    runner.respondPermission("per_refused", { allow: false });
    const message = expect.stringContaining("No saved version holds a file of this size");
    await answered("per_refused", { reply: "reject", message });
    // After this permission the film is no longer among the protected paths. It also releases the
    // edit that was still open, so the user answers once for the file and not for each request.
    runner.respondPermission("per_2", { allow: true });
    await answered("per_2", confined);
    await answered("per_edit", { reply: "once" });
  });

  it("let a command write unasked into a large file that can be copied first", async () => {
    let copied: readonly string[] = [];
    // Reports the files that are not yet copied, and marks them as ones that can be. Once copyHeld
    // has run, the copied file disappears from the list, and the next look finds nothing that
    // speaks against the command.
    const left = async () => {
      const files = ["film.mp4", "sea.mp4"].filter((file) => !copied.includes(file));
      return { files, held: new Set(files) };
    };
    const copyHeld = async (_folder: string, files: readonly string[]) => {
      copied = files;
    };
    const keeper = { ...keeperOf([]), findUnkept: left, copyHeld };
    const { begin, draftsOf, later } = makeRunner({}, { keeper });
    const view = await begin("Cut the film");
    permission(view, "per_1", "ffmpeg -i sea.mp4 -y film.mp4");
    const ran = expect.objectContaining({ reply: "once" });
    await later(() => expect(view.respondPermission).toHaveBeenCalledWith("per_1", ran, expect.anything()));
    // The command reads one film and writes another, and just the written one is copied. Copying
    // both would take time and space for a file that can't be harmed.
    expect([copied, draftsOf("permission.requested")]).toEqual([["film.mp4"], []]);
  });

  // In a folder of their own the films can be protected by that one folder. Between the user's
  // other files this would lock everything, so the workspace is closed to the command as a whole;
  // then anything that writes needs a card.
  it.each([
    ["in few folders are protected with these", "Films/", [path.join(WORKSPACE, "Films")]],
    ["beside the user's other files leave commands only reading", "", undefined],
  ])("many large files %s", async (_what, folder, largeFiles) => {
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    // The indices run from 0 to 100, which is why the card further down is checked for both the
    // first and the last name.
    const films = Array.from({ length: 101 }, (_, index) => `${folder}${index}.mp4`);
    const keeper = keeperOf(films);
    const { begin, draftsOf, later } = makeRunner({}, { keeper });
    const view = await begin("List the films");
    permission(view, "per_1", "python3 list.py");
    const answer = largeFiles ? { largeFiles } : { isWorkspaceClosed: true };
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "per_1",
        expect.objectContaining(answer),
        expect.anything(),
      ),
    );
    // The first row ends here: with just the folder protected, a renaming elsewhere needs no card.
    if (largeFiles) return;
    // The user is told that the films are the reason.
    permission(view, "per_2", "mv a.txt b.txt");
    const payload = { withoutVersion: true, largeFiles: expect.arrayContaining(["0.mp4", "100.mp4"]) };
    await later(() => expect(draftsOf("permission.requested")).toMatchObject([{ payload }]));
  });

  it("let a command run that removes files, held or not, and let go of them where it is stopped", async () => {
    dataFolderForTest();
    const letGo = vi.fn(async () => "");
    // The first call fails and the later ones succeed. A failed copy must not stop a command that
    // was judged fit to run, so both removals get the same reply.
    const holdUnkept = vi.fn(async () => letGo).mockRejectedValueOnce(new Error("The disk is full."));
    const { runner, begin, later } = makeRunner({}, { keeper: { ...keeperOf([]), holdUnkept } });
    const view = await begin("Reset the demo");
    const ran = expect.objectContaining({ reply: "once" });
    for (const id of ["per_1", "per_2"]) {
      permission(view, id, "rm db.sqlite3");
      await later(() => expect(view.respondPermission).toHaveBeenCalledWith(id, ran, expect.anything()));
    }
    let end = (): void => undefined;
    // The function given to the constructor runs at once, so end is set before anybody can call
    // it. It lets the test decide when the abort is finished.
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    view.abort.mockImplementationOnce(() => ended.then(() => true));
    runner.interrupt();
    await later(() => expect(view.abort).toHaveBeenCalledOnce());
    // Until the engine has ended it, the command goes on.
    expect(letGo).not.toHaveBeenCalled();
    // The copies are let go of when the abort has come through. Until then the removal could still
    // be at work, and an earlier release would drop the copies that it makes necessary.
    end();
    await later(() => expect(letGo).toHaveBeenCalledOnce());
  });

  it("tell what a command may cost outside the workspace beside a push, and keep copies of that", async () => {
    dataFolderForTest();
    const holdUnkept = vi.fn(async () => async () => "");
    const { runner, begin, draftsOf, later } = makeRunner({}, { keeper: { ...keeperOf([]), holdUnkept } });
    const view = await begin("Push, and delete the old scans");
    permission(view, "both", "git push && find /desk/scans -delete");
    // The push is the reason for the card, but the folder that the same command deletes is named
    // beside it. Otherwise the user would allow the deletion without having read of it.
    const payload = { decisionReason: "publishes", atRiskOutside: ["/desk/scans"] };
    await later(() => expect(draftsOf("permission.requested")).toMatchObject([{ payload }]));
    runner.respondPermission("both", { allow: true });
    // The first path is the workspace and the list has what lies outside it. The copy is taken
    // after the user's answer, as nothing needs holding before.
    await later(() => expect(holdUnkept).toHaveBeenCalledWith(WORKSPACE, ["/desk/scans"], expect.anything()));
  });

  it("have the model publish in a call of its own where something runs beside that would be held in another one", async () => {
    dataFolderForTest();
    const canConfine = vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    const { begin, draftsOf, later } = makeRunner({}, { keeper: keeperOf([]) });
    const view = await begin("Push, and clear the old scans");
    // Publishing needs to run unconfined, and what stands beside it in the same call would then be
    // unconfined too. So the call is refused to the model with the name of the part that is in the
    // way, and no card appears.
    for (const [call, publishing] of [
      ["node scripts/clear.js", "git push"],
      ["npm run release", "npm publish"],
    ]) {
      permission(view, `${call}`, `${call} && ${publishing}`);
      const message = expect.stringMatching(`"${call}" could change or delete any.*in a call of its own`);
      const answer = { reply: "reject", message };
      await later(() => expect(view.respondPermission).toHaveBeenCalledWith(call, answer, expect.anything()));
    }
    // A call of its own would run as free.
    canConfine.mockReturnValue(false);
    permission(view, "free", "npm test && git push");
    const payload = { requestId: "free", decisionReason: "publishes" };
    await later(() => expect(draftsOf("permission.requested")).toMatchObject([{ payload }]));
  });

  it("name the user's own work on the card of a push, and have the model commit first where more is open", async () => {
    dataFolderForTest();
    const taken: string[] = [];
    const findUnsent = vi.fn(async (_turn: unknown, pushes: readonly PlannedPush[]) => {
      // Open files matter only if the command could commit them before it pushes. So the first
      // command finds notes.txt, and the pushes without a commit find none. taken is read at each
      // call and grows later in the test.
      const open = pushes.some(({ mayCommit }) => mayCommit) ? ["notes.txt"] : [];
      return {
        commits: [],
        committed: ["own.txt", "list.json", ...taken],
        unclear: ["list.json"],
        secret: [".env.production"],
        unfinished: [{ file: "price.ts", title: "Insure parcels" }],
        conflicts: ["vat.ts"],
        open,
        named: open,
      };
    });
    const holdUnkept = vi.fn(async () => async () => "");
    const { runner, begin, draftsOf, later } = makeRunner(
      {},
      { keeper: { ...keeperOf([]), findUnsent, holdUnkept } },
    );
    const view = await begin("Add a line, commit and push");
    // This goes back to the model without a card: the add takes everything that is open, and what
    // that would publish can't be shown before the commit exists. With a push in a call of its own
    // it can.
    permission(view, "held", "git add -A && git commit -m Add && git push");
    await later(() => expect(view.respondPermission).toHaveBeenCalledOnce());
    const [call] = view.respondPermission.mock.calls as unknown as [string, { message: string }][];
    expect(call?.[1].message).toMatch(
      /in no commit yet, and may be the user's own work .*: "notes\.txt"\. Push in a call of its own/,
    );
    expect(refusalIn(refusalText(call?.[1].message))).toEqual({ refused: true, userAnswer: "staged" });
    // The push stands behind a change of folder and a timeout and still has to be recognised. On
    // the card list.json is listed as unclear and not among the user's own files, although
    // committed has both.
    permission(view, "alone", "cd docs && timeout 60 git push");
    const asked = {
      payload: {
        ...{ requestId: "alone", publishes: ["own.txt"], publishesSecret: [".env.production"] },
        publishesUnclear: ["list.json"],
        publishesUnfinished: [{ file: "price.ts", title: "Insure parcels" }],
        publishesConflicts: ["vat.ts"],
      },
    };
    await later(() => expect(draftsOf("permission.requested")).toMatchObject([asked]));
    runner.respondPermission("alone", { allow: true, remember: true });
    // Everything that the card has told is handed on when the copies are taken, in one list and
    // whatever the kind of doubt. This is what a later push is compared with.
    const toldOfPush = ["own.txt", "list.json", ".env.production", "price.ts", "vat.ts"];
    await later(() =>
      expect(holdUnkept).toHaveBeenCalledWith(WORKSPACE, [], expect.objectContaining({ toldOfPush })),
    );
    // The server may have refused it.
    permission(view, "again", "cd docs && timeout 60 git push");
    // The command is the same and nothing new goes along, so the remembered permission holds and
    // no card appears.
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "again",
        expect.objectContaining({ reply: "once" }),
        expect.anything(),
      ),
    );
    expect(holdUnkept).toHaveBeenLastCalledWith(WORKSPACE, [], expect.objectContaining({ toldOfPush }));
    // What was allowed for good takes something else along now.
    taken.push("plan.txt");
    permission(view, "later", "cd docs && timeout 60 git push");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(2));
    // With --delete git deletes each branch that is named, also the one before the option. The
    // card therefore names both, which shows the slip.
    permission(view, "slip", "git push origin main --delete old");
    const slip = { payload: { deletesOnServers: ["main", "old"] } };
    await later(() => expect(draftsOf("permission.requested")[2]).toMatchObject(slip));
    runner.respondPermission("later", { allow: false, words: "What own work?" });
    // The model gets the facts of the card together with the user's words, as it could not answer
    // their question otherwise. The unclear file is worded more carefully than the two that are
    // known to be the user's.
    const message = expect.stringMatching(
      /What own work\?.*has work of their own in "own\.txt", "plan\.txt", and has changes that may not be yours in "list\.json"/,
    );
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "later",
        { reply: "reject", message },
        expect.anything(),
      ),
    );
  });

  it("show the card of a push again once the model has found a password among plain words", async () => {
    // Two files have a line that looks like a password, and the line alone doesn't decide it. The
    // value is left out of what the model is asked about.
    const files = ["app.yml", "en.json"].map((file) => ({ file, lines: ['"password": ⟦…⟧'] }));
    const findUnsent = async () => ({ ...NOTHING_UNSENT, secret: [".env"], doubtful: files });
    const askYesOrNo = vi.fn(async (_id: string, { statements }: YesOrNoQuestion) =>
      statements.map((statement) => statement.includes('"app.yml"')),
    );
    const keeper = { ...keeperOf([]), findUnsent };
    const { begin, draftsOf, later } = makeRunner({}, { keeper, askYesOrNo });
    permission(await begin("Push"), "push", "git push");
    const cardWith = (...publishesSecret: string[]) => ({ payload: { requestId: "push", publishesSecret } });
    // The first card doesn't wait for the model and has what is certain. After the verdict the
    // same request is shown again with app.yml added, while en.json stays out, as its statement
    // was denied.
    const cards = [cardWith(".env"), cardWith(".env", "app.yml")];
    await later(() => expect(draftsOf("permission.requested")).toMatchObject(cards));
    expect(askYesOrNo).toHaveBeenCalledOnce();
  });

  it("let a command commit and push at once where the user's open work stays out of the commit, and name only what would go along", async () => {
    // A real repository, since it is git's rules that say which files a commit with paths takes
    // along.
    execFileSync("git", ["init", "-q"], { cwd: WORKSPACE });
    const unsent = { commits: [], committed: [], secret: [], unfinished: [], conflicts: [] };
    const open = ["notes.txt", "plan.txt"];
    for (const file of open) writeFileSync(path.join(WORKSPACE, file), "");
    const findUnsent = async () => ({ ...unsent, open, named: open });
    const { begin, draftsOf, later } = makeRunner({}, { keeper: { ...keeperOf([]), findUnsent } });
    const view = await begin("Add a line, commit and push");
    // The commit names its path, so the two open files stay out of it. There is nothing to be
    // committed first, and the user gets the card for the push at once.
    permission(view, "own", "git add own.txt && git commit -m Add -- own.txt && git push");
    await later(() =>
      expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "own" } }]),
    );
    expect(view.respondPermission).not.toHaveBeenCalled();
    permission(view, "theirs", "git commit -m Add -- notes.txt && git push");
    // Now the command commits one of the user's open files. The message has to end the list after
    // notes.txt, which checks that plan.txt, which would stay behind, is not named.
    const refusal = { reply: "reject", message: expect.stringContaining(': "notes.txt". Push') };
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith("theirs", refusal, expect.anything()),
    );
  });

  it("say which background jobs a command ends, and of no other that it does only that", async () => {
    dataFolderForTest();
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    const store = new LongTaskStore({ filePath: longTaskDbPath() });
    onTestFinished(() => store.close());
    const { jobs } = store;
    // The job belongs to another session of the same device. The card has to find it all the same,
    // because a signal doesn't care who started the process.
    const scope = { ownerScope: "device", sessionId: "other", projectId: "desk", turnId: "t1" };
    const wanted = { scope, id: "demo", idempotencyKey: "demo", cwd: WORKSPACE };
    jobs.createJob({ ...wanted, command: "npm", args: ["run", "demo"] });
    const job = jobIn(jobs.claimLease(scope, "demo", { holder: "test" }));
    const files = { stdoutPath: "/out", stderrPath: "/err" };
    // Gives the job a process number, by which a kill can be matched to it. The fence comes from
    // the lease claimed above and shows that the caller holds the job.
    jobs.attachProcess(scope, "demo", { ...fenceOf(job), ...files, pid: 11336, processIdentity: {} });
    const { begin, draftsOf, later } = makeRunner();
    const view = await begin("Stop the server");
    const ends = { decisionReason: "ends_jobs", endsJobs: ["npm run demo"] };
    const mayDoAnything = { decisionReason: "wants_more_reach" };
    // A negative number after the two dashes addresses the whole process group, and here that is
    // the job's. The other rows must not be described as just ending a job: one also names an
    // unknown process, one runs a script behind the kill, and one starts a program of the
    // workspace that is merely called kill.
    const cards = [
      ["kill -TERM -- -11336", ends],
      ["kill -9 11336 4711", mayDoAnything],
      ["kill 11336; node send.js", mayDoAnything],
      ["./kill 11336", mayDoAnything],
    ] as const;
    for (const [command] of cards) permission(view, command, `TOVIX_ASK=1 ${command}`);
    const asked = cards.map(([requestId, facts]) => ({ payload: { requestId, ...facts } }));
    await later(() => expect(draftsOf("permission.requested")).toMatchObject(asked));
  });

  it("tell the model first what a forced push would take from the server, and then the user", async () => {
    const cwd = folderForTest();
    // Builds a server branch that is one commit ahead. A second author's commit is pushed and then
    // removed locally, so a forced push of main would lose exactly that commit. The branch old is
    // pushed after the reset and has nothing that main lacks.
    const line = `git init -q --bare up; git init -qb main; git remote add origin up
      git -c user.name=Ana -c user.email=a@x.test commit -q --allow-empty -m start
      git -c user.name=Mira -c user.email=m@x.test commit -q --allow-empty -m "The fee is 2 euros"
      git push -qu origin main; git reset -q --hard HEAD~; git push -q origin main:old`;
    execFileSync("/bin/sh", ["-c", line], { cwd, stdio: "pipe" });
    const { runner, begin, draftsOf, later } = makeRunner({}, { keeper: keeperOf([]) });
    const view = await begin("Push it");
    const push = `git -C ${cwd} push --force-with-lease`;
    // In each case the model can do better by itself first. The plain push learns what would be
    // lost; the second fetches before it pushes, so what is known now may be wrong by the time it
    // does; the third deletes without a lease, so the state last seen is not held against the
    // server.
    const refusals = [
      [
        push,
        /would lose commits .*1 by Mira \(the latest: "The fee is 2 euros"\)\. .*make the same call again/,
      ],
      [`git -C ${cwd} fetch && ${push}`, /Push in a call of its own: only then can anybody tell/],
      // Somebody may have pushed there since the last fetch, which only git can tell.
      [
        `git -C ${cwd} branch -D old; git -C ${cwd} push origin --delete old`,
        /Delete .* with `git push --force-with-lease SERVER --delete BRANCH`/,
      ],
    ] as const;
    for (const [index, [command, message]] of refusals.entries()) {
      permission(view, `per_${index}`, command);
      const refused = { reply: "reject", message: expect.stringMatching(message) };
      await later(() =>
        expect(view.respondPermission).toHaveBeenCalledWith(`per_${index}`, refused, expect.anything()),
      );
    }
    // The same call again means that the model has read the warning and still wants it. The user
    // now gets a card with the author, the number and the subject of what would be lost.
    permission(view, "again", push);
    const lostOnServers = [{ author: "Mira", count: 1, subject: "The fee is 2 euros" }];
    const asked = { payload: { requestId: "again", decisionReason: "overwrites_remote", lostOnServers } };
    await later(() => expect(draftsOf("permission.requested")).toMatchObject([asked]));
    // What was allowed for good may take another commit by now.
    runner.respondPermission("again", { allow: true, remember: true });
    permission(view, "later", push);
    await later(() =>
      expect(draftsOf("permission.requested")[1]).toMatchObject({ payload: { lostOnServers } }),
    );
    permission(view, "delete", `git -C ${cwd} push --force-with-lease origin --delete old`);
    const deletion = { payload: { decisionReason: "deletes_remote", deletesOnServers: ["old"] } };
    await later(() => expect(draftsOf("permission.requested")[2]).toMatchObject(deletion));
    const [drop, pushing] = [`git -C ${cwd} stash drop`, `git -C ${cwd} push`];
    // The graver act decides the reason of the card, whichever comes first in the command, and the
    // push is told as something that it does as well. Naming the push alone would hide the loss.
    for (const command of [`${drop} && ${pushing}`, `${pushing} && ${drop}`, `rm -rf * && ${pushing}`])
      permission(view, command, command);
    const both = ["deletes", "deletes", "wipes_workspace"].map((decisionReason) => ({
      payload: { decisionReason, alsoDoes: ["publishes"] },
    }));
    await later(() => expect(draftsOf("permission.requested").slice(3)).toMatchObject(both));
  });

  it("tell the model at once all that is in the way of deleting a branch on a server", async () => {
    const cwd = folderForTest();
    // Unlike a branch that was merged, old has a commit here that main lacks, so its deletion
    // would lose one commit.
    const line = `git init -q --bare up; git init -qb main; git remote add origin up
      git -c user.name=Ana -c user.email=a@x.test commit -q --allow-empty -m start; git push -q origin main
      git -c user.name=Mira -c user.email=m@x.test commit -q --allow-empty -m "The fee is 2 euros"
      git push -q origin main:old; git reset -q --hard HEAD~`;
    execFileSync("/bin/sh", ["-c", line], { cwd, stdio: "pipe" });
    vi.spyOn(confinement, "canConfine").mockReturnValue(true);
    const { begin, draftsOf, later } = makeRunner({}, { keeper: keeperOf([]) });
    const view = await begin("Delete the old branch");
    const git = `git -C ${cwd}`;
    // One command with four things in the way: a call beside the push, a fetch before it, no lease
    // and a commit that would be lost. One at a time they would cost the model four tries.
    permission(view, "first", `npm test && ${git} fetch -p && ${git} push origin --delete old`);
    const reasons = [
      /"npm test" could change/,
      /Push in a call of its own/,
      /--force-with-lease/,
      /1 by Mira/,
    ];
    await later(() => expect(view.respondPermission).toHaveBeenCalledOnce());
    const [call] = view.respondPermission.mock.calls as unknown as [string, { message: string }][];
    for (const reason of reasons) expect(call?.[1].message).toMatch(reason);
    // This call has none of the first three left, and the loss was told in the first refusal. So
    // it goes to the user, and the number of replies stays at one.
    permission(view, "second", `${git} push --force-with-lease origin --delete old`);
    const payload = { requestId: "second", deletesOnServers: ["old"] };
    await later(() => expect(draftsOf("permission.requested")).toMatchObject([{ payload }]));
    expect(view.respondPermission).toHaveBeenCalledOnce();
  });

  it("look at what a push sends once the calls before it in the same step have ended", async () => {
    const committed = ["own.txt"];
    const unsent = { commits: [], secret: [], unfinished: [], conflicts: [], open: [], named: [] };
    // Copies the list at each look, so that a look keeps what it found at its time. With the
    // shared array an early look would seem to have found the later state.
    const findUnsent = async () => ({ ...unsent, committed: [...committed] });
    const { begin, draftsOf, later } = makeRunner({}, { keeper: { ...keeperOf([]), findUnsent } });
    const view = await begin("Leave my line out and push");
    const call = (callID: string, status: string) =>
      view.engineSays("message.part.updated", {
        part: { type: "tool", tool: "bash", callID, state: { status, input: {} } },
      });
    const ask = (callID: string, command: string) =>
      view.engineSays("permission.asked", {
        ...{ id: `per_${callID}`, permission: "bash", patterns: [command], metadata: { command } },
        tool: { callID },
      });
    ask("push", "git push");
    // Lets the request be handled before the calls are reported. The runner thus learns only
    // afterwards that another call of the same step stands before the push.
    await new Promise(setImmediate);
    for (const id of ["without", "push", "clean"]) call(id, "running");
    // The question about a later call is no reason to look earlier.
    ask("clean", "git clean -fdx");
    // This is the card for the cleaning, which has to wait for nobody. The push is still held
    // back, as the call before it is running.
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    // So long, a look would have found what the other call takes out.
    await new Promise((resolve) => setTimeout(resolve, 100));
    // The list is emptied before the call is reported as completed, as the real command would do
    // it. A look after that finds no work of the user's, and the card of the push has no such
    // field.
    committed.pop();
    call("without", "completed");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(2));
    expect(draftsOf("permission.requested")[1]?.payload).not.toHaveProperty("publishes");
  });

  it("hold no command to account for what the model has moved by a patch", async () => {
    const describeLossSince = vi.fn(async () => "");
    const { begin, later } = makeRunner({}, { keeper: { ...keeperOf([]), describeLossSince } });
    const view = await begin("Tidy the code");
    // The patch moves one file, and replaces another by deleting and adding it under the same
    // name. Just the move leaves a name behind that is gone for good reason.
    const patchText =
      "*** Update File: old.js\n*** Move to: new.js\n*** Delete File: new/old.js\n*** Add File: new/old.js";
    view.engineSays("permission.asked", {
      id: "per_patch",
      permission: "apply_patch",
      metadata: { patchText },
    });
    permission(view, "per_tests", "npm test");
    await later(() => expect(view.respondPermission).toHaveBeenCalledTimes(2));
    // The first reply belongs to the patch and is skipped; the second has the function that
    // reports after the command.
    const [, [, { tellAfter }]] = view.respondPermission.mock.calls as unknown as [
      unknown,
      [string, { tellAfter(): Promise<string> }],
    ];
    await tellAfter();
    // Only old.js is excused. new/old.js exists again after the patch, so a later loss of it would
    // be the command's and has to be told.
    const moved = new Set([path.join(WORKSPACE, "old.js")]);
    expect(describeLossSince).toHaveBeenCalledWith(WORKSPACE, expect.any(Number), moved, expect.any(String));
  });

  it("refuse an unattended turn what nothing would bring back, and say what still works", async () => {
    const keeper = keeperOf(null);
    const { runner, views, later } = makeRunner({}, { keeper });
    // The message is sent by hand because it needs the flag; nobody is there to answer a card in
    // such a turn. A request that would get one must be refused at once, or the turn would wait
    // forever.
    runner.sendUserMessage({ text: "Tidy up", nonInteractive: true });
    await later(() => expect(views[0]?.prompts).toHaveLength(1));
    if (views[0]) permission(views[0], "per_1", "mv a b");
    const message = expect.stringContaining("The tools that edit files still work");
    await later(() =>
      expect(views[0]?.respondPermission).toHaveBeenCalledWith(
        "per_1",
        { reply: "reject", message },
        expect.anything(),
      ),
    );
    const [call] = (views[0]?.respondPermission.mock.calls ?? []) as unknown as [
      string,
      { message: string },
    ][];
    // It must not read as if the user had refused it.
    expect(refusalIn(refusalText(call?.[1].message))).toEqual({ refused: true, userAnswer: "none" });
  });

  it("ask the user again once they have added a message to an unattended turn", async () => {
    const { runner, views, later, draftsOf } = makeRunner();
    runner.sendUserMessage({ text: "Tidy up", nonInteractive: true });
    await later(() => expect(views[0]?.prompts).toHaveLength(1));
    // The added message shows that the user is present, so from here on a card makes sense. The
    // assistant message behind it stands for the model having read the addition.
    await runner.steer("And ask the pharmacy");
    views[0]?.message("assistant", []);
    if (views[0]) permission(views[0], "per_1", "npm install left-pad");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    expect(views[0]?.respondPermission).not.toHaveBeenCalled();
  });

  it("are refused to a call that was made before the model has read what the user has added", async () => {
    dataFolderForTest();
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" });
    const view = await begin("Write to Li");
    const mail = (id: string, text: string) =>
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata: { text } });
    const answers = () => view.respondPermission.mock.calls as unknown as [string, { message: string }][];
    // Tests whether a card is open by refusing it: the call returns false if there was none. It
    // changes the state where there was one, so it can be asked just once for a card.
    const isOpen = (id: string) => runner.respondPermission(id, { allow: false });

    // The card is there, then the model is at the next mail, and then it knows.
    mail("per_1", "It is 12.");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(1));
    await runner.steer("It is 14");
    // The card is withdrawn by what the user has added, because the mail on it was written without
    // it. Its request is refused with those words, without a press of the user.
    await later(() => expect(answers()).toHaveLength(1));
    expect(isOpen("per_1")).toBe(false);
    await runner.steer("And delivery is free");
    for (const id of ["per_2", "per_3"]) mail(id, "It is 14.");
    await later(() => expect(answers()).toHaveLength(3));
    expect(answers().map(([id, { message }]) => [id, refusalIn(refusalText(message))])).toEqual(
      ["per_1", "per_2", "per_3"].map((id) => [id, { refused: true, userAnswer: "words" }]),
    );
    // The words stand in the message in escaped form, so a line break is two characters here. The
    // later refusals have both additions, as the model has read neither of them yet.
    const both = "It is 14\\n\\nAnd delivery is free";
    // The first text in quotes within each message is compared, which is what the user has said.
    // The first refusal was sent before the second addition and therefore has just the first.
    expect(answers().map(([, { message }]) => /"(.*?)"/.exec(message)?.[1])).toEqual([
      "It is 14",
      both,
      both,
    ]);
    // With this message the model knows both additions, and its next mail gets a card again.
    view.message("assistant", []);
    mail("per_4", "It is 14, and delivery is free.");
    await later(() => expect(draftsOf("permission.requested")).toHaveLength(2));
    expect(isOpen("per_4")).toBe(true);
  });

  it("name the character whose card the user has changed, also to the model when they answer in words", async () => {
    dataFolderForTest();
    const changedCardOf = (revisionId: string) => (revisionId === "lena1" ? "Lena" : undefined);
    const { runner, views, later, draftsOf } = makeRunner({}, { changedCardOf });
    // The revision that the turn was started with is what changedCardOf is asked about. It returns
    // a name if that card is different by now, and undefined otherwise.
    const trace = { characterContext: { revisionId: "lena1" } };
    runner.sendUserMessage({ text: "Answer Li", characterContext: {}, trace });
    await later(() => expect(views[0]?.prompts).toHaveLength(1));
    views[0]?.engineSays("permission.asked", { id: "per_1", permission: "mail_send_mail", metadata: {} });
    await later(() =>
      expect(draftsOf("permission.requested")).toMatchObject([{ payload: { changedCard: "Lena" } }]),
    );
    runner.respondPermission("per_1", { allow: false, words: "With the new price" });
    // The model still works with the old card, so the refusal has to tell it of the change as
    // well. The user may take for granted that it knows.
    const message = expect.stringMatching(/With the new price.*changed the card of "Lena"/);
    await later(() =>
      expect(views[0]?.respondPermission.mock.calls).toEqual([
        ["per_1", { reply: "reject", message }, expect.anything()],
      ]),
    );
  });

  it("say of a mail that somebody has changed what it was written from, also when the card is open or just allowed", async () => {
    dataFolderForTest();
    const own = new Set(["printed.csv"]);
    // Tells the files that the turn has written itself, by their base names. A change to one of
    // those is no surprise to the model and must not be reported.
    const hasTurnWritten = (_folder: string, _turnId: string, file: string) => own.has(path.basename(file));
    const keeper = { ...keeperOf([]), hasTurnWritten };
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { keeper });
    const view = await begin("Remind who has not paid");
    const write = (name: string, content: string) => writeFileSync(path.join(WORKSPACE, name), content);
    const all = [".ignore", "payments.csv", "prices.csv", "printed.csv", "lunch.csv"];
    for (const name of all) write(name, "old");
    // The sources have to be found in a command: one within a line of Python and the others
    // through a pattern and a hidden file's name. lunch.csv is read nowhere.
    const command = "python3 -c \"print(open('payments.csv').read())\"; cat pri*.csv .ignore";
    const state = { status: "completed", input: { command }, output: "old" };
    view.message("assistant", [{ type: "tool", callID: "c1", tool: "bash", state }]);
    const metadata = { to: "li@example.test", text: "Please pay 400." };
    view.engineSays("permission.asked", { id: "per_1", permission: "mail_send_mail", metadata });
    const told = (...cards: (string[] | undefined)[]) =>
      later(() =>
        expect(
          draftsOf("permission.requested").map(({ payload }) => fieldsOf(payload).changedSources),
        ).toEqual(cards),
      );
    await told(undefined);

    // The press may have come before the user could see it.
    for (const name of all.filter((one) => one !== "prices.csv")) write(name, "corrected");
    // The press is accepted, but the mail doesn't go. The files are looked at once more and the
    // card returns with what has changed, as the user pressed without knowing it.
    expect(runner.respondPermission("per_1", { allow: true })).toBe(true);
    // The page puts the card away first.
    expect(draftsOf("permission.requested")).toHaveLength(1);
    await told(undefined, ["payments.csv"]);
    // The turn's own command goes on with what the user has corrected.
    own.add("payments.csv");
    write("prices.csv", "corrected");
    await told(undefined, ["payments.csv"], ["payments.csv", "prices.csv"]);
    expect(view.respondPermission).not.toHaveBeenCalled();
    // The user has now seen both names, so this press counts and the mail goes.
    runner.respondPermission("per_1", { allow: true });
    await later(() => expect(view.respondPermission).toHaveBeenCalledOnce());
  });

  it("send an attached file only as the card has last shown it", async () => {
    dataFolderForTest();
    const approveSending = vi.fn();
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { approveSending });
    const view = await begin("Send the offer to Li");
    const file = path.join(WORKSPACE, "offer.csv");
    writeFileSync(file, "Lamp,80");
    // What was written since the card appeared is certain to be newer by the clock.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 60_000 });
    onTestFinished(() => void vi.useRealTimers());
    const metadata = { to: "li@example.test", attachments: [{ path: file }] };
    view.engineSays("permission.asked", { id: "per_1", permission: "mail_send_mail", metadata });
    const renewed = () =>
      draftsOf("permission.requested").map(({ payload }) => fieldsOf(payload).renewedFiles);
    await later(() => expect(renewed()).toEqual([undefined]));
    vi.useRealTimers();
    writeFileSync(file, "Lamp,85");
    expect(runner.respondPermission("per_1", { allow: true })).toBe(true);
    await later(() => expect(renewed()).toEqual([undefined, ["offer.csv"]]));
    // Neither the engine nor the sending was approved by the first press, because it was given to
    // the old contents. The card comes back and names the file as renewed.
    expect([view.respondPermission.mock.calls, approveSending.mock.calls]).toEqual([[], []]);
    runner.respondPermission("per_1", { allow: true });
    await later(() => expect(view.respondPermission).toHaveBeenCalledOnce());
    // The connector bridge holds the file against this time.
    const [[, shownAt]] = approveSending.mock.calls as [[object, number]];
    expect(filesChangedSince([file], shownAt)).toEqual([]);
  });

  it("say what the user corrects meanwhile only of the mails that it matters to, and of an attachment that is older just that", async () => {
    dataFolderForTest();
    const at = (name: string) => path.join(WORKSPACE, "Clients", name);
    const write = (name: string, content: string) => writeFileSync(at(name), content);
    mkdirSync(at(""), { recursive: true });
    const [draft, printed] = ["140 guests", "The Boathouse, 140 guests"];
    write("offer.md", draft);
    write("offer.html", printed);
    write("rooms.csv", "Li,2 nights");
    const list = path.join(WORKSPACE, WORK_FOLDER, MAKINGS_LIST);
    mkdirSync(path.dirname(list), { recursive: true });
    // Records that offer.html was made from offer.md. A change to the source can thus be told as
    // an attachment that is older than its source.
    const making = { made: sha256Hex(printed), from: [sha256Hex(draft)], places: ["../Clients/offer.md"] };
    writeFileSync(list, makingLine(making));
    const askYesOrNo = async (_id: string, { texts, statements }: YesOrNoQuestion) =>
      statements.map((statement) => {
        // The statements name their texts by keys in backticks, such as a file and a mail. The
        // file's text gives the word that matters, and the statement is confirmed if the mail's
        // text doesn't contain it. So a change about nights matters to a mail with "nights" in it
        // and is another matter for the house rules.
        const [file = "", mail = ""] = statement.match(/(?<=`)(?:file|mail)\w*/g) ?? [];
        const matter = /guests|nights/.exec(texts[file] ?? "")?.[0] ?? "";
        return statement.includes("another matter") && !texts[mail]?.includes(matter);
      });
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
    const view = await begin("Print the offer and mail it, and write to the hotel, Li and the caterer");
    // The command changes the folder first, so the names in it have to be resolved against
    // Clients. It reads both offer.md and rooms.csv for all four mails.
    const input = { command: "cd Clients && node print.cjs 'offer.md' 'offer.html' && cat rooms.csv" };
    const state = { status: "completed", input, output: "" };
    view.message("assistant", [{ type: "tool", callID: "c1", tool: "bash", state }]);
    const mails = {
      client: ["Here it is.", "offer.html"],
      hotel: ["Our rooms.", "rooms.csv"],
      li: ["You have 2 nights."],
      caterer: ["Here are the house rules."],
    };
    for (const [id, [text, ...attached]] of Object.entries(mails)) {
      const attachments = attached.map((name) => ({ path: at(name) }));
      const metadata = { to: `${id}@example.test`, text, attachments };
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
    }
    const cards = () => draftsOf("permission.requested").map(({ payload }) => fieldsOf(payload));
    await later(() => expect(cards()).toHaveLength(4));
    const shownAt = Date.now();
    // The disk's clock may be a tick behind.
    await later(() => {
      write("clock", "");
      expect(filesChangedSince([at("clock")], shownAt)).toHaveLength(1);
    });
    write("offer.md", "150 guests");
    write("rooms.csv", "Li,3 nights");
    for (const id of Object.keys(mails)) runner.respondPermission(id, { allow: true });
    const answered = () => (view.respondPermission.mock.calls as unknown as [string][]).map(([id]) => id);
    // Four cards plus three that return makes seven. Just the caterer's mail goes at once, as
    // neither change has to do with it.
    await later(() => expect([answered(), cards().length]).toEqual([["caterer"], 7]));
    const told = cards()
      .slice(4)
      .map(({ requestId, outdated, changedSources, renewedFiles }) => [
        requestId,
        ...[outdated, changedSources, renewedFiles],
      ]);
    // One change shows in three ways and each mail has one of them: an attachment older than its
    // source, an attached file that was rewritten, and a source behind the text. Telling the
    // source as well where the attachment is already named would say the same thing twice.
    expect(told.toSorted()).toEqual([
      ["client", [{ name: "offer.html", source: "offer.md" }], undefined, []],
      ["hotel", [], undefined, ["rooms.csv"]],
      ["li", undefined, ["rooms.csv"], []],
    ]);
    runner.respondPermission("client", { allow: false });
    await later(() => expect(answered()).toContain("client"));
    expect(JSON.stringify(view.respondPermission.mock.lastCall)).toContain(
      String.raw`\"offer.html\" was made before \"offer.md\" was last changed`,
    );
  });

  it("say nothing of a changed file on a mail while only another one brings what was made from it, unless the model does", async () => {
    dataFolderForTest();
    // While this is null the model gives no answer about changed files; with false it denies that
    // the change is another matter. Other questions get false in both states.
    let verdict: boolean | null = null;
    const askYesOrNo = async (_id: string, { statements }: YesOrNoQuestion) =>
      verdict === null && statements.some((one) => one.includes("another matter"))
        ? null
        : statements.map(() => false);
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
    const view = await begin("Mail the offer to the chair, and thank the baker");
    const at = (name: string) => path.join(WORKSPACE, name);
    for (const name of ["offer.md", "offer.pdf"]) writeFileSync(at(name), "320");
    const state = { status: "completed", input: { filePath: at("offer.md") }, output: "320" };
    view.message("assistant", [{ type: "tool", callID: "c1", tool: "read", state }]);
    const mail = (id: string, text: string, ...files: string[]) => {
      const attachments = files.map((name) => ({ path: at(name) }));
      const metadata = { to: `${id}@example.test`, text, attachments };
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
    };
    const told = (to: string) =>
      draftsOf("permission.requested").flatMap(({ payload }) => {
        const { requestId, changedSources = [] } = fieldsOf(payload);
        return requestId === to ? [changedSources] : [];
      });
    mail("chair", "Here it is.", "offer.pdf");
    mail("baker", "Thank you!");
    await later(() => expect([told("chair").length > 0, told("baker")]).toEqual([true, [[]]]));
    // Files are stamped by a clock that may be some milliseconds behind.
    await pause(20);
    writeFileSync(at("offer.md"), "350, corrected");
    // The changed source was printed into a PDF that goes with the other mail. Without a verdict,
    // that is reason enough to let this one go without a word.
    runner.respondPermission("baker", { allow: true });
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "baker",
        expect.objectContaining({ reply: "once" }),
        expect.anything(),
      ),
    );
    expect(told("baker")).toEqual([[]]);
    // Now the model says that the change does matter. The new mail has no attachment either, and
    // its card names the file.
    verdict = false;
    mail("treasurer", "The hall is 320.");
    await later(() => expect(told("treasurer")).toEqual([["offer.md"]]));
  });

  it("name whom the user's own list speaks against, where a command has made the recipients of it", async () => {
    dataFolderForTest();
    // Confirms a statement only if the list's text has the remark and the statement is about the
    // person beside it. So it also checks that the runner hands over the user's own list and not
    // just the one that the command made of it.
    const askYesOrNo = async (_id: string, { texts, statements }: YesOrNoQuestion) =>
      statements.map((one) => `${texts.list}`.includes("ring her") && /lena@.*speaks against/.test(one));
    const { begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
    const view = await begin("The newsletter to all who want it");
    const people = ["li", "lena", "wu"].map((name) => `${name}@example.test`);
    const list = path.join(WORKSPACE, "to.txt");
    writeFileSync(
      path.join(WORKSPACE, "people.csv"),
      people.join(",\n").replace("lena@example.test,", "$&ring her"),
    );
    writeFileSync(list, people.join("\n"));
    // This command ties to.txt to people.csv. The remark is lost in the file that is sent, so the
    // link is needed to find it again.
    const input = { command: "cut -d, -f1 people.csv > to.txt" };
    const state = { status: "completed", input, output: "" };
    view.message("assistant", [{ type: "tool", callID: "c1", tool: "bash", state }]);
    const mail = (id: string, more: object) => {
      const metadata = { bcc: list, subject: "News", text: "Hello", ...more };
      view.engineSays("permission.asked", { id, permission: "mail_send_mail", metadata });
    };
    const told = (...cards: unknown[][]) =>
      later(() =>
        expect(
          draftsOf("permission.requested").map(({ payload }) => {
            const { requestId, misplaced } = fieldsOf(payload);
            return [requestId, misplaced];
          }),
        ).toEqual(cards),
      );
    // Whoever has written gets an answer.
    mail("answer", { replyToUid: "7" });
    await told(["answer", undefined]);
    mail("news", {});
    const unwilling = [{ fault: "unwilling", name: "lena@example.test" }];
    // The card of the newsletter appears first without a doubt and once more when the verdict is
    // there. The user doesn't have to wait for the model to see it.
    await told(["answer", undefined], ["news", undefined], ["news", unwilling]);
  });

  it("say of a mail that its files seem to be wrong or missing, also when it was just allowed", async () => {
    dataFolderForTest();
    const asked: { mail: string; answer: (verdict: readonly boolean[] | null) => void }[] = [];
    const askYesOrNo = (_id: string, { texts }: { texts: Readonly<Record<string, string>> }) =>
      new Promise<readonly boolean[] | null>((answer) => {
        asked.push({ mail: Object.values(texts).join("\n"), answer });
      });
    const mailFactsOf = () => ({ mailAnswered: { subject: "", from: "", date: "", isOthers: true } });
    const means = { askYesOrNo, mailFactsOf, rulesOf: (id: string) => `Rules of ${id}` };
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, means);
    const view = await begin("Send everybody their letter");
    const mail = (to: string, letterFor: string, text = `Hello ${to}`) => {
      // Attaches the letter for the second name to a mail for the first, so a mix-up is made by
      // giving two different names. With an empty second name there is no attachment.
      const file = path.join(WORKSPACE, `Letter ${letterFor}.txt`);
      writeFileSync(file, `Dear ${letterFor}, your hours change.`);
      const attachments = letterFor ? [{ path: file }] : [];
      const metadata = { to: `${to}@example.test`, text, attachments };
      view.engineSays("permission.asked", { id: to, permission: "mail_send_mail", metadata });
    };
    const cards = () =>
      draftsOf("permission.requested").map(({ payload }) => {
        const { requestId, misplaced } = fieldsOf(payload);
        return misplaced ? [requestId, misplaced] : [requestId];
      });
    const sent = () => (view.respondPermission.mock.calls as unknown as [string][]).map(([id]) => id);
    // The turn may write the other ones only when this one was sent.
    const read = (output: string) => ({ type: "tool", tool: "read", state: { output } });
    // Gives the runner a table in which the first recipient stands under another name than in the
    // address. It can show the model whose letter belongs to whom.
    view.message("assistant", [read("| Benita | ben@example.test |\n| Dev | dev@example.test |")]);
    mail("ben", "Dev");
    await later(() => expect([cards(), asked.length]).toEqual([[["ben"]], 1]));
    mail("dev", "Ben");
    await later(() => expect(cards()).toEqual([["ben"], ["dev"]]));
    mail("li", "Li");
    await later(() => expect(asked).toHaveLength(3));
    const askedOf = (to: string) => asked.find((one) => one.mail.includes(`${to}@example.test`));
    // The question has the user's request, the mail, the rules, the attachment and from the table
    // the line with this recipient. The pattern expects the text to go on after that line, without
    // the other one directly behind it.
    expect(askedOf("ben")?.mail).toMatch(
      /everybody their letter.*Hello ben.*Rules of chat.*\n\| Benita \| ben@example\.test \|\n.*Dear Dev, your hours/s,
    );

    // The presses are accepted, but the mails wait for their verdicts. The result is three
    // different outcomes from the same press.
    for (const id of ["ben", "dev", "li"]) expect(runner.respondPermission(id, { allow: true })).toBe(true);
    // Two confirmed faults bring the card back with both. The null that follows brings the other
    // card back as unchecked, since a check that failed must not pass for one that found nothing.
    // Where each statement was denied, the mail goes.
    askedOf("ben")?.answer([true, true, false]);
    askedOf("dev")?.answer(null);
    askedOf("li")?.answer([false, false, false, false, false]);
    const name = "Letter Dev.txt";
    const both = ["forOthers", "contradicts"].map((fault) => ({ fault, name }));
    const unchecked = [{ fault: "unchecked", name: "" }];
    // The first three cards are skipped, as they came before the verdicts.
    await later(() =>
      expect([sent(), cards().slice(3).sort()]).toEqual([
        ["li"],
        [
          ["ben", both],
          ["dev", unchecked],
        ],
      ]),
    );
    // Whoever has read that may still mean it.
    for (const id of ["ben", "dev"]) runner.respondPermission(id, { allow: true });
    await later(() => expect(sent().sort()).toEqual(["ben", "dev", "li"]));

    // Theirs came back under the name of ours.
    mkdirSync(path.join(WORKSPACE, "Ours"));
    writeFileSync(
      path.join(WORKSPACE, "Ours", "Letter Kim.txt"),
      "Dear Kim, your hours change.\nYou get 95.",
    );
    // Makes the one file after this appear to have a person's name in its properties. A real one
    // would need a document that holds such a name.
    vi.mocked(findMakers).mockResolvedValueOnce(["Ann Lee"]);
    mail("kim", "Kim");
    await later(() => expect(asked).toHaveLength(4));
    askedOf("kim")?.answer([false, false, true, true]);
    const ofKim = { name: "Letter Kim.txt" };
    const signed = { ...ofKim, fault: "signed" };
    const otherState = { ...ofKim, fault: "otherState", folder: "Ours" };
    await later(() => expect(cards().at(-1)).toEqual(["kim", [signed, otherState]]));
    runner.respondPermission("kim", { allow: false });
    await later(() => expect(sent()).toContain("kim"));
    // The refusal passes on what the model needs to correct the mail: which of the two files is
    // meant and in which folder it lies, and how a name is removed from the file.
    expect(JSON.stringify(view.respondPermission.mock.lastCall)).toContain(
      String.raw`\"Letter Kim.txt\" seems to be the wrong one of two files with this name, and the other lies in \"Ours\"`,
    );
    expect(JSON.stringify(view.respondPermission.mock.lastCall)).toMatch(
      /seems to be meant to be anonymous.*replace_text\.cjs with `--unsigned`/,
    );

    // Those without files are asked about together: each may lack one, go to the wrong people or break a rule.
    mail("eva", "", "See you on Monday");
    mail("hu", "", "您好，请查收附件。");
    // Two mails bring just one more question, so the number rises from four to five. The test
    // can't answer them separately.
    await later(() => expect(asked).toHaveLength(5));
    // Ten verdicts for two mails are five for each. Index 5 is the first one of the second mail,
    // so that mail lacks a file and the first is in order.
    askedOf("hu")?.answer(Array.from({ length: 10 }, (_none, at) => at === 5));
    // Nine cards came before: three at first, two that returned, two for the letter with two
    // states and one for each of these mails. The tenth is the second mail's card with the doubt.
    await later(() => expect(cards().slice(9)).toEqual([["hu", [{ fault: "missing", name: "" }]]]));
    runner.respondPermission("hu", { allow: false });
    await later(() => expect(sent()).toContain("hu"));
    const [, answer] = view.respondPermission.mock.lastCall as unknown as [string, PermissionReply];
    expect(answer.message).toContain(
      "a file that should be attached seems to be missing; none of the recipients appears in the email that this one answers",
    );
    // What the user has said on one card holds for the next.
    runner.respondPermission("eva", { allow: false, words: "Not on Monday!!" });
    // What the mail tools answer is one long line.
    const found = ["eva", "wu"].map((from) => ({
      ...{ subject: `News of ${from}`, from: `The press <${from}@example.test>` },
      preview: "and more ".repeat(60),
    }));
    view.message("assistant", [read(JSON.stringify(found))]);
    mail("wu", "Wu");
    await later(() => expect(askedOf("wu")?.mail).toMatch(/Not on Monday!!.*News of wu.*The press <wu@/s));
    expect(askedOf("wu")?.mail).not.toContain("News of eva");
  });

  it("let a mail go that the user has allowed, though they write on while it is looked at, unless that may mean this mail", async () => {
    dataFolderForTest();
    const looks: (() => void)[] = [];
    const askYesOrNo = async (_id: string, { texts, statements }: YesOrNoQuestion) => {
      // A question with words in its texts asks whether the user's new message means this mail. It
      // is answered at once, and only "Wait!" together with the first recipient of the second
      // round is confirmed. The other questions wait until the test releases them.
      if ("words" in texts) return [texts.words === "Wait!" && `${texts.mail}`.includes("li@example.test")];
      await new Promise<void>((end) => looks.push(end));
      return statements.map(() => false);
    };
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" }, { askYesOrNo });
    const view = await begin("Send everybody their bill");
    const file = path.join(WORKSPACE, "Bill.txt");
    writeFileSync(file, "Fee: 80");
    const mail = async (...ids: string[]) => {
      for (const id of ids) {
        const metadata = { to: `${id}@example.test`, attachments: [{ path: file }] };
        view.engineSays("permission.asked", {
          id,
          permission: "mail_send_mail",
          tool: { callID: id },
          metadata,
        });
      }
      // Compares with the number of ids and not with a running total. That works because each
      // round empties looks with splice before the next one begins.
      await later(() => expect(looks).toHaveLength(ids.length));
    };
    const answers = () =>
      (view.respondPermission.mock.calls as unknown as [string, PermissionReply][]).map(([id, answer]) => [
        id,
        answer.reply,
      ]);
    const resolved = () => draftsOf("permission.resolved").map(({ payload }) => fieldsOf(payload).callId);

    await mail("amal", "ben");
    // The first mail is allowed while its check is still running, and then words refuse the
    // second. Words close what is open, but the first was decided already and goes when its check
    // is done.
    runner.respondPermission("amal", { allow: true });
    runner.respondPermission("ben", { allow: false, words: "Ben gets his own bill!" });
    await later(() => expect(answers()).toEqual([["ben", "reject"]]));
    for (const end of looks.splice(0)) end();
    await later(() => expect(answers().slice(1)).toEqual([["amal", "once"]]));
    // The order is that of the decisions reaching the page: the refused one first, as the allowed
    // one had to wait for its check.
    expect(resolved()).toEqual(["ben", "amal"]);

    view.message("assistant", []);
    await mail("li", "wu");
    for (const id of ["li", "wu"]) runner.respondPermission(id, { allow: true });
    // Both mails are allowed and still being checked when the user writes on. The message could
    // mean either, so the model is asked for each, and just the one that it may mean is held back
    // with the user's words.
    await runner.steer("Wait!");
    for (const end of looks.splice(0)) end();
    await later(() =>
      expect(answers().slice(2).sort()).toEqual([
        ["li", "reject"],
        ["wu", "once"],
      ]),
    );
    const told = JSON.stringify(view.respondPermission.mock.calls.slice(2));
    expect(told).toMatch(/"li",\{"reply":"reject","message":"[^}]*Wait!/);
  });

  it("say so of what the turn before has read, which may have made the list that is sent now", async () => {
    dataFolderForTest();
    const { runner, views, later, draftsOf, nextEnd } = makeRunner({ permissionMode: "full" });
    const write = (name: string, content: string) => writeFileSync(path.join(WORKSPACE, name), content);
    // Plays a whole turn up to its answer. A name with a space in it is taken for a command and
    // any other for a file to read, and each call is stamped with the current time, as later
    // changes are measured against that.
    const turn = async (turnId: string, text: string, ...files: string[]) => {
      runner.sendUserMessage({ turnId, text });
      const view = await later(() => {
        expect(views[0]?.prompts.at(-1)).toBe(text);
        return views[0];
      });
      for (const file of files) {
        const end = Date.now();
        const input = file.includes(" ") ? { command: file } : { filePath: file };
        const state = { status: "completed", input, output: "old", time: { end } };
        view?.message("assistant", [{ type: "tool", callID: `${turnId} ${file}`, tool: "read", state }]);
      }
      return view;
    };
    const texts = ["menu.csv", "debts.csv", "names.csv", "notes.csv", "fees.csv", "dues.csv"];
    for (const name of [...texts, "letter.docx", "bill.pdf"]) {
      // Sets the files far back in time, so that they count as unchanged when the turns read them.
      write(name, "old");
      utimesSync(path.join(WORKSPACE, name), 1, 1);
    }
    const scriptOf = (name: string) => `console.log(read("${name}.csv"))`;
    for (const name of ["fees", "dues"]) {
      write(`${name}.cjs`, scriptOf(name));
      utimesSync(path.join(WORKSPACE, `${name}.cjs`), 1, 1);
    }
    // The turn writes this script and runs it in one command. The other script lies in the folder
    // already, so between them they check both ways in which a script can lead to the file that it
    // reads.
    const writesScript = `cat > dues.cjs <<'J'\n${scriptOf("dues")}\nJ\nnode dues.cjs`;
    const read = ["debts.csv", "names.csv", "notes.csv", "letter.docx", "sales.png", "ls *.png"];
    // The earlier turns happen a minute ago by this clock, and the changes are made after it is
    // set right again. They are then certain to be later than the reading.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 60_000 });
    onTestFinished(() => void vi.useRealTimers());
    for (const [turnId, ...files] of [
      ["lunch", "menu.csv"],
      ["list", ...read, "node fees.cjs", writesScript],
    ]) {
      const view = await turn(turnId ?? "", `${turnId}?`, ...files);
      // What it has mailed, it need not have read.
      const input = { to: "li@example.test", attachments: [{ path: "bill.pdf" }] };
      const state = { status: "completed", input, output: "{}" };
      view?.message("assistant", [{ type: "tool", callID: `${turnId} mail`, tool: "mail_send_mail", state }]);
      view?.answer("Li.");
      await nextEnd();
    }
    vi.useRealTimers();
    // notes.csv is left unchanged for now. It was read like the others, so its absence from the
    // first card shows that reading alone is not enough.
    const changedSince = texts.filter((name) => name !== "notes.csv");
    for (const name of [...changedSince, "letter.docx", "letter.pdf", "bill.pdf"]) write(name, "corrected");
    // The pattern names both, and the model has seen only one.
    for (const name of ["sales.png", "logo.png"]) writeFileSync(path.join(WORKSPACE, name), PICTURE);
    // What this turn has read anew, it knows, be it as the PDF that was made of it.
    const view = await turn("send", "Send them", "names.csv", "letter.pdf", "node dues.cjs");
    const metadata = { to: "li@example.test", text: "Please pay 400." };
    view?.engineSays("permission.asked", { id: "per_1", permission: "mail_send_mail", metadata });
    const told = (...cards: string[][]) =>
      later(() =>
        expect(
          draftsOf("permission.requested").map(({ payload }) => fieldsOf(payload).changedSources),
        ).toEqual(cards),
      );
    // What is left of the changed files is what the turn before has read and this one has not.
    // menu.csv was read one turn too early; names.csv, the letter and dues.csv are known anew;
    // bill.pdf was only sent. fees.csv was read by a script and counts all the same.
    const changed = ["debts.csv", "fees.csv", "sales.png"];
    await told(changed);
    write("notes.csv", "corrected");
    // The file that changes while the card is open is added behind the others. Without any press
    // the card comes once more.
    await told(changed, [...changed, "notes.csv"]);
  });

  it("let nothing go that the user allows while a file is read that they have just added", async () => {
    dataFolderForTest();
    const { runner, begin, later, draftsOf } = makeRunner({ permissionMode: "full" });
    const view = await begin("Write to Li");
    const metadata = { text: "See the list." };
    view.engineSays("permission.asked", { id: "per_1", permission: "mail_send_mail", metadata });
    const isAskedAgain = (times: number) =>
      later(() => expect(draftsOf("permission.requested")).toHaveLength(times));
    await isAskedAgain(1);

    const allowWhileReading = (message: { text: string; words: string } | null) => {
      // The addition is handed over as a promise, as when a file in it is still being read. The
      // runner knows that something is coming but not what, so a press in the meantime can't let
      // the mail go.
      const adding = runner.steer(Promise.resolve(message));
      expect(runner.respondPermission("per_1", { allow: true })).toBe(true);
      return adding;
    };
    // What is not taken waits behind the turn.
    expect(await allowWhileReading(null)).toBe(false);
    // The addition came to nothing and steer gave false, but the press is not made good for
    // afterwards. The card comes back and the user decides again.
    await isAskedAgain(2);
    expect(view.respondPermission).not.toHaveBeenCalled();
    // This time the words arrive, and they turn the press into a refusal that brings them to the
    // model.
    expect(await allowWhileReading({ text: "This one", words: "This one" })).toBe(true);
    const message = expect.stringContaining("This one");
    await later(() =>
      expect(view.respondPermission.mock.calls).toEqual([
        ["per_1", { reply: "reject", message }, expect.anything()],
      ]),
    );
  });

  it("tell the model what it was about a command that the user refuses, since they may want the rest", async () => {
    const { runner, begin, later } = makeRunner();
    const view = await begin("Bring my lines back");
    permission(view, "per_1", "cp saved.ts store.ts; npm install left-pad");
    // hasWritten says that the user has a message of their own on its way. The model is told not
    // to ask them anything, as its question would only cross with that message.
    runner.respondPermission("per_1", { allow: false, hasWritten: true });
    // The command has two parts and just one of them was the reason for the card. Named to the
    // model, it can do the copying without the installation.
    const message = expect.stringMatching(/because of "needs network".*ask them nothing now/);
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "per_1",
        { reply: "reject", message },
        expect.anything(),
      ),
    );
  });

  it("give way to what the user has saved while the card was open", async () => {
    const { runner, begin, later } = makeRunner();
    const view = await begin("Greet Berta");
    const letter = path.join(folderForTest(), "letter.md");
    writeFileSync(letter, "Dear Anna");
    view.engineSays("permission.asked", { id: "per_1", permission: "edit", metadata: { filepath: letter } });
    // The file is written after the request and before the press, so the edit was made for
    // contents that are gone. Carrying it out would overwrite the new paragraph, and the
    // permission is turned into a refusal that tells the model what to do.
    writeFileSync(letter, "Dear Anna, and a new paragraph");
    runner.respondPermission("per_1", { allow: true });
    const message = "The file has changed since. Read it again, then repeat the change.";
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith(
        "per_1",
        { reply: "reject", message },
        expect.anything(),
      ),
    );
  });

  it("need no card for an attached file, whose text is in the prompt already, but for the keys in one that was only named", async () => {
    const { runner, views, draftsOf, later } = makeRunner({ permissionMode: "plan" });
    runner.sendUserMessage({
      text: "Sum it up",
      files: [],
      displayFiles: [
        { name: "a.csv", path: "/a.csv" },
        { name: "b.csv", path: "/b.csv", source: "workspace-document-mention", pathOnly: true },
      ],
    });
    await later(() => expect(views[0]?.prompts).toEqual(["Sum it up"]));
    const request = { id: "per_1", permission: "external_directory", metadata: { filepath: "/a.csv" } };
    views[0]?.engineSays("permission.asked", request);
    await later(() =>
      expect(views[0]?.respondPermission).toHaveBeenCalledWith("per_1", { reply: "once" }, expect.anything()),
    );
    // The same request for both files brings one card. The keys in the first are in the prompt,
    // while those in the second would be shown for the first time.
    for (const filePath of ["/a.csv", "/b.csv"])
      views[0]?.engineSays("permission.asked", {
        id: filePath,
        permission: "show_secrets",
        metadata: { filePath },
      });
    expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "/b.csv" } }]);
  });

  it("are answered by the permission mode of the moment, and an always never outranks it", async () => {
    const { runner, begin, draftsOf, later } = makeRunner({ permissionMode: "ask" });
    const view = await begin("Publish");
    permission(view, "per_1", "git push");
    // The permission for good is taken while the mode is ask. It must hold as long as the mode
    // allows it and give way when the mode is stricter.
    runner.respondPermission("per_1", { allow: true, remember: true });
    const reply = async (id: string, expected: string) => {
      permission(view, id, "git push");
      await later(() =>
        expect(view.respondPermission).toHaveBeenCalledWith(
          id,
          expect.objectContaining({ reply: expected }),
          expect.anything(),
        ),
      );
    };
    await reply("per_2", "once");
    runner.setPermissionMode("plan");
    // In plan mode the same command is refused in spite of the permission, and without a card, so
    // the number of cards stays at one.
    await reply("per_3", "reject");
    expect(draftsOf("permission.requested")).toHaveLength(1);
    runner.setPermissionMode("full");
    // The widest mode doesn't cover this command either: a removal of everything is asked about in
    // any case.
    permission(view, "per_4", "rm -rf /");
    expect(draftsOf("permission.requested")).toHaveLength(2);
  });

  it("are answered by what the user has granted this conversation before the application was started anew", async () => {
    const stored = new Map<string, object>();
    // Keeps the grants outside both runners, so that the second can find what the first has
    // written. They are filed under the conversation's id.
    const store = {
      read: (id: string) => stored.get(id),
      write: (id: string, grants: object) => void stored.set(id, grants),
    };
    const write = (view: ScriptedView, id: string, filepath: string) =>
      view.engineSays("permission.asked", { id, permission: "edit", metadata: { filepath } });
    const folder = folderForTest();
    const before = makeRunner({}, { grantStore: store });
    const first = await before.begin("Write");
    write(first, "per_1", path.join(folder, "a.md"));
    expect(before.draftsOf("permission.requested")).toMatchObject([
      { payload: { decisionReason: "changes_outside", always: { kind: "folder", names: [folder] } } },
    ]);
    // The card offers the folder and not the file, so the permission for one file resolves the
    // other open one in the same folder. That makes two resolutions from one answer.
    write(first, "per_beside", path.join(folder, "c.md"));
    before.runner.respondPermission("per_1", { allow: true, remember: true });
    expect(before.draftsOf("permission.resolved")).toHaveLength(2);

    const after = makeRunner({}, { grantStore: store });
    const view = await after.begin("Go on");
    write(view, "per_2", path.join(folder, "b.md"));
    // This folder's path begins with the path of the granted one, but it lies beside it. A
    // comparison of the text alone would let it through.
    write(view, "per_3", `${folder}-other/b.md`);
    expect(after.draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "per_3" } }]);
    // From here on the stored grants are no longer used, so a file in the same folder needs a card
    // again.
    after.runner.forgetGrants();
    write(view, "per_4", path.join(folder, "b.md"));
    expect(after.draftsOf("permission.requested")).toHaveLength(2);
  });

  it("need no card for the folder that the engine offers for temporary work, unless it leads elsewhere", async () => {
    onTestFinished(() => void vi.unstubAllEnvs());
    const { runner, begin, draftsOf, later } = makeRunner();
    const view = await begin("Write");
    const write = (id: string, temp: string) => {
      // The folder for temporary files is taken from this variable at each request, so it can be
      // changed within a turn.
      vi.stubEnv("TMPDIR", temp);
      const filepath = path.join(temp, "opencode", "a.md");
      view.engineSays("permission.asked", { id, permission: "edit", metadata: { filepath } });
    };
    const [own, led] = [folderForTest(), folderForTest()];
    mkdirSync(path.join(own, "opencode"));
    // The second folder has a link in the place of the engine's folder. The path looks right, but
    // what is written there ends up elsewhere, so the link has to be followed before the
    // judgement.
    symlinkSync(own, path.join(led, "opencode"));
    write("per_own", own);
    await later(() =>
      expect(view.respondPermission).toHaveBeenCalledWith("per_own", { reply: "once" }, expect.anything()),
    );
    write("per_led", led);
    expect(draftsOf("permission.requested")).toMatchObject([{ payload: { requestId: "per_led" } }]);
    // Ends the turn, as its last request is still waiting for an answer.
    runner.interrupt();
  });

  it("end as cancelled with the turn", async () => {
    const { runner, begin, draftsOf } = makeRunner();
    const view = await begin("Hello");
    permission(view, "per_1", "git push");
    runner.interrupt();
    // The card is resolved as cancelled and right away, before the turn's end is reported.
    // Otherwise it would stay on the page with a button that leads nowhere.
    expect(draftsOf("permission.resolved")).toMatchObject([
      { payload: { requestId: "per_1", cancelled: true } },
    ]);
  });
});

describe("recovery", () => {
  const failure = (message: string) => ({ error: { name: "APIError", data: { message } } });

  it("sends the prompt once more after a passing failure, and only once", async () => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Try");
    // The gateway's failure is a passing one and nothing was shown or done yet, so sending the
    // prompt again is harmless. The second failure ends the turn with its words.
    view.engineSays("session.error", failure("bad gateway"));
    view.engineSays("session.idle", {});
    await expect.poll(() => view.prompts).toEqual(["Try", "Try"]);
    view.engineSays("session.error", failure("bad gateway"));
    expect(typeof (await nextEnd())).toBe("string");
    expect(view.prompts).toHaveLength(2);
  });

  // Once text was shown, a second try would give the user two beginnings of an answer. Once a
  // command has started, it could run twice, although its result is not known yet. In both cases
  // the same failure as above ends the turn at once.
  it.each([
    { what: "text was shown", part: { type: "text", text: "Half an answer" } },
    {
      what: "a command has run",
      part: { type: "tool", tool: "bash", callID: "c", state: { status: "running" } },
    },
  ])("sends nothing again once $what", async ({ part }) => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Try");
    view.message("assistant", [part]);
    view.engineSays("session.error", failure("bad gateway"));
    expect(typeof (await nextEnd())).toBe("string");
    expect(view.prompts).toEqual(["Try"]);
  });

  it("tells which folder the system keeps closed", async () => {
    const { begin, nextEnd, notifyRunnerError, workspaceAccessCheck } = makeRunner();
    const code = "DIAG_ACCESS_DENIED";
    workspaceAccessCheck.mockReturnValue({ status: "error", code, params: { folders: "/w" }, detail: "/w" });
    const view = await begin("Try");
    view.message("assistant", [{ type: "text", text: "Half an answer" }]);
    view.engineSays("session.error", failure("EACCES: permission denied"));
    await nextEnd();
    // The fourth argument has the facts. The code that the check found becomes the cause, next to
    // its folders, while the code of the failure itself is the general one.
    const [, , , facts] = notifyRunnerError.mock.lastCall ?? [];
    expect(facts).toMatchObject({ code: "PERMISSION_DENIED", params: { cause: code, folders: "/w" } });
  });

  it("gives an empty answer one more try", async () => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Try");
    view.answer("");
    await expect.poll(() => view.prompts).toEqual(["Try", "Try"]);
    // The second empty answer is taken as it is: the turn ends with code 0 and an empty output,
    // neither as a failure nor with a third try.
    view.answer("");
    expect(await nextEnd()).toMatchObject({ code: 0, output: "" });
  });

  it("resends nothing while the engine does not say what it does", async () => {
    const { runner, begin, ends } = makeRunner();
    const view = await begin("Hello");
    view.answer("Hi");
    await expect.poll(() => ends.length).toBe(1);
    // A timeout doesn't tell whether the engine has taken the prompt. As long as its state is
    // unknown, sending once more could have the mail sent twice.
    view.getSessionStatus.mockResolvedValue("unknown");
    view.sendPrompt.mockRejectedValueOnce(
      new Error("promptAsync failed: OPENCODE_HTTP_TIMEOUT after 30000ms"),
    );
    view.getSessionStatus.mockClear();
    runner.sendUserMessage("Send the mail");
    // Waits until the state was asked for several times, so that the next expectation doesn't
    // merely come too early to see a second sending. Two calls are the first turn's prompt and the
    // one that timed out.
    await expect.poll(() => view.getSessionStatus.mock.calls.length).toBeGreaterThan(2);
    expect(view.sendPrompt).toHaveBeenCalledTimes(2);
    // An idle engine can't be working on the prompt, so it was lost. It is now sent again, and
    // prompts has it once, because the failed call recorded nothing.
    view.getSessionStatus.mockResolvedValue("idle");
    await expect.poll(() => view.prompts).toEqual(["Hello", "Send the mail"]);
  });

  it("text that arrives while the history is read is shown once", async () => {
    const { begin, nextEnd, draftsOf } = makeRunner();
    const view = await begin("Hello");
    const info = { id: "msg_late", role: "assistant", time: { created: Date.now(), completed: Date.now() } };
    const text = { type: "text", text: "Hi there" };
    view.history.push({ info, parts: [text] });
    view.engineSays("message.updated", { info });
    view.messages = async () => {
      // The same text comes by an event while the history that holds it is being read. It arrives
      // on two ways at the same time and must be added just once, or the page would show it twice.
      view.engineSays("message.part.updated", { part: { id: "prt_late", messageID: info.id, ...text } });
      return { data: view.history, response: undefined };
    };
    view.engineSays("session.idle", {});
    expect(await nextEnd()).toMatchObject({ output: "Hi there" });
    expect(draftsOf("assistant.delta").map(({ payload }) => payload)).toEqual([{ text: "Hi there" }]);
  });

  it("a lost failure report does not make a success", async () => {
    const { begin, nextEnd } = makeRunner();
    const view = await begin("Try");
    // The error stands only in the message, and no event reports it. The turn has to look there
    // when the engine stops working, since half an answer would otherwise pass for a complete one.
    view.message("assistant", [{ type: "text", text: "Half" }], failure("quota exceeded"));
    view.works = false;
    expect(typeof (await nextEnd())).toBe("string");
  });
});

describe("between turns", () => {
  it("shortens the engine's context, and takes no turn meanwhile", async () => {
    const { runner, begin, nextEnd, compactionMemory } = makeRunner();
    const view = await begin("Hello");
    // False in the middle of a turn: shortening the context would change what the engine is
    // working with. The call below is the same, made between two turns.
    expect(await runner.compactContext({ auto: true, reason: "budget" })).toBe(false);
    view.answer("Hi");
    await nextEnd();
    const compaction = runner.compactContext({ auto: true, reason: "budget" });
    // Called without waiting for the shortening, so it is under way. The message is not taken, and
    // the caller learns this from the false and can send it later.
    expect(runner.sendUserMessage("Too early")).toBe(false);
    expect(await compaction).toBe(true);
    expect(compactionMemory.markSessionCompacted.mock.lastCall?.[1]).toMatchObject({ reason: "budget" });

    view.summarize.mockRejectedValue(new Error("summarize failed: OPENCODE_HTTP_TIMEOUT after 90000ms"));
    // A timeout leaves it open whether the engine still works on the summary, so it is aborted.
    // The failure is recorded under a code and not with the engine's words.
    expect(await runner.compactContext({ auto: true })).toBe(false);
    expect(view.abort).toHaveBeenCalled();
    expect(compactionMemory.markSessionCompactionFailed.mock.lastCall?.[1].error).toBe("COMPACTION_TIMEOUT");

    // An empty engine session stays empty, so that the next prompt brings it the history.
    view.summarize.mockClear();
    view.history.length = 0;
    expect(await runner.compactContext({ auto: true })).toBe(true);
    expect(view.summarize).not.toHaveBeenCalled();
  });

  // The three ids mark the user messages z0, z1 and z2 by their turns, and the engine stands
  // rewound to z1. Where the transcript has just the first turn, that is right and nothing
  // happens. Where it has all three, the rewind is taken back. Where it has two, the engine is
  // moved forward to z2, so that z1 is visible again.
  it.each([
    ["a rewind that the transcript took too", ["kept", "gone", "gone"], []],
    ["a rewind that it missed", ["kept", "kept", "kept"], ["all"]],
    ["the second of two rewinds, which it missed", ["kept", "kept", "gone"], ["up to msg_z2"]],
  ])("gives the model the transcript's turns after %s", async (_case, turnIds, restored) => {
    const { runner, begin, nextEnd } = makeRunner();
    const view = await begin("Hello");
    view.answer("Hi");
    await nextEnd();
    for (const [index, turnId] of turnIds.entries()) {
      const parts = markPromptParts([{ type: "text", text: "A request" }], turnId);
      view.history.push({ info: { id: `msg_z${index}`, role: "user" }, parts });
    }
    await runner.revert("msg_z1");
    // The recording starts after the rewind above, so steps has just what the next turn does to
    // bring the engine in line with the transcript.
    const steps: string[] = [];
    view.revertPoint.mockResolvedValue("msg_z1");
    view.revert.mockImplementation(async (...ids: string[]) => steps.push(`up to ${ids}`));
    view.unrevert.mockImplementation(async () => steps.push("all"));
    await begin("Go on");
    expect(steps).toEqual(restored);
  });

  it("rewinds and forks only then", async () => {
    const { runner, begin, nextEnd } = makeRunner();
    const view = await begin("Hello");
    // During a turn the history is still being written, so both are turned down, each with its own
    // empty result. After the turn an empty id is turned down as well, as it names no message to
    // go back to.
    expect(await runner.revert("msg_1")).toBe(false);
    expect(await runner.fork("msg_1")).toBeNull();
    view.answer("Hi");
    await nextEnd();
    expect(await runner.revert("")).toBe(false);
    expect(await runner.revert("msg_1")).toBe(true);
    expect(await runner.unrevert()).toBe(true);
    expect(await runner.fork("msg_1")).toEqual({ id: "ses_fork" });
    // A limit with a fraction must still give a page. The conversation has two entries, the
    // question and its answer.
    expect((await runner.getConversationPage({ limit: 12.5 })).conversation).toHaveLength(2);
  });
});
