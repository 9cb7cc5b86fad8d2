import type { RuntimeSnapshot } from "../../../shared/channels/index.ts";
import type { RuntimeEvent, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { createRuntimeStore, type RuntimeStore } from "./runtime-store.ts";

/** A store whose main process is the test: it pushes events, and says how a conversation stands. */
export interface StoreBench {
  store: RuntimeStore;
  /** Pushes one batch, numbered after the last one. */
  push(...events: RuntimeEvent[]): void;
  /** The next event of the conversation "s". */
  event(type: RuntimeEventType, payload?: LooseRecord, turnId?: string | null): RuntimeEvent;
  /** Events that the page does not get. */
  lose(count: number): void;
  snapshot(parts?: Partial<RuntimeSnapshot>, recent?: RuntimeEvent[]): RuntimeSnapshot;
  /** What the main process answers when it is asked for a snapshot; rejects without one. */
  answer: { snapshot: RuntimeSnapshot | null };
  /** Lets the next frame come. */
  frames: () => void;
}

export const START = Date.parse("2025-01-01T10:00:00Z");

export function createStoreBench(activeSessionId: string | null = "s"): StoreBench {
  let seq = 0;
  let batchSeq = 0;
  const waiting: (() => void)[] = [];
  const answer: StoreBench["answer"] = { snapshot: null };
  const store = createRuntimeStore({
    activeSessionId: () => activeSessionId,
    readSnapshot: async () => {
      if (!answer.snapshot) throw new Error("no connection");
      return answer.snapshot;
    },
    schedule: (run) => waiting.push(run),
  });
  return {
    store,
    answer,
    push(...events) {
      batchSeq += 1;
      store.applyRuntimeBatch({ sessionId: "s", batchSeq, events });
    },
    event(type, payload = {}, turnId = "t1") {
      seq += 1;
      const event = { schemaVersion: 1, id: `e${seq}`, type, sessionId: "s", turnId, seq, payload };
      return { ...event, ts: START + seq * 1000, source: "test" } as RuntimeEvent;
    },
    lose(count) {
      seq += count;
      batchSeq += 1;
    },
    snapshot(parts = {}, recent = []) {
      const idle: RuntimeSnapshot = {
        ok: true,
        sessionId: "s",
        phase: "idle",
        turnId: null,
        canSend: true,
        canInterrupt: false,
        queueLength: 0,
        queue: [],
        outcomeUnknownTurns: [],
        runtime: { sessionId: "s", seq, batchSeq, recent },
        liveTurn: null,
        taskRun: null,
        taskLifecycles: [],
      };
      return { ...idle, ...parts };
    },
    frames() {
      for (const run of waiting.splice(0)) run();
    },
  };
}
