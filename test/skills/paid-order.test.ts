/*
 * Checks that a paid picture order outlives the command that placed it. A local server plays the
 * provider and holds its answer back, the command's whole process group is killed, and only then
 * is the answer given. The picture and the order's note must still appear in the folder.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { namesIn } from "../../src/main/base/index.ts";
import { scratchFolder } from "../../src/skill-scripts/base/testing/index.ts";

/**
 * The built program is run, not its source, so a build has to come first.
 */
const PROGRAM = path.resolve("dist/skill-scripts/generate-image.cjs");

test.skipIf(process.platform === "win32")(
  "a picture that is being paid for is finished after its command was killed with all that it had started",
  async () => {
    const provider = createServer().listen(0, "127.0.0.1");
    onTestFinished(() => void provider.close());
    await once(provider, "listening");
    const cwd = scratchFolder();
    const base = `http://127.0.0.1:${(provider.address() as AddressInfo).port}`;
    // The two paths are passed as $0 and $1 and not written into the script, so spaces in them do
    // no harm. Being detached, the shell leads a process group of its own.
    const command = spawn("/bin/sh", ["-c", `echo '{"prompt":"a"}' | "$0" "$1"`, process.execPath, PROGRAM], {
      cwd,
      env: { ...process.env, TOVIX_MEDIA_BASE_URL: base },
      detached: true,
      stdio: "ignore",
    });
    const [, response] = (await once(provider, "request")) as [unknown, ServerResponse];
    // A negative number addresses the whole group, the shell and what it started within it. The
    // request has arrived by then, so the order is already placed.
    process.kill(-Number(command.pid), "SIGKILL");
    await once(command, "exit");
    response.end(JSON.stringify({ image_base64: "iVBORw0KGgo=" }));
    const pictures = () =>
      namesIn(path.join(cwd, "generated-assets")).filter((name) => name.endsWith(".png"));
    await expect.poll(pictures, { timeout: 20_000 }).toHaveLength(1);
    // The last that it writes. Its folder could not be removed before.
    const orders = path.join(cwd, ".tovix-work", "orders");
    const notes = () => namesIn(orders).map((name) => readFileSync(path.join(orders, name), "utf8"));
    await expect.poll(notes, { timeout: 20_000 }).toEqual([expect.stringContaining('"made"')]);
  },
);
