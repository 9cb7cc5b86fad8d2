import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

export const RENDERER = fileURLToPath(new URL("../..", import.meta.url));
export const DEFAULT_ENTRY = "base/index.ts";
/** Not a secure origin, so no test can reach the clipboard, which all pages of the one browser share. */
export const BENCH_HOST = "page.bench";

/** The test files that start the page bench, below `src/renderer/`, and the entries that they name. */
export function findPageTests(): { files: string[]; entries: string[] } {
  const tests = readdirSync(RENDERER, { recursive: true, encoding: "utf8" })
    .filter((file) => file.endsWith(".test.ts"))
    .map((file) => ({ file, text: readFileSync(path.join(RENDERER, file), "utf8") }))
    .filter(({ text }) => text.includes("startPageBench("));
  const named = tests.flatMap(({ text }) => text.match(/(?<=\bentry: ")[^"]+\.ts(?=")/g) ?? []);
  return {
    files: tests.map(({ file }) => file.split(path.sep).join("/")),
    entries: [...new Set([DEFAULT_ENTRY, ...named])],
  };
}
