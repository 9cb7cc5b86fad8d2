/*
 * Collects what a turn left behind and hands it to the checkpoint service as one request. The turn
 * id is settled first, because the changed files and the engine message are both looked up by it.
 * Once the service returns the stored checkpoint, the task's lifecycle row is pointed at it and an
 * event carries the new row to listeners. The agent graph is wrapped by a function that the
 * service also uses for its own captures, so both yield the same shape.
 */
import type { ConversationMessage } from "../../../../shared/records/index.ts";
import type { ToolFacts } from "../../../../shared/turn/index.ts";
import type { CheckpointRequest } from "../../../channels/index.ts";
import type { CapturedComponent, RuntimeCheckpointService } from "../../../checkpoints/index.ts";
import { isSessionBusy } from "../../../runtime/index.ts";
import {
  type AgentTaskGraphStore,
  CodedError,
  checkpointHash,
  type StoredCheckpoint,
} from "../../../store/index.ts";
import type { TaskRun } from "../../../tasks/index.ts";
import { resolveToolSemantics } from "../../../tools/index.ts";
import type { CheckpointContext } from "./service.ts";

export const AGENT_TASK_GRAPH = "agent_task_graph";

/** Keeps the state after a turn: its files, its place in the engine's history, its agents and what its tools did. */
export async function createRuntimeCheckpointForSession(
  context: CheckpointContext,
  service: Pick<RuntimeCheckpointService, "create">,
  sessionId: string,
  request: CheckpointRequest,
): Promise<StoredCheckpoint> {
  const { sessions, projects, engine, turns, graphs } = context;
  const session = sessions.findById(sessionId);
  const workspacePath = projects.find(session?.projectId)?.path;
  if (!session || !workspacePath) throw new CodedError("NOT_FOUND");
  // While a turn runs, its files and history still change, so a snapshot now would mix two states.
  if (isSessionBusy(engine.pool, sessionId)) throw new CodedError("BUSY");

  const turn = turns.facts(sessionId);
  const { taskRun } = context.tasks.taskOfTurn(sessionId);
  const told = sessions.getConversation(sessionId).filter(({ record }) => record);
  // An empty string counts as missing at each step: with "" in the request and "t7" in the turn
  // facts, "t7" is used. The last recorded message helps when no turn is known in memory.
  const turnId = request.turnId || turn.turnId || turnIdOf(told.at(-1));
  if (!turnId) throw new CodedError("TURN_REQUIRED");
  // The last message of the turn marks where it ends in the engine. Without a match the engine
  // message id becomes "", and a checkpoint stored like that cannot be forked.
  const message = told.findLast((one) => turnIdOf(one) === turnId);
  const graphId = taskRun?.agentGraphId;
  // An event number of 0 in the request counts as not given and is replaced by the session's last
  // one.
  const checkpoint = await service.create({
    sessionId,
    turnId,
    taskRunId: taskRun?.id ?? "",
    engineSessionId: engine.pool.get(sessionId)?.agentResumeId || session.agentResumeId || "",
    engineMessageId: request.engineMessageId || engineMessageIdOf(message),
    eventSeq: request.eventSeq || sessions.getLastRuntimeEventSeq(sessionId),
    workspacePath,
    filePaths: context.getDiffsForTurn(sessionId, turnId).map(({ filePath }) => filePath),
    extraComponents: graphId ? [captureGraph(graphs, graphId, sessionId)] : [],
    effects: [...turn.tools.values()].map(effectOf),
  });
  noteOnLifecycle(context, taskRun, checkpoint);
  return checkpoint;
}

export function captureGraph(
  graphs: Pick<AgentTaskGraphStore, "get">,
  graphId: string,
  sessionId: string,
): CapturedComponent {
  const payload = graphs.get(graphId, sessionId);
  // Computed from the very payload that is stored, so a copy that changes later no longer matches
  // its hash.
  const hash = checkpointHash(payload);
  return { type: AGENT_TASK_GRAPH, refId: graphId, version: 1, hash, reversible: true, payload };
}

/** No tool tells how to take back what it did, so a restore names all of it as unresolved. */
function effectOf(tool: ToolFacts) {
  // A tool without name and id gets the reference "tool:unknown", which several such tools then
  // share.
  const name = tool.name || "unknown";
  const isExternal = resolveToolSemantics(tool).externalSideEffect;
  return {
    tool: name,
    refId: tool.id || `tool:${name}`,
    reversible: false,
    status: isExternal ? "external_effect_observed" : "local_observation",
    compensationRef: "",
  };
}

/** The task's row names its latest checkpoint. One that has moved on meanwhile stays as it is. */
function noteOnLifecycle(
  { sessions, eventBus }: CheckpointContext,
  taskRun: TaskRun | null,
  { id: checkpointId, sessionId, turnId }: StoredCheckpoint,
): void {
  const lifecycle = sessions.tasks.getTaskLifecycle(sessionId, turnId);
  if (!lifecycle) return;
  const { status, taskId, processJobId } = lifecycle;
  // The status just read is both the target and the only permitted origin. The row thus gains its
  // references without changing status, and the update is refused if the status became another one
  // since the read.
  const answer = sessions.tasks.transitionTaskLifecycle(sessionId, {
    taskId,
    turnId,
    status,
    fromStatuses: [status],
    graphId: taskRun?.agentGraphId || lifecycle.graphId,
    attemptId: taskRun?.resumeState.leadAttemptId || lifecycle.attemptId,
    checkpointId,
    processJobId,
  });
  if (!answer.ok || !answer.lifecycle) return;
  eventBus.emit(sessionId, {
    type: "task.lifecycle.updated",
    turnId,
    source: "runtime-checkpoint",
    payload: answer.lifecycle,
  });
}

function turnIdOf(message: ConversationMessage | undefined): string {
  return message?.turnId || message?.record?.turnId || "";
}

function engineMessageIdOf(message: ConversationMessage | undefined): string {
  return message?.record?.engineMessageId ?? "";
}
