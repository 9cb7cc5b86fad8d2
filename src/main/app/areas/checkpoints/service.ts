import { fieldsOf } from "../../../../shared/values/index.ts";
import type { ChannelContext } from "../../../channels/index.ts";
import {
  deleteMessagesAfterTurn,
  type ForkedSession,
  RuntimeCheckpointService,
} from "../../../checkpoints/index.ts";
import { forgetSummarizedTurns } from "../../../context/index.ts";
import type { HookServices } from "../../../hooks/index.ts";
import {
  canCopySessionsIn,
  type EngineHost,
  type HistoryConversationPage,
  type OpencodeAgentSession,
} from "../../../runtime/index.ts";
import {
  type AgentTaskGraph,
  type AgentTaskGraphStore,
  CodedError,
  type RuntimeCheckpointStore,
  type StoredCheckpoint,
} from "../../../store/index.ts";
import type { TaskServices } from "../../../tasks/index.ts";
import type { EventBus, WorkspaceServices } from "../../../turn/index.ts";
import { AGENT_TASK_GRAPH, captureGraph } from "./creation.ts";

export interface CheckpointContext
  extends Pick<ChannelContext, "projects" | "sessions" | "engine" | "turns">,
    Pick<WorkspaceServices, "getDiffsForTurn"> {
  readonly store: RuntimeCheckpointStore;
  readonly graphs: AgentTaskGraphStore;
  readonly eventBus: EventBus;
  readonly hooks: Pick<HookServices, "run">;
  readonly tasks: Pick<TaskServices, "taskOfTurn">;
}

/** Ties checkpoints to the engine, the transcript and the agents of their conversations. */
export function createCheckpointService(context: CheckpointContext): RuntimeCheckpointService {
  const { sessions, engine, store, graphs, eventBus, hooks } = context;
  const { db } = sessions.stores();
  /** Where a restore went back in the engine: only that may be taken back. */
  const reverted = new Set<string>();
  return new RuntimeCheckpointService({
    store,
    hooks,
    runInTransaction: (work) => db.transaction(work)(),
    emit(event) {
      const turnId = event.type === "checkpoint.committed" ? event.payload.turnId : null;
      eventBus.emit(event.payload.sessionId, { ...event, turnId, source: "runtime-checkpoint" });
    },
    async revertEngine(sessionId, checkpoint) {
      const runner = await startRunner(engine, sessionId);
      if (!runner) return false;
      const next = await nextUserMessage(runner, checkpoint);
      if (next === null) return true;
      const isReverted = await runner.revert(next);
      if (isReverted) reverted.add(sessionId);
      return isReverted;
    },
    async unrevertEngine(sessionId) {
      return reverted.delete(sessionId) && engine.pool.get(sessionId)?.unrevert();
    },
    rewindSession(sessionId, turnId) {
      // First: a summary that is lost in vain costs little, one that outlives its turns brings them back.
      forgetSummarizedTurns(sessionId);
      const removed = deleteMessagesAfterTurn(sessions, sessionId, turnId);
      eventBus.forgetRecent(sessionId);
      return removed;
    },
    createForkSession: ({ sourceSessionId, checkpoint, title }) =>
      createForkSession(context, sourceSessionId, checkpoint, title),
    async captureComponent({ type, refId }, { sessionId }) {
      requireGraph(type);
      return captureGraph(graphs, refId, sessionId);
    },
    async restoreComponent({ type, refId, payload }, { sessionId }) {
      requireGraph(type);
      // The store has compared the payload with its hash, and checks whose graph it is.
      return graphs.restoreSnapshot(refId, sessionId, payload as AgentTaskGraph);
    },
  });
}

function requireGraph(type: string): void {
  if (type !== AGENT_TASK_GRAPH) throw new CodedError("RUNTIME_CHECKPOINT_ADAPTER_UNAVAILABLE", type);
}

async function startRunner({ ensureSessionRunner, pool }: EngineHost, sessionId: string) {
  await ensureSessionRunner(sessionId, { spawn: true });
  return pool.get(sessionId);
}

/** Where the turn after that message begins in the engine's history, whose ids rise with time. Null at its end. */
async function nextUserMessage(
  runner: Pick<OpencodeAgentSession, "getConversationPage">,
  { turnId, engineMessageId }: Pick<StoredCheckpoint, "turnId" | "engineMessageId">,
): Promise<string | null> {
  let next: string | null = null;
  let before: string | null = null;
  do {
    const page: HistoryConversationPage = await runner.getConversationPage({ before });
    const later = page.conversation.filter((item) => item.engineMessageId > engineMessageId);
    // Words that joined the checkpoint's turn are prompts too.
    next = later.find((item) => item.role === "user" && item.turnId !== turnId)?.engineMessageId ?? next;
    before = later.length === page.conversation.length ? page.nextBefore : null;
  } while (before);
  return next;
}

/**
 * A conversation of its own that goes on after the checkpoint's turn, in the engine and in the transcript. Where the
 * engine cannot copy its session, the first message starts one, which is told the transcript.
 */
async function createForkSession(
  { sessions, projects, engine, turns }: CheckpointContext,
  sourceSessionId: string,
  { turnId, engineMessageId }: StoredCheckpoint,
  title: string | undefined,
): Promise<ForkedSession> {
  const source = sessions.findById(sourceSessionId);
  if (!source) throw new Error("SESSION_NOT_FOUND");
  if (!turnId || !engineMessageId) throw new Error("CHECKPOINT_FORK_BOUNDARY_REQUIRED");
  const formerActiveId = sessions.activeSessionId;
  const fork = sessions.forkAtTurn(sourceSessionId, title, turnId);
  if (!canCopySessionsIn(projects.find(source.projectId)?.path ?? "")) return fork;
  try {
    const runner = await startRunner(engine, sourceSessionId);
    const next = runner && (await nextUserMessage(runner, { turnId, engineMessageId }));
    // The engine copies up to the named message, and everything when it knows none by that name.
    const copy = await runner?.fork(next ?? `${engineMessageId}-end`);
    const engineSessionId = engineSessionIdOf(copy);
    if (!engineSessionId) throw new Error("OPENCODE_FORK_FAILED");
    if (!turns.claimEngineSession(fork.id, engineSessionId).ok)
      throw new Error("OPENCODE_FORK_BINDING_FAILED");
    return fork;
  } catch (error) {
    const wasShown = sessions.activeSessionId === fork.id;
    sessions.deleteById(fork.id);
    // Whoever went elsewhere in the meantime stays there.
    if (wasShown) sessions.switchTo(formerActiveId);
    throw error;
  }
}

function engineSessionIdOf(copy: unknown): string {
  const { id, sessionID, sessionId } = fieldsOf(copy);
  return String(id || sessionID || sessionId || "").trim();
}
