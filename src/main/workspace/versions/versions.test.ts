/*
 * Runs the version service of a workspace against real folders, a real shell and, where versions
 * are kept by git, a real git. A test builds a folder with `setUp`, lets the service save it,
 * changes files as a user, a task or a command would, and then either restores a version or asks
 * what was lost. Questions about a loss depend on order: the baseline is captured, the turn is
 * held, the time is taken, the command runs, and `describeLossSince` answers with a note. The
 * tests read file names and a copying command out of that note by regular expressions, so its
 * wording is part of what they check. Modules mocked below stay real until a test replaces a call.
 */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import {
  chmodSync,
  chownSync,
  copyFileSync,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import Database from "better-sqlite3";
import JSZip from "jszip";
import { describe, expect, test, vi } from "vitest";
import type { IpcResult } from "../../../shared/channels/index.ts";
import { openInOtherProgram } from "../../../shared/testing/open-file.ts";
import { writeFileAtomic } from "../../base/files.ts";
import { renameWithRetry } from "../../base/fs-retry.ts";
import { realPathOf } from "../../base/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { AGENT_GUIDE_I18N } from "../../skills/personas/index.ts";
import { aWorkspace } from "../folder-fixture.ts";
import { GitFinder } from "./find-git.ts";
import { WorkspaceGit } from "./git-store.ts";
import { isSafeRelativePath } from "./policy.ts";
import { RepositoryCopies } from "./repository.ts";
import { runByShell } from "./run-by-shell.ts";
import { runProgram } from "./run-program.ts";
import { SavedMeanwhile } from "./saved-meanwhile.ts";
import { WorkspaceSnapshotStore } from "./snapshot-store.ts";
import { Vault } from "./vault.ts";
import { WorkspaceVersionService } from "./version-service.ts";
import { examineFiles } from "./walk.ts";

// With `spy: true` the exports keep their real code and can still be counted or replaced for one
// call. Tests rely on both: they count what `examineFiles` was asked, and let a single rename or
// write fail in the middle of otherwise real work.
vi.mock("../../base/fs-retry.ts", { spy: true });
vi.mock("../../base/files.ts", { spy: true });
vi.mock("./run-by-shell.ts", { spy: true });
vi.mock("./walk.ts", { spy: true });

/**
 * Relative to the workspace, and laid out as a git directory. Tests reach past the service to
 * damage HEAD, config, refs and objects below it, or hand it to git with `--git-dir`.
 */
const VAULT = ".tovix-work/version-vault.git";
/**
 * Holds copies of files that versions leave out, in folders of their own, next to an `index.json`
 * that lists them.
 */
const IGNORED = ".tovix-work/version-ignored";
/**
 * Read while the module loads, before a "local" test empties PATH. Shells started by such a test
 * get this value, so that `cp`, `tar` or `sed` are still found although the service finds no git.
 */
const SEARCH_PATH = process.env.PATH;
/**
 * Serves both as the effective user of the process and as the owner of files. Switching to it
 * needs root, which is why the tests that do so are skipped for other users.
 */
const ANOTHER_USER = 65_534;

/** The shells that start git belong to the user who this process was before. */
async function asAnotherUser(work: () => Promise<void>): Promise<void> {
  // `seteuid` changes the effective user and leaves the real one as it was. Programs are therefore
  // started directly through `runProgram` while the work lasts, and the replacement stands before
  // the switch so that no call falls in between.
  vi.mocked(runByShell).mockImplementation(runProgram);
  process.seteuid?.(ANOTHER_USER);
  try {
    await work();
  } finally {
    // In `finally`, so that a failed expectation inside the work cannot leave the following tests
    // running as the other user.
    process.seteuid?.(0);
    vi.mocked(runByShell).mockReset();
  }
}

/**
 * Turns an answer that says it failed into a thrown error with its code. A test then ends at the
 * call that went wrong, not at a later read of a field that is missing.
 */
function fields<Fields extends object>(answer: IpcResult<Fields>): Fields {
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

/**
 * Gives a test its folder, a service and short helpers bound to both. The mode is not passed to
 * the service: "local" empties PATH before the service is made, so that it finds no git and falls
 * back to snapshots.
 */
function setUp(mode: "git" | "local", files: Parameters<typeof aWorkspace>[0] = {}) {
  const folder = aWorkspace(files);
  const { root, at } = folder;
  if (mode === "local") vi.stubEnv("PATH", "");
  // Resolves without having installed anything, so a service in "local" mode stays without git
  // after its first save. The test of the installation puts another implementation in its place.
  const installPack = vi.fn(async () => undefined);
  // A new service over the same folder knows nothing that the first one held in memory. What it
  // still reports must have come from disk, which is how tests stand in for a restart of the
  // application.
  const restart = () => new WorkspaceVersionService({ packFolder: () => "", installPack });
  const service = restart();
  /** A turn that is about to run a command. */
  const begin = async (working = service) => {
    // The baseline comes first because its time names the turn: `capturedAt` as text is the
    // `turnId` that tests later pass to `describeLossSince`. The function that `holdUnkept`
    // returns to end the hold is dropped here; tests that need its answer or its timing call
    // `holdUnkept` themselves.
    const { revisionId, capturedAt } = await working.captureBaseline(root);
    await working.holdUnkept(root, [], { turnId: `${capturedAt}`, turnStartedAt: capturedAt });
    return { revisionId: revisionId ?? "", capturedAt };
  };
  const save = async () => fields(await service.save(root)).version.id;
  const unsaved = async () => fields(await service.status(root)).unprotectedFiles.map((file) => file.path);
  /** Every file with its mode and bytes. */
  const contents = () =>
    Object.fromEntries(
      readdirSync(root, { recursive: true, encoding: "utf8" })
        .filter((name) => !name.startsWith(".tovix-work") && lstatSync(at(name)).isFile())
        .map((name) => [name, `${lstatSync(at(name)).mode.toString(8)} ${readFileSync(at(name), "latin1")}`]),
    );
  return { ...folder, service, begin, restart, installPack, save, unsaved, contents };
}

test("secrets, build output and paths that leave are never part of a version", () => {
  // Near misses of what is refused. `Build` with a capital is no build folder, `id_rsa_old` and
  // `credentials-dev.json` merely resemble key files, and `-n` and `:x` are plain names that git
  // could take for an option or a path pattern.
  const kept = ["Build/report.txt", ".envrc", "id_rsa_old", "credentials-dev.json", "a.keys", "-n", ":x"];
  // File names are refused whatever their case, as `CONFIG.JSON` and `Server.PEM` show, and a
  // folder such as `build` counts at any depth.
  const never = ["src/build/a", "out", "CONFIG.JSON", "a/Server.PEM", ".env.local", "id_ed25519.pub"];
  // Paths that are absolute, climb with `..`, have an empty part or end in a slash, and one in the
  // application's own folder. The filter keeps order, so comparing its result with `kept` checks
  // at once that no good name is missing and that no other has come through.
  const odd = ["credentials.dev.json", "a/../b", "/etc/x", "a//b", "a/", "", ".tovix-work/version-index"];
  expect([...kept, ...never, ...odd].filter(isSafeRelativePath)).toEqual(kept);
});

test("a restore removes no file that was only renamed, where the disk ignores case", async () => {
  const { root, at, write, service, save } = setUp("git", { "IMG.JPG": "photo", "notes.txt": "one" });
  const first = await save();
  // Such a disk has the file by both names.
  linkSync(at("IMG.JPG"), at("img.jpg"));
  // Gives the restore something to do. The version knows `IMG.JPG` and lacks `img.jpg`, so a plain
  // comparison of names would delete the second as a new file, and on a disk that ignores case the
  // photo would go with it.
  write("notes.txt", "two");
  expect(await service.restore(root, first)).toMatchObject({ ok: true });
  expect([at("img.jpg"), at("notes.txt")].map((file) => readFileSync(file, "utf8"))).toEqual([
    "photo",
    "one",
  ]);
});

test("the assistant finds the name of a deleted file by the command in its guide", async () => {
  const { root, at, save } = setUp("git", { "price list.txt": "one", notes: "1" });
  await save();
  rmSync(at("price list.txt"));
  await save();
  const guide = AGENT_GUIDE_I18N.en.platformFacts.join("\n");
  // Takes the text between the backticks out of the guide itself, so the test runs word for word
  // what the model is told to type. A change to the guide that breaks the command fails here.
  const [command = ""] = guide.match(/(?<=`)git --git-dir[^`]+/) ?? [];
  const { stdout, stderr } = spawnSync("/bin/sh", ["-c", command], { cwd: root, encoding: "utf8" });
  // The pattern wants a relative date, an empty line and then the bare name with its space. The
  // exact end also shows that the kept file `notes` is not listed, and stderr has to stay empty.
  expect([stdout, stderr]).toEqual([expect.stringMatching(/ago\n\nprice list.txt\n$/), ""]);
});

describe.each(["git", "local"] as const)("versions kept by %s", (mode) => {
  test("are looked for once by the turns that start or end together, with all that changed until then", async () => {
    const { root, write, service, unsaved } = setUp(mode, { "notes.txt": "one" });
    const running = service.captureBaseline(root);
    // The folder appears once the first run is at work. The two calls that follow come too late to
    // join it and have to wait for a run of their own.
    await expect.poll(() => existsSync(path.join(root, ".tovix-work"))).toBe(true);
    const waiting = service.captureBaseline(root);
    write("notes.txt", "two");
    const late = service.captureBaseline(root);
    const [first, second, third] = await Promise.all([running, waiting, late]);
    // The second and third call share one run, which starts after the first has ended. It
    // therefore sees "two", written after the second call was made, and nothing is left unsaved.
    expect(third).toEqual(second);
    expect(second.capturedAt).toBeGreaterThanOrEqual(first.capturedAt);
    expect(await unsaved()).toEqual([]);

    write("notes.txt", "three");
    const end = (request: string) =>
      service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request });
    const ends = await Promise.all([end("count"), end("add"), end("sum")]);
    // The first of the three ends saves "three" for them all, and the others find nothing left to
    // save. The later "four" shows that sharing a run does not swallow the next change.
    expect(ends.map(({ saved }) => saved)).toEqual([true, false, false]);
    expect(await unsaved()).toEqual([]);
    write("notes.txt", "four");
    expect(await end("again")).toMatchObject({ saved: true });
  });

  test("bring files back with the date of their content", async () => {
    const { root, at, write, service, save } = setUp(mode, { "notes.txt": "one" });
    const writtenAt = new Date("2026-09-15T16:30:00Z");
    utimesSync(at("notes.txt"), writtenAt, writtenAt);
    const first = await save();
    write("notes.txt", "two");
    await save();
    // Both the write above and a plain rewrite by the restore would leave the present time on the
    // file. The date has to have been kept with the version to come back.
    await service.restore(root, first);
    expect(lstatSync(at("notes.txt")).mtime).toEqual(writtenAt);
  });

  test("leave the application's own data alone, also those of a time when they held it", async () => {
    const { root, at, write, service, begin, save, unsaved } = setUp(mode, {
      "notes.txt": "one",
      "app [data]/messages.db": "old talk",
    });
    // Saved before the environment variable names the application's folder, so this version does
    // hold `messages.db`. It is the case in which an old version could overwrite live data.
    const withData = await save();
    // From here on the folder counts as the application's own. The square brackets in its name
    // would be a pattern to git, so the name has to be taken literally when it is left out.
    vi.stubEnv("TOVIX_USER_DATA_DIR", at("app [data]"));
    write("app [data]/messages.db", "new talk");
    write("app [data]/settings.txt", "key");
    expect(await unsaved()).toEqual([]);
    write("notes.txt", "two");
    const without = await save();
    write("app [data]/messages.db", "newest talk");
    await begin();
    // Starting a turn copies what versions leave out. The empty folder shows that the
    // application's data is not copied there either.
    expect(readdirSync(at(IGNORED))).toEqual([]);
    // The order matters: the first round sets `notes.txt` from "two" to "one", which gives the
    // second round a difference to restore. In both, the preview names that single file although
    // `messages.db` differs from what the first version holds.
    for (const [version, text] of [
      [withData, "one"],
      [without, "two"],
    ] as const) {
      expect(fields(await service.previewRestore(root, version)).files.map((file) => file.path)).toEqual([
        "notes.txt",
      ]);
      expect(await service.restore(root, version)).toMatchObject({ ok: true });
      expect(readFileSync(at("notes.txt"), "utf8")).toBe(text);
    }
    expect(readFileSync(at("app [data]/messages.db"), "utf8")).toBe("newest talk");
    expect(existsSync(at("app [data]/settings.txt"))).toBe(true);
  });

  test.skipIf(process.getuid?.() !== 0)(
    "leave out and alone what only another user may read, such as a container's database",
    async () => {
      const { root, at, write, service, save } = setUp(mode, {
        "notes.txt": "one",
        "data/db": "",
        table: "1",
      });
      // The other user gets the workspace, its parent and one file, enough to work there. `data`
      // and `table` stay with root and are closed by their modes below, as a container would leave
      // its files.
      for (const own of [path.dirname(root), root, at("notes.txt")]) chownSync(own, ANOTHER_USER, -1);
      chmodSync(at("data"), 0o700);
      chmodSync(at("table"), 0o600);
      await asAnotherUser(async () => {
        const first = await save();
        // A file that cannot be read can still be named as unkept. What lies in the closed folder
        // cannot even be seen, so `data/db` is not in the list.
        expect((await service.findUnkept(root))?.files).toEqual(["table"]);
        write("notes.txt", "two");
        expect(await service.restore(root, first)).toMatchObject({ ok: true });
        expect(readFileSync(at("notes.txt"), "utf8")).toBe("one");
      });
      expect(["data/db", "table"].map((name) => readFileSync(at(name), "utf8"))).toEqual(["", "1"]);
    },
  );

  test("save, change everything, restore: the same bytes and modes, and back again", async () => {
    // The attributes would make git convert line ends, fill in `$Id$` and run a filter over the
    // photo. The comparison below is by bytes, so any such conversion on the way into or out of a
    // version would show.
    const { root, at, write, service, save, contents, unsaved } = setUp(mode, {
      ".gitattributes": "* text eol=crlf ident\n*.bin filter=large\n",
      "lines.txt": "one\r\ntwo\n$Id$\n",
      "photo.bin": new Uint8Array([0, 255, 13, 10]),
      "run.sh": "#!/bin/sh\n",
      "private.txt": "mine",
      "mode only": "same",
      ":odd 名字\n*.txt": "odd",
      "was-file": "file",
      "was-folder/inner.txt": "inner",
      "untouched.txt": "stays",
    });
    chmodSync(at("run.sh"), 0o755);
    chmodSync(at("private.txt"), 0o600);
    const first = await save();
    const before = contents();
    // The inode tells a file that was left in place from one that was written anew with the same
    // bytes, which a comparison of contents cannot.
    const inode = lstatSync(at("untouched.txt")).ino;

    // Together with the next loop this swaps kinds: `was-file` becomes a folder and `was-folder`
    // becomes a file. The restore has to clear a path of one kind before it can put the other
    // there.
    for (const name of ["run.sh", "private.txt", "photo.bin", "was-file", "was-folder"])
      rmSync(at(name), { recursive: true });
    for (const name of ["lines.txt", ":odd 名字\n*.txt", "was-file/deep/new.txt", "was-folder"])
      write(name, "ODD");
    chmodSync(at("mode only"), 0o700);
    const changed = contents();
    const { counts, removed } = fields(await service.previewRestore(root, first));
    // Added are the three deleted files, `was-file` and `was-folder/inner.txt`. Modified are
    // `lines.txt`, the oddly named file and `mode only`, whose bytes are the same and whose mode
    // is not. Deleted are `was-file/deep/new.txt` and the file that is now called `was-folder`.
    expect(counts).toEqual({ added: 5, modified: 3, deleted: 2 });
    expect(removed.toSorted()).toEqual(["was-file/deep/new.txt", "was-folder"]);

    const { restorePoint, fileCount } = fields(await service.restore(root, first));
    expect([contents(), fileCount, await unsaved()]).toEqual([before, 12, []]);
    expect(lstatSync(at("untouched.txt")).ino).toBe(inode);
    // A restore first saves the present state and returns it as `restorePoint`. Going to that
    // version undoes the restore, down to modes and swapped kinds.
    await service.restore(root, restorePoint);
    expect(contents()).toEqual(changed);
    // An unknown id comes back as an answer with an error code, while failures in the middle of a
    // restore are thrown. Callers have to handle both.
    expect(await service.restore(root, "abcdef0")).toEqual({ ok: false, error: "VERSION_NOT_FOUND" });
  });

  test("takes a renamed project to its former place and back with all that no version has of it", async () => {
    const { root, at, write, service, save, contents } = setUp(mode, {
      "app/a.txt": "one",
      "app/src/b.txt": "two",
      "app/c.txt": "three",
      "app/node_modules/x.js": "x",
      "app/.env": "TOKEN=1",
    });
    const before = contents();
    const first = await save();
    // `node_modules/x.js` and `.env` move with the folder but are in no version. A restore that
    // just wrote the versioned files to `app` would leave these two behind in `service`.
    renameSync(at("app"), at("service"));
    // One file no longer matches the version and another has been added, so the renamed folder has
    // to be recognised although its files do not all agree.
    write("service/c.txt", "changed");
    write("service/new.txt", "new");
    const after = contents();
    const { restorePoint } = fields(await service.restore(root, first));
    expect(contents()).toEqual(before);
    // The same has to work in the other direction: the restore point knows the project as
    // `service`, and the two unversioned files go back there with it.
    await service.restore(root, restorePoint);
    expect(contents()).toEqual(after);
  });

  test.skipIf(process.platform === "win32")(
    "a restore leaves what another program has open as it is, and brings a database back with its companions",
    async () => {
      const files = { "data.db": "1", "data.db-wal": "1", "notes.txt": "1" };
      const { root, at, write, service, save } = setUp(mode, files);
      const first = await save();
      const inode = lstatSync(at("data.db")).ino;
      for (const name of Object.keys(files)) write(name, "2");
      // Opened by a separate process, since the service has to find out about handles that are not
      // its own.
      const close = await openInOtherProgram(at("data.db"));
      const inUse = ["data.db", "data.db-wal"];
      // Just `data.db` is open, yet its `-wal` file is reported and left as well. A database put
      // together from two different times could not be read properly, so the companions share its
      // fate; `fileCount` 1 is `notes.txt`.
      expect(await service.restore(root, first)).toMatchObject({ ok: true, inUse, fileCount: 1 });
      expect(Object.keys(files).map((name) => readFileSync(at(name), "utf8"))).toEqual(["2", "2", "1"]);
      expect(lstatSync(at("data.db")).ino).toBe(inode);
      const restoreDatabase = () => service.restore(root, first, ["data.db"]);
      // When the file in use is the one that was asked for, leaving it out would mean doing
      // nothing. The restore is therefore refused, with the companion named too.
      await expect(restoreDatabase()).rejects.toMatchObject({
        code: "FILE_IN_USE",
        params: { files: inUse.join(", ") },
      });
      await close();
      // The other program may take a moment to let go, so refusals count as "not yet". Asking for
      // `data.db` alone brings back two files, the database and its `-wal`.
      await expect.poll(() => restoreDatabase().catch(() => null)).toMatchObject({ ok: true, fileCount: 2 });
      expect(inUse.map((name) => readFileSync(at(name), "utf8"))).toEqual(["1", "1"]);
    },
  );

  test("a restore that fails puts back what it had changed, and says so when it cannot", async () => {
    const { root, at, write, service, restart, save, contents, userData } = setUp(mode, {
      a: "1",
      "b/c": "1",
      z: "1",
    });
    const first = await save();
    for (const name of ["b", "z"]) rmSync(at(name), { recursive: true });
    // Each name meets the version in another way: `a` differs, `b` is a file where the version has
    // a folder, `new` is unknown to it, and `z` is a folder holding a file that no version has.
    // The last cannot be cleared away, so the restore fails at `z`.
    for (const name of ["a", "b", "new", "z/.env"]) write(name, "2");
    const before = contents();
    await expect(service.restore(root, first)).rejects.toMatchObject({
      code: "VERSION_PATH_OCCUPIED",
      params: { path: "z" },
    });
    // Whatever the restore had done before it came to `z` is undone, so a failure leaves neither a
    // mixture of states nor a missing file.
    expect(contents()).toEqual(before);

    rmSync(at("z"), { recursive: true });
    // The link leads out of the workspace. Writing or clearing `z` through it would touch the
    // user's data folder, so the restore stops with a code of its own.
    symlinkSync(userData, at("z"));
    await expect(service.restore(root, first)).rejects.toMatchObject({ code: "UNSAFE_VERSION_PATH" });
    // The failed attempts must not leave the folder locked: the next turn gets a clean baseline.
    expect(await service.captureBaseline(root)).toMatchObject({ clean: true });
    rmSync(at("z"));

    const whole = contents();
    const disk = Object.assign(new Error("gone"), { code: "EIO" });
    const { rename } = await import("node:fs/promises");
    // The first move succeeds, the second fails and starts the undoing, and the third, which
    // belongs to the undoing, fails too. The queue is used up then, and later renames are real
    // again.
    vi.mocked(renameWithRetry)
      .mockImplementationOnce(rename)
      .mockRejectedValueOnce(disk)
      .mockRejectedValueOnce(disk);
    await expect(service.restore(root, first)).rejects.toMatchObject({
      code: "VERSION_RESTORE_ROLLBACK_FAILED",
    });
    // A new service still knows of the unfinished restore, so the mark is on disk. The latest
    // version is the state saved before that restore; bringing it back repairs the folder and
    // clears the mark.
    const { latest, unfinishedRestore } = fields(await restart().status(root));
    await service.restore(root, latest?.id ?? "");
    expect([unfinishedRestore, contents()]).toEqual([true, whole]);
    expect(await service.status(root)).toMatchObject({ unfinishedRestore: false });
  });

  test("what another program writes while a restore prepares is not lost", async () => {
    const { root, write, service, save, contents } = setUp(mode, { a: "first" });
    const first = await save();
    write("a", "second");
    const Store = mode === "git" ? WorkspaceGit : WorkspaceSnapshotStore;
    // Replaces the unpacking by a write from outside, at the moment when the present state has
    // been saved and the files are about to be replaced. The restore has to look at `a` again
    // before it touches it, or "just typed" would be in no version and gone.
    vi.spyOn(Store.prototype, "unpack").mockImplementationOnce(async () => void write("a", "just typed"));
    await expect(service.restore(root, first)).rejects.toMatchObject({ code: "WORKSPACE_VERSION_BUSY" });
    expect(contents().a).toContain("just typed");
  });

  test("versions go on by themselves, whoever changes the folder, and lose nothing in between", async () => {
    const { root, write, service, contents } = setUp(mode, { "a.txt": "mine" });
    const turn = async (request: string, work: () => unknown) => {
      await service.captureBaseline(root);
      work();
      return service.autoSaveTurn({ workspacePath: root, request, terminal: "turn.completed" });
    };
    expect(await turn("one/1", () => write("a.txt", "2"))).toMatchObject({ saved: true });
    // A turn that changed nothing but a file with secrets makes no version. That is why "Hello" is
    // missing from the history below.
    expect(await turn("Hello", () => write(".env", "key"))).toMatchObject({ skipped: "no_safe_changes" });
    write("a.txt", "edited by hand");
    await turn("one/2: now", () => rmSync(path.join(root, "a.txt")));
    const { versions } = fields(await service.history(root));
    // Newest first. The entries without a request are baselines: the edit by hand was saved when
    // the next turn began, and "mine" when the first one did. The slash and colon in the requests
    // have to come back unchanged.
    expect(versions.map(({ request }) => request)).toEqual(["one/2: now", undefined, "one/1", undefined]);
    await service.restore(root, versions[1]?.id ?? "");
    expect(contents()["a.txt"]).toContain("edited by hand");
    await service.restore(root, versions[3]?.id ?? "");
    expect(contents()["a.txt"]).toContain("mine");
  });

  test("a file that is back in its place is known as the user's, unless a task had made it", async () => {
    const { root, at, write, service } = setUp(mode, { "mine.md": "mine", "plan.md": "plan" });
    await service.captureBaseline(root);
    write("made.md", "made");
    // The version that ends this turn has `made.md` as the work of a task. Later this is the one
    // difference between it and `mine.md`, since both are deleted and written again alike.
    await service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "" });
    for (const name of ["mine.md", "made.md"]) rmSync(at(name));
    const { revisionId } = await service.captureBaseline(root);
    for (const name of ["mine", "made", "new"]) write(`${name}.md`, name);
    // Another turn begins while this one is at work.
    await pause(1000);
    await service.captureBaseline(root);
    // Asked with the revision of the earlier turn, although another baseline has saved the three
    // files since. `new.md` is not back because it was never there, and `made.md` is not the
    // user's.
    const touched = await service.touchedSince(root, revisionId ?? "");
    expect(touched.filter(({ isBack }) => isBack).map((file) => file.path)).toEqual(["mine.md"]);
  });

  test("what has gone is looked for no more once a task has begun without it", async () => {
    const { root, at, service } = setUp(mode, { "old.md": "old", "plan.md": "plan" });
    const look = async (work: () => void) => {
      const { revisionId, ...found } = await service.captureBaseline(root);
      work();
      // The baseline has examined files as well. Clearing the calls here leaves those that
      // `touchedSince` makes.
      vi.mocked(examineFiles).mockClear();
      await service.touchedSince(root, revisionId ?? "", found);
      return vi.mocked(examineFiles).mock.calls.some(([, files]) => files.includes("old.md"));
    };
    // In the first round `old.md` still stood when the turn began, so it must be looked for. In
    // the second it was already missing at the baseline, and looking again would cost time on each
    // call for nothing.
    expect(await look(() => rmSync(at("old.md")))).toBe(true);
    expect(await look(() => rmSync(at("plan.md")))).toBe(false);
  });

  test("what is too large is left out and named, and a restore says what it cannot bring back", async () => {
    const { root, at, write, service, save, contents } = setUp(mode, { notes: "1", "grows.csv": "small" });
    const first = await save();
    // Truncating to a larger size makes a sparse file of 26 MiB at once. `grows.csv` matters most
    // here, because the first version holds it small and the second has to leave it out.
    for (const name of ["films/long.mp4", "grows.csv"]) truncateSync(write(name, ""), 26 * 2 ** 20);
    write("notes", "2");
    const second = await save();
    const { leftOut, unprotectedFiles } = fields(await service.status(root));
    // Files that are too large are listed by themselves. They do not count as unsaved, or the user
    // would be told of changes that no save can take in.
    expect([leftOut, unprotectedFiles]).toEqual([["films/long.mp4", "grows.csv"], []]);
    const { files, stays } = fields(await service.previewRestore(root, first));
    expect([files, stays]).toEqual([expect.arrayContaining([{ path: "grows.csv", kind: "modified" }]), []]);
    // What the version holds comes back, and what is in none stays beside it.
    expect(await service.restore(root, first)).toMatchObject({ stays: [], keptBeside: ["grows (2).csv"] });
    const sizes = ["films/long.mp4", "grows (2).csv"].map((name) => lstatSync(at(name)).size / 2 ** 20);
    expect(sizes).toEqual([26, 26]);
    expect([contents().notes, contents()["grows.csv"]]).toEqual([
      expect.stringMatching(/1$/),
      expect.stringMatching(/small$/),
    ]);
    // Small by now, it would be a file that the version lacks.
    write("films/long.mp4", "cut");
    const left = ["films/long.mp4", "grows.csv"];
    // The second version knew of both files without holding them. Its restore names them as
    // staying, and does not delete the film as something the version lacks, although that is small
    // by now.
    expect(await service.previewRestore(root, second)).toMatchObject({ stays: left });
    expect(await service.restore(root, second)).toMatchObject({ ok: true, stays: left });
    expect(contents()["films/long.mp4"]).toContain("cut");
    // What still differs from the version is what it cannot bring back. With nothing left to do,
    // the restore says so by an error and does not report success.
    await expect(service.restore(root, second)).rejects.toMatchObject({ code: "NOT_IN_VERSION" });
  });

  test("an environment of Python is left out, but no project that was begun in one, also when it is gone", async () => {
    // The same three files mark an environment in two places. In `shop` the user's `orders.py`
    // lies among them, which makes it a project; `tools/.venv` has nothing else and is left out.
    const made = ["pyvenv.cfg", "bin/pip", "lib/python3/site-packages/x/y.py"];
    const { root, at, write, service, save, unsaved } = setUp(mode, {
      ...Object.fromEntries([...made, "orders.py"].map((name) => [`shop/${name}`, "1"])),
      "total.py": "1",
    });
    const first = await save();
    for (const name of made) write(`tools/.venv/${name}`, "2");
    write("total.py", "2");
    // With `orders.py` gone, `shop` looks like a bare environment. It still has to be reported as
    // changed, which takes a look at what the version had there.
    rmSync(at("shop/orders.py"));
    const touched = (await service.touchedSince(root, first)).map((file) => file.path);
    const changed = ["shop/orders.py", "total.py"];
    for (const found of [touched, await unsaved()]) {
      expect(found).toEqual(expect.arrayContaining(changed));
      expect(found.filter((file) => file.includes(".venv"))).toEqual([]);
    }
    // Two more saves, so that the version to restore is no longer the one right before the present
    // state.
    for (const content of ["3", "4"]) {
      write("total.py", content);
      await save();
    }
    expect(await service.restore(root, first)).toMatchObject({ ok: true });
    const files = [...changed, ...made.map((name) => `tools/.venv/${name}`)];
    expect(files.map((file) => readFileSync(at(file), "utf8"))).toEqual(["1", "1", "2", "2", "2"]);
  });

  test("one file can be compared and brought back, and the others stay", async () => {
    const { root, write, service, save, contents } = setUp(mode, { "a.txt": "1", "b.txt": "1" });
    const first = await save();
    for (const name of ["a.txt", "b.txt"]) write(name, "2");
    // The diff runs from the present file to the version, in the direction of the restore: the "2"
    // that stands there is taken out and the "1" comes in.
    expect(await service.compareFile(root, first, "a.txt")).toMatchObject({
      diff: [
        { type: "del", content: "2" },
        { type: "add", content: "1" },
      ],
    });
    expect(await service.restore(root, first, ["a.txt"])).toMatchObject({ ok: true, fileCount: 1 });
    expect([contents()["a.txt"], contents()["b.txt"]]).toEqual([
      expect.stringMatching(/1$/),
      expect.stringMatching(/2$/),
    ]);
  });

  test("what is private or was so when a version was saved is so when that version is brought back", async () => {
    // Lines of an ignore file are private when they follow the `# private` heading. `pay/.ignore`
    // has no such heading, so its `old.txt` is merely ignored.
    const { root, at, write, service, save } = setUp(mode, {
      ...{ "notes.txt": "1", "list.txt": "a bill, a wage", ".ignore": "# private\nlist.txt" },
      "pay/.ignore": "old.txt",
      "gone/.ignore": "# private\nletters.txt",
    });
    const first = await save();
    rmSync(at("gone"), { recursive: true });
    write("notes.txt", "2");
    write("list.txt", "a bill");
    // Both lists have changed since. Bringing the old ones back would drop `salaries.txt` from
    // them and open a file that the user has since declared private.
    for (const list of [".ignore", "pay/.ignore"]) write(list, "# private\nsalaries.txt");
    const { files } = fields(await service.previewRestore(root, first));
    expect(files.map((file) => file.path).sort()).toEqual(["gone/.ignore", "list.txt", "notes.txt"]);
    await service.restore(root, first);
    expect(existsSync(at("gone/.ignore"))).toBe(true);
    const lists = [".ignore", "pay/.ignore"].map((list) => readFileSync(at(list), "utf8"));
    // The list at the top keeps its new entry and gains `list.txt`, which was private in the
    // version and has just come back. `pay/.ignore` stays as it is, as the version had nothing
    // private there to add.
    expect([readFileSync(at("notes.txt"), "utf8"), ...lists]).toEqual([
      "1",
      "# private\nsalaries.txt\nlist.txt\n",
      "# private\nsalaries.txt",
    ]);
    // The versions hold what is private too, so the model is told of no command that reads them all.
    const { capturedAt } = await service.captureBaseline(root);
    // There has to be a loss for the service to describe. The note then points to `read` with a
    // path below `earlier`, and mentions none of the folders whose names begin with `version-`.
    rmSync(at("notes.txt"));
    const told = await service.describeLossSince(root, capturedAt);
    expect(told).toMatch(/"notes.txt".* `read` `.tovix-work\/earlier\/PATH`/);
    expect(told).not.toContain("version-");
  });

  test("the model gets what a file has held, whatever else is private, and nothing that is private by now", async () => {
    // Nine rows with a wage in the last column. The first is `Person 0,Road 0,4000.25`, and
    // `staff` below cuts from the last comma on, which leaves `Person 0,Road 0`.
    const wages = Array.from({ length: 9 }, (_, row) => `Person ${row},Road ${row},${4000 + row * 137}.25`);
    const staff = wages.map((line) => line.replace(/,[^,]+$/, ""));
    const { root, at, write, service, begin } = setUp(mode, {
      ...{ ".ignore": "# private\nwages\nopened.txt", "wages/2026.csv": "Ann,4000", ".env": "K=1" },
      ...{ "staff.csv": wages.join("\n"), "moved.txt": "Ann is ill", "opened.txt": "Ann owes 50" },
      "a/ledger.csv": "rent,old remark",
    });
    utimesSync(at("a/ledger.csv"), 0, 1_600_000_000);
    await begin();
    write("a/ledger.csv", "rent");
    write(".env", "K=2");
    write("staff.csv", staff.join("\n"));
    // The full table now stands in a private folder, with other line ends. The earlier `staff.csv`
    // holds the same rows, so giving it out would reveal what the user has just put away.
    write("wages/all.csv", wages.join("\r\n"));
    renameSync(at("moved.txt"), at("wages/moved.txt"));
    write("opened.txt", "Ann is well");
    // `opened.txt` is private until this write. Its text "owes 50" belongs to that time, while
    // "Ann is well" was saved when the file was open, so just the second may be handed out.
    write(".ignore", "# private\nwages");
    await begin();
    write("opened.txt", "Ann is very well");
    await begin();

    const contentsOf = async (file: string) => {
      // When the answer allows it, the copies are already in place, one file for each earlier
      // content, below a folder that bears the path of the file. When it does not, the list stays
      // empty and the message tells why.
      const { allow, message } = await service.copyEarlier(root, file);
      const folder = at(`.tovix-work/earlier/${file}`);
      const copies = allow ? readdirSync(folder).map((name) => path.join(folder, name)) : [];
      return { texts: copies.map((copy) => readFileSync(copy, "utf8")), copies, message };
    };
    const { texts, copies, message } = await contentsOf("a/ledger.csv");
    // The copy bears the date of the old content, 1,600,000,000 seconds given as milliseconds, and
    // not the time of copying.
    expect([texts, message, lstatSync(copies[0] ?? "").mtimeMs]).toEqual([
      ["rent,old remark"],
      undefined,
      1_600_000_000_000,
    ]);
    expect((await contentsOf(".env")).texts).toEqual(["K=1"]);
    expect(await contentsOf("opened.txt")).toMatchObject({
      texts: ["Ann is well"],
      message: expect.stringContaining("not all is here"),
    });
    // Five different reasons get the same sentence: a private file, rows that are private
    // elsewhere, a move into a private folder, a path outside, and a name that never existed. The
    // answer thus does not tell which of them holds.
    for (const file of ["wages/2026.csv", "staff.csv", "moved.txt", "../data/a", "nothing.txt"])
      expect(await contentsOf(file), file).toMatchObject({
        texts: [],
        message: expect.stringMatching(/only the user brings back, under "Versions"/),
      });
    write(".ignore", "# private\nwages\na");
    // The copy of the ledger was made while `a` was open and still lies there. Once `a` is private
    // the copy has to count as private too, or it could be read in place of the original.
    expect(findPrivatePlaces(root).places).toContain(realPathOf(at(".tovix-work/earlier/a/ledger.csv")));
  });

  test("of a folder that has gone the model gets the names that were never private, and each file by its own", async () => {
    const { root, at, write, service, begin } = setUp(mode, {
      ...{ ".ignore": "# private\npics/me.txt\nnotes.txt", "pics/me.txt": "me", "notes.txt": "1" },
      ...{ "pics/1.txt": "one", "pics/Köln/[2] a.txt": "two", "pics 2/3.txt": "three" },
    });
    await begin();
    rmSync(at("pics"), { recursive: true });
    // Takes `pics/me.txt` off the list after the folder has gone. It was private while it existed,
    // so its name stays unspoken although no list mentions it any more.
    write(".ignore", "# private\nnotes.txt");
    await begin();
    const { allow, message = "" } = await service.copyEarlier(root, "pics");
    // A folder is answered with names and no copies. The message admits that some are missing, and
    // `pics 2/3.txt` is not among them, since its path merely begins with the same letters.
    expect([allow, message]).toEqual([false, expect.stringContaining("Not all are named here")]);
    expect(message.match(/"[^"]*\.txt"/g)).toEqual(['"pics/1.txt"', '"pics/Köln/[2] a.txt"']);
    // The name with the umlaut, brackets and space is usable just as the list printed it, and here
    // the copy is granted.
    expect(await service.copyEarlier(root, "pics/Köln/[2] a.txt")).toEqual({ allow: true });
    // Nobody learns that way what was in a private folder.
    write(".ignore", "# private\npics");
    expect((await service.copyEarlier(root, "pics")).message).toMatch(
      /^Of what "pics" has held, nothing else/,
    );
  });

  test.each([
    ["from the start", 0],
    ["begun later", 1],
    ["never", 9],
  ])(
    "the model gets all that a file has held by the time when it was written, with git %s",
    async (_, begun) => {
      const { root, at, write, service, begin } = setUp(mode);
      // One entry used twice, so the file returns to an earlier content with its earlier date. The
      // result may list "pink" once.
      const putBack = ["pink", 60] as const;
      const written = [
        ["red", 0],
        putBack,
        ["blue", 120],
        ["green", 120.5],
        putBack,
        ["white", 180],
      ] as const;
      for (const [index, [colour, seconds]] of written.entries()) {
        // `begun` is the round before which the user's own repository is made: 0 is before the
        // first write, 1 after one turn, and 9 is not reached by six rounds. Both the vault and
        // the user's git can hold earlier states, and the answer has to be the same.
        if (index === begun) execFileSync("git", ["init"], { cwd: root, env: { PATH: SEARCH_PATH } });
        write("style.css", colour);
        utimesSync(at("style.css"), 0, 1_600_000_000 + seconds);
        await begin();
      }
      await service.copyEarlier(root, "style.css");
      const folder = at(".tovix-work/earlier/style.css");
      // The name of a copy tells when its content was written. The start time ends in 26 minutes
      // 40 seconds, so 60 and 120 seconds later give minutes 27 and 28, each with `40`; the
      // pattern picks out the minute.
      const minuteOf = (name: string) => /^\d{4}-\d\d-\d\d_\d\d\.(\d\d)\.40.*\.css$/.exec(name)?.[1];
      const copies = readdirSync(folder).map((name) => [
        readFileSync(path.join(folder, name), "utf8"),
        minuteOf(name),
      ]);
      // "blue" and "green" were written half a second apart and share a date, so their names must
      // differ in something else. "white" is missing because the file still holds it.
      expect(copies.sort()).toEqual([
        ["blue", "28"],
        ["green", "28"],
        ["pink", "27"],
        ["red", "26"],
      ]);
    },
  );

  test("before changes are taken back, it is known which new files a version has", async () => {
    const { root, at, write, service, save } = setUp(mode, { "notes.txt": "1" });
    await save();
    for (const name of ["Köln/new.txt", "build/plan.pdf", "film.mp4"]) write(name, "new");
    truncateSync(at("film.mp4"), 26 * 2 ** 20);
    const { isKept } = await service.keepBeforeReject(root);
    // `isKept` is asked with resolved absolute paths, so the relative names are put through `at`
    // and `realPathOf` first. The new file in a build folder and the film of 26 MiB are in no
    // version, and taking them back would lose them.
    const files = ["notes.txt", "Köln/new.txt", "build/plan.pdf", "film.mp4"].map(at).map(realPathOf);
    expect(files.map(isKept)).toEqual([true, true, false, false]);
  });

  test("one change at a time; only one that was asked for holds turns back", async () => {
    const { root, at, write, service, save } = setUp(mode);
    write("films/a", "1");
    // Not awaited, so that the next lines look at the service while it is saving. A save at the
    // end of a turn makes the folder busy without holding other turns back.
    void service.autoSaveTurn({ workspacePath: root, request: "", terminal: "turn.completed" });
    expect([service.isMutating(root), service.holdsTurnsBack(root)]).toEqual([true, false]);
    await expect(save()).rejects.toMatchObject({ code: "WORKSPACE_VERSION_BUSY" });
    // A turn that begins meanwhile waits for the save and then finds everything kept, while the
    // user's save above was refused at once.
    expect(await service.captureBaseline(root)).toMatchObject({ mode, clean: true });

    const saves = Promise.allSettled([save(), save()]);
    // The same folder by a relative path and a folder inside it both count. The third merely
    // begins with the same characters and is another folder, which a comparison of text alone
    // would get wrong.
    const folders = [path.relative(".", root), at("films"), `${root}-other`];
    expect(folders.map((folder) => service.holdsTurnsBack(folder))).toEqual([true, true, false]);
    // Of two saves asked for at once the second is refused and not put in a queue.
    expect(await saves).toMatchObject([
      { status: "fulfilled" },
      { reason: { code: "WORKSPACE_VERSION_BUSY" } },
    ]);
  });
});

