/* The headless runner: has one run done by the workbench, writes its events, and ends with its exit code. */
import type { IncomingMessage } from "node:http";
import { createInterface } from "node:readline";
import {
  EXIT_CODES,
  UNATTENDED_RUN_ROUTE,
  type UnattendedEnd,
  type UnattendedLine,
} from "../../shared/control/index.ts";
import { errorMessage, textOf } from "../../shared/values/index.ts";
import { askServer, type ControlAddress, readAnswer, sendRequest } from "../control-request.ts";
import { encodeRuntimeEvent, normalizeRuntimeEvent } from "../events.ts";
import { type CommandLine, readCommandLine, USAGE } from "./command-line.ts";
import { findWorkbench } from "./find-workbench.ts";

/**
 * Limits the search for a workbench, with all its repetitions, but not the run that follows.
 */
const START_MS = 60_000;
/** After an interrupt, how long the turn's own last events are waited for. */
const LAST_EVENTS_MS = 3_000;

/** The workbench stops the turn of a runner that hangs up. */
const hangUp = new AbortController();
/**
 * Set when the workbench names the turn that is followed. Until then an interrupt has nothing to
 * cancel, and `main` reports an error as a failed start.
 */
let cancelTurn: (() => Promise<unknown>) | undefined;

/**
 * With a turn under way, asks the workbench to cancel it and keeps reading for up to three
 * seconds, so that its last events still get through. Without one, or when the cancelling fails,
 * it hangs up right away. The timer is unreferenced so as not to hold up a process that is done
 * sooner.
 */
function interrupt(): void {
  cancelTurn?.().catch(() => hangUp.abort());
  setTimeout(() => hangUp.abort(), cancelTurn ? LAST_EVENTS_MS : 0).unref();
}

/** A workbench that is just ending drops the request before it answers, and has then done nothing. */
async function openRun({ run }: CommandLine): Promise<[ControlAddress, IncomingMessage]> {
  const starting = new AbortController();
  const timer = setTimeout(() => starting.abort(), START_MS);
  hangUp.signal.addEventListener("abort", () => starting.abort());
  try {
    for (;;) {
      const server = await findWorkbench(starting.signal);
      // Gets `hangUp` and not `starting`: running out of start time ends the search, but not a
      // request already sent. A failed request becomes null and leads to a new search.
      const response = await sendRequest(server, UNATTENDED_RUN_ROUTE, run, hangUp.signal).catch(() => null);
      if (response) return [server, response];
      // Leaves the loop before `findWorkbench` starts one more process in vain.
      starting.signal.throwIfAborted();
    }
  } catch (error) {
    // A hang-up aborts `starting` as well and so gets this message too, but `main` checks `hangUp`
    // first and reports a cancelled run.
    throw starting.signal.aborted ? new Error("The workbench did not answer.") : error;
  } finally {
    clearTimeout(timer);
  }
}

async function follow(commandLine: CommandLine): Promise<UnattendedEnd> {
  const { streamsJson } = commandLine;
  const [server, response] = await openRun(commandLine);
  if (response.statusCode !== 200) await readAnswer(response);
  // Used only without `--stream-json`. A later completed turn replaces the text of an earlier one,
  // and it is printed only once the end line has come.
  let answer = "";
  for await (const written of createInterface({ input: response })) {
    if (!written) {
      // Fails once whoever reads the events is gone.
      if (streamsJson) process.stdout.write("\n");
      continue;
    }
    const line = JSON.parse(written) as UnattendedLine;
    if ("following" in line) cancelTurn = () => askServer(server, "/v1/cancel", line.following);
    else if ("event" in line) {
      const event = normalizeRuntimeEvent(line.event);
      if (streamsJson) process.stdout.write(encodeRuntimeEvent(event));
      else if (event.type === "turn.completed") answer = textOf(event.payload.assistant);
    } else {
      if (answer) process.stdout.write(`${answer}\n`);
      return line.end;
    }
  }
  // Reached when the response closes without an end line, so a run cut short never passes for a
  // finished one.
  throw new Error("The connection ended.");
}

async function main(): Promise<UnattendedEnd> {
  let commandLine: CommandLine;
  try {
    commandLine = readCommandLine(process.argv.slice(2), process.env);
  } catch (error) {
    return { exitCode: EXIT_CODES.USAGE, reason: `${errorMessage(error)}\n\n${USAGE}` };
  }
  if (commandLine.wantsHelp) return { exitCode: EXIT_CODES.SUCCESS, reason: USAGE };
  return follow(commandLine).catch((error: unknown) => {
    // Comes first because a hang-up makes the pending calls fail, and their errors would otherwise
    // read as a lost workbench.
    if (hangUp.signal.aborted) return { exitCode: EXIT_CODES.CANCELLED, reason: "CANCELLED" };
    const reason = cancelTurn
      ? "The workbench ended during the run. Its conversation shows how far the turn came."
      : errorMessage(error);
    return { exitCode: EXIT_CODES.RUNTIME_UNAVAILABLE, reason };
  });
}

// Registered before `main` runs, since a signal during the start would otherwise end the process
// without its exit code.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, interrupt);
process.stdout.on("error", () => hangUp.abort());
const { exitCode, reason } = await main();
if (reason) process.stderr.write(`${reason}\n`);
// Set instead of calling `process.exit`, which could cut off output still on its way into a pipe.
process.exitCode = exitCode;
