import type { Db } from "../db/index.ts";
import { type EnvelopeRow, type MessageEnvelope, readEnvelope } from "./envelope.ts";

/**
 * Every send looks at the same recent messages, and unpacking an answer with all its steps costs far more than
 * reading its row. So the envelopes of the last look are kept, each for as long as its stored bytes stay the same.
 */
export class SharedEnvelopes {
  #last = new Map<string, { readonly packed: Uint8Array | null; readonly envelope: MessageEnvelope }>();

  read(db: Db, rows: readonly EnvelopeRow[]): MessageEnvelope[] {
    const before = this.#last;
    this.#last = new Map();
    return rows.map((row) => {
      const known = before.get(row.id);
      const isSame = known?.packed && row.envelope && Buffer.compare(known.packed, row.envelope) === 0;
      const envelope = isSame ? known.envelope : readEnvelope(db, row);
      this.#last.set(row.id, { packed: row.envelope, envelope });
      return envelope;
    });
  }
}
