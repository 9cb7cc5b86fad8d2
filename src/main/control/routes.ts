import { MAX_WAIT_MS, PROTOCOL_VERSION } from "../../shared/control/index.ts";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";
import { findConversation, findOrCreateConversation } from "./conversations.ts";
import { waitForEvents } from "./events.ts";
import { limitsOf, toolNamesOf } from "./limits.ts";
import { type ControlContext, ControlRefusal } from "./types.ts";

interface Answer {
  readonly status?: number;
  readonly body: object;
}

type Route = (context: ControlContext, body: LooseRecord, signal: AbortSignal) => Answer | Promise<Answer>;

const run: Route = async (context, body) => {
  const { sessions, turns } = context;
  const prompt = textOf(body.prompt).trim();
  if (!prompt) throw new ControlRefusal(400, "PROMPT_REQUIRED");
  if (toolNamesOf(body.allowedTools).length > 0 || Number(body.maxTurns ?? 0) !== 0)
    throw new ControlRefusal(409, "DEDICATED_ENGINE_REQUIRED");
  const { id: sessionId } = findOrCreateConversation(context, body);
  const cursor = sessions.getLastRuntimeEventSeq(sessionId);
  const sent = await turns.sendUserMessage(sessionId, prompt, [], { spawnEngine: true, ...limitsOf(body) });
  // Never the id of the turn that runs now: behind a queued message that is somebody else's.
  const turnId = sent.turnId ?? "";
  const taskRunId = context.taskRunIdOf(sessionId, turnId);
  return {
    status: sent.ok ? 200 : 409,
    body: { ...sent, protocolVersion: PROTOCOL_VERSION, sessionId, turnId, taskRunId, cursor },
  };
};

const resume: Route = (context, body) => {
  const { id: sessionId } = findOrCreateConversation(context, body);
  const snapshot = context.turns.snapshot(sessionId);
  const taskRunId = snapshot.taskRun?.id ?? "";
  return { body: { ok: true, sessionId, turnId: snapshot.turnId ?? "", taskRunId, snapshot } };
};

/** Whether a turn still runs or waits. */
const turn: Route = (context, body) => {
  const { id: sessionId } = findConversation(context, body);
  return { body: { ok: true, isOpen: context.turns.isOpenTurn(sessionId, textOf(body.turnId)) } };
};

/** For a turn that has ended: the one that silently repeats or continues it. Answers when that is decided. */
const successor: Route = async (context, body) => {
  const { id: sessionId } = findConversation(context, body);
  const turnId = await context.turns.successorOf(sessionId, textOf(body.turnId));
  return { body: { ok: true, turnId: turnId ?? "" } };
};

const events: Route = async (context, body, signal) => {
  const { id: sessionId } = findConversation(context, body);
  const afterSeq = Number.isInteger(Number(body.afterSeq)) ? Math.max(0, Number(body.afterSeq)) : 0;
  const waitMs = Number(body.waitMs) || MAX_WAIT_MS;
  const page = await waitForEvents(context, sessionId, afterSeq, waitMs, signal);
  return { body: { ok: true, sessionId, events: page } };
};

/** With a `turnId` only that turn ends, and the user's own messages stay. */
const cancel: Route = (context, body) => {
  const { id: sessionId } = findConversation(context, body);
  const turnId = textOf(body.turnId);
  return { body: turnId ? context.turns.cancelTurn(sessionId, turnId) : context.turns.interrupt(sessionId) };
};

/** A text that comes too early or too late for the running turn becomes a turn of its own, under these limits. */
const steer: Route = async (context, body) => {
  const text = textOf(body.text).trim();
  if (!text) throw new ControlRefusal(400, "STEER_TEXT_REQUIRED");
  const { id: sessionId } = findOrCreateConversation(context, body);
  return {
    body: await context.turns.sendUserMessage(sessionId, text, [], { mode: "steer", ...limitsOf(body) }),
  };
};

const checkpoint: Route = async (context, body) => {
  const { id: sessionId } = findConversation(context, body);
  const created = await context.createRuntimeCheckpointForSession(sessionId, {
    turnId: textOf(body.turnId),
    engineMessageId: textOf(body.engineMessageId),
    eventSeq: Number.isSafeInteger(body.eventSeq) ? Number(body.eventSeq) : 0,
  });
  return { body: { ok: true, checkpoint: created } };
};

/** All of them are asked with POST. */
export const ROUTES: ReadonlyMap<string, Route> = new Map([
  ["/v1/run", run],
  ["/v1/resume", resume],
  ["/v1/events", events],
  ["/v1/turn", turn],
  ["/v1/successor", successor],
  ["/v1/cancel", cancel],
  ["/v1/steer", steer],
  ["/v1/checkpoint", checkpoint],
]);
