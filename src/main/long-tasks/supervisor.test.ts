/*
 * Drives the supervisor over a real database and jobs folder, with a clock that the tests move by
 * hand. The tests set up jobs through the bench's store, write the files that a launcher would
 * leave, call runOnce and then read the result back. As start is not called here, no timer runs,
 * each run closes the supervisor's store when it ends, and each direct run includes maintenance.
 */
import { spawn } from "node:child_process";
import { mkdirSync, readdirSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { isPidInUse } from "../base/index.ts";
import { captureProcessIdentity, createWeakProcessIdentity, jobFiles } from "../process-jobs/index.ts";
import { fenceOf, openDatabase } from "../store/index.ts";
import { jobIn, openJobBench, SCOPE } from "../store/long-tasks/jobs-fixture.ts";
import { LongTaskSupervisor } from "./supervisor.ts";
import type { WakeHandler } from "./wake-delivery.ts";

/**
 * Spread into markers and heartbeats as well as identities, because a marker counts only for the
 * launch whose nonce it carries.
 */
const LAUNCH = { command: "work", launchNonce: "nonce" };
/**
 * The test process stands in for a job that is still running.
 */
const LIVING = captureProcessIdentity(process.pid, LAUNCH) ?? {};
/** Its id belongs to another process by now. */
const GONE = { ...LIVING, fingerprint: "of an earlier process" };
const WANTING = { replayPolicy: "inspect" } as const;
const write = (file: string, record: object) => writeFileSync(file, JSON.stringify(record));

function supervised() {
  const bench = openJobBench();
  const { store, dbPath, jobsDir, clock, now } = bench;
  mkdirSync(jobsDir);
  const onWake = vi.fn<WakeHandler>(async () => ({ ok: true }));
  /** A job as a tool server leaves it, once that server's lease has run out. */
  function attached(
    id: string,
    processIdentity: object,
    { holder = "server", pid = process.pid, wanted = WANTING as Parameters<typeof bench.create>[1] } = {},
  ) {
    const files = jobFiles(jobsDir, id);
    // The lease lasts 1000 ms and the clock then moves by just that, so the supervisor can claim
    // the job without a takeover. Each attached job therefore moves the shared clock by a second.
    const job = jobIn(store.jobs.claimLease(bench.create(id, wanted), id, { holder, ttlMs: 1000 }));
    store.jobs.attachProcess(job, id, { ...fenceOf(job), ...files, pid, processIdentity });
    clock.ms += 1000;
    return files;
  }
  // One list of ids for each call, so a test also sees how often the callback came.
  const told: string[][] = [];
  const onActiveJobs = (jobs: readonly { id: string }[]) => told.push(jobs.map(({ id }) => id));
  const broken: string[] = [];
  const onBrokenJob = ({ id }: { id: string }) => broken.push(id);
  const stopped: string[] = [];
  const onStoppedJob = ({ id, status }: { id: string; status: string }) => stopped.push(`${id} ${status}`);
  const calls = { onWake, onActiveJobs, onBrokenJob, onStoppedJob };
  const supervisor = new LongTaskSupervisor({ dbPath, now, isDeleted: () => false, ...calls });
  return {
    ...bench,
    supervisor,
    onWake,
    told,
    broken,
    stopped,
    attached,
    // Reads through the bench's own store, so it shows what the supervisor has really written to
    // the database.
    job: (id: string) => store.jobs.getJobTrusted(id),
  };
}

// The marker decides before the process does: in the second case the process is gone, yet the job
// gets the marker's signal and not an unknown outcome.
test.each([
  ["exit code 0", LIVING, { exitCode: 0 }, { status: "succeeded", exitCode: 0 }],
  ["a signal", GONE, { exitCode: null, signal: "SIGTERM" }, { status: "failed", signal: "SIGTERM" }],
  ["another launch's marker", LIVING, { exitCode: 0, launchNonce: "other" }, { status: "running" }],
  ["no marker", GONE, null, { status: "outcome_unknown", error: "PROCESS_EXITED_WITHOUT_TERMINAL_MARKER" }],
])("a job with %s", async (_case, identity, marker, expected) => {
  const { supervisor, attached, job, onWake } = supervised();
  const { markerPath } = attached("job", identity);
  if (marker) write(markerPath, { ...LAUNCH, ...marker });
  // The two calls at once share one run. The later run finds the job ended and must not wake the
  // conversation a second time.
  await Promise.all([supervisor.runOnce(), supervisor.runOnce()]);
  await supervisor.runOnce();
  expect(job("job")).toMatchObject(expected);
  expect(onWake).toHaveBeenCalledTimes(expected.status === "running" ? 0 : 1);
});

test("of a job that wakes nobody the page is told where it has failed", async () => {
  const { supervisor, attached, broken } = supervised();
  const never = { wanted: { replayPolicy: "never" } } as const;
  write(attached("done", LIVING, never).markerPath, { ...LAUNCH, exitCode: 0 });
  write(attached("failed", LIVING, never).markerPath, { ...LAUNCH, exitCode: 2 });
  write(attached("wakes", LIVING).markerPath, { ...LAUNCH, exitCode: 2 });
  attached("killed", GONE, never);
  await supervisor.runOnce();
  await supervisor.runOnce();
  // "done" succeeded and "wakes" has its conversation told instead. "killed" left no marker, and
  // its unknown outcome counts as broken too. The second run repeats none of them.
  expect(broken.sort()).toEqual(["failed", "killed"]);
});

test("a job whose starter died is followed when its command runs, and else can never begin", async () => {
  const { supervisor, create, jobsDir, job } = supervised();
  // Both jobs are created but never attached, so the store knows no process for them; only the
  // files can tell how far the start came.
  const [begun, late] = [jobFiles(jobsDir, create("begun").id), jobFiles(jobsDir, create("late").id)];
  write(begun.startMarkerPath, LIVING);
  writeFileSync(begun.claimPath, "run");
  write(late.specPath, { env: { KEY: "secret" } });
  await supervisor.runOnce();
  expect([job("begun"), job("late")]).toMatchObject([
    { status: "running", pid: process.pid },
    { status: "failed" },
  ]);
  // The spec, which holds the environment, must not stay behind. The claim that remains comes from
  // the run, as the test wrote only the spec.
  expect(readdirSync(jobsDir).filter((name) => name.startsWith("late"))).toEqual(["late.claim"]);
});

test("after sleep a heartbeat gets ten seconds to come back", async () => {
  const { supervisor, attached, jobsDir, job, clock } = supervised();
  const { heartbeatPath } = jobFiles(jobsDir, "job");
  attached("job", { ...createWeakProcessIdentity(process.pid, LAUNCH), heartbeatPath });
  write(heartbeatPath, { ...LAUNCH, observedAt: clock.ms });
  const statuses = [];
  // The second step is a gap far over the limit and is taken for sleep, so the grace starts there.
  // After 9999 ms more it still holds; one more millisecond makes 10,000 and ends it, as no new
  // heartbeat was written.
  for (const passedMs of [9999, 3_600_000, 9999, 1]) {
    clock.ms += passedMs;
    await supervisor.runOnce();
    statuses.push(job("job")?.status);
  }
  expect(statuses).toEqual(["running", "running", "running", "outcome_unknown"]);
});

test("while a job runs its progress is recorded and its log is capped", async () => {
  const { supervisor, attached, job } = supervised();
  const { stdoutPath, stderrPath } = attached("job", LIVING);
  writeFileSync(stderrPath, '[tovix-progress] {"label":"render","current":3,"total":10}\n');
  writeFileSync(stdoutPath, "");
  // Extends the empty file to 33 MiB without writing that much; the run must cut it to 4 MiB.
  truncateSync(stdoutPath, 33 * 2 ** 20);
  await supervisor.runOnce();
  await supervisor.runOnce();
  // The second run reads the same progress line again, and the sequence stays at 1.
  expect(job("job")).toMatchObject({ progress: { current: 3 }, progressSeq: 1 });
  expect(statSync(stdoutPath).size).toBe(4 * 2 ** 20);
});

test("a job that the user stops ends with its process and wakes nobody", async () => {
  const { supervisor, attached, job, onWake, told, stopped } = supervised();
  // Detached, the child leads a process group of its own, apart from the test runner's.
  const { pid = 0 } = spawn("sleep", ["60"], { detached: true });
  // For a moment the system shows no command line of a new process.
  attached("job", captureProcessIdentity(pid, { ...LAUNCH, byStartOnly: true }) ?? {}, { pid });
  await supervisor.runOnce();
  await supervisor.runOnce();
  expect(told).toEqual([["job"]]);
  expect(await supervisor.stopJob("job")).toBe(true);
  expect([job("job")?.status, isPidInUse(pid)]).toEqual(["cancelled", false]);
  // The second call, with an empty list, reports the end. The job would otherwise wake its
  // conversation, so the silence below comes from the stop.
  expect([told, stopped]).toEqual([[["job"], []], ["job cancelled"]]);
  expect(onWake).not.toHaveBeenCalled();
});

test("neither a damaged row nor the lease of a dead supervisor holds up a job; a living holder's does", async () => {
  const { supervisor, attached, store, dbPath, job } = supervised();
  for (const id of ["unowned", "garbled", "held", "orphan"]) attached(id, GONE);
  store.jobs.claimLease(SCOPE, "held", { holder: "process-jobs:1" });
  store.jobs.claimLease(SCOPE, "orphan", { holder: "long-task-supervisor:99999999" });
  // Goes round the store to put values into the rows that it would not write itself.
  const db = openDatabase(dbPath);
  db.run("UPDATE long_task_jobs SET session_id = '' WHERE id = 'unowned'");
  db.run("UPDATE long_task_jobs SET process_identity_json = '{', args_json = 7 WHERE id = 'garbled'");
  db.close();
  // "held" is skipped because its holder is no supervisor, while "orphan" is taken over because no
  // process has that id. Of the two damaged rows one is skipped and the other still ends.
  expect(await supervisor.runOnce()).toMatchObject({
    reconciliation: { skipped: 2, outcomeUnknown: 2 },
    wakes: { delivered: 2 },
  });
  expect(job("held")?.status).toBe("running");
});

test("a wake is found behind any number of finished jobs, and tried until it is hopeless", async () => {
  const { supervisor, finish, store, onWake, clock } = supervised();
  // One transaction spares a commit for each of the 501 jobs, none of which wants a wake.
  store.atomically(() => {
    for (let index = 0; index < 501; index += 1) finish(`quiet-${index}`, { status: "failed" });
  });
  for (const id of ["refused", "unlucky", "away"]) finish(id, { status: "failed" }, WANTING);
  onWake.mockImplementation(async ({ jobId }) => {
    if (jobId === "unlucky") throw new Error("disk full");
    if (jobId === "away") return { ok: false, isOwnerAway: true };
    return { ok: false, permanent: true, error: "SESSION_NOT_FOUND" };
  });
  // Five minutes a run outlast every retry delay, as the 101 attempts for "away" show. An absent
  // owner does not use up the 100 attempts after which "unlucky" is given up.
  for (let run = 0; run < 101; run += 1, clock.ms += 300_000) await supervisor.runOnce();
  expect(["wake:refused", "wake:unlucky", "wake:away"].map((id) => store.wakes.getWake(id))).toMatchObject([
    { status: "abandoned", attemptCount: 1, lastError: "SESSION_NOT_FOUND" },
    { status: "abandoned", attemptCount: 100, lastError: "disk full" },
    { status: "pending", attemptCount: 101 },
  ]);
});

test("a pruned job takes all its files along", async () => {
  const { supervisor, finish, jobsDir, clock } = supervised();
  for (const file of Object.values(jobFiles(jobsDir, finish("old", { status: "succeeded" }).id)))
    write(file, {});
  // No job in the store has this id, so its log stays. It also shows that files are not removed by
  // a mere common beginning of the name, as "old" is pruned.
  write(jobFiles(jobsDir, "older").stdoutPath, {});
  clock.ms += 31 * 24 * 3_600_000;
  await supervisor.runOnce();
  expect(readdirSync(jobsDir)).toEqual(["older.stdout.log"]);
});

test("a file that is no database is set aside, and jobs work again", async () => {
  const { folder, onWake } = supervised();
  const dbPath = `${folder}/broken.db`;
  writeFileSync(dbPath, "no database");
  // The run must succeed on a fresh database under the same path, where there is no wake to claim.
  expect(await new LongTaskSupervisor({ dbPath, onWake, isDeleted: () => false }).runOnce()).toMatchObject({
    wakes: { claimed: 0 },
  });
  expect(readdirSync(folder).filter((name) => name.startsWith("broken.db.damaged"))).toHaveLength(1);
});
