import { execFileSync } from "node:child_process";
import {
  chmodSync,
  cpSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { FileDiff } from "../../shared/channels/index.ts";
import { generatedMediaBlock } from "../../shared/generated-media/index.ts";
import type { WorkspaceVersionBaseline } from "../../shared/records/index.ts";
import { folderForFile, folderForTest } from "../../shared/testing/folders.ts";
import { distinct } from "../../shared/values/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { openChangesPath, sessionGuideDir, userDataPath } from "../config/index.ts";
import { beforeMove, findPrivatePlaces, lookForPrivatePlaces } from "../files/index.ts";
import { type ChangingCall, callThatChanged, lastChangeOf, usersPartIn } from "./changing-call.ts";
import type { EndedWork } from "./found-files.ts";
import { changingCalls, OwnFiles, TurnFileChanges, WorkspaceVersionService } from "./index.ts";
import type { JobAtWork } from "./job-losses.ts";
import { SavedMeanwhile } from "./versions/saved-meanwhile.ts";

/** "Grüße" as older programs store it: no valid UTF-8. */
const LATIN1 = Buffer.from("Gr\xfc\xdfe\n", "latin1");

/**
 * Read at call time by the path helpers, by the `workspaceFolder` callback and by `anywhere`, so a
 * test that assigns a subfolder here moves all of them along. Some tests with git do that to have
 * room beside the workspace for a second clone, a patch or an archive.
 */
let folder: string;
let changes: TurnFileChanges;
/**
 * What has been sent to the page, in the order of sending. Entries pile up through a test unless
 * it empties the array itself, so an expectation on the last entries counts from the end.
 */
let pushed: FileDiff[];
/**
 * Counts on through the whole file and is not set back between tests, which keeps tool and command
 * ids distinct. Many tests declare a local `calls` that hides this one; there it means the list of
 * calls handed over at the end of a turn.
 */
let calls = 0;
/**
 * The most permissive options for a reject or revert: relative names are taken from the workspace,
 * no path is refused, and discarded files are deleted at once. Tests that want a refusal spread
 * this object and put in a `resolvePath` that gives null, or one that throws.
 */
const anywhere = {
  resolvePath: (filePath: string) => path.resolve(folder, filePath),
  discard: async (files: readonly string[]) => {
    for (const file of files) rmSync(file);
  },
};

// `jobs` is not among what is set back here, so a test that fills it has to empty it again, mostly
// through `onTestFinished`, or the next test would begin with a job at work. The start comes last
// and takes the `longestWritingMs` that holds at that moment.
beforeEach(() => {
  dataFolderForTest();
  folder = folderForTest();
  pushed = [];
  jobsAtWork = [];
  changes = start();
});

/**
 * One service serves the whole file, while `start` makes a new `TurnFileChanges`. A restart inside
 * a test therefore forgets what that instance held in memory, but not what this service remembers.
 * Where that matters, a test makes a second service and redirects `touchedSince` to it.
 */
const versions = new WorkspaceVersionService({
  packFolder: () => "",
  installPack: async () => undefined,
});
/**
 * Handed over as a function that reads the variable, so a job can begin, end or vanish in the
 * middle of a test by assigning a new array. Nothing has to be told of it.
 */
let jobs: ReturnType<ConstructorParameters<typeof OwnFiles>[0]> = [];
const ownFiles = new OwnFiles(() => jobs);
/**
 * A job that began long ago and still runs, unless the test says otherwise: what is passed in
 * comes last and wins. `jobWith({ begun: 5 })` thus still has no end, and the turn that started it
 * is "t0", which is none of the turns that most tests use.
 */
const jobWith = (job: Partial<(typeof jobs)[number]>) => ({
  ...{ id: "job", turnId: "t0", command: "", cwd: folder, outputFiles: [], tellsEnd: true },
  ...{ begun: 0, ended: Number.POSITIVE_INFINITY },
  ...job,
});
/**
 * The jobs that run at this moment, with the number of bytes that they have written where
 * `countWritten` is given. It is a separate list from `jobs`: a test about losses may fill this
 * one alone, and one about a running server fills both.
 */
let jobsAtWork: readonly JobAtWork[] = [];
/** Most tests have commands run at the same time. */
let longestWritingMs = 0;
/**
 * Called again in a test, this stands for the next start of the application: a new instance on the
 * same folder and the same data folder. Some tests close the old one first, as a proper end would,
 * and others leave it open to play a crash.
 */
const start = () => {
  const made = new TurnFileChanges({
    workspaceFolder: () => folder,
    // Ties several attempts at one request together by their names: "t1 again" gives "t1", while
    // "t1", "t1b" and "t2" give themselves. Tests that take a request back as a whole depend on
    // this ending.
    requestBehind: (_sessionId, turnId) => turnId.replace(/ again$/, ""),
    push: (change) => pushed.push(change),
    versions,
    ownFiles,
    // A function for the same reason as with `jobs`: the list may be replaced while this instance
    // lives.
    findJobsAtWork: () => jobsAtWork,
    longestWritingMs,
  });
  // Registered for each instance, so a test that starts twice ends both. One that the test has
  // closed itself is closed a second time here, which `close` has to bear.
  onTestFinished(() => made.close());
  // Bound before the properties are replaced below; otherwise the wrappers would call themselves.
  const reject = made.rejectChanges.bind(made);
  const revert = made.revertTurnChanges.bind(made);
  // The user has agreed to what the trial has told.
  made.rejectChanges = async (sessionId, files, options) => {
    // A trial that the test asks for is passed straight through: there would be nothing to compare
    // it with.
    if (options.isTrial) return reject(sessionId, files, options);
    // Each real reject of several files is tried first with the same options, and both answers
    // must be equal. In this way the tests below also check that what is foretold for a reject,
    // refusals and `became` included, is what the disk then sees. A trial that changed something
    // would show too, since the real run would start from another state.
    const foreseen = await reject(sessionId, files, { ...options, isTrial: true });
    const results = await reject(sessionId, files, options);
    expect(results).toEqual(foreseen);
    return results;
  };
  // The same double run for taking back a whole turn. A test that expects an error among the
  // results therefore expects it from the trial as well.
  made.revertTurnChanges = async (sessionId, turnId, options) => {
    const foreseen = await revert(sessionId, turnId, { ...options, isTrial: true });
    const results = await revert(sessionId, turnId, options);
    expect(results).toEqual(foreseen);
    return results;
  };
  return made;
};

const at = (name: string) => path.join(folder, name);
/**
 * Null stands for a file that is not there, which lets one expectation cover contents and
 * deletions together. The text is decoded as UTF-8, so tests on other bytes read the buffer
 * themselves.
 */
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : null);
/**
 * Writes in place and makes no folders: a test has to create the folder of a nested name first.
 */
const put = (name: string, content: string | Buffer) => writeFileSync(at(name), content);

/**
 * Looks only into the conversation "s1". Where several turns have an open change of the same file,
 * the one listed last is taken, which the tests use as the latest.
 */
const diffOf = (name: string) => changes.openChanges("s1").findLast(({ filePath }) => filePath === at(name));

/** What a tool call of the agent looks like from here. */
function write(turnId: string | null, name: string, content: string, input: object = { filePath: at(name) }) {
  // The file has to be captured before it is written, since the "before" of the change is what is
  // read at that moment. Passing null as the turn is allowed and ends up under "_orphan". The path
  // in `input` is what gets followed, while `name` says what is written; a test may give the same
  // place in another form.
  const toolId = `tool-${++calls}`;
  changes.captureBeforeSnapshot("s1", toolId, "Write", input);
  put(name, content);
  changes.emitDiffForTool("s1", toolId, turnId);
}

/** The end of a turn that has run no commands. */
const endToolTurn = (turnId: string) =>
  changes.takeFolderChanges("s1", { turnId, calls: [], baseline: () => null, names: () => true });

/** What a command of the agent looks like from here. `command` names the files that it changes. */
async function run(id: string, turnId: string, work: () => unknown, command = String(work), startsIn = 20) {
  // When no command is given, the source text of the work function serves as one. File names that
  // stand in that function then count as named by the command, which is why some tests pass their
  // own command line to have files that it does not speak of.
  const input = { command };
  const turn = { sessionId: "s1", turnId, turnStartedAt: Date.now() };
  // Has to be awaited before the work starts, as a real command would wait: what stands in the
  // folder at this point is what can be told apart later from the work of the command.
  const letGo = await changes.holdUnkept(folder, [], { ...turn, id, input });
  const startedAt = Date.now();
  // The short waits on both sides keep the file times clear of the start and the end of the call.
  // A test passes a longer `startsIn`, such as 1100, to have the writing come late enough that the
  // user could have saved something first.
  await pause(startsIn);
  await work();
  await pause(20);
  // The comparison that follows is no part of it, and takes seconds on a busy machine.
  const endedAt = Date.now();
  await letGo();
  const calls = [{ id, startedAt, endedAt, input }];
  // No file was captured under this id, so the loop in `ToolChanges` finds nothing to record. The
  // call still has an effect: it stores `calls` with the conversation, and later comparisons ask
  // these whether a command explains a difference.
  changes.emitDiffForTool("s1", id, turnId, { calls });
  return { calls };
}

/**
 * A turn in which one command does this. Mostly the engine tells of its start almost a second late, and what changed before
 * that is not the command's; of one that is told at once, neither is what changed in the second before.
 */
async function runTurn(
  turnId: string,
  work: () => void,
  {
    isToldAtOnce = false,
    input,
    ...more
  }: Partial<EndedWork> & { readonly isToldAtOnce?: boolean; readonly input?: object } = {},
) {
  // Taken before the pause and the work: it is the state from which the differences at the end of
  // the turn are counted.
  const baseline = await versions.captureBaseline(folder);
  await pause(isToldAtOnce ? 1200 : 30);
  // Told late, the call seems to begin 985 ms from now, although the work is done right away. At
  // 10,000 the start is noted as 10,985 and the end as perhaps 10,005, so the start even lies
  // behind the end. Told at once, the start is set 100 ms back after a wait of 1200 ms, which
  // leaves a second in which nothing was touched.
  const startedAt = Date.now() + (isToldAtOnce ? -100 : 985);
  work();
  const calls = [{ id: turnId, startedAt, endedAt: Date.now(), input }];
  // What a test passes in `more` comes last and can replace `names` or add `isBrokenOff` and
  // `takesFromOutside`. Without it, `names` answers yes for any file, so the call counts as
  // speaking of all that changed.
  await changes.takeFolderChanges("s1", {
    turnId,
    baseline: () => baseline,
    calls,
    names: () => true,
    ...more,
  });
}

/** A turn whose command is followed from its start on. */
async function runCommandTurn(turnId: string, work: () => void) {
  // Four steps whose order counts: the baseline, the command followed from its start, the
  // comparison at the end of the turn, and a saved version. The last one gives the next turn a
  // stored state of what this one has left.
  const baseline = await versions.captureBaseline(folder);
  const { calls } = await run(turnId, turnId, work);
  await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
  await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "" });
}

/** A turn in which one shell command does this elsewhere, in folders that the user has opened to it. */
async function runElsewhere(turnId: string, work: string, places: readonly string[], env: object = {}) {
  const baseline = await versions.captureBaseline(folder);
  await pause(20);
  // The command line is its own id, so the list of calls at the end and the call that was held are
  // known to be the same one.
  const started = { id: work, input: { command: work } };
  const turn = { sessionId: "s1", turnId, turnStartedAt: Date.now() };
  // `places` names folders or files outside of the workspace. They have to be told before the
  // command runs, since afterwards their earlier state could no longer be looked at.
  const end = await changes.holdUnkept(folder, places, { ...turn, ...started });
  // Runs in the first of the places, and `-e` ends the script at the first line that fails, so a
  // broken move shows as an error here instead of as a strange list later. The call blocks until
  // the shell is done.
  execFileSync("/bin/sh", ["-ec", work], { cwd: places[0], env: { ...process.env, ...env } });
  await end();
  const calls = [{ ...started, startedAt: turn.turnStartedAt, endedAt: Date.now() }];
  await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
}

describe("recording", () => {
  // Two writes to "a.md" give one change whose lines run from "two" straight to "3"; the "2" in
  // between is nowhere to be seen. That is what a reject would undo, since it goes back to the
  // first content. The second write names the file by a relative path under another key and must
  // still land on the same change.
  it("keeps one change for each turn and file, with all lines that a reject takes back", async () => {
    put("a.md", "one\ntwo\n");
    write("t1", "a.md", "one\n2\n");
    write("t1", "a.md", "one\n3\n", { file_path: "a.md" });
    write("t1", "new.txt", "x\n");
    write("t1", "new.txt", "x\ny\n");
    write(null, "other.txt", "z");
    // The write had no turn, yet it is open in the conversation like any other change.
    expect(diffOf("other.txt")?.stats).toEqual({ adds: 1, dels: 0 });

    expect(changes.getDiffsForTurn("s1", "t1")).toMatchObject([
      {
        filePath: at("a.md"),
        status: "modified",
        originalContent: "one\ntwo\n",
        stats: { adds: 1, dels: 1 },
        diff: [
          { type: "ctx", content: "one" },
          { type: "del", content: "two" },
          { type: "add", content: "3" },
          { type: "ctx", content: "" },
        ],
      },
      { fileName: "new.txt", status: "added", originalContent: null, stats: { adds: 2, dels: 0 } },
    ]);
    // Two writes each to "a.md" and "new.txt" and one to "other.txt" make five messages. The page
    // is told after each write, even though the record joins them to one change per file.
    expect(pushed).toHaveLength(5);
    expect(pushed.at(-1)).toMatchObject({ sessionId: "s1", turnId: "_orphan" });
  });

  // A collection of reasons why nothing is recorded: equal content, a scratch or cache folder, the
  // file that says what is private, and a file in the application's own data. In `ToolChanges` the
  // equal content falls out by its digest, the places by `isNoWork`.
  it("leaves out what is no change, is scratch, keeps files private, or could not be read before", async () => {
    put("same.txt", "same");
    write("t1", "same.txt", "same");
    mkdirSync(at(".tovix-work"));
    write("t1", ".tovix-work/sums.cjs", "1 + 1");
    mkdirSync(at("generated-assets/.film-cache"), { recursive: true });
    write("t1", "generated-assets/.film-cache/v-1.json", "{}");
    write("t1", ".ignore", "diary/\n");
    const skill = userDataPath("SKILL.md");
    write("t1", path.relative(folder, skill), "A kept skill", { filePath: skill });
    // A folder stands where the tool names a file, so reading it fails and `readNamed` gives an
    // empty list. When the tool has run there is a file with content, but without a known earlier
    // state it is not recorded, rather than being listed as new.
    mkdirSync(at("locked.txt"));
    changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("locked.txt") });
    rmSync(at("locked.txt"), { recursive: true });
    put("locked.txt", "content");
    changes.emitDiffForTool("s1", "tool", "t1");
    expect(changes.getDiffsForTurn("s1", "t1")).toEqual([]);
  });

  // The second capture comes after the writing and would read "new". `captureBeforeSnapshot` keeps
  // what is already known for that call and place, so the change still starts from "old".
  it("keeps what it read first when a call is reported again after its writing", async () => {
    put("a.txt", "old");
    changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("a.txt") });
    put("a.txt", "new");
    changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("a.txt") });
    changes.emitDiffForTool("s1", "tool", "t1");
    expect(diffOf("a.txt")?.originalContent).toBe("old");
  });

  // The two texts repeat 13 and 17 different numbers over 5000 lines, which offers a comparison a
  // huge number of ways to pair lines up. However coarse the result is, each old line must appear
  // once among the kept and removed ones, and each new line once among the kept and added ones.
  it("bounds the comparison of long files", async () => {
    const lines = (count: number, word: (line: number) => string) =>
      Array.from({ length: count }, (_, line) => word(line)).join("\n");
    put(
      "a.csv",
      lines(5000, (line) => `${(line * 7919) % 13}`),
    );
    write(
      "t1",
      "a.csv",
      lines(5000, (line) => `${(line * 104729) % 17}`),
    );
    const { diff = [], stats } = diffOf("a.csv") ?? {};
    expect(diff.filter(({ type }) => type !== "add")).toHaveLength(5000);
    expect(diff.filter(({ type }) => type !== "del")).toHaveLength(5000);
    expect(stats?.adds).toBeGreaterThan(0);

    // From 5000 to 6000 lines the comparison is given up altogether: a single line states the
    // length, and the counts are zero. Whoever reads `stats` must therefore not take two zeros as
    // a sign that nothing has changed.
    write("t2", "a.csv", lines(6000, String));
    expect(diffOf("a.csv")).toMatchObject({
      diff: [{ type: "ctx", content: "[File modified, 6000 lines total]" }],
      stats: { adds: 0, dels: 0 },
    });
  });
});

// The base of the comparison differs by turn. Accepting after the second write settles "one" and
// "two"; after that "t2" writes "three" on top of the accepted "two" and "t3" writes "four" on top
// of "three". So "t3" shows three to four, "t2" shows two to three, and "t1" has nothing left to
// show.
it("compares a document with what a reject of the task goes back to, also where an earlier one has made it", async () => {
  write("t1", "a.txt", "one");
  write("t2", "a.txt", "two");
  changes.removeAcceptedDiff("s1", at("a.txt"));
  write("t2", "a.txt", "three");
  write("t3", "a.txt", "four");
  const linesOf = async (turnId: string) =>
    (await changes.compareDocument("s1", at("a.txt"), turnId)).diff.map(({ content }) => content);
  expect(await linesOf("t3")).toEqual(["three", "four"]);
  expect(await linesOf("t2")).toEqual(["two", "three"]);
  expect(await linesOf("t1")).toEqual([]);
});

// The text grows by "ours", then "theirs", then "more", and only the first belongs to the turn
// that is asked about. The two rows differ in how "theirs" gets there: by a tool call of another
// conversation, or with nothing but a stored state of the folder before it.
it.each(["another conversation", "the user"])(
  "compares a document without what %s has written there since",
  async (writer) => {
    put("a.txt", "one\n");
    await versions.captureBaseline(folder);
    write("t1", "a.txt", "one\nours\n");
    if (writer === "the user") await versions.captureBaseline(folder);
    else changes.captureBeforeSnapshot("s2", "other", "Write", { filePath: at("a.txt") });
    put("a.txt", "one\nours\ntheirs\n");
    // In the row where the user writes, nothing was captured under this id, so the call records
    // nothing. Only in the other row does it tie the added line to the second conversation.
    changes.emitDiffForTool("s2", "other", "t2");
    put("a.txt", "one\nours\ntheirs\nmore\n");
    await versions.captureBaseline(folder);
    const { diff } = await changes.compareDocument("s1", at("a.txt"), "t1");
    expect(diff.filter(({ type }) => type === "add")).toEqual([{ type: "add", content: "ours" }]);
  },
);

// The command's own text names both files, and both change while it runs. Still only "sum.txt" is
// listed, because a private place is left out even where the call would explain the change.
it("takes nothing for a command's work that the user saves in a private place meanwhile", async () => {
  mkdirSync(at("Private"));
  put(".ignore", "# private\nPrivate\n");
  put("sum.txt", "1");
  await versions.captureBaseline(folder);
  await pause(20);
  await run("bash", "t1", () => {
    put("Private/pay.csv", "Weber;4200");
    put("sum.txt", "2");
  });
  expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(["sum.txt"]);
});

// A private file can become part of a turn's work when a command moves something over it, but only
// by that move. What changes in it later is left to the user, even if a command happens to run at
// the time.
it("takes for a command's work what that has moved into a private place, and nothing that the user saves there later", async () => {
  const [list, corrected] = [at("Private/list.csv"), at("corrected.csv")];
  mkdirSync(at("Private"));
  put(".ignore", "# private\nPrivate\n");
  put("Private/list.csv", "1\n2\n3\n4\n5\n");
  await versions.captureBaseline(folder);
  put("corrected.csv", "one\n2\n3\n4\n5\n");
  // Asked before the command starts, with both ends of the move. The function that comes back has
  // to run right after the renaming, inside the command, to note what arrived in the private
  // place.
  const afterMove = await beforeMove(folder, [corrected, list], "s1");
  const move = async () => {
    renameSync(corrected, list);
    await afterMove();
  };
  await run("mv", "t1", move, "mv corrected.csv Private/list.csv");
  expect(changes.openChanges("s1").map(({ filePath }) => filePath)).toEqual([list]);
  // Changes the last line to "five" while a command runs that does not name the list. The reject
  // then sets "one" back to "1" and keeps "five": the first line came with the move, the last one
  // counts as the user's.
  await run("node", "t1", () => put("Private/list.csv", "one\n2\n3\n4\nfive\n"), "node sum.js");
  await changes.rejectChange("s1", list, anywhere);
  expect(read("Private/list.csv")).toBe("1\n2\n3\n4\nfive\n");
});

// The archive holds a file with the same content as the deleted "old.txt", but it was there before
// the command. It must not be shown as the new place of that file; only a file that has come into
// being in the meantime can be one.
it("says where a file is now that a command has moved out of the workspace, and knows no older copy for it", async () => {
  const [stick, archive] = [folderForTest(), folderForTest()];
  for (const name of ["report.txt", "old.txt"]) put(name, `all of ${name}`);
  writeFileSync(path.join(archive, "old.txt"), "all of old.txt");
  mkdirSync(path.join(stick, "letters"));
  const baseline = await versions.captureBaseline(folder);
  await pause(1100);
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now() };
  // One place is a path that does not exist yet, the other is a folder. The report later lands in
  // a subfolder beside that path, under another name, and has to be found there.
  const end = await changes.holdUnkept(folder, [`${stick}/2026.txt`, archive], {
    ...turn,
    id: "mv",
    input: {},
  });
  const startedAt = Date.now();
  renameSync(at("report.txt"), path.join(stick, "letters/2026.txt"));
  rmSync(at("old.txt"));
  await end();
  // Only what is gone altogether counts as a loss. The report still exists in its new place, so
  // the command is told of "old.txt" alone.
  const told = await changes.describeLossSince(folder, startedAt, new Set(), "t1");
  expect([told.includes('"old.txt"'), told.includes('"report.txt"')]).toEqual([true, false]);
  const calls = [{ id: "mv", startedAt, endedAt: Date.now() }];
  const work = { turnId: "t1", baseline: () => baseline, calls, names: () => true };
  await changes.takeFolderChanges("s1", work);
  const now = Object.fromEntries(changes.openChanges("s1").map((file) => [file.fileName, file.movedTo]));
  expect(now).toEqual({ "report.txt": path.join(stick, "letters/2026.txt"), "old.txt": undefined });
  // The report comes back with its content although it now stands outside of the workspace.
  await changes.rejectChange("s1", at("report.txt"), anywhere);
  expect(read("report.txt")).toBe("all of report.txt");
});

// A change outside of the workspace can be listed but not undone here: the reject answers with an
// error for it and takes the list inside back. It stays on the list afterwards, since it still
// stands, until a later turn writes the earlier bytes there again.
it("says that a file outside of the workspace stays as a command has left it, until somebody puts it back", async () => {
  const [desk, prices] = [folderForTest(), Buffer.from([0x50, 0x4b, 0, 1])];
  const place = path.join(desk, "prices.xlsx");
  for (const name of ["prices.xlsx", "letter.odt"]) writeFileSync(path.join(desk, name), prices);
  put("list.txt", "old");
  const command = async (turnId: string, content: string | Buffer) => {
    const baseline = await versions.captureBaseline(folder);
    const started = { id: turnId, input: { command: "node raise.cjs prices.xlsx > list.txt" } };
    // The start of the turn is put 20 ms ahead of now, behind the baseline that was just taken.
    const turn = { sessionId: "s1", turnId, turnStartedAt: Date.now() + 20 };
    const end = await changes.holdUnkept(folder, [desk], { ...turn, ...started });
    await pause(1100);
    writeFileSync(place, content);
    put("list.txt", turnId);
    // The user is at work beside it.
    writeFileSync(path.join(desk, ".~lock.letter.odt#"), "Ann");
    // The lock file beside it shows that somebody has this document open. The change falls into
    // the time of the command, which does not name it, and must not be listed in either turn.
    writeFileSync(path.join(desk, "letter.odt"), `Mine ${turnId}`);
    await end();
    const calls = [{ ...started, startedAt: turn.turnStartedAt, endedAt: Date.now() }];
    const work = { turnId, baseline: () => baseline, calls, names: () => true };
    await changes.takeFolderChanges("s1", work);
  };
  await command("t1", "new prices");
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  expect(files.sort()).toEqual([place, at("list.txt")].sort());
  // Null for anything outside of the workspace, which the reject turns into PATH_OUTSIDE_PROJECT
  // instead of touching the file.
  const resolvePath = (file: string) => (file.startsWith(folder) ? file : null);
  const results = await changes.rejectChanges("s1", files, { ...anywhere, resolvePath });
  expect(results.map(({ filePath, error }) => [filePath, error])).toEqual(
    files.map((file) => [file, file === place ? "PATH_OUTSIDE_PROJECT" : undefined]),
  );
  expect([readFileSync(place, "utf8"), read("list.txt")]).toEqual(["new prices", "old"]);
  expect(changes.openChanges("s1").map(({ filePath }) => filePath)).toEqual([place]);
  // Writes the first bytes again, so nothing is left of the earlier change outside, and the entry
  // goes. The list inside has a new content in this turn and remains.
  await command("t2", prices);
  expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(["list.txt"]);
});

it("calls only those files outside of the workspace deleted that are, wherever commands have moved the others", async () => {
  const [desk, stick] = [folderForTest(), folderForTest()];
  const photos = ["1.jpg", "2.jpg", "double.jpg", "list.txt", "mine.jpg"];
  // Gives the files different and very old times, 0 to 4 seconds after the epoch. A file that
  // arrives elsewhere with such a time is more likely to be the same one than a new one.
  for (const [index, name] of photos.entries()) {
    writeFileSync(path.join(desk, name), `all of ${name}`);
    utimesSync(path.join(desk, name), index, index);
  }
  const command = (turnId: string, work: string) =>
    runElsewhere(turnId, work, [desk, stick], { WORKSPACE: folder, STICK: stick });
  // Shortens paths for the expectations: relative to the desk, with the second folder as "stick"
  // and the workspace as "here".
  const nameOf = (place = "") =>
    path
      .relative(desk, place)
      .replace(path.relative(desk, stick), "stick")
      .replace(path.relative(desk, folder), "here");
  const told = () =>
    changes
      .openChanges("s1")
      .map(({ filePath, status, movedTo, movedFrom, stats }) =>
        [
          `${nameOf(filePath)} ${status}`,
          ...(movedTo ? [`to ${nameOf(movedTo)}`] : []),
          ...(movedFrom ? [`from ${nameOf(movedFrom)}`] : []),
          ...(stats.adds + stats.dels > 0 ? [`+${stats.adds} -${stats.dels}`] : []),
        ].join(" "),
      )
      .sort();
  // Five files meet four fates: two photos and the list go into a subfolder, one file is deleted
  // for good, and one is moved into the workspace. A move gives two entries that point at each
  // other; the one real deletion has no target and shows a removed line instead.
  await command("t1", "mkdir Old; mv [12].jpg list.txt Old; rm double.jpg; mv mine.jpg $WORKSPACE");
  const deleted = "double.jpg deleted +0 -1";
  expect(told()).toEqual([
    "1.jpg deleted to Old/1.jpg",
    "2.jpg deleted to Old/2.jpg",
    "Old/1.jpg added from 1.jpg",
    "Old/2.jpg added from 2.jpg",
    "Old/list.txt added from list.txt",
    deleted,
    "here/mine.jpg added from mine.jpg",
    "list.txt deleted to Old/list.txt",
    "mine.jpg deleted to here/mine.jpg",
  ]);
  const resolvePath = (file: string) => (file.startsWith(folder) ? file : null);
  // None of these can be taken back while places outside are refused. Even the file that now
  // stands in the workspace stays, since its old place is outside and deleting it here would cost
  // the only copy.
  const results = await changes.revertTurnChanges("s1", "t1", { ...anywhere, resolvePath });
  expect(results.filter(({ ok }) => ok)).toEqual([]);
  expect(read("mine.jpg")).toBe("all of mine.jpg");
  // On to another disk, where they are copies.
  await command(
    "t1",
    "cp -p Old/1.jpg $STICK/a.jpg; rm Old/1.jpg; mv Old/2.jpg 2.jpg; echo more >> Old/list.txt; mv Old/list.txt .; rmdir Old",
  );
  // The second command runs under the same turn, so the moves are joined. The first photo is shown
  // as going straight from its first place to the stick, and the second one, back in its old
  // place, drops out. The list had no line end, so adding "more" changes its only line and leaves
  // an empty one behind it: two added, one removed.
  expect(told()).toEqual([
    "1.jpg deleted to stick/a.jpg",
    deleted,
    "here/mine.jpg added from mine.jpg",
    "list.txt modified +2 -1",
    "mine.jpg deleted to here/mine.jpg",
    "stick/a.jpg added from 1.jpg",
  ]);
  // Brings the copy back from the other folder under its first name, which ends the last of these
  // moves. It does not matter that a later turn does it.
  await command("t2", "mv $STICK/a.jpg 1.jpg");
  expect(told().filter((one) => !one.includes("mine.jpg"))).toEqual([deleted, "list.txt modified +2 -1"]);
});

describe("photos outside of the workspace, sorted by a loop that names none of them,", () => {
  const photos = ["1.jpg", "2.jpg", "lake.jpg", "lake best.jpg"];
  // Unlike `resolvePath`, which refuses places outside, `resolveMoved` accepts them. With it a
  // moved file may go back outside of the workspace, while an ordinary change of content there
  // would still be refused.
  const moves = {
    ...anywhere,
    resolvePath: (file: string) => (file.startsWith(folder) ? file : null),
    resolveMoved: (file: string) => file,
  };
  let desk = "";
  // Shows folders by name and files with their content, so an expectation also catches an empty
  // folder that was left behind or two files whose contents were mixed up.
  const present = () =>
    readdirSync(desk, { recursive: true })
      .map((name) => [String(name), path.join(desk, String(name))] as const)
      .map(([name, file]) => (statSync(file).isDirectory() ? name : `${name}: ${readFileSync(file, "utf8")}`))
      .sort();
  const before = photos.map((name) => `${name}: photo ${name.slice(0, 4)}`).sort();
  const files = () => changes.openChanges("s1").map(({ filePath }) => filePath);

  beforeEach(async () => {
    desk = folderForTest();
    // Only the first four characters go into the content: "lake.jpg" and "lake best.jpg" both hold
    // "photo lake". Content alone therefore cannot tell which of the two belongs to which old
    // name.
    for (const name of photos) writeFileSync(path.join(desk, name), `photo ${name.slice(0, 4)}`);
    // The pause before each move spreads the moves over more than a second, and the loop names no
    // file, so neither one common moment nor the command line says what belongs together.
    const sort = 'mkdir -p 2014/July; for f in *.jpg; do sleep 0.3; mv "$f" 2014/July; done';
    await runElsewhere("t1", sort, [desk]);
    // Two entries for each photo: the old place as deleted and the new one as added.
    expect(files()).toHaveLength(2 * photos.length);
  });

  // Compares names, contents and folders. After the revert the folders made for sorting are gone
  // as well, and after the undo they are back, which shows that the undo repeats the move and not
  // only the contents.
  it("go back with the names and folders that they had, and are sorted again where the user regrets that", async () => {
    const sorted = present();
    await changes.revertTurnChanges("s1", "t1", moves);
    expect([present(), files()]).toEqual([before, []]);
    expect(await changes.undoRevertTurn("s1", "t1", moves)).toMatchObject({ ok: true });
    expect(present()).toEqual(sorted);
  });

  // The user has put something else at the first photo's old place. That photo stays where it was
  // sorted to, with its folders, and the others go back around it.
  it("stay where something else has their old place by now", async () => {
    writeFileSync(path.join(desk, "1.jpg"), "mine");
    const results = await changes.rejectChanges("s1", files(), moves);
    expect(results.flatMap(({ filePath, error }) => error ?? path.relative(desk, filePath))).toContain(
      "PATH_OUTSIDE_PROJECT",
    );
    const stays = ["2014", "2014/July", "2014/July/1.jpg: photo 1.jp"];
    expect(present()).toEqual(["1.jpg: mine", ...stays, ...before.slice(1)].sort());
  });

  // In one row a later turn moves the photos back and removes the folders, in the other the user
  // moves them and leaves the empty folders. Both must clear the list without a reject: what
  // counts is that the files stand in their places again.
  it.each([
    ["the assistant", () => runElsewhere("t2", "sleep 1.1; mv 2014/July/* .; rm -r 2014", [desk])],
    ["the user", async () => execFileSync("/bin/sh", ["-c", "mv 2014/July/* ."], { cwd: desk })],
  ])("are no longer listed once they are back, put there by %s", async (_who, putBack) => {
    await putBack();
    await changes.endCommitted("s1");
    expect(files()).toEqual([]);
  });
});

// No name speaks for any of these files: `names` answers no, and the command only calls a script.
// What is left to go by is when each file changed and whether something shows that a person was at
// work on it.
it("takes what a slow script has made for its work, though it names none of that, unless somebody else is at work there", async () => {
  const letter = (text: string) => Buffer.from(`PK\0${text}`);
  const names = ["Doyle.docx", "Doyle.pdf", "open.docx", "saved.docx"];
  for (const name of names) put(name, letter("Kieran"));
  const baseline = await versions.captureBaseline(folder);
  await pause(20);
  // Saved before the command begins and then written over by it. This file ends as "unclear", as
  // it had a save of the user shortly before.
  put("saved.docx", letter("mine"));
  await pause(20);
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: baseline.capturedAt };
  const input = { command: "node make.cjs" };
  const end = await changes.holdUnkept(folder, [], { ...turn, id: "bash", input });
  const startedAt = Date.now();
  await pause(1100);
  // Word processors leave such an owner file beside an open document, with the first two letters
  // replaced by the sign: "~$en.docx" stands for "open.docx". It is there before the writing, so
  // the change of that document may be the person's.
  put("~$en.docx", "Ann");
  for (const name of [...names, "new.docx"]) put(name, letter("Kieron"));
  await pause(20);
  // They look at it already.
  put("~$new.docx", "Ann");
  await end();
  const calls = [{ id: "bash", startedAt, endedAt: Date.now(), input }];
  await changes.takeFolderChanges("s1", {
    turnId: "t1",
    baseline: () => baseline,
    calls,
    names: () => false,
  });
  // Three grades come out. "unclear" files are listed but do not count as written by the turn,
  // "perhaps" ones do, and the new document has no mark at all: its owner file appeared only after
  // it had been made, so somebody is merely looking at it.
  const listed = changes
    .openChanges("s1")
    .map(({ fileName, userWork }) => [
      fileName,
      userWork,
      changes.hasTurnWritten(folder, "t1", at(fileName)),
    ]);
  expect(listed.sort()).toEqual([
    ["Doyle.docx", "perhaps", true],
    ["Doyle.pdf", "perhaps", true],
    ["new.docx", undefined, true],
    ["open.docx", "unclear", false],
    ["saved.docx", "unclear", false],
  ]);
});

