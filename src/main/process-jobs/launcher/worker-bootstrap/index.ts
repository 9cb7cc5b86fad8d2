/*
 * The first stage of a launch: starts the launcher and ends. The launcher is then nobody's descendant, so ending the
 * engine's process tree does not reach it.
 */

import { spawn } from "node:child_process";
import path from "node:path";
import { fileURLToPath } from "node:url";

const [specPath] = process.argv.slice(2);
if (!specPath) process.exit(125);

const launcher = path.join(path.dirname(fileURLToPath(import.meta.url)), "worker-launcher.js");
spawn(process.execPath, [launcher, specPath], {
  detached: true,
  stdio: "inherit",
  windowsHide: true,
}).unref();
