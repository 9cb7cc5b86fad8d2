import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import Database from "better-sqlite3";
import type { InstanceLock } from "./types.ts";

const LOCK_FILE = "instance.lock";
const SOCKET_FILE = "instance.sock";
/** A closing application needs a few seconds at most; one that neither answers nor ends has to be ended by hand. */
const PATIENCE_MS = 15_000;
/** What a socket's address may hold on every system, its end included. */
const LONGEST_SOCKET_PATH = 100;
const SHOWN = "shown";

/**
 * Makes this process the one that may use the data folder. When another one is, that one is asked to show its
 * window and the answer is null.
 *
 * The system itself drops a file lock when its process dies, however hard, so there is nothing stale to clean
 * up and two starts at once cannot both win. SQLite is the way to such a lock from Node.js.
 */
export async function acquireInstanceLock(userDataDir: string): Promise<InstanceLock | null> {
  const folder = path.resolve(userDataDir);
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    const lock = await tryInstanceLock(folder);
    if (lock) return lock;
    if ((await askToShow(folder)) === SHOWN) return null;
    if (Date.now() > deadline) {
      throw new Error(`Another process uses the data folder and does not answer: ${folder}`);
    }
    await pause(50);
  }
}

/** One attempt at the lock, which disturbs nobody. */
export async function tryInstanceLock(userDataDir: string): Promise<InstanceLock | null> {
  const folder = path.resolve(userDataDir);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const dropLock = takeFileLock(path.join(folder, LOCK_FILE));
  if (typeof dropLock === "function") return listenForLaunches(folder, dropLock);
  // Its content means nothing. Emptied and not replaced: all who compete must lock the same file.
  if (dropLock === "garbled") truncateSync(path.join(folder, LOCK_FILE));
  return null;
}

/** Whether another process holds the lock of a data folder. Changes nothing in it. */
export function isDataFolderInUse(folder: string): boolean {
  const file = path.join(folder, LOCK_FILE);
  if (!existsSync(file)) return false;
  const dropLock = takeFileLock(file);
  if (typeof dropLock === "function") dropLock();
  return dropLock === "held";
}

/** Gives the way to drop the lock. SQLite looks at the content only of a file that nobody holds. */
function takeFileLock(file: string): (() => void) | "held" | "garbled" {
  let database: Database.Database | undefined;
  try {
    database = new Database(file, { timeout: 0 });
    database.pragma("journal_mode = MEMORY");
    database.exec("BEGIN EXCLUSIVE");
  } catch (error) {
    database?.close();
    const { code } = error as { code?: unknown };
    if (code === "SQLITE_BUSY") return "held";
    if (code === "SQLITE_NOTADB" || code === "SQLITE_CORRUPT") return "garbled";
    throw new Error(`The data folder cannot be used: ${path.dirname(file)}`, { cause: error });
  }
  const held = database;
  return () => held.close();
}

async function listenForLaunches(folder: string, dropLock: () => void): Promise<InstanceLock> {
  const listeners: (() => void)[] = [];
  let hasEarlyLaunch = false;
  let isEnding = false;
  const server = createServer((socket) => {
    socket.on("error", () => socket.destroy());
    socket.end(isEnding ? "" : SHOWN);
    if (isEnding) return;
    if (!listeners.length) hasEarlyLaunch = true;
    for (const listener of listeners) listener();
  });
  await atSocket(folder, (address) => listen(server, address));
  server.unref();
  return {
    onSecondLaunch(listener) {
      listeners.push(listener);
      if (hasEarlyLaunch) queueMicrotask(listener);
      hasEarlyLaunch = false;
    },
    beginEnd() {
      isEnding = true;
    },
    release() {
      isEnding = true;
      server.close();
      dropLock();
    },
  };
}

/** The running application's answer; empty while it starts or ends. */
function askToShow(folder: string): Promise<string> {
  return atSocket(
    folder,
    (address) =>
      new Promise((resolve) => {
        let answer = "";
        const socket = connect(address);
        socket.setEncoding("utf8").setTimeout(PATIENCE_MS, () => socket.destroy());
        socket.on("data", (text) => {
          answer += text;
        });
        socket.on("error", () => socket.destroy());
        socket.on("close", () => resolve(answer));
      }),
  );
}

/**
 * Whoever holds the lock owns the socket's place. A killed process may have left one there, and a command that starts just then
 * may lay an empty file in it, to hide the socket from itself.
 */
async function listen(server: Server, address: string): Promise<void> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    if (process.platform !== "win32") rmSync(address, { force: true });
    try {
      await new Promise<void>((resolve, reject) => {
        server.once("error", reject);
        server.listen(address, resolve);
      });
      return;
    } catch (error) {
      if ((error as { code?: unknown }).code !== "EADDRINUSE" || Date.now() > deadline) throw error;
    }
  }
}

/** Systems cut long socket addresses, so a deep folder is reached through a link with a short name. */
async function atSocket<Result>(folder: string, use: (address: string) => Promise<Result>): Promise<Result> {
  if (process.platform === "win32") return use(pipeName(folder));
  const address = path.join(folder, SOCKET_FILE);
  if (Buffer.byteLength(address) <= LONGEST_SOCKET_PATH) return use(address);
  const detour = mkdtempSync(path.join(tmpdir(), "shell-"));
  try {
    symlinkSync(folder, path.join(detour, "d"));
    return await use(path.join(detour, "d", SOCKET_FILE));
  } finally {
    rmSync(detour, { recursive: true, force: true });
  }
}

/** Windows keeps such sockets in one place for the whole machine. */
function pipeName(folder: string): string {
  const digest = createHash("sha256").update(folder.toLowerCase()).digest("hex").slice(0, 32);
  return `\\\\.\\pipe\\shell-${digest}`;
}
