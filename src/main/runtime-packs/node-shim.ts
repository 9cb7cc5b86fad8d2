import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { isWindows } from "./folders.ts";

export const runtimeBinDir = () => userDataPath(OPEN_DATA.programs);

/**
 * The path of a launcher that runs scripts with the application's own Node.js. Installed skills name the launcher
 * and not the executable, so they go on working when the executable moves. Throws when it cannot be written.
 */
export function ensureRuntimeNodeShim(): string {
  const shim = path.join(runtimeBinDir(), isWindows ? "node.cmd" : "node");
  const content = buildShimContent(process.execPath);
  if (!existsSync(shim) || readFileSync(shim, "utf8") !== content)
    writeFileAtomic(shim, content, { mode: 0o755 });
  return shim;
}

function buildShimContent(executable: string): string {
  return isWindows
    ? `@echo off\r\n"${executable.replaceAll('"', '""')}" %*\r\n`
    : `#!/bin/sh\nexec '${executable.replaceAll("'", "'\\''")}' "$@"\n`;
}
