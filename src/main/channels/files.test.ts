/*
 * Tests the file channels the way the page uses them: a test writes real files, asks a channel
 * through the shared `bench`, and checks the answer and often what then stands on the disk. A new
 * workspace folder is set before each test. Tests about rejects first record a change in a fixed
 * order: snapshot, write, emit the diff. They then reject, revert or undo it, and several also
 * read what the model is told about the outcome.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { assistantMembers as members, type RevertedFile } from "../../shared/channels/index.ts";
import { openInOtherProgram } from "../../shared/testing/open-file.ts";
import { recordChanges } from "../workspace/folder-fixture.ts";
import { WorkspaceVersionService } from "../workspace/index.ts";
import { registerFileChannels } from "./files.ts";
import { ChannelBench } from "./workspaces-fixture.ts";
import { registerVersionChannels } from "./workspaces-versions.ts";

const MIB = 1024 * 1024;
const bench = new ChannelBench((context) => {
  registerFileChannels(context);
  registerVersionChannels(context);
});
/**
 * The helpers read this when they are called, not when they are defined, so they act on the folder
 * of the running test.
 */
let workspace: string;

beforeEach(() => {
  workspace = bench.newFolder("first");
});

/**
 * Creates missing parent folders, so a name may hold slashes. A second call with the same name
 * overwrites the content. Returns the absolute path, which the channels need, since they refuse
 * relative ones.
 */
function file(name: string, content = "text"): string {
  const filePath = path.join(workspace, name);
  mkdirSync(path.dirname(filePath), { recursive: true });
  writeFileSync(filePath, content);
  return filePath;
}

describe("attaching", () => {
  it("stages what can be staged and names what cannot", async () => {
    const gone = path.join(workspace, "gone.txt");
    // One file, one missing path and one folder. The missing one must land in `errors` without
    // spoiling the other two, and `ok` stays true.
    bench.chosen = [file("a.txt"), gone, workspace];
    expect(await bench.ask(members.pickFiles)).toMatchObject({
      ok: true,
      files: [{ name: "a.txt" }, { kind: "directory" }],
      errors: [{ path: gone, error: "FILE_NOT_FOUND" }],
    });
    // No choice at all is reported as a cancel, not as an empty list of files.
    bench.chosen = null;
    expect(await bench.ask(members.pickFiles)).toEqual({ ok: false, canceled: true });
    // One byte above 20 MiB: 20 * 1,048,576 + 1 = 20,971,521 bytes.
    expect(await bench.ask(members.pasteFile, new Uint8Array(20 * 2 ** 20 + 1), "a.zip")).toEqual({
      ok: false,
      error: "FILE_TOO_LARGE",
    });
  });

  it("takes files from the clipboard, but never out of pasted text that only names one", async () => {
    const one = file("one.txt");
    const two = file("two words.txt");
    // The second case names one file twice, as a copied file and as text, and must yield it once.
    // The third mixes a quoted path, a CRLF and a file address whose scheme is in capitals. In the
    // fourth and fifth, one line is not the path of anything that exists, so the whole text
    // attaches nothing, not even the line that is a good path. The last is the root of a drive,
    // which `normalizeClipboardFilePath` turns into an empty path.
    const cases: [text: string, filePaths: string[], names: string[]][] = [
      ["", [one], ["one.txt"]],
      [one, [one], ["one.txt"]],
      [`"${one}"\r\n${pathToFileURL(two).href.replace("file", "FILE")}\n`, [], ["one.txt", "two words.txt"]],
      [`$ pwd\n${workspace}`, [], []],
      [`${one}\n${path.join(workspace, "gone.txt")}`, [], []],
      [path.parse(one).root, [], []],
    ];
    for (const [text, filePaths, names] of cases) {
      bench.clipboard = { text, filePaths };
      const answer = await bench.ask(members.pasteClipboardFiles);
      // The second argument labels a failure with the clipboard text of its case.
      expect(answer, text).toMatchObject({ ok: true, empty: names.length === 0, errors: [] });
      expect(answer.ok && answer.files.map(({ name }) => name)).toEqual(names);
    }
  });

  it("previews the beginning of text files only", async () => {
    const large = file("large.TXT");
    // Lengthens the file to 5 MiB by filling it with zero bytes. The checks below count on each of
    // them decoding to one character, so that text length and byte count can be compared.
    truncateSync(large, 5 * MIB);
    // A folder whose name passes the extension check, so that only the look at the disk can refuse
    // it, with NOT_FILE.
    mkdirSync(path.join(workspace, "folder.md"));
    const lengths = async (maxBytes: number) => {
      const answer = await bench.ask(members.readTextFile, large, { maxBytes });
      return answer.ok && [answer.text.length, answer.bytes, answer.truncated];
    };
    // A budget of 10 MiB is cut to the maximum of 4 MiB, and -1 falls back to the default of 1
    // MiB. `bytes` gives the full 5 MiB both times.
    expect(await lengths(10 * MIB)).toEqual([4 * MIB, 5 * MIB, true]);
    expect(await lengths(-1)).toEqual([MIB, 5 * MIB, true]);
    expect(await bench.ask(members.readTextFile, file("empty.md", ""))).toEqual({
      ok: true,
      text: "",
      bytes: 0,
      truncated: false,
    });
    // The first name has an accepted extension but is relative, so it is refused as a path. The
    // second exists, but has the wrong extension.
    for (const [name, error] of [
      ["a.md", "INVALID_PATH"],
      [file("a.pdf"), "UNSUPPORTED_TYPE"],
      [path.join(workspace, "folder.md"), "NOT_FILE"],
    ] as const) {
      expect(await bench.ask(members.readTextFile, name)).toEqual({ ok: false, error });
    }
  });

  it("previews a file that was moved at its new place", async () => {
    // Nothing is written at `old`; the file exists only below `pages`. The path can therefore be
    // found only through the media lookup, which is replaced here by one that knows this single
    // move.
    const [old, moved] = [path.join(workspace, "home.html"), file("pages/home.html", "<h1>Home</h1>")];
    const inspectLocalMediaPath = (asked: string) =>
      asked === old ? { ok: true, path: moved } : { ok: false, error: "NOT_FOUND" };
    Object.assign(bench.context, { inspectLocalMediaPath });
    expect(await bench.ask(members.readTextFile, old)).toMatchObject({ ok: true, text: "<h1>Home</h1>" });
    // The lookup refuses this path, so the request must fail and not fall back to the moved file.
    expect(await bench.ask(members.readTextFile, `${old}x.html`)).toMatchObject({ ok: false });
  });
});

