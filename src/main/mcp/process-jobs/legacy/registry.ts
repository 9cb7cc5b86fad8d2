/*
 * Keeps job records in one JSON file that several processes may change. `change` takes a lock
 * file, reads the document, hands the callback a map of typed records, and writes back those that
 * were replaced. The lock is held for the whole of reading and writing, so no update is based on
 * an outdated copy.
 */
import { mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fieldsOf, recordOf } from "../../../../shared/values/index.ts";
import { errorCode, isPlainRecord, JsonDocument } from "../../../base/index.ts";
import { legacyRegistryPath } from "../../../process-jobs/index.ts";
import { type LegacyJobRecord, legacyRecordOf } from "./record.ts";

const LOCK_ABANDONED_MS = 5000;
const LOCK_PAUSE_MS = 10;

/** `jobs.json`: all jobs of the user in one file, which every tool server may change. */
export class LegacyRegistry {
  readonly #lockPath: string;
  readonly #document: JsonDocument<{ version: 1; jobs: Record<string, unknown> }>;

  constructor(jobsDir: string) {
    const file = legacyRegistryPath(jobsDir);
    this.#lockPath = `${file}.lock`;
    this.#document = new JsonDocument({
      file: () => file,
      parse(content) {
        const jobs = recordOf(fieldsOf(content).jobs);
        return jobs ? { version: 1, jobs } : undefined;
      },
    });
  }

  /** Lets `change` read and replace records, with no other writer in between. Those that it leaves stay as stored. */
  async change<Result>(change: (jobs: Map<string, LegacyJobRecord>) => Result): Promise<Result> {
    await this.#lock();
    try {
      // A file that yields no jobs counts as an empty registry.
      const stored = this.#document.readOr({ version: 1, jobs: {} }).jobs;
      const entries = Object.entries(stored).filter(([, value]) => isPlainRecord(value));
      const before = new Map(entries.map(([id, value]) => [id, legacyRecordOf(id, fieldsOf(value))]));
      const jobs = new Map(before);
      // The callback has to finish synchronously: its result is not awaited here, so replacements
      // made later would miss the write.
      const result = change(jobs);
      // Compares by identity. A record must be replaced by a new object to be stored, and one
      // deleted from the map stays in the file.
      const changed = [...jobs].filter(([id, record]) => record !== before.get(id));
      if (changed.length > 0)
        this.#document.write({ version: 1, jobs: { ...stored, ...Object.fromEntries(changed) } });
      return result;
    } finally {
      rmSync(this.#lockPath, { force: true });
    }
  }

  async #lock(): Promise<void> {
    mkdirSync(path.dirname(this.#lockPath), { recursive: true });
    for (;;) {
      try {
        // The flag "wx" makes creation fail if the file exists, so one process at a time gets past
        // this line.
        return writeFileSync(this.#lockPath, "", { flag: "wx" });
      } catch (error) {
        if (errorCode(error) !== "EEXIST") throw error;
      }
      // The holder may have removed the lock since the failed attempt. Then there is nothing to
      // measure, and the loop pauses and tries again.
      const lock = statSync(this.#lockPath, { throwIfNoEntry: false });
      // A lock 6000 ms old is removed, one of 3000 ms is waited for. The absolute value also
      // covers a time in the future, as after the clock was set back.
      if (lock && Math.abs(Date.now() - lock.mtimeMs) > LOCK_ABANDONED_MS)
        rmSync(this.#lockPath, { force: true });
      else await pause(LOCK_PAUSE_MS);
    }
  }
}
