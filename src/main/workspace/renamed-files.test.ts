/*
 * Plays turns of an assistant against real git clones and checks which file changes are listed for
 * review, what a reject or an undo leaves on disk, and what the model is told. A prepared pair of
 * clones with their bare repository is copied for a test, which then pushes a colleague's commit,
 * adds the user's own edits and runs turns through `turn` or `turns`. These call the recorder's
 * hooks around real shell commands and file writes, in an order that the recorder depends on. The
 * helpers share `folder`, `changes`, `versions` and `trashed`, which are set anew before a test,
 * so no helper may be used before that setup has run.
 */
import { execFileSync } from "node:child_process";
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, beforeEach, expect, it } from "vitest";
import { folderForFile, folderForTest } from "../../shared/testing/folders.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { recordChanges } from "./folder-fixture.ts";
import { type TurnFileChanges, WorkspaceVersionService } from "./index.ts";

/** The user's clone; a colleague works in another one beside it, and both push to the same repository. */
let folder = "";
let versions: WorkspaceVersionService;
let changes: TurnFileChanges;
/**
 * Base names of the files handed to `discard`. A test that expects this to stay empty proves that
 * a file was moved or rewritten and not thrown away.
 */
let trashed: string[];

const at = (name: string) => path.join(folder, name);
/**
 * Null stands for a missing file and "" for an empty one. Several tests rest on that difference.
 */
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : null);
const put = (name: string, text: string) => writeFileSync(at(name), text);
/**
 * Handed to the reject, revert and undo calls. `resolvePath` reads `folder` when it is called, so
 * this one object serves whichever copy is current.
 */
const options = {
  resolvePath: (filePath: string) => path.resolve(folder, filePath),
  discard: async (files: readonly string[]) => {
    for (const file of files) rmSync(file);
    trashed.push(...files.map((file) => path.basename(file)));
  },
};

/**
 * Shadows git in the shell. `command` keeps the function from calling itself, the name and address
 * let commits work on a machine without a git identity, `pull.rebase=false` makes a plain pull
 * merge, and without automatic maintenance no such job touches the folder while a test runs.
 */
const GIT = `git() {
  command git -c user.name=A -c user.email=a@b.test -c pull.rebase=false -c maintenance.auto=false "$@"
}`;
/**
 * With `-e`, a failing command ends the line and makes this throw. Steps that may end in a
 * conflict therefore carry `|| true`.
 */
const sh = (line: string) =>
  execFileSync("/bin/sh", ["-ec", `${GIT}; ${line}`], { cwd: folder, stdio: "pipe", encoding: "utf8" });
/** Nobody's commit is of the second in which a task began, and git tells no less. */
const earlier = (line: string) => sh(`export GIT_COMMITTER_DATE=@$(($(date +%s) - 60)); ${line}`);
/**
 * The colleague's commit, made in the other clone and pushed. The `cd` holds only for this one
 * shell, so later calls start in the user's clone again.
 */
const push = (line: string) => earlier(`cd ../desk; ${line}; git add .; git commit -qm more; git push -q`);

const rows = ["# Runbook", "Stop the loader.", "Start it again.", "Look at the log.", "Ring the office."];
/**
 * Builds the runbook with whole rows replaced and others added at the end. `text({ "Look at the
 * log.": "Read the log." }, mine)` gives five rows with the fourth one changed, then `mine`, then
 * a final line break. A key that is not exactly a row changes nothing.
 */
const text = (changed: Readonly<Record<string, string>> = {}, ...more: string[]) =>
  [...rows.map((row) => changed[row] ?? row), ...more, ""].join("\n");
/**
 * The user's own line, left uncommitted. Where a test puts it in, no reject or undo may lose it.
 */
const mine = "The key is with Niamh.";
/**
 * Changes one row, so it counts as one line added and one removed. Tests aim it at another file by
 * replacing "quay" in the command.
 */
const halted = "sed -i 's/Stop the/Halt the/' quay.md";

