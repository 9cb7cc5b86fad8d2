import type { EngineNotice, SubagentRecord, ToolRecord } from "../../shared/records/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { AgentTaskGraphStore } from "../store/index.ts";
import type { TaskTurn } from "./task-turn.ts";
import { createTaskWork } from "./work.ts";

/** One conversation with real stores, whose turn has just been handed to the engine. */
export function workFixture(sessions: SessionManager, turnId = "turn_1") {
  const { id: sessionId } = sessions.create("p");
  const tools = new Map<string, ToolRecord>();
  const turn: { -readonly [Field in keyof TaskTurn]: TaskTurn[Field] } = {
    sessionId,
    turnId,
    generation: 1,
    ownerScope: null,
    admittedSeq: 1,
    dispatchAttemptId: "dispatch_1",
    startedAt: Date.now(),
    userText: "Fix this:\n\tit breaks",
    assistantText: "",
    tools,
    scheduledRunId: null,
    scheduledTaskId: null,
    wasRescueAttempt: false,
    taskContract: null,
    taskType: "chat",
  };
  const graphs = new AgentTaskGraphStore(sessions.stores().db);
  const events: { type: string; payload?: object }[] = [];
  const work = createTaskWork({ sessions, graphs, emitEvent: (_, event) => events.push(event) });
  work.lifecycles.ensureTaskLifecycle(turn, { status: "running" });
  events.length = 0;
  const runs = work.createTaskRunRuntime(
    () => turn,
    () => "",
  );
  const told = { snapshots: [] as SubagentRecord[], notices: [] as EngineNotice[], errors: [] as string[] };
  const subagents = work.createSubagentRuntimeProjection({
    turnOf: () => turn,
    emitSubagent: (_, snapshot) => told.snapshots.push(snapshot),
    emitEngineNotice: (_, notice) => told.notices.push(notice),
    onEngineError: (_session, _child, message) => told.errors.push(message),
  });
  return {
    sessionId,
    turn,
    work,
    runs,
    subagents,
    graphs,
    events,
    told,
    run: () => work.taskRunOf(sessionId),
    lifecycle: () => sessions.tasks.getTaskLifecycle(sessionId, turnId),
    /** Starts a call, or ends it when the change has a status, as the event router does. */
    call(id: string, change: Partial<ToolRecord>) {
      const tool = { ...tools.get(id), id, status: "running", ...change };
      tools.set(id, tool);
      if (tool.status === "running") runs.markProgress(sessionId, "tool_running", "Running", { tool });
      else runs.addEvidence(sessionId, tool);
      subagents.syncFromTool(sessionId, tool);
    },
  };
}
