import { Worker } from "node:worker_threads";
import { errorMessage, getLogger } from "../../base/index.ts";
import {
  type CheckpointOccasion,
  type CheckpointOrder,
  COPYING,
  FORBIDDEN,
  RESTING,
} from "./checkpoint-order.ts";

const QUIET_MS = 2000;
/** So many writes fill some five megabytes of the log: more at once would keep the disk from others. */
const WRITES_OF_A_PART = 150;
/** The log has up to a hundred megabytes then, and is begun anew. */
const WRITES_OF_A_LOG = 20 * WRITES_OF_A_PART;
const LONGEST_COPY_MS = 10_000;

const log = getLogger("database");

/**
 * Has a thread copy a database's write-ahead log into its main file, once nothing was written for a while or when
 * the log has grown long. That keeps the disk busy, and a writer waits for it: the first after a whole copy always,
 * since it begins the log anew, the others now and then.
 */
export class BackgroundCheckpoints {
  readonly #order: CheckpointOrder;
  readonly #workerFile: string;
  #worker: Worker | undefined;
  #quiet: NodeJS.Timeout | undefined;
  /** Since the log was begun. */
  #writes = 0;
  #lastWriteAt = 0;

  /** `workerFile` is the built `checkpoint-worker.ts`. */
  constructor(filePath: string, workerFile: string) {
    this.#order = { filePath, state: new Int32Array(new SharedArrayBuffer(4)) };
    this.#workerFile = workerFile;
  }

  /** Never throws: what was written is written, whether or not a thread can be had. */
  noteWrite(): void {
    this.#lastWriteAt = performance.now();
    this.#writes += 1;
    if (this.#writes >= WRITES_OF_A_LOG) this.#copy("long");
    else if (this.#writes % WRITES_OF_A_PART === 0) this.#copy("part");
    this.#quiet ??= this.#waitForQuiet(QUIET_MS);
  }

  waitForCopy(): void {
    Atomics.wait(this.#order.state, 0, COPYING, LONGEST_COPY_MS);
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
    clearTimeout(this.#quiet);
    this.forbid();
    void this.#worker?.terminate();
  }

  #waitForQuiet(ms: number): NodeJS.Timeout {
    const timer = setTimeout(() => {
      const left = this.#lastWriteAt + QUIET_MS - performance.now();
      this.#quiet = left > 0 ? this.#waitForQuiet(left) : undefined;
      if (!this.#quiet) this.#copy("quiet");
    }, ms);
    return timer.unref();
  }

  #copy(occasion: CheckpointOccasion): void {
    if (occasion !== "part") this.#writes = 0;
    try {
      this.#worker ??= this.#start();
      this.#worker.postMessage(occasion);
    } catch (error) {
      log.warn("no thread for a checkpoint: %s", errorMessage(error));
    }
  }

  #start(): Worker {
    const worker = new Worker(this.#workerFile, { workerData: this.#order });
    worker.on("error", (error) => {
      log.warn("a thread for checkpoints ended: %s", errorMessage(error));
      this.#worker = undefined;
      Atomics.compareExchange(this.#order.state, 0, COPYING, RESTING);
    });
    worker.unref();
    return worker;
  }
}
