import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, it } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { killProcessTree } from "../../base/index.ts";
import { endLeftoverServers, recordServer } from "./leftovers.ts";

const folder = folderForFile();
const children: number[] = [];
afterEach(async () => {
  for (const pid of children.splice(0)) await killProcessTree(pid, { graceMs: 0 });
});

function startProcess() {
  const child = spawn("sleep", ["60"], { detached: true, stdio: "ignore" });
  children.push(child.pid ?? 0);
  return child;
}

it.skipIf(process.platform === "win32")(
  "ends the engine of a crashed application, but no stranger with its number",
  async () => {
    const [engine, stranger] = [startProcess(), startProcess()];
    await recordServer(folder, engine.pid ?? 0);
    const reused = await recordServer(folder, stranger.pid ?? 0);
    writeFileSync(reused, JSON.stringify({ ...JSON.parse(readFileSync(reused, "utf8")), startedAt: "1" }));
    writeFileSync(path.join(folder, "opencode-server-77.json"), "{ torn");
    writeFileSync(path.join(folder, `opencode-config-${"a1".repeat(32)}.json`), '{"apiKey":"secret"}');
    writeFileSync(path.join(folder, "opencode.db"), "sessions");

    await endLeftoverServers(folder);
    await expect.poll(() => engine.signalCode).toBe("SIGKILL");
    expect(stranger.signalCode).toBeNull();
    expect(readdirSync(folder)).toEqual(["opencode.db"]);

    // From now on such files belong to this run.
    const own = await recordServer(folder, stranger.pid ?? 0);
    await endLeftoverServers(folder);
    expect(existsSync(own)).toBe(true);
    expect(stranger.signalCode).toBeNull();
  },
);
