/*
 * Reads and changes the stored messages of a conversation and keeps its session record and the
 * index in step. Reads and changes that start from a session go through `#open`, which runs the
 * import before handing out the store; `clear` and `find` go to the store directly. Appends and
 * rewrites finish in `#changed`, which recounts, while `deleteFromTurn` and `popLast` finish in
 * `#shortened`, which also saves the index at once. An answer that cannot be written yet waits in
 * `#keptAnswers`, and `all`, `last` and the newest page put it after the stored messages.
 */
import { randomUUID } from "node:crypto";
import type { Attachment, MessageMeta, StoredTurnRecord } from "../../shared/records/index.ts";
import { errorMessage, getLogger, isPlainRecord } from "../base/index.ts";
import type { MessageEnvelope, MessagePage, MessageRole, PageOptions } from "../store/index.ts";
import { forgetSideFiles } from "./discard.ts";
import { clearResumeLink } from "./resume-links.ts";
import type { SessionContext } from "./session-context.ts";
import { type SessionRecord, touch } from "./session-record.ts";

/**
 * `newEnvelope` drops falsy fields, so a null `turnId` is the same as none, and an empty `id` gets
 * a generated one.
 */
export interface MessageExtra {
  id?: string;
  turnId?: string | null;
  failed?: boolean;
  meta?: MessageMeta | null;
  record?: StoredTurnRecord | null;
}

export type PageRequest = Omit<PageOptions, "before"> & { before?: unknown };

export type ConversationPage =
  | ({ ok: true; sessionId: string; projectId: string } & MessagePage)
  | {
      ok: false;
      error: "NOT_FOUND";
      sessionId: string | null;
      conversation: [];
      total: 0;
      hasMore: false;
      before: 0;
      nextBefore: 0;
    };

/**
 * A plain value replaces the whole meta, it is not merged. A function may give null or undefined
 * to leave the message alone.
 */
export type MetaUpdater =
  MessageMeta | ((meta: MessageMeta, message: MessageEnvelope) => MessageMeta | null | undefined);

/** Null leaves the message as it is. */
export type MessageUpdater = (message: MessageEnvelope) => MessageEnvelope | null;

/** The stored messages of conversations. The catalogue's counts and times follow every change. */
export class ConversationMessages {
  readonly #context: SessionContext;
  /** Answers that wait for room on the disk, by conversation. Nothing is stored before them, so they are the last. */
  readonly #keptAnswers = new Map<string, Set<MessageEnvelope>>();

  constructor(context: SessionContext) {
    this.#context = context;
  }

  append(
    session: SessionRecord,
    role: MessageRole,
    content: string,
    files?: readonly Attachment[] | null,
    extra: MessageExtra = {},
  ): void {
    // If this throws, `#changed` is not reached, and the record keeps its count and time.
    this.#open(session).append(session.id, newEnvelope(role, content, files, extra));
    this.#changed(session);
  }

