/*
 * Checks the words and scripts that confine a command by running them wherever the platform
 * allows, and by reading the built words where it doesn't. The Linux and macOS rules come from one
 * set of places and are compared by order, since what comes later overrides what comes earlier.
 * The launch scripts run in a real shell, with `/usr/bin/env` or a small script in the place of
 * the confining program, and are judged by their status, output and errors. The remaining cases
 * cover socket places: finding those that listen, hiding them from a command, and clearing away
 * the empty files left there.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { type CommandLaunch, launchScript } from "../../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { confinedWords } from "./linux.ts";
import { freePlacesOf, listeningSockets } from "./machine.ts";
import { openWordsOfMacos, sandboxExecWords } from "./macos.ts";

it("keeps a saved version where the workspace around it can be changed", () => {
  // One place of nearly every kind, chosen to overlap: a kept folder inside the workspace and
  // another in the temp folder, so that each has to be closed again after the wider place around
  // it was opened. The quote in `other's` has to come through unchanged.
  const places = {
    workspace: "/home/me/project",
    openFolders: ["/home/me/letters"],
    kept: ["/home/me/project/.tovix-work/version-vault.git", "/tmp/other's"],
    keptFiles: ["/home/me/project/films/a.mp4"],
    privateFolders: ["/home/me/project/diary"],
    privateFiles: [],
    aroundPrivate: ["/home/me/project/me"],
    privateLists: ["/home/me/project/.ignore"],
    tempFolders: ["/tmp"],
    caches: [],
  };
  // `bwrap` applies its mounts in the order of its words, and a later one covers an earlier one.
  // If the workspace were bound after the saved versions in it, those would be writable again.
  const words = confinedWords({ bwrap: "bwrap", enter: [], isRoot: false }, places).join(" ");
  const order = [
    "--ro-bind / /",
    "--bind /tmp /tmp",
    "--ro-bind-try /tmp/other's",
    "--bind /home/me/letters /home/me/letters",
    "--bind /home/me/project /home/me/project",
    "--ro-bind-try /home/me/project/.tovix-work/version-vault.git",
  ].map((part) => words.indexOf(part));
  expect(order).toEqual(order.toSorted((one, other) => one - other));
  // Needed beside the sort: `indexOf` gives -1 for a missing part, and a list such as -1, 40, 90
  // is still in ascending order.
  expect(order).not.toContain(-1);
  expect(words).toContain("--unshare-net");

  // The profile is the third word. In it the last rule that matches decides, so the denial for the
  // saved versions has to stand below the rule that allows writing.
  const [, , profile = ""] = sandboxExecWords(places);
  const rules = profile.split("\n");
  expect(rules.indexOf("(deny network*)")).toBeGreaterThan(0);
  expect(rules.findIndex((rule) => rule.startsWith("(allow file-write*"))).toBeLessThan(
    rules.findIndex(
      (rule) => rule.startsWith("(deny file-write* (subpath") && rule.includes("version-vault"),
    ),
  );
  // A workspace in a temp folder is closed all the same.
  const closed = { ...places, onlyOpen: "/home/me/project/.tovix-work" };
  const closedRules = sandboxExecWords(closed)[2]?.split("\n") ?? [];
  const closing = [
    '(deny file-write* (subpath "/home/me/project"))',
    `(allow file-write* (subpath "${closed.onlyOpen}"))`,
  ];
  // Filtering keeps the profile's own order, so this one comparison proves that both rules are
  // there and that the narrow permission follows the wide denial. The other way round, nothing in
  // the workspace could be written.
  expect(closedRules.filter((rule) => closing.includes(rule))).toEqual(closing);
  const privateRules = [
    '(deny file-read* file-write* (subpath "/home/me/project/diary"))',
    '(deny file-write* (literal "/home/me/project/.ignore"))',
    '(deny file-write-unlink (literal "/home/me/project/me"))',
  ];
  // These must come last, or a later permission for the workspace would open them again. `subpath`
  // takes in all below the diary, while `literal` means the one path: `me` itself can't be
  // removed, but what is in it isn't touched by that rule.
  expect(rules.slice(-3)).toEqual(privateRules);
  // Nothing else holds a command that the user has allowed.
  expect(openWordsOfMacos(places)[2]?.split("\n")).toEqual([
    "(version 1)",
    "(allow default)",
    ...privateRules,
  ]);
  // Unescaped, the quote in the folder's name would end the string early, and the rest of the name
  // would be read as rules.
  expect(sandboxExecWords({ ...places, workspace: '/a"b)' })[2]).toContain('(subpath "/a\\"b)")');
});

it("starts a command with its own quotes, and with the keys that it needs alone", () => {
  const launch: CommandLaunch = {
    ...{ through: ["/usr/bin/env"], enterNetwork: [], shell: "/bin/sh", keys: ["WEBSEARCH_"] },
    variables: { PLACE: "it's here" },
  };
  // Only the first key begins with the prefix that `keys` names. The other two expand to nothing
  // in the command, which leaves `it's here 1`.
  const env = { PATH: "/usr/bin:/bin", WEBSEARCH_API_KEY: "1", ANTHROPIC_AUTH_TOKEN: "2", OPENCODE_DB: "3" };
  const command = `echo "$PLACE $WEBSEARCH_API_KEY$ANTHROPIC_AUTH_TOKEN$OPENCODE_DB"`;
  // The word after the script becomes its `$0`, so the script gets `-c` and the command as its
  // arguments.
  const run = ["-c", launchScript(launch, Object.keys(env)), "launcher", "-c", command];
  expect(execFileSync("/bin/sh", run, { env, encoding: "utf8" })).toBe("it's here 1\n");
});

/**
 * `2>&-` closes the error output of `ls`, so its own complaint, which differs between systems,
 * stays out of the text compared.
 */
