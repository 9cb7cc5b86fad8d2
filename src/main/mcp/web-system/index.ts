/* The tools of one learned web system. Each call sends the request that was learned for it; no model writes a plan. */

import { tmpdir } from "node:os";
import path from "node:path";
import { authRecipePathOf, SESSIONS_FOLDER, slugifySystem } from "../../../shared/web-systems/index.ts";
import {
  builtScriptsDir,
  learnedMapsStamp,
  readLearnedContracts,
  readLearnedSystem,
} from "../../config/index.ts";
import { runViaExecutor } from "../../tools/index.ts";
import { serveOverStdio } from "../serve-tools.ts";
import { bridgeRelogin } from "./relogin.ts";
import { createWebSystemMcpServer } from "./server.ts";

/**
 * The last of several equal flags wins: after `--system a --system b` the answer is "b". An absent
 * flag and one with nothing after it both read as empty text, which is what the `||` fallbacks
 * below rely on.
 */
function option(name: string): string {
  const at = process.argv.lastIndexOf(`--${name}`);
  return at < 0 ? "" : (process.argv[at + 1] ?? "");
}

/**
 * The return type `never` lets a call stand on the right of `??`, so `system` has no null in its
 * type after it.
 */
function refuseStart(line: string, status: number): never {
  process.stderr.write(`${line}\n`);
  process.exit(status);
}

function defaultSessionPath(systemId: string): string {
  const userData = process.env.TOVIX_USER_DATA_DIR || path.join(tmpdir(), "tovix-userdata");
  return path.join(userData, SESSIONS_FOLDER, `${slugifySystem(systemId)}.json`);
}

if (!option("system")) refuseStart(JSON.stringify({ ok: false, error: "Missing --system <draftDir>" }), 1);
const folder = path.resolve(option("system"));
/**
 * Taken before the maps are read. A change that lands between the two steps then makes the stamps
 * differ, where a stamp taken afterwards would pass old contents off as current.
 */
const stamp = learnedMapsStamp(folder);
const system = readLearnedSystem(folder) ?? refuseStart(`web-system-mcp: no capability-map at ${folder}`, 2);
const sessionPath = option("storage-state") || defaultSessionPath(system.systemId);
const files = {
  executor: path.join(builtScriptsDir(), "execute_web_playbook.cjs"),
  folder,
  sessionPath,
  authRecipePath: option("auth-recipe") || authRecipePathOf(sessionPath),
};

await serveOverStdio("web-system-mcp", () =>
  createWebSystemMcpServer(system, {
    contracts: readLearnedContracts(system),
    isCurrent: () => learnedMapsStamp(folder) === stamp,
    execute: (run, signal) => runViaExecutor(files, run, signal),
    relogin: (url) => bridgeRelogin(process.env, url, sessionPath),
  }),
);
