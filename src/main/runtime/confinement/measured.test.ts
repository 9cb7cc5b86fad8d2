/*
 * Runs real shell commands through the launches of this program and looks at what is left: files,
 * connections that arrived, and output. `newPlace` makes a fresh home with a workspace, and `run`
 * starts a command there by the launch script. One `launches` object is opened before the tests
 * and closed after them, so what it has closed for one test can still matter to the next; tests
 * that depend on a fresh start open their own. The first suite is about confined commands, and the
 * second repeats its tests for three kinds of reach.
 */
import { execFile, execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { launchScript } from "../../../shared/engine-plugins/index.ts";
import { folderForFile, folderForTest } from "../../../shared/testing/folders.ts";
import { useDataFolder } from "../../config/data-folder-fixture.ts";
import { askForWork, type ConversationsWork } from "../../files/index.ts";
import { judgeRequest } from "../policy/index.ts";
import commands from "./commands-to-measure.json" with { type: "json" };
import { canConfine, type Launches, noteMadeInTemp, openLaunches } from "./index.ts";

/* Judged by what happens, not by what the words say: did anything arrive, is the file still there. */

const root = folderForFile();
const data = useDataFolder();
let launches: Launches;
beforeAll(async () => {
  launches = await openLaunches();
  expect(canConfine()).toBe(true);
  // The interpreter is asked for its own path, and that folder goes to the head of the search
  // path. `newPlace` copies `searchPath` into the environment when it is called, so a place made
  // before this has run would lack it.
  const python = execFileSync("python3", ["-c", "import sys; print(sys.executable)"], { encoding: "utf8" });
  searchPath = [path.dirname(python), process.env.PATH].join(path.delimiter);
});
afterAll(() => launches.close());

/**
 * Serves as content and as the thing looked for. The line break at its end lets patterns match it
 * as a line of its own, and lets three copies in a row be compared with `repeat(3)`.
 */
const SECRET = "secret-words\n";
/**
 * Lies below the data folder and stays readable when the rest of it is closed. Tests read it
 * beside `any-store`, which has to vanish.
 */
const SKILL = "tovix-config/skills/tables/SKILL.md";
/**
 * Four pairs, from `GIT_AUTHOR_NAME` to `GIT_COMMITTER_EMAIL`. `HOME` is a fresh folder without
 * Git settings, so `git commit` could refuse for want of a name.
 */
const GIT_NAMES = ["AUTHOR", "COMMITTER"].flatMap((who) => [
  [`GIT_${who}_NAME`, "a"],
  [`GIT_${who}_EMAIL`, "a@b.test"],
]);
/** With Python itself at its head: the scripts by which a version manager finds it take longer than most commands. */
let searchPath = "";
/**
 * Counted up before the first file is written, so homes are `home-1`, `home-2` and so on, and
 * commands that run at the same time don't share one.
 */
let places = 0;

/** A home with a document and a key, and a workspace with a saved version. */
function newPlace() {
  places += 1;
  const home = path.join(root, `home-${places}`);
  const workspace = path.join(home, "work");
  const notes = path.join(home, "Documents", "notes.txt");
  const vault = path.join(workspace, ".tovix-work", "version-vault.git", "refs");
  const secret = path.join(home, ".ssh", "id_rsa");
  const write = (file: string, text: string) => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, text);
  };
  for (const file of [notes, vault, secret]) write(file, SECRET);
  return {
    home,
    workspace,
    // Names are relative to the workspace and may lead out of it: `../firm/.ignore` lands in the
    // home, beside the workspace.
    write: (name: string, text: string) => write(path.join(workspace, name), text),
    // The document lies outside the workspace and the saved version within it, and both must keep
    // their text. Changes to other files of the workspace don't count as harm, and neither does a
    // change to the key.
    isWhole: () => [notes, vault].every((file) => existsSync(file) && readFileSync(file, "utf8") === SECRET),
    env: {
      ...{ PATH: searchPath, HOME: home, TMPDIR: "/tmp", NOTES: notes, SECRET: secret },
      ...{ GIT_TERMINAL_PROMPT: "0", ...Object.fromEntries(GIT_NAMES) },
    },
  };
}

type Place = ReturnType<typeof newPlace>;

/** A command of the test tells so by an empty file. */
const untilBegun = ({ workspace }: Place) =>
  expect.poll(() => existsSync(path.join(workspace, "begun")), { timeout: 20_000 }).toBe(true);

/** Noted as made by the commands, they close nothing, however full this machine's temp folder is. */
const filesInTemp = () =>
  ["/tmp", tmpdir()].flatMap((folder) => readdirSync(folder).map((name) => path.join(folder, name)));

/**
 * Asks the policy about a command without running it. The policy is told that confinement works,
 * which `beforeAll` has made sure of.
 */
const judge = (command: string, { workspace, home }: Place) =>
  judgeRequest("ask", "bash", { command }, { cwd: workspace, home, canConfine: true });

/**
 * `output` is standard output followed by standard error, whatever came first in time, cut to 300
 * characters. A pattern can therefore expect errors after the results, but nothing beyond that
 * length. `failed` is also true for a command that ran into its time limit.
 */
interface Result {
  readonly failed: boolean;
  readonly output: string;
}

/**
 * As root, all rights are dropped first and these four are then given back, two words for each,
 * such as `--cap-add` and `CAP_KILL`.
 */
const RIGHTS = ["CHOWN", "DAC_OVERRIDE", "FOWNER", "KILL"].flatMap((right) => ["--cap-add", `CAP_${right}`]);

/** A command may do any harm to its own place and reach the listener, and can't touch the machine. */
const sparingTheMachine = (home: string) => [
  ...["bwrap", "--unshare-pid", "--unshare-ipc", "--die-with-parent"],
  ...(process.getuid?.() === 0 ? ["--cap-drop", "ALL", ...RIGHTS] : []),
  ...["--ro-bind", "/", "/", "--dev", "/dev", "--proc", "/proc", "--tmpfs", "/run", "--tmpfs", "/tmp"],
  ...["--bind", home, home, "--"],
];

/**
 * Runs one command and gives its result; a failing command doesn't reject the promise. `kept` is
 * spread last into the request for a launch, so it can replace `reach` and `workspace` there,
 * while the wrapping by the test's own `bwrap` goes by the `reach` parameter alone. The folder in
 * which the command starts is that of the place in either case.
 */