describe("looking into folders", () => {
  it("finds files by any part of their path, within bounds", async () => {
    // Only `src/Main.ts` may be found of these four: `node_modules` is skipped by its name, and
    // names with a leading dot are passed over, folders and files alike.
    for (const name of ["src/Main.ts", "node_modules/main.ts", ".git/main.ts", ".main.ts"]) file(name);
    // The root is depth 0, so the folder `6` is read at depth 6, the last one allowed, and its
    // file is found. The folder `7` would need depth 7 and is never read.
    file("1/2/3/4/5/6/main.ts");
    file("1/2/3/4/5/6/7/main.ts");
    const found = await bench.ask(members.searchFiles, workspace, "MAIN");
    expect(found.ok && found.files.map(({ relPath }) => relPath).sort()).toEqual([
      path.join("1/2/3/4/5/6/main.ts"),
      path.join("src/Main.ts"),
    ]);
    // These sixty match only through the name of their folder, the weakest of the three ranks.
    for (let number = 0; number < 60; number += 1) file(`many/${number}.txt`);
    for (const name of ["one/old many.txt", "two/Many days.txt"]) file(name);
    const count = async (limit?: number) => {
      const answer = await bench.ask(members.searchFiles, workspace, "many", limit);
      return answer.ok && answer.files.length;
    };
    // With 62 matches on the disk, a missing limit and 0 both give the default of 20, and 500 is
    // cut to 50.
    expect([await count(), await count(0), await count(500)]).toEqual([20, 20, 50]);
    // Only one name begins with the query, fewer than the three wanted, so the search goes on past
    // the sixty weak hits and the ranks decide the order. The third place goes to one of the
    // sixty, depending on the order in which the folder is read, so only the first two are
    // compared.
    const best = await bench.ask(members.searchFiles, workspace, "many", 3);
    expect(best.ok && best.files.map(({ name }) => name).slice(0, 2)).toEqual([
      "Many days.txt",
      "old many.txt",
    ]);
    // `inFolder` refuses a root that is a file before the search starts, so the empty query plays
    // no part.
    expect(await bench.ask(members.searchFiles, file("a.txt"), "")).toEqual({
      ok: false,
      error: "NOT_A_DIRECTORY",
    });
  });

  it("lists one level, folders first", async () => {
    for (const name of ["b.XLSX", "a.unknown", "z/inner.txt", ".hidden", "node_modules/x"]) file(name);
    // A link to nowhere makes `stat` fail. The entry must drop out of the list without failing the
    // whole answer.
    symlinkSync(path.join(workspace, "nowhere"), path.join(workspace, "broken"));
    const answer = await bench.ask(members.listDirectory, workspace);
    // `z` sorts last by name but comes first as a folder, and `inner.txt` is not listed because
    // only one level is read. The extension is given in small letters, which is how `b.XLSX` finds
    // its icon.
    expect(answer.ok && answer.entries.map(({ name, ext, iconType }) => [name, ext, iconType])).toEqual([
      ["z", "", "file"],
      ["a.unknown", ".unknown", "file"],
      ["b.XLSX", ".xlsx", "sheet"],
    ]);
  });
});

