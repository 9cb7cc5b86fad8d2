import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { errorMessage, getLogger } from "../../base/index.ts";
import { ENV_KEYS, userDataPath } from "../../config/index.ts";
import type { IngestRequest } from "./auto-index.ts";
import type { IndexRequest } from "./evidence-index.ts";
import type { IndexJobs } from "./index-worker.ts";
import { TextIndexes, type WorkspaceFile } from "./text-index.ts";

const log = getLogger("auto-index");

const MIN_QUERY_CHARACTERS = 8;
/** The hits are a help that no turn waits long for. */
const RETRIEVAL_MS = 3000;

type InputOf<Job extends keyof IndexJobs> = Parameters<IndexJobs[Job]>[0];
type ResultOf<Job extends keyof IndexJobs> = Awaited<ReturnType<IndexJobs[Job]>>;

/**
 * What the main process has of the indexes of workspaces. Whatever opens a knowledge database runs in a worker
 * thread of its own, and rejects when that fails.
 */
export class WorkspaceIndex {
  readonly #workerFile: string;
  readonly #workers = new Set<Worker>();
  readonly #texts = new TextIndexes();

  constructor(workerFile: string) {
    this.#workerFile = workerFile;
  }

  indexPath(request: IndexRequest) {
    return this.#run("indexPath", request);
  }

  autoIndexChangedFiles({ workspacePath, changes }: IngestRequest) {
    // A turn's record of a change also holds the file's former content, which would be copied to the thread.
    const named = changes.map(({ filePath, status }) => ({ filePath, status }));
    return this.#run("autoIndexChangedFiles", { workspacePath, changes: named });
  }

  reconcileWorkspaceIndex(input: InputOf<"reconcileWorkspaceIndex">) {
    return this.#run("reconcileWorkspaceIndex", input);
  }

  /** Empty when nothing is found, also after a failure. */
  async retrieveWorkspaceContext(input: InputOf<"retrieveWorkspaceContext">): Promise<string> {
    if (input.query.trim().length < MIN_QUERY_CHARACTERS) return "";
    try {
      return await this.#run("retrieveWorkspaceContext", input, AbortSignal.timeout(RETRIEVAL_MS));
    } catch (error) {
      log.warn("workspace context not retrieved: %s", errorMessage(error));
      return "";
    }
  }

  searchWorkspaceIndex(
    root: string,
    terms: readonly string[],
    options: { readonly limit: number },
  ): Promise<WorkspaceFile[]> {
    return this.#texts.search(root, terms, options.limit);
  }

  /** Each file is a transaction of its own, so a job may be ended anywhere. */
  async close(): Promise<void> {
    await Promise.all([...this.#workers].map((worker) => worker.terminate()));
  }

  async #run<Job extends keyof IndexJobs>(
    job: Job,
    input: InputOf<Job>,
    signal?: AbortSignal,
  ): Promise<ResultOf<Job>> {
    const env = { ...process.env, [ENV_KEYS.userData]: userDataPath() };
    const worker = new Worker(this.#workerFile, { workerData: { job, input }, env });
    this.#workers.add(worker);
    const ended = once(worker, "exit").then(() =>
      Promise.reject(new Error(`${job} was ended before its answer.`)),
    );
    try {
      const [result] = await Promise.race([once(worker, "message", { signal }), ended]);
      return result;
    } finally {
      this.#workers.delete(worker);
      void worker.terminate();
    }
  }
}
