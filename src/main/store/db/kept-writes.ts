import {
  errorMessage,
  getLogger,
  reportStartupProblem,
  resolveStartupProblem,
  storageFailureOf,
} from "../../base/index.ts";

const RETRY_MS = 2000;

const log = getLogger("db");

/** Whether the same write may succeed later: the disk is full, or refuses for now. */
export function mayPassLater(error: unknown): boolean {
  const failure = storageFailureOf(error);
  return failure === "DISK_FULL" || failure === "STORAGE_UNAVAILABLE";
}

/**
 * Writes that the disk refused, in their order. They are tried again until it takes them, and the user is told for
 * as long as there are any. They live in memory only.
 */
export class KeptWrites {
  readonly #file: string;
  readonly #writes: (() => void)[] = [];
  #timer: NodeJS.Timeout | undefined;
  #isWriting = false;

  constructor(file: string) {
    this.#file = file;
  }

  get isEmpty(): boolean {
    return this.#writes.length === 0;
  }

  /** `write` is all or nothing. */
  keep(write: () => void, cause?: unknown): void {
    if (this.#writes.push(write) > 1) return;
    reportStartupProblem({ code: "NOT_SAVED_YET", file: this.#file, reason: errorMessage(cause) });
    this.#timer = setInterval(() => this.#retry(), RETRY_MS).unref();
  }

  /** Makes all the writes, or throws what stops the next one. */
  writeAll(): void {
    if (this.isEmpty || this.#isWriting) return;
    this.#isWriting = true;
    let done = 0;
    try {
      for (const write of this.#writes) {
        writeUnlessImpossible(write);
        done += 1;
      }
    } finally {
      this.#writes.splice(0, done);
      this.#isWriting = false;
    }
    this.#end();
  }

  /** The last try. */
  close(): void {
    this.#retry();
    if (this.isEmpty) return;
    log.error("%d write(s) to %s are lost: the disk did not take them", this.#writes.length, this.#file);
    this.#writes.length = 0;
    this.#end();
  }

  #retry(): void {
    try {
      this.writeAll();
    } catch {
      // Still no room. The user knows, and the reason was logged with the first refusal.
    }
  }

  #end(): void {
    clearInterval(this.#timer);
    resolveStartupProblem({ code: "NOT_SAVED_YET", file: this.#file });
  }
}

/** A write that can never succeed must not hold up all the others. */
function writeUnlessImpossible(write: () => void): void {
  try {
    write();
  } catch (error) {
    if (mayPassLater(error)) throw error;
    log.error("a kept write was dropped: %s", errorMessage(error));
  }
}
