/*
 * Fills a job store with running jobs that differ in one or two traits, then asks three searches
 * about the same store. They narrow it differently: one looks for work of a single turn that
 * nobody would report, one for files still being written, and one for whatever jobs were to make,
 * ended or not.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { expect, test } from "vitest";
import { fenceOf, type NewJob } from "../store/index.ts";
import { jobIn, openJobBench, SCOPE } from "../store/long-tasks/jobs-fixture.ts";
import {
  captureProcessIdentity,
  findMakingJobs,
  findUnfinishedFiles,
  findUnreportedWork,
  jobFiles,
} from "./index.ts";

/**
 * The test's own process stands in for the job's, so its pid is alive for as long as the test
 * runs.
 */
const LIVING = captureProcessIdentity(process.pid, { command: "work", launchNonce: "nonce" }) ?? {};
/**
 * The same pid with another fingerprint, as when the system has given a dead job's number to a new
 * process.
 */
const GONE = { ...LIVING, fingerprint: "of an earlier process" };
/**
 * Without a tool whose name ends in job_start, findUnreportedWork returns early with nothing.
 */
const started = new Map([["1", { id: "1", name: "tovix_pj_job_start" }]]);

test("only files that nobody would tell of keep a turn open, by what the job store says", () => {
  const { store, create, dbPath, jobsDir } = openJobBench();
  mkdirSync(jobsDir);
  // Takes a job through creation, lease, process and first progress. The fence is taken from the
  // claimed job and goes with both later writes.
  const begin = (id: string, more: Partial<NewJob>, { identity = LIVING, total = 9 } = {}) => {
    const job = jobIn(store.jobs.claimLease(create(id, more), id, { holder: "server" }));
    const files = jobFiles(jobsDir, id);
    store.jobs.attachProcess(job, id, {
      ...fenceOf(job),
      ...files,
      pid: process.pid,
      processIdentity: identity,
    });
    store.jobs.recordProgress(job, id, {
      ...fenceOf(job),
      progressSeq: 1,
      progress: { label: "made", total },
    });
    return files;
  };
  const film = { outputFiles: ["film.mp4"] };
  begin("silent", film);
  begin("reports", { outputFiles: ["song.mp3"], replayPolicy: "inspect" });
  begin("server", {});
  begin("watch", { outputFiles: ["bills.csv"] }, { total: 0 });
  begin("names none", { replayPolicy: "inspect" });
  begin("earlier", { ...film, scope: { ...SCOPE, turnId: "turn-0" } });
  begin("died", { outputFiles: ["lost.mp4"] }, { identity: GONE });
  // The store still counts this job as active; only the marker file tells that it has ended.
  writeFileSync(begin("just-done", { outputFiles: ["done.mp4"] }).markerPath, "{}");

  const turn = { sessionId: SCOPE.sessionId, turnId: SCOPE.turnId, tools: started };
  // The others drop out for a reply policy other than "never", no files, a total of 0, another
  // turn, a dead process or a marker.
  expect(findUnreportedWork(dbPath, turn)).toMatchObject([{ jobId: "silent", outputFiles: ["film.mp4"] }]);
  expect(findUnreportedWork(`${dbPath}.missing`, turn)).toEqual([]);
  // Turn, policy and count play no part here. Two jobs name film.mp4, hence the sets.
  expect(new Set(findUnfinishedFiles(dbPath))).toEqual(new Set(["film.mp4", "song.mp3", "bills.csv"]));
  // All eight jobs appear, the dead and the finished too; the two empty texts are those that name
  // no files.
  const made = findMakingJobs(dbPath).map(({ outputFiles }) => outputFiles.join());
  expect(made.sort()).toEqual([
    "",
    "",
    "bills.csv",
    "done.mp4",
    "film.mp4",
    "film.mp4",
    "lost.mp4",
    "song.mp3",
  ]);
});
