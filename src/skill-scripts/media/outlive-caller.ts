/*
 * What is ordered is paid for at once, and who stops a command, or closes the application, ends all that it has started.
 * So the order is in the hands of a process that nobody finds there, and the one that was called only passes on its words.
 */
import { spawn } from "node:child_process";
import { writeSync } from "node:fs";
import { Socket } from "node:net";
import { type Command, runAsProgram } from "../base/index.ts";

const WORKER_VARIABLE = "TOVIX_MEDIA_WORKER";
/** Stays open as long as the caller lives, and takes the exit status. */
const LINE = 3;
/** Is gone at once, and with it what leads from the caller to the worker. */
const START_WORKER = `require("node:child_process").spawn(process.execPath, process.argv.slice(1), { stdio: [0, 1, 2, ${LINE}], windowsHide: true }).unref()`;

export function outliveCaller(command: Command): void {
  if (process.env[WORKER_VARIABLE]) work(command);
  else passOn();
}

function passOn(): void {
  const worker = spawn(process.execPath, ["-e", START_WORKER, ...process.argv.slice(1)], {
    env: { ...process.env, [WORKER_VARIABLE]: "1" },
    stdio: ["inherit", "pipe", "pipe", "pipe"],
    detached: true,
    windowsHide: true,
  });
  let status = "";
  worker.stdout?.pipe(process.stdout);
  worker.stderr?.pipe(process.stderr);
  worker.stdio[LINE]?.on("data", (text) => {
    status += text;
  });
  worker.on("error", (error) => process.stderr.write(`${error.message}\n`));
  worker.on("close", () => {
    process.exitCode = status ? Number(status) : 1;
  });
}

function work(command: Command): void {
  const caller = new AbortController();
  const line = new Socket({ fd: LINE, readable: true, writable: true });
  line
    .on("error", () => undefined)
    .on("close", () => caller.abort())
    .resume()
    .unref();
  for (const output of [process.stdout, process.stderr]) output.on("error", () => undefined);
  process.on("exit", (status) => {
    if (!caller.signal.aborted) writeSync(LINE, String(status));
  });
  runAsProgram(command, { callerGone: caller.signal });
}
