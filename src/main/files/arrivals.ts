import { type FSWatcher, lstatSync, watch } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { errorMessage, getLogger } from "../base/index.ts";
import { beginWatch } from "./held-files.ts";
import { lookForPrivateCopies } from "./private-looks.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";
import { isLeftToApplication, noteJobsAtWork } from "./written-by-jobs.ts";

/** Until then a job can read it. What is written in several steps is looked at again after each. */
const REST_MS = 100;
/** What grows for longer is a log, or the next message finds it. */
const COMES_WITHIN_MS = 60_000;
/** A job may write all the time, and the looks at that must leave the machine to others. */
const REST_SHARE = 4;
const MOST_REST_MS = 5000;
/** What has just come may be a payslip. It waits for a rest only once so much of it was left out. */
const JUST_CAME_MS = 5000;
const MOST_LEFT_OUT_MS = 60_000;
/** Once more: a job may have read something just before it was closed. */
const AGAIN_AFTER_MS = 1000;
/** Systems give each user a limited number. */
const MOST_WATCHED = 1000;

let end: (() => void) | undefined;

/**
 * A job reads at once what comes to a workspace. As long as one runs, copies of private files are therefore looked for whenever
 * something new has come, and not only as a turn begins.
 */
export function lookBesideJobs(workspace: string, areAtWork: boolean): void {
  noteJobsAtWork(areAtWork);
  if (areAtWork && workspace) end ??= lookAtArrivals(workspace);
  else {
    end?.();
    end = undefined;
  }
}

function lookAtArrivals(workspace: string): () => void {
  const watchers = new Map<string, FSWatcher>();
  const came = new Map<string, number>();
  let latest = Promise.resolve();
  let restsUntil = 0;
  /** With the rests that were left out. */
  let owesUntil = 0;
  let soon: NodeJS.Timeout | undefined;
  let later: NodeJS.Timeout | undefined;
  let again: NodeJS.Timeout | undefined;
  let hasEnded = false;
  let endWatch: Promise<() => void> | undefined;

  const forget = (folder: string) => {
    watchers.get(folder)?.close();
    watchers.delete(folder);
  };
  const note = (folder: string) => (event: string, name: string | null) => {
    const place = path.join(folder, name ?? "");
    // A folder that is replaced takes its watcher along.
    if (name === path.basename(folder)) forget(folder);
    const now = Date.now();
    if (event === "rename" && lstatSync(place, { throwIfNoEntry: false })) came.set(place, now);
    const age = now - (came.get(place) ?? 0);
    const lookAt = (time: number) => setTimeout(look, Math.max(REST_MS, time - now)).unref();
    if (age < JUST_CAME_MS) soon ??= lookAt(Math.min(restsUntil, owesUntil - MOST_LEFT_OUT_MS));
    else if (age < COMES_WITHIN_MS) later ??= lookAt(restsUntil);
  };
  /** One after the other, or what has come last would wait for many. */
  const look = (isAgain = false) => {
    latest = latest.then(() => lookNow(isAgain));
  };
  const endTimers = () => {
    for (const timer of [soon, later, again]) clearTimeout(timer);
    soon = undefined;
    later = undefined;
  };
  const lookNow = async (isAgain: boolean) => {
    if (hasEnded) return;
    const begunAt = Date.now();
    const isLast = isAgain && !soon && !later;
    endTimers();
    for (const [place, at] of came) if (begunAt - at > COMES_WITHIN_MS) came.delete(place);
    try {
      await watchFolders();
      if (!hasEnded) await lookForPrivateCopies(workspace);
      // Only now: until all that was there is closed, the guard goes on too.
      if (!hasEnded && !isLeftToApplication()) endWatch ??= beginWatch();
    } catch (error) {
      getLogger("files").warn("what has come was not looked at: %s", errorMessage(error));
    }
    const now = Date.now();
    const rest = Math.min(MOST_REST_MS, (now - begunAt) * REST_SHARE);
    restsUntil = now + rest;
    owesUntil = Math.max(now, owesUntil) + rest;
    if (!isLast && !hasEnded) again = setTimeout(look, AGAIN_AFTER_MS, true).unref();
  };
  const watchFolders = async () => {
    const folders = new Set(findPrivatePlaces(workspace).workspaces);
    for (const folder of folders) {
      if (hasEnded || folders.size > MOST_WATCHED) break;
      watchFolder(folder);
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => []))
        if (entry.isDirectory() && !SKIPPED_NAMES.includes(entry.name))
          folders.add(path.join(folder, entry.name));
    }
  };
  const watchFolder = (folder: string) => {
    if (watchers.has(folder)) return;
    try {
      const watcher = watch(folder, { persistent: false }, note(folder));
      watchers.set(
        folder,
        watcher.on("error", () => forget(folder)),
      );
    } catch (error) {
      getLogger("files").warn("%s is not watched: %s", folder, errorMessage(error));
    }
  };

  look();
  return () => {
    hasEnded = true;
    endTimers();
    for (const watcher of watchers.values()) watcher.close();
    void endWatch?.then((letGo) => letGo());
  };
}
