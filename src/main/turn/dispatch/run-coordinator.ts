import type { RunCoordinator } from "../model/index.ts";

type Drain = Parameters<RunCoordinator["wake"]>[2];
type WakeAnswer = Awaited<ReturnType<RunCoordinator["wake"]>>;

interface Entry {
  active: Promise<WakeAnswer> | null;
  /** Only the latest wake is remembered: one drain takes care of all that came before it. */
  pending: { readonly admittedSeq: number; readonly drain: Drain } | null;
  /** Wakes up to here were stopped. It never goes back. */
  interruptBoundary: number;
}

const refusal = (error: string) => ({ ok: false, error });

export function createRunCoordinator(): RunCoordinator {
  const entries = new Map<string, Entry>();

  const entryOf = (key: string): Entry => {
    const entry = entries.get(key) ?? { active: null, pending: null, interruptBoundary: 0 };
    entries.set(key, entry);
    return entry;
  };

  const drainAll = async (key: string, entry: Entry): Promise<WakeAnswer> => {
    let ran = 0;
    for (let wake = entry.pending; wake; wake = entry.pending) {
      entry.pending = null;
      const { admittedSeq, drain } = wake;
      if (admittedSeq <= entry.interruptBoundary) continue;
      ran += 1;
      await drain({ key, admittedSeq });
    }
    return { ok: true, ran };
  };

  const startLoop = (key: string, entry: Entry): Promise<WakeAnswer> => {
    // The first drain waits for the next microtask, so that it finds its loop noted down.
    const loop = Promise.resolve()
      .then(() => drainAll(key, entry))
      .finally(() => {
        entry.active = null;
        // What came while a drain failed is not lost with it; whoever asked for it is told by that loop.
        if (entry.pending) startLoop(key, entry).catch(() => undefined);
      });
    entry.active = loop;
    return loop;
  };

  return {
    async wake(key, admittedSeq, drain) {
      if (!key) return refusal("NO_KEY");
      if (!Number.isInteger(admittedSeq) || admittedSeq <= 0) return refusal("INVALID_SEQ");
      if (typeof drain !== "function") return refusal("INVALID_DRAIN");
      const entry = entryOf(key);
      if (admittedSeq <= entry.interruptBoundary) return { ...refusal("STALE_WAKE"), stale: true };
      entry.pending = { admittedSeq, drain };
      if (!entry.active) return startLoop(key, entry);
      await entry.active;
      return { ok: true, joined: true };
    },

    interrupt(key, boundarySeq) {
      if (!key) return refusal("NO_KEY");
      const entry = entryOf(key);
      const pendingSeq = entry.pending?.admittedSeq ?? 0;
      const boundary = Number.isInteger(boundarySeq) ? Number(boundarySeq) : pendingSeq;
      entry.interruptBoundary = Math.max(entry.interruptBoundary, boundary);
      if (pendingSeq <= entry.interruptBoundary) entry.pending = null;
      return { ok: true, boundarySeq: entry.interruptBoundary };
    },

    isActive: (key) => Boolean(entries.get(key)?.active),
  };
}
