/*
 * Runs real shell commands and plays the engine by hand: `ended` opens a call and drains the
 * streams, `tell` reports pieces of its result. Each test then checks when "close" reaches a
 * listener. The calls outlive a test, so each has a command line of its own.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { expect, test } from "vitest";
import { commandShells, notePiece } from "./whole-output.ts";

/** As the engine tells what it has put into the result of a call. */
const tell = (line: string, output: string, status = "running") =>
  notePiece({
    type: "tool",
    tool: "bash",
    callID: line,
    state: { status, input: { command: line }, metadata: { output } },
  } as never);

/** A command that has ended, and whose output the engine has read. */
async function ended(line: string): Promise<{ command: ChildProcess; isTold: () => boolean }> {
  commandShells.add("/bin/sh");
  // Opens the call without counting a piece. With no call for this line, the end would be told at
  // once.
  tell(line, "");
  const command = spawn("/bin/sh", ["-c", line]);
  let isTold = false;
  for (const stream of [command.stdout, command.stderr]) stream.on("readable", () => stream.read());
  command.on("close", () => {
    isTold = true;
  });
  await expect.poll(() => [command.exitCode, command.stdout.readableEnded]).toEqual([0, true]);
  return { command, isTold: () => isTold };
}

test("the end of a command is told when its whole output is in its own result", async () => {
  const line = "yes | head -c 900000";
  const { isTold } = await ended(line);
  // Every piece of it ends in the same way.
  for (const call of [line, "another", "another"]) tell(call, "y\ny\n");
  // Only one of the three pieces has this call's ID, so fewer are taken than were read.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(isTold()).toBe(false);
  // Brings the count to 101. The 500 ms below are shorter than the 1000 ms of silence that would
  // also release the end.
  for (let piece = 0; piece < 100; piece += 1) tell(line, "y\ny\n");
  await expect.poll(isTold, { timeout: 500 }).toBe(true);
});

test("nothing but the command's own output delays its end", async () => {
  // Renews the time of its own call alone, so the silence of the other still runs out.
  const chatty = setInterval(() => tell("yes", "y"), 50);
  const { isTold } = await ended("echo lost");
  await expect.poll(isTold, { timeout: 2000 }).toBe(true);
  clearInterval(chatty);
});

test.each([
  ["is stopped", (_line: string, command: ChildProcess) => expect(command.kill("SIGKILL")).toBe(true)],
  ["has a result", (line: string) => tell(line, "", "error")],
])("the end of a command that %s is told at once", async (why, stop) => {
  const line = `echo ${why}`;
  const { command, isTold } = await ended(line);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(isTold()).toBe(false);
  // By now `kill` is the replacement set at "close", which answers true though the process is
  // gone.
  stop(line, command);
  await expect.poll(isTold, { timeout: 500 }).toBe(true);
});
