import { ChildProcess } from "node:child_process";
import type { Readable } from "node:stream";

const LOOK_EVERY_MS = 10;
/** Longer than the engine takes from one piece to the next. */
const SILENCE_MS = 1000;
/** Enough to know a piece by its end. */
const END_CHARS = 100;

/** Programs that run the commands of the assistant. */
export const commandShells = new Set<string>();

/** The end of what the result of each running command holds. */
const results = new Map<string, string>();
let lastTaken = 0;

/** Called for each piece of output that the engine has put into a result. */
export function outputTaken(callID: string, end: string): void {
  lastTaken = Date.now();
  results.set(callID, end);
}

export const forgetOutput = (callID: string): void => void results.delete(callID);

/** The end of what the engine has read from each stream. */
const read = new WeakMap<Readable, string>();

function watch(stream: Readable): void {
  const plainRead = stream.read;
  stream.read = (size) => {
    const piece: unknown = plainRead.call(stream, size);
    if (piece !== null) read.set(stream, String(piece).trimEnd().slice(-END_CHARS));
    return piece;
  };
}

const emit = ChildProcess.prototype.emit;
const ends = new WeakMap<ChildProcess, Promise<void>>();

/**
 * The engine reads a command's output faster than it puts it into the result, and stops when it hears that the command
 * has ended. Of a long output that leaves out the end, and the result says that it is whole. So the engine hears of the
 * end when it has taken everything.
 */
ChildProcess.prototype.emit = function (this: ChildProcess, event: string, ...details: unknown[]) {
  const tell = () => Reflect.apply(emit, this, [event, ...details]);
  if (!commandShells.has(this.spawnfile)) return tell();
  const streams = [this.stdout, this.stderr].flatMap((stream) => stream ?? []);
  if (event === "spawn") streams.forEach(watch);
  if (event !== "exit" && event !== "close") return tell();
  const end = (ends.get(this) ?? Promise.resolve()).then(() => allTaken(streams)).then(() => void tell());
  ends.set(this, end);
  return true;
};

async function allTaken(streams: readonly Readable[]): Promise<void> {
  const ended = Date.now();
  const isTaken = (stream: Readable) => {
    const end = read.get(stream);
    return !end || [...results.values()].some((result) => result.includes(end));
  };
  while (!streams.every(isTaken) && Date.now() - Math.max(ended, lastTaken) < SILENCE_MS)
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
}
