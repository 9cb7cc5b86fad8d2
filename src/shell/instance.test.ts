/*
 * Tries the data folder lock with real processes. The first test starts a built program several
 * times on one folder and follows it by the lines it prints. The second takes the lock inside the
 * test process while a shell loop keeps putting a file in the socket's place. Both record their
 * children in one list, which the final cleanup kills before it removes the folders.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { buildPage, buildProgram } from "./bench/build.ts";
import { browsersOn, runningCommands } from "./browser/profile.ts";
import { acquireInstanceLock } from "./index.ts";

const folder = mkdtempSync(path.join(tmpdir(), "shell-test-"));
/** Longer than the address of a socket may be. */
const userDataDir = path.join(folder, "a-folder-with-a-long-name".repeat(5), "data");
/**
 * Node.js looks for packages upwards from the importing file, so a program placed here can still
 * find those of the project.
 */
const programDir = path.resolve("node_modules", `.${path.basename(folder)}`);
const started: ChildProcess[] = [];
let pageDir: string;
let program: string;

beforeAll(async () => {
  mkdirSync(programDir);
  [pageDir, program] = await Promise.all([buildPage(folder), buildProgram(programDir)]);
});

afterAll(() => {
  for (const child of started) child.kill("SIGKILL");
  for (const pid of browsers()) signal(pid, "SIGKILL");
  for (const used of [folder, programDir]) rmSync(used, { recursive: true, force: true, maxRetries: 5 });
});

function browsers(): number[] {
  return browsersOn(path.join(userDataDir, "browser-profile"), runningCommands());
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // A browser's helpers come and go, and this one has gone since it was listed.
  }
}

function launch() {
  const child = spawn(process.execPath, [program, userDataDir, pageDir], {
    env: { ...process.env, TOVIX_SHELL_HEADLESS: "1" },
    stdio: ["ignore", "pipe", "inherit"],
  });
  started.push(child);
  let output = "";
  child.stdout.on("data", (text) => {
    output += text;
  });
  const exited = new Promise((resolve) => child.once("exit", resolve));
  return {
    child,
    exited,
    // Searches all output since the start, so a line printed before this call counts too.
    says: (line: string) => expect.poll(() => output).toContain(line),
  };
}

test("one process holds a data folder, and its end, however hard, frees it with all that it started", async () => {
  const first = launch();
  await first.says("ready");
  const second = launch();
  await second.says("second");
  await first.says("asked to show");

  // A browser that hangs does not notice that its application has died.
  const orphans = browsers();
  // A stopped process cannot react when its pipe closes, but SIGKILL still ends it.
  for (const pid of orphans) signal(pid, "SIGSTOP");
  first.child.kill("SIGKILL");
  const third = launch();
  await third.says("ready");
  // With an empty list the next check would pass without proving anything.
  expect(orphans.length).toBeGreaterThan(0);
  expect(browsers().filter((pid) => orphans.includes(pid))).toEqual([]);

  third.child.kill("SIGTERM");
  await third.says("ending");
  // The third may still hold the lock here. An ending holder answers with nothing, so the newcomer
  // tries again and does not give up as a second launch.
  const fourth = launch();
  await fourth.says("ready");
  await third.exited;
  fourth.child.kill("SIGTERM");
  await fourth.exited;
  expect(browsers()).toEqual([]);
});

test.skipIf(process.platform === "win32")(
  "a file that others lay in the socket's place stops no start",
  async () => {
    const data = mkdtempSync(path.join(folder, "data-"));
    // Creates the empty file again and again until `end` exists. The braces also hide the shell's
    // complaint when the file cannot be opened.
    const laying = "until [ -e end ]; do { : > instance.sock; } 2>/dev/null; done";
    const child = spawn("/bin/sh", ["-c", laying], { cwd: data, stdio: "ignore" });
    started.push(child);
    await expect.poll(() => existsSync(path.join(data, "instance.sock"))).toBe(true);
    // The file has to land between the removal and the listening to matter, so one round would
    // rarely meet that case.
    for (let times = 0; times < 20; times++) {
      const lock = await acquireInstanceLock(data);
      expect(lock).not.toBeNull();
      lock?.release();
    }
    writeFileSync(path.join(data, "end"), "");
  },
);