/** A turn with one command or tool call after the other. Answers what the model is told after each command. */
async function turn(turnId: string, ...work: (string | (() => unknown) | { file: string; text: string })[]) {
  // Must come before the first step, since the end of the turn compares the folder with this
  // state.
  const baseline = await versions.captureBaseline(folder);
  const turnStartedAt = Date.now();
  const calls = [];
  const told: string[] = [];
  for (const [index, one] of work.entries()) {
    const id = `${turnId}-${index}`;
    const startedAt = Date.now();
    // A function runs with no hooks around it. It stands for what the user does meanwhile, or
    // reports its own tool calls.
    if (typeof one === "function") await one();
    else if (typeof one === "object") {
      // A tool call is recorded by the content before and after it. The snapshot has to precede
      // the write, and both hooks need the same id to belong together.
      changes.captureBeforeSnapshot("s1", id, "Write", { filePath: at(one.file) });
      put(one.file, one.text);
      changes.emitDiffForTool("s1", id, turnId);
    } else {
      const input = { command: one };
      // Runs before the command, while what it may destroy is still there. The function it returns
      // is called once the command is over.
      const end = await changes.holdUnkept(folder, [], { sessionId: "s1", turnId, turnStartedAt, id, input });
      const since = Date.now();
      sh(one);
      // The question about losses is put before `end` runs, but both answers are joined into one
      // message, so `told` has one entry for a command and none for the other steps.
      const lost = changes.describeLossSince(folder, since, new Set(), turnId);
      told.push(`${await end()}${await lost}`);
      calls.push({ id, startedAt, endedAt: Date.now(), input });
      // Hands over only the command that has just ended, while the end of the turn gets the whole
      // list with its times.
      changes.emitDiffForTool("s1", id, turnId, { calls: calls.slice(-1) });
    }
  }
  // Says whether a step mentions a file name. `JSON.stringify` gives undefined for a function,
  // hence the `?.`: what the user does in between names nothing.
  const names = (name: string) => work.some((one) => JSON.stringify(one)?.includes(name));
  // Finds what the commands have changed by comparing the folder with the baseline. Only then can
  // `endCommitted` take out of the review what git holds by now.
  await changes.takeFolderChanges("s1", { turnId, calls, baseline: () => baseline, names });
  await changes.endCommitted("s1");
  return told;
}

/**
 * One row for a file: name, old name or "", lines added, lines removed. The entry at the old place
 * of a move is left out, so a rename shows once, under its new name. An empty second column means
 * that the rename is not taken for the task's.
 */
const listed = () =>
  changes
    .openChanges("s1")
    .filter(({ movedTo }) => !movedTo)
    .map(({ fileName, movedFrom = "", stats }) => [
      fileName,
      path.basename(movedFrom),
      stats.adds,
      stats.dels,
    ]);

/** As the question has foretold it. */
async function rejectAll() {
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  // The trial must foresee exactly what the real reject answers, errors included, so the tests
  // that come through here check that too.
  const foretold = await changes.rejectChanges("s1", files, { ...options, isTrial: true });
  const results = await changes.rejectChanges("s1", files, options);
  expect(results).toEqual(foretold);
  // Keyed by base name, with undefined where the reject went through. Two files of the same name
  // in different folders would fall together here.
  return Object.fromEntries(results.map(({ filePath, error }) => [path.basename(filePath), error]));
}

const begun = folderForFile();

// Built once, since cloning is slow compared with copying the result for a test.
beforeAll(() => {
  folder = path.join(begun, "work");
  execFileSync("git", ["init", "-q", "--bare", "-b", "main", path.join(begun, "shared.git")]);
  for (const clone of ["work", "desk"]) {
    execFileSync("git", ["clone", "-q", "shared.git", clone], { cwd: begun, stdio: "pipe" });
    // A clone notes the full path of its origin. The relative one makes a copied clone push to the
    // repository copied beside it, and not to the shared original.
    execFileSync("git", ["remote", "set-url", "origin", "../shared.git"], { cwd: path.join(begun, clone) });
  }
  put("runbook.md", text());
  put("rota.md", "Ann\n");
  earlier(
    "git checkout -qB main; git add .; git commit -qm 1; git push -qu origin main; cd ../desk; git pull -q",
  );
});

beforeEach(() => {
  dataFolderForTest();
  const parent = folderForTest();
  // From here on the helpers work in the copy. During `beforeAll` the same variable pointed to the
  // original.
  folder = path.join(parent, "work");
  trashed = [];
  cpSync(begun, parent, { recursive: true });
  // To git, the copied files are changed until it has looked at them.
  sh("git status; cd ../desk; git status");
  versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  start();
});

