/* The program of a thread that copies a database's write-ahead log into its main file whenever it is told to. */

import { parentPort, workerData } from "node:worker_threads";
import Database from "better-sqlite3";
import { type CheckpointOccasion, type CheckpointOrder, COPYING, RESTING } from "./checkpoint-order.ts";

/** In so short a time a busy writer writes again. */
const NEXT_WRITE_MS = 50;
/** A transaction of the writer takes less. */
const BUSY_TIMEOUT_MS = 100;

const { filePath, state } = workerData as CheckpointOrder;

parentPort?.on("message", (occasion: CheckpointOccasion) => {
  if (Atomics.compareExchange(state, 0, RESTING, COPYING) !== RESTING) return;
  try {
    withConnection((connection) => {
      if (occasion === "part") {
        copyPart(connection);
        return;
      }
      copy(connection);
      // A log that is still in use needs its place on the disk again.
      beginLogAnew(connection, occasion === "quiet" ? "TRUNCATE" : "RESTART");
    });
  } catch {
    // The log stays. The next copy takes it too, and a log that has grown long is copied by its writer.
  } finally {
    Atomics.store(state, 0, RESTING);
    Atomics.notify(state, 0);
  }
});

function withConnection(use: (connection: Database.Database) => void): void {
  const connection = new Database(filePath, { fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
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

/** Waits for nobody, and lets the writer go on. */
function copy(connection: Database.Database): void {
  connection.pragma("wal_checkpoint(PASSIVE)");
}

/** The first write to an empty log waits for the disk: better this one, which changes nothing, than the user's. */
function beginLogAnew(connection: Database.Database, mode: "TRUNCATE" | "RESTART"): void {
  const isBusy = connection.pragma(`wal_checkpoint(${mode})`, { simple: true }) !== 0;
  if (isBusy) return;
  connection
    .transaction(() => {
      const version = Number(connection.pragma("user_version", { simple: true }));
      connection.pragma(`user_version = ${version}`);
    })
    .immediate();
}
