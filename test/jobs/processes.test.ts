/*
 * Tests background jobs with real processes, from the tool call down to the launcher. Most tests
 * call a tool server inside the test process, over a store and a folder of their own, while the
 * commands run in processes outside it. Each call carries a scope token, and a token with another
 * session or project plays another conversation. Where a wake matters, a supervisor is built on
 * the same database and moved by hand, one pass at a time. The tests of confinement and of steps
 * before a pipe run on Linux only.
 */
import { spawnSync } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import path from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test, vi } from "vitest";
import { isPidInUse, killProcessTreeNow } from "../../src/main/base/index.ts";
import { dataFolderForTest } from "../../src/main/config/data-folder-fixture.ts";
import { PROJECT_ROOT } from "../../src/main/config/index.ts";
import { LongTaskSupervisor } from "../../src/main/long-tasks/index.ts";
import { connectTo } from "../../src/main/mcp/client-fixture.ts";
import type { LaunchOptions } from "../../src/main/mcp/process-jobs/durable/launch.ts";
import { createProcessJobsMcpServer } from "../../src/main/mcp/process-jobs/server.ts";
import { jobFiles } from "../../src/main/process-jobs/index.ts";
import { issueScopeToken } from "../../src/main/process-jobs/scope-token.ts";
import { openLaunches } from "../../src/main/runtime/confinement/index.ts";
import { openJobBench, SCOPE } from "../../src/main/store/long-tasks/jobs-fixture.ts";
import { startWords } from "../../src/shared/engine-plugins/index.ts";

/* The built launcher with real commands and real kills, without the application. */

const secret = "s".repeat(43);
const tokenFor = (scope = SCOPE) =>
  issueScopeToken({ secret, scope, operations: ["start", "status", "logs", "stop", "list"] });
const built = (...file: string[]) => path.join(PROJECT_ROOT, "dist", ...file);
/**
 * A start with these options returns once the text is in the log, so the test can go on without
 * guessing how long the command takes to come up.
 */
const untilLogged = (contains: string) => ({
  healthcheck: JSON.stringify({ type: "log", contains }),
  waitForHealthMs: 50_000,
});

/** A server of another program on this machine. */
async function listenOnce(): Promise<{ port: number }> {
  // Port 0 lets the system choose. The server hangs up on each connection at once, but it does
  // accept it, which is enough for a check that only connects.
  const server = createServer((socket) => socket.end()).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  return server.address() as AddressInfo;
}

/** A job's own network knows nothing of the ports that are taken out here, by another test perhaps. */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // The port is given back before the number is returned, since the job has to listen on it
  // itself.
  await new Promise((resolve) => server.close(resolve));
  return port;
}

async function serve(launch: LaunchOptions = {}) {
  const bench = openJobBench();
  // The given options come last, so a test can shorten the launch timeout or name another
  // bootstrap script.
  const durable = { secret, dbPath: bench.dbPath, launchTimeoutMs: 50_000, ...launch };
  const server = await connectTo(createProcessJobsMcpServer({ durable }));
  // Jobs are made to outlive their server, so closing it would leave those still active running
  // after the test.
  onTestFinished(() => {
    for (const { pid } of bench.store.jobs.listActiveJobs()) killProcessTreeNow(pid ?? 0);
  });
  // The arguments of the test come last and can replace the token or the folder, even with
  // undefined, as the test of refused starts does.
  const call = (tool: string, args: object) =>
    server.call(`job_${tool}`, { scopeToken: tokenFor(), cwd: bench.folder, ...args });
  // An absolute path stays as it is, so this reads the job's own files as well as those in its
  // folder.
  const read = (name: string) => readFileSync(path.resolve(bench.folder, name), "utf8");
  return { ...bench, call, read };
}