describe("judging what the agent wrote", () => {
  it("takes a turn back and brings it again, inside the workspace only", async () => {
    const { fileChanges, sessions } = bench.context;
    const id = sessions.activeSessionId ?? "";
    const outside = path.join(bench.newFolder("outside"), "secret.txt");
    writeFileSync(outside, "old");
    // The link lies inside the workspace but leads out of it, so the write through it below
    // changes `secret.txt`.
    symlinkSync(outside, path.join(workspace, "link.txt"));
    const inside = file("inside.txt", "old");
    // The index serves as the tool id: the snapshot and the diff of one write must share it, and
    // the two writes must not.
    for (const [toolId, filePath] of [inside, path.join(workspace, "link.txt")].entries()) {
      fileChanges.captureBeforeSnapshot(id, `${toolId}`, "write", { filePath });
      writeFileSync(filePath, "new");
      fileChanges.emitDiffForTool(id, `${toolId}`, "t1");
    }

    const refused = { filePath: path.join(workspace, "link.txt"), ok: false, error: "PATH_OUTSIDE_PROJECT" };
    expect(await bench.ask(members.rejectChange, id, refused.filePath)).toEqual({
      ok: false,
      error: refused.error,
    });
    // One refused file fails the turn as a whole but does not hold up the other: `inside.txt` goes
    // back, and `failed` repeats only what was refused.
    expect(await bench.ask(members.revertTurn, id, "t1")).toEqual({
      ok: false,
      results: [{ filePath: inside, ok: true }, refused],
      failed: [refused],
    });
    // The file outside keeps "new", which shows that neither the reject nor the revert wrote
    // through the link.
    expect([readFileSync(inside, "utf8"), readFileSync(outside, "utf8")]).toEqual(["old", "new"]);
    expect(await bench.ask(members.unrevertTurn, id, "t1")).toMatchObject({ ok: true });
    expect(readFileSync(inside, "utf8")).toBe("new");
    // The first call has used up the revert, so nothing is left to bring again.
    expect(await bench.ask(members.unrevertTurn, id, "t1")).toMatchObject({ error: "NOTHING_TO_UNDO" });
  });

  it.skipIf(process.platform === "win32")(
    "leaves what another program has open as it is, until it is closed there and has left nothing to write, and tells the model",
    async () => {
      const { fileChanges, fileVerdicts, sessions } = bench.context;
      const id = sessions.activeSessionId ?? "";
      const names = ["data.db", "report.txt"];
      const [data = "", report = ""] = names.map((name) => file(name, "old"));
      for (const filePath of [data, report]) {
        fileChanges.captureBeforeSnapshot(id, filePath, "write", { filePath });
        writeFileSync(filePath, "new");
        fileChanges.emitDiffForTool(id, filePath, "t1");
      }
      const contents = () => [data, report].map((each) => readFileSync(each, "utf8"));
      // From here until `close`, another program holds the database open, while the report stays
      // free.
      const close = await openInOtherProgram(data);
      const refused = { ok: false, error: "FILE_IN_USE" };
      expect(await bench.ask(members.rejectChange, id, data)).toEqual(refused);
      expect(await bench.ask(members.rejectChanges, id, [data], null)).toEqual({
        ok: false,
        results: [{ filePath: data, ...refused }],
      });
      expect(await bench.ask(members.revertTurn, id, "t1")).toMatchObject({
        failed: [{ filePath: data, ...refused }],
      });
      // The two single rejects and the turn left the database alone; the turn still took back the
      // report.
      expect(contents()).toEqual(["new", "old"]);
      const told = fileVerdicts.toldSince(0, id, workspace);
      // Both outcomes must reach the model: what went back, and what had to stay with the reason
      // for it.
      expect(told).toContain('took back your latest changes to "report.txt", of one task or several. ');
      expect(told).toContain('wanted "data.db" back as before, but a program or job that runs has');

      // SQLite keeps written rows in a `-wal` file beside the database until they are moved into
      // it. While one with content is left, closing the program is not enough for a reject.
      writeFileSync(`${data}-wal`, "rows");
      await close();
      const reject = () => bench.ask(members.rejectChange, id, data);
      // Asks again until the error turns from FILE_IN_USE into FILE_CHANGED_SINCE. That is
      // possible because a refused reject leaves the change open.
      await expect.poll(reject).toEqual({ ok: false, error: "FILE_CHANGED_SINCE" });
      rmSync(`${data}-wal`);
      expect(await reject()).toEqual({ ok: true });
      expect(contents()).toEqual(["old", "old"]);
    },
  );
});

