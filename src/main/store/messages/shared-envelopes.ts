import type { Db } from "../db/index.ts";
import { type EnvelopeRow, type MessageEnvelope, readEnvelope } from "./envelope.ts";

/** Packed, a long answer takes some 10 KB. */
const MOST_BYTES = 1_000_000;

interface Known {
  readonly packed: Uint8Array | null;
  readonly envelope: MessageEnvelope;
}

/**
 * Every send looks at the same recent messages, and unpacking an answer with all its steps costs far more than
 * reading its row. So the envelopes of the latest looks are kept, each for as long as its stored bytes stay the same.
 */
export class SharedEnvelopes {
  /** Those that were looked at last come last. */
  readonly #known = new Map<string, Known>();
  #bytes = 0;

  read(db: Db, rows: readonly EnvelopeRow[]): MessageEnvelope[] {
    const found = rows.map((row) => {
      const known = this.#known.get(row.id);
      const isSame = known?.packed && row.envelope && Buffer.compare(known.packed, row.envelope) === 0;
      const envelope = isSame ? known.envelope : readEnvelope(db, row);
      this.#forget(row.id);
      this.#known.set(row.id, { packed: row.envelope, envelope });
      this.#bytes += row.envelope?.length ?? 0;
      return envelope;
    });
    const before = [...this.#known.keys()].slice(0, -rows.length);
    for (const id of before) {
      if (this.#bytes <= MOST_BYTES) break;
      this.#forget(id);
    }
    return found;
  }

  #forget(id: string): void {
    this.#bytes -= this.#known.get(id)?.packed?.length ?? 0;
    this.#known.delete(id);
  }
}
