import { errorMessage, getLogger, reportStartupProblem } from "../../base/index.ts";
import { findDamage, setAsideDatabase } from "../../store/index.ts";
import { enginesEnded } from "./engine-process.ts";

const log = getLogger("opencode-shared-server");
const DAMAGE_REPORT =
  /file is not a database|disk image is malformed|malformed database schema|SQLITE_CORRUPT/;
/** The check reads the whole file, so a sound one is not read again for each line. */
const CHECK_PAUSE_MS = 60_000;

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