it("tells the model which files had to stay in a folder that it had moved", async () => {
  const { fileChanges, fileVerdicts, sessions } = bench.context;
  const id = sessions.activeSessionId ?? "";
  const notes = file("plan/notes.txt", "one");
  const results = [{ filePath: notes, ok: false, error: "FOLDER_STAYS" }];
  // The result is supplied for a single call and no folder is moved. What is tested is how the
  // channel passes the refusal on and words it for the model.
  vi.spyOn(fileChanges, "rejectChanges").mockResolvedValueOnce(results);
  expect(await bench.ask(members.rejectChanges, id, [notes], null)).toMatchObject({ ok: false, results });
  expect(fileVerdicts.toldSince(0, id, workspace)).toContain(
    'wanted "plan/notes.txt" back as before, but the folder that you had moved could not go back whole',
  );
});

it("moves files back outside of the workspace too, but through no link that has come since", async () => {
  const { fileChanges, sessions } = bench.context;
  const id = sessions.activeSessionId ?? "";
  const [desk, secrets] = [bench.newFolder("desk"), bench.newFolder("secrets")];
  // Each file holds its own name, so the last check can tell that both came back and neither took
  // the other's place.
  for (const name of ["1.jpg", "key"]) writeFileSync(path.join(desk, name), name);
  const places = ["1.jpg", "key"].map((name) => path.join(desk, "Old", name));
  const turn = { sessionId: id, turnId: "t1", turnStartedAt: Date.now() + 1000 };
  // The hold starts before the files move and `end` closes it afterwards, so the moves fall in
  // between.
  const end = await fileChanges.holdUnkept(workspace, [desk], { ...turn, id: "mv", input: {} });
  mkdirSync(path.join(desk, "Old"));
  for (const movedTo of places) {
    const moved = { file: path.join(desk, path.basename(movedTo)), before: undefined, movedTo };
    renameSync(moved.file, movedTo);
    bench.movedOutside.push(moved);
  }
  await end();
  const reject = () => bench.ask(members.rejectChanges, id, places, null);
  // The real folder steps aside and a link of the same name takes its place, so both recorded
  // paths now lead into `secrets`.
  renameSync(path.join(desk, "Old"), path.join(desk, "Older"));
  symlinkSync(secrets, path.join(desk, "Old"));
  writeFileSync(path.join(secrets, "key"), "secret");
  // Behind the link `key` exists and `1.jpg` does not, yet both get the same refusal: the link in
  // the path decides, not whether a file is found there.
  const refused = places.map((filePath) => ({ filePath, ok: false, error: "PATH_OUTSIDE_PROJECT" }));
  expect(await reject()).toEqual({ ok: false, results: refused });
  // This removes the link and not the folder it leads to. With the real folder back under its name
  // the same request succeeds, so the refusal has not used up the changes.
  rmSync(path.join(desk, "Old"));
  renameSync(path.join(desk, "Older"), path.join(desk, "Old"));
  expect(await reject()).toMatchObject({ ok: true });
  expect(["1.jpg", "key"].map((name) => readFileSync(path.join(desk, name), "utf8"))).toEqual([
    "1.jpg",
    "key",
  ]);
});

