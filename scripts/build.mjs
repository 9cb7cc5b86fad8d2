import { existsSync, readdirSync, statSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { ROOT, setUp } from "./setup.mjs";

const BUILD_STAMP = path.join(ROOT, "dist", "main", "main.js");
const SOURCES = ["src", "resources", "package-lock.json", "vite.page.config.ts", "vite.main.config.ts"];

function newestChange(target) {
  const stats = statSync(target);
  if (!stats.isDirectory()) return stats.mtimeMs;
  return readdirSync(target).reduce(
    (newest, name) => Math.max(newest, newestChange(path.join(target, name))),
    stats.mtimeMs,
  );
}

export async function buildIfStale() {
  const builtAt = existsSync(BUILD_STAMP) ? statSync(BUILD_STAMP).mtimeMs : 0;
  if (SOURCES.every((source) => newestChange(path.join(ROOT, source)) < builtAt)) return;
  const { build } = await import("vite");
  await build({ configFile: path.join(ROOT, "vite.page.config.ts"), logLevel: "warn" });
  // The main process comes last: its file is what says that the whole build is up to date.
  await build({ configFile: path.join(ROOT, "vite.main.config.ts"), logLevel: "warn" });
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  setUp();
  await buildIfStale();
}