// Three renamings by the user happen where a command could be blamed for them: from a private
// folder, of a file that git ignores, and while calls of two conversations overlap. If the new
// names were taken for new files, a reject would delete the only copies.
it("never throws away what the user has renamed: private, ignored by git, or with two conversations at work", async () => {
  for (const name of ["Private", "Letters"]) mkdirSync(at(name));
  put(".ignore", "# private\nPrivate\n");
  put(".gitignore", "*.env\n");
  const names = ["Private/pay.csv", "Letters/Ann.txt", "prices.env"];
  for (const name of names) put(name, `content of ${name}`);
  const baseline = await versions.captureBaseline(folder);
  await pause(1300);
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: baseline.capturedAt };
  const letGo = await changes.holdUnkept(folder, [], { ...turn, id: "bash", input: {} });
  const startedAt = Date.now();
  put("sum.txt", "2");
  cpSync(at("Private/pay.csv"), at("copy.csv"));
  renameSync(at("Private"), at("Kept 2026"));
  renameSync(at("prices.env"), at("prices.txt"));
  await pause(20);
  await letGo();
  // The call is said to end half a second after now, so that the renaming at the last moment lies
  // within it.
  const calls = [{ id: "bash", startedAt, endedAt: Date.now() + 500, input: "node sum.js > sum.txt" }];
  // Only "sum.txt" is named. All else that changes in this time has nothing but the time to speak
  // for it.
  const work = { baseline: () => baseline, calls, names: (name: string) => name === "sum.txt" };
  await changes.takeFolderChanges("s1", { ...work, turnId: "t1" });

  renameSync(at("Letters"), at("Letters 2026"));
  const othersCalls = [{ id: "other", startedAt, endedAt: Date.now() + 500 }];
  await changes.takeFolderChanges("s1", { ...work, turnId: "t2", othersCalls });
  const open = changes.openChanges("s1").map(({ filePath }) => filePath);
  // The copy made out of a private folder is treated as private too, so the reject has to leave
  // it.
  const isPrivate = (filePath: string) => filePath === at("copy.csv");
  await changes.rejectChanges("s1", open, { ...anywhere, isPrivate });
  const left = readdirSync(folder, { recursive: true }).map(String);
  // Keeps names that have an extension and do not begin with a dot, which leaves out the scratch
  // folder and the ignore files. "sum.txt" is not among the rest: as the one file that the command
  // names, it was taken back.
  const users = left.filter((name) => /^[^.].*\.\w+$/.test(name)).sort();
  expect(users).toEqual(["Kept 2026/pay.csv", "Letters 2026/Ann.txt", "copy.csv", "prices.txt"]);
  expect(open).not.toContain(at("Kept 2026/pay.csv"));
});

describe("taking back", () => {
  // The content goes back in two steps, "second" to "first" to the first bytes, which are no valid
  // UTF-8 and would be damaged by any way through text.
  it("rejects the latest turn of a file first, byte for byte, and a script can be run again", async () => {
    put("a.txt", LATIN1);
    chmodSync(at("a.txt"), 0o755);
    write("t1", "a.txt", "first");
    chmodSync(at("a.txt"), 0o640);
    write("t2", "a.txt", "second");
    await changes.rejectChange("s1", at("a.txt"), anywhere);
    expect(read("a.txt")).toBe("first");
    await changes.rejectChange("s1", "a.txt", anywhere);
    expect(readFileSync(at("a.txt"))).toEqual(LATIN1);
    // The file was 755 at first and was set to 640 later. It ends as 750: the script can be run
    // again by its owner and group, while the others, who were shut out in the meantime, do not
    // get access back.
    expect(statSync(at("a.txt")).mode & 0o777).toBe(0o750);
    // Both turns are taken back, so a third reject finds nothing. It says so instead of writing
    // the old content once more.
    await expect(changes.rejectChange("s1", at("a.txt"), anywhere)).rejects.toThrow("NO_DIFF_RECORD");
  });

  // The turn removes a line from two private files and also their entry in the ignore file.
  // Bringing the line back into a file that is now open would expose it, so the place has to be
  // closed again first.
  it("closes again what goes back to what it held while it was private, before it is there", async () => {
    const [bills, wage] = ["Tulips 372\nRoses 81\nIvy 7\n", "Owen Pratt 1654\n"];
    const names = ["book.csv", "post.csv", "prices.csv"];
    for (const name of names) put(name, (name === "prices.csv" ? "" : wage) + bills);
    put(".ignore", "# private\nbook.csv\npost.csv\n");
    await lookForPrivatePlaces(folder);
    await runTurn("t1", () => {
      for (const name of names) put(name, bills);
      put("prices.csv", `${bills}Lilies 12\n`);
      put(".ignore", "");
    });
    await lookForPrivatePlaces(folder);
    // A job goes on with its list.
    put("book.csv", `${bills}Ferns 54\n`);
    // This file was never private, and its reject leaves the emptied ignore file as it is. Only
    // the two others bring their protection back.
    await changes.rejectChanges("s1", [at("prices.csv")], anywhere);
    expect(read(".ignore")).toBe("");
    // The first file has a line from a job that came after the turn. It stays, and the removed
    // line returns above it.
    await changes.rejectChanges("s1", [at("book.csv"), at("post.csv")], anywhere);
    expect([read("book.csv"), read("post.csv")]).toEqual([`${wage}${bills}Ferns 54\n`, wage + bills]);
    const closed = ["book.csv", "post.csv"];
    // The first look tells of the two places as newly closed, the second one tells of none. Both
    // times they are among the private places, so the message comes once and the protection lasts.
    for (const told of [closed, []]) {
      expect((await lookForPrivatePlaces(folder)).closed.toSorted()).toEqual(told);
      expect(findPrivatePlaces(folder).places).toEqual(expect.arrayContaining(closed.map(at)));
    }
  });

  // Accepting ends what a reject could take back but not the record of the turn. The revert works
  // on that record and still reaches "old".
  it("keeps an accepted change for the turn's record and its revert, but not for a reject", async () => {
    put("a.txt", "old");
    write("t1", "a.txt", "new");
    changes.removeAcceptedDiff("s1", at("a.txt"));
    await expect(changes.rejectChange("s1", at("a.txt"), anywhere)).rejects.toThrow("NO_DIFF_RECORD");
    expect(changes.getDiffsForTurn("s1", "t1")).toHaveLength(1);
    expect(await changes.revertTurnChanges("s1", "t1", anywhere)).toEqual([
      { filePath: at("a.txt"), ok: true },
    ]);
    expect(read("a.txt")).toBe("old");
  });

  // In a one-line text the user's edit cannot be set apart from the turn's, so the file is refused
  // and left. The other file of the turn is not held up by that and is removed.
  it("never writes over what somebody else wrote since", async () => {
    put("a.txt", "old");
    write("t1", "a.txt", "new");
    write("t1", "b.txt", "new");
    put("a.txt", "edited by hand");
    const refused = { filePath: at("a.txt"), ok: false, error: "FILE_CHANGED_SINCE" };
    await expect(changes.rejectChange("s1", at("a.txt"), anywhere)).rejects.toThrow("FILE_CHANGED_SINCE");
    expect(await changes.revertTurnChanges("s1", "t1", anywhere)).toEqual([
      refused,
      { filePath: at("b.txt"), ok: true, became: "removed" },
    ]);
    expect([read("a.txt"), read("b.txt")]).toEqual(["edited by hand", null]);

    // Throws the error of a full disk from the first callback that a reject needs. The test only
    // cares that the system's code ENOSPC is answered as DISK_FULL, wherever it comes up.
    const onFullDisk = {
      ...anywhere,
      resolvePath() {
        throw Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC" });
      },
    };
    await expect(changes.rejectChange("s1", at("a.txt"), onFullDisk)).rejects.toThrow("DISK_FULL");

    // After the revert had removed the file, the user made another one under its name. Undoing the
    // revert would write over it, so it fails and leaves the file.
    put("b.txt", "mine now");
    expect(await changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ ok: false });
    expect(read("b.txt")).toBe("mine now");
  });

  // An undo may succeed in part. What could not be written stays ready for the next try, what was
  // written does not come up again, and once all is back there is nothing more to undo. After that
  // the turn can be reverted afresh.
  it("undoes a revert once, and keeps what could not be written for another try", async () => {
    put("a.txt", "old");
    write("t1", "a.txt", "new");
    write("t1", "b.txt", "new");
    await changes.revertTurnChanges("s1", "t1", anywhere);
    // Refuses the path of the first file and lets the second one through, to make the first undo
    // stop halfway.
    const onlyB = {
      ...anywhere,
      resolvePath: (filePath: string) => (filePath.endsWith("b.txt") ? filePath : null),
    };
    expect(await changes.undoRevertTurn("s1", "t1", onlyB)).toEqual({
      ok: false,
      results: [
        { filePath: at("b.txt"), ok: true },
        { filePath: at("a.txt"), ok: false, error: "PATH_OUTSIDE_PROJECT" },
      ],
    });
    expect(await changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ ok: true });
    expect([read("a.txt"), read("b.txt")]).toEqual(["new", "new"]);
    expect(await changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ error: "NOTHING_TO_UNDO" });

    expect(await changes.revertTurnChanges("s1", "t1", anywhere)).toMatchObject([{ ok: true }, { ok: true }]);
    expect([read("a.txt"), read("b.txt")]).toEqual(["old", null]);
  });

  // The new instance knows the turn only by the record that the caller passes in. It must be
  // enough for other bytes than UTF-8, for a byte order mark and for 5001 lines, but a file edited
  // by hand afterwards is still refused.
  it("takes a turn from before a restart back by its record, where that holds the whole file", async () => {
    const long = "line\n".repeat(5001);
    const before = {
      "a.txt": "one\ntwo\n",
      "latin1.txt": LATIN1,
      "marked.txt": "\uFEFFold",
      "long.txt": long,
      "edited.txt": "old",
    };
    for (const [name, content] of Object.entries(before)) {
      put(name, content);
      write("t1", name, "one\n2\n");
    }
    write("t1", "a.txt", "one\n2\nthree");
    // A new file without any content is a change too. It has to be in the record, or the revert
    // would leave it behind.
    write("t1", "new.txt", "");
    put("edited.txt", "edited by hand");
    const record = changes.getDiffsForTurn("s1", "t1");

    // The old instance is not closed here, so the test does not depend on anything that an orderly
    // end would write.
    changes = start();
    // The record as it was read before the restart. The revert gets it through this callback when
    // its own memory has nothing on the turn.
    const options = { ...anywhere, recorded: () => ({ changes: record }) };
    const results = await changes.revertTurnChanges("s1", "t1", options);
    expect(results.map(({ filePath, error }) => [path.basename(filePath), error])).toEqual([
      ["a.txt", undefined],
      ["latin1.txt", undefined],
      ["marked.txt", undefined],
      ["long.txt", undefined],
      ["edited.txt", "FILE_CHANGED_SINCE"],
      ["new.txt", undefined],
    ]);
    expect([read("a.txt"), read("edited.txt"), read("new.txt")]).toEqual([
      "one\ntwo\n",
      "edited by hand",
      null,
    ]);
    expect(readFileSync(at("latin1.txt"))).toEqual(LATIN1);
    // Runs on the new instance and without the record: the revert itself has kept what is needed
    // to undo it.
    expect(await changes.undoRevertTurn("s1", "t1", anywhere)).toMatchObject({ ok: true });
    expect([read("a.txt"), read("new.txt")]).toEqual(["one\n2\nthree", ""]);
  });
});

it("follows a patch with its moves and deletions, and takes all of it back", async () => {
  for (const name of ["draft.md", "old.md"]) put(name, name);
  const patchText =
    "*** Begin Patch\n*** Update File: draft.md\n*** Move to: plan.md\n@@\n*** Delete File: old.md\n*** End Patch";
  // A patch names its files inside its text. Both ends of the move and the deleted file must be
  // found there before it runs, since afterwards two of the three no longer exist to be read.
  changes.captureBeforeSnapshot("s1", "patch", "apply_patch", { patchText });
  for (const name of ["draft.md", "old.md"]) rmSync(at(name));
  put("plan.md", "plan");
  changes.emitDiffForTool("s1", "patch", "t1");
  const statuses = changes.getDiffsForTurn("s1", "t1").map(({ fileName, status }) => `${fileName} ${status}`);
  // The order is that of the patch: the old name, the new name, then the deletion. The revert goes
  // through the three entries and ends with both old files and without the new one.
  expect(statuses).toEqual(["draft.md deleted", "plan.md added", "old.md deleted"]);
  await changes.revertTurnChanges("s1", "t1", anywhere);
  expect(["draft.md", "plan.md", "old.md"].map(read)).toEqual(["draft.md", null, "old.md"]);
});

// Two bases exist for one change. A reject goes back to the state that was accepted last,
// "accepted", and a revert goes to the start of the turn, "old". In `ToolChanges` they are the
// `accepted` and `original` of the change.
it("rejects back to what was accepted last, and reverts the turn to its start", async () => {
  put("a.txt", "old");
  write("t1", "a.txt", "accepted");
  changes.removeAcceptedDiff("s1", at("a.txt"));
  write("t1", "a.txt", "too much");
  expect(diffOf("a.txt")?.diff[0]).toEqual({ type: "del", content: "accepted" });
  await changes.rejectChange("s1", at("a.txt"), anywhere);
  expect(read("a.txt")).toBe("accepted");
  await changes.revertTurnChanges("s1", "t1", anywhere);
  expect(read("a.txt")).toBe("old");
});

// Four files, of which one was accepted and one rejected before the end. Only the two that nobody
// has judged may come up again, with their line counts, and they must still be able to go back.
it("has after a restart still up for review what turns have changed and nobody has judged", async () => {
  for (const name of ["a.txt", "b.txt", "c.txt", "d.txt"]) put(name, "old");
  write("t1", "a.txt", "new");
  for (const name of ["b.txt", "c.txt", "d.txt"]) write("t2", name, "new");
  changes.removeAcceptedDiff("s1", at("b.txt"));
  await changes.rejectChange("s1", at("c.txt"), anywhere);
  const record = changes.getDiffsForTurn("s1", "t2");
  changes.close();
  // Where an earlier version has left it.
  mkdirSync(sessionGuideDir("s1"), { recursive: true });
  // Moves the stored list to the older place and name, so that the start has to find it there.
  renameSync(openChangesPath("s1"), path.join(sessionGuideDir("s1"), "open-changes.json"));

  changes = start();
  const stats = { adds: 1, dels: 1 };
  expect(changes.openChanges("s1")).toMatchObject(
    ["a.txt", "d.txt"].map((fileName) => ({ fileName, stats })),
  );
  await changes.rejectChanges("s1", [at("a.txt"), at("d.txt")], anywhere);
  expect(["a.txt", "d.txt"].map(read)).toEqual(["old", "old"]);
  // What was accepted still belongs to the turn.
  const options = { ...anywhere, recorded: () => ({ changes: record }) };
  // The reject of the others has not touched the accepted file. With the record passed in, the
  // revert of its turn still reaches it.
  await changes.revertTurnChanges("s1", "t2", options);
  expect(read("b.txt")).toBe("old");
});

// The blank lines keep the three changes apart, so that each can be taken out alone. "baker.txt"
// goes through "1", "2" and "3" in three turns; taking back "t1 again" removes the last two and
// leaves the "1" of "t0". "notes.txt" was only touched by "t0" and does not move at all.
it("takes back together what all attempts at a request have done, also after a restart, and nothing else", async () => {
  const names = ["adams.txt", "baker.txt", "clark.txt", "notes.txt"];
  for (const name of names) put(name, "one\n\ntwo\n\nthree\n");
  for (const name of ["baker.txt", "notes.txt"]) write("t0", name, "1\n\ntwo\n\nthree\n");
  for (const name of ["adams.txt", "baker.txt"]) write("t1", name, `${read(name)}`.replace("two", "2"));
  changes.openChanges("s1");
  changes.close();
  changes = start();
  for (const name of ["baker.txt", "clark.txt"])
    write("t1 again", name, `${read(name)}`.replace("three", "3"));
  // The change was made by the second attempt but is shown under the first turn of the same
  // request, which was recorded before the restart.
  expect(diffOf("clark.txt")?.firstTurnId).toBe("t1");
  await changes.rejectChanges("s1", names.map(at), { ...anywhere, turnId: "t1 again" });
  const [old, ofEarlier] = ["one\n\ntwo\n\nthree\n", "1\n\ntwo\n\nthree\n"];
  expect(names.map(read)).toEqual([old, ofEarlier, old, ofEarlier]);
});

it("goes back to what the user has saved just before a command, or while that waited for them", async () => {
  put("plan.xlsx", "\0old");
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const command = { id: "bash", name: "bash", input: { command: "node set.js plan.xlsx sums.json" } };
  // The call is noted as begun before the user saves, although the command itself is held only
  // later. The time of the call alone would therefore give the user's save to the command.
  const begun = { ...command, startedAt: Date.now() };
  await pause(20);
  put("plan.xlsx", "\0old, mine");
  await pause(20);
  // A tool that was called with it has ended.
  changes.emitDiffForTool("s1", "write", "t1", { calls: changingCalls([begun]) });
  // Only now does the command begin. What stands here, the user's version, is the state to go back
  // to, and not the older one from the start of the turn.
  const end = await changes.holdUnkept(folder, [], {
    sessionId: "s1",
    turnId: "t1",
    turnStartedAt,
    ...command,
  });
  await pause(20);
  put("plan.xlsx", "\0old, mine, and the assistant's");
  await end();
  const calls = changingCalls([{ ...begun, endedAt: Date.now() }]);
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => null, calls, names: () => true });
  await changes.rejectChange("s1", at("plan.xlsx"), anywhere);
  expect(read("plan.xlsx")).toBe("\0old, mine");
});

// Four ways to get a base within a turn: accepting a changed file, accepting a new one, a text
// that the user wrote between two writes, and bytes that are no UTF-8. After "second" each must go
// back to that base and not to "old" or to nothing.
it("goes back after a restart too to what the user has accepted or written during the turn", async () => {
  const names = ["accepted.txt", "new.txt", "mine.txt", "mine.xlsx"];
  for (const name of names) {
    if (name !== "new.txt") put(name, "old");
    write("t1", name, "first");
    if (name.startsWith("mine")) put(name, name === "mine.txt" ? "mine" : LATIN1);
    else changes.removeAcceptedDiff("s1", at(name));
    write("t1", name, "second");
  }
  // Two restarts, since what was read from the stored list has to be written into it again without
  // losing the base.
  for (let restarts = 0; restarts < 2; restarts += 1) {
    changes.openChanges("s1");
    changes.close();
    changes = start();
  }
  await changes.rejectChanges("s1", names.map(at), anywhere);
  expect(names.map((name) => readFileSync(at(name)))).toEqual(
    ["first", "first", "mine", LATIN1].map((content) => Buffer.from(content)),
  );
});

// Three turns work on a file, and the last one writes the first text again. Without work of the
// user all three are told as settled. With a line of theirs that the last write dropped, they stay
// open, so that the user can still judge the loss. With that line kept, they are settled again.
it("leaves nothing to judge when a turn undoes what earlier ones did, unless the user's work has gone with it", async () => {
  const rest = "\nwith\nmore\n";
  for (const [name, users, left, isEnded] of [
    ["undone.txt", "", "", true],
    ["mine.txt", "mine\n", "", false],
    ["beside.txt", "mine\n", "mine\n", true],
  ] as const) {
    const turns = [1, 2, 3].map((number) => `${name} ${number}`) as [string, string, string];
    put(name, `old${rest}`);
    write(turns[0], name, `changed${rest}`);
    write(turns[1], name, `changed more${rest}`);
    if (users) put(name, `changed more${rest}${users}`);
    write(turns[2], name, `old${rest}${left}`);
    await endToolTurn(turns[2]);
    // Picks out the turns that the page was told of as being back, for this file alone. It must
    // name each of the three once and in order.
    const told = pushed.flatMap(({ turnId, isBack }) => (isBack && turnId.startsWith(name) ? turnId : []));
    expect(told).toEqual(isEnded ? turns : []);
  }
  expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(Array(3).fill("mine.txt"));
});

// The first turn made the file and the second deleted it, so against the start nothing is left. It
// is still offered as deleted, because the user may want it back, and goes from the list once a
// later turn has changed something.
it("lets a file that an earlier turn has made and the latest one has deleted come back, until another one changes something", async () => {
  write("t1", "revised.txt", "tracked changes");
  await runTurn("t2", () => {
    rmSync(at("revised.txt"));
    put("chapter.txt", "merged");
    put("scratch.txt", "1");
    // Made and removed within the same command: it never shows up.
    rmSync(at("scratch.txt"));
  });
  const listed = () => changes.openChanges("s1").map(({ fileName, status }) => `${fileName} ${status}`);
  expect(listed().sort()).toEqual(["chapter.txt added", "revised.txt deleted"]);
  changes.close();
  changes = start();
  const rejected = await changes.rejectChanges("s1", [at("revised.txt"), at("chapter.txt")], anywhere);
  expect(rejected.map(({ ok }) => ok)).toEqual([true, true]);
  expect(["revised.txt", "chapter.txt"].map(read)).toEqual(["tracked changes", null]);

  write("t3", "draft.txt", "draft");
  // The same once more, but now another turn follows. The deletion is listed no longer, and only
  // the file that was written anew remains.
  await runTurn("t4", () => rmSync(at("draft.txt")));
  changes.close();
  changes = start();
  write("t5", "chapter.txt", "written anew");
  await endToolTurn("t5");
  expect(listed()).toEqual(["chapter.txt added"]);
});

// The first turn edits, creates, renames and edits the renamed file, and another one goes on with
// the new file, which gives five entries. When a later turn restores the old files and deletes the
// new ones, all five must go, whether commands did it in one sweep or tools file by file.
it.each(["commands", "tools"])(
  "lists nothing when %s have undone a turn, the files it had made among them",
  async (by) => {
    put("cart.js", "cart");
    put("contract.txt", "signed");
    await runTurn("t1", () => {
      put("cart.js", "cart, split");
      put("prices.js", "prices");
      renameSync(at("contract.txt"), at("2027.txt"));
      put("2027.txt", "signed, and changed");
    });
    write("t1b", "prices.js", "more prices");
    expect(changes.openChanges("s1")).toHaveLength(5);
    if (by === "commands")
      await runTurn("t2", () => {
        for (const name of ["prices.js", "2027.txt"]) rmSync(at(name));
        put("cart.js", "cart");
        put("contract.txt", "signed");
      });
    else {
      // A deletion by a tool: captured while the file is there, emitted when it is gone.
      for (const name of ["prices.js", "2027.txt"]) {
        changes.captureBeforeSnapshot("s1", name, "apply_patch", { filePath: at(name) });
        rmSync(at(name));
        changes.emitDiffForTool("s1", name, "t2");
      }
      write("t2", "cart.js", "cart");
      write("t2", "contract.txt", "signed");
      await endToolTurn("t2");
    }
    expect(changes.openChanges("s1").map(({ fileName, turnId }) => `${turnId} ${fileName}`)).toEqual([]);
  },
);

// The second turn puts the first file back to its very first text and changes the other one
// further. As long as the second file is open, the first stays listed too: taking back only this
// turn has to bring "20 points" back in both, or they would no longer fit together.
it.each(["commands", "tools"])(
  "takes the latest task back as a whole where %s have put one file back and gone on with another",
  async (by) => {
    const names = ["key.txt", "paper.txt"];
    const change = async (turnId: string, ...contents: string[]) => {
      // Makes the same change through either way of writing: the command row passes `put`, the
      // tool row a function that records each write.
      const make = (act: typeof put) => () => {
        for (const [index, name] of names.entries()) act(name, contents[index] ?? "");
      };
      if (by === "commands") return runTurn(turnId, make(put));
      make((name, content) => write(turnId, name, String(content)))();
      await endToolTurn(turnId);
    };
    const listed = () => [...new Set(changes.openChanges("s1").map(({ fileName }) => fileName))].sort();
    for (const name of names) put(name, "24 points");
    await change("t1", "20 points", "20 points, one question more");
    await change("t2", "24 points", "24 points, new words");
    changes.close();
    changes = start();
    await changes.endCommitted("s1");
    expect(listed()).toEqual(names);
    await changes.rejectChanges("s1", names.map(at), { ...anywhere, turnId: "t2" });
    expect(names.map(read)).toEqual(["20 points", "20 points, one question more"]);

    // The same change again, but now the other file is accepted. Nothing of the turn waits any
    // more, so the first file has no reason to be listed either.
    await change("t3", "24 points", "24 points, new words");
    changes.removeAcceptedDiff("s1", at("paper.txt"));
    await changes.endCommitted("s1");
    expect(listed()).toEqual([]);
  },
);

describe("taking back all that waits", () => {
  // Replaces the first occurrence only, in what stands on the disk at that moment, so that changes
  // of the turns and of the user build on each other.
  const sub = (name: string, from: string, to: string) => put(name, `${read(name)}`.replace(from, to));
  const rejectAll = () => {
    const files = new Set(changes.openChanges("s1").map(({ filePath }) => filePath));
    return changes.rejectChanges("s1", [...files], anywhere);
  };

  // Takes several turns back in one go. One file was changed twice and reaches its first text, one
  // was made on the way and disappears, and the line that the user added to the third stays.
  it("brings all files to the state before the first task, and keeps what the user has written", async () => {
    const old = "de 490\n\nrate()\n";
    for (const name of ["rates.js", "README.md"]) put(name, old);
    for (const name of ["rates.js", "README.md"]) write("t1", name, old.replace("490\n", "490\nch 1490\n"));
    write("t2", "rates.js", `${read("rates.js")}`.replace("rate()", "rateFor()"));
    write("t2", "rates.test.js", "test");
    put("README.md", `${read("README.md")}mine\n`);
    await rejectAll();
    expect(["rates.js", "README.md", "rates.test.js"].map(read)).toEqual([old, `${old}mine\n`, null]);
  });

  // The first turn adds "if (over)" and "throw", the user writes a line near them, and the second
  // turn takes both out again. Undoing the second turn on its own would bring them back for a
  // moment; the result must show neither of them, and the user's line has to stand above `rate()`.
  it.each([
    ["below it", "rate()", "", []],
    ["in its middle", "throw", "", []],
    ["in its middle, and more done since", "throw", "usd 990\n", ["rates.js"]],
  ])(
    "never brings back what the user has had taken out, with a line of their own %s",
    async (_, next, more, waiting) => {
      put("rates.js", "de 490\n\nrate()\n");
      await runCommandTurn("t1", () => {
        sub("rates.js", "rate()", "if (over)\nthrow\nrate()");
        put("rates.test.js", "test");
      });
      sub("rates.js", next, `mine\n${next}`);
      await runCommandTurn("t2", () => {
        for (const line of ["if (over)\n", "throw\n"]) sub("rates.js", line, "");
        // In the last row the second turn also adds a line of its own. It stays in the file after
        // the reject, and the file stays on the list, as opposed to losing the user's line or
        // bringing the old ones back.
        if (more) sub("rates.js", "\n\n", `\n${more}\n`);
        rmSync(at("rates.test.js"));
      });
      await rejectAll();
      expect(["rates.js", "rates.test.js"].map(read)).toEqual([`de 490\n${more}\nmine\nrate()\n`, null]);
      expect([...new Set(changes.openChanges("s1").map(({ fileName }) => fileName))]).toEqual(waiting);
    },
  );
});

// Both files see the same contents: "old", "first", "in between", and then a tool's "in between,
// more". What differs is whether a command ran that can account for "in between". Without one it
// is the user's, and a revert to "old" is refused; a reject goes back to it.
it("keeps what the user wrote between two changes of a turn, but not what a command did there", async () => {
  for (const [name, ranBetween] of [
    ["mine.txt", false],
    ["formatted.txt", true],
  ] as const) {
    put(name, "old");
    write("t1", name, "first");
    put(name, "in between");
    // Passed along with the tool call below. In `ToolChanges`, `callAt` looks among these for one
    // that could have made the difference between what the turn left and what the tool found.
    const calls = ranBetween ? [{ id: "bash", startedAt: Date.now(), endedAt: Date.now() + 1000 }] : [];
    changes.captureBeforeSnapshot("s1", name, "edit", { filePath: at(name) });
    put(name, "in between, more");
    changes.emitDiffForTool("s1", name, "t1", { calls });
  }
  const record = changes.getDiffsForTurn("s1", "t1");
  const undone = [
    { filePath: at("mine.txt"), ok: false, error: "FILE_CHANGED_SINCE" },
    { filePath: at("formatted.txt"), ok: true },
  ];
  expect(await changes.revertTurnChanges("s1", "t1", anywhere)).toEqual(undone);
  expect(read("formatted.txt")).toBe("old");
  await changes.rejectChange("s1", at("mine.txt"), anywhere);
  expect(read("mine.txt")).toBe("in between");

  for (const name of ["mine.txt", "formatted.txt"]) put(name, "in between, more");
  // After the restart the difference between the two files has to be read out of the record, where
  // the user's part must have been noted as well.
  changes = start();
  const options = { ...anywhere, recorded: () => ({ changes: record }) };
  expect(await changes.revertTurnChanges("s1", "t1", options)).toEqual(undone);
});

// The zero byte makes the content something that cannot be put together line by line, so a reject
// can only go back to whole states. The user saved between two writes of the same turn: the first
// reject stops at their version, and a further one goes all the way.
it("takes only the later half of a turn's work back where the user has saved a letter in between, and the rest when told again", async () => {
  const name = "statutes.docx";
  put(name, "\0old");
  write("t0", name, "\0old, title");
  write("t1", name, "\0old, title, clause");
  put(name, "\0old, title, clause, mine");
  write("t1", name, "\0old, title, clause, mine, numbers");
  const reject = async () => {
    const [result] = await changes.rejectChanges("s1", [at(name)], anywhere);
    const open = changes.openChanges("s1").map(({ turnId }) => turnId);
    return { result, open, now: read(name) };
  };
  // "half" together with the turn tells that its earlier part is still there. The entry of that
  // turn stays open, as does the one of the turn before.
  const half = {
    result: { filePath: at(name), ok: true, became: "half", turns: ["t1"] },
    open: ["t0", "t1"],
    now: "\0old, title, clause, mine",
  };
  const since = Date.now();
  expect(await reject()).toEqual(half);
  // The page hears first that the change is undone and then that the rest of the turn is open
  // again, now marked as lying before something that the user wrote.
  expect(pushed.slice(-2)).toMatchObject([{ isUndone: true }, { turnId: "t1", userWork: "between" }]);
  expect(pushed.at(-1)?.isUndone).toBeUndefined();
  // "Undo" brings the whole turn's work back, and all of it waits for the user again.
  put(name, "\0old, title, clause, mine, numbers");
  changes.endRestored(folder, since);
  expect(await reject()).toEqual(half);
  changes.close();
  changes = start();
  // The reject is told for the second time now, with a restart in between, so it takes the rest
  // along: the user's save in the middle goes too, and nothing remains open.
  expect(await reject()).toEqual({
    result: { filePath: at(name), ok: true },
    open: [],
    now: "\0old",
  });
});

// The command has no bounds in time, so time gives no hint. The same file is judged twice, and the
// only difference is the owner file beside it: without it nothing speaks for the user, with it
// they may have had a part.
it("takes a letter that a long command has changed for partly the user's only while somebody has it open", () => {
  const command = { id: "bash", startedAt: 0, endedAt: Number.POSITIVE_INFINITY };
  const save = () => put("letter.docx", "PK\u0003\u0004 [Content_Types].xml");
  save();
  expect(usersPartIn(command, at("letter.docx"), true)).toBeUndefined();
  put("~$letter.docx", "");
  save();
  expect(usersPartIn(command, at("letter.docx"), true)).toBe("perhaps");
});

// The user wrote "mine" after the first turn, and three more turns followed. These three can go,
// which leads back to "mine"; the first one lies under the user's text and cannot. The answer
// tells both in advance: the turns that go and the error that the rest would meet.
it("foretells whose work goes where the user has written between the turns, and that the rest can't go next", async () => {
  put("letter.txt", "old");
  write("t1", "letter.txt", "first");
  put("letter.txt", "mine");
  for (const turnId of ["t1 again", "t2", "t3"]) write(turnId, "letter.txt", turnId);
  const filePath = at("letter.txt");
  const restError = "FILE_CHANGED_SINCE";
  const reject = (more: object) => changes.rejectChanges("s1", [filePath], { ...anywhere, ...more });
  expect(await reject({ isTrial: true })).toEqual([
    { filePath, ok: true, became: "partly", turns: ["t3", "t2", "t1 again"], restError },
  ]);
  // For the latest turn alone the answer has no `restError`, as the ones below it could still go
  // next.
  expect(await reject({ turnId: "t3" })).toEqual([{ filePath, ok: true }]);
  expect([await reject({}), await reject({})]).toMatchObject([
    [{ ok: true, restError }],
    [{ error: restError }],
  ]);
  expect(read("letter.txt")).toBe("mine");
});

// The same with a single turn asked for: the turn goes, and the answer already tells that the one
// before could not follow, since the user's text lies between them.
it("foretells of one task too that what an earlier one has done could not go next", async () => {
  put("letter.txt", "old");
  write("t1", "letter.txt", "first");
  put("letter.txt", "mine");
  write("t2", "letter.txt", "second");
  const filePath = at("letter.txt");
  expect(await changes.rejectChanges("s1", [filePath], { ...anywhere, turnId: "t2" })).toEqual([
    { filePath, ok: true, restError: "FILE_CHANGED_SINCE" },
  ]);
});

// The user replaced the whole text of a new file. A command added a line to that and a tool
// another one. The reject must end at the user's text, and must not delete the file on the ground
// that the turn had made it.
it("keeps a new file to which the user has written, also after a command and a tool have gone on with it", async () => {
  await versions.captureBaseline(folder);
  // The system's clock for files may be a tick behind.
  await pause(20);
  write("t1", "new.md", "draft\n");
  put("new.md", "mine\n");
  const { calls } = await run("bash", "t1", () => put("new.md", "mine\nsorted\n"));
  changes.captureBeforeSnapshot("s1", "edit", "edit", { filePath: at("new.md") });
  put("new.md", "mine\nsorted\nmore\n");
  // The command's call is passed in, so what the tool found, which differs from the turn's own
  // last write, can be put down to the command and not to the user once more.
  changes.emitDiffForTool("s1", "edit", "t1", { calls });
  await changes.rejectChange("s1", at("new.md"), anywhere);
  expect(read("new.md")).toBe("mine\n");
});

