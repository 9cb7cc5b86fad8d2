/* The program of a worker thread: it builds one search database and ends. What it throws is the thread's error. */

import { parentPort, workerData } from "node:worker_threads";
import { buildSearchDatabase } from "./search-database.ts";

await buildSearchDatabase(String(workerData), (progress) => parentPort?.postMessage(progress));