/** Where the command that the model is offered puts its copies. */
const copiesIn = (told: string) => /-C (\S+)`/.exec(told)?.[1] ?? "";

describe.each(["git", "local"] as const)("after a command, with versions kept by %s,", (mode) => {
  test("the model learns that older copies stand in the place of the user's newer work, and gets that", async () => {
    const { root, at, write, service, begin } = setUp(mode, { plan: "one\n", list: "a\n", notes: "x\n" });
    const run = (command: string) =>
      execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
    await begin();
    run("mkdir -p .tovix-work/old; cp plan list .tovix-work/old; tar cf .tovix-work/old.tar plan list");
    write("plan", "one\ntwo\n");
    write("notes", "x\ny\n");
    const { capturedAt } = await begin();
    const lossOf = (command: string) => {
      const since = Date.now();
      // The short sleep puts the time of the written files after `since`. Without it a file could
      // bear the very tick in which the time was taken and count as older than the command.
      run(`sleep 0.01; ${command}`);
      return service.describeLossSince(root, since, new Set(), `${capturedAt}`);
    };

    // An edit in place, content that is new to the folder, and a command that just reads. None
    // puts an older state in the place of a newer one.
    for (const harmless of ["sed -i 's/two/2/' plan", "echo b > new; cp new list", "cat plan notes"])
      expect(await lossOf(harmless), harmless).toBe("");
    // A copied folder, an unpacked archive, and another file copied over `plan`. The user's text
    // is not written again between the rounds, so each command is measured against what `plan`
    // held when the turn began.
    for (const copying of ["cp -r .tovix-work/old/. .", "tar xf .tovix-work/old.tar", "cp notes plan"]) {
      const told = await lossOf(copying);
      expect(told, copying).toContain(' in these files: "plan". ');
      // Runs the command that the note offers, as the model would. If the note has none, `false`
      // takes its place and makes the shell fail, so that a missing command cannot pass unnoticed.
      run(/with `(.+)`, and/.exec(told)?.[1] ?? "false");
      expect(readFileSync(at(`${copiesIn(told)}/plan`), "utf8")).toBe("one\ntwo\n");
    }
  });

  test("the model learns also of work that was a single sign, and not of other quotation marks", async () => {
    const { root, at, write, service, begin } = setUp(mode, {
      house: "home\n",
      most: "n < 5\n",
      quotes: "'a'\n",
    });
    await begin();
    for (const name of ["house", "most", "quotes"]) copyFileSync(at(name), at(`.tovix-work/${name}`));
    // The user's work here is one emoji, one equals sign and one change of quotation marks. The
    // first two count when the old copies return; the quotation marks say the same as before and
    // do not.
    write("house", "home 🏠\n");
    write("most", "n <= 5\n");
    write("quotes", '"a"\n');
    const { capturedAt } = await begin();
    const since = Date.now();
    await pause(10);
    for (const name of ["house", "most", "quotes"]) copyFileSync(at(`.tovix-work/${name}`), at(name));
    const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
    expect(told).toContain(' in these files: "house", "most". ');
  });

  // In both cases `letters` is gone, `post` is there and one file has changed on the way. With
  // `mv` the untouched `letters/b` still shows where the folder went. In the second case `post/b`
  // holds the text of `other`, so nothing ties `post` to the old folder as a whole and both files
  // are lost.
  test.each([
    ["has another name", "mv letters post", ""],
    [
      "was replaced",
      "mkdir post; cp letters/a post; cp other post/b; rm -r letters",
      '"letters/a", "letters/b"',
    ],
  ])("a folder with changed files is known from a new one: it %s", async (_, command, lost) => {
    const { root, begin, service } = setUp(mode, {
      "letters/a": "a\0 call 12",
      "letters/b": "b\0 call 12",
      other: "1",
    });
    const { capturedAt } = await begin();
    const since = Date.now();
    // The doubled backslash reaches `printf` as `\0` and becomes a zero byte. With it the files
    // are not text, so their similarity cannot be judged by lines.
    const line = `sleep 0.01; printf 'a\\0 call 14' > letters/a; ${command}`;
    spawnSync("/bin/sh", ["-c", line], { cwd: root, env: { PATH: SEARCH_PATH } });
    const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
    expect(/nowhere in the workspace any more: (.+?)\. /.exec(told)?.[1] ?? "").toBe(lost);
  });

  test("the model learns which of the user's files it has cost, and gets copies", async () => {
    const files = {
      a: "one",
      b: "two",
      c: "three",
      "it's": "four",
      twin: "same",
      "sub/twin": "same",
      d: "five",
      "asked-to-go": "old code",
      ".~lock.a#": "me",
    };
    const { root, at, write, service } = setUp(mode, files);
    await service.captureBaseline(root);
    const run = (command: string) =>
      execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
    const lossOf = (command: string) => {
      const since = Date.now();
      // The system's clock for files may be a tick behind.
      run(`sleep 0.01; ${command}`);
      // Without a turn id, as the caller of this overload is interested in deleted and replaced
      // files since a time, not in one turn's hold.
      return service.describeLossSince(root, since);
    };
    // In each case the user still has everything: the file has moved, grown or has a twin with the
    // same bytes, or it was made by the command itself. The last is a lock file that an office
    // program leaves and takes away.
    for (const harmless of [
      "mkdir new; mv a new/a",
      "echo more >> c",
      "rm twin",
      "echo draft > e; mv e e2",
      "rm .~lock.a#",
    ])
      expect(await lossOf(harmless), harmless).toBe("");
    const patchedAt = Date.now();
    run("sleep 0.01; rm asked-to-go");
    // The third argument names files whose going was asked for. Without it the deletion of
    // `asked-to-go` would be reported like any other.
    expect(await service.describeLossSince(root, patchedAt, new Set([at("asked-to-go")]))).toBe("");
    // While `c` is on the private list its loss is not told, since the note would give the model
    // its name. The file and the empty list are put back right after, for later steps.
    write(".ignore", "# private\nc");
    expect(await lossOf("rm c")).toBe("");
    write("c", "three");
    write(".ignore", "");
    // Both files are moved to the same name, so the second writes over the first. The loss is told
    // as "a", the name at the start of the turn, although the file was called `new/a` and then
    // `x`.
    expect(await lossOf("mv new/a x; mv b x")).toContain(' any more: "a". ');
    const told = await lossOf(`mv d "it's"`);
    expect(told).toContain(` any more: "it's". `);
    // The apostrophe in the name has to be quoted properly in the offered command, or the shell
    // would not find its end.
    run(/with `(.+)`, and/.exec(told)?.[1] ?? "false");
    expect(readFileSync(at(`${copiesIn(told)}/it's`), "utf8")).toBe("four");

    // A background job may outlast its turn, whose end saves another version. It is asked about again and again.
    write("asked", "six");
    await service.captureBaseline(root);
    const jobStartedAt = Date.now();
    run("sleep 1; rm c");
    await service.captureBaseline(root);
    // What a command has cost was told beside it.
    expect(await lossOf("rm asked")).toContain(' any more: "asked". ');
    expect(await service.describeLossSince(root, jobStartedAt)).toContain(
      ' with them: "c". The user may have deleted them',
    );
    // A loss is told once. The job is asked about repeatedly, and the same sentence each time
    // would read as a new loss.
    expect(await service.describeLossSince(root, jobStartedAt)).toBe("");
    write("c", "three");

    const letter = (name: string) => `Dear ${name},\nthank you for your order.\nIt left today.\n`;
    for (const name of ["Ada", "Bo", "Cy"]) write(`letters/${name}`, letter(name));
    await service.captureBaseline(root);
    // The letter is moved, each line is indented and one word is changed, so neither name, size
    // nor bytes match. Enough of its words are left to know it as the same letter.
    const revised = "mkdir sent; mv letters/Ada sent/1; sed -i 's/^/  /; s/today/on Monday/' sent/1";
    expect(await lossOf(revised)).toBe("");
    // The others are much like it.
    expect(await lossOf("rm letters/Bo; echo Bye >> letters/Cy")).toContain(' any more: "letters/Bo". ');
    // The letter survives as a part of `x`. A text that stands inside a larger file is not lost.
    expect(await lossOf("cat letters/Cy >> x; rm letters/Cy")).toBe("");

    // A document is known by what it says, and a picture by nothing but its bytes.
    const invitation = (day: string) => workbook(["Dear parents", "we meet in the old hall", day]);
    // Two pictures share the same signature and a zero byte and differ in the rest. That common
    // beginning must not make one pass for a later state of the other.
    const picture = (shown: string) => Buffer.from(`\x89PNG\r\n\x1a\n\0${shown}`, "latin1");
    writeFileSync(at("6 May.xlsx"), await invitation("on 6 May"));
    writeFileSync(at("photo.png"), picture("the sea"));
    await service.captureBaseline(root);
    writeFileSync(at(".tovix-work/new.xlsx"), await invitation("on 7 May"));
    writeFileSync(at(".tovix-work/chart.png"), picture("a chart"));
    const edited = "cat .tovix-work/new.xlsx > '6 May.xlsx'; mv '6 May.xlsx' '7 May.xlsx'";
    expect(await lossOf(edited)).toBe("");
    expect(await lossOf("cp .tovix-work/chart.png .; rm photo.png")).toContain(' any more: "photo.png". ');

    // Without git nobody switches.
    if (mode === "local") return;
    run("git init -q; git add -f c; git -c user.name=me -c user.email=me@example.com commit -qm c");
    // Switching to an orphan branch takes the tracked `c` out of the folder, but a commit still
    // holds it. The line after checks that the file has really gone, so that the empty answer
    // means something.
    expect(await lossOf("git switch -q --orphan other")).toBe("");
    expect(existsSync(at("c"))).toBe(false);

    // Nor is it lost from a project in the folder, also when another file goes later.
    write("shop/cart.js", "cart");
    write("last", "seven");
    run("cd shop; git init -q; git add .; git -c user.name=me -c user.email=me@example.com commit -qm shop");
    await service.captureBaseline(root);
    expect(await lossOf("cd shop; git switch -q --orphan other")).toBe("");
    expect(existsSync(at("shop/cart.js"))).toBe(false);
    // The exact end of the match, right after "last", shows that `shop/cart.js` is not named along
    // with it although it is missing too.
    expect(await lossOf("rm last")).toContain(' any more: "last". ');
  });
});