describe("what the user types while a task runs stays in its place when the assistant's changes go", () => {
  const plan = (...lines: readonly string[]) => lines.join("\n");

  // Each row holds the text before the turn, after it, and with the user's line, and then what has
  // to remain. The cases turn on line ends: a missing one, a byte order mark with CRLF, a change
  // of all line ends at once, and mixed ends. The user's line must take the line end of the text
  // that comes back.
  it.each([
    ["at the end of a file without a line end", ["one\ntwo", "one\n2", "one\n2\nmine"], "one\ntwo\nmine"],
    [
      "in a file as Windows saves it",
      ["\uFEFFa\r\nb\r\nc\r\n", "\uFEFFa\r\nB\r\nc\r\n", "\uFEFFa\r\nB\r\nc\r\nmine\r\n"],
      "\uFEFFa\r\nb\r\nc\r\nmine\r\n",
    ],
    [
      "where a program has given every line another end",
      ["a\nb\nc\n", "a\r\nB\r\nc\r\n", "a\r\nB\r\nc\r\nmine\r\n"],
      "a\nb\nc\nmine\n",
    ],
    [
      "behind a line that a command has added with another end",
      ["a\r\nb\r\n", "a\r\nb\r\nnew\n", "a\r\nb\r\nnew\nmine\r\n"],
      "a\r\nb\r\nmine\r\n",
    ],
    [
      "above and below new lines",
      ["一\n二\n", "一\n甲\n二\n", "mine\n一\n甲\n二\nmine\n"],
      "mine\n一\n二\nmine\n",
    ],
  ])("%s", async (_where, [before = "", changed = "", typed = ""], left) => {
    put("计划.md", before);
    write("t1", "计划.md", changed);
    put("计划.md", typed);
    await changes.revertTurnChanges("s1", "t1", anywhere);
    expect(read("计划.md")).toBe(left);
    // The undo gives back exactly what the user had typed into the changed text, with its line
    // ends, and not a merged text that only reads the same.
    await changes.undoRevertTurn("s1", "t1", anywhere);
    expect(read("计划.md")).toBe(typed);

    // The assistant goes on after that, and the whole turn is taken back.
    put("计划.md", before);
    write("t2", "计划.md", changed);
    put("计划.md", typed);
    // Here the turn writes once more after the user did, so their line lies inside what the tool
    // wrote last. The whole turn can still go, and the result is the same as without the second
    // write.
    write("t2", "计划.md", `${typed}\nmore`);
    expect(await changes.revertTurnChanges("s1", "t2", anywhere)).toMatchObject([{ ok: true }]);
    expect(read("计划.md")).toBe(left);
  });

  // Mixes tools, commands, a job and the user in four files, then throws the memory away and
  // reverts by the record. It covers that a user's line survives before the first command, between
  // two commands and after the last one.
  it("also what a command has gone over, and files of theirs that it has changed", async () => {
    const names = ["计划.md", "photo.jpg", "tool.md", "neu.txt"];
    put("计划.md", plan("one", "two", "three"));
    put("photo.jpg", Buffer.from([0, 1, 2, 255]));
    put("tool.md", plan("one", "two", "three"));
    const baseline = await versions.captureBaseline(folder);
    const turnStartedAt = Date.now();
    const calls: ChangingCall[] = [];
    // Adds the id as a last line to each file, on the bytes, so that it also works for the
    // picture. The calls are gathered in order for the end of the turn.
    const addLine = async (id: string, files: readonly string[]) => {
      const work = () => {
        for (const name of files) put(name, Buffer.concat([readFileSync(at(name)), Buffer.from(`\n${id}`)]));
      };
      calls.push(...(await run(id, "t1", work)).calls);
    };
    write("t1", "tool.md", plan("one", "2", "three"));
    await pause(1100);
    put("计划.md", plan("mine", "one", "two", "three"));
    put("photo.jpg", Buffer.from([0, 1, 2, 3]));
    put("tool.md", plan("one", "2", "three", "mine"));
    put("neu.txt", "mine");
    // It does not find what it looks for any more.
    changes.captureBeforeSnapshot("s1", "edit", "edit", { filePath: at("计划.md") });
    changes.emitDiffForTool("s1", "edit", "t1", { hasFailed: true });
    // A background job is at work.
    put("prices.csv", "half");
    // The half-written table belongs to a job of this same turn. A command then adds to it, and
    // the revert removes the file: it was made by the turn from its first byte on.
    jobs = [jobWith({ turnId: "t1", outputFiles: [at("prices.csv")], begun: turnStartedAt })];
    await addLine("c1", [...names, "prices.csv"]);
    jobs = [];
    await pause(20);
    put("计划.md", `first\n${read("计划.md")}`);
    await addLine("c2", ["计划.md"]);
    // No command comes after this.
    await pause(20);
    put("计划.md", `last\n${read("计划.md")}`);
    await changes.takeFolderChanges("s1", {
      turnId: "t1",
      baseline: () => baseline,
      calls,
      names: () => true,
    });
    // The record alone has to carry whose line is whose.
    const record = changes.getDiffsForTurn("s1", "t1");
    changes = start();
    const options = { ...anywhere, recorded: () => ({ changes: record }) };
    const results = await changes.revertTurnChanges("s1", "t1", options);
    expect(results.filter(({ ok }) => !ok)).toEqual([]);
    // In the plan the three lines of the user remain and both lines of the commands are gone. The
    // picture returns to the four bytes that the user saved, not to the older ones from the
    // baseline, and the user's new file loses only the added line.
    expect(names.map(read)).toEqual([
      plan("last", "first", "mine", "one", "two", "three"),
      "\0\u0001\u0002\u0003",
      plan("one", "two", "three", "mine"),
      "mine",
    ]);
    expect(read("prices.csv")).toBeNull();
    // After a crash only the folder tells how the turn had found it.
    const found = await versions.baselineAt(folder, Date.now(), "t1");
    expect(found?.revisionId).toBe(versions.baselineOf(folder, "t1")?.revisionId);
  });
});

// Files that git ignores are brought back although no commit has them. The record of the turn may
// hold their names and fates but none of their text, because it is kept with the conversation.
it("brings back what git ignores and a program has emptied or deleted, and stores none of its words with the turn", async () => {
  const orders = JSON.stringify(Array.from({ length: 50 }, (_, number) => ({ number })));
  put(".gitignore", "*.json\n*.log\n*.mov\n");
  // No memory takes it in.
  put("film.mov", "");
  // A file of two gibibytes by length without its data being written. It can only be brought back
  // by a way that does not read it into memory.
  truncateSync(at("film.mov"), 2 ** 31);
  for (const name of ["orders.json", "later.json"]) put(name, orders);
  for (const name of [".env", "server.log"]) put(name, "KEY=1\n");
  const baseline = await versions.captureBaseline(folder);
  await versions.holdUnkept(folder, [], { turnId: "t1", turnStartedAt: baseline.capturedAt });
  const startedAt = Date.now();
  for (const name of ["orders.json", "later.json"]) put(name, "[]");
  put("server.log", "KEY=2\n");
  for (const name of [".env", "film.mov"]) rmSync(at(name));
  const input = { command: "node tidy.js orders.json later.json server.log" };
  const calls = [{ id: "bash", startedAt, endedAt: Date.now() + 1000, input }];
  await changes.takeFolderChanges("s1", {
    turnId: "t1",
    baseline: () => baseline,
    calls,
    names: () => false,
  });
  const record = changes.getDiffsForTurn("s1", "t1");
  expect(Object.fromEntries(record.map(({ fileName, status }) => [fileName, status]))).toEqual({
    ".env": "deleted",
    "film.mov": "deleted",
    "orders.json": "modified",
    "later.json": "modified",
    "server.log": "modified",
  });
  // Neither the setting nor the words of the orders may stand anywhere in the serialized record.
  expect(JSON.stringify(record)).not.toMatch(/KEY|number/);

  // The user goes on with one of the emptied files before the revert. It is the only one to be
  // refused, and its text stays.
  put("later.json", "[mine]");
  // Another turn has begun, and the application was started anew.
  await versions.captureBaseline(folder);
  // A further turn has begun its own hold in the meantime. What was kept for the first turn must
  // outlast that as well as the restart.
  await versions.holdUnkept(folder, [], { turnId: "t2", turnStartedAt: Date.now() });
  changes = start();
  const results = await changes.revertTurnChanges("s1", "t1", {
    ...anywhere,
    recorded: () => ({ changes: record }),
  });
  expect(results.filter(({ ok }) => !ok)).toEqual([
    { filePath: at("later.json"), ok: false, error: "FILE_CHANGED_SINCE" },
  ]);
  expect([".env", "orders.json", "later.json", "server.log"].map(read)).toEqual([
    "KEY=1\n",
    orders,
    "[mine]",
    "KEY=1\n",
  ]);
  expect(statSync(at("film.mov")).size).toBe(2 ** 31);
});

// A build rewrites thirty ignored object files at once, and listing them would bury what matters.
// The two settings files and the table are listed, while "same.csv", written again with equal
// content, is not.
it("brings settings back that commands have written over, also where a tool has gone on with them, and lists no build's files", async () => {
  const objects = Array.from({ length: 30 }, (_, number) => `${number}.o`);
  const files = {
    ".gitignore": "*.o\n*.csv\n",
    ".env": "KEY=mine\n",
    ".env.example": "KEY=\n",
    ".env.test": "PORT=1\n",
    "orders.csv": "1\n",
    "same.csv": "1\n",
    ...Object.fromEntries(objects.map((name) => [name, "old"])),
  };
  for (const [name, content] of Object.entries(files)) put(name, content);
  const baseline = await versions.captureBaseline(folder);
  const { calls } = await run("bash", "t1", () => {
    put(".env", "KEY=\n");
    put(".env.test", "PORT=2\n");
    put("orders.csv", "1\n2\n");
    put("same.csv", "1\n");
    for (const name of objects) put(name, "new");
  });
  // The tool goes on with what the command left there. The change has to reach back before the
  // command, to the user's key, and not to the emptied line that the tool found.
  write("t1", ".env", "KEY=theirs\n");
  const work = { turnId: "t1", baseline: () => baseline, calls, names: () => false };
  await changes.takeFolderChanges("s1", work);
  const changed = [".env", ".env.test", "orders.csv"];
  const open = async () => {
    await changes.endCommitted("s1");
    return changes.openChanges("s1").map(({ fileName }) => fileName);
  };
  expect((await open()).sort()).toEqual(changed);
  // By the user's own hand.
  put(".env.test", "PORT=1\n");
  expect((await open()).sort()).toEqual([".env", "orders.csv"]);
  await versions.keepBeforeReject(folder);
  await changes.rejectChanges("s1", changed.map(at), anywhere);
  expect(changed.map(read)).toEqual(["KEY=mine\n", "PORT=1\n", "1\n"]);
});

it("brings rejected work back, but not over what somebody has written since", async () => {
  for (const name of ["letter.txt", "budget.csv", "old.txt", "gone.txt"]) put(name, `${name}, as it was\n`);
  const baseline = await versions.captureBaseline(folder);
  const { calls } = await run("bash", "t1", () => {
    for (const name of ["letter.txt", "budget.csv", "new.txt", "plan.txt"])
      put(name, `${name}, by the task\n`);
    renameSync(at("old.txt"), at("moved.txt"));
    rmSync(at("gone.txt"));
  });
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  const names = ["letter.txt", "budget.csv", "new.txt", "plan.txt", "old.txt", "moved.txt", "gone.txt"];
  // What each file held after the task, with null for those that it moved away or deleted. The
  // undo is measured against this.
  const made = names.map(read);
  // Has to be taken before the reject: the revision is the state with the task's work in it, and
  // so the one that an undo can go back to.
  const { revision } = await versions.keepBeforeReject(folder);
  const open = changes.openChanges("s1").map(({ filePath }) => filePath);
  await changes.rejectChanges("s1", open, anywhere);
  expect(names.map(read)).toEqual([
    ...["letter.txt, as it was\n", "budget.csv, as it was\n", null, null],
    ...["old.txt, as it was\n", null, "gone.txt, as it was\n"],
  ]);

  // The last argument answers, for a file, whether somebody has changed it since it was taken
  // back. Such files are left as they are and reported.
  const undo = () => versions.restore(folder, revision, names, (file) => !changes.isAsTakenBack(file));
  put("letter.txt", "letter.txt, as it was\nShe promised 9 January.\n");
  // The reject had removed this file, and the user has made another one of that name. It counts as
  // changed just like the letter that has a new line.
  put("plan.txt", "mine\n");
  const changedSince = ["letter.txt", "plan.txt"];
  const back = names.filter((name) => !changedSince.includes(name)).toSorted();
  const answer = await undo();
  expect(answer).toMatchObject({ ok: true, changedSince });
  expect("files" in answer && answer.files.toSorted()).toEqual(back);
  expect(names.map(read)).toEqual([
    ...["letter.txt, as it was\nShe promised 9 January.\n", made[1], made[2], "mine\n"],
    ...made.slice(4),
  ]);
  const params = { files: changedSince.join(", ") };
  // Asked a second time, only the two changed files are left to bring back, so the undo fails as a
  // whole and names them, instead of reporting a success that did nothing.
  await expect(undo()).rejects.toMatchObject({ code: "FILE_CHANGED_SINCE", params });
});

// The command leaves the marks of a conflict in two files and makes a third. A tool then writes
// all of them before the turn ends, so each change has an earlier part that only the command's
// call can explain.
it("takes back what a command did to a file before a tool changed it, and names each file once", async () => {
  for (const name of ["price.ts", "judged.ts"]) put(name, "ours\n");
  const baseline = await versions.captureBaseline(folder);
  const { calls } = await run("bash", "t1", () => {
    for (const name of ["price.ts", "judged.ts"])
      put(name, "<<<<<<< HEAD\nours\n=======\ntheirs\n>>>>>>> other\n");
    put("made.ts", "by the command\n");
  });
  await pause(20);
  // The user adds a line after the command and before the tool. It has to survive the reject even
  // though the tool's write contains it.
  put("price.ts", `${read("price.ts")}mine\n`);
  for (const name of ["price.ts", "judged.ts", "made.ts"]) {
    const patchText = `*** Begin Patch\n*** Update File: ${name}\n*** End Patch`;
    changes.captureBeforeSnapshot("s1", name, "apply_patch", { patchText });
    put(name, name === "price.ts" ? "both\nmine\n" : "both\n");
    changes.emitDiffForTool("s1", name, "t1", { calls });
  }
  changes.close();
  // As after a crash.
  await start().rejectChange("s1", at("price.ts"), anywhere);
  expect(read("price.ts")).toBe("ours\nmine\n");
  put("price.ts", "both\nmine\n");
  changes.removeAcceptedDiff("s1", at("judged.ts"));
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  // Each file comes up once, although a command and a tool both changed it. The price shows one
  // line added and one removed: from "ours" to "both", with the user's line counted on neither
  // side.
  expect(changes.getDiffsForTurn("s1", "t1")).toMatchObject([
    { filePath: at("judged.ts"), status: "modified" },
    { filePath: at("price.ts"), status: "modified", stats: { adds: 1, dels: 1 } },
    { filePath: at("made.ts"), status: "added" },
  ]);
  for (const name of ["price.ts", "made.ts"]) await changes.rejectChange("s1", at(name), anywhere);
  // The accepted file was not rejected and keeps "both". The revert of the turn then takes it back
  // behind the command to "ours".
  expect(["price.ts", "judged.ts", "made.ts"].map(read)).toEqual(["ours\nmine\n", "both\n", null]);
  await changes.revertTurnChanges("s1", "t1", anywhere);
  expect(read("judged.ts")).toBe("ours\n");
});

it("does not take for the agent's work what the user saves while a card is open", async () => {
  put("a.txt", "old");
  changes.captureBeforeSnapshot("s1", "tool", "edit", { filePath: at("a.txt") });
  put("a.txt", "saved by the user");
  // Reads the file again when the card is answered, so the base of the call is now what the user
  // has saved. As the tool then writes nothing, base and result have equal digests and no change
  // is recorded.
  changes.captureAgain("s1", "tool");
  changes.emitDiffForTool("s1", "tool", "t1");
  expect(changes.getDiffsForTurn("s1", "t1")).toEqual([]);

  // The engine refuses a change of a file that was saved while the call waited.
  changes.captureBeforeSnapshot("s1", "refused", "edit", { filePath: at("a.txt") });
  put("a.txt", "saved again");
  // The call failed, yet the file differs from what was read before it. `ToolChanges` records that
  // with "perhaps" and stores the present content as `rewritten`, because the call may have
  // written nothing and the text may be the user's.
  changes.emitDiffForTool("s1", "refused", "t1", { hasFailed: true });
  expect(changes.getDiffsForTurn("s1", "t1")).toMatchObject([{ userWork: "perhaps" }]);
  // The next call succeeds and finds `rewritten` set, so the earlier state counts as work of
  // others. That is why the reject goes back to "saved again" and not to the text before the
  // failed call.
  write("t1", "a.txt", "saved again, and changed");
  await changes.rejectChange("s1", at("a.txt"), anywhere);
  expect(read("a.txt")).toBe("saved again");

  // While the card of a mail or of a web system is open, and just after it, the user goes on with their own files.
  const others = ["mail_send_mail", "web_learned_crm_crm__add_order", "playwright_browser_click"];
  const writing = ["bash", "task", "mail_save_attachment", "tovix_pj_job_start", "strangers_tool"];
  const tools = ["question", "todowrite", ...others, ...writing].map((name) => ({
    ...{ id: name, name, startedAt: 1 },
  }));
  // The same tool counts or not by its input: a screenshot that is only shown writes nothing,
  // while one with a file name does.
  const picture = { name: "playwright_browser_take_screenshot", startedAt: 1 };
  const pictures = [
    { ...picture, id: "shown" },
    { ...picture, id: "saved", input: { filename: "quiz.png" } },
  ];
  expect(changingCalls([...tools, ...pictures]).map(({ id }) => id)).toEqual([...writing, "saved"]);
});

// The file changes 600 ms after `at0`, and the long call covers that time in each row. In the
// first row the short call starts at 900, which is too late. In the second it covers 100 to 700,
// but the long one names the file. In the last two rows both ran and the names do not decide, so
// nobody is given.
it.each<[string, string, number, number, string]>([
  ["that ran, though another began just behind it", "", 900, 1300, "long"],
  ["that names it", "node deck.cjs plan.txt", 100, 500, "long"],
  ["that nobody knows, where two ran and none names it", "", 100, 500, ""],
  ["that nobody knows, where both name it", "both: plan.txt", 100, 500, ""],
])("a file was made by the call %s", async (_, command, startedAfter, endedAfter, maker) => {
  put("plan.txt", "");
  const at0 = lastChangeOf(at("plan.txt")) - 600;
  const long = { id: "long", startedAt: at0 - 3000, endedAt: at0 + 3000, input: { command } };
  const input = command.startsWith("both") ? command : "";
  const short = { id: "short", startedAt: at0 + startedAfter, endedAt: at0 + endedAfter + 200, input };
  // The same two calls with the sides exchanged. When the call that did it belongs to the other
  // conversation, the answer is empty: a turn only ever hears of its own.
  const found = (calls: ChangingCall[], othersCalls: ChangingCall[]) =>
    callThatChanged(at("plan.txt"), { calls, othersCalls })?.id;
  expect([found([long], [short]), found([short], [long])]).toEqual([maker || undefined, undefined]);
});

// The user renames the folder after two commands have written into it. The changes have to be
// listed under the new paths and be undone there; writing to the old paths would bring a second
// folder into being.
it.each(["letters 2027", "post/letters"])(
  "takes what was written to files back in their place, though the user has made of their folder %s meanwhile",
  async (name) => {
    const names = ["a.docx", "b.docx", "c.txt", "d.txt"];
    for (const folder of ["letters", "post"]) mkdirSync(at(folder));
    for (const one of names) put(`letters/${one}`, `PK\0 ${one}, call 12`);
    const baseline = await versions.captureBaseline(folder);
    await pause(20);
    // One command renews the first file, another the next two, and the fourth stays as it was. It
    // is part of the reject below all the same and must come out unchanged.
    const renew = (one: string) => put(`letters/${one}`, `PK\0 ${one}, call 14`);
    const first = await run("first", "t1", () => renew("a.docx"));
    const second = await run("second", "t1", () => names.slice(1, 3).forEach(renew));
    renameSync(at("letters"), at(name));
    const calls = [...first.calls, ...second.calls];
    const work = { turnId: "t1", baseline: () => baseline, calls, names: () => false };
    await changes.takeFolderChanges("s1", work);
    const open = changes.openChanges("s1").map(({ filePath, status }) => [filePath, status]);
    expect(open.sort()).toEqual(names.slice(0, 3).map((one) => [at(`${name}/${one}`), "modified"]));
    await changes.rejectChanges(
      "s1",
      names.map((one) => at(`${name}/${one}`)),
      anywhere,
    );
    expect(names.map((one) => read(`${name}/${one}`))).toEqual(names.map((one) => `PK\0 ${one}, call 12`));
    // The old folder must not have been made again by the reject.
    expect(existsSync(at("letters"))).toBe(false);
  },
);

it("finds what it has changed, and takes that back, where the user or another conversation has only moved the file", async () => {
  const names = ["ledger.xlsx", "list.md"];
  // The second kind of file begins with bytes that keep it from being compared by lines, so both
  // kinds of content go through the same moves.
  const hold = (text: string) => names.map((name) => `${name.endsWith("md") ? "" : "PK\0 "}${text}\n`);
  const putAll = (text: string) => {
    for (const [index, content] of hold(text).entries()) put(names[index] ?? "", content);
  };
  putAll("two columns");
  await runCommandTurn("t1", () => {
    putAll("three columns");
    put("new.md", "made\n");
    put("later.md", "made too\n");
    put("copy.md", "made\n");
  });
  mkdirSync(at("2026"));
  // What the user writes later is another file, whatever it holds.
  rmSync(at("later.md"));
  put("2026/later.md", "made too\n");
  const all = [...names, "new.md"];
  const move = (from: string, to: string) => {
    for (const name of all) renameSync(at(`${from}${name}`), at(`${to}${name}`));
  };
  const listed = async () => {
    await changes.endCommitted("s1");
    return changes.openChanges("s1").map(({ filePath }) => path.relative(folder, filePath));
  };
  // Nor has one that is gone become another that the turn has made.
  rmSync(at("copy.md"));
  expect((await listed()).toSorted()).toEqual(all);
  // The same three files go into the folder, back, and in again, with a look after each step. The
  // list has to follow each time, so a place that was once noted as moved may not stick.
  move("", "2026/");
  expect((await listed()).toSorted()).toEqual(all.map((name) => `2026/${name}`));
  move("2026/", "");
  expect((await listed()).toSorted()).toEqual(all);
  move("", "2026/");
  // The restart comes while the files stand in the other folder, so the new instance has to find
  // them there from what was stored.
  changes.close();
  changes = start();
  const files = (await listed()).map(at);
  const results = await changes.rejectChanges("s1", files, anywhere);
  expect(results.map(({ error }) => error)).toEqual([undefined, undefined, undefined]);
  // The old contents come back where the files are now, the file that the turn had made is removed
  // there, and nothing appears in the old places.
  expect(names.map((name) => read(`2026/${name}`))).toEqual(hold("two columns"));
  expect([read("2026/new.md"), ...names.map(read)]).toEqual([null, null, null]);
});

// While commands of two conversations run, nobody can say which of them renamed the folder. The
// file inside may be listed as moved, but not as new, because taking back a new file would delete
// it.
it("takes no folder for new that has got another name while commands of two conversations ran", async () => {
  mkdirSync(at("staff/2026"), { recursive: true });
  put("staff/2026/wages.csv", "Ann;4200\n");
  const baseline = await versions.captureBaseline(folder);
  await pause(1100);
  const other = { sessionId: "s2", turnId: "t2", turnStartedAt: Date.now(), id: "other", input: {} };
  const end = await changes.holdUnkept(folder, [], other);
  const { calls } = await run("bash report.md", "t1", () => {
    renameSync(at("staff/2026"), at("wages"));
    put("report.md", "made");
  });
  await end();
  const work = { turnId: "t1", baseline: () => baseline, calls, names: () => false };
  await changes.takeFolderChanges("s1", work);
  const record = changes.getDiffsForTurn("s1", "t1");
  const added = record.filter(({ status, movedFrom }) => status === "added" && !movedFrom);
  expect(added.map(({ fileName }) => fileName)).toEqual(["report.md"]);
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  await changes.rejectChanges("s1", files, anywhere);
  // Leaves open whether the folder goes back or stays; the content has to be in one of the two
  // places.
  expect([read("wages/wages.csv"), read("staff/2026/wages.csv")]).toContain("Ann;4200\n");
});

// The call of the other conversation spans a reject that deletes a file, one that sets a file back
// to an earlier turn's text, and a write by a third turn. All of that falls into its time, and
// none of it is its work.
it.each([false, true])(
  "lets no other conversation's command have done what the user has taken back meanwhile, nor what is left (after a restart: %s)",
  async (isBrokenOff) => {
    write("t1", "quiz.txt", "1 + 1 = ?");
    const baseline = await versions.captureBaseline(folder);
    const startedAt = Date.now();
    await changes.rejectChange("s1", at("quiz.txt"), anywhere);
    write("t2", "names.txt", "Ann");
    write("t3", "names.txt", "Ben");
    await changes.rejectChange("s1", at("names.txt"), anywhere);
    write("t3", "left.txt", "as it is");
    const calls = [{ id: "bash", startedAt, endedAt: Date.now() + 100 }];
    // In the second row these three events have to be known from what was stored, since the
    // instance that saw them is gone.
    if (isBrokenOff) {
      changes.close();
      changes = start();
    }
    const work = { turnId: "other", baseline: () => baseline, calls, names: () => true, isBrokenOff };
    await changes.takeFolderChanges("s2", work);
    expect(changes.getDiffsForTurn("s2", "other").map(({ fileName }) => fileName)).toEqual([]);
    expect(read("names.txt")).toBe("Ann");
  },
);

// The folder sees four spells: nothing runs, a call of this turn, a call of the other
// conversation, and a job. The file from the first spell goes to nobody, and the second one's to
// this turn.
it("takes for a turn's work no file that the user, another conversation or a job may have made meanwhile", async () => {
  mkdirSync(at("docs"));
  put("docs/rules.md", "rule\n");
  const baseline = await versions.captureBaseline(folder);
  const first = { id: "first", startedAt: Date.now() - 10, endedAt: Date.now() };
  await pause(20);
  put("docs/mine.txt", "saved while nothing ran");
  await pause(1100);
  // Writes the files between two short waits and gives the bounds of that spell, which then serve
  // as a call or as the life of a job.
  const ranWhile = async (...names: string[]) => {
    const startedAt = Date.now();
    await pause(20);
    for (const name of names) put(name, "made");
    await pause(20);
    return { id: names.join(), startedAt, endedAt: Date.now() };
  };
  const toolCall = await ranWhile("docs/invoice.pdf");
  const others = await ranWhile("docs/either.csv");
  const { startedAt: begun, endedAt: ended } = await ranWhile(
    "docs/frame-1.png",
    "docs/named.png",
    "docs/rules.md",
  );
  jobs = [jobWith({ cwd: at("docs"), begun, ended })];
  onTestFinished(() => {
    jobs = [];
  });
  // The last call stretches from the start of the other conversation's call until now. It
  // therefore overlaps with "either.csv", which is listed for neither turn, since both could have
  // made it.
  const ours = [first, toolCall, { id: "last", startedAt: others.startedAt, endedAt: Date.now() }];
  const work = { baseline: () => baseline, names: (fileName: string) => fileName === "named.png" };
  // The other conversation's turn ends first, and nobody knows its calls any more.
  await changes.takeFolderChanges("s2", { ...work, turnId: "t2", calls: [others], othersCalls: ours });
  await changes.takeFolderChanges("s1", { ...work, turnId: "t1", calls: ours });
  const namesOf = (...turn: [string, string]) => changes.getDiffsForTurn(...turn).map((one) => one.fileName);
  expect([namesOf("s2", "t2"), namesOf("s1", "t1").sort()]).toEqual([
    [],
    ["frame-1.png", "invoice.pdf", "named.png", "rules.md"],
  ]);
});

// A job without a known end files letters and keeps a list while a command runs that only touches
// "ideas.txt". If the job names its list as an output, that is known to be its own and is not
// listed; if it names nothing, the list joins the doubtful files.
it.each([
  ["names the list that it keeps", ["post book.csv"], []],
  ["names nothing", [], ["post book.csv"]],
])(
  "lists apart what a job may have filed and noted while a command ran that speaks of none of it: one that %s",
  async (_kind, outputs, noted) => {
    for (const name of ["Post in", "Invoices"]) mkdirSync(at(name));
    put("Post in/first.pdf", "pay 41.00");
    put("post book.csv", "Received,File\n");
    const baseline = await versions.captureBaseline(folder);
    await pause(1100);
    jobs = [jobWith({ tellsEnd: false, outputFiles: outputs.map(at) })];
    onTestFinished(() => {
      jobs = [];
    });
    const { calls } = await run(
      "bash",
      "t1",
      () => {
        // The work writes far more than the command line admits, since the command is given
        // separately. Only the first of these files is the command's by name.
        put("ideas.txt", "");
        renameSync(at("Post in/first.pdf"), at("Invoices/first.pdf"));
        for (const name of ["second", "third"]) put(`Invoices/${name}.pdf`, `pay ${name}`);
        put("post book.csv", "Received,File\nToday,first.pdf\n");
      },
      "touch ideas.txt",
    );
    await changes.takeFolderChanges("s1", {
      ...{ turnId: "t1", baseline: () => baseline, calls },
      names: (name) => name === "ideas.txt",
    });
    const listed = changes.openChanges("s1");
    const own = listed.filter(({ userWork }) => userWork !== "unclear");
    expect(own.map(({ fileName }) => fileName)).toEqual(["ideas.txt"]);
    // Doubtful entries without those that only tell where a moved file went.
    const apart = listed.flatMap((one) => (one.userWork && !one.movedTo ? one.fileName : []));
    expect(apart.sort()).toEqual(["first.pdf", ...noted, "second.pdf", "third.pdf"]);
    // Taking the whole turn back leaves the doubtful files alone and only removes the named one.
    await changes.revertTurnChanges("s1", "t1", anywhere);
    const present = () => ["ideas.txt", "Invoices/first.pdf", "Invoices/second.pdf"].map(read);
    expect(present()).toEqual([null, "pay 41.00", "pay second"]);
    // The user means these very files.
    const meant = ["Invoices/first.pdf", "Invoices/second.pdf"].map(at);
    // Asked for by name, the doubtful ones go as well: the new letter is removed, and the moved
    // one returns to the folder that it came from.
    await changes.rejectChanges("s1", meant, anywhere);
    expect([...present(), read("Post in/first.pdf")]).toEqual([null, null, null, "pay 41.00"]);
  },
);

// The four written files are 69, 70, 71 and 201 bytes long, 411 in all. A server that has written
// 5000 bytes in that time can have made them, so they are in doubt. With 150 it cannot have
// written them all, and the script gets them.
it.each([
  ["can have written", 5000, ["arrived.pdf", "depot.ts", "new.ts", "pallet.ts", "scanner.ts"]],
  ["has written less than", 150, ["arrived.pdf"]],
])("lists apart what a server that runs beside a script %s", async (_kind, bytes, apart) => {
  const code = (name: string) => `export const find = (id) => ({ id, kind: "${name}", at: new Date() });\n`;
  const names = ["depot.ts", "pallet.ts", "scanner.ts"];
  for (const name of names) put(name, code(name));
  const post = path.join(folderForTest(), "first.pdf");
  writeFileSync(post, "pay 41.00".repeat(100));
  const baseline = await versions.captureBaseline(folder);
  let written = 8000;
  // Both lists are filled: one says that a job exists and does not tell its end, the other gives a
  // running count of its bytes. `written` is raised inside the command's time.
  jobs = [jobWith({ tellsEnd: false })];
  jobsAtWork = [{ id: "job", cwd: folder, begun: 0, countWritten: () => written }];
  onTestFinished(() => {
    jobs = [];
  });
  const { calls } = await run(
    "bash",
    "t1",
    () => {
      for (const name of names) put(name, code(name).replace("find", "load"));
      put("new.ts", code("new").repeat(3));
      // Whoever moves a file writes nothing.
      renameSync(post, at("arrived.pdf"));
      written += bytes;
    },
    "node rename.mjs",
  );
  const work = { turnId: "t1", baseline: () => baseline, calls, names: () => false };
  await changes.takeFolderChanges("s1", work);
  const unclear = changes.openChanges("s1").filter(({ userWork }) => userWork === "unclear");
  expect(unclear.map(({ fileName }) => fileName).sort()).toEqual(apart);
  expect(changes.openChanges("s1")).toHaveLength(5);
});

// The server has written nothing by its own count, so it cannot account for any change. Moves and
// deletions write no bytes either, but they come from the same command that edits "app.ts", and
// are taken back with it.
it.each([
  ["moved a folder", "mv src/live src/events"],
  ["moved some files", "mkdir src/events; mv src/live/*.ts src/events"],
  ["moved files up into the workspace", "mv src/live/*.ts ."],
  ["deleted a folder", "rm -r src/live"],
])("takes back with the rest that a command has %s beside a server", async (_kind, move) => {
  mkdirSync(at("src/live/parts"), { recursive: true });
  const files = {
    "src/live/hub.ts": "hub",
    "src/live/parts/a.ts": "part",
    "src/app.ts": 'import "./live/hub"',
  };
  for (const [name, text] of Object.entries(files)) put(name, text);
  const baseline = await versions.captureBaseline(folder);
  await pause(1100);
  jobs = [jobWith({ tellsEnd: false })];
  jobsAtWork = [{ id: "job", cwd: folder, begun: 0, countWritten: () => 0 }];
  onTestFinished(() => {
    jobs = [];
  });
  const command = `${move}; sed -i s/live/events/ src/app.ts`;
  // Moves or deletes first and then rewrites the path in the program, as one command line.
  const work = () => execFileSync("/bin/sh", ["-c", command], { cwd: folder });
  const { calls } = await run("bash", "t1", work, command);
  await changes.takeFolderChanges("s1", {
    turnId: "t1",
    baseline: () => baseline,
    calls,
    names: () => false,
  });
  expect(changes.openChanges("s1").filter(({ userWork }) => userWork)).toEqual([]);
  await changes.revertTurnChanges("s1", "t1", anywhere);
  expect(Object.fromEntries(Object.keys(files).map((name) => [name, read(name)]))).toEqual(files);
});

// A call that starts a job ends at once for the engine while its work goes on. The script names
// the table that it writes and the folder that it reads; only the table is listed, although files
// in the folder change in the same time.
it("lists what a started watch names, and leaves to the user what they save meanwhile in the folder that it watches", async () => {
  mkdirSync(at("orders"));
  put("watch.js", `setInterval(() => append("total.csv", readAll("orders")), 3000);`);
  put("orders/first.csv", "12 chairs");
  const baseline = await versions.captureBaseline(folder);
  const input = { command: "node watch.js" };
  const started = { id: "job", input, startsJob: true, startedAt: Date.now() };
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: baseline.capturedAt };
  const letGo = await changes.holdUnkept(folder, [], { ...turn, ...started });
  await pause(20);
  put("total.csv", "12 chairs");
  put("orders/first.csv", "14 chairs");
  put("orders/second.csv", "9 tables");
  await pause(20);
  // An empty text: there is nothing to tell the command about a loss.
  expect(await letGo()).toBe("");
  const calls = [{ ...started, endedAt: Date.now() }];
  await changes.takeFolderChanges("s1", {
    ...{ turnId: "t1", baseline: () => baseline, calls },
    names: () => false,
  });
  expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(["total.csv"]);
});

// The waiting call has no end, so by time alone it could have written anything. It waits for an
// answer of the user and did nothing, and the command of the other conversation was the only one
// at work.
it("takes a large file for the command's work that ran alone, though a call of another conversation waited meanwhile", async () => {
  const baseline = await versions.captureBaseline(folder);
  const waiting = { id: "waits for the user", startedAt: Date.now(), endedAt: Number.POSITIVE_INFINITY };
  const { calls } = await run("bash", "t1", () => put("film.mp4", Buffer.alloc(600 * 1024)));
  const work = { baseline: () => baseline, names: () => false };
  // The turn with the waiting call ends first and must not claim the file, neither for itself nor
  // so that the other one loses it.
  await changes.takeFolderChanges("s2", { ...work, turnId: "t2", calls: [waiting], othersCalls: calls });
  await changes.takeFolderChanges("s1", { ...work, turnId: "t1", calls, othersCalls: [waiting] });
  expect(changes.getDiffsForTurn("s2", "t2")).toEqual([]);
  expect(changes.getDiffsForTurn("s1", "t1")).toMatchObject([{ fileName: "film.mp4" }]);
});

