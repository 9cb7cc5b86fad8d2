import { z } from "zod";
import { assistantMembers, type ConversationAnswer, type Refusal } from "../../shared/channels/index.ts";
import { errorMessage, getLogger, isPlainRecord } from "../base/index.ts";
import { type EngineTextReader, getConversationPageFromSource } from "../conversation/index.ts";
import { listSessionPermissionsPublic, resolveSessionPermissionMode } from "../preferences/index.ts";
import { expandCommand, loadCommands } from "../runtime/commands.ts";
import { isSessionBusy } from "../runtime/provision/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import type { HookServices } from "../turn/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, flag, optionalInteger, serve, text } from "./serve.ts";

export interface ConversationChannelContext extends ChannelContext {
  readonly hooks: Pick<HookServices, "run">;
  /** Tells the user's words from what was put around them for the engine. */
  readonly engineTexts: EngineTextReader;
}

export const SESSION_SWITCH_WARMUP_DELAY_MS = 150;

const log = getLogger("session");
const NO_SESSION_ID: Refusal<"SESSION_ID_REQUIRED"> = { ok: false, error: "SESSION_ID_REQUIRED" };
const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };
const BUSY: Refusal<"BUSY"> = { ok: false, error: "BUSY" };

const pageRequest = z.preprocess(
  (value) => (isPlainRecord(value) ? value : { sessionId: value }),
  z.object({
    sessionId: text,
    before: optionalInteger,
    limit: optionalInteger,
    preferLocal: flag,
    allowEngineSpawn: z.boolean().nullish(),
  }),
);

/** Which conversations there are, what was said in them, and what the user does with them as a whole. */
export function registerConversationChannels(context: ConversationChannelContext): void {
  const { shell, projects, sessions, engine } = context;
  const { channels } = shell;
  const members = assistantMembers;
  const warmUp = createWarmUp(context);

  serve(channels, members.listSessions, []).with(() => {
    const project = projects.getActive();
    if (!project) return { sessions: [], activeSessionId: null };
    return { sessions: sessions.listForProject(project.id), activeSessionId: sessions.activeSessionId };
  });
  serve(channels, members.getSessionConversation, [pageRequest]).with(({ sessionId, ...options }) =>
    sessionId ? readPage(context, sessionId, options) : NO_SESSION_ID,
  );

  serve(channels, members.createSession, [text, text]).with((title, projectId) => {
    const project = projectId ? projects.find(projectId) : projects.getActive();
    if (!project) return { ok: false, error: "NO_PROJECT" };
    const session = sessions.create(project.id, title);
    showProjectOf(context, session);
    announce(context, "session.start", { ...idsOf(session), source: "desktop" });
    return { ok: true, session: { id: session.id, title: session.title, projectId: session.projectId } };
  });
  serve(channels, members.switchSession, [text]).with((sessionId) => {
    const session = sessions.findById(sessionId);
    if (!session) return NOT_FOUND;
    showProjectOf(context, session);
    sessions.switchTo(session.id);
    const runnerWarmupPending = warmUp(session.id);
    return { ok: true, ...idsOf(session), runnerActive: engine.pool.has(session.id), runnerWarmupPending };
  });
  serve(channels, members.renameSession, [text, text]).with((sessionId, title) => {
    if (!title.trim()) return { ok: false, error: "INVALID" };
    return sessions.rename(sessionId, title.trim()) ? { ok: true } : NOT_FOUND;
  });
  serve(channels, members.deleteSession, [text]).with((sessionId) => deleteSession(context, sessionId));
  serve(channels, members.archiveSession, [text]).with((sessionId) => archiveSession(context, sessionId));

  const rewind = fields({ sessionId: text, turnId: text, engineMessageId: text });
  serve(channels, members.rewindSession, [rewind]).with(async ({ sessionId, turnId, engineMessageId }) => {
    if (!sessionId) return NO_SESSION_ID;
    if (!turnId || !sessions.findById(sessionId)) return NOT_FOUND;
    if (isAtWork(context, sessionId)) return BUSY;
    const reverted = engineMessageId ? await revertEngine(context, sessionId, engineMessageId) : null;
    if (reverted && !reverted.ok) return reverted;
    const removed = await rewindTranscript(context, sessionId, turnId, reverted !== null);
    const page = await readPage(context, sessionId);
    return { ok: true, sessionId, turnId, removed, conversation: page.ok ? page.conversation : [] };
  });

  serve(channels, members.getSessionPermission, [text]).with((sessionId) => {
    if (!sessionId) return NO_SESSION_ID;
    const session = sessions.findById(sessionId);
    return session ? { ok: true, sessionId, ...listSessionPermissionsPublic(session) } : NOT_FOUND;
  });
  const permission = fields({ sessionId: text, modeId: z.string().nullish() });
  serve(channels, members.setSessionPermission, [permission]).with(({ sessionId, modeId }) => {
    if (!sessionId) return NO_SESSION_ID;
    const session = sessions.findById(sessionId);
    if (!session) return NOT_FOUND;
    if (isSessionBusy(engine.pool, sessionId)) return BUSY;
    if (!sessions.setPermissionMode(sessionId, modeId ?? null)) return NOT_FOUND;
    const runner = engine.pool.get(sessionId);
    // An engine that does not run gets the mode when it is made ready for its next turn.
    if (runner?.isAlive()) runner.setPermissionMode(resolveSessionPermissionMode(session));
    return { ok: true, sessionId, ...listSessionPermissionsPublic(session) };
  });

  const commandsOf = (sessionId: string) =>
    loadCommands(projects.find(sessions.findById(sessionId)?.projectId)?.path);
  serve(channels, members.listCommands, [text]).with((sessionId) => {
    if (!sessionId) return { ...NO_SESSION_ID, commands: [] };
    const commands = commandsOf(sessionId);
    return {
      ok: true,
      commands: commands.map(({ name, description, argHint }) => ({ name, description, argHint })),
    };
  });
  const typed = fields({ sessionId: text, input: text });
  serve(channels, members.expandCommand, [typed]).with(({ sessionId, input }) => {
    if (!sessionId) return { ...NO_SESSION_ID, expanded: null };
    return { ok: true, expanded: expandCommand(input, commandsOf(sessionId)) };
  });
}

