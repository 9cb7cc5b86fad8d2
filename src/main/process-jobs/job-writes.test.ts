/*
 * Lets real shells write a known number of bytes and compares the count read from `/proc`, hence
 * Linux only.
 */
import { spawn } from "node:child_process";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { bytesWrittenBelow } from "./job-writes.ts";

test.runIf(process.platform === "linux")(
  "what a job has written is known, also by programs of it that have ended",
  async () => {
    const file = path.join(folderForTest(), "log");
    // 70,000 bytes from a subshell that has ended, 30,000 from `head` and the newline of `echo`
    // make 100,001. That newline also tells the test that the writing is done, while `read` keeps
    // the shell alive to be measured.
    const script = `(head -c 70000 /dev/zero > "$0"); head -c 30000 /dev/zero >> "$0"; echo; read -r end`;
    const launcher = spawn("/bin/sh", ["-c", `/bin/sh -c '${script}' ${file}; true`]);
    onTestFinished(() => void launcher.stdin.end());
    await new Promise((resolve) => launcher.stdout.once("data", resolve));
    expect(bytesWrittenBelow(launcher.pid ?? null)).toBe(100_001);
    expect(bytesWrittenBelow(null)).toBe(Number.POSITIVE_INFINITY);
  },
);
