import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { copyFileAtomic } from "../base/index.ts";

/**
 * Keeps a copy of a file beside it, named `<file>.<reason>-<milliseconds>.json`, once for each content, however
 * often it is asked for. Null when there can be no copy.
 */
export function keepCopy(file: string, reason: "corrupt" | "guard-backup"): string | null {
  try {
    const content = readFileSync(file);
    const folder = path.dirname(file);
    const prefix = `${path.basename(file)}.${reason}-`;
    const known = readdirSync(folder)
      .filter((name) => name.startsWith(prefix) && name.endsWith(".json"))
      .map((name) => path.join(folder, name))
      .find((copy) => readFileSync(copy).equals(content));
    if (known) return known;
    const copy = `${file}.${reason}-${Date.now()}.json`;
    copyFileAtomic(file, copy);
    return copy;
  } catch {
    return null;
  }
}