test("a command runs once, with its variables and without ours, for its conversation alone", async () => {
  const { call, read, jobsDir } = await serve();
  const ours = ["TOVIX_PROCESS_JOBS_SCOPE_SECRET", "TOVIX_ENGINE_MARK", "OPENCODE_CONFIG"];
  // Set before the start, so that the command would inherit them if nothing took them out. All
  // have the same value, which makes one search of the printed environment enough.
  for (const name of ours) vi.stubEnv(name, "ours");
  onTestFinished(() => void vi.unstubAllEnvs());
  const start = {
    jobId: "../job",
    command: "env; echo ran >> runs",
    env: { KEY: "mine" },
    idempotencyKey: "key",
  };
  // The calls are sent without waiting for one another. The second start must find the first by
  // its key, and the status must already know the job although its command has not ended.
  const answers = await Promise.all([call("start", start), call("start", start), call("status", start)]);
  expect(answers).toMatchObject([{ ok: true, jobId: ".._job" }, { duplicate: true }, { status: "starting" }]);
  await expect
    .poll(() => call("status", start))
    .toMatchObject({ status: "succeeded", exitCode: 0, alive: false });
  // The key decides, not the id: the same key under a new id gives back the first job, while the
  // same id with a new key is a conflict.
  expect(await call("start", { ...start, jobId: "again" })).toMatchObject({
    duplicate: true,
    jobId: ".._job",
  });
  await expect(call("start", { ...start, idempotencyKey: "new" })).rejects.toThrow("JOB_ID_CONFLICT");
  expect(read("runs")).toBe("ran\n");

  const { stdout } = await call("logs", start);
  expect(stdout.text).toContain("KEY=mine");
  expect(stdout.text).not.toContain("=ours");
  // The variable reaches the command, but its value must not lie in the file that describes the
  // job.
  expect(read(jobFiles(jobsDir, ".._job").specPath)).not.toContain("mine");
  // A job of another session is answered as if it did not exist, so the caller doesn't learn that
  // the id is taken.
  const scopeToken = tokenFor({ ...SCOPE, sessionId: "other" });
  expect(await call("stop", { ...start, scopeToken })).toEqual({ ok: false, error: "JOB_NOT_FOUND" });
  expect(await call("list", { scopeToken })).toEqual({ ok: true, jobs: [] });
});

test.skipIf(process.platform !== "linux")(
  "a job has failed when a step before a pipe has, and not when a search finds nothing",
  async () => {
    dataFolderForTest();
    const { call, folder } = await serve();
    const launches = await openLaunches();
    onTestFinished(() => launches.close());
    // Builds the expected end. For example, end(2, "ls no") wants a failed job with code 2 and an
    // error that closes with ": [exit code 2: ls no]". Without a step there must be no error text,
    // whatever the code is.
    const end = (exitCode: number, step = "") => ({
      status: exitCode ? "failed" : "succeeded",
      exitCode,
      error: step ? expect.stringMatching(new RegExp(`: \\[exit code ${exitCode}: ${step}\\]$`)) : null,
    });
    // A pipe reports the code of its last command, so "ls no | cat" would count as a success by
    // itself. The third job shows that the command's own "exit 5" goes before the step. The last
    // one has three harmless ends: "yes" is cut off when "head" has enough, "grep" returns 1
    // because it found nothing, and the failure of "ls" is caught by the command itself.
    const jobs = [
      [{ command: "(exit 3) && true | tee log; ls no 2>&1 | tee log" }, end(2, "ls no 2>&1")],
      [{ command: "bash", args: ["-lc", "ls no | cat"] }, end(2, "ls no")],
      [{ command: "ls no | cat; exit 5" }, end(5)],
      // The command itself goes on after such a step.
      [
        { command: "ls no; ls / | cat" },
        { status: "succeeded", exitCode: 0, error: expect.stringContaining("[exit code 2: ls no]") },
      ],
      [{ command: "yes | head -1; grep x /dev/null | cat; ls no || true" }, end(0)],
    ] as const;
    for (const reach of ["confined", "free"] as const) {
      const launch = JSON.stringify(launches.launchFor({ reach, workspace: folder }));
      const ends = jobs.map(async ([command, expected], index) => {
        // Both rounds share one store, so the reach is part of the id, as in "confined-0" and
        // "free-0".
        const job = { jobId: `${reach}-${index}`, launch, ...command };
        await call("start", job);
        await expect.poll(() => call("status", job), { timeout: 20_000 }).toMatchObject(expected);
      });
      await Promise.all(ends);
    }
  },
);

