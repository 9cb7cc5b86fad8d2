/*
 * Times the life of a version over 10,000 files: baseline, first save, preview, a send's wait and
 * restore. The same course runs twice, each in a folder of its own, first with git and then with
 * the local store. Every step builds on the state that the one before has left in the service and
 * on disk, so they cannot be reordered.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { bindRuntimePaths } from "../src/main/config/index.ts";
import { WorkspaceVersionService } from "../src/main/workspace/index.ts";
import { type Figure, rounded } from "./figures.ts";

const FILES = 10_000;
const FILES_A_FOLDER = 50;

function writeFiles(root: string, count: number, words: string): void {
  for (let number = 0; number < count; number += 1) {
    const folder = path.join(root, `folder-${Math.floor(number / FILES_A_FOLDER)}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, `${number}.md`), `${words} ${number}\n`.repeat(100));
  }
}

async function measure(store: string, root: string): Promise<Figure[]> {
  const service = new WorkspaceVersionService({
    packFolder: () => "",
    installPack: async () => undefined,
  });
  const figures: Figure[] = [];
  // Notes the time under the store's name and hands the result on, since later steps need the
  // saved version's id.
  async function timed<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
    const start = performance.now();
    const result = await work();
    figures.push({ name: `${store}: ${name}`, value: performance.now() - start });
    return result;
  }
  writeFiles(root, FILES, "first");
  await timed("baseline without a version, ms", () => service.captureBaseline(root));
  const saved = await timed("first save of 10,000 files, ms", () => service.save(root));
  // The store's name is also the mode expected of the save, so a run that fell back to the other
  // store fails instead of giving figures under the wrong name.
  if (!saved.ok || saved.mode !== store) throw new Error(`No version was saved with ${store}.`);
  // Writes 0.md to 99.md again with other words, which gives the preview and the restore their 100
  // changed files.
  writeFiles(root, 100, "later");

  // Watching begins only here, so the longest hold leaves out the first baseline and the first
  // save.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await timed("preview, ms (goal: under 2,000)", () => service.previewRestore(root, saved.version.id));
  // A send waits for `whenUnchanging` only; the comparison runs beside it and shares the main loop.
  const before = performance.eventLoopUtilization();
  await timed("a send's wait for its baseline, ms (goal: under 100)", () => service.whenUnchanging(root));
  await timed("the baseline beside the send, ms", () => service.captureBaseline(root));
  // Given the earlier reading, this answers the difference: the milliseconds in which the loop was
  // busy during the two steps above, without its idle time.
  const { active } = performance.eventLoopUtilization(before);
  figures.push({ name: `${store}: of that, work of the main loop, ms`, value: active });
  await timed("restore of 100 changed files, ms", () => service.restore(root, saved.version.id));
  delay.disable();
  return [...figures, { name: `${store}: longest hold of the main loop, ms`, value: delay.max / 1e6 }];
}

/** What the versions of a large workspace cost, with git and without. */
export async function run(): Promise<Figure[]> {
  bindRuntimePaths({ userData: path.join(tmpdir(), "tovix-bench-data") });
  const folder = mkdtempSync(path.join(tmpdir(), "workspace-versions-"));
  const environment = process.env;
  try {
    const withGit = await measure("git", path.join(folder, "git"));
    // With both variables empty git should not be found; the check of the mode in `measure`
    // confirms that the local store was used.
    process.env = { ...environment, PATH: "", TOVIX_GIT_PATH: "" };
    return rounded([...withGit, ...(await measure("local", path.join(folder, "local")))]);
  } finally {
    process.env = environment;
    rmSync(folder, { recursive: true, force: true });
  }
}
