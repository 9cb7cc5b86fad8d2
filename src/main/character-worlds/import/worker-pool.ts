import { randomUUID } from "node:crypto";
import { Worker } from "node:worker_threads";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { settingWithin } from "../file-access/index.ts";
import { MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { cancelled, importError } from "./errors.ts";
import { type OrdinaryAttachmentResult, type ParsedImport, readReply } from "./worker-protocol.ts";

const RESOURCE_LIMITS = { maxOldGenerationSizeMb: 128, maxYoungGenerationSizeMb: 32, stackSizeMb: 4 };

const SETTINGS = {
  /** The parser's own budget of 30 s ends first. */
  timeoutMs: { usual: 35_000, least: 10, most: 60_000 },
  maxConcurrency: { usual: 2, least: 1, most: 4 },
  maxQueue: { usual: 8, least: 0, most: 32 },
  maxQueuedBytes: { usual: 64 * 1024 * 1024, least: 1, most: 64 * 1024 * 1024 },
  terminationTimeoutMs: { usual: 5000, least: 10, most: 30_000 },
};

export type WorkerPoolOptions = { readonly [Name in keyof typeof SETTINGS]?: number } & {
  /** The built script of the worker. */
  readonly workerFile: string;
};

type ParseResult = ParsedImport | OrdinaryAttachmentResult;

interface Job {
  /** A copy of the caller's. It moves to the worker. */
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** Takes the job out of the queue, or ends its worker. Only the first outcome counts. */
  settle(outcome: ParseResult | Error): void;
}

interface RunningWorker {
  readonly worker: Worker;
  readonly timer: NodeJS.Timeout;
  readonly exited: Promise<void>;
}

/**
 * Parses card files away from the main thread, each in a fresh worker under limits of memory and time. The caller
 * has its answer before the worker has ended; the slot is free only after that.
 */
export class CharacterImportWorkerPool {
  readonly #options: WorkerPoolOptions;
  /** The oldest comes first. */
  readonly #queue = new Set<Job>();
  readonly #active = new Map<Job, RunningWorker>();
  #closed = false;

  constructor(options: WorkerPoolOptions) {
    this.#options = options;
  }

  stats(): { active: number; queued: number } {
    return { active: this.#active.size, queued: this.#queue.size };
  }

  async parse(bytes: Uint8Array, { signal }: { signal?: AbortSignal } = {}): Promise<ParseResult> {
    if (this.#closed) throw importError("IMPORT_WORKER_CLOSED");
    if (bytes.length > MAX_CHARACTER_SOURCE_BYTES) throw importError("IMPORT_SOURCE_TOO_LARGE");
    if (signal?.aborted) throw cancelled();
    if (!this.#hasFreeSlot && !this.#canQueue(bytes.length)) throw importError("IMPORT_PARSE_BUSY");
    return await new Promise((resolve, reject) => {
      const cancel = () => job.settle(cancelled());
      const job: Job = {
        bytes: new Uint8Array(bytes),
        settle: (outcome) => {
          signal?.removeEventListener("abort", cancel);
          this.#stop(job);
          if (outcome instanceof Error) reject(outcome);
          else resolve(outcome);
        },
      };
      signal?.addEventListener("abort", cancel, { once: true });
      this.#queue.add(job);
      this.#drain();
    });
  }

  /** Resolves when every worker has exited. After a failure, another call waits again. */
  async close(): Promise<void> {
    this.#closed = true;
    for (const job of [...this.#queue, ...this.#active.keys()])
      job.settle(importError("IMPORT_WORKER_CLOSED"));
    const exits = Promise.all([...this.#active.values()].map(({ exited }) => exited));
    await withinTime(exits, this.#setting("terminationTimeoutMs"), () => {
      throw importError("IMPORT_WORKER_TERMINATION_FAILED");
    });
  }

  get #hasFreeSlot(): boolean {
    return this.#active.size < this.#setting("maxConcurrency");
  }

  #canQueue(length: number): boolean {
    const queuedBytes = [...this.#queue].reduce((sum, job) => sum + job.bytes.length, length);
    return this.#queue.size < this.#setting("maxQueue") && queuedBytes <= this.#setting("maxQueuedBytes");
  }

  #drain(): void {
    for (const job of this.#queue) {
      if (!this.#hasFreeSlot) return;
      this.#queue.delete(job);
      try {
        this.#start(job);
      } catch (cause) {
        job.settle(Object.assign(importError("IMPORT_WORKER_CRASH"), { cause }));
      }
    }
  }

  #start(job: Job): void {
    const jobId = randomUUID();
    const worker = new Worker(this.#options.workerFile, {
      resourceLimits: RESOURCE_LIMITS,
      execArgv: [],
      env: {},
    });
    const timer = setTimeout(
      () => job.settle(importError("IMPORT_PARSE_TIMEOUT")),
      this.#setting("timeoutMs"),
    );
    const exited = new Promise<void>((resolve) => {
      worker.once("exit", () => {
        job.settle(importError("IMPORT_WORKER_CRASH", "Character import worker exited early"));
        this.#active.delete(job);
        resolve();
        this.#drain();
      });
    });
    this.#active.set(job, { worker, timer, exited });
    // For good, not once: an "error" that nobody hears ends the application.
    worker.on("error", (cause) => job.settle(Object.assign(importError("IMPORT_WORKER_CRASH"), { cause })));
    worker.once("message", (message) => {
      try {
        job.settle(readReply(message, jobId));
      } catch (error) {
        job.settle(error as Error);
      }
    });
    worker.postMessage({ jobId, bytes: job.bytes }, [job.bytes.buffer]);
  }

  #stop(job: Job): void {
    this.#queue.delete(job);
    const running = this.#active.get(job);
    clearTimeout(running?.timer);
    // `close` tells of a worker that does not end.
    running?.worker.terminate().catch(() => undefined);
  }

  #setting(name: keyof typeof SETTINGS): number {
    return settingWithin(this.#options[name], SETTINGS[name]);
  }
}
