/*
 * Jobs outlive the application, and so does what the user keeps private: moved to another folder while the application is closed, it
 * would be open to them. This program takes over when nobody else closes anything to the jobs of a view any more, and ends with the
 * last of them. What it prints reaches the view (`shared-surroundings.ts`).
 */
import { readdirSync, readlinkSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";

/** A job that is just beginning is there by then. */
const BEGINS_WITHIN_MS = 1000;

const [holder = ""] = process.argv.slice(2);

function viewOf(pid: string): string {
  try {
    return readlinkSync(`/proc/${pid}/ns/mnt`);
  } catch {
    return "";
  }
}

function hasJobs(): boolean {
  const view = viewOf(holder);
  const others = readdirSync("/proc").filter((name) => /^\d+$/.test(name) && name !== holder);
  return view !== "" && others.some((pid) => viewOf(pid) === view);
}

if (!hasJobs()) await pause(BEGINS_WITHIN_MS);
if (hasJobs()) {
  // Mostly there are none, and to load this takes longer than to see that.
  const { guardJobs } = await import("./guard-jobs.ts");
  guardJobs(hasJobs);
}
