/*
 * Compares three ways of writing 10,000 text deltas to one database: an event a call, twenty
 * events a call, and a bare insert for each row. The ways run one after another and are kept apart
 * by session id, each numbering its rows from 1. Each run yields a total and its longest step,
 * which become two figures.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { RuntimeEventStore } from "../src/main/store/events/index.ts";
import { openMessageDatabase } from "../src/main/store/schema/index.ts";

const DELTAS = 10_000;
/** About what one delta of a model brings: the whole answer has 60,000 characters. */
const TEXT = "words ";

type Timing = { total: number; longest: number };

/** Folds a long answer's text deltas, one call an event and in batches as the bus sends them, beside plain SQL. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-events-"));
  const db = openMessageDatabase(path.join(folder, "messages.db"));
  const store = new RuntimeEventStore(db);
  // The timestamp is just the seq, so the events are the same in each run and no clock is read for
  // them.
  const delta = (session: string, seq: number) => ({
    id: `${session}_${seq}`,
    type: "assistant.delta",
    turnId: "turn",
    seq,
    ts: seq,
    source: "orchestrator",
    payload: { text: TEXT },
  });
  // The payload is pasted together without escaping, which works only while TEXT holds no quotes,
  // backslashes or control characters.
  const insertPlainly = (seq: number) =>
    db.run(
      `INSERT INTO runtime_events (session_id, seq, id, turn_id, type, source, ts, payload_json)
       VALUES ('plain', ?, ?, 'turn', 'assistant.delta', 'orchestrator', ?, ?)`,
      seq,
      `plain_${seq}`,
      seq,
      `{"text":"${TEXT}"}`,
    );
  try {
    const single = time(DELTAS, (step) => store.appendRuntimeEvents("single", [delta("single", step)]));
    // 10,000 / 20 gives 500 calls. Steps count from 1, so step 1 carries seq 1 to 20 and step 500
    // carries 9,981 to 10,000, without gaps or repeats.
    const batch = time(DELTAS / 20, (step) =>
      store.appendRuntimeEvents(
        "batch",
        Array.from({ length: 20 }, (_, index) => delta("batch", (step - 1) * 20 + index + 1)),
      ),
    );
    const plain = time(DELTAS, insertPlainly);
    return [
      ...show(`fold ${DELTAS} text deltas, one a call`, single),
      ...show(`fold ${DELTAS} text deltas, 20 a call`, batch),
      ...show(`insert ${DELTAS} rows with plain SQL`, plain),
    ];
  } finally {
    // Closed before its folder is removed, since some systems refuse to delete an open file.
    db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Calls the step with 1, 2 and so on up to steps, because the callers use the number as a seq. The
 * clock is also read around each step, a small cost that the total contains for all three ways
 * alike.
 */
function time(steps: number, step: (number: number) => void): Timing {
  const start = performance.now();
  let longest = 0;
  for (let number = 1; number <= steps; number += 1) {
    const before = performance.now();
    step(number);
    longest = Math.max(longest, performance.now() - before);
  }
  return { total: performance.now() - start, longest };
}

/** The main loop stands still for a step: none may take 50 ms. */
function show(name: string, { total, longest }: Timing): { name: string; value: number }[] {
  return [
    { name: `${name}, ms`, value: Math.round(total) },
    { name: `${name}, longest step, ms`, value: Number(longest.toFixed(1)) },
  ];
}
