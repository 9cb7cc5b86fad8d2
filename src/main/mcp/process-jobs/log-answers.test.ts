/*
 * Checks that `logReads` shrinks two long logs until their JSON fits into one answer, without
 * losing count of the bytes read.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { logReads } from "./log-answers.ts";

test.each([
  ["the usual tail", {}],
  ["a long tail", { tailBytes: 1_000_000 }],
  ["all from the start", { stdoutOffset: 0, stderrOffset: 0 }],
])("%s of two long logs is an answer that the guard against large outputs leaves whole", (_case, input) => {
  const folder = folderForTest();
  const logs = { stdoutPath: path.join(folder, "out"), stderrPath: path.join(folder, "err") };
  // Colours take six characters each in JSON.
  for (const file of Object.values(logs)) writeFileSync(file, "\u001b\u001b\u001b ok\n".repeat(50_000));
  // Seven bytes of a line become 23 characters of JSON. Two reads of 24,000 bytes are far too
  // long, and halving ends at 3000 each, about 19,700 characters together.
  const { stdout, stderr } = logReads(logs, { jobId: "job", ...input });
  expect(JSON.stringify({ stdout, stderr }).length).toBeLessThan(30_000);
  // Holds because each character written here is one byte.
  expect(stdout.nextOffset - stdout.offset).toBe(stdout.text.length);
  expect(stdout.text.length).toBeGreaterThan(1000);
});
