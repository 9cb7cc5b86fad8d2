import { isPlainRecord } from "../../base/index.ts";
import type { ChannelContext } from "../../channels/index.ts";
import {
  deleteMessagesAfterTurn,
  type ForkedSession,
  RuntimeCheckpointService,
} from "../../checkpoints/index.ts";
import type { RuntimeCheckpointStore, StoredCheckpoint } from "../../store/checkpoints/index.ts";
import { type AgentTaskGraph, type AgentTaskGraphStore, CodedError } from "../../store/tasks/index.ts";
import type { EventBus, HookServices, WorkspaceServices } from "../../turn/index.ts";
import { AGENT_TASK_GRAPH, captureGraph, engineMessageIdOf } from "./checkpoint-creation.ts";

export interface CheckpointContext
  extends Pick<ChannelContext, "projects" | "sessions" | "engine" | "turns">,
    Pick<WorkspaceServices, "getDiffsForTurn"> {
  readonly store: RuntimeCheckpointStore;
  readonly graphs: AgentTaskGraphStore;
  readonly eventBus: EventBus;
  readonly hooks: Pick<HookServices, "run">;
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
    emit(type, payload) {
      const { sessionId, turnId } = payload;
      const event = {
        type,
        turnId: typeof turnId === "string" ? turnId : null,
        source: "runtime-checkpoint",
      };
      eventBus.emit(String(sessionId), { ...event, payload });
    },
    async revertEngine(sessionId, engineMessageId) {
      const next = nextEngineMessage(context, sessionId, engineMessageId);
      if (next === null) return true;
      await engine.ensureSessionRunner(sessionId, { spawn: true });
      const isReverted = (await engine.pool.get(sessionId)?.revert(next)) ?? false;
      if (isReverted) reverted.add(sessionId);
      return isReverted;
    },
    async unrevertEngine(sessionId) {
      return reverted.delete(sessionId) && engine.pool.get(sessionId)?.unrevert();
    },
    rewindSession: (sessionId, turnId) => deleteMessagesAfterTurn(sessions, sessionId, turnId),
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

/** The engine's message of the first turn after that one; null when none followed. */
function nextEngineMessage(
  { sessions }: CheckpointContext,
  sessionId: string,
  engineMessageId: string,
): string | null {
  const ids = sessions.getConversation(sessionId).map(engineMessageIdOf);
  const place = ids.lastIndexOf(engineMessageId);
  if (place < 0) throw new CodedError("RUNTIME_CHECKPOINT_ENGINE_RESTORE_FAILED", "the message is gone");
  return ids.slice(place + 1).find((id) => id) ?? null;
}

/** A conversation of its own that goes on after the checkpoint's turn, in the engine and in the transcript. */
async function createForkSession(
  { sessions, engine, turns }: CheckpointContext,
  sourceSessionId: string,
  { turnId, engineMessageId }: StoredCheckpoint,
  title: string | undefined,
): Promise<ForkedSession> {
  if (!sessions.findById(sourceSessionId)) throw new Error("SESSION_NOT_FOUND");
  if (!turnId || !engineMessageId) throw new Error("CHECKPOINT_FORK_BOUNDARY_REQUIRED");
  const formerActiveId = sessions.activeSessionId;
  const fork = sessions.forkAtTurn(sourceSessionId, title, turnId);
  try {
    await engine.ensureSessionRunner(sourceSessionId, { spawn: true });
    // The engine copies what comes before the named message, by the order of their ids. This one names the place
    // right after the turn's last message, whether anything followed it or not.
    const copy = await engine.pool.get(sourceSessionId)?.fork(`${engineMessageId}0`);
    const engineSessionId = engineSessionIdOf(copy);
    if (!engineSessionId) throw new Error("OPENCODE_FORK_FAILED");
    if (!turns._claimAgentResumeId(fork.id, engineSessionId).ok)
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
  const { id, sessionID, sessionId } = isPlainRecord(copy) ? copy : {};
  return String(id || sessionID || sessionId || "").trim();
}
