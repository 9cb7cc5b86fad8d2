import path from "node:path";
import { type Db, openDatabase, openOrReplaceDamaged } from "../db/index.ts";
import { JobRows } from "./jobs.ts";
import { LONG_TASK_SCHEMA } from "./schema.ts";
import { checkedText } from "./scope.ts";
import { WakeRows } from "./wakes.ts";

export interface LongTaskStoreOptions {
  readonly filePath: string;
  readonly now?: (() => number) | undefined;
  /** For the supervisor alone: a repair moves the file, so only one process may decide on it. */
  readonly repairsDamage?: boolean;
}

/**
 * The jobs that outlive their turn, and the wakes that tell of their ends.
 *
 * - The main process and every tool server write this file at the same time. They agree through the rows alone:
 *   versions, leases and fencing epochs.
 * - What a caller must expect comes back as a result record. Invalid texts, a used id and database errors are thrown.
 */
export class LongTaskStore {
  readonly jobs: JobRows;
  readonly wakes: WakeRows;
  readonly #db: Db;

  constructor({ filePath, now = Date.now, repairsDamage }: LongTaskStoreOptions) {
    const file = path.resolve(checkedText(filePath, 4096, "filePath is invalid"));
    this.#db = repairsDamage ? openOrReplaceDamaged(file, openWithSchema) : openWithSchema(file);
    this.jobs = new JobRows(this.#db, now);
    this.wakes = new WakeRows(this.#db, now);
  }

  /** No other process sees or changes a row between the writes of `steps`. */
  atomically<Result>(steps: () => Result): Result {
    return this.#db.transaction(steps)();
  }

  close(): void {
    this.#db.close();
  }
}

function openWithSchema(filePath: string): Db {
  const db = openDatabase(filePath);
  try {
    db.exec(LONG_TASK_SCHEMA);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