async function readPage(
  { sessions, engine, engineTexts }: ConversationChannelContext,
  sessionId: string,
  { allowEngineSpawn, ...options }: Partial<Omit<z.output<typeof pageRequest>, "sessionId">> = {},
): Promise<ConversationAnswer> {
  const { pool: runnerPool, ensureSessionRunner } = engine;
  const source = { sessionManager: sessions, runnerPool, ensureSessionRunner, engineTexts };
  return getConversationPageFromSource(source, sessionId, {
    ...options,
    allowEngineSpawn: allowEngineSpawn !== false,
  });
}

/** The conversation on show and the active workspace belong together: the next message works on its files. */
function showProjectOf({ projects }: ChannelContext, { projectId }: SessionRecord): void {
  if (projects.activeProjectId !== projectId) projects.switchTo(projectId);
}

/**
 * Gets the runner of a conversation ready that the user stays with, so that its first message starts sooner. Starts
 * no engine. Answers whether a warm-up was scheduled now.
 */
function createWarmUp({ sessions, engine }: ChannelContext): (sessionId: string) => boolean {
  const pending = new Set<string>();
  const run = async (sessionId: string) => {
    try {
      if (sessions.activeSessionId === sessionId) await engine.ensureSessionRunner(sessionId);
    } catch (error) {
      log.warn("[session] background runner warmup failed: %s", errorMessage(error));
    } finally {
      pending.delete(sessionId);
    }
  };
  return (sessionId) => {
    if (pending.has(sessionId)) return false;
    pending.add(sessionId);
    setTimeout(() => void run(sessionId), SESSION_SWITCH_WARMUP_DELAY_MS).unref();
    return true;
  };
}

/** Also while its turn runs. A refused deletion leaves the turn alone. */
function deleteSession(context: ConversationChannelContext, sessionId: string) {
  const { sessions, engine, turns } = context;
  const session = sessions.findById(sessionId);
  if (!session) return NOT_FOUND;
  const isSibling = ({ id, projectId }: SessionRecord) => projectId === session.projectId && id !== sessionId;
  if (!sessions.iterateSessions().some(isSibling)) return { ok: false, error: "LAST_SESSION" } as const;
  engine.pool.terminateSession(sessionId);
  const result = sessions.deleteById(sessionId);
  if (result !== "OK") return { ok: false, error: result } as const;
  turns.forgetConversation(sessionId);
  announce(context, "session.end", { ...idsOf(session), reason: "deleted" });
  return { ok: true } as const;
}

function archiveSession(context: ConversationChannelContext, sessionId: string) {
  const { sessions, engine, turns } = context;
  const session = sessions.findById(sessionId);
  if (!session) return NOT_FOUND;
  const listed = sessions.listForProject(session.projectId).map(({ id }) => id);
  const place = listed.indexOf(sessionId);
  // Nobody would see what waits there go on.
  turns.interrupt(sessionId);
  engine.pool.terminateSession(sessionId);
  sessions.archive(sessionId);
  if (sessions.activeSessionId === sessionId) {
    sessions.switchTo(listed[place - 1] ?? listed[place + 1] ?? null);
  }
  announce(context, "session.end", { ...idsOf(session), reason: "archived" });
  return { ok: true } as const;
}

/** A turn that is about to start has no busy runner yet. */
function isAtWork({ engine, turns }: ChannelContext, sessionId: string): boolean {
  const { phase, startInFlight } = turns._state(sessionId);
  return phase !== "idle" || startInFlight !== null || isSessionBusy(engine.pool, sessionId);
}

async function revertEngine(
  { engine }: ChannelContext,
  sessionId: string,
  engineMessageId: string,
): Promise<{ readonly ok: true } | Refusal<"REWIND_ENGINE_FAILED">> {
  try {
    await engine.ensureSessionRunner(sessionId, { spawn: true });
    const isReverted = await engine.pool.get(sessionId)?.revert(engineMessageId);
    return isReverted ? { ok: true } : { ok: false, error: "REWIND_ENGINE_FAILED" };
  } catch (error) {
    return { ok: false, error: "REWIND_ENGINE_FAILED", detail: errorMessage(error) };
  }
}

/** Engine and transcript go back together or not at all. */
async function rewindTranscript(
  { sessions, engine, turns }: ChannelContext,
  sessionId: string,
  turnId: string,
  isEngineReverted: boolean,
): Promise<number> {
  try {
    const removed = sessions.deleteMessagesFromTurn(sessionId, turnId);
    turns.services.eventBus.forgetRecent(sessionId);
    return removed;
  } catch (error) {
    if (isEngineReverted) await engine.pool.get(sessionId)?.unrevert();
    throw error;
  }
}

/** For the user's own programs. They watch, and nothing waits for them. */
function announce(
  { hooks }: ConversationChannelContext,
  event: string,
  payload: Record<string, unknown>,
): void {
  hooks
    .run(event, payload)
    .catch((error) => log.warn("public %s hook failed open: %s", event, errorMessage(error)));
}

const idsOf = ({ id, projectId }: SessionRecord) => ({ sessionId: id, projectId });
