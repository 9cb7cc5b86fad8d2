import type { BlobRef } from "../../../shared/records/index.ts";
import { getLogger } from "../../base/index.ts";
import { type BlobStore, holdBlob } from "../blobs/index.ts";
import type { Db } from "../db/index.ts";

const log = getLogger("messages");

/**
 * Which message holds which blob, and how many holders a blob has. Called inside the transaction that changes
 * the messages.
 *
 * A blob's file outlives its last holder until that transaction has committed. Transactions are synchronous,
 * so the next microtask runs after the outermost one, and the catalogue then tells how it ended: a row that
 * came back, by a rollback or because somebody stored the content again, keeps its file.
 */
export class BlobLinks {
  readonly #db: Db;
  readonly #blobs: BlobStore;
  readonly #released = new Set<string>();

  constructor(db: Db, blobs: BlobStore) {
    this.#db = db;
    this.#blobs = blobs;
  }

  /** Makes the message's links exactly the given references. */
  set(messageId: string, refs: ReadonlyMap<string, BlobRef>): void {
    const held = this.#db.all<{ hash: string }>(
      "SELECT hash FROM message_blobs WHERE message_id = ?",
      messageId,
    );
    const dropped = held.filter(({ hash }) => !refs.has(hash));
    this.add(messageId, refs);
    for (const { hash } of dropped) {
      this.#db.run("DELETE FROM message_blobs WHERE message_id = ? AND hash = ?", messageId, hash);
      this.#release(hash, 1);
    }
  }

  add(messageId: string, refs: ReadonlyMap<string, BlobRef>): void {
    const link = "INSERT OR IGNORE INTO message_blobs (message_id, hash) VALUES (?, ?)";
    for (const [hash, { bytes, mime }] of refs)
      holdBlob(this.#db, { hash, bytes, mime }, () => this.#db.run(link, messageId, hash));
  }

  /** Drops the links of a conversation's messages from `fromSeq` on, before those are deleted. */
  dropFrom(sessionId: string, fromSeq: number): void {
    const held = this.#db.all<{ hash: string; links: number }>(
      `SELECT hash, COUNT(*) AS links FROM messages JOIN message_blobs ON message_id = id
       WHERE session_id = ? AND seq >= ? GROUP BY hash`,
      sessionId,
      fromSeq,
    );
    if (held.length === 0) return;
    this.#db.run(
      "DELETE FROM message_blobs WHERE message_id IN (SELECT id FROM messages WHERE session_id = ? AND seq >= ?)",
      sessionId,
      fromSeq,
    );
    for (const { hash, links } of held) this.#release(hash, links);
  }

  /** Removes the files that nobody holds any more. Happens by itself; called before the database is closed. */
  removeReleasedFiles(): void {
    const released = [...this.#released];
    this.#released.clear();
    if (released.length === 0) return;
    try {
      // The write lock keeps another process from storing the same content between the look and the removal.
      this.#db.transaction(() => {
        for (const hash of released)
          if (!this.#db.get("SELECT 1 FROM blobs WHERE hash = ?", hash)) this.#blobs.remove(hash);
      })();
    } catch (error) {
      log.warn("released blob files stay until the next clean-up of the blob folder: %s", error);
    }
  }

  #release(hash: string, links: number): void {
    this.#db.run("UPDATE blobs SET refcount = refcount - ? WHERE hash = ?", links, hash);
    if (this.#db.run("DELETE FROM blobs WHERE hash = ? AND refcount <= 0", hash).changes === 0) return;
    if (this.#released.size === 0) queueMicrotask(() => this.removeReleasedFiles());
    this.#released.add(hash);
  }
}