/**
 * Also called in the middle of a test to act out a restart: a new recorder over the same folder
 * and the same version service.
 */
function start() {
  changes = recordChanges(folder, versions);
}

it.each([
  [
    "a pull that puts the open line aside itself",
    "git mv runbook.md quay.md",
    ["git pull -q --rebase --autostash"],
  ],
  [
    "a stash around a pull",
    `git mv runbook.md quay.md; ${halted}`,
    ["git stash -q; git pull -q", "git stash pop -q"],
  ],
])(
  "leaves to the user their open line in a file that a colleague has renamed: %s",
  async (_, theirs, commands) => {
    // The order matters: the colleague's commit is already on the server, and the user's line is
    // not committed, when the turn pulls. The line then reaches `quay.md` only because git carries
    // it over the rename.
    push(theirs);
    put("runbook.md", text({}, mine));
    await turn("t1", ...commands);
    expect(listed()).toEqual([]);
    const found = read("quay.md");
    expect(found).toContain(mine);
    await turn("t2", "echo Lock the door. >> quay.md");
    // Only the appended line is the task's, so one line added and none removed, although the file
    // as a whole is new under this name.
    expect(listed()).toEqual([["quay.md", "", 1, 0]]);
    await rejectAll();
    expect([read("quay.md"), read("runbook.md")]).toEqual([found, null]);
  },
);

it("follows the work of an earlier task into a file that a pull has renamed", async () => {
  push("git mv runbook.md quay.md; sed -i 's/Look at/Read/' quay.md");
  await turn("t1", halted.replace("quay", "runbook"), "echo Ben >> rota.md");
  await turn("t2", "git pull -q --rebase --autostash");
  // The edit of the first turn is found under the new name. The second column stays empty because
  // the colleague has renamed the file.
  expect(listed().sort()).toEqual([
    ["quay.md", "", 1, 1],
    ["rota.md", "", 1, 0],
  ]);
  expect(await rejectAll()).toEqual({ "quay.md": undefined, "rota.md": undefined });
  // The reject takes back "Halt the loader." alone. The colleague's "Read the log." and their name
  // for the file stay.
  expect([read("quay.md"), read("runbook.md")]).toEqual([
    text({ "Look at the log.": "Read the log." }),
    null,
  ]);
});

it("keeps an earlier task's work where it is after a look at a branch with another name for the file", async () => {
  // The other branch has the same file as `quay.md`. When the second turn switches to it,
  // `runbook.md` vanishes and a lookalike appears, which must not be taken for a lasting move.
  earlier("git switch -qc other; git mv runbook.md quay.md; git commit -qm move; git switch -q main");
  await turn("t1", halted.replace("quay", "runbook"));
  await turn("t2", "git stash -q; git switch -q other");
  await turn("t3", "git switch -q main; git stash pop -q");
  expect(listed()).toEqual([["runbook.md", "", 1, 1]]);
  await rejectAll();
  expect([read("quay.md"), read("runbook.md")]).toEqual([null, text()]);
});

