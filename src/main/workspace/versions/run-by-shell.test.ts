/*
 * Real commands go through runByShell, and their output, error text and failure are compared. Nine
 * run at once, none waiting for another's shell; then one kills the shell it runs under, and the
 * last must still be answered.
 */
import { expect, test } from "vitest";
import { runByShell } from "./run-by-shell.ts";

/**
 * The word arrives twice, as $WORD and as $1, since the "sh" before it becomes $0.
 */
const run = (command: string, input = "", word = "") => ({
  ...{ executable: "/bin/sh", command: ["-c", command, "sh", word], input },
  ...{ env: { PATH: process.env.PATH, WORD: word }, cwd: "/", timeout: 60_000 },
});

test.skipIf(process.platform !== "linux")(
  "programs get their words as they are and answer through the shell, and one that takes it down fails alone",
  async () => {
    const words = `-n it's $HOME \`id\` %s \\n\\0 "عقد" 合同 Łódź\nnext`;
    const lines = `${words}\n`;
    // A zero sends the first input through printf, while 200,000 characters exceed LONG_INPUT and
    // go to runProgram directly.
    const ends = await Promise.all([
      runByShell(run("cat; pwd; echo aside >&2", `${words}\0`)),
      runByShell(run(`printf '%s|%s' "$WORD" "$1"`, "", words)),
      runByShell(run("sleep 0.1; echo why >&2; exit 3")),
      runByShell({ ...run(""), executable: "/nowhere" }),
      runByShell({ ...run("sleep 60"), timeout: 100 }),
      runByShell(run("wc -c", "a\0".repeat(100_000))),
      // The shell hands over few lines in another way than many.
      runByShell(run("cat; pwd", lines)),
      runByShell(run("cat", lines.repeat(500))),
      runByShell(run("exit 4", lines.repeat(500))),
    ]);
    // With nothing on stderr, the failure names the status instead, as for "exit 4".
    expect(ends).toMatchObject([
      { output: `${words}\0/\n`, said: "aside\n", failure: "" },
      { output: `${words}|${words}`, failure: "" },
      { output: "", said: "why\n", failure: expect.stringContaining("Command failed") },
      { failure: expect.stringContaining("not found") },
      { failure: expect.stringContaining("100 ms") },
      { output: "200000\n", failure: "" },
      { output: `${lines}/\n`, said: "", failure: "" },
      { output: lines.repeat(500), said: "", failure: "" },
      { output: "", said: "", failure: expect.stringContaining("status 4") },
    ]);
    // $PPID is the shell that started this command. It does not return to the idle ones.
    expect(await runByShell(run("kill -9 $PPID"))).toMatchObject({
      failure: expect.stringContaining("SIGKILL"),
    });
    expect(await runByShell(run("echo again"))).toMatchObject({ output: "again\n", failure: "" });
  },
);