test.skipIf(process.platform !== "linux")(
  "a confined job is reached under its own port, and reaches nothing itself",
  async () => {
    dataFolderForTest();
    const { call, folder, store } = await serve();
    const launches = await openLaunches();
    onTestFinished(() => launches.close());
    const launch = JSON.stringify(launches.launchFor({ reach: "confined", workspace: folder }));
    const outside = await listenOnce();
    // The answer tells two things at once: that the job's server was reached, and whether its own
    // request to the outside got through. "out" would mean that it had.
    const program = `require("http").createServer((_, answer) =>
      fetch("http://127.0.0.1:${outside.port}").then(() => answer.end("out"), () => answer.end("held")),
    ).listen(process.argv[1], () => console.log("up"));`;
    const job = { command: process.execPath, launch, ...untilLogged("up") };
    /** How to ask the server of a job. It tells whether it can reach what is outside. */
    async function serverOf(jobId: string) {
      // With -e there is no script name, so the port given as the first argument is
      // process.argv[1] in the program.
      const port = String(await freePort());
      // The program listens on all addresses, and other devices don't get to these.
      expect(await call("start", { ...job, args: ["-e", program, port], jobId })).toMatchObject({
        ok: true,
        otherDevices: { addresses: [], note: expect.stringContaining("`TOVIX_ASK=1 `") },
      });
      const url = `http://127.0.0.1:${port}`;
      // A failed connection becomes a word too, so a poll can wait for the server to go away.
      return () =>
        fetch(url).then(
          (answer) => answer.text(),
          () => "nobody",
        );
    }
    const [askStopped, askKilled] = [await serverOf("stopped"), await serverOf("killed")];
    // Both must have answered before one is stopped and the other loses its launcher. Otherwise
    // "nobody" could just mean that the server was not up yet.
    for (const ask of [askStopped, askKilled]) await expect.poll(ask).toBe("held");
    const { otherConversations } = await call("list", {
      scopeToken: tokenFor({ ...SCOPE, sessionId: "other" }),
    });
    expect(otherConversations).toMatchObject({ jobs: Array(2).fill({ reachedFrom: "this computer only" }) });
    await call("stop", { jobId: "stopped" });
    await expect.poll(askStopped).toBe("nobody");

    const launcher = store.jobs.getJobTrusted("killed")?.pid ?? Number.NaN;
    // Looks for the relay among the launcher's children. No match gives an empty output and so 0,
    // and several matches give NaN. Both fail the next check.
    const relay = Number(spawnSync("pgrep", ["-P", `${launcher}`, "-f", "port-relay"]).stdout.toString());
    expect(relay).toBeGreaterThan(0);
    // This signal can't be caught, so the launcher has no chance to end the relay, which has to go
    // without being told.
    process.kill(launcher, "SIGKILL");
    await expect.poll(() => isPidInUse(relay)).toBe(false);
  },
);

test.skipIf(process.platform !== "linux")(
  "nobody listens on the port of a confined job while its server is down",
  async () => {
    dataFolderForTest();
    const { call, folder } = await serve();
    const launches = await openLaunches();
    onTestFinished(() => launches.close());
    const launch = JSON.stringify(launches.launchFor({ reach: "confined", workspace: folder }));
    const port = await freePort();
    // The program looks for the file every 50 ms and closes or opens its server to match. Open
    // connections are dropped as well, because a kept one could still be answered after the close.
    const program = `const server = require("http").createServer((_, answer) => answer.end("up"));
      setInterval(() => {
        const isDown = fs.existsSync("down");
        if (isDown && server.listening) server.close().closeAllConnections();
        if (!isDown && !server.listening) server.listen(${port}, () => console.log("up"));
      }, 50);`;
    const job = { command: process.execPath, args: ["-e", program], launch, ...untilLogged("up") };
    expect(await call("start", job)).toMatchObject({ ok: true });
    // When fetch fails, the system's error code is in the cause of its error, not in the error
    // itself.
    const ask = () =>
      fetch(`http://127.0.0.1:${port}`).then(
        (answer) => answer.text(),
        ({ cause }) => cause.code,
      );
    await expect.poll(ask).toBe("up");
    const down = path.join(folder, "down");
    writeFileSync(down, "");
    // The connection must be refused outright. A relay that went on listening would accept it
    // first and fail only afterwards.
    await expect.poll(ask).toBe("ECONNREFUSED");
    rmSync(down);
    await expect.poll(ask).toBe("up");
  },
);