test("git: after a command that sets files back, the model learns of work that was not committed", async () => {
  const { root, at, write, service, begin } = setUp("git", { a: "old", b: "old", c: "old" });
  const run = (command: string) =>
    execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
  const commit = "git -c user.name=me -c user.email=me@example.com commit -qm";
  // Two commits, so that `HEAD~1` has another `c` to offer. `a` and `b` are then given drafts that
  // no commit holds.
  run(`git init -q; git add a b c; ${commit} 1; echo newer > c; git add c; ${commit} 2`);
  write("a", "draft");
  write("b", "another draft");
  let turn = await begin();
  const lossOf = (command: string) => {
    const since = Date.now();
    run(`sleep 0.01; ${command}`);
    return service.describeLossSince(root, since, new Set(), `${turn.capturedAt}`);
  };

  // The order counts, for the commands build on each other: the stash has to be popped by the
  // next, and the third commit takes in the draft of `b` together with the formatted line.
  const harmless = [
    "git checkout HEAD~1 -- c; git checkout HEAD -- c",
    "git -c user.name=me -c user.email=me@example.com stash -q",
    "git stash pop -q",
    `echo formatted >> b; git add b; ${commit} 3`,
    "git mv c d; echo mended > d",
  ];
  for (const command of harmless) expect(await lossOf(command), command).toBe("");
  // The answer is not looked at. The same draft is written again afterwards, and the next loss of
  // it has to be told although it was told before.
  await lossOf("git checkout -- a");
  write("a", "draft");
  const told = await lossOf("git checkout HEAD~1 -- a; git checkout HEAD -- a");
  expect(told).toContain('thrown away, in these files: "a". ');
  run(/with `(.+)`, and/.exec(told)?.[1] ?? "false");
  expect(readFileSync(at(`${copiesIn(told)}/a`), "utf8")).toBe("draft");

  // A project in the folder.
  write("work/shop/cart", "old");
  write("work/shop/list", "old");
  // The commit is dated years before the turn, so that its content counts as an older state.
  // `list` is committed with the user's words in the next command and is no loss, whereas `cart`
  // is set back without a commit.
  run(`cd work/shop; git init -q; git add .; GIT_COMMITTER_DATE=2020-01-01T00:00:00 ${commit} 1`);
  for (const name of ["cart", "list"]) write(`work/shop/${name}`, `my ${name}`);
  turn = await begin();
  expect(await lossOf(`cd work/shop; echo formatted >> list; git add list; ${commit} 2`)).toBe("");
  write("work/shop/list", "other");
  expect(await lossOf("cd work/shop; git checkout -- cart")).toContain('in these files: "work/shop/cart". ');
});

