/*
 * Exports a workspace of about 200 MB as a pack from the running application and imports that pack
 * again. For both steps it reports the longest wait for the main process, the memory added at the
 * peak and the whole time. The import reads the file that the export has written, so the order
 * matters.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { RunningApplication } from "../test/bench/application.ts";
import { makeFolders, removeFolders } from "../test/bench/application.ts";
import { startGateway } from "../test/bench/gateway.ts";
import { script, startDesk } from "../test/page/desk.ts";
import { type Figure, rounded } from "./figures.ts";
import { longestWaitDuring } from "./main-loop.ts";
import { memoryOf } from "./process-figures.ts";

const MIB = 1024 * 1024;

/** Random bytes, so that the pack is as large as the workspace. */
function fill(folder: string): void {
  mkdirSync(path.join(folder, "data"));
  // The film is 150 MiB; the 2,000 files of about 26 kB each add some 50 MiB, so that one large
  // file and many small ones are both covered.
  writeFileSync(path.join(folder, "film.mp4"), randomBytes(150 * MIB));
  for (let number = 0; number < 2000; number += 1)
    writeFileSync(path.join(folder, "data", `${number}.bin`), randomBytes(MIB / 40));
}

async function measured(
  app: RunningApplication,
  name: string,
  work: () => Promise<{ ok: boolean }>,
): Promise<Figure[]> {
  // Memory before the work is subtracted from the peak, so the figure leaves out what the
  // application already held.
  const [before, start] = [memoryOf(app.process.pid), performance.now()];
  let most = before;
  // Memory is sampled every 50 ms, so a shorter peak between two samples can be missed.
  const watch = setInterval(() => {
    most = Math.max(most, memoryOf(app.process.pid));
  }, 50);
  // The timer is cleared on failure too; otherwise it would go on sampling after the application
  // has stopped.
  const { longest, result } = await longestWaitDuring(app.page, work).finally(() => clearInterval(watch));
  if (!result.ok) throw new Error(`${name} failed: ${JSON.stringify(result)}`);
  return [
    { name: `${name}: longest wait for the main process, ms (goal: at most 50)`, value: longest },
    { name: "  most memory added, MB (goal: at most 100)", value: most - before },
    { name: "  in all, ms", value: performance.now() - start },
  ];
}

/** What a pack of 200 MB costs the main process. */
export async function run(): Promise<Figure[]> {
  const folders = makeFolders();
  const gateway = await startGateway();
  const app = await startDesk(gateway, folders);
  try {
    const [workspace] = (await app.client("listProjects")).projects;
    if (!workspace) throw new Error("There is no workspace.");
    const filePath = path.join(folders.root, "pack.zip");
    fill(workspace.path);
    // The export is given no path, so the answer to the save dialog is laid down beforehand.
    script(folders, { dialogs: { save: [filePath] } });
    return rounded([
      ...(await measured(app, "writing a pack of 200 MB", () => app.client("exportPack", workspace.id))),
      ...(await measured(app, "importing it", () =>
        app.client("importWorkspacePackagePath", { filePath, targetParent: folders.home }),
      )),
    ]);
  } finally {
    // The application stops before its folders are removed.
    await app.stop();
    await gateway.stop();
    removeFolders(folders);
  }
}