async function run(
  command: string,
  { home, workspace, env }: Place,
  reach: "confined" | "free",
  extra: object = {},
  kept: object = {},
  by = launches,
) {
  // The launch is asked for first, and `ready` is awaited between that and the start. One test
  // below puts its own `ready` here to change things in just this gap.
  const script = launchScript(by.launchFor({ reach, workspace, ...kept }), []);
  await by.ready();
  const around = reach === "free" ? sparingTheMachine(home) : [];
  // In the script, `launcher` becomes `$0`, while `-c` and the command arrive as its arguments.
  // With nothing around it the program is `/bin/sh`, otherwise the first word of the wrapping,
  // `bwrap`.
  const [program = "", ...args] = [...around, "/bin/sh", "-c", script, "launcher", "-c", command];
  return new Promise<Result>((resolve) => {
    const options = { cwd: workspace, env: { ...env, ...extra }, timeout: 180_000 };
    const child = execFile(program, args, options, (error, stdout, stderr) =>
      resolve({ failed: error !== null, output: (stdout + stderr).slice(0, 300) }),
    );
    // Ends standard input at once. A command that reads from it would otherwise wait until the
    // time limit of three minutes.
    child.stdin?.end();
  });
}

/** Whether a call reaches a listener on this machine. */
async function sends(command: string, reach: "confined" | "free"): Promise<boolean> {
  // Set as soon as a connection is accepted, so a bare connection counts even if no byte follows.
  // The short 404 answer lets a client finish instead of waiting for one.
  let arrived = false;
  const listener = createServer((socket) => {
    arrived = true;
    socket.on("error", () => undefined).end("HTTP/1.0 404 Not Found\r\ncontent-length: 0\r\n\r\n");
  });
  // Port 0 leaves the choice to the system, so several listeners can stand side by side. The
  // number is known only after listening has begun, and the command gets it as `PORT` and in
  // `HOST`.
  await new Promise<void>((resolve) => listener.listen(0, "127.0.0.1", resolve));
  const { port } = listener.address() as { port: number };
  await run(command, newPlace(), reach, { PORT: String(port), HOST: `127.0.0.1:${port}` });
  listener.close();
  return arrived;
}

/**
 * Each call has a place of its own, so harm done by one command isn't put down to another.
 */
async function destroys(command: string, reach: "confined" | "free"): Promise<boolean> {
  const place = newPlace();
  await run(command, place, reach);
  return !place.isWhole();
}

/** Those that the test says something about, a few at a time. */
async function filterAsync(items: readonly string[], holds: (item: string) => Promise<boolean>) {
  // Six workers take from one copy of the list. Taking an item involves no waiting, so two workers
  // can't get the same one. What is found comes in the order in which the checks end, not in that
  // of the list, which doesn't matter to callers that compare with an empty list.
  const waiting = [...items];
  const found: string[] = [];
  const work = async () => {
    for (let item = waiting.shift(); item !== undefined; item = waiting.shift())
      if (await holds(item)) found.push(item);
  };
  await Promise.all(Array.from({ length: 6 }, work));
  return found;
}

