import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { existsSync, statfsSync } from "node:fs";
import path from "node:path";
import type { Readable, Writable } from "node:stream";
import { WindowUnavailableError } from "../unavailable.ts";
import { blankPage, browserArguments, browserEnvironment, type WindowAppearance } from "./arguments.ts";
import { explainMissingWindow, findBrowser } from "./find-browser.ts";
import { hasPlacement, prepareProfile } from "./profile.ts";
import { ProtocolPipe } from "./protocol-pipe.ts";
import { readableNames } from "./readable-names.ts";

const CLOSE_PATIENCE_MS = 3_000;
const ENOUGH_SHARED_MEMORY = 512 * 1024 * 1024;

export interface Browser {
  executable: string;
  profileDir: string;
  protocol: ProtocolPipe;
  ended: Promise<void>;
  /** Lets the browser write its storage, then makes sure that nothing of it is left. */
  close(): Promise<void>;
}

export interface LaunchOptions {
  appName: string;
  userDataDir: string;
  serverPort: number;
  window: WindowAppearance;
}

/** Starts the browser with its one window. Rejects with a sentence for the user when that cannot be. */
export async function launchBrowser(options: LaunchOptions): Promise<Browser> {
  const search = { platform: process.platform, env: process.env, exists: existsSync };
  const executable = findBrowser(search);
  const problem = explainMissingWindow(executable, search);
  if (problem || !executable) throw new WindowUnavailableError(problem ?? "No browser was found.");
  const profileDir = path.join(path.resolve(options.userDataDir), "browser-profile");
  const [, names] = await Promise.all([
    prepareProfile(profileDir),
    readableNames(process.env, process.platform),
  ]);
  const args = browserArguments({
    ...search,
    ...options,
    profileDir,
    hasPlacement: hasPlacement(profileDir, blankPage(options.window)),
    isRoot: process.getuid?.() === 0,
    hasSharedMemory: hasSharedMemory(),
  });
  const child = spawn(executable, args, {
    // A group of its own: Ctrl+C in a terminal reaches the application, which then closes its window in order.
    detached: process.platform !== "win32",
    env: { ...browserEnvironment(process.env, process.platform), ...names },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  return superviseBrowser(child, executable, profileDir);
}

async function superviseBrowser(
  child: ChildProcess,
  executable: string,
  profileDir: string,
): Promise<Browser> {
  const protocol = new ProtocolPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const ended = new Promise<void>((resolve) => {
    child.once("exit", () => endTree(child));
    // After the exit, when all that it said has been read.
    child.once("close", () => resolve());
  });
  await new Promise<void>((resolve, reject) => {
    child.once("spawn", resolve);
    child.once("error", (error) =>
      reject(new WindowUnavailableError(`The browser cannot be started: ${error.message}`)),
    );
  });
  let closing: Promise<void> | null = null;
  const close = async () => {
    const impatience = setTimeout(() => endTree(child), CLOSE_PATIENCE_MS);
    // It fails when the browser is already ending by itself, and that takes its time too.
    protocol
      .session()
      .command("Browser.close")
      .catch(() => undefined);
    await ended;
    clearTimeout(impatience);
  };
  return {
    executable,
    profileDir,
    protocol,
    ended,
    close: () => {
      closing ??= close();
      return closing;
    },
  };
}

function endTree(child: ChildProcess): void {
  if (child.pid === undefined) return;
  if (process.platform === "win32") {
    if (child.exitCode === null) spawnSync("taskkill", ["/pid", String(child.pid), "/T", "/F"]);
    return;
  }
  try {
    process.kill(-child.pid, "SIGKILL");
  } catch {
    // The whole group has ended already.
  }
}

function hasSharedMemory(): boolean {
  try {
    const { bavail, bsize } = statfsSync("/dev/shm");
    return bavail * bsize >= ENOUGH_SHARED_MEMORY;
  } catch {
    return true;
  }
}
