import { existsSync } from "node:fs";
import path from "node:path";

/** None for a folder in no repository. */
export function repositoryAround(folder: string): string[] {
  if (existsSync(path.join(folder, ".git"))) return [folder];
  const outer = path.dirname(folder);
  return outer === folder ? [] : repositoryAround(outer);
}