const NO_FILE = "[exit code 2: ls no 2>&-]\n";

// Each pair holds a command line and the end of what is told about it. A step counts when the line
// goes on after it: `false; exit 3` tells of `false`, but not of the 3, which the caller sees as
// the status. Expected failures, as in `! true` or `false || true`, tell nothing. Of seven failing
// rounds in a loop, the last two are only counted.
it.each([
  ["git commit -q 2>&-; echo tagged", "[exit code 128: git commit -q 2>&-]\n"],
  ["cat <<'E'\nit's\nE\n(exit 4)\ntrue", "[exit code 4: ( exit 4 )]\n"],
  ["for i in 1 2 3 4 5 6 7; do test $i = 0; done; true", "[2 more steps failed]\n"],
  ["! true; false || true; if false; then :; fi; yes | head -1", ""],
  ["false; exit 3", "[exit code 1: false]\n"],
  ["echo; (exit 3)", ""],
  // What `cat` prints may lack its line end.
  ["printf done; false; true", "\n[exit code 1: false]\n"],
  ["set -x; false; true", "[exit code 1: false]\n"],
  ["echo )", ""],
  // Before a pipe, wherever it stands.
  ["cd / && ls 'no such' 2>&- | tail -1", "[exit code 2: ls 'no such' 2>&-]\n"],
  ["for i in 1 2 3; do ls no 2>&- | tail -1; done && true", NO_FILE],
  ["(cd / && ls no 2>&- | tail -1 || false) && true", NO_FILE],
  ["tests() { ls no 2>&- | tail -1; }; tests && true", NO_FILE],
  ["found=$(cd /; ls no 2>&- | tail -1); true", NO_FILE],
  ["echo no | while read -r name; do ls no 2>&- | cat; done; true", NO_FILE],
  ["if ls no 2>&- | cat; then { ls / | sort | wc -l; } fi", NO_FILE],
  [
    "ls a 2>&- | cat; ls b 2>&- | cat && (ls /) | wc -l",
    "[exit code 2: ls a 2>&-]\n[exit code 2: ls b 2>&-]\n",
  ],
  ["ls no 2>&- | cat; ls / | cat >&- & wait; true", NO_FILE],
  ["(exit 2) | cat; (exit 3) | cat; true", "[exit code 2 before a pipe]\n[exit code 3 before a pipe]\n"],
  ["PATH=/none; ls no 2>&- | :; true", "[exit code 127: ls no 2>&-]\n"],
  // And the line notices nothing of it.
  ["mkdir out && cd $_ && ls | cat; pwd | grep -q out$", ""],
  ['false | true; (echo "$PIPESTATUS"); test a; ls | cat; echo "$_ $?"', "[exit code 1: false]\n"],
  ["set -Eeu; both() { ls / | wc -l; ls no 2>&- | cat; }; both; (exit 7); echo never", NO_FILE],
  ["trap 'echo failed' ERR; set -E; both() { ls / | wc -l; ls no 2>&- | cat; }; both; false", NO_FILE],
  [
    "a() { :; }; b() { trap 'echo b' RETURN; a; }; b; a; trap 'echo $?' EXIT; ls no 2>&- | cat; exit 4",
    NO_FILE,
  ],
  ["(trap 'echo end' EXIT; ls no 2>&- | cat); true", NO_FILE],
  // "kill $!" has to reach the program itself.
  [`(ls / | wc -l; sh -c '[ $PPID = '$$' ] && echo reached') & wait`, ""],
])("tells which steps of a command line have failed on the way, and changes nothing: %s", (line, told) => {
  const shell = execFileSync("which", ["bash"], { encoding: "utf8" }).trim();
  const launch: CommandLaunch = { through: [], enterNetwork: [], shell, keys: [], variables: {} };
  const env = { ...process.env, TMPDIR: folderForTest() };
  // The line runs once by the shell alone and once through the launcher. Each run has a new
  // folder, because a line with `mkdir out` would fail the second time in a shared one.
  const [plain, noted] = [
    [shell, "-c", line],
    ["/bin/sh", "-c", launchScript(launch, []), "launcher", "-c", line],
  ].map(([program = "", ...words]) =>
    spawnSync(program, words, { encoding: "utf8", cwd: folderForTest(), env }),
  );
  expect([noted?.status, noted?.stdout]).toEqual([plain?.status, plain?.stdout]);
  // Notes may only follow what the line itself wrote to its errors, such as the trace of `set -x`.
  expect(noted?.stderr.startsWith(plain?.stderr ?? "")).toBe(true);
  const added = noted?.stderr.slice(plain?.stderr.length) ?? "";
  // Any text ends with an empty one, so where nothing is to be told, the second half demands that
  // nothing was added.
  expect(added.endsWith(told) && (told !== "" || added === "")).toBe(true);
  // `TMPDIR` is a folder of this test's own, so a temp file left behind by the launcher would show
  // here.
  expect(readdirSync(env.TMPDIR)).toEqual([]);
});

