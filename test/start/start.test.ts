/*
 * Launches the application as a real process and checks how it starts, ends and recovers, by its
 * exit code, its output and the processes that remain. Every test puts its own fresh folders into
 * the shared `folders`, and their root path is the mark by which processesOf finds a run's
 * processes in /proc. A launch that is expected to end is passed to endOf, which gathers its error
 * output until it closes. Processes vanish some time after a kill, so those checks poll.
 */
import { readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, onTestFinished, test } from "vitest";
import {
  type ApplicationFolders,
  makeFolders,
  removeFolders,
  spawnApplication,
  startApplication,
} from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";

/**
 * Assign this first in a test: the hook below removes whatever it holds.
 */
let folders: ApplicationFolders;
afterEach(() => removeFolders(folders));

/**
 * Living processes that name the run's folder on their command line or in what they were given. Confined commands of other runs name
 * it there too, among all that they may not change in the temp folder.
 */
function processesOf({ root }: ApplicationFolders): string[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .filter((pid) => {
      // A process can end between the listing and the reads, and the environment of another user's
      // process can't be read. Both throw, and the process then doesn't count.
      try {
        const [words = "", given = ""] = ["cmdline", "environ"].map((file) =>
          readFileSync(`/proc/${pid}/${file}`, "utf8"),
        );
        // The root in the environment is enough. On the command line it counts only without
        // --ro-bind-try, the option that gives away confined commands of other runs.
        const isNamed = given.includes(root) || (words.includes(root) && !words.includes("--ro-bind-try"));
        // The exe link of a process that has ended but wasn't reaped can't be read, so the throw
        // leaves it out.
        return isNamed && Boolean(readlinkSync(`/proc/${pid}/exe`));
      } catch {
        return false;
      }
    });
}

/**
 * Call it before the process can close, because it listens only from then on and a missed "close"
 * would leave it waiting forever. The code is null if a signal ended the process.
 */
async function endOf(
  child: ReturnType<typeof spawnApplication>,
): Promise<{ code: number | null; output: string }> {
  let output = "";
  child.stderr?.on("data", (text) => {
    output += text;
  });
  // Not "exit", which may overtake the last lines.
  const code = await new Promise<number | null>((resolve) => child.once("close", resolve));
  return { code, output };
}

test.runIf(process.platform === "linux")(
  "a second launch ends at once, quitting ends every process, and the start after a crash ends what it left",
  async () => {
    folders = makeFolders();
    const gateway = await startGateway();
    const options = { gatewayUrl: gateway.url, folders };
    let app = await startApplication(options);
    expect((await endOf(spawnApplication(folders))).code).toBe(0);

    gateway.reply("It runs.", "It runs again.");
    await app.say("Start the engine, please.");
    await app.see("It runs.");
    await app.kill();
    const orphans = processesOf(folders);
    app = await startApplication(options);
    // The new launch names the same folder, so only the process ids noted after the kill are
    // looked for.
    await expect.poll(() => processesOf(folders).filter((pid) => orphans.includes(pid))).toEqual([]);

    await app.say("And once more.");
    await app.see("It runs again.");
    await app.stop();
    await gateway.stop();
    await expect.poll(() => processesOf(folders)).toEqual([]);
    const left = readdirSync(path.join(folders.userData), { recursive: true }).map(String);
    expect(left.filter((name) => /opencode-(?:config-|server-|mcp)[^/]*\.json$/.test(name))).toEqual([]);
  },
);

test.runIf(process.platform === "linux")(
  "an application that is killed in its first moments takes its engine along",
  async () => {
    folders = makeFolders();
    const gateway = await startGateway();
    onTestFinished(() => gateway.stop());
    const app = await startApplication({ gatewayUrl: gateway.url, folders });
    // Arguments in /proc are parted by null characters, so this finds "serve" as a whole argument,
    // not as part of a path.
    const engines = () =>
      processesOf(folders).filter((pid) =>
        readFileSync(`/proc/${pid}/cmdline`, "utf8").includes("\0serve\0"),
      );
    await expect.poll(engines).toHaveLength(1);
    await app.kill();
    await expect.poll(() => processesOf(folders)).toEqual([]);
  },
);

test("a damaged workspace list is named, left as it is, and holds no lock", async () => {
  folders = makeFolders();
  const file = path.join(folders.userData, "projects.json");
  writeFileSync(file, '{"projects": [{');
  // A launch beside a running one ends with code 0, as the first test shows. Code 1 in the second
  // round too therefore means that the first round left no lock.
  for (let launch = 0; launch < 2; launch += 1) {
    const { code, output } = await endOf(spawnApplication(folders));
    expect(code).toBe(1);
    expect(output).toContain(file);
  }
  expect(readFileSync(file, "utf8")).toBe('{"projects": [{');
});

test("the application outlives a stray rejection and a closed log, and ends in order at an uncaught exception", async () => {
  folders = makeFolders();
  const faults = path.join(folders.root, "faults.cjs");
  writeFileSync(
    faults,
    `process.once("SIGUSR2", () => {
       Promise.reject(new Error("stray"));
       process.once("SIGUSR2", () => { throw new Error("broken with sk-0123456789abcdefghij"); });
     });`,
  );
  const gateway = await startGateway();
  onTestFinished(() => gateway.stop());
  // The quotes from JSON.stringify keep a path with spaces together as one option value.
  const env = { NODE_OPTIONS: `--require ${JSON.stringify(faults)}` };
  const app = await startApplication({ gatewayUrl: gateway.url, folders, env });
  const ended = endOf(app.process);

  app.process.stdout?.destroy();
  app.process.kill("SIGUSR2");
  await expect.poll(app.output).toContain("unhandled rejection: Error: stray");
  gateway.reply("Still here.");
  await app.say("Are you there?");
  await app.see("Still here.");

  app.process.kill("SIGUSR2");
  const { code, output } = await ended;
  expect(code).toBe(1);
  // The match stops before the key in the error's message, and the next check wants that key gone
  // from the output.
  expect(output).toMatch(/met an error and has to close\nbroken with /);
  expect(output).not.toContain("sk-0123456789abcdefghij");
  await expect.poll(() => processesOf(folders)).toEqual([]);
});
