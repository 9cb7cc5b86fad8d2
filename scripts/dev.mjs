/** Runs the workbench, and after each change of its sources builds the side that changed and starts it again. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { watch } from "node:fs";
import path from "node:path";
import { buildIfStale, buildSide, MAIN_PROGRAM } from "./build.mjs";
import { ROOT, setUp } from "./setup.mjs";

/** An editor saves several files, or one file in several steps. */
const QUIET_MS = 200;

const staleSides = new Set();
let application = null;
let quiet;
let work = Promise.resolve();

/**
 * Takes a path counted from the root and answers the sides to build: `src/shared/a.ts` gives page
 * and main, `src/main/a.test.ts` gives none.
 */
function sidesOf(file) {
  const [folder, room] = file.split(path.sep);
  if (folder === "resources") return ["main"];
  // What has no such ending is a folder, or an editor's own file.
  if (!/\.(ts|css|html|json|md|txt|svg)$/.test(file) || /\.test\.ts$|[\\/]testing[\\/]/.test(file)) return [];
  if (room === "renderer" || room === "bridge") return ["page"];
  return room === "shared" || room === "shell" ? ["page", "main"] : ["main"];
}

function start() {
  const child = spawn(process.execPath, ["--enable-source-maps", MAIN_PROGRAM], { stdio: "inherit" });
  application = child;
  child.once("exit", (code) => {
    // `stop` clears `application` before it kills, so the exit of a child stopped on purpose ends
    // here and is not reported as a failure.
    if (application !== child) return;
    application = null;
    if (code === 0) process.exit(0);
    console.error("The workbench has failed. It starts again at the next change.");
  });
}

async function stop() {
  const child = application;
  application = null;
  if (child?.kill()) await once(child, "exit");
}

async function rebuild() {
  if (staleSides.size === 0) return;
  for (const side of [...staleSides]) {
    // Taken out before the build, so that a change arriving while it runs marks the side again for
    // the next round.
    staleSides.delete(side);
    try {
      await buildSide(side);
    } catch (error) {
      // The side stays stale, and the return comes before `stop`, so an application that is still
      // running keeps running on its earlier start.
      staleSides.add(side);
      return console.error(`${error.message}\nThe build is tried again at the next change.`);
    }
  }
  console.log("Built. Starting again…");
  await stop();
  start();
}

await setUp();
await buildIfStale();
start();

for (const folder of ["src", "resources"]) {
  watch(path.join(ROOT, folder), { recursive: true }, (_change, file) => {
    const sides = file ? sidesOf(path.join(folder, file)) : [];
    if (sides.length === 0) return;
    for (const side of sides) staleSides.add(side);
    clearTimeout(quiet);
    quiet = setTimeout(() => {
      // Chaining keeps two rebuilds from overlapping. One that finds nothing stale, because an
      // earlier one took it all, returns without a restart.
      work = work.then(rebuild);
    }, QUIET_MS);
  });
}
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => stop().then(() => process.exit(0)));
