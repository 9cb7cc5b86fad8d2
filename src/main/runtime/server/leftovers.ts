import { execFile } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import {
  discard,
  errorCode,
  errorMessage,
  getLogger,
  isPlainRecord,
  killProcessTree,
  processStartTicks,
  readJsonFile,
  statOrNull,
  writeJsonFileAtomic,
} from "../../base/index.ts";
import { opencodeSharedDir } from "../../config/index.ts";
import { endOrphanedCommands } from "./orphaned-commands.ts";

const log = getLogger("opencode-shared-server");
const run = promisify(execFile);
/** Both hold what must not outlive its engine: where it runs, and the settings with the gateway's key. */
const LEFTOVER_FILE = /^opencode-(?:server|config)-\w+\.json$/;

const cleaned = new Map<string, Promise<void>>();

/**
 * After a crash of the application its engines live on, detached, with their settings on the disk. Ends those of
 * `folder` and deletes their files. Happens once in the life of the application, before its own first engine.
 */
export function endLeftoverServers(folder: string): Promise<void> {
  let cleaning = cleaned.get(folder);
  if (!cleaning) {
    cleaning = endLeftovers(folder).catch((error) =>
      log.warn("leftover engines in %s: %s", folder, errorMessage(error)),
    );
    cleaned.set(folder, cleaning);
  }
  return cleaning;
}

/** Written when an engine is ended because its application has gone: nobody else is there to tell the time. */
export const cutOffMarkIn = (folder: string): string => path.join(folder, "cut-off");

/** When the power goes, not even that is written. So the mark gets a new date while commands run. */
const SIGN_MS = 1000;
/** An engine's commands end with it, though not at once, or with the power, until which the next sign was due. */
const COMMANDS_END_MS = SIGN_MS;

/** What the run before this one has left, once this one gives signs of its own. */
let earlierMark: number | undefined;
const markedAt = () => earlierMark ?? statOrNull(cutOffMarkIn(opencodeSharedDir()))?.mtimeMs ?? 0;

/** For as long as a command runs. Answers what ends it. */
export function giveSignsOfLife(): () => void {
  const sign = async () => {
    earlierMark ??= markedAt();
    await writeFile(cutOffMarkIn(opencodeSharedDir()), String(Date.now()));
  };
  const giveSign = () =>
    void sign().catch((error) =>
      log.warn("after a power cut, nothing would tell when commands ended: %s", errorMessage(error)),
    );
  giveSign();
  const timer = setInterval(giveSign, SIGN_MS).unref();
  return () => clearInterval(timer);
}

/** When the run of the application ended that was at work then and is gone. This one's start where nothing tells. */
export function endOfRunAt(time: number): number {
  const marked = markedAt();
  const started = performance.timeOrigin;
  return marked + SIGN_MS > time ? Math.min(marked + COMMANDS_END_MS, started) : started;
}

/** Writes down which process the engine is, so that the next start of the application can tell it for sure. */
export async function recordServer(folder: string, pid: number, mark?: string): Promise<string> {
  const record = path.join(folder, `opencode-server-${pid}.json`);
  writeJsonFileAtomic(record, { pid, mark, startedAt: await processStart(pid) });
  return record;
}

async function endLeftovers(folder: string): Promise<void> {
  if (!existsSync(folder)) return;
  for (const name of readdirSync(folder).filter((candidate) => LEFTOVER_FILE.test(candidate))) {
    const file = path.join(folder, name);
    if (name.startsWith("opencode-server-")) await endRecordedServer(file);
    discard(file);
  }
}

async function endRecordedServer(file: string): Promise<void> {
  const record = readJsonFile(file);
  if (record.state !== "ok" || !isPlainRecord(record.value)) return;
  const { pid, startedAt, mark } = record.value;
  // The number alone could by now be anybody's process.
  if (typeof pid === "number" && startedAt && (await processStart(pid)) === startedAt) {
    log.info("ending engine %d, left over from an earlier run", pid);
    await killProcessTree(pid, { graceMs: 0 });
  }
  if (typeof mark === "string" && mark) await endOrphanedCommands(mark);
}

/** When a process started, as a text that only serves comparison; null when there is no such process. */
async function processStart(pid: number): Promise<string | null> {
  try {
    if (process.platform === "linux") return processStartTicks(pid) || null;
    const [command, args]: [string, string[]] =
      process.platform === "win32"
        ? ["powershell", ["-NoProfile", "-Command", `(Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`]]
        : ["ps", ["-o", "lstart=", "-p", String(pid)]];
    const env = { ...process.env, LC_ALL: "C", TZ: "UTC" };
    const { stdout } = await run(command, args, { env, windowsHide: true, timeout: 10_000 });
    return stdout.trim() || null;
  } catch (error) {
    if (errorCode(error) !== "ENOENT") log.debug("no start time of process %d: %s", pid, errorMessage(error));
    return null;
  }
}
