/*
 * Tests what happens to whole folders when a task's turn is rejected or reverted. Each test plays
 * turns by running real shell commands in a fresh workspace, rejects them, and compares a snapshot
 * of the workspace with one taken earlier. A turn has to be finished before it can be rejected,
 * since the reject asks for the files that are open for review then. Each reject is also tried out
 * first, and has to do just what the trial has foretold. The workspace, the version service and
 * the recorded changes are shared variables, renewed before each test.
 */
import { execFileSync } from "node:child_process";
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { beforeEach, expect, it } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { findFilesInUse } from "../base/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { recordChanges } from "./folder-fixture.ts";
import { type TurnFileChanges, WorkspaceVersionService } from "./index.ts";

/**
 * Filled only when a test begins: the tables of cases are built earlier, so they may use these
 * only inside callbacks.
 */
let folder = "";
let elsewhere = "";
let versions: WorkspaceVersionService;
let changes: TurnFileChanges;

const at = (name: string) => path.join(folder, name);
/**
 * Null tells a missing file from an empty one.
 */
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), "utf8") : null);
const put = (name: string, text: string) => {
  mkdirSync(path.dirname(at(name)), { recursive: true });
  writeFileSync(at(name), text);
};
/**
 * With -e the first failing step throws, so no test goes on with a half-made folder. Commands
 * reach the second folder as "$elsewhere". The answer is what the command has printed, as a
 * buffer.
 */
const sh = (line: string) =>
  execFileSync("/bin/sh", ["-ec", line], { cwd: folder, env: { ...process.env, elsewhere }, stdio: "pipe" });

/** All that stands there, also what git ignores, and the commits. */
const standing = () =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((one) => !/\/(?:\.tovix-work|\.git\/(?!HEAD))/.test(`${path.join(one.parentPath, one.name)}/`))
      .map((one) => path.relative(folder, path.join(one.parentPath, one.name)))
      .sort()
      .map((name) => [name, statSync(at(name)).isDirectory() ? "" : read(name)]),
  );

beforeEach(() => {
  dataFolderForTest();
  folder = folderForTest();
  elsewhere = folderForTest();
  put("README.md", "My projects\n");
  put("atlas/index.txt", "atlas\n");
  put("shelfmap/map.txt", "shelves\n");
  put("shelfmap/notes.txt", "one\ntwo\nthree\nfour\nfive\n");
  put("shelfmap/src/draw.js", "draw('shelfmap')\n");
  // Git's commit thus lacks data, node_modules and .env: they can come back only if the folder
  // itself is moved or they are kept in some other way.
  put("shelfmap/.gitignore", "data/\nnode_modules/\n.env\n");
  put("shelfmap/.env", "TOKEN=1234");
  put("shelfmap/data/visitors.csv", "Ann\n");
  put("shelfmap/node_modules/qr/index.js", "qr");
  // The project is a repository of its own inside a workspace that is none. Name and address are
  // given inline, so the commit needs no Git settings on the computer.
  sh("cd shelfmap; git init -q; git add .; git -c user.name=A -c user.email=a@b.test commit -qm 1");
  versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  changes = recordChanges(folder, versions);
});

/**
 * Plays one turn of the conversation "s", with one tool call for each command. The baseline has to
 * be taken before the first command, and the folder's changes are gathered after the last one.
 */
async function turn(turnId: string, ...commands: string[]) {
  const baseline = await versions.captureBaseline(folder);
  const turnStartedAt = Date.now();
  const calls = [];
  for (const [index, command] of commands.entries()) {
    const [id, input, startedAt] = [`${turnId}-${index}`, { command }, Date.now()];
    const call = { sessionId: "s", turnId, turnStartedAt, id, input };
    // Has to come before the command, and its answer is called after it: together they enclose
    // what the command does.
    const end = await changes.holdUnkept(folder, [elsewhere], call);
    // The command writes some 20 ms after the call's start, so its file times fall clearly after
    // startedAt.
    await pause(20);
    sh(command);
    await end();
    calls.push({ id, startedAt, endedAt: Date.now(), input });
  }
  // Looks for a part of the text, not for a whole word: "map" is also found in "mv shelfmap plan".
  const names = (name: string) => commands.some((one) => one.includes(name));
  await changes.takeFolderChanges("s", { turnId, calls, baseline: () => baseline, names });
  await changes.endCommitted("s");
}