// The other way round: the turn that ends has a waiting call, and the command is still running.
// Nothing is listed for the first, and the file goes to the command when that ends, without a
// comparison at the end of its turn.
it("takes a file for the work of a command that goes on when a turn ends whose call waited meanwhile", async () => {
  put("prices.txt", "old");
  const baseline = await versions.captureBaseline(folder);
  const waiting = { id: "waits for the user", startedAt: Date.now(), endedAt: Number.POSITIVE_INFINITY };
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: baseline.capturedAt };
  const end = await changes.holdUnkept(folder, [], { ...turn, id: "bash", input: {} });
  const command = { ...waiting, id: "bash", startedAt: Date.now() };
  await pause(20);
  put("prices.txt", "new");
  await pause(20);
  const work = { turnId: "t2", baseline: () => baseline, names: () => false };
  await changes.takeFolderChanges("s2", { ...work, calls: [waiting], othersCalls: [command] });
  await end();
  const listed = [changes.getDiffsForTurn("s2", "t2"), changes.getDiffsForTurn("s1", "t1")];
  expect(listed).toMatchObject([[], [{ fileName: "prices.txt" }]]);
});

it("lists a file that a command names and has changed, though others worked beside it and the user has saved it since", async () => {
  const slides = (byte: number) => Buffer.alloc(600 * 1024, byte);
  put("budget.csv", "lamp;1\n");
  put("deck.pptx", slides(0));
  const baseline = await versions.captureBaseline(folder);
  const { capturedAt } = baseline;
  // One string serves as conversation, turn, call and command line, which keeps the two parties
  // apart and lets the second name its files.
  const begin = async (id: string, turnStartedAt: number) => {
    const turn = { sessionId: id, turnId: id, id, turnStartedAt };
    const end = await changes.holdUnkept(folder, [], { ...turn, input: { command: id } });
    return { end, call: { id, startedAt: Date.now(), endedAt: Number.POSITIVE_INFINITY } };
  };
  const other = await begin("sleep 25", capturedAt + 1);
  const { end, call } = await begin("node add.js budget.csv deck.pptx", capturedAt);
  await pause(20);
  put("budget.csv", "lamp;2\n");
  put("deck.pptx", slides(1));
  await pause(20);
  await end();
  const calls = [{ ...call, endedAt: Date.now() }];
  await pause(20);
  // The user saves after the command has ended. The table can be merged, so the command's price
  // goes back and the new row stays; in the slides nothing can be told apart, so they are refused.
  put("budget.csv", "lamp;2\ndesk;9\n");
  put("deck.pptx", slides(2));
  const work = { turnId: call.id, baseline: () => baseline, calls, othersCalls: [other.call] };
  await changes.takeFolderChanges(call.id, { ...work, names: () => true });
  const listed = changes.getDiffsForTurn(call.id, call.id).map(({ filePath }) => filePath);
  expect(listed).toEqual(["budget.csv", "deck.pptx"].map(at));
  expect(await changes.rejectChanges(call.id, listed, anywhere)).toMatchObject([
    { ok: true, became: "merged" },
    { error: "FILE_CHANGED_SINCE" },
  ]);
  expect(read("budget.csv")).toBe("lamp;1\ndesk;9\n");
  await other.end();
});

describe("a reject takes back none of the work that another conversation or the user did in the same file", () => {
  const anna = { sessionId: "anna", turnId: "anna" };
  const ben = { sessionId: "ben", turnId: "ben" };
  const table = (text: string) => `\0${text}`;
  const file = "marks.xlsx";
  // Shared by the tests of this group and renewed by `beginTurns`; a command started later belongs
  // to turns that began at that time.
  let turnStartedAt = 0;
  const beginTurns = async () => {
    turnStartedAt = (await versions.captureBaseline(folder)).capturedAt;
    await pause(20);
  };

  /** Both turns have begun. */
  beforeEach(async () => {
    put(".gitignore", "*.env\n");
    for (const name of [file, "saved.xlsx", "again.xlsx", "later.xlsx", "prices.env"])
      put(name, table("old"));
    await beginTurns();
  });
  // Starts a command and gives back the function that ends it, so that two commands can overlap in
  // whatever order a test needs. By default the command line names the workbook.
  const begin = async ({ sessionId, turnId }: typeof anna, command = `node change.js ${file}`) => {
    const id = `call-${++calls}`;
    const turn = { sessionId, turnId, turnStartedAt };
    const end = await changes.holdUnkept(folder, [], { ...turn, id, input: { command } });
    await pause(20);
    return async () => {
      await pause(20);
      await end();
    };
  };
  // A whole command: begin, write the same content into the given files, end. `text` goes into a
  // list with lines, which can be merged, in contrast to the workbooks.
  const work = async (who: typeof anna, content: string, names = [file], text?: string) => {
    const end = await begin(who);
    for (const name of names) put(name, content);
    if (text) put("list.txt", text);
    await end();
  };
  // Gives the outcome beside what the file then holds. An undefined outcome means that the change
  // went back without anything special to say, and the zero byte is dropped for easier reading.
  const reject = async ({ sessionId }: typeof anna, name = file) => {
    const [result] = await changes.rejectChanges(sessionId, [at(name)], anywhere);
    return [result?.error ?? result?.became, read(name)?.replace("\0", "")];
  };

  // Each file has its own history, and the expectations below follow them. Since the tables cannot
  // be merged, a reject may only return to the state just before the conversation's latest write,
  // and only while nobody has written after it.
  it("where their commands ran in turn", async () => {
    await work(anna, table("anna"), [file, "saved.xlsx", "again.xlsx", "prices.env"], "a\nb\nc\n");
    put("saved.xlsx", table("user"));
    await pause(20);
    const all = [file, "saved.xlsx", "again.xlsx", "later.xlsx", "prices.env"];
    await work(ben, table("ben"), all, "a\nb\nc\nben\n");
    await work(anna, table("anna again"), ["again.xlsx", "later.xlsx"], "anna\na\nb\nc\nben\n");
    await beginTurns();
    await work({ ...ben, turnId: "ben 2" }, table("ben again"), ["later.xlsx"]);

    // The plain case: first one conversation wrote, then the other. Taken back from the top, each
    // step uncovers what was there before.
    expect([await reject(ben), await reject(anna)]).toEqual([
      [undefined, "anna"],
      [undefined, "old"],
    ]);
    // Here the user saved between the two. The later conversation goes back to the user's state,
    // and the earlier one is then refused, as its work lies under that.
    expect([await reject(ben, "saved.xlsx"), await reject(anna, "saved.xlsx")]).toEqual([
      [undefined, "user"],
      ["FILE_CHANGED_SINCE", "user"],
    ]);
    const again = "again.xlsx";
    // The first conversation wrote before and after the other one. The other is refused while its
    // work lies in the middle; once the top write is gone, which the answer calls "half", its own
    // can follow.
    expect([await reject(ben, again), await reject(anna, again), await reject(ben, again)]).toEqual([
      ["FILE_CHANGED_SINCE", "anna again"],
      ["half", "ben"],
      [undefined, "anna"],
    ]);
    // Two turns of one conversation with the other's write between them: the later turn goes,
    // which is "partly", and then the rest is blocked for good by the other's work.
    expect([await reject(ben, "later.xlsx"), await reject(ben, "later.xlsx")]).toEqual([
      ["partly", "anna again"],
      ["FILE_CHANGED_SINCE", "anna again"],
    ]);
    // Of what git ignores there is only a copy from before both.
    expect(await reject(ben, "prices.env")).toEqual(["EARLIER_CONTENT_UNKNOWN", "ben"]);
    expect(await reject(ben, "list.txt")).toEqual(["merged", "anna\na\nb\nc\n"]);
  });

  // Two writes of one turn around a save by the user. The first reject stops at the user's state,
  // and telling it again shows that their state may go too.
  it("until it is told again, where they have saved between two commands of one task", async () => {
    await work(anna, table("anna"));
    put(file, table("anna, user"));
    await pause(20);
    await work(anna, table("anna, user, anna"));
    expect([await reject(anna), await reject(anna)]).toEqual([
      ["half", "anna, user"],
      [undefined, "old"],
    ]);
  });

  // Both commands were running when the file changed, so that state belongs to neither for
  // certain. Later writes can be taken back down to it but not through it, and this doubt must be
  // stored, since the instance is started anew before the reject.
  it("where their commands ran at the same time: nobody knows which of them has written, and that stays", async () => {
    const [first, second] = [await begin(anna), await begin(ben)];
    put(file, table("either"));
    await first();
    await second();
    await work(anna, table("anna"));
    await beginTurns();
    await work({ ...ben, turnId: "ben 2" }, table("ben"));
    changes.close();
    changes = start();
    expect([await reject(ben), await reject(anna)]).toEqual([
      ["partly", "anna"],
      ["half", "either"],
    ]);
  });

  // Asks at each point which turn's content stands in the file. The answer changes with the
  // writing itself, not with the end of the command, and is empty as soon as the user has saved. A
  // tool's write counts like a command's.
  it("and each turn is known by the file that it has written last, also while its command runs", async () => {
    const writers = () =>
      [anna, ben]
        .filter(({ turnId }) => changes.hasTurnWritten(folder, turnId, at(file)))
        .map(({ turnId }) => turnId);
    const end = await begin(anna);
    expect(writers()).toEqual([]);
    put(file, table("anna"));
    expect(writers()).toEqual(["anna"]);
    await end();
    expect(writers()).toEqual(["anna"]);
    put(file, table("user"));
    expect(writers()).toEqual([]);
    await work(ben, table("ben"));
    expect(writers()).toEqual(["ben"]);
    const input = { filePath: at(file) };
    changes.captureBeforeSnapshot(anna.sessionId, "edit", "edit", input);
    put(file, table("anna again"));
    changes.emitDiffForTool(anna.sessionId, "edit", anna.turnId);
    expect(writers()).toEqual(["anna"]);
  });

  it("where the second command can wait until the first has ended", async () => {
    // Taken by the instance that `start` makes next and set back to zero right after, so that the
    // following tests do not wait. With it, a second command that would write to the same file is
    // held back for a while.
    longestWritingMs = 10_000;
    changes = start();
    longestWritingMs = 0;
    const first = await begin(anna, `sleep 1; python3 -c 'change("${file}")'; sleep 2`);
    let hasBegun = false;
    // Not awaited here: the promise settles only when the second command may begin, and the write
    // inside then builds on the first one's result. `hasBegun` shows whether that has happened
    // yet.
    const beginning = begin(ben).then((second) => {
      hasBegun = true;
      put(file, table("anna, ben"));
      return second;
    });
    await pause(300);
    expect(hasBegun).toBe(false);
    put(file, table("anna"));
    await first();
    // First waits for the begin and then calls the function that ends the command.
    await (await beginning)();
    expect([await reject(ben), await reject(anna)]).toEqual([
      [undefined, "anna"],
      [undefined, "old"],
    ]);
  });

  // Neither command line names a file, so it is not known whether they will meet. The second one
  // still waits for the first to end, and then both changes lie in order on top of each other.
  it("where neither command names it, but the second can wait until the first has written", async () => {
    longestWritingMs = 10_000;
    changes = start();
    longestWritingMs = 0;
    const first = await begin(anna, "npm run format");
    const beginning = begin(ben, "npm run generate");
    await pause(100);
    put(file, table("anna"));
    await first();
    const second = await beginning;
    put(file, table("anna, ben"));
    await second();
    expect([await reject(ben), await reject(anna)]).toEqual([
      [undefined, "anna"],
      [undefined, "old"],
    ]);
  });

  // The first two only read the file and must both begin at once; with a limit of a minute, the
  // test would hang if one waited for the other. The third also only reads it but sends its output
  // to a file, which is writing, and so it waits until the readers have ended.
  it("and lets both go on at once where they only read it", async () => {
    longestWritingMs = 60_000;
    changes = start();
    longestWritingMs = 0;
    const first = await begin(anna, `node "$TOVIX_EXTRACT_SCRIPT" --text ${file} 2>/dev/null | head -5`);
    const second = await begin(ben, `grep -c Ada ${file}`);
    const writing = begin({ ...ben, turnId: "ben 2" }, `grep -c Ada ${file} > count.txt`);
    let hasBegun = false;
    void writing.then(() => {
      hasBegun = true;
    });
    await pause(300);
    expect(hasBegun).toBe(false);
    for (const end of [first, second, writing]) await (await end)();
  });

  // The second command was already running when the other conversation wrote, and it writes
  // afterwards. The look in between has kept the first one's state, so the reject gets back to it.
  // "half" leaves open that the command may have written earlier too.
  it("where one writes there while the other's command still runs, which then does so too", async () => {
    const end = await begin(ben, "node slow.js");
    await work(anna, table("anna"));
    await versions.findUnkept(folder);
    put("marks.xlsx", table("ben"));
    await end();
    // Ben's command may have written before her too.
    expect(await reject(ben)).toEqual(["half", "anna"]);
  });

  // Overlapping commands of the same turn raise no question of whose work it is. They go back
  // together to the state before the first.
  it("but all that commands of one turn have done there side by side", async () => {
    const first = await begin(anna);
    put(file, table("first"));
    const second = await begin(anna);
    put(file, table("second"));
    await first();
    await second();
    expect(await reject(anna)).toEqual([undefined, "old"]);
  });

  // A running command is told when the user's lines disappear, so that the assistant can react. A
  // reject in another conversation makes lines disappear on purpose. The set of such files is
  // handed over, and with it nothing is told; without it the same difference would be a loss.
  it("and is no loss that the other's command is told of", async () => {
    const nights = "Thu Dora has the night shift\nFri Emil has the night shift\n";
    put("rota.txt", nights);
    await beginTurns();
    await work(anna, `${nights}Sat Finn has the first night shift\n`, ["rota.txt"]);
    await beginTurns();
    const end = await begin(ben, "sleep 9");
    const since = Date.now();
    await pause(20);
    expect(await reject(anna, "rota.txt")).toEqual([undefined, nights]);
    await end();
    const meant = changes.takenBackSince(since);
    const told = [new Set(meant), new Set<string>()].map((files) =>
      versions.describeLossSince(folder, since, files, "ben"),
    );
    expect((await Promise.all(told)).map(Boolean)).toEqual([false, true]);
  });

  // Each row says what the second conversation's command leaves, whether its command names the
  // file, whether it ends first, and what each of the two is told. The first conversation's
  // command never names the file, so it hears of a loss only where the other one does not speak of
  // it either.
  it.each<[string, { bens: string | null; names?: string; hasEnded?: boolean }, string[]]>([
    ["stays", { bens: "user, ben", hasEnded: true }, ["", ""]],
    ["stays in a file not named", { bens: "user, ben", names: "", hasEnded: true }, ["", ""]],
    ["goes with an older version", { bens: "old", hasEnded: true }, ["", "told"]],
    ["goes so early on", { bens: "old" }, ["", "told"]],
    ["goes with the file", { bens: null }, ["", "told"]],
    ["may have gone by either", { bens: "old", names: "" }, ["either", ""]],
  ])("and of a loss only who may have caused it is told: the user's work %s", async (_, work, told) => {
    const { bens, names = file, hasEnded } = work;
    await (await begin(anna, "ls"))();
    put(file, table("user"));
    await pause(20);
    const starting = async (who: typeof anna, command: string) => {
      const end = await begin(who, command);
      // Reaches 20 ms back, so that what happens right at the start still falls into it.
      const since = Date.now() - 20;
      return async () => {
        const lost = await changes.describeLossSince(folder, since, new Set(), who.turnId);
        await end();
        // Reduces the message to three answers: "either" when the blame is shared, "told" when the
        // file is named without that, and empty otherwise.
        if (lost.includes("of another conversation")) return "either";
        return lost.includes(`"${file}"`) ? "told" : "";
      };
    };
    const endAnnas = await starting(anna, "node letter.js");
    const endBens = await starting(ben, `node change.js ${names}`);
    if (bens === null) rmSync(at(file));
    else put(file, table(bens));
    const first = hasEnded ? await endBens() : undefined;
    expect([await endAnnas(), first ?? (await endBens())]).toEqual(told);
  });

  // A command deletes a film outside and commits a line that the user had left open. The table
  // says in which order both commands end and which of them had been told of the film's place.
  // Where only the other one knew that place, that one is told, so that the deletion does not go
  // unnoticed.
  it.each([
    { order: [0, 1], places: [true, true], hear: [false, true] },
    { order: [1, 0], places: [true, true], hear: [false, true] },
    // The only copy must not go.
    { order: [0, 1], places: [true, false], hear: [true, false] },
  ])("nor undoes the other's commit or deletion elsewhere (%#)", async ({ order, places, hear }) => {
    const film = path.join(folderForTest(), "film.mp4");
    writeFileSync(film, "waves");
    put("list.txt", "one\n");
    // Splits the command at blanks, so no argument may contain one.
    const git = (command: string) =>
      execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b.c", ...command.split(" ")], {
        cwd: folder,
      });
    for (const command of ["init -q", "add list.txt", "commit -qm one"]) git(command);
    put("list.txt", "one\nof the user\n");
    await beginTurns();
    const ends: (() => Promise<string>)[] = [];
    for (const [index, command] of ["npm test", `rm ${film}; git commit -am two`].entries()) {
      const starting = { ...(index === 0 ? anna : ben), turnStartedAt, id: command, input: { command } };
      ends.push(await changes.holdUnkept(folder, places[index] ? [film] : [], starting));
    }
    rmSync(film);
    git("commit -qam two");
    const told: (string | undefined)[] = [];
    // Ends them in the order of the row but stores the answers by command, so the expectation need
    // not follow that order.
    for (const index of order) told[index] = await ends[index]?.();
    expect(told.map((text) => text?.includes(film))).toEqual(hear);
    for (const text of told) {
      // What happened in git is told to both, with the request to undo only their own doing.
      // Neither of them gets an entry in the list of changes for it.
      expect(text).toContain('what the user had changed and not staged: "list.txt"');
      expect(text).toContain("Undo only what your own command has done");
    }
    expect(changes.openChanges(anna.sessionId)).toEqual([]);
  });

  // Both states share lines although they are compressed content. If they were compared as text, a
  // reject could mix lines of the two into a file that no program opens. It has to return one
  // stored state whole.
  it("nor puts a workbook together from two that have compressed lines in common", async () => {
    const [old, newer] = ["one\nfirst sheet, compressed\n", "one\nsecond sheet, compressed\ntwo\n"];
    for (const saved of [old, newer]) {
      put(file, table(saved));
      await beginTurns();
    }
    await work(ben, table(old));
    await work(anna, table(`${newer}three\n`));
    changes.close();
    changes = start();
    expect(await reject(anna)).toEqual([undefined, old]);
  });

  // In the first row the reading command names the file that the script of the other one changes,
  // and the change is listed for neither. In the second row the reader is busy with another file,
  // and the script gets it.
  it("where one only reads what the other's script changes, or works elsewhere meanwhile", async () => {
    put("remark.js", `change("${file}")`);
    const listed = ({ sessionId }: typeof anna) =>
      changes.openChanges(sessionId).map(({ fileName }) => fileName);
    for (const [command, bens] of [
      [`show ${file}`, []],
      ["show saved.xlsx", [file]],
    ] as const) {
      const [reading, script] = [await begin(anna, command), await begin(ben, "node remark.js")];
      put(file, table(command));
      await script();
      await reading();
      expect([listed(anna), listed(ben)]).toEqual([[], bens]);
    }
  });

  // The renaming comes after the start of the turn but before its command. The call passed in
  // covers that time as well, so it must be known from the hold that the new name was there
  // already.
  it("nor moves back what the other has renamed before", async () => {
    renameSync(at("marks.xlsx"), at("marks 2026.xlsx"));
    const end = await begin(ben);
    put("made.txt", "made");
    await end();
    const calls = [{ id: "bash", startedAt: turnStartedAt, endedAt: Date.now() }];
    await changes.takeFolderChanges("ben", { turnId: "ben", baseline: () => null, calls, names: () => true });
    expect(changes.openChanges("ben").map(({ fileName }) => fileName)).toEqual(["made.txt"]);
  });

  // The first conversation has a change in the folder when the user renames it, while commands of
  // both run. The change follows to the new path, the second conversation gets nothing, and the
  // old folder is not made again by the reject.
  it("nor brings back a folder that the user has renamed while both were at work", async () => {
    mkdirSync(at("Rules"));
    for (const name of ["pay", "leave"]) put(`Rules/${name}.txt`, `about ${name}`);
    await beginTurns();
    const startedAt = Date.now();
    await work(anna, "about sick pay", ["Rules/pay.txt"]);
    const ends = [await begin(anna, "sleep 9; ls bills"), await begin(ben, "sleep 9; cat out/*.csv | wc -l")];
    renameSync(at("Rules"), at("House rules"));
    await ends[0]?.();
    await versions.findUnkept(folder);
    await ends[1]?.();
    const [annas, bens] = [anna, ben].map(({ turnId: id }) => [{ id, startedAt, endedAt: Date.now() }]);
    // The second conversation ends first, although the only change belongs to the first.
    for (const [id, calls = [], othersCalls] of [
      ["ben", bens, annas],
      ["anna", annas, bens],
    ] as const) {
      const work = { turnId: id, baseline: () => null, calls, othersCalls, names: () => false };
      await changes.takeFolderChanges(id, work);
    }
    const files = ["anna", "ben"].map((id) => changes.openChanges(id).map(({ filePath }) => filePath));
    expect(files).toEqual([[at("House rules/pay.txt")], []]);
    // What had stood there is not brought back beside the renamed file.
    const [result] = await changes.rejectChanges("anna", files.flat(), anywhere);
    expect([result?.error, existsSync(at("Rules"))]).toEqual([undefined, false]);
    expect(read("House rules/pay.txt")).toBe("about pay");
  });
});

it("lets the model name the new files that a command of another conversation may have made as well, and counts these and the changed ones for the user", async () => {
  put("prices.txt", "old");
  const baseline = await versions.captureBaseline(folder);
  const { capturedAt } = baseline;
  const command = { id: "bash", input: { command: "node sum.js > sum.txt" } };
  const begin = (sessionId: string, turnStartedAt: number) =>
    changes.holdUnkept(folder, [], { ...command, sessionId, turnId: sessionId, turnStartedAt });
  // Two commands of the first conversation begin; the second conversation joins only after
  // "own.txt" has been written. That file therefore has no one else who could have made it.
  const ends = [await begin("s1", capturedAt), await begin("s1", capturedAt)];
  await pause(20);
  put("own.txt", "by one of two commands of the same turn");
  await pause(20);
  ends.push(await begin("s2", capturedAt + 1));
  await pause(20);
  mkdirSync(at("Umsätze"));
  put("Umsätze/Köln.docx", "by either turn");
  put("sum.txt", "named by the command");
  put("prices.txt", "new");
  // The array ends the three commands one after another, and only the answer of the first is kept.
  // It names the folder with the doubtful new file, so that the assistant can say something about
  // it.
  const [told = ""] = [await ends[0]?.(), await ends[1]?.(), await ends[2]?.()];
  expect(told).toContain('either may have made the new files in "Umsätze". ');
  const [call, other] = ["s1", "s2"].map((id) => ({ id, startedAt: capturedAt, endedAt: Date.now() }));
  // As the next command finds them, they are there already.
  await (await begin("s1", capturedAt))();
  const work = { turnId: "s1", baseline: () => baseline, calls: call ? [call] : [], names: () => false };
  await changes.takeFolderChanges("s1", { ...work, othersCalls: other ? [other] : [] });
  // Three changes came while both conversations had a command at work: the letter in the new
  // folder, the sum and the prices. The file made before that is not counted.
  expect([changes.countUnclear("s1"), changes.countUnclear("s2")]).toEqual([3, 0]);
});

// In the first row the other command only reads and so cannot have made the file. In the second it
// writes, but to a place that only looks like the folder: "Letters.txt" is not in "Letters". In
// both the writer gets the file; the other one is told something only in the second.
it.each([
  ["only reads", "node letters.js", "Ann.docx", "ls | head", false],
  [
    "names another folder",
    "cd 'Letters'\nnode all.js",
    "Letters/Ann.docx",
    "node sum.js > Letters.txt",
    true,
  ],
])(
  "knows whose a new file is while another conversation's command %s",
  async (_, writing, file, other, isTold) => {
    mkdirSync(at("Letters"));
    const { capturedAt } = await versions.captureBaseline(folder);
    const begin = (sessionId: string, command: string) =>
      changes.holdUnkept(folder, [], {
        ...{ sessionId, turnId: sessionId, id: sessionId, turnStartedAt: capturedAt, input: { command } },
      });
    const [endWriting, endOther] = [await begin("s1", writing), await begin("s2", other)];
    await pause(20);
    put(file, "a letter");
    expect([(await endOther()) !== "", await endWriting()]).toEqual([isTold, ""]);
    expect(changes.getDiffsForTurn("s1", "s1").map(({ fileName }) => fileName)).toEqual(["Ann.docx"]);
    expect(changes.getDiffsForTurn("s2", "s2")).toEqual([]);
    expect(changes.countUnclear("s2")).toBe(0);
  },
);

// Puts nearly all kinds of traces into one turn: tool writes that a command goes on with or
// deletes, a deleted folder, a replaced picture, a database's side file, an output of an earlier
// job, a private list, and files of another conversation. Only five changes may come out.
it("finds what commands have changed, not what the user has, and takes it back after a restart too", async () => {
  const picture = Buffer.from([0, 1, 2, 255]);
  put("prices.txt", "lamp 10\n");
  put("picture.png", picture);
  mkdirSync(at("docs"));
  put("docs/rules.md", "rule\n");
  const baseline = await versions.captureBaseline(folder);
  put("mine.txt", "by hand");
  await pause(1200);

  const startedAt = Date.now();
  write("t1", "main.js", "1");
  write("t1", "passing.txt", "");
  for (const name of ["docs", "picture.png", "passing.txt"]) rmSync(at(name), { recursive: true });
  put("prices.txt", "lamp 15\n");
  put("main.js", "formatted");
  put("report.docx", picture);
  // Some program has the database open.
  put("stock.db-wal", "pages");
  jobs = [jobWith({ outputFiles: [at("job.csv")], begun: startedAt, ended: Date.now() + 60_000 })];
  onTestFinished(() => {
    jobs = [];
  });
  put("job.csv", "by a job of an earlier turn");
  // Made and deleted within the command, so there is nothing to list.
  put("same.txt", "");
  rmSync(at("same.txt"));
  put(".ignore", "diary/\n");
  // While the turn's command still runs, one of another conversation begins, and goes on.
  await pause(300);
  const othersCalls = [{ id: "other", startedAt: Date.now(), endedAt: Number.POSITIVE_INFINITY }];
  await pause(20);
  put("theirs.txt", "by another conversation");
  await pause(800);
  // Written while this turn's command and one of the other conversation were both running. It goes
  // into no list, since nobody can tell.
  put("last.txt", "made by either");
  const work = {
    turnId: "t1",
    baseline: () => baseline,
    calls: [
      { id: "bash", startedAt, endedAt: Date.now(), input: { command: "node format.js main.js prices.txt" } },
    ],
    othersCalls,
    names: (fileName: string) => fileName === "report.docx",
  };
  await changes.takeFolderChanges("s1", work);

  const record = changes.getDiffsForTurn("s1", "t1");
  expect(Object.fromEntries(record.map(({ fileName, status }) => [fileName, status]))).toEqual({
    "main.js": "added",
    "picture.png": "deleted",
    "prices.txt": "modified",
    "report.docx": "added",
    "rules.md": "deleted",
  });
  expect(record.find(({ fileName }) => fileName === "prices.txt")).toMatchObject({
    toolId: "bash",
    stats: { adds: 1, dels: 1 },
  });
  // The content before the command can be read again for this turn, which is what a comparison on
  // the page needs.
  expect(`${await changes.readBefore("s1", "t1", at("prices.txt"))}`).toBe("lamp 10\n");
  // The deleted picture and the new document hold the same four bytes, so they are joined as a
  // move although name and kind differ.
  expect(
    record.map(({ fileName, movedTo }) => movedTo && `${fileName} > ${path.basename(movedTo)}`),
  ).toContain("picture.png > report.docx");
  expect(pushed).toContainEqual(expect.objectContaining({ fileName: "report.docx" }));
  // The tool had announced this file, and the command then deleted it. The page has to hear that
  // the earlier entry is void.
  expect(pushed.some(({ fileName, isUndone }) => fileName === "passing.txt" && isUndone)).toBe(true);

  changes = start();
  const results = await changes.revertTurnChanges("s1", "t1", {
    ...anywhere,
    recorded: () => ({ changes: record }),
  });
  expect(results.filter(({ ok }) => !ok)).toEqual([]);
  expect(["prices.txt", "docs/rules.md", "main.js", "report.docx", "mine.txt"].map(read)).toEqual([
    "lamp 10\n",
    "rule\n",
    null,
    null,
    "by hand",
  ]);
  expect(readFileSync(at("picture.png"))).toEqual(picture);
});

describe("sorting files into a folder", () => {
  /** A command of the turn does it. */
  async function sort(names: readonly string[], also = () => undefined as unknown) {
    // Each photo has its own content, so a file in the new folder can be matched to the place that
    // it came from.
    for (const name of names) put(name, `photo ${name}`);
    await runTurn("t1", () => {
      mkdirSync(at("2024"));
      for (const name of names) renameSync(at(name), at(`2024/${name}`));
      also();
    });
    return changes.getDiffsForTurn("s1", "t1");
  }

  // With 120 photos and one deleted twin there are 121 deletions, each told on its own. The twin
  // had the same content as "0.jpg", so it is shown as going to that photo's new place, while the
  // others point to their own names.
  it("is told file by file, however many there are", async () => {
    put("twice.jpg", "photo 0.jpg");
    const photos = Array.from({ length: 120 }, (_, index) => `${index}.jpg`);
    const record = await sort(photos, () => rmSync(at("twice.jpg")));
    const gone = record.filter(({ status }) => status === "deleted");
    expect(gone).toHaveLength(121);
    expect(gone.filter(({ fileName, movedTo }) => movedTo !== at(`2024/${fileName}`))).toMatchObject([
      { fileName: "twice.jpg", movedTo: at("2024/0.jpg") },
    ]);
  });

  // The folder was copied and then renamed, so each invoice stands in two new places. The reject
  // must remove the copy and move the other back, and not end with two sets or with none.
  it("goes back whole where they were copied first", async () => {
    mkdirSync(at("Invoices"));
    for (const name of ["1.pdf", "2.pdf"]) put(`Invoices/${name}`, `invoice ${name}`);
    await runTurn("t1", () => {
      cpSync(at("Invoices"), at("For accountant"), { recursive: true });
      renameSync(at("Invoices"), at("Invoices 2026"));
    });
    const files = changes.openChanges("s1").map(({ filePath }) => filePath);
    await changes.rejectChanges("s1", files, anywhere);
    const left = readdirSync(folder, { recursive: true }).filter((name) => String(name).endsWith(".pdf"));
    expect(left.sort()).toEqual(["Invoices/1.pdf", "Invoices/2.pdf"]);
  });

  it("goes back at once where a folder of thousands has another name, with what was written there since", async () => {
    mkdirSync(at("photos/2024"), { recursive: true });
    // Odd numbers go into the folder itself and even ones into its subfolder, so both levels have
    // hundreds of files. An empty file is among them, which has no content to be recognized by.
    const names = Array.from({ length: 501 }, (_, index) => `${index % 2 ? "" : "2024/"}${index}.jpg`);
    for (const name of [...names, "empty"]) put(`photos/${name}`, name === "empty" ? "" : name);
    put("left.jpg", "left");
    const record = await sort([], () => {
      renameSync(at("photos"), at("pictures"));
      renameSync(at("left.jpg"), at("right.jpg"));
    });
    // The renamed folder comes as one pair of entries and not as a thousand. The single file that
    // was renamed beside it has its own pair.
    expect(record.map(({ fileName }) => fileName)).toEqual(["photos", "pictures", "left.jpg", "right.jpg"]);
    // The user edits a photo in the renamed folder. Moving the folder back as a whole carries the
    // edit along; restoring the files one by one would have lost it.
    put("pictures/1.jpg", "mine");
    await changes.rejectChange("s1", at("pictures"), anywhere);
    expect([read("photos/1.jpg"), read("photos/2024/0.jpg"), existsSync(at("pictures"))]).toEqual([
      "mine",
      "2024/0.jpg",
      false,
    ]);
  });

  it("is taken back as a whole, whichever place is meant, and never costs the only copy", async () => {
    await sort(["5.jpg", "6.jpg", "7.jpg", "8.jpg"]);
    // What the user has made private since stays there.
    const isPrivate = (filePath: string) => filePath.startsWith(at("2024"));
    // The old place is asked for, but the photo stands in a folder that counts as private now.
    // Nothing moves, and the photo is neither copied out nor deleted.
    await changes.rejectChanges("s1", [at("5.jpg")], { ...anywhere, isPrivate });
    expect([read("5.jpg"), read("2024/5.jpg")]).toEqual([null, "photo 5.jpg"]);
    // One photo is named by its new place and one by its old place. Either way both entries of the
    // pair are undone, which the messages to the page show.
    await changes.rejectChange("s1", at("2024/5.jpg"), anywhere);
    await changes.rejectChange("s1", at("6.jpg"), anywhere);
    const undone = pushed.filter(({ isUndone }) => isUndone).map(({ filePath }) => filePath);
    expect(undone.sort()).toEqual([at("2024/5.jpg"), at("2024/6.jpg"), at("5.jpg"), at("6.jpg")]);

    // Refuses one target. That photo cannot go back, and so its present copy must not be removed
    // either; the others are not affected.
    const notTo7 = {
      ...anywhere,
      resolvePath: (filePath: string) => (filePath === at("7.jpg") ? null : filePath),
    };
    await changes.revertTurnChanges("s1", "t1", notTo7);
    const left = ["5", "6", "7", "8"].map((name) => [read(`${name}.jpg`), read(`2024/${name}.jpg`)]);
    expect(left).toEqual([
      ["photo 5.jpg", null],
      ["photo 6.jpg", null],
      [null, "photo 7.jpg"],
      ["photo 8.jpg", null],
    ]);
  });
});

