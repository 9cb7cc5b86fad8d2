/*
 * Compares the processor time of two jobs of 10,000 pieces each: sending them through the event
 * bus into a database, and looking up two task records for each. Either job runs twice and only
 * the second run counts, so both are measured warm. The last figure is the lookup's share of the
 * cost of a piece.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { RuntimeEventStore } from "../src/main/store/events/index.ts";
import { openMessageDatabase } from "../src/main/store/schema/index.ts";
import { TurnRecords } from "../src/main/tasks/task-turn.ts";
import { RuntimeEventBus } from "../src/main/turn/index.ts";
import { createTurnState, factsOf, taskTurnOf } from "../src/main/turn/model/index.ts";
import { type Figure, rounded } from "./figures.ts";

const PIECES = 10_000;
const PER_CHUNK = 10;

/** All that the tasks do for a streamed piece is to name the task that it is stamped with. */
export async function run(): Promise<Figure[]> {
  const piece = await processorTime(streamPieces);
  const lookup = await processorTime(lookUpTasks);
  return rounded(
    [
      { name: "a streamed piece, numbered and stored, µs of processor time", value: piece },
      { name: "finding its task run and task core, µs", value: lookup },
      { name: "  in percent of the piece (goal: under 10)", value: (lookup / piece) * 100 },
    ],
    2,
  );
}

/**
 * cpuUsage gives microseconds for all threads of the process, so time spent waiting for the disk
 * is left out. A second run that uses 250,000 µs comes to 25 µs a piece.
 */
async function processorTime(work: () => unknown): Promise<number> {
  await work();
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  return (user + system) / PIECES;
}

/**
 * Each run has a database of its own, so the second starts as empty as the first. Opening and
 * removing it is part of the measured work, spread over all pieces.
 */
async function streamPieces(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-task-runs-"));
  const db = openMessageDatabase(path.join(folder, "messages.db"));
  const store = new RuntimeEventStore(db);
  const bus = new RuntimeEventBus({
    hasWindow: () => false,
    push: () => undefined,
    persistEvents: (sessionId, events) => store.appendRuntimeEvents(sessionId, events),
  });
  for (let sent = 1; sent <= PIECES; sent += 1) {
    bus.emit("s", { type: "assistant.delta", turnId: "turn", payload: { text: "words " } });
    // Gives pending microtasks a turn after every tenth piece, as happens between the chunks of a
    // stream.
    if (sent % PER_CHUNK === 0) await Promise.resolve();
  }
  // Must come before the close, because events that still wait are written to db.
  bus.flush();
  db.close();
  rmSync(folder, { recursive: true, force: true });
}

function lookUpTasks(): void {
  const state = Object.assign(createTurnState("s"), { turnId: "turn" });
  const [runs, cores] = [new TurnRecords<string>(), new TurnRecords<string>()];
  runs.keep("s", () => taskTurnOf(state), "run");
  cores.keep("s", () => factsOf(state), "core");
  // Testing the values gives the lookups a use, so they cannot be optimised away, and a missing
  // task ends the run instead of being timed.
  for (let piece = 0; piece < PIECES; piece += 1)
    if (!runs.get("s") || !cores.get("s")) throw new Error("The turn has lost its task.");
}
