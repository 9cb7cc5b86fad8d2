/* The program of a thread that copies a database's write-ahead log into its main file whenever it is told to. */

import { parentPort, workerData } from "node:worker_threads";
import Database from "better-sqlite3";
import { type CheckpointExtent, type CheckpointOrder, COPYING, RESTING } from "./checkpoint-order.ts";

/** In so short a time a busy writer writes again. */
const NEXT_WRITE_MS = 50;
const MOST_ROUNDS = 10;

const { filePath, state } = workerData as CheckpointOrder;

parentPort?.on("message", (extent: CheckpointExtent) => {
  if (Atomics.compareExchange(state, 0, RESTING, COPYING) !== RESTING) return;
  try {
    withConnection((connection) => {
      if (extent === "part") copyPart(connection);
      else copyWhole(connection);
      if (extent === "anew") beginLogAnew(connection);
    });
  } catch {
    // The log stays. The next copy takes it too, and a log that has grown long is copied by its writer.
  } finally {
    Atomics.store(state, 0, RESTING);
    Atomics.notify(state, 0);
  }
});

function withConnection(use: (connection: Database.Database) => void): void {
  const connection = new Database(filePath, { fileMustExist: true, timeout: 0 });
  try {
    use(connection);
  } finally {
    connection.close();
  }
}

/**
 * The writer begins a log anew when all of it is copied, and waits for the disk then. What is written after this
 * reader has begun is not copied, so that there always is a rest.
 */
function copyPart(connection: Database.Database): void {
  withConnection((reader) => {
    reader.exec("BEGIN; SELECT 1 FROM sqlite_schema");
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, NEXT_WRITE_MS);
    copy(connection);
  });
}

/** What is written meanwhile is copied too, or the log would never end. */
function copyWhole(connection: Database.Database): void {
  for (let round = 0; round < MOST_ROUNDS; round += 1) if (copy(connection)) return;
}

/** Waits for nobody, and lets the writer go on. True when nothing is left. */
function copy(connection: Database.Database): boolean {
  const [state] = connection.pragma("wal_checkpoint(PASSIVE)") as { log: number; checkpointed: number }[];
  return !state || state.checkpointed >= state.log;
}

/** The first write to an empty log waits for the disk: better this one, which changes nothing, than the user's. */
function beginLogAnew(connection: Database.Database): void {
  const isBusy = connection.pragma("wal_checkpoint(TRUNCATE)", { simple: true }) !== 0;
  if (isBusy) return;
  connection
    .transaction(() => {
      const version = Number(connection.pragma("user_version", { simple: true }));
      connection.pragma(`user_version = ${version}`);
    })
    .immediate();
}
