import { readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import {
  type ApplicationFolders,
  makeFolders,
  removeFolders,
  spawnApplication,
  startApplication,
} from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";

let folders: ApplicationFolders;
afterEach(() => removeFolders(folders));

/** Living processes that name the run's folder on their command line or in what they were given. */
function processesOf({ root }: ApplicationFolders): string[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .filter((pid) => {
      try {
        const facts = ["cmdline", "environ"].map((file) => readFileSync(`/proc/${pid}/${file}`, "utf8"));
        return facts.some((text) => text.includes(root)) && Boolean(readlinkSync(`/proc/${pid}/exe`));
      } catch {
        return false;
      }
    });
}

async function endOf(
  child: ReturnType<typeof spawnApplication>,
): Promise<{ code: number | null; output: string }> {
  let output = "";
  child.stderr?.on("data", (text) => {
    output += text;
  });
  const code = await new Promise<number | null>((resolve) => child.once("exit", resolve));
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
    await app.page.getByText("It runs.").waitFor({ timeout: 20_000 });
    await app.kill();
    const orphans = processesOf(folders);
    app = await startApplication(options);
    await expect
      .poll(() => processesOf(folders).filter((pid) => orphans.includes(pid)), { timeout: 10_000 })
      .toEqual([]);

    await app.say("And once more.");
    await app.page.getByText("It runs again.").waitFor({ timeout: 20_000 });
    await app.stop();
    await gateway.stop();
    await expect.poll(() => processesOf(folders), { timeout: 10_000 }).toEqual([]);
    const left = readdirSync(path.join(folders.userData), { recursive: true }).map(String);
    expect(left.filter((name) => /opencode-(?:config-|server-|mcp)[^/]*\.json$/.test(name))).toEqual([]);
  },
);

test("a damaged workspace list is named, left as it is, and holds no lock", async () => {
  folders = makeFolders();
  const file = path.join(folders.userData, "projects.json");
  writeFileSync(file, '{"projects": [{');
  for (let launch = 0; launch < 2; launch += 1) {
    const { code, output } = await endOf(spawnApplication(folders));
    expect(code).toBe(1);
    expect(output).toContain(file);
  }
  expect(readFileSync(file, "utf8")).toBe('{"projects": [{');
});