const namesOf = (files: readonly string[] = []) => files.map((file) => path.relative(folder, file));

/**
 * Which files are in use is looked up once, when this is called. A test that opens a file has to
 * do so before, and each reject asks anew.
 */
async function options() {
  const isInUse = await findFilesInUse(folder);
  return {
    resolvePath(file: string) {
      if (isInUse(file)) throw new Error("FILE_IN_USE");
      return file;
    },
    // Deletes for good, and only files: rmSync without the recursive option throws on a folder.
    discard: async (files: readonly string[]) => {
      for (const file of files) rmSync(file);
    },
  };
}

/** As the question has foretold it. By the present names, as the page asks for it. */
async function reject(turnId?: string) {
  const open = changes.openChanges("s").filter((change) => !turnId || change.turnId === turnId);
  const places = new Set(open.map(({ filePath }) => filePath));
  // A moved file can be open at both places. The entry at the old one is left out if its new place
  // is open too: of shelfmap/map.txt and floor-map/map.txt only the latter is asked for.
  const files = open.flatMap(({ filePath, movedTo = "" }) => (places.has(movedTo) ? [] : filePath));
  // Kept before anything is taken back: undo restores from this revision.
  const { revision } = await versions.keepBeforeReject(folder, files);
  // Same files and same turn as in the real call below. Had the trial changed anything on disk,
  // the two results could differ.
  const foretold = await changes.rejectChanges("s", files, { ...(await options()), turnId, isTrial: true });
  const results = await changes.rejectChanges("s", files, { ...(await options()), turnId });
  expect(results).toEqual(foretold);
  async function undo() {
    const begun = Date.now();
    // The list from before the reject, which still knows where each file had come from.
    const former = open.flatMap(({ movedFrom }) => movedFrom ?? []);
    const asked = [...files, ...former];
    // Folders go first, files after them: only then does placeOf tell where each file asked for
    // belongs.
    const again = await changes.bringFoldersAgain(folder, asked);
    const names = namesOf([...asked, ...asked.map(again.placeOf)]);
    // A file that is no longer as the reject has left it counts as somebody else's.
    const isOthers = (file: string) => !changes.isAsTakenBack(file);
    expect(await versions.restore(folder, revision, names, isOthers)).toMatchObject({
      ok: true,
    });
    changes.endRestored(folder, begun, again.folders);
  }
  // Pairs of name and error. Files that went back add nothing, so an empty list means that all
  // did.
  const failed = results.flatMap(({ filePath, error }) => (error ? [[...namesOf([filePath]), error]] : []));
  return { failed, undo };
}

// Each string is a tool call of its own, and steps joined by a semicolon share one. The cases with
// two strings thus spread a move and later edits over two calls of the same turn.
it.each([
  ["renamed", ["mv -n shelfmap floor-map"]],
  ["put into a new folder", ["mkdir projects; mv shelfmap projects/"]],
  ["copied under a new name and deleted", ["cp -r shelfmap floor-map; rm -r shelfmap"]],
  ["moved out of the workspace", ['mv shelfmap "$elsewhere"/; echo gone >> README.md']],
  ["exchanged with another one", ["mv shelfmap t; mv atlas shelfmap; mv t atlas"]],
  ["put into a folder of its own name", ["mv shelfmap t; mkdir shelfmap; mv t shelfmap/app"]],
  ["moved piece by piece", ["mkdir floor-map; mv shelfmap/* floor-map/"]],
  [
    "renamed, with a note in its place",
    ["mv shelfmap floor-map; mkdir shelfmap; echo moved > shelfmap/note.txt"],
  ],
  [
    "renamed twice, and written to",
    ["mv shelfmap map; echo more >> map/map.txt", "mv map floor-map; rm floor-map/src/draw.js"],
  ],
  [
    "renamed with a folder in it",
    ["mv shelfmap floor-map; mv floor-map/data floor-map/storage; echo new > floor-map/new.txt"],
  ],
  [
    "given another name for a folder that git ignores",
    ["cd shelfmap; mv data storage; sed -i s/data/storage/ .gitignore"],
  ],
  [
    "renamed with its name in the files",
    ["mv shelfmap floor-map; sed -i s/shelfmap/floor-map/ floor-map/src/draw.js README.md"],
  ],
])(
  "takes a project back whole that was %s, and has it so again when the user regrets that",
  async (_, commands) => {
    const before = standing();
    await turn("t1", ...commands);
    const after = standing();
    const { failed, undo } = await reject();
    // Three things at once: no file failed, the workspace is as before the turn, and nothing waits
    // for review any more.
    expect([failed, standing(), changes.openChanges("s")]).toEqual([[], before, []]);
    await undo();
    expect(standing()).toEqual(after);
    expect(changes.openChanges("s")).not.toEqual([]);

    // From here on as after a restart: the new object starts without the old one's memory, so the
    // turn has to be reverted, and brought again, from what was stored.
    changes.close();
    changes = recordChanges(folder, versions);
    await changes.revertTurnChanges("s", "t1", await options());
    expect(standing()).toEqual(before);
    expect(await changes.undoRevertTurn("s", "t1", await options())).toMatchObject({ ok: true });
    expect(standing()).toEqual(after);
  },
);