// Five ways to the same result, a file both moved and edited. In the loop the name is put together
// from "qu" and "ay", so the new name never stands in the command's text.
it.each<[string, Parameters<typeof turn>[1][]]>([
  ["in one command", [`git mv runbook.md quay.md; ${halted}`]],
  [
    "in a loop that computes its name",
    [`for n in qu; do git mv runbook.md "$n"ay.md; ${halted.replace("quay", '"$n"ay')}; done`],
  ],
  [
    "by a tool after the move",
    ["mv runbook.md quay.md", { file: "quay.md", text: text({ [rows[1] ?? ""]: "Halt the loader." }, mine) }],
  ],
  [
    "by a tool before it",
    [
      { file: "runbook.md", text: text({ [rows[1] ?? ""]: "Halt the loader." }, mine) },
      "mv runbook.md quay.md",
    ],
  ],
  [
    "as a new file in place of the old one",
    [{ file: "quay.md", text: text({ [rows[1] ?? ""]: "Halt the loader." }, mine) }, "rm runbook.md"],
  ],
])("takes a renamed and edited file for one, whatever a pull brings into it then: %s", async (_, work) => {
  // Three hands meet in one file: the colleague changes the fourth row, the user adds a last line,
  // and the task changes the second row and the name.
  push("sed -i 's/Look at/Read/' runbook.md");
  put("runbook.md", text({}, mine));
  // The user has time to save a line of their own.
  await turn("t1", ...work, "git add .; git pull -q --rebase --autostash; sleep 1.1");
  expect(read("quay.md")).toBe(
    text({ "Stop the loader.": "Halt the loader.", "Look at the log.": "Read the log." }, mine),
  );
  // One line added and one removed: the user's line and the pulled row are in the file too, but
  // are not counted as the task's.
  expect(listed()).toEqual([["quay.md", "runbook.md", 1, 1]]);
  const found = read("quay.md");
  const revert = () => changes.revertTurnChanges("s1", "t1", options);
  await revert();
  // The index is checked as well, since the turn ran `git add .`: no staged trace of the rename
  // may stay behind.
  expect([read("quay.md"), sh("git diff --cached --name-only")]).toEqual([null, ""]);
  await changes.undoRevertTurn("s1", "t1", options);
  expect([read("quay.md"), read("runbook.md")]).toEqual([found, null]);
  // A line of the user's, written after the turn, has to travel back to the old name with the
  // file. Were `quay.md` discarded instead, `trashed` would show it.
  put("quay.md", `Mine too.\n${found}`);
  await revert();
  expect([read("quay.md"), trashed]).toEqual([null, []]);
  expect(read("runbook.md")).toBe(`Mine too.\n${text({ "Look at the log.": "Read the log." }, mine)}`);
});

// `true` changes nothing, but it is a recorded command, so the user's rename falls between two
// commands of one turn. With "*" the edit runs over `rota.md` too, which has no such row and so
// must not be listed.
it.each([
  ["before it has edited it", "true", halted],
  ["and before it edits all such files", "true", halted.replace("quay", "*")],
  ["after it has edited it", halted.replace("quay", "runbook"), "true"],
])("leaves a file under the name that the user has given it while a task runs, %s", async (_, one, next) => {
  const rename = async () => {
    sh("mv runbook.md quay.md");
    // What happens within a second of a command may be the command's.
    await pause(1100);
  };
  await turn("t1", one, rename, next);
  expect(listed()).toEqual([["quay.md", "", 1, 1]]);
  await rejectAll();
  // Only the edit goes back. The file keeps the name that the user has chosen.
  expect([read("quay.md"), read("runbook.md")]).toEqual([text(), null]);
});

it("takes a task's new name for its own, also where the user had given the file that one before and taken it back", async () => {
  const rename = async () => {
    // What happens within a second of a command may be the command's.
    await pause(1100);
    sh("mv runbook.md quay.md");
    // There is a pause on both sides of the rename, so that neither the command before it nor the
    // one after it can claim it.
    await pause(1100);
  };
  await turn("t1", "true", rename, "true");
  sh("mv quay.md runbook.md");
  // This time the task does the renaming itself, so the old name appears in the list and the
  // earlier rename by the user must not hide it.
  await turn("t2", `mv runbook.md quay.md; ${halted}`);
  expect(listed()).toEqual([["quay.md", "runbook.md", 1, 1]]);
});

it("gives a file its old name back with what the user has written there while the task went on", async () => {
  // Writes to the task's renamed file and makes a new one, both by the user's hand. Neither may
  // show in the counts, which stay at one and one.
  const write = async () => {
    put("quay.md", `${read("quay.md")}${mine}\n`);
    put("new.md", "Mine.\n");
    await pause(1100);
  };
  await turn("t1", `git mv runbook.md quay.md; ${halted}`, () => pause(1100), write, "true");
  expect(listed()).toEqual([["quay.md", "runbook.md", 1, 1]]);
  await rejectAll();
  // The user's line moves back with the file to its old name, the task's edit is gone, and
  // `new.md` is not touched.
  expect(["quay.md", "runbook.md", "new.md"].map(read)).toEqual([null, text({}, mine), "Mine.\n"]);
});

