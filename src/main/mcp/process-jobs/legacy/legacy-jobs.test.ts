/*
 * Runs jobs through real tool servers that have only a registry directory, and checks what a
 * client is answered. Servers opened on the same directory must see and stop each other's jobs.
 * The second test writes the registry by hand, to bring about states that a normal start wouldn't
 * leave.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { openJobBench } from "../../../store/long-tasks/jobs-fixture.ts";
import { connectTo } from "../../client-fixture.ts";
import { createProcessJobsMcpServer } from "../server.ts";

const serve = (registryDir: string) => connectTo(createProcessJobsMcpServer({ registryDir }));

test("without a database two servers share the registry, and need no token", async () => {
  const { jobsDir } = openJobBench();
  const [one, two] = [await serve(jobsDir), await serve(jobsDir)];
  // The path is escaped in the markup and plain in outputFiles; both must come back as they were
  // given.
  const media = `<generated_media type="image"><file path="/a&amp;b.png"/></generated_media>`;
  await Promise.all([
    one.call("job_start", {
      jobId: "picture",
      command: `echo '${media}'; exit 3`,
      outputFiles: ["/a&b.png", "/c"],
    }),
    two.call("job_start", { jobId: "server", command: "exec sleep 60" }),
  ]);
  await expect(two.call("job_start", { jobId: "picture", command: "true" })).rejects.toThrow(
    "JOB_ID_CONFLICT",
  );
  // The start answers before the command has ended, so its exit has to be awaited by polling.
  await expect
    .poll(() => two.call("job_logs", { jobId: "picture" }))
    .toMatchObject({
      status: "failed",
      exitCode: 3,
      outputFiles: ["/a&b.png", "/c"],
      stdout: { text: `${media}\n` },
    });
  expect((await one.call("job_list", { limit: 1 })).jobs).toHaveLength(1);
  expect(await one.call("job_status", { jobId: "server" })).toMatchObject({
    alive: true,
    health: { ok: true },
  });
  // The other server started this job, so the stop has to work from the registry, without a child
  // handle.
  expect(await one.call("job_stop", { jobId: "server" })).toMatchObject({ stopped: true, status: "stopped" });
  expect(await two.call("job_status", { jobId: "server" })).toMatchObject({
    alive: false,
    status: "stopped",
  });
  expect((await one.call("job_list")).jobs).toHaveLength(2);
});

test("a process that got a job's id later is not stopped in its place", async () => {
  const { jobsDir } = openJobBench();
  // This is the test's own pid: surely alive, but with a fingerprint that can't match. A stop that
  // went by the pid alone would end the test run.
  const processIdentity = { pid: process.pid, fingerprint: "start:earlier" };
  // The entry that is no record must not keep the others from being read.
  const jobs = { old: { status: "running", pid: process.pid, processIdentity }, damaged: 7 };
  mkdirSync(jobsDir);
  writeFileSync(path.join(jobsDir, "jobs.json"), JSON.stringify({ jobs }));
  const server = await serve(jobsDir);
  expect(await server.call("job_stop", { jobId: "old" })).toMatchObject({
    alreadyExited: true,
    status: "exited",
  });
  // Plain objects inherit this name, and still it must count as missing.
  expect(await server.call("job_stop", { jobId: "__proto__" })).toMatchObject({ error: "JOB_NOT_FOUND" });
});
