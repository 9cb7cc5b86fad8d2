import { existsSync, type Stats } from "node:fs";
import path from "node:path";
import { errorMessage, foldersOverlap, getLogger, JsonDocument, statOrNull } from "../base/index.ts";
import { ownFilesPath, ownWorkPath } from "../config/index.ts";
import { type ChangingCall, callAt } from "./changing-call.ts";

/** What a background job was to make, and where and when it worked. */
export interface JobWork {
  readonly id: string;
  readonly turnId: string;
  readonly command: string;
  readonly cwd: string;
  /** Empty for one that names none. */
  readonly outputFiles: readonly string[];
  readonly begun: number;
  readonly ended: number;
  /** Its end begins a turn of its own. */
  readonly tellsEnd: boolean;
}

/** So many calls count in each workspace, the latest ones. */
const MOST_CALLS = 2000;

const USERS = -1;

type CallTimes = Pick<ChangingCall, "startedAt" | "endedAt">;

/**
 * The files too large for a version that the assistant's own work has made, and nobody has changed since. The same work
 * makes them again: protected like the user's, they would keep a program that runs for the second time from writing its
 * result, after all its computing.
 */
export class OwnFiles {
  readonly findJobs: () => readonly JobWork[];
  /** When each was last written, by its path; `USERS` for one that is known to be the user's. */
  readonly #document = documentOf<number>(ownFilesPath);
  /** When calls ran that may have made files, by workspace. Git may ignore what they made, and name it only later. */
  readonly #work = documentOf<readonly CallTimes[]>(ownWorkPath);

  constructor(findJobs: () => readonly JobWork[]) {
    this.findJobs = findJobs;
  }

  /** When calls have ended. */
  noteWork(workspace: string, calls: readonly CallTimes[]): void {
    const work = this.#work.readOr({});
    const times = calls.map(({ startedAt, endedAt }) => ({ startedAt, endedAt }));
    write(this.#work, { ...work, [workspace]: [...(work[workspace] ?? []), ...times].slice(-MOST_CALLS) });
  }

  /** Tells whether the assistant's calls or jobs were at work in a workspace at a time. Reads them once. */
  workIn(workspace: string): (time: number) => boolean {
    let known: { calls: readonly ChangingCall[]; jobs: readonly JobWork[] } | undefined;
    return (time) => {
      known ??= {
        calls: (this.#work.readOr({})[workspace] ?? []).map((times) => ({ id: "", ...times })),
        // A server is there all day, and the user's work is not its own.
        jobs: this.findJobs().filter(
          ({ cwd, outputFiles, tellsEnd }) =>
            (tellsEnd || outputFiles.length > 0) && foldersOverlap(cwd, workspace),
        ),
      };
      return callAt(time, known) !== undefined || known.jobs.some((job) => hasWorkedAt(job, time));
    };
  }

  /** When a call has written to a file. One that was there stays the user's, even if their program has just saved it anew. */
  note(file: string, { wasThere }: { readonly wasThere: boolean }): void {
    const { [file]: known, ...others } = this.#document.readOr({});
    if (wasThere !== (known !== undefined))
      write(this.#document, wasThere ? { ...others, [file]: USERS } : others);
  }

  /** Those to which no background job was the last to write. What one has half written is not the user's. */
  withoutJobs<File extends { readonly absolute: string; readonly changedAt: number }>(files: File[]): File[] {
    const jobs = files.length > 0 ? this.findJobs() : [];
    return files.filter(({ absolute, changedAt }) => !jobs.some(isMakingAt(absolute, changedAt)));
  }

  /**
   * Tells whether a background job was the last to write to a file. Null for one of which the turn does not speak while a job of
   * an earlier turn, or of another conversation's, was at work: that may do more than it has named. Reads the jobs once.
   */
  madeByJobs(
    workspace: string,
    { turnId, names }: { readonly turnId: string; names(fileName: string): boolean },
  ): (file: string, changedAt: number) => boolean | null {
    let jobs: readonly JobWork[] | undefined;
    return (file, changedAt) => {
      jobs ??= this.findJobs();
      if (jobs.some(isMakingAt(file, changedAt))) return true;
      const mayHaveMade = jobs.some(
        (job) => job.turnId !== turnId && foldersOverlap(job.cwd, workspace) && hasWorkedAt(job, changedAt),
      );
      return mayHaveMade && existsSync(file) && !names(path.basename(file)) ? null : false;
    };
  }

  /** Those of a workspace's files that may be the user's. One that has changed meanwhile is theirs from then on. */
  withoutOwn(workspace: string, files: readonly string[]): readonly string[] {
    if (files.length === 0) return files;
    const known = new Map(Object.entries(this.#document.readOr({})));
    const jobs = this.findJobs();
    const calls = (this.#work.readOr({})[workspace] ?? []).map((times) => ({ id: "", ...times }));
    const others = files.filter((name) => {
      const file = path.resolve(workspace, name);
      if (known.get(file) === USERS) return true;
      const stats = statOrNull(file);
      const isOwn =
        stats !== null &&
        (known.get(file) === stats.mtimeMs || isOfWork(file, stats, known, { jobs, calls }));
      if (isOwn) known.set(file, stats.mtimeMs);
      else known.delete(file);
      return !isOwn;
    });
    write(this.#document, Object.fromEntries(known));
    return others;
  }
}

function documentOf<Value>(file: () => string) {
  return new JsonDocument<Record<string, Value>>({
    file,
    parse: (content) =>
      typeof content === "object" && content ? (content as Record<string, Value>) : undefined,
    isExpendable: true,
  });
}

function write<Content>(document: JsonDocument<Content>, content: Content): void {
  try {
    document.write(content);
  } catch (error) {
    getLogger("own-files").warn("the assistant's own files are not kept: %s", errorMessage(error));
  }
}

const isMakingAt = (file: string, time: number) => (job: JobWork) =>
  job.outputFiles.includes(file) && hasWorkedAt(job, time);

/** A clock's milliseconds are rounded down, and a file's time is not. */
const hasWorkedAt = ({ begun, ended }: JobWork, time: number) => time >= begun && time < ended + 1;

/** Whether a job was at work in a workspace when one of these changes was made. */
export const isAtWorkIn =
  (workspace: string, changes: readonly { readonly changedAt: number }[]) =>
  (job: JobWork): boolean =>
    foldersOverlap(job.cwd, workspace) && changes.some(({ changedAt }) => hasWorkedAt(job, changedAt));

interface Work {
  readonly jobs: readonly JobWork[];
  readonly calls: readonly ChangingCall[];
}

/** Whether calls or a job were the last to write to a file that they or other work of the assistant's has made. */
function isOfWork(
  file: string,
  stats: Stats,
  known: ReadonlyMap<string, number>,
  { jobs, calls }: Work,
): boolean {
  const hasRunAt = (time: number) =>
    jobs.some(isMakingAt(file, time)) || callAt(time, { calls }) !== undefined;
  const { mtimeMs, ctimeMs, birthtimeMs } = stats;
  // Our copies of a large file change the system's time, and who copies one with its date sets that of the content back.
  const wasWritten = hasRunAt(ctimeMs) && hasRunAt(Math.max(mtimeMs, birthtimeMs));
  return wasWritten && (known.has(file) || hasRunAt(birthtimeMs));
}
