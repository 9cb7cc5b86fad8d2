import { existsSync } from "node:fs";
import { errorMessage, getLogger } from "../base/index.ts";
import type { BeforeJobs } from "./before-jobs.ts";
import { lastChangeOf } from "./changing-call.ts";
import { digestOf } from "./file-content.ts";
import type { FolderChanges } from "./folder-changes.ts";
import { contentIfReadable, findChangedFiles, type VersionFiles } from "./found-files.ts";
import type { OwnFiles } from "./own-files.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import { workIn } from "./work-places.ts";

const log = getLogger("file-changes");

interface Parts {
  readonly records: RecordedChanges;
  readonly folders: FolderChanges;
  readonly beforeJobs: BeforeJobs;
  readonly versions: VersionFiles;
  readonly ownFiles: Pick<OwnFiles, "findJobs">;
}

/** What background jobs have changed, which outlast the turns that start them. */
export class JobChanges {
  readonly #parts: Parts;
  /** By turn, and in that by the job's id. */
  readonly #jobsTold = new Map<string, Map<string, Promise<void>>>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * For the turn that tells of these jobs' ends: what a job has changed since it was started is up for review as that turn's
   * work. Settles when it is known for all jobs of the turn; undefined where it tells of none. Never throws.
   */
  take(sessionId: string, turnId: string, jobIds: readonly string[]): Promise<unknown> | undefined {
    const told = this.#jobsTold.get(turnId) ?? new Map<string, Promise<void>>();
    for (const id of jobIds) {
      const taking = told.get(id) ?? this.#takeOfJob(sessionId, turnId, id);
      told.set(
        id,
        taking.catch((error) => log.warn("the changes of a job are not recorded: %s", errorMessage(error))),
      );
    }
    if (told.size === 0) return undefined;
    this.#jobsTold.set(turnId, told);
    return Promise.all(told.values());
  }

  async #takeOfJob(sessionId: string, turnId: string, jobId: string): Promise<void> {
    const folder = this.#parts.records.folderOf(sessionId);
    const jobs = this.#parts.ownFiles.findJobs();
    const job = jobs.find(({ id }) => id === jobId);
    if (!folder || !job) return;
    const { begun, ended } = job;
    // Of what another job still writes, that one's end tells.
    const unfinished = new Set(
      jobs.flatMap((one) => (one.ended === Number.POSITIVE_INFINITY ? one.outputFiles : [])),
    );
    const finished = job.outputFiles.filter((file) => !unfinished.has(file));
    const call = { id: jobId, startedAt: begun, endedAt: ended };
    const isAsLeft = (location: string) => lastChangeOf(location) < ended + 1;
    const mayBeWork = workIn(folder, sessionId);
    for (const written of this.#parts.beforeJobs.takeWritten(finished)) {
      const heldAgainst = (await this.#parts.beforeJobs.versionBefore(folder, written, begun)) ?? undefined;
      this.#parts.records.foldersOf(sessionId, turnId).noteWork(begun);
      await findChangedFiles(this.#parts.versions, folder, {
        ...{ turnId, begun, calls: [call], baseline: () => heldAgainst ?? null, names: () => true },
        isUnknown: (location) =>
          written.files.includes(location) && mayBeWork(location) && !this.#isListed(location),
        // Nothing but its results is looked at.
        isRecorded: (location) => !written.files.includes(location),
        isNamed: () => true,
        // One that is gone since may have got another name from the user.
        callOf: (location) => (isAsLeft(location) || existsSync(location) ? call : undefined),
        leave: () => undefined,
        take: (found) => {
          // Whoever has written there since has gone on with the job's work, and keeps it.
          const file = isAsLeft(found.location) ? found : { ...found, after: undefined };
          const userWork = written.isMixed ? "between" : file.userWork;
          this.#parts.folders.take(
            sessionId,
            turnId,
            { ...file, ...(userWork && { userWork }) },
            { heldAgainst, isRunning: true },
          );
        },
      });
    }
  }

  /** As it stands, it is what some turn has made of it. */
  #isListed(location: string): boolean {
    const left = this.#parts.records
      .conversations()
      .flatMap(([, { changes }]) => changes.filter((change) => change.location === location));
    const digest = left.length > 0 ? digestOf(contentIfReadable(location)) : undefined;
    return digest !== undefined && left.some(({ entry }) => entry.digest === digest);
  }
}
