import { mkdirSync, statSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { errorCode, errorMessage, reportStartupProblem } from "../../base/index.ts";

export type SqlValue = string | number | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;
export type Migration = (db: Db) => void;

const BUSY_TIMEOUT_MS = 5000;
const BUSY_PAUSE_MS = 5;

/**
 * One connection to one SQLite file, and the only way to open one for writing. Every call is synchronous.
 *
 * - Statements are prepared once for each SQL text: keep texts fixed and pass values as parameters.
 * - Transactions nest: an inner one is a savepoint, and a throw undoes exactly its own writes.
 * - Opening writes to the file (its journal mode), so look into a foreign database read-only instead.
 * - While it is open, read or copy the file through SQLite only: any other handle on it drops, when it is
 *   closed, the locks that this process holds.
 */
export class Db {
  readonly filePath: string;
  readonly #connection: Database.Database;
  readonly #statements = new Map<string, Database.Statement<SqlValue[]>>();
  #depth = 0;
  #savepoints = 0;

  constructor(filePath: string) {
    this.filePath = filePath;
    if (filePath !== ":memory:") {
      mkdirSync(path.dirname(filePath), { recursive: true });
      refuseLogWithoutDatabase(filePath);
    }
    // The timeout is set with the opening: switching the journal mode may already meet another writer's lock.
    this.#connection = new Database(filePath, { timeout: BUSY_TIMEOUT_MS });
    try {
      this.#useWriteAheadLog();
      this.exec("PRAGMA synchronous = NORMAL;");
      this.exec("PRAGMA foreign_keys = ON;");
      this.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS};`);
      this.exec("PRAGMA temp_store = MEMORY;");
    } catch (error) {
      this.#connection.close();
      throw error;
    }
  }

  run(sql: string, ...params: SqlValue[]): { changes: number } {
    return { changes: this.#execute(sql, (statement) => statement.run(...params)).changes };
  }

  get<Row = SqlRow>(sql: string, ...params: SqlValue[]): Row | undefined {
    return this.#execute(sql, (statement) => statement.get(...params)) as Row | undefined;
  }

  all<Row = SqlRow>(sql: string, ...params: SqlValue[]): Row[] {
    return this.#execute(sql, (statement) => statement.all(...params)) as Row[];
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
      const savepoint = this.#depth > 0 ? `level_${++this.#savepoints}` : null;
      this.exec(savepoint ? `SAVEPOINT ${savepoint}` : "BEGIN IMMEDIATE");
      this.#depth += 1;
      try {
        const result = fn(...args);
        this.exec(savepoint ? `RELEASE ${savepoint}` : "COMMIT");
        return result;
      } catch (error) {
        if (this.#connection.inTransaction) this.exec(savepoint ? `ROLLBACK TO ${savepoint}` : "ROLLBACK");
        throw error;
      } finally {
        this.#depth -= 1;
      }
    };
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
    this.checkpoint();
    this.#statements.clear();
    this.#connection.close();
  }

  /** Of two processes that make a new file at the same moment, SQLite lets one fail at once instead of waiting. */
  #useWriteAheadLog(): void {
    const deadline = Date.now() + BUSY_TIMEOUT_MS;
    while (true) {
      try {
        this.exec("PRAGMA journal_mode = WAL;");
        return;
      } catch (error) {
        if (errorCode(error) !== "SQLITE_BUSY" || Date.now() > deadline) throw error;
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, BUSY_PAUSE_MS);
      }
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
  #execute<Result>(sql: string, use: (statement: Database.Statement<SqlValue[]>) => Result): Result {
    try {
      return use(this.#prepare(sql));
    } catch (error) {
      if (isDamage(error)) reportStartupProblem({ file: this.filePath, reason: errorMessage(error) });
      throw error;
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
  return /^SQLITE_(NOTADB|CORRUPT)/.test(errorCode(error));
}

/** SQLite takes an empty file for a new database and deletes the log beside it, with the last commits in it. */
function refuseLogWithoutDatabase(filePath: string): void {
  const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  if (sizeOf(filePath) > 0 || sizeOf(`${filePath}-wal`) === 0) return;
  throw new Database.SqliteError("the database is gone, but not its write-ahead log", "SQLITE_CORRUPT");
}