it("hides the sockets that are still there, and begins again when one or a temp file has just gone", async () => {
  const folder = folderForTest();
  const socket = path.join(folder, "it's.sock");
  const server = createServer().listen(socket);
  onTestFinished(() => void server.close());
  await once(server, "listening");
  for (const [sockets, hidden] of [
    [[socket, "/gone.sock"], `--ro-bind /dev/null ${socket} -- `],
    [[], "-- "],
  ] as const) {
    const tries = path.join(folder, `tries-${sockets.length}`);
    // Notes its words, fails until its third call with the error that a vanished file would give,
    // then drops everything up to `--` and runs the rest.
    const standIn = `echo "$*" >> ${tries}; [ $(wc -l < ${tries}) = 3 ] || { echo "No such file" >&2; exit 1; }
      while [ "$1" != -- ]; do shift; done; shift; exec "$@"`;
    const launch: CommandLaunch = {
      ...{ through: ["/bin/sh", "-c", standIn, "bwrap", "--"], sockets, endWithParent: ["/usr/bin/env"] },
      ...{ enterNetwork: [], shell: "sh", keys: [], variables: {} },
    };
    const run = ["-c", launchScript(launch, []), "launcher", "-c", "echo out; echo error >&2; exit 1"];
    const { status, stdout, stderr } = spawnSync("/bin/sh", run, { encoding: "utf8" });
    // The status 1 is the command's own, from the third try. The errors of the first two tries
    // must not show, and a command that has run must not be started again: the list of tries ends
    // at three.
    expect([status, stdout, stderr]).toEqual([1, "out\n", "error\n"]);
    const tried = readFileSync(tries, "utf8").trim().split("\n");
    expect(tried.map((words) => words.startsWith(hidden))).toEqual([true, true, true]);
  }
});

it("takes the empty file away that stands where a socket was, and nothing else", async () => {
  const folder = folderForTest();
  const [gone = "", written = ""] = ["gone.sock", "written"].map((name) => path.join(folder, name));
  writeFileSync(gone, "");
  writeFileSync(written, "mine");
  freePlacesOf([path.join(folder, "never"), gone, written]);
  // The file may go some time after the call has returned, so this looks repeatedly. The path that
  // never existed comes first in the list and must not stop the others.
  await expect.poll(() => existsSync(gone), { timeout: 5000 }).toBe(false);
  expect(existsSync(written)).toBe(true);
});

it("finds where other programs listen", () => {
  const line = (flags: string, name: string) => `0: 00000002 00000000 ${flags} 0001 01 178179 ${name}`;
  // Only the first line qualifies: the second differs in its flags, and the third has an abstract
  // name, for which there is no file.
  const list = [line("00010000", "/dev/null"), line("00000000", "/dev/zero"), line("00010000", "@abstract")];
  expect(listeningSockets(list.join("\n"))).toEqual(["/dev/null"]);
});