it("takes along what somebody has added or changed there since, and what a later task has done", async () => {
  await turn("t1", "mv shelfmap floor-map; sed -i s/two/2/ floor-map/notes.txt");
  await turn("t2", "sed -i s/shelves/walls/ floor-map/map.txt");
  put("floor-map/own.txt", "mine");
  put("floor-map/data/visitors.csv", "Ann\nBea\n");
  // The user writes into the very line that the turn has changed, from "2" to "2, or 3". Taking
  // the turn's edit back would lose that, so this file alone keeps its text.
  put("floor-map/notes.txt", "one\n2, or 3\nthree\nfour\nfive\n");
  const after = standing();
  const { failed } = await reject("t1");
  // The same files with the same texts, only under the former name: own.txt, Bea and the later
  // task's "walls" have all come along.
  const inFormer = Object.entries(after).map(([name, text]) => [name.replace("floor-map", "shelfmap"), text]);
  expect(standing()).toEqual(Object.fromEntries(inFormer));
  // The error carries the name that was asked for, though the file itself now stands in shelfmap,
  // as the open changes below show.
  expect(failed).toEqual([["floor-map/notes.txt", "FILE_CHANGED_SINCE"]]);
  const open = changes.openChanges("s").map(({ filePath, turnId }) => [turnId, ...namesOf([filePath])]);
  expect(open).toEqual([
    ["t1", "shelfmap/notes.txt"],
    ["t2", "shelfmap/map.txt"],
  ]);
  // The later task's change has followed the folder, so it can still be rejected at its new place.
  await reject("t2");
  expect(read("shelfmap/map.txt")).toBe("shelves\n");
});

// The callback runs between the turn and the reject. The third value is the command that moves the
// project, a plain mv if none is given.
it.each<[string, () => void, string?]>([
  ["something stands at its old place", () => put("shelfmap/other.txt", "another project")],
  [
    "it was copied there, and something stands at its old place",
    () => put("shelfmap/other.txt", "another project"),
    "cp -r shelfmap floor-map; rm -r shelfmap",
  ],
  [
    "the user keeps a file of it",
    () => {
      // Accepted under both its names, the old place and the new one.
      for (const place of ["shelfmap", "floor-map"]) changes.removeAcceptedDiff("s", at(`${place}/map.txt`));
    },
  ],
])(
  "keeps a project together, and says so beforehand, when %s",
  async (_, happen, move = "mv shelfmap floor-map") => {
    await turn("t1", `${move}; sed -i s/two/2/ floor-map/notes.txt; echo more >> README.md`);
    happen();
    const after = standing();
    const { failed } = await reject();
    expect(failed).toContainEqual(["floor-map/notes.txt", "FOLDER_STAYS"]);
    // The project stays as a whole, with the edit "2" in its notes. README.md lies outside it and
    // goes back on its own.
    expect(standing()).toEqual({ ...after, "README.md": "My projects\n" });
  },
);

it("brings no file a second time when a later task or the user has moved the project on", async () => {
  await turn("t1", "mv shelfmap floor-map; echo more >> README.md");
  await turn("t2", "mv floor-map plan");
  const after = standing();
  const results = await changes.revertTurnChanges("s", "t1", await options());
  // The project stands in plan by now. Bringing map.txt back to shelfmap would leave two of it, so
  // the first turn may only undo its line in README.md.
  expect(results.find(({ filePath }) => filePath === at("floor-map/map.txt"))?.error).toBe("FOLDER_STAYS");
  expect(standing()).toEqual({ ...after, "README.md": "My projects\n" });
});