it("rejects a renamed and edited file whole after a restart, and leaves it where its old name is taken", async () => {
  // Not in git at all, and moved without `mv`: its edited content goes to `tide.md` and the old
  // file is deleted. Only the likeness of the two tells that this is a move.
  put("plan.md", text({}, "A plan."));
  await turn(
    "t1",
    `git mv runbook.md quay.md; ${halted}; sed 's/Look at/Read/' plan.md > tide.md; rm plan.md`,
  );
  expect(listed().sort()).toEqual([
    ["quay.md", "runbook.md", 1, 1],
    ["tide.md", "plan.md", 1, 1],
  ]);
  changes.close();
  start();
  // Takes the old name, so `tide.md` cannot go back without overwriting this. The reject has to
  // answer with an error for it and leave both files as they are.
  put("plan.md", "Another plan.\n");
  const tide = read("tide.md");
  expect(await rejectAll()).toMatchObject({ "quay.md": undefined, "tide.md": expect.any(String) });
  expect(["quay.md", "runbook.md", "tide.md", "plan.md"].map(read)).toEqual([
    ...[null, text(), tide, "Another plan.\n"],
  ]);
});

it.each(["Reject", "Reject all", "Undo these changes"])(
  "finds others' work before it goes, however it was recorded, and leaves the file as it is: %s",
  async (road) => {
    push("echo 'Bob, from Monday on' >> rota.md");
    put("draft.md", "A letter to the harbour office,\nwhich only I have written.\n");
    const files = ["rota.md", "letter.md", "notes.md"];
    // Three ways to take work back: reject with the turn's id, reject without one, and undoing the
    // turn as a whole. They must refuse the same files.
    const undo = (isTrial: boolean) =>
      road === "Undo these changes"
        ? changes.revertTurnChanges("s1", "t1", { ...options, isTrial })
        : changes.rejectChanges("s1", files.map(at), {
            ...{ ...options, isTrial, turnId: road === "Reject" ? "t1" : undefined },
          });
    await turn("t1", "echo begun > notes.md", async () => {
      // What changes while a tool writes counts as its work until the turn's end.
      for (const name of ["rota.md", "letter.md"])
        changes.captureBeforeSnapshot("s1", name, "Write", { filePath: at(name) });
      // Runs between the snapshots and their end, so the colleague's line, the user's letter and
      // the line about Cormac are all recorded as if the tool had written them.
      sh("git pull -q; mv draft.md letter.md; echo 'Cormac, on Sundays' >> rota.md");
      for (const name of ["rota.md", "letter.md"]) changes.emitDiffForTool("s1", name, "t1");
      const before = files.map(read);
      // Asked while the turn is still open, before its end has sorted out whose work is whose. The
      // refusal therefore cannot rely on that sorting.
      const foretold = await undo(true);
      expect(await undo(false)).toEqual(foretold);
      const errors = new Map(foretold.map(({ filePath, error }) => [path.basename(filePath), error]));
      expect(files.map((name) => errors.get(name))).toEqual([
        "HOLDS_OTHERS_WORK",
        "HOLDS_OTHERS_WORK",
        undefined,
      ]);
      // The two refused files keep their content to the letter, and `notes.md`, which the task
      // alone has made, is the only one discarded.
      expect([files.map(read), trashed]).toEqual([[before[0], before[1], null], ["notes.md"]]);
    });
  },
);

it("tells the model at work once what the user has taken back meanwhile", async () => {
  const reject = () => changes.rejectChange("s1", at("rota.md"), options);
  // Five steps but three answers, since only the commands report. The reject comes after the first
  // command, so the second one tells of it and the third no longer does.
  const told = await turn("t1", { file: "rota.md", text: "Ann\nBob\n" }, "true", reject, "true", "true");
  expect(told.map((one) => one.includes("taken changes back") && one.includes('"rota.md"'))).toEqual([
    false,
    true,
    false,
  ]);
});

it.each(["the user", "an earlier task"])(
  "leaves to a colleague what a pull brings into a file that %s has renamed",
  async (who) => {
    push("sed -i 's/Look at/Read/' runbook.md");
    const rename = `git mv runbook.md quay.md; ${halted}`;
    if (who === "the user") sh(rename);
    else await turn("t0", rename);
    // Empty where the user has renamed the file, and one row with the old name where an earlier
    // task has. The later turn may add only its own line to that.
    const before = listed();
    await turn("t1", "git pull -q --rebase --autostash", "echo Lock the door. >> quay.md");
    expect(listed()).toEqual([...before, ["quay.md", "", 1, 0]]);
    await rejectAll();
    const pulled = { "Look at the log.": "Read the log." };
    // After the reject the user's rename and edit stay in `quay.md`. An earlier task's go back to
    // `runbook.md`. The pulled row survives in both cases.
    expect([read("quay.md"), read("runbook.md")]).toEqual(
      who === "the user"
        ? [text({ ...pulled, "Stop the loader.": "Halt the loader." }), null]
        : [null, text(pulled)],
    );
  },
);

