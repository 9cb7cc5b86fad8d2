/*
 * Checks what a new run does about the one before: it ends processes that were left behind, clears
 * their files and finds out when that run ended. The first test uses real `sleep` processes, so
 * signals and start times are genuine. The second sets the age of a mark file back to play a power
 * cut.
 */
import { spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { ENGINE_MARK_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { killProcessTree } from "../../base/index.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { opencodeSharedDir } from "../../config/index.ts";
import { cutOffMarkIn, endLeftoverServers, recordServer } from "./leftovers.ts";

const folder = folderForFile();
const children: number[] = [];
afterEach(async () => {
  vi.unstubAllEnvs();
  // `splice(0)` empties the list as it hands out the numbers, so the next test doesn't end the
  // same ones again.
  for (const pid of children.splice(0)) await killProcessTree(pid, { graceMs: 0 });
});

function startProcess(env = {}) {
  // Detached, so that each process leads a group of its own, apart from the test's.
  const child = spawn("sleep", ["60"], { detached: true, stdio: "ignore", env: { ...process.env, ...env } });
  children.push(child.pid ?? 0);
  return child;
}

it.skipIf(process.platform === "win32")(
  "ends the engine of a crashed application, but no stranger with its number",
  async () => {
    const [engine, stranger] = [startProcess(), startProcess()];
    // Has no record of its own; only the mark in its environment ties it to the engine.
    const command = startProcess({ [ENGINE_MARK_VARIABLE]: "mark" });
    // A small installation of Linux has no "ps".
    if (process.platform === "linux") vi.stubEnv("PATH", folder);
    await recordServer(folder, engine.pid ?? 0, "mark");
    const reused = await recordServer(folder, stranger.pid ?? 0);
    // A start time that doesn't fit the living process means that its number has been given to
    // another.
    writeFileSync(reused, JSON.stringify({ ...JSON.parse(readFileSync(reused, "utf8")), startedAt: "1" }));
    // A record that can't be parsed must neither stop the clearing nor stay behind.
    writeFileSync(path.join(folder, "opencode-server-77.json"), "{ torn");
    writeFileSync(path.join(folder, `opencode-config-${"a1".repeat(32)}.json`), '{"apiKey":"secret"}');
    writeFileSync(path.join(folder, "opencode.db"), "sessions");

    await endLeftoverServers(folder);
    // `signalCode` is set only once Node has seen the process exit, hence the polling.
    await expect.poll(() => engine.signalCode).toBe("SIGKILL");
    await expect.poll(() => command.signalCode).toBe("SIGKILL");
    expect(stranger.signalCode).toBeNull();
    expect(readdirSync(folder)).toEqual(["opencode.db"]);

    // From now on such files belong to this run.
    const own = await recordServer(folder, stranger.pid ?? 0);
    await endLeftoverServers(folder);
    expect(existsSync(own)).toBe(true);
    expect(stranger.signalCode).toBeNull();
  },
);

it("knows after a power cut when the commands of the last run ended, also once this one runs some", async () => {
  dataFolderForTest();
  // The import above has already loaded the module; this makes the next import start with fresh
  // state.
  vi.resetModules();
  const { endOfRunAt, giveSignsOfLife } = await import("./leftovers.ts");
  mkdirSync(opencodeSharedDir(), { recursive: true });
  const mark = cutOffMarkIn(opencodeSharedDir());
  // An hour before this process began, in whole seconds as `utimesSync` takes them.
  const cutAt = Math.floor(performance.timeOrigin / 1000) - 3600;
  writeFileSync(mark, "");
  // Must follow the write, which would set the time to now.
  utimesSync(mark, cutAt, cutAt);
  const endSigns = giveSignsOfLife();
  // Once the mark has content, this run has written over it and the old file time is gone, yet the
  // answer below must still be the old one.
  await expect.poll(() => readFileSync(mark, "utf8")).not.toBe("");
  endSigns();
  const ended = endOfRunAt(cutAt * 1000 - 500);
  expect(ended).toBeGreaterThan(cutAt * 1000);
  // An answer taken from this run's own signs would lie about an hour later.
  expect(ended).toBeLessThan(cutAt * 1000 + 5000);
});
