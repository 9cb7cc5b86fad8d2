import type { SaidHit } from "../../../shared/channels/index.ts";
import { type BlobStore, collectBlobRefs, externalize } from "../blobs/index.ts";
import type { Db } from "../db/index.ts";
import { BlobLinks } from "./blob-links.ts";
import {
  createdAtOf,
  ENVELOPE_COLUMNS,
  type EnvelopeRow,
  hotColumns,
  type MessageEnvelope,
  type MessageRole,
  messageText,
  type NewMessage,
  newMessageId,
  packEnvelope,
  readEnvelope,
  rowOfMessage,
  textOrNull,
  unpackEnvelope,
} from "./envelope.ts";
import { readFlag, writeFlag } from "./flags.ts";
import { StoredMessageIndex } from "./missing-messages.ts";
import {
  countMessages,
  indexMessagesByTime,
  type MessagePage,
  type PageOptions,
  type RecentMessage,
  readAll,
  readPage,
  readRecent,
  readStoredConversations,
  readSuperseded,
  readTurn,
  type StoredConversation,
} from "./pages.ts";
import { MessageRemoval } from "./removal.ts";
import { findSaid, forgetRemovedWords, type SaidOptions, type SearchHit, searchPreviews } from "./search.ts";
import { SharedEnvelopes } from "./shared-envelopes.ts";

/**
 * The messages of every conversation. Each call that writes is one transaction, or part of the caller's when
 * that holds one. Envelopes are answered in their stored form, with blob references for large inline data.
 */
export class MessageStore {
  readonly #db: Db;
  readonly #blobs: BlobStore;
  readonly #blobLinks: BlobLinks;
  readonly #removal: MessageRemoval;
  readonly #shared = new SharedEnvelopes();

  /** `db` is open and at its newest schema. */
  constructor(db: Db, blobs: BlobStore) {
    this.#db = db;
    this.#blobs = blobs;
    this.#blobLinks = new BlobLinks(db, blobs);
    this.#removal = new MessageRemoval(db, this.#blobLinks);
    indexMessagesByTime(db);
  }

  /** Fails, and stores nothing, when any conversation holds a message with this id. */
  append(sessionId: string, message: NewMessage): MessageEnvelope {
    return this.#db.transaction(() => this.#insert(sessionId, message))();
  }