describe("what several turns have done to a file", () => {
  // Hides the helper of the same name: here a turn is one command, and files that came from
  // outside of the workspace are recognized.
  const run = (turnId: string, work: () => void, more = {}) =>
    runTurn(turnId, work, { takesFromOutside: () => true, ...more });
  const rename = (from: string, to: string) => renameSync(at(from), at(to));
  const open = () => changes.openChanges("s1").map(({ filePath }) => path.relative(folder, filePath));
  // Goes by the bare file name and shows the first 20 characters. Two files of one name in
  // different folders would fall together here, so the tests avoid that.
  const present = () =>
    Object.fromEntries(
      readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && !entry.parentPath.includes(".tovix"))
        .map(({ parentPath, name }) => [
          name,
          readFileSync(path.join(parentPath, name), "utf8").slice(0, 20),
        ]),
    );

  // The photos are renamed and then get their old names back, while the user crops one and rejects
  // the renaming of another in between. Two photos even have equal contents. Only the earlier
  // brightening is left, as it has nothing to do with the names.
  it("is nothing where photos have their old names again, whatever the user did to them in between", async () => {
    for (const name of ["1.jpg", "2.jpg", "3.jpg", "same.jpg"]) put(name, `photo ${name}`);
    put("same too.jpg", "photo same.jpg");
    write("t0", "1.jpg", "brightened 1.jpg");
    await run("t1", () => {
      for (const name of ["1.jpg", "2.jpg", "3.jpg", "same.jpg", "same too.jpg"])
        rename(name, `trip ${name}`);
    });
    put("trip 2.jpg", "cropped by the user");
    await changes.rejectChange("s1", at("trip 3.jpg"), anywhere);
    await run("t2", () => {
      for (const name of ["1.jpg", "2.jpg", "same.jpg", "same too.jpg"]) rename(`trip ${name}`, name);
    });
    expect(open()).toEqual(["1.jpg"]);
    expect(changes.openChanges("s1")).toMatchObject([{ turnId: "t0" }]);
    expect(present()).toEqual({
      "1.jpg": "brightened 1.jpg",
      "2.jpg": "cropped by the user",
      "3.jpg": "photo 3.jpg",
      "same.jpg": "photo same.jpg",
      "same too.jpg": "photo same.jpg",
    });
  });

  // Numbers 0 and 3 go to "home", the others to "trip"; then the two folders exchange their names
  // through a third one. Followed by name alone, the photos would seem to have changed folders.
  // They have to go back to the top once, and both folders must be gone.
  it("goes back once where folders of sorted photos have changed their names with each other", async () => {
    const names = Array.from({ length: 6 }, (_, index) => `${index}.jpg`);
    for (const name of names) put(name, `photo ${name}`);
    await run(
      "t1",
      () => {
        for (const folder of ["trip", "home"]) mkdirSync(at(folder));
        for (const [index, name] of names.entries()) rename(name, `${index % 3 ? "trip" : "home"}/${name}`);
      },
      { isToldAtOnce: true },
    );
    await run("t1 again", () => {
      rename("trip", "passing");
      rename("home", "trip");
      rename("passing", "home");
    });
    await changes.rejectChanges("s1", open().map(at), anywhere);
    expect(readdirSync(folder).filter((name) => !name.startsWith("."))).toEqual(names);
  });

  // Sixty photos get a new name in the first attempt and a folder in the second. After a restart
  // both steps have to be undone in one go, down to the first names, together with a text changed
  // beside them.
  it("goes back after a restart too, however many photos were sorted", async () => {
    const names = Array.from({ length: 60 }, (_, index) => `${index}.jpg`);
    for (const name of names) put(name, `photo ${name}`);
    put("list.txt", "sixty photos");
    await run("t1", () => {
      for (const name of names) rename(name, `trip ${name}`);
      put("list.txt", "from the trip");
    });
    await run(
      "t1 again",
      () => {
        mkdirSync(at("trip"));
        for (const name of names) rename(`trip ${name}`, `trip/${name}`);
      },
      { isToldAtOnce: true },
    );
    changes.close();
    changes = start();
    await changes.rejectChanges("s1", open().map(at), anywhere);
    expect(present()).toEqual({
      ...Object.fromEntries(names.map((name) => [name, `photo ${name}`])),
      "list.txt": "sixty photos",
    });
    expect(existsSync(at("trip"))).toBe(false);
  });

  it("is told for the whole conversation, and goes back all the way", async () => {
    // 3.5 million characters, which is more than the 2 MiB up to which `TrialFiles` keeps a
    // content in memory. Of such a file a trial holds only the digest, and the foretold result
    // still has to match the real one.
    const picture = "picture".repeat(500_000);
    for (const name of ["1.jpg", "2.jpg"]) put(name, `photo ${name}`);
    put("list.txt", "old");
    await run("t1", () => {
      for (const name of ["made.png", "also made.png"]) put(name, picture);
      rename("1.jpg", "trip 1.jpg");
      rename("2.jpg", "trip 2.jpg");
      put("list.txt", "first");
    });
    put("trip 1.jpg", "cropped by the user");
    changes.close();
    changes = start();
    await run(
      "t1 again",
      () => {
        for (const name of ["made.png", "also made.png", "trip 2.jpg"]) rmSync(at(name));
        mkdirSync(at("trip"));
        rename("trip 1.jpg", "trip/1.jpg");
        put("list.txt", "second");
      },
      { isToldAtOnce: true },
    );
    const shown = open();
    const ownGone = ["also made.png", "made.png"];
    expect(new Set(shown)).toEqual(
      new Set([...ownGone, "1.jpg", "2.jpg", "trip 1.jpg", "trip 2.jpg", "trip/1.jpg", "list.txt"]),
    );
    // Names some files by their old place, some by the new one, and one that nobody knows. That
    // last one gets its own error and holds up nothing else.
    const files = ["list.txt", "2.jpg", "trip 2.jpg", "trip/1.jpg"].map(at);
    const results = await changes.rejectChanges("s1", [...files, at("unknown.txt")], anywhere);
    expect(results.filter(({ ok }) => !ok)).toEqual([
      { filePath: at("unknown.txt"), ok: false, error: "NO_DIFF_RECORD" },
    ]);
    expect(open().sort()).toEqual(ownGone);
    // The first photo went through two places and was cropped by the user after the first. It
    // returns to its first name with the cropping, the deleted second one is restored, and the
    // list goes back two turns at once.
    expect(present()).toEqual({ "1.jpg": "cropped by the user", "2.jpg": "photo 2.jpg", "list.txt": "old" });
    expect(existsSync(at("trip"))).toBe(false);
  });

  // The last turn replaced one file, renamed two, and the user added to the fourth. What is
  // foretold follows from the whole way back: files that the first turn had made are "removed"
  // whatever their name is now, a renamed old file simply goes back, and the user's line makes a
  // merge.
  it("is foretold by what is left of the file, not by what the latest turn did to it", async () => {
    put("plan.md", "one\ntwo");
    put("list.md", "one");
    write("t1", "made.md", "first");
    write("t1", "named.md", "first");
    write("t1", "plan.md", "one\n2");
    write("t1", "list.md", "2");
    await run("t1 again", () => {
      put("made.md", "second");
      rename("named.md", "other.md");
      rename("list.md", "sorted.md");
    });
    put("plan.md", "one\n2\nmine");
    const files = ["made.md", "other.md", "sorted.md", "plan.md"].map(at);
    expect(await changes.rejectChanges("s1", files, anywhere)).toEqual([
      { filePath: at("made.md"), ok: true, became: "removed" },
      { filePath: at("other.md"), ok: true, became: "removed" },
      { filePath: at("sorted.md"), ok: true },
      { filePath: at("plan.md"), ok: true, became: "merged" },
    ]);
    expect(present()).toEqual({ "plan.md": "one\ntwo\nmine", "list.md": "one" });
  });

  it("never costs the only copy where photos were numbered anew and the user has edited one", async () => {
    for (const name of ["1.jpg", "2.jpg", "3.jpg", "4.jpg"]) put(name, `photo ${name}`);
    await run("t1", () => {
      // Runs from 4 down to 1, so that no photo is renamed over one that has yet to move.
      for (const number of [4, 3, 2, 1]) rename(`${number}.jpg`, `${number + 1}.jpg`);
    });
    // The photo that was number 2 is edited by the user in its new place. The revert leaves it
    // there and restores the old content beside it under "2.jpg". Numbers 4 and 5 stay too: their
    // old names are taken, by the edited photo and by one that could not move.
    put("3.jpg", "photo 2.jpg, cropped");
    await changes.revertTurnChanges("s1", "t1", anywhere);
    expect(present()).toEqual({
      "1.jpg": "photo 1.jpg",
      "2.jpg": "photo 2.jpg",
      "3.jpg": "photo 2.jpg, cropped",
      "4.jpg": "photo 3.jpg",
      "5.jpg": "photo 4.jpg",
    });
  });

  // The assistant saved the old text in a second file before it changed the plan. If that copy
  // were taken for the plan's earlier place, or for the only copy, it would stay; it has to go,
  // while the user's line remains in the plan.
  it("takes the assistant's copy of the old text away too where the user has gone on with the file", async () => {
    put("plan.md", "one\ntwo\nthree\n");
    await run("t1", () => {
      put("plan old.md", "one\ntwo\nthree\n");
      put("plan.md", "1\ntwo\nthree\n");
    });
    put("plan.md", "1\ntwo\nthree\nmine\n");
    await changes.rejectChanges("s1", ["plan.md", "plan old.md"].map(at), anywhere);
    expect(present()).toEqual({ "plan.md": "one\ntwo\nthree\nmine\n" });
  });

  // Three traps for a revert that deletes what seems new: files that were brought in and have no
  // copy elsewhere, a second name for the same file, and folders moved away with a link left at
  // the old place.
  it("never costs the only copy of a file that was brought here, or to which its earlier name leads too", async () => {
    const downloads = folderForTest();
    const before = new Date(Date.now() - 60_000);
    for (const name of ["bill.pdf", "other bill.pdf"]) writeFileSync(path.join(downloads, name), name);
    mkdirSync(at("trip"));
    for (const name of ["IMG.JPG", "report.pdf", "trip/1.jpg"]) put(name, name);
    await run("t1", () => {
      renameSync(path.join(downloads, "bill.pdf"), at("bill.pdf"));
      // As a move between disks does it.
      put("other bill.pdf", "other bill.pdf");
      utimesSync(at("other bill.pdf"), before, before);
      // As a disk that ignores case has a file that was renamed.
      linkSync(at("IMG.JPG"), at("img.jpg"));
      mkdirSync(at("archive"));
      for (const name of ["report.pdf", "trip"]) {
        rename(name, `archive/${name}`);
        symlinkSync(at(`archive/${name}`), at(name));
      }
    });
    // Only the two files that were brought in are reported, as something that cannot be undone.
    // The linked and archived ones are not in the results at all, and all five can still be read
    // by the names below.
    expect(await changes.revertTurnChanges("s1", "t1", anywhere)).toEqual(
      ["bill.pdf", "other bill.pdf"].map((name) => ({
        filePath: at(name),
        ok: false,
        error: "EARLIER_CONTENT_UNKNOWN",
      })),
    );
    const names = ["bill.pdf", "other bill.pdf", "img.jpg", "report.pdf", "trip/1.jpg"];
    expect(names.map(read)).toEqual(["bill.pdf", "other bill.pdf", "IMG.JPG", "report.pdf", "trip/1.jpg"]);
  });

  // Two files come back with a stash. The user's own was deleted by a turn, and they had accepted
  // that; the other had been made by a turn and rejected. Taking back the last turn may remove
  // only the second one.
  it("never costs what a stash has brought back, though the user has accepted that it went", async () => {
    put("mine.txt", "my notes");
    await run("t0", () => put("made.txt", "made"));
    await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "" });
    await changes.rejectChange("s1", at("made.txt"), anywhere);
    await run("t1", () => rmSync(at("mine.txt")));
    changes.removeAcceptedDiff("s1", at("mine.txt"));
    await run("t2", () => {
      put("mine.txt", "my notes");
      put("made.txt", "made");
    });
    expect(open()).toEqual(["made.txt"]);
    await changes.revertTurnChanges("s1", "t2", anywhere);
    expect(present()).toEqual({ "mine.txt": "my notes" });
  });

  // The turn was cut off, and nothing names the files. Each new document appears beside a deleted
  // picture of the same stem, and all four entries are kept, so that the pictures can be brought
  // back.
  it("names what a command had made in place of what it deleted, when the power went", async () => {
    mkdirSync(at("scans/bills"), { recursive: true });
    for (const name of ["1", "2"]) put(`scans/bills/${name}.jpg`, name);
    const work = () => {
      for (const name of ["1", "2"]) {
        put(`scans/bills/${name}.pdf`, `pdf ${name}`);
        rmSync(at(`scans/bills/${name}.jpg`));
      }
    };
    await run("t1", work, { isBrokenOff: true, names: () => false });
    expect(open().sort()).toEqual(["1.jpg", "1.pdf", "2.jpg", "2.pdf"].map((name) => `scans/bills/${name}`));
  });

  it("is known to whoever asks while a long look goes on", async () => {
    const baseline = await versions.captureBaseline(folder);
    const calls = [
      { id: "1", startedAt: Date.now(), endedAt: Date.now() + 1000, input: { command: "make" } },
    ];
    put("letter.txt", "Hello");
    const ended = { turnId: "t1", baseline: () => baseline, calls, names: () => true };
    // The first comparison is started and not awaited. The second one must not return before the
    // change is known, or whoever asks in this time would be told that there is none.
    const first = changes.takeFolderChanges("s1", ended);
    await changes.takeFolderChanges("s1", ended);
    expect(open()).toEqual(["letter.txt"]);
    await first;
  });

  it("has what a tool had written just before the application was killed, and not what was accepted by then", async () => {
    put("letter.txt", "Hello,\nBye\n");
    put("list.txt", "one\n");
    const baseline = await versions.captureBaseline(folder);
    const startedAt = Date.now();
    write("t1", "list.txt", "1\n");
    changes.removeAcceptedDiff("s1", at("list.txt"));
    // Ends the instance properly, with the accepted text stored. The write that follows has no
    // instance to see it.
    await changes.close();
    changes = start();
    // Nobody has come to record it.
    put("letter.txt", "Dear Ann,\nBye\n");
    const edits = ["letter.txt", "list.txt"].map((name) => ({
      ...{ id: name, name: "edit", input: { filePath: at(name) } },
      ...{ startedAt, endedAt: Date.now() },
    }));
    // Tool calls are turned into calls that may have changed files. Told of the break, the
    // comparison can then give the tool the write that was never recorded.
    const calls = changingCalls(edits, { isBrokenOff: true });
    const ended = { turnId: "t1", baseline: () => baseline, calls, names: () => true, isBrokenOff: true };
    await changes.takeFolderChanges("s1", ended);
    expect(open()).toEqual(["letter.txt"]);
    write("t2", "letter.txt", "Dear Ann,\nKind regards\n");
    // The second turn's write goes first, then the one that was found afterwards. This shows that
    // the found change became an ordinary one with its own base.
    for (const left of ["Dear Ann,\nBye\n", "Hello,\nBye\n"]) {
      await changes.rejectChange("s1", at("letter.txt"), anywhere);
      expect(read("letter.txt")).toBe(left);
    }
  });

  // Rejects the work of two attempts and then puts the files back by hand, as an undo does. All
  // entries must return with their turns, and a second reject must give the same merged text.
  it("waits for the user again once they have undone a reject", async () => {
    for (const name of ["a.txt", "old.txt", "far.txt"]) put(name, "one\ntwo\nthree\n");
    write("t1", "a.txt", "1\ntwo\nthree\n");
    await run("t1 again", () => {
      put("a.txt", "1\n2\nthree\n");
      put("new.txt", "new");
      rmSync(at("old.txt"));
      renameSync(at("far.txt"), at("near.txt"));
    });
    put("a.txt", "1\n2\nthree\nmine\n");
    const waiting = () =>
      changes.openChanges("s1").map(({ turnId, fileName, status }) => `${turnId} ${fileName} ${status}`);
    const before = waiting().sort();
    const stood = present();
    const files = ["a.txt", "new.txt", "old.txt", "near.txt"].map(at);
    await changes.rejectChanges("s1", files, anywhere);
    expect(present()["a.txt"]).toBe("one\ntwo\nthree\nmine\n");
    const since = Date.now();
    changes.endRestored(folder, since);
    // At this point the undo is announced, but the files still stand as rejected. Nothing may
    // return to the list on the announcement alone; what stands on the disk decides.
    expect(waiting()).toEqual([]);
    for (const name of ["old.txt", "far.txt"]) rmSync(at(name));
    for (const [name, content] of Object.entries(stood)) put(name, content ?? "");
    changes.endRestored(folder, since);
    expect(waiting().sort()).toEqual(before);
    await changes.rejectChanges("s1", files, anywhere);
    expect(present()["a.txt"]).toBe("one\ntwo\nthree\nmine\n");
  });

  // The call has an end, and what the user does after it falls into the time when the application
  // was not running. A new file, one in a folder that the turn touched and a renamed folder all
  // have to be left out.
  it("leaves out what the user has made between the end of the application and its next start", async () => {
    for (const name of ["old", "bills"]) mkdirSync(at(name));
    for (const name of ["old/1.txt", "old/2.txt", "bills/1.txt"]) put(name, name);
    const baseline = await versions.captureBaseline(folder);
    await pause(30);
    const startedAt = Date.now();
    rmSync(at("old/1.txt"));
    put("made.txt", "made");
    const calls = [{ id: "t1", startedAt, endedAt: Date.now() }];
    await pause(30);
    for (const name of ["mine.txt", "old/mine.txt"]) put(name, "by hand");
    renameSync(at("bills"), at("bills 2026"));
    const ended = { turnId: "t1", baseline: () => baseline, calls, names: () => true };
    await changes.takeFolderChanges("s1", { ...ended, isBrokenOff: true });
    expect(open().sort()).toEqual(["made.txt", "old/1.txt"]);
  });

  // Each of the first two files has work of two attempts. Where the user wrote over it, the whole
  // file is refused, rather than taking back what can go and leaving a mixture. The other one goes
  // back in the same request.
  it("stays where the user has written to it since, and the turns before are left alone with it", async () => {
    put("a.txt", "old");
    put("b.txt", "old");
    for (const turnId of ["t1", "t1 again"])
      for (const name of ["a.txt", "b.txt"]) write(turnId, name, turnId);
    put("a.txt", "t1, and mine");
    write("t1", "made.txt", "one\ntwo\nthree");
    write("t1 again", "made.txt", "one\ntwo\n3");
    put("made.txt", "mine\ntwo\n3");
    const error = "FILE_CHANGED_SINCE";
    expect(await changes.rejectChanges("s1", ["a.txt", "b.txt", "made.txt"].map(at), anywhere)).toEqual([
      { filePath: at("a.txt"), ok: false, error },
      { filePath: at("b.txt"), ok: true },
      // Its latest change alone could go.
      { filePath: at("made.txt"), ok: false, error },
    ]);
    expect(["a.txt", "b.txt", "made.txt"].map(read)).toEqual(["t1, and mine", "old", "mine\ntwo\n3"]);
  });
});

// A moved folder, a made one with an unused subfolder, and a folder moved into it. Whether the
// turn goes as a whole or file by file, the emptied folders disappear. "mine" remains although it
// ends up empty: it was there before the turn.
it.each(["turn", "file"])("taken back by %s, leaves no empty folder that it made or renamed", async (by) => {
  for (const name of ["photos/old", "mine", "texts"]) mkdirSync(at(name), { recursive: true });
  put("photos/old/a.jpg", "a");
  put("texts/c.txt", "c");
  put("b.jpg", "b");
  const work = () => {
    renameSync(at("photos"), at("pictures"));
    mkdirSync(at("sorted/unused"), { recursive: true });
    renameSync(at("b.jpg"), at("sorted/b.jpg"));
    renameSync(at("texts"), at("sorted/texts"));
    put("sorted/texts/c.txt", "changed");
    put("mine/new.txt", "new");
  };
  await runTurn("t1", work, { isToldAtOnce: true });
  if (by === "turn") await changes.revertTurnChanges("s1", "t1", anywhere);
  else
    for (const name of ["pictures/old/a.jpg", "sorted/b.jpg", "mine/new.txt", "texts/c.txt"])
      await changes.rejectChange("s1", at(name), anywhere);
  const left = readdirSync(folder, { recursive: true }).filter((name) => !`${name}`.startsWith(".tovix"));
  expect(left.sort()).toEqual(
    ["b.jpg", "mine", "photos", "photos/old", "photos/old/a.jpg"].concat("texts", "texts/c.txt"),
  );
});

// Before a reject the user is to hear which of the changes a commit already holds. The files try
// what could hide that: a name that git quotes in its output, line ends that git converts, and a
// line that the user added after the commit.
it("foretells whose changes a commit keeps, also where the user has gone on with the file", async () => {
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: folder });
  git("init", "-q");
  // With this setting the commit stores plain line feeds while the files have CRLF, so comparing
  // bytes would find a difference in each line.
  git("config", "core.autocrlf", "true");
  for (const name of ["قائمة.txt", "windows.txt", "typed.txt", "draft.txt"]) put(name, "one\r\ntwo\r\n");
  git("add", ".");
  git("commit", "-qm", "before");
  for (const name of ["قائمة.txt", "windows.txt", "typed.txt"]) write("t1", name, "one\r\n2\r\n");
  git("commit", "-qam", "the task's");
  put("typed.txt", "one\r\n2\r\nmine\r\n");
  write("t1", "draft.txt", "one\r\n2\r\n");
  write("t1", "new.txt", "new");
  // The second turn changes a committed file further. Asked about all turns, part of the way back
  // goes through the commit; asked about this turn alone, none of it does.
  write("t2", "windows.txt", "one\r\n3\r\n");
  // No commit has ever had what this takes out.
  write("t2", "draft.txt", "one\r\n");
  const committed = async (turnId?: string) => {
    const files = ["قائمة.txt", "windows.txt", "typed.txt", "draft.txt", "new.txt"];
    const results = await changes.rejectChanges("s1", files, { ...anywhere, turnId, isTrial: true });
    return results.flatMap(({ filePath, isCommitted }) => (isCommitted ? filePath : []));
  };
  expect(await committed()).toEqual(["قائمة.txt", "windows.txt", "typed.txt"]);
  expect(await committed("t2")).toEqual([]);
});

// Settled is what the repository holds by a commit. Files that were merely set back to the last
// commit are not, because the user's uncommitted text was lost there and must stay recoverable.
it("leaves out of the review what git has, but not what was set back to the last commit", async () => {
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: folder });
  git("init", "-q");
  for (const name of ["edited.txt", "gone.txt", "open.txt", "mine.txt", "plan.txt", "report.txt"])
    put(name, `committed ${name}`);
  for (const name of ["half.txt", "shorter.txt"]) put(name, "one\ntwo\n");
  git("add", ".");
  git("commit", "-qm", "before");
  // These texts are in no commit when the turn begins. What happens to them cannot be got back
  // from git.
  for (const name of ["mine.txt", "report.txt"]) put(name, `in no commit ${name}`);
  put("half.txt", "one\ntwo\nmine\n");
  put("shorter.txt", "one\n");
  write("t0", "edited.txt", "by an earlier task");
  write("t0", "dropped.txt", "by an earlier task");
  const baseline = await versions.captureBaseline(folder);
  await pause(20);
  const { calls } = await run("bash", "t1", () => {
    put("edited.txt", "by the assistant");
    put("fetched.txt", "by a colleague");
    for (const name of ["gone.txt", "dropped.txt"]) rmSync(at(name));
    // Renames through git, which puts the renaming into the index, so the commit below takes it
    // in. The plan had its committed text and drops out in both places, while the report carried
    // uncommitted text and remains.
    for (const name of ["plan.txt", "report.txt"]) git("mv", name, `final ${name}`);
    git("add", "edited.txt", "fetched.txt", "gone.txt", "final report.txt");
    git("commit", "-qm", "after");
    git("checkout", "-q", "--", "mine.txt", "shorter.txt");
    put("half.txt", "one\n2\nmine\n");
    for (const name of ["open.txt", "new.txt"]) put(name, "not committed");
  });
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  const open = changes.openChanges("s1").map(({ fileName }) => fileName);
  expect(open.sort()).toEqual([
    ...[
      "dropped.txt",
      "final report.txt",
      "half.txt",
      "mine.txt",
      "new.txt",
      "open.txt",
      "report.txt",
      "shorter.txt",
    ],
  ]);

  // What the user commits herself, a question later.
  git("add", "new.txt");
  // Commits carry whole seconds. Five seconds ahead makes this one clearly later than the turn, so
  // it is seen as made after it.
  vi.stubEnv("GIT_COMMITTER_DATE", new Date(Date.now() + 5000).toISOString());
  onTestFinished(() => void vi.unstubAllEnvs());
  git("commit", "-qm", "mine", "open.txt", "new.txt", "half.txt");
  await changes.takeFolderChanges("s1", { turnId: "t2", baseline: () => null, calls: [], names: () => true });
  const left = changes.openChanges("s1").map(({ fileName }) => fileName);
  // The three files that the user has now committed are gone from the list. The five that remain
  // are those where something was lost or moved that no commit can show.
  expect(left.sort()).toEqual(["dropped.txt", "final report.txt", "mine.txt", "report.txt", "shorter.txt"]);
  // The record of the turn still has all 13 entries, with each renaming counted twice. A commit
  // shortens the list of what waits and not the history of the turn.
  expect(changes.getDiffsForTurn("s1", "t1")).toHaveLength(13);
});

describe("of a file that the user edits too, the review and git", () => {
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], {
      cwd: folder,
      stdio: "pipe",
    });
  const commit = (files: Record<string, string>) => {
    for (const [name, content] of Object.entries(files)) put(name, content);
    git("add", ...Object.keys(files));
    git("commit", "-qm", "more");
  };
  const open = () => changes.openChanges("s1").map(({ fileName }) => fileName);
  // The list is not looked through again by asking for it. The look has to be called for first, so
  // that commits, stashes and edits by hand take effect.
  const look = async () => {
    await changes.endCommitted("s1");
    return open();
  };
  const rows = (...lines: string[]) => lines.map((line) => `${line}\n`).join("");

  // The user renames a size in the same files in which the task renames a function. A file is
  // settled once all lines of the task are committed, even though the user's own line is not.
  it("count the assistant's lines only, and tell of a part that is committed", async () => {
    git("init", "-q");
    const old = rows("import fmt", "size", "", "fmt(size)");
    commit({ "drill.ts": old, "oil.ts": old, "test.ts": old, "half.ts": old });
    vi.stubEnv("GIT_COMMITTER_DATE", new Date(Date.now() + 5000).toISOString());
    onTestFinished(() => void vi.unstubAllEnvs());
    const mine = (text: string) => text.replace("size\n", "G70\n");
    const made = old.replaceAll("fmt", "format");
    const [test, own] = ["a", "b"].map((name) => rows("", `it ${name} {`, `  ${name}()`, "}"));
    // The user's line is in before the task writes, and the commit below leaves it out. What
    // remains uncommitted there is only theirs, so the file drops out.
    put("drill.ts", mine(old));
    write("t1", "drill.ts", mine(made));
    write("t1", "oil.ts", made);
    write("t1", "test.ts", old + test);
    write("t1", "half.ts", made);
    expect(await look()).toHaveLength(4);
    // As `git add -p` takes some lines and leaves others.
    const half = old.replace("import fmt", "import format");
    commit({ "drill.ts": made, "oil.ts": made, "test.ts": old + test, "half.ts": half });
    put("drill.ts", mine(made));
    put("oil.ts", mine(made));
    put("test.ts", old + test + own);
    put("half.ts", made);
    const files = ["drill.ts", "half.ts"].map(at);
    expect(await changes.rejectChanges("s1", files, { ...anywhere, isTrial: true })).toEqual(
      files.map((filePath) => ({ filePath, ok: true, isCommitted: true })),
    );
    // Only half of the task's two lines are in the commit here, so the file stays. The trial above
    // already marks it as committed, because a part of it is.
    expect(await look()).toEqual(["half.ts"]);

    // What the next task does there is open, and the commit stays when it goes.
    write("t2", "oil.ts", mine(made).replace("format(", "print("));
    expect(await look()).toEqual(["half.ts", "oil.ts"]);
    await changes.rejectChanges("s1", [at("oil.ts")], anywhere);
    expect(read("oil.ts")).toBe(mine(made));
    expect(await look()).toEqual(["half.ts"]);
  });

  // The work vanishes from the folder and returns unchanged, once through a stash and once through
  // a commit that is dropped again. In between the list is empty, but the changes may not be
  // forgotten: after the return, and a restart before it, the same entries must be there and be
  // open to a reject.
  it.each([
    ["stash", ["stash", "-qu"], ["stash", "pop", "-q"]],
    ["commit", ["commit", "-qam", "hers"], ["reset", "-q", "HEAD~1"]],
  ])("agree again after a look between a %s and its end, also after a restart", async (_, away, back) => {
    git("init", "-q");
    const names = ["tape.ts", "twice.ts", "moved.ts"];
    commit(Object.fromEntries(names.map((name) => [name, rows("one", "two", name)])));
    put("tape.ts", rows("one", "two", "tape.ts", "mine"));
    write("t1", "tape.ts", rows("one", "2", "tape.ts", "mine"));
    write("t1", "twice.ts", rows("1", "two"));
    write("t1", "new.ts", "new");
    await runTurn("t1 again", () => {
      put("twice.ts", rows("first", "two"));
      renameSync(at("moved.ts"), at("named.ts"));
      renameSync(at("new.ts"), at("newer.ts"));
    });
    const shown = await look();
    // Files that both attempts changed come twice, and a renamed one is there with its old and its
    // new name, which makes eight entries.
    expect(shown.sort()).toEqual([
      "moved.ts",
      "named.ts",
      "new.ts",
      "new.ts",
      "newer.ts",
      "tape.ts",
      "twice.ts",
      "twice.ts",
    ]);
    // A commit tells its time in whole seconds, and no user makes one in the second in which a task began.
    vi.stubEnv("GIT_COMMITTER_DATE", new Date(Date.now() + 5000).toISOString());
    onTestFinished(() => void vi.unstubAllEnvs());
    git("add", ".");
    git(...away);
    expect(await look()).toEqual([]);
    changes.close();
    changes = start();
    git(...back);
    expect((await look()).sort()).toEqual(shown);
    // Each entry that returns is also told to the page anew, without the mark of being settled.
    expect(pushed.filter(({ isBack }) => !isBack).slice(-shown.length)).toHaveLength(shown.length);
    await changes.rejectChanges("s1", [...new Set(shown)].map(at), anywhere);
    expect(names.map(read)).toEqual([
      rows("one", "two", "tape.ts", "mine"),
      rows("one", "two", "twice.ts"),
      rows("one", "two", "moved.ts"),
    ]);
    expect(["new.ts", "newer.ts", "named.ts"].map(read)).toEqual([null, null, null]);
  });
});

// The project is a subfolder with its own repository, and the workspace around it has none.
// Changing the branch alters one file and removes another; both belong to the branches and not to
// the task, so only the letter is listed.
it("leaves out of the review what a project in the folder has on another branch", async () => {
  mkdirSync(at("shop"));
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: at("shop") });
  const commit = (files: Record<string, string>) => {
    for (const [name, content] of Object.entries(files)) put(`shop/${name}`, content);
    git("add", ".");
    git("commit", "-qm", "more");
  };
  git("init", "-qb", "main");
  commit({ "cart.js": "cart" });
  git("switch", "-qc", "colleague");
  commit({ "cart.js": "cart with gifts", "gift.js": "gift" });
  put("letter.txt", "Dear Ada");
  await runTurn("t1", () => {
    put("letter.txt", "Dear Bo");
    git("switch", "-q", "main");
  });
  expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(["letter.txt"]);
});

// The task changes files, undoes one of them and stashes the rest together with the user's lines.
// The list is empty until the stash comes back. It then shows the three files that the task had
// changed, even if a later task brings them back.
it.each(["the user", "the next task"])(
  "has what the assistant has stashed up for review again when %s brings it back, with the user's own lines in it",
  async (by) => {
    const git = (...words: string[]) =>
      execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: folder });
    const open = () => [...new Set(changes.openChanges("s1").map(({ fileName }) => fileName))].sort();
    git("init", "-q");
    const names = ["cart.js", "seal.bin", "undone.js", "made.js"];
    for (const name of names.slice(0, 3)) put(name, name === "seal.bin" ? "old\0" : "old\nold\n");
    git("add", ".");
    git("commit", "-qm", "before");
    put("cart.js", "old\nold\nmine\n");
    const baseline = await versions.captureBaseline(folder);
    await pause(20);
    write("t1", "cart.js", "new\nold\nmine\n");
    write("t1", "undone.js", "new\nold\n");
    const first = await run("make", "t1", () => {
      put("seal.bin", "new\0");
      put("made.js", "made");
    });
    // A second line of the user, written after the task's edit and before the stash. Git stores it
    // in the stash together with the rest, and it must be told apart afterwards.
    put("cart.js", "new\nold\nmine\nmine, too\n");
    const second = await run("stash", "t1", () => {
      // One file goes back to the commit for good. It has to stay off the list when the others
      // return.
      git("checkout", "-q", "--", "undone.js");
      git("stash", "-qu");
    });
    const calls = [...first.calls, ...second.calls];
    await changes.takeFolderChanges("s1", {
      turnId: "t1",
      baseline: () => baseline,
      calls,
      names: () => true,
    });
    expect(open()).toEqual([]);
    changes.close();
    changes = start();
    if (by === "the user") git("stash", "pop", "-q");
    else {
      const next = await versions.captureBaseline(folder);
      const { calls } = await run("pop", "t2", () => git("stash", "pop", "-q"));
      await changes.takeFolderChanges("s1", { turnId: "t2", baseline: () => next, calls, names: () => true });
    }
    await changes.endCommitted("s1");
    expect(open()).toEqual(["cart.js", "made.js", "seal.bin"]);
    const results = await changes.rejectChanges("s1", open().map(at), anywhere);
    expect(results.filter(({ ok }) => !ok)).toEqual([]);
    // The task's line is undone in a text that came out of a stash, and both of the user's lines
    // stay. The binary file goes back whole, and the new one is removed.
    expect(names.map(read)).toEqual(["old\nold\nmine\nmine, too\n", "old\0", "old\nold\n", null]);
    expect(open()).toEqual([]);
  },
);

describe("what the user had made of a file stays theirs, whoever brings it back, and what is done on top goes back to it", () => {
  const committed = "# Berth 4\n\nCall the pilot.\nClose the gate.\n";
  const mine = `${committed}Ring Aoife when the tide gauge is dead.\nHer number is on the door.\n`;
  it.each([
    ["a stash", "git stash -qu", "git stash pop -q"],
    [
      "a branch",
      // Within the second in which their work was found, and back in the next one.
      "at $FOUND; git switch -qc wip; git add .; git commit -qm wip; at $((FOUND + 1)); git switch -q -",
      "git merge -q --squash wip; git reset -q",
    ],
    [
      "a patch",
      "git add -N .; git diff > ../mine.patch; git checkout -q .; git rm -qf new.md",
      "git apply ../mine.patch",
    ],
    ["a copy", "tar -cf ../mine.tar *.md; git checkout -q .; rm new.md", "tar -xf ../mine.tar"],
    ["a stash of their own", null, "git stash pop -q"],
    [
      "a stash, over what they have pulled since",
      "git stash -qu",
      "git stash pop -q",
      "sed -i 's/Berth 4/Berth 5/' *.md; git commit -qam 2",
    ],
  ])("from %s", async (_, putAway, bringBack, pull = "") => {
    // The workspace becomes a subfolder, so that patches and archives can be written beside it
    // without turning up as files of the folder.
    const outer = folder;
    folder = path.join(outer, "work");
    mkdirSync(folder);
    // The second in which the user's work was stored. One row commits at exactly this time and the
    // next second, to check that whole seconds are not too coarse to tell what came first.
    let found = 0;
    const tools =
      'git() { command git -c user.name=A -c user.email=a@b.test "$@"; }; at() { export GIT_COMMITTER_DATE="@$1 +0000"; }';
    const sh = (line: string) =>
      execFileSync("/bin/sh", ["-ec", `FOUND=${found}; ${tools}; ${line}`], { cwd: folder, stdio: "pipe" });
    for (const name of ["plan.md", "list.md"]) put(name, committed);
    sh("git init -q; git add .; git commit -qm 1");
    for (const name of ["plan.md", "list.md", "new.md"]) put(name, mine);
    await versions.captureBaseline(folder);
    const history = await versions.history(folder, 1);
    found = (history.ok ? (history.versions[0]?.timestamp ?? 0) : 0) / 1000;
    if (putAway) {
      // In all rows but one it is a task that puts the work aside. In the other the user stashes
      // it, and no turn knows of that.
      await runTurn("t1", () => sh(putAway));
      await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "" });
    } else sh("git stash -qu");
    expect([read("plan.md"), read("new.md")]).toEqual([committed, null]);
    // Empty in most rows. In the last one the committed text changes while the work is put aside,
    // so what comes back is neither the one text nor the other.
    sh(pull);
    // The user's text on top of the heading that stands now: the committed beginning is replaced
    // by what the plan holds at this moment. Without a pull this is the same as `mine`.
    const whole = mine.replace(committed, read("plan.md") ?? "");
    // The task brings the work back and then adds one line to two files. Only that line may count,
    // so the third file is not listed, and the new one is not taken for made by the task.
    await runTurn("t2", () => sh(`${bringBack}; echo more >> plan.md; echo more >> new.md`));
    await changes.endCommitted("s1");
    const open = changes.openChanges("s1");
    expect(open.map(({ fileName, stats }) => [fileName, stats]).sort()).toEqual([
      ["new.md", { adds: 1, dels: 0 }],
      ["plan.md", { adds: 1, dels: 0 }],
    ]);
    await changes.rejectChanges("s1", ["plan.md", "new.md"].map(at), anywhere);
    expect(["plan.md", "list.md", "new.md"].map(read)).toEqual([whole, whole, mine]);
  });
});

