import { once } from "node:events";
import { Worker } from "node:worker_threads";
import type { ReportProgress } from "./contract.ts";

export type BuildSearchDatabase = (packPath: string, onProgress: ReportProgress) => Promise<void>;

/** `workerFile` is the built `legal-index-worker.ts`. A build may be ended anywhere: the next one starts anew. */
export const buildInWorker =
  (workerFile: string, stopped: AbortSignal): BuildSearchDatabase =>
  async (packPath, onProgress) => {
    stopped.throwIfAborted();
    const worker = new Worker(workerFile, { workerData: packPath }).on("message", onProgress);
    try {
      const [status] = await once(worker, "exit", { signal: stopped });
      if (status !== 0) throw new Error("LEGAL_KB_INDEX_FAILED");
    } finally {
      await worker.terminate();
    }
  };
