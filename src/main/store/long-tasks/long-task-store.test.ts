/*
 * Checks the store's rules for jobs and wakes: identity, leases and fencing, back-off and
 * delivery, and pruning. Each test opens its own bench, makes jobs through it and, where time
 * matters, moves `clock.ms` by hand, so expiry and back-off can be tested to the millisecond.
 * Steps within a test build on one another: epochs, attempt counts and the clock carry over, so a
 * step added or moved changes what later ones must expect.
 */
import { expect, test } from "vitest";
import { fenceOf, LEGACY_OWNER_SCOPE } from "./index.ts";
import { jobIn, openJobBench, SCOPE } from "./jobs-fixture.ts";

const OTHER = { ...SCOPE, sessionId: "other" };

test("a key names one job in a conversation, and an id one job in all", () => {
  const { store, create } = openJobBench();
  create("one");
  // The key already belongs to job `one` in this conversation, so the stored job comes back and
  // the new id and command are dropped.
  expect(create("two", { idempotencyKey: "one", command: "else" })).toMatchObject({
    id: "one",
    command: "work",
  });
  expect(create("two", { idempotencyKey: "one", scope: OTHER }).id).toBe("two");
  // Key `two` is free in this conversation, but the id was taken in the other one, and ids are
  // unique across both.
  expect(() => create("two")).toThrow("JOB_ID_CONFLICT");
  expect(() => create("long", { command: "é".repeat(2049) })).toThrow("command is invalid");
  expect(store.jobs.getJob(OTHER, "one")).toBeNull();
  expect(store.jobs.listJobs({ ...SCOPE, turnId: "later" }).map(({ id }) => id)).toEqual(["one"]);
});

test("only the latest lease writes, also after it ran out, and a job ends once", () => {
  const { store, create, clock } = openJobBench();
  const { jobs } = store;
  create("job");
  const claim = (holder: string, more = {}) => jobs.claimLease(SCOPE, "job", { holder, ...more });
  // An unclaimed job has an empty holder and epoch 0, so this fence equals the row. Only the rule
  // against empty holders refuses it.
  expect(jobs.observe(SCOPE, "job", { holder: "", fencingEpoch: 0 })).toMatchObject({
    error: "FENCE_REJECTED",
  });
  const first = jobIn(claim("a"));
  expect(jobIn(claim("a")).fencingEpoch).toBe(1);
  for (const refused of [claim("b"), claim("a", { allowRenew: false })])
    expect(refused).toMatchObject({ error: "LEASE_HELD" });
  // A lease is over at the very millisecond it expires, so `b` gets in after exactly 30 s, with
  // epoch 2.
  clock.ms += 30_000;
  expect(jobIn(claim("b")).fencingEpoch).toBe(2);
  const fence = fenceOf(jobIn(claim("a", { forceTakeover: true })));
  // Both claims were made by `a`, so the holder matches. The epoch, 1 against 3 by now, gives the
  // older claim away.
  expect(jobs.observe(SCOPE, "job", fenceOf(first))).toMatchObject({ error: "FENCE_REJECTED" });

  clock.ms += 60_000;
  const report = () => jobs.recordProgress(SCOPE, "job", { ...fence, progressSeq: 1, progress: { done: 1 } });
  expect([report(), report()]).toMatchObject([{ job: { status: "running" } }, { error: "STALE_PROGRESS" }]);
  const ended = jobIn(jobs.markTerminal(SCOPE, "job", { ...fence, status: "succeeded", exitCode: 0 }));
  expect(ended).toMatchObject({ exitCode: 0, terminalAt: clock.ms, leaseExpiresAt: 0 });
  expect(jobs.markTerminal(SCOPE, "job", { ...fence, status: "failed" })).toMatchObject({
    error: "TERMINAL_IMMUTABLE",
  });
  expect(jobs.observe(SCOPE, "job", fence)).toEqual({ ok: true, job: ended });
});

test("a finished job has one wake, which backs off and is delivered once", () => {
  const { store, finish, clock } = openJobBench();
  const { wakes } = store;
  const wanting = { replayPolicy: "inspect" } as const;
  finish("job", { status: "failed" }, wanting);
  finish("quiet", { status: "failed" });
  finish("stopped", { status: "cancelled" }, wanting);
  finish("old", { status: "failed" }, { ...wanting, scope: { ...SCOPE, ownerScope: LEGACY_OWNER_SCOPE } });
  expect(wakes.listJobIdsWithoutWake()).toEqual(["job"]);
  expect(["job", "job", "stopped", "old"].map((id) => wakes.enqueueWakeForJob(id))).toMatchObject([
    { wake: { id: "wake:job" } },
    { wake: { version: 1 } },
    { error: "JOB_NOT_WAKEABLE" },
    { error: "LEGACY_JOB_UNSCOPED" },
  ]);
  expect(wakes.listJobIdsWithoutWake()).toEqual([]);

  const claim = (holder = "a") => wakes.claimPendingWakes({ holder }).map(fenceOf);
  // Attempt n is followed by a wait of 2 s * 2^(n - 1): 256 s after the eighth, while the 512 s of
  // the ninth are cut to 300 s.
  for (const seconds of [2, 4, 8, 16, 32, 64, 128, 256, 300, 300]) {
    expect(claim().map((fence) => wakes.releaseWake("wake:job", fence).ok)).toEqual([true]);
    clock.ms += seconds * 1000 - 1;
    expect(claim()).toEqual([]);
    clock.ms += 1;
  }
  const overtaken = claim();
  // Outlasts both the lease of `a` and the longest back-off, so `b` can claim and thereby raises
  // the epoch.
  clock.ms += 300_000;
  const latest = claim("b");
  expect(
    [...overtaken, ...latest, ...latest].map((fence) => wakes.completeWake("wake:job", fence)),
  ).toMatchObject([
    { error: "FENCE_REJECTED" },
    { wake: { status: "delivered", lastError: null } },
    { ok: true, duplicate: true },
  ]);
});

test("pruning takes the old and the surplus with their wakes, but no job whose wake is pending", () => {
  const { store, create, finish, clock } = openJobBench();
  const { jobs, wakes } = store;
  create("active");
  for (const id of ["told", "untold"]) wakes.enqueueWakeForJob(finish(id, { status: "failed" }).id);
  for (const wake of wakes.claimPendingWakes({ holder: "a" }))
    if (wake.jobId === "told") wakes.completeWake(wake.id, fenceOf(wake));
  clock.ms += 31 * 24 * 3_600_000;
  for (let index = 0; index < 101; index += 1, clock.ms += 1) finish(`new-${index}`, { status: "succeeded" });
  const prune = (options = {}) => jobs.pruneTerminal(options).prunedJobs.map(({ id }) => id);
  // `told` goes by age, while the equally old `untold` stays through both calls because its wake
  // is pending. Asking for 10 still leaves the newest 100 jobs.
  expect([prune(), prune({ maxTerminal: 10 })]).toEqual([["told"], ["new-0"]]);
  expect(wakes.getWake("wake:told")).toBeNull();
});