  /** All or nothing; returns the number of messages. */
  bulkInsert(sessionId: string, messages: readonly NewMessage[]): number {
    return this.#db.transaction(() => {
      for (const message of messages) this.#insert(sessionId, message);
      return messages.length;
    })();
  }

  /** Inserts what the conversation doesn't hold yet, by id or by content; returns the number inserted. */
  bulkInsertMissing(sessionId: string, messages: readonly unknown[]): number {
    return this.#db.transaction(() => {
      const stored = new StoredMessageIndex(this.getAll(sessionId));
      let inserted = 0;
      for (const message of messages) {
        if (typeof message !== "object" || message === null || Array.isArray(message)) continue;
        // Compared as it would be stored: a message with images would else never be found again.
        const { envelope } = externalize(message as NewMessage, this.#blobs);
        if (!stored.takeIfMissing(envelope)) continue;
        this.#insertStored(sessionId, message, envelope, this.#freeId(envelope.id));
        inserted += 1;
      }
      return inserted;
    })();
  }

  count(sessionId: string): number {
    return countMessages(this.#db, sessionId);
  }

  /** Every conversation with messages, the last changed first. */
  listSessionSummaries(): StoredConversation[] {
    return readStoredConversations(this.#db);
  }

  /** Reads the page's messages only, whatever the length of the conversation. */
  getPage(sessionId: string, options: PageOptions = {}): MessagePage {
    return readPage(this.#db, sessionId, options, this.#shared);
  }

  /** The whole conversation: for model context and maintenance, not for showing it. */
  getAll(sessionId: string): MessageEnvelope[] {
    return readAll(this.#db, sessionId);
  }

  /** Reads the turn's messages only, whatever the length of the conversation. */
  getTurn(sessionId: string, turnId: string): MessageEnvelope[] {
    return readTurn(this.#db, sessionId, turnId);
  }

  getSuperseded(sessionId: string): MessageEnvelope[] {
    return readSuperseded(this.#db, sessionId);
  }

  getRecentWithSeq(sessionId: string, limit = 100): RecentMessage[] {
    return readRecent(this.#db, sessionId, limit);
  }

  getById(messageId: string): MessageEnvelope | null {
    const row = rowOfMessage(this.#db, messageId);
    return row ? readEnvelope(this.#db, row) : null;
  }

  firstOfRole(sessionId: string, role: MessageRole): MessageEnvelope | null {
    return this.#oneOfRole(sessionId, role, "ASC");
  }

  lastOfRole(sessionId: string, role: MessageRole): MessageEnvelope | null {
    return this.#oneOfRole(sessionId, role, "DESC");
  }

  textsOfRole(sessionId: string, role: MessageRole): string[] {
    const rows = this.#db.all<EnvelopeRow>(
      `SELECT ${ENVELOPE_COLUMNS} FROM messages WHERE session_id = ? AND +role = ? ORDER BY seq`,
      sessionId,
      role,
    );
    return rows.map((row) => messageText(readEnvelope(this.#db, row)));
  }

  hasTurnMessage(sessionId: string, turnId: string, role: MessageRole): boolean {
    const found = this.#db.get(
      "SELECT 1 FROM messages WHERE session_id = ? AND turn_id = ? AND role = ? LIMIT 1",
      sessionId,
      turnId,
      role,
    );
    return found !== undefined;
  }

  #oneOfRole(sessionId: string, role: MessageRole, order: "ASC" | "DESC"): MessageEnvelope | null {
    // The plus keeps the search on the conversation's own order: it ends at the first match.
    const row = this.#db.get<EnvelopeRow>(
      `SELECT ${ENVELOPE_COLUMNS} FROM messages WHERE session_id = ? AND +role = ? ORDER BY seq ${order} LIMIT 1`,
      sessionId,
      role,
    );
    return row ? readEnvelope(this.#db, row) : null;
  }

  /** Rewrites a message where it stands. An updater that answers no record leaves it as it was. Fails on a damaged one. */
  updateById(
    messageId: string,
    updater: (envelope: MessageEnvelope) => NewMessage | null | undefined,
  ): MessageEnvelope | null {
    return this.#db.transaction(() => {
      const row = rowOfMessage(this.#db, messageId);
      const answer = row && updater(unpackEnvelope(row));
      if (typeof answer !== "object" || answer === null || Array.isArray(answer)) return null;
      // Its character would go on telling what was withdrawn.
      if (answer.meta?.superseded === true) this.#removal.forgetMemoryOf(messageId);
      return this.#rewrite({ ...answer, id: messageId });
    })();
  }

  /** Removes the newest message, when a role is given only if it has that role. */
  removeLast(sessionId: string, role?: MessageRole): boolean {
    return this.#removal.removeLast(sessionId, role);
  }

  /** Removes the turn's first message and everything after it; returns the number of messages. */
  deleteFromTurn(sessionId: string, turnId: string): number {
    return this.#removal.deleteFromTurn(sessionId, turnId);
  }

  /** Empties a conversation that goes on. */
  clear(sessionId: string): void {
    this.#removal.clear(sessionId);
  }

  /** Removes all that a deleted conversation said, and keeps it from being imported again. */
  deleteConversation(sessionId: string): void {
    this.#removal.deleteConversation(sessionId);
  }

  search(text: string, limit?: number): SearchHit[] {
    return searchPreviews(this.#db, text, limit);
  }

  /** What was said, with a line of text: the latest place of each conversation, or all places of one. */
  findSaid(text: string, options: SaidOptions): Promise<SaidHit[]> {
    return findSaid(this.#db, text, options);
  }

  /** One short step. True as long as the search index may still hold words of removed messages. */
  forgetRemovedWords(): boolean {
    return forgetRemovedWords(this.#db);
  }

  meta(key: string): string | null {
    return readFlag(this.#db, key);
  }

  setMeta(key: string, value: string | number): void {
    writeFlag(this.#db, key, String(value));
  }

  /** Ends the store's own pending work. The database belongs to whoever opened it, who closes it after this. */
  close(): void {
    this.#blobLinks.removeReleasedFiles();
  }

  /** Copied conversations of earlier versions kept their ids; only one of them can have them here. */
  #freeId(wanted: unknown): string {
    const id = textOrNull(wanted);
    return id && !this.#db.get("SELECT 1 FROM messages WHERE id = ?", id) ? id : newMessageId();
  }

  #insert(sessionId: string, message: NewMessage): MessageEnvelope {
    const { envelope } = externalize(message, this.#blobs);
    return this.#insertStored(sessionId, message, envelope, textOrNull(message.id) ?? newMessageId());
  }

  /** `stored` is the message after its large data moved out; lists and search know it as it was said. */
  #insertStored(sessionId: string, message: NewMessage, stored: NewMessage, id: string): MessageEnvelope {
    const hot = hotColumns(message);
    const envelope = { ...stored, id } as MessageEnvelope;
    this.#db.run(
      `INSERT INTO messages (session_id, seq, id, role, turn_id, created_at, preview, failed, terminal, cost_usd,
         duration_ms, superseded, envelope_blob)
       VALUES (?, (SELECT COALESCE(MAX(seq), 0) + 1 FROM messages WHERE session_id = ?), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      sessionId,
      sessionId,
      id,
      hot.role,
      hot.turnId,
      createdAtOf(message),
      hot.preview,
      hot.failed,
      hot.terminal,
      hot.costUsd,
      hot.durationMs,
      hot.superseded,
      packEnvelope(envelope),
    );
    this.#blobLinks.add(id, collectBlobRefs(envelope));
    return envelope;
  }

  #rewrite(message: NewMessage & { id: string }): MessageEnvelope {
    const hot = hotColumns(message);
    const { envelope } = externalize(message as MessageEnvelope, this.#blobs);
    this.#blobLinks.set(message.id, collectBlobRefs(envelope));
    this.#db.run(
      `UPDATE messages SET role = ?, turn_id = ?, preview = ?, failed = ?, terminal = ?, cost_usd = ?,
         duration_ms = ?, superseded = ?, envelope_blob = ? WHERE id = ?`,
      hot.role,
      hot.turnId,
      hot.preview,
      hot.failed,
      hot.terminal,
      hot.costUsd,
      hot.durationMs,
      hot.superseded,
      packEnvelope(envelope),
      message.id,
    );
    return envelope;
  }
}
