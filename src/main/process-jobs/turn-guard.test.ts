/*
 * Feeds tool results in their different shapes to the search for blocking jobs and checks which
 * ids remain, then checks the notice built from such jobs. The reports are variations of two plain
 * objects, and their order matters because a later report on a job replaces an earlier one.
 */
import { expect, test } from "vitest";
import { findBlockingRunningProcessJobs, runningProcessJobNotice } from "./turn-guard.ts";

/**
 * Neither files nor progress: it runs, but there is nothing to wait for.
 */
const server = { jobId: "a", state: "running", outputFiles: [], progress: {} };
const film = { ...server, outputFiles: ["out.mp4"] };
const find = (results: unknown[]) => findBlockingRunningProcessJobs(results.map((result) => ({ result })));

// Each row holds a name, the results in the order they came, and the ids that still block. Results
// that yield no job id, such as an error or a broken text, leave the earlier report standing. A
// list of jobs has no id at its top level and so counts as no report.
test.each<[string, unknown[], string[]]>([
  ["a server", [server], []],
  ["files to come, as a text", [JSON.stringify(film)], ["a"]],
  ["files to come, as the engine reports them", [{ content: JSON.stringify(film) }], ["a"]],
  ["files to come, as a part", [{ content: [{ type: "text", text: JSON.stringify(film) }] }], ["a"]],
  ["a job that was waited for", [film, { ...film, state: "succeeded" }], []],
  ["a failed look at the job", [film, { ok: false, error: "SCOPE_TOKEN_EXPIRED" }, '"jobId" {', null], ["a"]],
  [
    "a count that is reached",
    [{ ...server, progress: { label: "x", writtenBytes: 10, totalBytes: 10 } }],
    [],
  ],
  ["a count in texts", [{ ...server, progress: { done: "3", max: "10" } }], ["a"]],
  ["work without a count", [{ ...server, progress: { label: "render" } }], ["a"]],
  ["a list of jobs", [{ ok: true, jobs: [film] }], []],
])("what keeps a turn from being complete: %s", (_case, results, ids) => {
  expect(find(results).map(({ jobId }) => jobId)).toEqual(ids);
});

test("the notice names the first job, its count, and how many there are", () => {
  const jobs = find([
    { ...server, progress: { current: 3, total: 10 } },
    { ...film, jobId: "b" },
  ]);
  expect(runningProcessJobNotice(jobs)).toMatch(/^后台任务 a 等 2 个后台任务 仍在运行（3\/10），本轮/);
  // With one job left the number of jobs is omitted, and without a count so are the brackets.
  expect(runningProcessJobNotice(jobs.slice(1))).toMatch(/^后台任务 b 仍在运行，本轮/);
});