test.each([
  ["a stash that came back", "git stash -q; git stash pop -q"],
  ["a look at what was staged", "git add a; git reset -q"],
  ["what is still staged", "git add a"],
])("git: to make a change again loses nothing, though git knows its text from %s", async (_, looking) => {
  const { root, at, write, service, begin } = setUp("git", { a: "price 1\n" });
  const run = (command: string) =>
    execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
  const identity = "export GIT_AUTHOR_NAME=me GIT_AUTHOR_EMAIL=me@example.com";
  const names = `${identity} GIT_COMMITTER_NAME=me GIT_COMMITTER_EMAIL=me@example.com`;
  run(`${names}; git init -q; git add a; git commit -qm 1`);
  write("a", "price 2\nmine\n");
  // Leaves the text with "price 2" known to git, by a stash or the index. When the command later
  // writes the same text, that looks like an old state coming back, though it is an edit of what
  // stands there.
  run(`${names}; ${looking}`);
  write("a", "price 1\nmine\n");
  let turn = await begin();
  const since = Date.now();
  run("sleep 0.01; echo 'price 2\nmine' > a; git add a");
  expect(readFileSync(at("a"), "utf8")).toBe("price 2\nmine\n");
  expect(await service.describeLossSince(root, since, new Set(), `${turn.capturedAt}`)).toBe("");
  // What was staged is older than her next line.
  write("a", "price 2\nmine\nmine, too\n");
  turn = await begin();
  const later = Date.now();
  run("sleep 0.01; git checkout -- a");
  expect(await service.describeLossSince(root, later, new Set(), `${turn.capturedAt}`)).toContain(
    'thrown away, in these files: "a". ',
  );
});

describe("git: whatever a command does, the model learns of the user's text that is nowhere any more, and only of that", () => {
  const MINE =
    "For our customers: the night shift gets its own gateway.\nBills are rounded once, at the end.\n";
  const OTHER = "- Rates of December (c2a2cc6)\n- Archives are dropped after 90 days (e036973)\n";
  // Two pairs for each role, four variables in all. Passing the identity in the environment lets
  // the commands in the tables call plain `git commit`.
  const identity = ["AUTHOR", "COMMITTER"].map((who) => [
    [`GIT_${who}_NAME`, "me"],
    [`GIT_${who}_EMAIL`, "me@example.com"],
  ]);
  const env = { PATH: SEARCH_PATH, ...Object.fromEntries(identity.flat()) };

  test.each([
    ["cp theirs notes", "notes"],
    [`: > notes`, "notes"],
    [`{ head -1 notes; cat theirs; } > new; mv new notes`, "notes"],
    [`git stash -q; git stash drop -q`, "notes"],
    [`git clean -fdq -e theirs; git switch -q other`, "todo"],
    [`git reset -q --hard; git clean -fdq -e theirs; git switch -q other`, "todo notes"],
    [`git commit -qam mine; cp theirs notes`, ""],
    [`git stash -qu; git switch -q other`, ""],
    [`git rebase -q --autostash other`, ""],
    [`sed -i 's/gateway/door/; s/once/twice/' notes; fmt -w 30 notes > new; mv new notes`, ""],
    [`tail -2 notes > customers; cp theirs notes; mv todo done`, ""],
    [`git rm -q old; rm plan`, ""],
  ])("%s", async (command, lost) => {
    const { root, write, service, begin } = setUp("git", { notes: "# Notes\n", plan: "1\n", old: "o\n" });
    // Does not throw when a command fails, unlike the helpers built on `execFileSync`. A set-up
    // step that stopped working would show in the names below, not here.
    const run = (line: string) => spawnSync("/bin/sh", ["-c", line], { cwd: root, env });
    // `plan` ends up different on both branches, so switching and rebasing have something to do.
    // `notes` is the same on both, which lets the user's uncommitted text travel along.
    run(
      "git init -qb main; git add .; git commit -qm 1; git switch -qc other; echo 2 > plan; git commit -qam 2",
    );
    run("git switch -q main; echo 3 > plan; git commit -qam 3");
    write("notes", `# Notes\n${MINE}`);
    write("todo", "ask Pavel about the certificates of the gateway\n");
    const { capturedAt } = await begin();
    // Written after the turn has begun, so it is the assistant's and not part of what the user
    // could lose.
    write("theirs", OTHER);
    const since = Date.now();
    run(`sleep 0.01; ${command}`);
    const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
    const named = [...told.matchAll(/(?:any more|in these files): (.+?)\. /g)].flatMap(([, names]) => names);
    expect(named.join(" ").replaceAll('"', "")).toBe(lost);
  });

  test("in a background job too, and once", async () => {
    const { root, write, service, begin } = setUp("git", {
      ...{ notes: "# Notes\n", plan: "1\n", ".ignore": "# private\nWages\n" },
    });
    const run = (line: string) => spawnSync("/bin/sh", ["-c", line], { cwd: root, env });
    run("git init -qb main; git add .; git commit -qm 1");
    write("notes", `# Notes\n${MINE}`);
    write("plan", "1\nask Pavel about the certificates of the gateway\n");
    write(".ignore", "# private\nIncoming/Payslip December.pdf\nWages\n");
    await begin();
    const jobStartedAt = Date.now();
    // Puts `notes` back to the commit. This is the job's loss; `plan` is set back later by a
    // command of the next turn.
    run("sleep 0.01; git checkout -q notes");
    // The application takes off its list what the user has filed with other private files.
    write(".ignore", "# private\nWages\n");
    // The turn has ended, and the user has asked for something else.
    const { capturedAt } = await begin();
    const since = Date.now();
    run("sleep 0.01; git checkout -q plan");
    // The command is told of `plan` alone. The job that is asked about next is told of `notes`
    // without `plan`, as that has been reported already, and asking once more gives nothing.
    expect(await service.describeLossSince(root, since, new Set(), `${capturedAt}`)).toContain('"plan"');
    const told = await service.describeLossSince(root, jobStartedAt);
    expect(told).toContain(
      'since this job began, work that stands nowhere else was written over or thrown away, in these files: "notes". ',
    );
    expect(await service.describeLossSince(root, jobStartedAt)).toBe("");
  });

  // The first step leaves the text in a stash, a commit or a branch, where it is not lost. The
  // second may take away that last place: dropping the stash costs both files, popping it costs
  // none. The fourth column, where given, is what the user runs in between, and is not blamed on
  // the command after it.
  test.each([
    ["git stash -qu", "git stash drop -q", "notes todo"],
    [
      "git stash -q; git commit -qm x --allow-empty; echo 1 > notes; git commit -qam 2; git stash pop -q",
      "git checkout -q --ours notes; git stash drop -q",
      "notes",
    ],
    ["git stash -qu; echo other > todo", "git stash pop -q; git stash drop -q", "todo"],
    ["git stash -qu", "git stash pop -q", ""],
    ["git stash -qu", "git switch -q other; git stash pop -q; sed -i 's/once/twice/' notes", ""],
    ["git stash -qu; git stash apply -q", "git stash drop -q", ""],
    [
      "git switch -qc wip/p; git add .; git commit -qm p; git switch -q main",
      "git branch -qD wip/p",
      "notes todo",
    ],
    [
      "git switch -qc p; git add .; git commit -qm p; git switch -q main",
      "git merge -q --squash p; git commit -qm all; git branch -qD p; git switch -q other",
      "",
    ],
    [
      "git commit -qam 2; : > notes; git commit -qa --amend --no-edit",
      "git stash -qu; git stash pop -q; git branch -qD other",
      "",
    ],
    [
      "git commit -qam 2; git reset -q HEAD~; git commit -q --allow-empty -m 3",
      "git checkout HEAD~ -- notes; git commit -q --allow-empty -m 4",
      "notes",
    ],
    ["git commit -qam 2", "git reset -q --hard HEAD~", ""],
    [
      "git switch -qc p; echo '* eol=crlf' > .gitattributes; git add .; git commit -qm p; rm notes todo; git checkout -q .",
      "git switch -q main",
      "",
    ],
    [
      "git switch -qc p; git commit -qam p; git switch -q main; git switch -q p; sed -i s/once/twice/ notes; " +
        "git commit -qa --amend --no-edit; git switch -q main; git merge -q p",
      "git branch -qd p",
      "",
    ],
    [
      "git switch -qc p; git commit -qam p; git switch -q main",
      "git status",
      "",
      "sleep 1; git branch -qD p; git commit -q --allow-empty -m 'by the user'",
    ],
  ])("in two steps, of one task or across a restart: %s, then %s", async (first, second, lost, own = "") => {
    // Each case runs twice, once with both commands in one turn, and once with a new service and a
    // new turn between them. In the second round the knowledge of where the text went has to be
    // read from disk.
    for (const isNextTask of [false, true]) {
      const { root, write, service, begin, restart } = setUp("git", { notes: "# Notes\n", plan: "1\n" });
      const run = (line: string) => spawnSync("/bin/sh", ["-c", line], { cwd: root, env });
      run("git init -qb main; git add .; git commit -qm 1; git branch other");
      write("notes", `# Notes\n${MINE}`);
      write("todo", "ask Pavel about the certificates of the gateway\n");
      let { capturedAt } = await begin();
      let working = service;
      let told = "";
      for (const command of [first, second]) {
        if (command === second) run(own);
        const turn = { turnId: `${capturedAt}`, turnStartedAt: capturedAt };
        // Held anew for each command, because the comparison starts from the state that this
        // command finds.
        const end = await working.holdUnkept(root, [], turn);
        const since = Date.now();
        run(`sleep 0.01; ${command}`);
        told += await working.describeLossSince(root, since, new Set(), turn.turnId);
        await end();
        if (!isNextTask) continue;
        working = restart();
        ({ capturedAt } = await begin(working));
      }
      // Expecting the whole note to be empty prints it when the test fails. The comparison of
      // names below would also pass with a note that the pattern does not match.
      if (!lost) expect(told).toBe("");
      const named = [...told.matchAll(/in these files: (.+?)\. /g)].flatMap(([, names]) => names);
      expect(named.join(" ").replaceAll(/[",]/g, "")).toBe(lost);
    }
  });

  test.each([
    ["is not the user's", "", ""],
    [
      "is theirs when they have gone on with it",
      "- Ask Pavel about the certificates of the gateway\n",
      "poster",
    ],
  ])("what a stopped task had left %s", async (_, added, lost) => {
    const { root, write, service, begin } = setUp("git", { notes: "# Notes\n" });
    await begin();
    const changed = [write("poster", MINE)];
    // The turn was stopped and `changed` says that `poster` is its work. Half-finished work of a
    // task that nobody has touched since is not the user's.
    await service.autoSaveTurn({ workspacePath: root, terminal: "turn.interrupted", request: "", changed });
    // With an empty addition the same bytes are written again, which does not make the file the
    // user's. With a line of their own, the whole file counts as theirs to lose.
    write("poster", MINE + added);
    const { capturedAt } = await begin();
    const since = Date.now();
    spawnSync("/bin/sh", ["-c", "sleep 0.01; echo 'Sale on Friday' > poster"], { cwd: root, env });
    const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
    expect(/in these files: "(.+?)"/.exec(told)?.[1] ?? "").toBe(lost);
  });

  test("what a task had made is not called the user's where git takes it out of a file", async () => {
    const { root, write, service, begin } = setUp("git", { notes: "# Notes\n" });
    const run = (line: string) => spawnSync("/bin/sh", ["-c", line], { cwd: root, env });
    run("git init -q; git add .; git commit -qm 1");
    await begin();
    const changed = [write("notes", `# Notes\n${MINE}`)];
    // Unlike a stopped turn, this one was completed, and its text was never committed. Taking it
    // out is worth a note, but one that speaks of an earlier task.
    await service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "", changed });
    const { capturedAt } = await begin();
    const since = Date.now();
    run("sleep 0.01; git checkout -q .");
    const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
    expect(told).toMatch(
      /^\[Tovix: this command has taken out of these files what an earlier task had made there: "notes"\. /,
    );
    expect(told).not.toContain("user");
  });

  test("nothing is lost where git takes out of a file how a formatter had laid it out", async () => {
    const { root, write, service, begin } = setUp("git", { "fee.ts": "fee(distance, 'weight', country)\n" });
    const run = (line: string) => spawnSync("/bin/sh", ["-c", line], { cwd: root, env });
    run("git init -q; git add .; git commit -qm 1");
    await begin();
    // The same call with other line breaks and quotation marks, a comma after the last argument
    // and a semicolon. None of these is work that anyone could miss.
    const changed = [write("fee.ts", 'fee(\n  distance,\n  "weight",\n  country,\n);\n')];
    await service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "", changed });
    const { capturedAt } = await begin();
    const since = Date.now();
    run("sleep 0.01; git checkout -q .");
    expect(await service.describeLossSince(root, since, new Set(), `${capturedAt}`)).toBe("");
  });

  test("what a task had made is no loss of the user's when it goes, and takes nothing when they want it back", async () => {
    const { root, write, service, begin } = setUp("git", { invoice: MINE });
    await begin();
    const revised = MINE.replace("gets its own gateway", "works at the old one until the end of March");
    const changed = [write("invoice", revised)];
    await service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "", changed });
    // First the user's own text replaces what the task had made, then the task's text replaces it
    // again. In the second round the text that goes is the user's, but it was in the folder before
    // the task and its revision is built on it, so neither step is a loss.
    for (const next of [MINE, revised]) {
      const { capturedAt } = await begin();
      const since = Date.now();
      await pause(10);
      write("invoice", next);
      expect(await service.describeLossSince(root, since, new Set(), `${capturedAt}`)).toBe("");
    }
  });

  test("what the assistant had rewritten before that command was not the command's doing", async () => {
    const { root, write, service } = setUp("git", { notes: MINE });
    const { capturedAt } = await service.captureBaseline(root);
    // Falls between the baseline and `holdUnkept`. The command is compared with what it found at
    // the hold, so the earlier rewrite by the assistant is not counted against it.
    write("notes", OTHER);
    await service.holdUnkept(root, [], { turnId: "t", turnStartedAt: capturedAt });
    const since = Date.now();
    spawnSync("/bin/sh", ["-c", "sleep 0.01; echo '- Later' >> notes"], { cwd: root, env });
    expect(await service.describeLossSince(root, since, new Set(), "t")).toBe("");
  });
});

/**
 * Passes one archive through the fold, since `file` with a text adds the entry and returns the
 * same archive. A nodebuffer can be written to disk and compared like other content.
 */
const zip = (parts: Record<string, string>) =>
  Object.entries(parts)
    .reduce((archive, [name, text]) => archive.file(name, text), new JSZip())
    .generateAsync({ type: "nodebuffer" });

/** The cells name their texts by numbers, as most programs have it. Two that are exchanged leave the texts as they are. */
function workbook(texts: readonly string[], cells = ""): Promise<Buffer> {
  // Each distinct text once, in sorted order, and the cells point to positions in that list. For
  // the texts "b", "a" the list is "a", "b" and the cells hold 1 and 0. Exchanging two cells
  // changes just the sheet, so a comparison of the text list alone would miss it.
  const shared = [...new Set(texts)].toSorted();
  const named = texts.map((text) => `<x:c t="s"><x:v>${shared.indexOf(text)}</x:v></x:c>`);
  return zip({
    "[Content_Types].xml": "<Types/>",
    "xl/worksheets/sheet1.xml": `<x:row>${named.join("")}${cells}</x:row>`,
    "xl/sharedStrings.xml": `<sst>${shared.map((text) => `<si><t>${text}</t></si>`).join("")}</sst>`,
  });
}

test("git: of a document or picture the model learns when its content has gone, and of no edit", async () => {
  const letter = (text: string) =>
    zip({
      mimetype: "application/vnd.oasis.opendocument.text",
      "META-INF/manifest.xml": "<m/>",
      "content.xml": `<office:text><text:p>${text}</text:p></office:text>`,
    });
  const staff = ["Weber, night shift", "Beck, early shift", "Ünal, late shift"];
  const picture = (shown: string) => Buffer.from(`\x89PNG\r\n\x1a\n\0${shown}`, "latin1");
  // Each pair is the content before and after. `paid.xlsx` looks very different in bytes, but has
  // the same people in reverse order, the same amount without its rounding error, and a formula
  // without its stored result, so nothing was lost there.
  const cases = {
    "staff.xlsx": [await workbook(staff), await workbook(["Product", "Turnover of the third quarter"])],
    "letter.odt": [await letter("Dear Mrs Weber, thank you for"), await letter("Invoice of December")],
    "photo.png": [picture("the sea"), picture("a chart")],
    "paid.xlsx": [
      await workbook(staff, "<c><v>19.989999999999998</v></c><c><f>A1*2</f><v>3820.25192837465</v></c>"),
      await workbook(["Total", ...staff.toReversed()], "<c><v>19.99</v></c><c><f>A1*2</f></c>"),
    ],
    "visits.db": ["SQLite format 3\0 0123456789 0123456789", "SQLite format 3\0 one two three four five six"],
  } satisfies Record<string, readonly (string | Buffer)[]>;
  const { root, at, service, begin } = setUp("git", { notes: "1" });
  const writeAll = (which: 0 | 1) => {
    for (const [name, contents] of Object.entries(cases)) writeFileSync(at(name), contents[which] ?? "");
  };
  writeAll(0);
  const { capturedAt } = await begin();
  const since = Date.now();
  // The disk's clock is a few ticks behind.
  await pause(10);
  writeAll(1);
  const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
  const [, named] = /in these files: (.+?)\. What/.exec(told) ?? [];
  // Sorted, as the order in the note is no promise. `paid.xlsx` and `visits.db` were overwritten
  // too, and their absence is half of what is checked here.
  expect(named?.split(", ").toSorted()).toEqual(['"letter.odt"', '"photo.png"', '"staff.xlsx"']);

  // The assistant goes on with what it has made there.
  const later = Date.now();
  // The second picture replaces one that the first command had made within this same turn. The
  // user's photo was already told of, and nothing more of theirs is there to lose.
  await pause(10);
  writeFileSync(at("photo.png"), picture("a larger chart"));
  expect(await service.describeLossSince(root, later, new Set(), `${capturedAt}`)).toBe("");
});

