import path from "node:path";
import { withinTime } from "../../shared/time-limit/index.ts";
import { errorMessage, foldersOverlap, getLogger, isInsideFolder } from "../base/index.ts";
import { digestOf } from "./file-content.ts";
import { contentIfReadable } from "./found-files.ts";
import type { Makers } from "./makers.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import type { WorkspaceVersionService } from "./versions/index.ts";

/** A command's own result waits so long for what jobs have cost. What takes longer stands beside the next one. */
const LOOK_WAIT_MS = 500;

/** One that runs. */
export interface JobAtWork {
  readonly id: string;
  readonly cwd: string;
  readonly begun: number;
  /** In bytes, so far. Infinite where nobody knows. */
  countWritten?(): number;
}

/** Counts what the jobs of a folder write from now on. Answers what tells the bytes: infinite where nobody knows. */
export function countJobWrites(findJobs: () => readonly JobAtWork[], folder: string): () => number {
  const count = () => {
    const jobs = findJobs().filter(({ cwd }) => foldersOverlap(cwd, folder));
    return new Map(jobs.map((job) => [job.id, job.countWritten?.() ?? Number.POSITIVE_INFINITY]));
  };
  const before = count();
  return () => {
    const now = count();
    const written = [...now].map(([id, bytes]) => bytes - (before.get(id) ?? 0));
    const isKnown =
      now.size > 0 && [...before.keys()].every((id) => now.has(id)) && written.every(Number.isFinite);
    return isKnown ? written.reduce((sum, bytes) => sum + bytes, 0) : Number.POSITIVE_INFINITY;
  };
}

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly versions: Pick<WorkspaceVersionService, "describeLossSince" | "saveBesideJobs">;
  readonly findJobsAtWork: () => readonly JobAtWork[];
  /** Ends when what commands have changed is found, for which their results wait. */
  readonly whenCompared: () => Promise<unknown>;
}

/** Has the model told of what background jobs have cost beside the next command's result, whether it asks about them or not. */
export class JobLosses {
  readonly #parts: Parts;
  readonly #begun = Date.now();
  /** By folder, when the last look was, which jobs it has found at work, and what they have written since. */
  readonly #latest = new Map<
    string,
    { readonly at: number; readonly jobs: readonly JobAtWork[]; readonly countWritten: () => number }
  >();
  readonly #looks = new Map<string, Promise<string>>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** The same as for versions. */
  async describeLossSince(
    ...[folder, since, meant, turnId]: Parameters<WorkspaceVersionService["describeLossSince"]>
  ): Promise<string> {
    const { versions, makers } = this.#parts;
    const isOfJob = turnId === undefined;
    const known = isOfJob ? this.#meantSince(folder, since) : [];
    // A job that runs on has the text from before kept, and asks about it with any later command.
    const notLost = new Set([...(meant ?? []), ...known, ...makers.asTakenBack()]);
    const told = await versions.describeLossSince(folder, since, notLost, turnId, {
      ...this.#outsideOf(turnId),
      isOfTurn: this.#findTurnsWork(folder),
      isOfSameTurn: (location, times) =>
        makers.isOfSameTurn(folder, location, times) && !this.#mayBeUsers(location),
      leftBy: (location) =>
        isOfJob ? undefined : makers.leftBy({ turnId, folder, startedAt: since }, location),
    });
    const findJobs = () => this.#parts.findJobsAtWork().filter(({ cwd }) => foldersOverlap(cwd, folder));
    const jobs = findJobs();
    if (jobs.length > 0)
      void versions.saveBesideJobs(
        folder,
        () => findJobs().length > 0,
        () => countJobWrites(findJobs, folder),
      );
    if (isOfJob) return told;
    const { whenCompared } = this.#parts;
    const looking = this.#looks.get(folder) ?? whenCompared().then(() => this.#look(folder, jobs));
    this.#looks.set(folder, looking);
    const ofJobs = await withinTime(looking, LOOK_WAIT_MS, () => null);
    if (ofJobs !== null) this.#looks.delete(folder);
    return [told, ofJobs].filter(Boolean).join("\n");
  }

  /** Tells whether a turn has written what a file held at a time, or git has for one. Not while the user may have. */
  #findTurnsWork(folder: string): (location: string, time: number) => boolean {
    const { makers } = this.#parts;
    return (location, time) => makers.isOfTurn(folder, location, time) && !this.#mayBeUsers(location);
  }

  #mayBeUsers(location: string): boolean {
    return this.#parts.records
      .conversations()
      .some(([, { changes }]) =>
        changes.some((one) => one.location === location && one.entry.userWork === "unclear"),
      );
  }

  /** Where the turn's commands may have moved something. */
  #outsideOf(turnId = "") {
    const conversations = this.#parts.records.conversations();
    const outside = conversations.flatMap(([, { folders }]) => [...(folders.get(turnId)?.outside ?? [])]);
    return {
      folders: outside.map(([folder]) => folder),
      older: new Set(outside.flatMap(([, files]) => files)),
    };
  }

  async #look(folder: string, jobs: readonly JobAtWork[]): Promise<string> {
    const countWritten = countJobWrites(this.#parts.findJobsAtWork, folder);
    const latest = this.#latest.get(folder) ?? {
      ...{ at: this.#begun, jobs: [], countWritten: () => Number.POSITIVE_INFINITY },
    };
    this.#latest.set(folder, { at: Date.now(), jobs, countWritten });
    // What has ended since then has worked until its end.
    const all = [...latest.jobs, ...jobs];
    if (all.length === 0) return "";
    const since = Math.min(...all.map(({ begun }) => Math.max(begun, latest.at)));
    const isOfTurn = this.#findTurnsWork(folder);
    const around = { ...this.#outsideOf(), isOfTurn, mostWritten: latest.countWritten() };
    return this.#parts.versions
      .describeLossSince(folder, since, this.#meantSince(folder, since), undefined, around)
      .catch((error) => {
        getLogger("file-changes").warn("what jobs have cost is not told: %s", errorMessage(error));
        return "";
      });
  }

  /** The files that stand as some turn has left them, or where the user has taken that back. */
  #meantSince(folder: string, since: number): ReadonlySet<string> {
    const changes = this.#parts.records.conversations().flatMap(([, conversation]) => conversation.changes);
    const made = changes.filter(
      ({ location, entry }) =>
        isInsideFolder(folder, location) && entry.digest === digestOf(contentIfReadable(location)),
    );
    const { makers } = this.#parts;
    const places = [
      ...made.map(({ location }) => location),
      ...makers.takenBackSince(since),
      ...makers.asTakenBack(),
    ];
    return new Set(places.map((location) => path.resolve(location)));
  }
}
