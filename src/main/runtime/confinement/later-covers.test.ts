/*
 * Runs `LaterCovers` on a real folder with real file watching and callbacks that only record, to
 * show that a half-saved list closes new names at once but opens dropped ones only after a delay.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { LaterCovers } from "./later-covers.ts";

it("opens nothing to running jobs while an editor saves the list of private files", async () => {
  const workspace = path.join(dataFolderForTest(), "home");
  const at = (name: string) => path.join(workspace, name);
  mkdirSync(workspace);
  for (const name of ["pay.txt", "diary.txt", "new.txt"]) writeFileSync(at(name), "words");
  writeFileSync(at(".ignore"), "# private\npay.txt\ndiary.txt\n");
  const told: string[] = [];
  const covers = new LaterCovers({
    closeData: () => told.push("close the data folder"),
    cover: (place) => told.push(`close ${path.basename(place)}`),
    uncover: (place) => told.push(`open ${path.basename(place)}`),
  });
  onTestFinished(() => covers.close());
  covers.coverAll(workspace);
  // Forgets what `coverAll` closed for the first list, so only the two saves count below.
  told.length = 0;
  // Half of the list is written, as its first name shows.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  writeFileSync(at(".ignore"), "# private\nnew.txt\n");
  await expect.poll(() => told).toContain("close new.txt");
  writeFileSync(at(".ignore"), "# private\nnew.txt\npay.txt\n");
  // Nothing is awaited since the second save, so the 300 ms timer of the first one fires here. It
  // reads the list afresh, finds `pay.txt` again and opens `diary.txt` alone.
  vi.advanceTimersByTime(1000);
  expect(told).toEqual(["close new.txt", "open diary.txt"]);
});