it.each([
  [
    "a new file that it then renames",
    "printf 'Barriers\\nThe key is with Ruud.\\n' > barriers.md",
    ["git pull -q --rebase --autostash", "mv barriers.md gates.md"],
    "gates.md",
  ],
  [
    "a line into a file that it has renamed and committed",
    "sed -i 's/Look at/Read/' runbook.md",
    ["git mv runbook.md quay.md; git commit -qm move", "git pull -q --no-edit"],
    "quay.md",
  ],
])("undoes a task without what its pull has brought: %s", async (_, theirs, commands, file) => {
  // The first case brings in a file that the colleague has made and the task merely renames. In
  // the second the task has committed its rename before a pull that merges, and `--no-edit` keeps
  // git from opening an editor.
  push(theirs);
  await turn("t1", ...commands);
  const found = read(file);
  await changes.revertTurnChanges("s1", "t1", options);
  // The content may stand under either name after the undo. In the first case `runbook.md` never
  // held it, so `gates.md` itself must be unchanged.
  expect([read(file), read("runbook.md")]).toContain(found);
  expect(trashed).toEqual([]);
});

/**
 * One step of a turn: a command, a tool's write or a function.
 */
type Work = Parameters<typeof turn>[1];

/** Several turns, each with the version that its end saves. Git and versions tell whole seconds. */
async function turns(all: readonly (readonly Work[])[]) {
  const told: string[] = [];
  for (const work of all) {
    // The pause runs before the first step and after the others, so two steps never share a
    // second. It also keeps the ids apart, as they are made from the clock.
    const [turnId, second] = [`turn ${Date.now()}`, () => pause(1000)];
    told.push(...(await turn(turnId, second, ...work.flatMap((one) => [one, second]))));
    const changed = changes.getDiffsForTurn("s1", turnId).map(({ filePath }) => filePath);
    // Saved only once the turn is over, so that the version holds its finished state and later
    // turns can look things up in it.
    await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "", changed });
  }
  // That a stash holds the rest is no loss.
  return told.map((one) => one.replace(/\[Tovix: a git stash holds .+?\]/, "")).filter(Boolean);
}

/**
 * Both are written from the committed text, without the user's change, which lies in the stash
 * then. This one touches another row than the user's, and `trial` the same one.
 */
const halting = { file: "runbook.md", text: text({ "Stop the loader.": "Halt the loader." }) };
const trial = { file: "runbook.md", text: text({ "Look at the log.": "Look at no log." }) };

it.each<[string, Work[][]]>([
  [
    "of another line, thrown away in the same task",
    [
      [
        "git stash -q; git switch -qc try",
        halting,
        "git checkout -q .; git switch -q main; git stash pop -q",
      ],
    ],
  ],
  [
    "of the same line, committed on a branch",
    [
      ["git stash -q; git switch -qc try"],
      [trial, "git commit -qam try"],
      ["git switch -q main; git stash pop -q"],
    ],
  ],
  [
    "of the same line, thrown away in a later task",
    [["git stash -q"], [trial], ["git checkout -q .; git stash pop -q"]],
  ],
])("lists no line of the user's that a stash brings back after a trial %s", async (_, work) => {
  const found = text({ "Look at the log.": "Look at the new log." });
  put("runbook.md", found);
  // No message about a loss may come either: the trial is thrown away on purpose, and the user's
  // text is back from the stash.
  expect(await turns(work)).toEqual([]);
  expect([listed(), read("runbook.md")]).toEqual([[], found]);
});