describe("with versions", () => {
  // Null for a missing file, so one comparison covers both content and absence.
  const read = (filePath: string) => (existsSync(filePath) ? readFileSync(filePath, "utf8") : null);
  // Records one write by the agent. The turn and the name together make the tool id, so changes to
  // the same file in different turns stay apart.
  const change = (turnId: string, name: string, content: string) => {
    const { fileChanges, sessions } = bench.context;
    const [id, filePath] = [sessions.activeSessionId ?? "", path.join(workspace, name)];
    fileChanges.captureBeforeSnapshot(id, `${turnId} ${name}`, "write", { filePath });
    writeFileSync(filePath, content);
    fileChanges.emitDiffForTool(id, `${turnId} ${name}`, turnId);
    return filePath;
  };
  /** As a press on "Reject" does it. Answers what its "Undo" does. */
  const reject = async (...filePaths: string[]) => {
    const { sessions } = bench.context;
    const id = sessions.activeSessionId ?? "";
    // Read before the reject, which closes these changes. The turn id of the last matching one
    // goes along with the request, or null when none of the files has an open change.
    const latest = bench.context.fileChanges
      .openChanges(id)
      .findLast(({ filePath }) => filePaths.includes(filePath));
    const answer = await bench.ask(members.rejectChanges, id, filePaths, latest?.turnId ?? null);
    const { revision = "" } = answer;
    // Undo takes names relative to the project. The base name is enough only because these tests
    // keep their files directly in the workspace.
    const names = filePaths.map((filePath) => path.basename(filePath));
    const projectId = sessions.findById(id)?.projectId ?? "";
    return { revision, undo: () => bench.ask(members.undoReject, projectId, revision, names) };
  };
  // Gives lines such as "t1 note.txt added", so that a test can compare the whole list of open
  // changes at once.
  const open = () =>
    bench.context.fileChanges
      .openChanges(bench.context.sessions.activeSessionId ?? "")
      .map(({ turnId, fileName, status }) => `${turnId} ${fileName} ${status}`);

  // A new version service for each test. The trash is made to fail, so a new file can be taken
  // away only when a version holds it, and these tests then depend on the versions alone.
  beforeEach(() => {
    const git = { packFolder: () => "", installPack: async () => undefined };
    Object.assign(bench.context, { workspaceVersionService: new WorkspaceVersionService(git) });
    vi.spyOn(bench.context.shell.system, "trash").mockRejectedValue(new Error("no trash on this disk"));
  });

  it("undoes each of several rejects of a file to exactly what stood before it", async () => {
    const note = change("t1", "sick note.txt", "one day");
    change("t2", "sick note.txt", "two days");
    const list = change("t2", "list.txt", "new");
    const stood = open();
    const first = await reject(note);
    // The reject took back only the latest turn, t2, so the text of t1 stands again. The second
    // reject of the same file then takes that too, and the file is gone.
    expect(read(note)).toBe("one day");
    const other = await reject(list);
    const second = await reject(note);
    expect([read(note), read(list), open()]).toEqual([null, null, []]);

    // The undos run in another order than the rejects: the second, the first, then the one of the
    // list. Each must restore only its own file, so the list stays away until its own undo.
    expect(await second.undo()).toMatchObject({ ok: true, files: ["sick note.txt"] });
    expect([read(note), read(list), open()]).toEqual(["one day", null, ["t1 sick note.txt added"]]);
    await first.undo();
    expect([read(note), read(list)]).toEqual(["two days", null]);
    await other.undo();
    // Both lists are sorted, because the order in which changes come back does not matter here.
    expect([read(note), read(list), open().sort()]).toEqual(["two days", "new", stood.sort()]);
  });

  it("brings back with the first of two rejects also what the second has taken, and nothing over later work", async () => {
    const note = change("t1", "note.txt", "one day");
    change("t2", "note.txt", "two days");
    // The first reject goes from "two days" to "one day", the second from "one day" to no file.
    const [first, second] = [await reject(note), await reject(note)];
    await first.undo();
    // Undoing the first restores what stood before it, and with that also the change of t1, which
    // the second had taken.
    expect([read(note), open()]).toEqual(["two days", ["t1 note.txt added", "t2 note.txt modified"]]);
    // The second undo would bring back "one day", but "two days" stands there by now, so it must
    // refuse and leave the file alone.
    expect(await second.undo()).toMatchObject({ ok: false, error: "FILE_CHANGED_SINCE" });
    expect(read(note)).toBe("two days");

    // This reject leaves "one day", and t3 then writes over it. Once the reject of t3 is undone,
    // "three days" stands there again, and undoing the third reject would overwrite that later
    // work.
    const third = await reject(note);
    change("t3", "note.txt", "three days");
    const fourth = await reject(note);
    await fourth.undo();
    expect(await third.undo()).toMatchObject({ ok: false, error: "FILE_CHANGED_SINCE" });
    expect(read(note)).toBe("three days");
  });

  it("gives a renamed project its later name again with Undo, and all that no version has of it", async () => {
    vi.stubEnv("TOVIX_HOME", bench.newFolder("home"));
    const { sessions } = bench.context;
    const id = sessions.activeSessionId ?? "";
    const versions = new WorkspaceVersionService({
      packFolder: () => "",
      installPack: async () => undefined,
    });
    const fileChanges = recordChanges(workspace, versions);
    // The channel must use the same recorder and version service as the steps below, or it would
    // know nothing of the rename recorded here.
    Object.assign(bench.context, { workspaceVersionService: versions, fileChanges });
    // The file in `node_modules` is the part that no version has, so it must come back with the
    // folder itself.
    const [notes, packages] = [file("map/notes.txt", "one"), file("map/node_modules/qr.js", "one")];
    // The order matters: baseline and hold come before the rename and `end` after it. Only then
    // does `takeFolderChanges` get the baseline, along with the start and end time of the command.
    const baseline = await versions.captureBaseline(workspace);
    const [startedAt, command] = [Date.now(), { id: "mv", input: { command: "mv map plan" } }];
    const turn = { sessionId: id, turnId: "t1", turnStartedAt: startedAt };
    const end = await fileChanges.holdUnkept(workspace, [], { ...turn, ...command });
    renameSync(path.join(workspace, "map"), path.join(workspace, "plan"));
    await end();
    const calls = [{ ...command, startedAt, endedAt: Date.now() }];
    const work = { turnId: "t1", calls, baseline: () => baseline, names: () => true };
    await fileChanges.takeFolderChanges(id, work);

    const files = [path.join(workspace, "plan/notes.txt")];
    // The version is kept before the reject, because its revision is the state that `undoReject`
    // is asked to return to.
    const { revision } = await versions.keepBeforeReject(workspace, files);
    const options = { resolvePath: (filePath: string) => filePath, discard: async () => undefined };
    await fileChanges.rejectChanges(id, files, options);
    // The reject has renamed the folder back to `map`, with both files in it.
    expect([read(notes), read(packages)]).toEqual(["one", "one"]);
    const projectId = sessions.findById(id)?.projectId ?? "";
    const answer = await bench.ask(members.undoReject, projectId, revision, [
      "plan/notes.txt",
      "map/notes.txt",
    ]);
    expect(answer).toMatchObject({ ok: true });
    // `map` must be gone: Undo renames the folder again and does not leave a second copy under the
    // earlier name.
    expect(
      ["map", "plan/notes.txt", "plan/node_modules/qr.js"].map((name) =>
        existsSync(path.join(workspace, name)),
      ),
    ).toEqual([...[false, true, true]]);
  });

  it("says before a reject which files no version has, and the same after it", async () => {
    const names = ["build/log.txt", ".env.example", "note.txt", "list.txt"];
    // The first three exist before the change, so `list.txt` is the only new file.
    for (const name of names.slice(0, 3)) file(name, "old");
    const files = names.map((name) => change("t1", name, "new"));
    const id = bench.context.sessions.activeSessionId ?? "";
    const unkept = (results: readonly RevertedFile[]) =>
      results.flatMap(({ filePath, isUnkept }) => (isUnkept ? path.relative(workspace, filePath) : []));
    await bench.context.workspaceVersionService?.keepBeforeReject(workspace);
    for (const turnId of ["t2", "t3"]) {
      // `note.txt` differs from the version kept above each time, and still only the first two
      // names may be reported. The forecast must match what the real reject answers below.
      change(turnId, "note.txt", turnId);
      const foreseen = await bench.ask(members.foreseeReject, id, files, null);
      expect(unkept(foreseen.results), turnId).toEqual(names.slice(0, 2));
    }
    const { results } = await bench.ask(members.rejectChanges, id, files, null);
    expect(unkept(results)).toEqual(names.slice(0, 2));
  });

  it("undoes a reject also after a whole turn went back and came again", async () => {
    const id = bench.context.sessions.activeSessionId ?? "";
    const note = change("t1", "note.txt", "one day");
    change("t2", "note.txt", "two days");
    const { undo } = await reject(note);
    // With t2 already rejected, reverting t1 takes the file away. Bringing t1 again restores "one
    // day", the state that the reject had left, so its Undo still applies.
    expect(await bench.ask(members.revertTurn, id, "t1")).toMatchObject({ ok: true });
    expect(read(note)).toBe(null);
    expect(await bench.ask(members.unrevertTurn, id, "t1")).toMatchObject({ ok: true });
    expect(read(note)).toBe("one day");
    expect(await undo()).toMatchObject({ ok: true });
    expect(read(note)).toBe("two days");
  });

  it("keeps one version for all files that are rejected one after another, and a new one for what comes later", async () => {
    const files = ["1.txt", "2.txt", "3.txt"].map((name) => change("t1", name, "new"));
    const revisions = new Set<string>();
    // The set counts equal revisions once, so a size of 1 means that the three rejects share one
    // version.
    for (const filePath of files) revisions.add((await reject(filePath)).revision);
    expect(revisions.size).toBe(1);
    // The fourth file was written after that version was kept, so its reject needs a new one.
    revisions.add((await reject(change("t1", "4.txt", "new"))).revision);
    expect(revisions.size).toBe(2);
    const told = bench.context.fileVerdicts.toldSince(
      0,
      bench.context.sessions.activeSessionId ?? "",
      workspace,
    );
    // Four separate requests are told to the model as one list.
    expect(told).toContain(
      'your latest changes to "1.txt", "2.txt", "3.txt", "4.txt", of one task or several. ',
    );
  });
});

