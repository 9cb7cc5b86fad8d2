/*
 * A job prints what it reads, also what becomes private only later. Nothing tells which of its words came from there, so the model
 * gets none that were written since the last look at which all was well. The log itself stays whole, for the user.
 */
import { existsSync } from "node:fs";
import { errorMessage, getLogger, readJsonFile, writeFileAtomic } from "../base/index.ts";
import { longTaskDbPath, noteCopy, userDataPath } from "../config/index.ts";
import { jobsDirBeside } from "./job-files.ts";
import { readLogMarks, writeLogMarks } from "./log-marks.ts";
import { type FoundLog, listLogs } from "./log-policy.ts";

/** Some disks count the time in steps of seconds. */
const STEP_MS = 2000;

const lookFile = () => userDataPath("job-logs-seen-at.json");

/** Called as a look for private files begins, `isWhole` if it leaves nothing out. The answer is called with what has become private. */
export async function guardJobLogs(isWhole: boolean): Promise<(places: readonly string[]) => Promise<void>> {
  const jobsDir = jobsDirBeside(longTaskDbPath());
  const begunAt = Date.now();
  const logs = isWhole ? await logsSince(jobsDir).catch(tellFailure) : undefined;
  return async (places) => {
    try {
      if (places.length > 0) await withhold(jobsDir, places);
      else if (logs) noteSeen(logs, begunAt);
    } catch (error) {
      tellFailure(error);
    }
  };
}

/** The turn or the command that waits for the look goes on. */
function tellFailure(error: unknown): undefined {
  getLogger("process-jobs").warn("the logs of jobs were not looked at: %s", errorMessage(error));
}

/** Those that were written to since the last whole look. There is none only where an earlier version has run the jobs. */
async function logsSince(jobsDir: string): Promise<FoundLog[]> {
  const file = readJsonFile(lookFile());
  const lookedAt = file.state === "ok" ? Number(file.value) : Date.now();
  return (await listLogs(jobsDir)).filter(({ mtimeMs }) => mtimeMs > lookedAt - STEP_MS);
}

function noteSeen(logs: readonly FoundLog[], lookedAt: number): void {
  // Every message waits for this.
  if (logs.length === 0 && existsSync(lookFile())) return;
  for (const { file, size } of logs) {
    const marks = readLogMarks(file);
    if (size !== marks.seen) writeLogMarks(file, { ...marks, seen: size });
  }
  writeFileAtomic(lookFile(), String(lookedAt), { isExpendable: true });
}

async function withhold(jobsDir: string, places: readonly string[]): Promise<void> {
  for (const { file, size } of await logsSince(jobsDir)) {
    const { seen, withheld } = readLogMarks(file);
    if (size <= seen) continue;
    writeLogMarks(file, { seen: size, withheld: [...withheld, [seen, size]] });
    // Else the model could read the file itself.
    noteCopy(file, places);
  }
}
