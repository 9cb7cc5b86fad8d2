import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { discard, errorMessage, getLogger, reportStartupProblem } from "../../base/index.ts";
import { findDamage, setAsideDatabase } from "../../store/index.ts";
import { enginesEnded } from "./engine-process.ts";
import { endLeftoverServers, recordServer } from "./leftovers.ts";

const log = getLogger("opencode-shared-server");
const DAMAGE_REPORT =
  /file is not a database|disk image is malformed|malformed database schema|SQLITE_CORRUPT/;
/** The check reads the whole file, so a sound one is not read again for each line. */
const CHECK_PAUSE_MS = 60_000;
/** Nobody notices it at quit. A file of a few megabytes takes less. */
const SHORT_PACKING_MS = 500;

/** By file. They outlive the engine that met the damage: its successor's start acts on them. */
const damages = new Map<string, string>();
const nextCheckAt = new Map<string, number>();

/** The engine's log also quotes what others wrote, so a line is only a reason to look at the file. */
export function showsDatabaseDamage(file: string, logLine: string): boolean {
  if (!DAMAGE_REPORT.test(logLine) || Date.now() < (nextCheckAt.get(file) ?? 0)) return false;
  try {
    const damage = damages.get(file) ?? findDamage(file);
    if (damage) {
      damages.set(file, damage);
      return true;
    }
  } catch (error) {
    log.warn("the engine's database was not checked: %s", errorMessage(error));
  }
  nextCheckAt.set(file, Date.now() + CHECK_PAUSE_MS);
  return false;
}

/** The engine makes a new one. A rescued part would give the model a history with gaps that nobody knows of. */
export async function setAsideIfDamaged(file: string): Promise<void> {
  if (!damages.has(file)) return;
  await enginesEnded();
  const reason = damages.get(file);
  if (!reason) return;
  reportStartupProblem({ code: "ENGINE_DATABASE_LOST", file: setAsideDatabase(file), reason });
  damages.delete(file);
}

/** Lies there for as long as the file may still hold what was deleted from it. */
const deletionMarkOf = (file: string): string => `${file}-holds-deleted`;

/** Never throws: the deletion itself is done. */
export function noteDeletionIn(file: string): void {
  try {
    writeFileSync(deletionMarkOf(file), "");
  } catch (error) {
    log.warn("what was deleted may stay in the engine's database: %s", errorMessage(error));
  }
}

/**
 * At quit, once something was deleted. `program` is the built `pack-database.ts`. Hundreds of megabytes take seconds, so it may
 * outlive the application. Whoever starts that again meanwhile doesn't wait either: it is written down like an engine, and
 * ended like one that was left over. The next quit tries again.
 */
export async function packAfterDeletions(file: string, program: string): Promise<void> {
  if (!existsSync(deletionMarkOf(file))) return;
  await enginesEnded();
  const folder = path.dirname(file);
  const packing = spawn(process.execPath, [program, file, deletionMarkOf(file)], {
    // SQLite's copy on the way belongs on the same disk, which may be encrypted.
    env: { SQLITE_TMPDIR: folder },
    stdio: "ignore",
    detached: true,
    windowsHide: true,
  });
  packing.unref();
  const ended = once(packing, "exit");
  const record = packing.pid && (await recordServer(folder, packing.pid));
  const status = await withinTime<unknown[], null>(ended, SHORT_PACKING_MS, () => null);
  if (!status) return;
  if (record) discard(record);
  if (status[0] !== 0) log.warn("the engine's database was not packed: %s", status.join());
}

/** For the start, before anything opens the file: a packing that still goes on would hold that up for seconds. */
export async function endPacking(file: string): Promise<void> {
  if (existsSync(deletionMarkOf(file))) await endLeftoverServers(path.dirname(file));
}