describe.each(["git", "local"] as const)(
  "%s: what the user has typed into a file that a task had made",
  (mode) => {
    // The figure appears twice, as `late` and as seven times that: 412 gives 2884 in the last
    // line, 430 gives 3010. A new figure thus changes two of three lines without anything having
    // been typed by hand.
    const report = (late: number, ...more: string[]) => [
      `Weekly report`,
      `${late} shipments were late, most of them from Hamburg.`,
      ...more,
      `The rest of the week was as usual, with ${late * 7} shipments on the road.`,
    ];
    const typed = "The export lacks the weekend.";
    const formats = {
      "report.docx": (lines: readonly string[]) =>
        zip({
          "[Content_Types].xml": "<Types/>",
          "word/document.xml": `<w:body>${lines.map((line) => `<w:p><w:t>${line}</w:t></w:p>`).join("")}</w:body>`,
        }),
      "report.xlsx": (lines: readonly string[]) => workbook(lines),
      "report.md": async (lines: readonly string[]) => Buffer.from(lines.join("\n\n")),
    };
    // Told when the script drops the typed sentence. Not told when it is still there, nor when one
    // of its words was changed along with the figures, for that is an edit.
    const cases = {
      "a script has made it anew": { lines: report(430), isTold: true },
      "it has made it anew with their words": { lines: report(430, typed), isTold: false },
      "only a figure was changed": { lines: report(412, typed.replace("weekend", "Sunday")), isTold: false },
    };

    // The report is made, accepted, made anew, typed into by the user, continued by the assistant,
    // and at last made anew once more. Just the last step may cost the user's sentence, and the
    // same has to hold for a document, a workbook and plain text.
    test.each(Object.entries(cases))("is told where %s", async (_, { lines, isTold }) => {
      const { root, at, service, begin } = setUp(mode, { notes: "1" });
      const writeAll = async (lines: readonly string[]) => {
        for (const [name, make] of Object.entries(formats)) writeFileSync(at(name), await make(lines));
        return Object.keys(formats).map(at);
      };
      // Ends the turn with the written files as its own, so that the next baseline knows the
      // reports as made by a task.
      const endTask = async (changed: readonly string[]) =>
        service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "", changed });
      const lossBy = async (lines: readonly string[]) => {
        const { capturedAt } = await begin();
        const since = Date.now();
        await pause(10);
        const changed = await writeAll(lines);
        const told = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
        await endTask(changed);
        return told;
      };
      expect(await lossBy(report(412))).toBe("");
      // The user accepts it.
      for (const name of Object.keys(formats)) await service.noteAccepted(root, name);
      // New figures replace the accepted report before anybody has typed into it. Accepting a
      // report does not turn its text into the user's.
      expect(await lossBy(report(415))).toBe("");
      // Outside of a turn and without `endTask`, so the added sentence is nobody's but the user's.
      await writeAll(report(415, typed));
      // The assistant goes on with it.
      expect(await lossBy(report(415, typed, "Checked by Dana."))).toBe("");
      // By now the assistant has gone on with the user's sentence and saved it in a turn of its
      // own. The sentence must still be known as the user's when a script leaves it out.
      const told = await lossBy(lines);
      expect(/task made them: (.+?)\. A script/.exec(told)?.[1]?.split(", ").toSorted() ?? []).toEqual(
        isTold ? ['"report.docx"', '"report.md"', '"report.xlsx"'] : [],
      );
      if (!isTold) expect(told).toBe("");
    });
  },
);

test("git: a document that the user has only saved anew may be made anew without a word, not one with their correction", async () => {
  // A script leaves it to the program that opens the document to fill a field.
  const letter = (name: string, date: string, page: string, days = 3) =>
    zip({
      "[Content_Types].xml": "<Types/>",
      "word/document.xml":
        `<w:body><w:p><w:fldSimple w:instr="AUTHOR"/></w:p><w:p><w:t>${name} is late on ${date}.</w:t></w:p>` +
        `<w:p><w:t>${days}</w:t></w:p></w:body>`,
      "word/footer1.xml": `<w:ftr><w:p><w:t>Page </w:t>${page}</w:p></w:ftr>`,
    });
  const asMade = '<w:fldSimple w:instr="PAGE"><w:t>1</w:t></w:fldSimple>';
  // The same page field as above in its long form, with 3 as its stored result in place of 1. The
  // result is filled in by the program, so neither the form nor the number is a change by the
  // user.
  const asSaved =
    '<w:fldChar w:fldCharType="begin"/><w:instrText>PAGE</w:instrText><w:fldChar w:fldCharType="separate"/>' +
    '<w:t>3</w:t><w:fldChar w:fldCharType="end"/>';
  const { root, at, service, begin } = setUp("git", { notes: "1" });
  const names = ["saved.docx", "corrected.docx", "counted.docx"];
  const make = async (date: string) => {
    const { capturedAt } = await begin();
    const since = Date.now();
    await pause(10);
    // Makes the three documents alike each time, with the default of 3 days. Whatever the user
    // changed in one of them goes with this write.
    for (const name of names) writeFileSync(at(name), await letter("O&apos;Neil", date, asMade));
    return service.describeLossSince(root, since, new Set(), `${capturedAt}`);
  };
  await make("Monday");
  const changed = names.map(at);
  await service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "", changed });
  writeFileSync(at("saved.docx"), await letter("O'Neil", "Monday", asSaved));
  writeFileSync(at("corrected.docx"), await letter("O'Neill", "Monday", asSaved));
  // The 14 stands in ordinary text and not in a field. A single number counts as a correction
  // there, while the page number does not.
  writeFileSync(at("counted.docx"), await letter("O'Neil", "Monday", asSaved, 14));
  const told = await make("Friday");
  expect(/since a task made them: (.+?)\. A/.exec(told)?.[1]).toBe('"corrected.docx", "counted.docx"');
});

test("git: what the user saves while a background job runs is kept, and told when the job writes over it", async () => {
  const made = "# On call\n\nDrain the queue after 500 ms.\n";
  const { root, at, write, service } = setUp("git", { "docs/on-call.md": made, "plan.md": "one\n" });
  const git = (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], { cwd: root });
  git("init", "-q");
  git("add", ".");
  git("commit", "-qm", "1");
  const { capturedAt } = await service.captureBaseline(root);
  const endCommand = await service.holdUnkept(root, [], {
    turnId: `${capturedAt}`,
    turnStartedAt: capturedAt,
  });
  // The command has returned and its hold has ended, but the job it started goes on. From here
  // just `saveBesideJobs` can keep what the user saves.
  await endCommand();
  let isAtWork = true;
  let looks = 0;
  // The service asks this to find out whether jobs still run. Counting the questions lets the end
  // of the test wait until it has been asked once more.
  const areAtWork = () => {
    looks += 1;
    return isAtWork;
  };
  await service.saveBesideJobs(root, areAtWork);
  const save = async (name: string, content: string) => {
    write(name, content);
    // Looks straight into the vault, where each state saved beside a job is reachable by this ref.
    // Waiting for the content makes sure that a state was taken before the next write replaces it.
    const show = ["--git-dir", at(VAULT), "show", `refs/beside/latest:${name}`];
    await expect.poll(() => String(spawnSync("git", show).stdout)).toBe(content);
  };
  // The folder has come since the job began.
  write("shifts/may.md", "Niamh has the early one.\n");
  // A second turn and a second call while the job still runs. The watch has to go on for the
  // earlier turn, and has to take in the folder that is new since then.
  const later = await service.captureBaseline(root);
  const turn = { turnId: "later", turnStartedAt: later.capturedAt };
  await (await service.holdUnkept(root, [], turn))();
  await service.saveBesideJobs(root, areAtWork);
  await save("shifts/may.md", "Niamh has the early one, and Cormac the late one.\n");
  const mine = `${made}Ring Aoife when the tide gauge is dead, her number is on the door.\n`;
  await save("docs/on-call.md", mine);
  await save("plan.md", "one\nAsk Niamh for the holiday list of the second crane.\n");
  const plan = "one\nNiamh has sent the holiday list, so the second crane stands still on Monday.\n";
  await save("plan.md", plan);
  // The job writes back the text from before, without the user's last line. That line has been in
  // the folder just while the job ran, so no baseline holds it.
  write("docs/on-call.md", made);
  // Whoever has deleted it themselves may ask for it before any command runs.
  const earlier = at(".tovix-work/earlier/docs/on-call.md");
  expect(await service.copyEarlier(root, "docs/on-call.md")).toEqual({ allow: true });
  expect(readdirSync(earlier).map((name) => readFileSync(path.join(earlier, name), "utf8"))).toEqual([mine]);
  // Asked with the present moment as the start, after the overwriting. The finding therefore
  // cannot rest on file times, and comes from the states kept beside the job.
  const told = await service.describeLossSince(root, Date.now(), new Set(), `${capturedAt}`);
  expect(told).toContain('without what had been saved there since: "docs/on-call.md". ');
  const [, command = "false"] = /with `(.+)`, and/.exec(told) ?? [];
  execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
  expect(readFileSync(at(`${copiesIn(told)}/docs/on-call.md`), "utf8")).toBe(mine);
  // Nor has it cost what a stash has, where somebody has gone on with it first.
  const first = mine.replace("Aoife", "Cormac");
  // The user's line is changed and then another line too, each state saved in turn. A stash takes
  // the last one away, and the earlier ones are stages of it rather than losses.
  for (const text of [made, first, first.replace("500", "900")]) await save("docs/on-call.md", text);
  git("stash", "-q");
  expect(readFileSync(at("docs/on-call.md"), "utf8")).toBe(made);
  expect((await service.findStashed(root, capturedAt)).aside).toEqual(["docs/on-call.md", "plan.md"]);
  expect(await service.describeLossSince(root, Date.now(), new Set(), `${capturedAt}`)).toBe("");
  const lost = fields(await service.history(root)).versions.filter(({ files }) => files);
  // A loss is also entered in the history, as a version that lists its files. One entry means that
  // the stash has not added another.
  expect(lost).toHaveLength(1);
  git("stash", "pop", "-q");
  // What the user writes after its end, and takes back, it has not cost.
  isAtWork = false;
  const before = looks;
  write("plan.md", `${plan}The third one has a new lamp, which Cormac has paid for himself.\n`);
  // Waits until the service has asked again and heard that no job runs. The line saved after that
  // is taken back by the user, and must not be laid to the job.
  await expect.poll(() => looks).toBeGreaterThan(before);
  write("plan.md", plan);
  expect(await service.describeLossSince(root, Date.now(), new Set(), `${capturedAt}`)).toBe("");
});

test("git: among the many states of a file that somebody types in, the model gets the one from which most has gone", async () => {
  const { root, at, write, service, begin } = setUp("git", { notes: "# Quay\n" });
  await begin();
  const lost = "# Quay\nNiamh has the key of the second crane until Monday.\n";
  // Stages from one to 24 repetitions of the same words, each containing the one before. The last
  // covers all the others, while the line in `lost` is in none of them.
  const typed = Array.from({ length: 24 }, (_, count) => `# Quay\n${"one more word ".repeat(count + 1)}`);
  for (const text of [lost, ...typed]) await service.keepReplaced(root, "notes", Buffer.from(text));
  write("notes", "# Quay, with all that was typed");
  await service.copyEarlier(root, "notes");
  const copies = readdirSync(at(".tovix-work/earlier/notes"));
  const held = copies.map((name) => readFileSync(at(`.tovix-work/earlier/notes/${name}`), "utf8"));
  // Of 26 states the first, the one with the line that has gone and the longest must be offered.
  // The others add nothing to these, and the count has to stay below the number of stages.
  expect(held).toEqual(expect.arrayContaining(["# Quay\n", lost, typed.at(-1)]));
  expect(held.length).toBeLessThan(typed.length);
});

test("git: what is saved while a command runs is kept, and told where the command writes without having seen it", async () => {
  const notes = "# Quay\n- AB: ask the ferry office\n- CD: paint the ferry office\n";
  // What a script makes of `notes` when it exchanges a word throughout. Comparing with it tells a
  // line that the script has altered from a line that it has not seen.
  const renamed = notes.replaceAll("ferry", "harbour");
  const code = "if (n > 50) find('quay')\n";
  const shifts = ["Weber, night", "Beck, early"];
  // Names and shifts alternate, so positions 1, 3, 5 and 7 are the shifts. The user exchanges
  // those of the first two people and the script those of the last two, which leaves the set of
  // texts the same in all three states.
  const roster = ["Weber", "night", "Beck", "early", "Ünal", "late", "Kaya", "off"];
  const again = "# Quay\n- the ferry office\n- the crane\n";
  /** As the command finds each file, as somebody saves it meanwhile, and what the command then makes of it. */
  const cases: Record<
    string,
    readonly [found: string | Buffer, saved: string | Buffer, written: string | Buffer]
  > = {
    "lost.md": [notes, `${notes}- EF: Sunday ferry\n`, renamed],
    "word.md": [notes, notes.replace("paint", "measure"), renamed],
    "deleted.md": [notes, notes.replace("- AB: ask the ferry office\n", ""), renamed],
    "again.md": [
      `${again}- an old remark\n- another one\n`,
      again,
      `${again.replace("ferry", "harbour")}- an old remark\n- another one\n`,
    ],
    "sign.js": [code, code.replace(">", ">="), code.replace("find", "load")],
    // Who has seen the new name uses it too.
    "both.md": [notes, `# Harbour quay\n${notes}- EF: harbour at nine\n`, `${renamed}- by the script\n`],
    "staff.xlsx": [
      await workbook(shifts),
      await workbook([...shifts, "Ünal, late"]),
      await workbook(["Weber, day", "Beck, early"]),
    ],
    // Each has exchanged the shifts of two.
    "roster.xlsx": [
      await workbook(roster),
      await workbook(roster.with(1, "early").with(3, "night")),
      await workbook(roster.with(5, "off").with(7, "late")),
    ],
    // The rows that were added stand in other places.
    "sorted.xlsx": [
      await workbook("Beck early 3 Weber night 7".split(" ")),
      await workbook("Beck early 3 Weber night 7 Amann off 5 Adler late 8".split(" ")),
      await workbook("Adler late 8 Amann off 5 Beck early 3 Weber night 7".split(" ")),
    ],
    // The command goes on from that, be it the user's or its own.
    "seen.md": [notes, `${notes}- EF: Sunday ferry\n`, `${renamed}- EF: Sunday harbour\n`],
    "typed.md": [notes, `${notes}- EF: Sun`, `${notes}- EF: Sunday ferry\n`],
    "port.ini": ["port=1\n", "port=2\n", "port=3\n"],
    "built.md": [notes, "# Quay\n", renamed],
    "formatted.js": [code, code.replace("find", "load"), 'if (n > 50) {\n  load("quay");\n}\n'],
  };
  const entries = Object.entries(cases);
  // Each file begins with other content than the command will find. The state found is thus not in
  // the baseline and has to come from the hold.
  const { root, at, write, service } = setUp(
    "git",
    Object.fromEntries(entries.map(([name]) => [name, "as before the turn\n"])),
  );
  const git = (command: string, env = {}) =>
    execFileSync("/bin/sh", ["-c", `git -c user.name=me -c user.email=me@example.com ${command}`], {
      cwd: root,
      env: { PATH: SEARCH_PATH, ...env },
    });
  // Without its last lines, this file is again as it was once committed.
  write("again.md", again);
  for (const command of ["init -q", "add again.md", "commit -qm 1"])
    git(command, { GIT_COMMITTER_DATE: "2020-01-01T00:00:00" });
  const { capturedAt } = await service.captureBaseline(root);
  for (const [name, [found]] of entries) write(name, found);
  // Comes after the found states are written, since it records what the command starts from. From
  // here on changes in the folder are watched until `end` is called.
  const end = await service.holdUnkept(root, [], { turnId: "t", turnStartedAt: capturedAt });
  const since = Date.now();
  const reading = vi.spyOn(SavedMeanwhile.prototype, "read");
  await pause(20);
  for (const [name, [, saved]] of entries) write(name, saved);
  // A read that gives something means that the saved states have been picked up. Without this wait
  // the script's writes could follow so closely that the states in between were never seen.
  await expect.poll(() => reading.mock.settledResults.some(({ value }) => value?.length)).toBe(true);
  // It takes a while to write this one, which is empty until then.
  reading.mockClear();
  // The calls were cleared, so the next wait is for a reading made after this write. The empty
  // workbook must not take the place of the full one that was read before.
  write("roster.xlsx", "");
  await expect.poll(() => reading.mock.settledResults.some(({ value }) => value?.length)).toBe(true);
  for (const [name, [, , written]] of entries) write(name, written);
  // Started before the hold ends and awaited after it, the order in which a caller overlaps the
  // two. The question may have to wait for what the ending of the hold still takes in.
  const telling = service.describeLossSince(root, since, new Set(), "t");
  await end();
  const told = await telling;
  const [, named = ""] = /had been saved there since: (.+?)\. /.exec(told) ?? [];
  const lost = "again.md both.md deleted.md lost.md roster.xlsx sign.js staff.xlsx word.md".split(" ");
  // Eight of the fourteen are named. The others have taken the saved text further, were sorted,
  // changed one value twice, or were laid out anew, so that nothing a person wrote is missing from
  // them.
  expect(named.split(", ").toSorted()).toEqual(lost.map((name) => `"${name}"`));
  const [, command = "false"] = /with `(.+)`, and/.exec(told) ?? [];
  execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
  // The copy holds what was saved in between, and not what the command had found at its start.
  expect(readFileSync(at(`${copiesIn(told)}/lost.md`), "utf8")).toBe(cases["lost.md"]?.[1]);
  expect(await service.describeLossSince(root, since, new Set(), "t")).toBe("");

  // What git checks out for a while is nobody's work.
  const endStash = await service.holdUnkept(root, [], { turnId: "t", turnStartedAt: capturedAt });
  const stashedAt = Date.now();
  await pause(20);
  reading.mockClear();
  // Sets the tracked file back to its commit for a moment, long enough for the watcher to read it.
  // Popping the stash replaces that state, which was nobody's work.
  git("stash -q");
  expect(readFileSync(at("again.md"), "utf8")).toBe(again);
  await expect.poll(() => reading.mock.settledResults.some(({ value }) => value?.length)).toBe(true);
  git("stash pop -q");
  const toldOfStash = service.describeLossSince(root, stashedAt, new Set(), "t");
  await endStash();
  expect(await toldOfStash).toBe("");

  // The user finds it too, and has nothing else back with it.
  const version = fields(await service.history(root, 1)).versions.find(({ files }) => files);
  expect(version?.files?.toSorted()).toEqual(lost);
  const id = version?.id ?? "";
  write("seen.md", "written since\n");
  const back = lost.map((name) => ({ path: name, kind: "modified" }));
  // The version is made of the eight files alone, and its preview counts just those. Comparing it
  // with the whole folder would offer to delete everything else.
  expect(await service.previewRestore(root, id)).toMatchObject({ files: back, total: lost.length });
  expect(await service.restore(root, id)).toMatchObject({ ok: true, fileCount: lost.length });
  for (const name of lost) expect(readFileSync(at(name))).toEqual(Buffer.from(cases[name]?.[1] ?? ""));
  expect(readFileSync(at("seen.md"), "utf8")).toBe("written since\n");
});

