import { spawnSync } from "node:child_process";
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";

/** The browser's own offers to keep passwords and addresses have no place in an application window. */
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

const preferencesOf = (profileDir: string) => path.join(profileDir, "Default", "Preferences");

/** Whether the browser has noted where the window that opened with this page stood when it was closed. */
export function hasPlacement(profileDir: string, firstPage: string): boolean {
  try {
    const { browser } = JSON.parse(readFileSync(preferencesOf(profileDir), "utf8"));
    return Object.hasOwn(browser?.app_window_placement ?? {}, firstPage.replace("data:", "_"));
  } catch {
    // The browser replaces preferences that it cannot read.
    return false;
  }
}

/**
 * Makes the profile ready for a browser of ours. The data folder belongs to this process alone, so any
 * browser that still uses the profile was left behind by a process that died: it is ended first.
 */
export async function prepareProfile(profileDir: string): Promise<void> {
  const preferences = preferencesOf(profileDir);
  if (!existsSync(preferences)) {
    mkdirSync(path.dirname(preferences), { recursive: true, mode: 0o700 });
    writeFileSync(preferences, JSON.stringify(FIRST_PREFERENCES));
  }
  if (!isLocked(profileDir)) return;
  await endLeftovers(profileDir);
  for (const name of ["SingletonLock", "SingletonCookie", "SingletonSocket"]) {
    rmSync(path.join(profileDir, name), { force: true });
  }
}

/** The lock is a link to "machine-pid", so it leads nowhere; Windows has none, there the pipe has to do. */
function isLocked(profileDir: string): boolean {
  return lstatSync(path.join(profileDir, "SingletonLock"), { throwIfNoEntry: false }) !== undefined;
}

async function endLeftovers(profileDir: string): Promise<void> {
  for (let round = 0; round < 60; round++) {
    const leftovers = browsersOn(profileDir, runningCommands());
    if (!leftovers.length) return;
    for (const pid of leftovers) endProcess(pid);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

/** The processes whose command names this profile. Some of the browser's rewrite theirs with blanks. */
export function browsersOn(profileDir: string, commands: Map<number, string>): number[] {
  const flag = `--user-data-dir=${profileDir} `;
  return [...commands].filter(([, command]) => `${command} `.includes(flag)).map(([pid]) => pid);
}

export function runningCommands(): Map<number, string> {
  if (process.platform !== "linux") {
    const { stdout } = spawnSync("ps", ["-axww", "-o", "pid=,command="], { encoding: "utf8" });
    const lines = stdout.split("\n").map((line) => /^\s*(\d+) (.*)$/.exec(line));
    return new Map(lines.flatMap((line) => (line ? [[Number(line[1]), line[2] ?? ""]] : [])));
  }
  const commands = new Map<number, string>();
  for (const name of readdirSync("/proc")) {
    if (!/^\d+$/.test(name)) continue;
    try {
      commands.set(
        Number(name),
        readFileSync(`/proc/${name}/cmdline`, "utf8").replaceAll("\0", " ").trimEnd(),
      );
    } catch {
      // It ended while the list was read.
    }
  }
  return commands;
}

function endProcess(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It ended by itself in the meantime.
  }
}