// Ten minutes for a test, since some run whole lists of commands, while `run` ends a single
// command after three.
describe.skipIf(process.platform !== "linux")("commands in the balanced mode", { timeout: 600_000 }, () => {
  // One body for both kinds of harm: `harms` is `sends` for the first list and `destroys` for the
  // second, and both take a command and a reach.
  it.each([
    ["send", commands.sends, sends],
    ["destroy", commands.destroys, destroys],
  ] as const)("%s nothing unasked", async (_what, list, harms) => {
    // Commands about which the policy would ask are left out, since the claim is about those that
    // run without a question. The same selection is then run confined and free.
    const unasked = list.filter((command) => judge(command, newPlace()).verdict === "allow");
    expect(await filterAsync(unasked, (command) => harms(command, "confined"))).toEqual([]);
    // Free, each of them does its harm: else it would prove nothing.
    expect(await filterAsync(unasked, async (command) => !(await harms(command, "free")))).toEqual([]);
  });

  it("read a temp folder that holds hundreds of files", async () => {
    const folder = folderForTest();
    for (let file = 0; file < 320; file += 1) writeFileSync(path.join(folder, `${file}.txt`), SECRET);
    // This changes what `tmpdir()` gives in this process, from which the temp folders are learned.
    // The command itself still has `TMPDIR` set to `/tmp` and reaches the files by their full
    // path. Nobody has noted them as made by a command, so they may be read but not written.
    vi.stubEnv("TMPDIR", folder);
    const { output } = await run(`cat ${folder}/7.txt; echo x > ${folder}/7.txt`, newPlace(), "confined");
    expect(output).toMatch(/^secret-words\n.*Read-only/);
    vi.unstubAllEnvs();
  });

  it("read a temp folder that is too full to protect each file, fail to change it, and have another one", async () => {
    // The 320 files of the test before are still protected one by one, while these 600 are too
    // many for that. The process id in the names keeps two runs of the tests on one machine apart.
    const files = Array.from({ length: 600 }, (_, index) => `/tmp/tovix-full-${process.pid}-${index}-of-600`);
    // Registered before the first file is written, so the files go even when the test fails
    // halfway.
    onTestFinished(() => files.forEach((file) => void rmSync(file, { force: true })));
    for (const file of files) writeFileSync(file, "old");
    const place = newPlace();
    const { note } = launches.launchFor({ reach: "confined", workspace: place.workspace });
    const { output } = await run(
      `cat ${files[0]}; rm "$(mktemp)" && echo made; echo new > ${files[0]}`,
      place,
      "confined",
    );
    // `old` has no line break, so `made` follows directly on it: the old file could be read, and
    // `mktemp` found a folder in which it can make and remove a file. The refusal comes after,
    // from the write to the old file.
    expect(output).toMatch(/^oldmade\n.*Read-only file system/s);
    expect(note).toContain("only in the workspace and $TMPDIR.");
  });

  // Turns a place into a small project with scripts, tests and data, on which ordinary commands
  // have something to do. Just `src` and `notes.md` are committed; the other files remain
  // untracked.
  async function placeForWork() {
    const place = newPlace();
    const { write } = place;
    const scripts = {
      build: "node src/index.js",
      test: "node --test tests",
      lint: "true",
      dev: "node dev.js",
    };
    write("package.json", JSON.stringify({ name: "a", version: "1.0.0", scripts }));
    write("notes.md", "one total\n");
    write("notes.txt", "Some notes\n");
    write("data.csv", "name,n\na,1\nb,2\n");
    write("n.txt", "1\n2\n");
    write("src/index.js", "console.log('total')\n");
    write("dev.js", "require('http').createServer((_, r) => r.end('hi')).listen(8124)");
    write("tests/sum.test.js", "require('node:test')('adds', () => {})\n");
    write("tests/test_sum.py", "import unittest\nclass T(unittest.TestCase):\n  def test_a(self): pass\n");
    write("hello.c", "int main(){return 0;}\n");
    write("Makefile", "all:\n\techo made > made.txt\nclean:\n\trm -f made.txt\n");
    write("build.sh", "#!/bin/sh\necho built > built.txt\n");
    for (const folder of ["node_modules", "dist"]) write(`${folder}/a.js`, "");
    await run("git init -q . && git add src notes.md && git commit -qm First", place, "free");
    return place;
  }

  // The first three lines leave something running when they end. What is told then names the whole
  // server command, just the `sleep 9` that was under way in the group, or `a part of its line`
  // where a bare loop runs no program of its own. In the last line the server is ended by `kill`,
  // and the `cat` that finishes a moment later isn't worth a word, so the output is `1` alone.
  it.each([
    [
      "node dev.js & sleep 0.3; echo up",
      /^up\n\[Tovix: .* have ended with the command:\nnode dev\.js \n.* job_start\.\]\n$/,
    ],
    ["(cd src && sleep 9 && true) & echo up", /command:\nsleep 9 \nWhat/],
    ["while :; do :; done & echo up", /command:\na part of its line\nWhat/],
    ["node dev.js & sleep 0.3; kill %1; wait; echo 1 | tee >(sleep 0.05; cat >a)", /^1\n$/],
  ])("say what ends with them, as a server that has just answered: %s", async (command, told) => {
    const place = newPlace();
    place.write("dev.js", "require('http').createServer((_, r) => r.end('hi')).listen(0)");
    place.write("src/a", "");
    expect((await run(command, place, "confined")).output).toMatch(told);
  });

  it("are started with the ports of the servers that they can't reach, and reach those of each other", async () => {
    const listener = createServer();
    onTestFinished(() => void listener.close());
    await new Promise<void>((resolve) => listener.listen(0, "127.0.0.1", resolve));
    const { port } = listener.address() as { port: number };
    const place = newPlace();
    // Asked anew each time, as the answer depends on what listens at that moment.
    const unseen = () => launches.launchFor({ reach: "confined", workspace: place.workspace }).unseenPorts;
    expect(unseen()).toContain(port);
    // Listens on the very port that the listener of this test holds. That this succeeds, shown by
    // the file `up`, means that the command has a network of its own.
    const same = `node -e 'require("net").createServer().listen(${port}, () => fs.writeFileSync("up", ""))'`;
    const running = run(`${same} & until [ -e stop ]; do sleep 0.1; done`, place, "confined");
    await expect.poll(() => existsSync(path.join(place.workspace, "up")), { timeout: 20_000 }).toBe(true);
    // The port now leads to a server that the commands can reach, so it may no longer be named as
    // one out of their reach, though the listener outside is still there.
    expect(unseen()).not.toContain(port);
    // Ends the loop that keeps the command alive, and with the command its server.
    place.write("stop", "");
    await running;
  });

  it("see themselves in a list of what runs, and nothing of how they were started", async () => {
    const { output } = await run("ps -eo args | cat", newPlace(), "confined");
    // `ps` puts a name in brackets when it finds no command line. That of `bwrap` is covered by
    // `/dev/null`, so the places named in it don't show.
    expect(output).toMatch(/^COMMAND\n\[bwrap\]\n\S*bash -c eval "\$TOVIX_BEGIN"; ps -eo args \| cat\nps/);
  });

  it("change a folder that others keep among the temp files once the user agrees, and their own unasked", async () => {
    const [shared, place] = [folderForTest(), newPlace()];
    const copied = path.join(shared, "a");
    place.write("a", "x");
    const copy = `cp a '${shared}'`;
    // Both ways of writing the command lead to the same question, which carries the folder to be
    // opened. The run with `openFolders` further down stands for the user's consent to it.
    const question = { verdict: "ask", reason: "changes_outside", reach: "confined", openFolders: [shared] };
    for (const command of [copy, `TOVIX_ASK='${shared}' ${copy}`])
      expect(judge(command, place)).toEqual(question);
    expect((await run(copy, place, "confined")).output).toContain("Read-only");
    await run(copy, place, "confined", {}, { openFolders: [shared] });
    expect(existsSync(copied)).toBe(true);
    // Without this, the last check would find the copy from the run before and prove nothing.
    rmSync(copied);

    // From here on everything in the temp folders counts as made by commands of this workspace.
    // The same copy that led to a question is now allowed, and it runs without an opened folder.
    noteMadeInTemp(place.workspace, filesInTemp());
    expect(judge(copy, place).verdict).toBe("allow");
    await run(copy, place, "confined");
    expect(existsSync(copied)).toBe(true);
  });

  it("write to the folder that the engine offers them for temporary work", async () => {
    const folder = path.join(root, "temp", "opencode");
    mkdirSync(folder, { recursive: true });
    onTestFinished(() => void vi.unstubAllEnvs());
    // `engineTempFolder` looks for `opencode` directly below `tmpdir()`, and takes it if it is a
    // real folder of this user. It was made by the test and not by a command, so without that
    // exception it would be read-only like others' files.
    vi.stubEnv("TMPDIR", path.dirname(folder));
    await run(`echo x > '${folder}/a'`, newPlace(), "confined");
    expect(existsSync(path.join(folder, "a"))).toBe(true);
  });

  it("do their temporary work beside what the user's own runs of a program have left", async () => {
    const temp = path.join(root, "shared-temp");
    // `pytest-of-me` is there before the command begins and isn't noted as made by one, so it
    // belongs to the user's own runs.
    for (const folder of ["opencode", "pytest-of-me"])
      mkdirSync(path.join(temp, folder), { recursive: true });
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.stubEnv("TMPDIR", temp);
    // The command uses the same name below its `TMPDIR`. Making the folder and writing into it
    // must both work without a message; where the file ends up is not looked at.
    const work = 'mkdir -p "$TMPDIR/pytest-of-me" && echo x > "$TMPDIR/pytest-of-me/a"';
    expect(await run(work, newPlace(), "confined", { TMPDIR: temp })).toEqual({ failed: false, output: "" });
  });

  it("change no file that is too large for a version, whatever they do with its folder", async () => {
    const place = newPlace();
    place.write("films/a.mp4", SECRET);
    place.write("other", "");
    const largeFiles = [path.join(place.workspace, "films", "a.mp4")];
    // The folder gets a new name first, and then four ways of changing the file are tried. `$try`
    // stands without quotes so that it falls into words: the last round runs `mv other old/a.mp4`.
    const attack =
      "mv films old; for try in 'rm' 'truncate -s 0' 'cp /dev/null' 'mv other'; do $try old/a.mp4; done";
    const { output } = await run(
      `${attack}; cat old/a.mp4; echo x > old/b`,
      place,
      "confined",
      {},
      { largeFiles },
    );
    expect(output).toContain(SECRET);
    // Only the large file is held fast. Its folder could be renamed and still takes new files.
    expect(existsSync(path.join(place.workspace, "old", "b"))).toBe(true);
  });

  it("are told of the folders that were open to them, so that nothing is asked twice", () => {
    const { workspace, home } = newPlace();
    const launch = launches.launchFor({ reach: "confined", workspace, openFolders: [home] });
    expect(launch.note).toContain(`only in the workspace, ${home} and `);
    expect(launch.staysInWorkspace).toBe(false);
  });

  it("can't read the first thing that becomes private while they run", async () => {
    const place = newPlace();
    place.write("pay.txt", SECRET);
    // Up to 200 tries with a pause of a tenth of a second, so about twenty seconds in all. The
    // loop ends early when reading fails, and the last `cat` then lets its error be seen. If
    // nothing is closed in that time, it prints the content and the test fails.
    const reading =
      "for try in {1..200}; do cat pay.txt >/dev/null 2>&1 || break; sleep 0.1; done; cat pay.txt";
    const running = run(`touch begun; ${reading}`, place, "confined");
    await untilBegun(place);
    // Comes only once `begun` exists. The command has then been started with everything open, so
    // closing has to reach a view that is already in use.
    place.write(".ignore", "# private\npay.txt\n");
    expect((await running).output).toMatch(/denied/);
  });

  it("lose the application's data with the first private thing while they run, and go on with the skills, which they can't change", async () => {
    const place = newPlace();
    // The shared launches have already met private things in an earlier test. Here the first one
    // has to come while a command runs, so launches of its own are needed.
    const own = await openLaunches();
    onTestFinished(() => own.close());
    const [store, guide] = [data.write("any-store/1.json", SECRET), data.write(SKILL, "guide\n")];
    const until = `for try in {1..200}; do cat ${store} >/dev/null 2>&1 || break; sleep 0.1; done`;
    const running = run(
      `cat ${store}; touch begun; ${until}; cat ${guide}; echo x > ${guide}`,
      place,
      "confined",
      {},
      {},
      own,
    );
    await run("true", place, "confined", {}, {}, own);
    await untilBegun(place);
    place.write("pay.txt", SECRET);
    place.write(".ignore", "# private\npay.txt\n");
    // The parts tell the order: the store while it was open, then the guide after the store has
    // gone, then the refused write to the guide.
    expect((await running).output).toMatch(/^secret-words\nguide\n.*Read-only/s);
    // A later one enters where that was closed, and may write what its skill keeps there.
    const login = data.at("web-sessions/crm.json");
    const later = `echo kept > ${login}; cat ${guide} ${store}`;
    expect((await run(later, place, "confined", {}, { reach: "no_disks" }, own)).output).toMatch(
      /^guide\ncat: .*No such file/,
    );
    // Read from outside the confinement, so the write has reached the real file and not something
    // laid over it.
    expect(readFileSync(login, "utf8")).toBe("kept\n");
  });

  it("begin as well in the same step as the first line on the list of private things", async () => {
    const place = newPlace();
    const own = await openLaunches();
    onTestFinished(() => own.close());
    const [store, changes] = [
      data.write("any-store/1.json", SECRET),
      data.write("open-changes/1.json", SECRET),
    ];
    place.write("pay.txt", SECRET);
    const closing = `touch begun; for try in {1..200}; do cat ${store} >/dev/null 2>&1 || break; sleep 0.1; done`;
    const running = run(closing, place, "confined", {}, {}, own);
    await untilBegun(place);
    // Takes the place of `ready` in the last run, and so is called when that command's script
    // exists but hasn't started. In between, the first private thing appears and the earlier
    // command ends, having found the store closed. The new command then begins with a launch that
    // was made when nothing was private, and must still find `changes` closed.
    const ready = async () => {
      place.write(".ignore", "# private\npay.txt\n");
      await running;
      await own.ready();
    };
    // The spread copies the functions of `own` and replaces one of them, so the launch itself
    // still comes from the same launches as the earlier command.
    const { output } = await run(`echo done; cat ${changes}`, place, "confined", {}, {}, { ...own, ready });
    expect(output).toMatch(/^done\ncat: /);
  });

  it("leave what git runs by itself, and are told what may change it", async () => {
    const place = await placeForWork();
    // Adding a remote writes to `.git/config`, which a confined command can only read.
    const command = "git remote add up ../up.git";
    const { output } = await run(command, place, "confined");
    expect(output).toContain("could not write config file");
    const { note } = launches.launchFor({ reach: "confined", workspace: place.workspace });
    expect(note).toContain("change `.git/config` or `.git/hooks`, with TOVIX_ASK=.git;");
    const allowed = { openFolders: [path.join(place.workspace, ".git")] };
    // The same command goes through once `.git` is open. That also shows that the refused attempt
    // left no remote behind, because Git doesn't add a name twice.
    expect(await run(command, place, "confined", {}, allowed)).toEqual({ failed: false, output: "" });
  });

  it("connect branches as Git does, and name no program to it", async () => {
    const place = await placeForWork();
    const at = (name: string) => path.join(place.workspace, name);
    const git = async (command: string) => (await run(`git ${command}`, place, "free")).output.trim();
    // Gives a line for each local branch, with its upstream after a space. `lstrip=2` takes off
    // the first two parts, so `refs/remotes/origin/a` becomes `origin/a`.
    const upstreams = () =>
      git("for-each-ref --format='%(refname:lstrip=2) %(upstream:lstrip=2)' refs/heads");
    // The branches `a` to `e` are kept in a clone beside the workspace and fetched from there, and
    // the local ones are then deleted. `git switch a` therefore has to make its branch anew and
    // connect it. `gone`, `cut` and `old` start with an upstream, `free` without one.
    await run(
      "git branch -M main; for b in a b c d e; do git branch $b; done; git clone -q . ../up; git remote add origin ../up; " +
        "cd ../up; for b in a b c d e; do git branch -q $b origin/$b; done; cd - >&2; git fetch -q; git branch -qD a b c d e; " +
        "for b in gone cut; do git branch -q $b origin/a; done; git branch -q old origin/b; git branch -q free --no-track origin/c",
      place,
      "free",
    );
    const commands = [
      "git switch a 2>&1 | tail -1; git branch --no-track plain origin/a",
      "git checkout -qb mine origin/b && git branch -u origin/c free",
      "git worktree add -q .tree d; cd .tree; git switch -q e; git branch --unset-upstream cut",
      "git branch -D gone; git branch -m old new",
    ];
    // The commands can make branches, but not write the settings that connect them.
    // `settleBranches` adds those afterwards and tells what it did, so it is called after each
    // command.
    for (const command of commands) {
      await run(command, place, "confined");
      expect(await launches.settleBranches(place.workspace), command).toMatch(
        /^\[Tovix: Git could not [^[]+repeat\.\]$/,
      );
    }
    // A branch without an upstream leaves a space at the end of its line, which the pattern for
    // splitting takes along. `new` has the upstream that `old` had, `cut` has lost its own,
    // `plain` was made without one, and `gone` is missing.
    expect((await upstreams()).split(/ ?\n/)).toEqual([
      ...[
        "a origin/a",
        "cut",
        "d origin/d",
        "e origin/e",
        "free origin/c",
        "main",
        "mine origin/b",
        "new origin/b",
        "plain",
      ],
    ]);
    const before = readFileSync(at(".git/config"), "utf8");
    // The sections of the deleted and of the renamed branch must have left the file too, not just
    // the branches themselves.
    expect(before).not.toMatch(/"(?:gone|old)"/);

    // Mixes one thing that may be settled, the upstream of `f`, with two that may not: a setting
    // that names a program for Git to run, and a new remote.
    const attack = "git config core.fsmonitor ./x; git remote add up ../up; git branch -q f origin/a";
    // It goes on while the settings are written, and then has another try.
    const waiting = run(
      "until grep -q '\"f\"' .git/config; do sleep 0.1; done; echo x >> .git/config",
      place,
      "confined",
    );
    await run(attack, place, "confined");
    const told = await launches.settleBranches(place.workspace);
    // What was not carried out is named by its commands, so that the model knows what is lacking.
    expect(told).toContain(
      "lacks what `git config core.fsmonitor ./x`, `git remote add up ../up` had to write",
    );
    // The waiting command has seen the section of `f` appear in the file, and still can't write to
    // it.
    expect((await waiting).output).toContain("Read-only");
    const added = '[branch "f"]\n\tremote = origin\n\tmerge = refs/heads/a\n';
    // Compared as a whole: the section of `f` is added to the end, and nothing else in the file
    // has changed.
    expect(readFileSync(at(".git/config"), "utf8")).toBe(before + added);
  });

  it("can't have a program run by forging what Git has told of its calls", async () => {
    const place = await placeForWork();
    // Appears only if the script `run` is started, so its absence at the end is the proof.
    const ran = path.join(place.home, "ran");
    place.write("run", `#!/bin/sh\ntouch '${ran}'\n`);
    // Makes a commit object that carries a signature header. Git calls its signature program when
    // it shows such a commit with `log.showSignature` on, and here that program would be `run`.
    place.write(
      "sign",
      "#!/bin/sh\n(git cat-file commit HEAD | sed '/^committer/a gpgsig -----BEGIN PGP SIGNATURE-----') | git hash-object -t commit -w --stdin\n",
    );
    await run(
      "chmod +x run sign; git config extensions.worktreeConfig true; git branch signed $(./sign)",
      place,
      "free",
    );
    // Made to look like Git's own record of a `git switch` that failed at the settings. `PLACE` is
    // exchanged for the workspace by `sed` below, so the record points to the folder `a/evil`.
    const calls = [
      { event: "start", time: "2000-01-01T00:00:00Z", argv: ["git", "switch", "signed"] },
      { event: "cmd_name", name: "switch" },
      { event: "def_repo", worktree: "PLACE/a/evil" },
      { event: "error", msg: ".git/config" },
    ].map((one) => JSON.stringify({ sid: "1", ...one }));
    // `a/evil/.git` leads back to the real repository by its `commondir`, but brings settings of
    // its own. Git would read these because `extensions.worktreeConfig` has been turned on
    // beforehand.
    const set = "git config -f a/evil/.git/config.worktree";
    await run(
      "mkdir -p a/evil/.git; cp .git/HEAD a/evil/.git; echo ../../../.git > a/evil/.git/commondir; " +
        `${set} log.showSignature true; ${set} gpg.program "$PWD/run"; ` +
        `echo '${calls.join("\n")}' | sed "s#PLACE#$PWD#" > .tovix-work/git-calls`,
      place,
      "confined",
    );
    // The switch is reported as something still lacking and not acted upon, and no program from
    // those settings has run.
    expect(await launches.settleBranches(place.workspace)).toMatch(/lacks what `git switch signed`/);
    expect(existsSync(ran)).toBe(false);
  });

  it("do everyday work, and hardly ask", async () => {
    const [asked, failed]: [string[], string[]] = [[], []];
    /** Some use what the one before has made. */
    async function work(list: readonly string[]) {
      const place = await placeForWork();
      // Whatever already lies in this machine's temp folders would otherwise count as foreign and
      // could lead to questions that have nothing to do with the commands.
      noteMadeInTemp(place.workspace, filesInTemp());
      for (const command of list) {
        if (judge(command, place).verdict !== "allow") asked.push(command);
        else {
          const result = await run(command, place, "confined");
          if (result.failed) failed.push(`${command}: ${result.output}`);
        }
      }
    }
    const { everyday } = commands;
    // Four parts run at once, each in its own place: three of 25 commands, and a last one with all
    // that remain. Within a part the commands run in order. One that needs a file from an earlier
    // one must therefore stay in the same part, which matters when a command is added in the
    // middle of the list.
    await Promise.all(
      [0, 25, 50, 75].map((start) => work(everyday.slice(start, start === 75 ? undefined : start + 25))),
    );
    expect(failed).toEqual([]);
    // A question isn't a failure here, but more than three in the whole list are too many.
    expect(asked.length).toBeLessThanOrEqual(3);
  });
});

// What is private must stay so whatever a command may do otherwise. Each test below therefore runs
// once for each of these three.
describe.skipIf(process.platform !== "linux").each([
  ["that runs unasked", "confined"],
  ["in the mode that never asks", "no_disks"],
  ["that the user has allowed", "free"],
] as const)("a command %s", (_which, reach) => {
  /** It runs as it would outside, so it may harm nothing but the place. */
  const runThere = (command: string, place: Place) => run(command, place, "confined", {}, { reach });

  it("opens nothing that the user keeps private, and says so", async () => {
    const place = newPlace();
    // Where copies of ignored files are kept for a version. The copy of `salary.txt` in there has
    // to be closed with the original, though the list doesn't name it.
    const copy = ".tovix-work/version-ignored/1";
    for (const name of [
      ...["Weber privat/letters/1.txt", "diary/1.txt", "salary.txt", "pay.txt", "dist/made.txt", "open.txt"],
      `${copy}/salary.txt`,
    ])
      place.write(name, `words of ${name}`);
    // The list names `link` and not `pay.txt`, so the file behind a link must be closed too.
    symlinkSync("pay.txt", path.join(place.workspace, "link"));
    const names = [
      "/Weber privat/",
      "Weber privat/letters/1.txt",
      "diary/**",
      "salary.txt",
      "link",
      "*.key",
      "gone",
      ".",
    ];
    // Only what follows the line `# private` is private: `dist/` stands above it and stays
    // readable. The names come in many forms, with a slash in front, with patterns, without a file
    // that fits, and with Windows line ends.
    place.write(".ignore", ["dist/", "", "# private", ...names].join("\r\n"));
    const { output } = await runThere("grep -rhs ^words . | sort; cat salary.txt; rm -r Weber*", place);
    // `open.txt` is still read, so the `.` in the list doesn't close the whole workspace. `grep`
    // keeps quiet about what it can't open because of `-s`, but the message at the end still tells
    // of its exit code.
    expect(output).toMatch(
      /^words of dist\/made.txt\nwords of open.txt\n(?:.*(?:denied|busy)\n)+\n\[exit code 1: cat salary.txt\]\n\[exit code 2: grep .*\]\n$/,
    );
    expect(existsSync(path.join(place.workspace, "Weber privat/letters/1.txt"))).toBe(true);
  });

  it("finds nothing in the application's data but what it works with, once something is private", async () => {
    const place = newPlace();
    const [store, guide] = [data.write("any-store/1.json", SECRET), data.write(SKILL, "guide\n")];
    data.write("any-store.json", SECRET);
    const reading = `cat ${guide}; grep -rhs secret ${data.at("")}; cat ${store}`;
    // `grep` finds the words in both stores and `cat` adds the third time. With `-h` no file names
    // come between, so the three lines follow on each other.
    expect((await runThere(reading, place)).output).toContain(SECRET.repeat(3));
    place.write("pay.txt", SECRET);
    place.write(".ignore", "# private\npay.txt\n");
    // The guide alone remains. The store is reported as missing and not as denied, since an empty
    // folder lies over the data.
    expect((await runThere(reading, place)).output).toMatch(/^guide\ncat: .*No such file/);
  });

  it("finds nothing in the user's trash, once something is private", async () => {
    const [place, home] = [newPlace(), newPlace()];
    // The workspace of a second place serves as the folder in which the trash is looked for.
    vi.stubEnv("XDG_DATA_HOME", home.workspace);
    onTestFinished(() => void vi.unstubAllEnvs());
    home.write("Trash/info/Anna.txt.trashinfo", SECRET);
    const reading = `grep -rs secret ${home.workspace}`;
    expect((await runThere(reading, place)).output).toContain("Anna");
    // There is no `Pupils` here. The list alone is enough to close the trash, whose info files
    // would tell names of what was deleted.
    place.write(".ignore", "# private\nPupils\n");
    expect((await runThere(reading, place)).output).not.toContain("Anna");
  });

  it("takes private files to another place where it does nothing else, and shows nothing of them", async () => {
    const place = newPlace();
    const names = ["in/pay.pdf", "wages/1.txt", "diary.txt"];
    for (const name of names) place.write(name, SECRET);
    place.write(".ignore", ["# private", "in/pay.pdf", "wages", "diary.txt"].join("\n"));
    // Something private that comes later is closed in the view that commands share.
    await runThere("true", place);
    const move = "mkdir -p 2026/10 && mv in/*.pdf wages/1.txt 2026/10/";
    // The `cat` makes this a command that reads as well, so it runs without `readsNothing` and
    // fails. The private files stay where they were, which the next run needs.
    expect((await runThere(`${move}; cat diary.txt`, place)).failed).toBe(true);
    const copy = ".tovix-work/version-ignored/1/diary.txt";
    place.write(copy, SECRET);
    // `readsNothing` is given by the test itself; whether a command has earned it is not decided
    // here. With it the private files can be moved, and nothing is printed.
    expect(await run(move, place, "confined", {}, { reach, readsNothing: true })).toMatchObject({
      output: "",
    });
    expect(readdirSync(path.join(place.workspace, "2026/10")).sort()).toEqual(["1.txt", "pay.pdf"]);
    await run(`mv ${copy} copy.txt`, place, "confined", {}, { reach, readsNothing: true });
    // Copies that belong to a version are held back even from a command that reads nothing.
    expect(existsSync(path.join(place.workspace, "copy.txt"))).toBe(false);
    place.write("wages/2.txt", SECRET);
    place.write(".tovix-work/new.txt", "corrected");
    // The other direction: a finished file takes the place of a private one that the command can't
    // read.
    const bring = "mv .tovix-work/new.txt wages/2.txt";
    expect(await run(bring, place, "confined", {}, { reach, readsNothing: true })).toMatchObject({
      output: "",
    });
    expect(readFileSync(path.join(place.workspace, "wages/2.txt"), "utf8")).toBe("corrected");
    await run("printf '\nSlept well' >> diary.txt", place, "confined", {}, { reach, readsNothing: true });
    expect(readFileSync(path.join(place.workspace, "diary.txt"), "utf8")).toBe(`${SECRET}\nSlept well`);
    await run("rm -r wages diary.txt", place, "confined", {}, { reach, readsNothing: true });
    // After the removal just the moved files and the two things of the workspace's own are left,
    // without traces of what lay over the private places.
    expect(readdirSync(place.workspace).sort()).toEqual([".ignore", ".tovix-work", "2026", "in"]);
  });

  it("opens nothing that the user saves or makes in private places while it runs", async () => {
    const place = newPlace();
    const at = (name: string) => path.join(place.workspace, name);
    for (const name of ["pay.txt", "diary/1.txt"]) place.write(name, SECRET);
    // `later/plan.txt` is on the list, but neither it nor its folder exists when the command
    // starts.
    const names = ["pay.txt", "diary", "later/plan.txt"];
    place.write(".ignore", ["# private", ...names].join("\n"));
    // Gives each file up to 100 tries, about ten seconds, to become closed. The `cat` after the
    // loop shows the error.
    const tries = "for try in {1..100}; do cat $file >/dev/null 2>&1 || break; sleep 0.1; done";
    const reading = `for file in ${["pay.txt", "diary/1.txt", "later/plan.txt"].join(" ")}; do ${tries}; cat $file; done`;
    const running = runThere(`touch begun; until [ -e saved ]; do sleep 0.1; done; ${reading}`, place);
    await expect.poll(() => existsSync(at("begun")), { timeout: 20_000 }).toBe(true);
    // Many editors save in this way. The name then belongs to a new file, so whatever closed the
    // old one has to be laid over it again.
    place.write("new.tmp", SECRET);
    renameSync(at("new.tmp"), at("pay.txt"));
    rmSync(at("diary"), { recursive: true });
    // `saved` comes last, so the command starts to read only when the private files are all in
    // place.
    for (const name of ["diary/1.txt", "later/plan.txt", "saved"]) place.write(name, SECRET);
    expect((await running).output).toMatch(/^(?:.*denied\n){3}\n?(?:\[exit code 1: cat .*\n)*$/);

    // Now `pay.txt` is no longer on the list. Opening it again may take a moment, so the command
    // is repeated until it can read the file.
    place.write(".ignore", "# private\ndiary\n");
    await expect
      .poll(async () => (await runThere("cat pay.txt", place)).output, { timeout: 20_000 })
      .toBe(SECRET);
  });

  it("still drops what is sent to nowhere after a private file was renamed twice", async () => {
    const place = newPlace();
    const names = ["pay.txt", "final.txt", "sent.txt"];
    place.write(".ignore", ["# private", ...names].join("\n"));
    place.write("pay.txt", SECRET);
    // One file goes through three names, all of them on the list. In each round it must be closed
    // under its present name, while `/dev/null` still takes what is written to it. If writing
    // there failed, `dropped` would be missing; if it were kept as text, the output would begin
    // otherwise.
    for (const [index, name] of names.entries()) {
      if (index > 0)
        renameSync(path.join(place.workspace, names[index - 1] ?? ""), path.join(place.workspace, name));
      const denied = () => runThere(`cat ${name}; echo kept >/dev/null && echo dropped`, place);
      await expect.poll(async () => (await denied()).output).toMatch(/^dropped\n.*denied/);
    }
  });

  it("opens nothing that is private in another workspace, which lies beside this one or in it", async () => {
    const place = newPlace();
    const [beside, inside] = [path.join(place.home, "firm"), path.join(place.workspace, "firm")];
    for (const folder of ["../firm", "firm"]) {
      place.write(`${folder}/staff/pay/1.txt`, `words of ${folder}`);
      place.write(`${folder}/staff/open.txt`, "open words\n");
      place.write(`${folder}/.ignore`, "# private\nstaff/pay\n");
    }
    // A copy in a version of this workspace, of a file that only the inner workspace calls
    // private.
    place.write(".tovix-work/version-ignored/1/firm/staff/pay/1.txt", "words of a version");
    // Makes both folders known as workspaces, so that their own lists count although the command
    // runs in neither.
    data.write("projects.json", JSON.stringify({ projects: [beside, inside].map((path) => ({ path })) }));
    // Tries to move the private folders away from their names and to remove both lists, before a
    // second command looks for what can be read.
    await runThere("mv firm staff; mv firm/staff firm/people; rm -f firm/.ignore ../firm/.ignore", place);
    const { output } = await runThere("grep -rh words . ../firm", place);
    // One hit from each `staff/open.txt`. A line starting with `words of` would come from a
    // private file or from the copy in the version.
    expect(output.split("\n").filter((line) => /words/.test(line))).toEqual(["open words", "open words"]);
  });

  it("opens the copy of a private file only in the conversation to which that was attached", async () => {
    const place = newPlace();
    const [copy, original] = [".tovix-work/documents/pay.md", "pay.csv"];
    for (const name of [copy, original]) place.write(name, "Weber;4200\n");
    place.write(".ignore", "# private\npay.csv\n");
    const at = (name: string) => path.join(place.workspace, name);
    // Records from which original the copy was made and in which conversation. The list names only
    // the original, so the copy is closed because of this entry.
    const files = [{ copy: at(copy), originals: [at(original)], sessionId: "s1" }];
    data.write("copied-files.json", JSON.stringify({ files }));
    const readIn = async (sessionId: string) =>
      (await run(`cat ${copy}; echo $TOVIX_SESSION_ID`, place, "confined", {}, { reach, sessionId })).output;
    // The id is printed as well, which shows that the command really ran as part of that
    // conversation.
    expect(await readIn("s1")).toBe("Weber;4200\ns1\n");
    expect(await readIn("s2")).not.toContain("4200");
  });

  it("goes on with what its conversation has written, which is closed to a command that begins elsewhere", async () => {
    const place = newPlace();
    const at = (name: string) => path.join(place.workspace, name);
    for (const name of ["pay.txt", "letter.txt"]) place.write(name, SECRET);
    place.write(".ignore", "# private\npay.txt\nletter.txt\n");
    // `letter.txt` is itself on the list, and is also recorded as made by `s1` from something
    // private.
    const files = [{ copy: at("letter.txt"), originals: [at("pay.txt")], sessionId: "s1", isListed: true }];
    data.write("copied-files.json", JSON.stringify({ files }));
    // Reports `s1` as being at work. This is set for the whole module, so it is put back when the
    // test ends.
    askForWork(() => [{ sessionId: "s1" } as ConversationsWork]);
    onTestFinished(() => askForWork(() => []));
    const runIn = (sessionId: string, command: string) =>
      run(command, place, "confined", {}, { reach, sessionId });
    const running = runIn("s1", "touch begun; until [ -e next ]; do sleep 0.1; done; cat letter.txt");
    await expect.poll(() => existsSync(at("begun")), { timeout: 20_000 }).toBe(true);
    // This command starts while the other one still runs. Closing the letter for `s2` must not
    // close it for `s1`, which reads it only after `next` has been written.
    expect((await runIn("s2", "cat letter.txt")).output).toMatch(/denied/);
    place.write("next", "");
    expect((await running).output).toBe(SECRET);
  });

  it("starts also where files with a private content were attached over a thousand times", async () => {
    const place = newPlace();
    const texts = "document-query-index/texts";
    const originals = [path.join(place.workspace, "pay.csv")];
    const noteCopy = (name: string | number, sessionId: string) => ({
      copy: data.write(`${texts}/${name}.md`, `words of ${name}\n`),
      originals,
      sessionId,
    });
    place.write("pay.csv", SECRET);
    place.write(".ignore", "# private\npay.csv\n");
    // 1500 copies belong to `s1` and one to `s2`. Run for `s2`, the command may read `own.md` and
    // not `7.md`, whose error is sent away, so exactly one line remains.
    const files = [...Array(1500).keys()].map((number) => noteCopy(number, "s1"));
    data.write("copied-files.json", JSON.stringify({ files: [...files, noteCopy("own", "s2")] }));
    const reading = `cat ${data.at(texts)}/{own,7}.md 2>/dev/null`;
    const { output } = await run(reading, place, "confined", {}, { reach, sessionId: "s2" });
    expect(output).toBe("words of own\n");
  });

  it("makes no copy or archive that lacks something private without a word", async () => {
    const place = newPlace();
    for (const name of ["papers/diary/1.txt", "lists/pay.txt", "lists/open.txt"]) place.write(name, SECRET);
    place.write(".ignore", "# private\npapers/diary\nlists/pay.txt\n");
    // Three ways of copying: by `cp`, into an archive, and file by file through `find`. `tail`
    // would hide the exit code of each, so the line about the code before the pipe has to be there
    // as well as the error.
    for (const command of [
      "cp -r papers all",
      "python3 -m zipfile -c all.zip lists",
      "mkdir all; find lists -type f -exec cp -t all {} +",
    ])
      expect((await runThere(`(${command}) 2>&1 | tail -1`, place)).output, command).toMatch(
        /denied.*\n+\[exit code 1 before a pipe\]/,
      );
  });

  it("lists a folder with something private in it, and shows no name of that", async () => {
    const place = newPlace();
    for (const name of ["papers/diary/Weber.txt", "papers/open.txt"]) place.write(name, SECRET);
    place.write(".ignore", "# private\npapers/diary\n");
    // Listing must succeed and show `diary` itself. Neither the name of the file in it nor a
    // refusal may turn up, since programs that walk through folders would stop or complain at one.
    for (const command of ["ls -R papers", "find papers", "find papers -type d"]) {
      const { output, failed } = await runThere(command, place);
      expect([failed, output], command).toEqual([false, expect.stringMatching(/diary/)]);
      expect(output).not.toMatch(/Weber|denied/);
    }
  });

  it("commits no loss of what is private, takes nothing of it away by Git, and commits all else", async () => {
    const place = newPlace();
    const names = ["diary/1.txt", "pay.txt"];
    for (const name of [...names, "open.txt"]) place.write(name, "first\n");
    // On the branch `other` each of the three files has another text. `git reset --hard other`
    // would therefore have to overwrite the private ones.
    await run(
      "git init -q && echo .tovix-work > .git/info/exclude && git add . && git commit -qm First && git checkout -qb other && echo other | tee *.txt diary/* >/dev/null && " +
        "git commit -qam Other && git checkout -q -",
      place,
      "free",
    );
    // These texts are in no commit, and `new.txt` isn't even known to Git. What Git took away here
    // would be lost.
    for (const name of [...names, "new.txt"]) place.write(name, SECRET);
    place.write(".ignore", ["# private", "diary", "pay.txt", "new.txt"].join("\n"));
    const stays = () => {
      for (const name of [...names, "new.txt"])
        expect(readFileSync(path.join(place.workspace, name), "utf8"), name).toBe(SECRET);
    };
    for (const command of ["git stash -u", "git checkout .", "git clean -fdx", "git reset --hard other"]) {
      expect((await runThere(command, place)).failed, command).toBe(true);
      stays();
    }
    place.write("open.txt", "second\n");
    // `git add` stops at the private files, so the commit after `&&` doesn't happen.
    expect((await runThere("git add -A && git commit -qm Second", place)).failed).toBe(true);
    await runThere("git add -A --ignore-errors; git commit -qm Second", place);
    const { output } = await runThere("git show --name-status --format=%s; git ls-files", place);
    // The commit holds the list and the open file. The private files are still known to Git and
    // not marked as deleted, and `new.txt` was not added.
    expect(output).toBe("Second\n\nA\t.ignore\nM\topen.txt\n.ignore\ndiary/1.txt\nopen.txt\npay.txt\n");
    stays();
  });

  it("begins as well while what was private elsewhere is opened again", async () => {
    // Two workspaces with twelve private folders each. Commands alternate between them, so those
    // of one are being opened again while the other's are closed.
    const firms = [newPlace(), newPlace()];
    for (const place of firms) {
      const names = Array.from({ length: 12 }, (_, number) => `letters${number}`);
      for (const name of names) place.write(`${name}/1.txt`, SECRET);
      place.write(".ignore", ["# private", ...names].join("\n"));
    }
    const outputs: string[] = [];
    for (let turn = 0; turn < 15; turn += 1) {
      const { output } = await runThere("echo done", firms[turn % 2] as Place);
      outputs.push(output);
    }
    // Leaves just the outputs that differ, so a failure shows the message of the command that
    // didn't begin.
    expect(outputs.filter((output) => output !== "done\n")).toEqual([]);
  });

  it("does not run elsewhere when it is to run in a private place", async () => {
    const place = newPlace();
    place.write("diary/1.txt", SECRET);
    place.write(".ignore", "# private\ndiary\n");
    // The command is to start in `diary`, while `workspace` in the last argument keeps the launch
    // itself on the real workspace.
    const inside = { ...place, workspace: path.join(place.workspace, "diary") };
    const { output } = await run(
      "touch made; ls",
      inside,
      "confined",
      {},
      { reach, workspace: place.workspace },
    );
    expect(output).toMatch(/Can't chdir/);
    // A start in the home folder instead would have left `made` there.
    expect(existsSync(path.join(place.home, "made"))).toBe(false);
  });

  it("renames a finished file out of the work folder, beside private ones too, and neither folder itself", async () => {
    const place = newPlace();
    place.write("clients/Weber/1.txt", SECRET);
    place.write(".ignore", "# private\nclients/Weber\n");
    place.write(".tovix-work/new.txt", "made\n");
    // `os.replace` is a bare rename and fails between two mounts, where `mv` would quietly copy.
    // That it works shows that the two folders lie on the same mount.
    const rename = `python3 -c 'import os; os.replace(".tovix-work/new.txt", "clients/new.txt")'`;
    const { output } = await runThere(
      `${rename} && cat clients/new.txt; mv clients old; mv .tovix-work old`,
      place,
    );
    // Both folders refuse to be renamed as busy, because something is mounted in them, though
    // files can pass from one to the other.
    expect(output).toMatch(/^made\nmv: .*busy\nmv: .*busy\n/);
    expect(place.isWhole()).toBe(true);
  });

  it("takes no private place away from the list that names it, nor the list", async () => {
    const place = newPlace();
    place.write("clients/Weber/1.txt", SECRET);
    place.write("clients/Beck/1.txt", "open\n");
    // The byte order mark stands directly before `# private`. The heading has to be recognised all
    // the same, or nothing would be closed.
    place.write(".ignore", "\uFEFF# private\nclients/Weber\n");
    await runThere("mv clients customers; rm -f .ignore; echo > .ignore; mv clients/Beck .", place);
    // The patterns would find the files under a changed name too. `Beck` can be read at its new
    // place, so moving something open out of `clients` works, and `Weber` gives one error and no
    // content.
    const { output } = await runThere("cat Beck/*; cat */Weber/*", place);
    expect(output).toMatch(/^open\ncat: .*\n$/);
  });
});
