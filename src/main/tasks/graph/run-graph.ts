import type { TerminalEventType, ToolRecord } from "../../../shared/records/index.ts";
import type { RuntimeEventPayload } from "../../../shared/runtime-events/index.ts";
import { isSubagentTool } from "../../../shared/turn/index.ts";
import { errorCode } from "../../base/index.ts";
import {
  type AgentTask,
  type AgentTaskGraphStore,
  addAgentTask,
  claimAgentTask,
  createAgentTaskGraph,
} from "../../store/index.ts";
import { failsOpen } from "../fail-open.ts";
import { childSessionOf, subagentTitle } from "../subagents/index.ts";
import { hasEnded, outcomeOf, projectedTaskId } from "./worker-task.ts";

export type GraphStore = Pick<
  AgentTaskGraphStore,
  "create" | "get" | "addTask" | "claimTask" | "renew" | "complete" | "fail" | "cancel"
>;

type Scope = { readonly graphId: string; readonly sessionId: string };
type EmitAgentEvent = <Type extends "agent.spawned" | "agent.started" | "agent.completed">(
  type: Type,
  payload: RuntimeEventPayload<Type>,
) => void;

const LEAD = "lead";
const LEASE_MS = 24 * 60 * 60 * 1000;
/** Each renewal is a commit, and a lease of a day needs none for every event. */
const RENEWAL_GAP_MS = 60_000;
/** The user, or a restored checkpoint, may end the lead's task while its turn goes on. */
const LEAD_IS_GONE: ReadonlySet<string> = new Set(["AGENT_TASK_NOT_RUNNING", "AGENT_TASK_LEASE_EXPIRED"]);

const attempt = failsOpen("agent-task-projection");

/** The stored graph of one task run: its lead agent, and a worker for each call of the sub-agent tool. */
export class RunGraph {
  readonly id: string;
  readonly leadTaskId: string;
  readonly leadAttemptId: string;
  readonly #store: GraphStore;
  readonly #scope: Scope;
  readonly #emit: EmitAgentEvent;
  #renewedAt = Date.now();

  /** Stores the graph with its lead at work. Throws when the store refuses. */
  constructor(
    store: GraphStore,
    run: { id: string; sessionId: string; principalId: string; objective: string; startedAt: number },
    emit: EmitAgentEvent,
  ) {
    const { id: taskRunId, sessionId, principalId, startedAt } = run;
    const graph = createAgentTaskGraph({ taskRunId, sessionId, principalId, now: startedAt });
    const objective = asTaskField(run.objective) || "Execute task";
    const lead = addAgentTask(graph, { id: `lead_${taskRunId}`, objective, agentId: LEAD, depth: 0 });
    claimAgentTask(graph, lead.id, { workerId: LEAD, leaseMs: LEASE_MS });
    store.create(graph);
    this.id = graph.id;
    this.leadTaskId = lead.id;
    this.leadAttemptId = lead.activeAttemptId;
    this.#store = store;
    this.#scope = { graphId: graph.id, sessionId };
    this.#emit = emit;
  }

  renewLeadLease(): void {
    if (Date.now() - this.#renewedAt < RENEWAL_GAP_MS) return;
    this.#renewedAt = Date.now();
    const lead = { taskId: this.leadTaskId, workerId: LEAD, attemptId: this.leadAttemptId };
    try {
      this.#store.renew({ ...this.#scope, ...lead, leaseMs: LEASE_MS });
    } catch (error) {
      if (!LEAD_IS_GONE.has(errorCode(error))) throw error;
    }
  }

  /** Brings the worker of a sub-agent's call as far as the call is. Leaves other calls alone, and never throws. */
  syncAgentTaskFromTool(tool: ToolRecord): void {
    if (!isSubagentTool(tool)) return;
    attempt("subagent task projection failed open: %s", () => {
      const known = this.#task(projectedTaskId(tool)) ?? this.#spawn(tool);
      const task = known.status === "ready" ? this.#start(known) : known;
      if (task?.status === "running" && hasEnded(tool)) this.#finish(task, tool);
    });
  }

  /** Ends the lead, then the workers whose calls have ended, and cancels the rest: no event reaches them any more. */
  close(terminalType: TerminalEventType, handoff: string, tools: readonly ToolRecord[]): void {
    const lead = this.#task(this.leadTaskId);
    if (lead?.status === "running")
      this.#end(lead, terminalType === "turn.completed" ? { handoff } : { error: terminalType });
    for (const tool of tools) if (hasEnded(tool)) this.syncAgentTaskFromTool(tool);
    cancelOpenTasks(this.#store, this.#scope, terminalType);
  }

  #task(taskId: string): AgentTask | undefined {
    return this.#store.get(this.id, this.#scope.sessionId).tasks[taskId];
  }

  #spawn(tool: ToolRecord): AgentTask {
    const task = this.#store.addTask({
      ...this.#scope,
      id: projectedTaskId(tool),
      objective: asTaskField(subagentTitle(tool)) || "Execute delegated task",
      agentId: (childSessionOf(tool) || `worker:${tool.id}`).slice(0, 256),
      now: Date.now(),
    });
    const { id: taskId, agentId, objective } = task;
    this.#emit("agent.spawned", { graphId: this.id, taskId, agentId, objective });
    return task;
  }

  /** Undefined while the graph has no free place. */
  #start({ id: taskId, agentId }: AgentTask): AgentTask | undefined {
    const claim = this.#store.claimTask({ ...this.#scope, taskId, workerId: agentId, leaseMs: LEASE_MS });
    if (!claim) return undefined;
    this.#emit("agent.started", { graphId: this.id, taskId, agentId, attemptId: claim.attemptId });
    return this.#task(taskId);
  }

  #finish(task: AgentTask, tool: ToolRecord): void {
    const { id: taskId, agentId, status, handoff, error } = this.#end(task, outcomeOf(tool));
    const outcome = status === "completed" ? { status, handoff } : ({ status: "failed", error } as const);
    this.#emit("agent.completed", { graphId: this.id, taskId, agentId, ...outcome });
  }

  /** With the worker that is stored: the sub-agent's session may have been unknown when its task began. */
  #end(task: AgentTask, outcome: { handoff: string } | { error: string }): AgentTask {
    const worker = {
      ...this.#scope,
      taskId: task.id,
      workerId: task.workerId,
      attemptId: task.activeAttemptId,
    };
    return "handoff" in outcome
      ? this.#store.complete({ ...worker, ...outcome })
      : this.#store.fail({ ...worker, ...outcome });
  }
}

export function cancelOpenTasks(store: GraphStore, scope: Scope, reason: string): void {
  const { status, tasks } = store.get(scope.graphId, scope.sessionId);
  if (status !== "running") return;
  for (const taskId of Object.keys(tasks)) store.cancel({ ...scope, taskId, reason });
}

/** The graph takes no control characters, and so no line breaks. */
const asTaskField = (text: string): string => text.replace(/[\s\p{Cc}]+/gu, " ").trim();
