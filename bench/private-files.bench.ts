/*
 * Times repeated calls of lookForPrivatePlaces on a temporary workspace of 20,000 small notes, in
 * which one more file is named by an ignore list. The workspace is filled and one untimed call
 * made before seven timed calls run in a row, with a monitor watching the event loop meanwhile.
 * The environment is swapped before any of this and put back at the end, when the folder is
 * removed too.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { lookForPrivatePlaces } from "../src/main/files/index.ts";
import { type Figure, median, rounded } from "./figures.ts";

const FILES = 20_000;
const FILES_A_FOLDER = 200;
const LOOKS = 7;

/** What a send waits for in a large workspace where one file is private: whether the user has copied or renamed it. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "private-files-"));
  const environment = process.env;
  // The whole object is replaced by a copy with two more variables, so putting the old one back
  // undoes both at once.
  process.env = { ...environment, TOVIX_USER_DATA_DIR: path.join(folder, "data"), TOVIX_HOME: folder };
  try {
    const workspace = path.join(folder, "workspace");
    for (let number = 0; number < FILES; number += 1) {
      const within = path.join(workspace, `folder-${Math.floor(number / FILES_A_FOLDER)}`);
      // Numbers 0, 200, 400 and so on make a new folder: file 399 goes into folder-1, which number
      // 200 made.
      if (number % FILES_A_FOLDER === 0) mkdirSync(within, { recursive: true });
      writeFileSync(path.join(within, `${number}.md`), `Note ${number}\n`);
    }
    mkdirSync(path.join(folder, "data"));
    writeFileSync(path.join(workspace, "wages.csv"), "name;wage\nAnna Berg;4711.20\n");
    writeFileSync(path.join(workspace, ".ignore"), "# private\nwages.csv\n");
    // The first look reads what is private, and has the most to do.
    await lookForPrivatePlaces(workspace);
    // Started only now, as the synchronous writes above would count as holds of the loop.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const waits: number[] = [];
    while (waits.length < LOOKS) {
      const start = performance.now();
      await lookForPrivatePlaces(workspace);
      waits.push(performance.now() - start);
    }
    delay.disable();
    // The monitor counts in nanoseconds, so its maximum is divided by 1e6.
    return rounded([
      { name: "look for copies of a private file among 20,000 files, median, ms", value: median(waits) },
      { name: "  longest hold of the main loop, ms (goal: at most 50)", value: delay.max / 1e6 },
    ]);
  } finally {
    process.env = environment;
    rmSync(folder, { recursive: true, force: true });
  }
}