// The second row lists the file as private, so the same steps are run with and without something
// to hide.
test.skipIf(process.platform !== "linux").each([
  ["", ""],
  [" among private files", "# private\npay.txt\n"],
])("commands reach a job%s that has outlived the application, and later jobs too", async (_where, list) => {
  const { call, folder } = await serve();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const workspace = path.join(folder, "desk");
  mkdirSync(workspace);
  for (const [name, text] of Object.entries({ "pay.txt": "4200", ".ignore": list }))
    writeFileSync(path.join(workspace, name), text);
  const program = `const [port, word] = process.argv.slice(1);
    require("http").createServer((_, answer) => answer.end(word)).listen(port, "127.0.0.1", () => console.log("up"));`;
  const ports: number[] = [];
  // Each round opens the launches anew and closes them at its end, while the job it started runs
  // on. The next round therefore meets jobs from launches that are already closed.
  for (const word of ["first", "second", "third"]) {
    const launches = await openLaunches();
    const launch = launches.launchFor({ reach: "confined", workspace });
    // The server sends no line break, so echo adds one and each answer gets a line of its own.
    const ask = (port: number) => `curl -s 127.0.0.1:${port}; echo`;
    const [shell = "", ...words] = startWords(launch, [
      "/bin/sh",
      "-c",
      [...ports.map(ask), "cat pay.txt"].join("\n"),
    ]);
    const { stdout } = spawnSync(shell, words, { cwd: workspace, encoding: "utf8" });
    // In the third round the output is "first", "second" and then "4200", which has no line break
    // after it. If the file is private, cat writes only to the error output, and the last piece is
    // empty. In the first round there are no ports yet, so the file's piece stands alone.
    expect(stdout.split("\n")).toEqual([...["first", "second"].slice(0, ports.length), list ? "" : "4200"]);
    const port = await freePort();
    const args = ["-e", program, String(port), word];
    const job = { command: process.execPath, args, cwd: workspace, jobId: word, ...untilLogged("up") };
    expect(await call("start", { ...job, launch: JSON.stringify(launch) })).toMatchObject({ ok: true });
    // As the browser does.
    await expect
      .poll(() => fetch(`http://127.0.0.1:${port}`).then((answer) => answer.text(), String))
      .toBe(word);
    // Added only after the server has answered, so the next round's commands ask none that is
    // still starting.
    ports.push(port);
    launches.close();
  }
});

