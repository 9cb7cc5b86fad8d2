/*
 * Sends shell commands through one helper process and checks output, error text and failure of
 * runs that overlap, then that a killed helper is replaced.
 */
import path from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { ProgramHelper } from "./program-helper.ts";

const programs = builtPrograms(fileURLToPath(new URL("run-helper.ts", import.meta.url)));

const run = (command: string, input = "") => ({
  ...{ executable: "/bin/sh", command: ["-c", command], input },
  ...{ env: { PATH: process.env.PATH, WORD: "word" }, cwd: "/", timeout: 10_000 },
});

test.skipIf(process.platform === "win32")(
  "programs answer through the helper, and one that takes the helper down fails alone",
  async () => {
    const helper = new ProgramHelper(path.join(programs, "run-helper.js"));
    // All three wait on the same helper at once, so each answer has to reach its own run by id.
    const ends = await Promise.all([
      helper.run(run("cat; pwd; echo $WORD; echo aside >&2", "input\0")),
      helper.run(run("sleep 0.1; echo why >&2; exit 3")),
      helper.run({ ...run(""), executable: "/nowhere" }),
    ]);
    expect(ends).toMatchObject([
      { output: "input\0/\nword\n", said: "aside\n", failure: "" },
      { output: "", said: "why\n", failure: expect.stringContaining("Command failed") },
      { failure: expect.stringContaining("ENOENT") },
    ]);
    // The shell's parent is the helper, so no answer comes, and the exit event fails this run with
    // the signal's name.
    expect(await helper.run(run("kill -9 $PPID"))).toMatchObject({
      failure: expect.stringContaining("SIGKILL"),
    });
    // The ended helper was forgotten, so this run forks a new one.
    expect(await helper.run(run("echo again"))).toMatchObject({ output: "again\n", failure: "" });
  },
);
