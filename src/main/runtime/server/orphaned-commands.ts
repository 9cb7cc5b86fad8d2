import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { promisify } from "node:util";
import { ENGINE_MARK_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { getLogger, killProcessTree, processesOfLinux } from "../../base/index.ts";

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
  const leaders = process.platform === "linux" ? await leadersOfLinux(entry) : await listedLeaders(entry);
  const endings = leaders.map((pid) => {
    log.info("ending command %d of an engine that is gone", pid);
    return killProcessTree(pid, { graceMs: 0 });
  });
  await Promise.all(endings);
}

async function leadersOfLinux(entry: string): Promise<number[]> {
  const leaders = processesOfLinux().filter(({ pid, group }) => pid === group);
  // Refused for a process of another user, and for one that has just ended.
  const environments = leaders.map(({ pid }) => readFile(`/proc/${pid}/environ`, "latin1").catch(() => ""));
  const found = (await Promise.all(environments)).map((environment) => environment.includes(entry));
  return leaders.flatMap(({ pid }, index) => (found[index] ? pid : []));
}

/** Elsewhere the listing prints the environment after the command. */
async function listedLeaders(entry: string): Promise<number[]> {
  const columns = ["-A", "-Eww", "-o", "pid=,pgid=,command="];
  const { stdout } = await run("ps", columns, { maxBuffer: 256 * 1024 * 1024 });
  return stdout.split("\n").flatMap((line) => {
    const [pid, group] = line.trim().split(/\s+/, 2);
    return pid && pid === group && line.includes(entry) ? Number(pid) : [];
  });
}