it.each<[string, string[]]>([
  [
    "a branch",
    ["git switch -qc notes; git add .; git commit -qm notes; git switch -q main", "git switch -q notes"],
  ],
  ["a stash", ["git stash -qu", "git stash pop -q"]],
])(
  "tells of no loss where %s takes away what a task has just corrected",
  async (_, [away = "", back = ""]) => {
    const draft = (words: string) => ({ file: "notes.md", text: `The new release ${words}.\n` });
    const corrected = draft("needs half the memory, and asks before it deletes");
    // The correction replaces a draft saved by the turn before and is then carried off at once. A
    // branch or a stash still has it, so nothing is lost and nothing is told.
    expect(await turns([[draft("brings a faster loader")], [corrected, away], [back]])).toEqual([]);
    expect(read("notes.md")).toBe(corrected.text);
    // No commit has this one, neither as it was nor as it was corrected.
    put("letter.md", "Dear Niamh,\nthe loader has to rest on Sundays.\n");
    // The counterpart: the user's letter is overwritten and then deleted, with no copy in git, so
    // exactly one message has to name it.
    const told = await turns([
      [{ file: "letter.md", text: "Dear Ruud,\nit rests on Mondays.\n" }, "rm letter.md"],
    ]);
    expect(told).toEqual([expect.stringContaining('"letter.md"')]);
  },
);

/**
 * The conflict as settled: the second row joins the colleague's "Halt" with the task's "Empty",
 * the fourth is the colleague's, and the last line is the user's.
 */
const settled = text(
  { "Stop the loader.": "Halt and empty the loader.", "Look at the log.": "Read the log." },
  mine,
);

it.each<[string, boolean, (pull: string, settle: string) => Work[][]]>([
  ["in the next task", false, (pull, settle) => [[pull, { file: "runbook.md", text: settled }, settle]]],
  ["by a command", false, (pull, settle) => [[`${pull}; cp ../settled runbook.md; ${settle}`]]],
  [
    "in the task after that",
    false,
    (pull, settle) => [[pull], [{ file: "runbook.md", text: settled }, settle]],
  ],
  [
    "but not where the user has gone on in between",
    true,
    (pull, settle) => [[`${pull}; cp ../settled runbook.md; ${settle}`]],
  ],
])(
  "takes its own lines out of a file whose conflict the assistant has settled: %s",
  async (_, isEdited, later) => {
    push("sed -i 's/Stop the/Halt the/; s/Look at/Read/' runbook.md");
    put("runbook.md", text({}, mine));
    // Lies beside the clone, where git does not see it, and a command can still copy it in.
    put("../settled", settled);
    // Changes the same row as the colleague's commit, so the stashed work cannot be applied
    // cleanly after the pull. Git then keeps the stash, which the settling step drops after it has
    // reset the index.
    await turns([["sed -i 's/Stop the/Empty the/' runbook.md"]]);
    if (isEdited) put("runbook.md", `${read("runbook.md")}Ask Ruud.\n`);
    await turns(later("git pull -q --rebase --autostash || true", "git reset -q; git stash drop -q"));
    expect(read("runbook.md")).toBe(settled);
    // What a reject must leave: the colleague's "Halt the loader." and not the row as it stood
    // before the pull, since only the words "and empty" are the task's.
    const pulled = text(
      { "Stop the loader.": "Halt the loader.", "Look at the log.": "Read the log." },
      mine,
    );
    if (!isEdited) expect(listed()).toEqual([["runbook.md", "", 1, 1]]);
    await rejectAll();
    // Where the user has written in between, the reject leaves the settled text whole.
    expect(read("runbook.md")).toBe(isEdited ? settled : pulled);
  },
);