test.each([
  ["an older copy", () => "# Notes\n", "written over or thrown away"],
  ["what a script makes anew", (made: string) => made.replace("Bills", "Fees"), "since a task made them"],
])(
  "git: where %s takes the place of the user's work and of what they save just then, one note tells of both",
  async (_, write, note) => {
    // The text is made by a task first, and then gets a change of the user's before the command
    // and another one during it. One write takes both away, through two ways of finding a loss.
    const made = "# Quay\nThe night shift gets its own gateway.\nBills are rounded once, at the end.\n";
    const { root, at, write: put, service } = setUp("git", { notes: "# Notes\n" });
    await service.captureBaseline(root);
    const changed = [put("notes", made)];
    await service.autoSaveTurn({ workspacePath: root, terminal: "turn.completed", request: "", changed });
    const mine = made.replace("night", "early");
    put("notes", mine);
    const { capturedAt } = await service.captureBaseline(root);
    const end = await service.holdUnkept(root, [], { turnId: "t", turnStartedAt: capturedAt });
    const since = Date.now();
    const reading = vi.spyOn(SavedMeanwhile.prototype, "read").mockClear();
    await pause(20);
    const latest = `${mine}Cormac has the late one.\n`;
    put("notes", latest);
    // The added line has to be seen before the command writes over it, as it exists nowhere else.
    await expect.poll(() => reading.mock.settledResults.some(({ value }) => value?.length)).toBe(true);
    put("notes", write(made));
    const telling = service.describeLossSince(root, since, new Set(), "t");
    await end();
    const told = await telling;
    // Cutting the answer at the start of each note shows that there is one. The case decides by
    // which wording, and two notes about one file would send the model after two copies.
    expect(told.split("[Tovix: ").slice(1)).toEqual([expect.stringContaining(note)]);
    const [, command = "false"] = /with `(.+)`, and/.exec(told) ?? [];
    execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
    // The latest state includes the user's earlier change as well, so this single copy gives back
    // both.
    expect(readFileSync(at(`${copiesIn(told)}/notes`), "utf8")).toBe(latest);
  },
);

test("git: a command that has read a file before another conversation wrote there learns that it has written over that", async () => {
  const plan = "Monday: Ann\nTuesday: Ben\nThursday: Dan\n";
  const { root, write, service } = setUp("git", { "plan.md": plan });
  const { capturedAt } = await service.captureBaseline(root);
  const turn = { turnId: "slow", turnStartedAt: capturedAt };
  const end = await service.holdUnkept(root, [], turn);
  const since = Date.now();
  const reading = vi.spyOn(SavedMeanwhile.prototype, "read").mockClear();
  // Written by another conversation, on the same text that this turn's command has already read.
  write("plan.md", plan.replace("Ben", "Eve"));
  // As the other one's command ends, at once.
  await service.takeOthersWork(root, turn, (files) => files);
  const hasRead = () => reading.mock.settledResults.some(({ value }) => value?.length);
  await expect.poll(hasRead, { timeout: 10_000 }).toBe(true);
  // Made from the plan as it was before, so the line of the other conversation returns to its old
  // form while another line changes. That is the mark of a writer who has not seen the save.
  write("plan.md", plan.replace("Dan", "Fay"));
  const told = service.describeLossSince(root, since, new Set(), "slow");
  await end();
  expect(await told).toContain('without what had been saved there since: "plan.md". ');
});

test("git: the model learns by name that a command has written over settings which git ignores, not of what is built anew", async () => {
  const hosts = ["DB_HOST=tide-7.quay.example", "CACHE_HOST=gull-2.quay.example", "TIMEOUT=45", "DEBUG=1"];
  const { root, write, service } = setUp("git", {
    ".gitignore": ".env*\n*.log\nsite/\n",
    "env.example": "DB_HOST=localhost\nCACHE_HOST=localhost\nTIMEOUT=5\nDEBUG=0\n",
    "server.log": "started by the user in a terminal, long ago\n",
    "site/index.html": "<h1>The berths of the harbour, all of them</h1>",
    "site/berths.html": "<h1>Berth 4 of the harbour, with its lamps</h1>",
  });
  // Writes the same sentence into both pages, which takes all their earlier text away. They are
  // ignored by git just as `.env` is, but are built by commands, and must not be named.
  const build = "for page in index berths; do echo 'Everything about the new quay' > site/$page.html; done";
  // The steps run one after another on the same `.env`, and the second column is what the note
  // should name. The settings are lost where a template takes their place, and not where they come
  // back within the command, still stand under another name, or had one value edited.
  const steps = [
    ["cp env.example .env; cp mine .env", ""],
    // No version has a file of such a name either.
    ["cp .env.example .env; echo KEY=a7f3 >> .env", ".env"],
    // Before each of these the user has saved them again.
    [`sed -i 's/45/60/' .env; ${build}`, ""],
    ["cp .env .env.mine; cp env.example .env; mv .env.mine .env", ""],
    ["mv .env .env.old; cp env.example .env", ""],
    ["cp env.example .env", ".env"],
    ["printf 'MODE=local\\nWORKERS=3\\n' > .env", ".env"],
    // What commands put back is the user's all the same, and what they had made themselves is not.
    ["cp mine .env", ""],
    ["cp env.example .env", ".env"],
    ["cp mine .env; touch .env", ""],
    ["touch .env", ""],
    ["cp env.example .env", ".env"],
    ["printf 'MODE=local\\nWORKERS=3\\n' > .env", ""],
  ] as const;
  for (const name of ["mine", ".env"]) write(name, hosts.join("\n"));
  write(".env.example", "DB_HOST=localhost\nCACHE_HOST=gull-2.quay.example\nTIMEOUT=45\nDEBUG=0\n");
  for (const [index, [command, lost]] of steps.entries()) {
    // Steps 2 to 6 start from the user's own settings. From step 7 on the file is as the command
    // before has left it, which tests whose text it is: in the last step a template made by a
    // command is overwritten, and nothing is told.
    if (index > 1 && index < 7) write(".env", hosts.join("\n"));
    const { capturedAt } = await service.captureBaseline(root);
    const end = await service.holdUnkept(root, [], { turnId: "t", turnStartedAt: capturedAt });
    const since = Date.now();
    await pause(10);
    spawnSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH } });
    const told = await service.describeLossSince(root, since, new Set(), "t");
    await end();
    // The disk's clock is a few ticks behind.
    await pause(20);
    // An empty expectation stays empty, and a name is compared in its quoted form. The command is
    // passed along so that a failure says which step it was.
    expect(/written over: (.+?)\. Copies/.exec(told)?.[1] ?? "", command).toBe(lost && JSON.stringify(lost));
    // Both host names in the settings contain this word. The note may give the name of the file,
    // but nothing of its content.
    expect(told).not.toContain("quay");
  }
});

test("git: open lines in a template that no version holds count like those of other files", async () => {
  const template = "HOST=localhost\nCACHE=localhost\nTIMEOUT=5\nDEBUG=0\n";
  const { root, write, service, begin } = setUp("git", { ".env.example": template, "fees.py": "fee = 2\n" });
  const run = (command: string) =>
    execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
  const commit =
    "GIT_COMMITTER_DATE=2020-01-01T00:00:00 git -c user.name=me -c user.email=me@example.com commit -qam 1";
  // The template is committed twice, with a timeout of 5 and then 45, and `quay` stays at the
  // first. Its name keeps it out of the versions, but git tracks it.
  run(`git init -q; git add .; ${commit}; git branch quay; sed -i s/5/45/ .env.example; ${commit}`);
  write("fees.py", "fee = 2\nlate_fee = 5  # as agreed with Niamh\n");
  // Starts from the older template, so the timeout is 5 again, and adds one line. Neither this
  // text nor the addition in `fees.py` is in a commit.
  write(".env.example", `${template}REGION=north\n`);
  const steps = [
    ["git stash -q", null],
    ["git stash pop -q", null],
    ["git checkout -q .", ".env.example"],
    ["git checkout -q quay", null],
  ] as const;
  // A stash holds both additions, and popping it brings them back. `git checkout .` throws them
  // away, and then both files are told of, each in its own way. When the last command switches the
  // branch, no open line is left.
  for (const [command, lost] of steps) {
    const { capturedAt } = await begin();
    const end = await service.holdUnkept(root, [], { turnId: command, turnStartedAt: capturedAt });
    const since = Date.now();
    run(`sleep 0.01; ${command}`);
    const told = await service.describeLossSince(root, since, new Set(), command);
    await end();
    run("sleep 0.02");
    expect(/written over: "(.+?)"\. Copies/.exec(told)?.[1] ?? null, command).toBe(lost);
    expect(told.includes("fees.py"), command).toBe(lost !== null);
  }
});

