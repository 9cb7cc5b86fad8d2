import type { LooseRecord } from "../values/index.ts";
import { call, callPacked, plain } from "./member.ts";
import type { IpcResult } from "./result.ts";

/** The tasks into which a turn was divided among agents. */
export interface AgentTaskGraph {
  id: string;
  sessionId: string;
  status: string;
  revision: number;
  /** By the task's id. */
  tasks: Record<string, LooseRecord>;
  [field: string]: unknown;
}

/** What a conversation can be taken back to. */
export interface RuntimeCheckpoint {
  id: string;
  sessionId: string;
  turnId: string;
  kind: string;
  status: string;
  createdAt: number;
  committedAt: number | null;
  [field: string]: unknown;
}

export interface RestoredCheckpoint {
  id: string;
  sessionId: string;
  status: "restored";
  completedAt: number;
  /** What tools did that no restore can take back. */
  unresolvedEffects: LooseRecord[];
  files: { refId: string; action: "restored" | "removed" }[];
  safetyCheckpointId: string;
}

/** A hook that the user declared; its fields depend on its type. */
export interface PublicHook {
  id: string;
  type?: string;
  [field: string]: unknown;
}

type CheckpointChoice = { sessionId: string; checkpointId: string };

export const agentRuntimeMembers = {
  getGraph: callPacked<[sessionId: string, graphId: string], IpcResult<{ graph: AgentTaskGraph }>>(
    "agent-runtime:graph-get",
  ).as((sessionId, graphId) => [{ sessionId, graphId }]),
  /** `changed` is false for a task that had ended already. */
  cancelTask: call<
    [request: { sessionId: string; graphId: string; taskId: string; reason?: string }],
    IpcResult<{ changed: boolean }>
  >("agent-runtime:task-cancel", plain),

  listCheckpoints: callPacked<
    [sessionId: string, limit?: number],
    IpcResult<{ checkpoints: RuntimeCheckpoint[] }>
  >("agent-runtime:checkpoint-list").as((sessionId, limit = 50) => [{ sessionId, limit }]),
  createCheckpoint: call<
    [request: { sessionId: string; turnId?: string; engineMessageId?: string; eventSeq?: number }],
    IpcResult<{ checkpoint: RuntimeCheckpoint }>
  >("agent-runtime:checkpoint-create", plain),
  restoreCheckpoint: call<[request: CheckpointChoice], IpcResult<{ result: RestoredCheckpoint }>>(
    "agent-runtime:checkpoint-restore",
    plain,
  ),
  forkCheckpoint: call<
    [request: CheckpointChoice & { title?: string }],
    IpcResult<{
      result: { session: { id: string; title: string; projectId: string }; checkpoint: RuntimeCheckpoint };
    }>
  >("agent-runtime:checkpoint-fork", plain),

  /** Without a conversation there are no audits. */
  listHooks: callPacked<
    [sessionId?: string, limit?: number],
    IpcResult<{ hooks: PublicHook[]; audits: LooseRecord[] }, "NOT_FOUND">
  >("agent-runtime:hook-list").as((sessionId = "", limit = 100) => [{ sessionId, limit }]),
  upsertHook: callPacked<[hook: PublicHook], IpcResult<{ hook: PublicHook }>>("agent-runtime:hook-upsert").as(
    (hook) => [{ hook }],
  ),
  removeHook: callPacked<[id: string], IpcResult<{ removed: boolean }>>("agent-runtime:hook-remove").as(
    (id) => [{ id }],
  ),
};
