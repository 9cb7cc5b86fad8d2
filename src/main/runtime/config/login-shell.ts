import { spawn, spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import { killProcessTreeNow } from "../../base/index.ts";

const LOGIN_SHELL_TIMEOUT_MS = 1500;
const MAX_OUTPUT_BYTES = 64 * 1024;
const MAX_PATH_VALUE_CHARS = 32_768;
/** A broken shell costs one attempt in this time, not one for every turn. */
const FAILED_DISCOVERY_CACHE_MS = 30_000;
/** Profile scripts may print things of their own: only a line that starts with this counts. */
const PATH_MARKER = "__TOVIX_EXECUTABLE_PATH__";
const SHELL_ARGUMENTS = ["-ilc", `printf '\\n%s%s\\n' '${PATH_MARKER}' "$PATH"`];

interface Probe {
  readonly shell: string;
  /** Whatever changes the answer. */
  readonly key: string;
  readonly options: { cwd: string; env: NodeJS.ProcessEnv; detached: true };
}

let found: { key: string; entries: readonly string[]; expiresAt: number } | undefined;

/**
 * The search path that the user's login shell sets up, since an application started from the desktop doesn't
 * inherit it. The first call may take as long as that shell does, and no longer than 1.5 s.
 */
export function loginShellPathEntries(
  platform: NodeJS.Platform,
  home: string,
  env: NodeJS.ProcessEnv,
): string[] {
  const probe = prepareProbe(platform, home, env);
  if (!probe) return [];
  const known = recall(probe);
  if (known) return known;
  // An interactive shell ignores the polite signal.
  const limits = {
    timeout: LOGIN_SHELL_TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
    killSignal: "SIGKILL",
  } as const;
  const result = spawnSync(probe.shell, SHELL_ARGUMENTS, { ...probe.options, ...limits, encoding: "utf8" });
  if (result.error && result.pid) killProcessTreeNow(result.pid);
  return remember(probe, result.stdout ?? "");
}

/** Asks the shell ahead of time and without holding anything up; the call above then answers at once. */
export async function prepareLoginShellPath(
  platform: NodeJS.Platform,
  home: string,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  const probe = prepareProbe(platform, home, env);
  if (!probe || recall(probe)) return;
  const output = await new Promise<string>((resolve) => {
    const shell = spawn(probe.shell, SHELL_ARGUMENTS, {
      ...probe.options,
      stdio: ["ignore", "pipe", "ignore"],
    });
    let text = "";
    const finish = () => {
      clearTimeout(timer);
      resolve(text);
    };
    const timer = setTimeout(() => {
      if (shell.pid) killProcessTreeNow(shell.pid);
      shell.stdout.destroy();
      finish();
    }, LOGIN_SHELL_TIMEOUT_MS);
    shell.stdout.setEncoding("utf8").on("data", (piece: string) => {
      text = (text + piece).slice(-MAX_OUTPUT_BYTES);
    });
    shell.on("error", finish).on("close", finish);
  });
  remember(probe, output);
}

function prepareProbe(platform: NodeJS.Platform, home: string, env: NodeJS.ProcessEnv): Probe | null {
  if (platform === "win32") return null;
  const chosen = env.SHELL?.trim() ?? "";
  const fallback = platform === "darwin" ? "/bin/zsh" : "/bin/sh";
  const shell = path.isAbsolute(chosen) && existsSync(chosen) ? chosen : fallback;
  if (!existsSync(shell)) return null;
  return {
    shell,
    key: [platform, home, shell, env.PATH ?? ""].join("\0"),
    options: {
      cwd: home,
      // A session of its own keeps an interactive shell off the terminal that the application was started in.
      detached: true,
      env: {
        HOME: home,
        USER: env.USER ?? "",
        LOGNAME: env.LOGNAME || env.USER || "",
        SHELL: shell,
        PATH: env.PATH || "/usr/bin:/bin:/usr/sbin:/sbin",
        LANG: env.LANG || "C.UTF-8",
        TERM: "dumb",
      },
    },
  };
}

function recall({ key }: Probe): string[] | undefined {
  return found && found.key === key && Date.now() < found.expiresAt ? [...found.entries] : undefined;
}

function remember({ key }: Probe, output: string): string[] {
  const line = output.split(/\r?\n/).findLast((text) => text.startsWith(PATH_MARKER)) ?? "";
  const value = line.slice(PATH_MARKER.length).slice(0, MAX_PATH_VALUE_CHARS);
  const entries = value ? value.split(":") : [];
  const expiresAt = value ? Number.POSITIVE_INFINITY : Date.now() + FAILED_DISCOVERY_CACHE_MS;
  found = { key, entries, expiresAt };
  return [...entries];
}
