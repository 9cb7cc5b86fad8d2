import type { Stats } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, JsonDocument, statOrNull } from "../base/index.ts";
import { ownFilesPath } from "../config/index.ts";

/** What a background job was to make, and when it worked. */
export interface JobWork {
  readonly outputFiles: readonly string[];
  readonly begun: number;
  readonly ended: number;
}

/**
 * The files too large for a version that the assistant's own work has made, and nobody has changed since. The same work
 * makes them again: protected like the user's, they would keep a program that runs for the second time from writing its
 * result, after all its computing.
 */
export class OwnFiles {
  readonly #findJobs: () => readonly JobWork[];
  /** When each last changed, by its path. */
  readonly #document = new JsonDocument<Record<string, number>>({
    file: ownFilesPath,
    parse: (content) =>
      typeof content === "object" && content ? (content as Record<string, number>) : undefined,
    isExpendable: true,
  });

  constructor(findJobs: () => readonly JobWork[]) {
    this.#findJobs = findJobs;
  }

  /** When a call has written to a file: it is the assistant's if it was so before, or the call has made it. */
  note(file: string, { wasThere }: { readonly wasThere: boolean }): void {
    const known = this.#document.readOr({});
    const changedAt = statOrNull(file)?.ctimeMs;
    if (changedAt && (!wasThere || file in known)) this.#write({ ...known, [file]: changedAt });
  }

  /** Those of a workspace's files that may be the user's. One that has changed meanwhile is theirs from then on. */
  withoutOwn(workspace: string, files: readonly string[]): readonly string[] {
    if (files.length === 0) return files;
    const known = new Map(Object.entries(this.#document.readOr({})));
    const jobs = this.#findJobs();
    const others = files.filter((name) => {
      const file = path.resolve(workspace, name);
      const stats = statOrNull(file);
      const isOwn =
        stats !== null && (known.get(file) === stats.ctimeMs || isOfJob(file, stats, known, jobs));
      if (isOwn) known.set(file, stats.ctimeMs);
      else known.delete(file);
      return !isOwn;
    });
    this.#write(Object.fromEntries(known));
    return others;
  }

  #write(known: Record<string, number>): void {
    try {
      this.#document.write(known);
    } catch (error) {
      getLogger("own-files").warn("the assistant's own files are not kept: %s", errorMessage(error));
    }
  }
}

/** Whether a job was the last to write to a file that it or other work of the assistant's has made. */
function isOfJob(
  file: string,
  { ctimeMs, birthtimeMs }: Stats,
  known: ReadonlyMap<string, number>,
  jobs: readonly JobWork[],
): boolean {
  const own = jobs.filter(({ outputFiles }) => outputFiles.includes(file));
  // A clock's milliseconds are rounded down, and a file's time is not.
  const hasRunAt = (time: number) => own.some(({ begun, ended }) => time >= begun && time < ended + 1);
  return hasRunAt(ctimeMs) && (known.has(file) || hasRunAt(birthtimeMs));
}