  appendAnswer(session: SessionRecord, content: string, extra: MessageExtra): void {
    // Built once, before any attempt, so a late write stores the same id and timestamp that
    // readers saw meanwhile.
    const answer = newEnvelope("assistant", content, null, extra);
    const store = this.#open(session);
    const kept = this.#keptAnswers.get(session.id) ?? new Set();
    // Registered before the write: if the callback runs inside `writeOrKeep`, adding the answer
    // afterwards would leave a stored one listed twice.
    this.#keptAnswers.set(session.id, kept.add(answer));
    // Several answers can wait together: of two, the first to go leaves the map entry with one,
    // the second removes the entry.
    const forget = () => {
      kept.delete(answer);
      if (kept.size === 0) this.#keptAnswers.delete(session.id);
    };
    try {
      this.#context.stores().db.writeOrKeep(
        () => store.append(session.id, answer),
        () => {
          forget();
          this.#changed(session);
        },
      );
    } catch (error) {
      // The caller learns of the failure, so the answer must not go on being shown as if it were
      // waiting.
      forget();
      throw error;
    }
  }

  updateMeta(session: SessionRecord, messageId: string, updater: MetaUpdater): MessageEnvelope | null {
    return this.rewrite(session, messageId, (message) => {
      const meta = typeof updater === "function" ? updater(message.meta ?? {}, message) : updater;
      return isPlainRecord(meta) ? { ...message, meta } : null;
    });
  }

  /**
   * The id alone picks the message, and `session` is the record whose count and time follow, so
   * the two must belong together. When nothing was updated, the record stays untouched.
   */
  rewrite(session: SessionRecord, messageId: string, updater: MessageUpdater): MessageEnvelope | null {
    const updated = this.#open(session).updateById(messageId, updater);
    if (!updated) return null;
    this.#changed(session);
    return updated;
  }

  /** Rewinds the conversation to before a turn; gives the number of messages that went. */
  deleteFromTurn(session: SessionRecord, turnId: string): number {
    const removed = this.#open(session).deleteFromTurn(session.id, turnId);
    // Nothing went, so the checkpoints still fit and neither the time nor the index changes.
    if (removed === 0) return 0;
    this.#dropWorldBookCheckpoints(session);
    this.#shortened(session);
    return removed;
  }

  /** Removes the newest message if it has this role. */
  popLast(session: SessionRecord, role: MessageRole): boolean {
    if (!this.#open(session).removeLast(session.id, role)) return false;
    this.#shortened(session);
    return true;
  }

  all(session: SessionRecord): MessageEnvelope[] {
    return [...this.#open(session).getAll(session.id), ...this.#kept(session)];
  }

  ofTurn(session: SessionRecord, turnId: string): MessageEnvelope[] {
    return this.#open(session).getTurn(session.id, turnId);
  }

  find(messageId: string): MessageEnvelope | null {
    return this.#context.stores().messages.getById(messageId);
  }

  page(session: SessionRecord, options: PageRequest): ConversationPage {
    // Anything but an integer asks for the newest page: "40", 1.5 and undefined all become null.
    const before = Number.isInteger(options.before) ? Number(options.before) : null;
    const page = this.#open(session).getPage(session.id, { ...options, before });
    // Taken before the kept answers are added, because the record counts stored messages: with one
    // stored and one kept, it says 1 and the page says 2.
    session.messageCount = page.total;
    const kept = this.#kept(session);
    // Kept answers are the newest, so a page further back gets none of them, though its total
    // includes them.
    if (before === null) page.conversation.push(...kept);
    page.total += kept.length;
    return { ok: true, sessionId: session.id, projectId: session.projectId, ...page };
  }

  last(session: SessionRecord): MessageEnvelope | null {
    // One stored message is enough, since a kept answer, if there is one, comes after it and wins.
    const stored = this.#open(session).getPage(session.id, { limit: 1 }).conversation;
    return [...stored, ...this.#kept(session)].at(-1) ?? null;
  }

  lastOfUser(session: SessionRecord): MessageEnvelope | null {
    return this.#open(session).lastOfRole(session.id, "user");
  }

  firstOfUser(session: SessionRecord): MessageEnvelope | null {
    return this.#open(session).firstOfRole(session.id, "user");
  }

  textsOfUser(session: SessionRecord): string[] {
    return this.#open(session).textsOfRole(session.id, "user");
  }

  hasTurnMessage(session: SessionRecord, turnId: string, role: MessageRole): boolean {
    return this.#open(session).hasTurnMessage(session.id, turnId, role);
  }

  /** Empties a conversation that goes on. Nothing old is imported into it, and no engine session continued. */
  clear(session: SessionRecord): void {
    // Bypasses `#open`, which would run the import first. It also comes first, so a failure here
    // leaves the record, the resume link and the side files as they were.
    this.#context.stores().messages.clear(session.id);
    delete session.messages;
    session.messageCount = 0;
    clearResumeLink(session);
    forgetSideFiles(this.#context, session.id);
    this.#dropWorldBookCheckpoints(session);
    this.#context.index.save();
  }

  #open(session: SessionRecord) {
    this.#context.ensureImported(session);
    return this.#context.stores().messages;
  }

  /**
   * Counts afresh instead of adding one, so the number follows the table whatever the change was.
   */
  #changed(session: SessionRecord): void {
    session.messageCount = this.#context.stores().messages.count(session.id);
    touch(session);
    this.#context.index.saveCounts();
  }

  /** Not put off: a load cannot tell a conversation that was emptied from one that is still to be imported. */
  #shortened(session: SessionRecord): void {
    this.#changed(session);
    this.#context.index.save();
  }

  #kept(session: SessionRecord): MessageEnvelope[] {
    return [...(this.#keptAnswers.get(session.id) ?? [])];
  }

  /** The checkpoints name messages by number, and the numbers are given out again. */
  #dropWorldBookCheckpoints(session: SessionRecord): void {
    // The messages are already gone when this runs. An error let through would skip the index save
    // that follows and leave the old count there.
    try {
      const ownerScope = this.#context.ownerScopeOf(session);
      if (ownerScope) this.#context.leftovers.deleteWorldBookCheckpointsForSession(ownerScope, session.id);
    } catch (error) {
      getLogger("sessions").warn(
        "[sessions] world-book checkpoint rewind purge failed open: %s",
        errorMessage(error),
      );
    }
  }
}

export function pageNotFound(sessionId: string | null): ConversationPage {
  return {
    ok: false,
    error: "NOT_FOUND",
    sessionId,
    conversation: [],
    total: 0,
    hasMore: false,
    before: 0,
    nextBefore: 0,
  };
}

/**
 * Optional keys are left out, not set to undefined: an empty `files` list gives no key, while an
 * empty `meta` object is truthy and stays. The list of files is copied, its entries are not.
 */
function newEnvelope(
  role: MessageRole,
  content: string,
  files: readonly Attachment[] | null | undefined,
  extra: MessageExtra,
): MessageEnvelope {
  return {
    id: extra.id || `msg_${randomUUID()}`,
    role,
    content,
    ...(files && files.length > 0 && { files: [...files] }),
    ...(extra.turnId && { turnId: extra.turnId }),
    timestamp: new Date().toISOString(),
    ...(extra.failed && { failed: true as const }),
    ...(extra.meta && { meta: extra.meta }),
    ...(extra.record && { record: extra.record }),
  };
}
