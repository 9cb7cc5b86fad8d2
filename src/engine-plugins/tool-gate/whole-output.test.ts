import { spawn } from "node:child_process";
import { once } from "node:events";
import { expect, test } from "vitest";
import { commandShells, forgetOutput, outputTaken } from "./whole-output.ts";

test("the end of a command is told when its whole output is in the result", async () => {
  commandShells.add("/bin/sh");
  const command = spawn("/bin/sh", ["-c", "echo first; echo last"]);
  const order: string[] = [];
  command.stdout.on("readable", () => command.stdout.read());
  command.on("exit", () => order.push("told"));
  await expect.poll(() => [command.exitCode, command.stdout.readableEnded]).toEqual([0, true]);
  order.push("taken");
  outputTaken("call", "first\nlast\n");
  await once(command, "close");
  forgetOutput("call");
  expect(order).toEqual(["taken", "told"]);
});
