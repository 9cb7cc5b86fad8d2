import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { ENGINE_MARK_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { getLogger, killProcessTree } from "../../base/index.ts";

const log = getLogger("opencode-shared-server");
const run = promisify(execFile);

/**
 * The engine gives each command a process group of its own, and once the engine is dead nothing but the mark in their
 * environment ties them to it. What a finished command left in the background leads no group, and stays.
 * Windows does not show the environment of other processes.
 */
export async function endOrphanedCommands(mark: string): Promise<void> {
  if (process.platform === "win32") return;
  const entry = `${ENGINE_MARK_VARIABLE}=${mark}`;
  // Linux has the environment in a file; elsewhere the listing prints it after the command.
  const columns = process.platform === "linux" ? ["-o", "pid=,pgid="] : ["-Eww", "-o", "pid=,pgid=,command="];
  const { stdout } = await run("ps", ["-A", ...columns], { maxBuffer: 256 * 1024 * 1024 });
  const endings = stdout.split("\n").map(async (line) => {
    const [pid, group] = line.trim().split(/\s+/, 2);
    if (!pid || pid !== group || !(line.includes(entry) || (await environmentOf(pid)).includes(entry)))
      return;
    log.info("ending command %s of an engine that is gone", pid);
    await killProcessTree(Number(pid), { graceMs: 0 });
  });
  await Promise.all(endings);
}

/** Empty for a process of another user, or one that has just ended. */
const environmentOf = (pid: string) => readFile(`/proc/${pid}/environ`, "latin1").catch(() => "");
