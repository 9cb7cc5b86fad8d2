import { existsSync } from "node:fs";
import path from "node:path";

/** For `skipIf`. Under CI the set-up installs the packages, so there a missing one is a failure. */
export function lacksPrograms(...programs: string[]): boolean {
  const folders = (process.env.PATH ?? "").split(path.delimiter);
  const isInstalled = (program: string) => folders.some((folder) => existsSync(path.join(folder, program)));
  return process.env.CI !== "true" && !programs.every(isInstalled);
}
