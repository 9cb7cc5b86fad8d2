import { existsSync, mkdirSync, statSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import {
  discard,
  errorCode,
  errorMessage,
  reportStartupProblem,
  resolveStartupProblem,
  storageFailureOf,
} from "../../base/index.ts";
import { BackgroundCheckpoints } from "./background-checkpoints.ts";
import { KeptWrites, mayPassLater } from "./kept-writes.ts";

export type SqlValue = string | number | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;
export type Migration = (db: Db) => void;

const BUSY_TIMEOUT_MS = 5000;
const BUSY_PAUSE_MS = 5;
/** A repair reads the whole file, so one that failed is not tried again for each statement. */
const REPAIR_PAUSE_MS = 60_000;
/** Pages of the log at which its writer copies it after all, because no thread did. */
const LONG_LOG_PAGES = 60_000;

/**
 * One connection to one SQLite file, and the only way to open one for writing. Every call is synchronous.
 *
 * - Statements are prepared once for each SQL text: keep texts fixed and pass values as parameters.
 * - Transactions nest: an inner one is a savepoint, and a throw undoes exactly its own writes.
 * - With `repairWith`, a statement or outermost transaction that meets damage is undone and runs once more on the
 *   repaired file. So the function of a transaction changes nothing but the database.
 * - Opening writes to the file (its journal mode), so look into a foreign database read-only instead.
 * - While it is open, read or copy the file through SQLite only: any other handle on it drops, when it is
 *   closed, the locks that this process holds.
 */
export class Db {
  readonly filePath: string;
  readonly #statements = new Map<string, Database.Statement<SqlValue[]>>();
  readonly #kept: KeptWrites;
  /** Null after a repair, until the next use. */
  #opened: Database.Database | null;
  #repair: ((damage: unknown) => void) | null = null;
  #checkpoints: BackgroundCheckpoints | null = null;
  #nextRepairAt = 0;
  #depth = 0;
  #savepoints = 0;

  constructor(filePath: string) {
    this.filePath = filePath;
    this.#kept = new KeptWrites(filePath);
    this.#opened = connect(filePath);
  }

  run(sql: string, ...params: SqlValue[]): { changes: number } {
    if (this.#depth === 0) this.#kept.writeAll();
    const { changes } = this.#repairing(() => this.#prepare(sql).run(...params));
    if (this.#depth === 0) this.#checkpoints?.noteWrite();
    return { changes };
  }

  get<Row = SqlRow>(sql: string, ...params: SqlValue[]): Row | undefined {
    return this.#repairing(() => this.#prepare(sql).get(...params)) as Row | undefined;
  }

  all<Row = SqlRow>(sql: string, ...params: SqlValue[]): Row[] {
    return this.#repairing(() => this.#prepare(sql).all(...params)) as Row[];
  }

  exec(sql: string): void {
    this.#refuseOutsideTransaction();
    this.#connection.exec(sql);
  }

  pragma(name: string): SqlValue | undefined {
    return this.#connection.pragma(name, { simple: true }) as SqlValue | undefined;
  }

  /**
   * Wraps `fn` in a transaction. The outermost level takes the write lock at once, so that a transaction
   * which reads before it writes waits for another process instead of failing as busy.
   */
  transaction<Args extends unknown[], Result>(fn: (...args: Args) => Result): (...args: Args) => Result {
    return (...args) => {
      if (this.#depth === 0) this.#kept.writeAll();
      return this.#repairing(() => this.#inTransaction(() => fn(...args)));
    };
  }

  /**
   * For what has happened already and cannot be refused, as an answer that the user has read. `write` runs in a
   * transaction: now, or when the disk takes it. Until then the user is told, reads don't see it, and every other
   * write fails or waits behind it. Inside a transaction it is part of that one, and fails with it.
   */
  writeOrKeep(write: () => void, whenWritten?: () => void): void {
    const attempt = () => {
      this.transaction(write)();
      whenWritten?.();
    };
    try {
      if (this.#depth > 0 || this.#kept.isEmpty) attempt();
      else this.#kept.keep(attempt);
    } catch (error) {
      if (this.#depth > 0 || !mayPassLater(error)) throw error;
      this.#kept.keep(attempt, error);
    }
  }

  /** `repair` is called with the connection closed, and leaves a sound file in place or throws. */
  repairWith(repair: (damage: unknown) => void): void {
    this.#repair = repair;
  }

  /** For a file that is written all the time. `workerFile` is the built `checkpoint-worker.ts`. */
  checkpointInBackground(workerFile: string): void {
    this.#checkpoints = new BackgroundCheckpoints(this.filePath, workerFile);
    this.#opened?.pragma(`wal_autocheckpoint = ${LONG_LOG_PAGES}`);
  }

  /** Brings the file from its `user_version` to the end of the list, each step in a transaction of its own. */
  migrate(migrations: readonly Migration[]): number {
    let version = Number(this.pragma("user_version") ?? 0);
    for (const [index, step] of migrations.entries()) {
      if (index < version) continue;
      this.transaction(() => {
        // Another process may have taken this step while we waited for the write lock.
        if (Number(this.pragma("user_version")) > index) return;
        step(this);
        this.exec(`PRAGMA user_version = ${index + 1}`);
      })();
      version = index + 1;
    }
    return version;
  }

  /** Copies the write-ahead log into the main file; a busy reader only postpones that. */
  checkpoint(): void {
    try {
      this.exec("PRAGMA wal_checkpoint(TRUNCATE);");
    } catch {
      // The log stays and is folded in by the next checkpoint.
    }
  }

  close(): void {
    this.#kept.close();
    this.#checkpoints?.end();
    this.checkpoint();
    this.#statements.clear();
    this.#connection.close();
  }

  get #connection(): Database.Database {
    if (!this.#opened) {
      this.#opened = connect(this.filePath);
      if (this.#checkpoints) this.#opened.pragma(`wal_autocheckpoint = ${LONG_LOG_PAGES}`);
    }
    return this.#opened;
  }

  #inTransaction<Result>(fn: () => Result): Result {
    const savepoint = this.#depth > 0 ? `level_${++this.#savepoints}` : null;
    this.exec(savepoint ? `SAVEPOINT ${savepoint}` : "BEGIN IMMEDIATE");
    this.#depth += 1;
    try {
      const result = fn();
      this.exec(savepoint ? `RELEASE ${savepoint}` : "COMMIT");
      if (!savepoint) this.#checkpoints?.noteWrite();
      return result;
    } catch (error) {
      if (this.#connection.inTransaction) this.exec(savepoint ? `ROLLBACK TO ${savepoint}` : "ROLLBACK");
      throw error;
    } finally {
      this.#depth -= 1;
    }
  }

  /**
   * After some failures (a full disk) SQLite undoes the whole transaction by itself. A caller that caught the
   * error and goes on would then write for good, piece by piece, what it believes it can still undo.
   */
  #refuseOutsideTransaction(): void {
    if (this.#depth > 0 && !this.#connection.inTransaction) {
      throw new Error(`The transaction on ${path.basename(this.filePath)} has failed and was undone.`);
    }
  }

  /** Damage deep inside a file shows only when its pages are read; what lies on the others stays usable. */
  #repairing<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      if (this.#depth > 0) throw error;
      const canWorkNow = this.#waitForCopy(error) || (isDamage(error) && this.#tryRepair(error));
      if (!canWorkNow) throw error;
    }
    return work();
  }

  /** On a slow disk the thread that copies the log can hold the lock for longer than a writer waits. */
  #waitForCopy(error: unknown): boolean {
    if (errorCode(error) !== "SQLITE_BUSY" || !this.#checkpoints) return false;
    this.#checkpoints.waitForCopy();
    return true;
  }

  #tryRepair(damage: unknown): boolean {
    const problem = { code: "DATABASE_DAMAGED", file: this.filePath, reason: errorMessage(damage) } as const;
    if (!this.#repair || Date.now() < this.#nextRepairAt) return false;
    this.#statements.clear();
    this.#checkpoints?.forbid();
    this.#opened?.close();
    this.#opened = null;
    try {
      this.#repair(damage);
      resolveStartupProblem(problem);
      return true;
    } catch (error) {
      this.#nextRepairAt = Date.now() + REPAIR_PAUSE_MS;
      reportStartupProblem({ ...problem, reason: `${problem.reason}; not repaired: ${errorMessage(error)}` });
      return false;
    } finally {
      this.#checkpoints?.allow();
    }
  }

  #prepare(sql: string): Database.Statement<SqlValue[]> {
    this.#refuseOutsideTransaction();
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#connection.prepare<SqlValue[]>(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }
}

export function openDatabase(filePath: string): Db {
  return new Db(filePath);
}

/** Whether an error says that the file itself is broken, and not only that something went wrong with it. */
export function isDamage(error: unknown): boolean {
  return storageFailureOf(error) === "STORAGE_DAMAGED";
}

function connect(filePath: string): Database.Database {
  if (filePath !== ":memory:") {
    mkdirSync(path.dirname(filePath), { recursive: true });
    refuseLogWithoutDatabase(filePath);
  }
  const isNew = filePath !== ":memory:" && !existsSync(filePath);
  // The timeout is set with the opening: switching the journal mode may already meet another writer's lock.
  const connection = new Database(filePath, { timeout: BUSY_TIMEOUT_MS });
  try {
    useWriteAheadLog(connection);
    connection.exec("PRAGMA synchronous = NORMAL;");
    connection.exec("PRAGMA foreign_keys = ON;");
    connection.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS};`);
    connection.exec("PRAGMA temp_store = MEMORY;");
    // Deleted words would stay readable in the file until something else is written over them.
    connection.exec("PRAGMA secure_delete = ON;");
    return connection;
  } catch (error) {
    connection.close();
    // On a full disk an empty file is left, which the next opening would take for a database that was lost.
    if (isNew && sizeOf(filePath) === 0) discard(filePath);
    throw error;
  }
}

/** Of two processes that make a new file at the same moment, SQLite lets one fail at once instead of waiting. */
function useWriteAheadLog(connection: Database.Database): void {
  const deadline = Date.now() + BUSY_TIMEOUT_MS;
  while (true) {
    try {
      connection.exec("PRAGMA journal_mode = WAL;");
      return;
    } catch (error) {
      if (errorCode(error) !== "SQLITE_BUSY" || Date.now() > deadline) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, BUSY_PAUSE_MS);
    }
  }
}

/** SQLite takes an empty file for a new database and deletes the log beside it, with the last commits in it. */
function refuseLogWithoutDatabase(filePath: string): void {
  if (sizeOf(filePath) > 0 || sizeOf(`${filePath}-wal`) === 0) return;
  throw new Database.SqliteError("the database is gone, but not its write-ahead log", "SQLITE_CORRUPT");
}

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