test("a conversation learns of the server that another one runs in its workspace, and how the user can have it stopped", async () => {
  const { call } = await serve();
  const scopeToken = tokenFor({ ...SCOPE, sessionId: "other" });
  const server = { command: "echo up; exec sleep 600", ...untilLogged("up") };
  // This one belongs to the default session. The token above is for another session in the same
  // project.
  await call("start", { ...server, jobId: "first" });
  const besides = { otherConversations: { jobs: [{ command: server.command }] } };
  expect(await call("list", { scopeToken })).toMatchObject({ jobs: [], ...besides });
  expect(await call("start", { ...server, jobId: "second", scopeToken })).toMatchObject(besides);
  // With another project in the token there is nothing to tell, and the whole answer is compared,
  // so an added note would fail here.
  const elsewhere = tokenFor({ ...SCOPE, sessionId: "other", projectId: "else" });
  expect(await call("list", { scopeToken: elsewhere })).toEqual({ ok: true, jobs: [] });
  const { note, jobs } = (await call("list", { scopeToken })).otherConversations as {
    readonly note: string;
    readonly jobs: readonly { readonly pid: number }[];
  };
  // The command is taken from the note word for word and run with the listed process id, so the
  // test fails if the advice given to the user doesn't work.
  const [, command = ""] = /`TOVIX_ASK=1 (kill [^`]+)`/.exec(note) ?? [];
  spawnSync("/bin/sh", ["-c", command.replace("PID", String(jobs[0]?.pid))]);
  // The kill came from outside and not through the stop tool, so the job reads as failed and not
  // as cancelled.
  await expect
    .poll(async () => (await call("status", { jobId: "first" })).state, { timeout: 10_000 })
    .toBe("failed");
});

test("whoever may wait for a job is told that its end will not be reported", async () => {
  const { call } = await serve();
  // The note appears only when neither a replay policy nor output files are given. Either of the
  // two is enough to leave it out, even the policy "never".
  const noteOf = async (choice: object) => (await call("start", { command: "true", ...choice })).note;
  expect(await noteOf({})).toContain("You are not told when this job ends");
  expect(await noteOf({ replayPolicy: "never" })).toBeUndefined();
  expect(await noteOf({ outputFiles: ["forecast.csv"] })).toBeUndefined();
});

test("what another program answers is not taken for the health of a job", async () => {
  const { call } = await serve();
  const { port } = await listenOnce();
  // The command never listens anywhere, yet a connection to this port succeeds, because the test's
  // own server has it. The check must see whose port it is.
  const start = { command: "sleep 30", healthcheck: JSON.stringify({ type: "tcp", port }) };
  const answer = await call("start", { ...start, waitForHealthMs: 50_000 });
  expect(answer).toMatchObject({ ok: true, health: { ok: false, detail: "another_program_answers" } });
  expect(answer.note).toContain("take another port");
});

test("a start that is refused leaves no job", async () => {
  const { call, dbPath } = await serve();
  // Each key is the error expected for the fault beside it, which replaces one part of a start
  // that would otherwise be good. The "é" takes two bytes in UTF-8, so that value has 8193
  // characters but 16386 bytes.
  const refusals = {
    INVALID_SCOPE_TOKEN: { scopeToken: undefined },
    COMMAND_REQUIRED: { command: " " },
    CWD_NOT_DIRECTORY: { cwd: dbPath },
    CWD_UNAVAILABLE: { cwd: `${dbPath}-none` },
    ARGS_TOO_LARGE: { args: Array(257).fill("a") },
    ENV_TOO_LARGE: { env: { KEY: "é".repeat(8193) } },
    OUTPUT_PATH_TOO_LARGE: { outputFiles: ["a".repeat(8193)] },
  };
  for (const [error, fault] of Object.entries(refusals))
    expect(await call("start", { command: "true", ...fault })).toMatchObject({ ok: false, error });
  // The refusals must come before anything is stored, so after all of them the list is still
  // empty.
  expect((await call("list", {})).jobs).toEqual([]);
});

// The cases are an exit code, a signal, a program that can't be started, and a kill of the whole
// process group. A command ended by a signal has no exit code, hence the null. The signal to
// process 0 goes to everything in the sender's group, and the job's outcome is then unknown
// instead of a guessed failure.
test.each([
  [
    { command: "echo no port >&2; exit 3" },
    { status: "failed", exitCode: 3, lastOutput: expect.stringContaining("no port") },
  ],
  [{ command: "kill -TERM $$" }, { status: "failed", exitCode: null, signal: "SIGTERM" }],
  [
    { command: "./no-such-program", args: ["x"] },
    { status: "failed", error: expect.stringContaining("ENOENT") },
  ],
  [{ command: "kill -KILL 0" }, { status: "outcome_unknown" }],
])("%j is not waited for, and reads as what it was", async (start, end) => {
  const { call } = await serve();
  // The awaited text is never printed. The detail shows that the start returned because the
  // process had gone, and not because the 50 seconds were over.
  expect(await call("start", { ...start, ...untilLogged("never") })).toMatchObject({
    ...end,
    health: { ok: false, detail: "process_exited_before_healthy" },
  });
});

test("a stop takes the job from the supervisor, says when the command outlasts it, and wakes nobody", async () => {
  const { call, store, dbPath } = await serve();
  // The empty trap makes the shell ignore TERM, and the loop goes on even if a single sleep is
  // killed. It prints only after the trap is set, so no stop can come too early.
  const command = "trap '' TERM; echo ready; while :; do sleep 1; done";
  const { jobId } = await call("start", { command, replayPolicy: "inspect", ...untilLogged("ready") });
  // The supervisor now holds the job's lease, so the stops below have to get past another holder.
  store.jobs.claimLease(SCOPE, jobId, { holder: "supervisor", forceTakeover: true });
  expect(await call("stop", { jobId, signal: "SIGNONE" })).toMatchObject({ ok: false, error: "STOP_FAILED" });
  // Without force the ignored signal has no effect within 100 ms. The stop must say so and leave
  // the job marked as running.
  expect(await call("stop", { jobId, timeoutMs: 100, force: false })).toMatchObject({
    error: "STOP_TIMEOUT",
  });
  expect(await call("status", { jobId })).toMatchObject({ status: "running", alive: true });

  const stop = () => call("stop", { jobId, timeoutMs: 100 });
  // Two stops at once must agree on one end: the first reports it, and the second finds the job
  // already gone. Here force is left at its default, and the command ends although it ignores
  // TERM.
  expect(await Promise.all([stop(), stop()])).toMatchObject([
    { ok: true, stopped: true, status: "cancelled", signal: "SIGTERM" },
    { ok: true, alreadyExited: true, status: "cancelled" },
  ]);
  const onWake = vi.fn();
  // The policy "inspect" would have the end reported, so this pass shows that a job stopped on
  // request is left out.
  await new LongTaskSupervisor({ dbPath, onWake, isDeleted: () => false }).runOnce();
  expect(onWake).not.toHaveBeenCalled();
});

test("a deleted conversation's job ends with all its processes, and wakes nobody; others run on", async () => {
  const { call, dbPath, clock, now, read } = await serve();
  // The word after the command becomes $0, so the process id of the background sleep goes to
  // "deleted.pid" or "kept.pid". The shell then waits, which gives each job a process below its
  // own.
  const command = "sleep 600 & echo $! > $0.pid; echo ready; wait";
  const start = { shell: false, replayPolicy: "inspect", ...untilLogged("ready") };
  const jobOf = (sessionId: string) => ({ jobId: sessionId, scopeToken: tokenFor({ ...SCOPE, sessionId }) });
  for (const name of ["deleted", "kept"])
    await call("start", { ...jobOf(name), ...start, command: "sh", args: ["-c", command, name] });

  // Puts the supervisor's time four seconds ahead of the real one, so the test need not wait for
  // it to pass.
  clock.ms = Date.now() + 4000;
  const onWake = vi.fn();
  const isDeleted = (sessionId: string) => sessionId === "deleted";
  const supervisor = new LongTaskSupervisor({ dbPath, now, onWake, isDeleted });
  expect((await supervisor.runOnce()).reconciliation).toMatchObject({ cancelled: 1, observed: 1 });
  // A wake left over from the first pass would be delivered here.
  await supervisor.runOnce();
  // These are the sleeps, not the shells above them, so the deleted job's whole tree must be gone
  // while the other one is untouched.
  expect(["deleted", "kept"].map((name) => isPidInUse(Number(read(`${name}.pid`))))).toEqual([false, true]);
  expect(await call("status", jobOf("deleted"))).toMatchObject({ status: "cancelled" });
  expect(onWake).not.toHaveBeenCalled();
});

test("the log of a talkative command stays small, also while nobody looks at the job", async () => {
  const { call, jobsDir } = await serve();
  // The last word brings the log to 40,000,004 bytes, just over the size polled for below. The
  // sleep keeps the job running, so the log has to shrink during its life and not at its end.
  await call("start", { jobId: "job", command: "head -c 40000000 /dev/zero; echo end; exec sleep 600" });
  const { stdoutPath } = jobFiles(jobsDir, "job");
  const size = () => statSync(stdoutPath).size;
  await expect.poll(size).toBeGreaterThan(40_000_000);
  // Between the start and this point no tool is called, so no request about the job can be what
  // cuts the log.
  await expect.poll(size).toBeLessThan(5_000_000);
  // Four bytes are exactly "end" and its line break, so the newest output must have survived the
  // cut.
  expect((await call("logs", { jobId: "job", tailBytes: 4 })).stdout.text).toBe("end\n");
});

test("a launcher that comes after its start was given up runs nothing", async () => {
  // No such script exists, so no launcher ever reports, and the start gives up after 100 ms.
  const bootstrapScript = path.join(openJobBench().folder, "none.js");
  const { call, folder, jobsDir } = await serve({ bootstrapScript, launchTimeoutMs: 100 });
  const files = jobFiles(jobsDir, "late");
  const start = { jobId: "late", command: "touch ran" };
  expect(await call("start", start)).toEqual({ ok: false, error: "PROCESS_IDENTITY_UNAVAILABLE" });
  expect(await call("status", start)).toMatchObject({ status: "failed" });

  // As for a launcher that had read its file just in time.
  writeFileSync(
    files.specPath,
    JSON.stringify({ ...files, ...start, cwd: folder, shell: true, launchNonce: "n" }),
  );
  // Runs the real launcher on the file and waits for it, so the checks below see its final result.
  // The start marker is there, but the command's file is not.
  spawnSync(process.execPath, [built("job-launcher", "worker-launcher.js"), files.specPath]);
  expect([files.startMarkerPath, path.join(folder, "ran")].map(existsSync)).toEqual([true, false]);
});

// Each path is written at a different point of a start, so the server dies at three different
// stages of it.
test.each(["stderrPath", "heartbeatPath", "claimPath"] as const)(
  "a tool server that is killed once there is the file at %s leaves a true outcome, told once",
  async (moment) => {
    const { dbPath, folder, jobsDir, store, clock, now, call, read } = await serve();
    // The server needs a process of its own here, since killing the one inside the test would end
    // the test as well.
    const transport = new StdioClientTransport({
      command: process.execPath,
      args: [built("tool-servers", "process-jobs.js")],
      env: { TOVIX_LONG_TASK_DB: dbPath, TOVIX_PROCESS_JOBS_SCOPE_SECRET: secret },
    });
    const client = new Client({ name: "test", version: "1" });
    await client.connect(transport);
    // Made empty beforehand, so that it can be read even if the command never ran.
    writeFileSync(path.join(folder, "runs"), "");
    const start = { jobId: "job", command: "echo ran >> runs", cwd: folder, replayPolicy: "inspect" };
    const starting = client.callTool({ name: "job_start", arguments: { ...start, scopeToken: tokenFor() } });
    // Asked every millisecond, to strike as soon after the file appears as possible.
    await expect.poll(() => existsSync(jobFiles(jobsDir, "job")[moment]), { interval: 1 }).toBe(true);
    process.kill(transport.pid ?? Number.NaN, "SIGKILL");
    // The server is dead, so the call may fail. That is expected and must not fail the test.
    await starting.catch(() => undefined);

    clock.ms = Date.now() + 4000;
    const onWake = vi.fn(async () => ({ ok: true }) as const);
    const supervisor = new LongTaskSupervisor({ dbPath, now, onWake, isDeleted: () => false });
    await expect.poll(async () => (await supervisor.runOnce()).wakes.delivered).toBe(1);
    // The caller got no answer and may well ask again. It must find the same job and not run the
    // command a second time.
    expect(await call("start", start)).toMatchObject({ duplicate: true });
    await supervisor.runOnce();
    const outcome = `${store.jobs.getJobTrusted("job")?.status} ${read("runs")}`;
    // Only two pairs are true: a success with one line, or a failure with an empty file. "failed
    // ran" would deny work that was done, and a second line would mean that the command ran twice.
    expect(["succeeded ran\n", "failed "]).toContain(outcome);
    expect(onWake).toHaveBeenCalledOnce();
  },
);
