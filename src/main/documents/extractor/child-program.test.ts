/*
 * Checks that the time limit of runProgram also ends processes which the program itself has
 * started.
 */
import { expect, test } from "vitest";
import { isPidInUse } from "../../base/index.ts";
import { runProgram } from "./child-program.ts";

test.skipIf(process.platform === "win32")(
  "a program whose time is over ends with what it has started",
  async () => {
    // The shell prints the number of its background process and waits, so `output` names a
    // grandchild that must vanish too.
    const { status, output } = await runProgram("sh", ["-c", "sleep 600 & echo $!; wait"], { limitMs: 1000 });
    expect([status, Number(output) > 0]).toEqual([null, true]);
    await expect.poll(() => isPidInUse(Number(output))).toBe(false);
  },
);
