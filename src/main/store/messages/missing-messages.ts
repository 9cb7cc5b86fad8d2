import { sha256Hex } from "../../base/index.ts";
import { type MessageEnvelope, type NewMessage, terminalOf, turnIdOf } from "./envelope.ts";

/**
 * Tells which messages of a list a conversation lacks, so that a repeated import adds no second copies while
 * messages that were really said twice stay twice: equal ones are counted, not just found.
 */
export class StoredMessageIndex {
  readonly #ids = new Set<string>();
  readonly #stored = new Map<string, number>();
  readonly #incoming = new Map<string, number>();

  constructor(stored: readonly MessageEnvelope[]) {
    for (const envelope of stored) this.#add(envelope);
  }

  /** Asked once for each incoming message, in its stored form and in order; a missing one counts as stored. */
  takeIfMissing(envelope: NewMessage): boolean {
    if (envelope.id && this.#ids.has(envelope.id)) return false;
    const fingerprint = fingerprintOf(envelope);
    const incoming = (this.#incoming.get(fingerprint) ?? 0) + 1;
    this.#incoming.set(fingerprint, incoming);
    if ((this.#stored.get(fingerprint) ?? 0) >= incoming) return false;
    this.#add(envelope, fingerprint);
    return true;
  }

  #add(envelope: NewMessage, fingerprint = fingerprintOf(envelope)): void {
    if (envelope.id) this.#ids.add(envelope.id);
    this.#stored.set(fingerprint, (this.#stored.get(fingerprint) ?? 0) + 1);
  }
}

function fingerprintOf(message: NewMessage): string {
  const facts = {
    role: message.role || "assistant",
    content: message.content || "",
    files: message.files ?? null,
    turnId: turnIdOf(message),
    timestamp: message.timestamp || null,
    failed: Boolean(message.failed),
    terminal: terminalOf(message),
  };
  return sha256Hex(JSON.stringify(facts));
}