describe("settings that git ignores are no change once the user's are back, and that outlives a restart", () => {
  // The sample file in the folder holds the same text that the commands write, as when a template
  // is copied over the real settings. Git does not know the settings, so no commit can tell what
  // they were.
  const [mine, sample] = ["PORT=8177\nTOKEN=kade-19x\n", "PORT=80\nTOKEN=changeme\n"];
  /** A turn whose commands write this there, one after another. */
  const turnOf = async (turnId: string, contents: readonly string[]) => {
    const baseline = await versions.captureBaseline(folder);
    const calls: ChangingCall[] = [];
    for (const content of contents)
      calls.push(...(await run(`${turnId} ${content}`, turnId, () => put(".env", content))).calls);
    await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
  };

  it.each([
    ["in the same turn", [[sample, mine]], false],
    ["in the next one", [[sample], [mine]], false],
    ["where a job had replaced them", [[mine], [mine]], true],
  ])("%s", async (_, turns, isOfJob) => {
    put(".gitignore", ".env\n");
    mkdirSync(at("config"));
    for (const [name, content] of [
      [".env", mine],
      ["config/env.sample", sample],
    ] as const) {
      put(name, content);
      // Old times for both, so that the user's settings do not look as if they had been saved
      // during the test.
      utimesSync(at(name), 1, 1);
    }
    // In the last row a turn leaves the settings as they are, a job then replaces them, and a
    // second turn puts them back. That turn did change the file, but as a result the user's
    // settings are there again.
    for (const [index, contents] of turns.entries()) {
      await turnOf(`t${index}`, contents);
      if (!isOfJob || index > 0) continue;
      const begun = Date.now();
      await pause(20);
      put(".env", sample);
      await pause(20);
      jobs = [jobWith({ begun, ended: Date.now() })];
      onTestFinished(() => {
        jobs = [];
      });
    }
    const open = () => changes.openChanges("s1").map(({ fileName }) => fileName);
    expect(open()).toEqual([]);
    changes.close();
    changes = start();
    expect(open()).toEqual([]);
    // After all this a turn replaces them again, and the reject must still find the user's
    // settings and not the sample, which was the content at some point as well.
    await turnOf("last", [sample]);
    expect(open()).toEqual([".env"]);
    await changes.rejectChange("s1", at(".env"), anywhere);
    expect(read(".env")).toBe(mine);
  });
});

// Questions to git about its last commit fail in such a repository. The change has to be listed
// all the same.
it("lists what commands have changed in a repository that has no commit yet", async () => {
  execFileSync("git", ["init", "-q"], { cwd: folder });
  put("plan.md", "one\n");
  await runTurn("t1", () => put("plan.md", "one\ntwo\n"));
  expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual([{ adds: 1, dels: 0 }]);
});

describe("in a file that git merges, the lines of the user and of a colleague are nobody else's", () => {
  const rows = (...lines: string[]) => lines.map((line) => `${line}\n`).join("");
  const [title, steps] = [
    ["# Runbook", ""],
    ["Stop the loader.", "Start it again.", "", "Look at the log."],
  ];
  const section = ["", "## Bay 4", "Ring Niamh first.", "Her number is on the door."];
  const committed = rows(...title, ...steps);
  // Git runs with a fixed author and without background work. `$EARLIER` dates commits a minute
  // back, so they lie clearly before the turn, and `$PULL` fetches from the clone next door, which
  // plays the colleague.
  const tools = `
    git() { command git -c user.name=A -c user.email=a@b.test -c pull.rebase=false -c maintenance.auto=false "$@"; }
    EARLIER="export GIT_COMMITTER_DATE=@$(($(date +%s) - 60))"
    PULL="git pull -q ../desk main"`;
  const sh = (line: string, cwd = folder) =>
    execFileSync("/bin/sh", ["-ec", `${tools}; ${line}`], { cwd, stdio: "pipe" });
  // Made once for all tests of this group, because creating and cloning a repository is slow. Each
  // test works on a copy, so the template itself stays as it is.
  const desks = folderForFile();
  beforeAll(() => {
    const work = path.join(desks, "work");
    mkdirSync(work);
    writeFileSync(path.join(work, "runbook.md"), committed);
    sh(
      "$EARLIER; git init -qb main; git add .; git commit -qm 1; git branch old; git clone -q . ../desk",
      work,
    );
  });
  /** What a turn in which a command does this leaves up for review. */
  const review = async (turnId: string, line: string) => {
    // Runs a line as a turn, saves a version as the end of an answer does, and looks at the list
    // anew. The result shows only counts of lines, which is enough to see whether lines of others
    // were added in.
    await runTurn(turnId, () => sh(line));
    await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "" });
    await changes.endCommitted("s1");
    return changes.openChanges("s1").map(({ stats }) => stats);
  };
  // Copies both clones, makes the first one the workspace, lets the colleague commit an edit in
  // the other, and puts the user's uncommitted text into the workspace. From here on `folder`
  // means the clone.
  const workBeside = (hers: string, mine: string) => {
    cpSync(desks, folder, { recursive: true });
    folder = path.join(folder, "work");
    sh(`$EARLIER; cd ../desk; sed -i '${hers}' runbook.md; git commit -qam 2`);
    put("runbook.md", mine);
  };

  // Five ways in which git joins the user's uncommitted section with a line of the colleague. The
  // assistant itself only changes "Look at" to "Read" in the last turn: one line each way. A
  // reject must set that word back and keep both the colleague's line and the section.
  it.each<[string, string[]]>([
    ["a stash that comes back after the pull", ["git stash -q; $PULL", "git stash pop -q"]],
    ["all in one turn", ["git stash -q; $PULL; git stash pop -q"]],
    ["a pull that puts it aside itself", ["$PULL --rebase --autostash"]],
    [
      "a branch, of which only the change is taken",
      [
        "$EARLIER; git switch -qc wip; git commit -qam wip; git switch -q main; $PULL",
        "git cherry-pick -n wip; git reset -q",
      ],
    ],
    [
      "a push that comes while the assistant is at work",
      ["(unset GIT_COMMITTER_DATE; cd ../desk; git commit -q --amend --no-edit); $PULL --rebase --autostash"],
    ],
  ])("%s", async (_, turns) => {
    workBeside("2a Tell the desk.", committed + rows(...section));
    for (const [index, line] of turns.entries()) {
      const isLast = index === turns.length - 1;
      const open = await review(`t${index}`, isLast ? `${line}; sed -i 's/Look at/Read/' runbook.md` : line);
      // The command line is compared along with the result, so that a failure shows which step
      // went wrong.
      expect([line, open]).toEqual([line, isLast ? [{ adds: 1, dels: 1 }] : []]);
    }
    await changes.rejectChange("s1", at("runbook.md"), anywhere);
    expect(read("runbook.md")).toBe(rows(...title, "Tell the desk.", ...steps, ...section));
  });

  it.each([
    ["the assistant has begun", () => review("t1", "$PULL --rebase --autostash || true")],
    ["they have begun", async () => sh("$PULL --rebase --autostash || true")],
  ])(
    "also what git itself has put aside for a rebase that %s, and they have gone on with",
    async (_, begin) => {
      workBeside("s/Stop the/Halt the/", committed.replace("Stop the", "Empty the"));
      sh("git commit -qam mine");
      const [mine, ours] = ["Look at the log, Niamh.", committed.replace("Stop the", "Halt and empty the")];
      // An uncommitted edit on top of the user's commit. The rebase puts it aside, and it only
      // comes back when the rebase is finished.
      put("runbook.md", (read("runbook.md") ?? "").replace("Look at the log.", mine));
      await begin();
      put("runbook.md", ours);
      sh("git add .");
      const goOn = "git -c core.editor=true rebase --continue";
      // The user has resolved the conflict by hand, and the assistant lets the rebase go on. Git
      // then brings the stashed line back by itself in the middle of this turn. It must not be
      // counted: one line each way is the heading alone.
      expect(await review("t2", `${goOn}; sed -i 's/# Run/# Our run/' runbook.md`)).toEqual([
        { adds: 1, dels: 1 },
      ]);
      await changes.rejectChange("s1", at("runbook.md"), anywhere);
      expect(read("runbook.md")).toBe(ours.replace("Look at the log.", mine));
    },
  );

  it("as they stood before an older line came back, and between the marks of a conflict", async () => {
    const mine = committed.replace("Start it again.", "Start it again with both keys.");
    workBeside("s/Stop the/Halt the/", mine);
    // The patch has one line of context, so it still applies after the user has changed a line
    // further down.
    await review("t1", "git diff -U1 > ../mine.patch; git checkout -q .");
    put("runbook.md", committed.replace("Look at", "Read"));
    await review("t2", "git apply ../mine.patch; sed -i 's/Stop the/Empty the/' runbook.md");
    await changes.rejectChange("s1", at("runbook.md"), anywhere);
    // Whether the patch or the assistant has put the older line there, nobody can tell: the newer one counts.
    expect(read("runbook.md")).toBe(committed.replace("Look at", "Read"));
    put("runbook.md", mine.replace("Look at", "Read"));
    const bringBack = "git stash -q; $PULL; git stash pop || true";
    // The pull and the stash meet in a conflict, and the marks remain in the file while the
    // assistant changes the heading. Going back would have to cut through lines of two people, so
    // the reject is refused and not a character changes.
    await review("t3", `${bringBack}; sed -i 's/# Run/# Our run/' runbook.md`);
    const whole = read("runbook.md");
    expect(whole).toContain("<<<<<<<");
    await expect(changes.rejectChange("s1", at("runbook.md"), anywhere)).rejects.toThrow("OTHERS_WORK");
    expect(read("runbook.md")).toBe(whole);
  });

  // The assistant writes the final text itself, out of the pull, the stash and the user's newer
  // line. The stash is used up by then, so no other copy of the winter section may exist. The
  // reject is refused because it would take that away.
  it("and stay where the assistant has put them together from a stash that is gone", async () => {
    const winter = ["", "## Winter", "From November on the quay has no showers.", "Ring Cormac."];
    const [phones, newer] = [
      ["", "## Phones", "The desk: 12"],
      ["", "## Phones", "The desk: +353 12"],
    ];
    workBeside("2a Tell the desk.", committed + rows(...phones, ...winter));
    await versions.captureBaseline(folder);
    sh("git stash -q");
    put("runbook.md", committed + rows(...newer));
    const mine = rows(...title, "Tell the desk.", ...steps, ...newer, ...winter);
    const bringBack = "git checkout -q runbook.md; $PULL; git stash pop -q";
    const edit = (turnId: string, line: string, content: string) =>
      runTurn(turnId, () => {
        sh(line);
        write(turnId, "runbook.md", content);
      });
    await edit("t1", bringBack, mine);
    await expect(changes.rejectChange("s1", at("runbook.md"), anywhere)).rejects.toThrow("HOLDS_OTHERS_WORK");
    expect(read("runbook.md")).toBe(mine);
  });

  // The stash holds a test with the same frame as the two that the assistant writes, but another
  // name. Lines such as the closing bracket are alike by nature; they must not make the new tests
  // count as the user's, so the reject removes them entirely.
  it("but not what only looks like something in a stash", async () => {
    const test = (name: string) => rows(`it("${name}", () => {`, `  ${name}();`, "});", "", "");
    workBeside("2a Tell the desk.", committed + test("berth"));
    sh("git stash -q");
    await runTurn("t1", () => put("runbook.md", committed + test("crane") + test("lamp")));
    await changes.rejectChange("s1", at("runbook.md"), anywhere);
    expect(read("runbook.md")).toBe(committed);
  });

  it.each([
    ["a pull brings", "$PULL", "echo The key is in drawer 3. >> barriers.md", ["barriers.md", "rota.md"]],
    ["another branch has", "git switch -q old", "true", ["rota.md"]],
  ])(
    "also what %s of files of every kind, while the assistant is at work and when its turn is taken back",
    async (_, move, edit, own) => {
      workBeside("2a Tell the desk.", committed);
      const commit = "git add .; git commit -qm more";
      // Before the turn the colleague adds a binary file and a small list, and the workspace pulls
      // them. This gives the next commit something to delete, rename and replace.
      sh(`$EARLIER; cd ../desk; printf 'a\\0' > seal.bin; echo 1 > phones.md; ${commit}; cd ../work; $PULL`);
      // The colleague's second commit deletes, renames, adds a binary file and a text, and edits
      // the runbook. One pull, or a change to the old branch, brings all of that into the folder
      // at once.
      sh(`$EARLIER; cd ../desk; git rm -q seal.bin; git mv phones.md desk.md; printf 'b\\0' > new.bin;
      echo Ruud > barriers.md; sed -i 's/Runbook/Runbook of the quay/' runbook.md; ${commit}`);
      const baseline = await versions.captureBaseline(folder);
      const calls = (await run("move", "t1", () => sh(`${move}; echo 1 > rota.md`))).calls;
      calls.push(...(await run("edit", "t1", () => sh(edit), edit)).calls);
      const open = () => changes.openChanges("s1").map(({ fileName, stats }) => [fileName, stats]);
      const expected = own.map((name) => [name, { adds: 1, dels: 0 }]);
      // Checked while the turn still runs and again after its end. In both cases just the one
      // added line per file is there, and nothing of what git has brought.
      expect(open().sort()).toEqual(expected);
      await changes.takeFolderChanges("s1", {
        turnId: "t1",
        baseline: () => baseline,
        calls,
        names: () => true,
      });
      expect(open().sort()).toEqual(expected);
      const results = await changes.revertTurnChanges("s1", "t1", anywhere);
      expect(results.map(({ ok }) => ok)).toEqual(own.map(() => true));
      // Git itself is the judge here: after the revert the folder must equal the commit in all
      // files.
      expect(sh("git status --short").toString()).toBe("");
    },
  );

  it.each(["while the assistant is at work", "after the answer"])(
    "also where it pulls before and after it writes there itself, and is taken back %s",
    async (time) => {
      const mine = "Lock the gate.";
      workBeside("2a Tell the desk.", committed);
      const baseline = await versions.captureBaseline(folder);
      // Commits the colleague's work into the folder and puts uncommitted edits aside and back by
      // itself. The first pull comes before the assistant writes, the second one after.
      const pull = async (id: string) => (await run(id, "t1", () => sh("$PULL --rebase --autostash"))).calls;
      const calls = await pull("first");
      write("t1", "runbook.md", `${read("runbook.md")}${mine}\n`);
      // The colleague changes the heading between the two pulls. In the end the reject has to
      // leave both of the colleague's edits and remove just the added line.
      sh("cd ../desk; sed -i 's/Runbook/Runbook of the quay/' runbook.md; git commit -qam 3");
      calls.push(...(await pull("second")));
      if (time === "after the answer")
        await changes.takeFolderChanges("s1", {
          ...{ turnId: "t1", baseline: () => baseline, calls, names: () => true },
        });
      expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual([{ adds: 1, dels: 0 }]);
      await changes.rejectChange("s1", at("runbook.md"), anywhere);
      expect(read("runbook.md")).toBe(rows("# Runbook of the quay", "", "Tell the desk.", ...steps));
    },
  );

  // The file does not exist when the turn begins. It comes with the first pull, the assistant adds
  // a line, and the second pull changes it. It must not count as made by the turn, or the reject
  // would delete the colleague's file.
  it("also in a file that has come with a pull of the same turn, and is pulled again", async () => {
    workBeside("2a Tell the desk.", committed);
    const push = (line: string) => sh(`cd ../desk; ${line}; git add .; git commit -qm more`);
    await versions.captureBaseline(folder);
    push("printf '# Vans\\nTyres are checked.\\nOn Mondays.\\n' > vans.md");
    await run("first", "t1", () => sh("$PULL --rebase --autostash"));
    write("t1", "vans.md", `${read("vans.md")}Van 3 is new.\n`);
    push("sed -i 's/Tyres/Tyres and lights/' vans.md");
    await run("second", "t1", () => sh("$PULL --rebase --autostash"));
    expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual([{ adds: 1, dels: 0 }]);
    await changes.rejectChange("s1", at("vans.md"), anywhere);
    expect(sh("git status --short").toString()).toBe("");
  });

  // Git carries the uncommitted line over to the new name during the pull. The change has to move
  // along, with one added line under the new name, and a clean status after the reject.
  it("also where a colleague has given the file another name that the assistant has written to", async () => {
    workBeside("2a Tell the desk.", committed);
    await versions.captureBaseline(folder);
    write("t1", "runbook.md", `${committed}Lock the gate.\n`);
    sh("cd ../desk; git mv runbook.md quay.md; git commit -qam 3");
    await run("pull", "t1", () => sh("$PULL --rebase --autostash"));
    expect(changes.openChanges("s1").map(({ fileName, stats }) => [fileName, stats.adds])).toEqual([
      ["quay.md", 1],
    ]);
    await changes.rejectChange("s1", at("quay.md"), anywhere);
    expect(sh("git status --short").toString()).toBe("");
  });

  it("and stay where they meet the assistant's in a conflict, also once that is resolved", async () => {
    workBeside("s/Stop the/Halt the/", committed);
    await versions.captureBaseline(folder);
    write("t1", "runbook.md", committed.replace("Stop the", "Empty the"));
    await run("pull", "t1", () => sh("$PULL --rebase --autostash"));
    // First the text with the marks of the conflict is written as it stands, then a resolved one
    // that blends both. In both the assistant's words sit in the same line as the colleague's, so
    // a reject is refused each time and leaves the text.
    for (const text of [read("runbook.md") ?? "", committed.replace("Stop the", "Halt and empty the")]) {
      write("t1", "runbook.md", text);
      await expect(changes.rejectChange("s1", at("runbook.md"), anywhere)).rejects.toThrow("OTHERS_WORK");
      expect(read("runbook.md")).toBe(text);
    }
  });

  // Three parties work in one file: an earlier task with an added line, the user with the heading,
  // and a pull with the colleague's line. The second task did nothing but pull, so the entry still
  // belongs to the first one.
  it("also where an earlier task's line is open there, and the user has written another one since", async () => {
    workBeside("2a Tell the desk.", committed);
    await runTurn("t1", () => write("t1", "runbook.md", `${committed}Lock the gate.\n`));
    put("runbook.md", `${committed}Lock the gate.\n`.replace("Runbook", "My runbook"));
    await versions.captureBaseline(folder);
    await run("pull", "t2", () => sh("$PULL --rebase --autostash"));
    expect(changes.openChanges("s1").map(({ turnId }) => turnId)).toEqual(["t1"]);
    await changes.rejectChange("s1", at("runbook.md"), anywhere);
    expect(read("runbook.md")).toBe(rows("# My runbook", "", "Tell the desk.", ...steps));
  });

  // The file came with a pull in the first turn and is edited by the colleague, pulled again and
  // extended by the assistant in the next. The restart before the turn has ended must not turn it
  // into a new file: one added line remains.
  it("nor is a new file that a pull has brought, once others go on with it and the power goes", async () => {
    workBeside("2a Tell the desk.", committed);
    sh(
      "cd ../desk; printf '# Barriers\\nAsk Ruud.\\nOr ask me.\\n' > barriers.md; git add .; git commit -qm 3",
    );
    expect(await review("t1", "$PULL")).toEqual([]);
    sh("cd ../desk; sed -i 's/Barriers/Barriers of the garage/' barriers.md; git commit -qam 4");
    await versions.captureBaseline(folder);
    await run("pull", "t2", () => sh("$PULL --rebase --autostash"));
    write("t2", "barriers.md", `${read("barriers.md")}The key is in drawer 3.\n`);
    changes.close();
    changes = start();
    await changes.endCommitted("s1");
    expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual([{ adds: 1, dels: 0 }]);
  });

  it("also where a request was stopped with their lines in a stash, and its second attempt gives them back", async () => {
    workBeside("s/Stop the/Halt the/", committed.replace("Stop the", "Empty the"));
    sh("$EARLIER; git commit -qam mine");
    put("runbook.md", (read("runbook.md") ?? "").replace("Look at the log.", "Look at the log, Niamh."));
    const attempt = async (turnId: string, line: string) => {
      const baseline = await versions.captureBaseline(folder);
      const { calls } = await run(turnId, turnId, () => sh(line));
      await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
    };
    // The first attempt stashes, pulls and stops in a conflict, with the user's last edit still in
    // the stash. The second attempt resolves, commits and pops, and makes one change of its own.
    await attempt("t1", "git stash -q; $PULL || true");
    expect(read("runbook.md")).toContain("<<<<<<<");
    // Git tells whole seconds.
    await pause(1100);
    // Removes the marks and the colleague's version of the line, blends both words into the other
    // one, and commits. After this commit the stash can be applied.
    const settle = "sed -i '/^[<=>]/d; /^Halt/d; s/Empty/Halt and empty/' runbook.md; git commit -qam merged";
    await attempt("t1 again", `${settle}; git stash pop -q; sed -i 's/# Run/# Our run/' runbook.md`);
    expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual([{ adds: 1, dels: 1 }]);
    await changes.rejectChange("s1", at("runbook.md"), anywhere);
    const ours = committed.replace("Stop the", "Halt and empty the");
    expect(read("runbook.md")).toBe(ours.replace("Look at the log.", "Look at the log, Niamh."));
  });

  // Two commits of the user are replayed one after the other, and each meets a conflict. While the
  // rebase is open, a refused reject also says so, as the user has to know why the file cannot go
  // back. When all is committed, nothing is listed.
  it("and what a rebase has stopped at says so, with the rebase that is open, until all is committed", async () => {
    workBeside("s/Stop the/Halt the/; s/Look at/Scan/", committed.replace("Stop the", "Empty the"));
    sh("$EARLIER; git commit -qam one; sed -i 's/Look at/Read/' runbook.md; git commit -qam two");
    await versions.captureBaseline(folder);
    await run("pull", "t1", () => sh("$PULL --rebase || true"));
    const settled = committed.replace("Stop the", "Halt and empty the").replace("Look at", "Scan");
    const settle = async (text: string) => {
      write("t1", "runbook.md", text);
      await run(text, "t1", () => sh("git add .; git -c core.editor=true rebase --continue || true"));
      await changes.endCommitted("s1");
      const [result] = await changes.rejectChanges("s1", [at("runbook.md")], anywhere);
      return [result?.error, result?.unfinished];
    };
    expect(await settle(settled)).toEqual(["HOLDS_OTHERS_WORK", "rebase"]);
    expect(read("runbook.md")).toContain("<<<<<<<");
    await settle(settled.replace("Scan", "Scan and read"));
    expect(changes.openChanges("s1")).toEqual([]);
  });

  // The assistant writes a blend of both lines after the conflict. The change is listed with zero
  // added and removed lines, since none of them can be called its own, and a reject is refused.
  it("and what somebody has put together anew from a conflict stays", async () => {
    workBeside("s/Stop the/Halt the/", committed.replace("Stop the", "Empty the"));
    const anew = committed.replace("Stop the", "Halt and empty the");
    expect(await review("t1", "git stash -q; $PULL; git stash pop || true")).toEqual([]);
    await runTurn("t2", () => write("t2", "runbook.md", anew));
    expect(diffOf("runbook.md")?.stats).toEqual({ adds: 0, dels: 0 });
    await expect(changes.rejectChange("s1", at("runbook.md"), anywhere)).rejects.toThrow("OTHERS_WORK");
    expect(read("runbook.md")).toBe(anew);
  });

  it("and nothing goes back to a conflict, or takes out what a commit has once that is resolved", async () => {
    workBeside("s/Stop the/Halt the/", committed.replace("Stop the", "Empty the"));
    // Drops the three kinds of marks, keeps the lines of both sides, stages the result and removes
    // the stash. Nothing new is written by the assistant in this.
    const resolve =
      "grep -v '[<=>]' runbook.md > ../both; cat ../both > runbook.md; git add .; git stash drop -q";
    expect(await review("t1", "git stash -q; $PULL; git stash pop || true")).toEqual([]);
    expect(await review("t2", resolve)).toEqual([]);
    expect(read("runbook.md")).toBe(committed.replace("Stop the", "Halt the loader.\nEmpty the"));
    // Later turns commit and change branches. Each of them alters the file in the folder, yet none
    // may bring the resolved conflict back onto the list.
    for (const [index, line] of ["git commit -qam 3", "git switch -q old", "git switch -q main"].entries()) {
      expect([line, await review(`after ${index}`, line)]).toEqual([line, []]);
      // Git tells whole seconds, and no message follows within one.
      await pause(2000);
    }
  });
});

describe("a reject goes back to the user's own line, whatever has changed it", () => {
  const price = (world: number) => `const ZONES = { eu: 1490, world: ${world} };\n`;
  const program = (line: string) => `// Prices\n${line}\nexport const priceOf = (zone) => ZONES[zone];\n`;
  const letter = (day: string) => `Dear Tom,\n\nwe meet on ${day} at ten in the hall.\n\nLena\n`;
  // The commits are made with a name passed on the command line, so the tests do not depend on the
  // settings of the machine.
  const sh = (line: string) =>
    execFileSync(
      "/bin/sh",
      ["-ec", `git() { command git -c user.name=A -c user.email=a@b.test "$@"; }; ${line}`],
      {
        cwd: folder,
      },
    );

  // The user raises a price or changes a day after the last commit, and the assistant writes the
  // older line again together with something new. The older line equals the committed one, so it
  // could pass for something that git has brought. The reject must still return the user's line.
  it.each([
    [
      program(price(2990)),
      program(price(3190)),
      program(`import { islands } from "./islands.js";\n\n${price(2990)}`),
    ],
    [program(price(2990)), program(price(3190)), program(`// As in the contract.\n${price(2990)}`)],
    [letter("Monday"), letter("Tuesday"), letter("Monday").replace("we", "thank you for the plans.\n\nwe")],
  ])(
    "where the assistant has put the older one back beside something new, and run a command (%#)",
    async (old, mine, made) => {
      put("file.txt", old);
      sh("git init -q; git add .; git commit -qm 1");
      // A turn that changes nothing. It leaves a stored state of the older text, which makes the
      // case harder: the older line is known from there too.
      await runCommandTurn("t1", () => undefined);
      put("file.txt", mine);
      const baseline = await versions.captureBaseline(folder);
      write("t2", "file.txt", made);
      const { calls } = await run("test", "t2", () => undefined, "npm test");
      await changes.takeFolderChanges("s1", {
        turnId: "t2",
        baseline: () => baseline,
        calls,
        names: () => true,
      });
      await changes.rejectChanges("s1", [at("file.txt")], anywhere);
      expect(read("file.txt")).toBe(mine);
    },
  );

  const mine = program(price(3190).replace("3190", "3190, us: 1990"));
  const withAsia = mine.replace("world", "asia: 2490, world");
  const dearer = mine.replace("3190", "3290");
  // The user's line comes out of a stash. If a tool changes it afterwards, the state in between
  // was seen and can be restored. If the same command pops the stash and writes over it, nobody
  // has seen that state; an added part can still be taken out, but a changed price cannot, and the
  // reject is refused.
  it.each([
    ["a tool goes on with", "tool", withAsia, mine],
    ["a tool has changed", "tool", dearer, mine],
    ["a command goes on with", "command", withAsia, mine],
    // Nobody has seen the file with the stash alone.
    ["a command has changed", "command", dearer, dearer],
  ])("where a stash has brought it, which %s", async (_, by, made, left) => {
    put("price.js", program(price(2990)));
    sh("git init -q; git add .; git commit -qm 1");
    // Twelve older stashes lie below the one that counts, so it is not enough to look at a single
    // one.
    sh("for old in $(seq 12); do echo $old > price.js; git stash -q; done");
    put("price.js", mine);
    sh("git stash -q");
    const baseline = await versions.captureBaseline(folder);
    const pop = () => {
      // The stash is emptied right after it was applied. What it held has to be known from before
      // the command.
      sh("git stash pop -q; git stash clear");
      if (by === "command") put("price.js", made);
    };
    const { calls } = await run("pop", "t1", pop, "git stash pop");
    if (by === "tool") write("t1", "price.js", made);
    calls.push(...(await run("test", "t1", () => undefined, "npm test")).calls);
    await changes.takeFolderChanges("s1", {
      turnId: "t1",
      baseline: () => baseline,
      calls,
      names: () => true,
    });
    const [result] = await changes.rejectChanges("s1", [at("price.js")], anywhere);
    expect([read("price.js"), result?.error]).toEqual([
      left,
      left === mine ? undefined : "HOLDS_OTHERS_WORK",
    ]);
  });
});

// A task renames a word on a branch whose text differs from the main one. Going back must lead to
// the branch's text, with its extra check, and not to the text that was there before the branch
// was changed.
describe("a renaming on a branch that is rejected leaves what that has", () => {
  const rows = (...lines: string[]) => lines.map((line) => `${line}\n`).join("");
  const look = "  const here = stockOf(place).qty ?? 0;";
  const text = rows(
    "export function book(place, count) {",
    "",
    look,
    "  if (here + qty < 0) throw badRequest(here);",
    "}",
  );
  const checked = text.replace(look, `  if (qty > 0 && place.blocked) throw badRequest(place);\n${look}`);
  const takeBack = "sed -i 's/quantity/qty/g' stock.js";
  // Three lines of the branch contain the word, so the renaming counts three each way. Once the
  // word is set back, nothing is left but a remark, if there is one, wherever in the file it
  // stands.
  it.each([
    ["at once", "true", [{ adds: 3, dels: 3 }]],
    ["once it is taken back", takeBack, []],
    [
      "once it is taken back with a remark amid",
      `${takeBack}; sed -i '4i // New.' stock.js`,
      [{ adds: 1, dels: 0 }],
    ],
    [
      "once it is taken back with a remark below",
      `${takeBack}; echo '// New.' >> stock.js`,
      [{ adds: 1, dels: 0 }],
    ],
  ])("%s", async (_, last, open) => {
    const tools = `
      git() { command git -c user.name=A -c user.email=a@b.test "$@"; }
      EARLIER="export GIT_COMMITTER_DATE=@$(($(date +%s) - 60))"`;
    const sh = (line: string) =>
      execFileSync("/bin/sh", ["-ec", `${tools}; ${line}`], { cwd: folder, stdio: "pipe" });
    put("stock.js", text);
    sh("$EARLIER; git init -qb main; git add .; git commit -qm 1");
    await versions.captureBaseline(folder);
    // Makes the branch with the check and commits to it, then goes back to the main branch and
    // commits there as well. When the next turn starts, the folder shows the main branch's text.
    await runCommandTurn("t1", () => {
      sh("$EARLIER; git switch -qc wip");
      put("stock.js", checked);
      sh(
        "$EARLIER; git commit -qam 2; git switch -q main; echo '// On main.' >> stock.js; git commit -qam 3",
      );
    });
    await runCommandTurn("t2", () => sh("git switch -q wip; sed -i 's/qty/quantity/g' stock.js"));
    await runCommandTurn("t3", () => sh(last));
    expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual(open);
    await changes.rejectChanges("s1", [at("stock.js")], anywhere);
    expect(read("stock.js")).toBe(checked);
  });
});

it("does not list again what the user has accepted, or saved as a task ended, when a stash brings it back after a restart", async () => {
  const git = (...command: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...command], {
      cwd: folder,
      stdio: "pipe",
    });
  // Tells the service which files the turn has changed. What else differs by then is noted as the
  // user's, such as the reminder saved just as the task ended.
  const save = (turnId: string) =>
    versions.autoSaveTurn({
      ...{ workspacePath: folder, terminal: "turn.completed", request: "" },
      changed: changes.getDiffsForTurn("s1", turnId).map(({ filePath }) => filePath),
    });
  put("plan.md", "# Berth 4\n");
  git("init", "-q");
  git("add", ".");
  git("commit", "-qm", "1");
  await runTurn("t1", () => {
    put("plan.md", "# Berth 4\nClose the gate.\n");
    for (const name of ["rota.md", "draft.md"]) put(name, `${name}: Aoife, Niamh, Cormac\n`);
  });
  put("mine.md", "Ring Aoife when the tide gauge is dead.\n");
  await save("t1");
  // Two of the three files are accepted, the third stays open. The stash then removes all of them,
  // and the user's own file with them.
  for (const name of ["plan.md", "rota.md"]) changes.removeAcceptedDiff("s1", at(name));
  await runTurn("t2", () => git("stash", "-qu"));
  await save("t2");
  const restarted = new WorkspaceVersionService({
    ...{ packFolder: () => "", installPack: async () => undefined },
  });
  onTestFinished(() => void vi.restoreAllMocks());
  // The calls go to a service that has just been made, so what was touched before is unknown, as
  // after a real restart. The stash that comes back then looks like a number of new files, and
  // only the one that was still open may be listed.
  vi.spyOn(versions, "touchedSince").mockImplementation((...asked) => restarted.touchedSince(...asked));
  await runTurn("t3", () => git("stash", "pop", "-q"));
  await changes.endCommitted("s1");
  const listed = changes.openChanges("s1").map(({ fileName }) => fileName);
  expect([...new Set(listed)]).toEqual(["draft.md"]);
});

// Whether the user may have a part in a file depends on how long the command had been running when
// it changed. Soon after the start nobody could have saved in between; more than a second later it
// is possible.
it("names as perhaps the user's too what a command has changed late enough for them to have saved a line there", async () => {
  for (const name of ["seats.csv", "plan.md", "hours.txt"]) put(name, "old");
  const baseline = await versions.captureBaseline(folder);
  const line = "python3 fill.py seats.csv plan.md && echo 'Closed on \"Golden\" Week' > hours.txt";
  const command = { id: "bash", name: "bash", input: { command: line } };
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: baseline.capturedAt };
  const startedAt = Date.now();
  let written = 0;
  jobs = [jobWith({ tellsEnd: false })];
  jobsAtWork = [{ id: "job", cwd: folder, begun: 0, countWritten: () => written }];
  onTestFinished(() => {
    jobs = [];
  });
  const end = await changes.holdUnkept(folder, [], { ...turn, ...command });
  await pause(20);
  put("seats.csv", "new");
  await pause(1100);
  // The late files differ: the plan is named by the command and becomes "perhaps", the cover is
  // named by nothing and is "unclear" beside a job that has written 100 bytes.
  for (const name of ["plan.md", "cover.png"]) put(name, "new");
  written += 100;
  // This text stands in the command line itself, with its quotation marks. That settles it
  // although it is late too.
  put("hours.txt", 'Closed on "Golden" Week\n');
  await end();
  const told = () =>
    Object.fromEntries(changes.openChanges("s1").map(({ fileName, userWork }) => [fileName, userWork]));
  // Of the last one, the command itself says what it writes, and of the cover only at its end that no job has made it.
  const named = { "plan.md": "perhaps", "seats.csv": undefined, "hours.txt": undefined };
  expect(told()).toEqual({ ...named, "cover.png": "unclear" });
  // The result of the call states the path and the size, and 3 bytes fit the content "new". With
  // this the cover is known to be the command's, and its mark goes.
  const result = generatedMediaBlock("image", "", [{ path: at("cover.png"), bytes: 3 }]);
  const calls = changingCalls([{ ...command, startedAt, endedAt: Date.now(), result }]);
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  expect(told()).toEqual({ ...named, "cover.png": undefined });
});

