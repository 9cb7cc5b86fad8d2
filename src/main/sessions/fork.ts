import { randomUUID } from "node:crypto";
import { BindingRows } from "../store/index.ts";
import type { SessionContext } from "./session-context.ts";
import { createSession, ownChoicesOf, type SessionRecord } from "./session-record.ts";

/**
 * A new conversation in the same workspace with the history up to and including one turn, and with the character that
 * speaks now. It becomes active; it continues no engine session. When anything fails, nothing of it stays.
 */
export function forkAtTurn(
  context: SessionContext,
  sourceSessionId: string,
  title: string | null | undefined,
  turnId: unknown,
): SessionRecord {
  const { catalogue, index } = context;
  const source = catalogue.find(sourceSessionId);
  if (!source) throw new Error("SESSION_NOT_FOUND");
  const boundaryTurn = String(turnId ?? "").trim();
  if (boundaryTurn === "") throw new Error("TURN_REQUIRED");

  context.ensureImported(source);
  const { db, messages } = context.stores();
  const history = messages.getAll(source.id);
  const boundary = history.findLastIndex((message) => String(message.turnId ?? "") === boundaryTurn);
  if (boundary < 0) throw new Error("CHECKPOINT_TURN_NOT_FOUND");
  const copies = history.slice(0, boundary + 1).map((message) => ({ ...message, id: `msg_${randomUUID()}` }));

  const fork = createSession(
    source.projectId,
    title || `${source.title || "Session"} (fork)`,
    ownChoicesOf(source),
  );
  const ownerScope = context.ownerScopeOf(source) ?? "";
  db.transaction(() => {
    messages.bulkInsert(fork.id, copies);
    new BindingRows(db).copy({ sessionId: source.id, ownerScope }, fork.id);
  })();
  fork.messageCount = messages.count(fork.id);
  try {
    index.commit(() => {
      catalogue.add(fork);
      catalogue.activeSessionId = fork.id;
    });
  } catch (error) {
    context.stores().db.writeOrKeep(() => messages.deleteConversation(fork.id));
    throw error;
  }
  return fork;
}
