/*
 * While jobs outlive the application, another process closes private files to them, and at the next start both are there for a while.
 * The system itself lets go of such a lock when its process dies, however hard. SQLite is the way to one from Node.js.
 */
import { setTimeout as pause } from "node:timers/promises";
import Database from "better-sqlite3";
import { errorCode, errorMessage, getLogger } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

const ASK_AGAIN_MS = 20;
/** One that doesn't let go for longer hangs, and private files must be closed all the same. */
const PATIENCE_MS = 10_000;

/** Held while somebody looks for private files: both write the same lists. */
const LOOK = "private-look.lock";
/** Held by the application for as long as it looks at what comes to the jobs. */
const WATCH = "private-watch.lock";

type LetGo = () => void;

/** Null while another process holds it. */
function hold(name: string): LetGo | null {
  const database = new Database(userDataPath(name), { timeout: 0 });
  try {
    database.pragma("journal_mode = MEMORY");
    database.exec("BEGIN EXCLUSIVE");
    return () => void database.close();
  } catch (error) {
    database.close();
    if (errorCode(error) === "SQLITE_BUSY") return null;
    throw error;
  }
}

async function holdSoon(name: string): Promise<LetGo> {
  try {
    for (const begunAt = Date.now(); Date.now() - begunAt < PATIENCE_MS; await pause(ASK_AGAIN_MS)) {
      const letGo = hold(name);
      if (letGo) return letGo;
    }
    getLogger("files").warn("%s is still held by another process", name);
  } catch (error) {
    getLogger("files").warn("%s cannot be held: %s", name, errorMessage(error));
  }
  return () => undefined;
}

/** Until the answer is called, no other process looks. */
export const beginLook = (): Promise<LetGo> => holdSoon(LOOK);

/** Tells the guard of the jobs that it isn't needed, until the answer is called. */
export const beginWatch = (): Promise<LetGo> => holdSoon(WATCH);

/** Whether the application looks at what comes to the jobs. */
export function isWatched(): boolean {
  try {
    const letGo = hold(WATCH);
    letGo?.();
    return letGo === null;
  } catch {
    return false;
  }
}