it("tells the model where to find what the user may have written in a file that went back", async () => {
  const { fileChanges, fileVerdicts, sessions } = bench.context;
  const id = sessions.activeSessionId ?? "";
  // Claims that a version holds every file, so the text for the model can name a place to read
  // from.
  const kept = { revision: "abcdef0", isKept: () => true };
  const workspaceVersionService = { keepBeforeReject: async () => kept };
  Object.assign(bench.context, { workspaceVersionService });
  const [sure = "", doubtful = ""] = ["sure.txt", "doubtful.txt"].map((name) => {
    const filePath = file(name, "old");
    fileChanges.captureBeforeSnapshot(id, name, "write", { filePath });
    writeFileSync(filePath, "new");
    // Only the second file is written by a tool that counts as failed, which leaves open who wrote
    // what in it.
    fileChanges.emitDiffForTool(id, name, "t1", { hasFailed: name === "doubtful.txt" });
    return filePath;
  });
  await bench.ask(members.rejectChanges, id, [sure, doubtful], null);
  const told = fileVerdicts.toldSince(0, id, workspace);
  expect(told).toContain(
    'took back your latest changes to "sure.txt", "doubtful.txt", of one task or several. ',
  );
  // The hint about reading the earlier text must be tied to the doubtful file.
  expect(told).toMatch(/ran while "doubtful.txt" changed.* `read` `.tovix-work\/earlier\/PATH`/);
});

