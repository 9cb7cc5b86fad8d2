/*
 * Runs real engine processes and checks how the registry shares, retires, replaces and ends them.
 * A test builds a profile, gets its server from getSharedServer and then looks from outside: at
 * process ids, the process listing and the files in the data folder. The registry and that folder
 * are common to all tests, so each request for a new profile also retires the server of the test
 * before, and checks for an empty folder depend on earlier engines being gone too.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { isPidInUse } from "../../base/index.ts";
import { resolveOpencodeCommand } from "../../config/index.ts";
import { prepareEngineHome } from "../config/index.ts";
import { createOpencodeSdkSession, getSharedServer, resetSharedServer, warmUpEngine } from "./index.ts";
import type { EngineEvent, ServeProfile } from "./types.ts";

const root = folderForFile();
const data = path.join(root, "data");
const workspace = path.join(root, "workspace");
mkdirSync(workspace);
afterAll(async () => {
  await resetSharedServer();
});

const engine = resolveOpencodeCommand() ?? "";

/** Stands in the place of the engine's executable and passes its output on letter by letter. */
function stutteringEngine(): string {
  // The script runs under the Node executable of this test. Only stdout is slowed, by 2 ms a
  // letter, so the line with the port is sure to arrive in pieces and must not be read before it
  // is complete.
  const command = path.join(root, "stuttering-engine");
  const script = `#!${process.execPath}
const engine = require("node:child_process").spawn(${JSON.stringify(engine)}, process.argv.slice(2), {
  stdio: ["ignore", "pipe", "inherit"],
});
engine.stdout.on("data", async (text) => {
  for (const letter of String(text)) {
    process.stdout.write(letter);
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
});
`;
  writeFileSync(command, script);
  chmodSync(command, 0o755);
  return command;
}

function profileOf(config: object, serverCommand = engine): ServeProfile {
  // Folder, database and home are the same for all tests, so a test gets another engine only
  // through another config or command.
  return {
    serverCommand,
    cwd: workspace,
    dataDir: path.join(data, "opencode.db"),
    env: { PATH: process.env.PATH, HOME: root, ...prepareEngineHome(data, {}) },
    configContent: JSON.stringify(config),
  };
}

const ourFiles = () => readdirSync(data).filter((name) => /^opencode-(config|server)-/.test(name));

/** Ids of the running processes whose command line holds `text`. */
function processesWith(text: string): string[] {
  const listing = execFileSync("ps", ["-A", "-o", "pid=,stat=,args="], { encoding: "utf8" });
  // State Z is a process that has ended but was not yet collected by its parent. Counting it could
  // keep a poll from ever seeing an empty list.
  return listing.split("\n").filter((line) => line.includes(text) && !/^\s*\d+\s+Z/.test(line));
}

