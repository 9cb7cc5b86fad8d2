import { Worker } from "node:worker_threads";
import { errorMessage, getLogger } from "../../base/index.ts";
import { type CheckpointOrder, COPYING, FORBIDDEN, RESTING } from "./checkpoint-order.ts";

/** So many writes fill some four megabytes of the log. */
const WRITES_BETWEEN = 150;
const LONGEST_COPY_MS = 10_000;

const log = getLogger("database");

/**
 * Has a thread copy a database's write-ahead log into its main file. That waits for the disk, tens of milliseconds
 * each time, and the writer would stand still for as long.
 */
export class BackgroundCheckpoints {
  readonly #order: CheckpointOrder;
  readonly #workerFile: string;
  #worker: Worker | undefined;
  #writes = 0;

  /** `workerFile` is the built `checkpoint-worker.ts`. */
  constructor(filePath: string, workerFile: string) {
    this.#order = { filePath, state: new Int32Array(new SharedArrayBuffer(4)) };
    this.#workerFile = workerFile;
  }

  /** Never throws: what was written is written, whether or not a thread can be had. */
  noteWrite(): void {
    this.#writes += 1;
    if (this.#writes < WRITES_BETWEEN) return;
    this.#writes = 0;
    try {
      this.#worker ??= this.#start();
      this.#worker.postMessage(null);
    } catch (error) {
      log.warn("no thread for a checkpoint: %s", errorMessage(error));
    }
  }

  /** When this returns, the thread has no handle on the file, and takes none until `allow`. */
  forbid(): void {
    const { state } = this.#order;
    while (Atomics.compareExchange(state, 0, RESTING, FORBIDDEN) === COPYING) {
      if (Atomics.wait(state, 0, COPYING, LONGEST_COPY_MS) === "timed-out") return;
    }
  }

  allow(): void {
    Atomics.store(this.#order.state, 0, RESTING);
  }

  end(): void {
    this.forbid();
    void this.#worker?.terminate();
  }

  #start(): Worker {
    const worker = new Worker(this.#workerFile, { workerData: this.#order });
    // The writer then does it, whenever the log has grown long.
    worker.on("error", (error) => log.warn("no checkpoints in the background: %s", errorMessage(error)));
    worker.unref();
    return worker;
  }
}
