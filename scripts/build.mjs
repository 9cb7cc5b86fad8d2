/*
 * Builds the page, the SDK and the main process with Vite, but only when a source is at least as
 * new as the built main program. Other scripts call the exported functions; started directly, the
 * script does its own setup first.
 */
import { existsSync, readdirSync, statSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { ROOT, setUp } from "./setup.mjs";

export const MAIN_PROGRAM = path.join(ROOT, "dist", "main", "main.js");
/** The main process comes last: its file is what says that the whole build is up to date. */
const SIDES = ["page", "sdk", "main"];
const SOURCES = ["src", "resources", "package-lock.json", ...SIDES.map((side) => `vite.${side}.config.ts`)];

/**
 * A folder's own time counts as well, so a file that was added or deleted is noticed too.
 */
function newestChange(target) {
  const stats = statSync(target);
  if (!stats.isDirectory()) return stats.mtimeMs;
  return readdirSync(target).reduce(
    (newest, name) => Math.max(newest, newestChange(path.join(target, name))),
    stats.mtimeMs,
  );
}

export async function buildSide(side) {
  const { build } = await import("vite");
  await build({ configFile: path.join(ROOT, `vite.${side}.config.ts`), logLevel: "warn" });
}

export async function buildIfStale() {
  // Without a built program the time is 0, which makes the sources count as newer.
  const builtAt = existsSync(MAIN_PROGRAM) ? statSync(MAIN_PROGRAM).mtimeMs : 0;
  if (SOURCES.every((source) => newestChange(path.join(ROOT, source)) < builtAt)) return;
  console.error("Building…");
  // One after another, so that a failed side leaves the main program's file old and the next run
  // builds again.
  for (const side of SIDES) await buildSide(side);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await setUp();
  await buildIfStale();
}