it("tells the model what still stands where the user has saved between its changes, until that has gone too", async () => {
  const { fileChanges, fileVerdicts, sessions } = bench.context;
  const id = sessions.activeSessionId ?? "";
  const filePath = file("statutes.docx", "\0old");
  // Each pair is what the agent writes and what the user then saves over it; an empty second value
  // means that the user saves nothing. The user's words thus lie between two changes of the agent.
  for (const [own, mine] of [
    ["\0clause", "\0clause, mine"],
    ["\0clause, mine, numbers", ""],
  ] as const) {
    fileChanges.captureBeforeSnapshot(id, own, "write", { filePath });
    writeFileSync(filePath, own);
    fileChanges.emitDiffForTool(id, own, "t1");
    if (mine) writeFileSync(filePath, mine);
  }
  // Rejects first and reads the message after it, so each call moves the file one step further
  // back.
  const told = async () => {
    expect(await bench.ask(members.rejectChange, id, filePath)).toEqual({ ok: true });
    return fileVerdicts.toldSince(0, id, workspace);
  };
  // The later change is gone, but the first still stands beneath what the user saved, and the
  // model has to know that.
  expect(await told()).toMatch(
    /^Of your changes to "statutes.docx", .* still stands, so it may be half changed/,
  );
  // The lookahead `(?!.*half)` fails the match if the message still warns of a half-changed file.
  // Both calls read from 0 on, so the new verdict must also have replaced the earlier text at the
  // start.
  expect(await told()).toMatch(/^The user took back your latest changes to "statutes.docx", (?!.*half)/);
  expect(readFileSync(filePath, "utf8")).toBe("\0old");
});

