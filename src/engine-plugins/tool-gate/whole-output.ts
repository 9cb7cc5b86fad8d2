import { ChildProcess } from "node:child_process";
import type { Readable } from "node:stream";
import type { Part } from "@opencode-ai/sdk";
import { textOf } from "../../shared/values/index.ts";

const LOOK_EVERY_MS = 10;
/** Longer than the engine takes from one piece to the next. */
const SILENCE_MS = 1000;

/** Programs that run the commands of the assistant. */
export const commandShells = new Set<string>();

interface RunningCommand {
  readonly line: string;
  /** The pieces of output that the engine has put into the result. */
  taken: number;
  takenAt: number;
  /** Its process is gone, and the engine may still be busy with the output. */
  hasEnded: boolean;
}

/** By their calls. */
const running = new Map<string, RunningCommand>();

/** The engine tells of each piece that it has put into a result. */
export function notePiece(part: Part): void {
  if (part.type !== "tool" || part.tool !== "bash") return;
  const { callID, state } = part;
  if (state.status !== "running") return void running.delete(callID);
  const line = textOf(state.input.command);
  const command = running.get(callID) ?? { line, taken: 0, takenAt: 0, hasEnded: false };
  running.set(callID, command);
  if (!textOf(state.metadata?.output)) return;
  command.taken++;
  command.takenAt = Date.now();
}

/** How many pieces the engine has read from each stream. */
const read = new WeakMap<Readable, number>();

function watch(stream: Readable): void {
  const plainRead = stream.read;
  stream.read = (size) => {
    const piece: unknown = plainRead.call(stream, size);
    if (piece !== null) read.set(stream, (read.get(stream) ?? 0) + 1);
    return piece;
  };
}

const emit = ChildProcess.prototype.emit;

/**
 * The engine reads a command's output faster than it puts it into the result, and stops when it hears that the command
 * has ended. Of a long output that leaves out the end, and the result says that it is whole. So the engine hears of the
 * end when it has taken everything.
 */
ChildProcess.prototype.emit = function (this: ChildProcess, event: string, ...details: unknown[]) {
  const tell = () => Reflect.apply(emit, this, [event, ...details]);
  if (!commandShells.has(this.spawnfile)) return tell();
  if (event === "spawn") streamsOf(this).forEach(watch);
  if (event !== "close") return tell();
  const stop = new AbortController();
  // The time limit of the command may pass meanwhile, or the user stops it. The engine drops the whole result when it
  // cannot kill the process.
  this.kill = () => {
    stop.abort();
    return true;
  };
  void allTaken(this, stop.signal).then(tell);
  return true;
};

const streamsOf = ({ stdout, stderr }: ChildProcess) => [stdout, stderr].flatMap((stream) => stream ?? []);

async function allTaken(process: ChildProcess, stop: AbortSignal): Promise<void> {
  const endedAt = Date.now();
  const pieces = streamsOf(process).reduce((sum, stream) => sum + (read.get(stream) ?? 0), 0);
  const [callID = "", command] =
    [...running].find(([, { line, hasEnded }]) => !hasEnded && process.spawnargs.includes(line)) ?? [];
  if (!command) return;
  command.hasEnded = true;
  const isWaitedFor = () => command.taken < pieces && running.has(callID) && !stop.aborted;
  while (isWaitedFor() && Date.now() - Math.max(endedAt, command.takenAt) < SILENCE_MS)
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
}
