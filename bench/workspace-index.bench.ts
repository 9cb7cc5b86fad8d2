/*
 * Measures what a workspace of 5,000 small Markdown files costs the index: indexing them, checking
 * them again unchanged, retrieving context for a question and a first text search. The steps share
 * one WorkspaceIndex and must keep their order, since the second expects that nothing is left to
 * index. Workspace and user data lie in one temporary folder, which is removed even when a step
 * fails.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { PROJECT_ROOT } from "../src/main/config/index.ts";
import { WorkspaceIndex } from "../src/main/workspace/index.ts";
import { type Figure, rounded } from "./figures.ts";

const FILES = 5000;
const FILES_A_FOLDER = 50;

function writeFiles(workspacePath: string): void {
  for (let number = 0; number < FILES; number += 1) {
    // Fifty files share a folder: number 4711 goes to folder-94, and 5,000 files fill folder-0 to
    // folder-99.
    const folder = path.join(workspacePath, `folder-${Math.floor(number / FILES_A_FOLDER)}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, `${number}.md`), `The budget of case${number}, 年度预算.\n`.repeat(100));
  }
}

async function timed(name: string, work: () => Promise<unknown>): Promise<Figure[]> {
  // The histogram counts in nanoseconds, so its maximum is divided by 1e6 to give milliseconds.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  const start = performance.now();
  delay.enable();
  await work();
  delay.disable();
  return [
    { name: `${name}: longest hold of the main loop, ms (goal: at most 50)`, value: delay.max / 1e6 },
    { name: "  in all, ms", value: performance.now() - start },
  ];
}

/** What the indexes of a large workspace cost the main process. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "workspace-index-"));
  const environment = process.env;
  // A copy takes the place of the environment, so that the old object can be put back untouched at
  // the end.
  process.env = { ...environment, TOVIX_USER_DATA_DIR: path.join(folder, "data") };
  try {
    const workspacePath = path.join(folder, "workspace");
    writeFiles(workspacePath);
    const index = new WorkspaceIndex(path.join(PROJECT_ROOT, "dist", "main", "index-worker.js"));
    async function reconcile(due: number) {
      const { indexed } = await index.reconcileWorkspaceIndex({ workspacePath, maxFiles: FILES });
      // A wrong count stops the benchmark, since its time would belong to other work than the name
      // says.
      if (indexed !== due) throw new Error(`${indexed} files were indexed, not ${due}.`);
    }
    // Numbers end at 4999, so this word stands in one file, 4711.md.
    const query = "What is the budget of case4711?";
    return rounded(
      [
        ...(await timed("indexing 5,000 files", () => reconcile(FILES))),
        ...(await timed("finding them unchanged", () => reconcile(0))),
        ...(await timed("hits for a request", () =>
          index.retrieveWorkspaceContext({ workspacePath, query }),
        )),
        ...(await timed("first text search", () =>
          index.searchWorkspaceIndex(workspacePath, ["budget"], { limit: 20 }),
        )),
      ],
      1,
    );
  } finally {
    process.env = environment;
    rmSync(folder, { recursive: true, force: true });
  }
}