it("says beforehand what a single file leaves behind that goes back without its project", async () => {
  await turn("t1", "mv shelfmap floor-map");
  const [file, trial] = [at("floor-map/map.txt"), { ...(await options()), isTrial: true }];
  // Only a trial, for one file of the project. It may go back alone, but the result names what
  // would then remain in floor-map.
  const [result] = await changes.rejectChanges("s", [file], trial);
  expect([result?.ok, namesOf(result?.leftBehind)]).toEqual([
    true,
    ["floor-map/.env", "floor-map/.git", "floor-map/node_modules"],
  ]);
});

it("leaves a project where it is while a program writes there", async () => {
  await turn("t1", "mv shelfmap floor-map");
  const after = standing();
  // An open handle is enough, nothing has to be written. It is closed before the checks, so a
  // failing one leaves no file open.
  const log = openSync(at("floor-map/data/visitors.csv"), "a");
  const { failed } = await reject();
  closeSync(log);
  // One file in use holds back the whole project: each of its files reports the same error.
  expect(new Set(failed.map(([, error]) => error))).toEqual(new Set(["FILE_IN_USE"]));
  expect(standing()).toEqual(after);
});

it("leaves nothing staged in the Git of a project that has gone back", async () => {
  // The index lies in the project's .git and travels with it. If it still held the "2" while the
  // file says "two" again, git status would list notes.txt.
  await turn("t1", "mv shelfmap floor-map; cd floor-map; sed -i s/two/2/ notes.txt; git add notes.txt");
  await reject();
  expect(String(sh("cd shelfmap; git status --short"))).toBe("");
});

it("knows a project again among more folders than a command waits for", async () => {
  for (let number = 0; number < 500; number += 1) mkdirSync(at(`album/${number}`), { recursive: true });
  mkdirSync(at("album/7/paper"));
  // Done outside a turn, so this place is part of the state to return to. The turn itself only
  // renames the project deep inside the album.
  sh("mv shelfmap album/7/paper/");
  const before = standing();
  await turn("t1", "mv album/7/paper/shelfmap album/7/paper/floor-map");
  await reject();
  expect(standing()).toEqual(before);
});

it.each([
  ["a project in the workspace", ""],
  ["the workspace itself", "rm -r shelfmap/.git; mv shelfmap/.gitignore .; git init -q; git add ."],
])("takes back what a task has changed in a moved folder that git ignores, in %s", async (_, prepare) => {
  // In the second case the workspace becomes the repository, with files staged but no commit yet.
  sh(prepare);
  const before = standing();
  // The pattern data/ matches at any depth, so Git ignores old/data just as it did data. The edit
  // to Ann's line has to be found without its help.
  await turn("t1", "cd shelfmap; mkdir old; mv data old/data; sed -i s/Ann/Beate/ old/data/visitors.csv");
  const { failed } = await reject();
  expect([failed, standing(), changes.openChanges("s")]).toEqual([[], before, []]);
});

it.each([
  ["an empty file in a renamed folder", ["git mv atlas maps; sed -i s/atlas/maps/ maps/index.txt"]],
  ["a new empty file", ["mkdir maps; touch maps/__init__.py"]],
  [
    "a renamed file with the same lines, changed and changed back",
    ["git mv atlas maps; sed -i s/print/log/ maps/tag.py", "sed -i s/log/print/ maps/tag.py"],
  ],
])("puts nothing from a colleague's branch into %s", async (_, commands) => {
  // These two lines are all of labels.py and also the start of atlas/tag.py, so by content the one
  // could be taken for the source of the other.
  const label = "def label(item):\n    return item.upper()\n";
  put("atlas/__init__.py", "");
  put("atlas/tag.py", `${label}print(1)\n`);
  const commit = "git add .; git -c user.name=A -c user.email=a@b.test commit -qm 1";
  sh(`rm -r shelfmap; git init -q -b main; ${commit}; git checkout -q -b labels`);
  put("labels.py", label);
  // The branch is left only as a remote one: labels.py is in the repository's history but not in
  // the workspace, and has to stay out of it.
  sh(
    `${commit}; git update-ref refs/remotes/origin/labels labels; git checkout -q main; git branch -qD labels`,
  );
  const before = standing();
  await turn("t1", ...commands);
  await reject();
  expect(standing()).toEqual(before);
});
