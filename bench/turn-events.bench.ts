/*
 * Sends 10,000 text deltas through the event bus in chunks of ten, first alone and then each
 * followed by an engine event. The sender notes when it emitted each event, and push looks up that
 * time to learn how long the first event of a batch has waited. After each chunk the event loop
 * gets a turn; the time from the chunk's start until then is the pause that is reported. Both runs
 * write to one store under different session names.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setImmediate } from "node:timers/promises";
import { RuntimeEventStore } from "../src/main/store/events/index.ts";
import { openMessageDatabase } from "../src/main/store/schema/index.ts";
import { RuntimeEventBus } from "../src/main/turn/index.ts";
import type { EventDraft } from "../src/shared/runtime-events/index.ts";

const DELTAS = 10_000;
/** The engine's stream brings several pieces at once. */
const PER_CHUNK = 10;

/** Sends a long answer through the bus, stored on disk, and watches how long the main loop and the page wait. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-turn-events-"));
  const db = openMessageDatabase(path.join(folder, "messages.db"));
  const store = new RuntimeEventStore(db);
  try {
    return [
      ...(await stream("text alone", store, [])),
      ...(await stream("text and engine events", store, ["process.event"])),
    ];
  } finally {
    db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function stream(name: string, store: RuntimeEventStore, beside: readonly EventDraft["type"][]) {
  const emitted: number[] = [];
  let batches = 0;
  let latest = 0;
  let longest = 0;
  const bus = new RuntimeEventBus({
    hasWindow: () => true,
    push: ({ events }) => {
      batches += 1;
      // Seqs count from 1 and the array from 0: the event with seq 21 left at emitted[20]. This
      // needs a session whose numbering starts at 1, so each run must have a name of its own.
      const oldest = emitted[(events[0]?.seq ?? 1) - 1] ?? 0;
      latest = Math.max(latest, performance.now() - oldest);
    },
    persistEvents: (sessionId, events) => store.appendRuntimeEvents(sessionId, events),
    loadLastSeq: (sessionId) => store.getLastRuntimeEventSeq(sessionId),
  });
  const start = performance.now();
  // Counts deltas only: with an engine event beside each, a chunk of ten emits twenty events.
  for (let sent = 0; sent < DELTAS; sent += PER_CHUNK) {
    const before = performance.now();
    for (let piece = 0; piece < PER_CHUNK; piece += 1) {
      for (const type of ["assistant.delta", ...beside] as const) {
        // Noted before the emit, so that the entry exists even if push is called within it.
        emitted.push(performance.now());
        bus.emit(name, { type, turnId: "turn", source: "orchestrator", payload: { text: "words " } });
      }
    }
    // Whatever leaves at the end of the work belongs to it.
    await Promise.resolve();
    longest = Math.max(longest, performance.now() - before);
    // Unlike a resolved promise, this lets timers and I/O run before the next chunk.
    await setImmediate();
  }
  const total = performance.now() - start;
  // The total is already taken, but a batch pushed here still counts in batches and latest.
  bus.flush();
  return [
    { name: `${DELTAS} deltas, ${name}, ms`, value: Math.round(total) },
    {
      name: `${name}: longest pause of the main loop, ms (goal: under 50)`,
      value: Number(longest.toFixed(1)),
    },
    { name: `${name}: latest event at the page, ms (goal: under 50)`, value: Number(latest.toFixed(1)) },
    { name: `${name}: batches`, value: batches },
  ];
}