// Null before means that there is no file yet, and null after that the task deletes it. The cases
// are those that a count of changed lines easily misses: empty files, line ends, order and
// indents.
it.each<[string, string | null, string, string | null]>([
  ["deletes an empty file", "", "git rm -q", null],
  ["makes an empty file", null, ":", ""],
  ["fills an empty file", "", "echo Ann", "Ann\n"],
  ["empties a file", "Ann\n", ":", ""],
  ["changes only line ends", "Ann\nBen\n", "printf 'Ann\\r\\nBen\\r\\n'", "Ann\r\nBen\r\n"],
  [
    "changes only the order",
    "Conor Daly\nAnn Byrne\n",
    "printf 'Ann Byrne\\nConor Daly\\n'",
    "Ann Byrne\nConor Daly\n",
  ],
  ["only indents", "Ann Byrne\n", "echo '  Ann Byrne'", "  Ann Byrne\n"],
])("lists and rejects a task that %s", async (_, before, command, after) => {
  // Spaces and characters outside ASCII, which git quotes in its output by default, so the name
  // must survive being read back from there.
  const name = "crew list 名单";
  if (before !== null) put(name, before);
  // Where the file does not exist yet there is nothing to commit, and git would fail without
  // `--allow-empty`.
  earlier("git add .; git commit -qm crew --allow-empty");
  await turn("t1", after === null ? `${command} '${name}'` : `${command} > '${name}'`);
  expect([listed().map(([file]) => file), read(name)]).toEqual([[name], after]);
  expect(await rejectAll()).toEqual({ [name]: undefined });
  // An empty status shows that the index is back too, which matters after `git rm`, as that stages
  // the deletion.
  expect([read(name), sh("git status --short")]).toEqual([before, ""]);
});

it("does not list committed work again when a later task goes on with its lines, and that is rejected", async () => {
  await turn("t1", "sed -i 's/Stop the/Halt the/' runbook.md");
  earlier("git commit -qam 1");
  await turn("t2", "sed -i 's/Halt the/Empty the/' runbook.md");
  earlier("git commit -qam 2");
  await changes.endCommitted("s1");
  await turn("t3", "sed -i 's/the/THE/' runbook.md");
  // `sed` without `g` changes the first "the" of a row, and three of the five rows have one. The
  // two committed turns add nothing to these counts.
  expect(listed()).toEqual([["runbook.md", "", 3, 3]]);
  await rejectAll();
  // A clean status means that the file is back at the second commit, with "Empty the loader.", and
  // not at the text before the first turn.
  expect([listed(), sh("git status --short")]).toEqual([[], ""]);
});

it.each([
  ["moved", `git mv runbook.md quay.md; ${halted}`, "cp ../settled quay.md"],
  [
    "written anew under another name",
    "git rm -q runbook.md; printf 'Halt the loader.\\nAsk Ruud.\\n' > quay.md",
    "echo 'Read the log.' >> quay.md",
  ],
])(
  "rejects a file that a task has %s with those that name it, after it has settled the conflict with a colleague's commit",
  async (_, move, settle) => {
    push("sed -i 's/Stop the/Empty the/; s/Look at/Read/' runbook.md; echo Bob >> rota.md");
    put("../settled", settled);
    // Points to the new file by name and also collides with the colleague's line in `rota.md`, so
    // the two files have to go back together through a conflict.
    const rota = { file: "rota.md", text: "See quay.md\n" };
    await turns([
      [move, rota],
      [
        "git stash -qu; git pull -q; git stash pop -q || true",
        rota,
        `${settle}; rm -f runbook.md; git reset -q; git stash drop -q || true`,
      ],
    ]);
    // Both ways of settling leave this row in `quay.md`, so the turns have really ended with the
    // conflict settled before anything is rejected.
    expect([read("quay.md")?.includes("Read the log."), read("runbook.md")]).toEqual([true, null]);
    // One task after the other.
    for (let tasks = 2; tasks > 0; tasks -= 1) await rejectAll();
    expect([read("quay.md"), sh("git status --short")]).toEqual([null, ""]);
  },
);

it("rejects a file that a task has made in the place of a folder", async () => {
  earlier("mkdir crew; echo Ann > crew/day.md; git add .; git commit -qm crew");
  await turn("t1", "rm -r crew; echo Ben > crew");
  // The file `crew` has to be gone before the folder of that name, and `day.md` in it, can be made
  // again. Both results are undefined, so neither was refused.
  expect(await rejectAll()).toEqual({ crew: undefined, "day.md": undefined });
  expect(sh("git status --short")).toBe("");
});

it("takes a file for renamed however much was written to it while a later command ran", async () => {
  await turn("t1", "mkdir wiki; mv runbook.md wiki/quay.md", "seq 100 >> wiki/quay.md");
  // A hundred of the 105 lines are new by the end, so likeness measured then would not find the
  // move. It has to be judged by how the file stood after the first command.
  expect(listed()).toEqual([["quay.md", "runbook.md", 100, 0]]);
  await rejectAll();
  expect([read("wiki/quay.md"), read("runbook.md")]).toEqual([null, text()]);
});
