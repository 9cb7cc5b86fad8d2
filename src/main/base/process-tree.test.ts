/*
 * Starts real processes to check that `killProcessTree` ends a whole tree, and that it turns down
 * ids that it must not signal.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test } from "vitest";
import { killProcessTree } from "./process-tree.ts";

const alive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test.skipIf(process.platform === "win32")(
  "ends a child that ignores the request, and a grandchild in a group of its own",
  async () => {
    // The empty handler makes the child survive SIGTERM, so it takes the SIGKILL after the grace
    // of 100 ms to end it; `detached` puts `sleep` outside the child's group.
    const script = `
    process.on("SIGTERM", () => {});
    const child = require("node:child_process").spawn("sleep", ["60"], { detached: true });
    console.log(child.pid);
    setInterval(() => {}, 1000);`;
    const child = spawn(process.execPath, ["-e", script], {
      detached: true,
      stdio: ["ignore", "pipe", "inherit"],
    });
    const [line] = await once(child.stdout, "data");
    const grandchild = Number(String(line));
    expect(alive(grandchild)).toBe(true);
    await killProcessTree(child.pid ?? 0, { graceMs: 100 });
    // An ended child still accepts signal 0 until this process has taken note of its end, hence
    // the polling.
    await expect.poll(() => alive(child.pid ?? 0) || alive(grandchild)).toBe(false);
  },
);

test("never signals its own process group", async () => {
  for (const pid of [0, 1, -1, Number.NaN, process.pid]) expect(await killProcessTree(pid)).toBe(false);
});