it("leaves a new file that neither the trash takes nor a version holds", async () => {
  const { fileChanges, sessions, shell } = bench.context;
  const id = sessions.activeSessionId ?? "";
  const [film = "", note = ""] = ["film.mp4", "note.txt"].map((name) => path.join(workspace, name));
  // Only the note is held by a version, and the trash refuses both files, so the film would be
  // lost for good if it were removed.
  const kept = { revision: "abcdef0", isKept: (filePath: string) => filePath === note };
  const keepBeforeReject = async () => kept;
  Object.assign(bench.context, { workspaceVersionService: { keepBeforeReject } });
  vi.spyOn(shell.system, "trash").mockRejectedValue(new Error("no trash on this disk"));
  for (const filePath of [film, note]) {
    fileChanges.captureBeforeSnapshot(id, filePath, "write", { filePath });
    writeFileSync(filePath, "new");
    fileChanges.emitDiffForTool(id, filePath, "t1");
  }
  // The film keeps its place on the disk and gets an error, which does not stop the note after it
  // from going.
  expect(await bench.ask(members.rejectChanges, id, [film, note], null)).toMatchObject({
    results: [{ error: "FILE_NOT_REMOVED" }, { ok: true }],
  });
  expect([film, note].map(existsSync)).toEqual([true, false]);
});

it("shows existing files outside, and guesses no folder for relative paths", async () => {
  const target = file("a b.txt");
  // Empties the record in place, so the comparison below covers only the calls of this test.
  bench.opened.length = 0;
  expect(await bench.ask(members.revealInFolder, pathToFileURL(target).href)).toEqual({
    ok: true,
    path: target,
  });
  // A folder is opened rather than revealed, which is why the record below says "open" for it.
  await bench.ask(members.revealInFolder, workspace);
  await bench.ask(members.openLocalFile, target);
  // The file does exist in the workspace, but a relative name is not looked up there.
  expect(await bench.ask(members.openLocalFile, "a b.txt")).toEqual({ ok: false, error: "NOT_FOUND" });
  expect(bench.opened).toEqual([`reveal ${target}`, `open ${workspace}`, `open ${target}`]);
  // The bench notes a call to the system by pushing to this list, so a push that throws acts as a
  // file manager that fails. Its message comes back unchanged, unlike a failure in
  // `openLocalFile`, which becomes NO_PROGRAM.
  vi.spyOn(bench.opened, "push").mockImplementationOnce(() => {
    throw new Error("no file manager");
  });
  expect(await bench.ask(members.revealInFolder, workspace)).toEqual({ ok: false, error: "no file manager" });
});
