/*
 * Carries the user's decisions to a running turn and lets the page look at or stop what a
 * conversation is doing. The handlers test the ids they were given, some also look up the session,
 * and the rest is left to the turns or the engine's pool. Refusals are returned as values with a
 * code, so the page can tell a missing id from an unknown conversation.
 */
import { z } from "zod";
import { assistantMembers, type Refusal, type RuntimeSnapshot } from "../../shared/channels/index.ts";
import { textOf } from "../../shared/values/index.ts";
import { isPlainRecord } from "../base/index.ts";
import type { Turns } from "../turn/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, flag, optionalText, record, serve, text } from "./serve.ts";

const NO_SESSION_ID: Refusal<"SESSION_ID_REQUIRED"> = { ok: false, error: "SESSION_ID_REQUIRED" };
const NO_SESSION: Refusal<"NO_SESSION"> = { ok: false, error: "NO_SESSION" };
const INVALID: Refusal<"INVALID_PAYLOAD"> = { ok: false, error: "INVALID_PAYLOAD" };

const reply = { sessionId: text, requestId: text };
const conversation = fields({ sessionId: text });

/** How a conversation stands now, for a page that missed the events that led there. */
export function readRuntimeSnapshot(turns: Pick<Turns, "snapshot">, sessionId: string): RuntimeSnapshot {
  // Spreading the snapshot alone would still share its inner lists with the turns, so each is
  // copied as well. Task lifecycles also lose entries that are not plain records.
  const snapshot = turns.snapshot(sessionId);
  return {
    ...snapshot,
    queue: [...snapshot.queue],
    outcomeUnknownTurns: [...snapshot.outcomeUnknownTurns],
    runtime: { ...snapshot.runtime, recent: [...snapshot.runtime.recent] },
    taskLifecycles: snapshot.taskLifecycles.filter(isPlainRecord),
  };
}

/** The user's answers to what a running turn asks, and the hold that the user has on it and its queue. */
export function registerTurnControlChannels({ shell, sessions, engine, turns }: ChannelContext): void {
  const { channels } = shell;
  // Gives a falsy value when both ids are there, which lets the handlers write refuse(...) ||
  // turns.respond... and go on. The session id is tested first: with both empty, the answer is
  // SESSION_ID_REQUIRED. Whether the session exists is not asked here.
  const refuse = ({ sessionId, requestId }: { sessionId: string; requestId: string }) =>
    (!sessionId && NO_SESSION_ID) || (!requestId && INVALID);

  const permission = fields({
    ...reply,
    allow: flag,
    remember: flag,
    message: optionalText,
    words: optionalText,
  });
  serve(channels, assistantMembers.respondPermission, [permission]).with(
    ({ sessionId, requestId, ...decision }) => {
      // The decision is whatever the request holds besides the two ids, so a field added to the
      // schema reaches the turns without a change here.
      return refuse({ sessionId, requestId }) || turns.respondPermission(sessionId, requestId, decision);
    },
  );
  // Answers may come as a list or as a record, and may be null or left out.
  const answers = z.union([z.array(z.unknown()), record]).nullish();
  const question = fields({ ...reply, answers, response: optionalText });
  serve(channels, assistantMembers.respondUserQuestion, [question]).with(
    ({ sessionId, requestId, ...response }) => {
      return refuse({ sessionId, requestId }) || turns.respondUserQuestion(sessionId, requestId, response);
    },
  );
  const hook = fields({ ...reply, allow: flag, message: optionalText, updatedInput: record.optional() });
  serve(channels, assistantMembers.respondHook, [hook]).with(({ sessionId, requestId, ...decision }) => {
    return refuse({ sessionId, requestId }) || turns.respondHook(sessionId, requestId, decision);
  });

  serve(channels, assistantMembers.getRuntimeSnapshot, [conversation]).with(({ sessionId }) =>
    sessionId ? readRuntimeSnapshot(turns, sessionId) : NO_SESSION_ID,
  );
  serve(channels, assistantMembers.getEngineDiagnostics, [conversation]).with(({ sessionId }) => {
    // An empty id has no refusal of its own here; it is looked up like any other.
    const session = sessions.findById(sessionId);
    if (!session) return NO_SESSION;
    const diagnostics = engine.pool.diagnostics(session.id);
    return { ok: true, sessionId: session.id, projectId: session.projectId, diagnostics };
  });
  serve(channels, assistantMembers.interrupt, [conversation]).with(({ sessionId }) => {
    if (!sessionId) return NO_SESSION_ID;
    return sessions.findById(sessionId) ? turns.interrupt(sessionId) : NO_SESSION;
  });
  // Takes two separate texts and not one record, so their order matters: session first, then turn.
  serve(channels, assistantMembers.getTurnSuccessor, [text, text]).with(async (sessionId, turnId) => ({
    ok: true,
    successorId: await turns.successorOf(sessionId, turnId),
  }));
  serve(channels, assistantMembers.openClosedFiles, [text, text]).with(async (sessionId, turnId) => ({
    ok: true,
    isOpen: await turns.openClosedFiles(sessionId, turnId),
  }));
  const queued = fields({ sessionId: text, itemId: text, id: z.unknown().optional() });
  serve(channels, assistantMembers.cancelQueuedMessage, [queued]).with(({ sessionId, itemId, id }) => {
    // The item's id may arrive under either name, and itemId wins when both are filled.
    // INVALID_PAYLOAD follows only if neither yields a text.
    const wanted = itemId || textOf(id);
    if (!sessionId) return NO_SESSION_ID;
    if (!wanted) return INVALID;
    if (!sessions.findById(sessionId)) return NO_SESSION;
    const answer = turns.cancelQueuedMessage(sessionId, wanted);
    // A success is rebuilt with the session id, and a queue length that the turns leave out counts
    // as 0. A refusal passes through unchanged.
    return answer.ok ? { ok: true, sessionId, queueLength: answer.queueLength ?? 0 } : answer;
  });
}