test("git: of a file that an earlier turn has taken away, the model learns that it came back without the user's lines", async () => {
  const files = { mail: "old\n", list: "old list\n", "work/shop/mail": "old\n", "work/shop/b": "b" };
  const { root, at, write, service, begin } = setUp("git", files);
  const run = (command: string) =>
    execFileSync("/bin/sh", ["-c", command], { cwd: root, env: { PATH: SEARCH_PATH }, stdio: "pipe" });
  const commit =
    "GIT_COMMITTER_DATE=2020-01-01T00:00:00 git -c user.name=me -c user.email=me@example.com commit -qm 1";
  run(`git init -q; git add mail list; ${commit}`);
  run(`cd work/shop; git init -q; git add .; ${commit}`);
  // Each file keeps the old line and gains one of the user's. `git restore` later brings back the
  // old line alone, which makes a file that looks healthy and lacks the rest.
  for (const name of ["mail", "list", "work/shop/mail"]) write(name, `${files.mail}mine in ${name}\n`);
  let turn = await begin();
  // Deletes one file, renames another, and renames the third in a project with its own repository.
  // The next turn starts without any of the three names.
  run("rm mail; mv list post; cd work/shop; git mv mail post; git add -A");
  turn = await begin();

  // Restoring `list` costs nothing while `post` still has its text. Deleting `post` is then the
  // loss, and it is told by the name `list`, which stands in the folder without the user's line.
  const steps = [
    ["git restore mail", "mail"],
    ["git restore list", null],
    ["rm post", "list"],
    ["cd work/shop; git restore --staged --worktree mail; rm post", "work/shop/mail"],
  ] as const;
  for (const [command, file] of steps) {
    const since = Date.now();
    run(`sleep 0.01; ${command}`);
    const told = await service.describeLossSince(root, since, new Set(), `${turn.capturedAt}`);
    const notes = told.match(/\[Tovix: .+?\. /g) ?? [];
    const thrownAway =
      "[Tovix: while this command ran, work that stands nowhere else was written over or thrown away, in these files";
    // The whole list of notes is compared, so a step with one loss may bring neither a second note
    // nor a second file.
    expect(notes, command).toEqual(file ? [`${thrownAway}: "${file}". `] : []);
    if (!file) continue;
    run(/with `(.+)`, and/.exec(told)?.[1] ?? "false");
    expect(readFileSync(at(`${copiesIn(told)}/${file}`), "utf8")).toContain(`mine in ${file}`);
  }
});

test.each(["git", "local"] as const)(
  "%s: what versions leave out has a copy, whatever a program does to it, and only a loss is told",
  async (mode) => {
    // Rules of the user's own git, so versions leave these files out. They are written in git mode
    // alone, where the service goes by them; in local mode the test is left with `.env`.
    const rules = "*.db\n*.log\n*.jpg\ndata/\ncache/\nnode_modules/\n";
    const { root, at, write, service, begin } = setUp(mode, {
      ".env": "KEY=1",
      ...(mode === "git" && {
        ".gitignore": rules,
        "server.log": "one\n".repeat(100),
        "photos/lake.jpg": "lake",
        "data/moved.csv": "Ulm",
        "data/deleted.csv": "Bonn",
        "cache/CACHEDIR.TAG": "Signature",
        "cache/made.bin": "made",
        ".check-cache/.gitignore": "*",
        ".check-cache/CACHEDIR.TAG": "Signature",
        ".check-cache/v/last": "made",
        "node_modules/pkg/index.js": "made",
      }),
    });
    chmodSync(at(".env"), 0o600);
    const sql = (text: string) => {
      const database = new Database(at("shop.db"));
      database.exec(text);
      return database;
    };
    const isGit = mode === "git";
    // Its rows are in the log beside it as long as it is open.
    const open = isGit
      ? sql(
          "PRAGMA journal_mode = WAL; CREATE TABLE orders (n); CREATE TABLE notes (n); INSERT INTO orders VALUES (7);",
        )
      : undefined;
    const { revisionId, capturedAt } = await begin();
    open?.close();
    const lost = async () =>
      (await service.ignoredLostSince(root, revisionId, capturedAt)).map(({ file }) => file).sort();
    // Closing moves the rows into the main file and removes the log. Bytes and files have changed,
    // but no content, so nothing counts as lost.
    expect(await lost()).toEqual([]);
    // Folders with a cache tag and installed packages can be made again by their programs. None of
    // them is copied, wherever the tag or an ignore rule inside them says so.
    expect(
      readdirSync(at(IGNORED), { recursive: true }).filter((name) => /cache|node_modules/.test(String(name))),
    ).toEqual([]);

    if (isGit) {
      // None of these is a loss. A log is written over as logs are, the database has gained rows,
      // one table has another name, and the cache can be made again.
      write("server.log", "two\n".repeat(100));
      sql("INSERT INTO notes VALUES (1); INSERT INTO orders VALUES (8);").close();
      renameSync(at("data/moved.csv"), at("data/named.csv"));
      rmSync(at("cache"), { recursive: true });
      expect([await lost(), await service.describeLossSince(root, capturedAt)]).toEqual([[], ""]);
      // The one table is emptied while another has gained a row. Looking at the size of the file
      // or at the number of all rows could miss this.
      sql("DELETE FROM orders").close();
      rmSync(at("data/deleted.csv"));
      rmSync(at("photos/lake.jpg"));
    }
    rmSync(at(".env"));
    const names = isGit ? [".env", "data/deleted.csv", "photos/lake.jpg", "shop.db"] : [".env"];
    expect(await lost()).toEqual(names);
    const told = await service.describeLossSince(root, capturedAt);
    const toldOf = /written over: (.+?)\. Copies/.exec(told)?.[1]?.split(", ").sort();
    expect(toldOf).toEqual(names.map((name) => JSON.stringify(name)));
    expect(await service.describeLossSince(root, capturedAt)).toBe("");

    // The next turn finds nothing in their place, and keeps the copies.
    await begin();
    const folder = at(/Copies from before are in (\S+)\//.exec(told)?.[1] ?? "");
    // The copy holds a key, so it must be as closed as the original, which was set to 0600 above.
    expect(lstatSync(path.join(folder, ".env")).mode & 0o777).toBe(0o600);
    const [{ revision = "" } = {}] = await service.ignoredLostSince(root, revisionId, capturedAt);
    const files = await service.readFiles(root, revision, names);
    expect(files.get(".env")).toMatchObject({ content: Buffer.from("KEY=1"), mode: 0o600 });
    if (!isGit) return;
    // SQLite opens it also where commands can only read.
    expect(files.get("shop.db")?.content?.[18]).toBe(1);
    write("shop.db", files.get("shop.db")?.content ?? "");
    const database = new Database(at("shop.db"));
    // The order that lived in the log at the baseline is in the copy, and the one inserted later
    // is not.
    expect(database.prepare("SELECT n FROM orders").pluck().all()).toEqual([7]);
    database.close();
  },
);

test("copies of what versions leave out take little room, and a stranger's lead nowhere", async () => {
  const { root, at, write, begin, restart, userData } = setUp("git", {
    ".gitignore": "*.log\n*.dat\n*.o\n",
    "server.log": "one\n",
    "orders.dat": "first",
  });
  // Sorted contents of the copied logs and tables, whichever folders they lie in. Thus the test
  // can say what is kept without knowing how the copies are named.
  const copies = () =>
    (readdirSync(at(IGNORED), { recursive: true, encoding: "utf8" }) as string[])
      .filter((name) => /\.(?:log|dat)$/.test(name))
      .map((name) => readFileSync(at(`${IGNORED}/${name}`), "utf8"))
      .sort();
  const beginWith = async (log: string, orders: string) => {
    write("server.log", log);
    write("orders.dat", orders);
    await begin();
    return copies();
  };
  expect(await beginWith("one\n", "first")).toEqual(["first", "one\n"]);
  // What was added to a file may be taken back too.
  expect(await beginWith("one\ntwo\n", "2nd")).toEqual(["2nd", "first", "one\n", "one\ntwo\n"]);
  const index = at(`${IGNORED}/index.json`);
  // Sets the end of each replaced copy to 32 days ago. Copies that are still current have no such
  // entry in the index, so they are not aged by this.
  const aged = readFileSync(index, "utf8").replace(
    /"until": \d+/g,
    `"until": ${Date.now() - 32 * 24 * 3600_000}`,
  );
  write(`${IGNORED}/index.json`, aged);
  // The aged "first" and "one\n" go. "2nd" was current until this turn, so it stays as an earlier
  // state although it is just being replaced.
  expect(await beginWith("one\ntwo\n", "the third")).toEqual(["2nd", "one\ntwo\n", "the third"]);

  writeFileSync(path.join(userData, "orders.dat"), "secret");
  // An index as it might come with a folder from elsewhere. The path climbs out of the workspace,
  // and a link named like its folder leads to the user's data.
  const entry = { file: "../../../../data/orders.dat", folder: "x", stamp: "1:1", size: 1, keptAt: 1 };
  write(`${IGNORED}/index.json`, JSON.stringify([entry]));
  symlinkSync(userData, at(`${IGNORED}/x`));
  const stranger = restart();
  // Neither the path nor the link is followed, so the read gives nothing. The next turn makes
  // copies of its own, and the data folder keeps its one file.
  expect(await stranger.readFiles(root, "ignored:x", [entry.file])).toEqual(new Map());
  await begin(stranger);
  expect(copies()).toEqual(["one\ntwo\n", "the third"]);
  expect(readdirSync(userData)).toEqual(["orders.dat"]);

  for (const name of readdirSync(at(IGNORED)).filter((one) => one !== "index.json"))
    rmSync(at(`${IGNORED}/${name}`), { recursive: true });
  // The index still lists copies whose folders have been deleted. A new turn has to look at the
  // disk as well, and not take the entry for proof of a copy.
  await begin(stranger);
  expect(copies()).toEqual(["one\ntwo\n", "the third"]);

  // Thousands of object files must not take the place of the one table.
  for (let number = 0; number < 2100; number++) write(`${number}.o`, "x");
  expect(await beginWith("one\ntwo\n", "4th")).toContain("4th");
});

test("a large file outside of versions outlives its deletion, and what a program writes into it where there was time", async () => {
  const films = { "lake.mov": "", "sea.mov": "", "hill.mp4": "" };
  const { root, at, service, begin } = setUp("git", { ".gitignore": "*.mov\n", ...films });
  const bytes = 27 * 2 ** 20;
  for (const name of Object.keys(films)) truncateSync(at(name), bytes);
  const { revisionId, capturedAt } = await begin();
  expect((await service.findUnkept(root))?.files).toEqual([]);
  for (const name of Object.keys(films)) {
    // Opening with `r+` writes into the existing file without cutting it. A hard link would show
    // the same change, so the copy has to have data of its own to survive this.
    writeFileSync(at(name), "spoilt", { flag: "r+" });
    rmSync(at(name));
  }
  const lost = await service.ignoredLostSince(root, revisionId, capturedAt);
  expect(lost.map(({ file }) => file).sort()).toEqual(["hill.mp4", "lake.mov", "sea.mov"]);
  const files = await service.readFiles(root, lost[0]?.revision ?? "", Object.keys(films));
  const mayReplace = vi.fn();
  // Large content is not returned as a buffer but put in place by `putAt`. It asks `mayReplace`
  // before it takes the place of what stands there.
  for (const [name, { putAt }] of files) await putAt?.(at(name), mayReplace);
  // The question now throws, as if the file had been written to in the meantime. The replacement
  // has to stop with that error and leave the film that already stands there.
  mayReplace.mockImplementation(() => {
    throw new Error("written to meanwhile");
  });
  await expect(files.get("lake.mov")?.putAt?.(at("lake.mov"), mayReplace)).rejects.toThrow("meanwhile");
  const contents = Object.keys(films).map((name) => readFileSync(at(name)));
  // Full length, and a first byte of 0. A copy that had taken part in the overwriting would begin
  // with the "s" of "spoilt".
  expect(contents.map((content) => [content.length, content[0]])).toEqual(Array(3).fill([bytes, 0]));
  expect(readdirSync(root).filter((name) => name.endsWith(".tmp"))).toEqual([]);
});

test("a file that a stopped command had begun to write anew is found, also when what is left has been copied", async () => {
  const all = "1,2,3\n".repeat(10);
  const { root, at, write, service, begin } = setUp("git", {
    ...{ ".gitignore": "*.csv\n", "till.csv": all, "log.csv": all, "old.csv": all },
  });
  await begin();
  // The real clock function is put aside before `Date.now` is replaced, or the replacement would
  // call itself.
  const [since, { now }] = [Date.now(), Date];
  // The table had 60 bytes. `till.csv` is down to 3 and was written a second after the start,
  // `log.csv` has grown by one byte, and `old.csv` is shorter but dated 59 seconds before the
  // start. Just the first fits a command that was stopped while writing.
  for (const [name, content, age] of [
    ["till.csv", "1,2", 0],
    ["log.csv", `${all}4`, 0],
    ["old.csv", "1", 60],
  ] as const) {
    write(name, content);
    utimesSync(at(name), since / 1000 + 1 - age, since / 1000 + 1 - age);
  }
  // Ten seconds ahead, so that the files dated one second after `since` lie in the past when the
  // next turn looks at them. The clock is set back even if that turn fails.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 10_000);
  await begin().finally(() => clock.mockRestore());
  expect(await service.findCutShort(root, since)).toEqual([{ file: "till.csv", size: 3, before: 60 }]);
});

test.each([
  ["small", 1],
  ["too large for a version", 27 * 2 ** 20],
])(
  "to move a table back from its earlier copy loses what the user has made since, and not what a stopped task has left: %s",
  async (_, bytes) => {
    const { root, at, write, service, begin } = setUp("git", { "notes.txt": "1" });
    const rows = "2026-01-04,lamp\n";
    // Once the task has left the cut text and says so in `changed`, and once the same file holds
    // the user's rows with nothing claimed. The expectation follows from that alone.
    for (const [left, changed, told] of [
      ["04.01.2026,lamp\n04.0", [at("till.csv")], ""],
      ["2026-01-04,lamp of the user\n", [], ' in these files: "till.csv". '],
    ] as const) {
      // A row has 16 bytes, so 1 asks for a single row and 27 MiB for as many as fill it. The
      // second size is past what a version takes and goes by way of the copies.
      write("till.csv", rows.repeat(Math.ceil(bytes / rows.length)));
      utimesSync(at("till.csv"), 0, 1_600_000_000);
      await begin();
      write("till.csv", left);
      write("notes.txt", told);
      const ended = { terminal: "turn.interrupted", request: "dates", changed } as const;
      await service.autoSaveTurn({ workspacePath: root, ...ended });
      const { capturedAt } = await begin();
      await service.copyEarlier(root, "till.csv");
      const copies = at(".tovix-work/earlier/till.csv");
      const since = Date.now();
      await pause(10);
      // A move keeps the date of the old content, so the replaced file does not look newer than
      // `since`. The loss has to be seen from the content or from the file itself.
      renameSync(path.join(copies, readdirSync(copies)[0] ?? ""), at("till.csv"));
      expect(readFileSync(at("till.csv"), "utf8").startsWith(rows)).toBe(true);
      const note = await service.describeLossSince(root, since, new Set(), `${capturedAt}`);
      // The text that was left is put on both sides so that a failure shows which of the two
      // rounds it was.
      expect([left, note]).toEqual([left, told && expect.stringContaining(told)]);
    }
  },
);

test("a large file is copied once, whatever it is called and wherever it stands", async () => {
  const { root, at, service, begin, restart } = setUp("git", { "VID_1.mp4": "", "Videos/notes.txt": "x" });
  truncateSync(at("VID_1.mp4"), 27 * 2 ** 20);
  await begin();
  const copies = () =>
    (readdirSync(at(IGNORED), { recursive: true, encoding: "utf8" }) as string[])
      .filter((name) => name.endsWith(".mp4"))
      .map((name) => lstatSync(at(`${IGNORED}/${name}`)).ino);
  // Three renames, the last one back to the first name. Each turn finds a large file under a name
  // it has no copy for.
  const names = ["VID_1.mp4", "Party.mp4", "Videos/Tom's 5th.mp4", "VID_1.mp4"];
  for (const [index, name] of names.slice(1).entries()) {
    renameSync(at(names[index] ?? ""), at(name));
    // The application may have ended in between.
    const working = index === 1 ? restart() : service;
    await begin(working);
    expect((await working.findUnkept(root))?.files).toEqual([]);
    // The number of names grows with each turn while the inode stays one, so the further copies
    // are hard links and take no more room. The middle round does it with a new service.
    expect([copies().length, new Set(copies()).size], name).toEqual([index + 2, 1]);
  }
  // Another film of the same length and time is not the same.
  const { atime, mtime } = lstatSync(at("VID_1.mp4"));
  rmSync(at("VID_1.mp4"));
  writeFileSync(at("other.mp4"), Buffer.alloc(27 * 2 ** 20, "x"));
  // Gives other content the length and time of the film. These two agree and the bytes do not, so
  // a second inode has to appear.
  utimesSync(at("other.mp4"), atime, mtime);
  await begin();
  expect(new Set(copies()).size).toBe(2);
});

test("a large file that nothing could be copied of in time is named before a command may write into it", async () => {
  const { root, at, service, begin } = setUp("git", {
    ".gitignore": "*.mov\n",
    "lake.mov": "",
    "sea.mov": "",
    "short.mov": "waves",
    "hill.mp4": "",
  });
  for (const name of ["lake.mov", "sea.mov", "hill.mp4"]) truncateSync(at(name), 27 * 2 ** 20);
  // The first limit handed out is over before any work starts, as if the disk were too slow. The
  // next baseline gets a real limit again.
  vi.spyOn(AbortSignal, "timeout").mockReturnValueOnce(AbortSignal.abort());
  await service.captureBaseline(root);
  expect((await service.findUnkept(root))?.files).toEqual(["hill.mp4", "lake.mov", "sea.mov"]);
  // Thousands of photos may take minutes too.
  expect(lstatSync(at("short.mov")).nlink).toBe(2);
  const { revisionId, capturedAt } = await begin();
  rmSync(at("lake.mov"));
  // Its copy has changed too, and is none.
  writeFileSync(at("sea.mov"), "spoilt", { flag: "r+" });
  rmSync(at("sea.mov"));
  // `lake.mov` was deleted whole and can be given back. `sea.mov` was written into first, so a
  // link to it holds the spoilt content and may not be offered as a copy.
  expect(await service.describeLossSince(root, capturedAt)).toContain('written over: "lake.mov". Copies');
  await begin();
  const lost = await service.ignoredLostSince(root, revisionId, capturedAt);
  expect(lost.map(({ file }) => file)).toEqual(["lake.mov"]);
  // Its space would not be free.
  const left = readdirSync(root, { recursive: true, encoding: "utf8" }).filter((file) =>
    file.endsWith("sea.mov"),
  );
  expect(left).toEqual([]);
});

test("a turn finds what was copied for others that began after it in the same folder", async () => {
  const { root, at, write, service, begin } = setUp("git", { ".gitignore": "*.csv\n", "orders.csv": "1\n" });
  // This turn begins first and asks last. The copies it needs are made by the two turns that begin
  // in between, under their own times.
  const { revisionId = "", capturedAt } = await service.captureBaseline(root);
  // It has run no command yet.
  await begin();
  write("orders.csv", "1\n2\n");
  await begin();
  rmSync(at("orders.csv"));
  const [{ revision } = { revision: "" }] = await service.ignoredLostSince(
    root,
    revisionId ?? "",
    capturedAt,
  );
  const files = await service.readFiles(root, revision, ["orders.csv"]);
  // The answer is the state right before the deletion, and not the one from when the asking turn
  // began.
  expect(files.get("orders.csv")?.content?.toString()).toBe("1\n2\n");
});

test.skipIf(process.getuid?.() !== 0)(
  "a database that only another user may read by now hides no other loss",
  async () => {
    const { root, at, service, begin } = setUp("git", { ".env": "KEY=1", ".gitignore": "*.db\n" });
    new Database(at("shop.db")).exec("CREATE TABLE orders (n); INSERT INTO orders VALUES (7);").close();
    for (const own of [path.dirname(root), root, at(".env"), at("shop.db")]) chownSync(own, ANOTHER_USER, -1);
    await asAnotherUser(async () => {
      const { revisionId, capturedAt } = await begin();
      rmSync(at(".env"));
      // Root for a moment, to add a row and take the database away from the other user. The
      // service then meets a changed file that it could read before and cannot read now.
      process.seteuid?.(0);
      new Database(at("shop.db")).exec("INSERT INTO orders VALUES (8);").close();
      chownSync(at("shop.db"), 0, -1);
      chmodSync(at("shop.db"), 0o600);
      process.seteuid?.(ANOTHER_USER);
      const lost = await service.ignoredLostSince(root, revisionId, capturedAt);
      // The unreadable database is neither reported as lost nor allowed to stop the search, so the
      // missing `.env` is still found.
      expect(lost.map(({ file }) => file)).toEqual([".env"]);
    });
  },
);

test("git: what a command costs and has neither a version nor a copy is kept for the user, and nothing else is", async () => {
  const { root, at, write, service } = setUp("git", {
    ".gitignore": "*.csv\n*.mov\n",
    "regions.csv": "north",
    "film.mov": "",
    "notes.md": "one",
    "../lists/cities.csv": "Ulm",
    "../photos/phone/1.jpg": "lake",
    "../photos/phone/2.jpg": "rain",
    "../photos/camera/1.jpg": "hill",
    "../photos/2.jpg": "sea",
  });
  // More than there can be room for.
  truncateSync(at("film.mov"), 2 ** 43);
  await service.captureBaseline(root);
  // Makes the service look for files without a version or a copy before the commands run, as it
  // would for a turn.
  await service.findUnkept(root);
  const turnStartedAt = Date.now();
  // The system's clock for files may be a tick behind.
  await pause(20);
  write("made.csv", "draft");
  // `moved` lists places outside the workspace that the command was opened to. The note comes when
  // the hold ends and tells where lost files stay; `placeOf` joins that folder with the full path
  // of the original.
  const run = async (command: string, moved = "") => {
    const letGo = await service.holdUnkept(root, moved ? moved.split(" ").map(at) : [], {
      turnId: "t1",
      turnStartedAt,
    });
    execFileSync("/bin/sh", ["-c", command], { cwd: root });
    const told = await letGo();
    const folder = /stay in (.+?)\/ for/.exec(told)?.[1] ?? "";
    return { told, placeOf: (name: string) => path.join(at(folder), name) };
  };

  // The deleted files were made in this turn, are in a version or have a copy; the others were
  // moved, once by a copy that keeps the date followed by a deletion. In each case the content
  // still exists somewhere.
  for (const [harmless, moved] of [
    ["rm made.csv notes.md regions.csv", ""],
    ["mv ../lists/cities.csv ..", "../lists/cities.csv ../cities.csv"],
    // As `mv` does between two disks.
    ["cp -p ../photos/2.jpg 2.jpg; rm ../photos/2.jpg", "../photos/2.jpg 2.jpg"],
  ] as const)
    expect((await run(harmless, moved)).told, harmless).toBe("");
  // Holding files for a command must leave no folder behind when nothing was lost.
  expect(existsSync(at(".tovix-work/lost-files"))).toBe(false);

  const reset = await run("rm *.mov; echo > film.mov");
  expect(reset.told).toContain('no saved version holds: "film.mov". ');
  // The file was deleted and a new one made under its name. The old one is still there in full
  // length, which for this size cannot have come from copying.
  expect(lstatSync(reset.placeOf("film.mov")).size).toBe(2 ** 43);
  // Both are called `1.jpg`, have four bytes and get the same date below. Moved to the same place,
  // the second writes over the first, and nothing but the file itself tells which one was lost.
  const [lost, other] = [at("../photos/camera/1.jpg"), at("../photos/phone/1.jpg")];
  // Those that were unpacked together have the same time.
  for (const photo of [lost, other]) utimesSync(photo, 0, 0);
  const sorted = await run(
    `mv -f ${lost} ../photos; mv -f ${other} ../photos`,
    "../photos/*/?.jpg ../photos/?.jpg",
  );
  expect(sorted.told).toContain(`holds: ${JSON.stringify(lost)}. `);
  expect(readFileSync(sorted.placeOf(lost), "utf8")).toBe("hill");

  // A program may write to a folder that was opened to it, whatever its words say.
  const cleared = await run(`echo x > ../photos/phone/2.jpg; rm -r ../photos/phone`, "../photos");
  expect(cleared.told).toContain(`holds: ${JSON.stringify(at("../photos/phone/2.jpg"))}. `);
  expect(readFileSync(cleared.placeOf(at("../photos/phone/2.jpg")), "utf8")).toBe("rain");

  // As `sed -i` and editors save.
  const cities = at("../cities.csv");
  const saved = await run(`echo Bonn > new; mv new ${cities}`, "../cities.csv");
  expect(saved.told).toContain(`holds: ${JSON.stringify(cities)}. `);
  expect(readFileSync(saved.placeOf(cities), "utf8")).toBe("Ulm");
  write("../own.csv", "Köln");
  const own = at("../own.csv");
  // The start of the turn is put a second ahead, so that `own.csv`, written just now, counts as
  // the user's from before.
  const hold = () => service.holdUnkept(root, [own], { turnId: "t2", turnStartedAt: Date.now() + 1000 });
  const first = await hold();
  write("../own.csv", "Jena");
  // Another command begins, and ends, before the first one does.
  expect(await (await hold())()).toBe("");
  const [, place = ""] = /stay in (.+?)\/ for/.exec(await first()) ?? [];
  expect(readFileSync(path.join(at(place), own), "utf8")).toBe("Köln");

  const lake = at("../photos/1.jpg");
  expect((await run(`echo more >> ${lake}`, "../photos")).told).toBe("");
  // Writes into the same file with less than it had, without deleting it. The kept content is the
  // one before this command, with the line that the command before had added.
  const shrunk = await run(`node -e 'fs.writeFileSync("../photos/1.jpg", "small")'`, "../photos");
  expect(shrunk.told).toContain(`holds: ${JSON.stringify(lake)}. `);
  expect(readFileSync(shrunk.placeOf(lake), "utf8")).toBe("lakemore\n");

  const held = readdirSync(at(".tovix-work/lost-files"));
  // Folders with the ages in hours and the sizes of one file each. The date is set last, since
  // making the file gives its folder a new one.
  for (const [name, hoursAgo, bytes] of [
    ["removed-old", 1000, 1],
    ["removed-large", 2, 2 ** 30],
    ["saved-by-others", 1000, 1],
  ] as const) {
    write(`.tovix-work/lost-files/${name}/a`, "");
    truncateSync(at(`.tovix-work/lost-files/${name}/a`), bytes);
    const then = Date.now() / 1000 - hoursAgo * 3600;
    utimesSync(at(`.tovix-work/lost-files/${name}`), then, then);
  }
  await service.captureBaseline(root);
  // Of those named `removed-`, the old one and the large one are cleared when a turn begins, and
  // the recent ones stay. A folder of another name is left alone however old it is.
  expect(readdirSync(at(".tovix-work/lost-files"))).toEqual([...held, "saved-by-others"]);
});

test("git: nothing of the application's own data is held for a command, however wide the folder that was opened", async () => {
  const { root, at, service } = setUp("git", { "../home/notes.txt": "one", "../home/app/jobs.db": "jobs" });
  vi.stubEnv("TOVIX_USER_DATA_DIR", at("../home/app"));
  await service.captureBaseline(root);
  const letGo = await service.holdUnkept(root, [at("../home")], {
    turnId: "t1",
    turnStartedAt: Date.now() + 1000,
  });
  // Both files go, and both lie below the folder that was opened. The note ends right after the
  // first name, so the application's database is not held and not mentioned.
  for (const name of ["notes.txt", "app/jobs.db"]) rmSync(at(`../home/${name}`));
  expect(await letGo()).toMatch(/no saved version holds: "[^"]+notes\.txt"\. /);
});

test("git: a command's result does not wait until another conversation has saved the folder", async () => {
  const { root, service } = setUp("git", { "notes.txt": "one" });
  const { capturedAt } = await service.captureBaseline(root);
  const letGo = await service.holdUnkept(root, [], { turnId: "t1", turnStartedAt: capturedAt });
  // The copy of the repository is made to wait for ever, and with it the other conversation's
  // baseline. Ending the hold has to give its answer all the same, or this test would run into its
  // time limit.
  vi.spyOn(RepositoryCopies.prototype, "keep").mockReturnValueOnce(new Promise(() => undefined));
  void service.captureBaseline(root);
  expect(await letGo()).toBe("");
});

test("git: a clone inside is versioned, what git ignores is left alone, and nothing is saved twice", async () => {
  const { root, at, write, service, save } = setUp("git", { "clone/a.txt": "1", "old.log": "saved" });
  // Gives the inner folder a repository of its own. Git would otherwise take such a folder as a
  // single link to a commit and leave out its files.
  execFileSync("git", ["init", "--quiet", at("clone")]);
  const first = await save();
  // An unchanged folder gives the same id again, so repeated saves do not lengthen the history.
  expect(await save()).toBe(first);
  rmSync(at("old.log"));
  await save();
  for (const name of ["clone/a.txt", "old.log", "new.log", "notes.local"]) write(name, "2");
  // The rule comes after `old.log` was saved. The version still holds that file, and now the
  // user's git ignores it.
  write(".gitignore", "*.log\n");

  // The first seven characters of an id are enough. `old.log` comes back because the version has
  // it, while `new.log`, which the version lacks, is not deleted, since git ignores it.
  const { restorePoint } = fields(await service.restore(root, first.slice(0, 7)));
  const read = (name: string) => readFileSync(at(name), "utf8");
  expect(["clone/a.txt", "old.log", "new.log", "notes.local"].map(read)).toEqual(["1", "saved", "2", "2"]);
  await service.restore(root, restorePoint);
  // The restore point has taken in the ignored `old.log` as well, because the restore was about to
  // write over it. Otherwise "2" would have been lost.
  expect(["clone/a.txt", "old.log"].map(read)).toEqual(["2", "2"]);
});

test("git: what a version's own rules ignored outlives its restore, also when a turn has removed the rules", async () => {
  const { root, at, write, service, save, contents } = setUp("git", {
    ".gitignore": "records/\n*.log\n",
    "records/病历.txt": "mine",
    ":a.log": "mine",
  });
  const first = await save();
  const before = contents();
  // Without the rules the records look like new files that the version lacks, and a restore
  // deletes such files. It has to go by the rules that the version itself holds.
  rmSync(at(".gitignore"));
  write("made.txt", "");
  await service.restore(root, first);
  // Once more, now that the rules are back and the restore point has been saved in between. The
  // second run must come to the same result.
  await service.restore(root, first);
  expect(contents()).toEqual(before);
});

test("git: no command has so many files to take in that it would be ended before it is through", async () => {
  const names = Array.from({ length: 2500 }, (_, number) => `${number}.txt`);
  const { at, service, root, save, contents } = setUp(
    "git",
    Object.fromEntries(names.map((name) => [name, ""])),
  );
  const run = vi.spyOn(Vault.prototype, "run");
  const first = await save();
  for (const name of names) rmSync(at(name));
  await service.restore(root, first);
  expect(Object.keys(contents())).toHaveLength(2500);
  // Names are passed on standard input with a zero byte after each, so 2000 names split into 2001
  // parts, the last one empty. The 2500 files have to be dealt with in more than one run, both for
  // saving and for restoring.
  const longest = Math.max(...run.mock.calls.map(([, options]) => options?.input?.split("\0").length ?? 0));
  expect(longest).toBeLessThanOrEqual(2001);
});

test("git: a database in use keeps no version from being saved", async () => {
  const { root, at, write, service, save } = setUp("git", { "live.db-shm": "0", "notes.txt": "one" });
  write("live.db-wal", randomBytes(4_000_000));
  // Writes into both files without pause. The position stays below 3,999,000 and the number is
  // short, so the log keeps its 4,000,000 bytes while its content changes under the reader.
  const program = `const [index, log] = ["shm", "wal"].map((end) => fs.openSync("live.db-" + end, "r+"));
    for (let value = 1; ; value++) {
      fs.writeSync(index, String(value), 0);
      fs.writeSync(log, String(value), (value * 4099) % 3_999_000);
    }`;
  const running = spawn(process.execPath, ["-e", program], { cwd: root, stdio: "ignore" });
  try {
    // Waits for the first write, so that the save really meets a file in motion.
    await expect.poll(() => readFileSync(at("live.db-shm"), "utf8")).not.toBe("0");
    const id = await save();
    write("notes.txt", "two");
    await service.captureBaseline(root);
    const files = await service.readFiles(root, id, ["live.db-wal", "notes.txt"]);
    // The length is all that can be said of a file that changes while it is read. The quiet file
    // beside it must be exact, and must be the one from before the second write.
    expect(files.get("live.db-wal")?.content).toHaveLength(4_000_000);
    expect(files.get("notes.txt")?.content?.toString()).toBe("one");
  } finally {
    // The program has no end of its own, so it has to be stopped even when an expectation fails.
    running.kill("SIGKILL");
  }
});

test("git: a full disk hides no version, neither while it lasts nor afterwards", async () => {
  const { root, write, restart, save } = setUp("git", { a: "1" });
  const versions = [{ id: await save() }];
  const service = restart();
  // One write is set to fail. The first history does not use it up, as the refusal further down
  // shows: reading a vault that is in order writes nothing.
  vi.mocked(writeFileAtomic).mockImplementationOnce(() => {
    throw Object.assign(new Error("full"), { code: "ENOSPC" });
  });
  expect(await service.history(root)).toMatchObject({ versions });
  // The settings of the vault no longer are what the service expects, so it has to write them and
  // meets the full disk. The error is passed on and not turned into an empty history, and the next
  // call repairs the file.
  write(`${VAULT}/config`, "to be written anew");
  await expect(service.history(root)).rejects.toMatchObject({ code: "ENOSPC" });
  expect(await service.history(root)).toMatchObject({ versions });
});

test("git: a first save on a full disk fails, and the next one makes the vault", async () => {
  const { at, save } = setUp("git", { notes: "0" });
  vi.mocked(writeFileAtomic).mockImplementationOnce(() => {
    throw Object.assign(new Error("full"), { code: "ENOSPC" });
  });
  await expect(save()).rejects.toThrow();
  // The failed attempt may have left a part of the vault. The second save has to complete it, and
  // must not take it for a finished one.
  await save();
  expect(existsSync(at(`${VAULT}/HEAD`))).toBe(true);
});

/**
 * Git files an object under the hash of its content, so this path belongs to one of the texts that
 * the next test saves as `notes`. Changing those texts means changing the path.
 */
const NOTES_OBJECT = `${VAULT}/objects/56/a6051ca2b02b04ef92d5150c9ef600403cb1de`;

// The last number is how many versions the history has after the mending save. Two remain where
// the index is cut or the object is empty. With the other kinds of damage the history starts again
// with the version just saved.
test.each([
  [".tovix-work/version-index", "cut", 2],
  [NOTES_OBJECT, "", 2],
  [NOTES_OBJECT, "garbage", 1],
  [`${VAULT}/refs/heads/master`, "", 1],
  [`${VAULT}/HEAD`, "", 1],
])("git: with %s damaged to %j a restore changes nothing, and a save mends it", async (name, left, kept) => {
  const { root, at, write, service, save, contents } = setUp("git", { notes: "0" });
  const first = await save();
  write("notes", "1");
  await save();
  const before = contents();
  // Removed before it is written, since git makes its objects read-only and a write into one could
  // be refused.
  rmSync(at(name));
  write(name, left);
  // The restore finds the damage before it touches the folder. A save may mend the vault
  // afterwards, and the last lines check that the version it made can really be brought back.
  await expect(service.restore(root, first)).rejects.toMatchObject({ code: "VERSION_HISTORY_DAMAGED" });
  expect(contents()).toEqual(before);

  const mended = await save();
  expect(fields(await service.history(root)).versions).toHaveLength(kept);
  write("notes", "2");
  await service.restore(root, mended);
  expect(contents()).toEqual(before);
});

test("git: a stranger's vault runs nothing and writes nowhere else; a killed git blocks nothing", async () => {
  const { root, at, write, service, restart, save, userData } = setUp("git", { "a.txt": "1" });
  await save();
  const command = `touch ${userData}/ran`;
  // Two settings by which git runs a program of its own accord, next to the hook and the
  // attributes written below. The command would leave a file named `ran` in the user's data
  // folder.
  const config = `[core]\nfsmonitor = ${command}\n[filter "x"]\nclean = ${command}\n`;
  // Written again for each round, for a service that has checked the vault before must not rely on
  // that, and a new one must not take over what it finds.
  for (const [index, next] of [service, restart()].entries()) {
    write(`${VAULT}/config`, config);
    write(`${VAULT}/info/attributes`, "* filter=x");
    chmodSync(write(`${VAULT}/hooks/reference-transaction`, `#!/bin/sh\n${command}\n`), 0o755);
    // The lock of a git that was ended in the middle of its work. Git refuses to write an index
    // while its lock exists, so the save has to clear it, and the unfinished pack goes too.
    write(".tovix-work/version-index.lock", "");
    const unfinished = write(`${VAULT}/objects/pack/tmp_pack_1`, "");
    write("a.txt", `change ${index}`);
    expect(await next.save(root)).toMatchObject({ mode: "git" });
    expect(existsSync(unfinished)).toBe(false);
  }
  expect(fields(await service.history(root)).versions).toHaveLength(3);

  rmSync(at(`${VAULT}/refs/heads`), { recursive: true });
  // The branches of the vault would now be written into the user's data folder. A new service does
  // not use such a vault and saves a snapshot, and the empty folder at the end shows that neither
  // a ref nor `ran` was written there.
  symlinkSync(userData, at(`${VAULT}/refs/heads`));
  expect(await restart().save(root)).toMatchObject({ mode: "local" });
  expect(readdirSync(userData)).toEqual([]);
});

test("snapshots: fifty are kept, the oldest can be restored, a damaged one changes nothing", async () => {
  const { root, at, write, service, save, contents } = setUp("local", { a: "first" });
  const oldest = await save();
  // An empty folder named like a snapshot, as an interrupted save could leave it. It must not be
  // counted or restored as a version.
  mkdirSync(at(".tovix-work/version-snapshots/local-1-00"));
  write("a", "later");
  // With the first save this makes fifty. The restore then saves its own point, which would push
  // out the oldest, the very one that is being restored.
  for (let count = 1; count < 50; count += 1) await save();
  const { restorePoint } = fields(await service.restore(root, oldest));
  expect(readdirSync(at(".tovix-work/version-snapshots"))).toHaveLength(50);

  // The same length as "later", so the size gives nothing away. The content has to be checked
  // before the restore changes a file.
  write(`.tovix-work/version-snapshots/${restorePoint}/files/a`, "LATER");
  await expect(service.restore(root, restorePoint)).rejects.toMatchObject({
    code: "VERSION_SNAPSHOT_CORRUPT",
  });
  expect(contents().a).toContain("first");
});

test("only a save installs git, once; a git that comes later hides no snapshots", async () => {
  const { root, service, restart, save, installPack } = setUp("local", { a: "1" });
  // Looking at versions must not start an installation, which can take long and was not asked for.
  await Promise.all([service.history(root), service.status(root)]);
  expect(installPack).not.toHaveBeenCalled();
  const id = await save();
  await service.save(aWorkspace().root);
  // The second workspace belongs to the same service, so one attempt serves both even though it
  // has brought no git.
  expect(installPack).toHaveBeenCalledTimes(1);

  // Now the installation does bring git. A new workspace is kept by it, while the one with
  // snapshots stays with them, for its history would otherwise seem empty.
  installPack.mockImplementation(async () => void vi.stubEnv("PATH", SEARCH_PATH));
  const later = restart();
  expect(await later.save(aWorkspace().root)).toMatchObject({ mode: "git" });
  expect(await later.status(root)).toMatchObject({ mode: "local", latest: { id } });
});

test("git is found behind an entry of the search path that cannot be looked at", async () => {
  const loop = aWorkspace({}).at("loop");
  // A link to itself, so that looking up anything below it ends in an error other than "not
  // there". The search has to go on to the next entry.
  symlinkSync(loop, loop);
  vi.stubEnv("PATH", [loop, SEARCH_PATH].join(path.delimiter));
  const finder = new GitFinder({ packFolder: () => "", installPack: async () => undefined });
  expect(await finder.present()).not.toBeNull();
});

/**
 * Runs git in the given folder with an identity on the command line, so no settings of the machine
 * are needed. The output is trimmed, which callers have to remember where a last line break
 * matters.
 */
const gitIn =
  (root: string) =>
  (...words: string[]) =>
    execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], {
      cwd: root,
      encoding: "utf8",
    }).trim();

