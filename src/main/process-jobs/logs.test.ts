import { closeSync, openSync, readFileSync, utimesSync, writeFileSync, writeSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { openJobBench } from "../store/long-tasks/jobs-fixture.ts";
import { enforceGlobalLogQuota, enforceLogQuota, ensureLaunchDiskSpace, readRange } from "./index.ts";

test("a log is cut in place, and its job goes on writing behind the tail", () => {
  const file = path.join(openJobBench().folder, "a.stdout.log");
  const appending = openSync(file, "a");
  const enforce = () => enforceLogQuota(file, { maxBytes: 10, retainBytes: 4 });
  writeSync(appending, "0123456789");
  expect(enforce().rotated).toBe(false);
  writeSync(appending, "a");
  expect(enforce()).toEqual({ rotated: true, byteSize: 4, droppedBytes: 7 });
  writeSync(appending, "b");
  closeSync(appending);
  expect(readFileSync(file, "utf8")).toBe("789ab");
});

test("of a folder's logs the oldest are cut, and no more than it takes", async () => {
  const { folder } = openJobBench();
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
  expect(readRange(file, { offset: 9e9 })).toMatchObject({ text: "", offset: 1_500_003, truncated: false });
});

test("a full volume refuses a launch, one that cannot be measured does not", () => {
  const floor = { minFreeBytes: Number.MAX_SAFE_INTEGER };
  expect(ensureLaunchDiskSpace(".", floor)).toMatchObject({ ok: false, error: "INSUFFICIENT_DISK_SPACE" });
  expect(ensureLaunchDiskSpace("no-such-folder", floor)).toEqual({ ok: true, availableBytes: null });
});
