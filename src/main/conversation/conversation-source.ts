import type { ConversationPageOptions } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { ConversationPage } from "../sessions/index.ts";
import { clampPageLimit, type ProjectedConversationItem } from "../store/index.ts";
import type { ConversationItem } from "./conversation-item.ts";
import { answersOnlyEngineHas } from "./engine-answers.ts";
import { type EngineTextReader, withoutEnginePrompts } from "./engine-prompts.ts";
import { type FirstAttemptOf, mergeProjectionConversation } from "./merge.ts";
import { cutToLimit, numbered, sinceStartOf } from "./page-window.ts";

type Conversation = { id: string; projectId: string; agentResumeId?: string };

/** What is stored of conversations. */
export interface ConversationRecords {
  findById(sessionId: string): Conversation | null;
  getActive(): Conversation | null;
  getConversationPage(
    sessionId: string,
    options: { before?: number | null; limit?: number },
  ): ConversationPage;
  getProjectedConversation(sessionId: string, options: { limit: number }): ProjectedConversationItem[];
  readonly turns: { firstAttemptOf: FirstAttemptOf };
}

/** A conversation's engine session, as far as its history is concerned. */
export interface HistoryRunner {
  isAlive(): boolean;
  getConversationPage?(options: { limit?: number }): Promise<{ conversation: readonly ConversationItem[] }>;
}

export interface ConversationSourceContext {
  sessionManager: ConversationRecords;
  runnerPool: { get(sessionId: string): HistoryRunner | null | undefined };
  /** Starts the engine for a conversation. */
  ensureSessionRunner(sessionId: string, options: { spawn: true }): Promise<{ runner: HistoryRunner | null }>;
  engineTexts: EngineTextReader;
}

type Found = Extract<ConversationPage, { ok: true }>;

export type ConversationAnswer =
  | (Omit<Found, "conversation"> & {
      conversation: ConversationItem[];
      source?: "opencode" | "tovix" | "tovix-local-first" | "tovix-fallback";
      projectionSource?: "tovix-projection";
      /** A later read may bring what only the engine knows. */
      officialRefreshRecommended?: boolean;
      warning?: "OPENCODE_MESSAGES_UNAVAILABLE";
      detail?: string;
    })
  | {
      ok: false;
      error: "NOT_FOUND";
      sessionId: string | null;
      conversation: [];
      total: 0;
      hasMore: false;
      before: null;
      nextBefore: null;
    };

const SLOW_START_MS = 500;

/**
 * One page of a conversation. The stored history says which messages there are and in which order; the
 * newest page also shows answers that are not stored, from the events of their turns or from the engine.
 */
export async function getConversationPageFromSource(
  context: ConversationSourceContext,
  sessionId: string | null | undefined,
  options: ConversationPageOptions = {},
): Promise<ConversationAnswer> {
  const { sessionManager } = context;
  const session = sessionId ? sessionManager.findById(sessionId) : sessionManager.getActive();
  if (!session) return notFound(sessionId ?? null);
  // The engine counts its history differently, so it has no answer to a place in the stored one.
  if (options.storedOnly || Number.isInteger(options.before))
    return storedAnswer(context, session.id, options);

  const mayStart =
    options.allowEngineSpawn !== false || process.env.TOVIX_SESSION_SWITCH_EAGER_RESUME === "1";
  const canStart = mayStart && Boolean(session.agentResumeId);
  let runner = liveRunner(context.runnerPool.get(session.id));
  if (!runner && (options.preferLocal || !mayStart)) {
    const local = storedAnswer(context, session.id, options);
    return local.ok ? { ...local, source: "tovix-local-first", officialRefreshRecommended: canStart } : local;
  }
  if (!runner && canStart) runner = await startForHistory(context, session.id);
  if (!runner) return storedAnswer(context, session.id, options);
  try {
    const page = await runner.getConversationPage({ limit: options.limit });
    const answer = storedAnswer(context, session.id, options, page.conversation);
    return answer.ok ? { ...answer, source: "opencode" } : answer;
  } catch (error) {
    const local = storedAnswer(context, session.id, options);
    const warning = "OPENCODE_MESSAGES_UNAVAILABLE";
    return local.ok ? { ...local, source: "tovix-fallback", warning, detail: errorMessage(error) } : local;
  }
}

/** The stored page with the turns as their events tell them, and with what only the engine's `history` has. */
function storedAnswer(
  { sessionManager, engineTexts }: ConversationSourceContext,
  sessionId: string,
  options: ConversationPageOptions,
  history: readonly ConversationItem[] = [],
): ConversationAnswer {
  const page = sessionManager.getConversationPage(sessionId, options);
  if (!page.ok) return notFound(sessionId);
  const firstAttemptOf = (turnId: string) => sessionManager.turns.firstAttemptOf(turnId);
  const projected = projectedConversationFor(sessionManager, page, options);
  // Replaced answers are still in the list here, so that no other history brings them back.
  const stored = withoutEnginePrompts(numbered(page), engineTexts);
  const known = mergeProjectionConversation(stored, projected, firstAttemptOf);
  const merged = mergeProjectionConversation(known, answersOnlyEngineHas(history, known), firstAttemptOf);
  const shown = merged.filter((item) => item.role !== "assistant" || item.meta?.superseded !== true);
  return {
    ...page,
    ...cutToLimit(shown, page, clampPageLimit(options.limit)),
    ...(projected.length > 0 && { source: "tovix", projectionSource: "tovix-projection" }),
  };
}

/** For the newest page only: older ones have stored all they will. */
function projectedConversationFor(
  sessions: ConversationRecords,
  page: Found,
  { before, limit }: ConversationPageOptions,
): readonly ProjectedConversationItem[] {
  if (Number.isInteger(before)) return [];
  try {
    // Every turn has a message at least, so the page can't hold more turns than messages.
    const turns = sessions.getProjectedConversation(page.sessionId, { limit: clampPageLimit(limit) });
    return sinceStartOf(page, turns);
  } catch (error) {
    getLogger("conversation").warn("[session] turns of %s not read: %s", page.sessionId, errorMessage(error));
    return [];
  }
}

type LiveRunner = HistoryRunner & Required<Pick<HistoryRunner, "getConversationPage">>;

function liveRunner(runner: HistoryRunner | null | undefined): LiveRunner | null {
  return runner?.getConversationPage && runner.isAlive() ? (runner as LiveRunner) : null;
}

async function startForHistory(
  context: ConversationSourceContext,
  sessionId: string,
): Promise<LiveRunner | null> {
  const log = getLogger("conversation");
  const start = Date.now();
  try {
    const { runner } = await context.ensureSessionRunner(sessionId, { spawn: true });
    return liveRunner(runner);
  } catch (error) {
    log.debug("[session] no engine for the history of %s: %s", sessionId, errorMessage(error));
    return null;
  } finally {
    const took = Date.now() - start;
    if (took > SLOW_START_MS) {
      log.info("[session] engine resume for history read took %dms (session=%s)", took, sessionId);
    }
  }
}

function notFound(sessionId: string | null): ConversationAnswer {
  return {
    ok: false,
    error: "NOT_FOUND",
    sessionId,
    conversation: [],
    total: 0,
    hasMore: false,
    before: null,
    nextBefore: null,
  };
}