test("a script that deletes the user's repository, or begins it anew, loses no history", async () => {
  const { root, at, service } = setUp("git", { "a.md": "one" });
  const git = gitIn(root);
  const subjects = () => git("log", "--format=%s").split("\n");
  const commit = (name: string) => git("commit", "-q", "--allow-empty", "-m", name);
  const lost = async (revision: string) =>
    fields(await service.previewRestore(root, revision)).files.map((file) => file.path);
  const begin = async () => (await service.captureBaseline(root)).revisionId ?? "";
  const branches = () => git("for-each-ref");
  git("init", "-q");
  commit("first");
  // Two of the names resemble folders and temporary files that git has inside its own directory. A
  // copy that left out such files by name alone would lose these branches.
  for (const name of ["topic", "objects/new", "tmp_notes"]) git("branch", name);
  // Dates the object folders far back, so that they look unchanged for long. The copy must not
  // leave them out for that.
  for (const folder of readdirSync(at(".git/objects"))) utimesSync(at(`.git/objects/${folder}`), 1000, 1000);
  await begin();
  git("branch", "-D", "topic");
  commit("second");
  // `topic` was a file among the refs and now has to be a folder for `topic/one`. The copy from
  // the turn before still has the file in that place.
  for (const name of ["topic/one", "objects/new"]) git("branch", "-f", name);
  const revision = await begin();
  expect(await lost(revision)).toEqual([]);

  // The first round has loose objects and refs, the second has them packed by `gc`. Both forms
  // have to survive the deletion.
  for (const tidyUp of [() => undefined, () => git("gc", "-q")]) {
    tidyUp();
    await begin();
    const before = branches();
    rmSync(at(".git"), { recursive: true });
    await begin();
    // The whole repository is shown as one entry, not as its many files.
    expect(await lost(revision)).toEqual([".git"]);
    fields(await service.restore(root, revision));
    expect([subjects(), branches()]).toEqual([["second", "first"], before]);
    // The log could look right while objects are missing. `fsck` walks through them and prints
    // nothing when the repository is complete.
    expect(git("fsck", "--full")).toBe("");
  }

  // A version and the copy of a repository tell whole seconds.
  await pause(1000 - (Date.now() % 1000));
  rmSync(at(".git"), { recursive: true });
  // Here a repository does exist, but with another history. Asking for `.git` by name brings the
  // old one back in its place.
  git("init", "-q");
  commit("anew");
  await begin();
  fields(await service.restore(root, revision, [".git"]));
  expect(subjects()).toEqual(["second", "first"]);
  expect(await lost(revision)).toEqual([]);
});

test("reading the user's repository runs no program that a command has named to it", async () => {
  const { root, at } = aWorkspace({ run: `#!/bin/sh\ntouch "$(dirname "$0")/ran"\n` });
  chmodSync(at("run"), 0o755);
  const git = gitIn(root);
  git("init", "-q");
  git("commit", "-q", "--allow-empty", "-m", "first");
  const signature = "\ngpgsig -----BEGIN PGP SIGNATURE-----\n\n";
  // The header of a commit ends at the first empty line, and a signature belongs at its end. The
  // replacement puts one there, so that git has something to verify.
  const signed = git("cat-file", "commit", "HEAD").replace("\n\n", signature);
  writeFileSync(at("commit"), `${signed}\n`);
  git("update-ref", "HEAD", git("hash-object", "-t", "commit", "-w", "commit"));
  // With this setting `git log` checks signatures by itself, through the program named in the next
  // line. Reading the history must not follow it.
  git("config", "log.showSignature", "true");
  git("config", "gpg.program", at("run"));
  const copies = new RepositoryCopies({ executable: "git", env: process.env, run: runProgram }, root);
  // No commit has a file `a`, so the list is empty. What counts is that the history was read
  // without the script having left `ran`.
  expect(await copies.committedBefore([{ file: "a", before: "none" }])).toEqual([]);
  expect(existsSync(at("ran"))).toBe(false);
});

test("what is known of git's long log keeps none of it in memory", async () => {
  const { root, at } = aWorkspace({});
  mkdirSync(at(".git/logs"), { recursive: true });
  // 2500 lines of 201 bytes are about half a megabyte. Fifty calls that each held on to the text
  // would keep some 24 MiB, well above the 5 that are allowed.
  writeFileSync(at(".git/logs/HEAD"), `${"0".repeat(200)}\n`.repeat(2500));
  const copies = new RepositoryCopies({ executable: "git", env: process.env, run: runProgram }, root);
  setFlagsFromString("--expose-gc");
  const held = () => {
    // The flag is set while the process runs, so `gc` is not among the globals here and is fetched
    // from a new context. Collecting first leaves just what is really held.
    runInNewContext("gc")();
    return process.memoryUsage().heapUsed / 2 ** 20;
  };
  // One call before the first measurement, so that what is set up once does not count as growth.
  await copies.noteMoves();
  const heldBefore = held();
  for (let command = 0; command < 50; command++) await copies.noteMoves();
  expect(held() - heldBefore).toBeLessThan(5);
});

test("a repository that is deleted while it is copied takes nothing from its copy", async () => {
  // Passes each call on to git and keeps its exit code, but deletes the objects right after the
  // first `cat-file`. The repository thus goes in the middle of the copying and not before it.
  const deleting =
    '#!/bin/sh\ngit "$@"\ncode=$?\n[ "$1" = cat-file ] && rm -rf "$GIT_DIR/objects"\nexit $code\n';
  const { root, at } = aWorkspace({ "git.sh": deleting });
  chmodSync(at("git.sh"), 0o755);
  const git = gitIn(root);
  git("init", "-q");
  git("commit", "-q", "--allow-empty", "-m", "first");
  const copies = new RepositoryCopies({ executable: at("git.sh"), env: process.env, run: runProgram }, root);
  await copies.keep();
  // The second run meets a repository without objects. It must not bring the copy into line with
  // that, or the first run's work would be lost.
  await copies.keep();
  // Shows that the wrapper has struck, for otherwise the test would pass without a deletion.
  expect(existsSync(at(".git/objects"))).toBe(false);
  // Asks for the latest copy from before now and puts it in place. The log can then be read again,
  // which takes the objects that had been deleted.
  await copies.bringBack((await copies.lostSince(Date.now())) ?? 0);
  expect(git("log", "--format=%s")).toBe("first");
});