describe.skipIf(process.platform === "win32")("the shared engine", { timeout: 60_000 }, () => {
  it("starts once for everyone, behind a password, with its events connected", async () => {
    const profile = profileOf({ username: "first" }, stutteringEngine());
    const server = getSharedServer(profile);
    // The working folder is no part of the signature, so another one still gives the same server
    // object.
    expect(getSharedServer({ ...profile, cwd: root })).toBe(server);
    const events: EngineEvent[] = [];
    server.onEvent((directory, event) => directory === workspace && events.push(event));
    await Promise.all([server.ensureStarted(), server.ensureStarted()]);

    const sdk = createOpencodeSdkSession(server.clientFor(workspace), workspace);
    const session = await sdk.create();
    await expect.poll(() => events.map(({ type }) => type)).toContain("session.created");
    expect(await sdk.get((session as { id: string }).id)).toMatchObject({ directory: workspace });
    // A plain fetch sends no credentials, so 401 shows that the port alone gives no access.
    expect((await fetch(`${server.baseUrl}/session`)).status).toBe(401);

    const [config = ""] = ourFiles().filter((name) => name.startsWith("opencode-config-"));
    // The mask drops the file type from the mode and leaves the permission bits: read and write
    // for the owner, nothing for others.
    expect(statSync(path.join(data, config)).mode & 0o777).toBe(0o600);
  });

  it("knows the settings by which it keeps its memory between two messages", () => {
    const env = { MIMALLOC_VERBOSE: "1", HOME: root, ...prepareEngineHome(data, {}) };
    // MIMALLOC_VERBOSE makes the allocator print its options to stderr, so even a run that only
    // tells the version shows whether the values from prepareEngineHome were understood.
    const { stderr } = spawnSync(engine, ["--version"], { env, encoding: "utf8" });
    for (const setting of ["'purge_holes': 0", "'purge_delay': 10000"]) expect(stderr).toContain(setting);
  });

  it("ends with its last lease once another profile is current, and comes back when asked for", async () => {
    const [first, second] = [profileOf({ username: "a" }), profileOf({ username: "b" })];
    const old = getSharedServer(first);
    const [leaveView, endWork] = [old.retainView(), old.retainWork()];
    await old.ensureStarted();
    const { pid } = old.process ?? {};

    const next = getSharedServer(second);
    expect(next).not.toBe(old);
    // Asking for the second profile told `old` to retire when idle; asking for the first again
    // cancels that. So giving up the view on the next line must not end it.
    expect(getSharedServer(first)).toBe(old);
    leaveView();
    expect(old.terminated).toBe(false);
    getSharedServer(second);
    // `old` is to retire again, and only the work lease holds it now. Calling the same release
    // twice must not use up that other lease.
    leaveView();
    expect(old.terminated).toBe(false);
    endWork();
    expect(old.terminated).toBe(true);
    // `terminated` is set within the call, but the process and its files go later, hence the
    // polls.
    await expect.poll(() => isPidInUse(pid ?? 0)).toBe(false);
    await expect.poll(ourFiles).toEqual([]);
    // The registry drops terminated servers at each request, so the same profile now gets a new
    // object.
    expect(getSharedServer(first)).not.toBe(old);
  });

  it("takes its tools along, also one in a process group of its own", async () => {
    const marker = path.join(root, "tool");
    writeFileSync(`${marker}.cjs`, "setInterval(() => undefined, 1000);");
    // The tool starts a second script, detached and so in a process group of its own; ending the
    // tool's group alone would miss it. Both command lines contain `marker`, which is why two
    // matches are expected below.
    writeFileSync(
      `${marker}-server.cjs`,
      `require("node:child_process").spawn(process.execPath, [${JSON.stringify(`${marker}.cjs`)}], { detached: true });`,
    );
    const command = [process.execPath, `${marker}-server.cjs`];
    const server = getSharedServer(profileOf({ mcp: { tool: { type: "local", command } } }));
    // The script never answers the engine, so the test waits for the two processes and not for the
    // warm-up.
    void warmUpEngine(server, workspace, null);
    await expect.poll(() => processesWith(marker)).toHaveLength(2);
    await resetSharedServer();
    await expect.poll(() => processesWith(marker)).toEqual([]);
    expect(ourFiles()).toEqual([]);
  });

  it("is replaced when it hangs, and its views learn of it at once", async () => {
    const profile = profileOf({ username: "hanging" });
    const server = getSharedServer(profile);
    const exits: unknown[] = [];
    server.on("exit", (exit) => exits.push(exit));
    await server.ensureStarted();
    const pid = server.process?.pid ?? 0;
    // SIGSTOP freezes the process without ending it: its id stays in use, it answers nothing, and
    // a signal it could handle itself waits until it continues. Only a forced kill removes it.
    process.kill(pid, "SIGSTOP");
    server.replaceHung("no answer to three health checks");
    // No await lies between the call and this check, so the exit must be reported during
    // replaceHung itself, before any exit code could be known.
    expect(exits).toEqual([{ code: null }]);

    const fresh = getSharedServer(profile);
    expect(fresh).not.toBe(server);
    await fresh.ensureStarted();
    await expect.poll(() => isPidInUse(pid)).toBe(false);
    // The real end of the old process comes later and must not be reported a second time. The two
    // files left are those of the fresh engine.
    expect(exits).toHaveLength(1);
    await expect.poll(ourFiles).toHaveLength(2);
  });

  it("doesn't outlive an application that ends without waiting", async () => {
    const server = getSharedServer(profileOf({ username: "last" }));
    await server.ensureStarted();
    const pid = server.process?.pid ?? 0;
    process.kill(pid, "SIGSTOP");
    // By a clock that stands still the orderly end waits for ever, so it is not what ends the engine.
    vi.useFakeTimers({ toFake: ["Date"] });
    // Registered before the engines are ended, so the real clock returns even if the test fails.
    onTestFinished(() => void vi.useRealTimers());
    void resetSharedServer();
    // A real exit would end the test run, so the handler is found by its function name and called
    // as the process would call it. It has to work synchronously, since nothing asynchronous runs
    // after an exit.
    for (const lastStep of process.listeners("exit").filter(({ name }) => name.includes("endEnginesNow"))) {
      lastStep.call(process, 0);
    }
    // Only Date is faked, so this pause still passes. If the engine survived, the test's timeout
    // would report it.
    while (isPidInUse(pid)) await pause(10);
  });

  it("says why it could not start, and harms nobody who doesn't listen", async () => {
    const missing = getSharedServer(profileOf({}, path.join(root, "missing")));
    await expect(missing.ensureStarted()).rejects.toThrow("ENOENT");
    const ending = getSharedServer(profileOf({}, "/bin/false"));
    await expect(ending.ensureStarted()).rejects.toThrow("opencode serve exited before listening (code 1)");
    const slow = getSharedServer(profileOf({ username: "slow" }));
    // No engine can report its port within 1 ms, so this reliably takes the path of a start that
    // runs out of time.
    await expect(slow.ensureStarted({ timeoutMs: 1 })).rejects.toThrow(
      "opencode serve did not report a listening port in time",
    );
    const withdrawn = getSharedServer(profileOf({ username: "withdrawn" }));
    const start = withdrawn.ensureStarted();
    // Ends the server while its start is still pending; the promise must reject and not stay open
    // for ever.
    withdrawn.terminate();
    await expect(start).rejects.toThrow("opencode serve");
    // Cleaning up after failed starts removes the engines' own files but must spare the database,
    // which all profiles share.
    expect(existsSync(path.join(data, "opencode.db"))).toBe(true);
    await expect.poll(ourFiles).toEqual([]);
  });
});
