import { existsSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

/** The nearest folder above this module that holds the package, in a source tree and in a build alike. */
function findProjectRoot(): string {
  const start = path.dirname(fileURLToPath(import.meta.url));
  for (let dir = start; ; dir = path.dirname(dir)) {
    if (existsSync(path.join(dir, "package.json"))) return dir;
    if (path.dirname(dir) === dir) return path.dirname(path.dirname(start));
  }
}

/** The application's own folder. In an installed build it is read-only: nothing is ever written below it. */
export const PROJECT_ROOT = findProjectRoot();