// Three files are made anew twice, each time more than a second after the command began. The delay
// alone must not raise a doubt where no content of the user was ever in the file: the poster was
// only written by tasks, the two others had held something of the user's.
it("names nothing as perhaps the user's in a file that only tasks have written, however slowly it is made anew", async () => {
  put("paper.pdf", "\0by the user");
  await runCommandTurn("t0", () => {
    for (const name of ["poster.pdf", "signed.pdf"]) put(name, "\0after 12 h");
  });
  put("signed.pdf", "\0after 12 h, signed by the user");
  await versions.captureBaseline(folder);
  const told = () =>
    Object.fromEntries(changes.openChanges("s1").map(({ fileName, userWork }) => [fileName, userWork]));
  for (const time of ["13 h", "14 h"]) {
    const work = () => {
      for (const name of ["paper.pdf", "poster.pdf", "signed.pdf"]) put(name, `\0after ${time}`);
    };
    await run(time, "t1", work, undefined, 1100);
    expect(told()).toEqual({ "paper.pdf": "perhaps", "poster.pdf": undefined, "signed.pdf": "perhaps" });
  }
});

it("leaves to the user what they may have saved while a command ran that does not speak of it, unless they mean that file", async () => {
  for (const name of ["plan.xlsx", "report.xlsx"]) put(name, "old");
  const rent = "The rent is 10 a day.\n";
  for (const place of ["Memos", "Contracts"]) {
    mkdirSync(at(place));
    for (const name of ["a", "b", "c", "d"]) put(`${place}/${name}.txt`, rent);
  }
  const baseline = await versions.captureBaseline(folder);
  await pause(20);
  put(".~lock.budget.csv#", "Ann");
  const [raised, weekly] = [rent.replace("10", "12"), rent.replace("day", "week")];
  // Four groups are written with more than a second between them, so files of one group belong
  // together and the groups do not. The last pair of doubtful edits is meant to look like the work
  // of a person.
  for (const files of [
    { "plan.xlsx": "new", "report.xlsx": "new", "cover.png": "new", "Memos/a.txt": raised },
    { "budget.csv": "new", "Memos/b.txt": raised, "Memos/c.txt": weekly },
    { "Letter to Ada.txt": "new", "Letter to Bo.txt": "new", "Contracts/a.txt": raised },
    { "Memos/d.txt": weekly, "Contracts/b.txt": raised },
  ]) {
    for (const [name, text] of Object.entries(files)) put(name, text);
    await pause(1100);
  }
  const command = {
    ...{ id: "bash", name: "bash", startedAt: Date.now() - 60_000, endedAt: Date.now() + 10 },
    input: {
      command: String.raw`for file in Memos/*; do sed -i 's/\b10\b/12/' $file; done; node recalculate.js report.xlsx`,
    },
    result: `budget.csv\n${generatedMediaBlock("image", "", [{ path: at("cover.png"), bytes: 3 }])}`,
  };
  const calls = changingCalls([command]);
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  const listed = changes
    .openChanges("s1")
    .map(({ filePath, userWork }) => [path.relative(folder, filePath), userWork]);
  expect(Object.fromEntries(listed)).toEqual({
    ...{ "plan.xlsx": "unclear", "budget.csv": "unclear" },
    ...{ "report.xlsx": "perhaps", "cover.png": undefined },
    ...{ "Letter to Ada.txt": undefined, "Letter to Bo.txt": undefined },
    // The command speaks of this change and of the folder, and not of both elsewhere.
    ...{ "Memos/a.txt": "perhaps", "Memos/b.txt": "perhaps" },
    ...{ "Memos/c.txt": "unclear", "Memos/d.txt": "unclear" },
    ...{ "Contracts/a.txt": "unclear", "Contracts/b.txt": "unclear" },
  });
  // A revert of the turn leaves the doubtful files with their new content and takes back the
  // others, those marked "perhaps" included.
  await changes.revertTurnChanges("s1", "t1", anywhere);
  const present = () => ["plan.xlsx", "budget.csv", "report.xlsx", "cover.png", "Letter to Bo.txt"].map(read);
  expect(present()).toEqual(["new", "new", "old", null, null]);
  // The user names this file themselves, so the doubt no longer counts and the new file is
  // removed.
  await changes.rejectChange("s1", at("budget.csv"), anywhere);
  expect(present()).toEqual(["new", null, "old", null, null]);
});

// All files change within a moment, and the command names none. What tells them apart is the kind
// of change: the same edit in many files points to a script, while different edits in a few files,
// or in one of them more than the script did, point to a person at an editor.
describe("of files that changed in one moment while a command ran that names none, it leaves to the user", () => {
  const parts = Array.from({ length: 8 }, (_, number) => `part${number}.ts`);
  const codes = (code: (name: string) => string) =>
    Object.fromEntries(parts.map((name) => [name, code(name)]));
  const old = codes((name) => `use("${name}");\n`);
  const saved = {
    "zones.ts": `// Parcels\nuse("zones");\nadd("Sylt");\n`,
    "api.md": "GET /holidays\n",
    "holidays.ts": "add(1);\n",
  };
  it.each([
    [
      "what they saved beside a script that did the same to many",
      codes((name) => `// Parcels\n${old[name]}`),
      saved,
      saved,
    ],
    ["all that an editor saved at once", {}, saved, saved],
    [
      "nothing where a program has put something else into each of many",
      codes((name) => `made ${name.toUpperCase()}`),
      {},
      {},
      true,
    ],
    ["nothing of several new files of a kind", { "Ada.docx": "Dear Ada", "Bo.docx": "Dear Bo" }, {}, {}],
  ])("%s", async (_, made, alsoSaved, apart, mayHoldMore = false) => {
    // The state before: the eight parts of a program and three files that the user may save. A row
    // that leaves some of them out finds them unchanged.
    const stood = { ...old, "zones.ts": `use("zones");\n`, "api.md": "", "holidays.ts": "" };
    for (const [name, text] of Object.entries(stood)) put(name, text);
    const baseline = await versions.captureBaseline(folder);
    await pause(20);
    for (const [name, text] of Object.entries({ ...made, ...alsoSaved })) put(name, text);
    const calls = [{ id: "bash", startedAt: Date.now() - 60_000, endedAt: Date.now() + 10 }];
    await changes.takeFolderChanges("s1", {
      turnId: "t1",
      baseline: () => baseline,
      calls,
      names: () => true,
    });
    const listed = changes.openChanges("s1");
    // Nothing is dropped from the list because of the doubt; the files are only marked.
    expect(listed).toHaveLength(Object.keys({ ...made, ...alsoSaved }).length);
    const namesOf = (part: string) =>
      listed.flatMap(({ fileName, userWork }) => (userWork === part ? fileName : [])).sort();
    // The rest of the expectation follows from the row: the files saved by hand are "unclear", and
    // only in the row with different contents in the eight parts do these get "perhaps".
    expect(namesOf("unclear")).toEqual(Object.keys(apart).sort());
    expect(namesOf("perhaps")).toEqual(mayHoldMore ? parts : []);
  });
});

// The user has set the changed line back and added one. There is nothing of the turn left to
// remove, so the answer is that the file has changed since, not a success for a reject that did
// nothing.
it("says that a file was left as it is where nothing of the assistant's change was in it any more", async () => {
  put("plan.md", "one\ntwo\n");
  write("t1", "plan.md", "1\ntwo\n");
  put("plan.md", "one\ntwo\nmine\n");
  const left = [{ filePath: at("plan.md"), ok: false, error: "FILE_CHANGED_SINCE" }];
  expect(await changes.rejectChanges("s1", [at("plan.md")], anywhere)).toEqual(left);
  expect(read("plan.md")).toBe("one\ntwo\nmine\n");
});

// A backup that keeps the old date looks like a file brought in from elsewhere, and one that was
// made by renaming looks like the original that was moved away. Both must be seen as made by the
// command and go, while the bill from outside has no other copy and stays.
it("takes backup copies away with the change, whatever their date, but not what was brought here", async () => {
  const downloads = folderForTest();
  const before = new Date("2026-09-15T16:30:00Z");
  const originals = ["plan.md", "list.md", "film.mp4", "sea.mp4"];
  for (const name of originals) {
    put(name, name);
    // Large files are among them because they are recognized without reading them in whole.
    if (name.endsWith(".mp4")) truncateSync(at(name), 26 * 2 ** 20);
    utimesSync(at(name), before, before);
  }
  writeFileSync(path.join(downloads, "bill.pdf"), "bill");
  utimesSync(path.join(downloads, "bill.pdf"), before, before);
  const baseline = await versions.captureBaseline(folder);
  await versions.findUnkept(folder);
  await pause(1100);
  write("t1", "draft.md", "first");
  await pause(1100);
  const { calls } = await run("bash", "t1", () => {
    for (const name of ["plan.md", "film.mp4"])
      cpSync(at(name), at(`${name}.bak`), { preserveTimestamps: true });
    // As `sed -i.orig` does it.
    for (const name of ["list.md", "sea.mp4", "draft.md"]) renameSync(at(name), at(`${name}.orig`));
    for (const name of [...originals, "draft.md"]) {
      put("part", "changed");
      renameSync(at("part"), at(name));
    }
    // Arrives with an old date like the copies above. It differs from them in that nothing in the
    // folder has its content.
    renameSync(path.join(downloads, "bill.pdf"), at("bill.pdf"));
  });
  await changes.takeFolderChanges("s1", {
    ...{ turnId: "t1", baseline: () => baseline, calls, names: () => true },
    takesFromOutside: () => true,
  });
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  const results = await changes.rejectChanges("s1", files, anywhere);
  expect(results.filter(({ ok }) => !ok).map(({ filePath }) => filePath)).toEqual([at("bill.pdf")]);
  const left = readdirSync(folder).filter((name) => !name.startsWith("."));
  expect(left.sort()).toEqual(["bill.pdf", ...originals].sort());
  expect(originals.map((name) => readFileSync(at(name)).toString("latin1", 0, 4))).toEqual([
    "plan",
    "list",
    "film",
    "sea.",
  ]);
});

// The user stashes while a command runs that has nothing to do with it. All changes of the task
// disappear for a while and must be there again at the end of the turn, together with what a tool
// has changed after the return.
it("lists what the user has stashed while a command ran, and brought back before the turn's end", async () => {
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: folder });
  git("init", "-q");
  put("cart.js", "cart\nopen\n");
  put("old.js", "old");
  git("add", ".");
  git("commit", "-qm", "before");
  put("cart.js", "cart\nopen\nmine\n");
  const baseline = await versions.captureBaseline(folder);
  const first = await run("rename", "t1", () => {
    put("cart.js", "basket\nopen\nmine\n");
    rmSync(at("old.js"));
    put("new.js", "new");
  });
  const second = await run("test", "t1", () => git("stash", "-qu"));
  // She looks at the window, and the assistant goes on with the file later.
  await changes.endCommitted("s1");
  git("stash", "pop", "-q");
  write("t1", "cart.js", "basket\nclosed\nmine\n");
  const calls = [...first.calls, ...second.calls];
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  const open = changes.openChanges("s1").map(({ fileName }) => fileName);
  expect(open.sort()).toEqual(["cart.js", "new.js", "old.js"]);
  await changes.rejectChanges("s1", open.map(at), anywhere);
  expect(["cart.js", "new.js", "old.js"].map(read)).toEqual(["cart\nopen\nmine\n", null, "old"]);
});

// Change and stash happen within one command, so the changed files are gone when it ends and
// nobody has seen them in the folder. They become known only when the stash comes back, and then
// still have to be told apart from the user's lines.
it("lists what the user has stashed while the command ran that had made it, and brought back after the answer", async () => {
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: folder });
  const open = () => changes.openChanges("s1").map(({ fileName }) => fileName);
  git("init", "-q");
  // Written as Latin-1, so that the last byte is no valid UTF-8 and the file can only go back as
  // bytes.
  const old = { "hers.js": "old\n", "both.js": "old\nold\n", "seal.bin": "old\0\xff" };
  for (const [name, content] of Object.entries(old)) put(name, Buffer.from(content, "latin1"));
  git("add", ".");
  git("commit", "-qm", "before");
  put("hers.js", "old\nmine\n");
  put("both.js", "old\nold\nmine\n");
  const baseline = await versions.captureBaseline(folder);
  const { calls } = await run("test", "t1", () => {
    put("both.js", "new\nold\nmine\n");
    put("seal.bin", Buffer.from("new\0\xff", "latin1"));
    put("new.js", "new");
    git("stash", "-qu");
  });
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  expect(open()).toEqual([]);
  git("stash", "pop", "-q");
  await changes.endCommitted("s1");
  expect(open().sort()).toEqual(["both.js", "new.js", "seal.bin"]);
  const results = await changes.rejectChanges("s1", open().map(at), anywhere);
  expect(results.filter(({ ok }) => !ok)).toEqual([]);
  expect(["hers.js", "both.js", "new.js"].map(read)).toEqual(["old\nmine\n", "old\nold\nmine\n", null]);
  expect(readFileSync(at("seal.bin"), "latin1")).toBe(old["seal.bin"]);
});

it("tells beside the next command what a background job has cost, once, and nothing of what a turn has left so", async () => {
  for (const name of ["plan.md", "list.md"]) put(name, `${name} of the user\n`);
  await versions.captureBaseline(folder);
  await pause(20);
  jobsAtWork = [{ id: "watcher", cwd: folder, begun: Date.now() }];
  // A command counts what has gone just before it as its own.
  const tell = () => changes.describeLossSince(folder, Date.now() + 1100, new Set(), "t2");
  expect(await tell()).toBe("");
  await pause(20);
  rmSync(at("plan.md"));
  // The second file is deleted by a tool of a turn. That is recorded work and no loss, although
  // the job was running then as well.
  changes.captureBeforeSnapshot("s1", "patch", "edit", { filePath: at("list.md") });
  rmSync(at("list.md"));
  changes.emitDiffForTool("s1", "patch", "t1");
  jobsAtWork = [];
  // Two questions in a row, and the deleted plan may come up in the first answer only.
  const told = [await tell(), await tell()].join("\n");
  expect(told.match(/"\w+\.md"/g)).toEqual(['"plan.md"']);
});

// Each row gives what was stored, what the user saved, what the command then wrote, and whether
// that is a loss to tell of. A text that disappears is one, and so is a corrected word that
// returns to its old form in a text with new spacing. A single changed number is not told, nor is
// a log.
it("tells of what the user had saved since the last command and the next one has written over, and keeps all of that", async () => {
  const labels = (board: string) => `Bridge East\nShen Hall\n${board}\nWater Wheel\nOil Lamp\n`;
  const larger = (text: string) => text.replaceAll("\n", "\n\n");
  const talk = "Thank the three old people first.\nThe bridge is older than the republic.\n";
  const speech = "Dear guests, today we solemnly open this exhibition.\n";
  const cases: Record<string, readonly [found: string, saved: string, written: string, isTold?: true]> = {
    "talk.txt": ["to be written\n", talk, speech, true],
    "new.txt": ["", talk, speech, true],
    "labels.txt": [labels("Lent Board"), labels("Lent Plaque"), larger(labels("Lent Board")), true],
    "kept.txt": [labels("Lent Board"), labels("Lent Plaque"), larger(labels("Lent Plaque"))],
    "price.txt": ["chair 12\n", "chair 13\n", "chair 15\n"],
    "added.txt": ["one\n", "one\ntwo, of the user\n", "one\ntwo, of the user\nthree\n"],
    "server.log": ["", "listening\nGET /a-page-that-somebody-has-read\n", "listening\n"],
  };
  const all = Object.entries(cases);
  for (const [name, [found]] of all) if (found) put(name, found);
  await versions.captureBaseline(folder);
  // The log is started by a command, so its lines are a program's and not the user's, even when
  // they grow later.
  await run("start", "t1", () => put("server.log", "listening\n"));
  for (const [name, [, saved]] of all) put(name, saved);
  await pause(20);
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now(), id: "make" };
  const end = await changes.holdUnkept(folder, [], { ...turn, input: { command: "node make.cjs" } });
  const since = Date.now();
  await pause(20);
  for (const [name, [, , written]] of all) put(name, written);
  const [told] = await Promise.all([changes.describeLossSince(folder, since, new Set(), "t1"), end()]);
  // The names are expected in the message and as the files of a version in the history, so that
  // the assistant and the user are pointed to the same ones.
  const lost = all.flatMap(([name, [, , , isTold]]) => (isTold ? name : [])).toSorted();
  const [, named = ""] = /thrown away, in these files: (.+?)\. What/.exec(told) ?? [];
  expect(named.split(", ").toSorted()).toEqual(lost.map((name) => `"${name}"`));
  const history = await versions.history(folder, 2);
  const listed = history.ok ? history.versions.find(({ files }) => files) : undefined;
  expect(listed?.files?.toSorted()).toEqual(lost);
  // Whether or not a loss is told, the user's saved state has to be among the earlier copies of
  // each file.
  for (const [name, [, saved]] of all) {
    await versions.copyEarlier(folder, name);
    const copies = at(`.tovix-work/earlier/${name}`);
    const held = readdirSync(copies).map((copy) => readFileSync(path.join(copies, copy), "utf8"));
    expect(held, name).toContain(saved);
  }
});

it.each([
  ["a command beside a job", true],
  ["a tool", false],
])(
  "has what the user saves during a turn among the earlier contents, once %s writes over it",
  async (_, isCommand) => {
    const page = "# The hall\n\nAisle F is being rebuilt until March.\n";
    const mine = page.replace("March", "March 19, use E for returns meanwhile");
    put("hall.md", page);
    const { capturedAt } = await versions.captureBaseline(folder);
    if (isCommand) {
      jobsAtWork = [{ id: "server", cwd: folder, begun: capturedAt }];
      await run("look", "t1", () => undefined, "cat hall.md");
      await changes.describeLossSince(folder, Date.now(), new Set(), "t1");
      // Saves again and again until the watch has taken one state in, for at most 49 tries of 100
      // ms. A single save could come before the watch has begun and would then not be noticed.
      const isSaved = () => existsSync(at(".tovix-work/version-vault.git/refs/beside/latest"));
      // The folder is watched from a moment on that nobody is told of.
      for (let count = 1; !isSaved() && count < 50; count += 1) {
        put("hall.md", mine);
        await pause(100);
      }
      await run("shorten", "t1", () => put("hall.md", "# The hall\n"), "sed -i 2,3d hall.md");
    } else {
      put("hall.md", mine);
      write("t1", "hall.md", "# The hall\n");
    }
    await versions.copyEarlier(folder, "hall.md");
    const copies = at(".tovix-work/earlier/hall.md");
    const held = readdirSync(copies).map((copy) => readFileSync(path.join(copies, copy), "utf8"));
    // Exactly two earlier contents: the page as it was and the user's text. The shortened one that
    // stands there now is not among them, and the repeated saves have not piled up.
    expect(held.toSorted()).toEqual([page, mine].toSorted());
  },
);

it("takes no file for written over beside a server where the assistant has set it back, or the user while that wrote next to nothing", async () => {
  const page = "# The hall\n\nAisle F is being rebuilt until March.\n";
  const longer = `${page}Returns go through aisle E meanwhile.\n`;
  let written = 0;
  for (const name of ["tool.md", "hand.md", "server.md"]) put(name, page);
  const { capturedAt } = await versions.captureBaseline(folder);
  jobsAtWork = [{ id: "server", cwd: folder, begun: capturedAt, countWritten: () => written }];
  // Watched to learn when a save during the run has been read in. That happens some time after the
  // write, and the next command must not come sooner.
  const reading = vi.spyOn(SavedMeanwhile.prototype, "read");
  /** The names of the files of which the next command tells. */
  const tellAfter = async (work: () => void) => {
    reading.mockClear();
    work();
    await expect.poll(() => reading.mock.settledResults.some(({ value }) => value?.length)).toBe(true);
    await run("look", "t1", () => undefined, "ls");
    const told = await changes.describeLossSince(folder, Date.now(), new Set(), "t1");
    return distinct(told.match(/(?<=")\w+\.md(?=")/g) ?? []);
  };
  await run("look", "t1", () => undefined, "ls");
  await changes.describeLossSince(folder, Date.now(), new Set(), "t1");
  await pause(100);
  // The assistant adds a line to one file and the user to two others. Nothing is lost by that.
  const add = () => {
    write("t1", "tool.md", longer);
    for (const name of ["hand.md", "server.md"]) put(name, longer);
  };
  expect(await tellAfter(add)).toEqual([]);
  // The same line disappears again: the assistant takes it out of its file and the user out of
  // theirs. The server has written no bytes in this time, so neither can be its doing.
  const takeOut = () => {
    write("t1", "tool.md", page);
    put("hand.md", page);
  };
  expect(await tellAfter(takeOut)).toEqual([]);
  // Now the count of the server rises as the line disappears from the third file. It can have
  // written that, so this file is told of, and only this one.
  const serverWrites = () => {
    written += 1000;
    put("server.md", page);
  };
  expect(await tellAfter(serverWrites)).toEqual(["server.md"]);
});

it("takes for nobody's save what git or a command has left in a file beside a server, whatever the next one makes of it", async () => {
  const git = (line: string) =>
    execFileSync("/bin/sh", ["-c", line.replaceAll("git ", "git -c user.name=A -c user.email=a@b.test ")], {
      cwd: folder,
    });
  const api = "# API\n\nGET /items lists all items.\n\nAsk Mira.\n";
  const more = "Or ask Tom, who has written most of these pages.\n";
  for (const name of ["api.md", "steps.md"]) put(name, api);
  git("git init -qb main; git add .; git commit -qm 1; git switch -qc other");
  // Both branches change the same line in different ways, so that the merge stops in a conflict
  // with marks in the file.
  put("api.md", api.replace("all items", "the items with their units, sizes and suppliers"));
  git("git commit -qam 2; git switch -q main");
  put("api.md", api.replace("all items", "the items by place"));
  git("git commit -qam 3");
  const { capturedAt } = await versions.captureBaseline(folder);
  jobsAtWork = [
    { id: "server", cwd: folder, begun: capturedAt, countWritten: () => Number.POSITIVE_INFINITY },
  ];
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: capturedAt };
  const reading = vi.spyOn(SavedMeanwhile.prototype, "read");
  // Runs the work and then waits until the change has been read in beside the server. A test that
  // went on at once would not check whether the state was taken for a save.
  const untilRead = async (work: () => unknown) => {
    reading.mockClear();
    work();
    await expect.poll(() => reading.mock.settledResults.some(({ value }) => value?.length)).toBe(true);
  };
  const tellAfter = async (command: string, work: () => unknown = () => git(command)) => {
    const end = await changes.holdUnkept(folder, [], { ...turn, id: command, input: { command } });
    const since = Date.now();
    await pause(20);
    await work();
    const [told] = await Promise.all([changes.describeLossSince(folder, since, new Set(), "t1"), end()]);
    await pause(20);
    return told;
  };
  // The merge fails, so the part behind it runs as well and adds a line to a second file. Both
  // texts come from the command and git, and the commands that follow may clean them up without
  // being told of a loss.
  const merge = `git merge -q other || printf '${more}' >> steps.md`;
  const told = [
    await tellAfter("ls"),
    await tellAfter(merge, () => untilRead(() => git(merge))),
    await tellAfter("sed -i '/^<<<<<<</d; /^=======/,/^>>>>>>>/d' api.md; sed -i '$d' steps.md"),
    await tellAfter("git commit -qam 4"),
    await tellAfter("ls"),
  ];
  expect(told.join("")).toBe("");
  // This file would hold contents that were passed over. That it does not exist shows that none of
  // these states was even noted as a possible save of the user.
  expect(existsSync(at(".tovix-work/version-vault.git/passedOver-contents"))).toBe(false);

  // What the user types while a command runs is their save all the same.
  await tellAfter("npm test", async () => {
    await pause(1100);
    await untilRead(() => put("steps.md", api + more));
  });
  await untilRead(() => put("steps.md", api));
  expect(await tellAfter("ls")).toContain('"steps.md"');
});

// A task renames a function, the user adds a remark and rejects the renaming, and the next task
// does the same again. The renamed lines look like the state that was just undone. The remark
// decides: if it is still there nothing is lost, and if it is gone the loss is told.
it.each([
  ["has their line still", (text: string) => text.replaceAll("getProd", "findArticle"), false],
  [
    "has their line no more",
    (text: string) => text.replaceAll("getProd", "findArticle").replace(/.*Ada.*\n/, ""),
    true,
  ],
])(
  "tells of no loss where a command does again what the user has taken back, and the file %s",
  async (_, rename, isLost) => {
    const code = "const one = getProd(1);\nconst two = getProd(2);\nprint(one, two);\n";
    const mine = `${code}// Ask Ada whether two are enough\n`;
    put("shop.ts", code);
    const work = async (turnId: string, make: () => void) => {
      // The second argument answers whether a file stands as a turn has left it. Such a file is
      // not stored as the user's own state when a turn begins.
      const baseline = await versions.captureBaseline(folder, (file) => changes.isLeftByTurn(file));
      const input = { command: "sed -i s/getProd/findArticle/ shop.ts" };
      const turn = { sessionId: "s1", turnId, turnStartedAt: baseline.capturedAt };
      const end = await changes.holdUnkept(folder, [], { ...turn, id: turnId, input });
      const startedAt = Date.now();
      await pause(20);
      make();
      const [told] = await Promise.all([
        changes.describeLossSince(folder, startedAt, new Set(), turnId),
        end(),
      ]);
      const calls = [{ id: turnId, startedAt, endedAt: Date.now(), input }];
      await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
      await versions.autoSaveTurn({
        ...{ workspacePath: folder, terminal: "turn.completed", request: "" },
        changed: changes.getDiffsForTurn("s1", turnId).map(({ filePath }) => filePath),
        isLeftByTurn: (file) => changes.isLeftByTurn(file),
      });
      return told;
    };
    const renameAll = (text: string) => text.replaceAll("getProd", "findArticle");
    expect(await work("t1", () => put("shop.ts", renameAll(code)))).toBe("");
    put("shop.ts", renameAll(mine));
    await pause(20);
    // The reject leaves a text that neither the task nor the user has written in this form: the
    // old names with the new remark.
    await changes.rejectChange("s1", at("shop.ts"), anywhere);
    expect(read("shop.ts")).toBe(mine);
    await pause(20);
    expect((await work("t2", () => put("shop.ts", rename(mine)))).includes("shop.ts")).toBe(isLost);
  },
);

// The user has an uncommitted line when the branch changes. With `-m` git carries it over to the
// other branch, and nothing is lost although nearly the whole file is different; with `-f` it is
// thrown away.
it.each([
  ["taken the user's open line along", "git switch -q -m main", false],
  ["taken that along beside a server", "git switch -q -m main", true],
  ["thrown that away", "git switch -q -f main", false],
])(
  "tells of a loss after git has switched the branch only where it is one: it has %s",
  async (_, command, hasServer) => {
    const git = (line: string) =>
      execFileSync("/bin/sh", ["-c", line.replaceAll("git ", "git -c user.name=A -c user.email=a@b.test ")], {
        cwd: folder,
      });
    const api =
      "# API\n\nGET /items lists all items.\nGET /stock lists the stock by its place.\n\nAsk Mira.\n";
    put("api.md", api);
    git("git init -qb main; git add .; git commit -qm 1; git switch -qc release");
    put("api.md", api.replace("all items", "the items and their units").replace("by its place", "by item"));
    git("git commit -qam 2; git switch -q main");
    const { capturedAt } = await versions.captureBaseline(folder);
    if (hasServer)
      jobsAtWork = [
        { id: "server", cwd: folder, begun: capturedAt, countWritten: () => Number.POSITIVE_INFINITY },
      ];
    const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: capturedAt };
    const tellAfter = async (line: string) => {
      const end = await changes.holdUnkept(folder, [], { ...turn, id: line, input: { command: line } });
      const since = Date.now();
      await pause(20);
      git(line);
      const [told] = await Promise.all([changes.describeLossSince(folder, since, new Set(), "t1"), end()]);
      return told;
    };
    expect(await tellAfter("git switch -q release")).toBe("");
    await pause(100);
    const mine = "Or ask Tom.\n";
    put("api.md", read("api.md") + mine);
    // Gives the watch beside the server time to read the save in, so that this row starts with the
    // user's line known.
    await pause(500);
    const told = await tellAfter(command);
    // The row with `-f` ends with the plain text of the main branch and a message that names the
    // file; the two others keep the line and are told nothing about it.
    expect([read("api.md"), told.includes('"api.md"')]).toEqual(
      command.includes("-m") ? [api + mine, false] : [api, true],
    );
  },
);

// Makes files in several ways, through a slow print, a call known only by its times, ordinary
// commands and while another conversation starts and ends a question. When a later task writes
// over all six, only the two that the user had really written may be told as lost.
it("takes nothing for the user's that a task has made, whatever other conversations begin and end meanwhile", async () => {
  const save = (sessionId: string, turnId: string) =>
    versions.autoSaveTurn({
      ...{ workspacePath: folder, terminal: "turn.completed", request: "" },
      changed: changes.getDiffsForTurn(sessionId, turnId).map(({ filePath }) => filePath),
      isLeftByTurn: (file) => changes.isLeftByTurn(file),
    });
  const offer = "Bookcase in oak, 1800 wide, with five shelves and a door.\n";
  put("printed.pdf", "Bookcase in pine.\n");
  const baseline = await versions.captureBaseline(folder);
  // The user could have saved something there meanwhile, but nothing speaks for that.
  await run("print", "t1", () => put("printed.pdf", offer), undefined, 1100);
  expect(diffOf("printed.pdf")?.userWork).toBe("perhaps");
  const convert = { id: "convert", startedAt: Date.now(), endedAt: Date.now() + 20 };
  // Passes the call on under the conversation without any captured file. It is repeated after
  // another command, since each such message replaces the list of calls.
  const tellOfCall = () => changes.emitDiffForTool("s1", convert.id, "t1", { calls: [convert] });
  put("converted.txt", offer);
  await pause(30);
  tellOfCall();
  await run("make", "t1", () => {
    put("offer.txt", offer);
    put("edited.txt", offer);
  });
  tellOfCall();
  // One file of the task gets a text of the user, and one is wholly theirs. These are the two
  // names expected at the end.
  put("edited.txt", "She has two cats, so no glass in the door, and he pays in March.\n");
  put("letter.txt", "Dear Mrs Smith, the bookcase will stand in your hall before Easter.\n");
  await versions.captureBaseline(folder);
  await run("go on", "t1", () => put("plan.txt", offer));
  // The other conversation ends a turn that changed nothing. The version saved here contains work
  // of the first one, and that must not be booked as the user's.
  await save("s2", "question");
  await changes.takeFolderChanges("s1", {
    ...{ turnId: "t1", baseline: () => baseline, calls: [convert] },
    names: (name) => name === "converted.txt",
  });
  await save("s1", "t1");
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const input = { command: "node make.cjs" };
  const turn = { sessionId: "s1", turnId: "t2", turnStartedAt, id: "anew" };
  const end = await changes.holdUnkept(folder, [], { ...turn, input });
  const since = Date.now();
  await pause(20);
  const names = ["converted.txt", "edited.txt", "letter.txt", "offer.txt", "plan.txt", "printed.pdf"];
  for (const name of names) put(name, "Kitchen table, 2000 long.\n");
  const [told] = await Promise.all([changes.describeLossSince(folder, since, new Set(), "t2"), end()]);
  const [, named = ""] = /thrown away, in these files: (.+?)\. What/.exec(told) ?? [];
  expect(named).toBe('"edited.txt", "letter.txt"');
});

