/*
 * Runs the migration on a real registry file and database, first with no usable registry, then
 * with one that mixes good, odd and refused records.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { openJobBench } from "../store/long-tasks/jobs-fixture.ts";
import { migrateLegacyProcessJobs } from "./legacy-migration.ts";

test("the earlier registry is imported once, as history, past a record that the store does not take", () => {
  const { folder, dbPath, store } = openJobBench();
  const legacyPath = path.join(folder, "jobs.json");
  const migrate = (jobs?: unknown) => {
    if (jobs) writeFileSync(legacyPath, JSON.stringify({ jobs }));
    return migrateLegacyProcessJobs({ legacyPath, dbPath });
  };
  // Neither outcome leaves a marker, so the import below can still run.
  expect([migrate(), migrate([])]).toMatchObject([{ missing: true }, { error: "LEGACY_REGISTRY_CORRUPT" }]);
  // Four of seven count: "huge" is refused, "none" is no record, and "twin" comes to the same id
  // as "a", whose cancelled status stays.
  const jobs = {
    huge: { command: "x".repeat(5000) },
    none: null,
    a: { jobId: "a/ b", status: "stopped", cwd: path.join(folder, "gone") },
    twin: { jobId: "a__b", status: "failed" },
    well: { status: "exited", exitCode: null },
    badly: { status: "exited", exitCode: 2 },
    open: { status: "running" },
  };
  // The second call passes no jobs and stops at the marker.
  expect([migrate(jobs), migrate()]).toMatchObject([{ imported: 4 }, { alreadyMigrated: true }]);
  expect(
    ["huge", "a__b", "well", "badly", "open"].map((id) => store.jobs.getJobTrusted(`legacy_${id}`)),
  ).toMatchObject([
    null,
    { status: "cancelled", cwd: folder, ownerScope: "legacy-local" },
    { status: "succeeded" },
    { status: "failed", exitCode: 2 },
    { status: "outcome_unknown", error: "LEGACY_ACTIVE_OUTCOME_UNKNOWN" },
  ]);
});
