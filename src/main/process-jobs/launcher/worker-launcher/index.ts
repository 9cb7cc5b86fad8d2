/*
 * The second stage of a launch: runs the command, and leaves in the jobs folder what others need to follow it without
 * being its parent. Its output and the command's go to the job's logs.
 */

import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { FAILED_STEP } from "../../../../shared/engine-plugins/index.ts";
import { errorMessage } from "../../../base/index.ts";
import { startOf } from "../../environment.ts";
import { claimLaunch, type LaunchSpec, type TerminalMarker, writeJobRecord } from "../../job-files.ts";
import { readRange } from "../../job-logs.ts";
import { enforceLogQuota } from "../../log-policy.ts";
import { captureProcessIdentity, createWeakProcessIdentity } from "../../process-identity.ts";
import { OpenPorts } from "./open-ports.ts";

type CommandEnd = Pick<TerminalMarker, "workerPid" | "exitCode" | "signal" | "error">;

const MOST_ERROR_CHARS = 2000;
const HEARTBEAT_MS = 2000;
const PORTS_LOOK_MS = 250;
/** They come to the whole group, and are meant for the command. The launcher stays to record what became of it. */
const OUTLIVED_SIGNALS = ["SIGTERM", "SIGINT", "SIGHUP", "SIGQUIT", "SIGUSR1", "SIGUSR2"];

const [specPath] = process.argv.slice(2);
if (!specPath) process.exit(125);

const { env, ...spec }: LaunchSpec = JSON.parse(readFileSync(specPath, "utf8"));
const { launchNonce, heartbeatPath } = spec;
const stamp = { version: 1, launchNonce, launcherPid: process.pid } as const;
writeJobRecord(specPath, spec, { isExpendable: true });

writeHeartbeat();
setInterval(() => {
  attempt(writeHeartbeat);
  // While the application is closed nobody else keeps a talkative command from filling the disk.
  for (const log of [spec.stdoutPath, spec.stderrPath]) attempt(() => enforceLogQuota(log));
}, HEARTBEAT_MS).unref();
const identity = captureProcessIdentity(process.pid, spec) ?? createWeakProcessIdentity(process.pid, spec);
// The marker comes first: whoever finds the claim taken relies on it.
writeJobRecord(spec.startMarkerPath, { ...identity, heartbeatPath });
if (!claimLaunch(spec.claimPath, "run")) process.exit(1);

let openPorts: OpenPorts | undefined;
const ending = runCommand();
const looking = setInterval(() => attempt(() => openPorts?.update()), PORTS_LOOK_MS);
for (const signal of OUTLIVED_SIGNALS) process.on(signal, () => undefined);
const end = await ending;
clearInterval(looking);
openPorts?.close();
attempt(() => writeJobRecord(spec.markerPath, { ...stamp, ...end, completedAt: Date.now() }));
process.exitCode = end.exitCode ?? 1;

function writeHeartbeat(): void {
  writeJobRecord(heartbeatPath, { ...stamp, observedAt: Date.now() }, { isExpendable: true });
}

/** A record that cannot be written must not end the launcher: readers have rules for one that is missing. */
function attempt(write: () => void): void {
  try {
    write();
  } catch (error) {
    console.error(`[worker-launcher] ${errorMessage(error)}`);
  }
}

/**
 * A shell answers with the end of its last step alone, and has told in the log which others have failed. One whose end a pipe hides counts
 * as that of the command. After any other the command has gone on by its own words, so the model judges what that means.
 */
function endOfLine(): Pick<CommandEnd, "exitCode" | "error"> {
  const { text } = readRange(spec.stderrPath, { isWhole: true });
  const failed = text.split("\n").filter((line) => FAILED_STEP.test(line));
  if (failed.length === 0) return { exitCode: 0, error: null };
  const error = `The command went on to its end, but these steps failed: ${failed.join(" ")}`;
  const [code = "0"] = failed.findLast(isBeforePipe)?.match(/\d+/) ?? [];
  return { exitCode: Number(code), error: error.slice(0, MOST_ERROR_CHARS) };
}

/** The shell sets the spaces of a step in its own way, and of brackets says only that they stand before a pipe. */
function isBeforePipe(told: string): boolean {
  const [, step] = /^\[exit code \d+: (.*)\]$/.exec(told) ?? [];
  const withoutSpaces = (words: string) => words.replace(/\s/g, "");
  const line = withoutSpaces([spec.command, ...spec.args].join(" ")).replaceAll("||", ";");
  return !step || line.includes(`${withoutSpaces(step)}|`);
}

function runCommand(): Promise<CommandEnd> {
  return new Promise<CommandEnd>((resolve, reject) => {
    const own = { TOVIX_LONG_TASK_LAUNCH_NONCE: launchNonce };
    const { command, args, ...start } = startOf({ ...spec, ...(env && { env }) }, own);
    const worker = spawn(command, args, {
      ...start,
      cwd: spec.cwd,
      stdio: "inherit",
      windowsHide: true,
    });
    const enter = spec.launch?.enterNetwork ?? [];
    if (worker.pid && enter.length) openPorts = new OpenPorts(worker.pid, enter);
    worker.once("error", reject);
    worker.once("exit", (code, signal) => {
      const { exitCode, error } = code === 0 ? endOfLine() : { exitCode: code, error: null };
      if (exitCode && spec.launch?.note) console.error(spec.launch.note);
      resolve({ workerPid: worker.pid ?? null, exitCode, signal, error });
    });
  }).catch((error) => ({
    workerPid: null,
    exitCode: null,
    signal: null,
    error: errorMessage(error).slice(0, MOST_ERROR_CHARS),
  }));
}