// Two conversations take turns: each starts, commands, and ends while the other is in the middle
// of something. The texts in the form grow through several tasks, and at the end one of them makes
// all anew. Only the letter, which no task has written, is the user's loss.
it("takes nothing for the user's that one task has made while another is at work, nor what that has gone on with since", async () => {
  const begin = (sessionId: string, turnId: string, turnStartedAt: number) =>
    changes.holdUnkept(folder, [], {
      ...{
        sessionId,
        turnId,
        turnStartedAt,
        id: `${turnId} ${++calls}`,
        input: { command: "node make.cjs" },
      },
    });
  // Runs a command that writes the given files and returns what it is told at its end. The
  // question about losses and the end go on together, as they do when a real command finishes.
  const work = async (sessionId: string, turnId: string, since: number, files: Record<string, string>) => {
    const end = await begin(sessionId, turnId, since);
    const begun = Date.now();
    await pause(20);
    for (const [name, text] of Object.entries(files)) put(name, text);
    await pause(20);
    const [told] = await Promise.all([changes.describeLossSince(folder, begun, new Set(), turnId), end()]);
    return told;
  };
  const finish = async (sessionId: string, turnId: string, baseline: WorkspaceVersionBaseline) => {
    const call = { id: turnId, startedAt: baseline.capturedAt, endedAt: Date.now(), input: {} };
    await changes.takeFolderChanges(sessionId, {
      ...{ turnId, baseline: () => baseline, calls: [call], names: () => true },
    });
    await versions.autoSaveTurn({
      ...{ workspacePath: folder, terminal: "turn.completed", request: "" },
      changed: changes.getDiffsForTurn(sessionId, turnId).map(({ filePath }) => filePath),
      isLeftByTurn: (file) => changes.isLeftByTurn(file),
    });
  };
  const receipts = "Paper for the printer 12.50\nTrain to the conference 48.00\n";
  const meal = "Dinner with the guests of the institute 96.20\n";
  const first = await versions.captureBaseline(folder);
  await work("s1", "form", first.capturedAt, { "form.txt": receipts, "minutes.txt": receipts });
  await finish("s1", "form", first);

  const papers = await versions.captureBaseline(folder);
  await work("s2", "papers", papers.capturedAt, { "table.txt": "Three papers\n" });
  const changing = await versions.captureBaseline(folder);
  const quotes = "Of the three quotes, the one from the second maker is the cheapest.\n";
  await work("s1", "meal", changing.capturedAt, {
    ...{ "form.txt": receipts + meal, "minutes.txt": receipts + meal, "quotes.txt": quotes },
  });
  put("letter.txt", "Dear Mrs Wang, the dinner was paid by the institute, so please leave it out.\n");
  await pause(20);
  await work("s2", "papers", papers.capturedAt, { "table.txt": "Ten papers\n" });
  // As a third task begins.
  await versions.captureBaseline(folder, (file) => changes.isLeftByTurn(file));
  await work("s1", "meal", changing.capturedAt, { "minutes.txt": `${receipts}${meal}Taxi 9.00\n` });
  await finish("s1", "meal", changing);
  await finish("s2", "papers", papers);

  const last = await versions.captureBaseline(folder);
  const other = "A fourth maker sells the same thing, and at half of that price.\n";
  const anew = { "form.txt": receipts, "minutes.txt": `${receipts}Taxi 9.00\n`, "quotes.txt": other };
  const told = await work("s1", "out", last.capturedAt, { ...anew, "letter.txt": other });
  expect(told.match(/"[^"]+\.txt"/g)).toEqual(['"letter.txt"']);
});

// Three kinds of files are written over: drafts that one conversation had made, a letter of the
// user, and a form that the other conversation alone had made. The party that did not make a draft
// is not bothered with it, while the user's letter is told of.
it("tells no conversation of drafts that another one makes anew, but of what that one alone has made, and of the user's work", async () => {
  const [drafts, form] = [["fee 1.txt", "fee 2.txt"], "form.txt"];
  const baseline = await versions.captureBaseline(folder);
  const begin = async (turnId: string) => {
    const turn = { sessionId: turnId, turnId, turnStartedAt: baseline.capturedAt, id: `${++calls}` };
    const end = await changes.holdUnkept(folder, [], { ...turn, input: { command: "node make.cjs" } });
    const since = Date.now();
    await pause(20);
    return async () => {
      await pause(20);
      const [told] = await Promise.all([changes.describeLossSince(folder, since, new Set(), turnId), end()]);
      await pause(20);
      return told.match(/"[^"]+\.txt"/g) ?? [];
    };
  };
  const make = (names: readonly string[], text: string) => {
    for (const name of names) put(name, `${text}\nThis is ${name}\n`);
  };
  const endFirst = await begin("fees");
  make([...drafts, form], "For the advice on the lease of the shop in the high street: 420.00");
  expect(await endFirst()).toEqual([]);
  make(["letter.txt"], "Dear Mr Oakes, please bring all the photographs of the ceiling on Monday.");
  await pause(20);

  const [endFees, endChronology] = [await begin("fees"), await begin("chronology")];
  make([...drafts, "letter.txt", "fee 3.txt"], "Minutes in full, with the names of those who were there");
  expect(await endChronology()).toEqual(['"letter.txt"']);
  // The answer of this command is not looked at here; it only has to end before the next ones
  // begin.
  await endFees();

  // What both may have made, one of them makes anew.
  const endAlone = await begin("fees");
  make([...drafts, "fee 3.txt"], "Hours of the month of December, one after the other");
  expect(await endAlone()).toEqual([]);

  const endOther = await begin("chronology");
  make([form], "June: the roof is renewed. October: the ceiling falls down.");
  // Here a conversation writes over a file that only the other one has made, and is told so.
  expect(await endOther()).toEqual(['"form.txt"']);
});

// A watch runs all the time and would be the first suspect when a line disappears between two
// messages. It was the user who rejected the task, so nothing may be told.
it("tells of no loss by a job where the user has rejected a task between two messages", async () => {
  const prices = "chair 12\nbench 40, until the old stock is gone\n";
  put("prices.csv", prices);
  const { capturedAt } = await versions.captureBaseline(folder);
  jobsAtWork = [{ id: "watch", cwd: folder, begun: capturedAt }];
  const tell = (turnId: string) => changes.describeLossSince(folder, Date.now(), new Set(), turnId);
  await tell("t1");
  write("t1", "prices.csv", `${prices}table 90, with two drawers\n`);
  // The waits are longer than a second, so that the reject falls neither into the write before it
  // nor into the question after it.
  await pause(1500);
  await changes.rejectChange("s1", at("prices.csv"), anywhere);
  await pause(1100);
  expect([await tell("t2"), read("prices.csv")]).toEqual(["", prices]);
});

// Restoring a version takes the second turn's work back and keeps the first one's, because the
// saved version has it. The list must follow: one entry remains, and neither of the two ways of
// asking reports a loss caused by the watch.
it("lists after a restored version what that has too, and tells of no loss while a watch runs", async () => {
  put("prices.csv", "chair 12\n");
  const { capturedAt } = await versions.captureBaseline(folder);
  jobsAtWork = [{ id: "watch", cwd: folder, begun: capturedAt }];
  write("t1", "prices.csv", "chair 14\n");
  const saved = await versions.save(folder);
  write("t2", "prices.csv", "chair 14\ntable 90\n");
  write("t2", "letter.md", "Dear Ms Liang, here are our prices for the new year.\n");
  await versions.captureBaseline(folder);
  const begun = Date.now();
  await versions.restore(folder, saved.ok ? saved.version.id : "");
  // Given the time from before the restoring, so that what has changed since then is put down to
  // it.
  changes.endRestored(folder, begun);
  expect([read("prices.csv"), read("letter.md")]).toEqual(["chair 14\n", null]);
  expect(changes.openChanges("s1")).toMatchObject([{ turnId: "t1", fileName: "prices.csv" }]);
  expect(await changes.describeLossSince(folder, Date.now(), new Set(), "t3")).toBe("");
  expect(await versions.describeLossSince(folder, capturedAt)).toBe("");
});

// The second turn brings the user's earlier text back out of the stored copies. Against the start
// of the first turn nothing is left to judge, so no entry is open. The turn still has its own
// record, and reverting it brings the first turn's text again. The zero byte makes one row a
// content without lines.
it.each(["letter.md", "letter.docx"])(
  "counts it as a turn's change that it has put %s back to what the user had saved, and undoes that",
  async (name) => {
    const meetAt = (time: string) => `${name.endsWith(".docx") ? "\0" : ""}Dear all, we meet at ${time}.\n`;
    const [users, made] = [meetAt("20:00"), meetAt("20:30")];
    put(name, users);
    await runCommandTurn("t1", () => put(name, made));
    await versions.copyEarlier(folder, name);
    const copies = at(`.tovix-work/earlier/${name}`);
    // Finds the copy by its content, since its name in the folder of earlier copies is not known
    // here.
    const [copy = ""] = readdirSync(copies).filter(
      (one) => readFileSync(path.join(copies, one), "utf8") === users,
    );
    await runCommandTurn("t2", () => renameSync(path.join(copies, copy), at(name)));
    expect(read(name)).toBe(users);
    expect(changes.getDiffsForTurn("s1", "t2")).toMatchObject([{ fileName: name }]);
    expect(changes.openChanges("s1")).toEqual([]);
    await changes.revertTurnChanges("s1", "t2", anywhere);
    expect(read(name)).toBe(made);
  },
);

// The user deletes a new file and gives a moved one its old name back, both after a restart. Of
// the four entries, two of them for the move, one is left.
it("takes off the list what the user has deleted or moved back, also after a restart", async () => {
  put("lake.jpg", "\0lake");
  await runTurn("t0", () => renameSync(at("lake.jpg"), at("2019.jpg")));
  write("t1", "letter.md", "Dear Ms Liang");
  write("t1", "list.md", "one");
  changes.close();
  changes = start();
  expect(changes.openChanges("s1")).toHaveLength(4);
  rmSync(at("letter.md"));
  renameSync(at("2019.jpg"), at("lake.jpg"));
  await changes.endCommitted("s1");
  expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(["list.md"]);
});

// The second turn undoes a move. During its comparison the page must not be told of two fresh
// moves that would vanish again right away; only messages of things that are over may come.
it("never shows photos as moved that a turn puts back where they were", async () => {
  const names = ["lake.jpg", "sea.jpg"];
  for (const name of names) put(name, `\0${name}`);
  const move = (from: string, to: string) => () => {
    mkdirSync(at("2019"), { recursive: true });
    for (const name of names) renameSync(at(`${from}${name}`), at(`${to}${name}`));
  };
  await runTurn("t1", move("", "2019/"));
  expect(changes.openChanges("s1")).toHaveLength(4);
  pushed = [];
  await runTurn("t2", move("2019/", ""));
  expect(changes.openChanges("s1")).toEqual([]);
  expect(pushed.filter(({ isBack, isUndone }) => !isBack && !isUndone)).toEqual([]);
});

describe("what a background job has changed is listed by the turn that tells of its end", () => {
  const budget = "budget.xlsx";
  const table = (text: string) => `\0${text}`;
  const outputs = [budget, "result.json"];
  const namesIn = (turnId: string) => changes.getDiffsForTurn("s1", turnId).map(({ fileName }) => fileName);
  // Sets the end of one job while the list keeps the others, by making a new array that the
  // services read on their next question.
  const end = (id: string) => {
    jobs = jobs.map((job) => (job.id === id ? { ...job, ended: Date.now() } : job));
  };
  /** A turn starts it and ends. */
  async function startJob(
    id: string,
    turnId = "t1",
    { tellsEnd = true, work = () => undefined as unknown } = {},
  ) {
    const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
    const input = { command: "node simulate.js", cwd: folder, outputFiles: outputs };
    const begun = Date.now();
    const turn = { sessionId: "s1", turnId, turnStartedAt, id: `start ${id}`, input };
    const letGo = await changes.holdUnkept(folder, [], turn);
    jobs = [...jobs, jobWith({ id, turnId, outputFiles: outputs.map(at), tellsEnd, begun })];
    await letGo();
    await work();
    const calls = [{ id: turn.id, input, startedAt: begun, endedAt: Date.now() }];
    // At this end the outputs have not been written yet, so the turn that started the job lists
    // nothing of them.
    await changes.takeFolderChanges("s1", { turnId, baseline: () => null, calls, names: () => true });
    await pause(20);
  }
  const rejectAll = async (turnId = "t2") =>
    (
      await changes.rejectChanges(
        "s1",
        changes.getDiffsForTurn("s1", turnId).map(({ filePath }) => filePath),
        anywhere,
      )
    ).map(({ error, became }) => error ?? became);

  // Begins with a budget and a note of the user. The list of jobs is emptied before as well as
  // after, because `start` in the outer hook does not do it.
  beforeEach(async () => {
    jobs = [];
    put(budget, table("old"));
    put("notes.txt", "mine");
    await versions.captureBaseline(folder);
    onTestFinished(() => {
      jobs = [];
    });
  });

  // The job outlives the answer, a saved version with a half-written result, and a restart. The
  // turn that hears of its end gets both files, measured against the time before the job: the
  // budget as the user had edited it, and no result at all.
  it("once, and goes back to before the job, also after a restart", async () => {
    write("t1", "plan.txt", "made before");
    put(budget, table("edited by the user"));
    await startJob("job");
    put("result.json", "half");
    await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "" });
    changes.close();
    changes = start();
    put(budget, table("by the job"));
    put("result.json", "whole");
    put("notes.txt", "mine, too");
    await pause(20);
    end("job");
    await versions.captureBaseline(folder);
    await changes.takeJobChanges("s1", "t2", ["job"]);
    // A second turn asks for the same job and gets nothing, since its work has been handed out.
    await changes.takeJobChanges("s1", "t3", ["job"]);
    expect([namesIn("t1"), namesIn("t2").sort(), namesIn("t3")]).toEqual([["plan.txt"], outputs, []]);
    expect(await rejectAll()).toEqual([undefined, "removed"]);
    expect([budget, "result.json", "notes.txt"].map(read)).toEqual([
      table("edited by the user"),
      null,
      "mine, too",
    ]);
  });

  // A command of another conversation writes to the budget after the job has started and before
  // the job writes. The reject must end at that text, not at the one from the start of the job.
  it("without what others have made of the file before the job wrote there", async () => {
    await startJob("job");
    const command = { command: `node add.js ${budget}` };
    const turn = { sessionId: "s2", turnId: "other", turnStartedAt: Date.now(), id: "add", input: command };
    const letGo = await changes.holdUnkept(folder, [], turn);
    await pause(20);
    put(budget, table("other"));
    await pause(20);
    await letGo();
    expect(changes.getDiffsForTurn("s2", "other")).toMatchObject([{ fileName: budget }]);
    // A look that stores the present state. Without it there would be nothing between the old
    // table and what the job writes.
    await versions.findUnkept(folder);
    put(budget, table("other, job"));
    await pause(20);
    end("job");
    await changes.takeJobChanges("s1", "t2", ["job"]);
    expect(await rejectAll()).toEqual([undefined]);
    expect(read(budget)).toBe(table("other"));
  });

  // Here the user and another conversation write before the job does. The reject goes back to what
  // they left, and "half" says that earlier work of the job, if there was any, stays.
  it("and keeps what the user and then another conversation have written there before the job", async () => {
    await startJob("job");
    put(budget, "user");
    changes.captureBeforeSnapshot("s2", "edit", "edit", { filePath: at(budget) });
    put(budget, "user, other");
    changes.emitDiffForTool("s2", "edit", "other");
    await versions.findUnkept(folder);
    await pause(20);
    put(budget, "user, other, job");
    await pause(20);
    end("job");
    await changes.takeJobChanges("s1", "t2", ["job"]);
    // Nobody knows whether the job had written there before them. The user is told that earlier changes stay.
    expect(await rejectAll()).toEqual(["half"]);
    expect(read(budget)).toBe("user, other");
  });

  // The job has ended before the user writes, so their text lies on top and cannot be told apart.
  // It is refused and left.
  it("and stays where the user has gone on with it", async () => {
    await startJob("job");
    put(budget, table("job"));
    await pause(20);
    end("job");
    await pause(20);
    put(budget, table("job, user"));
    await changes.takeJobChanges("s1", "t2", ["job"]);
    expect(await rejectAll()).toEqual(["FILE_CHANGED_SINCE"]);
    expect(read(budget)).toBe(table("job, user"));
  });

  // This job does not report its end, so no later turn would list its work. It ended before the
  // turn did, and the turn takes the change itself.
  it("by the turn that started it, where no other will tell", async () => {
    await startJob("job", "t1", {
      tellsEnd: false,
      async work() {
        put(budget, table("job"));
        await pause(20);
        end("job");
      },
    });
    expect(namesIn("t1")).toEqual([budget]);
  });

  // The first job failed and left a broken table, and the same turn started it again. The broken
  // state must not become the base of the second one: the turn that hears of the success goes back
  // to "old", and the first turn lists nothing.
  it("from before the first, where a turn has started its job anew", async () => {
    await startJob("failed");
    put(budget, table("broken"));
    await pause(20);
    end("failed");
    await startJob("job");
    await changes.takeJobChanges("s1", "t1", ["failed"]);
    put(budget, table("whole"));
    await pause(20);
    end("job");
    await changes.takeJobChanges("s1", "t2", ["job"]);
    expect([namesIn("t1"), namesIn("t2")]).toEqual([[], [budget]]);
    expect(await rejectAll()).toEqual([undefined]);
    expect(read(budget)).toBe(table("old"));
  });
});

// Two turns with 120 files each would be 240 contents in memory if they were all asked for
// together. The largest request must not have more than 100 names; the number of entries is not
// reduced by that.
it("reads only some at once of the many files that two turns have changed", async () => {
  const names = Array.from({ length: 120 }, (_, number) => `${number}.txt`);
  for (const name of names) put(name, "old");
  const reading = vi.spyOn(versions, "readFiles");
  for (const turnId of ["t1", "t2"]) {
    const baseline = await versions.captureBaseline(folder);
    const startedAt = Date.now();
    for (const name of names) put(name, turnId);
    const calls = [{ id: "bash", startedAt, endedAt: Date.now() }];
    await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
  }
  expect(changes.openChanges("s1")).toHaveLength(240);
  expect(Math.max(...reading.mock.calls.map(([, , files]) => files.length))).toBeLessThanOrEqual(100);
});

it("keeps no copy in memory of the large files that a command has made", async () => {
  // Makes a function for collecting garbage available, which a new context then offers. Without a
  // forced collection the numbers would depend on when the engine happens to clean up.
  setFlagsFromString("--expose-gc");
  const held = () => {
    runInNewContext("gc")();
    // Buffers live outside of the ordinary heap, so this figure is the one that grows with file
    // contents. It is given in mebibytes.
    return process.memoryUsage().arrayBuffers / 2 ** 20;
  };
  const baseline = await versions.captureBaseline(folder);
  const heldBefore = held();
  const startedAt = Date.now();
  const names = ["1.png", "2.png", "3.png", "4.png"];
  for (const name of names) {
    put(name, "");
    truncateSync(at(name), 20 * 2 ** 20);
  }
  const calls = [{ id: "bash", startedAt, endedAt: Date.now() }];
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  expect(changes.getDiffsForTurn("s1", "t1").map(({ fileName }) => fileName)).toEqual(names);
  // Memory is given back beside the main thread.
  await expect.poll(() => held() - heldBefore).toBeLessThan(40);
});

// Files of more than 26 MiB are brought back from a copy and not from a version. After a restart
// the first one returns from there; the second was written by the user after the turn and is
// refused.
it("brings back from its copy what commands have changed in a large file, until somebody else writes there", async () => {
  const large = (text: string) => Buffer.concat([Buffer.from(text), Buffer.alloc(26 * 2 ** 20)]);
  const beginning = (name: string) => readFileSync(at(name)).toString("latin1", 0, 9);
  for (const name of ["orders.csv", "visits.csv"]) put(name, large("original "));
  const baseline = await versions.captureBaseline(folder);
  await pause(20);
  const { calls } = await run("bash", "t1", () => {
    for (const name of ["orders.csv", "visits.csv"]) put(name, large("assistant"));
  });
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  await pause(20);
  put("visits.csv", large("the user "));
  changes.close();
  changes = start();
  const files = ["orders.csv", "visits.csv"].map(at);
  const results = await changes.rejectChanges("s1", files, anywhere);
  expect(results.map(({ error }) => error)).toEqual([undefined, "FILE_CHANGED_SINCE"]);
  expect(["orders.csv", "visits.csv"].map(beginning)).toEqual(["original ", "the user "]);
});

// Two large files are changed, one to a single letter and one to other bytes. One is put back by a
// later turn and one by the user, and both have to leave the list, which needs a comparison with
// the copy and not just with sizes.
it("takes a large file off the list once it stands again as it was, whoever has put it back", async () => {
  const [original, other] = ["a", "b"].map((sign) => Buffer.alloc(26 * 2 ** 20, sign)) as [Buffer, Buffer];
  const names = ["orders.csv", "visits.csv"];
  for (const name of names) put(name, original);
  const work = async (turnId: string, contents: Readonly<Record<string, Buffer>>) => {
    const baseline = await versions.captureBaseline(folder);
    await pause(20);
    const { calls } = await run("bash", turnId, () => {
      for (const [name, content] of Object.entries(contents)) put(name, content);
    });
    await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
    await pause(20);
    await changes.endCommitted("s1");
    return [...new Set(changes.openChanges("s1").map(({ fileName }) => fileName))].sort();
  };
  expect(await work("t1", { "orders.csv": Buffer.from("a"), "visits.csv": other })).toEqual(names);
  expect(await work("t2", { "orders.csv": original })).toEqual(["visits.csv"]);
  put("visits.csv", original);
  await changes.endCommitted("s1");
  expect(changes.openChanges("s1")).toEqual([]);
});

// The command goes on writing after it was told to stop. The comparison at the end of the turn is
// started before the command has ended and has to wait for it, or the last write would look like
// one of the user's and the reject would be refused.
it("takes back what a command that is stopped does to a large file until it has ended, after its turn", async () => {
  put("orders.csv", Buffer.alloc(40 * 2 ** 20, "a"));
  const baseline = await versions.captureBaseline(folder);
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt: baseline.capturedAt };
  const started = { id: "bash", input: { command: "python3 dates.py" }, startedAt: Date.now() };
  const end = await changes.holdUnkept(folder, [], { ...turn, ...started });
  put("orders.csv", "b");
  const calls = [{ ...started, endedAt: Date.now() }];
  const work = { turnId: "t1", baseline: () => baseline, calls, names: () => true };
  // Not awaited yet: the test goes on writing meanwhile and ends the command first.
  const ending = changes.takeFolderChanges("s1", work);
  await pause(50);
  put("orders.csv", Buffer.alloc(30 * 2 ** 20, "b"));
  await pause(20);
  // Tells that the command was stopped. Only then may the comparison finish.
  await end({ isStopped: true });
  await ending;
  expect(diffOf("orders.csv")).toMatchObject({ status: "modified" });
  await changes.rejectChange("s1", at("orders.csv"), anywhere);
  expect(readFileSync(at("orders.csv")).equals(Buffer.alloc(40 * 2 ** 20, "a"))).toBe(true);
});

// The first turn makes a small table, the second makes it large. After a restart the latest change
// goes back to the small text, and a second reject removes the file. The other table was large
// only in the second turn, and the small copy that the turn had made of it goes as well.
it("takes back a table that has grown too large for a version, and then its making, and leaves a copy of it", async () => {
  put("2025.csv", "rows of 2025");
  const turns: readonly (() => void)[] = [
    () => put("all.csv", "rows of 2026"),
    () => {
      put("all.csv", Buffer.alloc(26 * 2 ** 20, "more"));
      put("2025.csv", Buffer.alloc(26 * 2 ** 20, "more"));
      put("kept.csv", "rows of 2025");
    },
  ];
  for (const [index, work] of turns.entries()) {
    const [turnId, baseline] = [`t${index}`, await versions.captureBaseline(folder)];
    const { calls } = await run(turnId, turnId, work);
    await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
  }
  changes.close();
  changes = start();
  await changes.rejectChange("s1", at("all.csv"), anywhere);
  expect(read("all.csv")).toBe("rows of 2026");
  const results = await changes.rejectChanges("s1", ["all.csv", "2025.csv", "kept.csv"].map(at), anywhere);
  expect(results.map(({ error }) => error)).toEqual([undefined, undefined, undefined]);
  expect(["all.csv", "2025.csv", "kept.csv"].map(read)).toEqual([null, "rows of 2025", null]);
});

it("brings back from its copy a large file that a tool has written to, of which no question was asked", async () => {
  put("orders.csv", Buffer.alloc(26 * 2 ** 20, "a"));
  const baseline = await versions.captureBaseline(folder);
  // Nothing is reported as without a copy, so the user is not asked before the tool writes. This
  // has to hold up: the reject must find the large content somewhere.
  expect((await versions.findUnkept(folder))?.files).toEqual([]);
  await pause(1100);
  const startedAt = Date.now();
  write("t1", "orders.csv", "b".repeat(26 * 2 ** 20));
  const tool = { id: "edit", name: "Edit", startedAt, endedAt: Date.now() };
  // The tool's call is passed through the same function as in real use, which decides whether it
  // counts as one that changes files.
  const calls = changingCalls([{ ...tool, input: { filePath: at("orders.csv") } }] as never);
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  await changes.rejectChange("s1", at("orders.csv"), anywhere);
  // Only the beginning is read and compared, which is enough to tell the two contents apart. The
  // test gets more time than usual, as it moves large contents several times.
  expect(readFileSync(at("orders.csv")).toString("latin1", 0, 3)).toBe("aaa");
}, 30_000);

it.each(["a copy", "no copy, for lack of time"])(
  "moves a large file back to its old name after several turns, unless that is taken: with %s",
  async (copy) => {
    // Makes each time limit expire at once, so that the service gives up copying before it has
    // begun. In this row the files can only return by being moved.
    if (copy !== "a copy") vi.spyOn(AbortSignal, "timeout").mockImplementation(() => AbortSignal.abort());
    onTestFinished(() => void vi.restoreAllMocks());
    for (const name of ["film.mp4", "taken.mp4"]) {
      put(name, name);
      truncateSync(at(name), 26 * 2 ** 20);
    }
    const beginning = (name: string) => readFileSync(at(name)).toString("latin1", 0, 4);
    // One turn that moves files, with a look at what has no copy before it. The second attempt
    // moves one of them again, so its way back leads over two places.
    const moveIn = async (turnId: string, moves: Readonly<Record<string, string>>) => {
      const baseline = await versions.captureBaseline(folder);
      await versions.findUnkept(folder);
      await pause(1100);
      const startedAt = Date.now();
      mkdirSync(at("Videos"), { recursive: true });
      for (const [from, to] of Object.entries(moves)) renameSync(at(from), at(to));
      const calls = [{ id: turnId, startedAt, endedAt: Date.now() }];
      await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
    };
    await moveIn("t1", { "film.mp4": "party.mp4", "taken.mp4": "Videos/lake.mp4" });
    await moveIn("t1 again", { "party.mp4": "Videos/Tom's 5th.mp4" });
    expect(diffOf("Videos/Tom's 5th.mp4")).toMatchObject({ movedFrom: at("party.mp4") });
    // The user has put something else at the old name of the second file. It must stay in its new
    // place, because it could be the only copy.
    put("taken.mp4", "mine");
    const results = await changes.rejectChanges(
      "s1",
      ["Videos/Tom's 5th.mp4", "Videos/lake.mp4"].map(at),
      anywhere,
    );
    // The first film goes straight back to its first name, and the second one is reported as
    // something that cannot be restored. Both rows expect the same, with or without a copy.
    expect(results.map(({ error }) => error)).toEqual([undefined, "EARLIER_CONTENT_UNKNOWN"]);
    expect(["film.mp4", "taken.mp4", "Videos/lake.mp4"].map(beginning)).toEqual(["film", "mine", "take"]);
    expect(existsSync(at("Videos/Tom's 5th.mp4"))).toBe(false);
  },
  30_000,
);

// The film is renamed, and then a short cut replaces it under the new name. With no copy made in
// time, the content survives only if something still holds the old file when it is replaced.
it("brings a large film back whole that was renamed and then cut, though nothing could be copied of it in time", async () => {
  vi.spyOn(AbortSignal, "timeout").mockImplementation(() => AbortSignal.abort());
  onTestFinished(() => void vi.restoreAllMocks());
  // A camera gives the parts of one recording the same size and time.
  const takenAt = new Date("2026-09-15T16:30:00Z");
  for (const name of ["lake.mp4", "sea.mp4"]) {
    put(name, name);
    truncateSync(at(name), 26 * 2 ** 20);
    // Same size and same time for both, so neither can serve to tell the films apart; the
    // beginnings of the contents differ.
    utimesSync(at(name), takenAt, takenAt);
  }
  const baseline = await versions.captureBaseline(folder);
  expect((await versions.findUnkept(folder))?.files.toSorted()).toEqual(["lake.mp4", "sea.mp4"]);
  const first = await run("rename", "t1", () => {
    for (const name of ["lake.mp4", "sea.mp4"]) renameSync(at(name), at(`day 1 ${name}`));
  });
  const { files = [], held } = (await versions.findUnkept(folder)) ?? {};
  expect(files.toSorted()).toEqual(["day 1 lake.mp4", "day 1 sea.mp4"]);
  // After the renaming both are reported again under their new names, and both are held. A film
  // that is replaced by another file then still exists, but one that is written into would be
  // lost.
  expect(held).toEqual(new Set(files));
  const second = await run("cut", "t1", () => {
    put("cut.mp4", "short");
    renameSync(at("cut.mp4"), at("day 1 lake.mp4"));
  });
  // A command is about to write into the other one, and waits for its copy.
  vi.restoreAllMocks();
  // Replaces the hold by a real copy for the film that the next command writes into. The look
  // after it finds nothing left without one.
  await versions.copyHeld(folder, ["day 1 sea.mp4"]);
  expect((await versions.findUnkept(folder))?.files).toEqual([]);
  const third = await run("cut", "t1", () => put("day 1 sea.mp4", "short"));
  const calls = [...first.calls, ...second.calls, ...third.calls];
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  const open = changes.openChanges("s1").map(({ filePath }) => filePath);
  await changes.rejectChanges("s1", open, anywhere);
  const films = readdirSync(folder).filter((name) => name.endsWith(".mp4"));
  expect(films.map((name) => [name, readFileSync(at(name)).toString("latin1", 0, 4)])).toEqual([
    ["lake.mp4", "lake"],
    ["sea.mp4", "sea."],
  ]);
  // The films return with the time of the recording and not with that of the reject.
  expect(films.map((name) => statSync(at(name)).mtime)).toEqual([takenAt, takenAt]);
});

// Outside of a repository a restored file gets its old date back. Inside one it must not: programs
// that build compare dates, and a source that seems older than its result would not be built
// again.
it.each([
  ["what it had", false],
  // Programs that build would take what they have made since for newer.
  ["that of the day in a repository", true],
])("gives a file that goes back the date of its content: %s", async (_date, isRepository) => {
  if (isRepository) mkdirSync(at(".git"));
  const takenAt = new Date("2026-09-15T16:30:00Z");
  const names = ["by a tool.txt", "by a command.txt", "deleted.txt"];
  for (const name of names) {
    put(name, "before\n");
    utimesSync(at(name), takenAt, takenAt);
  }
  const baseline = await versions.captureBaseline(folder);
  await pause(20);
  write("t1", "by a tool.txt", "after\n");
  const { calls } = await run("bash", "t1", () => {
    put("by a command.txt", "after\n");
    rmSync(at("deleted.txt"));
  });
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  // The old date has to be known after a restart too, both for the tool's file and for those of
  // the command.
  changes.close();
  changes = start();
  await changes.rejectChanges("s1", names.map(at), anywhere);
  expect(names.map(read)).toEqual(names.map(() => "before\n"));
  const areOld = names.map((name) => statSync(at(name)).mtimeMs === takenAt.getTime());
  expect(areOld).toEqual(names.map(() => !isRepository));
});

// Holding a large file can leave a trace on it without changing its content. The command moves
// others and only mentions the film, so it must not come up as changed.
it("names no large file as changed that was only held while a command moved others", async () => {
  put("film.mp4", "");
  truncateSync(at("film.mp4"), 26 * 2 ** 20);
  await pause(1100);
  const baseline = await versions.captureBaseline(folder);
  await versions.findUnkept(folder);
  const startedAt = Date.now();
  const moved = [at("film.mp4"), at("new.txt")];
  const letGo = await versions.holdUnkept(folder, moved, { turnId: "t1", turnStartedAt: startedAt });
  put("new.txt", "x");
  expect(await letGo()).toBe("");
  const calls = [{ id: "bash", startedAt, endedAt: Date.now() }];
  await changes.takeFolderChanges("s1", { turnId: "t1", baseline: () => baseline, calls, names: () => true });
  expect(changes.getDiffsForTurn("s1", "t1").map(({ fileName }) => fileName)).toEqual(["new.txt"]);
});

// A large file that the assistant has made itself needs no question before it is written over.
// This holds for outputs of its commands and jobs, also if git ignores them, but not for a film of
// the user's or one that was only renamed.
it("takes a large file for the assistant's own that its command or job has made, until somebody else changes it", async () => {
  const names = ["features.csv", "model.bin", "ignored.bin", "film.mp4", "renamed.mp4"];
  const fill = (...some: readonly string[]) => {
    for (const name of some) {
      put(name, "");
      truncateSync(at(name), 26 * 2 ** 20);
    }
  };
  // A short form of a turn with one command that is not held, only baseline, work and comparison.
  const runCommand = async (turnId: string, work: () => void) => {
    const baseline = await versions.captureBaseline(folder);
    const startedAt = Date.now();
    work();
    const calls = [{ id: turnId, startedAt, endedAt: Date.now() }];
    await changes.takeFolderChanges("s1", { turnId, baseline: () => baseline, calls, names: () => true });
  };
  const begun = Date.now() - 1000;
  fill("model.bin", "film.mp4", "other.mp4");
  // The job's spell lies around the time in which its output was written, and it names that
  // output. The two films beside it were written at the same time but are not its own.
  jobs = [jobWith({ outputFiles: [at("model.bin")], begun, ended: Date.now() })];
  put(".gitignore", "ignored.bin\n");
  await pause(1100);
  await runCommand("t1", () => {
    fill("features.csv", "ignored.bin");
    renameSync(at("other.mp4"), at("renamed.mp4"));
  });
  // The answer lists what is not the assistant's. The renamed film is in it: its name is new, its
  // content is not.
  expect(ownFiles.withoutOwn(folder, names)).toEqual(["film.mp4", "renamed.mp4"]);

  jobs = [];
  await runCommand("t2", () => {
    fill("features.csv", "model.bin");
    // A program of the user's saves its file anew meanwhile.
    fill("film.mp4.part");
    renameSync(at("film.mp4.part"), at("film.mp4"));
  });
  expect(ownFiles.withoutOwn(folder, names)).toEqual(["film.mp4", "renamed.mp4"]);
  await pause(20);
  // Written once more outside of any call. From here on the table counts as somebody else's and
  // appears in the answer.
  fill("features.csv");
  expect(ownFiles.withoutOwn(folder, names)).toEqual(["features.csv", "film.mp4", "renamed.mp4"]);
});

describe("large films of which nothing could be copied in time", () => {
  // Nothing can be copied in this group, as the time limit expires at once. Two films have the
  // same time and size, the third another time. The function that is returned runs after the test
  // and takes the replacements away.
  beforeEach(() => {
    vi.spyOn(AbortSignal, "timeout").mockImplementation(() => AbortSignal.abort());
    for (const [name, takenAt] of [
      ["lake.mp4", "2026-09-15"],
      ["sea.mp4", "2026-09-15"],
      ["graded.mp4", "2026-10-02"],
    ] as const) {
      put(name, name);
      truncateSync(at(name), 26 * 2 ** 20);
      utimesSync(at(name), new Date(takenAt), new Date(takenAt));
    }
    return () => void vi.restoreAllMocks();
  });
  // Shows each film by name and the first four letters of its content, which are those of its
  // first name. A film under a wrong name is seen at once.
  const films = () => {
    const names = readdirSync(folder).filter((name) => name.endsWith(".mp4"));
    return names.map((name) => [name, readFileSync(at(name)).toString("latin1", 0, 4)]);
  };
  const rejectAll = async () => {
    const open = changes.openChanges("s1").map(({ filePath }) => filePath);
    const results = await changes.rejectChanges("s1", open, anywhere);
    return results.map(({ filePath, error }) => [path.basename(filePath), error]);
  };

  it("count as changed only where they differ, also after the application has ended in the middle", async () => {
    const baseline = await versions.captureBaseline(folder);
    const { calls } = await run("put", "t1", () => {
      // One film takes the place of another, so its old name is gone and the other's content
      // replaced. Both have to be found and put back although no copy was made.
      renameSync(at("graded.mp4"), at("lake.mp4"));
      // What holds a film changes the time of its last change, and after a restart nobody knows of that.
      linkSync(at("sea.mp4"), at(".tovix-work/held"));
    });
    changes.close();
    changes = start();
    const restarted = new WorkspaceVersionService({
      ...{ packFolder: () => "", installPack: async () => undefined },
    });
    // The answers come from a service that has seen nothing, so the harmless touch above cannot be
    // explained by memory. It has to be settled by comparing the files themselves.
    vi.spyOn(versions, "touchedSince").mockImplementation((...asked) => restarted.touchedSince(...asked));
    const work = { turnId: "t1", baseline: () => baseline, calls, names: () => true, isBrokenOff: true };
    await changes.takeFolderChanges("s1", work);
    expect(await rejectAll()).toEqual([
      ["graded.mp4", undefined],
      ["lake.mp4", undefined],
    ]);
    expect(films()).toEqual([
      ["graded.mp4", "grad"],
      ["lake.mp4", "lake"],
      ["sea.mp4", "sea."],
    ]);
  });

  it("are named where they were renamed and written into, and what is left of them stays", async () => {
    const baseline = await versions.captureBaseline(folder);
    await pause(1100);
    const { calls } = await run("cut", "t1", () => {
      renameSync(at("lake.mp4"), at("day 1.mp4"));
      // Writes into the existing film without cutting it off, so the file keeps its size and loses
      // its beginning. No whole content is left anywhere.
      writeFileSync(at("day 1.mp4"), "cut", { flag: "r+" });
    });
    await changes.takeFolderChanges("s1", {
      turnId: "t1",
      baseline: () => baseline,
      calls,
      names: () => true,
    });
    // Both names are reported as impossible to restore. What remains of the film stays under its
    // new name, since deleting it would cost the rest as well.
    expect((await rejectAll()).toSorted()).toEqual([
      ["day 1.mp4", "EARLIER_CONTENT_UNKNOWN"],
      ["lake.mp4", "EARLIER_CONTENT_UNKNOWN"],
    ]);
    expect(films().map(([name]) => name)).toEqual(["day 1.mp4", "graded.mp4", "sea.mp4"]);
  });
});
