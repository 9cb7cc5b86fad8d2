/*
 * These tests run the log functions on real files in temporary folders: cutting one log or a
 * folder's logs to a quota, bounded reads, withholding private output from the model, and the disk
 * space check before a launch. Sizes are a few bytes where a cut is checked, so each expected
 * number can be worked out by hand. The privacy test is one long sequence in which each look at
 * the log depends on what was written before it.
 */
import {
  appendFileSync,
  closeSync,
  mkdirSync,
  openSync,
  readFileSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { COPIES_FILE } from "../../shared/engine-plugins/index.ts";
import { realPathOf } from "../base/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { longTaskDbPath } from "../config/index.ts";
import { openJobBench } from "../store/long-tasks/jobs-fixture.ts";
import {
  enforceGlobalLogQuota,
  enforceLogQuota,
  ensureLaunchDiskSpace,
  guardJobLogs,
  jobFiles,
  jobsDirBeside,
  readRange,
  removeJobFiles,
} from "./index.ts";

test("a log is cut in place, and its job goes on writing behind the tail", () => {
  const file = path.join(openJobBench().folder, "a.stdout.log");
  const appending = openSync(file, "a");
  // Eleven bytes exceed the limit of 10, so the last 4 are kept: 11 - 4 = 7 dropped, which leaves
  // "789a". Exactly 10 bytes are still left alone.
  const enforce = () => enforceLogQuota(file, { maxBytes: 10, retainBytes: 4 });
  writeSync(appending, "0123456789");
  expect(enforce().rotated).toBe(false);
  writeSync(appending, "a");
  expect(enforce()).toEqual({ rotated: true, byteSize: 4, droppedBytes: 7 });
  // The descriptor was opened for appending, so this lands at the file's new end, 4, and not at
  // its old position, 11.
  writeSync(appending, "b");
  closeSync(appending);
  expect(readFileSync(file, "utf8")).toBe("789ab");
});

test("of a folder's logs the oldest are cut, and no more than it takes", async () => {
  const { folder } = openJobBench();
  // The index serves as modification time, so the JSON file is the oldest. Its name is not a
  // log's, so it is neither counted nor cut. The two logs hold 20 bytes; cutting y to 2 gives 12,
  // which fits, and x stays whole.
  const names = ["z.launch.json", "y.stderr.log", "x.stdout.log"];
  for (const [age, name] of names.entries()) {
    writeFileSync(path.join(folder, name), "0123456789");
    utimesSync(path.join(folder, name), age, age);
  }
  expect(await enforceGlobalLogQuota(folder, { maxBytes: 12, retainBytes: 2 })).toEqual({
    byteSize: 12,
    trimmedFiles: 1,
  });
  expect(names.map((name) => readFileSync(path.join(folder, name), "utf8").length)).toEqual([10, 2, 10]);
});

test("a read is bounded also from an offset, and says where to go on", () => {
  const file = path.join(openJobBench().folder, "a.stdout.log");
  expect(readRange(file)).toMatchObject({ text: "", error: expect.stringContaining("ENOENT") });
  writeFileSync(file, `${"x".repeat(1_500_000)}end`);
  expect(readRange(file, { tailBytes: 3 })).toMatchObject({ text: "end", truncated: true });
  expect(readRange(file, { offset: 0 })).toMatchObject({ nextOffset: 1_000_000, byteSize: 1_500_003 });
  // An offset behind the end is brought back to the file's size, so the caller gets a place from
  // which it can go on.
  expect(readRange(file, { offset: 9e9 })).toMatchObject({ text: "", offset: 1_500_003, truncated: false });
});

test("what a job has written before something became private is left out for the model, and nothing else", async () => {
  const data = dataFolderForTest();
  const files = jobFiles(jobsDirBeside(longTaskDbPath()), "watch");
  const log = files.stdoutPath;
  const secret = path.join(data, "wages.csv");
  mkdirSync(path.dirname(log));
  writeFileSync(secret, "Ann,4200");
  // Every look awaits a fresh guard and then hands it the private places. The order of looks and
  // writes decides what is withheld, so none can be moved.
  const look = async (isWhole: boolean, ...places: string[]) => (await guardJobLogs(isWhole))(places);
  await look(true);
  writeFileSync(log, "order 1\n");
  await look(true);
  appendFileSync(log, "Ann,4200\n");
  await look(false);
  await look(true, secret);
  appendFileSync(log, "order 2\n");
  await look(true);
  const shown = /^order 1\n\n\[Tovix: .+\]\norder 2\n$/;
  expect(readRange(log).text).toMatch(shown);
  // Byte 12 lies within the withheld line, which spans 8 to 17. The notice still stands in for the
  // rest of it.
  expect(readRange(log, { offset: 12 }).text).toMatch(/^\n\[Tovix: .+\]\norder 2\n$/);
  expect(readRange(log, { isWhole: true }).text).toBe("order 1\nAnn,4200\norder 2\n");
  // The file itself would tell it.
  expect(readFileSync(path.join(data, COPIES_FILE), "utf8")).toContain(realPathOf(log));

  // The log has 25 bytes, so 13 are dropped. The withheld range 8 to 17 must move to 0 to 4, or
  // the remaining "200" would show.
  enforceLogQuota(log, { maxBytes: 20, retainBytes: 12 });
  expect(readRange(log).text).toMatch(/^\n\[Tovix: .+\]\norder 2\n$/);
  removeJobFiles(files);
  // Marks left over from the removed job would hide parts of this text.
  writeFileSync(log, "another job of this name");
  expect(readRange(log).text).toBe("another job of this name");
});

test("a full volume refuses a launch, one that cannot be measured does not", () => {
  // No volume has this much free space, so the first check fails on any machine.
  const floor = { minFreeBytes: Number.MAX_SAFE_INTEGER };
  expect(ensureLaunchDiskSpace(".", floor)).toMatchObject({ ok: false, error: "INSUFFICIENT_DISK_SPACE" });
  expect(ensureLaunchDiskSpace("no-such-folder", floor)).toEqual({ ok: true, availableBytes: null });
});
