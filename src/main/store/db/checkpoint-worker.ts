/* The program of a thread that copies a database's write-ahead log into its main file whenever it is told to. */

import { parentPort, workerData } from "node:worker_threads";
import Database from "better-sqlite3";
import { type CheckpointOrder, COPYING, RESTING } from "./checkpoint-order.ts";

const { filePath, state } = workerData as CheckpointOrder;

parentPort?.on("message", () => {
  if (Atomics.compareExchange(state, 0, RESTING, COPYING) !== RESTING) return;
  try {
    const connection = new Database(filePath, { fileMustExist: true });
    try {
      // It waits for nobody, and lets the writer go on meanwhile.
      connection.pragma("wal_checkpoint(PASSIVE)");
    } finally {
      connection.close();
    }
  } catch {
    // The log stays. The next copy takes it too, and a log that has grown long is copied by its writer.
  } finally {
    Atomics.store(state, 0, RESTING);
    Atomics.notify(state, 0);
  }
});
