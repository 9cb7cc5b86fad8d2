/*
 * What comes to a workspace a job may read before it is closed, and may write elsewhere what it has read. Then that is private too.
 */
import { lstat } from "node:fs/promises";
import path from "node:path";
import { noteCopy } from "../config/index.ts";
import { untilLate } from "./page-texts.ts";
import {
  bornAt,
  type Contents,
  contentOf,
  type FoundFile,
  type OpenedFiles,
  Reader,
} from "./private-contents.ts";
import { marksOfFile, SecretMarks } from "./secret-marks.ts";
import type { Suspicion } from "./suspicion.ts";

let areJobsAtWork = false;
export function noteJobsAtWork(are: boolean): void {
  areJobsAtWork = are;
}

export const haveJobs = (): boolean => areJobsAtWork;

export interface JobAtWork {
  readonly sessionId: string;
  /** Whether it says itself that it works with a file, by the real path of that. */
  names(file: string): boolean;
}

let jobsAtWork: () => readonly JobAtWork[] = () => [];
export function askForJobs(jobs: () => readonly JobAtWork[]): void {
  jobsAtWork = jobs;
}
export const findJobs = (): readonly JobAtWork[] => jobsAtWork();

/** In the program that looks while the application is closed, and can ask the user nothing. */
let isAlone = false;
export function leaveToApplication(): void {
  isAlone = true;
}
export const isLeftToApplication = (): boolean => isAlone;

export interface WrittenFile extends Suspicion {
  readonly place: string;
}

interface Arrival {
  readonly place: string;
  readonly cameAt: number;
  readonly closedAt: number;
}

/** What jobs could read, from when on, and when it was closed. They may write of it a little later. */
let arrivals: Arrival[] = [];
const WRITTEN_WITHIN_MS = 30_000;
/** When somebody has last looked at what was written. */
let lookedAtWritten = 0;

/** Private files that have `come` to a place where jobs could read them, since somebody `lookedAt` it last. */
export async function noteArrivals(
  come: readonly Pick<FoundFile, "place">[],
  lookedAt: number,
): Promise<void> {
  const closedAt = Date.now();
  arrivals = arrivals.filter((one) => lookedAtWritten - one.closedAt < WRITTEN_WITHIN_MS);
  if (!areJobsAtWork || come.length === 0) return;
  for (const { place } of come) arrivals.push({ place, cameAt: await cameAt(place, lookedAt), closedAt });
}

/**
 * What a job has written of those, unless the user has opened it. A list that was there before stays open to the jobs that write there,
 * as if it were a copy that is private for its own sake. A new file may as well be the user's next wages, and is closed to them too.
 * Notes it among `files`: the user may take it off the list before the next look.
 */
export async function findWritten(
  others: readonly FoundFile[],
  { files, opened }: Pick<Contents, "files"> & { readonly opened: OpenedFiles },
): Promise<readonly WrittenFile[]> {
  lookedAtWritten = Date.now();
  if (arrivals.length === 0) return [];
  const reader = new Reader();
  const found: WrittenFile[] = [];
  const late = untilLate();
  const jobs = findJobs();
  const first = Math.min(...arrivals.map((one) => one.cameAt));
  const secrets = new SecretMarks(
    others.filter(({ stats }) => stats.mtimeMs < first),
    opened,
  );
  for (const file of others) {
    const { place, stats } = file;
    // A job that writes all the time may have done so again since this look began.
    const isBusy = stats.mtimeMs > first - WRITTEN_WITHIN_MS;
    const writtenAt = (isBusy && (await lstat(place).catch(() => null))?.mtimeMs) || stats.mtimeMs;
    const earlier = arrivals.filter((one) => one.place !== place && one.cameAt <= writtenAt);
    if (earlier.length === 0) continue;
    const isOfJob = jobs.some((job) => job.names(place));
    const source = await secrets.findSource(file, await marksOfFile(file, late), earlier, isOfJob);
    if (!source) continue;
    // Empty for a list that is being written anew at this moment.
    const digest = await reader.digestOf(place, stats);
    found.push({ place, ...source });
    if (earlier.some((one) => bornAt(stats) < one.cameAt)) noteCopy(place, [place]);
    if (digest) files[place] = contentOf(stats, digest, stats.ctimeMs);
  }
  return found;
}

/** What has moved with its folder is as old as before, and the folder tells when. */
async function cameAt(place: string, lookedAt: number): Promise<number> {
  const changedAt = (await lstat(place).catch(() => null))?.ctimeMs ?? Number.POSITIVE_INFINITY;
  const folder = path.dirname(place);
  return changedAt > lookedAt || folder === place ? changedAt : cameAt(folder, lookedAt);
}
